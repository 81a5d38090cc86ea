// Packet data: starts and ends calls, and tells their addresses and what has moved.
#include "platform/modem/idl/wds.h"

#include <algorithm>
#include <set>
#include <utility>

#include "platform/modem/data/links.h"
#include "platform/modem/services/bearer.h"
#include "platform/modem/services/calls.h"
#include "platform/modem/services/profiles.h"
#include "platform/modem/services/service.h"
#include "platform/modem/services/wds_profiles.h"

namespace modem {
namespace {

// Starts and stops data calls for clients and reports on them. A start draws one handle, which may
// hold a call for each family, and a call may be held under several handles by several clients.
// The calls and their traffic live outside the class, reached through calls(), find_call and
// link_traffic; each answer is worked out from them anew. The class itself keeps only what scripts
// ordered for the next start and the mark from which throughput is measured. Ends of calls are
// told either after a stop request or through the hook set in the constructor.
constexpr std::uint32_t kMtu = 1500;
constexpr pcx_endpoint kMultiplexer{5, 0};

// Both lengths are the same parameter, so an address of the wrong length does not compile.
template <std::size_t Size>
void put(std::uint8_t (&to)[Size], const std::array<std::uint8_t, Size>& address) {
    std::ranges::copy(address, to);
}

// Links count from 0 and multiplexer ids from 1: link 0 has id 1, and the last link has id kLinks,
// the highest that a bind request may name.
std::uint8_t mux_id(const Call& call) { return static_cast<std::uint8_t>(call.link + 1); }

// Those whose bit is set in `mask`.
template <class Message>
void put_counters(Message& out, const Traffic& traffic, std::uint32_t mask = 0x3C3) {
    // The default 0x3C3 has bits 0, 1 and 6 to 9 set, just the six tested here. A mask of 0x41
    // marks only the packets and bytes sent.
    out.packets_sent_present = mask >> 0 & 1;
    out.packets_received_present = mask >> 1 & 1;
    out.bytes_sent_present = mask >> 6 & 1;
    out.bytes_received_present = mask >> 7 & 1;
    out.sent_dropped_present = mask >> 8 & 1;
    out.received_dropped_present = mask >> 9 & 1;
    // The values are filled in whatever the mask says; the present flags alone tell which of them
    // count.
    out.packets_sent = traffic.packets_sent;
    out.packets_received = traffic.packets_received;
    out.bytes_sent = traffic.bytes_sent;
    out.bytes_received = traffic.bytes_received;
    out.sent_dropped = traffic.sent_dropped;
    out.received_dropped = traffic.received_dropped;
}

// Builds the indication of a call that is up. Family, technology and MTU go with each call;
// addresses depend on the family, and a call without IP carries none and reports no change of
// them.
wds_packet_service_ind connected(const Call& call) {
    wds_packet_service_ind out{};
    out.connection.status = kWdsConnected;
    out.family_present = out.technology_present = out.changed_present = out.mtu_present = 1;
    out.family = call.family;
    out.technology = bearer().rat;
    out.changed = kWdsMtuChanged | kWdsFamilyChanged;
    out.mtu = kMtu;
    // All addresses follow from the number of the link, so the call does not have to store them.
    const Subnet subnet = link_subnet(call.link);
    if (call.family == kWdsIpv4) {
        out.address_present = out.mask_present = out.gateway_present = out.primary_dns_present = 1;
        put(out.address, subnet.module4());
        put(out.mask, Ipv4Address{255, 255, 255, 0});
        put(out.gateway, subnet.ipv4(kGatewayHost));
        put(out.primary_dns, subnet.ipv4(subnet.name_server()));
    } else if (call.family == kWdsIpv6) {
        out.address6_present = out.gateway6_present = out.primary_dns6_present = 1;
        put(out.address6.address, subnet.module6());
        put(out.gateway6.address, subnet.ipv6(kGatewayHost));
        out.address6.prefix = out.gateway6.prefix = kPrefixLength6;
        put(out.primary_dns6, subnet.ipv6(subnet.name_server()));
    }
    if (call.family != kWdsNonIp)
        out.changed |= kWdsAddressChanged | kWdsGatewayChanged | kWdsDnsChanged;
    return out;
}

std::vector<wds_ip_family> families_of(const wds_start_req& in) {
    // Without a family, IPv4 is meant, unless the extended technology names a call without IP.
    if (!in.family_present) {
        const bool non_ip =
            in.extended_technology_present && in.extended_technology == kWdsNonIpTechnology;
        return {non_ip ? kWdsNonIp : kWdsIpv4};
    }
    switch (in.family) {
        case kWdsNonIp:
        case kWdsIpv4:
        case kWdsIpv6:
            return {static_cast<wds_ip_family>(in.family)};
        case kWdsBothFamilies:
            return {kWdsIpv4, kWdsIpv6};
        default:
            // An unknown family gives an empty list, which start() answers as a bad argument.
            return {};
    }
}

// The given one, else that of the profile; empty when the profile does not exist.
std::string apn_of(const wds_start_req& in) {
    // A given name wins even when the request names a profile too.
    if (in.apn_present) return in.apn;
    const std::uint16_t context = in.profile_present ? in.profile : 1;
    const auto profile = profiles().find(static_cast<std::uint8_t>(context));
    // The lookup above saw only the low eight bits, so 257 would find profile 1; the full number
    // is compared here to turn such a context away. The test for the end must come before the
    // profile is used.
    return context > kContexts || profile == profiles().end() ? "" : profile->second.apn;
}

// The constructor registers all handlers, steps and settings by subject; the private methods below
// them do the work that needs more than a few lines.
class Wds : public NamedService {
  public:
    Wds() : NamedService("wds", kWdsService) {
        answer_calls();
        answer_measures();
        answer_profiles();
        add_steps();
        // tell_end is called in two places, here and after a stop request. An end by any other way
        // is told only if it comes through this hook.
        on_call_dropped([this](const Call& call, std::uint16_t code) { tell_end(call, code); });
    }

  private:
    void answer_calls() {
        on(kWdsAbort, [this](Client& client, const wds_abort_req& in) {
            return abort(client, in.transaction) ? kPcxErrorNone : kPcxErrorNothingToAbort;
        });
        on(kWdsStart, [this](Client& client, const wds_start_req& in, wds_start_resp& out) {
            return start(client, in, out);
        });
        on(kWdsStop, [this](const wds_stop_req& in) {
            // Checked first, so that a handle nobody holds gives an error and not an empty
            // success.
            if (find_call([&](const Call& call) { return call.holders.contains(in.handle); }) ==
                nullptr) {
                return kPcxErrorBadArgument;
            }
            for (const Call& call : stop_calls(in.handle)) tell_end(call, kRegularEnd);
            return kPcxErrorNone;
        });
        on(kWdsBindMux, [](const wds_bind_mux_req& in) {
            // The id is only checked, nothing is bound. A request without one is fine.
            const bool known = !in.mux_id_present || in.mux_id <= kLinks;
            return known ? kPcxErrorNone : kPcxErrorBadArgument;
        });
        on(kWdsSetDataTransfer, [](const wds_data_transfer_req& in) {
            constexpr std::uint64_t kMostStatus = 2;
            return in.status <= kMostStatus ? kPcxErrorNone : kPcxErrorBadArgument;
        });
        on(kWdsGetIpv6Addresses, [](Client& client, wds_ipv6_addresses_resp& out) {
            for (const Call& call : held_by(client)) {
                // A client may hold calls of several families; only those with IPv6 add an entry.
                if (call.family != kWdsIpv6) continue;
                out.addresses_present = 1;
                wds_ipv6_address& own = out.addresses[out.addresses_count++];
                put(own.address, link_subnet(call.link).module6());
                own.prefix = kPrefixLength6;
            }
        });
    }

    void answer_measures() {
        on(kWdsGetStatistics,
           [](Client& client, const wds_get_statistics_req& in, wds_get_statistics_resp& out) {
               // One total over all calls of the client, each counted by its link and family. A
               // client without calls gets zeros.
               Traffic sum;
               for (const Call& call : held_by(client)) sum += link_traffic(call.link, call.family);
               put_counters(out, sum, in.mask);
           });
        on(kWdsResetStatistics, [](Client& client) {
            // The counters belong to the link, not to the client, so anyone else who holds the
            // call sees them start again too. throughput() allows for that.
            for (const Call& call : held_by(client)) link_traffic(call.link, call.family) = {};
        });
        // Turns the number into a bit: 1 gives 1, 2 gives 2 and 3 gives 4. It needs a number of at
        // least 1, and bearer() has no other.
        on(kWdsGetCurrentBearer,
           [](wds_current_bearer_resp& out) { out.bearer.rat_mask = 1u << (bearer().rat - 1); });
        on(kWdsGetExtendedBearer, [](wds_extended_bearer_resp& out) {
            const Bearer now = bearer();
            out.bearer_present = 1;
            out.bearer = {.technology = 0, .rat = now.rat, .so_mask = now.so_mask};
        });
        on(kWdsGetLastThroughput, [this](wds_last_throughput_resp& out) {
            out.links_present = 1;
            out.links_count = 1;
            out.links[0] = throughput();
        });
    }

    void answer_profiles() {
        on(kWdsCreateProfile, create_profile);
        on(kWdsModifyProfile, modify_profile);
        on(kWdsListProfiles, list_profiles);
        on(kWdsReadProfile, read_profile);
        on(kWdsGetAttachParameters, attach_parameters);
        on(kWdsCreateByApn, create_by_apn);
        on(kWdsModifyByApn, modify_by_apn);
        on(kWdsDeleteByApn, delete_by_apn);
        on(kWdsReadByApn, read_by_apn);
        on(kWdsListContexts, list_contexts);
    }

    void add_steps() {
        step("call", [this](Words& words) -> Action {
            constexpr std::int64_t kMostCode = 0xFFFF;
            if (words.is("refuse")) {
                // The number is read while the script is parsed and goes into the action by value;
                // only the order itself waits until the action runs.
                return [this, code = words.number(1, kMostCode)] {
                    refuse_next_ = static_cast<std::uint16_t>(code);
                };
            }
            if (words.is("only")) {
                if (words.is("ipv4")) return [] { give_only(kWdsIpv4); };
                if (words.is("ipv6")) return [] { give_only(kWdsIpv6); };
                return nullptr;
            }
            if (words.is("any")) return [] { give_only(std::nullopt); };
            if (words.is("names")) return [this] { tells_names_first_ = true; };
            if (!words.is("drop")) return nullptr;
            const auto link = static_cast<unsigned>(words.number(0, kLinks - 1));
            const auto code = static_cast<std::uint16_t>(words.number(1, kMostCode));
            // Takes down every call on the link, whatever its family and whoever holds it.
            return [=] { drop_calls([=](const Call& call) { return call.link == link; }, code); };
        });
        step("forward", [](Words& words) -> Action {
            Forward forward;
            // One of the two words must stand there: without "udp" it has to be "tcp", or there is
            // no action.
            forward.udp = words.is("udp");
            if (!forward.udp && !words.is("tcp")) return nullptr;
            // The host's port comes first here, whereas the "port" setting below reads it second
            // and also allows it to be 0.
            forward.host = static_cast<std::uint16_t>(words.number(1, 0xFFFF));
            forward.module = static_cast<std::uint16_t>(words.number(1, 0xFFFF));
            return [=] { link_forward(forward); };
        });
        setting("port", [](Words& words) -> Action {
            const bool is_udp = words.is("udp");
            if (!is_udp && !words.is("tcp")) return nullptr;
            const auto port = static_cast<std::uint16_t>(words.number(1, 0xFFFF));
            const auto host_port = static_cast<std::uint16_t>(words.number(0, 0xFFFF));
            return [=] { link_gateway_port(is_udp, port, host_port); };
        });
        setting("dns", [](Words& words) -> Action {
            return [port = words.number(0, 0xFFFF)] {
                link_name_server(static_cast<std::uint16_t>(port));
            };
        });
    }

    // Tries each family under one handle and succeeds if at least one call comes up. With both
    // families, IPv4 up and IPv6 refused is a success, and the reason of the refusal is not told.
    // If nothing comes up, the answer is an error with the last reason.
    pcx_service_error start(Client& client, const wds_start_req& in, wds_start_resp& out) {
        constexpr std::uint8_t kAuthentications = 4;
        const auto families = families_of(in);
        if (families.empty() ||
            (in.authentication_present && in.authentication >= kAuthentications)) {
            return kPcxErrorBadArgument;
        }
        const std::string apn = apn_of(in);
        const std::uint32_t handle = new_call_handle();
        // Taken and cleared at once, so a script's refusal meets one start only and covers all its
        // families. A start with bad arguments has left before this and does not use it up.
        std::optional<std::uint16_t> refused = std::exchange(refuse_next_, std::nullopt);
        bool up = false;
        if (!refused) {
            for (const wds_ip_family family : families) {
                const auto code = start_call(handle, client.number(), apn, family);
                if (code) refused = code;
                // A call that is already up counts as refused, but this handle holds it from now
                // on, so the client is still told of it. Such a start may return an error together
                // with a handle.
                if (code && code != kAlreadyUp) continue;
                up = up || !code;
                const Call* fresh = find_call([=](const Call& call) {
                    return call.family == family && call.holders.contains(handle);
                });
                tell_start(client, *fresh);
            }
        }

        // Looked up by handle after the loop, so that it covers new calls and those that were
        // already up. It is null when every family was refused.
        const Call* held =
            find_call([=](const Call& call) { return call.holders.contains(handle); });
        if (held != nullptr) {
            out.handle_present = out.mux_id_present = out.endpoint_present = 1;
            out.handle = handle;
            out.mux_id = mux_id(*held);
            out.endpoint = kMultiplexer;
        }
        if (up) return kPcxErrorNone;
        out.reason_present = 1;
        // There is a reason whenever this line is reached: the script gave one, or each family
        // tried left its code, and the list of families is not empty.
        out.reason = {kNetworkReason, *refused};
        return kPcxErrorCallRefused;
    }

    void tell_start(Client& client, const Call& call) {
        wds_packet_service_ind status = connected(call);
        // The indication first carries only the change of name servers. If a script asked for it,
        // that is sent on its own, once; then the full set of changes is put back and sent.
        const std::uint32_t all = std::exchange(status.changed, kWdsDnsChanged);
        if (std::exchange(tells_names_first_, false)) indicate(client, kWdsPacketService, status);
        status.changed = all;
        indicate(client, kWdsPacketService, status);
    }

    // A start is answered at once, unless a script makes the answer late.
    bool abort(const Client& client, std::uint16_t transaction) {
        // Succeeds only while the answer to that start is still held back; otherwise there is
        // nothing to abort.
        const auto answer = take_back(client, kWdsStart, transaction);
        if (!answer) return false;
        wds_start_resp started;
        // The decoder takes the elements alone, so the header is skipped.
        const auto elements = std::span(*answer).subspan(pcx_header::kSize);
        const std::int32_t decoded =
            pcx_idl_message_decode(kWdsService, kPcxResponse, kWdsStart, elements.data(),
                                   elements.size(), &started, sizeof started);
        // The calls may be up already, and the client will not learn their handle, so they are
        // stopped here. A start that was refused without a handle leaves nothing to stop.
        if (decoded == kPcxOk && started.handle_present) stop_calls(started.handle);
        return true;
    }

    // Gives copies, so the caller may stop calls, and thereby change calls(), while it goes
    // through the result. A call that the client holds under two handles appears once.
    static std::vector<Call> held_by(const Client& client) {
        std::vector<Call> held;
        std::ranges::copy_if(calls(), std::back_inserter(held), [&](const Call& call) {
            return std::ranges::any_of(
                call.holders, [&](const auto& holder) { return holder.second == client.number(); });
        });
        return held;
    }

    // To every client that held it.
    void tell_end(const Call& call, std::uint16_t code) {
        wds_event_report_ind totals{};
        put_counters(totals, link_traffic(call.link, call.family));
        wds_packet_service_ind status{};
        status.connection.status = kWdsDisconnected;
        status.reason_present = status.family_present = 1;
        status.reason = {kNetworkReason, code};
        status.family = call.family;

        // Holders map a handle to a client's number. The set drops repeats, so a client with two
        // handles on the call is told once.
        std::set<std::uint32_t> numbers;
        for (const auto& [handle, number] : call.holders) numbers.insert(number);
        for (const std::uint32_t number : numbers) {
            const auto client = clients().find(number);
            // A holder may no longer be among the clients; the others must still be told.
            if (client == clients().end()) continue;
            // The final counters go first, then the end of the call.
            indicate(*client->second, kWdsEventReport, totals);
            indicate(*client->second, kWdsPacketService, status);
        }
    }

    // Since somebody asked last, over all links.
    wds_throughput throughput() {
        Traffic sum;
        for (const Call& call : calls()) sum += link_traffic(call.link, call.family);
        const std::uint64_t now = hw::clock_now();
        // At least 1, so that two questions within the same millisecond do not divide by zero. The
        // first question measures from clock value 0.
        const std::uint64_t ms =
            std::max<std::uint64_t>((now - asked_at_) / Timer::kCountsPerMs, 1);
        const auto rate = [=](std::uint64_t bytes, std::uint64_t before) {
            // A sum below the last one cannot give a difference: with 5000 before and 1200 now,
            // 1200 is taken as moved.
            const std::uint64_t moved = bytes < before ? bytes : bytes - before;  // cleared since
            // Bits per millisecond are kilobits per second: 125000 bytes in 1000 ms give 1000.
            return static_cast<std::uint32_t>(moved * 8 / ms);
        };
        const wds_throughput found{kMultiplexer, rate(sum.bytes_sent, moved_.bytes_sent),
                                   rate(sum.bytes_received, moved_.bytes_received)};
        // There is one mark for all clients, so a question from one shortens the span that the
        // next one is told about.
        asked_at_ = now;
        moved_ = sum;
        return found;
    }

    void client_gone(Client& client) override {
        for (const Call& call : held_by(client)) {
            for (const auto& [handle, number] : call.holders) {
                // Only this client's handles are given up; those of other clients on the same call
                // are left alone.
                if (number == client.number()) stop_calls(handle);
            }
        }
    }

    // Looks at the state and not at the kind of change: whatever was announced, all calls go once
    // there is no packet service.
    void changed(Change) override {
        if (!has_packet_service()) drop_calls([](const Call&) { return true; }, kRegularEnd);
    }

    // Empty unless a script has ordered a refusal; the next valid start takes it.
    std::optional<std::uint16_t> refuse_next_;
    bool tells_names_first_ = false;  // of the next call
    std::uint64_t asked_at_ = 0;
    Traffic moved_;
};

}  // namespace

Bearer bearer() {
    // So that a bearer of its generation is told, not an unknown one.
    constexpr std::uint64_t kGprs = 0x80;
    // Each case gives a technology number of at least 1, which the bit mask of the current bearer
    // relies on. Whatever is neither GSM nor WCDMA is told as 3.
    switch (state().technology) {
        case Technology::kGsm:
            return {2, kGprs};
        case Technology::kWcdma:
            return {1, 0};
        default:
            return {3, 0};
    }
}

NamedService& wds_service() {
    static Wds& service = *new Wds;
    return service;
}

}  // namespace modem
