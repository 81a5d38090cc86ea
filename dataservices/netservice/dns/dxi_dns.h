// Name resolution as the firmware's clients and customers' modules use it.
//
// Each of the interfaces "rmnet_data0" to "rmnet_data3" has servers of its own; whoever brings a
// data call up adds them. Clients that have a call of their own pass its servers instead
// (servers.h). The calls without an interface mean the one that a socket without an address takes,
// and "rmnet_data0" while there is none. Look-ups over one without servers ask those of another. A
// server that is added so to another interface than "rmnet_data0" gives its place to those that are
// named for that one. A call answers -1 to a bad parameter unless its line says otherwise.
#pragma once

#include <cstdint>

inline constexpr unsigned DNS_SLOTS = 4;

namespace dns {

enum Command : int { kStart = 1, kStop = 2 };

enum Result : int {
    kFailed = -1,
    kBadParameter = -2,
    kNoSuchName = -10,  // also: an invalid name, any other error answer, no client or no server
    kAlreadyThere = -12,
    kNotStarted = -13,
    kNoRecord = -22,
    kTimeout = -24,
    kNoServer = -27,
    kBadAddress = -20021,
    kNoScope = -20022,
    kFamilyFull = -20024,
};

inline constexpr unsigned kAnySlot = 0xFFFF;
inline constexpr unsigned kMostAddresses = 5;
inline constexpr unsigned kNameSize = 256;

}  // namespace dns

struct dxi_ip_address {
    std::uint16_t family;  // 2 or 3; 0: none
    std::uint16_t reserved;
    std::uint8_t address[16];  // network order; IPv4 takes the first four
};
static_assert(sizeof(dxi_ip_address) == 20);

// The five words of a host entry, and behind them what they point to. A copy points into the
// original.
struct dxi_hostent {
    char* name;
    char** aliases;  // none
    std::int32_t family;
    std::int32_t length;
    std::uint8_t** addresses;  // ends with a null

    struct {
        std::uint8_t* addresses[dns::kMostAddresses + 1];
        char* aliases[1];
        std::uint8_t bytes[dns::kMostAddresses][16];
        char name[dns::kNameSize];
    } storage;
};
static_assert(sizeof(dxi_hostent) == 384);

int dxi_Net_DNSc_Is_Started();
// Starts are counted; the last stop forgets servers and answers. A module's last stop gives back
// the servers that it has added, also where it has found the client started.
int dxi_Net_DNSc_Command(int command);

// The family of `address` says which kind is asked for. They wait for the answer: when all servers
// are silent, two time-outs for each and two more, but six at least.
int dxi_Net_DNSc_Reshost(const char* name, dxi_ip_address* address);
int dxi_Net_DNSc_Reshost_on_iface(const char* name, dxi_ip_address* address, const char* interface);

// `list` has `DNS_SLOTS` entries; `row` is the digit of the interface's name.
int dxi_Net_DNSc_Get_Server_List_on_iface(dxi_ip_address* list, unsigned row);
// Two servers of each family fit; what a module has added for an earlier call makes room for those
// of the present one. A link-local address is followed by "%" and an interface's name.
// `kAlreadyThere` is a success, too, as when the call of a tethered host has named it.
// One that others have added too stays when its caller deletes it; to delete theirs does nothing.
int dxi_Net_DNSc_Add_Server(const char* address, unsigned slot);
int dxi_Net_DNSc_Add_Server_on_iface(const char* address, unsigned slot, const char* interface);
int dxi_Net_DNSc_Del_Server(unsigned slot);
int dxi_Net_DNSc_Del_Server_on_iface(unsigned slot, const char* interface);

// 0, `kBadParameter`, `kNotStarted`, or `kFailed` without an answer.
int dxi_gethostbyname(const char* name, dxi_hostent* entry);
int dxi_gethostbyname2(const char* name, int family, dxi_hostent* entry);

// 0, `kBadParameter`, `kBadAddress`, or `kFailed` when it is no server there.
int dxi_Net_DNSc_Get_Server_Index(const char* address, std::uint32_t* slot, const char* interface);
int dxi_Net_DNSc_Set_Client_Timeout(std::uint32_t ms);  // for each attempt: 500 to 65535
