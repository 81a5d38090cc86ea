// AT#TRY=STEP[,NUMBER] runs one step with the network families, in a task of its own. It answers
// with one line: the events since the last step, the step's results, and the events that follow.
#include <cstring>

#include "m2m/m2mb/atp/atp.h"
#include "m2m/m2mb/ipraw/ipraw.h"
#include "m2m/m2mb/net/net.h"
#include "m2m/m2mb/os/making.h"
#include "m2m/m2mb/pdp/pdp.h"
#include "m2m/m2mb/rtc/rtc.h"
#include "m2m/m2mb/socket/socket.h"
#include "m2m/m2mb/ssl/ssl.h"
#include "m2m/sdk/library/format.h"
#include "m2m/sdk/library/module.h"

namespace {

// In network order on a little-endian processor: 0x0100007F lies in memory as 7F 00 00 01.
constexpr std::uint32_t kHost = 0x0202000A, kLoopback = 0x0100007F;
// Stands for memory that is not the module's, for calls that are to be given such a pointer.
void* const kForeign = reinterpret_cast<void*>(0x1000);

M2MB_ATP_T* parser;
M2MB_OS_Q_T* commands;
// Counts the callbacks' events; await() takes one for each call that was accepted.
M2MB_OS_SEM_T* events;
M2MB_PDP_T* pdp[2];
M2MB_NET_T* network;
// Filled by callbacks and steps alike. The main loop sends it as the answer and then empties it,
// so events between two commands appear in the next answer.
char heard[400];

template <typename... Values>
void note(const char* format, Values... values) {
    // Appends at the terminator and offers just the room that is left, so with 390 characters in
    // place 10 bytes remain, terminator included.
    const std::size_t used = std::strlen(heard);
    module::print(heard + used, sizeof heard - used, format, values...);
}
void result(int value) { note("%d ", value); }

// An event may be faster than the result of the call that causes it.
void await(int call_result) {
    // A refused call causes no event, so there is no wait for one. Some callers pass a comparison,
    // whose true has to equal kDone.
    if (call_result != m2mb::kDone) note("refused ");
    if (call_result == m2mb::kDone && m2mb_os_sem_get(events, 500) != 0) note("silence ");
}

// ---- Contexts

void on_context(M2MB_PDP_T* handle, std::uint32_t event, std::uint8_t cid, void*) {
    // Noted before the semaphore is put, or the waiting step could go on without this text.
    note("%c:%u,%u ", handle == pdp[0] ? 'a' : 'b', event, cid);
    m2mb_os_sem_put(events);
}

void up(std::uint32_t which) {
    await(m2mb_pdp_activate(pdp[which], 1, nullptr, nullptr, nullptr, M2MB_PDP_IPV4));
}
void down(std::uint32_t which) { await(m2mb_pdp_deactivate(pdp[which], 1)); }

void status(std::uint32_t) {
    // Starts at 9, so a status that was never written can be told from 0 and 1.
    std::uint8_t is_active = 9, address[4] = {}, servers[2][4];
    char text[16] = "";
    m2mb_pdp_get_status(pdp[0], 1, &is_active);
    m2mb_pdp_get_my_ip(pdp[0], 1, M2MB_PDP_IPV4, address);
    note("%u %s ", is_active, m2mb_socket_bsd_inet_ntop(M2MB_SOCKET_INET, address, text, 16));
    result(m2mb_pdp_get_DNS(pdp[0], 1, M2MB_PDP_IPV4, servers[0], servers[1]));
}

void apn(std::uint32_t writes) {
    char text[151] = "";
    // "apn,1" writes and then reads back; "apn" alone has the number 0 and just reads.
    if (writes) result(m2mb_pdp_APN_set(pdp[0], 2, "own.apn"));
    result(m2mb_pdp_APN_get(pdp[0], 2, text, sizeof text));
    note("%s ", text);
}

// ---- The cellular network

void on_network(M2MB_NET_T*, std::uint32_t event, std::uint32_t, const void* record, void*) {
    note("%u:", event);
    if (event == M2MB_NET_SIGNAL) {
        const auto& signal = *static_cast<const M2MB_NET_SIGNAL_T*>(record);
        note("%u,%d", signal.rat, signal.dbm);
        const auto* more = static_cast<const M2MB_NET_EUTRAN_SIGNAL_T*>(signal.more);
        // The extra record is read only when its size is that of the EUTRAN one, as other networks
        // may bring another record or none.
        if (signal.more_size == sizeof *more) note(",%d", more->rsrp);
    } else if (event == M2MB_NET_OPERATOR) {
        const auto& provider = *static_cast<const M2MB_NET_OPERATOR_T*>(record);
        note("%u,%u,%u", provider.mcc, provider.mnc, provider.rat);
    } else if (event == M2MB_NET_CELLS) {
        // Tells of the first cell only, however many the list has.
        const M2MB_NET_CELL_T& cell = *static_cast<const M2MB_NET_CELLS_T*>(record)->first;
        const auto* words = static_cast<const std::uint32_t*>(cell.record);
        // The comparison serves as index: word 1 of an EUTRAN record, word 0 of the others.
        note("%u,%u", cell.rat, words[cell.rat == M2MB_NET_EUTRAN]);
    } else if (event == M2MB_NET_REGISTRATION || event == M2MB_NET_REGISTRATION_IND) {
        const auto& now = *static_cast<const M2MB_NET_REGISTRATION_T*>(record);
        note("%u,%u,%u", now.state, now.area, now.cell);
    }
    note(" ");
    // Put for every event, also those without details above, so that await() does not report
    // silence.
    m2mb_os_sem_put(events);
}

void situation(std::uint32_t) {
    // Each request waits for its event before the next one is made, which keeps the answers in a
    // fixed order.
    await(m2mb_net_get_signal_info(network));
    await(m2mb_net_get_current_operator_info(network));
    await(m2mb_net_get_current_cell_list(network));
    await(m2mb_net_get_reg_status_info(network));
}

// Does not wait: the indications come later, by themselves, and are found in a following answer.
void watch(std::uint32_t) { result(m2mb_net_enable_ind(network, M2MB_NET_REGISTRATION_IND, 1)); }

// ---- Sockets

M2MB_SOCKADDR_IN_T at(std::uint32_t address, std::uint32_t port) {
    // Only the port is converted; the address has to be in network order already.
    return {.port = m2mb_socket_bsd_htons(port), .address = address};
}

void literal(std::uint32_t family) {
    M2MB_SOCKET_HOSTENT_T entry, *found = &entry;
    alignas(4) char buffer[64];
    // A 99 in the answer means that the call did not write its error.
    int error = 99;
    // Family 2 gets a buffer of 25 bytes and any other family 64, so the number of the step
    // chooses both the family and the room.
    result(m2mb_socket_bsd_get_host_by_name_2_r_cid("10.0.0.1", family, &entry, buffer,
                                                    family == 2 ? 25 : 64, &found, &error, 1));
    result(error);
    // The pointer begins at the entry, so null here means that the call has cleared it.
    if (found != nullptr) note("%s=%u ", found->name, found->addresses[0][3]);
}

// Runs before the first command is accepted, so its two results open the first answer.
void receive_nothing() {
    const std::uint32_t on = 1;
    const int s = m2mb_socket_bsd_socket(M2MB_SOCKET_INET, M2MB_SOCKET_DGRAM, 0);
    const M2MB_SOCKADDR_IN_T own = at(0, 7);
    char byte;
    m2mb_socket_bsd_bind(s, &own, sizeof own);
    // Without this the receive would block, as nobody sends, and module_main would never get to
    // its commands.
    m2mb_socket_bsd_ioctl(s, M2MB_SOCKET_FIONBIO, &on);
    result(m2mb_socket_bsd_recv(s, &byte, 1, 0));
    result(m2mb_socket_errno());
    m2mb_socket_bsd_close(s);
}

struct Pair {
    int client, server;
};

// Makes both ends of a loopback connection within one task. The caller has to close the two
// sockets.
Pair connected_pair() {
    const int listening = m2mb_socket_bsd_socket(M2MB_SOCKET_INET, M2MB_SOCKET_STREAM, 0);
    const int client = m2mb_socket_bsd_socket(M2MB_SOCKET_INET, M2MB_SOCKET_STREAM, 0);
    M2MB_SOCKADDR_IN_T own = at(kLoopback, 0), peer{};
    int length = 0;
    m2mb_socket_bsd_bind(listening, &own, sizeof own);
    // The bind asked for port 0, which lets the stack choose one. This puts the chosen port into
    // `own`, where the connect needs it.
    m2mb_socket_bsd_get_sock_name(listening, &own, nullptr);
    m2mb_socket_bsd_listen(listening, 1);
    m2mb_socket_bsd_connect(client, &own, sizeof own);
    const int server = m2mb_socket_bsd_accept(listening, &peer, &length);
    note("%u/%d ", peer.family, length);
    // The accepted connection does not need the listening socket any more.
    m2mb_socket_bsd_close(listening);
    return {client, server};
}

// The set also holds an address that is no socket's.
void select(std::uint32_t) {
    const auto [client, server] = connected_pair();
    // Sent twice, first with a flag and then plain. If only the second is accepted, the server has
    // 3 bytes to receive, which is counted below.
    result(m2mb_socket_bsd_send(client, "abc", 3, sock::kPacketChain));
    result(m2mb_socket_bsd_send(client, "abc", 3, 0));
    M2MB_SOCKET_FD_SET_T set;
    m2mb_socket_bsd_fd_zero(&set);
    m2mb_socket_bsd_fd_set(client, &set);
    // Written past the set's own functions, between client and server, so that the server's entry
    // comes after one that fits no socket.
    set.sockets[set.count++] = kForeign;
    m2mb_socket_bsd_fd_set(server, &set);
    // There is no timeout, so the return depends on the bytes sent above. The two checks after it
    // show which sockets stayed in the set.
    result(m2mb_socket_bsd_select(0, &set, nullptr, nullptr, nullptr));
    result(m2mb_socket_bsd_fd_isset(client, &set));
    result(m2mb_socket_bsd_fd_isset(server, &set));
    int count = 0, room = sizeof count;
    m2mb_socket_bsd_get_sock_opt(server, M2MB_SOCKET_SOL_SOCKET, M2MB_SOCKET_SO_BYTES_TO_RECEIVE,
                                 &count, &room);
    result(count);
    result(m2mb_socket_bsd_get_peer_name(server, kForeign, nullptr));
    result(m2mb_socket_bsd_close(client) | m2mb_socket_bsd_close(server));
    // Closes the client a second time to record what a number that is no longer open gives.
    result(m2mb_socket_bsd_close(client));
}

// As most servers do: what is closed is taken out of the set, and others are opened meanwhile.
void serve_many(std::uint32_t) {
    M2MB_SOCKET_FD_SET_T set;
    m2mb_socket_bsd_fd_zero(&set);
    int highest = 0;
    for (int i = 0; i < 100; ++i) {
        const int s = m2mb_socket_bsd_socket(M2MB_SOCKET_INET, M2MB_SOCKET_DGRAM, 0);
        m2mb_socket_bsd_fd_set(s, &set);
        m2mb_socket_bsd_close(s);
        const int other = m2mb_socket_bsd_socket(M2MB_SOCKET_INET, M2MB_SOCKET_DGRAM, 0);
        // By now s is closed and another socket may have its place; the entry must still be found
        // by its number.
        m2mb_socket_bsd_fd_clr(s, &set);
        m2mb_socket_bsd_close(other);
        if (s > highest) highest = s;
    }
    // It is 0 if each of the 100 clears has found its entry.
    result(set.count);
    // Both sockets are closed in every round, so a small number here means that numbers are used
    // again.
    result(highest);
}

void hoard(std::uint32_t) {
    int count = 0;
    while (m2mb_socket_bsd_socket(M2MB_SOCKET_INET, M2MB_SOCKET_DGRAM, 0) >= 0) ++count;
    // The sockets stay open, so a second run counts only what has become free since.
    result(count);
}

// ---- Raw IP

void on_raw(M2MB_IPRAW_T*, std::uint32_t event, std::uint16_t count, void*) {
    note("%u:%u ", event, count);
    m2mb_os_sem_put(events);
}

void echo(std::uint32_t) {
    constexpr std::uint8_t kEcho[] = {0x45, 0,  0,  28, 0, 1, 0, 0, 64,   1,    0x62, 0xD0, 10, 0,
                                      2,    15, 10, 0,  2, 2, 8, 0, 0xF7, 0xFD, 0,    1,    0,  1};
    M2MB_IPRAW_T* raw = nullptr;
    std::uint8_t reply[64] = {};
    m2mb_ipraw_init(&raw, on_raw, nullptr);
    // Three opens on one handle: with a bare 2 as family, with IPv4, and with IPv4 again.
    result(m2mb_ipraw_open(raw, 2, 1, 1));
    result(m2mb_ipraw_open(raw, M2MB_PDP_IPV4, 1, 1));
    result(m2mb_ipraw_open(raw, M2MB_PDP_IPV4, 1, 1));
    // Only a packet taken whole counts as accepted, and then the reply's event is awaited before
    // the read.
    await(m2mb_ipraw_send(raw, kEcho, sizeof kEcho) == sizeof kEcho);
    result(m2mb_ipraw_recv(raw, reply, sizeof reply));
    // In an IPv4 packet without options, byte 15 ends the source address and byte 20 is the first
    // after the header. After silence the zeros from above are printed.
    note("%x from %u type %u ", reply[0], reply[15], reply[20]);
    result(m2mb_ipraw_deinit(raw));
}

// ---- TLS

struct Secured {
    M2MB_SSL_CTXT_T* context = m2mb_ssl_create_ctxt();
    M2MB_SSL_CONFIG_T* config;
    M2MB_SSL_CONNECTION connection;
    // Written by the creation of the configuration and again by the securing of the socket, so the
    // later call decides what is read.
    int error = 99;

    Secured(int s, M2MB_SSL_VERSION version, const char* table) {
        constexpr std::uint8_t kSuites[] = {4, 6, 8, 9, 10, 11, 12, 13, 14};
        config = m2mb_ssl_create_config(m2mb_ssl_mode(version, M2MB_SSL_SERVER_AUTH), kSuites,
                                        sizeof kSuites, &error);
        // A null table leaves the context without a key, which refusals() uses.
        if (table != nullptr) m2mb_ssl_cert_load(context, M2MB_SSL_PSK_TABLE, table);
        connection = m2mb_ssl_secure_socket(config, context, s, &error);
    }
    ~Secured() {
        m2mb_ssl_shutdown(connection);
        // The names are close: delete_context takes the configuration, and delete_ctxt the
        // context.
        m2mb_ssl_delete_context(config);
        m2mb_ssl_delete_ctxt(context);
    }
};

int store_key() {
    constexpr char kTable[] = "id1:0A0B0C0D";
    // The size leaves out the terminator. The name "k" is what the Secured objects load later.
    return m2mb_ssl_cert_store(M2MB_SSL_PSK_TABLE, {.psk_table = {kTable, sizeof kTable - 1}}, "k");
}

int connected_to(std::uint32_t port, int type) {
    const int s = m2mb_socket_bsd_socket(M2MB_SOCKET_INET, type, 0);
    const M2MB_SOCKADDR_IN_T server = at(kHost, port);
    // The socket is bound to context 1 before it connects. The connect's result is not looked at,
    // so a failure shows in what follows.
    m2mb_socket_set_cid(s, 1);
    m2mb_socket_bsd_connect(s, &server, sizeof server);
    return s;
}

template <M2MB_SSL_VERSION kVersion, int kType>
void talk(std::uint32_t port) {
    const int s = connected_to(port, kType);
    char answer[20] = "";
    result(store_key());
    {
        const Secured link(s, kVersion, "k");
        result(m2mb_ssl_connect(link.connection));
        result(m2mb_ssl_write(link.connection, "ping\n", 5));
        // Reads at most 4 of 20 zeroed bytes, so the text stays terminated; an echoed "ping\n"
        // gives "ping".
        m2mb_ssl_read(link.connection, answer, 4);
    }
    note("%s ", answer);
    m2mb_socket_bsd_close(s);
}

void refusals(std::uint32_t) {
    constexpr std::uint8_t kTen[10] = {}, kUnknown[] = {55};
    // Zeros at first, so a call that reports nothing shows as 0.
    int errors[4] = {};
    m2mb_ssl_create_config(2, kTen, 10, &errors[0]);
    m2mb_ssl_create_config(2, kUnknown, 1, &errors[1]);
    m2mb_ssl_create_config(5, kTen, 1, &errors[2]);
    m2mb_ssl_create_config(0x302, kTen, 1, &errors[3]);
    for (const int error : errors) result(error);

    const M2MB_SSL_BYTES_T foreign{kForeign, 100};
    result(m2mb_ssl_cert_store(M2MB_SSL_CA_LIST, {.ca_list = {1, {&foreign}}}, "c"));
    result(m2mb_ssl_cert_store(M2MB_SSL_CA_LIST, {.ca_list = {11, {}}}, "c"));

    const auto [client, server] = connected_pair();
    store_key();
    // Deletes another kind under the same name; the key table "k" has to survive, as the links
    // below load it.
    m2mb_ssl_cert_delete(M2MB_SSL_CERTIFICATE, "k");
    // The temporary lives to the end of this statement, so the client is free again for the link
    // below.
    result(Secured(client, M2MB_SSL_TLS_1_2, nullptr).error);
    // Uses a number that is not from the pair, 11 times. What these attempts leave behind would be
    // missing for the link that follows.
    for (int i = 0; i < 11; ++i) Secured(12345, M2MB_SSL_TLS_1_2, "k");
    {
        const Secured link(client, M2MB_SSL_TLS_1_2, "k");
        result(link.error);
        // Passes a context where a configuration is expected; `link` still deletes both itself.
        result(m2mb_ssl_delete_context(reinterpret_cast<M2MB_SSL_CONFIG_T*>(link.context)));
    }
    result(m2mb_ssl_cert_delete(M2MB_SSL_PSK_TABLE, "k"));
    // The table has just been deleted, so this one is made without a stored key.
    result(Secured(server, M2MB_SSL_TLS_1_2, "k").error);
    m2mb_socket_bsd_close(client);
    m2mb_socket_bsd_close(server);
}

// Never returns.
void stay_busy(void* port) {
    store_key();
    const int s = connected_to(reinterpret_cast<std::uint32_t>(port), M2MB_SOCKET_STREAM);
    const Secured link(s, M2MB_SSL_TLS_1_2, "k");
    result(m2mb_ssl_connect(link.connection));
    M2MB_IPRAW_T* raw = nullptr;
    m2mb_ipraw_init(&raw, nullptr, nullptr);
    result(m2mb_ipraw_open(raw, M2MB_PDP_IPV4, 1, 1));
    result(m2mb_net_get_signal_info(network));
    // Keeps one end only. The other stays open and sends nothing, so the receive at the end has
    // nothing to return with.
    const int waiting = connected_pair().client;
    // Comes before the receive that blocks, so that busy() can go on while this task holds its
    // connections.
    m2mb_os_sem_put(events);
    char byte;
    m2mb_socket_bsd_recv(waiting, &byte, 1, 0);
}

void busy(std::uint32_t port) {
    // The port travels in the task's pointer argument, so no memory has to outlive this call.
    await(m2mb::make_task("busy", 205, 8192, stay_busy, reinterpret_cast<void*>(port)) != nullptr);
}

// ---- The command

void tell_clock(std::uint32_t) {
    M2MB_RTC_TIMEVAL_T now{};
    const int clock = m2mb_rtc_open("/dev/rtc0", 0);
    m2mb_rtc_ioctl(clock, M2MB_RTC_GET_TIMEVAL, &now);
    m2mb_rtc_close(clock);
    note("%u ", now.seconds);
}

// run() looks a step up by its name and passes it the number, 0 if none was given. "heard" does
// nothing, so its answer is just what has gathered.
constexpr struct {
    const char* name;
    void (*run)(std::uint32_t number);
} kSteps[] = {
    {"heard", [](std::uint32_t) {}},
    {"up", up},
    {"down", down},
    {"status", status},
    {"apn", apn},
    {"situation", situation},
    {"watch", watch},
    {"literal", literal},
    {"select", select},
    {"serve_many", serve_many},
    {"hoard", hoard},
    {"echo", echo},
    {"tls", talk<M2MB_SSL_TLS_1_2, M2MB_SOCKET_STREAM>},
    {"dtls", talk<M2MB_SSL_DTLS_1_2, M2MB_SOCKET_DGRAM>},
    {"refusals", refusals},
    {"busy", busy},
    {"clock", tell_clock},
};

// Drains the event count before a step, otherwise await() would take an older event for that of
// its own call.
void run(const M2MB_ATP_PARAM_T& input) {
    std::uint32_t number = 0;
    for (const char* digit = input.count > 1 ? input.parameters[1] : ""; *digit; ++digit) {
        // Builds the number digit by digit: "205" gives 2, 20, 205. Characters are not checked.
        number = number * 10 + (*digit - '0');
    }
    while (m2mb_os_sem_get(events, M2MB_OS_NO_WAIT) == M2MB_OS_SUCCESS) continue;
    for (const auto& step : kSteps) {
        if (std::strcmp(step.name, input.parameters[0]) == 0) step.run(number);
    }
}

// Only queues the instance. The steps wait for events and would hold up the parser's callback.
void on_command(M2MB_ATP_T*, std::uint32_t, std::uint32_t, const void* data, void*) {
    const std::uint32_t instance = *static_cast<const std::uint16_t*>(data);
    m2mb_os_q_tx(commands, &instance, M2MB_OS_NO_WAIT, 0);
}

}  // namespace

// One loop serves all commands: on_command queues the instance, this task fetches its input, runs
// the step, sends the gathered text and releases the command.
void module_main() {
    receive_nothing();
    // The queue and the semaphore are made before the handles, because the callbacks use them.
    commands = m2mb::make_queue("commands", 1, 20);
    events = m2mb::make_semaphore("events");
    for (M2MB_PDP_T*& handle : pdp) m2mb_pdp_init(&handle, on_context, nullptr);
    m2mb_net_init(&network, on_network, nullptr);
    m2mb_atp_init(&parser, nullptr, nullptr);
    m2mb_atp_register(parser, "#TRY", 0, on_command, nullptr);
    for (std::uint32_t instance; m2mb_os_q_rx(commands, &instance, M2MB_OS_WAIT_FOREVER) == 0;) {
        M2MB_ATP_PARAM_T* input = nullptr;
        m2mb_atp_get_input_data(parser, instance, &input);
        // A command without parameters runs no step and gets just what was heard.
        if (input->count != 0) run(*input);
        // Marks the end of an answer, also of one with nothing else in it.
        note(".");
        m2mb_atp_msgout(parser, instance, heard);
        heard[0] = '\0';
        m2mb_atp_release(parser, instance, M2MB_ATP_OK, 0);
    }
}
