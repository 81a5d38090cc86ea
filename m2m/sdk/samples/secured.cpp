// An application that makes one TLS or DTLS connection, a call for each command. Every command
// answers `#TLS: RESULT`.
//
//     AT#TLSSTORE=TYPE,"name","/file"[,"/key"]    converts and stores a credential
//     AT#TLSNEW=ROLE                              a new object in the place of the old one
//     AT#TLSLOAD=TYPE,"name"
//     AT#TLSOPEN=PROTOCOL,"10.0.2.2",PORT         without an address it waits for a client there
//     AT#TLSSET=VERSION,FRAGMENT,UNASKED,"name",TIME,ALERT    0 keeps a default
//     AT#TLSOPTION=OPTION,VALUE
//     AT#TLSSHAKE
//     AT#TLSWRITE="text"[,TIMES]                  without TIMES, once and with a line end
//     AT#TLSREAD=MOST                             answers BYTES,HASH,ERROR
//     AT#TLSCLOSE
#include <algorithm>
#include <cstring>
#include <utility>

#include "core/storage/dxi_fs/dxi_fs.h"
#include "dataservices/iot_app/dss/dss.h"
#include "dataservices/netservice/socket/dxi_socket.h"
#include "dataservices/netservice/ssl/requests/dxi_ssl.h"
#include "dataservices/netservice/start/dxi_net.h"
#include "m2m/m2mb/atp/atp.h"
#include "m2m/m2mb/trace/trace.h"
#include "m2m/sdk/library/format.h"
#include "m2m/sdk/library/module.h"
#include "m2m/sdk/samples/data_call.h"

// Gives each step of a TLS or DTLS connection a command of its own, so that a host can drive and
// vary them one by one. The handler parses the typed parameters into a small table, runs the
// function of the command's row and prints its result. The functions share one object, one
// connection and one socket, so order counts: new object, load, open, settings, handshake, then
// data. The data call is prepared at the start and brought up at each opening.
TRACE_SOURCE("secured", TC_M2M_USER);

namespace {

// One that was left out is 0 and empty.
struct Parameter {
    // A quoted parameter fills only the text and a bare one only the number, so a function that
    // looks at the other finds 0 or an empty text.
    std::uint32_t number;
    char text[64];
};
using Parameters = Parameter[6];

dss_handle call;
std::uint32_t role;
ssl_obj_hndl object;
ssl_con_hndl connection;
int s = -1;
// `store`, `write` and `read` all work in `buffer`, so nothing in it lasts from one command to the
// next.
char buffer[8192], key_buffer[4096];
char more[32];  // behind the result in the answer

// ---- Credentials

template <std::size_t Size>
std::uint32_t read_file(const char* path, char (&out)[Size]) {
    std::int32_t file;
    std::uint32_t size = 0;
    // A file that cannot be opened counts as empty. Of one longer than the buffer only the first
    // `Size` bytes are taken.
    if (dxi_FS_Open(path, kDxiRead, &file) != 0) return 0;
    dxi_FS_Read(file, out, Size, &size);
    dxi_FS_Close(file);
    return size;
}

int store(const Parameters& given) {
    const std::uint32_t size = read_file(given[2].text, buffer);
    // The key is read into a buffer of its own, as the certificate still lies in the other one.
    const ssl_certificate_input own{buffer, size, key_buffer, read_file(given[3].text, key_buffer),
                                    nullptr};
    const ssl_ca_input authority{buffer, size};
    const ssl_ca_list_input list{1, {&authority}};
    const ssl_bytes_input bytes{size, buffer};

    // The same bytes are described in three ways and the type picks one. Types other than a
    // certificate or a CA list go as plain bytes.
    ssl_store_request request{static_cast<std::uint8_t>(given[0].number), &bytes};
    if (request.type == ssl::kCertificate) request.input = &own;
    if (request.type == ssl::kCaList) request.input = &list;
    return dxi_Net_SSL_Cert_Convert_And_Store(&request, given[1].text);
}

int new_object(const Parameters& given) {
    dxi_Net_SSL_Obj_Free(object);
    role = given[0].number;
    object = dxi_Net_SSL_Obj_New(role);
    return object != 0 ? ssl::kOk : ssl::kFailed;
}

int load(const Parameters& given) {
    // The call for a device identity hands back an identifier, which is not used further here.
    ssl_identifier identifier;
    return given[0].number == ssl::kDeviceIdentity
               ? dxi_Net_SSL_Cert_Load_Get_Identifier(object, &identifier, given[1].text)
               : dxi_Net_SSL_Cert_Load(object, given[0].number, given[1].text);
}

// ---- The connection

int close(const Parameters&) {
    // The shutdown goes first because TLS tells its end to the peer over the socket. Both handles
    // are reset, so a second close does not touch a socket number that has since been given to
    // another.
    const int result = dxi_Net_SSL_Shutdown(std::exchange(connection, 0));
    dxi_socketclose(std::exchange(s, -1));
    return result;
}

int accept_one(const dxi_sockaddr_in& own) {
    const int listener = dxi_socket(sock::kInet, sock::kStream, 0);
    constexpr std::uint32_t kOn = 1;  // an earlier client may still hold the port
    dxi_setsockopt(listener, sock::kSocketLevel, sock::kReuseAddress, &kOn, sizeof kOn);
    // Each step needs the one before it; if one fails, -1 is returned in place of a socket.
    const bool listens = dxi_bind(listener, &own, sizeof own) == 0 && dxi_listen(listener, 1) == 0;
    const int accepted = listens ? dxi_accept(listener, nullptr, nullptr) : -1;
    // Only the listener is closed. The accepted connection has a socket of its own and goes on.
    dxi_socketclose(listener);
    return accepted;
}

// So it leaves by this call, also where there are others.
bool bind_to_call() {
    netmgr_addr_info own{};
    dxi_sockaddr_in address{};
    if (dxi_DSS_Get_IP_Addr_per_family(call, &own, kDssIpv4) != 0) return false;
    // Only the address is set. The port stays 0, which lets the system choose one.
    std::memcpy(&address.address, own.interface.bytes, sizeof address.address);
    return dxi_bind(s, &address, sizeof address) == 0;
}

int open(const Parameters& given) {
    // A new connection takes the place of the old one. The result is dropped, since there may be
    // nothing to close.
    close(given);
    if (!sample::bring_up(call)) return ssl::kFailed;
    const std::uint8_t protocol = given[0].number;
    // Ports travel with the high byte first: 4433 is 0x1151 and becomes 0x5111.
    dxi_sockaddr_in address{.port = sock::swap16(given[2].number)};
    if (given[1].text[0] == '\0') {
        s = accept_one(address);
    } else {
        address.address = net::inet_addr(given[1].text);
        s = dxi_socket(sock::kInet, protocol == ssl::kDtls ? sock::kDatagram : sock::kStream, 0);
        // The bind must come before the connect, which would otherwise choose the local address
        // itself. After a failure the socket stays in `s` until the next open or close.
        if (!bind_to_call() || dxi_connect(s, &address, sizeof address) != 0) return ssl::kFailed;
    }
    constexpr dxi_timeval kSilence{30, 0};  // a command that waits for ever keeps its port
    // Set on the connected socket, so it limits later reads but not the wait for a client in
    // `accept_one`.
    dxi_setsockopt(s, sock::kSocketLevel, sock::kReceiveTimeout, &kSilence, sizeof kSilence);
    // Made from the object, which is why its credentials are loaded before the opening. Settings
    // and handshake then act on this connection.
    connection = dxi_Net_SSL_Con_New(object, protocol);
    return dxi_Net_SSL_Fd_Set(connection, s);
}

int configure(const Parameters& given) {
    ssl_config config{};
    config.version = given[0].number;
    config.max_fragment = given[1].number;
    config.no_fragment_negotiation = given[2].number;
    config.server_name = given[3].text;
    config.server_name_length = std::strlen(given[3].text);
    // Giving a name is what turns the check of the peer's name on; without one it stays off.
    config.verify.checks_name = config.server_name_length != 0;
    std::memcpy(config.verify.match_name, given[3].text, sizeof config.verify.match_name);
    config.verify.checks_time = given[4].number;
    config.verify.sends_alert = given[5].number;
    return dxi_Net_SSL_Configure(connection, &config);
}

int set_option(const Parameters& given) {
    const std::uint8_t option = given[0].number;
    const Parameter& value = given[1];
    // A session name is passed as the whole array of 64 bytes, zeros included; other options take
    // the number's four bytes.
    return option == ssl::kSessionName
               ? dxi_Net_SSL_Set_Extended_Option(connection, option, value.text, sizeof value.text)
               : dxi_Net_SSL_Set_Extended_Option(connection, option, &value.number,
                                                 sizeof value.number);
}

int shake_hands(const Parameters&) {
    // The role noted by `new_object` decides who begins: a server waits for the client's hello, a
    // client sends it.
    return role == ssl::kServer ? dxi_Net_SSL_Accept(connection) : dxi_Net_SSL_Connect(connection);
}

int write(const Parameters& given) {
    const char* text = given[0].text;
    const std::uint32_t length = std::strlen(text), times = given[1].number;
    if (times == 0) {
        // The print is an argument, so it fills the buffer before the write starts, and its result
        // is the length: "hi" goes out as 4 bytes.
        return dxi_Net_SSL_Write(connection, buffer,
                                 module::print(buffer, sizeof buffer, "%s\r\n", text));
    }
    // Dividing avoids a product that could overflow. With 10 letters 8192 / 10 allows 819 times
    // and 820 is refused; the test for an empty text comes first, as it would divide by zero.
    if (length == 0 || times > sizeof buffer / length) return ssl::kBadArgument;
    for (std::uint32_t i = 0; i < times; ++i) std::memcpy(buffer + i * length, text, length);
    return dxi_Net_SSL_Write(connection, buffer, times * length);
}

// The hash is FNV-1a.
int read(const Parameters& given) {
    std::uint32_t total = 0, hash = 0x811C9DC5;
    int count = 0;
    // The count is added only after a full turn, so the 0 or negative one that ends the loop never
    // enters the total. With 10000 asked for, the first read may take 8192 and, if it does, the
    // next 1808.
    for (; total < given[0].number; total += count) {
        count =
            dxi_Net_SSL_Read(connection, buffer, std::min(sizeof buffer, given[0].number - total));
        // 0 or an error, such as the end of the receive timeout, stops the reading, and what came
        // before still counts.
        if (count <= 0) break;
        for (int i = 0; i < count; ++i) hash = (hash ^ std::uint8_t(buffer[i])) * 0x01000193;
    }
    // The error is asked for only after a failed read; otherwise the answer ends in 0.
    module::print(more, sizeof more, ",%u,%d", hash, count < 0 ? dxi_errno(s) : 0);
    return total;
}

// ---- Commands

struct Command {
    const char* name;
    int (*run)(const Parameters& given);
};
constexpr Command kCommands[] = {
    {"#TLSSTORE", store},       {"#TLSNEW", new_object}, {"#TLSLOAD", load},
    {"#TLSOPEN", open},         {"#TLSSET", configure},  {"#TLSOPTION", set_option},
    {"#TLSSHAKE", shake_hands}, {"#TLSWRITE", write},    {"#TLSREAD", read},
    {"#TLSCLOSE", close},
};

// Needs `out` zeroed: the digits add to the number that is there, and the copied text gets its end
// from the zeros behind it.
bool parse(const char* typed, Parameter& out) {
    const std::size_t length = std::strlen(typed);
    if (*typed == '"') {
        // The length counts both quotes, so 65 typed characters, 63 of them text, are the most
        // that fit with the closing zero.
        if (length < 2 || length - 2 >= sizeof out.text) return false;
        std::memcpy(out.text, typed + 1, length - 2);
        return true;
    }
    // "2048" grows as 2, 20, 204, 2048. Any other character stops the loop early and the parameter
    // is refused, while an empty one passes as 0.
    for (; *typed >= '0' && *typed <= '9'; ++typed) out.number = out.number * 10 + (*typed - '0');
    return *typed == '\0';
}

void on_command(M2MB_ATP_T* parser, std::uint32_t event, std::uint32_t, const void* data,
                void* row) {
    if (event != M2MB_ATP_COMMAND) return;
    const std::uint32_t instance = *static_cast<const std::uint16_t*>(data);
    M2MB_ATP_PARAM_T* input = nullptr;
    Parameters given = {};
    // The count is checked before the loop below, which would otherwise write past the six places
    // of `given`.
    bool is_understood = m2mb_atp_get_input_data(parser, instance, &input) == 1 &&
                         (input->type == M2MB_ATP_SET || input->type == M2MB_ATP_EXECUTE) &&
                         input->count <= std::size(given);
    for (unsigned i = 0; is_understood && i < input->count; ++i) {
        is_understood = parse(input->parameters[i], given[i]);
    }
    if (is_understood) {
        // Only `read` fills it, so without this its hash would show up behind the next command's
        // result.
        more[0] = '\0';
        const int result = static_cast<const Command*>(row)->run(given);
        char answer[64];
        module::print(answer, sizeof answer, "#TLS: %d%s", result, more);
        m2mb_atp_msgout(parser, instance, answer);
    }
    // ERROR means that the command was not understood. A call that failed still ends in OK, with
    // its code in the line before.
    m2mb_atp_release(parser, instance, is_understood ? M2MB_ATP_OK : M2MB_ATP_ERROR, 0);
}

void register_commands() {
    constexpr std::uint32_t kAlways = M2MB_ATP_WITHOUT_PIN | M2MB_ATP_WITHOUT_SIM;
    M2MB_ATP_T* parser = nullptr;
    const bool has_parser = m2mb_atp_init(&parser, nullptr, nullptr) == 1;
    for (const Command& command : kCommands) {
        // The parser hands this pointer back to `on_command`, which reads it as const again. The
        // table is static, so the pointer stays valid.
        void* row = const_cast<Command*>(&command);
        if (!has_parser || m2mb_atp_register(parser, command.name, kAlways, on_command, row) != 1) {
            TRACE(ERROR, "no command %s", command.name);
        }
    }
}

}  // namespace

void module_main() {
    const dss_value ipv4{nullptr, kDssIpv4};
    const dss_callback ignore = [](dss_handle, void*, dss_event, dss_payload*) {};
    // Without a call no command is registered, so `open` can count on the handle.
    if (dxi_DSS_Get_Data_Srvc_Hndl(ignore, nullptr, &call) != 0 ||
        dxi_DSS_Set_Data_Call_Param(call, kDssIpVersion, &ipv4) != 0) {
        TRACE(ERROR, "no data call");
        return;
    }
    register_commands();
}
