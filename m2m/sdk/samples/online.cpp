// An application that uses the network.
//
//     AT#NETPING="127.0.0.1"[,SIZE]       pings an IPv4 or IPv6 address
//     #NETPING: 0,"Ping Reply",64         result, text and TTL
//     OK
//
//     AT#NETECHO="::1",7,TYPE,BYTES       sends bytes over TCP (1) or UDP (2) and reads them back
//     #NETECHO: 1000,0                    how many came back unchanged, and the socket's error
//     OK
//
//     AT#NETCALL="internet",4             brings a data call up, for IP version 4 or 6
//     #NETCALL: 1,"rmnet_data0","10.0.2.15"   its first event, its device and its address
//
//     AT#NETGET="web.test",8080,"/file"   fetches a file over the call with HTTP
//     #NETGET: 5,3610A686                 the size and the CRC-32 of the body
//
//     AT#NETSTOP                          ends the call
//     #NETSTOP: 2                         the event
//
//     AT#NETINFO=1                        reads device information by its id
//     #NETINFO: 0,"490154203237518"       the result, and after 0 the value
//
// It also sends back whatever arrives on its own port 7.
#include <algorithm>
#include <array>
#include <cstring>

#include "dataservices/iot_app/device_info/device_info.h"
#include "dataservices/iot_app/dss/dss.h"
#include "dataservices/netservice/dns/dxi_dns.h"
#include "dataservices/netservice/socket/dxi_socket.h"
#include "dataservices/netservice/start/dxi_net.h"
#include "m2m/m2mb/atp/atp.h"
#include "m2m/m2mb/trace/trace.h"
#include "m2m/sdk/library/format.h"
#include "m2m/sdk/library/module.h"
#include "m2m/sdk/samples/commands.h"

TRACE_SOURCE("online", TC_M2M_USER);

namespace {

using sample::read_number, sample::read_text;

// ---- Parameters

struct Address {
    int family;
    ip_addr ipv4;
    ip6_addr ipv6;
};

bool read_address(const char* parameter, Address& address) {
    char text[64];
    if (!read_text(parameter, text)) return false;
    address.family = net::inet_pton(net::kIpv4, text, &address.ipv4) == 0 ? net::kIpv4 : net::kIpv6;
    return address.family == net::kIpv4 || net::inet_pton(net::kIpv6, text, &address.ipv6) == 0;
}

// ---- Sockets

// Binds or connects.
int with_address(int (*call)(int, const void*, int), int s, const Address& address,
                 std::uint16_t port) {
    const dxi_sockaddr_in four{.port = sock::swap16(port), .address = address.ipv4};
    dxi_sockaddr_in6 six{.port = four.port};
    std::memcpy(six.address, &address.ipv6, sizeof six.address);
    return address.family == net::kIpv4 ? call(s, &four, sizeof four) : call(s, &six, sizeof six);
}

// For packet buffers to come free: nothing tells when they have.
void pause() { dxi_select(nullptr, nullptr, nullptr, 10); }

// Serves port 7 in both families, from one task.
class EchoServer {
  public:
    [[noreturn]] void run() {
        for (const int family : {net::kIpv4, net::kIpv6}) {
            add(open(family, sock::kStream), Kind::kListener);
            add(open(family, sock::kDatagram), Kind::kDatagrams);
        }
        for (;;) serve_ready();
    }

  private:
    static constexpr std::uint16_t kPort = 7;

    enum class Kind { kFree, kListener, kDatagrams, kStream, kFullStream };
    struct Entry {
        Kind kind;
        int s;
        std::uint32_t last_served;  // a count: 0 while free, the highest for a port
    };

    static int open(int family, int type) {
        const int s = dxi_socket(family, type, 0);
        // Connections from before a restart may outlast it, and hold the port.
        const std::uint32_t is_reused = type == sock::kStream;
        dxi_setsockopt(s, sock::kSocketLevel, sock::kReuseAddress, &is_reused, sizeof is_reused);
        if (with_address(dxi_bind, s, {family, 0, {}}, kPort) != 0 ||
            (type == sock::kStream && dxi_listen(s, 2) != 0)) {
            TRACE(ERROR, "no echo of type %d in family %d", type, family);
        }
        // A connection may be gone again before it is accepted; those that are inherit this.
        dxi_setsockopt(s, sock::kSocketLevel, sock::kSetNonBlocking, nullptr, 0);
        return s;
    }

    void add(int s, Kind kind) {
        if (s != -1)
            *std::ranges::find(entries_, Kind::kFree, &Entry::kind) = {kind, s, UINT32_MAX};
    }

    // Where no place is free, the client that has been silent for longest loses its own: it may be
    // gone without a word.
    void accept(int listener) {
        Entry& place = *std::ranges::min_element(entries_, {}, &Entry::last_served);
        if (place.kind != Kind::kFree) dxi_socketclose(place.s);
        const int s = dxi_accept(listener, nullptr, nullptr);
        place = s != -1 ? Entry{Kind::kStream, s, ++served_} : Entry{};
    }

    void serve_ready() {
        dxi_fdset readable{}, writable{};
        const auto set_of = [&](const Entry& entry) {
            return entry.kind == Kind::kFullStream ? &writable : &readable;
        };
        for (const Entry& entry : entries_) {
            if (entry.kind != Kind::kFree) dxi_fd_set(entry.s, set_of(entry));
        }
        if (dxi_select(&readable, &writable, nullptr, sock::kForever) <= 0) return pause();
        for (Entry& entry : entries_) {
            if (entry.kind == Kind::kFree || dxi_fd_isset(entry.s, set_of(entry)) != 1) continue;
            if (entry.kind == Kind::kListener) {
                accept(entry.s);
            } else {
                entry.kind == Kind::kDatagrams ? echo_datagram(entry.s) : echo_stream(entry);
            }
        }
    }

    void echo_datagram(int s) {
        dxi_sockaddr_in6 peer;
        int length = sizeof peer;
        const int count = dxi_recvfrom(s, buffer_, sizeof buffer_, 0, &peer, &length);
        // Two such servers would echo each other for ever.
        if (count > 0 && peer.port != sock::swap16(kPort))
            dxi_sendto(s, buffer_, count, 0, &peer, length);
    }

    // Only what could be sent is taken out of the socket, so a peer that does not read stops
    // nobody.
    void echo_stream(Entry& entry) {
        const int count = dxi_recv(entry.s, buffer_, sizeof buffer_, sock::kPeek);
        const int sent = count > 0 ? dxi_send(entry.s, buffer_, count, 0) : -1;
        if (sent > 0) {
            dxi_recv(entry.s, buffer_, sent, 0);
            entry = {sent < count ? Kind::kFullStream : Kind::kStream, entry.s, ++served_};
        } else if (count > 0 && dxi_errno(entry.s) == sock::kNoBuffers) {
            if (entry.kind == Kind::kFullStream) pause();
            entry.kind = Kind::kFullStream;
        } else {
            dxi_socketclose(entry.s);
            entry = {};
        }
    }

    Entry entries_[7] = {};  // a module has eight sockets, and a command needs one
    std::uint32_t served_ = 0;
    std::uint8_t buffer_[4096] = {};
} echo_server;

// Sends a pattern on a socket that never waits, and counts how much of it comes back.
class EchoClient {
  public:
    EchoClient(int s, std::uint32_t total) : s_(s), total_(total) {}

    std::uint32_t matched() const { return matched_; }

    // The socket's error.
    int run() {
        constexpr int kSilenceMs = 5000;
        while (matched_ < total_) {
            dxi_fdset readable{}, writable{}, failed{};
            dxi_fd_set(s_, &readable);
            dxi_fd_set(s_, &failed);
            if (sent_ < total_) dxi_fd_set(s_, &writable);
            if (dxi_select(&readable, &writable, &failed, kSilenceMs) <= 0 || failed.count != 0)
                return dxi_errno(s_);
            if (readable.count != 0 ? receive() : send()) continue;
            const int error = dxi_errno(s_);
            if (error != sock::kNoBuffers) return error;
            pause();
        }
        return 0;
    }

  private:
    static std::uint8_t byte_at(std::uint32_t index) { return index * 7 + index / 251; }

    bool send() {
        const std::uint32_t count = std::min<std::uint32_t>(total_ - sent_, sizeof buffer_);
        for (std::uint32_t i = 0; i < count; ++i) buffer_[i] = byte_at(sent_ + i);
        const int sent = dxi_send(s_, buffer_, count, 0);
        if (sent > 0) sent_ += sent;
        return sent > 0;
    }

    bool receive() {
        const int count = dxi_recv(s_, buffer_, sizeof buffer_, 0);
        for (int i = 0; i < count; ++i, ++matched_) {
            if (buffer_[i] != byte_at(matched_)) return false;
        }
        return count > 0;
    }

    static inline std::uint8_t buffer_[4096];  // longer than any datagram that can be sent
    const int s_;
    const std::uint32_t total_;
    std::uint32_t sent_ = 0, matched_ = 0;
};

// ---- Downloads

constexpr auto kCrcTable = [] {
    std::array<std::uint32_t, 256> table{};
    for (std::uint32_t i = 0; i < table.size(); ++i) {
        table[i] = i;
        for (int bit = 0; bit < 8; ++bit)
            table[i] = table[i] >> 1 ^ (table[i] & 1 ? 0xEDB88320 : 0);
    }
    return table;
}();

// The answer to an HTTP/1.0 request: its body ends with the connection.
class Download {
  public:
    // False unless the status is 200 and the server has ended the stream.
    bool read(int s) {
        static std::uint8_t buffer[8192];
        int count;
        while ((count = dxi_recv(s, buffer, sizeof buffer, 0)) > 0) {
            for (int i = 0; i < count; ++i) in_body() ? take_body(buffer[i]) : take_head(buffer[i]);
        }
        return count == 0 && in_body() && std::memcmp(status_ + 8, " 200", 4) == 0;
    }
    std::uint32_t size() const { return size_; }
    std::uint32_t crc() const { return ~crc_; }

  private:
    static constexpr std::uint32_t kEmptyLine = 0x0D0A0D0A;

    bool in_body() const { return last_four_ == kEmptyLine; }
    void take_head(std::uint8_t byte) {
        if (head_size_ < sizeof status_) status_[head_size_++] = byte;
        last_four_ = last_four_ << 8 | byte;
    }
    void take_body(std::uint8_t byte) {
        crc_ = crc_ >> 8 ^ kCrcTable[(crc_ ^ byte) & 0xFF];
        ++size_;
    }

    char status_[12] = {};  // "HTTP/1.1 200"
    std::uint32_t head_size_ = 0, last_four_ = 0, size_ = 0, crc_ = ~0u;
};

// ---- The data call. Its events and the commands come to the one thread of the callbacks, so a
// command cannot wait for an event: the event answers it.

using Answer = char[200];

struct Asker {
    M2MB_ATP_T* parser;
    std::uint32_t instance;

    void finish(const char* line) const {  // null: ERROR
        if (line != nullptr) m2mb_atp_msgout(parser, instance, line);
        m2mb_atp_release(parser, instance, line != nullptr ? M2MB_ATP_OK : M2MB_ATP_ERROR, 0);
    }
} asker;  // of the command that runs

struct {
    dss_handle handle;
    dss_ip_version version;
    char device[16];  // empty while it is not up
    enum { kNothing, kStart, kStop } awaited;
    Asker waiting;

    int family() const { return version == kDssIpv4 ? net::kIpv4 : net::kIpv6; }
} call;

Address address_of(const std::uint8_t* bytes) {
    Address address{call.family(), 0, {}};
    std::memcpy(&address.ipv4, bytes, sizeof address.ipv4);
    std::memcpy(&address.ipv6, bytes, sizeof address.ipv6);
    return address;
}

// The name servers of a call reach the DNS client only through its owner.
void take_call_up(char (&address)[48]) {
    netmgr_addr_info given{};
    dxi_DSS_Get_Device_Name(call.handle, call.device, sizeof call.device);
    dxi_DSS_Get_IP_Addr_per_family(call.handle, &given, call.version);
    net::inet_ntop(call.family(), given.interface.bytes, address, sizeof address);
    dxi_Net_DNSc_Command(dns::kStart);
    for (const dss_address* server : {&given.primary_dns, &given.secondary_dns}) {
        char text[48];
        if (server->valid && net::inet_ntop(call.family(), server->bytes, text, sizeof text)) {
            dxi_Net_DNSc_Add_Server_on_iface(text, dns::kAnySlot, call.device);
        }
    }
}

void let_call_go() {
    if (call.device[0] != '\0') dxi_Net_DNSc_Command(dns::kStop);
    dxi_DSS_Rel_Data_Srvc_Hndl(call.handle);
    call.handle = 0;
    call.device[0] = '\0';
}

void on_call_event(dss_handle handle, void*, dss_event event, dss_payload*) {
    if (handle != call.handle) return;
    char address[48] = "";
    if (event == DSS_EVT_NET_IS_CONN) take_call_up(address);
    if (event == DSS_EVT_NET_NO_NET) let_call_go();

    Answer answer;
    if (call.awaited == call.kStart) {
        module::print(answer, sizeof answer, "#NETCALL: %u,\"%s\",\"%s\"", event, call.device,
                      address);
    } else if (call.awaited == call.kStop && event == DSS_EVT_NET_NO_NET) {
        module::print(answer, sizeof answer, "#NETSTOP: %u", event);
    } else {
        return;
    }
    call.awaited = call.kNothing;
    call.waiting.finish(answer);
}

// ---- Commands. Each writes the line of its answer, or is false when it cannot be done. One that
// writes none is answered by an event.

bool ping(const M2MB_ATP_PARAM_T& input, Answer& answer) {
    Address to{};
    std::uint32_t size = 0;
    if (input.count < 1 || input.count > 2 || !read_address(input.parameters[0], to)) return false;
    if (input.count == 2 && !read_number(input.parameters[1], size)) return false;

    const std::uint32_t flags = kPingHasDestination | kPingHasSource | kPingHasSize;
    const dxi_ping4_options request4{flags, {to.ipv4, 0, size, 0}, 0};
    const dxi_ping6_options request6{flags, {to.ipv6, {}, size, 0, nullptr}, 0};
    dxi_ping_long_result outcome{};
    const int result = to.family == net::kIpv4 ? dxi_Net_Ping_Options(&request4, &outcome)
                                               : dxi_Net_Ping6_Options(&request6, &outcome);
    module::print(answer, sizeof answer, "#NETPING: %d,\"%s\",%u", result, outcome.text,
                  outcome.ttl);
    return true;
}

bool echo(const M2MB_ATP_PARAM_T& input, Answer& answer) {
    Address to{};
    std::uint32_t port, type, bytes;
    if (input.count != 4 || !read_address(input.parameters[0], to) ||
        !read_number(input.parameters[1], port) || !read_number(input.parameters[2], type) ||
        !read_number(input.parameters[3], bytes)) {
        return false;
    }
    if (port > UINT16_MAX || (type != sock::kStream && type != sock::kDatagram)) return false;
    const int s = dxi_socket(to.family, type, 0);
    if (s == -1) return false;

    dxi_setsockopt(s, sock::kSocketLevel, sock::kSetNonBlocking, nullptr, 0);
    int error = with_address(dxi_connect, s, to, port) == 0 ? 0 : dxi_errno(s);
    EchoClient client(s, bytes);
    if (error == 0 || error == sock::kInProgress) error = client.run();
    dxi_socketclose(s);
    module::print(answer, sizeof answer, "#NETECHO: %u,%d", client.matched(), error);
    return true;
}

bool start_call(const M2MB_ATP_PARAM_T& input, Answer&) {
    char apn[151];
    std::uint32_t version;
    if (input.count != 2 || !read_text(input.parameters[0], apn) ||
        !read_number(input.parameters[1], version) ||
        (version != kDssIpv4 && version != kDssIpv6)) {
        return false;
    }
    if (call.handle != 0 || dxi_DSS_Get_Data_Srvc_Hndl(on_call_event, nullptr, &call.handle) != 0) {
        return false;
    }
    call.version = static_cast<dss_ip_version>(version);
    const dss_value name{apn, static_cast<std::int32_t>(std::strlen(apn))},
        family{nullptr, call.version};
    if (dxi_DSS_Set_Data_Call_Param(call.handle, kDssApn, &name) != 0 ||
        dxi_DSS_Set_Data_Call_Param(call.handle, kDssIpVersion, &family) != 0 ||
        dxi_DSS_Start_Data_Call(call.handle) != 0) {
        let_call_go();
        return false;
    }
    call.awaited = call.kStart;
    call.waiting = asker;
    return true;
}

bool stop_call(const M2MB_ATP_PARAM_T&, Answer&) {
    if (call.awaited != call.kNothing) return false;  // another port waits for its answer
    if (dxi_DSS_Stop_Data_Call(call.handle) != 0) return false;
    call.awaited = call.kStop;
    call.waiting = asker;
    return true;
}

bool resolve(const char* name, Address& address) {
    dxi_ip_address found{static_cast<std::uint16_t>(call.family()), 0, {}};
    if (dxi_Net_DNSc_Reshost_on_iface(name, &found, call.device) != 0) return false;
    address = address_of(found.address);
    return true;
}

bool get(const M2MB_ATP_PARAM_T& input, Answer& answer) {
    constexpr dxi_timeval kSilence{30, 0};
    char host[128], path[128], request[340];
    std::uint32_t port;
    Address server{};
    if (input.count != 3 || !read_text(input.parameters[0], host) ||
        !read_number(input.parameters[1], port) || port > UINT16_MAX ||
        !read_text(input.parameters[2], path) || call.device[0] == '\0' || !resolve(host, server)) {
        return false;
    }
    const int s = dxi_socket(server.family, sock::kStream, 0);
    if (s == -1) return false;
    dxi_setsockopt(s, sock::kSocketLevel, sock::kReceiveTimeout, &kSilence, sizeof kSilence);
    constexpr char kRequest[] =
        "GET %s HTTP/1.0\r\nHost: %s\r\nUser-Agent: online\r\nAccept: */*\r\n\r\n";
    const int length = module::print(request, sizeof request, kRequest, path, host);
    Download download;
    // From the call's own address it leaves by this call, also where there are others.
    netmgr_addr_info own{};
    dxi_DSS_Get_IP_Addr_per_family(call.handle, &own, call.version);
    const bool has_come = with_address(dxi_bind, s, address_of(own.interface.bytes), 0) == 0 &&
                          with_address(dxi_connect, s, server, port) == 0 &&
                          dxi_send(s, request, length, 0) == length && download.read(s);
    dxi_socketclose(s);
    module::print(answer, sizeof answer, "#NETGET: %u,%08X", download.size(), download.crc());
    return has_come;
}

void print_value(const device_info_record& record, char* out, std::uint32_t room) {
    if (record.type == kInfoText) {
        char text[sizeof record.text + 1] = "";
        std::memcpy(text, record.text, sizeof record.text);
        module::print(out, room, ",\"%s\"", text);
    } else if (record.type == kInfoInteger) {
        module::print(out, room, ",%lld", record.integer);
    } else {
        for (std::uint32_t i = 0, used = 0; i < record.list.count; ++i) {
            used += module::print(out + used, room - used, ",%u", record.list.values[i]);
        }
    }
}

bool information(const M2MB_ATP_PARAM_T& input, Answer& answer) {
    std::uint32_t id;
    device_info_handle handle;
    if (input.count != 1 || !read_number(input.parameters[0], id) || id > UINT8_MAX ||
        dxi_Device_Info_Init2(&handle) != 0) {
        return false;
    }
    device_info_record record{};
    const int result = dxi_Device_Info_Get2(handle, id, &record);
    dxi_Device_Info_Release2(handle);
    const int used = module::print(answer, sizeof answer, "#NETINFO: %d", result);
    if (result == 0) print_value(record, answer + used, sizeof answer - used);
    return true;
}

struct Command {
    const char* name;
    bool (*run)(const M2MB_ATP_PARAM_T& input, Answer& answer);
    std::uint32_t form = M2MB_ATP_SET;
};
constexpr Command kCommands[] = {
    {"#NETPING", ping},
    {"#NETECHO", echo},
    {"#NETCALL", start_call},
    {"#NETGET", get},
    {"#NETSTOP", stop_call, M2MB_ATP_EXECUTE},
    {"#NETINFO", information},
};

void on_command(M2MB_ATP_T* parser, std::uint32_t event, std::uint32_t, const void* data,
                void* row) {
    if (event != M2MB_ATP_COMMAND) return;
    asker = {parser, *static_cast<const std::uint16_t*>(data)};
    const Command& command = *static_cast<const Command*>(row);
    M2MB_ATP_PARAM_T* input = nullptr;
    Answer answer = "";
    const bool is_done = m2mb_atp_get_input_data(parser, asker.instance, &input) == 1 &&
                         input->type == command.form && command.run(*input, answer);
    if (!is_done || answer[0] != '\0') asker.finish(is_done ? answer : nullptr);
}

}  // namespace

void module_main() {
    constexpr std::uint32_t kAlways = M2MB_ATP_WITHOUT_PIN | M2MB_ATP_WITHOUT_SIM;
    M2MB_ATP_T* parser = nullptr;
    const bool has_parser = m2mb_atp_init(&parser, nullptr, nullptr) == 1;
    for (const Command& command : kCommands) {
        void* row = const_cast<Command*>(&command);
        if (!has_parser || m2mb_atp_register(parser, command.name, kAlways, on_command, row) != 1) {
            TRACE(ERROR, "no command %s", command.name);
        }
    }
    echo_server.run();
}
