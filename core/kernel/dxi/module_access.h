// What services of numbered requests ask about the calling module before they use its pointers.
#pragma once

#include <cstdint>

struct dxi_module_access {
    bool (*may_use)(std::uint32_t address, std::uint32_t size, bool writes);
    // Something that firmware code can call in place of a function of the module; 0: it is none.
    std::uint32_t (*callable)(std::uint32_t function);
};
// By the module manager. Before it does, every range that does not wrap is allowed, and functions
// are called as they are.
void dxi_set_module_access(const dxi_module_access& access);

// True for no bytes, wherever they are.
bool dxi_module_may_use(std::uint32_t address, std::uint32_t size, bool writes);

// Replaces the function, which may be null, by what can be called. False when it is none.
bool dxi_module_callable(std::uint32_t* function);
