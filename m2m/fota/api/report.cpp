#include "m2m/fota/api/report.h"

#include <cstdio>
#include <utility>

#include "m2m/fota/api/awake.h"
#include "m2m/fota/api/fota.h"
#include "m2m/fota/base.h"
#include "m2m/m2mb/atp/atp.h"
#include "m2m/m2mb/trace/trace.h"

TRACE_SOURCE("m2mb_fota_api.c", TC_FOTA);

namespace {

constexpr std::size_t kLineSize = 110;
constexpr std::uint16_t kDigestLevel = 2;
constexpr int kPatienceTicks = 100;  // about a second

struct {
    M2MB_ATP_T* parser = nullptr;
    std::uint16_t instance = 0;
    M2MB_OS_TASK_T* task = nullptr;  // what others are refused meanwhile is not this command's
    std::uint16_t level = 0;
} g_report;

struct {
    std::uint16_t verbose = 0;
    bool has_asked = false;
    M2MB_ATP_T* parser = nullptr;
    bool is_stuck[kAtpInstances] = {};  // has not taken a line for a second
} g_trace;

// The installation makes lines faster than the parser's task sends them, so a full port gets time.
void send_to(std::uint32_t instance, const char* line) {
    bool& is_stuck = g_trace.is_stuck[instance];
    for (int tries = is_stuck ? 1 : kPatienceTicks;; m2mb_os_taskSleep(1)) {
        is_stuck =
            m2mb_atp_unsolicited_instance(g_trace.parser, instance, line, 0) == m2mb::kFailed;
        if (!is_stuck || --tries == 0) return;
    }
}

}  // namespace

void fota::report_to(M2MB_ATP_T* parser, std::uint16_t instance) {
    g_report.parser = parser;
    g_report.instance = instance;
    g_report.task = m2mb_os_taskSelf();
}

int m2mb_fota_check_param_set(M2MB_FOTA_T*, std::uint16_t level) {
    g_report.level = level;
    return m2mb::kDone;
}

void m2mb_fota_urc(std::uint16_t level, int, const char* format, ...) {
    if (level >= g_report.level && level != fota::kAlwaysReported) return;
    char line[kLineSize];
    std::va_list values;
    va_start(values, format);
    std::vsnprintf(line, sizeof line, format, values);
    va_end(values);
    TRACE(LOG, "%s", line);
    if (g_report.parser != nullptr && g_report.task == m2mb_os_taskSelf()) {
        m2mb_atp_msgout(g_report.parser, g_report.instance, line);
    }
}

void m2mb_fota_urc_digest(std::uint32_t partition, const fota::Digest& digest) {
    char digits[2 * sizeof digest + 1];
    for (std::size_t i = 0; i < digest.size(); ++i) {
        std::snprintf(digits + 2 * i, 3, "%02X", digest[i]);
    }
    m2mb_fota_urc(kDigestLevel, 0, "#OTAUP: [0x%02lX] %s", static_cast<unsigned long>(partition),
                  digits);
}

int m2mb_fota_printfInit(std::uint16_t, std::uint16_t verbose) {
    g_trace.verbose = verbose;
    return m2mb::kDone;
}

void m2mb_fota_trace(std::uint16_t level, int unused, const char* format, ...) {
    std::va_list values;
    va_start(values, format);
    m2mb_fota_progress_urc(level, unused, format, values);
    va_end(values);
}

int m2mb_fota_progress_urc(std::uint16_t level, int, const char* format, std::va_list values) {
    constexpr std::size_t kPrefixSize = 6;
    fota::stay_awake();
    m2mb_fota_base_led_blink();
    if (level >= g_trace.verbose) return m2mb::kDone;
    char line[kLineSize] = "[OTA] ";
    if (std::vsnprintf(line + kPrefixSize, sizeof line - kPrefixSize, format, values) < 0) {
        return m2mb::kFailed;
    }
    TRACE(LOG, "%s", line);
    if (!std::exchange(g_trace.has_asked, true) &&
        m2mb_atp_get_atp_handle(&g_trace.parser) != m2mb::kDone) {
        g_trace.parser = nullptr;
        TRACE(ERROR, "Fota: no urc will be sent");
    }
    if (g_trace.parser == nullptr) return m2mb::kDone;
    for (std::uint32_t instance = 0; instance < kAtpInstances; ++instance) send_to(instance, line);
    return m2mb::kDone;
}

void m2mb_fota_progress(int unused, std::uint32_t percent) {
    m2mb_fota_trace(fota::kOutline, unused, "Prctg %d", int(percent));
}
