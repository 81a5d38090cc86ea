#include "dataservices/location/adapters/system_status.h"

#include "dataservices/location/store/loc_misc_utils.h"
#include "dataservices/location/task/log.h"

IOTAPP_LOG_SOURCE("SystemStatus");

namespace geon_core {
namespace {

constexpr int kFields = 31;  // with the sentence's name
constexpr std::size_t kHistory = 5;

enum class Width { kByte, kWord, kReal };

constexpr struct {
    SystemStatusItem::Kind kind;
    std::size_t value;  // the first that these fields fill
    std::size_t first, last;
    Width width;
} kRuns[] = {
    {SystemStatusItem::kTimeAndClock, 0, 1, 2, Width::kWord},
    {SystemStatusItem::kTimeAndClock, 2, 3, 4, Width::kByte},
    {SystemStatusItem::kTimeAndClock, 4, 5, 8, Width::kWord},
    {SystemStatusItem::kRfAndParams, 0, 9, 18, Width::kWord},
    {SystemStatusItem::kRfAndParams, 10, 23, 26, Width::kReal},
    {SystemStatusItem::kRfAndParams, SystemStatusItem::kMeasurements, 27, 30, Width::kWord},
};

double number_of(std::string_view field, Width width) {
    if (width == Width::kReal) return loc_util_string_to_double(field);
    const std::int32_t number = loc_util_string_to_int(field);
    return width == Width::kByte ? static_cast<std::uint8_t>(number) : number;
}

}  // namespace

void SystemStatusItem::log() const {
    for (std::size_t i = 0; i < values.size(); ++i) {
        LOC_LOG(LOW, "status %d, value %zu: %.10g", kind, i, values[i]);
    }
}

void SystemStatus::setNmeaString(std::string_view sentence) {
    std::string_view fields[kFields];
    const int count = loc_util_split_string(sentence.substr(0, sentence.find('*')), fields, ',');
    if (fields[0] != "$PKZR1") return;
    if (count < kFields) return LOC_LOG(ERROR, "$PKZR1 with %d fields is too short", count);
    SystemStatusItem items[] = {{SystemStatusItem::kTimeAndClock},
                                {SystemStatusItem::kRfAndParams}};
    for (const auto& run : kRuns) {
        for (std::size_t field = run.first; field <= run.last; ++field) {
            items[run.kind].values[run.value + field - run.first] =
                number_of(fields[field], run.width);
        }
    }
    for (const SystemStatusItem& item : items) store(item);
}

void SystemStatus::store(const SystemStatusItem& item) {
    if (const SystemStatusItem* last = newest(item.kind); last != nullptr && *last == item) return;
    loc::List<SystemStatusItem>& list = items_[item.kind];
    if (list.size() == kHistory) list.erase(list.begin());
    if (list.add(item)) item.log();
}

const SystemStatusItem* SystemStatus::newest(SystemStatusItem::Kind kind) const {
    return items_[kind].empty() ? nullptr : items_[kind].end() - 1;
}

}  // namespace geon_core
