#include "m2m/fota/installer/signature.h"

#include <zlib.h>

#include <algorithm>

#include "m2m/fota/installer/context.h"
#include "platform/bytes/crc.h"

namespace installer {
namespace {

using Castagnoli = ReflectedCrc<std::uint32_t, 0x82F63B78>;
constexpr std::size_t kBytesPerKick = 8192;

std::uint32_t g_selector;

}  // namespace

std::uint32_t kv_signature(std::span<const std::uint8_t> bytes, std::uint32_t seed) {
    while (!bytes.empty()) {
        kick_watchdog_if(kKickWhileSigning);
        const std::size_t size = std::min(bytes.size(), kBytesPerKick);
        seed = g_selector == 0 ? crc32(seed, bytes.data(), size)
                               : ~Castagnoli::run(~seed, bytes.data(), size);
        bytes = bytes.subspan(size);
    }
    return seed;
}

void kv_crc_select(std::uint32_t selector) { g_selector = selector; }

}  // namespace installer
