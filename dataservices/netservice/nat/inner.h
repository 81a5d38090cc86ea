// Between the sources of this folder. All under the stack lock.
#pragma once

#include <optional>
#include <span>

#include "dataservices/netservice/ipv4/ipv4.h"
#include "dataservices/netservice/nat/nat.h"

namespace nat {

enum Direction : std::uint8_t { kOut, kIn };

// For ICMP the port is the identifier of the echo.
struct End {
    ip_addr address = 0;
    std::uint16_t port = 0;
    bool operator==(const End&) const = default;
};

enum class Kind : std::uint8_t { kNormal = 1, kFtpData = 4 };  // the second awaits its peer

}  // namespace nat

struct nat_entry {
    nat_entry* next_by_inside;
    nat_entry* next_by_port;
    nat::End inside, outside, remote;
    std::uint8_t protocol;
    nat::Kind kind;
    std::uint8_t tcp_state;
    bool awaits_passive_reply;
    std::uint32_t last_active;  // by NAT's clock

    struct {
        std::uint32_t packets, last_sequence;
    } traffic[2];  // by direction

    // What FTP's rewritten texts have added to the stream from inside.
    struct {
        std::int32_t delta;
        std::int32_t last_change;  // part of `delta`
        std::uint32_t last_sequence;
        std::uint16_t last_port;  // 0: nothing was rewritten yet
    } ftp;
};

namespace nat {

extern nat_statistics stats;

// ---- datagram.cpp

// The beginning of an IPv4 datagram: a packet's, or the one that an ICMP error quotes.
class Datagram {
  public:
    explicit Datagram(std::span<std::uint8_t> bytes);

    const net::Ip4Header& ip() const { return ip_; }
    std::span<std::uint8_t> transport() const { return bytes_.subspan(ip_.size()); }

    // These hold for the first fragment, when that many bytes are there.
    bool has_transport(std::size_t bytes) const;
    End source() const;
    End destination() const;
    std::uint8_t icmp_type() const { return transport()[0]; }
    bool is_icmp_error() const;
    Datagram quoted() const { return Datagram(transport().subspan(net::IcmpHeader::kSize)); }

    // The source of what goes out, the destination of what comes in; and the other one in what an
    // error quotes. Later fragments change only their address.
    void translate(Direction direction, End to);
    void replace_in_tcp(std::size_t offset, std::uint32_t word);

  private:
    void set_end(bool is_source, End to);
    void mend_transport_checksum(std::uint32_t before, std::uint32_t after);

    std::span<std::uint8_t> bytes_;
    net::Ip4Header ip_;
};

// ---- table.cpp. An entry that is found or made counts as active.

nat_entry* find_by_inside(std::uint8_t protocol, End inside, ip_addr outside, End remote);
nat_entry* find_by_outside(std::uint8_t protocol, End outside, End remote);
nat_entry* claim_ftp_data(End outside, End remote);  // which makes it a normal one
// An outside port of 0 is drawn. Null, and counted, without memory or a port.
nat_entry* create(std::uint8_t protocol, End inside, End outside, End remote,
                  Kind kind = Kind::kNormal);
bool is_own_port(std::uint8_t protocol, std::uint16_t port);  // the module's
void age_entries();
bool is_ageing();  // whether `age_entries` has something to do soon
void clear_entries();

// ---- tcp.cpp

inline constexpr std::size_t kTcpHeaderSize = 20;
inline constexpr std::uint8_t kAwaitsPeer = 1, kOpen = 4;  // TCP states

std::size_t tcp_header_size(const Datagram& datagram);
bool is_bare_syn(const Datagram& datagram);
bool is_ftp_control(const Datagram& datagram);
// Before the addresses change. The packet, which may be another one; null when it was dropped.
[[nodiscard]] net_pkt* follow_tcp(nat_entry& entry, Direction direction, net_pkt* packet);

// ---- nat.cpp and fragments.cpp

// What becomes of a datagram.
struct Verdict {
    enum { kDrop, kLocal, kTranslate } action = kDrop;
    End to = {};
    nat_entry* entry = nullptr;
};

// Adds what goes on in IPv4's input to `local`.
void carry_out(const Verdict& verdict, Direction direction, net_pkt* packet, net_q& local);
Verdict judge(Direction direction, const net_pkt* packet);  // of a first fragment, too

void take_fragment(Direction direction, net_pkt* packet, net_q& local);
void forget_fragments_of(const nat_entry* entry);
void age_fragments();
void clear_fragments();
bool holds_fragments();

}  // namespace nat
