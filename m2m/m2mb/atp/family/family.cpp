#include "m2m/m2mb/atp/family/family.h"

#include <iterator>

#include "core/kernel/module/module.h"
#include "m2m/m2mb/atp/family/clients.h"
#include "m2m/m2mb/atp/family/records.h"
#include "m2m/m2mb/os/os.h"

namespace {

using atp_family::Client;

struct Call {
    Client* client;  // null before init
    const void* request;
    M2MB_RESPONSE_T& response;

    template <typename T>
    const T& as() const {
        return *static_cast<const T*>(request);
    }
};

constexpr M2MB_ATP_T* kAny = nullptr;  // the parser does not look at its handle

std::uint32_t word(const void* address) { return reinterpret_cast<std::uint32_t>(address); }

// The main task starts the parser soon after modules can ask for it.
bool wait_for_parser() {
    constexpr int kPatience = 500;  // ticks
    M2MB_ATP_T* parser = nullptr;
    for (int i = 0; i < kPatience; ++i) {
        if (m2mb_atp_get_atp_handle(&parser) == 1) return true;
        m2mb_os_taskSleep(1);
    }
    return false;
}

// The parser serves a module's commands after a deinit, too. So what it holds for the module stays
// in the map, under its own address.
int init(M2MB_RM_CLIENT_T* client, std::uint32_t handle) {
    if (!wait_for_parser()) return 0;
    Client* known = atp_family::find(client);
    if (known == nullptr) {
        known = atp_family::make(client, handle);
        if (known == nullptr) return 0;
    } else if (m2mb_rm_handle_remove(client, M2MB_FAMILY_ATP, M2MB_RM_BY_USER, word(known)) == 0) {
        return 1;  // it is open, and there is one for all
    }
    atp_family::set_handle(*known, handle);
    if (m2mb_rm_handle_add(client, M2MB_FAMILY_ATP, word(known), handle) == 1) return 1;
    atp_family::end(*known);
    return 0;
}

int deinit(M2MB_RM_CLIENT_T* client, std::uint32_t handle) {
    const std::uint32_t internal =
        m2mb_rm_handle_get(client, M2MB_FAMILY_ATP, M2MB_RM_TO_INTERNAL, handle);
    if (internal == 0) return 1;
    m2mb_rm_handle_remove(client, M2MB_FAMILY_ATP, M2MB_RM_BY_USER, handle);
    if (m2mb_rm_handle_add(client, M2MB_FAMILY_ATP, internal, internal) == 0) {
        atp_family::end(*reinterpret_cast<Client*>(internal));
    }
    return 1;
}

std::int32_t give(M2MB_RESPONSE_T& response, int result) {
    response.byte = static_cast<std::int8_t>(result);
    return M2MB_RESULT_SUCCESS;
}

std::int32_t add(const Call& call) {
    const auto& request = call.as<M2MB_ATP_REGISTER_T>();
    if (call.client == nullptr || request.callback == nullptr) return give(call.response, 0);
    return give(call.response, atp_family::add(*call.client, request.name, request.flags,
                                               word(request.callback), word(request.user_data)));
}

std::int32_t remove(const Call& call) {
    if (call.client == nullptr) return give(call.response, -1);
    return give(call.response, atp_family::remove(*call.client, call.as<M2MB_ATP_NAME_T>().name));
}

std::int32_t msgout(const Call& call) {
    const auto& request = call.as<M2MB_ATP_ADDRESS_T>();
    const auto* text = static_cast<const char*>(request.address);
    return give(call.response, m2mb_atp_msgout(kAny, request.instance, text));
}

std::int32_t release(const Call& call) {
    const auto& request = call.as<M2MB_ATP_RELEASE_T>();
    return give(call.response,
                atp_family::release(request.instance, request.result, request.code, request.text));
}

std::int32_t input_mode(const Call& call) {
    const auto& request = call.as<M2MB_ATP_BYTE_T>();
    return give(call.response, m2mb_atp_change_input_mode(kAny, request.instance, request.value));
}

std::int32_t rx(const Call& call) {
    const auto& request = call.as<M2MB_ATP_TRANSFER_T>();
    call.response.result = m2mb_atp_rx(kAny, request.instance, request.buffer, request.length);
    return M2MB_RESULT_SUCCESS;
}

std::int32_t tx(const Call& call) {
    const auto& request = call.as<M2MB_ATP_TRANSFER_T>();
    call.response.result = m2mb_atp_tx(kAny, request.instance, request.buffer, request.length);
    return M2MB_RESULT_SUCCESS;
}

std::int32_t param_register(const Call& call) {
    const auto& request = call.as<M2MB_ATP_PARAM_REGISTER_T>();
    return give(call.response, m2mb_atp_profile_param_register(kAny, request.name, request.flags,
                                                               request.value, request.value_size));
}

std::int32_t param_set(const Call& call) {
    const auto& request = call.as<M2MB_ATP_PARAM_VALUE_T>();
    return give(call.response, m2mb_atp_profile_param_set(kAny, request.instance, request.name,
                                                          request.value, request.value_size));
}

std::int32_t param_get(const Call& call) {
    const auto& request = call.as<M2MB_ATP_PARAM_VALUE_T>();
    return give(call.response, m2mb_atp_profile_param_get(kAny, request.instance, request.name,
                                                          request.value, request.value_size));
}

std::int32_t param_restore(const Call& call) {
    const auto& request = call.as<M2MB_ATP_ADDRESS_T>();
    const auto* name = static_cast<const char*>(request.address);
    return give(call.response, m2mb_atp_profile_param_restore(kAny, request.instance, name));
}

std::int32_t param_store(const Call& call) {
    const auto& request = call.as<M2MB_ATP_TEXT_T>();
    return give(call.response,
                m2mb_atp_profile_param_store(kAny, request.instance, request.text, request.value));
}

std::int32_t set_active_profile(const Call& call) {
    const auto& request = call.as<M2MB_ATP_BYTE_T>();
    return give(call.response,
                m2mb_atp_profile_set_active_profile(kAny, request.instance, request.value));
}

std::int32_t get_active_profile(const Call& call) {
    const auto& request = call.as<M2MB_ATP_ADDRESS_T>();
    auto* out = static_cast<std::uint8_t*>(request.address);
    return give(call.response, m2mb_atp_profile_get_active_profile(kAny, request.instance, out));
}

std::int32_t unsolicited_instance(const Call& call) {
    const auto& request = call.as<M2MB_ATP_TEXT_T>();
    return give(call.response,
                m2mb_atp_unsolicited_instance(kAny, request.instance, request.text, request.value));
}

std::int32_t unsolicited_broadcast(const Call& call) {
    const auto& request = call.as<M2MB_ATP_BROADCAST_T>();
    return give(call.response,
                m2mb_atp_unsolicited_broadcast(kAny, request.text, request.not_online));
}

std::int32_t forward(const Call& call) {
    const auto& request = call.as<M2MB_ATP_ADDRESS_T>();
    const auto* text = static_cast<const char*>(request.address);
    return give(call.response, m2mb_atp_forward_parser(kAny, request.instance, text));
}

std::int32_t get_input(const Call& call) {
    const auto& request = call.as<M2MB_ATP_ADDRESS_T>();
    if (call.client == nullptr || request.address == nullptr) return give(call.response, -1);
    M2MB_ATP_PARAM_T* input = atp_family::copy_input(*call.client, request.instance);
    if (input == nullptr) return give(call.response, -1);
    *static_cast<M2MB_ATP_PARAM_T**>(request.address) = input;
    return give(call.response, 1);
}

std::int32_t configure(const Call& call) {
    const auto& request = call.as<M2MB_ATP_CONFIGURE_T>();
    if (request.count > 1) return give(call.response, 0);
    std::int32_t* out = nullptr;
    if (request.count == 1 &&
        (kron_copy_from_user(&out, sizeof out, request.arguments, sizeof out) != 0 ||
         !kron_module_may_write(word(out), sizeof *out))) {
        return M2MB_REQIND_ERROR_INVALID_PARAMETER;
    }
    M2MB_ATP_T* parser = nullptr;
    m2mb_atp_get_atp_handle(&parser);
    return give(call.response, m2mb_atp_at_command_conf(parser, request.instance, request.text,
                                                        request.count, out));
}

// From REGISTER on.
constexpr std::int32_t (*kCalls[])(const Call& call) = {
    add,
    remove,
    msgout,
    release,
    input_mode,
    rx,
    tx,
    nullptr,
    param_register,
    param_set,
    param_get,
    param_restore,
    param_store,
    set_active_profile,
    get_active_profile,
    unsolicited_instance,
    unsolicited_broadcast,
    forward,
    get_input,
    configure,
};
static_assert(std::size(kCalls) == M2MB_ATP_REQS - M2MB_ATP_REQ_REGISTER);

std::int32_t m2mb_atp_dispatcher_req_priv(std::uint32_t subfunction, void* request, void* response,
                                          M2MB_RM_CLIENT_T* client) {
    const bool is_known =
        subfunction < M2MB_ATP_REQ_REGISTER ||
        (subfunction < M2MB_ATP_REQS && kCalls[subfunction - M2MB_ATP_REQ_REGISTER] != nullptr);
    if (!is_known) return M2MB_REQIND_NOT_SERVED;
    if (request == nullptr || response == nullptr) return M2MB_REQIND_ERROR_INVALID_PARAMETER;
    auto& answer = *static_cast<M2MB_RESPONSE_T*>(response);
    const std::uint32_t handle = static_cast<const M2MB_REQUEST_T*>(request)->handle;
    if (subfunction == M2MB_ATP_REQ_INIT) return give(answer, init(client, handle));
    if (subfunction == M2MB_ATP_REQ_DEINIT) return give(answer, deinit(client, handle));
    return kCalls[subfunction - M2MB_ATP_REQ_REGISTER]({atp_family::find(client), request, answer});
}

constexpr std::uint16_t kSizes[] = {8,  8,  24, 12, 16, 20, 11, 20, 20, 8,  22,
                                    22, 22, 16, 17, 11, 16, 17, 13, 16, 16, 20};
static_assert(std::size(kSizes) == M2MB_ATP_REQS);

constexpr M2MB_RM_LENGTH_T kTransfer = m2mb_rm_size_in(offsetof(M2MB_ATP_TRANSFER_T, length));
constexpr M2MB_RM_LENGTH_T kValue = m2mb_rm_size_in(20, 2);
constexpr M2MB_RM_POINTER_T kPointers[] = {
    {M2MB_ATP_REQ_REGISTER, 8, M2MB_RM_TEXT},
    {M2MB_ATP_REQ_REGISTER, 16, M2MB_RM_FUNCTION},
    {M2MB_ATP_REQ_DEREGISTER, 8, M2MB_RM_TEXT},
    {M2MB_ATP_REQ_MSGOUT, 12, M2MB_RM_TEXT},
    {M2MB_ATP_REQ_RELEASE, 16, M2MB_RM_TEXT},
    {M2MB_ATP_REQ_RX, 12, M2MB_RM_WRITE, kTransfer},
    {M2MB_ATP_REQ_TX, 12, M2MB_RM_READ, kTransfer},
    {M2MB_ATP_REQ_PARAM_REGISTER, 8, M2MB_RM_TEXT},
    {M2MB_ATP_REQ_PARAM_REGISTER, 16, M2MB_RM_READ, kValue},
    {M2MB_ATP_REQ_PARAM_SET, 12, M2MB_RM_TEXT},
    {M2MB_ATP_REQ_PARAM_SET, 16, M2MB_RM_READ, kValue},
    {M2MB_ATP_REQ_PARAM_GET, 12, M2MB_RM_TEXT},
    {M2MB_ATP_REQ_PARAM_GET, 16, M2MB_RM_WRITE, kValue},
    {M2MB_ATP_REQ_PARAM_RESTORE, 12, M2MB_RM_TEXT},
    {M2MB_ATP_REQ_PARAM_STORE, 12, M2MB_RM_TEXT},
    {M2MB_ATP_REQ_GET_ACTIVE_PROFILE, 12, M2MB_RM_WRITE, m2mb_rm_bytes(1)},
    {M2MB_ATP_REQ_UNSOLICITED_INSTANCE, 12, M2MB_RM_TEXT},
    {M2MB_ATP_REQ_UNSOLICITED_BROADCAST, 8, M2MB_RM_TEXT},
    {M2MB_ATP_REQ_FORWARD, 12, M2MB_RM_TEXT},
    {M2MB_ATP_REQ_GET_INPUT, 12, M2MB_RM_WRITE, m2mb_rm_bytes(4)},
    {M2MB_ATP_REQ_CONFIGURE, 8, M2MB_RM_TEXT},
};
constexpr M2MB_RM_FAMILY_T kFamily = {
    .sizes = m2mb_rm_sizes<kSizes, 16>,
    .pointers = kPointers,
    .dispatch = m2mb_atp_dispatcher_req_priv,
    .release = [](std::uint32_t client) { atp_family::end(*reinterpret_cast<Client*>(client)); },
};

}  // namespace

void m2mb_atp_register_family() { m2mb_rm_register_family(M2MB_FAMILY_ATP, kFamily); }
