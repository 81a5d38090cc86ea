// Packet counts. The modem has those of the calls that are up; those of earlier ones are kept here,
// by APN.
#include <cstring>

#include "dataservices/netmgr/calls/state.h"

using namespace netmgr;

struct netmgr_apn_stats {
    netmgr_apn_stats* next;
    int link;
    char apn[sizeof wds_start_req::apn];
    std::array<dss_statistics, 3> saved;  // by family
};

namespace {

netmgr_apn_stats* entries;

// Where the APN's entry hangs, or would.
netmgr_apn_stats*& entry_of(const char* apn) {
    netmgr_apn_stats** at = &entries;
    while (*at != nullptr && std::strcmp((*at)->apn, apn) != 0) at = &(*at)->next;
    return *at;
}

void add(dss_statistics& sum, const dss_statistics& more) {
    sum.packets_sent += more.packets_sent;
    sum.packets_received += more.packets_received;
    sum.bytes_sent += more.bytes_sent;
    sum.bytes_received += more.bytes_received;
    sum.sent_dropped += more.sent_dropped;
    sum.received_dropped += more.received_dropped;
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
    const netmgr_apn_stats* entry = entry_of(handle.start.apn);
    if (entry == nullptr) return nullptr;
    for (const netmgr_link_info* link : links()) {
        if (link->id == entry->link && link->is_up(family)) return link;
    }
    return nullptr;
}

// Looks the handle up for each, since `work` may give the lock up. 0, or the first failure.
template <class Work>
int for_each_family(dss_handle value, Work work) {
    for (const Family family : kFamilies) {
        const int result =
            with_handle(value, [&](const netmgr_hndl& handle) { return work(handle, family); });
        if (result != 0) return result;
    }
    return 0;
}

}  // namespace

void netmgr::note_link_of_apn(const char* apn, int link) {
    note_link_gone(link);
    netmgr_apn_stats*& entry = entry_of(apn);
    if (entry == nullptr) {
        entry = make<netmgr_apn_stats>();
        if (entry == nullptr) return;
        std::strcpy(entry->apn, apn);
        MSG_TEXT(kMsgHigh, "Add entry for APN name [%s], Link Id [%d]", apn, link);
    }
    entry->link = link;
}

void netmgr::note_link_gone(int link) {
    for (netmgr_apn_stats* entry = entries; entry != nullptr; entry = entry->next) {
        if (entry->link == link) entry->link = kNoLink;
    }
}

void netmgr::save_statistics(const netmgr_link_info& link, Family family,
                             const dss_statistics& counts) {
    netmgr_apn_stats* entry = entry_of(link.owner->start.apn);
    if (entry != nullptr && entry->link == link.id) add(entry->saved[family], counts);
}

int netmgr_service_get_pkt_stats(dss_handle value, dss_statistics* out) {
    dss_statistics sum{};
    const auto add_family = [&](const netmgr_hndl& handle, Family family) {
        if (out == nullptr) return -1;
        if (!counts(handle, family)) return 0;
        if (const netmgr_apn_stats* entry = entry_of(handle.start.apn)) {
            add(sum, entry->saved[family]);
        }
        const netmgr_link_info* link = live_call(handle, family);
        if (link == nullptr) return 0;
        dss_statistics live{};
        const Asking asking(*link, link->calls[family].wds);
        if (!query_statistics(asking.link, asking.client, &live)) return -1;
        add(sum, live);
        return 0;
    };
    const int result = for_each_family(value, add_family);
    if (result == 0) *out = sum;
    return result;
}

int netmgr_service_reset_pkt_stats(dss_handle value) {
    return for_each_family(value, [](const netmgr_hndl& handle, Family family) {
        if (!is_connected(handle)) return -1;
        if (!handle.covers(family)) return 0;
        const netmgr_link_info& link = *handle.link;
        netmgr_apn_stats* entry = entry_of(handle.start.apn);
        if (link.is_up(family)) {
            const Asking asking(link, link.calls[family].wds);
            if (!reset_statistics(asking.link, asking.client)) return -1;
        }
        if (entry != nullptr) entry->saved[family] = {};
        return 0;
    });
}
