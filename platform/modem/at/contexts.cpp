// Packet data contexts: their profiles, whether they are active, and their addresses.
#include <algorithm>
#include <map>

#include "platform/modem/at/command.h"
#include "platform/modem/data/links.h"
#include "platform/modem/services/calls.h"
#include "platform/modem/services/profiles.h"
#include "platform/modem/services/state.h"

namespace modem {
namespace {

constexpr std::string_view kTypes[] = {"IP", "PPP", "IPV6", "IPV4V6", "Non-IP"};  // by number

std::function<bool(const Call&)> calls_of(const std::string& apn) {
    return [=](const Call& call) { return same_apn(call.apn, apn); };
}

bool is_active(const Profile& profile) { return find_call(calls_of(profile.apn)) != nullptr; }

// The contexts that parameters name from `first` on, or all; nothing when one does not exist.
std::optional<std::vector<std::uint8_t>> named_contexts(const Command& command, std::size_t first) {
    std::vector<std::uint8_t> contexts;
    for (std::size_t i = first; i < command.parameters.size(); ++i) {
        const auto context = command.number(i, 1, kContexts);
        if (!context || !profiles().contains(static_cast<std::uint8_t>(*context))) {
            return std::nullopt;
        }
        contexts.push_back(static_cast<std::uint8_t>(*context));
    }
    if (!contexts.empty()) return contexts;
    for (const auto& [context, profile] : profiles()) contexts.push_back(context);
    return contexts;
}

bool activate(const Profile& profile) {
    if (is_active(profile)) return true;
    // The parser holds its calls until somebody deactivates the context.
    constexpr std::uint32_t kParser = 0;
    bool up = false;
    for (const wds_ip_family family : {kWdsNonIp, kWdsIpv4, kWdsIpv6}) {
        if (!profile.allows(family)) continue;
        up |= !start_call(new_call_handle(), kParser, profile.apn, family);
    }
    return up;
}

// As +CGPIAF has it at first: dots between the bytes.
template <class Address>
std::string dotted(const Address& address) {
    std::string text = ",\"";
    for (const std::uint8_t byte : address) text += std::to_string(byte) + ".";
    text.back() = '"';
    return text;
}

}  // namespace

Result define_context(const Command& command) {
    if (command.operation == kAtTest) {
        for (const std::string_view type : kTypes) {
            command.say("+CGDCONT: (1-%d),\"%s\",,,(0),(0)", kContexts, std::string(type).c_str());
        }
        return kOk;
    }
    if (command.operation == kAtRead) {
        for (const auto& [context, profile] : profiles()) {
            command.say("+CGDCONT: %d,\"%s\",\"%s\",\"\",0,0", context,
                        std::string(kTypes[profile.pdp_type]).c_str(), profile.apn.c_str());
        }
        return kOk;
    }
    const auto number = command.number(0, 1, kContexts);
    if (command.operation != kAtSet || !number) return kError;
    const auto context = static_cast<std::uint8_t>(*number);
    if (command.parameters.size() == 1) return ok_if_kept(remove_profile(context));
    const auto known = profiles().find(context);
    Profile profile = known == profiles().end() ? Profile{} : known->second;
    if (command.has(1)) {
        const auto* type = std::ranges::find(kTypes, command.text(1));
        if (type == std::end(kTypes)) return cme(kIncorrectParameters);
        profile.pdp_type = static_cast<std::uint32_t>(type - kTypes);
    }
    if (command.parameters.size() > 2) profile.apn = command.text(2);
    return set_profile(context, profile) ? kOk : cme(kNotAllowed);
}

Result activate_context(const Command& command) {
    if (command.operation == kAtTest) {
        command.say("+CGACT: (0,1)");
        return kOk;
    }
    if (command.operation == kAtRead) {
        for (const auto& [context, profile] : profiles()) {
            command.say("+CGACT: %d,%d", context, is_active(profile));
        }
        return kOk;
    }
    const auto wanted = command.number(0, 0, 1);
    const auto contexts = named_contexts(command, 1);
    if (command.operation != kAtSet || !wanted) return kError;
    if (!contexts) return cme(kInvalidIndex);
    for (const std::uint8_t context : *contexts) {
        const Profile& profile = profiles().at(context);
        if (*wanted == 0) {
            drop_calls(calls_of(profile.apn), kRegularEnd);
        } else if (!activate(profile)) {
            return has_packet_service() ? cme(kNotAllowed) : cme(kNoNetwork);
        }
    }
    return kOk;
}

Result context_addresses(const Command& command) {
    const bool test = command.operation == kAtTest;
    if (command.operation == kAtRead) return kError;
    const auto contexts = named_contexts(command, 0);
    if (!contexts) return cme(kInvalidIndex);
    std::string active;
    for (const std::uint8_t context : *contexts) {
        std::string line = "+CGPADDR: " + std::to_string(context);
        const Profile& profile = profiles().at(context);
        if (is_active(profile)) active += (active.empty() ? "" : ",") + std::to_string(context);
        for (const Call& call : calls()) {
            if (!same_apn(call.apn, profile.apn)) continue;
            const Subnet subnet = link_subnet(call.link);
            if (call.family == kWdsIpv4) line += dotted(subnet.module4());
            if (call.family == kWdsIpv6) line += dotted(subnet.module6());
        }
        if (!test) command.terminal.say(line);
    }
    if (test) command.say("+CGPADDR: (%s)", active.c_str());
    return kOk;
}

}  // namespace modem
