// For tests: the small LwM2M server of this folder (docs/lwm2m-server.md has its commands and
// lines), and the CoAP servers of the host.
//
//     testing_coap::Peer peer({"--psk", "secret"});
//     ...                                   // a device registers at 10.0.2.2 and peer.port()
//     EXPECT_EQ(peer.next_line(), "device POST /rd?ep=x </1/0>");
//     EXPECT_EQ(peer.ask("get /1/0/1"), "answer 2.05 200");
#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "platform/testing/host.h"
#include "platform/testing/server.h"

namespace testing_coap {

class Peer {
  public:
    // Returns when it listens, on free ports unless the options name one.
    explicit Peer(const std::vector<std::string>& options = {});
    ~Peer();

    std::uint16_t port() const { return port_; }
    std::uint16_t secure_port() const { return port_ + 1; }

    void say(const std::string& lines) const;
    // Waits for the oldest line that begins so and has not been taken, and takes it. Empty when
    // none comes.
    std::string next_line(std::string_view start = "");
    std::string ask(const std::string& command);  // its line "answer ..." or "no answer"
    std::vector<std::string> take_lines();        // all that are there now
    std::string errors() const;                   // what its library has logged
    void freeze() const;                          // from now on it hears nothing

    // What is done between two looks at its output. A test that runs the firmware in its own
    // process lets the kernel run here: `[] { testing_kernel::sleep_ms(10); }`.
    std::function<void()> pause;

  private:
    void read_lines();
    std::string take_first(const std::function<bool(const std::string&)>& fits);

    const testing_host::Folder folder_;
    int input_ = -1;
    std::optional<testing_host::Program> program_;
    std::size_t read_ = 0;
    std::vector<std::string> lines_;
    std::uint16_t port_ = 0;
};

std::string bootstrap_commands();  // the file bootstrap.txt

// One of the programs `coap-server-*` and `coap-rd-*` with its options, on {port}; with a key or a
// certificate it has DTLS on the port behind that.
testing_host::Recipe server(const std::string& command);

}  // namespace testing_coap
