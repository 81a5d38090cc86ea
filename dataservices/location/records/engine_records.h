// What the engine, the adapters and the NMEA writer tell each other.
#pragma once

#include <cstdint>

#include "dataservices/location/records/records.h"

using Location = dxi_loc_fix;
using GeofenceOption = dxi_loc_fence_options;
using GeofenceInfo = dxi_loc_fence_area;

// The engine's codes. Those from 7 on are one less than a client of the DXI service sees.
enum class LocationError : std::uint8_t {
    kSuccess = 0,
    kFailure = 1,
    kCallbackMissing = 2,
    kInvalidParameter = 3,
    kUnknownId = 5,
    kNotSupported = 8,
    kTimeout = 9,
    kSingleShotEnded = 10,  // the engine has given its last word for a single shot
    kTerrestrialRefused = 11,
    kNoBestPosition = 12,
};

enum class LocationStatus : std::uint32_t {
    kFinal = 0,
    kIntermediate = 1,
    kFailed = 3,
    kFinalOfSingleShot = 4,
};

struct LocationOptions {
    std::uint32_t size;         // 0: not filled in
    std::uint32_t minInterval;  // milliseconds
    std::uint32_t minDistance;  // metres
    std::uint32_t mode;
};

struct SingleShotOptions {
    std::uint32_t size;
    std::uint8_t mode;
    bool lowPower;
    std::uint32_t timeoutMs;
};
static_assert(sizeof(SingleShotOptions) == 12);

enum class Constellation : std::uint8_t {
    kGps = 1,
    kGlonass = 3,
    kQzss = 4,
    kBeidou = 5,
    kGalileo = 6
};

// Bit n - 1 stands for the n-th satellite of a constellation.
struct UsedSatellites {
    std::uint64_t gps, glonass, galileo, beidou, qzss;

    std::uint64_t of(Constellation constellation) const {
        switch (constellation) {
            case Constellation::kGps:
                return gps;
            case Constellation::kGlonass:
                return glonass;
            case Constellation::kGalileo:
                return galileo;
            case Constellation::kBeidou:
                return beidou;
            case Constellation::kQzss:
                return qzss;
        }
        return 0;
    }
};

// What a position report holds besides the position.
struct LocationExtended {
    enum Flag : std::uint32_t {
        kDilution = 0x1,
        kAltitudeMsl = 0x2,
        kMagneticDeviation = 0x4,
        kHorizontalReliability = 0x8,
        kVerticalReliability = 0x10,
        kEllipse = 0x20,
        kSolutionMask = 0x40,
        kTechnologyMask = 0x80,
        kUsedSatellites = 0x1000,
    };
    static constexpr std::uint32_t kDifferential = 0x1;  // in the solution mask
    static constexpr std::uint32_t kEstimated = 8;       // as the technology

    std::uint32_t flags;
    float altitudeMsl;
    float pdop, hdop, vdop;
    float magneticDeviation;
    std::uint32_t horizontalReliability, verticalReliability;
    float semiMajor, semiMinor, azimuth;
    std::uint32_t solutionMask, technologyMask;
    UsedSatellites used;
};

struct GnssSv {
    static constexpr std::uint32_t kUsedInFix = 0x4;

    std::uint16_t number;
    Constellation constellation;
    std::uint32_t flags;
    std::uint32_t signalKind;  // one bit; 0: not reported
    float carrierToNoise, elevation, azimuth;
};

struct LocationMetaData {
    enum Flag : std::uint32_t {
        kBackoffTime = 0x1,
        kGeofenceDistance = 0x2,
        kEnergySinceLastBoot = 0x4,
        kEnergySinceFirstBoot = 0x8,
    };

    std::uint32_t size = sizeof(LocationMetaData);
    std::uint32_t flags = 0;
    std::uint32_t backoffMs = 0;
    std::uint32_t geofenceDistance = 0;  // to the nearest one
    std::uint64_t energySinceLastBoot = 0, energySinceFirstBoot = 0;
};
