#include "dataservices/netservice/dns/requests.h"

#include "core/kernel/dxi/block.h"
#include "dataservices/netservice/dns/client.h"

namespace dns {
namespace {

using namespace dxi::arguments;

// A module's starts are all the same handle, held once for each.
constexpr dxi::Owned kStarts{[](std::uint32_t) { dnsc_stop(); }};

void delete_own_servers() {
    for (const char* interface : kInterfaces) {
        for (unsigned slot = 0; slot < DNS_SLOTS; ++slot) {
            dxi_Net_DNSc_Del_Server_on_iface(slot, interface);
        }
    }
}

int command(int which) {
    if (which == kStop) {
        const bool has_started_it = kStarts.give_up(0);  // or has found it started
        if (!kStarts.is_own(0)) delete_own_servers();
        return has_started_it ? dnsc_stop() : 0;
    }
    const int result = dxi_Net_DNSc_Command(which);
    if (result != 0 || kStarts.adopt(0)) return result;
    dnsc_stop();
    return kFailed;
}

// Lets the entry point into itself once it has been copied to `target`.
void relocate(dxi_hostent& entry, const void* target) {
    const std::uint32_t distance = dxi::to_word(target) - dxi::to_word(&entry);
    const auto move = [&]<typename T>(T*& pointer) {
        if (pointer != nullptr) pointer = reinterpret_cast<T*>(dxi::to_word(pointer) + distance);
    };
    move(entry.name);
    move(entry.aliases);
    move(entry.addresses);
    for (std::uint8_t*& address : entry.storage.addresses) move(address);
}

int host_by_name2(const char* name, int family, void* target) {
    if (target == nullptr) return kBadParameter;
    dxi_hostent entry;
    if (!dxi_module_may_write(target, sizeof entry)) return kFailed;
    if (const int result = dxi_gethostbyname2(name, family, &entry)) return result;
    if (!dxi_module_may_write(target, sizeof entry)) return kFailed;  // any longer, after the wait
    relocate(entry, target);
    std::memcpy(target, &entry, sizeof entry);
    return 0;
}

int host_by_name(const char* name, void* target) {
    return host_by_name2(name, sock::kInet, target);
}

// Longer than any that is valid, so that the calls give their own answers.
constexpr dxi::Argument kText = text(2 * kNameSize).or_null();
constexpr dxi::Argument kOut = out.or_null();

constexpr dxi::Row kRequests[] = {
    dxi::row<dxi_Net_DNSc_Is_Started>(kDxiDnsIsStarted),
    dxi::row<command>(kDxiDnsCommand, value),
    dxi::row<dxi_Net_DNSc_Reshost>(kDxiDnsResolve, kText, kOut),
    dxi::row<dxi_Net_DNSc_Reshost_on_iface>(kDxiDnsResolveOnInterface, kText, kOut, kText),
    dxi::row<dxi_Net_DNSc_Get_Server_List_on_iface>(
        kDxiDnsServerList, kOut.sized(DNS_SLOTS * sizeof(dxi_ip_address)), value),
    dxi::row<dxi_Net_DNSc_Add_Server>(kDxiDnsAddServer, kText, value),
    dxi::row<dxi_Net_DNSc_Add_Server_on_iface>(kDxiDnsAddServerOnInterface, kText, value, kText),
    dxi::row<dxi_Net_DNSc_Del_Server>(kDxiDnsDeleteServer, value),
    dxi::row<dxi_Net_DNSc_Del_Server_on_iface>(kDxiDnsDeleteServerOnInterface, value, kText),
    dxi::row<host_by_name>(kDxiGetHostByName, kText, opaque),
    dxi::row<host_by_name2>(kDxiGetHostByName2, kText, value, opaque),
    dxi::row<dxi_Net_DNSc_Get_Server_Index>(kDxiDnsServerIndex, kText, kOut, kText),
    dxi::row<dxi_Net_DNSc_Set_Client_Timeout>(kDxiDnsSetTimeout, value),
};
constexpr dxi::Block kBlock{.rows = kRequests};

}  // namespace
}  // namespace dns

const kron_dxi_handler dxi_dns_dispatch = dxi::handler<dns::kBlock>;
