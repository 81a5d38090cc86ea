// The client's next turn, which outlasts the power-off.
#include "core/debugtools/sys_m/sys_m.h"
#include "core/storage/efs/efs.h"
#include "dataservices/iot_app/lwm2m/engine/files.h"
#include "dataservices/iot_app/lwm2m/engine/psm.h"
#include "dataservices/iot_app/psm/client/dxi_psm.h"

IOTAPP_LOG_SOURCE("lwm2m_psm");

namespace lwm2m_client {
namespace {

// The time of the last vote, of the client's next turn, and the window that it has voted for:
// start, end, and whether it needs the modem; and `away_since`. Files of older firmware end behind
// the turn, or lack `away_since`.
constexpr char kNextTurnFile[] = "/datatx/lwm2m/next_turn";

}  // namespace

void store_next_turn(const lwm2m_psm_context& psm) {
    std::uint8_t bytes[24];
    ByteWriter out(bytes);
    out.le32(psm.vote_time);
    for (const std::uint32_t left : {psm.turn, psm.start, psm.end})
        out.le32(later(psm.vote_time, left));
    out.le32(psm.needs_modem);
    out.le32(lwm2m_client_data.away_since);
    if (!replace_file(kNextTurnFile, bytes)) LWM2M_LOG(ERROR, "The next turn cannot be stored");
}

std::uint32_t read_next_turn() {
    // The module is switched on earlier by the time that it takes, and by up to a minute that the
    // network has it draw.
    constexpr std::uint32_t kLeadSeconds = 120;
    File file(kNextTurnFile, kEfsRead);
    std::uint8_t bytes[8];
    if (!file.is_open() || file.read(bytes) != File::Read::kWhole) return 0;
    ByteReader in(bytes);
    const std::uint32_t voted = lwm2m_stored_time(in.le32()), turn = in.le32(),
                        now = lwm2m_gettime();
    if (voted > now) return 0;  // by another clock
    std::uint8_t rest[12];
    const bool has_window = file.read(rest) == File::Read::kWhole;
    if (file.read(std::span(bytes).first(4)) == File::Read::kWhole)
        lwm2m_client_data.away_since = ByteReader(bytes).le32();
    const bool is_called = cfg_info.reg_update_on_reconnect && !has_clock_started_module();
    // What has waited for a network in vain is due at once, as after a restart.
    lwm2m_client_data.has_slept = !is_called && lwm2m_client_data.away_since == 0;
    if (is_called || turn <= later(now, kLeadSeconds)) return 0;
    if (has_window) {
        ByteReader window(rest);
        const std::uint32_t start = window.le32(), end = window.le32();
        const psm_vote_window vote{0, psm_in(start - now), psm_in(end - now), window.le32()};
        psm_client_announce(&vote);
    }
    return turn;
}

bool has_clock_started_module() {
    constexpr std::uint32_t kByClock = 1 << 2;
    std::uint32_t reason = 0;
    return sys_m_get_pon_reason(&reason) == 0 && (reason & kByClock) != 0;
}

void forget_next_turn() {
    lwm2m_client_data.next_turn = 0;
    efs_unlink(kNextTurnFile);
}

}  // namespace lwm2m_client
