#include "m2m/fota/make_package/delta_schedule.h"

#include <algorithm>
#include <utility>

namespace fota::delta {

Schedule::Schedule(std::vector<std::uint32_t> sectors, const Wishes& wishes, Layout layout,
                   std::uint32_t buffers, const std::set<std::uint32_t>& must_save)
    : order(std::move(sectors)), fills(buffers), layout_(layout) {
    for (std::uint32_t position = 0; position < order.size(); ++position) {
        position_of_[order[position]] = position;
        gone_at_.push_back(layout == kNoBuffers ? 0 : position + (layout == kFailSafe));
    }
    if (layout_ == kBuffers && buffers != 0) fill_buffers(wishes, must_save);
    for (const std::uint32_t sector : order) {
        for (const auto& [source, bytes] : wishes[sector]) {
            if (can_copy(source, sector)) copied += bytes;
        }
    }
}

bool Schedule::can_copy(std::uint32_t source, std::uint32_t sector) const {
    if (!position_of_.contains(source) || !position_of_.contains(sector)) return true;
    return position_of_.at(sector) < gone_at_[position_of_.at(source)];
}

// When no buffer is free, the sector of which the fewest bytes are still wanted does without.
void Schedule::fill_buffers(const Wishes& wishes, const std::set<std::uint32_t>& must_save) {
    std::vector<std::uint32_t> wanted(order.size());  // by position: bytes, from now on
    const auto each_late_wish = [&](std::uint32_t position, const auto& visit) {
        for (const auto& [source, bytes] : wishes[order[position]]) {
            const auto own = position_of_.find(source);
            if (own != position_of_.end() && own->second <= position) {
                visit(wanted[own->second], bytes);
            }
        }
    };
    for (std::uint32_t position = 0; position < order.size(); ++position) {
        each_late_wish(position, [](auto& sum, auto bytes) { sum += bytes; });
    }
    const auto worth = [&](const auto& fill) { return fill.empty() ? 0 : wanted[fill.back()]; };
    for (std::uint32_t position = 0; position < order.size(); ++position) {
        auto& cheapest = *std::ranges::min_element(fills, {}, worth);
        if (wanted[position] > worth(cheapest) || must_save.contains(order[position])) {
            if (!cheapest.empty()) gone_at_[cheapest.back()] = position;
            cheapest.push_back(position);
            gone_at_[position] = order.size();
        }
        each_late_wish(position, [](auto& sum, auto bytes) { sum -= bytes; });
    }
}

}  // namespace fota::delta
