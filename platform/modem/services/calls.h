// Packet data calls: one for each link and IP family, up as long as somebody holds it.
#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "platform/modem/idl/wds.h"

namespace modem {

inline constexpr std::uint16_t kNetworkReason = 6;  // the type of the codes below
enum CallEnd : std::uint16_t {
    kNotSubscribed = 33,  // there is no such APN, or no link left
    kOutOfOrder = 34,     // there is no packet service
    kRegularEnd = 36,
    kIpv4Only = 50,
    kIpv6Only = 51,
    kAlreadyUp = 236,  // another one has started it; both hold it now
};

// Holds a call only while no client of the data service does: those are told when it begins and
// ends for them.
inline constexpr std::uint32_t kAtParser = 0;

struct Call {
    unsigned link;
    wds_ip_family family;
    std::string apn;
    std::map<std::uint32_t, std::uint32_t> holders;  // by handle: the client's number
};

std::uint32_t new_call_handle();

// Nothing when the call comes up, else why not.
std::optional<std::uint16_t> start_call(std::uint32_t handle, std::uint32_t client,
                                        std::string_view apn, wds_ip_family family);
// Refuses calls of the other IP family from now on. Nothing: of neither.
void give_only(std::optional<wds_ip_family> family);

// Gives the calls that end with it.
std::vector<Call> stop_calls(std::uint32_t handle);

// `code` is what the network tells.
void drop_calls(const std::function<bool(const Call& call)>& which, std::uint16_t code);
void on_call_dropped(std::function<void(const Call& call, std::uint16_t code)> dropped);

const std::vector<Call>& calls();
// The first one that fits; null: there is none.
const Call* find_call(const std::function<bool(const Call& call)>& which);

}  // namespace modem
