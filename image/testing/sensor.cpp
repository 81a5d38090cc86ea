// A sensor that lets the module sleep. At five past each hour it has a value, the number of that
// hour since 1970, and sets the clock's alarm for the next one. It sends the values in their order
// to the computer's UDP port in /mod/sensor.port, each until it comes back, and keeps in /mod/told
// which was the last. Then it needs a minute for what servers want, and votes for a day.
#include "dataservices/iot_app/psm/client/dxi_psm.h"
#include "m2m/m2mb/fs/fs.h"
#include "m2m/m2mb/os/making.h"
#include "m2m/m2mb/pdp/pdp.h"
#include "m2m/m2mb/rtc/rtc.h"
#include "m2m/m2mb/socket/socket.h"
#include "m2m/sdk/library/module.h"
#include "m2m/sdk/samples/commands.h"

namespace {

constexpr std::uint8_t kCid = 1;
constexpr std::uint32_t kHour = 3600, kFivePast = 300;
constexpr char kTold[] = "/mod/told";

int rtc;
std::int32_t client;
psm_daemon_status message;
M2MB_PDP_T* pdp;
std::uint32_t port;
bool is_done = false;

std::uint32_t read_number(const char* path) {
    char text[12] = "";
    const int file = m2mb_fs_open(path, M2MB_O_RDONLY);
    if (file < 0) return 0;
    m2mb_fs_read(file, text, sizeof text - 1);
    m2mb_fs_close(file);
    std::uint32_t number = 0;
    return sample::read_number(text, number) ? number : 0;
}

void note_told(std::uint32_t value) {
    char text[12];
    const int length = module::print(text, sizeof text, "%u", value);
    const int file = m2mb_fs_open(kTold, M2MB_O_WRONLY | M2MB_O_CREAT | M2MB_O_TRUNC, 0666);
    m2mb_fs_write(file, text, length);
    m2mb_fs_close(file);
}

std::uint32_t newest_value() {
    M2MB_RTC_TIMEVAL_T now{};
    m2mb_rtc_ioctl(rtc, M2MB_RTC_GET_TIMEVAL, &now);
    return (now.seconds - kFivePast) / kHour;
}

// False: the modem is not up yet.
bool set_alarm() {
    M2MB_RTC_TIME_T due{};
    if (m2mb_rtc_ioctl(rtc, M2MB_RTC_GET_TIME, &due) != 0) return false;
    const auto set = [&] { return m2mb_rtc_ioctl(rtc, M2MB_RTC_SET_ALARM, &due, 1) == 0; };
    if (due.minute >= kFivePast / 60) ++due.hour;
    due.minute = kFivePast / 60, due.second = 0;
    if (due.hour < 24) return set();
    due.hour = 0, ++due.day;
    if (set()) return true;
    due.day = 1, ++due.month;
    if (set()) return true;
    due.month = 1, ++due.year;
    return set();
}

bool is_online() {
    std::uint8_t is_active = 0;
    if (m2mb_pdp_get_status(pdp, kCid, &is_active) == m2mb::kDone && is_active) return true;
    m2mb_pdp_activate(pdp, kCid, nullptr, nullptr, nullptr, M2MB_PDP_IPV4);
    return false;
}

bool send(std::uint32_t value) {
    const int socket = m2mb_socket_bsd_socket(M2MB_SOCKET_INET, M2MB_SOCKET_DGRAM, 0);
    const M2MB_SOCKADDR_IN_T server{.port = m2mb_socket_bsd_htons(port),
                                    .address = m2mb_socket_bsd_htonl(0x0A000002)};
    const M2MB_SOCKET_TIMEVAL_T patience{2, 0};
    m2mb_socket_bsd_set_sock_opt(socket, M2MB_SOCKET_SOL_SOCKET, M2MB_SOCKET_SO_RCVTIMEO, &patience,
                                 sizeof patience);
    std::uint32_t answer = 0;
    m2mb_socket_bsd_send_to(socket, &value, sizeof value, 0, &server, sizeof server);
    m2mb_socket_bsd_recv(socket, &answer, sizeof answer, 0);
    m2mb_socket_bsd_close(socket);
    return answer == value;
}

void vote() {
    constexpr psm_vote_times kVote{60, 1, psm_in(24 * kHour)};
    dxi_PSM_Client_Enter_Power_Save(client, &kVote);
}

void on_status(psm_daemon_status* status) {
    if (status->status != kPsmHealthCheck) return;
    dxi_PSM_Client_Hc_Ack(client);
    if (is_done) vote();  // nobody tells when the last one has run out
}

void work(void*) {
    constexpr std::uint32_t kSecond = 100, kPatienceS = 90;
    while ((rtc = m2mb_rtc_open("/dev/rtc0", 0)) < 0) m2mb_os_taskSleep(kSecond);
    std::uint32_t told = read_number(kTold);
    for (std::uint32_t newest = 0;; m2mb_os_taskSleep(kSecond)) {
        if (newest == newest_value()) continue;
        newest = newest_value();
        is_done = false;
        dxi_PSM_Client_Cancel_Power_Save(client);
        while (!set_alarm()) m2mb_os_taskSleep(kSecond);
        if (told == 0) note_told(told = newest - 1);
        for (std::uint32_t s = 0; s < kPatienceS && told != newest; ++s) {
            if (is_online() && send(told + 1))
                note_told(++told);
            else
                m2mb_os_taskSleep(kSecond);
        }
        is_done = true;
        vote();
    }
}

}  // namespace

void module_main() {
    constexpr std::uint32_t kPriority = 210, kStackSize = 8192;
    port = read_number("/mod/sensor.port");
    dxi_PSM_Client_Register(&client, on_status, &message);
    m2mb_pdp_init(
        &pdp, [](M2MB_PDP_T*, std::uint32_t, std::uint8_t, void*) {}, nullptr);
    m2mb::make_task("sensor", kPriority, kStackSize, work, nullptr);
}
