#include "m2m/at/ntp/ntp.h"

#include <cstdio>
#include <cstring>
#include <iterator>

#include "m2m/at/ntp/network.h"
#include "m2m/at/param/param.h"
#include "m2m/at/task/easy_at.h"
#include "m2m/m2mb/ntp/ntp.h"
#include "m2m/m2mb/os/making.h"
#include "m2m/m2mb/rtc/rtc.h"
#include "m2m/m2mb/trace/trace.h"

#define GROUP_LOG(level, ...) \
    easy_at_log(g.group, "ntp_at", __LINE__, M2MB_TRACE_##level, __VA_ARGS__)

namespace {

constexpr std::int32_t kNotAllowed = 3, kNotSupported = 4, kTimedOut = 400;  // of +CME ERROR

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

struct Command : easy_at_command {
    const M2MB_ATP_PARAM_T& input;

    // An empty parameter is given, and wrong.
    bool has(unsigned index) const { return index < input.count; }
    const char* operator[](unsigned index) const {
        return input.parameters[index] != nullptr ? input.parameters[index] : "";
    }

    // The line's first value is the command's name.
    template <typename... Values>
    void say(const char* format, Values... values) const {
        char line[64];
        std::snprintf(line, sizeof line, format, input.command, values...);
        m2mb_atp_msgout(parser, instance, line);
    }
    void finish() const { m2mb_atp_release(parser, instance, M2MB_ATP_OK, 0); }
    void refuse(std::int32_t code = kNotAllowed) const {
        easy_at_release_cme(g.group, this, code, nullptr);
    }
    void refuse(std::int32_t code, const char* text) const {
        easy_at_release_cme(g.group, this, code, "%s", text);
    }
};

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

bool take_query(const Command& command) {
    if (!command.has(1) || !take_server(command[0])) return false;
    if (!take_number(command[1], 1, UINT16_MAX, "port out of range", g.port)) return false;
    if (command.has(2) && !take_clock_switch(command[2])) return false;
    if (command.has(3) && !take_number(command[3], kShortestTimeoutS, kLongestTimeoutS,
                                       "timeout out of range", g.timeout_s)) {
        return false;
    }
    return !command.has(4) || take_zone(command[4]);
}

bool take_configuration(const Command& command) {
    if (!command.has(0)) return false;
    if (!take_number(command[0], at_ntp::kFirstCid, at_ntp::kLastCid, "CID of range", g.cid)) {
        return false;
    }
    if (!command.has(1)) return true;
    const std::uint32_t most = command.has(2) ? kLastAuthentication : 0;
    if (!take_number(command[1], 0, most, "auth type of range", g.authentication)) return false;
    return g.authentication == 0 || command.has(3) || wrong("Operation not allowed!");
}

// ---- The answer

// By way of the Julian day number. The time service's calendar knows no date before 1980.
M2MB_RTC_TIME_T local_time_of(std::uint32_t unix_seconds) {
    const std::uint32_t seconds = unix_seconds + g.zone * kQuarterHourS;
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

void tell_time(const Command& command, std::uint32_t unix_seconds) {
    const M2MB_RTC_TIME_T time = local_time_of(unix_seconds);
    command.say("%s: %02d/%02d/%02d, %02d:%02d:%02d+%02d", time.year - 2000, time.month, time.day,
                time.hour, time.minute, time.second, time.time_zone);
    const char* failure = g.sets_clock ? set_clock(time) : nullptr;
    failure != nullptr ? command.refuse(kNotAllowed, failure) : command.finish();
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

void answer(const Command& command, const Result& result) {
    if (m2mb_os_sem_get(result.has_come, kResultWaitTicks) != M2MB_OS_SUCCESS) {
        command.refuse(kTimedOut, "NTP - Timeout");
    } else if (result.error != M2MB_NTP_OK) {
        easy_at_release_cme(g.group, &command, kNotAllowed, "ntp error %d\r\n", int(result.error));
    } else {
        tell_time(command, result.seconds);
    }
}

void log_heap() {
    constexpr std::uint32_t kFreeBytes = 1, kUsableBytes = 2;
    std::uint32_t free = 0, total = 0;
    m2mb_os_getMemInfo(kFreeBytes, &free);
    m2mb_os_getMemInfo(kUsableBytes, &total);
    GROUP_LOG(DEBUG, "heap: %u of %u bytes are free", unsigned(free), unsigned(total));
}

void run_query(const Command& command) {
    log_heap();
    Result result{m2mb::make_semaphore("NPTSem")};
    M2MB_NTP_T* client = nullptr;
    const bool is_asked = result.has_come != nullptr &&
                          m2mb_ntp_init(&client, on_result, &result) == m2mb::kDone &&
                          start_query(client);
    is_asked ? answer(command, result) : command.refuse(kNotSupported);
    m2mb_ntp_deinit(client);
    m2mb_os_sem_deinit(result.has_come);
    log_heap();
}

// ---- Commands

void query_time(const Command& command) {
    if (command.input.type == M2MB_ATP_TEST) {
        command.say("%s: 64,(1-65535),(0-1),(%d-%d),(-47-48)", kShortestTimeoutS, kLongestTimeoutS);
        return command.finish();
    }
    if (command.input.type != M2MB_ATP_SET || !take_query(command)) return command.refuse();
    run_query(command);
}

void configure(const Command& command) {
    if (command.input.type == M2MB_ATP_READ) {
        command.say("%s: %u,%u", unsigned{g.cid}, unsigned{g.authentication});
    } else if (command.input.type == M2MB_ATP_TEST) {
        command.say("%s: (%d-%d),(%d)", int{at_ntp::kFirstCid}, int{at_ntp::kLastCid}, 0);
    } else if (command.input.type != M2MB_ATP_SET || !take_configuration(command)) {
        return command.refuse();
    }
    command.finish();
}

template <void (*kRun)(const Command&)>
void handle(M2MB_ATP_T* parser, std::uint16_t instance) {
    M2MB_ATP_PARAM_T* input = nullptr;
    if (m2mb_atp_get_input_data(parser, instance, &input) != m2mb::kDone) return;
    kRun({{parser, instance}, *input});
}

constexpr std::uint16_t kAlways = M2MB_ATP_WITHOUT_PIN | M2MB_ATP_WITHOUT_SIM;
constexpr easy_at_cmd kCommands[] = {
    {"#NTP", kAlways, handle<query_time>},
    {"#NTPCFG", kAlways, handle<configure>},
};

}  // namespace

int ntp_at_app_init() {
    g.group = easy_at_init("NTP_AT", kCommands, std::size(kCommands));
    return m2mb::done_if(g.group != nullptr);
}
