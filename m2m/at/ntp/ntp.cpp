#include "m2m/at/ntp/ntp.h"

#include <cstdio>
#include <cstring>
#include <iterator>

#include "m2m/at/ntp/network.h"
#include "m2m/at/param/param.h"
#include "m2m/at/task/command.h"
#include "m2m/m2mb/ntp/ntp.h"
#include "m2m/m2mb/os/making.h"
#include "m2m/m2mb/rtc/rtc.h"
#include "m2m/m2mb/trace/trace.h"

#define GROUP_LOG(level, ...) \
    easy_at_log(g.group, "ntp_at", __LINE__, M2MB_TRACE_##level, __VA_ARGS__)

using namespace at_task;

namespace {

constexpr int kShortestTimeoutS = 1, kLongestTimeoutS = 10;
constexpr int kFirstZone = -47, kLastZone = 48;
constexpr std::int32_t kQuarterHourS = 900;
constexpr std::uint32_t kLastAuthentication = 2;
constexpr std::uint32_t kResultWaitTicks = 6000;

struct {
    easy_at_ctx* group = nullptr;
    std::uint8_t cid = 1;
    bool sets_clock = false;
    std::uint32_t timeout_s = kLongestTimeoutS;
    std::int32_t zone = 0;  // quarter hours
    std::uint16_t authentication = 0;
    std::uint16_t port = 0;
    char server[128] = "";
} g;

Answer refuse(const Command& command, const char* why, int code = kNotAllowed.code) {
    easy_at_release_cme(g.group, &command, code, "%s", why);
    return kAnswered;
}

// ---- Parameters. Each is stored as soon as it has passed.

bool wrong(const char* why) {
    GROUP_LOG(ERROR, "%s", why);
    return false;
}

template <typename Number>
bool take_number(const char* text, std::uint32_t least, std::uint32_t most, const char* complaint,
                 Number& out) {
    std::uint32_t value = 0;
    if (const int error = easy_at_str_to_uint(text, &value)) {
        GROUP_LOG(ERROR, "strToUL failed! ret: %d", error);
        return false;
    }
    if (value < least || value > most) return wrong(complaint);
    out = value;
    return true;
}

bool take_server(const char* text) {
    const std::uint32_t length = at_count_without_quotes(text);
    if (length == 0 || length >= sizeof g.server || !at_param_is_quoted(text, true)) return false;
    char name[sizeof g.server + 2];
    easy_at_strip_quotes(std::strcpy(name, text));
    std::strcpy(g.server, name);
    return true;
}

bool take_clock_switch(const char* text) {
    if (std::strcmp(text, "0") != 0 && std::strcmp(text, "1") != 0) {
        return wrong("forbidden clock sync value!");
    }
    g.sets_clock = text[0] == '1';
    return true;
}

bool take_zone(const char* text) {
    std::int32_t zone = 0;
    if (const int error = easy_at_str_to_int(text, &zone)) {
        GROUP_LOG(ERROR, "strToL failed! ret: %d", error);
        return false;
    }
    if (zone < kFirstZone || zone > kLastZone) return wrong("timezone out of range");
    g.zone = zone;
    return true;
}

// An empty parameter is given, and wrong.
bool take_query(const Command& command) {
    const unsigned count = command.count();
    return count > 1 && take_server(command.text(0)) &&
           take_number(command.text(1), 1, UINT16_MAX, "port out of range", g.port) &&
           (count <= 2 || take_clock_switch(command.text(2))) &&
           (count <= 3 || take_number(command.text(3), kShortestTimeoutS, kLongestTimeoutS,
                                      "timeout out of range", g.timeout_s)) &&
           (count <= 4 || take_zone(command.text(4)));
}

bool take_configuration(const Command& command) {
    const unsigned count = command.count();
    if (!take_number(command.text(0), at_ntp::kFirstCid, at_ntp::kLastCid, "CID of range", g.cid)) {
        return false;
    }
    if (count == 1) return true;
    const std::uint32_t most = count > 2 ? kLastAuthentication : 0;
    if (!take_number(command.text(1), 0, most, "auth type of range", g.authentication))
        return false;
    return g.authentication == 0 || count > 3 || wrong("Operation not allowed!");
}

// ---- The answer

// By way of the Julian day number. The time service's calendar knows no date before 1980.
M2MB_RTC_TIME_T calendar_of(std::uint32_t seconds) {
    const std::uint32_t days = seconds / 86400;
    const std::uint32_t centuries = (4 * days + 102032) / 146097 + 15;
    const std::uint32_t julian = centuries + days - centuries / 4 + 2442113;
    const std::uint32_t twentieths = 20 * julian - 2442;
    const std::uint32_t years = twentieths / 7305;
    const std::uint32_t in_year = julian - 365 * years - twentieths / 29220;
    const std::uint32_t months = 1000 * in_year / 30601;  // 4 is March, 15 the next February
    const bool is_next_year = months > 13;
    return {.second = std::uint8_t(seconds % 60),
            .minute = std::uint8_t(seconds / 60 % 60),
            .hour = std::uint8_t(seconds / 3600 % 24),
            .day = std::uint8_t(in_year - 30 * months - 601 * months / 1000),
            .month = std::uint8_t(is_next_year ? months - 13 : months - 1),
            .unused = 0,
            .year = std::uint16_t(years - 4716 + is_next_year),
            .time_zone = std::int16_t(g.zone),
            .daylight_saving = 0};
}

// Null, or what has failed.
const char* set_clock(M2MB_RTC_TIME_T time) {
    const int clock = m2mb_rtc_open("/dev/rtc0", 0);
    if (clock == m2mb::kDeviceError) return "Cannot open rtc\r\n";
    const int result = m2mb_rtc_ioctl(clock, M2MB_RTC_SET_TIME, &time);
    m2mb_rtc_close(clock);
    return result == m2mb::kDeviceError ? "Failed setting system time.\r\n" : nullptr;
}

Answer tell_time(const Command& command, std::uint32_t unix_seconds) {
    const M2MB_RTC_TIME_T local = calendar_of(unix_seconds + g.zone * kQuarterHourS);
    command.say("#NTP: %02d/%02d/%02d, %02d:%02d:%02d+%02d", local.year - 2000, local.month,
                local.day, local.hour, local.minute, local.second, local.time_zone);
    const char* failure = g.sets_clock ? set_clock(calendar_of(unix_seconds)) : nullptr;
    return failure != nullptr ? refuse(command, failure) : kOk;
}

// ---- The query. Only the group's task answers the command, so a late result cannot do it again.

struct Result {
    M2MB_OS_SEM_T* has_come;
    std::int32_t error = 0;
    std::uint32_t seconds = 0;
};

void on_result(M2MB_NTP_T*, std::int32_t error, std::uint32_t, const M2MB_NTP_TIME_T* time,
               void* place) {
    auto& result = *static_cast<Result*>(place);
    result.error = error;
    if (time != nullptr) result.seconds = time->seconds;
    m2mb_os_sem_put(result.has_come);
}

bool start_query(M2MB_NTP_T* client) {
    char version[M2MB_NTP_VERSION_SIZE] = "";
    m2mb_ntp_version(client, version);
    GROUP_LOG(DEBUG, "NTP client version %s", version);
    if (m2mb_ntp_set_cid(client, g.cid) != m2mb::kDone) return false;
    if (at_ntp::check_network(g.cid) != at_ntp::Network::kUsable) {
        return wrong("enable network failed.");
    }
    const M2MB_NTP_QUERY_T query{g.timeout_s * 1000, g.port, g.server,
                                 std::uint8_t(g.authentication)};
    return m2mb_ntp_query(client, &query) == m2mb::kDone || wrong("query failed.");
}

Answer answer(const Command& command, const Result& result) {
    constexpr int kTimedOut = 400;
    if (m2mb_os_sem_get(result.has_come, kResultWaitTicks) != M2MB_OS_SUCCESS) {
        return refuse(command, "NTP - Timeout", kTimedOut);
    }
    if (result.error == M2MB_NTP_OK) return tell_time(command, result.seconds);
    char why[32];
    std::snprintf(why, sizeof why, "ntp error %d\r\n", int(result.error));
    return refuse(command, why);
}

void log_heap() {
    constexpr std::uint32_t kFreeBytes = 1, kUsableBytes = 2;
    std::uint32_t free = 0, total = 0;
    m2mb_os_getMemInfo(kFreeBytes, &free);
    m2mb_os_getMemInfo(kUsableBytes, &total);
    GROUP_LOG(DEBUG, "heap: %u of %u bytes are free", unsigned(free), unsigned(total));
}

Answer run_query(const Command& command) {
    log_heap();
    Result result{m2mb::make_semaphore("NPTSem")};
    M2MB_NTP_T* client = nullptr;
    const bool is_asked = result.has_come != nullptr &&
                          m2mb_ntp_init(&client, on_result, &result) == m2mb::kDone &&
                          start_query(client);
    const Answer told = is_asked ? answer(command, result) : kNotSupported;
    m2mb_ntp_deinit(client);
    m2mb_os_sem_deinit(result.has_come);
    log_heap();
    return told;
}

// ---- Commands

Answer query_time(const Command& command) {
    if (command.input.type == M2MB_ATP_TEST) {
        return command.say("#NTP: 64,(1-65535),(0-1),(%d-%d),(-47-48)", kShortestTimeoutS,
                           kLongestTimeoutS);
    }
    if (command.input.type != M2MB_ATP_SET || !take_query(command)) return kNotAllowed;
    return run_query(command);
}

Answer configure(const Command& command) {
    switch (command.input.type) {
        case M2MB_ATP_SET:
            return take_configuration(command) ? kOk : kNotAllowed;
        case M2MB_ATP_READ:
            return command.say("#NTPCFG: %u,%u", unsigned{g.cid}, unsigned{g.authentication});
        case M2MB_ATP_TEST:
            return command.say("#NTPCFG: (%d-%d),(0)", int{at_ntp::kFirstCid},
                               int{at_ntp::kLastCid});
        default:
            return kNotAllowed;
    }
}

constexpr easy_at_cmd kCommands[] = {
    {"#NTP", kAlways, serve<query_time>},
    {"#NTPCFG", kAlways, serve<configure>},
};

}  // namespace

int ntp_at_app_init() {
    g.group = easy_at_init("NTP_AT", kCommands, std::size(kCommands));
    return m2mb::done_if(g.group != nullptr);
}
