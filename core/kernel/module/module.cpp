#include "core/kernel/module/module.h"

#include <cstring>

#include "core/kernel/results.h"
#include "platform/hw/pages.h"

namespace {

using modules::Access;

constexpr int kForeignFunction = 3;
constexpr std::uint32_t kFirstCallback = 32;
constexpr std::uint32_t kLastCallback = 127;

struct {
    std::uint32_t start, size;
} g_shared;

std::uint32_t word(const void* address) { return reinterpret_cast<std::uint32_t>(address); }

bool wraps(std::uint32_t address, std::uint32_t size) { return size - 1 > UINT32_MAX - address; }

bool is_shared(std::uint32_t address, std::uint32_t size) {
    const std::uint32_t offset = address - g_shared.start;
    return offset < g_shared.size && size <= g_shared.size - offset;
}

bool may_use(std::uint32_t address, std::uint32_t size, Access access) {
    if (size == 0) return true;
    if (address == 0 || wraps(address, size)) return false;
    const std::uint32_t module = modules::current();
    return module == 0 || modules::may_access(module, address, size, access);
}

int check_copy(const void* to, std::uint32_t to_size, const void* from, std::uint32_t from_size) {
    const bool sound = to != nullptr && from != nullptr && from_size <= to_size;
    return sound ? kKronOk : kKronBadArgument;
}

}  // namespace

kron_module kron_current_module() {
    kron_module record{modules::current(), 0, 0, g_shared.start, g_shared.size};
    if (record.id != 0) modules::range_of(record.id, &record.memory, &record.memory_size);
    return record;
}

bool kron_addr_in_module_code(std::uint32_t address) {
    return may_use(address, 1, Access::kExecute);
}

bool kron_addr_in_module_data(std::uint32_t address) { return may_use(address, 1, Access::kWrite); }

bool kron_addr_is_privileged(std::uint32_t address) {
    return !modules::is_module_memory(address) && hw::is_mapped(address);
}

bool kron_module_may_read(std::uint32_t address, std::uint32_t size) {
    return may_use(address, size, Access::kRead) || is_shared(address, size);
}

bool kron_module_may_write(std::uint32_t address, std::uint32_t size) {
    return may_use(address, size, Access::kWrite);
}

int kron_copy_to_user(void* to, std::uint32_t to_size, const void* from, std::uint32_t from_size) {
    if (const int wrong = check_copy(to, to_size, from, from_size)) return wrong;
    if (!kron_module_may_write(word(to), from_size)) return kKronForeignRange;
    std::memcpy(to, from, from_size);
    return kKronOk;
}

int kron_copy_from_user(void* to, std::uint32_t to_size, const void* from,
                        std::uint32_t from_size) {
    if (const int wrong = check_copy(to, to_size, from, from_size)) return wrong;
    if (!kron_module_may_read(word(from), from_size)) return kKronForeignRange;
    std::memcpy(to, from, from_size);
    return kKronOk;
}

void kron_module_share(const void* memory, std::uint32_t size) { g_shared = {word(memory), size}; }

int kron_copy_to_module(std::uint32_t module, void* to, std::uint32_t to_size, const void* from,
                        std::uint32_t from_size) {
    if (const int wrong = check_copy(to, to_size, from, from_size)) return wrong;
    if (module != 0 && !modules::may_access(module, word(to), from_size, Access::kWrite)) {
        return kKronForeignRange;
    }
    std::memcpy(to, from, from_size);
    return kKronOk;
}

int kron_copy_from_module(std::uint32_t module, void* to, const void* from, std::uint32_t size) {
    if (const int wrong = check_copy(to, size, from, size)) return wrong;
    if (module != 0 && !modules::may_access(module, word(from), size, Access::kRead)) {
        return kKronForeignRange;
    }
    std::memcpy(to, from, size);
    return kKronOk;
}

int kron_module_allocate(std::uint32_t module, void* pool, std::uint32_t size, void** block) {
    const kernel::Status status = modules::byte_allocate(module, word(pool), size, block);
    if (status == kernel::kSuccess) return kKronOk;
    return status == kernel::kBadObject ? kKronForeignRange : kKronNoMemory;
}

int kron_module_release(std::uint32_t module, void* block) {
    const bool released = modules::byte_release(module, word(block)) == kernel::kSuccess;
    return released ? kKronOk : kKronForeignRange;
}

void kron_module_on_end(void (*ended)(std::uint32_t module)) { modules::on_end(ended); }

int kron_module_callback_register(std::uint32_t callback_id, std::uint32_t, std::uint32_t,
                                  std::uint32_t function, std::uint32_t dispatcher,
                                  std::uint32_t* out,
                                  void (*clean_up)(const std::uint32_t (&words)[5])) {
    if (callback_id < kFirstCallback || callback_id > kLastCallback || dispatcher == 0 ||
        out == nullptr) {
        return kKronFailure;
    }
    if (!kron_addr_is_privileged(word(out))) return kForeignFunction;
    const std::uint32_t module = modules::current();
    const std::uint32_t made =
        module == 0 ? function : modules::callable(module, {function, dispatcher, clean_up});
    if (module != 0 && made == 0) return kForeignFunction;
    *out = made;
    return kKronOk;
}

std::uint32_t kron_module_of_callable(std::uint32_t callable) {
    return modules::module_of(callable);
}

std::uint32_t kron_module_callable(const modules::Callback& callback) {
    return modules::callable(modules::current(), callback);
}
