#include "core/kernel/rcinit/names.h"
#include "core/kernel/rcinit/rcinit.h"
#include "core/kernel/rcinit/state.h"

namespace {

template <typename Matches>
unsigned group_with(Matches matches) {
    using namespace rcinit;
    for (unsigned group = 0; state.groups != nullptr && group < kRcinitGroups; ++group) {
        for (const rcinit_info& row : Rows{state.groups[group]}) {
            if (matches(row)) return group;
        }
    }
    return kRcinitGroups;
}

std::uintptr_t function_of(const rcinit_info& row) {
    return row.address != nullptr ? row.address() : 0;
}

}  // namespace

const rcinit_info* rcinit_lookup(const char* name) {
    const rcinit_name* found = rcinit_find(rcinit::state.table.names, name);
    return found == nullptr ? nullptr : found->info;
}

std::uint32_t rcinit_lookup_priority(const char* name) {
    const rcinit_info* info = rcinit_lookup(name);
    return info == nullptr ? 0 : info->priority;
}

std::uint32_t rcinit_lookup_stack_size(const char* name) {
    const rcinit_info* info = rcinit_lookup(name);
    return info == nullptr ? 0 : info->stack_size;
}

std::uintptr_t rcinit_lookup_entry(const char* name) {
    const rcinit_info* info = rcinit_lookup(name);
    return info == nullptr ? 0 : function_of(*info);
}

std::uint8_t rcinit_lookup_cpu(const char* name) {
    const rcinit_info* info = rcinit_lookup(name);
    return info == nullptr ? 0 : info->cpu;
}

kron_thread_t rcinit_lookup_thread(const char* name) {
    const rcinit_info* info = rcinit_lookup(name);
    return info == nullptr || info->kind != kRcinitTask ? nullptr : info->context->thread;
}

unsigned rcinit_lookup_group(const char* name) {
    return group_with([&](const rcinit_info& row) { return rcinit_compare(row.name, name) == 0; });
}

unsigned rcinit_lookup_group(std::uintptr_t function) {
    if (function == 0) return kRcinitGroups;
    return group_with([&](const rcinit_info& row) { return function_of(row) == function; });
}

unsigned rcinit_current_group() { return rcinit::state.group; }

std::uint32_t rcinit_current_policy() { return rcinit::state.policy; }
