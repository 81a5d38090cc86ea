// What applications ask about the servers, and ask of the client.
#include <cstring>
#include <string_view>

#include "dataservices/iot_app/lwm2m/client/applications.h"
#include "dataservices/iot_app/lwm2m/engine/registration.h"
#include "dataservices/iot_app/lwm2m/engine/servers.h"
#include "dataservices/iot_app/lwm2m/service/registry.h"

IOTAPP_LOG_SOURCE("dxi_lwm2m");

using namespace lwm2m_client;
using namespace lwm2m_service;

namespace {

constexpr std::uint16_t kLifetime = 1;  // a resource of the Server object

// Of several that the URL begins with, the longest names its server.
lwm2m_server* server_at(std::string_view url) {
    const security_instance* found = nullptr;
    for (const auto& account : find_object(kSecurityObject)->all<security_instance>()) {
        // The bootstrap server may have the same address.
        if (account.is_bootstrap || account.uri == nullptr || !url.starts_with(account.uri))
            continue;
        if (found == nullptr || std::strlen(account.uri) > std::strlen(found->uri))
            found = &account;
    }
    if (found == nullptr) return nullptr;
    SERVICE_LOG(HIGH,
                " Multiple servers are present and URL info[%s] is mapped to short server ID[%d]\n",
                url.data(), found->short_id);
    return find_server(found->short_id);
}

int lwm2m_app_server_by_url(const lwm2m_app_ctx& application, const char* url, lwm2m_server** out) {
    if (url == nullptr && lwm2m_server_count(context()) > 1) {
        return REFUSE(LWM2M_BAD_PARAMETER,
                      "URL info is needed to retrieve the server life time, as there are multiple "
                      "servers\n");
    }
    *out = url != nullptr ? server_at(url) : context()->servers;
    if (*out != nullptr) return LWM2M_OK;
    if (url == nullptr) {
        return REFUSE(LWM2M_UNKNOWN,
                      "Unable to find server ID mapping associated with handle[0x%x]",
                      application.handle);
    }
    return REFUSE(LWM2M_UNKNOWN,
                  "Unable to find server ID mapping for URL info[%s] associated with handle[0x%x]",
                  url, application.handle);
}

int set_lifetime(const lwm2m_server& server, std::uint32_t seconds) {
    lwm2m_object* const servers = find_object(kServerObject);
    const server_instance* const instance = find_server_instance(servers, server.id);
    if (instance == nullptr) return LWM2M_UNKNOWN;
    if (seconds == server.lifetime) {
        if (lwm2m_notify_state(LWM2M_EVENT_LIFETIME_CHANGED) != 0)
            LWM2M_LOG(ERROR,
                      "Indicating the applications of the life time update from server failed.\n");
        return LWM2M_OK;
    }
    lwm2m_value value{};
    value.id = kLifetime;
    value_set_int(seconds, &value);
    const std::uint8_t result =
        servers->write(instance->id, 1, &value, servers, kWholeResource, coap::kPost, false);
    return result == coap::kChanged ? 0 : result;
}

}  // namespace

int dxi_Net_LWM2M_Wakeup(lwm2m_handle handle, const std::uint8_t* msg_id, std::uint8_t msg_id_len) {
    if (!is_initialised()) return LWM2M_WRONG_STATE;
    if (handle == 0 || msg_id == nullptr || msg_id_len == 0) {
        return REFUSE(LWM2M_BAD_PARAMETER,
                      "Invalid input parameters - handle [0x%x], msg_id[0x%x], msg_id_len[%d]\n",
                      handle, to_word(msg_id), msg_id_len);
    }
    return with_application(handle, [=](lwm2m_app_ctx&) -> int {
        if (lwm2m_client_data.applications.is_device_active)
            return REFUSE(LWM2M_OK, "Device state is already active and no need to wake-up\n");
        const bool has_servers = context()->servers != nullptr;
        const int error = has_servers ? 0 : registration_update(context(), 0, false);
        // The answer to an update that is on its way wakes the client, too. A busy server answers
        // at once and leaves it asleep: each call would bring one more. A silent one may be back.
        for (lwm2m_server& server : each(context()->servers)) {
            if (server.status != STATE_REGISTERED) continue;
            if (is_too_busy(server)) {
                doubt_registration(server);
            } else {
                registration_update(context(), server.id, false);
            }
        }
        if (error == 0) return LWM2M_OK;
        return REFUSE(
            LWM2M_FAILED,
            "Sending registration update to all the servers failed[0x%x] for handle [0x%x]", error,
            handle);
    });
}

int dxi_Net_LWM2M_Get_Default_Pmin_Pmax(lwm2m_handle handle, std::uint16_t short_id,
                                        std::uint32_t* pmin, std::uint32_t* pmax) {
    if (!is_initialised()) return LWM2M_WRONG_STATE;
    if (handle == 0 || short_id == 0 || pmin == nullptr || pmax == nullptr) {
        return REFUSE(LWM2M_BAD_PARAMETER,
                      "Invalid input parameters - handle[0x%x], server_id[0x%x], p_min[0x%x], "
                      "p_max[0x%x]\n",
                      handle, short_id, to_word(pmin), to_word(pmax));
    }
    return with_application(handle, [=](lwm2m_app_ctx&) -> int {
        const lwm2m_server* const server = find_server(short_id);
        if (server == nullptr) {
            return REFUSE(LWM2M_UNKNOWN, "Server[0x%x] passed is invalid for handle [0x%x]",
                          short_id, handle);
        }
        *pmin = server->default_pmin;
        *pmax = server->default_pmax;
        return LWM2M_OK;
    });
}

int dxi_Net_LWM2M_Set_Server_Lifetime(lwm2m_handle handle, const char* url, std::uint32_t seconds) {
    if (!is_initialised()) return LWM2M_WRONG_STATE;
    if (handle == 0) return REFUSE(LWM2M_BAD_PARAMETER, "Invalid parameters - handle[0x%x]", 0);
    return with_application(handle, [=](lwm2m_app_ctx& application) -> int {
        lwm2m_server* server;
        if (const int error = lwm2m_app_server_by_url(application, url, &server)) return error;
        if (const int error = set_lifetime(*server, seconds))
            return REFUSE(error, "Setting lifetime failed for handle[0x%x] with error[%d]\n",
                          handle, error);
        object_UpdateServerList(context(), server->id);
        if (url != nullptr) SERVICE_LOG(HIGH, " URL[%s]\n", url);
        SERVICE_LOG(HIGH, " Mapped to server ID[%d] and set lifetime[%d]\n", server->id, seconds);
        return LWM2M_OK;
    });
}

int dxi_Net_LWM2M_Get_Server_Lifetime(lwm2m_handle handle, const char* url,
                                      std::uint32_t* seconds) {
    if (!is_initialised()) return LWM2M_WRONG_STATE;
    if (handle == 0 || seconds == nullptr) {
        return REFUSE(LWM2M_BAD_PARAMETER,
                      "Invalid input parameters - handle[0x%x], life_time[0x%x]\n", handle,
                      to_word(seconds));
    }
    return with_application(handle, [=](lwm2m_app_ctx& application) -> int {
        lwm2m_server* server;
        if (const int error = lwm2m_app_server_by_url(application, url, &server)) return error;
        const auto* const instance = find_server_instance(find_object(kServerObject), server->id);
        if (instance == nullptr) {
            return REFUSE(LWM2M_UNKNOWN,
                          "Retrieving lifetime failed for handle[0x%x] with error[%d]\n", handle,
                          LWM2M_UNKNOWN);
        }
        *seconds = instance->lifetime;
        if (url != nullptr) SERVICE_LOG(HIGH, " URL[%s]\n", url);
        SERVICE_LOG(HIGH, " Mapped to server ID[%d] with queried lifetime[%d]\n", server->id,
                    *seconds);
        return LWM2M_OK;
    });
}

int dxi_Net_LWM2M_Config_Bootstrap_Info(lwm2m_handle handle, const lwm2m_config_data* request) {
    if (!is_initialised()) return LWM2M_WRONG_STATE;
    if (handle == 0 || request == nullptr) {
        return REFUSE(LWM2M_BAD_PARAMETER,
                      "Invalid input parameters - handle [0x%x], config-data [0x%0x]\n", handle,
                      to_word(request));
    }
    if (request->type == LWM2M_CONFIG_ACCOUNTS && request->objects == nullptr)
        return LWM2M_LOG(ERROR, "No BootStrap Info provided in DXI!"), LWM2M_BAD_PARAMETER;
    return with_application(handle,
                            [=](lwm2m_app_ctx&) { return lwm2m_app_config_bootstrap(request); });
}
