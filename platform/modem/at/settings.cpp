// Commands of the line itself: its settings, profiles, and data mode.
#include <algorithm>
#include <cstring>

#include "platform/modem/at/command.h"
#include "platform/modem/idl/fs.h"
#include "platform/modem/node/caller.h"
#include "platform/modem/services/at_settings.h"
#include "platform/modem/services/profiles.h"
#include "platform/modem/services/state.h"

namespace modem {

Result error_format(const Command& command) {
    if (command.operation == kAtTest) {
        command.say("+CMEE: (0-2)");
    } else if (command.operation == kAtRead) {
        command.say("+CMEE: %u", static_cast<unsigned>(at_setting("+CMEE")));
    } else {
        // A missing number counts as 0. final_text() reads the setting for each failure: 0 gives a
        // bare ERROR, 1 the code, 2 the words from cme_text().
        const auto format = command.number(0, 0, 2, 0);
        if (command.operation != kAtSet || !format) return kError;
        return ok_if_kept(set_at_setting("+CMEE", *format));
    }
    return kOk;
}

// Kept, and of no effect on texts.
Result character_set(const Command& command) {
    constexpr std::string_view kSets[] = {"IRA", "GSM"};
    if (command.operation == kAtTest) {
        command.say(R"(+CSCS: ("IRA","GSM"))");
    } else if (command.operation == kAtRead) {
        // Any kept value but 1 reads as "IRA", so the index can't leave the array. data() is fit
        // for %s because the views are of literals.
        command.say("+CSCS: \"%s\"", kSets[at_setting("+CSCS") == 1].data());
    } else {
        if (command.operation != kAtSet || command.parameters.size() != 1) return kError;
        const auto* set = std::ranges::find(kSets, command.text(0));
        if (set == std::end(kSets)) return cme(kNotSupported);
        // The position is what is kept, IRA as 0 and GSM as 1, so the order of kSets must stay.
        return ok_if_kept(set_at_setting("+CSCS", set - kSets));
    }
    return kOk;
}

// Kept, and of no effect here: the firmware speaks with the host. Results are always sent, as
// texts.
Result plain_setting(const Command& command) {
    if (command.operation == kAtRead) {
        // Three digits with leading zeros, so 13 reads as 013.
        command.say("%03u", static_cast<unsigned>(at_setting(command.name)));
        return kOk;
    }
    // A bare letter counts as 0: E alone is E0.
    const auto value = command.number(0, 0, 255, 0);
    if (command.operation == kAtTest || !value) return kError;
    // Only V1 and Q0 are taken. V alone means V0 and is refused; Q alone means Q0 and passes.
    if ((command.name == "V" && *value != 1) || (command.name == "Q" && *value != 0)) return kError;
    return ok_if_kept(set_at_setting(command.name, *value));
}

Result reset_profile(const Command& command) {
    static Caller files(kFsService);
    const auto profile = command.number(0, 0, 1, 0);
    if (command.operation != kAtNameOnly || !profile) return kError;
    fs_command_req request{};
    // The device and then the profile make the name: Z1 on device 0 sends "soft-reset profile_01",
    // and &F there "restore profile_00".
    std::snprintf(request.command, sizeof request.command, "%s profile_%u%u",
                  command.name == "Z" ? "soft-reset" : "restore",
                  static_cast<unsigned>(command.terminal.device()),
                  static_cast<unsigned>(*profile));
    // The answer comes after this method has returned, when the command is gone. So the terminal
    // is captured, which at_start() creates and nothing removes. Its end() then runs the rest of
    // the line, or does nothing if the channel was closed meanwhile. No answer counts as a
    // failure.
    files.request<pcx_result_resp>(
        kFsCommand, request, [&terminal = command.terminal](const pcx_result_resp* answer) {
            terminal.end(answer != nullptr && answer->result == 0 ? kOk : kError);
        });
    return kLater;
}

// The packet service, D*99# or D*99***CONTEXT#, or a telephone, D123; where nobody answers.
Result dial(const Command& command) {
    std::string_view number = command.has(0) ? command.parameters[0] : std::string_view();
    if (number.starts_with('T') || number.starts_with('P')) number.remove_prefix(1);
    // A call ends at once with OK when there is service, and the terminal stays in command mode.
    if (number.ends_with(';')) return has_service() ? kOk : cme(kNoNetwork);
    constexpr std::string_view kService = "*99", kContext = "***";
    if (!number.starts_with(kService) || !number.ends_with('#')) return kError;
    // Cuts off both ends: *99***3# leaves ***3, and *99# leaves nothing, which names no context.
    // The service code does not end in #, so the length can't fall below zero.
    number = number.substr(kService.size(), number.size() - kService.size() - 1);
    if (!number.empty()) {
        if (!number.starts_with(kContext)) return kError;
        number.remove_prefix(kContext.size());
        // A command made up just to have number() read and check the context's digits.
        const Command context{command.terminal, kAtSet, command.name, {number}};
        const auto id = context.number(0, 1, 16);
        if (!id) return kError;
        // Checked before the service, so an undefined context is reported even without a network.
        if (!profiles().contains(static_cast<std::uint8_t>(*id))) return cme(kInvalidIndex);
    }
    if (!has_packet_service()) return cme(kNoNetwork);
    // The terminal now returns data, and kLater keeps the line from being finished here. Its OK
    // comes when data mode is left, and commands after this one on the line are not run.
    command.terminal.connect();
    return kLater;
}

}  // namespace modem
