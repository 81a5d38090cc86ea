/*
 * Turns one line of text into an action of the CoAP peer. `run_command` takes the first word,
 * looks it up in a table and gives the remaining words to the function found there, which parses
 * them and either sends a request to the device or changes how the peer replies. Each function
 * tells whether the line is done, has to wait or was not understood. Only a line that waits makes
 * `run_command` return false, and the caller has to keep that line and offer it again.
 */
#include "peer.h"
#include "words.h"

namespace peer {
namespace {

constexpr char kHelp[] = R"(get PATH [ACCEPT]          reads; an answer in blocks is joined
observe PATH [ACCEPT]      reads, and asks for notifications
cancel PATH                ends that observation
delete PATH
put PATH [FORMAT VALUE]    PATH may end in ?query; VALUE is a text, 0x and digits, or @FILE
post PATH [FORMAT VALUE]
block SIZE                 longer values go in blocks of this size (512 at first)
reply CODE                 the device's requests get that code, such as 4.12,
reply late                 an empty acknowledgement and the answer a second later,
reply none                 nothing at all,
reply normal               or the usual answer
reset                      the next notification is answered with a reset
wait PATH                  the following lines wait for a request of the device to that path
help                       this list)";

// A waiting line is later run again from its first word, so a function that returns `kWaits` must
// not have changed anything yet.
enum class Outcome { kDone, kWaits, kNotUnderstood };
using enum Outcome;

Outcome send(const Request& request) {
    // Checked before the session, so that a wrong path is reported at once and doesn't wait for a
    // device.
    if (!request.path.starts_with('/')) return kNotUnderstood;
    if (device_session() == nullptr) return kWaits;
    ask(request);
    return kDone;
}

Outcome read(std::string_view rest, std::optional<std::uint32_t> observe) {
    Request request{COAP_REQUEST_CODE_GET, std::string(take_word(rest)), observe};
    if (!rest.empty()) {
        request.accept = read_number(take_word(rest), UINT16_MAX);
        // Words left over make the line wrong: `get /a 50 x` sends nothing.
        if (!request.accept || !rest.empty()) return kNotUnderstood;
    }
    return send(request);
}

Outcome write(std::string_view rest, coap_pdu_code_t method) {
    Request request{method, std::string(take_word(rest))};
    if (!rest.empty()) {
        request.format = read_number(take_word(rest), UINT16_MAX);
        // The value is all that is left of the line, so a text may contain spaces: `put /a 0 two
        // words` has format 0.
        const auto value = read_value(rest);
        if (!request.format || !value) return kNotUnderstood;
        request.value = *value;
    }
    return send(request);
}

Outcome remove(std::string_view rest) {
    const Request request{COAP_REQUEST_CODE_DELETE, std::string(take_word(rest))};
    // `take_word` has shortened `rest` by now, so anything still in it is one word too many.
    return rest.empty() ? send(request) : kNotUnderstood;
}

Outcome block(std::string_view rest) {
    const auto size = read_number(take_word(rest), UINT16_MAX);
    return size && rest.empty() && set_block_size(*size) ? kDone : kNotUnderstood;
}

Outcome reply(std::string_view rest) {
    const std::string_view word = take_word(rest);
    const auto code = read_code(word);
    std::optional<Reply> wanted;
    // Stays in force for later requests until another `reply` line. A word that is neither a code
    // nor one of the four names leaves `wanted` empty.
    if (code) wanted = {Reply::kCode, *code};
    if (word == "normal") wanted = {Reply::kNormal};
    if (word == "late") wanted = {Reply::kLate};
    if (word == "none") wanted = {Reply::kNone};
    if (!wanted || !rest.empty()) return kNotUnderstood;
    set_reply(*wanted);
    return kDone;
}

Outcome reset(std::string_view rest) {
    if (!rest.empty()) return kNotUnderstood;
    reset_next_notification();
    return kDone;
}

Outcome wait(std::string_view rest) {
    const std::string path(take_word(rest));
    if (!path.starts_with('/') || !rest.empty()) return kNotUnderstood;
    // A request that came before this line counts too. Finding it uses it up, along with older
    // ones, so two `wait` lines for one path need two requests.
    return take_visit(path) ? kDone : kWaits;
}

Outcome help(std::string_view) {
    print(kHelp);
    return kDone;
}

constexpr struct {
    std::string_view name;
    Outcome (*run)(std::string_view rest);
} kCommands[] = {
    {"get", [](std::string_view rest) { return read(rest, {}); }},
    {"observe", [](std::string_view rest) { return read(rest, COAP_OBSERVE_ESTABLISH); }},
    {"cancel", [](std::string_view rest) { return read(rest, COAP_OBSERVE_CANCEL); }},
    {"put", [](std::string_view rest) { return write(rest, COAP_REQUEST_CODE_PUT); }},
    {"post", [](std::string_view rest) { return write(rest, COAP_REQUEST_CODE_POST); }},
    {"delete", remove},
    {"block", block},
    {"reply", reply},
    {"reset", reset},
    {"wait", wait},
    {"help", help},
};

}  // namespace

bool run_command(std::string_view line) {
    std::string_view rest = line;
    const std::string_view name = take_word(rest);
    // Empty lines and comments count as done.
    if (name.empty() || name.starts_with('#')) return true;
    // Remains so when no name in the table matches. The names differ, so at most one command runs.
    Outcome outcome = kNotUnderstood;
    for (const auto& command : kCommands) {
        if (command.name == name) outcome = command.run(rest);
    }
    // A wrong line is reported and still counts as handled, so that it doesn't hold up those
    // behind it.
    if (outcome == kNotUnderstood) print("not understood: " + std::string(line));
    return outcome != kWaits;
}

}  // namespace peer
