// The thread "iot_dss": carries the clients' requests out, one pass over the table at a time.
#include <algorithm>

#include "core/services/time/time.h"
#include "core/services/timer/timer.h"
#include "dataservices/iot_app/iot_dss/table.h"
#include "dataservices/iot_app/log/log.h"
#include "dataservices/iot_app/pcx/clients.h"

IOTAPP_LOG_SOURCE("iotapp_dss_util");

namespace iot_dss {
namespace {

// The largest value, so that std::min() lets a real wait replace it. work() takes it as "set no
// timer".
constexpr std::uint32_t kNoDeadline = 0xFFFFFFFF;
constexpr std::uint32_t kAskAgainSeconds = 1;
constexpr std::uint32_t kPauseMs = 100;

// What pass() does after a record: kPause sleeps kPauseMs before the next one, kGoOn takes the
// next at once, and kEndPass leaves the remaining records to a later pass.
enum class Next { kPause, kGoOn, kEndPass };

// The work on one record. It is the same registration only as long as `is_current` says so.
class Visit {
  public:
    // The registration and the handle are copied, because the place may be given to another client
    // while this visit is under way. `wait_s` is shared by the visits of a pass, and each may only
    // lower it.
    Visit(iot_dss_call& call, std::uint32_t& wait_s)
        : call_(call), registration_(call.registration), handle_(call.handle), wait_s_(wait_s) {}

    Next run() {
        if (!is_current()) return Next::kGoOn;
        // A start request for a call that is up stays set and does not keep a stop from being
        // carried out. A stop request for a call that is down also waits in the record.
        if (call_.start_requested && !call_.is_up()) return start();
        return call_.stop_requested && call_.is_up() ? stop() : Next::kPause;
    }

  private:
    // run() asks this without the lock as a first look. The steps that change the record ask again
    // once they hold the lock.
    bool is_current() const { return call_.in_use && call_.registration == registration_; }

    // The lock is not held here, as the steps take it themselves. Reports, the question to the
    // modem and the DSS call all come between those locked parts.
    Next start() {
        if (has_given_up()) {
            report(call_, registration_, kIotDssRetriesUsedUp);
            return Next::kGoOn;
        }
        if (!await_service()) {
            wait_s_ = std::min(wait_s_, kAskAgainSeconds);
            return Next::kEndPass;
        }
        // When DSS refuses at once, the refusal is passed on as a lost network, with no payload,
        // so that it takes the same way as a failure that is reported later.
        if (begin_attempt() && dxi_DSS_Start_Data_Call(handle_) != kDssOk) {
            IOTAPP_LOG(ERROR, "iot_dss : Start Data Call failed.\n");
            iot_dss_net_event_cb(handle_, &call_, DSS_EVT_NET_NO_NET, nullptr);
        }
        return Next::kPause;
    }

    // The first attempt is not a retry. With a retry_count of 3, attempts 1 to 4 are made, and the
    // next request finds attempts at 4 > 3 and is given up. With a retry_count of 0 there is no
    // limit.
    bool has_given_up() {
        Lock lock(table.mutex);
        if (!is_current() || call_.retry_count == 0 || call_.attempts <= call_.retry_count) {
            return false;
        }
        IOTAPP_LOG(ERROR,
                   "iot_dss : Maximum re-tries reached - APN(%s), family(%d), hndl(%p), "
                   "dss_hndl(%p)\n",
                   call_.apn.get(), call_.family, &call_, as_pointer(handle_));
        call_.start_requested = false;
        return true;
    }

    // False when the modem does not tell.
    bool await_service() {
        // Cleared before the modem is asked. A signal left from earlier would end the wait below
        // too soon, and one that comes between the answer and the wait must not be lost.
        kron_signal_clear(&table.signal, kFullService);
        const int service = iotapp_pcx_get_service_status();
        if (service < 0) IOTAPP_LOG(ERROR, "iot_dss : NAS API failed\n");
        if (service != 0) return service > 0;
        IOTAPP_LOG(ERROR, "iot_dss : No Service - wait for full service before retrying...\n");
        report(call_, registration_, kIotDssNoService);
        // This wait has no time limit and holds the whole thread, so the other records are served
        // only after service is back.
        kron_signal_wait(&table.signal, kFullService, kSignalClear);
        LWM2M_LOG(HIGH, "iot_dss : Full Service is back...\n");
        return true;
    }

    // The attempt is noted before it is made: its outcome, and the client's next request, may come
    // before the start has returned.
    bool begin_attempt() {
        Lock lock(table.mutex);
        if (!is_current()) return false;
        const char* apn = call_.apn.get();
        const std::uint32_t now = time_get_uptime_secs();
        LWM2M_LOG(HIGH,
                  "iot_dss : Current time(%d), Last retry(%d), Retry timeout(%d) - APN(%s), "
                  "family(%d), hndl(%p), dss_hndl(%p)\n",
                  now, call_.last_retry_s, call_.retry_timeout_s, apn, call_.family, &call_,
                  as_pointer(handle_));
        // The unsigned difference stays right when the uptime wraps. With a timeout of 60 and 45
        // seconds passed, the pass is asked to return in 15, and start_requested stays set for it.
        const std::uint32_t passed = now - call_.last_retry_s;
        if (passed < call_.retry_timeout_s) {
            wait_s_ = std::min(wait_s_, call_.retry_timeout_s - passed);
            return false;
        }
        LWM2M_LOG(HIGH,
                  "iot_dss : Start Data Call - APN(%s), family(%d), hndl(0x%x), dss_hndl(%p)\n",
                  apn, call_.family, reinterpret_cast<std::uint32_t>(&call_), as_pointer(handle_));
        call_.start_requested = false;
        call_.last_retry_s = now;
        LWM2M_LOG(HIGH, "iot_dss : Last retry(%d) - APN(%s), family(%d), hndl(%p), dss_hndl(%p)\n",
                  now, apn, call_.family, &call_, as_pointer(handle_));
        schedule_next();
        return true;
    }

    // `attempt` is the count before this attempt and so the index of the timeout that follows it.
    // With two timeouts, the first attempt takes entry 0, the second entry 1, and the third finds
    // none left. The check comes first, so that a retry_count of 0 does not touch the array.
    void schedule_next() {
        const std::uint32_t attempt = call_.attempts++;
        if (attempt >= call_.retry_count) {
            call_.retry_timeout_s = 0;
            return LWM2M_LOG(HIGH,
                             "iot_dss : No more retries available - APN(%s), family(%d), hndl(%p), "
                             "dss_hndl(%p)\n",
                             call_.apn.get(), call_.family, &call_, as_pointer(handle_));
        }
        call_.retry_timeout_s = call_.retry_timeouts_s.get()[attempt];
        wait_s_ = std::min(wait_s_, call_.retry_timeout_s);
        LWM2M_LOG(HIGH,
                  "iot_dss : Next retry - APN(%s), family(%d), retry_timeout(%d), retry_cntr(%d) "
                  "hndl(%p), dss_hndl(%p)\n",
                  call_.apn.get(), call_.family, call_.retry_timeout_s, call_.attempts, &call_,
                  as_pointer(handle_));
    }

    // Noted beforehand too, and taken back when it fails.
    Next stop() {
        {
            // The block ends the lock before DSS is called.
            Lock lock(table.mutex);
            if (!is_current()) return Next::kPause;
            LWM2M_LOG(HIGH, "iot_dss : Stop data call - APN(%s), hndl(%p)\n", call_.apn.get(),
                      &call_);
            note_stopped(true);
        }
        if (dxi_DSS_Stop_Data_Call(handle_) == kDssOk) return Next::kPause;
        IOTAPP_LOG(ERROR, "iot_dss : Stop data call failed\n");
        Lock lock(table.mutex);
        // The registration may have ended during the call, and a later user of the place must not
        // inherit the stop request.
        if (is_current()) note_stopped(false);
        return Next::kGoOn;
    }

    void note_stopped(bool stopped) {
        call_.stop_requested = !stopped;
        call_.stopped_on_request = stopped;
    }

    iot_dss_call& call_;
    const std::uint32_t registration_;
    const dss_handle handle_;
    std::uint32_t& wait_s_;
};

// The seconds until the next pass is due.
std::uint32_t pass() {
    std::uint32_t wait_s = kNoDeadline;
    for (iot_dss_call& call : table.calls) {
        const Next next = Visit(call, wait_s).run();
        // Without an answer from the modem the other starts would fare no better. `wait_s` is at
        // most kAskAgainSeconds by now, so the next pass comes soon.
        if (next == Next::kEndPass) break;
        if (next == Next::kPause) timer_sleep_ms(kPauseMs);
    }
    return wait_s;
}

}  // namespace

void work(void*) {
    timer_type timer{};
    timer_def_osal(&timer, &timer_non_deferrable_group, kTimerNotifySignal, &table.signal,
                   kTimeOver);
    // The first round only waits, since no deadline is known before a pass. A wait of 0 goes
    // straight to the next pass.
    for (std::uint32_t wait_s = kNoDeadline;; wait_s = pass()) {
        LWM2M_LOG(HIGH, "iot_dss : Signal wait for %u secs\n", wait_s);
        if (wait_s == 0) continue;
        if (wait_s != kNoDeadline) timer_set_64(&timer, wait_s, 0, units::kSeconds);
        // It does not matter which signal ends the wait: the requests stand in the records, and
        // the pass looks at all of them.
        kron_signal_wait(&table.signal, kStartRequest | kStopRequest | kTimeOver, kSignalClear);
        // After a request the timer may still be running. The coming pass works out a new
        // deadline, so the old one must go.
        timer_clr_64(&timer, units::kSeconds);
    }
}

}  // namespace iot_dss
