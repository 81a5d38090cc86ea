// Device management: identity, operating mode, power saving mode.
#include "platform/modem/idl/dms.h"

#include <algorithm>

#include "platform/hw/rtc.h"
#include "platform/log/log.h"
#include "platform/modem/services/at_settings.h"
#include "platform/modem/services/mode.h"
#include "platform/modem/services/service.h"
#include "platform/modem/services/store.h"

namespace modem {
namespace {

// Answers device queries from the shared state() and plays mode changes and power saving with two
// one-second timers. Mode requests and the free set_mode() both end in Dms::set_mode, which
// records the mode, tells listeners and either switches the radio off or leaves its start to a
// timer. Power saving values live in psm_; changes to the switch and its two timers go through
// change_psm, which writes the store before it touches memory and then indicates the difference.
// Script steps and settings enter by the same methods, so that clients see the indications they
// would otherwise get.
constexpr std::uint32_t kRadioStartMs = 1000;
constexpr std::uint32_t kEnterPsmMs = 1000;
constexpr std::uint32_t kModemDecides = 2;

// Only enabled, active_s and periodic_s are kept in the store; the rest start from these defaults
// with each new object.
struct Psm {
    bool enabled = false;
    std::uint32_t active_s = 60;
    std::uint32_t periodic_s = 3600;
    std::uint32_t threshold_s = 60;
    std::uint32_t version = 1;  // 1: the firmware decides, 2: the modem does
    // Empty until the script sets them, and then the configuration answer marks them as present; a
    // set value of 0 is thus told apart from none.
    std::optional<std::uint32_t> window_s, boot_s;
};

// What +CFUN tells of a mode that was set without it.
std::uint8_t level_of(dms_operating_mode mode) {
    constexpr std::uint8_t kMinimum = 0, kFull = 1, kRadioOff = 4, kPowerSaving = 5;
    // Power saving outlives a request for online: level 5 stays 5, while 0 or 4 becomes 1. This
    // reads the level in force, so it has to run before the new one is stored.
    if (mode == kDmsOnline) return state().level == kPowerSaving ? kPowerSaving : kFull;
    return mode == kDmsLowPower || mode == kDmsPersistentLowPower ? kRadioOff : kMinimum;
}

class Dms : public NamedService {
  public:
    Dms() : NamedService("dms", kDmsService) {
        load();
        answer_identity();
        answer_mode();
        answer_psm();
        add_settings();
    }

    // Mode and level are stored together, but only a new mode touches the radio. Going from level
    // 1 to 5 while online is announced and leaves the radio and its timer as they are.
    void set_mode(dms_operating_mode mode, std::uint8_t level) {
        State& now = state();
        const bool changed = mode != now.mode;
        // Asking for online twice does not restart the radio's second.
        if (!changed && level == now.level) return;
        // Stored before anyone is told, so that a listener that reads state() finds the new mode.
        now.mode = mode;
        now.level = level;
        if (changed) {
            indicate(kDmsEventReport, dms_event_report_ind{1, mode});
            // A start still pending from an earlier online would otherwise switch the radio on
            // after the mode had moved on.
            radio_start_.stop();
            if (mode == kDmsOnline) radio_start_.start(kRadioStartMs);
            // Off takes effect at once, while on waits for the timer.
            if (mode != kDmsOnline) switch_radio(false);
        }
        announce(Change::kMode);
    }

  private:
    // The handlers read state() when they are called, so a setting that the script changes later
    // shows in the next answer.
    void answer_identity() {
        on(kDmsGetManufacturer,
           [](dms_manufacturer_resp& out) { put_text(out.manufacturer, state().manufacturer); });
        on(kDmsGetModel, [](dms_model_resp& out) { put_text(out.model, state().model); });
        on(kDmsGetRevision, [](dms_revision_resp& out) {
            put_text(out.firmware, state().firmware);
            out.hardware_present = 1;
            put_text(out.hardware, state().hardware);
        });
        on(kDmsGetSubscriberNumbers, [](dms_subscriber_numbers_resp& out) {
            // A SIM without a number of its own is answered like no SIM at all.
            if (state().sim == Sim::kAbsent || state().msisdn.empty()) {
                return kPcxErrorNotProvisioned;
            }
            put_text(out.msisdn, state().msisdn);
            return kPcxErrorNone;
        });
        on(kDmsGetSerialNumbers, [](dms_serial_numbers_resp& out) {
            out.imei_present = 1;
            put_text(out.imei, state().imei);
            out.software_version_present = 1;
            put_text(out.software_version, state().software_number);
        });
        on(kDmsGetPowerState, [](dms_power_state_resp& out) {
            constexpr std::uint8_t kExternalPower = 1;
            out.power = {.status = kExternalPower, .battery_level = 100};
        });
        on(kDmsGetHardwareRevision,
           [](dms_hardware_revision_resp& out) { put_text(out.hardware, state().hardware); });
        on(kDmsGetSoftwareVersions, [](dms_software_versions_resp& out) {
            constexpr std::uint32_t kModemBuild = 9;
            const State& now = state();
            // Model "M" and firmware "1" give "M", a line feed, "1" and a carriage return in one
            // text.
            put_text(out.first, now.model + "\n" + now.firmware + "\r");
            out.second_present = 1;
            put_text(out.second, now.firmware);
            out.images_present = 1;
            out.images_count = 1;
            out.images[0].type = kModemBuild;
            put_text(out.images[0].version, now.model + "-MODEM-" + now.firmware);
        });
    }

    void answer_mode() {
        on(kDmsEventReport, [](Client& client, const dms_event_report_req& in) {
            // A request that leaves the field out keeps the client's earlier choice.
            if (in.operating_mode_present) client.want(kDmsEventReport, in.operating_mode != 0);
        });
        on(kDmsGetOperatingMode, [](dms_get_operating_mode_resp& out) { out.mode = state().mode; });
        on(kDmsSetOperatingMode, [this](const dms_set_operating_mode_req& in) {
            // Checked on the raw number, before the cast makes an enumerator of it.
            if (in.mode > kDmsPersistentLowPower) return kPcxErrorBadArgument;
            const auto mode = static_cast<dms_operating_mode>(in.mode);
            // The argument is worked out before set_mode runs, so level_of still sees the old
            // level.
            set_mode(mode, level_of(mode));
            return kPcxErrorNone;
        });
        on(kDmsGetCmee, [](dms_get_cmee_resp& out) {
            out.cmee_present = 1;
            out.cmee = static_cast<std::uint8_t>(at_setting("+CMEE"));
        });
    }

    void answer_psm() {
        on(kDmsRegisterIndications, [](Client& client, const dms_indication_register_req& in) {
            if (in.psm_status_present) client.want(kDmsPsmStatus, in.psm_status != 0);
            if (in.psm_config_present) client.want(kDmsPsmConfigChanged, in.psm_config != 0);
        });
        on(kDmsGetPsmConfig, [this](dms_get_psm_config_resp& out) {
            out.enabled_present = out.threshold_s_present = out.out_of_service_s_present = 1;
            out.active_timer_s_present = out.periodic_timer_s_present = 1;
            out.randomisation_s_present = psm_.window_s.has_value();
            // The value is 0 when the flag beside it says absent.
            out.randomisation_s = psm_.window_s.value_or(0);
            out.boot_adjustment_s_present = psm_.boot_s.has_value();
            out.boot_adjustment_s = psm_.boot_s.value_or(0);
            out.enabled = psm_.enabled;
            out.threshold_s = psm_.threshold_s;
            // Derived, not set on its own: a threshold of 60 gives 120.
            out.out_of_service_s = 2 * psm_.threshold_s;
            out.active_timer_s = psm_.active_s;
            out.periodic_timer_s = psm_.periodic_s;
        });
        on(kDmsEnterPsm, [this](const dms_enter_psm_req& in) {
            // Whoever is no longer ready before the second is over keeps the modem awake.
            enter_psm_.stop();
            // A request that is not ready has done its work by stopping the timer above.
            if (!in.ready_present || in.ready == 0) return;
            const std::uint32_t seconds = in.duration_s_present ? in.duration_s : psm_.periodic_s;
            log_line("modem: power saving for %u seconds, active time %u", seconds, psm_.active_s);
            if (psm_.version == kModemDecides) {
                // The earlier of the two wins: a duration of 7200 with a periodic timer of 3600
                // arms the alarm for 3600.
                hw::rtc_arm_alarm(std::min(seconds, psm_.periodic_s));  // for its update
            }
            // Entry is told when this runs out, unless another request or a "psm rejected" step
            // stops it first.
            enter_psm_.start(kEnterPsmMs);
        });
        on(kDmsSetPsmConfig, [this](const dms_set_psm_config_req& in) {
            // Works on a copy: fields that the request leaves out keep their values, and psm_
            // stays whole if the store refuses.
            Psm wanted = psm_;
            if (in.enabled_present) wanted.enabled = in.enabled != 0;
            if (in.active_timer_s_present) wanted.active_s = in.active_timer_s;
            if (in.periodic_timer_s_present) wanted.periodic_s = in.periodic_timer_s;
            return answer_kept(change_psm(wanted));
        });
        on(kDmsGetCapability, [this](dms_get_capability_resp& out) {
            out.psm_version_present = 1;
            out.psm_version = psm_.version;
        });
        step("psm", [this](Words& words) { return read_psm(words); });
    }

    // Words are read at once and their values captured by copy, so the returned action does not
    // depend on the words any longer.
    void add_settings() {
        digits_setting("imei", &State::imei, 15, 15);
        digits_setting("svn", &State::software_number, 2, 2);
        setting("model", &State::model);
        setting("psm", [this](Words& words) -> Action {
            return [this, enabled = words.number(0, 1) != 0] {
                // Copied when the action runs, not when the line is read, so that timers changed
                // in between are not undone.
                Psm wanted = psm_;
                wanted.enabled = enabled;
                change_psm(wanted);
            };
        });
        setting("psm_version", [this](Words& words) -> Action {
            // Set directly: this is neither kept in the store nor indicated, unlike the switch
            // above.
            return [this, version = words.number(1, 2)] { psm_.version = version; };
        });
        setting("psm_window", [this](Words& words) -> Action {
            return [this, seconds = words.number(0, 0x7FFFFFFF)] { psm_.window_s = seconds; };
        });
        setting("psm_boot", [this](Words& words) -> Action {
            return [this, seconds = words.number(0, 0x7FFFFFFF)] { psm_.boot_s = seconds; };
        });
        setting("psm_threshold", [this](Words& words) -> Action {
            return [this, seconds = words.number(0, 0x7FFFFFFF)] { psm_.threshold_s = seconds; };
        });
    }

    // Fills the indication while reading and returns an action that sends it. An unknown word
    // gives a null action.
    Action read_psm(Words& words) {
        constexpr std::uint32_t kMostReason = 3, kMostSeconds = 0x7FFFFFFF;
        dms_psm_status_ind status{};
        const auto seconds = [&] {
            status.periodic_timer_s_present = 1;
            status.periodic_timer_s = words.number(0, kMostSeconds);
        };
        if (words.is("entered")) {
            return [this] { entered_psm(); };
        } else if (words.is("rejected")) {
            status.status = kDmsPsmRejected;
            status.reject_reason_present = 1;
            status.reject_reason = words.number(0, kMostReason);
        } else if (words.is("ready")) {
            status.status = kDmsPsmReady;
            seconds();
        } else if (words.is("out")) {
            status.status = kDmsPsmOutOfService;
        } else if (words.is("limited")) {
            status.status = kDmsPsmLimited;
        } else if (words.is("auto")) {
            status.status = kDmsPsmAutoReady;
            seconds();
        } else {
            return nullptr;
        }
        // The status is captured by copy, since the local one is gone when the action runs.
        return [this, status] {
            // Without this the pending timer would report entry after the rejection.
            if (status.status == kDmsPsmRejected) enter_psm_.stop();
            indicate(kDmsPsmStatus, status);
        };
    }

    // Reached from the timer and from the script's "entered"; the status field keeps its zero from
    // the initialisation.
    void entered_psm() {
        dms_psm_status_ind status{};
        status.periodic_timer_s_present = 1;
        status.periodic_timer_s = psm_.periodic_s;
        indicate(kDmsPsmStatus, status);
    }

    // Only what has changed is told.
    bool change_psm(const Psm& wanted) {
        dms_psm_config_ind change{};
        // The values are filled in regardless; the flags say which of them differ. A change of
        // active_s from 60 to 30 marks just that one.
        change.enabled_present = wanted.enabled != psm_.enabled;
        change.enabled = wanted.enabled;
        change.active_timer_s_present = wanted.active_s != psm_.active_s;
        change.active_timer_s = wanted.active_s;
        change.periodic_timer_s_present = wanted.periodic_s != psm_.periodic_s;
        change.periodic_timer_s = wanted.periodic_s;
        if (!change.enabled_present && !change.active_timer_s_present &&
            !change.periodic_timer_s_present) {
            // Nothing differs, which counts as success without a write or an indication.
            return true;
        }
        // Written first: if that fails, memory and listeners both stay with the old values.
        if (!save(wanted)) return false;
        psm_ = wanted;
        indicate(kDmsPsmConfigChanged, change);
        return true;
    }

    // Also the radio timer's action, so both directions reach the services that follow the
    // network.
    void switch_radio(bool on) {
        state().radio = on;
        announce(Change::kNetwork);
    }

    void load() {
        const auto bytes = kept("psm");
        if (!bytes) return;
        ByteReader in{std::span(*bytes)};
        // Read into a fresh value, so that a record that is too short leaves the defaults in psm_
        // instead of half of them.
        Psm psm;
        psm.enabled = in.u8() != 0;
        psm.active_s = in.le32();
        psm.periodic_s = in.le32();
        if (in.ok()) psm_ = psm;
    }
    static bool save(const Psm& psm) {
        // One byte for the switch and two numbers of four bytes make 9; the order must match
        // load().
        std::uint8_t bytes[9];
        ByteWriter out(bytes);
        out.u8(psm.enabled);
        out.le32(psm.active_s);
        out.le32(psm.periodic_s);
        return keep("psm", out.written());
    }

    Psm psm_;
    Timer radio_start_{[this] { switch_radio(true); }};
    Timer enter_psm_{[this] { entered_psm(); }};
};

Dms& dms() {
    // Made on first use and not deleted; dms_service() and the free set_mode() share this one
    // object.
    static Dms& service = *new Dms;
    return service;
}

}  // namespace

NamedService& dms_service() { return dms(); }

// Here the caller names the level itself, where a client's request has it worked out by level_of.
void set_mode(dms_operating_mode mode, std::uint8_t level) { dms().set_mode(mode, level); }

}  // namespace modem
