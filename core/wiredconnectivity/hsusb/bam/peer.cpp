/*
 * Runs the trace block's BAM and the one pipe of it that feeds the USB controller. The engine must
 * be initialised before a pipe is connected, and a pipe connected before it can be enabled or
 * disabled. Engine and pipe are kept in one static record, where null means not there.
 */
#include <utility>

#include "core/systemdrivers/context/context.h"
#include "core/wiredconnectivity/hsusb/bam/bam.h"
#include "core/wiredconnectivity/hsusb/bam/engines.h"

namespace {

constexpr std::uint32_t kWindowBytes = 0x15000;
constexpr std::uint32_t kPipe = 0;
constexpr std::uint32_t kPipeThreshold = 4;
constexpr int kFailed = 1;

struct {
    bam_device_config device = {.physical_base = hsu::kPeerBamBase, .threshold = hsu::kThreshold};
    bam_handle bam = nullptr;
    bam_pipe_config config;
    bam_pipe_handle pipe = nullptr;
} g;

}  // namespace

int hsu_al_bam_peer_init() {
    // A failed attempt leaves the handle null, so a later call tries again.
    if (g.bam != nullptr) return 0;
    if (DalSys_MemRegionMap(hsu::kPeerBamBase, kWindowBytes, false, 0, &g.device.virtual_base) !=
        0) {
        return kFailed;
    }
    g.bam = bam_init(&g.device, nullptr);
    return g.bam != nullptr ? 0 : kFailed;
}

int hsu_al_bam_peer_pipe_connect(const bam_pipe_config* config, bam_pipe_handle* pipe,
                                 std::uint32_t* pipe_index) {
    if (g.pipe != nullptr) bam_pipe_deinit(g.pipe);
    // The FIFOs and the peer's address stay the caller's; the rest is set for this end. The
    // caller's threshold of 16, for one, becomes 4.
    g.config = *config;
    g.config.options = 0;
    g.config.direction = kBamPipeIn;
    g.config.mode = 0;
    g.config.threshold = kPipeThreshold;
    g.pipe = bam_pipe_init(g.bam, kPipe, &g.config, nullptr);
    // The outputs stay unwritten on failure.
    if (g.pipe == nullptr) return kFailed;
    *pipe = g.pipe;
    *pipe_index = kPipe;
    return 0;
}

int hsu_al_bam_peer_pipe_enable() { return g.pipe != nullptr ? bam_pipe_enable(g.pipe) : kFailed; }

int hsu_al_bam_peer_pipe_disable() {
    return g.pipe != nullptr ? bam_pipe_disable(g.pipe) : kFailed;
}

int hsu_al_bam_peer_reset() { return bam_reset(g.bam); }

int hsu_al_bam_peer_deinit() {
    // The engine is shut down even if the pipe fails, and the pipe's error wins: 2 from the pipe
    // and 3 from the engine give 2.
    const int of_pipe = g.pipe != nullptr ? bam_pipe_deinit(std::exchange(g.pipe, nullptr)) : 0;
    const int of_engine = bam_deinit(std::exchange(g.bam, nullptr), 1);
    return of_pipe != 0 ? of_pipe : of_engine;
}
