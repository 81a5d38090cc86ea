// A day of all services together, on the virtual clock: a customer module reports its positions
// over TLS, the LwM2M agent and the platform's client are registered over DTLS and observed, a
// second module downloads, and a host types AT commands and reads the diagnostic messages. What
// they hold at the end is what they held after the first hour.
//
// LONG_RUN=1 makes it the whole day; without it, it is some minutes.
#include <thread>

#include "core/kernel/start.h"
#include "core/kernel/testing.h"
#include "core/memory/dsm/dsm.h"
#include "core/memory/heap.h"
#include "core/services/timer/timer.h"
#include "dataservices/netservice/socket/socket.h"
#include "image/options.h"
#include "image/start.h"
#include "image/testing/diag.h"
#include "image/testing/scripted.h"
#include "m2m/m2mb/os/os.h"
#include "platform/hw/uart/testing.h"
#include "platform/kernel/kernel.h"
#include "platform/packets/packets.h"
#include "platform/usb/testing.h"

extern "C" std::size_t __sanitizer_get_current_allocated_bytes();

namespace {

using namespace testing_host;
using testing_kernel::sleep_ms;

// ---- What is in use

constexpr char kModuleHeap[] = "module layer's heap, bytes";
constexpr char kModulePieces[] = "module layer's heap, pieces";
constexpr char kHostsHeap[] = "host's heap, bytes";

std::map<std::string, long> in_use() {
    std::map<std::string, long> all;
    memheap_stats_type heap;
    memheap_get_stats(&heap::record(), &heap);
    all["heap, bytes"] = heap.used;
    all["heap, blocks"] = heap.used_blocks;
    std::uint32_t free = 0, pieces = 0;
    m2mb_os_getMemInfo(0, &pieces);
    m2mb_os_getMemInfo(1, &free);
    all[kModuleHeap] = M2MB_OS_HEAP_SIZE - free;
    all[kModulePieces] = pieces;
    for (unsigned i = 0; i < kPacketClasses; ++i) {
        const pk_pool_state pool = pk_pool(i);
        all[std::string("packets ") + pool.name] = pool.count - pool.free;
    }
    for (const auto& [name, pool] : {std::pair{"small", &dsm_small_pool},
                                     {"large", &dsm_large_pool},
                                     {"duplicate", &dsm_duplicate_pool}}) {
        all[std::string("data items, ") + name] = pool->item_count - pool->free_count;
    }
    all["timers"] = -long(timer_free_count());
    all["sockets"] = 0;
    for (auto* so = sock::first_socket(); so != nullptr; so = so->next) ++all["sockets"];
    all["threads"] = kernel::thread_count();
    // What lies outside the firmware's heaps: kernel objects, sessions of the kits, the modem.
    all[kHostsHeap] = __sanitizer_get_current_allocated_bytes();
    all["host's files"] = std::distance(std::filesystem::directory_iterator("/proc/self/fd"), {});
    return all;
}

// What is there at any time, whatever else is just being served.
std::map<std::string, long> least_in_use() {
    auto least = in_use();
    for (int second = 0; second < 30; ++second) {
        sleep_ms(1000);
        for (const auto& [name, count] : in_use()) least[name] = std::min(least[name], count);
    }
    return least;
}

// ---- The day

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
    const testing_image::Line line_;  // closes it
};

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

// All that comes up to the text.
template <typename Port>
std::string ask(Port& port, const std::string& command, const std::string& text = "\nOK\r\n") {
    std::string heard;
    port.send(command + '\r');
    for (int turn = 0; turn < 3000 && heard.find(text) == heard.npos; ++turn) {
        // The host moves a terminal's bytes in its own time.
        if (turn > 10) std::this_thread::sleep_for(std::chrono::milliseconds(1));
        sleep_ms(20);
        heard += port.received();
    }
    EXPECT_NE(heard.find(text), heard.npos) << command << ": " << heard;
    return heard;
}

class Day {
  public:
    Day() {
        testing_image::install(folder, {REPORTER_IMAGE, WEB_USER_IMAGE});
        put("mod/broker.port", std::to_string(broker.port()));
        put("mod/broker.pem", scripted::Broker::own.certificate);
        put("mod/interval", std::to_string(kReportIntervalS));

        const std::filesystem::path files = folder.path / "flash/files";
        std::filesystem::create_directories(files);
        std::filesystem::copy(AGENT_EXAMPLE, files / "lwm2m",
                              std::filesystem::copy_options::recursive);
        put("lwm2m/BRN/lwm2m_BRN.ini",
            "[GENERAL]\nOPERATOR=CUSTOM\nDTLS_ENABLED=1\nAPN_CLASS=1\nEP_NAME=module\nEP_ID=1\n"
            "[SERVER_OBJECT]\nDM_ATTEMPT_TIMEOUT=1\n");
        put("lwm2m/BRN/DEF/1_1", "0_0=101\n1_0=60\n7_0=U\n");
        put("lwm2m/BRN/DEF/0_1", "0_0=coaps://10.0.2.2:" + std::to_string(agent_server.port()) +
                                     "\n1_0=0\n2_0=0\n5_0=736563726574\n10_0=101\n");

        put("datatx/lwm2m_app_autostart", "");
        put("datatx/lwm2m_cfg", "{ACK_TIMEOUT=300;PER_REGSTATUS_FEAT=0;}");
        put("datatx/bootstrap.ini",
            R"({"bn":"/0/0/","e":[{"n":"0","sv":"coaps://10.0.2.2:)" +
                std::to_string(client_server.port()) +
                R"("},{"n":"1","bv":false},{"n":"2","v":0},{"n":"3","sv":"me"},)"
                R"({"n":"5","sv":"0123456789abcdef"},{"n":"10","v":101}]})"
                "\n"
                R"({"bn":"/1/0/","e":[{"n":"0","v":101},{"n":"1","v":40},{"n":"6","bv":true},)"
                R"({"n":"7","sv":"UQ"}]})");
    }

    // A minute of it.
    void work(const Terminal& modem, Reader& reader) {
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

    void live() {
        const bool is_whole = std::getenv("LONG_RUN") != nullptr;
        const int first = is_whole ? 60 : 3, last = is_whole ? 24 * 60 : 6;
        sleep_ms(60'000);
        const Terminal modem(folder.path / "usb/MDM");
        Reader reader(folder.path / "usb");
        ask(*uart, "AT#UP");
        for (int minute = 0; minute < first; ++minute) work(modem, reader);
        const auto before = least_in_use();
        for (int minute = first; minute < last; ++minute) work(modem, reader);
        for (const auto& [name, count] : least_in_use()) {
            // Its tables still grow to their size in the first hour.
            if (!is_whole && name == kHostsHeap) continue;
            // The module layer's heap may be cut in another way, with more heads of free pieces.
            const int slack = name == kModuleHeap ? 64 : name == kModulePieces ? 8 : 0;
            EXPECT_LE(count, before.at(name) + slack) << name;
            if (is_whole) std::printf("%s: %ld, then %ld\n", name.c_str(), before.at(name), count);
        }
    }

    void put(const char* path, const std::string& content) const {
        testing_image::put(folder, path, content);
    }

    static constexpr int kReportIntervalS = 30;

    const Folder folder;
    scripted::Listener<scripted::Broker> broker;
    scripted::Listener<scripted::Web> web;
    scripted::Manager agent_server{"module", "secret", "3/0/14", {"+01:00", "+02:00"}};
    scripted::Manager client_server{"me", "0123456789abcdef", "1/0/5", {"86400", "86401"}};
    std::optional<testing_uart::Host> uart;
};

TEST(Day, OfAllServicesLeavesNothingBehind) {
    static Day& day = *new Day;
    const std::string flash = day.folder.path / "flash", usb = day.folder.path / "usb";
    const char* words[] = {"image", "--flash", flash.c_str(), "--uart1",
                           "none",  "--usb",   usb.c_str()};
    ASSERT_TRUE(options_apply(std::size(words), const_cast<char**>(words)));
    ASSERT_TRUE(start_board());
    day.uart.emplace(0);
    EXPECT_EQ(0, kron_start([] {
                  testing_kernel::spawn("day", 252, [] {
                      day.live();
                      kernel::stop(0);
                  });
                  start_firmware();
              }));
    delete &day;
}

}  // namespace
