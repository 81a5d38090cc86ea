// What a client may ask of a call that is up, and send through it.
#include <algorithm>
#include <cstdio>

#include "dataservices/netmgr/calls/state.h"

using namespace netmgr;

namespace {

// `work` answers whether it has succeeded.
template <class Work>
int with_link(dss_handle value, Work work) {
    // `handle.link` is followed only after `is_connected` has agreed. Each failure becomes -1, so
    // work with an answer of its own, such as `netmgr_service_nipd_send`, goes through
    // `with_handle` directly.
    return with_handle(value, [&](const netmgr_hndl& handle) {
        return is_connected(handle) && work(*handle.link) ? 0 : -1;
    });
}

// Takes the first family in the order of `kFamilies` that is up. At least one must be: otherwise
// the search ends behind the array and that end would be read. The callers have this from
// `with_link`.
const pcx::Client& client_of(const netmgr_link_info& link) {
    return link.calls[*std::ranges::find_if(kFamilies, [&](Family f) { return link.is_up(f); })]
        .wds;
}

// A family can be up before its address is valid, so both are asked.
bool has_address(const netmgr_link_info& link, Family family) {
    return link.is_up(family) && link.calls[family].addresses.interface.valid;
}

// `kVersions` and `kFamilies` run in parallel, so the place of a version in one gives the family
// in the other. An unknown version gives null, which callers test before they use it.
const Family* family_of_version(unsigned version) {
    const auto found = std::ranges::find(kVersions, version);
    return found == std::end(kVersions) ? nullptr : &kFamilies[found - kVersions];
}

bool copy_name(const char* name, char* buffer, int length) {
    if (buffer == nullptr || length <= 0) return false;
    // Cuts a name that is too long and still succeeds: a buffer of 4 takes three characters and
    // the zero.
    std::snprintf(buffer, length, "%s", name);
    return true;
}

// An MTU of 0 stands for none, and `*out` is then left as it was.
bool give_mtu(std::uint32_t mtu, std::uint32_t* out) {
    if (mtu == 0) MSG(kMsgError, "Net manager data call mtu stored is invalid");
    if (mtu == 0 || out == nullptr) return false;
    *out = mtu;
    return true;
}

std::uint32_t mtu_of(const netmgr_link_info& link, Family family) {
    return link.is_up(family) ? link.calls[family].mtu : 0;
}

// Looks the link up for each family, since `ask` gives the lock up.
template <class Ask>
int ask_filter_clients(dss_handle handle, Ask ask) {
    // Stops at the first family that fails: the next one is not asked, and what an earlier one has
    // accepted stays. A family that is down counts as done, while a non-IP link fails at once.
    const bool is_done = std::ranges::all_of(kIpFamilies, [&](Family family) {
        return with_link(handle, [&](netmgr_link_info& link) {
                   return !link.non_ip && (!link.is_up(family) || ask(link, link.calls[family]));
               }) == 0;
    });
    return is_done ? 0 : -1;
}

}  // namespace

int netmgr_service_get_call_end_reason(dss_handle value, netmgr_reason_request* request) {
    // Goes through `with_handle` since the reason is wanted above all when the call is down, where
    // `with_link` would refuse.
    return with_handle(value, [=](const netmgr_hndl& handle) {
        if (request == nullptr || request->family >= handle.reasons.size()) return -1;
        is_attached(handle);
        // A non-IP handle has one reason, whichever family the client names, though the index must
        // still be in range.
        request->reason = handle.reasons[handle.is_non_ip() ? +kNonIp : request->family];
        return 0;
    });
}

int netmgr_service_get_current_data_bearer_tech(dss_handle handle, std::uint32_t* out) {
    return with_link(handle, [=](const netmgr_link_info& link) {
        if (out == nullptr) return false;
        // `client_of` picks the client while the link is still held; afterwards only `asking` is
        // used, as the link may go during the wait.
        const Asking asking(link, client_of(link));
        return query_bearer(asking.link, asking.client, out);
    });
}

int netmgr_service_get_call_tech(dss_handle handle, std::uint8_t* out) {
    return with_link(handle, [=](const netmgr_link_info& link) {
        if (out == nullptr) return false;
        // The client's field has eight bits. Without this check 0x101 would be cut to 1 and pass
        // for another technology.
        if (link.technology > UINT8_MAX) {
            MSG(kMsgError, "Unknown data call technology[0x%x] on link id[%d]", link.technology,
                link.id);
            return false;
        }
        *out = link.technology;
        return true;
    });
}

int netmgr_service_get_device_name(dss_handle handle, char* buffer, int length) {
    return with_link(handle, [=](const netmgr_link_info& link) {
        return copy_name(link.device_name(), buffer, length);
    });
}

int netmgr_service_get_pcx_port_name(dss_handle handle, char* buffer, int length) {
    return with_link(handle, [=](const netmgr_link_info& link) {
        return copy_name(link.device_name(), buffer, length);
    });
}

int netmgr_service_get_ip_addr_count(dss_handle handle, std::uint32_t* out) {
    return with_link(handle, [=](const netmgr_link_info& link) {
        // Each test adds 0 or 1, so a dual-stack call with both addresses gives 2. A count of 0 is
        // a success too.
        if (out != nullptr) *out = has_address(link, kIpv4) + has_address(link, kIpv6);
        return out != nullptr;
    });
}

int netmgr_service_get_ip_addr(dss_handle handle, netmgr_addr_info* records, int count) {
    return with_link(handle, [=](const netmgr_link_info& link) {
        if (records == nullptr || count <= 0) return false;
        // Clears all the records first, so those beyond the copied ones read as invalid. With room
        // for one and two addresses at hand, the first in `kIpFamilies` is given and the call
        // succeeds.
        std::fill_n(records, count, netmgr_addr_info{});
        int copied = 0;
        for (const Family family : kIpFamilies) {
            if (copied == count || !has_address(link, family)) continue;
            records[copied++] = link.calls[family].addresses;
        }
        return copied != 0;
    });
}

int netmgr_service_get_ip_addr_per_family(dss_handle handle, netmgr_addr_info* record,
                                          unsigned version) {
    return with_link(handle, [=](const netmgr_link_info& link) {
        if (record == nullptr) return false;
        const Family* family = family_of_version(version);
        // An unknown version or a family without an address fails but still clears the record, so
        // no old address is left in it. When the call is not up, this is not reached and the
        // record stays untouched.
        const bool known = family != nullptr && has_address(link, *family);
        *record = known ? link.calls[*family].addresses : netmgr_addr_info{};
        return known;
    });
}

int netmgr_service_get_link_mtu(dss_handle handle, std::uint32_t* out) {
    return with_link(handle, [=](const netmgr_link_info& link) {
        // Families that are down count as 0 and drop out. With 1500 for IPv4 and 1400 for IPv6 the
        // answer is 1500; a client that needs the lower one asks per family.
        return give_mtu(std::max({mtu_of(link, kIpv4), mtu_of(link, kIpv6), mtu_of(link, kNonIp)}),
                        out);
    });
}

int netmgr_service_get_link_mtu_per_family(dss_handle handle, unsigned version,
                                           std::uint32_t* out) {
    return with_link(handle, [=](const netmgr_link_info& link) {
        const Family* family = family_of_version(version);
        return family != nullptr && give_mtu(mtu_of(link, *family), out);
    });
}

int netmgr_service_add_mo_exception_ipdata_filters(dss_handle handle,
                                                   const dss_add_filters* request,
                                                   dss_added_filters* response) {
    // Runs once for each family that is up, with the same `response`, so after a dual-stack call
    // the record holds the answer for the last family asked.
    return ask_filter_clients(handle, [=](netmgr_link_info& link, Call& call) {
        return request != nullptr && response != nullptr &&
               add_filters(link, call, *request, response);
    });
}

int netmgr_service_remove_mo_exception_ipdata_filters(dss_handle handle,
                                                      const dss_remove_filters* request) {
    return ask_filter_clients(handle, [=](netmgr_link_info& link, Call& call) {
        return request != nullptr && remove_filters(link, call, *request);
    });
}

int netmgr_service_set_data_transfer_status(dss_handle handle, unsigned status) {
    return with_link(handle, [=](const netmgr_link_info& link) {
        // The status goes out once, through the client of the first family that is up, and its
        // value is passed on unchecked.
        const Asking asking(link, client_of(link));
        return send_transfer_status(asking.link, asking.client, status);
    });
}

int netmgr_service_nipd_send(dss_handle value, const void* data, std::uint32_t length,
                             unsigned exception) {
    // Not through `with_link`, which would turn -2 for a suspended flow into -1.
    return with_handle(value, [=](const netmgr_hndl& handle) {
        if (data == nullptr || !is_connected(handle)) return -1;
        const netmgr_link_info& link = *handle.link;
        const std::uint32_t mtu = mtu_of(link, kNonIp);
        // A non-IP family that is down has an MTU of 0 and is refused here as well. `send_uplink`
        // relies on this bound when it copies the data.
        if (mtu == 0 || length > mtu) {
            MSG(kMsgError,
                "Net manager non-ip payload data size (%d) is greater than the allowed MTU "
                "size(%d) "
                "for link id[%d]",
                length, mtu, link.id);
            return -1;
        }
        const Asking asking(link, link.nipd);
        // Only `kDssNonIpException` marks the data as an exception; any other value,
        // `kDssIpException` included, sends it as ordinary data.
        return send_uplink(asking.link, asking.client,
                           {static_cast<const std::uint8_t*>(data), length},
                           exception == kDssNonIpException);
    });
}
