// Programs at all ports at once, at random, beside a busy customer module: who reads gets what is
// due, once, whatever the others do.
#include <algorithm>
#include <memory>
#include <random>

#include "core/buses/sio/byte_port.h"
#include "core/buses/uart/uart.h"
#include "core/wiredconnectivity/hsusb/start/testing.h"
#include "m2m/m2mb/gpio/family/family.h"
#include "m2m/m2mb/os/family/family.h"
#include "m2m/m2mb/testing/testing.h"
#include "m2m/m2mb/uart/family/family.h"
#include "m2m/m2mb/uart/uart.h"
#include "m2m/m2mb/usb/family/family.h"
#include "m2m/m2mb/usb/usb.h"
#include "m2m/serial/hw_asc.h"
#include "platform/hw/pins.h"
#include "platform/hw/uart/testing.h"

namespace {

using testing_usb::Program;
using testing_usb::sleep_ms;

constexpr std::uint32_t kMdm = 3;  // of the serial layer
constexpr std::uint32_t kModulesPin = 4;

// A user of a serial framework's port, which sends back what comes. It takes nothing more while the
// host does not read.
class Echo {
  public:
    // Never freed: the task started here uses the object for ever, and the stream was opened with
    // pointers to its queues.
    explicit Echo(sio_port_id port) {
        dsm_queue_init(&incoming_, 100'000, &arrived_);
        dsm_queue_init(&outgoing_, 100'000, &waiting_);
        sio_open_type record = {.stream_mode = 4,
                                .rx_queue = &incoming_,
                                .tx_queue = &outgoing_,
                                .port_id = port,
                                .open_param = port == kSioUsbDiag ? &parameters_ : nullptr};
        stream_ = sio_open(&record);
        EXPECT_NE(stream_, SIO_NO_STREAM_ID) << port;
        testing_kernel::spawn("echo", 100, [this] { run(); });
    }

  private:
    void run() {
        for (;;) {
            // With 1000 bytes or more still to go out, arrivals stay in `incoming_`, so the
            // pressure can reach the host's writer.
            dsm_item_type* packet = outgoing_.current < 1000 ? dsm_dequeue(&incoming_) : nullptr;
            packet != nullptr ? sio_transmit(stream_, packet) : sleep_ms(10);
        }
    }

    sio_open_param parameters_ = {&dsm_large_pool, 0};
    dsm_watermark_type incoming_{}, outgoing_{};
    q_type arrived_{}, waiting_{};
    std::int16_t stream_;
};

struct User {
    std::string function;
    std::mt19937 random;
    int lines = 0;

    int pick(int count) { return std::uniform_int_distribution(0, count - 1)(random); }
    // The running number makes lines differ, so a lost, doubled or swapped one shows in the
    // comparison. The first may be "SER3 1....", with up to 299 dots.
    std::string line() {
        return function + ' ' + std::to_string(++lines) + std::string(pick(300), '.') + '\n';
    }

    template <typename Port>
    void talk(Port& port, int count) {
        for (; count != 0; --count) {
            const std::string text = line();
            port.send(text);
            std::string heard;
            // The pauses add up to about a second at most before a missing echo counts as a
            // failure.
            for (int i = 0; i < 200 && heard.size() < text.size(); ++i) {
                heard += port.received();
                sleep_ms(5);
            }
            ASSERT_EQ(text, heard);
            sleep_ms(pick(50));
        }
    }
    void be_silent(const bool& is_over) {
        Program program(function.c_str());
        std::string sent, heard;
        for (int i = 0; i < 60; ++i) {
            const std::string text = std::string(1500, '.') + line();
            // The port may take just a part of the text; what it took is what must come back.
            sent += text.substr(0, program.send(text));
        }
        while (!is_over) sleep_ms(50);
        for (int i = 0; i < 1000 && heard.size() < sent.size(); ++i) heard += program.received();
        EXPECT_TRUE(sent == heard) << function << ": " << heard.size() << " of " << sent.size();
    }
    void flood() {
        Program program(function.c_str());
        std::string text, heard;
        while (text.size() < 20'000) text += line();
        // Writing and reading take turns, so that the echo has a reader while text is still to be
        // sent. `sent` moves on by what the port took, `heard` grows by what came back.
        for (std::size_t sent = 0; heard.size() < text.size();) {
            sent += program.send(std::string_view(text).substr(sent));
            const std::string more = program.received();
            ASSERT_FALSE(more.empty()) << function << ": " << heard.size();
            heard += more;
        }
        EXPECT_TRUE(text == heard) << function;
    }
    // What it has left unread is there when it returns.
    void leave_and_return() {
        // Each round opens the port anew and reads it empty before talking, because the round
        // before may have left the echo of its last line. That line is sent in about half of the
        // rounds.
        for (int i = 0; i < 3; ++i) {
            Program program(function.c_str());
            while (!program.received().empty()) continue;
            talk(program, 3);
            if (pick(2) == 0) program.send(line());
        }
    }
};

void echo_at_serial_layer(std::uint32_t, std::uint32_t) {
    char text[1000];
    for (int count; (count = HW_ASC_Rx(kMdm, text, sizeof text)) > 0;) HW_ASC_Tx(kMdm, text, count);
    HW_ASC_Rx_Resume(kMdm);
}

// Takes the port from the serial layer for about 100 ms at a time and echoes in its place, so the
// host at MDM should notice no change. `is_over` is looked at between two loans, so a loan once
// begun is also closed.
void borrow(std::mt19937 random, const bool& is_over) {
    while (!is_over) {
        sleep_ms(std::uniform_int_distribution(0, 300)(random));
        const int port = m2mb_usb_open("/dev/USB0", 1);
        EXPECT_NE(port, -1);
        for (int i = 0; i < 10; ++i) {
            char text[1000];
            const int count = m2mb_usb_read(port, text, sizeof text);
            if (count > 0) m2mb_usb_write(port, text, count);
            sleep_ms(10);
        }
        EXPECT_EQ(m2mb_usb_close(port), 0);
    }
}

// Services are set up before their users: the registrations come before m2mb_rm_start, and the
// echoes and the module before the programs that talk to them.
void run_all(unsigned seed) {
    const testing_usb::Start start{.items = {{"device_composition", "\x56"}}};
    testing_usb::run(start, [=] {
        constexpr kron_dxi_block kNone[] = {{0, 0, nullptr}};
        kron_dxi_init(kNone);
        kron_txm_module_manager();
        modules::set_request_hook(dxi_module_request_hook);
        sio::byte_ports_init();
        testing_uart::Host uart(0);
        uart_init();
        dxi_tlmm();
        m2mb_os_init();
        m2mb_uart_init();
        m2mb_usb_init();
        for (const auto add : {m2mb_os_register, m2mb_hwTmr_register, m2mb_gpio_register,
                               m2mb_uart_register, m2mb_usb_register}) {
            add();
        }
        m2mb_rm_start();
        ASSERT_EQ(HW_ASC_Init(kMdm), 0);
        HW_ASC_SetRxCallback(kMdm, echo_at_serial_layer);
        for (const sio_port_id port : {sio_port_id{kSioUsbDiag}, sio_port_id{0x204},
                                       sio_port_id{0x21C}, sio_port_id{0x21D}}) {
            new Echo(port);
        }
        const testing_m2mb::Module module(BUSY_IMAGE);

        // Counts the users at work, and after `is_over` the silent ones that have finished.
        static int busy = 0;
        static bool is_over = false;
        std::mt19937 random(seed);
        const auto begin = [&](const char* function, auto act) {
            // Raised before the task exists, or the wait below could see 0 and end before the task
            // has run.
            ++busy;
            testing_kernel::spawn(function, 240, [act, user = User{function, random}]() mutable {
                act(user);
                --busy;
            });
            // The user got a copy of the generator; one step further, the next copy yields other
            // numbers.
            random.discard(1);
        };
        // The shuffle decides which two ports stay unread, which one is flooded and which one is
        // left and reopened.
        std::vector<const char*> functions = {"DIAG", "SER3", "SER5", "SER6"};
        std::ranges::shuffle(functions, random);
        testing_kernel::spawn("borrower", 230, [random] { borrow(random, is_over); });
        for (const int i : {0, 1}) {
            testing_kernel::spawn("silent", 240, [user = User{functions[i], random}]() mutable {
                user.be_silent(is_over);
                ++busy;
            });
        }
        sleep_ms(2'000);  // by now their ports take nothing more
        begin(functions[2], [](User& user) { user.flood(); });
        begin(functions[3], [](User& user) { user.leave_and_return(); });
        begin("MDM", [](User& user) {
            Program program("MDM");
            user.talk(program, 10);
        });
        // `uart` is captured by reference, which holds because the body waits for `busy` to reach
        // 0 before it is destroyed.
        begin("UART", [&](User& user) { user.talk(uart, 10); });
        bool seen[2] = {};  // levels of the module's pin
        // Both levels must turn up in these samples, as a sign that the module's timer runs beside
        // the traffic.
        for (; busy != 0; sleep_ms(50)) seen[hw::pin_is_high(kModulesPin)] = true;
        EXPECT_TRUE(seen[0] && seen[1]);
        // Now the silent ones may read. They were not counted at their start and add 1 each at
        // their end, so 2 means both are done.
        is_over = true;
        while (busy != 2) sleep_ms(50);
    });
}

TEST(Ports, GiveEachReaderWhatIsDueWithSeed1) { run_all(1); }
TEST(Ports, GiveEachReaderWhatIsDueWithSeed2) { run_all(2); }

}  // namespace
