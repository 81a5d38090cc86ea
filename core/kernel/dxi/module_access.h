// What services of numbered requests need to know about the module that calls them.
#pragma once

#include <cstdint>
#include <cstring>
#include <optional>
#include <type_traits>

// By the module manager. Before it does, as here: every range that does not wrap is allowed, and
// functions are called as they are.
struct dxi_module_access {
    std::uint32_t (*caller)() = [] { return 0u; };  // the module's id; 0: firmware code
    bool (*may_use)(std::uint32_t address, std::uint32_t size, bool writes) = [](auto...) {
        return true;
    };
    // Something that firmware code can call in place of a function of the module; 0: it is none.
    std::uint32_t (*callable)(std::uint32_t function) = [](std::uint32_t function) {
        return function;
    };
    bool (*copy_to)(std::uint32_t module, void* to, const void* from, std::uint32_t size) =
        [](std::uint32_t, void* to, const void* from, std::uint32_t size) {
            std::memcpy(to, from, size);
            return true;
        };
    void (*on_end)(void (*ended)(std::uint32_t module)) = [](auto...) {};
    // As `callable`, through a dispatcher of the module's. Null: `callable` does.
    std::uint32_t (*dispatched)(std::uint32_t function, std::uint32_t callback_id,
                                std::uint32_t dispatcher) = nullptr;
    bool (*change_flags)(std::uint32_t module, std::uint32_t flags, std::uint32_t mask,
                         bool sets) = [](auto...) { return false; };
    bool (*is_ending)() = [] { return false; };
    void (*set_waker)(void (*wake)(void* context), void* context) = [](auto...) {};
};
void dxi_set_module_access(const dxi_module_access& access);

std::uint32_t dxi_calling_module();

// True for no bytes, wherever they are.
bool dxi_module_may_use(std::uint32_t address, std::uint32_t size, bool writes);
inline bool dxi_module_may_read(const void* from, std::uint32_t size) {
    return dxi_module_may_use(reinterpret_cast<std::uint32_t>(from), size, false);
}
inline bool dxi_module_may_write(const void* to, std::uint32_t size) {
    return dxi_module_may_use(reinterpret_cast<std::uint32_t>(to), size, true);
}

// What is checked after it was read must be a copy: the module's other threads can change theirs.
template <typename Record>
bool dxi_copy_from_module(Record& to, const Record* from) {
    if (!dxi_module_may_read(from, sizeof to)) return false;
    std::memcpy(&to, from, sizeof to);
    return true;
}

// The length of a text, counted up to `most`; nothing when it leaves the module's memory before.
std::optional<std::uint32_t> dxi_module_text_length(const char* text, std::uint32_t most);
// False also when it does not fit.
bool dxi_copy_text_from_module(char* to, std::uint32_t to_size, const char* from);

// Replaces the function, which may be null, by what can be called. False when it is none.
bool dxi_module_callable(std::uint32_t* function);
bool dxi_module_callable(std::uint32_t* function, std::uint32_t callback_id,
                         std::uint32_t dispatcher);
template <typename Function>
requires std::is_function_v<Function>
bool dxi_module_callable(Function** function) {
    auto address = reinterpret_cast<std::uint32_t>(*function);
    const bool made = dxi_module_callable(&address);
    *function = reinterpret_cast<Function*>(address);
    return made;
}

// For services that answer later, from a thread of their own: copies, unless the module has ended
// or the range is not its own.
bool dxi_copy_to_module(std::uint32_t module, void* to, const void* from, std::uint32_t size);

// Sets or clears bits of a module's event flags, from any thread. False when they are not, or no
// longer, that module's.
bool dxi_change_module_flags(std::uint32_t module, const void* flags, std::uint32_t mask,
                             bool sets);

// `ended` gives back what that module holds. It may be called twice for one module.
void dxi_on_module_end(void (*ended)(std::uint32_t module));

// For a request that may wait long: the module is being stopped, or has ended that task. Nobody
// cuts it off, so the request has to come back then. See waits.h.
bool dxi_caller_is_ending();
// `wake` is called when that becomes true, until it is replaced by null. It must not wait.
void dxi_set_caller_waker(void (*wake)(void* context), void* context);
