// The forms of the group's commands.
#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

#include "m2m/at/task/command.h"
#include "platform/flash/path.h"

namespace at_apps {

using at_task::Answer, at_task::Command;

char* delete_quote_from_file(char* name);  // in place

// ---- applications.cpp

Answer set_M2M(const Command& command);
Answer read_M2M(const Command& command);
Answer set_M2MRUN(const Command& command);
Answer read_M2MRUN(const Command& command);

// ---- files.cpp

// Against the instance's current directory. None for a name that is empty or too long.
std::optional<flash::Path> resolve(const Command& command, std::string_view name);
bool is_directory(const flash::Path& path);
bool is_among_applications(const flash::Path& path);  // right in their folder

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
// An image that was received is entered into the list two seconds later, or by this command. False:
// one was waiting, and the list could not be written.
bool enter_received_image();

}  // namespace at_apps
