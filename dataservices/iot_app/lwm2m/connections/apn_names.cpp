// The APN names that servers have changed: they are written into the modem's profiles. One that the
// modem does not take is written again a minute later.
#include <cstdio>
#include <utility>

#include "dataservices/iot_app/lwm2m/connections/calls.h"
#include "dataservices/iot_app/lwm2m/objects/connectivity.h"
#include "dataservices/iot_app/pcx/clients.h"

IOTAPP_LOG_SOURCE("lwm2mclient");

using namespace lwm2m_client;

namespace {

constexpr std::uint8_t kSixthApnClass = 6, kSeventhApnClass = 7;

// Classes whose name the modem has not taken, a bit for each, and when it is asked again.
struct {
    std::uint32_t classes, due;
} refused;

void write_profile(std::uint8_t apn_class, const char* name) {
    constexpr std::uint32_t kPauseSeconds = 60;
    const EngineUnlock unlocked;
    const int index = wds_get_profile_by_apn(apn_class);
    if (index >= 0 && wds_set_profile_apn(index, name) == 0) return;
    LWM2M_LOG(ERROR, "The modem keeps the old APN name of class %d\n", apn_class);
    refused.classes |= 1u << apn_class;
    refused.due = later(lwm2m_gettime(), kPauseSeconds);
}

struct ChangedApn {
    explicit ChangedApn(std::uint8_t apn_class) {
        const char* const given = conn_m_changed_apn(apn_class);
        std::snprintf(name, sizeof name, "%s", given != nullptr ? given : "");
    }
    char name[kLongestApn + 1];
};

void write_refused_profiles() {
    if (refused.classes == 0 || lwm2m_gettime() < refused.due) return;
    const std::uint32_t classes = std::exchange(refused.classes, 0);
    for (const std::uint8_t apn_class : {kSecondaryApnClass, kSixthApnClass, kSeventhApnClass}) {
        if ((classes >> apn_class & 1) != 0) write_profile(apn_class, ChangedApn(apn_class).name);
    }
}

// False when no call can be had.
bool change_secondary(lwm2m_context* context) {
    const ChangedApn changed(kSecondaryApnClass);
    LWM2M_LOG(HIGH, "LWM2M_CONN_MONI_SCND_APN_CHANGE %s\n", changed.name);
    for (apn_cfg& entry : each(context->apns)) {
        if (entry.apn_class != kSecondaryApnClass) continue;
        const Leg leg(&entry, kIpv4);
        end_call(leg.call());
        forget_address(context, leg);
        rename_apn(context, entry, changed.name);
        write_profile(kSecondaryApnClass, changed.name);
        if (!leg.register_call()) return LWM2M_LOG(ERROR, "DSS Registration failed\n"), false;
        iot_dss_start(leg.call());
        break;
    }
    raise(LWM2M_SEC_V4_FAILED);
    return true;
}

}  // namespace

void lwm2m_conn_moni_apn_change(lwm2m_context* context, std::uint32_t bits) {
    write_refused_profiles();
    if ((bits & LWM2M_CONN_MONI_SCND_APN_CHANGE) != 0 && !change_secondary(context)) return;
    if ((bits & LWM2M_CONN_MONI_CLASS6_APN_CHANGE) != 0) {
        const ChangedApn changed(kSixthApnClass);
        LWM2M_LOG(HIGH, "LWM2M_CONN_MONI_CLASS6_APN_CHANGE %s \n", changed.name);
        write_profile(kSixthApnClass, changed.name);
    }
    if ((bits & LWM2M_CONN_MONI_CLASS7_APN_CHANGE) != 0)
        write_profile(kSeventhApnClass, ChangedApn(kSeventhApnClass).name);
}
