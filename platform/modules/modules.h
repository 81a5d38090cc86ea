// The module manager: customers' programs, each in an address range of its own.
//
//     static modules::Instance instance;
//     modules::load(instance, "hello", "/mod/hello.bin");
//     modules::start(instance);
//
// Module code runs in threads of its own and may be interrupted anywhere. A thread that leaves no
// time to less urgent ones for 100 ms only gets what they leave, until it waits. It enters the
// firmware through the kernel call (services.h) only; what it calls there runs on a second stack of
// the same thread. An invalid access in module code ends that thread, with a line in the log.
#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <span>

#include "platform/kernel/kernel.h"

namespace modules {

// All zero before the first load. Written by the manager, `space` by whoever maps the memory.
struct Instance {
    std::uint32_t id;  // never used again; 0: holds no module
    char name[32];     // cut to 31 characters
    bool protects_memory;
    std::uint32_t memory;  // where the module expects its code and data, and where they are
    std::uint32_t memory_size;
    std::uint32_t space;  // address-space id, 0 until there is one
};

// Reads and checks the image. `kNotDone`: the instance still holds a module; `kBadObject`: no such
// file; `kBadOption`: not an image, or a damaged one; `kNoMemory`: no range is free. A line in
// the log tells the file and the reason.
kernel::Status load(Instance& instance, const char* name, const char* path);
// A bare object has no checks of its own: it starts only once somebody has vouched for it.
bool needs_approval(const Instance& instance);
void approve(Instance& instance);
// What `load` has read and `start` will run; good until the unload.
std::span<const std::uint8_t> loaded_file(const Instance& instance);
// Lays the data fresh and creates the module's threads. `kNotDone`: it runs; `kNotAvailable`:
// nobody has vouched for it.
kernel::Status start(Instance& instance);
// Tells everybody (see `on_end`), then ends the module's threads and objects. Not from a thread of
// the module itself. `kNotDone`: it is being stopped already, or one of its threads has not come
// back from a request within two seconds. Then it ends by itself as soon as that thread does.
kernel::Status stop(Instance& instance);
kernel::Status unload(Instance& instance);  // stops it first
bool is_running(const Instance& instance);  // also while it ends
bool is_late(const Instance& instance);     // it waits for such a thread

// Called for every kernel call from id 0x10000 on, with the id less 0x10000, in the module's
// thread.
using RequestHook = std::int32_t (*)(std::uint32_t index, std::uint32_t p0, std::uint32_t p1,
                                     std::uint32_t p2);
void set_request_hook(RequestHook hook);

// `ended` runs in the thread that stops a module. Services give back what the module holds and end
// what they do in its memory. A second call for the same module follows when one of its requests
// was still under way.
void on_end(void (*ended)(std::uint32_t id));
// There is one `lost`. It runs in a thread that ends by an invalid access. A module's callback
// thread is not lost by one: see `Callback::failed`.
void on_thread_lost(void (*lost)(const kernel::Thread* thread));
void on_unload(void (*unloaded)(const Instance& instance));

// ---- Requests that wait long, in the module's thread

// Whether the calling thread is to end as soon as its request returns: the module is being stopped,
// or has terminated that thread. It is never cut off in the firmware.
bool is_ending();
// `wake` is called when that becomes so, with interrupts masked. Null: nothing is called.
void set_waker(void (*wake)(void* context), void* context);
// For the log, when the thread does not come back: more about its request than the id.
void note_request(std::uint32_t detail);

// ---- Its memory. Nothing of a module that does not run may be used.

std::uint32_t current();  // id of the calling module; 0 for a thread of the firmware

void range_of(std::uint32_t id, std::uint32_t* start, std::uint32_t* size);  // all that it may use
std::uint32_t kernel_call_page();

enum class Access { kRead, kWrite, kExecute };
bool may_access(std::uint32_t id, std::uint32_t address, std::uint32_t size, Access access);
bool is_module_memory(std::uint32_t address);  // of any module, used or not

// Its byte pools, from any thread and without waiting. `kBadObject`: not its pool, or not its
// block.
kernel::Status byte_allocate(std::uint32_t id, std::uint32_t pool, std::uint32_t size,
                             void** block);
kernel::Status byte_release(std::uint32_t id, std::uint32_t block);
bool is_byte_pool_free(std::uint32_t id, std::uint32_t pool);  // all of it

// Sets or clears bits of its event flags, from any thread. False when they are not its own.
bool change_flags(std::uint32_t id, std::uint32_t flags, std::uint32_t mask, bool sets);

// ---- Calls into a module, in a thread of its own

struct Callback {
    std::uint32_t function;  // in the module
    std::uint32_t
        dispatcher;  // gets the function, then the words; 0: the function is called itself
    // Runs after the function, also when the module has ended without calling it. May be null.
    void (*clean_up)(const std::uint32_t (&words)[5]);
    // Runs before that when the function has crashed, or cannot be called.
    void (*failed)(const std::uint32_t (&words)[5]) = nullptr;
    // Asked in the callback thread when the call's turn has come; false leaves the function out.
    bool (*is_wanted)(const std::uint32_t (&words)[5]) = nullptr;
    // A mere notice: it is not queued while the same one still waits.
    bool merges = false;

    bool operator==(const Callback&) const = default;
};

// An ordinary function for firmware code: it takes up to five words, queues the call for the
// module's callback thread and returns 0 at once. The same callback gives the same function. After
// the module's end it does nothing. 0: not in the module's code, or too many.
std::uint32_t callable(std::uint32_t id, const Callback& callback);
std::uint32_t module_of(std::uint32_t callable);  // 0: none
bool has_calls(std::uint32_t id);                 // that wait, or one that runs
// Whether so many calls wait that whoever can wait with the next ones should. Behind a full queue
// they are lost.
bool is_behind(std::uint32_t id);

// Calls a function of the module and waits for its result: in the calling thread when that is the
// module's, else in its callback thread. False when the module, or the thread, ended before.
// `is_wanted` is that of a `Callback`, and gets the first five words. `gives_up` is asked after
// each ten seconds of the wait: true ends it, though a function that has begun goes on.
bool call(std::uint32_t id, std::uint32_t function, const std::uint32_t (&words)[8],
          std::uint32_t* result, bool (*is_wanted)(const std::uint32_t (&words)[5]) = nullptr,
          const std::function<bool()>& gives_up = nullptr);

}  // namespace modules
