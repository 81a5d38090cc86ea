// Uses the module as an ordinary application does: it keeps two data calls up, follows the network
// and the messages, and sets alarms. It works when it is told to, and tells what it knows:
//
//     AT#ASK          a request of each kind
//     AT#SEEN         the network's state and cell, whether the calls are up by their events, and
//                     how often it got what it asked for:
//     #SEEN: state 1 cell 1 signals 2 ...
//
// Its datagrams go to the computer's port in /mod/echo.port, which sends them back.
#include "m2m/m2mb/fs/fs.h"
#include "m2m/m2mb/net/net.h"
#include "m2m/m2mb/os/making.h"
#include "m2m/m2mb/pdp/pdp.h"
#include "m2m/m2mb/rtc/rtc.h"
#include "m2m/m2mb/sms/sms.h"
#include "m2m/m2mb/socket/socket.h"
#include "m2m/sdk/library/module.h"
#include "m2m/sdk/samples/commands.h"

namespace {

constexpr std::uint32_t kTicksPerSecond = 100;

M2MB_NET_T* net;
M2MB_PDP_T* pdp;
M2MB_SMS_T* sms;
M2MB_NET_REGISTRATION_T network;  // by the last news of it
M2MB_SOCKADDR_IN_T server;
bool knows_network;
std::uint32_t signals, sent, received, alarms;

struct Call {
    std::uint8_t cid;
    M2MB_OS_SEM_T *event = nullptr, *wish = nullptr;
    bool is_up = false;  // by its events alone
    std::uint32_t echoes = 0, names = 0;
} calls[] = {{3}, {4}};

// ---- Callbacks

void on_network(M2MB_NET_T*, std::uint32_t kind, std::uint32_t, const void* record, void*) {
    if (kind == M2MB_NET_REGISTRATION || kind == M2MB_NET_REGISTRATION_IND) {
        const auto& news = *static_cast<const M2MB_NET_REGISTRATION_T*>(record);
        if (news.error != 0) return;
        network = news;
        knows_network = true;
    } else if (kind == M2MB_NET_SIGNAL) {
        signals += static_cast<const M2MB_NET_SIGNAL_T*>(record)->error == 0;
    }
}

void on_context(M2MB_PDP_T*, std::uint32_t kind, std::uint8_t cid, void*) {
    for (Call& call : calls) {
        if (call.cid != cid) continue;
        call.is_up = kind == M2MB_PDP_UP;
        m2mb_os_sem_put(call.event);
    }
}

void on_message(M2MB_SMS_T*, std::uint32_t kind, std::uint16_t, const void* record, void*) {
    received += kind == M2MB_SMS_INCOMING_IND;
    if (kind == M2MB_SMS_SEND_RESP) sent += !static_cast<const M2MB_SMS_SENT_T*>(record)->failed;
}

// ---- What it does

bool hears_echo(std::uint8_t cid) {
    const int s = m2mb_socket_bsd_socket(M2MB_SOCKET_INET, M2MB_SOCKET_DGRAM, 0);
    if (s < 0) return false;
    m2mb_socket_set_cid(s, cid);
    char text[4];
    M2MB_SOCKET_FD_SET_T set;
    m2mb_socket_bsd_fd_zero(&set);
    m2mb_socket_bsd_fd_set(s, &set);
    const M2MB_SOCKET_TIMEVAL_T patience{3, 0};
    const bool has_come = m2mb_socket_bsd_connect(s, &server, sizeof server) == 0 &&
                          m2mb_socket_bsd_send(s, "echo", 4, 0) == 4 &&
                          m2mb_socket_bsd_select(0, &set, nullptr, nullptr, &patience) == 1 &&
                          m2mb_socket_bsd_recv(s, text, 4, 0) == 4;
    m2mb_socket_bsd_close(s);
    return has_come;
}

// Asks for a name that nobody has asked for before.
bool finds_name(std::uint8_t cid) {
    static std::uint32_t next = m2mb_os_getSysTicks();
    char name[30];
    alignas(4) char buffer[64];
    M2MB_SOCKET_HOSTENT_T entry, *found = nullptr;
    int error = 0;
    module::print(name, sizeof name, "n%u.test", ++next);
    m2mb_socket_bsd_get_host_by_name_2_r_cid(name, M2MB_SOCKET_INET, &entry, buffer, sizeof buffer,
                                             &found, &error, cid);
    return found != nullptr;
}

// For next year.
bool set_alarm() {
    M2MB_RTC_TIME_T time;
    const int clock = m2mb_rtc_open("/dev/rtc0", 0);
    bool is_set = m2mb_rtc_ioctl(clock, M2MB_RTC_GET_TIME, &time) == 0;
    ++time.year;
    time.day = 1;
    is_set = is_set && m2mb_rtc_ioctl(clock, M2MB_RTC_SET_ALARM, &time, 1) == 0;
    m2mb_rtc_close(clock);
    return is_set;
}

// Activates the context whenever its events say that it is down.
void use_call(void* which) {
    Call& call = *static_cast<Call*>(which);
    for (;;) {
        if (!call.is_up) {
            while (m2mb_os_sem_get(call.event, M2MB_OS_NO_WAIT) == M2MB_OS_SUCCESS) continue;
            if (m2mb_pdp_activate(pdp, call.cid, nullptr, nullptr, nullptr, M2MB_PDP_IPV4) ==
                m2mb::kDone) {
                m2mb_os_sem_get(call.event, M2MB_OS_WAIT_FOREVER);
            }
            if (!call.is_up) m2mb_os_taskSleep(5 * kTicksPerSecond);
        } else if (m2mb_os_sem_get(call.wish, kTicksPerSecond) == M2MB_OS_SUCCESS) {
            call.echoes += hears_echo(call.cid);
            call.names += finds_name(call.cid);
            alarms += set_alarm();
        }
    }
}

// ---- The commands

bool ask(char**, sample::Line&) {
    constexpr std::uint8_t kPdu[] = {0, 1, 0, 3, 0x81, 0x21, 0xF3, 0, 0, 1, 0x78};
    m2mb_net_get_signal_info(net);
    m2mb_sms_send(sms, sizeof kPdu, kPdu);
    for (Call& call : calls) m2mb_os_sem_put(call.wish);
    return true;
}

bool tell(char**, sample::Line& answer) {
    answer.add("#SEEN: state %u cell %u signals %u sent %u received %u alarms %u", network.state,
               network.cell, signals, sent, received, alarms);
    for (const Call& call : calls) {
        answer.add(" up%u %u echoes%u %u names%u %u", call.cid, call.is_up, call.cid, call.echoes,
                   call.cid, call.names);
    }
    return true;
}

template <typename Request>
void until_done(Request request) {  // the modem may be away
    while (request() != m2mb::kDone) m2mb_os_taskSleep(kTicksPerSecond);
}

}  // namespace

void module_main() {
    constexpr std::uint32_t kPriority = 210, kStackSize = 8192;
    static const sample::Command kCommands[] = {{"#ASK", 0, ask}, {"#SEEN", 0, tell}};
    char digits[9] = "";
    std::uint32_t port = 0;
    const int file = m2mb_fs_open("/mod/echo.port", M2MB_O_RDONLY);
    m2mb_fs_read(file, digits, sizeof digits - 1);
    m2mb_fs_close(file);
    sample::read_number(digits, port);
    server = {.port = m2mb_socket_bsd_htons(port), .address = 0x0200000A};
    until_done([] { return m2mb_net_init(&net, on_network, nullptr); });
    until_done([] { return m2mb_pdp_init(&pdp, on_context, nullptr); });
    until_done([] { return m2mb_sms_init(&sms, on_message, nullptr); });
    for (Call& call : calls) {
        call.event = m2mb::make_semaphore("event");
        call.wish = m2mb::make_semaphore("wish");
        m2mb::make_task("call", kPriority, kStackSize, use_call, &call);
    }
    until_done([] { return m2mb_net_enable_ind(net, M2MB_NET_REGISTRATION_IND, 1); });
    while (!knows_network) {  // from here on it is told of changes
        m2mb_net_get_reg_status_info(net);
        m2mb_os_taskSleep(kTicksPerSecond);
    }
    until_done([] { return m2mb_sms_enable_ind(sms, M2MB_SMS_INCOMING_IND, 1); });
    while (!sample::offer(kCommands)) m2mb_os_taskSleep(kTicksPerSecond);
}
