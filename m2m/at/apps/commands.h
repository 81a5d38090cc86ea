// The forms of the group's commands, and what they share. True is OK, false is ERROR.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string_view>

#include "m2m/m2mb/atp/atp.h"
#include "platform/flash/path.h"

namespace at_apps {

struct Call {
    M2MB_ATP_T* parser;
    std::uint16_t instance;
    std::span<char*> parameters;
};

// ---- call.cpp

void sleep_ms(std::uint32_t ms);
// One line of the answer; waits while the port has no room. False: the host has stopped reading.
[[nodiscard]] bool send_line(const Call& call, std::string_view line);
[[nodiscard, gnu::format(printf, 2, 3)]] bool say(const Call& call, const char* format, ...);
void finish(M2MB_ATP_T* parser, std::uint16_t instance, bool success);

// Decimal digits and nothing else.
std::optional<std::uint32_t> number(std::string_view text, std::uint32_t most = UINT32_MAX);
char* delete_quote_from_file(char* name);  // in place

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
