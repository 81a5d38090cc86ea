#include <utility>

#include "dataservices/iot_app/lwm2m/client/client.h"
#include "m2m/at/lwm2m_client/host.h"
#include "m2m/m2mb/trace/trace.h"

TRACE_SOURCE("lwm2m_at_handler", TC_LWM2M);

namespace lwm2m_at {

Host host;

namespace {

// The line that +M2MIDMAPCFG collects.
struct {
    char text[kLongestMapLine];
    std::size_t length;
    std::uint32_t remaining;
} map_line;

int ok(const char* name, const Parameters&) { return at_handler_ok(name); }
int ok_unless(int error, const char* name) { return error != 0 ? error : at_handler_ok(name); }

// ---- The application

bool is_client_ready() {
    const lwm2m_client::EngineLock lock;
    return lwm2m_client::is_ready();
}

int register_application() {
    if (!is_client_ready()) return kRefused;  // it forgets its applications when it begins anew
    host.begins_anew = host.handle != 0;
    if (host.handle != 0) {
        TRACE(LOG, "hdl already init");
        forget_creations();
        return 0;
    }
    return refused_if(dxi_Net_LWM2M_Register_App_Cb(&host.handle, nullptr, at_handler_lwm2m_cb));
}

int init(const char* name, const Parameters&) { return ok_unless(register_application(), name); }

int init_with_map(const char* name, const Parameters& given) {
    if (given.count != 1) return kBadCount;
    if (to_number(given[0]) != 1u) return kBadParameter;
    unload_id_map();  // of a host that has restarted
    if (const int error = lwm2m_id_map_load()) return error;
    const int error = register_application();
    if (error != 0) unload_id_map();
    return ok_unless(error, name);
}

int deinit(const char* name, const Parameters&) {
    if (host.handle == 0) {
        TRACE(LOG, "hdl already deinit");
    } else {
        // The handle is unknown when there was no memory for the event that tells of the client's
        // restart.
        const int result = dxi_Net_LWM2M_DeRegister_App(host.handle);
        if (result != 0 && result != LWM2M_UNKNOWN) return kRefused;
    }
    end_application();
    return at_handler_ok(name);
}

template <Reporting Host::*Which>
int set_reporting(const char* name, const Parameters& given) {
    if (given.count > 2) return kBadCount;
    const auto is_on = to_flag(given[0]);
    const auto is_verbose = given.count == 2 ? to_flag(given[1]) : false;
    if (!is_on || !is_verbose) return kBadParameter;
    host.*Which = {*is_on, *is_verbose};
    return at_handler_ok(name);
}

template <Reporting Host::*Which>
int read_reporting(const char* name, const Parameters&) {
    return answer(name,
                  Text().add("%s: %d, %d\n", name, (host.*Which).is_on, (host.*Which).is_verbose));
}

int test_reporting(const char* name, const Parameters&) {
    return answer(name, Text().add("%s: (0,1), (0,1)\n", name));
}

// ---- Servers

int get_periods(const char* name, const Parameters& given) {
    if (const int error = check(given, 1, 1)) return error;
    const std::uint16_t short_id = to_number(given[0], UINT16_MAX).value_or(0);
    if (short_id == 0) return kBadParameter;
    std::uint32_t pmin, pmax;
    if (dxi_Net_LWM2M_Get_Default_Pmin_Pmax(host.handle, short_id, &pmin, &pmax) != 0)
        return kRefused;
    return answer(name, Text().add("+M2MGETDEFATTR: %u, %u\n", pmin, pmax));
}

// Runs `call` with the URL that may stand at that place, or with null.
template <class Call>
int with_url(const Parameters& given, int place, Call call) {
    if (given.count <= place) return refused_if(call(nullptr));
    const auto url = to_text(given[place]);
    if (!url) return kBadParameter;
    char text[kLongestParameter];
    text[url->copy(text, sizeof text - 1)] = '\0';
    return refused_if(call(text));
}

int set_lifetime(const char* name, const Parameters& given) {
    if (const int error = check(given, 1, 2)) return error;
    const auto seconds = to_number(given[0]);
    if (!seconds) return kBadParameter;
    const auto set = [&](const char* url) {
        return dxi_Net_LWM2M_Set_Server_Lifetime(host.handle, url, *seconds);
    };
    return ok_unless(with_url(given, 1, set), name);
}

int get_lifetime(const char* name, const Parameters& given) {
    if (const int error = check(given, 0, 1)) return error;
    std::uint32_t seconds = 0;
    const auto get = [&](const char* url) {
        return dxi_Net_LWM2M_Get_Server_Lifetime(host.handle, url, &seconds);
    };
    if (const int error = with_url(given, 0, get)) return error;
    return answer(name, Text().add("+M2MGETLIFETIME: %u\n", seconds));
}

int wake_up(const char* name, const Parameters& given) {
    if (const int error = check(given, 0, 0)) return error;
    constexpr std::uint8_t kAnyId[2] = {};  // all servers are woken
    return ok_unless(refused_if(dxi_Net_LWM2M_Wakeup(host.handle, kAnyId, sizeof kAnyId)), name);
}

int order(std::uint8_t type) {
    const lwm2m_config_data request{0, type, nullptr};
    return refused_if(dxi_Net_LWM2M_Config_Bootstrap_Info(host.handle, &request));
}

int start(const char* name, const Parameters& given) {
    if (const int error = check(given, 0, 0)) return error;
    if (const int error = hand_over_records()) return error;
    return ok_unless(order(LWM2M_CONFIG_START), name);
}

int stop(const char* name, const Parameters& given) {
    if (const int error = check(given, 1, 1)) return error;
    const auto how = to_number(given[0], LWM2M_CONFIG_FACTORY_RESET - LWM2M_CONFIG_RESTART);
    return how ? ok_unless(order(LWM2M_CONFIG_RESTART + *how), name) : kBadParameter;
}

// ---- The id map

int add_map_piece(const Parameters& given) {
    if (given.count < 2 || given.count > 3) return kBadCount;
    const auto piece = to_text(given[0]);
    const auto remaining = to_number(given[1]);
    const auto has_more = given.count == 3 ? to_flag(given[2]) : false;
    if (!piece || !remaining || !has_more || (*remaining != 0 && !*has_more)) return kBadParameter;
    if (map_line.remaining != 0 && *remaining != map_line.remaining - 1) return kBadOrder;
    if (piece->size() > kLongestMapLine - map_line.length) return kBadLine;
    map_line.length += piece->copy(map_line.text + map_line.length, piece->size());
    map_line.remaining = *remaining;
    if (*remaining != 0) return 0;
    return lwm2m_id_map_write({map_line.text, std::exchange(map_line.length, 0)}, !*has_more);
}

int configure_map(const char* name, const Parameters& given) {
    const int error = add_map_piece(given);
    if (error != 0) map_line = {};
    return ok_unless(error, name);
}

constexpr at_handler_cmd kCommands[] = {
    {"+M2MINIT", ok, init_with_map, init, nullptr},
    {"+M2MDEINIT", ok, nullptr, deinit, nullptr},
    {"+M2MCREATEOBJ", ok, create_instances, nullptr, nullptr},
    {"+M2MDELETEOBJ", ok, delete_instances, nullptr, nullptr},
    {"+M2MGETDEFATTR", ok, get_periods, nullptr, nullptr},
    {"+M2MSETLIFETIME", ok, set_lifetime, nullptr, nullptr},
    {"+M2MGETLIFETIME", ok, get_lifetime, get_lifetime, nullptr},
    {"+M2MWAKEUP", ok, nullptr, wake_up, nullptr},
    {"+M2MEVENT", test_reporting, set_reporting<&Host::events>, nullptr,
     read_reporting<&Host::events>},
    {"+M2MGET", ok, get_values, nullptr, nullptr},
    {"+M2MSET", ok, set_value, nullptr, nullptr},
    {"+M2MSUBSCRIBE", ok, subscribe, nullptr, nullptr},
    {"+M2MSETMSGDATA", ok, set_message_data, nullptr, nullptr},
    {"+M2MSENDMSG", ok, send_message, nullptr, nullptr},
    {"+M2MREQ", test_reporting, set_reporting<&Host::requests>, nullptr,
     read_reporting<&Host::requests>},
    {"+M2MIDMAPCFG", ok, configure_map, nullptr, nullptr},
    {"+M2MSTART", ok, nullptr, start, nullptr},
    {"+M2MSTOP", ok, stop, nullptr, nullptr},
};

}  // namespace

int check(const Parameters& given, int least, int most) {
    if (host.handle == 0) return kNoApplication;
    return given.count >= least && given.count <= most ? 0 : kBadCount;
}

void end_application() {
    host.handle = 0;
    forget_requests();
    drop_records();
    unload_id_map();
}

}  // namespace lwm2m_at

std::span<const at_handler_cmd> lwm2m_at_commands() { return lwm2m_at::kCommands; }
