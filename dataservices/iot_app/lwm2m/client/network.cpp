// What the modem tells of its own accord, and the time that the client sits out while it roams.
#include <array>
#include <cstdio>
#include <utility>

#include "dataservices/iot_app/device_info/device_info.h"
#include "dataservices/iot_app/lwm2m/client/positions.h"
#include "dataservices/iot_app/lwm2m/client/run.h"
#include "dataservices/iot_app/lwm2m/connections/connections.h"
#include "dataservices/iot_app/lwm2m/engine/management.h"
#include "dataservices/iot_app/lwm2m/engine/psm.h"
#include "dataservices/iot_app/lwm2m/engine/servers.h"
#include "dataservices/iot_app/lwm2m/engine/step.h"
#include "dataservices/iot_app/pcx/clients.h"

IOTAPP_LOG_SOURCE("lwm2mclient");

namespace lwm2m_client {
namespace {

constexpr std::uint32_t kFailedBits =
    LWM2M_PRI_V4_FAILED | LWM2M_SEC_V4_FAILED | LWM2M_PRI_V6_FAILED | LWM2M_SEC_V6_FAILED;

constexpr struct Route {
    device_info_id id;
    const char *path, *second_path = nullptr;
} kRoutes[] = {
    {kInfoSignalStrength, "/4/0/2"},
    {kInfoMcc, "/4/0/10"},
    {kInfoMnc, "/4/0/9"},
    {kInfoCellId, "/4/0/8"},
    {kInfoNetworkBearer, "/4/0/0"},
    {kInfoSignalQuality, "/4/0/3"},
    {kInfoFirstDataService, "/7/0/2", "/7/0/5"},
    {kInfoSecondDataService, "/7/0/3", "/7/0/5"},
    {kInfoPsmTimer, "/10/0/4"},
    {kInfoActiveTimer, "/10/0/5"},
};

// Written in the thread of the modem's indications, which must not wait for the engine's lock.
using Value = std::array<char, 24>;  // empty: no news
struct {
    std::array<Value, std::size(kRoutes)> values;
    bool has_service;
} news;

// Each takes the other's bit back: a wait must not end by what is no longer true.
void note_roaming(bool roams) {
    kron_signal_clear(lwm2m_client_sig(), roams ? NAS_OUT_OF_ROAMING_IND : NAS_IN_ROAMING_IND);
    raise(roams ? NAS_IN_ROAMING_IND : NAS_OUT_OF_ROAMING_IND);
}

void on_device_info(const device_info_record* record) {
    if (record->id == kInfoRoaming) return note_roaming(record->boolean == 1);
    if (record->id == kInfoNetwork) {
        if (record->boolean != 1) return;
        news.has_service = true;
        return raise(LWM2M_SERVICE_UP_IND | LWM2M_STEP_IND);
    }
    const Route* const route = std::ranges::find(kRoutes, record->id, &Route::id);
    if (route == std::end(kRoutes) || context() == nullptr) return;
    Value& value = news.values[route - kRoutes];
    if (record->type == kInfoText) {
        std::snprintf(value.data(), value.size(), "%.23s", record->text);
    } else {
        std::snprintf(value.data(), value.size(), "%lld", record->integer);
    }
    raise(LWM2M_STEP_IND);
}

}  // namespace

void listen_to_device(std::uint8_t id) { dxi_Device_Info_Set_Callback(id, on_device_info); }

void take_device_news(lwm2m_context* context) {
    for (const Route& route : kRoutes) {
        const Value value = std::exchange(news.values[&route - kRoutes], {});
        if (value[0] == '\0') continue;
        for (const char* path : {route.path, route.second_path}) {
            if (path != nullptr) lwm2m_set_resource_text(path, value.data());
        }
    }
    if (!std::exchange(news.has_service, false)) return;
    take_sim(context);  // it may have been changed meanwhile
    if (cfg_info.enable_location && cfg_info.enable_location_after_lte) start_location_service();
}

void await_home_network() {
    kron_signal_clear(lwm2m_client_sig(), NAS_OUT_OF_ROAMING_IND);
    if (nas_get_ue_info("RoamStatus") <= 0) return;
    LWM2M_LOG(HIGH, "Device is in Roaming State\nWaiting for Out of Roaming signal\n");
    lwm2m_client_data.is_roaming = true;
    const WithoutNetwork waiting;
    await_bits(NAS_OUT_OF_ROAMING_IND);
    LWM2M_LOG(HIGH, "Device is out of Roaming State\n");
    lwm2m_client_data.is_roaming = false;
}

void sit_out_roaming() {
    lwm2m_client_data.is_roaming = true;
    const WithoutNetwork waiting;
    while ((await_bits(kFailedBits | NAS_OUT_OF_ROAMING_IND) & NAS_OUT_OF_ROAMING_IND) == 0) {
        if (has_service()) continue;
        LWM2M_LOG(HIGH, "Network service is not available, wait for service up signal\n");
        await_bits(LWM2M_SERVICE_UP_IND);
        LWM2M_LOG(HIGH, "Network service is available, proceeding\n");
    }
    LWM2M_LOG(HIGH, "NAS_OUT_OF_ROAMING_IND signal \n");
    lwm2m_client_data.is_roaming = false;
    const int result = note_message();
    if (cfg_info.enable_psm) LWM2M_LOG(HIGH, "PSM result  %d", result);
}

}  // namespace lwm2m_client
