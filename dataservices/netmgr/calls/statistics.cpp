// What is kept by APN: packet counts, as the modem has only those of the calls that are up, and
// whose call comes first.
#include <algorithm>
#include <cstring>

#include "dataservices/netmgr/calls/state.h"

using namespace netmgr;

struct netmgr_apn_stats {
    netmgr_apn_stats* next;
    int link;
    char apn[sizeof wds_start_req::apn];
    // By family: of the calls that have ended, and what was last told of all.
    std::array<dss_statistics, 3> saved, told;
    // The call's number, alike for all its names, and that of the call which comes before it, or 0.
    // Both are kept over an outage, so that the same call comes first again.
    std::uint32_t call, ahead;
};

namespace {

netmgr_apn_stats* entries;
std::uint32_t last_call;

template <typename Matches>
netmgr_apn_stats* find_entry(Matches matches) {
    netmgr_apn_stats* entry = entries;
    while (entry != nullptr && !matches(entry)) entry = entry->next;
    return entry;
}

netmgr_apn_stats* entry_on(int link) {
    return find_entry([=](const netmgr_apn_stats* one) { return one->link == link; });
}

template <typename Change>
void for_each_on(int link, Change change) {
    for (netmgr_apn_stats* entry = entries; entry != nullptr; entry = entry->next) {
        if (entry->link == link) change(*entry);
    }
}

// Where the APN's entry hangs, or would.
netmgr_apn_stats*& entry_of(const char* apn) {
    netmgr_apn_stats** at = &entries;
    while (*at != nullptr && std::strcmp((*at)->apn, apn) != 0) at = &(*at)->next;
    return *at;
}

template <typename Change>
void change_each(dss_statistics& sum, const dss_statistics& by, Change change) {
    change(sum.packets_sent, by.packets_sent);
    change(sum.packets_received, by.packets_received);
    change(sum.bytes_sent, by.bytes_sent);
    change(sum.bytes_received, by.bytes_received);
    change(sum.sent_dropped, by.sent_dropped);
    change(sum.received_dropped, by.received_dropped);
}

void add(dss_statistics& sum, const dss_statistics& more) {
    change_each(sum, more, [](auto& count, auto further) { count += further; });
}

// A count may be less than before: a call whose totals got lost is missing.
void subtract(dss_statistics& sum, const dss_statistics& before) {
    change_each(sum, before, [](auto& count, auto earlier) {
        if (count >= earlier) count -= earlier;
    });
}

// A handle that was never started counts the families that it would start.
bool counts(const netmgr_hndl& handle, Family family) {
    if (handle.preference != 0) return handle.covers(family);
    if (handle.is_non_ip()) return family == kNonIp;
    if (!handle.start.family_present) return family == kIpv4;
    return family != kNonIp &&
           (handle.start.family == kWdsBothFamilies || handle.start.family == kVersions[family]);
}

// The link object through which the modem is asked: the handle's own while it is up, else one that
// uses its APN.
const netmgr_link_info* live_call(const netmgr_hndl& handle, Family family) {
    if (handle.link != nullptr && handle.link->is_up(family)) return handle.link;
    const netmgr_apn_stats* entry = entry_of(handle.apn());
    if (entry == nullptr) return nullptr;
    for (const netmgr_link_info* link : links()) {
        if (link->id == entry->link && link->is_up(family)) return link;
    }
    return nullptr;
}

// What all have moved who use the handle's APN. It is looked up for each family, since the lock is
// given up while the modem is asked. 0 or -1.
int count(dss_handle value, dss_statistics* out) {
    dss_statistics sum{};
    for (const Family family : kFamilies) {
        const int result = with_handle(value, [&](const netmgr_hndl& handle) {
            if (!counts(handle, family)) return 0;
            netmgr_apn_stats* const entry = entry_of(handle.apn());  // it stays for good
            dss_statistics all = entry != nullptr ? entry->saved[family] : dss_statistics{};
            if (const netmgr_link_info* link = live_call(handle, family)) {
                dss_statistics live{};
                const Asking asking(*link, link->calls[family].wds);
                if (!query_statistics(asking.link, asking.client, &live)) return -1;
                add(all, live);
            }
            if (entry != nullptr) entry->told[family] = all;
            add(sum, all);
            return 0;
        });
        if (result != 0) return result;
    }
    *out = sum;
    return 0;
}

}  // namespace

void netmgr::note_link_of_apn(const char* apn, int link) {
    if (!has_users(link)) note_link_gone(link);
    const netmgr_apn_stats* known = entry_on(link);
    netmgr_apn_stats*& entry = entry_of(apn);
    if (entry == nullptr) {
        entry = make<netmgr_apn_stats>();
        if (entry == nullptr) return;
        std::strcpy(entry->apn, apn);
        MSG_TEXT(kMsgHigh, "Add entry for APN name [%s], Link Id [%d]", apn, link);
    }
    entry->link = link;
    if (known != nullptr) entry->call = known->call, entry->ahead = known->ahead;
    if (entry->call == 0) entry->call = ++last_call;
}

void netmgr::note_link_gone(int link) {
    for_each_on(link, [](auto& entry) { entry.link = kNoLink; });
}

int netmgr::order_calls(int link) {
    const auto is_up = [=](const netmgr_apn_stats* entry) {
        return entry->link == link || std::ranges::any_of(links(), [=](const auto* one) {
                   return one->id == entry->link && (one->is_up(kIpv4) || one->is_up(kIpv6));
               });
    };
    netmgr_apn_stats* first = nullptr;
    for (netmgr_apn_stats* entry = entries; entry != nullptr; entry = entry->next) {
        if (is_up(entry) && (first == nullptr || entry->link < first->link)) first = entry;
    }
    if (first == nullptr) return link;  // there was no memory for its entry
    // Not for ever: after several outages each may be behind another.
    for (int i = 1; i < kLinks; ++i) {
        netmgr_apn_stats* ahead = find_entry(
            [&](const netmgr_apn_stats* one) { return one->call == first->ahead && is_up(one); });
        if (ahead != nullptr) first = ahead;
    }
    for (netmgr_apn_stats* entry = entries; entry != nullptr; entry = entry->next) {
        const bool is_behind = is_up(entry) && entry->link != first->link;
        if (is_behind && entry->ahead == 0) entry->ahead = first->call;
    }
    return first->link;
}

void netmgr::give_up_first_place(int link) {
    const netmgr_apn_stats* known = entry_on(link);
    const std::uint32_t call = known != nullptr ? known->call : 0;
    for (netmgr_apn_stats* entry = entries; entry != nullptr; entry = entry->next) {
        if (entry->ahead == call) entry->ahead = 0;
        if (entry->call == call) entry->call = 0;  // its names may part
    }
}

void netmgr::save_statistics(const netmgr_link_info& link, Family family,
                             const dss_statistics& counts) {
    for_each_on(link.id, [&](auto& entry) { add(entry.saved[family], counts); });
}

void netmgr::save_told_statistics(const netmgr_link_info& link, Family family) {
    for_each_on(link.id, [=](auto& entry) {
        change_each(entry.saved[family], entry.told[family],
                    [](auto& count, auto told) { count = std::max(count, told); });
    });
}

int netmgr_service_get_pkt_stats(dss_handle value, dss_statistics* out) {
    if (out == nullptr || count(value, out) != 0) return -1;
    return with_handle(value, [=](const netmgr_hndl& handle) {
        subtract(*out, handle.at_reset);
        return 0;
    });
}

// The counts are those of everybody who uses the APN, so only this handle begins anew.
int netmgr_service_reset_pkt_stats(dss_handle value) {
    dss_statistics now{};
    if (count(value, &now) != 0) return -1;
    return with_handle(value, [&](netmgr_hndl& handle) {
        if (!is_connected(handle)) return -1;
        handle.at_reset = now;
        return 0;
    });
}
