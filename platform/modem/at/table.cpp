/*
 * Turns the name of a command into the function that runs it, and an error code into its words. A
 * terminal takes a command off the typed line, looks its name up here and calls what it gets; when
 * that fails and +CMEE is 2, it looks up the words too. Both tables are constant and searched from
 * the top, so the first match counts.
 */
#include <algorithm>

#include "platform/modem/at/command.h"

namespace modem {
namespace {

// Names are compared exactly, prefix and capitals included. Several may share a function, which
// tells them apart by the name it is given. A name that is forwarded to the firmware does not get
// as far as this table.
constexpr struct {
    std::string_view name;
    RunCommand run;
} kCommands[] = {
    {"+CGMI", manufacturer},
    {"+GMI", manufacturer},
    {"+CGMM", model},
    {"+GMM", model},
    {"+CGMR", revision},
    {"+GMR", revision},
    {"+CGSN", serial_number},
    {"+GSN", serial_number},
    {"+CIMI", subscriber},
    {"+CNUM", own_number},
    {"I", information},
    {"+CPIN", pin},

    {"+CFUN", functionality},
    {"+COPS", operators},
    {"+CREG", registered},
    {"+CGREG", registered},
    {"+CEREG", registered},
    {"+CSQ", signal_quality},
    {"+CGATT", attachment},
    {"+CCLK", clock},
    {"+WS46", technologies},
    {"#WS46", lte_modes},

    {"+CGDCONT", define_context},
    {"+CGACT", activate_context},
    {"+CGPADDR", context_addresses},

    {"+CMGF", message_format},
    {"+CSCA", centre_address},
    {"+CNMI", new_message_indications},
    {"+CPMS", preferred_storage},
    {"+CMGL", list_messages},
    {"+CMGR", read_stored},
    {"+CMGD", delete_messages},
    {"+CMGW", write_stored},
    {"+CMGS", send_short_message},

    {"+CMEE", error_format},
    {"+CSCS", character_set},
    {"E", plain_setting},
    {"H", plain_setting},
    {"V", plain_setting},
    {"Q", plain_setting},
    {"X", plain_setting},
    {"S0", plain_setting},
    {"S3", plain_setting},
    {"S7", plain_setting},
    {"&C", plain_setting},
    {"&D", plain_setting},
    {"&S", plain_setting},
    {"&W", plain_setting},
    {"Z", reset_profile},
    {"&F", reset_profile},
    {"D", dial},
};

// The words for +CMEE=2. A code without a row still reaches the host, as "unknown".
constexpr struct {
    std::uint16_t code;
    std::string_view text;
} kCmeTexts[] = {
    {kNotAllowed, "operation not allowed"},
    {kNotSupported, "operation not supported"},
    {kNoSim, "SIM not inserted"},
    {kPinRequired, "SIM PIN required"},
    {kWrongPassword, "incorrect password"},
    {kInvalidIndex, "invalid index"},
    {kMemoryFailure, "memory failure"},
    {kNoNetwork, "no network service"},
    {kIncorrectParameters, "incorrect parameters"},
};

}  // namespace

// Null for a name that is not in the table; the terminal answers that with an error.
RunCommand find_command(std::string_view name) {
    const auto row = std::ranges::find(kCommands, name, [](const auto& each) { return each.name; });
    return row == std::end(kCommands) ? nullptr : row->run;
}

// The view is of a literal, so it stays valid for good.
std::string_view cme_text(std::uint16_t code) {
    const auto row = std::ranges::find(kCmeTexts, code, [](const auto& each) { return each.code; });
    return row == std::end(kCmeTexts) ? "unknown" : row->text;
}

}  // namespace modem
