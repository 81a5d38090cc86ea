#include <algorithm>
#include <utility>

#include "m2m/lwm2m/base/base.h"
#include "m2m/lwm2m/client/client.h"
#include "m2m/lwm2m/services/services.h"
#include "m2m/lwm2m/session/session.h"
#include "m2m/lwm2m/start/task.h"
#include "m2m/m2mb/pdp/pdp.h"

TRACE_SOURCE("lwm2m_main_task", TC_LWM2M);

using namespace lwm2m;

namespace {

constexpr int kLongestPause = 10;  // of 30 s

bool fail(const char* why) {
    AGENT_TRACE(ERROR, "%s", why);
    return false;
}

// The context as one turn finds it. Each step answers whether all went well.
struct Context {
    Task task;
    int apn_class;
    bool is_brant;
    bool verbose;
    bool is_active;
    std::uint8_t cid = 0;
    bool is_by_user = false;
    std::uint8_t status = kPdpNone;

    void forget() const {
        if (setTaskLwm2mPdpActivated(task, cid, kPdpNone, Lwm2mCore_GetTickCountMs()) != 0) {
            fail("Error resetting lwm2m pdp management option!");
        }
    }

    bool release() const {
        return brant_lwm2m_utils_pdp_reset(apn_class) == 0 || fail("Error deactivating context!");
    }

    bool keep_up(ContextTries& tries) const {
        if (brant_lwm2m_utils_check_disable_radio_state() == kRadioDisabled) return true;
        if (is_active && is_by_user) return status == kPdpByAgent ? hand_to_user() : true;
        if (is_active) return status == kPdpByAgent || join(tries);
        tries.has_failed_to_join = false;
        if (!verbose) return true;
        if (is_brant && is_by_user) {
            AGENT_TRACE(LOG, "Waiting activation from CA...");
            return true;
        }
        // Without a network no try can succeed, and none says anything about the context.
        const bool has_network = brant_lwm2m_get_network_ready();
        if (!is_due(tries, has_network)) return true;
        AGENT_TRACE(LOG, "Ctx down. It should be activated again!");
        tries.activations += !is_brant && has_network;
        return brant_lwm2m_utils_pdp_activate(apn_class) == 0 || fail("Error activating context!");
    }

    // A network that refuses the context is asked ever less often.
    static bool is_due(ContextTries& tries, bool has_network) {
        if (!has_network) tries.pause = tries.turns_left = 0;
        if (tries.turns_left > 1) return --tries.turns_left, false;
        tries.turns_left = tries.pause;
        tries.pause = std::clamp(2 * tries.pause, 1, kLongestPause);
        return true;
    }

    // Who has brought it up may leave it while the agent still talks.
    bool join(ContextTries& tries) const {
        if (tries.has_failed_to_join && !verbose) return true;
        tries.has_failed_to_join = brant_lwm2m_utils_pdp_activate(apn_class) != 0;
        return !tries.has_failed_to_join || fail("Error joining context!");
    }

    bool hand_to_user() const {
        AGENT_TRACE(LOG, "Ctx is going to be managed by user...");
        const bool is_released = release();
        forget();
        return is_released;
    }

    bool take_down() const {
        if (!is_active) {
            return status == kPdpNone || release();
        } else if (verbose && is_brant && is_by_user) {
            AGENT_TRACE(LOG, "Waiting deactivation from CA...");
        } else if (verbose && status == kPdpByAgent) {
            AGENT_TRACE(LOG, "Ctx is up! Should be deactivated...");
            return release();
        }
        return true;
    }

    void end_session() const {
        if (!verbose || !is_brant || !brant_lwm2m_sm_may_run()) return;
        AGENT_TRACE(LOG, "Forcing deregistration");
        if (brant_lwm2m_force_deregister(task) != 0) fail("Error forcing SM to deregistered.");
    }

    OwnAddress own_address() const {
        OwnAddress address{};
        if (m2mb_pdp_get_my_ip(nullptr, cid, M2MB_PDP_IPV4, address.data()) != m2mb::kDone) {
            m2mb_pdp_get_my_ip(nullptr, cid, M2MB_PDP_IPV6, address.data());
        }
        return address;
    }

    // The flag also stays up while the context is down, so that no activation is missed. Servers
    // know the agent by its address, so after a new one they get an update first.
    void bind_sockets(TarnStaticClient* client, ContextTries& tries) const {
        if (!is_active) {
            setTaskLwm2mCidNotify(task, 1);
            return;
        }
        const OwnAddress address = own_address();
        if (!getTaskLwm2mCidNotify(task) && address == tries.address) return;
        if (!TarnStaticClient_SetCid(cid)) return;
        setTaskLwm2mCidNotify(task, 0);
        const bool has_new_address = std::exchange(tries.address, address) != address;
        Lwm2mServer_NoteNewCall(TarnStaticClient_GetCore(client), has_new_address);
    }
};

bool is_talking(TarnStaticClient* client) {
    bool is_so = false;
    TarnStaticClient_IsRegistered(client, &is_so);
    return is_so;
}

}  // namespace

int brant_lwm2m_pdp_manage(Task task, bool is_in_service, bool verbose, ContextTries* tries) {
    const Config* config = brant_lwm2m_appconfig_get_config();
    if (task == nullptr || config == nullptr) {
        return fail("checkClientSetup failure. Bad Arguments."), kBadArgument;
    }
    Context context{task, config->apn_class, config->customization == kForBrant, verbose,
                    brant_lwm2m_utils_class_active(config->apn_class)};
    if (brant_lwm2m_utils_apnclass2cid(context.apn_class, &context.cid) != 0) {
        return fail("Bad class to cid conversion."), kFailed;
    }
    if (brant_lwm2m_appconfig_get_pdp_by_user(&context.is_by_user) != 0) {
        return fail("Error retrieving pdp management option!"), 0;
    }
    if (getTaskLwm2mPdpActivated(task, context.cid, &context.status, nullptr) != 0) {
        return fail("Error retrieving lwm2m pdp management option!"), 0;
    }

    bool is_well = !is_in_service || context.keep_up(*tries);
    TarnStaticClient* client = brant_lwm2m_appconfig_get_client_info();
    if (!is_in_service && !is_talking(client)) {
        is_well &= context.take_down();
        context.end_session();
    }
    if (context.is_active || !is_in_service) tries->activations = 0;
    // A context that the network ends at once is like one that it refuses.
    if ((context.is_active && verbose) || !is_in_service) tries->pause = tries->turns_left = 0;
    context.bind_sockets(client, *tries);
    return is_well ? 0 : kFailed;
}
