/*
 * Serves the requests that customer modules send to the AT parser. A table ties each request
 * number to a handler, which gets the module's call and a record with its arguments. init makes
 * the module's Client; handlers that concern a running command look it up again and ask what the
 * calling task holds at the instance, so that a task whose host has gone leaves the next host's
 * command alone. Profile and unsolicited requests need no Client and go straight to the parser.
 */
#include "m2m/m2mb/atp/family/family.h"

#include "core/kernel/module/module.h"
#include "m2m/m2mb/atp/family/clients.h"
#include "m2m/m2mb/atp/family/records.h"
#include "m2m/m2mb/os/os.h"
#include "m2m/m2mb/rm/family.h"

namespace {

using atp_family::Client;
using atp_family::Held;

constexpr M2MB_ATP_T* kAny = nullptr;  // the parser does not look at its handle

// The main task starts the parser soon after modules can ask for it.
bool wait_for_parser() {
    // Up to 500 tries, with a sleep of one tick after each that fails; a parser that is already
    // there costs no sleep. After the last, init answers kFailed.
    constexpr int kPatience = 500;  // ticks
    M2MB_ATP_T* parser = nullptr;
    for (int i = 0; i < kPatience; ++i) {
        if (m2mb_atp_get_atp_handle(&parser) == m2mb::kDone) return true;
        m2mb_os_taskSleep(1);
    }
    return false;
}

// The parser serves a module's commands after a deinit, too. So what it holds for the module stays
// until the module stops, and the module's handle only says what its callbacks are told.
void end(Client* client) { atp_family::end(*client); }
using Handles = rm::Handles<M2MB_FAMILY_ATP, Client*, end>;
constexpr std::uint32_t kTheOne = 1;  // of a module

int init(rm::Call& call, const M2MB_REQUEST_T& request) {
    if (!wait_for_parser()) return m2mb::kFailed;
    // A repeated init, also one after deinit, must find the same Client: it still holds the
    // commands registered before, and only the handle is new.
    if (Client* known = atp_family::find(call.client)) {
        atp_family::open(*known, request.handle);
        return m2mb::kDone;
    }
    Client* made = atp_family::make(call.client, request.handle);
    return m2mb::done_if(made != nullptr && Handles::adopt(call, kTheOne, made));
}

int deinit(rm::Call& call, const M2MB_REQUEST_T& request) {
    if (Client* known = atp_family::find(call.client)) atp_family::close(*known, request.handle);
    return m2mb::kDone;
}

int add(rm::Call& call, const M2MB_ATP_REGISTER_T& request) {
    Client* client = atp_family::find(call.client);
    // Without a callback there would be nothing to call when the command comes, so the name is not
    // registered.
    if (client == nullptr || request.callback == nullptr) return m2mb::kFailed;
    return atp_family::add(*client, request.name, request.flags, rm::to_word(request.callback),
                           rm::to_word(request.user_data));
}

int deregister(rm::Call& call, const M2MB_ATP_NAME_T& request) {
    Client* client = atp_family::find(call.client);
    if (client == nullptr) return m2mb::kInvalid;
    return atp_family::remove(*client, request.name);
}

// A module that is late must not end, read for or write into what somebody else runs there by now.
Held held(const rm::Call& call, std::uint32_t instance) {
    const Client* client = atp_family::find(call.client);
    return client != nullptr ? atp_family::held(*client, instance) : Held::kNothing;
}

// rx and input_mode ask here, because taking input is how a task hears that its host has gone.
// msgout, tx, release and forward use held, which does not count as hearing.
Held held_to_read(const rm::Call& call, std::uint32_t instance) {
    const Client* client = atp_family::find(call.client);
    return client != nullptr ? atp_family::held_to_read(*client, instance) : Held::kNothing;
}

int msgout(rm::Call& call, const M2MB_ATP_ADDRESS_T& request) {
    // Text for a host that has gone is dropped and reported as done, so the next host does not see
    // it. kNothing passes: a module may write where it runs no command.
    if (held(call, request.instance) == Held::kUnheard) return m2mb::kDone;
    const auto* text = static_cast<const char*>(request.address);
    return m2mb_atp_msgout(kAny, request.instance, text);
}

int release(rm::Call& call, const M2MB_ATP_RELEASE_T& request) {
    // Only kCommand ends what runs at the instance. kUnheard clears the task's own leftover and
    // still answers kFailed, so the next host's command goes on; kNothing fails without effect.
    const Held command = held(call, request.instance);
    if (command == Held::kUnheard) atp_family::end_unheard(request.instance);
    if (command != Held::kCommand) return m2mb::kFailed;
    return atp_family::release(request.instance, request.result, request.code, request.text);
}

int input_mode(rm::Call& call, const M2MB_ATP_BYTE_T& request) {
    if (held_to_read(call, request.instance) != Held::kCommand) return m2mb::kFailed;
    return m2mb_atp_change_input_mode(kAny, request.instance, request.value);
}

int rx(rm::Call& call, const M2MB_ATP_TRANSFER_T& request) {
    const Held command = held_to_read(call, request.instance);
    // -1 says that the host has gone, 0 that the task holds nothing here. A loop that polls on 0
    // thus stops at -1, but not where it has no command.
    if (command != Held::kCommand) return command == Held::kUnheard ? -1 : 0;
    return m2mb_atp_rx(kAny, request.instance, request.buffer, request.length);
}

int tx(rm::Call& call, const M2MB_ATP_TRANSFER_T& request) {
    // A null buffer asks for room and always goes to the parser. Data for a host that has gone is
    // dropped but counted as sent: 3 bytes give 3, so a writer that repeats until all is taken
    // comes to an end.
    const bool asks_for_room = request.buffer == nullptr;
    if (!asks_for_room && held(call, request.instance) == Held::kUnheard) return request.length;
    return m2mb_atp_tx(kAny, request.instance, request.buffer, request.length);
}

// From here to unsolicited_broadcast no handler looks at the call, so these requests are served
// without an init, too.
int param_register(rm::Call&, const M2MB_ATP_PARAM_REGISTER_T& request) {
    if (!m2mb_atp_profile_has_place(request.name)) return m2mb::kFailed;
    return m2mb_atp_profile_param_register(kAny, request.name, request.flags, request.value,
                                           request.value_size);
}

int param_set(rm::Call&, const M2MB_ATP_PARAM_VALUE_T& request) {
    return m2mb_atp_profile_param_set(kAny, request.instance, request.name, request.value,
                                      request.value_size);
}

int param_get(rm::Call&, const M2MB_ATP_PARAM_VALUE_T& request) {
    return m2mb_atp_profile_param_get(kAny, request.instance, request.name, request.value,
                                      request.value_size);
}

int param_restore(rm::Call&, const M2MB_ATP_ADDRESS_T& request) {
    const auto* name = static_cast<const char*>(request.address);
    return m2mb_atp_profile_param_restore(kAny, request.instance, name);
}

int param_store(rm::Call&, const M2MB_ATP_TEXT_T& request) {
    return m2mb_atp_profile_param_store(kAny, request.instance, request.text, request.value);
}

int set_active_profile(rm::Call&, const M2MB_ATP_BYTE_T& request) {
    return m2mb_atp_profile_set_active_profile(kAny, request.instance, request.value);
}

int get_active_profile(rm::Call&, const M2MB_ATP_ADDRESS_T& request) {
    auto* out = static_cast<std::uint8_t*>(request.address);
    return m2mb_atp_profile_get_active_profile(kAny, request.instance, out);
}

int unsolicited_instance(rm::Call&, const M2MB_ATP_TEXT_T& request) {
    return m2mb_atp_unsolicited_instance(kAny, request.instance, request.text, request.value);
}

int unsolicited_broadcast(rm::Call&, const M2MB_ATP_BROADCAST_T& request) {
    return m2mb_atp_unsolicited_broadcast(kAny, request.text, request.not_online);
}

int forward(rm::Call& call, const M2MB_ATP_ADDRESS_T& request) {
    const auto* text = static_cast<const char*>(request.address);
    // For the module's own command the modem's result becomes its end. Otherwise the text may go
    // out only while no line runs at the instance: a late task can forward at an idle port, but
    // gets kFailed once the next host's command runs there.
    if (held(call, request.instance) == Held::kCommand)
        return atp_family::forward(request.instance, text);
    // The modem's result would end what runs there.
    if (m2mb_atp_runs_line(request.instance)) return m2mb::kFailed;
    return m2mb_atp_forward_parser(kAny, request.instance, text);
}

int get_input(rm::Call& call, const M2MB_ATP_ADDRESS_T& request) {
    Client* client = atp_family::find(call.client);
    // The address is where the pointer goes, not the data. On either failure nothing is written
    // there.
    if (client == nullptr || request.address == nullptr) return m2mb::kInvalid;
    M2MB_ATP_PARAM_T* input = atp_family::copy_input(*client, request.instance);
    if (input == nullptr) return m2mb::kInvalid;
    *static_cast<M2MB_ATP_PARAM_T**>(request.address) = input;
    return m2mb::kDone;
}

int configure(rm::Call& call, const M2MB_ATP_CONFIGURE_T& request) {
    // With count 0, out stays null. With count 1 the first entry of the module's array is copied,
    // then checked for four writable bytes. The table names only the text of this record, so the
    // array and the pointer in it must be checked here, the copy first, as it fills out.
    if (request.count > 1) return m2mb::kFailed;
    std::int32_t* out = nullptr;
    if (request.count == 1 &&
        (kron_copy_from_user(&out, sizeof out, request.arguments, sizeof out) != 0 ||
         !kron_module_may_write(rm::to_word(out), sizeof *out))) {
        return call.refuse();
    }
    M2MB_ATP_T* parser = nullptr;
    m2mb_atp_get_atp_handle(&parser);
    return m2mb_atp_at_command_conf(parser, request.instance, request.text, request.count, out);
}

using Address = M2MB_ATP_ADDRESS_T;
using Register = M2MB_ATP_REGISTER_T;
using Transfer = M2MB_ATP_TRANSFER_T;
using Default = M2MB_ATP_PARAM_REGISTER_T;
using Value = M2MB_ATP_PARAM_VALUE_T;
using Text = M2MB_ATP_TEXT_T;

// Each entry also names the record's fields that point into the module's memory, with the length
// of a buffer. A pointer added to a record must be named here or checked in its handler, as
// configure does. rx and tx answer with the word, since a count such as 300 does not fit the byte
// that the others use.
constexpr rm::Operation kOperations[] = {
    rm::operation<init>(M2MB_ATP_REQ_INIT),
    rm::operation<deinit>(M2MB_ATP_REQ_DEINIT),
    rm::operation<add>(M2MB_ATP_REQ_REGISTER, rm::text(&Register::name),
                       rm::function(&Register::callback)),
    rm::operation<deregister>(M2MB_ATP_REQ_DEREGISTER, rm::text(&M2MB_ATP_NAME_T::name)),
    rm::operation<msgout>(M2MB_ATP_REQ_MSGOUT, rm::text(&Address::address)),
    rm::operation<release>(M2MB_ATP_REQ_RELEASE, rm::text(&M2MB_ATP_RELEASE_T::text)),
    rm::operation<input_mode>(M2MB_ATP_REQ_INPUT_MODE),
    rm::operation<rx>(M2MB_ATP_REQ_RX, rm::writes(&Transfer::buffer, &Transfer::length))
        .answering(rm::Result::kWord),
    rm::operation<tx>(M2MB_ATP_REQ_TX, rm::reads(&Transfer::buffer, &Transfer::length))
        .answering(rm::Result::kWord),
    rm::unserved(M2MB_ATP_REQ_TX + 1, 8),
    rm::operation<param_register>(M2MB_ATP_REQ_PARAM_REGISTER, rm::text(&Default::name),
                                  rm::reads(&Default::value, &Default::value_size)),
    rm::operation<param_set>(M2MB_ATP_REQ_PARAM_SET, rm::text(&Value::name),
                             rm::reads(&Value::value, &Value::value_size)),
    rm::operation<param_get>(M2MB_ATP_REQ_PARAM_GET, rm::text(&Value::name),
                             rm::writes(&Value::value, &Value::value_size)),
    rm::operation<param_restore>(M2MB_ATP_REQ_PARAM_RESTORE, rm::text(&Address::address)),
    rm::operation<param_store>(M2MB_ATP_REQ_PARAM_STORE, rm::text(&Text::text)),
    rm::operation<set_active_profile>(M2MB_ATP_REQ_SET_ACTIVE_PROFILE),
    rm::operation<get_active_profile>(M2MB_ATP_REQ_GET_ACTIVE_PROFILE,
                                      rm::writes(&Address::address, sizeof(std::uint8_t))),
    rm::operation<unsolicited_instance>(M2MB_ATP_REQ_UNSOLICITED_INSTANCE, rm::text(&Text::text)),
    rm::operation<unsolicited_broadcast>(M2MB_ATP_REQ_UNSOLICITED_BROADCAST,
                                         rm::text(&M2MB_ATP_BROADCAST_T::text)),
    rm::operation<forward>(M2MB_ATP_REQ_FORWARD, rm::text(&Address::address)),
    rm::operation<get_input>(M2MB_ATP_REQ_GET_INPUT,
                             rm::writes(&Address::address, sizeof(M2MB_ATP_PARAM_T*))),
    rm::operation<configure>(M2MB_ATP_REQ_CONFIGURE, rm::text(&M2MB_ATP_CONFIGURE_T::text)),
};
constexpr rm::Family m2mb_atp_dispatcher_req_priv = {
    .id = M2MB_FAMILY_ATP,
    .operations = kOperations,
    .result = rm::Result::kByte,
};

}  // namespace

// start goes first: a module can register a command as soon as the table is served, and a crash in
// it must be handled by then.
void m2mb_atp_register_family() {
    atp_family::start();
    rm::serve<m2mb_atp_dispatcher_req_priv>();
}
