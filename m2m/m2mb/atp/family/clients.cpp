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

// The module's last command at an instance.
struct Run {
    std::uint32_t command;  // its number; 0: it has ended
    std::uint32_t serial;
    // Who has asked for its input, and will for the next one; null: the callback, or nobody yet.
    const kernel::Thread* server = nullptr;
    bool data_is_told = false;  // and the module has not looked yet
};
std::array<Run, kAtpInstances> g_running;
std::uint32_t g_last_serial;

// Who works for a run: the task that has last asked for its input or read for it, before that the
// callback. With another run than the instance's present one it is late: nobody hears it any more.
struct Work {
    const kernel::Thread* task;
    std::uint32_t serial;             // of the run; 0: a free place
    std::uint32_t told = UINT32_MAX;  // the last serial when it heard that the host has gone
};
constexpr std::uint32_t kMostWork = 32;  // then the oldest is forgotten
std::array<std::array<Work, kMostWork>, kAtpInstances> g_work;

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

// Null: the caller is not late there.
Work* late_work(std::uint32_t instance) {
    auto& all = g_work[instance];
    auto* work = std::ranges::find(all, kernel::current(), &Work::task);
    return work != all.end() && work->serial != g_running[instance].serial ? work : nullptr;
}

void forget(const kernel::Thread* task, std::uint32_t instance) {
    std::ranges::replace(g_work[instance], task, Work{}, &Work::task);
}

// To be called before its work is noted, as the next task may get the same place in memory, and
// before anything is looked at, as the parser may run meanwhile. A task has one such function, and
// nobody else gives one to a module's.
void forget_caller_at_its_end() {
    kernel::thread_exit_notify(kernel::current(), [](kernel::Thread* ended) {
        for (std::uint32_t i = 0; i < kAtpInstances; ++i) forget(ended, i);
    });
}

// The caller does from now on, and whoever did before does not.
Work& work_for(std::uint32_t instance, std::uint32_t serial) {
    forget(kernel::current(), instance);
    auto& all = g_work[instance];
    auto* place = std::ranges::find(all, serial, &Work::serial);
    if (place == all.end()) place = std::ranges::min_element(all, {}, &Work::serial);
    return *place = {kernel::current(), serial};
}

void begin_run(std::uint32_t instance, std::uint32_t command) {
    Run& run = g_running[instance];
    // Who has worked for one that has ended is not late.
    if (run.command == 0) std::ranges::replace(g_work[instance], run.serial, Work{}, &Work::serial);
    run = {command, ++g_last_serial};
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

// By the module, and not because its host has gone.
bool has_ended(const Parcel& parcel) {
    const Run& run = g_running[parcel.instance];
    if (run.serial == parcel.serial) return run.command == 0;
    return std::ranges::count(g_work[parcel.instance], parcel.serial, &Work::serial) == 0;
}

// Its turn has come: what arrives from now on is told anew. The module may have taken the name back
// meanwhile, and its user data with it, or have read the data already and ended the command.
bool begins(const std::uint32_t (&words)[5]) {
    forget_caller_at_its_end();
    const Parcel& parcel = *parcel_of(words);
    if (words[1] == M2MB_ATP_DATA) {
        g_running[parcel.instance].data_is_told = false;
        if (has_ended(parcel)) return false;
    }
    forget(kernel::current(), parcel.instance);
    const auto& all = g_work[parcel.instance];
    // A task that has begun keeps the work.
    if (std::ranges::find(all, parcel.serial, &Work::serial) == all.end())
        work_for(parcel.instance, parcel.serial);
    const Command* command = find_command(parcel.command);
    if (command != nullptr) command->client->callbacks = kernel::current();
    return command != nullptr;
}

// Its task may still work for the command, and is late from now on.
void cut_off(std::uint32_t instance) {
    g_running[instance].serial = ++g_last_serial;
    release(instance, M2MB_ATP_ERROR, 0, nullptr);
}

// The handler may have ended its command before it crashed, and another one may run by now.
void handler_failed(const std::uint32_t (&words)[5]) {
    const Parcel& parcel = *parcel_of(words);
    const Run& run = g_running[parcel.instance];
    if (run.command != 0 && run.serial == parcel.serial) cut_off(parcel.instance);
}

// In that thread. It may also serve what the callback has taken and handed on: better one ERROR too
// early than a port that never answers again.
void thread_lost(const kernel::Thread* thread) {
    for (std::uint32_t instance = 0; instance < kAtpInstances; ++instance) {
        const Run& run = g_running[instance];
        Command* command = find_command(run.command);
        if (command == nullptr || command->client->module != modules::current()) continue;
        if (run.server != nullptr && run.server != thread) continue;
        command->is_orphaned |= run.server == thread;
        cut_off(instance);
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
        blank(client, instance);
        cut_off(instance);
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
    if (late_work(instance) != nullptr) return Held::kUnheard;
    const Command* command = find_command(g_running[instance].command);
    if (command == nullptr || command->client != &client) return Held::kNothing;
    // The instance may have started anew, with somebody else's command.
    const bool runs = input->command != nullptr && strcasecmp(input->command, command->name) == 0;
    return runs ? Held::kCommand : Held::kUnheard;
}

Held held_to_read(const Client& client, std::uint32_t instance) {
    if (instance >= kAtpInstances) return Held::kNothing;
    forget_caller_at_its_end();
    const Run& run = g_running[instance];
    Work* work = late_work(instance);
    // Who has been told may leave the old command's end to another task, and read for the next one.
    if (work != nullptr && run.serial > work->told) forget(kernel::current(), instance);
    const Held command = held(client, instance);
    if (command == Held::kNothing || kernel::current() == client.callbacks) return command;
    work = late_work(instance);
    if (work == nullptr) work = &work_for(instance, run.serial);
    if (command == Held::kUnheard) work->told = g_last_serial;
    return command;
}

void end_unheard(std::uint32_t instance) {
    if (late_work(instance) == nullptr) g_running[instance].command = 0;
    forget(kernel::current(), instance);
}

int release(std::uint32_t instance, std::int32_t result, std::int32_t code, const char* text) {
    if (instance >= kAtpInstances) return -1;
    // The line's next command may run before the parser's call returns.
    const std::uint32_t ended = std::exchange(g_running[instance].command, 0);
    if (const Command* command = find_command(ended)) blank(*command->client, instance);
    const int released = m2mb_atp_release(nullptr, instance, result, code, text);
    if (released != m2mb::kDone) g_running[instance].command = ended;
    return released;
}

int forward(std::uint32_t instance, const char* text) {
    const std::uint32_t passed = std::exchange(g_running[instance].command, 0);
    const int result = m2mb_atp_forward_parser(nullptr, instance, text);
    if (result != m2mb::kDone) g_running[instance].command = passed;
    return result;
}

M2MB_ATP_PARAM_T* copy_input(Client& client, std::uint32_t instance) {
    M2MB_ATP_PARAM_T* input = nullptr;
    if (m2mb_atp_get_input_data(owner(client), instance, &input) != m2mb::kDone) return nullptr;
    // A callback asks for its event's command, another task for the one that runs.
    const kernel::Thread* caller = kernel::current();
    if (caller != client.callbacks) forget(caller, instance);
    if (held_to_read(client, instance) != Held::kCommand) return nullptr;
    // The parser may take the next command while memory is found.
    m2mb::Ptr<M2MB_ATP_PARAM_T> copy;
    std::uint32_t size;
    do {
        size = size_of(*input);
        copy.reset(static_cast<M2MB_ATP_PARAM_T*>(m2mb_os_calloc(size)));
        if (copy == nullptr) return nullptr;
    } while (size_of(*input) != size);
    if (held(client, instance) != Held::kCommand) return nullptr;
    g_running[instance].server = caller != client.callbacks ? caller : nullptr;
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
