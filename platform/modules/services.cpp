/*
 * Carries out the numbered calls that a module makes to the kernel. `serve` picks a row of
 * `kServices`, gathers the argument words in a `Request` and runs the row's function, which checks
 * addresses and looks objects up before it calls the kernel. What a module creates is entered in
 * its `items` under the address of the control block; later calls find it there by address and
 * kind, and `delete_items` takes down what is left. The functions at the end let the firmware use
 * a module's byte pools and event flags under similar checks.
 */
#include "platform/modules/services.h"

#include <algorithm>
#include <cstring>
#include <iterator>
#include <utility>

#include "platform/modules/module.h"

namespace modules {
namespace {

// A longer name is cut: of 40 letters the first 32 are kept.
constexpr std::uint32_t kLongestName = 32;
// Sizes the stack buffer in `queue_send` and `queue_receive`: 64 words are 256 bytes.
constexpr std::uint32_t kMostMessageWords = 64;
// Must not be less than the largest argument count in `kServices`, since `serve` copies that many
// words into a `Request`.
constexpr std::uint32_t kMostArguments = 6;
// The firmware keeps a little for each.
constexpr std::uint32_t kMostObjects = 1024;

// One call of a service: its arguments, and the memory that they point to. The module's memory may
// have changed after a wait, so everything is looked at when it is used.
struct Request {
    // The calling thread. Its module is the one whose memory and objects the checks below refer
    // to.
    Thread& thread;
    std::uint32_t words[kMostArguments];

    Module& module() const { return thread.module; }
    std::uint32_t operator[](unsigned i) const { return words[i]; }

    bool writes(std::uint32_t address, std::uint32_t size) const {
        return may_access(module(), address, size, Access::kWrite);
    }
    template <typename T>
    bool get(std::uint32_t address, T& out) const {
        // The value is copied out, so the caller decides on its own copy, which the module cannot
        // change between a check and its use.
        if (!may_access(module(), address, sizeof out, Access::kRead)) return false;
        std::memcpy(&out, reinterpret_cast<const void*>(address), sizeof out);
        return true;
    }
    template <typename T>
    kernel::Status put(std::uint32_t address, const T& value) const {
        // Checks at the moment of writing, so it can be used after a wait without a further look
        // at the address. A bad address becomes a status and is not written to.
        if (!writes(address, sizeof value)) return kernel::kNullArgument;
        std::memcpy(reinterpret_cast<void*>(address), &value, sizeof value);
        return kernel::kSuccess;
    }
    // For results that may be left out.
    kernel::Status put_if_wanted(std::uint32_t address, std::uint32_t value) const {
        return address == 0 ? kernel::kSuccess : put(address, value);
    }

    // The object whose control block is the first argument; null when there is none.
    Item* item(Kind kind) const { return item(kind, words[0]); }
    // The kind has to match as well: a mutex's block given to a queue service counts as not found,
    // and is never cast to the wrong kernel type.
    Item* item(Kind kind, std::uint32_t block) const {
        const auto found = module().items.find(block);
        return found != module().items.end() && found->second->kind == kind ? found->second.get()
                                                                            : nullptr;
    }
    // The cast holds because `thread_create` is what enters items of this kind, and it makes a
    // `Thread`.
    Thread* target() const { return static_cast<Thread*>(item(Kind::kThread)); }
    // Tells a null block from an unknown one: 0 gives `kNullArgument`, any other address
    // `kBadObject`.
    kernel::Status not_found() const {
        return words[0] == 0 ? kernel::kNullArgument : kernel::kBadObject;
    }
};

// ---- What objects of all kinds have in common

template <Kind kind>
struct BlockOf;
// Leads from a kind to the kernel's type for its control block, so that the templates below get
// both size and cast from the kind alone. Threads have no entry, as they go through `with_thread`.
template <>
struct BlockOf<Kind::kFlags> {
    using Type = kernel::EventFlags;
};
template <>
struct BlockOf<Kind::kMutex> {
    using Type = kernel::Mutex;
};
template <>
struct BlockOf<Kind::kSemaphore> {
    using Type = kernel::Semaphore;
};
template <>
struct BlockOf<Kind::kQueue> {
    using Type = kernel::Queue;
};
template <>
struct BlockOf<Kind::kBytePool> {
    using Type = kernel::BytePool;
};
template <>
struct BlockOf<Kind::kBlockPool> {
    using Type = kernel::BlockPool;
};

// Keeps the name twice: `given_name` is the module's own pointer, handed back by the info
// services, while `name` is a copy for the kernel that the module cannot change. Each byte is
// checked before it is read, so a name that runs into forbidden memory just ends there. Address 0
// leaves the copy empty.
void take_name(const Request& request, std::uint32_t address, Item& item) {
    item.given_name = reinterpret_cast<const char*>(address);
    char letter = 0;
    while (item.name.size() < kLongestName && address != 0 && request.get(address++, letter) &&
           letter != '\0') {
        item.name += letter;
    }
}

// Undoes the kernel's side of an entry; the caller has to take the entry itself out of its list.
// The saved start of the block is written back before the kernel reads the block. A thread needs
// no such repair, because its kernel control lies in the `Thread` and not in the module's memory.
void delete_object(const Item& item) {
    // The module may have overwritten the block.
    auto* block = reinterpret_cast<void*>(item.block);
    if (item.kind != Kind::kThread) std::memcpy(block, item.mark.data(), sizeof item.mark);
    switch (item.kind) {
        case Kind::kThread: {
            kernel::Thread* thread = &static_cast<Thread&>(const_cast<Item&>(item)).control;
            // The thread may still be running or waiting, so it is stopped before it is deleted.
            kernel::thread_terminate(thread);
            kernel::thread_delete(thread);
            break;
        }
        case Kind::kFlags:
            kernel::flags_delete(static_cast<kernel::EventFlags*>(block));
            break;
        case Kind::kMutex:
            kernel::mutex_delete(static_cast<kernel::Mutex*>(block));
            break;
        case Kind::kSemaphore:
            kernel::semaphore_delete(static_cast<kernel::Semaphore*>(block));
            break;
        case Kind::kQueue:
            kernel::queue_delete(static_cast<kernel::Queue*>(block));
            break;
        case Kind::kBytePool:
            kernel::byte_pool_delete(static_cast<kernel::BytePool*>(block));
            break;
        case Kind::kBlockPool:
            kernel::block_pool_delete(static_cast<kernel::BlockPool*>(block));
            break;
    }
}

// Deletes the threads in `leaving` that have ended by now. `make_room` calls this before it
// counts, so the list shrinks whenever something new is created.
void forget_those_who_left(Module& module) {
    std::erase_if(module.leaving, [](const auto& item) {
        if (!has_ended(static_cast<const Thread&>(*item))) return false;
        delete_object(*item);
        return true;
    });
}

// Takes a thread that still is in the firmware, and ends there, from the module's objects.
bool let_leave(Module& module, const Thread& thread) {
    // Holds for a thread that was told to end, has a firmware request open and has not ended yet.
    // Its `Thread` moves to `leaving`, where the firmware can go on using it, and the block's
    // address becomes free for a new object. The thread must be in `items`, since the search
    // result is used unchecked; both callers take it from there.
    if (!thread.ends || thread.requests == 0 || has_ended(thread)) return false;
    const auto found = module.items.find(thread.block);
    module.leaving.push_back(std::move(found->second));
    module.items.erase(found);
    return true;
}

// Memory that was freed with an object in it is used again: the old object goes, unless it is a
// thread that still runs.
kernel::Status make_room(const Request& request) {
    Module& module = request.module();
    forget_those_who_left(module);
    const auto old = module.items.find(request[0]);
    if (old == module.items.end()) {
        // Threads that are still leaving count too, or a module could pile them up by creating and
        // deleting: 1000 items and 24 leaving threads make 1024, and the next object is refused.
        return module.items.size() + module.leaving.size() < kMostObjects ? kernel::kSuccess
                                                                          : kernel::kNoMemory;
    }
    Item& item = *old->second;
    if (item.kind == Kind::kThread && !has_ended(static_cast<Thread&>(item))) {
        // A thread that was told to end gives up its address by moving to `leaving`. One that
        // simply runs keeps it, and the creation fails.
        return let_leave(module, static_cast<Thread&>(item)) ? kernel::kSuccess
                                                             : kernel::kBadObject;
    }
    delete_object(item);
    module.items.erase(old);
    return kernel::kSuccess;
}

// Call this only after the kernel has created the object, because the mark is copied from the
// block as the kernel left it. It always returns success, so that callers can pass the result on.
std::uint32_t enter(const Request& request, std::unique_ptr<Item> item, Kind kind) {
    item->kind = kind;
    item->block = request[0];
    std::memcpy(item->mark.data(), reinterpret_cast<const void*>(item->block), sizeof item->mark);
    // `std::move` is just a cast here: the pointer is taken over in the assignment, after
    // `item->block` has been read as the key.
    request.module().items[item->block] = std::move(item);
    return kernel::kSuccess;
}

// `make(block, name)` creates the kernel's object. Nobody else runs before it is entered: a module
// that is ended in between would leave it behind.
template <Kind kind, typename Make>
std::uint32_t create(const Request& request, Make make, std::uint32_t size = 0) {
    using Block = typename BlockOf<kind>::Type;
    // The kernel will fill the whole control block, so all of it must be writable, not just its
    // first byte.
    if (!request.writes(request[0], sizeof(Block))) return kernel::kNullArgument;
    const kernel::InterruptLock masked;
    if (const kernel::Status full = make_room(request)) return full;
    auto item = std::make_unique<Item>();
    take_name(request, request[1], *item);
    item->size = size;
    // The kernel may keep this pointer to the name. It stays good after `enter`, since the item
    // lies on the heap and only the pointer to it moves into the map.
    const kernel::Status status = make(reinterpret_cast<Block*>(request[0]), item->name.c_str());
    return status == kernel::kSuccess ? enter(request, std::move(item), kind) : status;
}

// A service whose arguments are all words, the first of them the control block.
template <Kind kind, typename Call>
std::uint32_t with(const Request& request, Call call) {
    using Block = typename BlockOf<kind>::Type;
    // No lock is taken here, so that `call` may wait in the kernel. Whatever `call` does after a
    // wait must not rely on the item or on earlier address checks, as both may be out of date.
    if (request.item(kind) == nullptr) return request.not_found();
    return call(reinterpret_cast<Block*>(request[0]));
}

// For kernel functions that take the block and nothing else.
template <Kind kind, auto function>
std::uint32_t apply(const Request& request) {
    return with<kind>(request, function);
}

// The second word is passed on as a plain value. A function that takes an address there does not
// belong in this template, for nothing checks it.
template <Kind kind, auto function>
std::uint32_t get(const Request& request) {
    return with<kind>(request, [&](auto* block) { return function(block, request[1]); });
}

template <Kind kind, auto function>
std::uint32_t remove(const Request& request) {
    return with<kind>(request, [&](auto* block) {
        // Deletion and erasing are one step: a thread that the deletion wakes must not run in
        // between and find an entry whose object is gone. If the kernel refuses, the entry stays.
        const kernel::InterruptLock masked;
        const kernel::Status status = function(block);
        if (status == kernel::kSuccess) request.module().items.erase(request[0]);
        return status;
    });
}

// Threads of the firmware, and of other modules, are none of the module's business.
kernel::Thread* block_of(const Request& request, const kernel::Thread* control) {
    // The kernel knows a thread by the control in its `Thread`, the module by the block that it
    // passed to `thread_create`. This turns the first into the second, and gives null for a thread
    // that is not the module's.
    const Thread* thread = thread_of(control);
    const bool own = thread != nullptr && &thread->module == &request.module();
    return own ? reinterpret_cast<kernel::Thread*>(thread->block) : nullptr;
}

template <Kind kind, auto function>
std::uint32_t info(const Request& request) {
    // Held from the query to the end of the translation, so that the owner and the first waiter
    // cannot be deleted before `block_of` has looked at them.
    const kernel::InterruptLock masked;
    return with<kind>(request, [&](auto* block) {
        kernel::ObjectInfo info;
        const kernel::Status status = function(block, &info);
        if (status != kernel::kSuccess) return status;
        // The kernel would report the firmware's copy of the name; the module gets back the
        // pointer that it gave.
        info.name = request.item(kind)->given_name;
        info.owner = block_of(request, info.owner);
        info.first_waiter = block_of(request, info.first_waiter);
        return request.put(request[1], info);
    });
}

// ---- Threads

void thread_body(Thread& thread) { run(thread, thread.entry, std::span(&thread.input, 1)); }

// The module's flag may hold any byte.
bool get_setup(const Request& request, kernel::ThreadSetup& out) {
    // Read as raw bytes first, since a `bool` that holds anything but 0 or 1 is undefined
    // behaviour in C++. A flag byte of 7 becomes 1 before the setup is formed.
    std::uint8_t bytes[sizeof out];
    if (!request.get(request[1], bytes)) return false;
    std::uint8_t& flag = bytes[offsetof(kernel::ThreadSetup, auto_start)];
    flag = flag != 0;
    std::memcpy(static_cast<void*>(&out), bytes, sizeof out);
    return true;
}

// The kernel works on the control inside the `Thread`, out of the module's reach. The module's
// block serves as the key in `items`; it is cleared and receives the control's first word.
std::uint32_t thread_create(const Request& request) {
    kernel::ThreadSetup setup;
    if (!request.writes(request[0], sizeof(kernel::Thread)) || !get_setup(request, setup) ||
        setup.stack == nullptr) {
        return kernel::kNullArgument;
    }
    // The caller states the size of its control block, and a module built with another layout is
    // turned away here.
    if (request[2] != sizeof(kernel::Thread)) return kernel::kBadSize;
    const auto entry = reinterpret_cast<std::uint32_t>(setup.entry);
    // One byte is enough: this asks whether the entry point lies in memory that the module may
    // execute.
    if (!may_access(request.module(), entry, 1, Access::kExecute)) return kernel::kNullArgument;

    const kernel::InterruptLock masked;
    if (const kernel::Status full = make_room(request)) return full;
    auto thread = std::make_unique<Thread>(request.module());
    take_name(request, reinterpret_cast<std::uint32_t>(setup.name), *thread);
    thread->entry = entry;
    thread->input = setup.input;
    // Kept for `thread_info`, which answers with it.
    thread->given_stack = setup.stack;
    const std::string name = thread->name;
    const kernel::Status status = create_thread(*thread, {name.c_str(),
                                                          {setup.priority, setup.stack_size},
                                                          setup.threshold,
                                                          setup.time_slice,
                                                          thread_body});
    if (status != kernel::kSuccess) return status;

    auto* block = reinterpret_cast<kernel::Thread*>(request[0]);
    *block = {};
    block->kernel[0] = thread->control.kernel[0];
    // Taken before `enter`, which leaves `thread` empty. The `Thread` itself does not move, so the
    // address stays right.
    kernel::Thread* control = &thread->control;
    enter(request, std::move(thread), Kind::kThread);
    // Started last, so that the thread is already among the items when it makes its first call.
    if (setup.auto_start) kernel::thread_resume(control);
    return kernel::kSuccess;
}

// With the thread that is the first argument. No other thread deletes it meanwhile.
template <typename Act>
std::uint32_t with_thread(const Request& request, Act act) {
    // `act` runs with interrupts masked from the lookup on, so the reference it gets stays good
    // unless `act` itself erases the entry.
    const kernel::InterruptLock masked;
    Thread* thread = request.target();
    return thread != nullptr ? act(*thread) : request.not_found();
}

std::uint32_t thread_resume(const Request& request) {
    return with_thread(request, [](Thread& thread) {
        // A suspension that was only noted is taken back without the kernel, which never heard of
        // it.
        if (std::exchange(thread.suspends, false)) return kernel::kSuccess;
        return kernel::thread_resume(&thread.control);
    });
}

std::uint32_t thread_suspend(const Request& request) {
    return with_thread(request, [&](Thread& thread) {
        // Only another thread that has no firmware request open is stopped at once. The caller
        // itself, or a thread in the midst of firmware work, would stop there with that work half
        // done, so for those the wish is just noted.
        if (&thread != &request.thread && thread.requests == 0) {
            return kernel::thread_suspend(&thread.control);
        }
        thread.suspends = true;  // at the border
        return kernel::kSuccess;
    });
}

std::uint32_t thread_terminate(const Request& request) {
    Thread* thread = request.target();
    if (thread == nullptr) return request.not_found();
    // The caller is still inside this service and has to get back through `serve`, so its own end
    // is only noted.
    if (thread == &request.thread) {
        thread->ends = true;  // at the border
    } else {
        end_thread(*thread);
    }
    return kernel::kSuccess;
}

std::uint32_t thread_delete(const Request& request) {
    return with_thread(request, [&](Thread& thread) {
        // A thread that is ending inside the firmware counts as deleted from here on, and its
        // block may be used anew; `forget_those_who_left` does the rest later. For any other
        // thread the kernel decides, and the entry goes only if it agrees.
        if (let_leave(request.module(), thread)) return kernel::kSuccess;
        const kernel::Status status = kernel::thread_delete(&thread.control);
        if (status == kernel::kSuccess) request.module().items.erase(request[0]);
        return status;
    });
}

std::uint32_t thread_reset(const Request& request) {
    return with_thread(request,
                       [](Thread& thread) { return kernel::thread_reset(&thread.control); });
}

std::uint32_t thread_relinquish(const Request& request) {
    kernel::thread_relinquish();
    request.thread.gave_way = host_ticks() - 1;  // then also to those that are as little urgent
    return kernel::kSuccess;
}

std::uint32_t thread_sleep(const Request& request) { return kernel::thread_sleep(request[0]); }

// Does not take a thread out of a wait of the firmware's.
std::uint32_t thread_wait_abort(const Request& request) {
    return with_thread(request, [](Thread& thread) {
        if (thread.requests != 0) return kernel::kNotWaiting;
        return kernel::thread_wait_abort(&thread.control);
    });
}

template <auto function>
std::uint32_t change_thread(const Request& request) {
    return with_thread(request, [&](Thread& thread) {
        bring_forward(thread);
        std::uint32_t old = 0;
        const kernel::Status status = function(&thread.control, request[1], &old);
        // The old value may be left out with address 0. The change has been made by now, so it
        // stands even when the old value cannot be written.
        return status == kernel::kSuccess ? request.put_if_wanted(request[2], old) : status;
    });
}

std::uint32_t thread_info(const Request& request) {
    return with_thread(request, [&](const Thread& thread) {
        kernel::ThreadInfo info;
        const kernel::Status status = kernel::thread_info(&thread.control, &info);
        if (status != kernel::kSuccess) return status;
        // What the module gave at creation replaces the firmware's values, and priority and
        // threshold come from `urgency` rather than from the kernel.
        info.name = thread.given_name;
        info.stack = thread.given_stack;
        info.stack_size = thread.given_stack_size;
        info.priority = urgency(thread).priority;
        info.threshold = urgency(thread).threshold;
        return request.put(request[1], info);
    });
}

std::uint32_t thread_current(const Request& request) { return request.thread.block; }

// ---- Flags, mutexes, semaphores

std::uint32_t flags_create(const Request& request) {
    return create<Kind::kFlags>(request, [&](kernel::EventFlags* flags, const char* name) {
        return kernel::flags_create(flags, name, request[2]);
    });
}

std::uint32_t flags_set(const Request& request) {
    return with<Kind::kFlags>(request, [&](kernel::EventFlags* flags) {
        return kernel::flags_set(flags, request[1], kernel::SetOption{request[2]});
    });
}

std::uint32_t flags_get(const Request& request) {
    // Checked before the wait, so that a bad address fails before any flags are taken. `put`
    // checks once more afterwards, because the module's memory may have changed during the wait.
    if (!request.writes(request[3], sizeof(std::uint32_t))) return kernel::kNullArgument;
    return with<Kind::kFlags>(request, [&](kernel::EventFlags* flags) {
        std::uint32_t actual = 0;
        const kernel::Status status = kernel::flags_get(
            flags, request[1], kernel::GetOption{request[2]}, &actual, request[4]);
        return status == kernel::kSuccess ? request.put(request[3], actual) : status;
    });
}

std::uint32_t mutex_create(const Request& request) {
    return create<Kind::kMutex>(request, [&](kernel::Mutex* mutex, const char* name) {
        // Any word but 0 counts as true.
        return kernel::mutex_create(mutex, name, request[2] != 0, request[3]);
    });
}

std::uint32_t semaphore_create(const Request& request) {
    return create<Kind::kSemaphore>(request, [&](kernel::Semaphore* semaphore, const char* name) {
        return kernel::semaphore_create(semaphore, name, request[2], request[3]);
    });
}

// ---- Queues. Messages pass through the firmware's stack, since a wait may be long.

std::uint32_t queue_create(const Request& request) {
    if (!request.writes(request[3], request[4])) return kernel::kNullArgument;
    // The last argument of `create` notes the message size in bytes, which sending and receiving
    // rely on: 4 words give 16.
    return create<Kind::kQueue>(
        request,
        [&](kernel::Queue* queue, const char* name) {
            return kernel::queue_create(queue, name, request[2],
                                        reinterpret_cast<void*>(request[3]), request[4],
                                        request[5]);
        },
        request[2] * sizeof(std::uint32_t));
}

template <auto function>
std::uint32_t queue_send(const Request& request) {
    return with<Kind::kQueue>(request, [&](kernel::Queue* queue) {
        // The call carries no size, so it comes from the queue's entry.
        const std::uint32_t size = request.item(Kind::kQueue)->size;
        if (!may_access(request.module(), request[1], size, Access::kRead)) {
            return kernel::kNullArgument;
        }
        std::uint32_t message[kMostMessageWords];
        std::memcpy(message, reinterpret_cast<const void*>(request[1]), size);
        return function(queue, message, request[2]);
    });
}

std::uint32_t queue_receive(const Request& request) {
    return with<Kind::kQueue>(request, [&](kernel::Queue* queue) {
        // Read before the wait, since the entry may be gone after it.
        const std::uint32_t size = request.item(Kind::kQueue)->size;
        // A bad address is refused here, while the message is still in the queue.
        if (!request.writes(request[1], size)) return kernel::kNullArgument;
        std::uint32_t message[kMostMessageWords];
        const kernel::Status status = kernel::queue_receive(queue, message, request[2]);
        if (status != kernel::kSuccess) return status;
        // The wait may have been long enough for the module to give this memory up. The message
        // has left the queue by then and is lost.
        if (!request.writes(request[1], size)) return kernel::kNullArgument;
        std::memcpy(reinterpret_cast<void*>(request[1]), message, size);
        return kernel::kSuccess;
    });
}

// ---- Pools

std::uint32_t byte_pool_create(const Request& request) {
    if (!request.writes(request[2], request[3])) return kernel::kNullArgument;
    return create<Kind::kBytePool>(request, [&](kernel::BytePool* pool, const char* name) {
        return kernel::byte_pool_create(pool, name, reinterpret_cast<void*>(request[2]), request[3],
                                        request[4]);
    });
}

// The kernel lists the blocks of each pool: areas that overlap must not make that endless.
bool has_room_for_blocks(const Request& request) {
    // Summed in 64 bits, since 32 could wrap: 0xfffffff0 and 0x20 would come to 0x10 and pass. A
    // pool that is about to be replaced at the same address still counts, because `make_room` runs
    // later.
    std::uint64_t size = request[4];
    for (const auto& [block, item] : request.module().items) {
        if (item->kind == Kind::kBlockPool) size += item->size;
    }
    return size <= Window::kSize;
}

std::uint32_t block_pool_create(const Request& request) {
    if (!request.writes(request[3], request[4])) return kernel::kNullArgument;
    if (!has_room_for_blocks(request)) return kernel::kNoMemory;
    // The last argument of `create` notes the area's size, which `has_room_for_blocks` adds up.
    return create<Kind::kBlockPool>(
        request,
        [&](kernel::BlockPool* pool, const char* name) {
            return kernel::block_pool_create(pool, name, request[2],
                                             reinterpret_cast<void*>(request[3]), request[4],
                                             request[5]);
        },
        request[4]);
}

std::uint32_t byte_allocate(const Request& request) {
    return with<Kind::kBytePool>(request, [&](kernel::BytePool* pool) {
        void* block = nullptr;
        const kernel::Status status = kernel::byte_allocate(pool, &block, request[2], request[3]);
        // Written on failure too, so that the module's pointer does not keep an old value. The
        // kernel's failure takes precedence over that of the write.
        const kernel::Status given = request.put(request[1], block);
        return status == kernel::kSuccess ? given : status;
    });
}

std::uint32_t block_allocate(const Request& request) {
    return with<Kind::kBlockPool>(request, [&](kernel::BlockPool* pool) {
        void* block = nullptr;
        const kernel::Status status = kernel::block_allocate(pool, &block, request[2]);
        const kernel::Status given = request.put(request[1], block);
        return status == kernel::kSuccess ? given : status;
    });
}

// A block follows its pool's mark.
bool is_own_block(const Module& module, std::uint32_t block) {
    // The two words in front of the block: for a block at 0x1008 the check covers 0x1000 to
    // 0x1007. They have to be the module's, since the kernel finds the pool through them.
    constexpr std::uint32_t kMark = 2 * sizeof(std::uint32_t);
    return may_access(module, block - kMark, kMark, Access::kWrite);
}

template <auto function>
std::uint32_t release(const Request& request) {
    // The first word is a block of memory here and no control block, but `not_found` tells null
    // from unknown in the same way.
    if (!is_own_block(request.module(), request[0])) return request.not_found();
    return function(reinterpret_cast<void*>(request[0]));
}

std::uint32_t byte_block_size(const Request& request) {
    // The result is the size itself and leaves no room for a status, so a foreign block gives 0.
    if (!is_own_block(request.module(), request[0])) return 0;
    return kernel::byte_block_size(reinterpret_cast<const void*>(request[0]));
}

// ---- Time and memory

std::uint32_t tick_get(const Request& request) {
    return kernel::tick_get() + request.module().ticks_ahead;
}

std::uint32_t tick_set(const Request& request) {
    // The module sets a clock of its own; the kernel's stays as it is. The difference may wrap,
    // and the sum in `tick_get` wraps back: set to 100 at kernel tick 500 it stands for -400, so
    // at tick 520 the module reads 120.
    request.module().ticks_ahead = request[0] - kernel::tick_get();
    return kernel::kSuccess;
}

std::uint32_t interrupts(const Request& request) {
    const bool masks = request[0] != 0;
    const kernel::Posture before =
        kernel::interrupts(masks ? kernel::Posture::kMasked : kernel::Posture::kOpen);
    // Only the step from open to masked notes the time. Masking again while masked keeps the first
    // time, so the whole stretch is measured.
    if (masks && before == kernel::Posture::kOpen) request.thread.masked = host_ticks();
    return static_cast<std::uint32_t>(before);
}

std::uint32_t memory_take(const Request& request) {
    return request.module().window->allocate(request[0], Page::kData);
}

std::uint32_t memory_info(const Request& request) {
    const std::uint32_t free = request.module().window->free_bytes();
    const kernel::Status status = request.put(request[0], Window::kSize);
    return status == kernel::kSuccess ? request.put(request[1], free) : status;
}

std::uint32_t memory_give(const Request& request) {
    const Module& module = request.module();
    // A thread's stack and the memory of the module's instance are refused, as they are still in
    // use: a module could otherwise give away the stack that it runs on.
    const bool is_stack = std::ranges::any_of(
        threads_of(module), [&](const Thread* thread) { return thread->stack == request[0]; });
    const bool is_ours = is_stack || request[0] == module.instance->memory;
    const bool given = !is_ours && module.window->release(request[0]);
    return given ? kernel::kSuccess : kernel::kBadObject;
}

// The number of arguments tells `serve` whether the third word is an argument itself or the
// address of the remaining ones.
struct Row {
    std::uint32_t (*serve)(const Request& request);
    unsigned arguments;
};

// In the order of `Service`, from 1 on.
constexpr Row kServices[] = {
    {thread_create, 3},
    {thread_resume, 1},
    {thread_suspend, 1},
    {thread_terminate, 1},
    {thread_delete, 1},
    {thread_reset, 1},
    {thread_relinquish, 0},
    {thread_sleep, 1},
    {thread_wait_abort, 1},
    {change_thread<kernel::thread_priority_change>, 3},
    {change_thread<kernel::thread_threshold_change>, 3},
    {change_thread<kernel::thread_slice_change>, 3},
    {thread_info, 2},
    {thread_current, 0},

    {flags_create, 3},
    {remove<Kind::kFlags, kernel::flags_delete>, 1},
    {flags_set, 3},
    {flags_get, 5},
    {info<Kind::kFlags, kernel::flags_info>, 2},

    {mutex_create, 4},
    {remove<Kind::kMutex, kernel::mutex_delete>, 1},
    {get<Kind::kMutex, kernel::mutex_get>, 2},
    {apply<Kind::kMutex, kernel::mutex_put>, 1},
    {apply<Kind::kMutex, kernel::mutex_prioritise>, 1},
    {info<Kind::kMutex, kernel::mutex_info>, 2},

    {semaphore_create, 4},
    {remove<Kind::kSemaphore, kernel::semaphore_delete>, 1},
    {get<Kind::kSemaphore, kernel::semaphore_get>, 2},
    {apply<Kind::kSemaphore, kernel::semaphore_put>, 1},
    {get<Kind::kSemaphore, kernel::semaphore_put_below>, 2},
    {apply<Kind::kSemaphore, kernel::semaphore_prioritise>, 1},
    {info<Kind::kSemaphore, kernel::semaphore_info>, 2},

    {queue_create, 6},
    {remove<Kind::kQueue, kernel::queue_delete>, 1},
    {queue_send<kernel::queue_send>, 3},
    {queue_send<kernel::queue_send_front>, 3},
    {queue_receive, 3},
    {apply<Kind::kQueue, kernel::queue_flush>, 1},
    {apply<Kind::kQueue, kernel::queue_prioritise>, 1},
    {info<Kind::kQueue, kernel::queue_info>, 2},

    {byte_pool_create, 5},
    {remove<Kind::kBytePool, kernel::byte_pool_delete>, 1},
    {byte_allocate, 4},
    {release<kernel::byte_release>, 1},
    {byte_block_size, 1},
    {apply<Kind::kBytePool, kernel::byte_pool_prioritise>, 1},
    {info<Kind::kBytePool, kernel::byte_pool_info>, 2},

    {block_pool_create, 6},
    {remove<Kind::kBlockPool, kernel::block_pool_delete>, 1},
    {block_allocate, 3},
    {release<kernel::block_release>, 1},
    {apply<Kind::kBlockPool, kernel::block_pool_prioritise>, 1},
    {info<Kind::kBlockPool, kernel::block_pool_info>, 2},

    {tick_get, 0},
    {tick_set, 1},
    {interrupts, 1},
    {memory_take, 1},
    {memory_give, 1},
    {memory_info, 2},
};
// Numbers start at 1, so `kCount` is one more than the number of rows. A missing row is caught
// here, but two rows in the wrong order are not.
static_assert(std::size(kServices) + 1 == static_cast<std::size_t>(Service::kCount));

// Null when the running module has none there.
kernel::BytePool* own_byte_pool(std::uint32_t id, std::uint32_t pool) {
    const Module* module = running_module(id);
    if (module == nullptr || module->state != Module::State::kRunning) return nullptr;
    const auto item = module->items.find(pool);
    const bool is_own = item != module->items.end() && item->second->kind == Kind::kBytePool;
    return is_own ? reinterpret_cast<kernel::BytePool*>(pool) : nullptr;
}

}  // namespace

std::uint32_t serve(Thread& thread, std::uint32_t id, std::uint32_t p0, std::uint32_t p1,
                    std::uint32_t p2) {
    // 0 is no service; the first row has number 1, hence the `id - 1` below.
    if (id == 0 || id > std::size(kServices)) return kernel::kBadOption;
    const Row& row = kServices[id - 1];
    Request request{thread, {p0, p1, p2}};
    if (row.arguments > 3) {
        // Beyond three arguments, `p2` is the address of the third and all later ones. With 5
        // arguments, (5 - 2) * 4 = 12 bytes are copied to `words[2]` to `words[4]`, and the
        // address in `words[2]` is overwritten.
        const std::uint32_t size = (row.arguments - 2) * sizeof(std::uint32_t);
        if (!may_access(thread.module, p2, size, Access::kRead)) return kernel::kNullArgument;
        std::memcpy(request.words + 2, reinterpret_cast<const void*>(p2), size);
    }
    return row.serve(request);
}

kernel::Status byte_allocate(std::uint32_t id, std::uint32_t pool, std::uint32_t size,
                             void** block) {
    *block = nullptr;
    kernel::BytePool* const own = own_byte_pool(id, pool);
    if (own == nullptr) return kernel::kBadObject;
    // Kept apart from `*block`, which stays null until every check has passed.
    void* taken = nullptr;
    // Does not wait: a pool that the module has used up must not hold the firmware's thread.
    const kernel::Status status = kernel::byte_allocate(own, &taken, size, kernel::kNoWait);
    if (status != kernel::kSuccess) return status;
    // The module may have ended in that call, or given the pool's area up before it.
    if (!may_access(id, reinterpret_cast<std::uint32_t>(taken), size, Access::kWrite)) {
        return kernel::kBadObject;
    }
    *block = taken;
    return kernel::kSuccess;
}

kernel::Status byte_release(std::uint32_t id, std::uint32_t block) {
    const Module* module = running_module(id);
    if (module == nullptr || !is_own_block(*module, block)) return kernel::kBadObject;
    return kernel::byte_release(reinterpret_cast<void*>(block));
}

// A pool that is not there, or that the kernel will not describe, counts as not free.
bool is_byte_pool_free(std::uint32_t id, std::uint32_t pool) {
    const kernel::BytePool* const own = own_byte_pool(id, pool);
    kernel::ObjectInfo info{};
    return own != nullptr && kernel::byte_pool_info(own, &info) == kernel::kSuccess &&
           info.total == 1 && info.value != 0;  // one piece, and not in use
}

bool change_flags(std::uint32_t id, std::uint32_t flags, std::uint32_t mask, bool sets) {
    const kernel::InterruptLock masked;  // nobody deletes them between the look and the change
    if (!may_access(id, flags, sizeof(kernel::EventFlags), Access::kWrite)) return false;
    // `running_module` is not tested for null: this relies on `may_access` having just accepted
    // the same id under the same lock.
    const auto& items = running_module(id)->items;
    const auto item = items.find(flags);
    if (item == items.end() || item->second->kind != Kind::kFlags) return false;
    // Clearing is an AND with the inverse: mask 0x4 becomes 0xfffffffb, which leaves all the other
    // flags as they are.
    return kernel::flags_set(reinterpret_cast<kernel::EventFlags*>(flags), sets ? mask : ~mask,
                             sets ? kernel::SetOption::kOr : kernel::SetOption::kAnd) ==
           kernel::kSuccess;
}

void delete_all_but_threads(Module& module) {
    const kernel::InterruptLock masked;  // whom this wakes may delete others
    // A woken thread that ran now could erase entries while `erase_if` is still going over the
    // map.
    std::erase_if(module.items, [](const auto& entry) {
        if (entry.second->kind == Kind::kThread) return false;
        delete_object(*entry.second);
        return true;
    });
}

// Can follow an earlier `delete_all_but_threads`, and then finds just the threads. Other objects
// go first, then the threads in `items` and those still in `leaving`.
void delete_items(Module& module) {
    delete_all_but_threads(module);
    for (const auto& [block, item] : module.items) delete_object(*item);
    for (const auto& item : module.leaving) delete_object(*item);
    // Cleared only now, because each `Thread` holds the control that the kernel uses until
    // `delete_object` is through with it.
    module.items.clear();
    module.leaving.clear();
}

}  // namespace modules
