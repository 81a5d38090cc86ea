#include "core/kernel/dxi/module_access.h"

namespace {

dxi_module_access g_access = {
    .may_use = [](std::uint32_t, std::uint32_t, bool) { return true; },
    .callable = [](std::uint32_t function) { return function; },
};

}  // namespace

void dxi_set_module_access(const dxi_module_access& access) { g_access = access; }

bool dxi_module_may_use(std::uint32_t address, std::uint32_t size, bool writes) {
    if (size == 0) return true;
    return address != 0 && size - 1 <= UINT32_MAX - address &&
           g_access.may_use(address, size, writes);
}

bool dxi_module_callable(std::uint32_t* function) {
    if (*function == 0) return true;
    *function = g_access.callable(*function);
    return *function != 0;
}
