#include "core/kernel/dxi/module_access.h"

#include <cstring>
#include <utility>
#include <vector>

namespace {

// Services that have started before the module manager.
std::vector<void (*)(std::uint32_t)> g_early_listeners;

dxi_module_access g_access = {
    .on_end = [](void (*ended)(std::uint32_t)) { g_early_listeners.push_back(ended); }};

}  // namespace

void dxi_set_module_access(const dxi_module_access& access) {
    g_access = access;
    for (const auto ended : std::exchange(g_early_listeners, {})) g_access.on_end(ended);
}

std::uint32_t dxi_calling_module() { return g_access.caller(); }

bool dxi_module_may_use(std::uint32_t address, std::uint32_t size, bool writes) {
    if (size == 0) return true;
    return address != 0 && size - 1 <= UINT32_MAX - address &&
           g_access.may_use(address, size, writes);
}

std::optional<std::uint32_t> dxi_module_text_length(const char* text, std::uint32_t most) {
    const auto start = reinterpret_cast<std::uint32_t>(text);
    for (std::uint32_t length = 0; length < most; ++length) {
        if (!dxi_module_may_use(start + length, 1, false)) return std::nullopt;
        if (text[length] == '\0') return length;
    }
    return most;
}

bool dxi_copy_text_from_module(char* to, std::uint32_t to_size, const char* from) {
    const auto length = dxi_module_text_length(from, to_size);
    if (!length || *length == to_size) return false;
    std::memcpy(to, from, *length + 1);
    return true;
}

bool dxi_module_callable(std::uint32_t* function) {
    if (*function == 0) return true;
    *function = g_access.callable(*function);
    return *function != 0;
}

bool dxi_module_callable(std::uint32_t* function, std::uint32_t callback_id,
                         std::uint32_t dispatcher) {
    if (*function == 0 || g_access.dispatched == nullptr) return dxi_module_callable(function);
    *function = g_access.dispatched(*function, callback_id, dispatcher);
    return *function != 0;
}

bool dxi_copy_to_module(std::uint32_t module, void* to, const void* from, std::uint32_t size) {
    return g_access.copy_to(module, to, from, size);
}

bool dxi_change_module_flags(std::uint32_t module, const void* flags, std::uint32_t mask,
                             bool sets) {
    return g_access.change_flags(module, reinterpret_cast<std::uint32_t>(flags), mask, sets);
}

void dxi_on_module_end(void (*ended)(std::uint32_t module)) { g_access.on_end(ended); }

bool dxi_caller_is_ending() { return g_access.is_ending(); }

void dxi_set_caller_waker(void (*wake)(void* context), void* context) {
    g_access.set_waker(wake, context);
}
