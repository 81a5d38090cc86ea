// Real servers on the loopback, run as the calling user. The module reaches them at its gateway.
//
//     const Server web(nginx());
//     web.put("www/a", "hello");     // GET /a on web.port()
//
// A server's package is named in cmake/install.sh.
#pragma once

#include <array>
#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>

#include "platform/testing/host.h"

namespace testing_host {

// In the command and the files, {port}, {port2} and {port3} stand for free ports, {folder} for the
// server's own folder and {user} for the calling user.
struct Recipe {
    std::string command;  // a line of the shell; the program stays in the foreground
    std::map<std::string, std::string> files = {};  // by their paths in the folder
    std::string datagram = {};  // what a UDP server answers to; without it, TCP on {port}
};

class Server {
  public:
    // Returns when the server has answered. One that is missing, ends or stays silent fails the
    // test.
    explicit Server(const Recipe& recipe);

    std::uint16_t port(int number = 1) const { return ports_.at(number - 1); }
    const std::filesystem::path& folder() const { return folder_.path; }
    void put(const std::string& path, std::string_view content) const;
    std::string log() const;  // all that it has printed

  private:
    std::string fill(std::string text) const;

    const Folder folder_;
    const std::array<std::uint16_t, 3> ports_;
    std::optional<Program> program_;
};

// Serves the folder "www" on {port}, in both families. `more` stands in its block "server".
Recipe nginx(const std::string& more = "");

// Makes an authority, whose certificate becomes "AUTHORITY.pem". With the result as `more`, nginx
// serves {port2} over TLS too, certified by it as "web.test".
std::string certified_by(const std::filesystem::path& authority,
                         const std::string& key = "rsa:2048");

// Knows only the names that `options` give it, such as "--host-record=web.test,10.0.2.2".
Recipe dnsmasq(const std::string& options);

}  // namespace testing_host
