#include "m2m/lwm2m/objects/framework/framework.h"
#include "m2m/m2mb/power/power.h"

TRACE_SOURCE("brant_objects", TC_LWM2M);

namespace lwm2m::objects {
namespace {

struct Reboot {
    TarnStaticClient* client;
    void (*last_step)(TarnStaticClient* client);
};

void on_due(Timer* timer, void* argument) {
    const m2mb::Ptr<Reboot> reboot(static_cast<Reboot*>(argument));
    brant_lwm2m_utils_tmr_stop(timer);
    if (reboot->last_step != nullptr) reboot->last_step(reboot->client);
    AGENT_TRACE(LOG, "Reboot scheduled from server");
    m2mb_power_reboot(nullptr);
}

}  // namespace

bool schedule_reboot(TarnStaticClient* client, void (*last_step)(TarnStaticClient* client)) {
    auto reboot = m2mb::make<Reboot>();
    if (reboot == nullptr) return false;
    *reboot = {client, last_step};
    Timer* timer = nullptr;
    if (brant_lwm2m_utils_tmr_start(&timer, kRebootDelayMs, on_due, reboot.get()) != 0)
        return false;
    reboot.release();
    return true;
}

bool announce_reboot(RebootReason reason) {
    const InfoNotice notice{.kind = static_cast<std::uint8_t>(reason), .value = kRebootDelayMs};
    return session().brant_lwm2m_sm_exists() && send_news(kAgentBrn, kInfoInd, notice) == 0;
}

}  // namespace lwm2m::objects
