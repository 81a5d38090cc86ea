// The numbers of a delta, and the forms of its streams.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "m2m/fota/make_package/delta_writer.h"

namespace fota::delta {

struct Output {
    std::string bytes;

    void le16(std::uint16_t value);
    void le32(std::uint32_t value);
    void u(std::uint32_t value);
    void z(std::int32_t value);
    void z64(std::int64_t value);
};

std::uint32_t crc(std::string_view bytes, std::uint32_t seed = 0);

std::string deflated(std::string_view data, int level);  // raw

inline constexpr std::uint32_t kLargestDictionary = 256 * 1024;
std::string coded(std::string_view data, DeltaOptions::Coding coding);

}  // namespace fota::delta
