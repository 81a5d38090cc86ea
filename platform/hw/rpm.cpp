/*
 * Keeps the latest key-value pairs that each resource asked for and answers every request with its
 * number after a delay. A request enters through take(), which decodes the pairs into asked_ at
 * once, so rpm_value() sees them before the acknowledgement is out. The number then waits in
 * under_way_ until the alarm runs finish_due(), which moves it to acknowledged_ and raises the
 * line. With no delay and nothing waiting, the alarm is left out. One PowerManager, made at first
 * use, holds all of this state.
 */
#include "platform/hw/rpm.h"

#include <deque>
#include <map>
#include <tuple>

#include "platform/bytes/bytes.h"
#include "platform/hw/clock.h"
#include "platform/hw/interrupts.h"
#include "platform/log/log.h"

namespace hw {
namespace {

constexpr std::uint64_t kSleepClockTick = 586;

using Resource = std::tuple<std::uint32_t, std::uint32_t, std::uint32_t>;  // set, type, id
using Values = std::map<std::uint32_t, std::uint64_t>;                     // by key

class PowerManager {
  public:
    PowerManager() {
        alarm_.fire = [](void* manager) { static_cast<PowerManager*>(manager)->finish_due(); };
        alarm_.context = this;
    }

    // A request that is refused leaves the stored values alone but still goes through the queue
    // below, so its sender gets its number back.
    void take(const RpmRequest& request, std::span<const std::uint8_t> pairs) {
        Values values;
        if (request.set >= kRpmSets || !decode(pairs, values)) {
            log_line("rpm: request %u is not understood", request.number);
        } else {
            // Assigns the whole map, so keys missing from this request disappear. Empty pairs
            // store an empty map, in which value() finds no key.
            asked_[{request.set, request.type, request.id}] = values;
        }
        // Even with a delay of 0 a request has to queue behind those still waiting, or its number
        // would overtake theirs.
        if (delay() == 0 && under_way_.empty()) return acknowledge(request.number);
        under_way_.push_back({request.number, clock_now() + delay()});
        // Only the first entry sets the alarm. For later ones it already runs for the front, and
        // finish_due() sets it again.
        if (under_way_.size() == 1) alarm_set(alarm_, under_way_.front().due);
    }

    std::optional<std::uint32_t> read_acknowledgement() {
        if (acknowledged_.empty()) return std::nullopt;
        const std::uint32_t number = acknowledged_.front();
        acknowledged_.pop_front();
        return number;
    }

    std::optional<std::uint64_t> value(const Resource& resource, std::uint32_t key) const {
        const auto values = asked_.find(resource);
        if (values == asked_.end()) return std::nullopt;
        const auto value = values->second.find(key);
        if (value == values->second.end()) return std::nullopt;
        return value->second;
    }

    void set_delay(std::uint64_t counts) { delay_ = counts; }

  private:
    struct UnderWay {
        std::uint32_t number;
        std::uint64_t due;
    };

    // An explicit delay of 0 differs from none set: only the latter falls back to the clock mode.
    std::uint64_t delay() const {
        return delay_.value_or(clock_mode() == ClockMode::kHost ? 0 : kSleepClockTick);
    }

    // Fills a map of the caller's, which take() stores only on success, so a request broken off in
    // its second pair doesn't apply its first. When a key comes twice, the later value wins.
    static bool decode(std::span<const std::uint8_t> pairs, Values& values) {
        ByteReader in(pairs);
        while (in.left() != 0) {
            const std::uint32_t key = in.le32();
            const std::uint32_t length = in.le32();
            std::uint64_t value = 0;
            const auto bytes = in.bytes(length);
            // Puts the bytes together from the lowest up: 0x34, 0x12 gives 0x1234. Bytes after the
            // eighth don't fit the number and are left out.
            for (std::size_t i = 0; i < bytes.size() && i < sizeof value; ++i) {
                value |= std::uint64_t{bytes[i]} << 8 * i;
            }
            // Padding up to the next whole word: a length of 5 skips 3 bytes, a length of 4 none.
            in.skip((4 - length % 4) % 4);
            if (!in.ok()) return false;
            values[key] = value;
        }
        return true;
    }

    // The number is queued before the line is raised, so that whoever reacts to the interrupt
    // finds it.
    void acknowledge(std::uint32_t number) {
        acknowledged_.push_back(number);
        interrupt_raise(kRpmLine);
    }

    // One alarm may answer several requests that have come due. The first one that hasn't gets the
    // next alarm; without that the rest of the queue would stay unanswered.
    void finish_due() {
        while (!under_way_.empty() && under_way_.front().due <= clock_now()) {
            acknowledge(under_way_.front().number);
            under_way_.pop_front();
        }
        if (!under_way_.empty()) alarm_set(alarm_, under_way_.front().due);
    }

    std::map<Resource, Values> asked_;
    std::deque<UnderWay> under_way_;
    std::deque<std::uint32_t> acknowledged_;
    std::optional<std::uint64_t> delay_;
    Alarm alarm_;
};

PowerManager& manager() {
    static PowerManager only;
    return only;
}

}  // namespace

void rpm_send(const RpmRequest& request, std::span<const std::uint8_t> pairs) {
    manager().take(request, pairs);
}

std::optional<std::uint32_t> rpm_read_acknowledgement() { return manager().read_acknowledgement(); }

std::optional<std::uint64_t> rpm_value(std::uint32_t set, std::uint32_t type, std::uint32_t id,
                                       std::uint32_t key) {
    return manager().value({set, type, id}, key);
}

void rpm_set_delay(std::uint64_t counts) { manager().set_delay(counts); }

}  // namespace hw
