#include <string_view>
#include <utility>

#include "platform/bytes/bytes.h"
#include "platform/secure/protocol/protocol.h"
#include "platform/secure/world/world.h"

namespace world {
namespace {

struct {
    std::uint32_t address;  // 0 until the firmware has registered its copy
    std::uint16_t wraps, offset;
    std::uint8_t text[secure::kLogTextSize];
    bool changed;
} g_ring;

}  // namespace

bool log_register(std::uint32_t address, std::uint32_t size) {
    if (size != secure::kLogRingSize) return false;
    g_ring.address = address;
    return true;
}

void log_text(const char* text) {
    for (const char c : std::string_view(text)) {
        g_ring.text[g_ring.offset] = c;
        g_ring.offset = (g_ring.offset + 1) % secure::kLogTextSize;
        if (g_ring.offset == 0) ++g_ring.wraps;
    }
    g_ring.changed = true;
}

void log_flush() {
    if (g_ring.address == 0 || !std::exchange(g_ring.changed, false)) return;
    secure::Bytes ring(secure::kLogRingSize);
    ByteWriter out(ring);
    out.le16(g_ring.wraps);
    out.le16(g_ring.offset);
    out.bytes(g_ring.text);
    state().outputs.push_back({g_ring.address, std::move(ring)});
}

}  // namespace world
