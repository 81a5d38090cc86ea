// A host restarts at a random moment of an upload, a message, a multiplexer's frame or an agent's
// session. The next one does what hosts do: it asks, resets, and closes a multiplexer that may be
// left. It is answered within 30 seconds, and no half file has replaced a whole one.
//
// LONG_RUN=SEED makes it some hundred restarts of that seed.
#include <random>

#include "dataservices/tethering/cmux/testing.h"
#include "image/testing/living.h"

namespace {

using namespace testing_cmux;
using testing_kernel::sleep_ms;

constexpr char kFile[] = "mod/whole.bin", kWhole[] = "a whole file";
constexpr int kPatience = 30;

struct Port {
    const char* name;
    bool is_usb, has_dtr, is_bridged;
};

class Hosts : public testing::TestWithParam<Port> {
  protected:
    Hosts() {
        testing_image::put(folder_, kFile, kWhole);
        if (port_.is_bridged) testing_image::put(folder_, "nv/item_files/rdm_map", "8 1\n");
        const auto files = folder_.path / "flash/files/lwm2m";
        std::filesystem::copy(AGENT_EXAMPLE, files, std::filesystem::copy_options::recursive);
    }

    void live() {
        const char* const seed = std::getenv("LONG_RUN");
        if (seed != nullptr) random_.seed(std::atoi(seed));
        testing_image::live_in(folder_, uart_, [&] {
            sleep_ms(20'000);
            open();
            for (int i = 0; i < (seed != nullptr ? 300 : 8) && !HasFailure(); ++i) restart_in(i);
            if (!port_.is_bridged) restart_in_a_session();
        });
    }

  private:
    int any(int below) { return int(random_() % below); }

    // ---- The host's end

    void open() {
        if (port_.is_usb) {
            usb_.emplace(folder_.path / "usb/MDM");
        } else if (port_.has_dtr) {
            uart_.emplace(0);
        }
    }
    void restart() {
        if (port_.has_dtr) {
            usb_.reset();
            if (!port_.is_usb) uart_->hang_up();
        }
        wait(1000 + any(5000));
        open();
    }
    void wait(int ms) {
        for (; ms > 0; ms -= 20) {
            // The host moves a terminal's bytes in its own time.
            if (port_.is_usb) std::this_thread::sleep_for(std::chrono::milliseconds(1));
            sleep_ms(20);
        }
    }
    std::string talk(const std::string& bytes, int ms = 1000) {
        if (port_.is_usb) {
            usb_->send(bytes);
        } else {
            uart_->send(bytes);
        }
        wait(ms);
        return port_.is_usb ? usb_->received() : uart_->received();
    }
    void expect(const std::string& bytes, const char* answer) {
        const std::string heard = talk(bytes);
        EXPECT_NE(heard.find(answer), heard.npos) << doing_ << ": " << bytes << " -> " << heard;
    }

    // ---- What it leaves

    void upload(const std::string& command, const char* prompt) {
        doing_ = command;
        expect(command + '\r', prompt);
        for (int blocks = any(10); blocks > 0; --blocks) talk(std::string(512, 'x'), 50);
    }
    void write_message() {
        doing_ = "a message";
        expect("AT+CMGF=1\r", "OK");
        expect("AT+CMGS=\"123\"\r", "> ");
        talk(std::string(any(100), 'x'));
    }
    void multiplex() {
        doing_ = "a multiplexer";
        const bool is_long = any(2) != 0;
        expect(is_long ? "AT+CMUX=0,0,,1500\r" : "AT+CMUX=0\r", "OK");
        talk(sabm(0) + sabm(1) + msc(1, kReady));
        if (any(2) != 0) expect(uih(1, "ATD*99#\r"), "CONNECT");
        const std::string frame = uih(1, std::string(is_long ? 1500 : 31, 'x'));
        talk(frame.substr(0, any(frame.size())), 100);
        if (any(2) == 0) return;
        restart();
        // That is no restart for a multiplexer whose channels are closed with the port.
        if (!port_.is_bridged && port_.has_dtr) return;
        wait_for("a channel", [&, is_first = true]() mutable {
            const std::string opens = sabm(0) + sabm(1) + msc(1, kReady);
            return (std::exchange(is_first, false) ? opens : "") + uih(1, "AT\r");
        });
    }

    void restart_in(int kind) {
        switch (kind % 4) {
            case 0:
                if (port_.is_bridged) return;
                upload("AT#M2MWRITE=\"/mod/whole.bin\",5000,1", ">>>");
                break;
            case 1:
                if (port_.is_bridged) return;
                upload("AT#OTAUPW", "CONNECT");
                break;
            case 2:
                if (!port_.has_dtr) return;  // only Escape ends it there
                write_message();
                break;
            default:
                multiplex();
        }
        restart();
        find_module();
        EXPECT_EQ(testing_host::read_file(folder_.path / "flash/files" / kFile), kWhole) << doing_;
    }

    // It rings for a host that has not heard it.
    void restart_in_a_session() {
        doing_ = "a session";
        expect("AT#LWM2MENA=1,1,1\r", "OK");
        restart();
        find_module();
        const std::string heard = talk("", 70'000);
        EXPECT_NE(heard.find("#LWM2MRING: "), heard.npos) << heard;
    }

    // ---- What the next one does

    template <typename Next>
    void wait_for(const char* what, Next next) {
        std::string heard;
        for (int second = 0; second < kPatience; ++second) {
            heard += talk(next());
            if (heard.find("\r\nOK\r\n") != heard.npos) return;
        }
        ADD_FAILURE() << what << " after " << doing_ << ": " << heard;
    }
    void find_module() {
        const std::string steps[] = {"AT\r", "AT\r", "ATZ\r", "ATE0\r", uih(0, "\xC3\x01")};
        wait_for("the module", [&, i = 0]() mutable { return steps[i++ % std::size(steps)]; });
        talk("");
        for (const char* command : {"AT\r", "ATE0\r", "AT+CMUX=0\r"}) expect(command, "OK");
        talk(sabm(0) + sabm(1) + msc(1, kReady));
        expect(uih(1, "AT\r"), "OK");
        talk(uih(0, "\xC3\x01"));
        expect("AT\r", "OK");
    }

    const Port port_ = GetParam();
    const testing_image::Folder folder_;
    std::optional<testing_uart::Host> uart_;
    std::optional<testing_image::Terminal> usb_;
    std::minstd_rand random_{5};
    std::string doing_;
};

TEST_P(Hosts, ThatRestartFindTheModuleAgain) { live(); }
INSTANTIATE_TEST_SUITE_P(, Hosts,
                         testing::Values(Port{"Uart", false, true, false},
                                         Port{"UartWithoutDtr", false, false, false},
                                         Port{"Usb", true, true, false},
                                         Port{"BridgedUart", false, true, true},
                                         Port{"BridgedUartWithoutDtr", false, false, true}),
                         [](const auto& one) { return one.param.name; });

}  // namespace
