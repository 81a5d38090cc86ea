// What the engine says about itself: the last few different items of each kind. The sentence
// "$PKZR1" brings two of the kinds.
#pragma once

#include <array>
#include <cstdint>
#include <string_view>

#include "dataservices/location/task/list.h"

namespace geon_core {

struct SystemStatusItem {
    enum Kind : std::uint8_t {
        kTimeAndClock,  // the sentence's fields 1 to 8
        kRfAndParams,   // its fields 9 to 18 and 23 to 30
        kPosition,
        kBestPosition,
        kInjectedPosition,
        kPositionFailure,
        kSvHealth,
        kEphemeris,
        kErrorRecovery,
        kXoState,
        kPdr,
        kAssistanceData,
        kKinds,
    };
    // Where the four measurements for GNSS data begin in `kRfAndParams`: fields 27 to 30.
    static constexpr std::size_t kMeasurements = 14;

    void log() const;
    bool operator==(const SystemStatusItem&) const = default;

    Kind kind = kTimeAndClock;
    std::array<double, 18> values = {};
};

class SystemStatus {
  public:
    void setNmeaString(std::string_view sentence);  // others than "$PKZR1" are ignored
    void store(const SystemStatusItem& item);       // unless it equals the newest of its kind
    const SystemStatusItem* newest(SystemStatusItem::Kind kind) const;  // null: there is none

  private:
    loc::List<SystemStatusItem> items_[SystemStatusItem::kKinds];
};

}  // namespace geon_core
