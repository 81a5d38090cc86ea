// What services of numbered requests need to know about the module that calls them.
#pragma once

#include <cstdint>

// By the module manager. Before it does, every range that does not wrap is allowed, and functions
// are called as they are.
struct dxi_module_access {
    std::uint32_t (*caller)();  // the module's id; 0: firmware code
    bool (*may_use)(std::uint32_t address, std::uint32_t size, bool writes);
    // Something that firmware code can call in place of a function of the module; 0: it is none.
    std::uint32_t (*callable)(std::uint32_t function);
    bool (*copy_to)(std::uint32_t module, void* to, const void* from, std::uint32_t size);
    void (*on_end)(void (*ended)(std::uint32_t module));
};
void dxi_set_module_access(const dxi_module_access& access);

std::uint32_t dxi_calling_module();

// True for no bytes, wherever they are.
bool dxi_module_may_use(std::uint32_t address, std::uint32_t size, bool writes);

// Replaces the function, which may be null, by what can be called. False when it is none.
bool dxi_module_callable(std::uint32_t* function);

// For services that answer later, from a thread of their own: copies, unless the module has ended
// or the range is not its own.
bool dxi_copy_to_module(std::uint32_t module, void* to, const void* from, std::uint32_t size);

// `ended` gives back what that module holds. It may be called twice for one module.
void dxi_on_module_end(void (*ended)(std::uint32_t module));
