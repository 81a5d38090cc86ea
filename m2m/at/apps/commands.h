// The forms of the group's commands.
#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

#include "m2m/at/task/command.h"
#include "m2m/m2mb/appmng/appmng.h"
#include "platform/flash/path.h"

namespace at_apps {

using at_task::Answer, at_task::Command;

char* delete_quote_from_file(char* name);  // in place

// ---- applications.cpp

Answer set_M2M(const Command& command);
Answer read_M2M(const Command& command);
Answer set_M2MRUN(const Command& command);
Answer read_M2MRUN(const Command& command);

bool stop_if_running(M2MB_APPMNG_HANDLE_T* application);  // false: it runs on

// ---- files.cpp

// Against the instance's current directory. None for a name that is empty or too long.
std::optional<flash::Path> resolve(const Command& command, std::string_view name);
bool is_directory(const flash::Path& path);
bool is_among_applications(const flash::Path& path);  // right in their folder
bool holds_secrets(const flash::Path& path);          // then it is not for hosts

Answer change_directory(const Command& command);
Answer tell_directory(const Command& command);
Answer delete_file(const Command& command);
Answer make_directory(const Command& command);
Answer remove_directory(const Command& command);
Answer list_directory(const Command& command);
Answer read_file(const Command& command);
Answer tell_memory(const Command& command);

// ---- download.cpp

Answer start_download(const Command& command);  // it ends the command itself
void drop_received_part();                      // of a transfer that the power has ended, for one

}  // namespace at_apps
