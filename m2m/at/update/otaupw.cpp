// #OTAUPW[=<ack>]: a package as raw bytes, ended by a second of silence and "+++". The port and the
// timers only post jobs to the group's task.
#include <algorithm>
#include <atomic>
#include <optional>
#include <string_view>

#include "m2m/at/apps/apps.h"
#include "m2m/at/apps/timer.h"
#include "m2m/at/update/update.h"
#include "m2m/fota/api/area_writer.h"
#include "m2m/fota/api/fota.h"
#include "m2m/m2mb/trace/trace.h"
#include "m2m/serial/hw_asc.h"

TRACE_SOURCE("atp_otaupw", TC_FOTA);

namespace {

using at_apps::kMostPieces, at_apps::kPieceSize;
using at_task::Answer, at_task::Command;
using Written = fota::AreaWriter::Result;

constexpr int kAcknowledgedBytes = 4096;
constexpr std::string_view kConnect = "\r\nCONNECT\r\n", kEscape = "+++";

struct Transfer {
    easy_at_command command{};
    m2mapps_port port{};
    bool acknowledges = false;
    int countdown = kAcknowledgedBytes;
    std::uint32_t written = 0;
    bool has_failed = false;
    bool has_paused = false;  // only the escape may follow
    std::size_t plus_count = 0;
    fota::AreaWriter writer;
    std::uint8_t piece[kPieceSize];

    std::span<const std::uint8_t> read() {
        const int count = HW_ASC_Rx(port.lower_port, piece, sizeof piece);
        return {piece, static_cast<std::size_t>(std::max(count, 0))};
    }
    bool send(std::string_view text) const {
        return HW_ASC_Tx(port.lower_port, text.data(), text.size()) == std::ssize(text);
    }
};

void write_OtaupW();
void on_pause();
void on_stall();

struct State {
    std::optional<Transfer> transfer;
    atptask_job receive{write_OtaupW};
    at_apps::StallTimer stall{"m2m_otaupw_tmr", on_stall};
    at_apps::Timer pause{"m2m_otaplus_tmr", 1000, on_pause};
};
State& g = *new State;

std::atomic<std::uint32_t> g_sent_package;  // the writes to the package area when it had come

void end_transfer(bool success) {
    g.stall.stop();
    g.pause.stop();
    // What waits is the package's, not a command.
    for (int i = 0; !success && i < kMostPieces; ++i) g.transfer->read();
    success &= reactivate_VSD_switch(g.transfer->port);
    const easy_at_command command = g.transfer->command;
    TRACE(LOG, "%u bytes of a package were written", unsigned(g.transfer->written));
    g.transfer.reset();
    at_task::end(command, success);
}

bool m2mb_fota_atp_write_partition(Transfer& transfer, std::span<const std::uint8_t> piece) {
    if (transfer.writer.write(piece) != Written::kDone) return false;
    transfer.written += piece.size();
    if (transfer.acknowledges && (transfer.countdown -= std::ssize(piece)) <= 0) {
        transfer.send("#");
        transfer.countdown = kAcknowledgedBytes;
    }
    return true;
}

bool m2mb_fota_atp_write_last_block(Transfer& transfer) {
    if (transfer.writer.finish() != Written::kDone) return false;
    g_sent_package = m2mb_fota_package_area_writes();
    return true;
}

void take_data(Transfer& transfer) {
    for (int i = 0; i < kMostPieces; ++i) {
        const auto piece = transfer.read();
        if (piece.empty()) return;
        g.pause.stop();
        transfer.has_failed = !m2mb_fota_atp_write_partition(transfer, piece);
        if (transfer.has_failed) return g.stall.restart();  // in case nothing more comes
        g.pause.restart();
        g.stall.note(piece);
    }
}

void take_escape(Transfer& transfer) {
    const auto piece = transfer.read();
    if (piece.empty()) return;
    if (!std::ranges::equal(piece, kEscape.substr(0, piece.size()))) return end_transfer(false);
    transfer.plus_count += piece.size();
    if (transfer.plus_count < kEscape.size()) return g.stall.restart();
    end_transfer(m2mb_fota_atp_write_last_block(transfer));
}

void write_OtaupW() {
    if (!g.transfer) return;
    if (g.transfer->has_failed) return end_transfer(false);
    g.transfer->has_paused ? take_escape(*g.transfer) : take_data(*g.transfer);
}

// While the task was busy with another command, bytes may have come: a timer that runs again has
// not expired, here and below.
void on_pause() {
    if (!g.transfer || g.transfer->written == 0 || g.pause.runs()) return;
    g.transfer->has_paused = true;
    g.stall.stop();
}

void on_stall() {
    if (g.transfer && !g.stall.runs()) end_transfer(false);
}

Answer OTAUPWCmdSetEXECallbk(const Command& command, bool acknowledges) {
    if (g.transfer) end_transfer(false);  // at another port
    Transfer& transfer = g.transfer.emplace();
    transfer.command = command;
    transfer.acknowledges = acknowledges;
    const auto post = [] { atptask_post(m2mapps_group(), &g.receive); };
    if (transfer.writer.ok() && g.pause.make() && g.stall.make() &&
        deactivate_VSD_switch(command.instance, post, &transfer.port)) {
        if (transfer.send(kConnect)) {
            g.stall.begin();
            return at_task::kAnswered;
        }
        reactivate_VSD_switch(transfer.port);
    }
    g.transfer.reset();
    return false;
}

Answer AppOTAUPWCallback(const Command& command) {
    const std::uint8_t type = command.input.type;
    if (type == M2MB_ATP_EXECUTE) return OTAUPWCmdSetEXECallbk(command, false);
    if (type != M2MB_ATP_SET || command.count() != 1) return type == M2MB_ATP_TEST;
    const auto acknowledges = command.number(0, 1);
    return acknowledges ? OTAUPWCmdSetEXECallbk(command, *acknowledges == 1) : at_task::kError;
}

}  // namespace

bool at_update::is_sent_package_replaced() {
    const std::uint32_t sent = g_sent_package;
    if (sent == 0 || sent == m2mb_fota_package_area_writes()) return false;
    g_sent_package = 0;
    return true;
}

int register_OTAUPW(M2MB_ATP_T* parser, const atptask_ctx* group, std::uint32_t flags) {
    if (m2mapps_port_mutex() == nullptr) return 0;
    return atptask_cmd_register(parser, "#OTAUPW", flags | M2MB_ATP_HIDDEN,
                                at_task::serve<AppOTAUPWCallback>, nullptr, group);
}
