// The AT parser. What runs for a command runs in the module's own task for callbacks. A handle is
// only a number here: nothing stands at its address.
#include "m2m/m2mb/atp/atp.h"

#include "m2m/m2mb/atp/family/records.h"
#include "m2m/sdk/library/listening.h"

namespace {

// Stands in the response word before the request goes out. When the firmware does not serve the
// request, the word stays as it is and the call returns 0.
constexpr std::uint32_t kFailed = 0;

// Sends one record of this family and gives back the low byte of the answer. `module::ask` writes
// the record's size over its first 16 bits, so the callers leave that field at 0.
template <typename Request>
int ask(std::uint32_t subfunction, const Request& request) {
    return module::ask(M2MB_FAMILY_ATP, subfunction, request, kFailed).byte;
}

// Both casts keep the low bits and drop the rest without an error: `half(0x10002)` is 2 and
// `byte(256)` is 0. Callers have to stay within 65535 and 255.
std::uint16_t half(std::uint32_t value) { return static_cast<std::uint16_t>(value); }
std::uint8_t byte(std::uint32_t value) { return static_cast<std::uint8_t>(value); }

// One record for calls that need an instance and one address, whether the firmware reads there or
// writes. That is why `const` is cast away: `m2mb_atp_msgout` gives text to read,
// `m2mb_atp_get_input_data` a place to fill.
M2MB_ATP_ADDRESS_T address(M2MB_ATP_T* handle, std::uint32_t instance, const void* what) {
    return {module::about(handle), half(instance), 0, const_cast<void*>(what)};
}

int transfer(std::uint32_t subfunction, M2MB_ATP_T* handle, std::uint32_t instance,
             const void* buffer, std::int32_t size) {
    const M2MB_ATP_TRANSFER_T request{module::about(handle), half(instance), 0,
                                      const_cast<void*>(buffer), size};
    // The word starts with all bits set, not as 0 as in `ask`, so a transfer that was not served
    // does not look like one of 0 bytes. The whole result is returned, not its low byte.
    return module::ask(M2MB_FAMILY_ATP, subfunction, request, ~0u).result;
}

}  // namespace

int m2mb_atp_init(M2MB_ATP_T** out, M2MB_ATP_CALLBACK, void*) {
    if (out == nullptr) return m2mb::kFailed;
    // The handle is a fresh number made into a pointer. The firmware learns it from the init
    // request and finds the parser by it in later calls, so it must not be dereferenced.
    auto* parser = reinterpret_cast<M2MB_ATP_T*>(module::new_handle());
    const int result = ask(M2MB_ATP_REQ_INIT, module::about(parser));
    // After a failure `*out` keeps what the caller had in it, so the result has to be checked
    // before the handle is used.
    if (result == m2mb::kDone) *out = parser;
    return result;
}

int m2mb_atp_deinit(M2MB_ATP_T* handle) { return ask(M2MB_ATP_REQ_DEINIT, module::about(handle)); }

int m2mb_atp_register(M2MB_ATP_T* handle, const char* name, std::uint32_t flags,
                      M2MB_ATP_CALLBACK callback, void* user_data) {
    // The function goes as a plain address, like the name and the user data. The flags are cut to
    // 16 bits.
    return ask(M2MB_ATP_REQ_REGISTER,
               M2MB_ATP_REGISTER_T{module::about(handle), name, half(flags), 0,
                                   reinterpret_cast<void*>(callback), user_data});
}
int m2mb_atp_deregister(M2MB_ATP_T* handle, const char* name) {
    return ask(M2MB_ATP_REQ_DEREGISTER, M2MB_ATP_NAME_T{module::about(handle), name});
}

// `out` itself is the address in the record, so that a pointer can be written there. Nothing here
// clears `*out` first: after a failure go by the result, not by the pointer.
int m2mb_atp_get_input_data(M2MB_ATP_T* handle, std::uint32_t instance, M2MB_ATP_PARAM_T** out) {
    return ask(M2MB_ATP_REQ_GET_INPUT, address(handle, instance, out));
}
int m2mb_atp_msgout(M2MB_ATP_T* handle, std::uint32_t instance, const char* text) {
    return ask(M2MB_ATP_REQ_MSGOUT, address(handle, instance, text));
}
int m2mb_atp_release(M2MB_ATP_T* handle, std::uint32_t instance, std::int32_t result,
                     std::int32_t code, const char* text) {
    // Both numbers are narrowed with their sign: `result` to 8 bits and `code` to 16. A code of
    // 40000 would arrive as -25536.
    return ask(M2MB_ATP_REQ_RELEASE, M2MB_ATP_RELEASE_T{module::about(handle), half(instance),
                                                        static_cast<std::int8_t>(result), 0,
                                                        static_cast<std::int16_t>(code), 0, text});
}
int m2mb_atp_change_input_mode(M2MB_ATP_T* handle, std::uint32_t instance, std::uint32_t mode) {
    return ask(M2MB_ATP_REQ_INPUT_MODE,
               M2MB_ATP_BYTE_T{module::about(handle), half(instance), byte(mode)});
}
int m2mb_atp_rx(M2MB_ATP_T* handle, std::uint32_t instance, void* buffer, std::int32_t size) {
    return transfer(M2MB_ATP_REQ_RX, handle, instance, buffer, size);
}
int m2mb_atp_tx(M2MB_ATP_T* handle, std::uint32_t instance, const void* buffer, std::int32_t size) {
    // The same record as for receiving, with the buffer's `const` cast away; the subfunction alone
    // tells the direction.
    return transfer(M2MB_ATP_REQ_TX, handle, instance, buffer, size);
}

int m2mb_atp_unsolicited_instance(M2MB_ATP_T* handle, std::uint32_t instance, const char* text,
                                  std::uint32_t not_online) {
    return ask(M2MB_ATP_REQ_UNSOLICITED_INSTANCE,
               M2MB_ATP_TEXT_T{module::about(handle), half(instance), 0, text, byte(not_online)});
}
int m2mb_atp_unsolicited_broadcast(M2MB_ATP_T* handle, const char* text, std::uint32_t not_online) {
    // Has no instance, so it needs a record of its own, where the text follows the header
    // directly.
    return ask(M2MB_ATP_REQ_UNSOLICITED_BROADCAST,
               M2MB_ATP_BROADCAST_T{module::about(handle), text, byte(not_online)});
}
int m2mb_atp_forward_parser(M2MB_ATP_T* handle, std::uint32_t instance, const char* text) {
    return ask(M2MB_ATP_REQ_FORWARD, address(handle, instance, text));
}
int m2mb_atp_at_command_conf(M2MB_ATP_T* handle, std::uint32_t instance, const char* text,
                             std::uint32_t count, std::int32_t* value) {
    return ask(
        M2MB_ATP_REQ_CONFIGURE,
        M2MB_ATP_CONFIGURE_T{module::about(handle), text, half(instance), byte(count), 0, &value});
}

int m2mb_atp_profile_param_register(M2MB_ATP_T* handle, const char* name, std::uint32_t flags,
                                    const void* default_value, std::uint32_t size) {
    // Here the flags have one byte, not the 16 bits they have in `m2mb_atp_register`, and the size
    // has 16 bits: a size of 65536 would go as 0.
    return ask(M2MB_ATP_REQ_PARAM_REGISTER,
               M2MB_ATP_PARAM_REGISTER_T{
                   module::about(handle), name, byte(flags), {}, default_value, half(size)});
}
int m2mb_atp_profile_param_set(M2MB_ATP_T* handle, std::uint32_t instance, const char* name,
                               const void* value, std::uint32_t size) {
    return ask(M2MB_ATP_REQ_PARAM_SET,
               M2MB_ATP_PARAM_VALUE_T{module::about(handle), half(instance), 0, name,
                                      const_cast<void*>(value), half(size)});
}
int m2mb_atp_profile_param_get(M2MB_ATP_T* handle, std::uint32_t instance, const char* name,
                               void* out, std::uint32_t size) {
    // The same record as for setting, with `out` in the place of the value. The size tells how
    // much room the caller has there.
    return ask(M2MB_ATP_REQ_PARAM_GET, M2MB_ATP_PARAM_VALUE_T{module::about(handle), half(instance),
                                                              0, name, out, half(size)});
}
int m2mb_atp_profile_param_restore(M2MB_ATP_T* handle, std::uint32_t instance, const char* name) {
    return ask(M2MB_ATP_REQ_PARAM_RESTORE, address(handle, instance, name));
}
int m2mb_atp_profile_param_store(M2MB_ATP_T* handle, std::uint32_t instance, const char* name,
                                 std::uint32_t profile) {
    // Shares its record with `m2mb_atp_unsolicited_instance`: the name takes the place of the
    // text, and the profile that of the last byte.
    return ask(M2MB_ATP_REQ_PARAM_STORE,
               M2MB_ATP_TEXT_T{module::about(handle), half(instance), 0, name, byte(profile)});
}
int m2mb_atp_profile_set_active_profile(M2MB_ATP_T* handle, std::uint32_t instance,
                                        std::uint8_t value) {
    return ask(M2MB_ATP_REQ_SET_ACTIVE_PROFILE,
               M2MB_ATP_BYTE_T{module::about(handle), half(instance), value});
}
int m2mb_atp_profile_get_active_profile(M2MB_ATP_T* handle, std::uint32_t instance,
                                        std::uint8_t* out) {
    return ask(M2MB_ATP_REQ_GET_ACTIVE_PROFILE, address(handle, instance, out));
}
