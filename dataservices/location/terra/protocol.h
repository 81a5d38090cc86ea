// The messages to and from the server for cell positions.
#pragma once

#include <cmath>
#include <cstdint>
#include <optional>
#include <span>

#include "platform/modem/idl/loc.h"

namespace geon_terrawwan {

inline constexpr std::size_t kMostRequestBytes = 500;

// Angles are 24 bits in two's complement.
inline constexpr double kUnitsOfLatitude = (1 << 24) / 180.0, kUnitsOfLongitude = (1 << 24) / 360.0;

// An uncertainty is a code from 1 to 127: the first whose radius, in metres, is large enough.
inline double radiusOf(unsigned code) { return 20 * (std::pow(1.0557, code) - 1); }
std::uint8_t codeOf(float radius);

struct TerraProtocol {
    struct Request {
        std::uint64_t pcid;
        const loc_terrestrial_request_ind& engine;
        std::span<const loc_cell> cells;
        std::span<const loc_observation> observations;
    };
    struct Response {
        loc_terrestrial_result_req result{};
        std::uint32_t banSeconds = 0;  // of a reject
    };

    // The length; 0 when it does not fit, or when the only observation has no position. The last
    // observations are left out when there is no room for all.
    static std::size_t encode(const Request& request,
                              std::span<std::uint8_t, kMostRequestBytes> out);
    // `asked` is the request's first cell. Nothing unless it is whole.
    static std::optional<Response> decode(std::span<const std::uint8_t> message,
                                          const loc_cell& asked);
};

}  // namespace geon_terrawwan
