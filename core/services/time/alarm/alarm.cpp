#include "core/services/time/alarm/alarm.h"

#include <optional>

#include "core/kernel/mutexes.h"
#include "core/kernel/start_thread.h"
#include "core/kernel/time_counts.h"
#include "core/mproc/pcx/csi.h"
#include "core/services/msg/msg.h"
#include "core/systemdrivers/pm/rtc.h"
#include "platform/modem/idl/rtc.h"

namespace {

constexpr std::uint32_t kEvent = 0x4000000;
constexpr std::uint64_t kPollCounts = 650 * kKronCountsPerMs;
constexpr std::uint32_t kAlarm = 1;
constexpr std::int32_t kNotSent = 3;

enum Status : std::int32_t { kFailed = -1, kSet = 1, kDeleted = 2, kExpired = 3 };

// The chip has one alarm, which others may write.
struct Alarm {
    std::uint32_t seconds;  // as it was asked for
    std::int64_t due;       // on the real-time clock
};

struct {
    kron_signal_t signal;
    kron_mutex_t mutex;  // for `alarm`
    pcx_os_params params;
    kron_thread_t thread;
    std::optional<Alarm> alarm;
    pcx_connection client;  // that armed the alarm; null when it has gone
} g;

void store(std::optional<Alarm> alarm) {
    const Lock lock(g.mutex);
    g.alarm = alarm;
}

Status pcx_rtc_set_alarm_time(pcx_connection client, const rtc_set_alarm_req* request) {
    if (request == nullptr) {
        MSG(kMsgError, "pcx_rtc_svc.c: pcx_rtc_set_alarm_time: req_msg NULL");
        return kFailed;
    }
    if (request->seconds == 0) {
        MSG(kMsgError,
            "pcx_rtc_svc.c: pcx_rtc_set_alarm_time: expiration time must be greater then zero");
        return kFailed;
    }
    const int disabled = pm_rtc_disable_alarm1();
    MSG(kMsgHigh, "pcx_rtc_svc.c: pcx_rtc_set_alarm_time: pm_reset_rtc_alarm returns %d", disabled);
    store({});
    const std::int64_t now = pcx_rtc_get_seconds();
    MSG(kMsgHigh, "pcx_rtc_svc.c: pcx_rtc_set_alarm_time: RTC in seconds %u", std::uint32_t(now));
    if (now < 0 || now + request->seconds > UINT32_MAX) return kFailed;

    pm_rtc_julian due;
    time_jul_from_secs(static_cast<std::uint32_t>(now + request->seconds), &due);
    if (pm_rtc_alarm_rw_in_mode(kRtc24Hours, kRtcWrite, kAlarm, &due) != kPmOk) return kFailed;
    g.client = client;
    store(Alarm{request->seconds, now + request->seconds});
    return kSet;
}

Status pcx_rtc_del_alarm_time() {
    const int result = pm_rtc_disable_alarm1();
    MSG(kMsgHigh, "pcx_rtc_svc.c: pcx_rtc_del_alarm_time() pm_reset_rtc_alarm returns %d", result);
    store({});
    return result == kPmOk ? kDeleted : kFailed;
}

template <typename Response>
std::int32_t answer(pcx_request_handle handle, std::uint32_t message, const Response& response) {
    const std::int32_t result = pcx_csi_send_resp(handle, message, &response, sizeof response);
    if (result == kPcxOk) return 0;
    MSG(kMsgError, "pcx_rtc_svc.c:pcx_csi_send_resp returned error: %d\n", result);
    return kNotSent;
}

std::int32_t process(void* client, pcx_request_handle handle, std::uint32_t message, void* request,
                     std::uint32_t, void*) {
    if (message == kRtcThird) return answer(handle, message, rtc_third_resp{});
    pcx_result_resp response{};
    response.error = message == kRtcDeleteAlarm
                         ? pcx_rtc_del_alarm_time()
                         : pcx_rtc_set_alarm_time(static_cast<pcx_connection>(client),
                                                  static_cast<const rtc_set_alarm_req*>(request));
    return answer(handle, message, response);
}

std::int32_t connect(pcx_connection client, void*, void** out) {
    *out = client;
    return 0;
}

void disconnect(void* client, void*) {
    if (client == g.client) g.client = nullptr;
}

pcx_service_handle pcx_rtc_service_register() {
    g.params.signal = &g.signal;
    g.params.event_bits = kEvent;
    pcx_service_handle service;
    const std::int32_t result = pcx_csi_register_with_options(
        kRtcService, connect, disconnect, process, nullptr, &g.params, nullptr, &service);
    return result == kPcxOk ? service : nullptr;
}

void pcx_rtc_send_alarm_ind(int id, Status status) {
    MSG(kMsgHigh, "pcx_rtc_svc.c:sending RTC alarm indication: indication_id = %d, status = %d", id,
        int{status});
    rtc_alarm_ind indication{};
    indication.alarm.status = status;
    const std::int32_t result = pcx_csi_send_ind(g.client, id, &indication, sizeof indication);
    MSG(kMsgHigh, "pcx_rtc_svc.c:sent RTC alarm indication: ret = %d", result);
    if (status == kExpired) store({});
}

// False when there is no more to wait for.
bool poll() {
    bool armed, expired;
    const int result = pcx_rtc_get_alarm_state(&armed, &expired);
    MSG(kMsgLow,
        "pcx_rtc_svc_main.c:pcx_rtc_service_thread: ret = %d, alarm_init = %d, alarm_expired = %d",
        result, int{armed}, int{expired});
    if (expired) pcx_rtc_send_alarm_ind(kRtcAlarmExpired, kExpired);
    return armed && !expired;
}

void pcx_rtc_service_thread(void*) {
    const pcx_service_handle service = pcx_rtc_service_register();
    if (service == nullptr) return MSG_ERROR("pcx_rtc_svc_main.c:Unable to start rtc service!");
    for (bool polls = false;;) {
        std::uint32_t bits;
        const std::uint64_t timeout = polls ? kPollCounts : kKronForever;
        if (kron_signal_wait_timed(&g.signal, kEvent, kSignalClear, &bits, timeout) == 0) {
            pcx_csi_handle_event(service, &g.params);
        }
        polls = poll();
    }
}

}  // namespace

void pcx_rtc_service_start() {
    kron_signal_init(&g.signal);
    kron_pimutex_init(&g.mutex);
    start_thread(&g.thread, "PCX_RTC_SVC", 10, 2048, pcx_rtc_service_thread);
}

int pcx_rtc_get_alarm_state(bool* armed, bool* expired) {
    const Lock lock(g.mutex);
    *armed = g.alarm.has_value();
    *expired = false;
    if (!*armed) return 0;
    const std::int64_t now = pcx_rtc_get_seconds();
    if (now < 0) return -1;
    *expired = now >= g.alarm->due;
    return 0;
}

int pcx_rtc_get_expiration(std::uint32_t* seconds) {
    const Lock lock(g.mutex);
    if (!g.alarm) return 0;
    *seconds = g.alarm->seconds;
    return 1;
}

std::int64_t pcx_rtc_get_seconds() {
    pm_rtc_julian now;
    if (pm_rtc_rw_in_mode(kRtc24Hours, kRtcRead, &now) != kPmOk) return -1;
    return time_jul_to_secs(&now);
}

int pcx_rtc_get_alarm_status() {
    std::uint8_t expired;
    return pm_rtc_get_alarm_status(&expired) == kPmOk ? expired : -1;
}

int pcx_rtc_get_not_running() {
    std::uint8_t stood;
    return pm_rtc_get_status_field(&stood) == kPmOk ? stood : -1;
}
