/*
 * Runs the bridge in the test kernel against simulated ports and checks what the host and the
 * modem see. `run` starts the modem, the port layer and the bridge, then calls the test's body.
 * There, bytes typed into a `Host` go through the bridge, and `talk` hands back what came in
 * return. `Channels` does the same on the UART in multiplexer frames. The two hosts and
 * `told_modem` are globals that `run` does not reset, so a rate or a line changed in a body stays
 * until something sets it again.
 */
#include "dataservices/tethering/hbx_bridge/testing.h"

#include <gtest/gtest.h>

#include <utility>

#include "core/buses/sio/bit_rates.h"
#include "core/kernel/dxi/dxi.h"
#include "core/memory/heap.h"
#include "core/mproc/ipc_router/router.h"
#include "core/mproc/pcx/pcx.h"
#include "core/services/timer/testing.h"
#include "core/storage/efs/testing.h"
#include "dataservices/tethering/cmux/testing.h"
#include "dataservices/tethering/hbx_bridge/internal.h"
#include "platform/flash/testing.h"
#include "platform/modem/channels/channels.h"
#include "platform/modem/modem.h"

namespace {

using namespace testing_cmux;
using testing_efs::put;
using testing_kernel::sleep_ms;

const std::string kOk = "\r\nOK\r\n", kError = "\r\nERROR\r\n", kConnect = "\r\nCONNECT\r\n";

// A port with the host's program at it.
class Host final : public sio::Wire {
  public:
    // The sleep is what lets the bridge's task run, so this works only inside `run`. The answer is
    // moved out, and so the next call starts with none. Without bytes it just collects what has
    // arrived since.
    std::string talk(std::string_view bytes = {}, std::uint32_t ms = 100) {
        typed += bytes;
        sio::byte_ports_changed();
        sleep_ms(ms);
        return std::exchange(received_, "");
    }
    std::string ask(const std::string& command) { return talk(command + "\r"); }

    std::string typed;  // and not yet taken
    // While `reads` is false the port takes nothing from the module, as a host does that has
    // paused.
    bool is_open = false, reads = true;
    std::uint8_t own_lines = sio::kDtr | sio::kRts, module_lines = 0;
    std::uint16_t rate = sio_bit_rate_code(115200);
    std::function<void()> heard;  // something from the module

  private:
    bool attach() override { return is_open = true; }
    void detach() override { is_open = false; }
    // The result is the number of bytes taken. Zero leaves them all with the caller, which has to
    // offer them again. `heard` runs first, even when the host does not read.
    std::size_t write(std::span<const std::uint8_t> data) override {
        if (heard) heard();
        if (reads) received_.append(data.begin(), data.end());
        return reads ? data.size() : 0;
    }
    // Copies without removing; `drop` removes. What the bridge does not take therefore stays in
    // `typed`, and the tests measure its size to see how much is held back.
    std::size_t peek(std::span<std::uint8_t> to) override {
        return typed.copy(reinterpret_cast<char*>(to.data()), to.size());
    }
    void drop(std::size_t count) override { typed.erase(0, count); }
    std::uint8_t lines() const override { return own_lines; }
    void drive(sio::Line line, bool on) override {
        module_lines = on ? module_lines | line : module_lines & ~line;
    }
    int ioctl(std::uint32_t command, void* parameter) override {
        if (command == kSioBitRateSet) rate = *static_cast<std::uint16_t*>(parameter);
        if (command == kSioBitRateGet) *static_cast<std::uint16_t*>(parameter) = rate;
        return 0;
    }

    std::string received_;
};

Host uart, usb;
std::string told_modem;

// `map` and `level` are the contents of two files, which must exist before `rdm_persistence` and
// the start of the bridge. Without `level` its file is not written. The ports are registered
// before the bridge starts, and the 200 ms let it open them before the body types anything.
void run(const char* map, const std::function<void()>& body, const char* level = nullptr) {
    const testing_flash::Folder folder;
    ASSERT_TRUE(modem::start());
    testing_kernel::run([&] {
        constexpr kron_dxi_block kNone[] = {{}};
        kron_dxi_init(kNone);
        testing_timer::start();
        ASSERT_EQ(ipc_router_init(), 0);
        ASSERT_EQ(pcx_fw_init(), 0);
        dsm_init();
        testing_bridge::start_ports();
        sio::register_byte_ports(kSioUart1, 1, [](sio_port_id) -> sio::Wire* { return &uart; });
        sio::register_byte_ports(kSioUsbModem1, 1, [](sio_port_id) -> sio::Wire* { return &usb; });
        hbx_bridge_above.m2m_pcx_at_send_cmd = [](const char* line, char*, std::uint32_t) {
            return told_modem = line, 0;
        };
        put("/nv/item_files/rdm_map", map);
        if (level != nullptr) put("/datatx/hbx_bridge_dne_wm_config", level);
        rdm_persistence();
        testing_bridge::start();
        sleep_ms(200);
        body();
    });
}

// Counting numbers make a lost, doubled or swapped piece visible. The byte 0xf9 also begins and
// ends the multiplexer's frames, so it must pass as plain data. The result may be a little longer
// than asked: for 3 it is "0", 0xf9, "1", 0xf9, which is 4 bytes.
std::string pattern(std::size_t size) {
    std::string data;
    for (std::uint32_t i = 0; data.size() < size; ++i) data += std::to_string(i) + "\xf9";
    return data;
}

// The host's end of the multiplexer on the UART.
struct Channels : Demultiplexer {
    // The command must be answered in plain text before the first frame goes out. Channel 0 is
    // opened before the three data channels, each of which then reports itself ready.
    explicit Channels(const std::string& parameters = "0") {
        EXPECT_EQ(uart.ask("AT+CMUX=" + parameters), kOk);
        talk(sabm(0));
        for (const int dlci : {1, 2, 3}) talk(sabm(dlci) + msc(dlci, kReady));
    }
    void talk(std::string_view frames = {}, std::uint32_t ms = 100) {
        take(uart.talk(frames, ms));
        EXPECT_TRUE(is_sound);
    }
    // Takes the channel's data out, so that the next answer is compared alone. Data for the other
    // channels stays in `data`.
    std::string ask(int dlci, const std::string& command) {
        talk(uih(dlci, command + "\r"));
        return std::exchange(data[dlci], "");
    }
};

// The last frame takes what is left: 200 bytes in pieces of 31 give six full frames and one of 14.
std::string in_frames(int dlci, std::string_view data, std::size_t size) {
    std::string frames;
    for (std::size_t i = 0; i < data.size(); i += size) frames += uih(dlci, data.substr(i, size));
    return frames;
}

TEST(Bridge, AnswersItsCommands) {
    run("8 1\n8 4", [] {
        // The order matters, as the third case reads the rate that the second has set. 65567 is
        // 65536 + 31: cut to 16 bits it would pass as the valid 31, so the refusal shows that the
        // whole number is checked.
        const std::pair<const char*, std::string> kCases[] = {
            {"AT+IPR?", "\n\r\n \r+IPR:115200 \n \r" + kOk},
            {"AT+IPR=9600", kOk},
            {"at+ipr?", "\n\r\n \r+IPR:9600 \n \r" + kOk},
            {"AT+IPR=123456", kError},
            {"AT+IPR=9600x", kError},
            {"AT+IPR", kError},
            {"AT+CMUX?", "\n\r+CMUX: 0,0,1,31,10,3,30,10,2\r\n" + kOk},
            {"AT+CMUX=?",
             "\n\r+CMUX:(0),(0-2),(1-6),(1-32768),(1-255),(0-100),(2-255),(1-255),(1-7)\r\n" + kOk},
            {"AT+CMUX", kError},
            {"AT+CMUX=1", kError},
            {"AT+CMUX=0,,,65567", kError},
            {"AT+CMUX=0,,,,,,,,8", kError},
            {"AT+CMUX=0,x", kError},
        };
        for (const auto& [command, answer] : kCases)
            EXPECT_EQ(uart.ask(command), answer) << command;
        const std::string rates = uart.ask("AT+IPR=?");
        EXPECT_TRUE(rates.starts_with("\n\r\n \r+IPR:300 600 1200 ")) << rates;
        EXPECT_TRUE(rates.ends_with(" 3686400 4000000 \n \r" + kOk)) << rates;

        // The UART is at 9600 by now, so 115200 shows that this port is not answered with the
        // UART's rate.
        EXPECT_EQ(usb.ask("AT+IPR=300"), kError);
        EXPECT_EQ(usb.ask("AT+IPR?"), "\n\r\n \r+IPR:115200 \n \r" + kOk);

        // The new rate may apply only after the OK has gone out at the old one, or the host could
        // not read it. With the host paused the OK is stuck, and the rate has to stay at 9600.
        uart.reads = false;
        uart.ask("AT+IPR=300");
        EXPECT_EQ(sio_bit_rate_of(uart.rate), 9600U) << "the OK has not left";
        uart.reads = true;
        EXPECT_EQ(uart.talk(), kOk);
        EXPECT_EQ(sio_bit_rate_of(uart.rate), 300U);
    });
}

TEST(Bridge, HasNoMultiplexerWhileVirtualPortsHoldItsChannels) {
    run("8 4", [] { EXPECT_EQ(usb.ask("AT+CMUX=0"), kError); });
}

TEST(Bridge, MirrorsLinesAndLosesNothingInAPause) {
    run("8 1", [] {
        const modem::ChannelEnd& modem = modem::channel(1025).modem;
        EXPECT_EQ(modem.lines(), modem::kDtr | modem::kRts);
        EXPECT_EQ(uart.ask("ATD*99#"), kConnect);
        EXPECT_EQ(uart.module_lines, sio::kDtr | sio::kCd);

        // In a data call the modem's end sends back what it gets, so the host must receive its own
        // bytes. The usual limit of a queue is 30'720 bytes, far less than these 200'000, and the
        // rest has to wait at the host.
        const std::string data = pattern(200'000);
        uart.reads = false;
        uart.talk(data, 1000);
        EXPECT_GT(uart.typed.size(), 100'000U) << "it is held back";
        uart.reads = true;
        EXPECT_TRUE(uart.talk("", 1000) == data);

        // Dropping DTR ends the call: the modem answers OK, and its CD goes down at the host.
        uart.own_lines = 0;
        EXPECT_EQ(uart.talk(), kOk);
        EXPECT_EQ(modem.lines(), 0);
        EXPECT_EQ(uart.module_lines, sio::kDtr);
    });
}

TEST(Bridge, MultiplexesTheUartAndNothingElse) {
    run("8 1\n8 4", [] {
        EXPECT_EQ(usb.ask("ATD*99#"), kConnect);
        // The second round leaves parameters out and gets the usual values for them. It also shows
        // that the multiplexer starts again after it has been closed.
        for (const auto& [given, shown] :
             {std::pair{"0,0,5,127,9,4,31,11,3", "0,0,5,127,9,4,31,11,3"},
              {"0,,,,,,,,7", "0,0,1,31,10,3,30,10,7"}}) {
            Channels channels(given);
            EXPECT_EQ(channels.ask(2, "AT+CMUX?"), "\n\r+CMUX: " + (shown + ("\r\n" + kOk)));
            EXPECT_EQ(channels.ask(1, "AT+CMUX=0"), kError);
            EXPECT_EQ(channels.ask(3, "AT+IPR=9600"), kOk);
            EXPECT_EQ(sio_bit_rate_of(uart.rate), 9600U);
            // The USB port is in a data call, so the frame comes back unchanged as data and closes
            // nothing.
            EXPECT_EQ(usb.talk(disc(0)), disc(0));

            // Three commands arrive in one write, and each answer must come on the channel that
            // asked.
            channels.talk(uih(1, "AT+CMUX=?\r") + uih(2, "AT+IPR?\r") + uih(3, "ATD*99#\r"));
            EXPECT_TRUE(channels.data[1].ends_with("(1-7)\r\n" + kOk));
            EXPECT_TRUE(channels.data[2].ends_with(" \n \r" + kOk));
            EXPECT_EQ(channels.data[3], kConnect);

            EXPECT_EQ(uart.talk(disc(0)), hex("f9 03 73 01 d7 f9"));
            // Closing channel 0 ends the multiplexer, which the hook is told. The exchange empties
            // the string for the next round.
            EXPECT_EQ(std::exchange(told_modem, ""), "cmux_closed_sig");
            EXPECT_EQ(uart.ask("ATD*99#"), kConnect);
            uart.own_lines = 0;
            EXPECT_EQ(uart.talk(), kOk) << "the bridge watches DTR again";
            uart.own_lines = sio::kDtr;
        }
    });
}

// The new host says all of it at once: the line is down for no time.
TEST(Bridge, OpeningAChannelAgainEndsItsDataCall) {
    run("8 1", [] {
        Channels channels;
        // The host opens either everything again or channel 1 alone.
        for (const std::string& opens : {sabm(0) + sabm(1), sabm(1)}) {
            EXPECT_EQ(channels.ask(1, "ATD*99#"), kConnect);
            channels.talk(opens + msc(1, kReady));
            // Throws away what the end of the call has sent. If the call still ran, "AT" would
            // come back as data and not be answered with OK.
            channels.data = {};
            EXPECT_EQ(channels.ask(1, "AT"), kOk);
        }
    });
}

TEST(Bridge, LeavesTheUartAloneWhenAnotherPortAsksForTheMultiplexer) {
    run("8 1\n8 4", [] {
        EXPECT_EQ(usb.ask("AT+CMUX=0"), kError);
        EXPECT_EQ(uart.ask("AT"), kOk);
        EXPECT_EQ(uart.ask("AT"), kOk);
    });
}

// `size` is also the frame size agreed in AT+CMUX. The frames of the three channels take turns and
// are typed at once, whatever flow control says, while the host reads nothing for a second. Size 7
// makes about 10'000 frames for each channel, size 1500 about 47.
void expect_nothing_lost(std::size_t size) {
    run("8 1", [=] {
        const std::string data = pattern(70'000);
        Channels channels("0,0,1," + std::to_string(size));
        std::string frames;
        for (std::size_t i = 0; i < data.size(); i += size) {
            for (const int dlci : {1, 2, 3}) frames += uih(dlci, data.substr(i, size));
        }
        for (const int dlci : {1, 2, 3}) EXPECT_EQ(channels.ask(dlci, "ATD*99#"), kConnect);
        uart.reads = false;
        channels.talk(frames, 1000);
        uart.reads = true;
        channels.talk("", 3000);
        for (const int dlci : {1, 2, 3}) EXPECT_TRUE(channels.data[dlci] == data);
    });
}
TEST(Bridge, ChannelsWithShortFramesLoseNothingInAPause) { expect_nothing_lost(7); }
TEST(Bridge, ChannelsLoseNothingInAPause) { expect_nothing_lost(31); }
TEST(Bridge, ChannelsWithLongFramesLoseNothingInAPause) { expect_nothing_lost(1500); }

TEST(Bridge, AStoppedChannelHoldsNoOtherBack) {
    run("8 1", [] {
        Channels channels;
        EXPECT_EQ(channels.ask(1, "ATD*99#"), kConnect);
        channels.talk(msc(1, kStopped), 5000);
        // Forgets earlier frames on channel 0, so that the loop ends only at a flow control
        // message sent from here on. The limit of 60'000 bytes fails the test if none comes.
        channels.data[0].clear();
        std::string sent;
        while (channels.data[0].find(hex("e3 05 07 8f")) == std::string::npos) {  // the module's FC
            ASSERT_LT(sent.size(), 60'000U);
            const std::string piece = pattern(200);
            channels.talk(in_frames(1, piece, 31), 10);
            sent += piece;
        }
        EXPECT_EQ(channels.ask(2, "AT"), kOk);
        channels.talk(msc(1, kReady));
        EXPECT_TRUE(channels.data[1] == sent);
    });
}

TEST(Bridge, ServesChannelsBesideABusyPort) {
    run("8 1\n8 4", [] {
        Channels channels;
        EXPECT_EQ(usb.ask("ATD*99#"), kConnect);
        std::size_t left = 0;
        uart.heard = [&] { left = std::max(left, usb.typed.size()); };
        // Typed directly; the `talk` inside `ask` then tells the port layer of it. `heard` notes
        // how much is still untaken whenever something is written to the UART.
        usb.typed = pattern(1'000'000);
        EXPECT_EQ(channels.ask(2, "AT"), kOk);
        EXPECT_GT(left, 500'000U) << "the answer came when the other port had nothing more to do";
    });
}

TEST(Bridge, GivesAPortBackAndTakesItAgain) {
    run("8 1\n8 5", [] {
        // Static, because a lambda passed as a plain function pointer cannot capture a local.
        static std::string results;
        const auto assign = [](rdm_service service, rdm_device device) {
            rdm_assign_port_ext(service, device, [](int status, std::uint32_t, std::uint32_t) {
                results += std::to_string(status);
            });
            sleep_ms(100);
        };
        rdm_register_open_func(kRdmDiag, [](sio_port_id, std::uint32_t) {
            // The bridge must have closed the port before the next service is asked to open it.
            EXPECT_FALSE(uart.is_open);
            rdm_notify(kRdmDiag, 0);
        });
        assign(kRdmBridge, kRdmUart2);      // which it does not take
        assign(kRdmBridge, kRdmUsbModem2);  // which does not open
        EXPECT_EQ(results, "22");

        // Each round takes the port away in the middle of a multiplexed call. Afterwards it must
        // answer plain commands, and the multiplexer must start anew. The four good assignments
        // add "0000" to the two failures.
        for (int i = 0; i < 2; ++i) {
            Channels channels;
            EXPECT_EQ(channels.ask(1, "ATD*99#"), kConnect);
            assign(kRdmDiag, kRdmUart1);
            assign(kRdmBridge, kRdmUart1);
            EXPECT_EQ(uart.ask("AT+IPR=9600"), kOk);
        }
        EXPECT_EQ(results, "220000");
    });
}

void expect_level(const char* file, std::uint32_t level) {
    run(
        "8 1", [=] { EXPECT_EQ(hbx::hbx_bridge_dne_wm_level, level); }, file);
}
TEST(Bridge, TakesTheLimitOfItsQueuesFromAFile) { expect_level("50000\n", 50'000); }
TEST(Bridge, HasAUsualLimit) { expect_level("0", 30'720); }

TEST(Bridge, DropsDataWhenMemoryIsShort) {
    run("8 1", [] {
        std::vector<void*> blocks;
        // Halving the size down to one byte fills the smaller gaps too, until no allocation
        // succeeds. The command is then lost, but the bridge must work again once memory is back.
        for (std::size_t size = 1 << 20; size != 0; size /= 2) {
            while (void* block = heap::malloc(size)) blocks.push_back(block);
        }
        EXPECT_EQ(uart.ask("AT"), "");
        for (void* block : blocks) heap::free(block);
        EXPECT_EQ(uart.ask("AT"), kOk);
    });
}

}  // namespace
