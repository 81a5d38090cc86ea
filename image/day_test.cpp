// A day of all services together, on the virtual clock: a customer module reports its positions
// over TLS, the LwM2M agent and the platform's client are registered over DTLS and observed, a
// second module downloads, and a host types AT commands and reads the diagnostic messages. What
// they hold at the end is what they held after the first hour.
//
// LONG_RUN=1 makes it the whole day; without it, it is some minutes.
#include "core/kernel/memory/memory.h"
#include "core/memory/dsm/dsm.h"
#include "core/memory/heap.h"
#include "core/securemsm/objects/testing.h"
#include "core/services/timer/timer.h"
#include "core/storage/efs/efs.h"
#include "dataservices/netservice/mqtt/dxi_mqtt.h"
#include "dataservices/netservice/socket/socket.h"
#include "image/testing/diag.h"
#include "image/testing/living.h"
#include "m2m/m2mb/os/os.h"
#include "m2m/m2mb/rm/testing.h"
#include "platform/kernel/kernel.h"
#include "platform/packets/packets.h"
#include "platform/usb/testing.h"

extern "C" std::size_t __sanitizer_get_current_allocated_bytes();

namespace {

using namespace testing_host;
using testing_image::ask;
using testing_kernel::sleep_ms;

// ---- What is in use

constexpr char kModuleHeap[] = "module layer's heap, bytes";
constexpr char kModulePieces[] = "module layer's heap, pieces";
constexpr char kHostsHeap[] = "host's heap, bytes";

using Counts = std::map<std::string, long>;

// A new pool leads to all others.
void count_data_items(Counts& all) {
    static std::uint8_t area[256];
    static dsm_pool_mgmt_type newest;
    dsm_init_pool(&newest, area, sizeof area, 0, 0, 0);
    for (const auto* pool = newest.next; pool != nullptr; pool = pool->next) {
        all["data items of " + std::string(pool->file) + ':' + std::to_string(pool->line)] +=
            pool->item_count - pool->free_count;
    }
    dsm_remove_pool(&newest);
}

long free_mqtt_clients() {
    std::vector<mqtt_client*> taken;
    for (mqtt_client* one; dxi_Net_MQTT_New(&one) == 0;) taken.push_back(one);
    for (mqtt_client* one : taken) dxi_Net_MQTT_Destroy(one);
    return taken.size();
}

// The sessions of HTTP, TLS and CoAP, and those with the modem's services, are blocks of the heap.
Counts in_use() {
    Counts all;
    memheap_stats_type heap;
    memheap_get_stats(&heap::record(), &heap);
    all["heap, bytes"] = heap.used;
    all["heap, blocks"] = heap.used_blocks;
    std::uint32_t free = 0, pieces = 0;
    m2mb_os_getMemInfo(0, &pieces);
    m2mb_os_getMemInfo(1, &free);
    all[kModuleHeap] = M2MB_OS_HEAP_SIZE - free;
    all[kModulePieces] = pieces;
    for (const char* name : {"DEFAULT_PHYSPOOL", "STATIC_POOL", "FOTA_POOL", "VAULTCOM_POOL"}) {
        kron_mem_pool_t pool = nullptr;
        kron_mem_pool_attach(name, &pool);
        all[name] = -long(kron_mem_pool_free(pool));
    }
    for (unsigned i = 0; i < kPacketClasses; ++i) {
        const pk_pool_state pool = pk_pool(i);
        all[std::string("packets ") + pool.name] = pool.count - pool.free;
    }
    count_data_items(all);
    all["timers"] = -long(timer_free_count());
    all["sockets"] = 0;
    for (auto* so = sock::first_socket(); so != nullptr; so = so->next) ++all["sockets"];
    all["MQTT clients"] = -free_mqtt_clients();
    all["events on their way to modules"] = -long(testing_rm::free_places());
    all["secure-world objects"] = testing_objects::entries();
    all["open files"] = -efs_free_descriptors();
    all["threads"] = kernel::thread_count();
    // What lies outside the firmware's heaps: kernel objects, sessions of the kits, the modem.
    all[kHostsHeap] = __sanitizer_get_current_allocated_bytes();
    all["host's files"] = std::distance(std::filesystem::directory_iterator("/proc/self/fd"), {});
    return all;
}

// What is there at any time, whatever else is just being served.
Counts least_in_use() {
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
        const int first = is_whole ? 60 : 3, last = is_whole ? 24 * 60 : 6;
        sleep_ms(60'000);
        const Terminal modem(folder.path / "usb/MDM");
        Reader reader(folder.path / "usb");
        ask(*uart, "AT#UP");
        for (int minute = 0; minute < first; ++minute) work_a_minute(modem, reader);
        Counts before = in_use();  // a table that also lies in the host's heap at the end
        before = least_in_use();
        for (int minute = first; minute < last; ++minute) {
            work_a_minute(modem, reader);
            if (is_whole && minute % 60 == 0) std::fprintf(stderr, "hour %d\n", minute / 60);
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
