// Functions of modules as the firmware calls them.
#include <algorithm>
#include <iterator>
#include <utility>

#include "platform/log/log.h"
#include "platform/modules/module.h"

namespace {

constexpr std::uint32_t kCallables = 1024;
constexpr std::uint32_t kCallSize = 5;  // of an entry below, in bytes

}  // namespace

// The functions that firmware code gets. Each only says which one it is, by the return address of a
// call; the caller's words stay where they are.
extern "C" {
[[gnu::visibility("hidden")]] extern const char module_callables[];
[[gnu::regparm(1), gnu::visibility("hidden")]] std::uint32_t module_called(
    std::uint32_t entry_end, std::uint32_t a, std::uint32_t b, std::uint32_t c, std::uint32_t d,
    std::uint32_t e);
}
asm(R"(
.pushsection .text
module_callables:
.rept 1024
    call 1f
.endr
1:  pop %eax
    jmp module_called
.popsection
)");

namespace modules {

struct Reply {
    Reply() { kernel::semaphore_create(&done, "module reply", 0, sizeof done); }
    ~Reply() { kernel::semaphore_delete(&done); }

    kernel::Semaphore done;
    std::optional<std::uint32_t> result;
};

namespace {

constexpr kernel::Ticks kPatience = 1000;
constexpr std::uint32_t kMostOfModule = 128;
constexpr std::size_t kMostWaiting = 256;

struct Callable {
    std::uint32_t module = 0;
    Callback callback{};
};
Callable callables[kCallables];
std::uint32_t last_taken;  // the longest free one is taken: somebody may still call an old one

std::uint32_t address_of(std::uint32_t index) {
    return reinterpret_cast<std::uint32_t>(module_callables) + index * kCallSize;
}

bool is_sound(std::uint32_t module, const Callback& callback) {
    const auto is_code = [=](std::uint32_t address) {
        return may_access(module, address, 1, Access::kExecute);
    };
    if (callback.dispatcher == 0) return is_code(callback.function);
    return is_code(callback.dispatcher) && (callback.function == 0 || is_code(callback.function));
}

void finish(Call& call, std::optional<std::uint32_t> result) {
    if (!result && call.callback.failed != nullptr) call.callback.failed(call.words);
    if (call.callback.clean_up != nullptr) call.callback.clean_up(call.words);
    if (call.reply == nullptr) return;
    call.reply->result = result;
    kernel::semaphore_put(&call.reply->done);
}

bool queue(Module* module, Call&& call) {
    const bool runs = module != nullptr && module->state == Module::State::kRunning &&
                      !has_ended(*module->callback_thread);
    if (runs && call.callback.merges &&
        std::ranges::count(module->calls, call.callback, &Call::callback) != 0) {
        return true;
    }
    if (!runs || module->calls.size() == kMostWaiting) {
        if (runs) log_line("module %s: a callback is lost", module->file_name.c_str());
        finish(call, std::nullopt);
        return false;
    }
    module->calls.push_back(std::move(call));
    kernel::semaphore_put(&module->calls_waiting);
    return true;
}

std::optional<std::uint32_t> make_call(Thread& thread, const Call& call) {
    const Callback& callback = call.callback;
    bool is_wanted = call.reply.use_count() != 1;  // 1: its caller has given up
    in_firmware(thread, [&] {
        if (callback.is_wanted != nullptr) is_wanted = is_wanted && callback.is_wanted(call.words);
    });
    if (thread.ends) kernel::thread_terminate(&thread.control);
    if (!is_wanted) return 0;
    std::uint32_t words[9] = {callback.function};
    std::ranges::copy(call.further, std::ranges::copy(call.words, words + 1).out);
    if (callback.dispatcher == 0)
        return run(thread, callback.function, std::span(words).subspan(1));
    return run(thread, callback.dispatcher, words);
}

}  // namespace

std::uint32_t callable(std::uint32_t id, const Callback& callback) {
    if (!is_sound(id, callback)) return 0;
    std::uint32_t of_module = 0;
    for (std::uint32_t i = 0; i < kCallables; ++i) {
        if (callables[i].module != id) continue;
        if (callables[i].callback == callback) return address_of(i);
        ++of_module;
    }
    if (of_module == kMostOfModule) return 0;
    for (std::uint32_t i = 0; i < kCallables; ++i) {
        last_taken = (last_taken + 1) % kCallables;
        if (callables[last_taken].module != 0) continue;
        callables[last_taken] = {id, callback};
        return address_of(last_taken);
    }
    return 0;
}

std::uint32_t module_of(std::uint32_t callable) {
    const std::uint32_t offset = callable - address_of(0);
    if (offset % kCallSize != 0 || offset / kCallSize >= kCallables) return 0;
    return callables[offset / kCallSize].module;
}

bool has_calls(std::uint32_t id) {
    const Module* module = find_module(id);
    return module != nullptr && (module->current_call || !module->calls.empty());
}

bool is_behind(std::uint32_t id) {
    const Module* module = find_module(id);
    return module != nullptr && module->calls.size() >= kMostWaiting / 2;
}

bool call(std::uint32_t id, std::uint32_t function, const std::uint32_t (&words)[8],
          std::uint32_t* result, bool (*is_wanted)(const std::uint32_t (&words)[5]),
          const std::function<bool()>& gives_up) {
    if (!may_access(id, function, 1, Access::kExecute)) return false;
    std::optional<std::uint32_t> value;
    Thread* self = thread_of(kernel::current());
    if (self != nullptr && self->module.id == id) {
        value = run(*self, function, words);
    } else {
        const auto reply = std::make_shared<Reply>();
        Call wanted{{function, 0, nullptr, nullptr, is_wanted}, {}, reply};
        std::ranges::copy(std::span(words).first<5>(), wanted.words);
        std::ranges::copy(std::span(words).last<3>(), wanted.further);
        if (!queue(find_module(id), std::move(wanted))) return false;
        const kernel::Ticks patience = gives_up != nullptr ? kPatience : kernel::kForever;
        while (kernel::semaphore_get(&reply->done, patience) != kernel::kSuccess) {
            if (gives_up()) return false;
        }
        value = reply->result;
    }
    if (value && result != nullptr) *result = *value;
    return value.has_value();
}

void callback_body(Thread& thread) {
    Module& module = thread.module;
    for (;;) {
        kernel::semaphore_get(&module.calls_waiting, kernel::kForever);
        module.current_call = std::move(module.calls.front());
        module.calls.pop_front();
        const auto result = make_call(thread, *module.current_call);
        // A callback that failed has ended; the next one starts as if in a new thread.
        if (module.state == Module::State::kRunning) thread.ends = false;
        in_firmware(thread, [&] {
            Call done = std::move(*module.current_call);
            module.current_call.reset();
            finish(done, result);
        });
        if (thread.ends) kernel::thread_terminate(&thread.control);
    }
}

void fail_calls(Module& module) {
    if (std::optional<Call> call = std::exchange(module.current_call, std::nullopt)) {
        finish(*call, std::nullopt);
    }
    while (!module.calls.empty()) {
        Call call = std::move(module.calls.front());
        module.calls.pop_front();
        finish(call, std::nullopt);
    }
}

void give_up_calls(Module& module) {
    std::optional<Call> runs = std::exchange(module.current_call, std::nullopt);
    fail_calls(module);
    if (!runs) return;
    if (const auto reply = std::exchange(runs->reply, nullptr)) kernel::semaphore_put(&reply->done);
    module.current_call = std::move(runs);
}

void end_calls(Module& module) {
    fail_calls(module);
    for (Callable& callable : callables) {
        if (callable.module == module.id) callable = {};
    }
}

}  // namespace modules

std::uint32_t module_called(std::uint32_t entry_end, std::uint32_t a, std::uint32_t b,
                            std::uint32_t c, std::uint32_t d, std::uint32_t e) {
    using namespace modules;
    const std::uint32_t index = (entry_end - address_of(1)) / kCallSize;
    const Callable& callable = callables[index];
    if (callable.module == 0) return 0;
    queue(find_module(callable.module), {callable.callback, {a, b, c, d, e}, nullptr});
    return 0;
}
