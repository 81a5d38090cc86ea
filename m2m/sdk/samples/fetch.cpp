// An application that fetches a page over TLS into the file "/mod/page". It trusts the authorities
// in "/mod/ca.pem".
//
//     AT#FETCH="web.test",8443,"/a"
//     #FETCH: 200,1048576                 the HTTP status, and the bytes of the body
//     OK
#include <cstring>

#include "m2m/m2mb/atp/atp.h"
#include "m2m/m2mb/fs/fs.h"
#include "m2m/m2mb/os/making.h"
#include "m2m/m2mb/pdp/pdp.h"
#include "m2m/m2mb/socket/socket.h"
#include "m2m/m2mb/ssl/ssl.h"
#include "m2m/m2mb/trace/trace.h"
#include "m2m/sdk/library/format.h"
#include "m2m/sdk/library/module.h"

// Takes a command apart, brings up the data context, resolves the host, connects, does the TLS
// handshake and writes the body of the answer to a file. The callback only puts the AT instance
// into a queue; one task takes the instances out, runs each fetch to its end and then releases the
// command. The context's callback wakes that task through a semaphore. As the fetches come one
// after the other, they can share one large buffer without a lock.
TRACE_SOURCE("fetch", TC_M2M_USER);

namespace {

constexpr std::uint8_t kCid = 1;
constexpr char kAuthorities[] = "fetch";  // their name in the store
// Bounds the wait for the context, and each receive on its own, not the fetch as a whole.
constexpr std::uint32_t kWaitSeconds = 30;

// `read_job` fills the host, the port and the path from the command; `transfer` and `read_body`
// fill the status and the bytes, which `run` reports.
struct Job {
    char host[128];
    std::uint32_t port;
    char path[256];
    std::uint32_t status, bytes;
};

M2MB_ATP_T* parser;
M2MB_PDP_T* pdp;
M2MB_OS_Q_T* commands;          // the AT instances that have one waiting
M2MB_OS_SEM_T* context_events;  // counts them
// In turn the certificates, the resolver's data, the request, the head, pieces of the body and the
// answer line. Each use destroys the one before. After the start only the task touches it.
char buffer[16384];

// ---- Texts

// Moves `text` behind the digits. False without any, or with too many.
bool read_number(const char*& text, std::uint32_t& number) {
    const char* const first = text;
    for (number = 0; *text >= '0' && *text <= '9'; ++text) number = number * 10 + (*text - '0');
    // Nine digits cannot overflow 32 bits. A longer number may have wrapped in the loop, but is
    // refused here.
    return text != first && text - first <= 9;
}

template <std::size_t kSize>
bool unquote(const char* text, char (&out)[kSize]) {
    const std::size_t length = std::strlen(text);
    // Unlike a parameter that is merely quoted, an empty one is refused: `""` has a length of 2.
    // The text inside must leave a byte for the terminator.
    if (length < 3 || length - 2 >= kSize || text[0] != '"' || text[length - 1] != '"')
        return false;
    std::memcpy(out, text + 1, length - 2);
    out[length - 2] = '\0';
    return true;
}

// What follows `word`, which is in lower case, or null.
const char* behind(const char* text, const char* word) {
    // Tries each position in turn. Setting bit 0x20 makes letters lower case but also changes
    // characters such as the line feed, so it is set on both sides. The test for the end of `text`
    // keeps a terminator from matching a space.
    for (; *text != '\0'; ++text) {
        std::size_t i = 0;
        while (word[i] != '\0' && (text[i] | 0x20) == (word[i] | 0x20) && text[i] != '\0') ++i;
        if (word[i] == '\0') return text + i;
    }
    return nullptr;
}

// ---- HTTP

// Leaves the status line and the headers in `buffer`.
bool read_head(M2MB_SSL_CONNECTION connection) {
    // One byte at a time, so that nothing of the body is taken from the connection before
    // `read_body` starts. The terminator is renewed each time, for the comparison here and for the
    // searches later. A head of more than 16383 bytes fails.
    for (std::size_t size = 1; size < sizeof buffer; ++size) {
        if (m2mb_ssl_read(connection, &buffer[size - 1], 1) != 1) return false;
        buffer[size] = '\0';
        if (size >= 4 && std::strcmp(&buffer[size - 4], "\r\n\r\n") == 0) return true;
    }
    return false;
}

// Without a Content-Length the body ends with the connection.
bool read_body(M2MB_SSL_CONNECTION connection, int file, Job& job) {
    // The line feed in front ties the name to the start of a line. The length must be read before
    // the loop, which overwrites the head; from then on `field` only tells whether there was one.
    const char* field = behind(buffer, "\ncontent-length:");
    std::uint32_t length = UINT32_MAX;
    while (field != nullptr && *field == ' ') ++field;
    if (field != nullptr && !read_number(field, length)) return false;
    while (job.bytes < length) {
        const std::uint32_t left = length - job.bytes;
        const int count =
            m2mb_ssl_read(connection, buffer, left < sizeof buffer ? left : sizeof buffer);
        // The end of the connection is the regular end only if no length was announced. With a
        // length of 1000 and 600 bytes received, it is a failure.
        if (count == 0) return field == nullptr;
        if (count < 0) return false;  // cut off
        if (m2mb_fs_write(file, buffer, count) != count) return false;
        job.bytes += count;
    }
    return true;
}

bool transfer(M2MB_SSL_CONNECTION connection, Job& job) {
    // HTTP/1.0 keeps the server from sending the body in chunks, which `read_body` does not take
    // apart.
    constexpr char kRequest[] =
        "GET %s HTTP/1.0\r\nHost: %s\r\nUser-Agent: fetch\r\nAccept: */*\r\n\r\n";
    module::print(buffer, sizeof buffer, kRequest, job.path, job.host);
    const int size = std::strlen(buffer);
    if (m2mb_ssl_write(connection, buffer, size) != size || !read_head(connection)) return false;
    // In "HTTP/1.1 200 OK" the status starts at offset 9, and `read_number` stops at the space
    // behind it. Its value is not judged: a 404 is a fetch that worked, with its page in the file.
    const char* status = buffer + std::strlen("HTTP/1.x ");
    if (std::strncmp(buffer, "HTTP/1.", 7) != 0 || !read_number(status, job.status)) return false;

    // Opened only now, so a fetch that fails earlier leaves the previous page alone. One that is
    // cut off later leaves a part of the new page.
    const int file = m2mb_fs_open("/mod/page", M2MB_O_WRONLY | M2MB_O_CREAT | M2MB_O_TRUNC, 0660);
    if (file < 0) return false;
    const bool is_whole = read_body(connection, file, job);
    // The close comes first in the condition, so that it also happens after a failed body.
    return m2mb_fs_close(file) == 0 && is_whole;
}

// ---- The steps. Those that answer a text give the name of the one that has failed, or null.

bool is_up() {
    std::uint8_t is_active = 0;
    return m2mb_pdp_get_status(pdp, kCid, &is_active) == m2mb::kDone && is_active;
}

// Old events are taken off the semaphore before the activation; otherwise one of them would end
// the wait at once. The result of the wait is not looked at, since `is_up` asks for the state
// itself.
bool bring_up() {
    while (m2mb_os_sem_get(context_events, M2MB_OS_NO_WAIT) == M2MB_OS_SUCCESS) continue;
    // Also when it is up: it would go down with the module that has activated it. A network that
    // gives only IPv6 refuses IPv4 (see docs/network-families.md).
    if (m2mb_pdp_activate(pdp, kCid, nullptr, nullptr, nullptr, M2MB_PDP_IPV4) != m2mb::kDone) {
        return false;
    }
    m2mb_os_sem_get(context_events, kWaitSeconds * 100);
    return is_up();
}

bool resolve(const Job& job, M2MB_SOCKADDR_IN_T& server) {
    M2MB_SOCKET_HOSTENT_T entry, *found = nullptr;
    int error = 0;
    if (m2mb_socket_bsd_get_host_by_name_2_r_cid(job.host, M2MB_SOCKET_INET, &entry, buffer,
                                                 sizeof buffer, &found, &error, kCid) != 0) {
        return false;
    }
    // Copied out at once, as the entry may refer to `buffer`, which the request overwrites.
    std::memcpy(&server.address, found->addresses[0], sizeof server.address);
    server.port = m2mb_socket_bsd_htons(job.port);
    return true;
}

// The context and the timeout are set before connecting, so the connection runs over that context
// and a silent server cannot hold the task forever.
bool connect(int s, const M2MB_SOCKADDR_IN_T& server) {
    const M2MB_SOCKET_TIMEVAL_T patience{kWaitSeconds, 0};
    return m2mb_socket_set_cid(s, kCid) == 0 &&
           m2mb_socket_bsd_set_sock_opt(s, M2MB_SOCKET_SOL_SOCKET, M2MB_SOCKET_SO_RCVTIMEO,
                                        &patience, sizeof patience) == 0 &&
           m2mb_socket_bsd_connect(s, &server, sizeof server) == 0;
}

// Until the handshake is through, each failure counts as "handshake", also a missing certificate.
// The socket stays the caller's; the two TLS objects are released here, each only if it was made.
const char* fetch_over(int s, Job& job) {
    int error = 0;
    M2MB_SSL_CTXT_T* context = m2mb_ssl_create_ctxt();
    M2MB_SSL_CONFIG_T* config = m2mb_ssl_create_config(
        m2mb_ssl_mode(M2MB_SSL_TLS_1_2, M2MB_SSL_SERVER_AUTH), nullptr, 0, &error);
    const char* failed = "handshake";
    if (context != nullptr && config != nullptr &&
        m2mb_ssl_cert_load(context, M2MB_SSL_CA_LIST, kAuthorities) == 0) {
        const M2MB_SSL_CONNECTION connection = m2mb_ssl_secure_socket(config, context, s, &error);
        if (connection != 0 && m2mb_ssl_connect(connection) == 0) {
            failed = transfer(connection, job) ? nullptr : "transfer";
            m2mb_ssl_shutdown(connection);
        }
    }
    if (config != nullptr) m2mb_ssl_delete_context(config);
    if (context != nullptr) m2mb_ssl_delete_ctxt(context);
    return failed;
}

const char* fetch(Job& job) {
    M2MB_SOCKADDR_IN_T server;
    if (!bring_up()) return "context";
    if (!resolve(job, server)) return "resolve";
    const int s = m2mb_socket_bsd_socket(M2MB_SOCKET_INET, M2MB_SOCKET_STREAM, 0);
    if (s < 0) return "connect";
    const char* failed = connect(s, server) ? fetch_over(s, job) : "connect";
    m2mb_socket_bsd_close(s);
    return failed;
}

// ---- The command

bool read_job(std::uint32_t instance, Job& job) {
    M2MB_ATP_PARAM_T* input = nullptr;
    if (m2mb_atp_get_input_data(parser, instance, &input) != m2mb::kDone) return false;
    if (input->type != M2MB_ATP_SET || input->count != 3) return false;
    const char* port = input->parameters[1];
    // The test for the terminator refuses a port such as 80x, and the limit lets `resolve` narrow
    // it to 16 bits.
    return unquote(input->parameters[0], job.host) && unquote(input->parameters[2], job.path) &&
           read_number(port, job.port) && *port == '\0' && job.port <= UINT16_MAX;
}

bool run(std::uint32_t instance) {
    // Must start as zeros, because `read_body` adds to `bytes`.
    Job job{};
    if (!read_job(instance, job)) return false;
    const char* failed = fetch(job);
    if (failed != nullptr) {
        module::print(buffer, sizeof buffer, "#FETCH: failed at %s", failed);
    } else {
        module::print(buffer, sizeof buffer, "#FETCH: %u,%u", job.status, job.bytes);
    }
    m2mb_atp_msgout(parser, instance, buffer);
    return failed == nullptr;
}

// All commands of a module come in one task, so none should wait there.
void work(void*) {
    // The command stays open from `on_command` until the release here, so the host gets its OK or
    // ERROR only after the whole fetch.
    for (std::uint32_t instance;;) {
        if (m2mb_os_q_rx(commands, &instance, M2MB_OS_WAIT_FOREVER) != M2MB_OS_SUCCESS) return;
        m2mb_atp_release(parser, instance, run(instance) ? M2MB_ATP_OK : M2MB_ATP_ERROR, 0);
    }
}

void on_command(M2MB_ATP_T*, std::uint32_t event, std::uint32_t, const void* data, void*) {
    if (event != M2MB_ATP_COMMAND) return;
    const std::uint32_t instance = *static_cast<const std::uint16_t*>(data);
    // It does not wait for room: when the queue is full, the command ends with ERROR at once.
    if (m2mb_os_q_tx(commands, &instance, M2MB_OS_NO_WAIT, 0) != M2MB_OS_SUCCESS) {
        m2mb_atp_release(parser, instance, M2MB_ATP_ERROR, 0);
    }
}

// Any event wakes the task, whatever it says.
void on_context(M2MB_PDP_T*, std::uint32_t, std::uint8_t, void*) {
    m2mb_os_sem_put(context_events);
}

bool store_authorities() {
    const int file = m2mb_fs_open("/mod/ca.pem", M2MB_O_RDONLY);
    if (file < 0) return false;
    const int size = m2mb_fs_read(file, buffer, sizeof buffer);
    m2mb_fs_close(file);
    // A full buffer may mean that the file goes on, so it is refused; 16383 bytes are the most.
    if (size <= 0 || size == sizeof buffer) return false;
    const M2MB_SSL_BYTES_T certificates{buffer, static_cast<std::uint32_t>(size)};
    return m2mb_ssl_cert_store(M2MB_SSL_CA_LIST, {.ca_list = {1, {&certificates}}}, kAuthorities) ==
           0;
}

}  // namespace

// The queue, the semaphore and the context handle exist before the task starts, and the command is
// registered last, so no callback finds something it needs missing. The certificates go through
// `buffer` before the task can use it.
void module_main() {
    constexpr std::uint32_t kPriority = 210, kStackSize = 8192, kInstances = 5;
    if (!store_authorities()) {
        TRACE(ERROR, "/mod/ca.pem is missing or of no use");
        m2mb_ssl_cert_delete(M2MB_SSL_CA_LIST, kAuthorities);  // those of an earlier start
    }
    commands = m2mb::make_queue("commands", 1, kInstances * sizeof(std::uint32_t));
    context_events = m2mb::make_semaphore("context");
    const bool is_ready =
        commands != nullptr && context_events != nullptr &&
        m2mb_pdp_init(&pdp, on_context, nullptr) == m2mb::kDone &&
        m2mb::make_task("fetch", kPriority, kStackSize, work, nullptr) != nullptr &&
        m2mb_atp_init(&parser, nullptr, nullptr) == m2mb::kDone &&
        m2mb_atp_register(parser, "#FETCH", 0, on_command, nullptr) == m2mb::kDone;
    if (!is_ready) TRACE(ERROR, "no command #FETCH");
}
