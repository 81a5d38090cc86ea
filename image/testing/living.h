// The whole firmware in the test's own process, on the virtual clock, with users that work by
// themselves: a customer module reports its positions to a broker over TLS, and both LwM2M clients
// are registered over DTLS and observed.
#pragma once

#include <optional>
#include <thread>

#include "core/kernel/start.h"
#include "core/kernel/testing.h"
#include "image/options.h"
#include "image/start.h"
#include "image/testing/lwm2m.h"
#include "image/testing/scripted.h"
#include "platform/hw/uart/testing.h"
#include "platform/kernel/kernel.h"

namespace testing_image {

// Asks at a port, and gives all that comes up to the text.
template <typename Port>
std::string ask(Port& port, const std::string& command, const std::string& text = "\nOK\r\n") {
    std::string heard;
    port.send(command + '\r');
    for (int turn = 0; turn < 3000 && heard.find(text) == heard.npos; ++turn) {
        // The host moves a terminal's bytes in its own time.
        if (turn > 10) std::this_thread::sleep_for(std::chrono::milliseconds(1));
        testing_kernel::sleep_ms(20);
        heard += port.received();
    }
    EXPECT_NE(heard.find(text), heard.npos) << command << ": " << heard;
    return heard;
}

// A program of the PC at a serial port of the cable.
class Terminal {
  public:
    explicit Terminal(const std::filesystem::path& port)
        : file_(::open(port.c_str(), O_RDWR | O_NOCTTY | O_NONBLOCK | O_CLOEXEC)), line_(file_) {
        EXPECT_GE(file_, 0) << port;
    }

    int file() const { return file_; }
    void send(std::string_view text) const {
        EXPECT_EQ(std::ssize(text), ::write(file_, text.data(), text.size()));
    }
    std::string received() const {
        std::string all;
        char part[4096];
        for (ssize_t count; (count = ::read(file_, part, sizeof part)) > 0;)
            all.append(part, count);
        return all;
    }

  private:
    const int file_;
    const Line line_;  // closes it
};

// Once a process: starts the firmware, and stops it when `body` has run in a thread of it. The host
// gets the first serial port, and the modem the folder's "script", if there is one.
inline void live_in(const Folder& folder, std::optional<testing_uart::Host>& host,
                    std::function<void()> body, bool has_usb_cable = true) {
    const std::string flash = folder.path / "flash", usb = folder.path / "usb",
                      script = folder.path / "script";
    std::vector<const char*> words{"image", "--flash", flash.c_str(), "--uart1", "none"};
    if (has_usb_cable) words.insert(words.end(), {"--usb", usb.c_str()});
    if (std::filesystem::exists(script)) words.insert(words.end(), {"--modem", script.c_str()});
    ASSERT_TRUE(options_apply(words.size(), const_cast<char**>(words.data())));
    ASSERT_TRUE(start_board());
    host.emplace(0);
    static const std::function<void()> life = std::move(body);
    EXPECT_EQ(0, kron_start([] {
                  testing_kernel::spawn("life", 252, [] {
                      life();
                      kernel::stop(0);
                  });
                  start_firmware();
              }));
}

class Living {
  public:
    // With these customer modules beside the reporter, and what happens to the modem.
    explicit Living(int report_interval_s, std::vector<std::filesystem::path> more = {},
                    const std::string& script = "", bool has_dtls = true)
        : agent_key(has_dtls ? "0123456789abcdef" : ""), client_key(agent_key) {
        testing_host::write_file(folder.path / "script", script);
        more.insert(more.begin(), REPORTER_IMAGE);
        install(folder, more);
        put(folder, "mod/broker.port", std::to_string(broker.port()));
        put(folder, "mod/broker.pem", scripted::Broker::own.certificate);
        put(folder, "mod/interval", std::to_string(report_interval_s));
        install_agent(folder, agent_server.port(), 60, agent_key);
        install_client(folder, client_server.port(), 40, client_key);
    }

    void live(std::function<void()> body) { live_in(folder, uart, std::move(body)); }

    // Whether that comes at the serial port in time.
    bool answers(const char* command, const char* text, std::uint32_t ms) {
        uart->received();
        uart->send(command);
        testing_kernel::sleep_ms(ms);
        return uart->received().find(text) != std::string::npos;
    }

    const Folder folder;
    scripted::Listener<scripted::Broker> broker;
    const std::string agent_key, client_key;
    scripted::Manager agent_server{"module", agent_key, "3/0/14", {"+01:00", "+02:00"}};
    scripted::Manager client_server{"me", client_key, "1/0/5", {"86400", "86401"}};
    std::optional<testing_uart::Host> uart;
};

}  // namespace testing_image
