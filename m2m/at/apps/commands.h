// The forms of the group's commands. True is OK, false is ERROR.
#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

#include "m2m/at/apps/call.h"
#include "platform/flash/path.h"

namespace at_apps {

// ---- applications.cpp

bool set_M2M(const Call& call);
bool read_M2M(const Call& call);
bool set_M2MRUN(const Call& call);
bool read_M2MRUN(const Call& call);

// ---- files.cpp

// Against the instance's current directory. None for a name that is empty or too long.
std::optional<flash::Path> resolve(const Call& call, std::string_view name);
bool is_directory(const flash::Path& path);
bool is_among_applications(const flash::Path& path);  // right in their folder

bool change_directory(const Call& call);
bool tell_directory(const Call& call);
bool delete_file(const Call& call);
bool make_directory(const Call& call);
bool remove_directory(const Call& call);
bool list_directory(const Call& call);
bool read_file(const Call& call);
bool tell_memory(const Call& call);

// ---- download.cpp

bool start_download(const Call& call);  // true: it ends the command itself
// An image that was received is entered into the list two seconds later, or by this call. False:
// one was waiting, and the list could not be written.
bool enter_received_image();

}  // namespace at_apps
