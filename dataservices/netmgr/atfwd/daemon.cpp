/*
 * Runs the task between the modem's AT service and the handlers of the registered names. Other
 * tasks and the service's callbacks leave their input in `g` under `mutex` and wake the task,
 * which does the work in its loop. A command occupies the slot of its port from begin_pending
 * until an answer, a time-out, the port's next command, the end of its module or a return of the
 * service. All of these go through end_pending, which clears the slot once, so no command is
 * answered twice.
 */
#include <algorithm>
#include <array>
#include <charconv>
#include <cstring>
#include <utility>

#include "core/debugtools/sys_m/sys_m.h"
#include "core/kernel/dxi/module_access.h"
#include "core/kernel/rcinit/rcinit.h"
#include "core/kernel/time_counts.h"
#include "core/kernel/timers.h"
#include "core/memory/heap.h"
#include "core/storage/efs/efs.h"
#include "dataservices/netmgr/atfwd/internal.h"

using namespace atfwd;

kron_mutex_t atfwd::mutex;
atfwd_table atfwd_handler_table;

namespace {

constexpr char kTimeOutFile[] = "/datatx/atfwd_timeout_value";
constexpr std::uint32_t kUsualTimeOutS = 60;
constexpr int kMostQueuedOfModule = 32;
constexpr int kTicksBeforeReset = 10;

constexpr std::uint32_t kFirstPort = 6, kPorts = 6;  // of the modem

// From `kTimedOut` on each port has a bit.
enum Signal : std::uint32_t { kWakeUp = 1, kTimedOut = 2, kAll = (kTimedOut << kPorts) - 1 };

// Frees a command with everything it points to, so these must all be blocks of the heap that
// nobody else keeps.
struct FreeCommand {
    void operator()(atfwd_cmd* command) const {
        if (command->payload != nullptr) {
            heap::free(command->payload->name);
            heap::free(command->payload->parameters);
        }
        heap::free(command->payload);
        heap::free(command->name);
        heap::free(command->text);
        heap::free(command);
    }
};
using CommandPtr = std::unique_ptr<atfwd_cmd, FreeCommand>;

// What a port has sent, and its command from the handler's call to the answer.
struct Port {
    std::uint32_t time_out_signal() const;

    // Owned by the slot until the task takes it. A newer command replaces one that has not been
    // taken yet.
    at_command_ind* arrived;
    bool is_pending;
    bool is_answered;  // the answer is queued
    // Tells this command from later ones of the port, so that a late answer cannot reach the wrong
    // one.
    std::uint32_t serial;
    std::uint32_t module;
    bool is_orphan;
    at_command command;
    kron_timer_t timer;
};

struct {
    bool has_started;
    kron_signal_t signal;
    q_type queue;
    // The command that has left the queue but is not finished. on_module_end has to find it too.
    atfwd_cmd* running;
    std::array<Port, kPorts> ports;
    std::uint32_t last_serial;
    std::uint32_t last_handle;
    bool service_came;
    bool module_ended;
    std::uint32_t time_out_s;  // 0: none

    // Set when the service first comes up and never cleared, also when the service goes away.
    bool is_ready;
    void (*ready)();
    void (*rate_answered)(std::uint32_t value);
    std::uint32_t rate_value;
} g;

// Works out the index from the address, so it must be called on an element of `g.ports` and not on
// a copy. Port 7 has index 1 and the bit 2 << 1 = 4. With the wake-up bit and six ports, kAll is
// 127.
std::uint32_t Port::time_out_signal() const { return kTimedOut << (this - g.ports.data()); }

// Reads and resets in one locked step, so a value that another task stores right afterwards is
// kept for the next round.
template <typename T>
T take(T& flag) {
    const Lock lock(mutex);
    return std::exchange(flag, T{});
}

// ---- From other tasks

bool copy_text(char** to, const char* text) {
    // A null text stays null and counts as copied. False means that there was no memory.
    if (text == nullptr) return true;
    *to = static_cast<char*>(heap::malloc(std::strlen(text) + 1));
    return *to != nullptr && std::strcpy(*to, text) != nullptr;
}

// The caller must hold the mutex, as the queue must not change during the walk.
template <typename Visit>
void for_queued_of(std::uint32_t module, Visit visit) {
    for (auto* command = static_cast<atfwd_cmd*>(q_check(&g.queue)); command != nullptr;
         command = static_cast<atfwd_cmd*>(q_next(&g.queue, &command->link))) {
        if (command->module == module) visit(*command);
    }
}

// Success means only that the command is queued. What became of it is known later, in the task.
int post(atfwd_cmd content, const char* name, const char* text = nullptr) {
    if (!g.has_started) return kAtfwdNothingRegistered;
    content.module = dxi_calling_module();
    const Lock lock(mutex);
    int queued = 0;
    // Only modules are counted. For the firmware the number stays 0, so the limit of 32 never
    // applies to it.
    if (content.module != 0) for_queued_of(content.module, [&](atfwd_cmd&) { ++queued; });
    void* block = queued < kMostQueuedOfModule ? heap::malloc(sizeof content) : nullptr;
    if (block == nullptr) return kAtfwdNoMemory;
    // From here on the pointer owns the block. If a copy fails, it frees the command and whatever
    // was copied before.
    CommandPtr command(new (block) atfwd_cmd(content));
    if (!copy_text(&command->name, name) || !copy_text(&command->text, text)) return kAtfwdNoMemory;
    atfwd_cmdq_put_cmd(command.release());
    atfwd_signal_daemon();
    return kAtfwdOk;
}

void on_service_up(void*) {
    MSG(kMsgHigh, "Recvd PCX AT notify. service_evt: %d", kPcxServiceUp);
    const Lock lock(mutex);
    g.service_came = true;
    atfwd_signal_daemon();
}

void on_indication(pcx_client_handle client, std::uint32_t message, void* buffer,
                   std::uint32_t length, void*) {
    constexpr int kNotHandled = 174;
    MSG(kMsgMedium, "unsol_ind_cb: ind id:0x%x", message);
    // The block is zeroed, and it is freed on each early return. Only a valid command is released
    // into its port's slot.
    heap::Ptr<at_command_ind> command(
        static_cast<at_command_ind*>(heap::calloc(1, sizeof(at_command_ind))));
    if (message != kAtCommand || command == nullptr) {
        return MSG_ERROR("Unsol_ind_cb: ind :%x, err %d", message,
                         message != kAtCommand ? kNotHandled : int{kNoMemory});
    }
    if (const int error = pcx::decode(client, message, buffer, length, command.get())) {
        return MSG_ERROR("Pcx decode err %d", error);
    }
    // Unsigned, so one comparison covers both ends: handle 5 wraps to a huge number, and 12 gives
    // 6. Both are refused.
    const std::uint32_t port = command->command.handle - kFirstPort;
    if (port >= kPorts) return MSG_ERROR("no port %d", command->command.handle);
    const Lock lock(mutex);
    heap::free(std::exchange(g.ports[port].arrived, command.release()));
    atfwd_signal_daemon();
}

// It takes no memory, and so cannot fail.
void on_module_end(std::uint32_t module) {
    const Lock lock(mutex);
    // A command of the module can be in the queue, running or waiting on a port, and each place is
    // marked. A port may still carry the module's number from a command that has ended;
    // fail_pending then finds nothing to do.
    for_queued_of(module, [](atfwd_cmd& command) { command.is_orphan = true; });
    if (g.running != nullptr && g.running->module == module) g.running->is_orphan = true;
    for (Port& port : g.ports) port.is_orphan |= port.module == module;
    orphan_names_of(module);
    g.module_ended = true;
    atfwd_signal_daemon();
}

// ---- The forwarded commands

// False: none waits.
bool end_pending(Port& port) {
    // The timer stops before its signal is cleared. The other way round it could run out in
    // between, and the signal left behind would fail the port's next command.
    kron_timer_stop(port.timer);
    kron_signal_clear(&g.signal, port.time_out_signal());
    return take(port.is_pending);
}

Outcome fail_pending(Port& port) {
    return end_pending(port) ? send_record(port.command.handle, kAtfwdError, kAtWhole) : kDone;
}

Outcome respond(const atfwd_cmd& response) {
    // If the command with serial 4 has timed out and the port now holds number 5, an answer to 4
    // finds no port and is dropped.
    const auto port = std::ranges::find(g.ports, response.serial, &Port::serial);
    if (port == g.ports.end() || !end_pending(*port)) return kBadInput;
    const at_command command = port->command;
    bool is_whole = false;
    const Outcome outcome =
        send_response(command.handle, response.result, response.text, &is_whole);
    // Only a successful set command changes the rate. Reading +IPR must not trigger the callback.
    const bool sets_rate = same_name(std::string_view(command.name).substr(0, 4), "+IPR") &&
                           command.operation == kAtSet && response.result == kAtfwdSuccess;
    if (outcome == kDone && is_whole && sets_rate && g.rate_answered != nullptr) {
        g.rate_answered(g.rate_value);
    }
    return outcome;
}

// The OK passes through less urgent tasks on its way to the host. Each sleep gives them a turn.
void reset(std::uint32_t at_handle) {
    send_record(at_handle, kAtfwdSuccess, kAtFirst);
    MSG(kMsgHigh, "recvd +CFUN");
    for (int i = 0; i < kTicksBeforeReset; ++i) kron_thread_sleep_ticks(kernel::kCountsPerTick);
    sys_m_request_reset();
}

// False: nobody has its name.
bool begin_pending(Port& port, const at_command& command, Handler* handler) {
    const Lock lock(mutex);
    // The command is stored before the search, which then overwrites its name with the registered
    // spelling: "+own" from the host reaches the handler as "+OWN".
    port.command = command;
    if (!find_handler(command.name, handler, port.command.name)) return false;
    port.is_pending = true;
    port.is_answered = false;
    port.serial = ++g.last_serial;
    port.module = handler->module;
    port.is_orphan = false;
    // Runs from before the handler's call, so the time that the handler takes counts too.
    if (g.time_out_s != 0) kron_timer_restart(port.timer, g.time_out_s * 1000 * kKronCountsPerMs);
    return true;
}

// The modem fills the element that the name was registered for.
void hand_over(Port& port, const at_command_ind& request, const Handler& handler) {
    // Shared by all ports, which works because only this task hands commands over, one at a time.
    static char parameters[kLongParameters];
    const auto given = request.extended_present
                           ? std::span(request.extended)
                                 .first(std::min(request.extended_count, kLongParameters - 1))
                           : std::span(request.parameters)
                                 .first(std::min(request.parameters_count, kShortParameters - 1));
    // Zeros up to the end wipe out the parameters of the command before. The limits above leave
    // room for at least one.
    std::fill(std::ranges::copy(given, parameters).out, std::end(parameters), 0);
    const at_command& command = port.command;
    // If the handler cannot be called, the host gets its error now and not after the time-out.
    if (!call(handler, kAtfwdCommand, command.name, {parameters, given.size()}, command.operation,
              command.handle)) {
        fail_pending(port);
    }
}

void process_request(Port& port, const at_command_ind& request) {
    const at_command& command = request.command;
    g.last_handle = command.handle;
    // A new command means that the port no longer waits for the old one, which ends without an
    // answer.
    end_pending(port);
    Handler handler;
    if (command.name[0] == '\0') {
        MSG_ERROR("Cmd name NULL");
    } else if (same_name(command.name, kReset)) {
        reset(command.handle);
    } else if (same_name(command.name, kPowerDown)) {
        MSG(kMsgHigh, "recvd +DVPWRDN");
        sys_m_request_shutdown();
    } else if (begin_pending(port, command, &handler)) {
        MSG(kMsgMedium, "The recvd cmd is reged");
        hand_over(port, request, handler);
    } else {
        MSG_TEXT(kMsgError, "cmd %s not regd : err resp", command.name);
        // The modem still believes that this name is registered. The host gets its error, and the
        // modem is asked to forget the name.
        send_record(command.handle, kAtfwdError, kAtWhole);
        const std::string_view name = command.name;
        ask_to_deregister({&name, 1});
    }
    MSG(kMsgMedium, "New request processing complete");
}

// ---- The queue

int run_deferred(const atfwd_cmd& command) {
    if (command.payload == nullptr) return kMissingPayload;
    const atfwd_table& table = atfwd_handler_table;
    // The kind matters only for kAtfwdLwm2mEvent, as the two other types are decided before it is
    // looked at.
    const bool is_event = command.payload->kind == 10 || command.payload->kind == 11;
    const atfwd_table::Step step = command.type == kAtfwdDispatch ? table.at_handler_dispatch
                                   : command.type == kAtfwdObjectChanges
                                       ? table.lwm2m_at_objchanges_urc
                                   : is_event ? table.lwm2m_at_event_urc
                                              : table.lwm2m_at_req_urc;
    if (step == nullptr) return kUnknownCall;
    const int result = step(*command.payload);
    // A step may report success as 1, which the caller would otherwise log as an error.
    return result == 1 ? kDone : result;
}

int run(const atfwd_cmd& command) {
    switch (command.type) {
        case kAtfwdRegister:
            return register_names(command, g.last_handle);
        case kAtfwdDeregister:
            return deregister_names(command);
        case kAtfwdResponse:
            return respond(command);
        case kAtfwdUrc:
            return send_urc(command.name, command.text);
        case kAtfwdTimeOut:
            // For a time-out `result` carries the index of the port.
            return fail_pending(g.ports[command.result]);
        case kAtfwdDispatch:
        case kAtfwdLwm2mEvent:
        case kAtfwdObjectChanges:
            return run_deferred(command);
    }
    return kUnknownType;
}

void run_and_tell(const atfwd_cmd& command) {
    MSG_TEXT(kMsgMedium, "%s evt, CmdId: %d, Ptr: 0x%x",
             command.type > kAtfwdTimeOut ? "ATFWD_Ext" : "ATFWD", command.type,
             err_word(&command));
    const int outcome = run(command);
    if (outcome == kDone) return MSG(kMsgMedium, "CmdId %d succ", command.type);
    MSG_ERROR("CmdId %d err %d", command.type, outcome);
}

atfwd_cmd* next_command() {
    const Lock lock(mutex);
    // Leaving the queue and becoming `running` happen under one lock, so on_module_end finds the
    // command in one place or the other.
    return g.running = static_cast<atfwd_cmd*>(q_get(&g.queue));
}

// What is posted meanwhile has its turn later: somebody who always has more would keep the modem's
// commands waiting.
void run_queue() {
    // The count is taken once. With three queued and two more posted meanwhile, three run now. The
    // two have set the wake-up signal again and run in the next round.
    for (int left = q_cnt(&g.queue); left > 0; --left) {
        const CommandPtr command{next_command()};
        run_and_tell(*command);
        // Must come before the end of the loop's body, where the block is freed, or on_module_end
        // could write into freed memory.
        take(g.running);
    }
}

// ---- The task

void service_up() {
    // Whatever waited came from before the service returned, so it is dropped without an answer.
    for (Port& port : g.ports) end_pending(port);
    const std::string_view built_in[] = {kReset, kPowerDown};
    insist_on(built_in, false, kBuiltInNames);
    register_all_again();
    // The rest is for the first time only; a returning service just gets the names again.
    if (g.is_ready) return;
    if (atfwd_handler_table.at_handler_start != nullptr) atfwd_handler_table.at_handler_start();
    g.is_ready = true;
    if (g.ready != nullptr) g.ready();
}

std::uint32_t read_time_out_s() {
    const int file = efs_open(kTimeOutFile, kEfsRead);
    if (file < 0) return kUsualTimeOutS;
    // At most four characters count: "15\n" gives 15, and "12345" would give 1234. Text without a
    // leading number, an empty file or a failed read leaves 0, which means no limit. Only a
    // missing file gives the usual 60.
    char digits[4];
    const int count = efs_read(file, digits, sizeof digits);
    efs_close(file);
    std::uint32_t seconds = 0;
    std::from_chars(digits, digits + std::max(count, 0), seconds);
    return seconds;
}

void create_timers() {
    for (Port& port : g.ports) {
        kron_timer_attr_t attributes{};
        // A timer that runs out only sets the port's bit, so the command is failed in the task's
        // loop and not in the timer's context.
        kron_timer_attr_set_signal(&attributes, &g.signal, port.time_out_signal());
        kron_timer_attr_set_type(&attributes, kTimerStopped);
        // Only a first value, since begin_pending gives the duration at every start.
        kron_timer_attr_set_duration(&attributes, kUsualTimeOutS * 1000 * kKronCountsPerMs);
        if (const int error = kron_timer_create(&port.timer, &attributes)) {
            MSG_ERROR("create timer err %d", error);
            MSG_ERROR("Memory Issue : can't create ATFWD Timer");
        } else {
            MSG(kMsgMedium, "create timer succ");
        }
    }
}

// Later groups may use all of this as soon as the task has reported.
void prepare() {
    kron_pimutex_init(&mutex);
    kron_signal_init(&g.signal);
    q_init(&g.queue);
    // Comes after the mutex, the signal and the queue exist, as `post` checks it without the lock
    // and then uses all three.
    g.has_started = true;
    dxi_on_module_end(on_module_end);
    kron_dxi_register(dxi::kAtForwardingIds, dxi_handler);
}

}  // namespace

int atfwd_reg_cmd(const char* names, atfwd_handler handler) {
    if (names == nullptr || handler == nullptr) return kAtfwdBadArgument;
    atfwd_cmd command{};
    command.type = kAtfwdRegister;
    command.handler = handler;
    return post(command, names);
}

int atfwd_dereg_cmd(const char* names) {
    // Checked before the name, so an empty name gives -1 until something has been registered and
    // -2 afterwards.
    if (!has_ever_registered()) return kAtfwdNothingRegistered;
    if (names == nullptr || *names == '\0') return kAtfwdBadArgument;
    atfwd_cmd command{};
    command.type = kAtfwdDeregister;
    return post(command, names);
}

int atfwd_send_resp(const char* name, const char* text, std::uint32_t result) {
    if (!has_ever_registered()) return kAtfwdNothingRegistered;
    // Held until the end, although `post` takes the same mutex again, so the mutex must let its
    // owner nest. Without it the daemon could send this answer and begin the port's next command
    // before `is_answered` is set, and that mark would hit the new command.
    const Lock lock(mutex);
    Handler handler;
    // A module can answer only for its own names. Those of others look unregistered to it.
    if (name == nullptr || !find_handler(name, &handler) ||
        handler.module != dxi_calling_module()) {
        return kAtfwdNotRegistered;
    }
    // More than one port may wait for this name: their answers come in the order of the commands.
    Port* port = nullptr;
    for (Port& one : g.ports) {
        if (!one.is_pending || one.is_answered || !same_name(name, one.command.name)) continue;
        // The lowest serial is the oldest command. If port 8 has number 4 and port 7 number 5,
        // port 8 is answered first.
        if (port == nullptr || one.serial < port->serial) port = &one;
    }
    if (port == nullptr) return kAtfwdNothingWaits;
    if (result != kAtfwdError && result != kAtfwdSuccess) return kAtfwdBadArgument;
    atfwd_cmd command{};
    command.type = kAtfwdResponse;
    command.result = result;
    command.serial = port->serial;
    const int posted = post(command, name, text);
    // If nothing could be queued, the command still waits and the caller may try again.
    port->is_answered = posted == kAtfwdOk;
    return posted;
}

int atfwd_send_urc(const char* name, const char* text) {
    if (name == nullptr || text == nullptr) return kAtfwdBadArgument;
    atfwd_cmd command{};
    command.type = kAtfwdUrc;
    return post(command, name, text);
}

void atfwd_reg_baud_rate_cb(void (*callback)(std::uint32_t value), std::uint32_t value) {
    g.rate_answered = callback;
    g.rate_value = value;
}

void atfwd_reg_service_ready_cb(void (*callback)()) {
    g.ready = callback;
    if (g.is_ready && callback != nullptr) callback();
}

// Does not wake the task. The caller follows with atfwd_signal_daemon, once for any number of
// commands.
void atfwd_cmdq_put_cmd(atfwd_cmd* command) {
    const Lock lock(mutex);
    q_put(&g.queue, &command->link);
}

void atfwd_signal_daemon() { kron_signal_set(&g.signal, kWakeUp); }

void atfwd_daemon() {
    MSG(kMsgHigh, "Starting ATFWD-daemon");
    prepare();
    // Reported only after `prepare`, as other tasks may post from then on. What they post waits in
    // the queue until the loop starts.
    rcinit_task_ready();
    g.time_out_s = read_time_out_s();
    create_timers();
    open_client({.opened = on_service_up,
                 .gone = [](void*) { note_modem_gone(); },
                 .indication = on_indication});

    for (;;) {
        kron_signal_wait(&g.signal, kAll, 0);
        // Cleared before anything is looked at, so input that arrives during the round sets it
        // again and leads to another. The bits of the ports stay set until end_pending clears
        // them.
        kron_signal_clear(&g.signal, kWakeUp);
        if (take(g.service_came)) service_up();
        run_queue();
        for (std::uint32_t i = 0; i < kPorts; ++i) {
            // The queue has run first. An answer in it has ended its command and cleared this bit,
            // so it wins over a time-out of the same moment.
            if ((kron_signal_get(&g.signal) & g.ports[i].time_out_signal()) == 0) continue;
            atfwd_cmd time_out{};
            time_out.type = kAtfwdTimeOut;
            time_out.result = i;
            run_and_tell(time_out);
        }
        if (take(g.module_ended)) {
            // The names go first, so that no further command can be given to the module that has
            // ended.
            deregister_orphans();
            for (Port& port : g.ports) {
                if (port.is_orphan) fail_pending(port);
            }
        }
        for (Port& port : g.ports) {
            // Takes the command out of the slot and frees it after this pass. begin_pending keeps
            // its own copy of what the answer needs.
            const heap::Ptr<at_command_ind> request{take(port.arrived)};
            if (request != nullptr) process_request(port, *request);
        }
    }
}
