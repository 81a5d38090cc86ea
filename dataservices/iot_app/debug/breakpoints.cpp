// The list of breakpoints, and the modules' memory as it is without them.
#include <algorithm>
#include <optional>

#include "core/kernel/module/debug.h"
#include "dataservices/iot_app/debug/server.h"

namespace {

struct Breakpoint {
    std::uint32_t address;
    std::uint32_t module;
    // The module's own byte. Where no code is, nothing is planted: the jump there is the hit.
    std::optional<std::uint8_t> saved;
};

struct {
    Breakpoint entries[99];
    std::size_t count;
} g;

std::span<Breakpoint> listed() { return {g.entries, g.count}; }

bool write_byte(std::uint32_t address, std::uint8_t byte) {
    return modules::poke(address, {&byte, 1});
}

bool lldb_bp_add(const Breakpoint& breakpoint) {
    if (g.count == std::size(g.entries)) return false;
    g.entries[g.count++] = breakpoint;
    return true;
}

std::optional<Breakpoint> lldb_bp_remove(std::uint32_t address) {
    const auto found = std::ranges::find(listed(), address, &Breakpoint::address);
    if (found == listed().end()) return std::nullopt;
    const Breakpoint removed = *found;
    std::shift_left(found, listed().end(), 1);
    --g.count;
    return removed;
}

// The manager checks the rest, and lets a debugger write whatever can be read.
bool is_in_space(std::uint32_t space, std::uint32_t address, std::uint32_t size) {
    if (space == 0) lldb_put_reply("No module selected.");
    return space == kFirmwareSpace ||
           (kron_module_mem_check(address, kAccessRead, space) &&
            kron_module_mem_check(address + size - 1, kAccessRead, space));
}

}  // namespace

bool lldb_module_mem_copy(std::uint32_t space, std::uint32_t address, std::span<std::uint8_t> bytes,
                          std::uint32_t access) {
    const bool writes = access == kAccessWrite;
    if (!is_in_space(space, address, bytes.size())) return false;
    if (!(writes ? modules::poke(address, bytes) : modules::peek(address, bytes))) return false;
    for (Breakpoint& breakpoint : listed()) {
        const std::uint32_t offset = breakpoint.address - address;
        if (!breakpoint.saved || offset >= bytes.size()) continue;
        if (writes) {
            breakpoint.saved = bytes[offset];
            write_byte(breakpoint.address, modules::kBreakpointByte);
        } else {
            bytes[offset] = *breakpoint.saved;
        }
    }
    return true;
}

void lldb_bp_restore(std::uint32_t address) {
    const auto removed = lldb_bp_remove(address);
    if (removed && removed->saved) write_byte(address, *removed->saved);
}

void lldb_check_module(const modules::Instance& instance) {
    const std::uint32_t entry = modules::entry_of(instance);
    if (entry == 0) return lldb_put_reply("Invalid module");
    const std::string_view reply = lldb::plant(kFirmwareSpace, entry);
    if (reply != "OK") lldb_put_reply(reply);
}

std::string_view lldb::plant(std::uint32_t in_space, std::uint32_t address) {
    std::uint8_t byte = 0;
    if (!lldb_module_mem_copy(in_space, address, {&byte, 1}, kAccessRead)) return "E04";
    if (is_breakpoint(address)) return "OK";
    const std::uint32_t module = modules::module_at(address);
    const bool is_code = modules::may_access(module, address, 1, modules::Access::kExecute);
    if (!lldb_bp_add({address, module, is_code ? std::optional(byte) : std::nullopt})) return "E01";
    if (!is_code || write_byte(address, modules::kBreakpointByte)) return "OK";
    lldb_bp_remove(address);
    return "E01";
}

bool lldb::is_breakpoint(std::uint32_t address) {
    return std::ranges::count(listed(), address, &Breakpoint::address) != 0;
}

void lldb::restore_all() {
    while (g.count != 0) lldb_bp_restore(g.entries[0].address);
}

void lldb::forget_breakpoints(std::uint32_t module) {
    g.count -= std::ranges::remove(listed(), module, &Breakpoint::module).size();
}
