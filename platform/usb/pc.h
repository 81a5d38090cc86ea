// The PC at the other end of the cable. It enumerates and configures a device that appears; the
// calls below are what it can do besides, for tests.
//
// While a device is there, the PC's folder holds the text file `device` and a link to a
// pseudo-terminal for each serial function, named after it. A program that opens one sets the
// control lines to 3, and the last close to 0. A write is complete when the program has room for
// it; it waits for the first program, and goes nowhere between two. Only the modem ports have
// lines.
//
// The network function is the socket `NET1` (SOCK_SEQPACKET), where a message is an Ethernet frame.
// It is enabled while a program is attached, which also sets the packet filter and the lines.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace usb::pc {

// Makes the folder if it is missing. False, after a log line, when that fails or another module
// uses it.
[[nodiscard]] bool use_folder(const std::string& folder);

void plug();
void unplug();

void reset();
void configure(std::uint8_t configuration);  // 0: none
void suspend();
void resume();
void forbid_remote_wakeup();

// A function is named as its link is.
void set_control_lines(std::string_view function, std::uint16_t lines);
void set_line_coding(std::string_view function, std::vector<std::uint8_t> coding);
void set_packet_filter(std::string_view function, std::uint16_t filter);
void get_line_coding(std::string_view function);
void send_encapsulated_command(std::string_view function, std::vector<std::uint8_t> command);
void get_encapsulated_response(std::string_view function);

struct Answer {
    int status = 0;
    std::vector<std::uint8_t> data = {};
};
const Answer& last_answer();  // to the latest request that the device has served

// The latest notifications of that function, oldest first.
std::vector<std::uint16_t> serial_states(std::string_view function);

struct NetworkNotices {
    std::uint32_t responses_available = 0;  // how often that was said
    std::optional<bool> is_connected;
    std::uint32_t upstream = 0, downstream = 0;  // bits a second
};
const NetworkNotices& network_notices();

std::optional<std::uint64_t> last_remote_wakeup();  // by `hw::clock_now`

}  // namespace usb::pc
