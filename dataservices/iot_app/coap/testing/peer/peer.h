// A small LwM2M server and bootstrap server for one device.
//
// main.cpp opens the ports and runs the loop; commands.cpp reads the user's lines; requests.cpp
// asks the device and prints its answers; device.cpp serves what the device asks.
#pragma once

#include <coap3/coap.h>

#include <chrono>
#include <optional>
#include <string>
#include <string_view>

namespace peer {

using Clock = std::chrono::steady_clock;

// ---- device.cpp

struct Reply {
    enum { kNormal, kCode, kLate, kNone } kind = kNormal;
    std::uint8_t code = 0;
};

void serve_device(coap_context_t* context);
void set_reply(Reply reply);
std::optional<Clock::time_point> send_late_replies();  // those that are due; when the next is

void device_spoke(coap_session_t* session);
coap_session_t* device_session();  // null while there is none
// Whether the device has sent a request there since this was last true.
bool take_visit(const std::string& path);

std::string_view payload_of(const coap_pdu_t* message);
std::string token_of(const coap_pdu_t* message);
void add_number(coap_pdu_t* message, coap_option_num_t option, std::uint32_t number);
void add_text(coap_pdu_t* message, coap_option_num_t option, std::string_view text);
void add_block(coap_pdu_t* message, coap_option_num_t option, coap_block_t block);

// ---- requests.cpp

struct Request {
    coap_pdu_code_t method;
    std::string path;  // with its query
    std::optional<std::uint32_t> observe = {};
    std::optional<std::uint32_t> accept = {};
    std::optional<std::uint32_t> format = {};
    std::string value = {};
};

void hear_answers(coap_context_t* context, std::chrono::seconds patience);
bool set_block_size(std::uint32_t bytes);  // false: no size of a block
void reset_next_notification();
void ask(const Request& request);  // only while there is a session
// Until when an answer is still awaited. Says "no answer" when that has passed.
std::optional<Clock::time_point> await_answer();

// ---- commands.cpp

// False when the line has to wait for the device: it is then given again.
bool run_command(std::string_view line);

}  // namespace peer
