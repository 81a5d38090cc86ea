/*
 * A CoAP peer for the command line, reachable on the loopback addresses only. It reads its
 * options, opens a UDP port and, with a key or certificate, a DTLS port one above it, and prints
 * the port number. Then a single thread loops over standard input and the library's sockets. Input
 * lines are kept as text and run in order, each only when the one before is done and no answer is
 * awaited. The end of the input doesn't end the program.
 */
#include <netinet/in.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstdlib>

#include "peer.h"
#include "words.h"

namespace peer {
namespace {

constexpr char kUsage[] =
    "Options: [--port 5683] [--psk KEY] [--cert FILE --ca FILE] [--wait SECONDS]";

struct Options {
    std::uint16_t port = COAP_DEFAULT_PORT;
    std::string key, certificate, authority;
    std::chrono::seconds patience{10};

    bool is_secure() const { return !key.empty() || !certificate.empty(); }
};

// Ends the program with status 2, so callers need no path for failure.
[[noreturn]] void give_up(const std::string& why) {
    std::fprintf(stderr, "%s\n", why.c_str());
    std::exit(2);
}

template <typename Value>
Value required(const std::optional<Value>& value) {
    if (!value) give_up(kUsage);
    return *value;
}

Options read_options(char** words) {
    Options options;
    // Options come in pairs of name and value. A name without a value is caught before the step by
    // two could pass the null that ends the list.
    for (; words[0] != nullptr; words += 2) {
        const std::string_view name = words[0];
        if (words[1] == nullptr) give_up(kUsage);
        if (name == "--port") {
            // One less than the largest port, because DTLS takes the next one: 65534 leaves 65535.
            options.port = required(read_number(words[1], UINT16_MAX - 1));
        } else if (name == "--wait") {
            options.patience = std::chrono::seconds(required(read_number(words[1], UINT16_MAX)));
        } else if (name == "--psk") {
            options.key = required(read_value(words[1]));
        } else if (name == "--cert" || name == "--ca") {
            if (::access(words[1], R_OK) != 0) give_up(std::string("Cannot read ") + words[1]);
            (name == "--ca" ? options.authority : options.certificate) = words[1];
        } else {
            give_up(kUsage);
        }
    }
    // A certificate and its authority are of use only together.
    if (options.certificate.empty() != options.authority.empty()) give_up(kUsage);
    return options;
}

// ---- Ports

coap_address_t loopback(int family, std::uint16_t port) {
    coap_address_t address;
    coap_address_init(&address);
    if (family == AF_INET) {
        address.addr.sin = {AF_INET, htons(port), {htonl(INADDR_LOOPBACK)}, {}};
        address.size = sizeof address.addr.sin;
    } else {
        address.addr.sin6 = {AF_INET6, htons(port), 0, in6addr_loopback, 0};
    }
    return address;
}

// The port that a socket could be bound to, or 0. The library itself would share one that is taken.
std::uint16_t try_port(int family, std::uint16_t port) {
    // Binds a socket of its own for a moment. With port 0 the system picks one, and its number is
    // read back before the socket is closed. A socket that couldn't be made fails in `bind` and
    // gives 0 too.
    coap_address_t address = loopback(family, port);
    const int socket = ::socket(family, SOCK_DGRAM, 0);
    const bool bound = ::bind(socket, &address.addr.sa, address.size) == 0 &&
                       ::getsockname(socket, &address.addr.sa, &address.size) == 0;
    ::close(socket);
    return bound ? coap_address_get_port(&address) : 0;
}

bool has_ipv6() { return try_port(AF_INET6, 0) != 0; }

bool is_free(std::uint16_t port) {
    // Zero is refused because `free_pair` asks for `port + 1`, which wraps from 65535 to 0, and
    // binding to 0 would succeed and say nothing about a port.
    return port != 0 && try_port(AF_INET, port) != 0 &&
           (!has_ipv6() || try_port(AF_INET6, port) != 0);
}

// Tries ports that the system picks until one and its successor are free in both families. Nothing
// reserves them afterwards, so `listen` checks again.
std::uint16_t free_pair() {
    for (;;) {
        const std::uint16_t port = try_port(AF_INET, 0);
        if (port == 0) give_up("No port is free.");
        if (is_free(port) && is_free(port + 1)) return port;
    }
}

void listen(coap_context_t* context, std::uint16_t port, coap_proto_t protocol) {
    const coap_address_t four = loopback(AF_INET, port), six = loopback(AF_INET6, port);
    if (!is_free(port) || coap_new_endpoint(context, &four, protocol) == nullptr ||
        (has_ipv6() && coap_new_endpoint(context, &six, protocol) == nullptr)) {
        give_up("Port " + std::to_string(port) + " is taken.");
    }
}

// The key holds for every identity. The library keeps pointers into `options`.
void secure(coap_context_t* context, const Options& options) {
    if (!options.certificate.empty()) {
        coap_dtls_pki_t setup{};
        setup.version = COAP_DTLS_PKI_SETUP_VERSION;
        // The device has to show a certificate as well, and it must lead to the given authority.
        setup.verify_peer_cert = setup.check_common_ca = setup.cert_chain_validation = 1;
        setup.cert_chain_verify_depth = 3;
        setup.pki_key.key_type = COAP_PKI_KEY_PEM;
        // The same file serves as certificate and as private key, so it has to contain both.
        setup.pki_key.key.pem = {options.authority.c_str(), options.certificate.c_str(),
                                 options.certificate.c_str()};
        if (!coap_context_set_pki(context, &setup)) give_up("The certificate is of no use.");
    }
    if (!options.key.empty()) {
        coap_dtls_spsk_t setup{};
        setup.version = COAP_DTLS_SPSK_SETUP_VERSION;
        setup.psk_info.key = {options.key.size(),
                              reinterpret_cast<const std::uint8_t*>(options.key.data())};
        if (!coap_context_set_psk2(context, &setup)) give_up("The key is of no use.");
    }
}

// ---- The loop

class Input {
  public:
    // `poll` skips a negative descriptor. Without that, an input that has ended would stay
    // readable and keep the loop spinning.
    int file() const { return has_ended_ ? -1 : STDIN_FILENO; }

    void read() {
        char piece[4096];
        const ssize_t count = ::read(STDIN_FILENO, piece, sizeof piece);
        if (count < 0 && errno == EINTR) return;
        has_ended_ = count <= 0;
        // The end of the input adds a line break, so that a last line without one still runs.
        text_ += has_ended_ ? std::string_view("\n") : std::string_view(piece, count);
    }

    // Up to the first line that has to wait. Until when an answer is awaited.
    std::optional<Clock::time_point> run() {
        for (;;) {
            // While an answer is outstanding no further line runs; the caller sleeps until the
            // deadline at most and calls again.
            if (const auto deadline = await_answer()) return deadline;
            const std::size_t end = text_.find('\n');
            if (end == text_.npos) return {};
            std::string_view line(text_.data(), end);
            if (line.ends_with('\r')) line.remove_suffix(1);
            // The line stays in `text_` and is tried again on the next turn.
            if (!run_command(line)) return {};
            // Only now, since `line` points into this text.
            text_.erase(0, end + 1);
        }
    }

  private:
    std::string text_;
    bool has_ended_ = false;
};

[[noreturn]] void serve(coap_context_t* context) {
    Input input;
    for (;;) {
        device_session();  // lets go of one that has ended
        const auto answer_due = input.run();
        // An upper bound for when nothing is due; the earliest due time replaces it.
        auto wake = Clock::now() + std::chrono::hours(1);
        for (const auto due : {send_late_replies(), answer_due}) {
            wake = std::min(wake, due.value_or(wake));
        }
        // Rounded up: rounded down, the last fraction of a millisecond would become a pause of 0
        // and the loop would spin until the time came. A time already past is raised to 0, as a
        // negative pause would wait without end.
        const auto pause = std::chrono::ceil<std::chrono::milliseconds>(wake - Clock::now());
        pollfd files[] = {{input.file(), POLLIN, 0},
                          {coap_context_get_coap_fd(context), POLLIN, 0}};
        ::poll(files, 2, std::max<int>(pause.count(), 0));
        // A line holds for the datagrams that were sent after it.
        files[0].revents != 0 ? input.read() : void(coap_io_process(context, COAP_IO_NO_WAIT));
    }
}

}  // namespace
}  // namespace peer

int main(int, char** words) {
    using namespace peer;
    const Options options = read_options(words + 1);
    coap_startup();
    coap_set_log_handler([](coap_log_t, const char* text) { std::fputs(text, stderr); });
    coap_context_t* context = coap_new_context(nullptr);
    if (context == nullptr) give_up("No memory.");
    secure(context, options);

    // Port 0 asks for any free pair, also when only the first of the two will be used.
    const std::uint16_t port = options.port != 0 ? options.port : free_pair();
    listen(context, port, COAP_PROTO_UDP);
    if (options.is_secure()) listen(context, port + 1, COAP_PROTO_DTLS);
    serve_device(context);
    hear_answers(context, options.patience);
    // Printed when the endpoints are open, so whoever reads this line can send at once, and learns
    // the port that was picked for `--port 0`.
    print("listening " + std::to_string(port));
    serve(context);
}
