// An ordinary application: eight tasks that look after something once a minute, one of them over a
// data call of its own, and five timers. The first free one of AT#CREW1 to AT#CREW4 tells what they
// have done:
//
//     #CREW1: SECONDS,ROUNDS,EXPIRIES,SENT
//
// A task of its own serves that command. With a parameter it crashes, and is replaced.
#include "m2m/m2mb/os/making.h"
#include "m2m/m2mb/pdp/pdp.h"
#include "m2m/m2mb/socket/socket.h"
#include "m2m/sdk/library/module.h"
#include "m2m/sdk/samples/commands.h"

namespace {

constexpr std::uint32_t kMinute = 60'000, kHost = 0x0202000A;
constexpr int kTasks = 8, kTimers = 5;

char name[] = "#CREW0";
std::uint32_t start, rounds, expiries, sent;

void look_after(void*) {
    for (;; m2mb_os_taskSleep(m2mb_os_ms2ticks(kMinute))) ++rounds;
}

void on_timer(M2MB_OS_TMR_T* timer, void*) {
    ++expiries;
    m2mb_os_tmr_start(timer);
}

void on_context(M2MB_PDP_T*, std::uint32_t, std::uint8_t, void* event) {
    m2mb_os_sem_put(static_cast<M2MB_OS_SEM_T*>(event));
}

bool send(std::uint8_t cid) {
    const int s = m2mb_socket_bsd_socket(M2MB_SOCKET_INET, M2MB_SOCKET_DGRAM, 0);
    const M2MB_SOCKADDR_IN_T server{.port = m2mb_socket_bsd_htons(9), .address = kHost};
    const bool is_sent = m2mb_socket_set_cid(s, cid) == 0 &&
                         m2mb_socket_bsd_connect(s, &server, sizeof server) == 0 &&
                         m2mb_socket_bsd_send(s, "here", 4, 0) == 4;
    return m2mb_socket_bsd_close(s) == 0 && is_sent;
}

void report(void*) {
    const std::uint8_t cid = name[5] - '0';
    M2MB_OS_SEM_T* event = m2mb::make_semaphore("context");
    M2MB_PDP_T* pdp = nullptr;
    m2mb_pdp_init(&pdp, on_context, event);
    if (m2mb_pdp_activate(pdp, cid, nullptr, nullptr, nullptr, M2MB_PDP_IPV4) == 1) {
        m2mb_os_sem_get(event, M2MB_OS_WAIT_FOREVER);
    }
    for (;; m2mb_os_taskSleep(m2mb_os_ms2ticks(kMinute))) {
        ++rounds;
        sent += send(cid);
    }
}

// ---- The command

struct Asked {
    std::uint32_t instance;
    std::uint32_t parameters;
};
M2MB_OS_Q_T* waiting;
M2MB_OS_TASK_T* server;

void serve(void*) {
    for (Asked asked; m2mb_os_q_rx(waiting, &asked, M2MB_OS_WAIT_FOREVER) == M2MB_OS_SUCCESS;) {
        if (asked.parameters != 0) *reinterpret_cast<volatile std::uint32_t*>(module_main) = 0;
        const std::uint32_t seconds = (m2mb_os_getSysTicks() - start) / 100;
        sample::Line line;
        line.add("%s: %u,%u,%u,%u", name, seconds, rounds, expiries, sent);
        m2mb_atp_msgout(sample::parser, asked.instance, line.text());
        m2mb_atp_release(sample::parser, asked.instance, M2MB_ATP_OK, 0);
    }
}

void replace_if_crashed() {
    std::uint32_t state = M2MB_OS_TASK_TERMINATED;
    if (server != nullptr) m2mb_os_taskGetItem(server, M2MB_OS_TASK_SEL_CMD_STATE, &state, 0);
    if (state != M2MB_OS_TASK_TERMINATED && state != M2MB_OS_TASK_COMPLETED) return;
    if (server != nullptr) m2mb_os_taskDelete(server);
    server = m2mb::make_task("serve", 210, 4096, serve, nullptr);
}

void on_command(M2MB_ATP_T*, std::uint32_t event, std::uint32_t, const void* data, void*) {
    if (event != M2MB_ATP_COMMAND) return;
    replace_if_crashed();
    const std::uint32_t instance = *static_cast<const std::uint16_t*>(data);
    M2MB_ATP_PARAM_T* input = nullptr;
    if (m2mb_atp_get_input_data(sample::parser, instance, &input) != 1) return;
    const Asked asked{instance, input->count};
    m2mb_os_q_tx(waiting, &asked, 0, 0);
}

}  // namespace

void module_main() {
    constexpr std::uint32_t kAlways = M2MB_ATP_WITHOUT_PIN | M2MB_ATP_WITHOUT_SIM;
    start = m2mb_os_getSysTicks();
    waiting = m2mb::make_queue("asked", sizeof(Asked) / 4, 4 * sizeof(Asked));
    m2mb_atp_init(&sample::parser, nullptr, nullptr);
    do {
        if (++name[5] > '4') return;
    } while (m2mb_atp_register(sample::parser, name, kAlways, on_command, nullptr) != 1);
    for (int i = 0; i < kTimers; ++i) {
        m2mb_os_tmr_start(m2mb::make_timer("watch", kMinute, on_timer, nullptr));
    }
    m2mb::make_task("report", 210, 4096, report, nullptr);
    for (int i = 1; i < kTasks; ++i) m2mb::make_task("look", 210, 4096, look_after, nullptr);
}
