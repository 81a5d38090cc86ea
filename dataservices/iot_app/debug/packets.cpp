// What each packet does and answers.
#include <algorithm>
#include <bit>
#include <cstdio>
#include <optional>

#include "core/kernel/module/debug.h"
#include "dataservices/iot_app/debug/server.h"

namespace {

using std::string_view;

constexpr std::uint32_t kMostBytes = 445;  // of one read or write; more are cut
constexpr std::size_t kAddressDigits = 8;

using RegisterBytes = std::array<std::uint8_t, sizeof(modules::Registers)>;

void reply_in_hex(std::span<const std::uint8_t> bytes) {
    constexpr char kDigits[] = "0123456789abcdef";
    char text[2 * kMostBytes];
    std::size_t length = 0;
    for (const std::uint8_t byte : bytes) {
        text[length++] = kDigits[byte >> 4];
        text[length++] = kDigits[byte & 0xF];
    }
    lldb_put_reply({text, length});
}

// Both decoders fill `bytes` as far as the text goes, and tell how far that is.
std::size_t decode_hex(string_view text, std::span<std::uint8_t> bytes) {
    const auto digit = [&](std::size_t i) { return std::max(0, lldb::hex_digit(text[i])); };
    const std::size_t count = std::min(text.size() / 2, bytes.size());
    for (std::size_t i = 0; i < count; ++i) bytes[i] = digit(2 * i) << 4 | digit(2 * i + 1);
    return count;
}

std::size_t decode_binary(string_view text, std::span<std::uint8_t> bytes) {
    constexpr char kEscape = 0x7D, kFlipped = 0x20;
    std::size_t count = 0;
    for (std::size_t i = 0; i < text.size() && count < bytes.size(); ++i) {
        const bool is_escaped = text[i] == kEscape;
        if (is_escaped && ++i == text.size()) break;
        bytes[count++] = is_escaped ? text[i] ^ kFlipped : text[i];
    }
    return count;
}

// Takes "ADDRESS," off the text.
std::optional<std::uint32_t> take_address(string_view& text, std::size_t most_digits) {
    const std::size_t comma = text.find(',');
    if (comma > most_digits) return std::nullopt;
    const std::uint32_t address = lldb_strtoul(text);
    text.remove_prefix(comma + 1);
    return address;
}

// ---- Registers

void read_registers(string_view) {
    reply_in_hex(std::bit_cast<RegisterBytes>(kron_module_registers));
}

void write_registers(string_view text) {
    auto bytes = std::bit_cast<RegisterBytes>(kron_module_registers);
    decode_hex(text.substr(0, text.size() / 8 * 8), bytes);
    kron_module_registers = std::bit_cast<modules::Registers>(bytes);
    lldb_put_reply("OK");
}

// ---- Memory

void read_memory(string_view text) {
    if (kron_module_debug_state() != kKronDebugStopped) {
        return lldb_put_reply("Module not under debug state");
    }
    const auto address = take_address(text, kAddressDigits);
    if (!address) return lldb_put_reply("E00");
    std::uint8_t scratch[kMostBytes];
    const std::span bytes(scratch, std::min(lldb_strtoul(text), kMostBytes));
    if (!bytes.empty() && !lldb_module_mem_copy(lldb::space, *address, bytes, kAccessRead)) {
        return lldb_put_reply("E00");
    }
    reply_in_hex(bytes);
}

template <auto kDecode>
void write_memory(string_view text) {
    const auto address = take_address(text, kAddressDigits);
    if (!address) return lldb_put_reply("E00");
    std::uint8_t scratch[kMostBytes];
    const std::span bytes(scratch, std::min(lldb_strtoul(text), kMostBytes));
    if (bytes.empty()) return lldb_put_reply("OK");
    const std::size_t colon = text.find(':');
    if (colon == text.npos || kDecode(text.substr(colon + 1), bytes) != bytes.size()) {
        return lldb_put_reply("E01");
    }
    lldb_put_reply(lldb_module_mem_copy(lldb::space, *address, bytes, kAccessWrite) ? "OK" : "E02");
}

void set_breakpoint(string_view text) {
    constexpr string_view kInSoftware = "0,";
    if (!text.starts_with(kInSoftware)) return lldb_put_reply("");
    text.remove_prefix(kInSoftware.size());
    const auto address = take_address(text, kAddressDigits + 2);
    lldb_put_reply(address ? lldb::plant(lldb::space, *address) : "E00");
}

void select_module(string_view text) {
    text.remove_prefix(std::min(text.find_first_not_of(' '), text.size()));
    const auto* instance = modules::instance_at(lldb_strtoul(text.substr(0, kAddressDigits)));
    if (instance == nullptr) return lldb_put_reply("Invalid Module specified");
    lldb::space = instance->space;
    lldb_put_reply("OK.Module selected.");
}

// ---- Running

// A stop that the debugger has not heard of yet is the one that it now waits for.
void go_on(string_view) { lldb::is_stop_reported() ? lldb::resume(false) : lldb::await_stop(); }

void step(string_view) {
    const std::uint32_t pc = kron_module_registers[modules::kProgramCounter];
    if (modules::module_at(pc) == 0) return lldb_put_reply("E04");
    if (!lldb::is_stop_reported()) return lldb_put_reply("E01");
    lldb_bp_restore(pc);  // the step is the module's instruction
    lldb_put_reply("OK");
    lldb::resume(true);
}

void detach(string_view) {
    lldb::disconnect();
    lldb::restore_all();
    modules::forget_step();
    if (kron_module_debug_state() == kKronDebugStopped) lldb::resume(false);
    lldb_put_reply("OK");
}

void is_thread_alive(string_view id) {
    lldb_put_reply(lldb_strtoul(id) == lldb::server_thread_id() ? "OK" : "");
}

// Any other is answered with nothing, which says that it is not served.
constexpr struct Command {
    char letter;
    void (*run)(string_view arguments);
} kCommands[] = {
    {'?', [](string_view) { lldb_send_stop_reply(); }},
    {'c', go_on},
    {'s', step},
    {'D', detach},
    {'g', read_registers},
    {'G', write_registers},
    {'H', [](string_view) { lldb_put_reply("OK"); }},
    {'m', read_memory},
    {'M', write_memory<decode_hex>},
    {'X', write_memory<decode_binary>},
    {'q', lldb::serve_query},
    {'Q', [](string_view text) { lldb_put_reply(text == "NonStop:0" ? "OK" : ""); }},
    {'S', select_module},
    {'T', is_thread_alive},
    {'Z', set_breakpoint},
};

}  // namespace

void lldb::serve(string_view packet) {
    const Command* command = std::ranges::find(kCommands, packet.front(), &Command::letter);
    command != std::end(kCommands) ? command->run(packet.substr(1)) : lldb_put_reply("");
}

int lldb::hex_digit(char c) {
    if (c >= '0' && c <= '9') return c - '0';
    const char lower = c | 0x20;
    return lower >= 'a' && lower <= 'f' ? lower - 'a' + 10 : -1;
}

void lldb_send_stop_reply() {
    lldb::stop_is_told();
    char text[48] = "T05";
    std::size_t length = 3;
    for (const unsigned number :
         {modules::kProgramCounter, modules::kFramePointer, modules::kStackPointer}) {
        length += std::snprintf(text + length, sizeof text - length, "%02x:%08x;", number,
                                __builtin_bswap32(kron_module_registers[number]));
    }
    lldb_put_reply({text, length});
}

std::uint32_t lldb_strtoul(string_view text) {
    text.remove_prefix(std::min(text.find_first_not_of(" \t"), text.size()));
    if (text.starts_with("0x") || text.starts_with("0X")) text.remove_prefix(2);
    std::uint32_t value = 0;
    for (const char c : text) {
        const int digit = lldb::hex_digit(c);
        if (digit < 0) break;
        if (value > UINT32_MAX >> 4) return UINT32_MAX;
        value = value << 4 | digit;
    }
    return value;
}
