// What the modem's processors trace: settings that are kept and given back.
#include "platform/modem/idl/trace.h"

#include <map>
#include <tuple>

#include "platform/modem/services/service.h"

namespace modem {
namespace {

// Keeps trace settings in one map, under their kind, their subsystem and a number, and gives them
// back on request. The set and get handlers differ only in the key they build; both paths check
// the subsystem before they touch the map. A setting for all subsystems is written out to each of
// them, so that a later get needs a single lookup. Hardware events are only checked and leave
// nothing in the map.
constexpr std::uint32_t kSubsystems = 10;  // from 1
constexpr std::uint32_t kAllSubsystems = 255;

enum class Kind { kProcessor, kSoftware, kEntity, kEvent };

class Trace : public NamedService {
  public:
    Trace() : NamedService("trace", kTraceService) {
        answer_whole(kTraceSetProcessor, kTraceGetProcessor, Kind::kProcessor);
        answer_whole(kTraceSetSoftware, kTraceGetSoftware, Kind::kSoftware);
        on(kTraceSetEntity, [this](const trace_numbered_req& in) {
            return set(Kind::kEntity, in.subsystem, in.one.number, in.one.setting);
        });
        on(kTraceGetEntity, [this](const trace_numbered_req& in, trace_get_resp& out) {
            return get(Kind::kEntity, in.subsystem, in.one.number, out);
        });
        on(kTraceSetEvent, [this](const trace_numbered_req& in) {
            return set(Kind::kEvent, in.subsystem, in.one.number, in.one.setting);
        });
        on(kTraceSetHardwareEvents, [](const trace_hardware_req& in) {
            // The operations up to kTraceRegister are taken; the answer depends on this check
            // alone.
            const bool known = exists(in.subsystem) && in.events.operation <= kTraceRegister;
            return known ? kPcxErrorNone : kPcxErrorBadArgument;
        });
    }

  private:
    // A processor that restarts has forgotten them.
    void client_gone(Client&) override {
        if (!is_up()) settings_.clear();
    }

    // Takes 1 to 10 and 255; 0 and 11, for example, are refused.
    static bool exists(std::uint32_t subsystem) {
        return (subsystem != 0 && subsystem <= kSubsystems) || subsystem == kAllSubsystems;
    }

    // Settings without a number of their own are kept under number 0; the kind in the key keeps
    // them apart from a numbered setting 0. The handlers run after this method has returned, so
    // they hold copies of its arguments.
    void answer_whole(std::uint16_t set_message, std::uint16_t get_message, Kind kind) {
        on(set_message,
           [=, this](const trace_set_req& in) { return set(kind, in.subsystem, 0, in.setting); });
        on(get_message, [=, this](const trace_get_req& in, trace_get_resp& out) {
            return get(kind, in.subsystem, 0, out);
        });
    }

    pcx_service_error set(Kind kind, std::uint32_t subsystem, std::uint32_t number,
                          std::uint32_t setting) {
        if (!exists(subsystem)) return kPcxErrorBadArgument;
        settings_[{kind, subsystem, number}] = setting;
        // Runs only for 255, which by then has its own entry. A later set for subsystem 3 changes
        // 3 alone: 4 still gives the common setting, and so does 255.
        for (std::uint32_t each = 1; subsystem == kAllSubsystems && each <= kSubsystems; ++each) {
            settings_[{kind, each, number}] = setting;
        }
        return kPcxErrorNone;
    }

    pcx_service_error get(Kind kind, std::uint32_t subsystem, std::uint32_t number,
                          trace_get_resp& out) {
        if (!exists(subsystem)) return kPcxErrorBadArgument;
        out.setting_present = 1;
        // A setting that was not made reads as 0, as the map adds a zero entry for a new key. It
        // is marked as present all the same.
        out.setting = settings_[{kind, subsystem, number}];
        return kPcxErrorNone;
    }

    std::map<std::tuple<Kind, std::uint32_t, std::uint32_t>, std::uint32_t> settings_;
};

}  // namespace

NamedService& trace_service() {
    static Trace& service = *new Trace;
    return service;
}

}  // namespace modem
