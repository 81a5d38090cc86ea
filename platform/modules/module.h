// Between the sources of the manager: a loaded module, its threads and its kernel objects.
#pragma once

#include <array>
#include <deque>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <unordered_map>
#include <vector>

#include "platform/modules/crossing.h"
#include "platform/modules/image.h"
#include "platform/modules/modules.h"
#include "platform/modules/object.h"
#include "platform/modules/window.h"

namespace modules {

struct Module;

enum class Kind : std::uint8_t {
    kThread,
    kFlags,
    kMutex,
    kSemaphore,
    kQueue,
    kBytePool,
    kBlockPool,
};

// A kernel object that the module has made, by the address of its control block.
struct Item {
    virtual ~Item() = default;

    Kind kind = Kind::kThread;
    std::uint32_t block = 0;
    const char* given_name = nullptr;
    std::string name;        // what the kernel refers to: the module may overwrite its own
    std::uint32_t size = 0;  // of a queue's messages, of a block pool's area
    std::array<std::uint32_t, 3> mark{};  // how the kernel knows the block
};

struct Urgency {
    std::uint32_t priority;
    std::uint32_t threshold;
};

// The kernel's block of a thread lies here, not in the module: the firmware keeps words in it.
struct Thread final : Item, Side {
    explicit Thread(Module& owner) : module(owner) {}
    ~Thread() override;

    Module& module;
    kernel::Thread control{};
    void (*body)(Thread& thread) = nullptr;
    std::uint32_t entry = 0;
    std::uint32_t input = 0;
    void* given_stack = nullptr;  // as the module has asked for it
    std::uint32_t given_stack_size = 0;
    std::uint32_t stack = 0;  // where module code runs
    std::uint32_t stack_size = 0;
    // While firmware code of a request is under way, the thread is neither ended nor suspended:
    // that waits until it is back at the module's border.
    std::uint32_t requests = 0;
    std::uint32_t request = 0;  // the innermost one
    std::uint32_t detail = 0;   // see `note_request`
    bool is_served = false;     // by a service below id 0x10000, whose waits may be cut short
    bool ends = false;
    bool suspends = false;
    bool is_parked = false;                 // it waits for the debugger
    void (*wake)(void* context) = nullptr;  // ends the wait of its request
    void* wake_context = nullptr;
    // In ticks of the host: when it last left time to less urgent threads, when also to those that
    // are less urgent than what works for it, and when it masked interrupts.
    std::uint32_t rested = 0;
    std::uint32_t fully_rested = 0;
    std::uint32_t masked = 0;
    std::uint32_t gave_way = 0;  // likewise, to those that are as little urgent, or had no need to
    std::uint32_t rests = 0;     // as the kernel counts them
    std::uint32_t full_rests = 0;
    std::optional<Urgency> set_back;  // what it had before it ran for too long
};

struct Reply;

struct Call {
    Callback callback;
    std::uint32_t words[5];
    std::shared_ptr<Reply> reply;   // null: nobody waits
    std::uint32_t further[3] = {};  // words behind the five, of a call that is waited for
};

struct Module {
    enum class State { kLoaded, kRunning, kEnding };

    Instance* instance = nullptr;
    std::string file_name;  // for the log: loaders give many modules the same name
    std::uint32_t id = 0;
    State state = State::kLoaded;
    bool approved = false;
    Window* window = nullptr;
    std::vector<std::uint8_t> file;
    ImageSettings settings;
    Object object;  // refers to `file`

    std::unordered_map<std::uint32_t, std::unique_ptr<Item>> items;
    std::unique_ptr<Thread> start_thread;
    std::unique_ptr<Thread> callback_thread;

    // Deleted by the module while they were in the firmware, where they still are.
    std::vector<std::unique_ptr<Item>> leaving;
    bool ends_late = false;  // its threads are waited for in the background

    kernel::Ticks ticks_ahead = 0;  // its count of ticks, against the kernel's

    std::deque<Call> calls;
    std::optional<Call> current_call;
    kernel::Semaphore calls_waiting{};
};

Module* find_module(std::uint32_t id);     // null: unloaded
Module* running_module(std::uint32_t id);  // also while it ends
std::span<const std::unique_ptr<Module>> all_modules();
std::vector<Thread*> threads_of(const Module& module);
bool may_access(const Module& module, std::uint32_t address, std::uint32_t size, Access access);

// ---- Threads

struct ThreadPlan {
    const char* name;
    ThreadSettings settings;
    std::uint32_t threshold;
    kernel::Ticks time_slice;
    void (*body)(Thread& thread);
};
// Not started. `thread` stays where it is until the kernel has deleted it.
kernel::Status create_thread(Thread& thread, const ThreadPlan& plan);
Thread* thread_of(const kernel::Thread* control);  // null: not a module's

// Runs a function of the module in its thread. Nothing when it did not return.
std::optional<std::uint32_t> run(Thread& thread, std::uint32_t function,
                                 std::span<const std::uint32_t> words);

// As the module has set it.
Urgency urgency(const Thread& thread);
// From now on the thread is as urgent as before it ran for too long.
void bring_forward(Thread& thread);

// For firmware code that runs in it without a request: it is not ended meanwhile.
template <typename Code>
void in_firmware(Thread& thread, Code code) {
    ++thread.requests;
    code();
    --thread.requests;
}

bool has_ended(const Thread& thread);
void ask_to_end(Thread& thread);  // with interrupts masked
// Ends it at once, or when its request is done; waits for that. False: it will end by itself when
// it comes back from the firmware.
inline constexpr kernel::Ticks kRequestPatience = 200;
bool end_thread(Thread& thread, kernel::Ticks patience = kRequestPatience);

// ---- For a debugger

// Waits until `unpark_all`, or until it is asked to end. The caller has masked interrupts since it
// has looked at what it waits for; they are open meanwhile.
void park(Thread& thread);
void unpark_all();

void tell_debugger(Module& module);      // before its threads run
void wait_while_held(Thread& thread);    // before it runs module code
void forget_stop(const Thread& thread);  // it is deleted

// ---- Calls back

void callback_body(Thread& thread);
void fail_calls(Module& module);     // the one that runs, and those that wait
void give_up_calls(Module& module);  // nobody waits for the one that runs any more
void end_calls(Module& module);

// ---- Services below id 0x10000

std::uint32_t serve(Thread& thread, std::uint32_t id, std::uint32_t p0, std::uint32_t p1,
                    std::uint32_t p2);
void delete_all_but_threads(Module& module);
void delete_items(Module& module);

}  // namespace modules
