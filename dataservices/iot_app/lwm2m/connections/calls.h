// What the files of this folder share about data calls.
#pragma once

#include <cstdint>
#include <initializer_list>
#include <optional>

#include "dataservices/iot_app/iot_dss/iot_dss.h"
#include "dataservices/iot_app/lwm2m/connections/connections.h"
#include "dataservices/iot_app/lwm2m/engine/servers.h"
#include "dataservices/iot_app/lwm2m/objects/objects.h"

namespace lwm2m_client {

// One of an entry's two calls: IPv6, or IPv4, which also stands for that without IP. Only the
// client's thread makes and frees entries, so they outlast its waits.
class Leg {
  public:
    Leg(apn_cfg* entry, Family version) : entry_(*entry), is_ipv6_(version == kIpv6) {}

    apn_cfg& entry() const { return entry_; }
    bool is_ipv6() const { return is_ipv6_; }
    bool is_primary() const { return entry_.apn_class == kPrimaryApnClass; }
    bool is_dual() const { return entry_.transport_family == kDualIp; }
    bool is_spare() const;  // the other one is up: nobody waits for this one
    Leg other() const { return {&entry_, is_ipv6_ ? kIpv4 : kIpv6}; }
    Family family() const {
        return is_ipv6_ ? kIpv6 : entry_.transport_family == kNonIp ? kNonIp : kIpv4;
    }

    iot_dss_call*& call() const { return is_ipv6_ ? entry_.ipv6_call : entry_.ipv4_call; }
    iot_dss_call*& retiring_call() const {
        return is_ipv6_ ? entry_.retiring_ipv6_call : entry_.retiring_ipv4_call;
    }
    CallState& state() const { return is_ipv6_ ? entry_.ipv6_state : entry_.ipv4_state; }

    [[nodiscard]] bool register_call() const;
    void tell_profile(ApnEvent event) const;
    void attempt() const;
    // When this one is up again, or a server has no address of it, the network may also offer the
    // other one, whose retries are used up.
    void revive_other() const;

    enum class Outcome { kConnected, kFailed, kExhausted, kAttached, kCalledOff };
    // What the state tells, if it does. A failed call's is idle again; that of one that is
    // connected stays for its handling.
    std::optional<Outcome> take_outcome() const;
    // After a failure. A server that has linked an APN which the network refuses to this subscriber
    // could not take that back: the factory's has its turn, with the next step.
    bool leaves_profile() const;

    std::uint32_t connected_bit() const;
    std::uint32_t failed_bit() const;

  private:
    std::optional<dss_end_reason> end_reason() const;

    apn_cfg& entry_;
    const bool is_ipv6_;
};

// The next news of these primary calls; one that has ended has none. When the client is called off,
// the bits of that stay for the main loop.
struct News {
    Leg leg;
    Leg::Outcome outcome;
};
News await(std::initializer_list<Leg> legs);
// Until it is up, or the other one of a dual call: each is asked for by its own retries, whatever
// the network says to a refusal. False when none has any left.
bool outlast_refusals(const Leg& leg);

void end_connecting();               // what is under way is given up when it comes to its end
void end_call(iot_dss_call*& call);  // stops, releases and forgets it; null is ignored
void free_apn(apn_cfg* entry);       // an active one that is in no list, with its calls
void free_active_apns(lwm2m_context* context);
void rename_apn(lwm2m_context* context, apn_cfg& entry, const char* name);  // in the table too
// A connection does not outlive its call, even if the next call has the same address.
void forget_address(lwm2m_context* context, const Leg& leg);

}  // namespace lwm2m_client
