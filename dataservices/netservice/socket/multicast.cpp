// The multicast options of both families. Their record exists only while it says something.
#include <algorithm>
#include <utility>

#include "core/services/msg/msg.h"
#include "dataservices/netservice/socket/layer.h"

namespace sock {
namespace {

using Options = net_multicast_options;

constexpr std::int32_t kDefaultHops = -1;

net_if* if_multicast(net_if* iface) {
    return iface != nullptr && (iface->flags & net::kIfMulticast) != 0 ? iface : nullptr;
}

net_if* first_multicast_interface() {
    const auto all = net::interfaces();
    const auto found = std::ranges::find_if(all, if_multicast);
    return found != all.end() ? *found : nullptr;
}

// 0 is the first that does multicast.
net_if* by_address(ip_addr address) {
    return address == 0 ? first_multicast_interface()
                        : if_multicast(net_if_find_by_address(address));
}

net_if* by_index(std::uint32_t index) {
    if (index > net::kMostInterfaces) return nullptr;
    return index == 0 ? first_multicast_interface() : if_multicast(net_if_get_by_index(index - 1));
}

struct Membership {
    Address group;
    net_if* iface;
    bool any_interface;

    static Membership read4(ByteReader in) {
        const Address group = Address::v4(in.le32());
        const ip_addr address = in.le32();
        return {group, by_address(address), address == 0};
    }
    static Membership read6(ByteReader in) {
        const Address group = Address::v6(net::read_ip6(in));
        const std::uint32_t index = in.le32();
        return {group, by_index(index), index == 0};
    }
    bool is_of_group(const ip_mcast_group* record) const {
        return group.family == kInet ? record->address == group.four()
                                     : record->address6 == group.six();
    }
};

int join(Options& options, const Membership& wanted) {
    if (!wanted.group.multicast()) return kInvalid;
    if (wanted.iface == nullptr) return kAddressNotAvailable;
    for (const ip_mcast_group* record : std::span(options.groups, options.count)) {
        if (record->iface == wanted.iface && wanted.is_of_group(record)) return kAddressInUse;
    }
    if (options.count == kMostMemberships) return kTooManyReferences;

    const ip_addr four = wanted.group.four();
    ip_mcast_group* record = wanted.group.family == kInet
                                 ? ip_mcast_join(&four, wanted.iface)
                                 : ip6_mcast_join(wanted.group.six(), wanted.iface);
    if (record == nullptr) return kNoBuffers;
    options.groups[options.count++] = record;
    return 0;
}

void leave(ip_mcast_group* record) {
    record->address != 0 ? ip_mcast_leave(record) : ip6_mcast_leave(record);
}

int drop(Options& options, const Membership& wanted) {
    if (!wanted.group.multicast()) return kInvalid;
    for (ip_mcast_group*& record : std::span(options.groups, options.count)) {
        if (!wanted.is_of_group(record)) continue;
        if (!wanted.any_interface && record->iface != wanted.iface) continue;
        leave(std::exchange(record, options.groups[--options.count]));
        return 0;
    }
    return kAddressNotAvailable;
}

int set_interface(Options& options, std::uint32_t given, net_if* (*find)(std::uint32_t)) {
    net_if* iface = given != 0 ? find(given) : nullptr;
    if (given != 0 && iface == nullptr) return kAddressNotAvailable;
    options.iface = iface;
    return 0;
}

int set_byte(std::uint8_t& field, std::uint32_t value, std::uint32_t most) {
    if (value > most) return kInvalid;
    field = value;
    return 0;
}

int change(Options& options, int name, ByteReader value) {
    switch (name) {
        case kMulticastInterface:
            return set_interface(options, value.le32(), by_address);
        case kMulticastInterface6:
            return set_interface(options, value.le32(), by_index);
        case kMulticastTtl:
            return set_byte(options.ttl, value.u8(), UINT8_MAX);
        case kMulticastHops6: {
            const std::int32_t hops = value.le32();
            return set_byte(options.ttl, hops == kDefaultHops ? 1 : hops, UINT8_MAX);
        }
        case kMulticastLoop:
            return set_byte(options.loop, value.u8(), 1);
        case kMulticastLoop6:
            return set_byte(options.loop, value.le32(), 1);
        case kAddMembership:
            MSG(kMsgLow, "IP_ADD_MEMBERSHIP");
            return join(options, Membership::read4(value));
        case kJoinGroup6:
            MSG(kMsgLow, "IPV6_JOIN_GROUP");
            return join(options, Membership::read6(value));
        case kDropMembership:
            MSG(kMsgLow, "IP_DROP_MEMBERSHIP");
            return drop(options, Membership::read4(value));
        default:
            MSG(kMsgLow, "IPV6_LEAVE_GROUP");
            return drop(options, Membership::read6(value));
    }
}

}  // namespace

bool is_multicast_option(int name) {
    return (name >= kMulticastInterface && name <= kDropMembership) ||
           (name >= kMulticastInterface6 && name <= kLeaveGroup6);
}

int set_multicast_option(net_sock* so, int name, ByteReader value) {
    if (so->so_mopts == nullptr) so->so_mopts = make_record<Options>();
    if (so->so_mopts == nullptr) return kNoBuffers;
    Options& options = *so->so_mopts;
    const int error = change(options, name, value);
    if (options.iface == nullptr && options.ttl == 1 && options.loop == 1 && options.count == 0) {
        free_multicast_options(so);
    }
    return error;
}

std::optional<std::uint32_t> get_multicast_option(const net_sock* so, int name) {
    const ip_moptions defaults;
    const ip_moptions& options = so->so_mopts != nullptr ? *so->so_mopts : defaults;
    switch (name) {
        case kMulticastInterface:
            return options.iface != nullptr ? options.iface->address : 0;
        case kMulticastInterface6:
            return options.iface != nullptr ? options.iface->mib.ifIndex : 0;
        case kMulticastTtl:
        case kMulticastHops6:
            return options.ttl;
        case kMulticastLoop:
        case kMulticastLoop6:
            return options.loop;
        default:
            return std::nullopt;
    }
}

void free_multicast_options(net_sock* so) {
    Options* options = std::exchange(so->so_mopts, nullptr);
    if (options == nullptr) return;
    std::ranges::for_each(std::span(options->groups, options->count), leave);
    net_free(options);
}

}  // namespace sock
