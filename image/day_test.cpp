// A day of all services together, on the virtual clock: a customer module reports its positions
// over TLS, the LwM2M agent and the platform's client are registered over DTLS and observed, a
// second module downloads, and a host types AT commands and reads the diagnostic messages. What
// they hold at the end is what they held after the first hour.
//
// LONG_RUN=1 makes it the whole day; without it, it is some minutes.
#include "image/testing/diag.h"
#include "image/testing/in_use.h"
#include "image/testing/living.h"
#include "platform/usb/testing.h"

namespace {

using namespace testing_host;
using namespace testing_image;
using testing_kernel::sleep_ms;

// What is served at that moment counts too.
void tell_growth(int hour, Counts& before) {
    std::fprintf(stderr, "hour %d:", hour);
    for (const auto& [name, count] : in_use()) {
        if (count > before[name])
            std::fprintf(stderr, " %s +%ld,", name.c_str(), count - before[name]);
    }
    std::fputc('\n', stderr);
}

// Reads whatever comes at the diagnostic port and at the cable's network, as it comes.
class Reader {
  public:
    explicit Reader(const std::filesystem::path& usb) : messages_(usb / "DIAG"), network_(usb) {
        hw::watch_input(messages_.file(), read_messages, this);
        hw::watch_input(network_.file(), read_frames, this);
        messages_.send(
            testing_image::diag_frame(std::string("\x7D\x05\0\0\xFF\xFF\xFF\xFF", 8)));  // all
    }
    ~Reader() {
        hw::unwatch_input(messages_.file());
        hw::unwatch_input(network_.file());
    }

    std::size_t bytes = 0;  // of messages

  private:
    static void read_messages(void* self) {
        Reader& it = *static_cast<Reader*>(self);
        it.bytes += it.messages_.received().size();
    }
    static void read_frames(void* self) {
        while (static_cast<Reader*>(self)->network_.next()) continue;
    }

    const Terminal messages_;
    const testing_usb::Plug network_;
};

class Day : public testing_image::Living {
  public:
    Day() : Living(kReportIntervalS, {WEB_USER_IMAGE}) {}

    // A minute of it.
    void work_a_minute(const Terminal& modem, Reader& reader) {
        const int reports = scripted::Broker::reports, told = agent_server.notifications,
                  changed = client_server.notifications;
        sleep_ms(60'000);
        ask(*uart, "AT+CSQ", "+CSQ: 24,99\r\n");
        ask(modem, "AT+CSQ", "+CSQ: 24,99\r\n");
        ask(*uart, "AT#GET=" + std::to_string(web.port()) + ",\"/a\",1");
        std::string heard;
        for (int second = 0; second < 60 && heard.find("end 0") == heard.npos; ++second) {
            sleep_ms(1000);
            heard += ask(*uart, "AT#HEARD");
        }
        EXPECT_NE(heard.find("end 0"), heard.npos) << heard;
        EXPECT_GT(scripted::Broker::reports, reports);
        EXPECT_GT(agent_server.notifications, told);
        EXPECT_GT(client_server.notifications, changed);
        EXPECT_NE(0u, std::exchange(reader.bytes, 0));
    }

    void work() {
        const bool is_whole = std::getenv("LONG_RUN") != nullptr;
        // From the fifth minute on as many answers to servers are remembered as are forgotten.
        const int first = is_whole ? 60 : 5, last = is_whole ? 24 * 60 : 7;
        sleep_ms(60'000);
        const Terminal modem(folder.path / "usb/MDM");
        Reader reader(folder.path / "usb");
        ask(*uart, "AT#UP");
        for (int minute = 0; minute < first; ++minute) work_a_minute(modem, reader);
        Counts before = in_use();  // a table that also lies in the host's heap at the end
        before = least_in_use();
        for (int minute = first; minute < last; ++minute) {
            work_a_minute(modem, reader);
            if (is_whole && minute % 60 == 0) tell_growth(minute / 60, before);
        }
        for (const auto& [name, count] : least_in_use()) {
            // Its tables still grow to their size in the first hour.
            if (!is_whole && name == kHostsHeap) continue;
            // The module layer's heap may be cut in another way, with more heads of free pieces.
            const int slack = name == kModuleHeap ? 64 : name == kModulePieces ? 8 : 0;
            EXPECT_LE(count, before[name] + slack) << name;
            if (is_whole) std::printf("%s: %ld, then %ld\n", name.c_str(), before[name], count);
        }
    }

    static constexpr int kReportIntervalS = 30;

    scripted::Listener<scripted::Web> web;
};

TEST(Day, OfAllServicesLeavesNothingBehind) {
    Day day;
    day.live([&] { day.work(); });
}

}  // namespace
