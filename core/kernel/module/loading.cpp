// What happens to a module between its load and its start.
#include <algorithm>
#include <array>
#include <cstring>

#include "core/kernel/dxi/module_access.h"
#include "core/kernel/memory/memory.h"
#include "core/kernel/module/module.h"
#include "core/kernel/module/serving.h"
#include "core/kernel/results.h"
#include "core/kernel/threads.h"
#include "core/memory/reserve.h"
#include "core/storage/efs/efs.h"
#include "platform/flash/files.h"

namespace {

constexpr std::uint32_t kPageSize = 4096;
constexpr std::uint32_t kAccessExecute = 1;

struct Mapping {
    std::uint32_t start;
    std::uint32_t size;
    std::uint32_t permissions;
};

struct {
    kron_thread_t thread;
    std::uint32_t module;
} g_served;

// The ranges that a module's threads see. Spaces are numbered from 2 on.
struct Space {
    std::uint32_t module = 0;  // 0: not used
    std::array<Mapping, 8> mappings{};
    std::uint32_t count = 0;
};
constexpr std::uint32_t kFirstSpace = kFirmwareSpace + 1;
std::array<Space, 32> spaces;

Space* find_space(std::uint32_t id) {
    const std::uint32_t index = id - kFirstSpace;
    return index < spaces.size() && spaces[index].module != 0 ? &spaces[index] : nullptr;
}

std::uint32_t whole_pages(std::uint32_t size) {
    return (size + kPageSize - 1) / kPageSize * kPageSize;
}

void release_space(const modules::Instance& instance) {
    if (Space* space = find_space(instance.space)) *space = {};
}

bool (*g_accepts)(const modules::Instance& instance);

bool read_start(const char* path, char (&out)[4]) {
    const int file = efs_open(path, kEfsRead);
    if (file < 0) return false;
    const int count = efs_read(file, out, sizeof out);
    efs_close(file);
    return count == sizeof out;
}

}  // namespace

int kron_module_is_elf(const void* path_or_buffer, bool from_file) {
    if (path_or_buffer == nullptr) return kKronBadArgument;
    char start[4];
    if (!from_file) {
        std::memcpy(start, path_or_buffer, sizeof start);
    } else if (!read_start(static_cast<const char*>(path_or_buffer), start)) {
        return kKronKernelFailure;
    }
    return std::memcmp(start, "\177ELF", sizeof start) == 0 ? kKronOk : kKronBadArgument;
}

void kron_module_set_verifier(bool (*accepts)(const modules::Instance& instance)) {
    g_accepts = accepts;
}

int kron_module_auth_image(modules::Instance& instance) {
    if (!modules::needs_approval(instance)) return kKronBadArgument;
    if (g_accepts == nullptr || !g_accepts(instance)) return kKronKernelFailure;
    modules::approve(instance);
    return kKronOk;
}

int kron_module_space_setup(modules::Instance& instance) {
    release_space(instance);
    instance.space = 0;
    const auto free = std::ranges::find(spaces, 0u, &Space::module);
    if (free == spaces.end()) return kKronKernelFailure;
    free->module = instance.id;
    const std::uint32_t id = kFirstSpace + static_cast<std::uint32_t>(free - spaces.begin());
    const std::uint32_t entry = modules::kernel_call_page();
    const int mapped = kron_mapping_create_in_space(entry, entry, kPageSize, kCacheNormal,
                                                    kAccessRead | kAccessExecute, id);
    if (mapped != kKronOk) {
        *free = {};
        return kKronKernelFailure;
    }
    instance.space = id;
    return kKronOk;
}

int kron_mapping_create_in_space(std::uint32_t virtual_address, std::uint32_t physical,
                                 std::uint32_t size, std::uint32_t cache, std::uint32_t permissions,
                                 std::uint32_t space) {
    if (space == kFirmwareSpace) {
        return kron_mapping_create(virtual_address, physical, size, cache, permissions);
    }
    Space* found = find_space(space);
    if (found == nullptr || virtual_address != physical || size == 0) return kKronBadArgument;
    if (found->count == found->mappings.size()) return kKronNoMemory;
    found->mappings[found->count++] = {virtual_address, size, permissions};
    return kKronOk;
}

int kron_module_map_memory(modules::Instance& instance) {
    if (const int failed = kron_module_space_setup(instance)) return failed;
    const std::uint32_t size = whole_pages(instance.memory_size);
    if (instance.protects_memory) {
        const int failed = kron_mapping_create_in_space(instance.memory, instance.memory, size,
                                                        kCacheNormal, kPermitAll, instance.space);
        if (failed != kKronOk) return failed;
    }
    return kron_mapping_create(instance.memory, instance.memory, size, kCacheNormal, kPermitAll);
}

bool kron_module_mem_check(std::uint32_t address, std::uint32_t access, std::uint32_t space) {
    if (space == kFirmwareSpace) {
        return kron_lookup_physaddr(reinterpret_cast<const void*>(address)) != 0;
    }
    const Space* found = find_space(space);
    if (found == nullptr) return false;
    // Stacks and what the module has taken since lie in its range, too.
    const auto use =
        (access & kAccessWrite) != 0 ? modules::Access::kWrite : modules::Access::kRead;
    if (modules::may_access(found->module, address, 1, use)) return true;
    return std::any_of(found->mappings.begin(), found->mappings.begin() + found->count,
                       [=](const Mapping& mapping) {
                           return address - mapping.start < mapping.size &&
                                  (mapping.permissions & access) == access;
                       });
}

std::uint32_t kron_served_module() {
    const std::uint32_t own = modules::current();
    const bool serves = g_served.module != 0 && g_served.thread == kron_thread_get_id();
    return own == 0 && serves ? g_served.module : own;
}

kron_serving::kron_serving(std::uint32_t module) { g_served = {kron_thread_get_id(), module}; }
kron_serving::~kron_serving() { g_served = {}; }

int kron_txm_module_manager() {
    modules::on_unload(release_space);
    heap::keep_reserve([] { return kron_served_module() != 0; });
    flash::keep_file_reserve(kron_served_module);
    modules::on_end(flash::forget_module);
    dxi_set_module_access({
        .caller = modules::current,
        .may_use =
            [](std::uint32_t address, std::uint32_t size, bool writes) {
                return writes ? kron_module_may_write(address, size)
                              : kron_module_may_read(address, size);
            },
        .callable =
            [](std::uint32_t function) {
                return modules::current() != 0 ? kron_module_callable({function, 0, nullptr})
                                               : function;
            },
        .copy_to =
            [](std::uint32_t module, void* to, const void* from, std::uint32_t size) {
                return kron_copy_to_module(module, to, size, from, size) == kKronOk;
            },
        .on_end = kron_module_on_end,
        .dispatched =
            [](std::uint32_t function, std::uint32_t callback_id, std::uint32_t dispatcher) {
                std::uint32_t made = 0;
                kron_module_callback_register(callback_id, 0, 0, function, dispatcher, &made,
                                              nullptr);
                return made;
            },
        .change_flags = modules::change_flags,
        .is_ending = modules::is_ending,
        .set_waker = modules::set_waker,
    });
    return kKronOk;
}
