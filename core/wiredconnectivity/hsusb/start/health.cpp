#include "core/wiredconnectivity/hsusb/start/health.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "core/services/diag/diagpkt/diagpkt.h"
#include "core/services/msg/msg.h"
#include "core/wiredconnectivity/hsusb/bam/bam.h"
#include "core/wiredconnectivity/hsusb/bus/phy.h"
#include "core/wiredconnectivity/hsusb/config/config.h"
#include "core/wiredconnectivity/hsusb/os/os.h"
#include "core/wiredconnectivity/hsusb/os/records.h"
#include "platform/bytes/bytes.h"

namespace {

using namespace hsu;

constexpr std::uint8_t kUsbSubsystem = 75;
constexpr std::size_t kHeaderSize = 4;

enum Command : std::uint16_t { kBamEvent = 2258, kPing = 2260, kDebug = 2261, kHealth = 2262 };
enum Selector : std::uint8_t { kHelp = 0, kDump = 1, kLastIdleSelector = 3 };

std::uint32_t last_bam_event = 0;

ByteReader parameters(const void* request, std::uint16_t length) {
    ByteReader in(request, length);
    in.bytes(kHeaderSize);
    return in;
}

template <typename Fill>
void* respond(Command command, std::size_t size, Fill fill) {
    auto* response = static_cast<std::uint8_t*>(diagpkt_subsys_alloc(kUsbSubsystem, command, size));
    if (response == nullptr) return nullptr;
    ByteWriter out(response + kHeaderSize, size - kHeaderSize);
    fill(out);
    return response;
}

void* done(Command command) {
    return respond(command, kHeaderSize + 1, [](ByteWriter& out) { out.u8(0); });
}

void* on_bam_event(const void* request, std::uint16_t length) {
    ByteReader in = parameters(request, length);
    const std::uint32_t event = in.le32();
    if (!in.ok()) return diagpkt_err_rsp(kDiagBadLength, request, length);
    if (std::exchange(last_bam_event, event) != event) hsu_bam_sm_post_event(event);
    return done(kBamEvent);
}

void* on_ping(const void*, std::uint16_t) { return done(kPing); }

void send_help() {
    MSG(kMsgHigh, "USB debug: send 75 75 213 8 and a selector");
    MSG(kMsgHigh, "0: this help");
    MSG(kMsgHigh, "1: the state of the device");
    MSG(kMsgHigh, "2, 3: nothing");
}

void send_dump() {
    const Platform& platform = *hsu_platform_get_info();
    MSG(kMsgHigh, "USB platform %u, chip version 0x%X, state %u", platform.kind,
        platform.chip_version, platform.secondary_state);
    MSG(kMsgHigh, "USB time %u ms", static_cast<std::uint32_t>(hsu_os_time_ms()));
    switch (hsu_lpm_snps_get_curr_speed_from_hw()) {
        case kHsuFullSpeed:
            MSG(kMsgHigh, "USB speed: full");
            break;
        case kHsuHighSpeed:
            MSG(kMsgHigh, "USB speed: high");
            break;
        case kHsuSuperSpeed:
            MSG(kMsgHigh, "USB speed: super");
            break;
        default:
            MSG(kMsgHigh, "USB speed: unknown");
    }
    const usb_transfer_counters& counters = core_get_counters(kPrimaryCore);
    for (std::size_t i = 0; i < counters.endpoints.size(); ++i) {
        MSG(kMsgHigh, "USB endpoint %u: %u transfers", i, counters.endpoints[i]);
    }
    MSG(kMsgHigh, "USB reads %u, writes %u, cancelled %u, refused %u, requests %u", counters.reads,
        counters.writes, counters.cancelled, counters.refused, counters.requests);
    for (std::size_t i = 0; i < counters.by_request.size(); ++i) {
        MSG(kMsgHigh, "USB request kind %u: %u", i, counters.by_request[i]);
    }
}

void* on_debug(const void* request, std::uint16_t length) {
    ByteReader in = parameters(request, length);
    const std::uint8_t selector = in.u8();
    if (!in.ok()) return diagpkt_err_rsp(kDiagBadLength, request, length);
    if (selector == kHelp) send_help();
    if (selector == kDump) send_dump();
    if (selector > kLastIdleSelector) MSG(kMsgHigh, "USB debug: no selector %u", selector);
    return done(kDebug);
}

void* on_health(const void*, std::uint16_t) {
    return respond(kHealth, 28, [](ByteWriter& out) {
        out.le32(kPrimaryCore);
        out.le32(event_count(kSuspendEvent));
        out.le32(event_count(kResumeEvent));
        for (const HealthEvent rare : {kResetEvent, kRemoteWakeupEvent}) {
            out.le16(std::min<std::uint32_t>(event_count(rare), UINT16_MAX));
        }
        out.le32(hsu_platform_get_counter_xo_shutdown());
        out.le32(hsu_platform_get_counter_vddmin());
    });
}

constexpr diagpkt_user_tbl_entry kRows[] = {
    {kBamEvent, kBamEvent, on_bam_event},
    {kPing, kPing, on_ping},
    {kDebug, kDebug, on_debug},
    {kHealth, kHealth, on_health},
};
// "SNPS USB Core"
constexpr diagpkt_master_tbl kTable = {
    .subsys_id = kUsbSubsystem, .count = std::size(kRows), .table = kRows};

}  // namespace

void hsu_health_diag_register() { diagpkt_tbl_reg(&kTable); }
