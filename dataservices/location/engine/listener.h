// What the engine tells its adapters, in the context's task. A report goes to one adapter after
// another, in the order of their registration, until one answers true.
#pragma once

#include <cstdint>
#include <span>
#include <string_view>

#include "dataservices/location/records/engine_records.h"
#include "platform/modem/idl/loc.h"

namespace geon_core {

// Up to three; the others are empty.
struct ServerNames {
    char names[3][256];
};

struct OrbdConfigInfo {
    enum Status : std::uint32_t { kAnswered = 0, kFailed = 1, kNoData = 3 };
    enum Part : std::uint32_t {
        kAge = 0x1,
        kTimeInformation = 0x2,
        kAssistanceServers = 0x4,
        kTimeServers = 0x8,
        kTimeFlag = 0x10,
        kPreferredHours = 0x20,
    };

    Status status;
    std::uint32_t source;  // as the query gave it
    std::uint32_t mask;    // the parts that are there
    std::uint16_t ageHours;
    std::uint64_t timeInformation;
    std::uint8_t timeFlag;
    std::uint16_t preferredHours;
    ServerNames timeServers, assistanceServers;
};

// Whose a position is: a distance-based session's id, or one of these.
constexpr std::uint32_t kTimeBasedPosition = 0, kOtherPosition = 0xFFFFFFFF;

class GeonListener {
  public:
    virtual ~GeonListener() = default;

    virtual bool reportLocations(std::span<const Location>) { return false; }  // of the batch
    virtual bool reportPosition(const Location&, const LocationExtended&, LocationStatus,
                                std::uint32_t /*session*/) {
        return false;
    }
    virtual bool reportWwanFix(const Location&, LocationError) { return false; }
    virtual bool reportGeofenceBreach(std::uint32_t /*engine's id*/, const Location&,
                                      dxi_loc_breach_type, std::uint64_t /*time*/) {
        return false;
    }
    virtual bool reportNmea(std::string_view /*a NUL follows it*/) { return false; }
    virtual bool reportSv(std::span<GnssSv>) { return false; }

    // All adapters hear of these two.
    virtual void handleEngineUpEvent() {}
    virtual void handleEngineDownEvent() {}

    virtual bool reportOrbdServers(const ServerNames&) { return false; }
    virtual bool requestOrbdData() { return false; }
    virtual bool requestTime() { return false; }
    virtual bool requestTerraWwanData(const loc_terrestrial_request_ind&) { return false; }
    virtual bool reportOrbdConfigInfo(const OrbdConfigInfo&) { return false; }
};

}  // namespace geon_core
