#include "image/fatal_notices.h"

#include <cstring>

#include "core/debugtools/err.h"
#include "core/debugtools/sys_m/sys_m.h"
#include "core/mproc/smem/smem_log.h"
#include "core/mproc/smem/smp2p.h"
#include "core/securemsm/scm/scm.h"
#include "core/services/msg/msg.h"
#include "platform/hw/board.h"
#include "platform/hw/registers.h"
#include "platform/modem/smem/words.h"

namespace {

void trace(const err_fatal_rec& fatal, const std::uint32_t* parameters) {
    static msg_const_rec site;  // the trace keeps its address
    site = {fatal.line, 0, kMsgFatal, fatal.format, fatal.file};
    msg_trace_only_3(&site, parameters[0], parameters[1], parameters[2]);
}

void secure_world() {
    std::uint32_t response = 1;
    tz_syscall_unlocked(kTzCrashService, kTzCrashNotice, nullptr, 0, &response, sizeof response);
}

void download_cookie(std::uint32_t value) { tz_io_write_atomic(hw::kDownloadCookie, value); }

void interrupt_modem() {
    if (sys_m_platform_query()) hw::write32(modem::kInterrupt, 2);
}

// Five words hold the first 20 characters.
void log_event(std::uint32_t event, const char* name, std::uint32_t number) {
    std::uint32_t words[5] = {};
    std::memcpy(words, name, strnlen(name, sizeof words));
    smem_log_event6_ex(0, event, words[0], words[1], words[2], words[3], words[4], number);
}
void shared_log(const char* thread, std::uint32_t id, const char* file, std::uint16_t line) {
    log_event(kSmemLogThread, thread, id);
    log_event(kSmemLogFile, file, line);
}

void modem_word() {
    smp2p_write(smem::kFirmwareState, smem::kFirmwareFailed, smem::kFirmwareFailed, 0);
}
bool modem_is_ready() { return (smp2p_read(smem::kModemState) & smem::kModemReady) != 0; }

}  // namespace

void fatal_notices_install() {
    err_notices = {
        .trace = trace,
        .secure_world = secure_world,
        .modem_interrupt = interrupt_modem,
        .shared_log = shared_log,
        .modem_word = modem_word,
        .modem_is_ready = modem_is_ready,
        .download_cookie = download_cookie,
    };
}
