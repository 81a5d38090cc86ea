/*
 * Starts a server program in a folder of its own and waits until it answers on its port. The
 * constructor picks the ports, writes the recipe's files with their placeholders filled in, starts
 * the command and then probes it again and again. The functions after it build recipes for
 * particular servers, whose text still holds placeholders for the constructor to fill.
 */
#include "platform/testing/server.h"

#include <netinet/in.h>
#include <poll.h>
#include <pwd.h>
#include <sys/socket.h>
#include <unistd.h>

#include <utility>

namespace testing_host {
namespace {

using namespace std::string_literals;

constexpr int kAnswerWaitMs = 100;

bool answers(std::uint16_t port, const std::string& datagram) {
    const sockaddr_in address{AF_INET, htons(port), {htonl(INADDR_LOOPBACK)}, {}};
    pollfd socket{::socket(AF_INET, datagram.empty() ? SOCK_STREAM : SOCK_DGRAM, 0), POLLIN, 0};
    // For TCP a connection is proof enough. For UDP this only sets the peer and succeeds with
    // nobody there, so an answer is needed too.
    bool there =
        ::connect(socket.fd, reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0;
    if (there && !datagram.empty()) {
        char answer;
        // The poll also returns 1 for an error, such as a closed port; only the read tells an
        // answer from that.
        there = ::send(socket.fd, datagram.data(), datagram.size(), 0) > 0 &&
                ::poll(&socket, 1, kAnswerWaitMs) == 1 && ::recv(socket.fd, &answer, 1, 0) == 1;
    }
    ::close(socket.fd);
    return there;
}

std::string user() {
    const passwd* const entry = ::getpwuid(::getuid());
    return entry != nullptr ? entry->pw_name : "nobody";
}

}  // namespace

// The folder and ports are members set before this body, because the files and the command are
// filled with them.
Server::Server(const Recipe& recipe) : ports_{free_port(), free_port(), free_port()} {
    for (const auto& [path, content] : recipe.files) put(path, fill(content));
    // With exec the server takes the place of the shell, so the program's id and its signals are
    // the server's own.
    program_.emplace(std::vector{"sh"s, "-c"s, "exec " + fill(recipe.command)},
                     Program::Files{.log = folder() / "log"});
    const auto settled = [&] { return program_->has_ended() || answers(port(), recipe.datagram); };
    // The wait also stops early for a program that has ended, so that case is asked for again.
    if (!eventually(settled) || program_->has_ended()) {
        give_up("no answer from " + recipe.command + "\n" + log());
    }
}

void Server::put(const std::string& path, std::string_view content) const {
    write_file(folder() / path, content);
}

std::string Server::log() const { return read_file(folder() / "log"); }

std::string Server::fill(std::string text) const {
    const std::pair<std::string_view, std::string> values[] = {
        {"{port}", std::to_string(port(1))},
        {"{port2}", std::to_string(port(2))},
        {"{port3}", std::to_string(port(3))},
        {"{folder}", folder()},
        {"{user}", user()},
    };
    for (const auto& [name, value] : values) {
        // Goes on behind the inserted value, so a value that contains its own placeholder cannot
        // loop for ever.
        for (auto at = text.find(name); at != text.npos; at = text.find(name, at + value.size())) {
            text.replace(at, name.size(), value);
        }
    }
    return text;
}

Recipe nginx(const std::string& more) {
    const std::string configuration = R"(
        daemon off; master_process off; pid pid; error_log stderr;
        events {}
        http {
            access_log log;
            client_body_temp_path .; proxy_temp_path .; fastcgi_temp_path .;
            uwsgi_temp_path .; scgi_temp_path .;
            server { listen 127.0.0.1:{port}; listen [::1]:{port}; root www; )" +
                                      more + "}}";
    return {"nginx -p {folder} -c nginx.conf -e stderr", {{"nginx.conf", configuration}}};
}

// The path is the common start of all the names written: for "ca" they are ca.names, ca.key,
// ca.pem, ca-web.key and ca-web.pem. It stands unquoted in a line of the shell, so it must hold no
// spaces.
std::string certified_by(const std::filesystem::path& authority, const std::string& key) {
    const std::string at = authority;
    write_file(at + ".names", "subjectAltName=DNS:web.test,IP:10.0.2.2");
    const std::string request = "openssl req -newkey " + key + " -nodes 2>/dev/null ";
    shell(request + "-x509 -subj /CN=" + authority.filename().string() + " -keyout " + at +
          ".key -out " + at + ".pem && " + request + "-subj /CN=web.test -keyout " + at +
          "-web.key | openssl x509 -req -extfile " + at + ".names -CA " + at + ".pem -CAkey " + at +
          ".key -out " + at + "-web.pem 2>/dev/null");
    return "listen 127.0.0.1:{port2} ssl; ssl_certificate " + at +
           "-web.pem; ssl_certificate_key " + at + "-web.key;";
}

// The datagram starts with a zero byte. Without the suffix s it would be an empty string, and the
// server would be probed over TCP.
Recipe dnsmasq(const std::string& options) {
    return {
        .command =
            "dnsmasq --no-daemon --conf-file=/dev/null --no-resolv --no-hosts --log-queries "
            "--bind-interfaces --listen-address=127.0.0.1,::1 --port={port} " +
            options,
        .datagram = "\0\1\1\0\0\1\0\0\0\0\0\0\0\0\1\0\1"s,  // the address of the root
    };
}

}  // namespace testing_host
