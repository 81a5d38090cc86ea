#include "m2m/m2mb/atp/family/clients.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <span>
#include <string_view>
#include <utility>

#include "m2m/m2mb/os/owned.h"
#include "m2m/m2mb/os/system.h"
#include "platform/modules/modules.h"

namespace atp_family {

// A name, and the module's function behind it.
struct Command {
    Client* client;
    Command* next;
    void (*call)(std::uint32_t handle, std::uint32_t event, std::uint32_t size, const void* data,
                 std::uint32_t user_data);
    std::uint32_t user_data;
    std::uint32_t number;  // for the parser, which may still run it when it has gone
    char* name;
    bool is_orphaned = false;  // the module's task that served it has crashed
};

// A command as the module sees it, until it asks for the next one.
struct Input {
    M2MB_ATP_PARAM_T* record;
    std::span<char> texts;  // behind it
};

// The parser compares owners when a name is taken back, so the record stands for its handle.
struct Client {
    Client* next;
    M2MB_RM_CLIENT_T* client;
    std::uint32_t module;
    const kernel::Thread* callbacks;  // the module's task for them, from the first one on
    std::uint32_t handle;             // as the module knows it
    bool is_closed;
    Command* commands;
    std::array<Input, kAtpInstances> inputs;
};

namespace {

constexpr std::uint32_t kMostNames = 100;  // of a module

Client* g_clients;
std::uint32_t g_last_number;

constexpr std::uint32_t kNotYet = UINT32_MAX;

// Whose a command is, also when its host has gone: the task that has last asked for its input or
// read for it.
struct User {
    const kernel::Thread* task = nullptr;  // null: the callback, or nobody yet
    std::uint32_t told = kNotYet;          // the last serial when it heard that the host has gone
};

// The module's command at an instance.
struct Run {
    std::uint32_t command;  // its number; 0: none of a module
    std::uint32_t serial;
    // Who has asked for its input, and will for the next one; null: the callback, or nobody yet.
    const kernel::Thread* server = nullptr;
    User user = {};
    bool data_is_told = false;  // and the module has not looked yet
};
std::array<Run, kAtpInstances> g_running;
std::uint32_t g_last_serial;

// By instance: who has a command there of a host that has gone. Only the last one is kept.
std::array<User, kAtpInstances> g_late;

// Stands before the copy of an event's data.
struct Parcel {
    std::uint32_t instance;
    std::uint32_t serial;
    std::uint32_t command;  // its number
};

Command* find_command(std::uint32_t number) {
    for (const Client* client = g_clients; client != nullptr; client = client->next) {
        for (Command* one = client->commands; one != nullptr; one = one->next) {
            if (one->number == number) return one;
        }
    }
    return nullptr;
}

// The record, the parameters' addresses, then all texts.
std::uint32_t size_of(const M2MB_ATP_PARAM_T& input) {
    std::uint32_t size = sizeof input + input.count * sizeof(char*) + input.length + 1;
    size += input.command != nullptr ? std::strlen(input.command) + 1 : 1;
    for (std::uint32_t i = 0; i < input.count; ++i) size += std::strlen(input.parameters[i]) + 1;
    return size;
}

M2MB_ATP_T* owner(Client& client) { return reinterpret_cast<M2MB_ATP_T*>(&client); }

bool is_late(std::uint32_t instance) { return g_late[instance].task == kernel::current(); }

// What runs there now is for the caller as for any other task.
void take_over(std::uint32_t instance) {
    if (is_late(instance)) g_late[instance] = {};
}

void begin_run(std::uint32_t instance, std::uint32_t command) {
    const Run before = std::exchange(g_running[instance], {command, ++g_last_serial});
    const Command* late = find_command(before.command);
    if (late == nullptr) return;  // it has ended
    g_late[instance] = before.user;
    if (before.user.task == nullptr) g_late[instance].task = late->client->callbacks;
}

// In the parser's task. The data is copied, since the module's function runs later.
void on_event(M2MB_ATP_T*, std::uint32_t event, std::uint32_t size, const void* data,
              void* number) {
    std::uint16_t instance = 0;
    std::memcpy(&instance, data, sizeof instance);
    m2mb::Ptr<Parcel> parcel(static_cast<Parcel*>(m2mb_os_malloc(sizeof(Parcel) + size)));
    const Command* command = find_command(reinterpret_cast<std::uint32_t>(number));
    if (command == nullptr || command->is_orphaned || parcel == nullptr) {
        if (event == M2MB_ATP_COMMAND) m2mb_atp_release(nullptr, instance, M2MB_ATP_ERROR, 0);
        return;
    }
    if (event == M2MB_ATP_COMMAND) begin_run(instance, command->number);
    Run& run = g_running[instance];
    if (event == M2MB_ATP_DATA && std::exchange(run.data_is_told, true)) return;
    *parcel = {instance, run.serial, command->number};
    const void* copy = std::memcpy(parcel.release() + 1, data, size);
    command->call(command->client->handle, event, size, copy, command->user_data);
}

Parcel* parcel_of(const std::uint32_t (&words)[5]) {
    return reinterpret_cast<Parcel*>(words[3]) - 1;
}

void free_data(const std::uint32_t (&words)[5]) { m2mb_os_free(parcel_of(words)); }

// Its turn has come: what arrives from now on is told anew. The module may have taken the name back
// meanwhile, and its user data with it.
bool begins(const std::uint32_t (&words)[5]) {
    const Parcel& parcel = *parcel_of(words);
    if (words[1] == M2MB_ATP_DATA) g_running[parcel.instance].data_is_told = false;
    if (g_running[parcel.instance].serial == parcel.serial) take_over(parcel.instance);
    const Command* command = find_command(parcel.command);
    if (command != nullptr) command->client->callbacks = kernel::current();
    return command != nullptr;
}

// The handler may have ended its command before it crashed, and another one may run by now.
void handler_failed(const std::uint32_t (&words)[5]) {
    const Parcel& parcel = *parcel_of(words);
    const Run& run = g_running[parcel.instance];
    if (run.command != 0 && run.serial == parcel.serial)
        release(parcel.instance, M2MB_ATP_ERROR, 0, nullptr);
}

// In that thread. It may also serve what the callback has taken and handed on: better one ERROR too
// early than a port that never answers again.
void thread_lost(const kernel::Thread* thread) {
    for (User& late : g_late) {
        if (late.task == thread) late = {};
    }
    for (std::uint32_t instance = 0; instance < kAtpInstances; ++instance) {
        const Run& run = g_running[instance];
        Command* command = find_command(run.command);
        if (command == nullptr || command->client->module != modules::current()) continue;
        if (run.server != nullptr && run.server != thread) continue;
        command->is_orphaned |= run.server == thread;
        release(instance, M2MB_ATP_ERROR, 0, nullptr);
    }
}

Command** place_of(Client& client, const char* name) {
    Command** place = &client.commands;
    while (*place != nullptr && strcasecmp((*place)->name, name) != 0) place = &(*place)->next;
    return place;
}

// A host's password is not for other modules, which can read this heap, too.
void blank(const Client& client, std::uint32_t instance) {
    std::ranges::fill(client.inputs[instance].texts, '\0');
}

void drop(Client& client, Command** place) {
    Command* command = *place;
    *place = command->next;
    for (std::uint32_t instance = 0; instance < kAtpInstances; ++instance) {
        if (g_running[instance].command != command->number) continue;
        g_running[instance] = {};
        blank(client, instance);
        m2mb_atp_release(owner(client), instance, M2MB_ATP_ERROR, 0);
    }
    m2mb_atp_deregister(owner(client), command->name);
    m2mb_os_free(command);
}

}  // namespace

void start() { modules::on_thread_lost(thread_lost); }

Client* find(const M2MB_RM_CLIENT_T* client) {
    Client* found = g_clients;
    while (found != nullptr && found->client != client) found = found->next;
    return found;
}

Client* make(M2MB_RM_CLIENT_T* client, std::uint32_t handle) {
    auto made = m2mb::make<Client>();
    if (made == nullptr) return nullptr;
    made->client = client;
    made->module = modules::current();
    made->handle = handle;
    made->next = g_clients;
    return g_clients = made.release();
}

void open(Client& client, std::uint32_t handle) {
    if (std::exchange(client.is_closed, false)) client.handle = handle;
}

void close(Client& client, std::uint32_t handle) {
    if (handle == client.handle) client.is_closed = true;
}

void end(Client& client) {
    g_late = {};  // another module's task may get the place of one that is named there
    while (client.commands != nullptr) drop(client, &client.commands);
    for (const Input& input : client.inputs) m2mb_os_free(input.record);
    Client** place = &g_clients;
    while (*place != &client) place = &(*place)->next;
    *place = client.next;
    m2mb_os_free(&client);
}

int add(Client& client, const char* name, std::uint32_t flags, std::uint32_t function,
        std::uint32_t user_data) {
    if (name == nullptr) return m2mb::kInvalid;
    std::uint32_t held = 0;
    for (const Command* one = client.commands; one != nullptr; one = one->next) ++held;
    if (held >= kMostNames || !os::module_may_keep(held)) return m2mb::kFailed;
    const std::uint32_t call =
        modules::callable(modules::current(), {function, 0, free_data, handler_failed, begins});
    if (call == 0) return m2mb::kFailed;
    const std::uint32_t size = std::strlen(name) + 1;
    auto* command = static_cast<Command*>(m2mb_os_malloc(sizeof(Command) + size));
    if (command == nullptr) return m2mb::kFailed;
    *command = {.client = &client,
                .next = client.commands,
                .call = reinterpret_cast<decltype(Command::call)>(call),
                .user_data = user_data,
                .number = ++g_last_number,
                .name = reinterpret_cast<char*>(command + 1)};
    std::memcpy(command->name, name, size);
    client.commands = command;
    const int result = m2mb_atp_register(owner(client), name, flags, on_event,
                                         reinterpret_cast<void*>(command->number));
    if (result == m2mb::kDone) return m2mb::kDone;
    Command** place = &client.commands;
    while (*place != nullptr && *place != command) place = &(*place)->next;
    if (*place == nullptr) return result;  // another task has taken the name back
    *place = command->next;
    m2mb_os_free(command);
    return result;
}

int remove(Client& client, const char* name) {
    Command** place = name != nullptr ? place_of(client, name) : nullptr;
    if (place == nullptr || *place == nullptr) return m2mb::kInvalid;
    drop(client, place);
    return m2mb::kDone;
}

Held held(const Client& client, std::uint32_t instance) {
    M2MB_ATP_PARAM_T* input = nullptr;
    if (m2mb_atp_get_input_data(nullptr, instance, &input) != m2mb::kDone) return Held::kNothing;
    if (is_late(instance)) return Held::kUnheard;
    const Command* command = find_command(g_running[instance].command);
    if (command == nullptr || command->client != &client) return Held::kNothing;
    // The instance may have started anew, with somebody else's command.
    const bool runs = input->command != nullptr && strcasecmp(input->command, command->name) == 0;
    return runs ? Held::kCommand : Held::kUnheard;
}

Held held_to_read(const Client& client, std::uint32_t instance) {
    // Who has been told may leave the old command's end to another task, and read for the next one.
    if (instance < kAtpInstances && g_running[instance].serial > g_late[instance].told)
        take_over(instance);
    const Held command = held(client, instance);
    const kernel::Thread* caller = kernel::current();
    if (command == Held::kNothing || caller == client.callbacks) return command;
    User& user = is_late(instance) ? g_late[instance] : g_running[instance].user;
    user = {caller, command == Held::kUnheard ? g_last_serial : kNotYet};
    return command;
}

void end_unheard(std::uint32_t instance) {
    if (!is_late(instance)) g_running[instance] = {};
    take_over(instance);
}

int release(std::uint32_t instance, std::int32_t result, std::int32_t code, const char* text) {
    if (instance >= kAtpInstances) return -1;
    // The line's next command may run before the parser's call returns.
    const Run ended = std::exchange(g_running[instance], {});
    if (const Command* command = find_command(ended.command)) blank(*command->client, instance);
    const int released = m2mb_atp_release(nullptr, instance, result, code, text);
    if (released != m2mb::kDone) g_running[instance] = ended;
    return released;
}

int forward(std::uint32_t instance, const char* text) {
    const Run passed = std::exchange(g_running[instance], {});
    const int result = m2mb_atp_forward_parser(nullptr, instance, text);
    if (result != m2mb::kDone) g_running[instance] = passed;
    return result;
}

M2MB_ATP_PARAM_T* copy_input(Client& client, std::uint32_t instance) {
    M2MB_ATP_PARAM_T* input = nullptr;
    if (m2mb_atp_get_input_data(owner(client), instance, &input) != m2mb::kDone) return nullptr;
    // The parser may take the next command while memory is found.
    m2mb::Ptr<M2MB_ATP_PARAM_T> copy;
    std::uint32_t size;
    do {
        size = size_of(*input);
        copy.reset(static_cast<M2MB_ATP_PARAM_T*>(m2mb_os_calloc(size)));
        if (copy == nullptr) return nullptr;
    } while (size_of(*input) != size);
    take_over(instance);
    if (held(client, instance) != Held::kCommand) return nullptr;

    const kernel::Thread* caller = kernel::current();
    Run& run = g_running[instance];
    run.server = caller != client.callbacks ? caller : nullptr;
    if (run.server != nullptr) run.user = {run.server};
    *copy = *input;
    copy->parameters = reinterpret_cast<char**>(copy.get() + 1);
    char* const texts = reinterpret_cast<char*>(copy->parameters + input->count);
    char* place = texts;
    const auto put = [&place](std::string_view text) {
        char* start = place;
        place = std::ranges::copy(text, place).out + 1;
        return start;
    };
    copy->command = put(input->command != nullptr ? input->command : "");
    copy->text = put({input->text, input->length});
    for (std::uint32_t i = 0; i < input->count; ++i)
        copy->parameters[i] = put(input->parameters[i]);
    // Another task of the module may ask, too.
    const Input last = std::exchange(client.inputs[instance], {copy.get(), {texts, place}});
    m2mb_os_free(last.record);
    return copy.release();
}

}  // namespace atp_family
