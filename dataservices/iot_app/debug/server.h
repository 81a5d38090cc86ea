// Between the sources of this component.
#pragma once

#include <cstdint>
#include <span>
#include <string_view>

#include "core/kernel/module/module.h"

// ---- debug.cpp

void lldb_put_reply(std::string_view text);  // from any thread

namespace lldb {

// The address space of the selected module. The firmware's stands for all modules.
inline std::uint32_t space = kFirmwareSpace;

std::uint32_t server_thread_id();

bool is_stop_reported();  // and not over yet
void stop_is_told();
void await_stop();  // of a module that the debugger takes for running
void resume(bool steps);
void disconnect();

// ---- packets.cpp and queries.cpp

void serve(std::string_view packet);
void serve_query(std::string_view query);  // what follows "q"

int hex_digit(char c);  // -1: it is none

}  // namespace lldb

void lldb_send_stop_reply();

// Hexadecimal, after blanks and "0x". All ones when it is too large.
std::uint32_t lldb_strtoul(std::string_view text);

// ---- breakpoints.cpp. Nothing here waits, so the list needs no lock.

// `access` is `kAccessRead` or `kAccessWrite`. Neither sees or changes a planted byte.
[[nodiscard]] bool lldb_module_mem_copy(std::uint32_t space, std::uint32_t address,
                                        std::span<std::uint8_t> bytes, std::uint32_t access);

// Takes it off the list and out of the module, if it is there.
void lldb_bp_restore(std::uint32_t address);

void lldb_check_module(const modules::Instance& instance);

namespace lldb {

std::string_view plant(std::uint32_t space, std::uint32_t address);  // gives the reply
bool is_breakpoint(std::uint32_t address);
void restore_all();
void forget_breakpoints(std::uint32_t module);

}  // namespace lldb
