// Programs at all ports at once, at random: each hears just its own answers, the module and its
// modem do just what was typed, and in the end every port answers.
#include <functional>
#include <random>

#include "core/buses/vsd/vsd.h"
#include "dataservices/tethering/cmux/testing.h"
#include "m2m/at/apps/apps.h"
#include "m2m/at/base/base.h"
#include "m2m/at/cmux/cmux.h"
#include "m2m/m2mb/ati/ati.h"
#include "m2m/m2mb/atp/testing.h"
#include "m2m/m2mb/fs/fs.h"

namespace {

using namespace testing_cmux;
using testing_kernel::sleep_ms;

const std::string kOk = "\r\nOK\r\n", kError = "\r\nERROR\r\n";
const std::string kSignal = "\r\n+CSQ: 24,99\r\n" + kOk;
// In data, texts and files. It must never run.
const std::string kTrap = "ATS0=9\r";

std::array<int, 3> counted;  // by instance
int programs;                // that run, but for the module
bool module_is_done;

struct Program {
    int instance;
    std::function<void(std::string_view text)> send;
    std::function<std::string()> received;
    bool is_serial;
    std::mt19937 random;

    int pick(int count) { return std::uniform_int_distribution(0, count - 1)(random); }

    std::string ask(const std::string& text, std::string_view end) {
        send(text);
        std::string answer;
        for (int i = 0; i < 500 && !answer.ends_with(end); ++i) {
            sleep_ms(20);
            answer += received();
        }
        return answer;
    }
    void expect(const std::string& typed, const std::string& answer) {
        const std::string got = ask(typed, answer);
        EXPECT_EQ(answer, got.substr(0, 200)) << typed.substr(0, 50) << " at " << instance;
    }
    void count(const std::string& line, const std::string& answer, int times) {
        const int before = counted[instance];
        expect(line, answer);
        EXPECT_EQ(before + times, counted[instance]) << line << " at " << instance;
    }

    void store_a_message() {
        const std::string text = "from " + std::to_string(instance) + kTrap;
        expect("AT+CMGW=\"123\"\r", "\r\n> ");
        if (pick(4) == 0) return expect("\x1B", kOk);
        sleep_ms(pick(300));
        const std::string stored = ask(text + '\x1A', kOk);
        const std::size_t colon = stored.find(": ");
        ASSERT_NE(stored.npos, colon) << stored;
        const std::string index = stored.substr(colon + 2, stored.find('\r', colon) - colon - 2);
        const std::string read = ask("AT+CMGR=" + index + "\r", kOk);
        EXPECT_NE(read.npos, read.find("from " + std::to_string(instance) + "ATS0=9")) << read;
        expect("AT+CMGD=" + index + "\r", kOk);
    }
    void send_data() {
        expect("ATD*99#\r", "\r\nCONNECT\r\n");
        for (int i = pick(4); i > 0; --i)
            expect(kTrap + std::to_string(i), kTrap + std::to_string(i));
        if (!is_serial || pick(2) == 0) return expect("+++", kOk);
        m2m_vsd_set_dtr(instance, false);  // it hangs up
        expect("", kOk);
        m2m_vsd_set_dtr(instance, true);
    }
    void upload() {
        const std::string name = "/mod/file" + std::to_string(instance);
        std::string file;
        for (int i = pick(2000); i >= 0; --i) file += kTrap;
        const std::string answer =
            ask("AT#M2MWRITE=" + name + "," + std::to_string(file.size()) + "\r", answer_ends);
        if (answer == kError) return;  // there is one at another port
        EXPECT_EQ("\r\n>>>", answer);
        expect(file, kOk);
        M2MB_FS_STAT_T status{};
        EXPECT_EQ(0, m2mb_fs_stat(name.c_str(), &status));
        EXPECT_EQ(file.size(), status.size);
    }
    void step() {
        switch (pick(is_serial ? 8 : 7)) {
            case 0:
                return count("AT#COUNT;+CSQ;#COUNT\r", kSignal, 2);
            case 1:
                return count("AT#COUNT;+NOBODY;#COUNT\r", kError, 1);
            case 2:
                return store_a_message();
            case 3:
                return send_data();
            case 4:
                send("AT+CS");  // and ends; the next one begins with a new line
                return expect("\r", kError);
            case 7:
                return upload();
            default:
                return expect("AT+CSQ\r", kSignal);
        }
    }
    void run(int steps) {
        if (is_serial) m2m_vsd_set_dtr(instance, true);
        ask("ATE0\r", kOk);
        for (int i = 0; i < steps; ++i) {
            step();
            sleep_ms(pick(200));
        }
    }

    static constexpr std::string_view answer_ends = "\r\n";
};

void start(const char* name, std::function<void()> body) {
    ++programs;
    testing_kernel::spawn(name, 240, [body] {
        body();
        --programs;
    });
}
void wait_for_all() {
    while (programs != 0) sleep_ms(50);
}

Program at_host(int instance, unsigned seed) {
    testing_atp::Host& host = testing_atp::hosts[instance];
    return {instance, [&](std::string_view text) { host.send(text); },
            [&] { return host.received(); }, true, std::mt19937(seed)};
}

// The multiplexer on the UART, with a program at channel 1 and one at channel 2, which takes the
// USB port's instance meanwhile.
void run_channels(unsigned seed, int steps) {
    static Demultiplexer module;
    module = {};
    testing_atp::Host& uart = testing_atp::host;
    const auto channel = [&](int dlci) {
        return Program{dlci - 1,
                       [&uart, dlci](std::string_view text) {
                           for (; !text.empty();
                                text.remove_prefix(std::min<std::size_t>(text.size(), 100)))
                               uart.send(uih(dlci, text.substr(0, 100)));
                       },
                       [&uart, dlci] {
                           module.take(uart.received());
                           return std::exchange(module.data[dlci], "");
                       },
                       false, std::mt19937(seed + dlci)};
    };
    uart.talk(sabm(0));
    for (const int dlci : {1, 2}) uart.talk(sabm(dlci) + msc(dlci, kReady));
    for (const int dlci : {1, 2})
        start("channel", [=, program = channel(dlci)]() mutable { program.run(steps); });
    EXPECT_EQ("", testing_atp::hosts[1].talk(kTrap)) << "nobody is there";
    wait_for_all();
    EXPECT_TRUE(module.is_sound);
    uart.talk(disc(0), 1000);
}

bool count_command(const at_task::Command& command) {
    sleep_ms(10);
    ++counted[command.instance];
    return true;
}
constexpr easy_at_cmd kCommands[] = {{"#COUNT", 3, at_task::serve<count_command>}};

void run_all(unsigned seed) {
    testing_atp::run([=](M2MB_ATP_T* parser) {
        ASSERT_EQ(0, m2mb_fs_mkdir("/mod", 0660));
        app_init_atbase(parser);
        atcmux_app_init();
        ASSERT_EQ(1, init_m2mapps_AT_cmd());
        ASSERT_NE(nullptr, at_task::start_group(parser, kCommands));
        EXPECT_TRUE(testing_atp::host.talk("AT+CMGF=1\r").ends_with(kOk));

        m2mb_ati_start();
        M2MB_ATI_T* ati = nullptr;
        ASSERT_EQ(1, m2mb_ati_init(
                         &ati, 2, [](auto...) {}, nullptr));
        Program module{2,
                       [=](std::string_view text) {
                           EXPECT_EQ(1, m2mb_ati_send_cmd(ati, text.data(), text.size()));
                       },
                       [=] {
                           std::string answer(4096, '\0');
                           answer.resize(m2mb_ati_rcv_resp(ati, answer.data(), answer.size()));
                           return answer;
                       },
                       false, std::mt19937(seed)};
        testing_kernel::spawn("module", 240, [=]() mutable {
            module.run(40);
            module_is_done = true;
        });

        for (unsigned round = 0; round < 3; ++round) {
            const unsigned own = seed + 10 * round;
            for (const int instance : {0, 1})
                start("host", [=, program = at_host(instance, own + instance)]() mutable {
                    program.run(10);
                });
            wait_for_all();
            Program uart = at_host(0, own);
            uart.expect("AT+CMUX=0\r", kOk);
            run_channels(own, 8);
            for (const int instance : {0, 1}) {
                at_host(instance, own).ask("ATE0\r", kOk);
                at_host(instance, own).expect("AT\r", kOk);
            }
        }
        while (!module_is_done) sleep_ms(50);
        module.expect("ATS0?\r", "\r\n000\r\n" + kOk);
    });
}

TEST(Ports, HearAndDoWhatIsTheirsWithSeed1) { run_all(1); }
TEST(Ports, HearAndDoWhatIsTheirsWithSeed2) { run_all(2); }

}  // namespace
