// Sends a datagram every ten seconds from each of two sockets that it opens only once: "connected"
// and "tied", which belongs to the context. They go to the computer's port in /mod/beacon.port.
#include "m2m/m2mb/fs/fs.h"
#include "m2m/m2mb/os/making.h"
#include "m2m/m2mb/pdp/pdp.h"
#include "m2m/m2mb/socket/socket.h"
#include "m2m/m2mb/trace/trace.h"
#include "m2m/sdk/library/module.h"
#include "m2m/sdk/samples/commands.h"

TRACE_SOURCE("beacon", TC_M2M_USER);

namespace {

constexpr std::uint8_t kCid = 1;
constexpr std::uint32_t kTicksPerSecond = 100, kPeriodTicks = 10 * kTicksPerSecond;

M2MB_PDP_T* pdp;
M2MB_SOCKADDR_IN_T server;

bool is_up() {
    std::uint8_t is_active = 0;
    return m2mb_pdp_get_status(pdp, kCid, &is_active) == m2mb::kDone && is_active;
}

void send(int s, const char* text) {
    if (m2mb_socket_bsd_send_to(s, text, std::strlen(text), 0, &server, sizeof server) < 0) {
        TRACE(LOG, "%s: error %d", text, m2mb_socket_errno());
    }
}

void work(void*) {
    int connected = -1, tied = -1;
    for (;; m2mb_os_taskSleep(kPeriodTicks)) {
        if (!is_up()) {
            m2mb_pdp_activate(pdp, kCid, nullptr, nullptr, nullptr, M2MB_PDP_IPV4);
            continue;
        }
        if (tied < 0) {
            connected = m2mb_socket_bsd_socket(M2MB_SOCKET_INET, M2MB_SOCKET_DGRAM, 0);
            tied = m2mb_socket_bsd_socket(M2MB_SOCKET_INET, M2MB_SOCKET_DGRAM, 0);
            m2mb_socket_bsd_connect(connected, &server, sizeof server);
            m2mb_socket_set_cid(tied, kCid);
        }
        send(connected, "connected");
        send(tied, "tied");
    }
}

}  // namespace

void module_main() {
    constexpr std::uint32_t kPriority = 210, kStackSize = 4096;
    char text[9] = "";
    std::uint32_t port = 0;
    const int file = m2mb_fs_open("/mod/beacon.port", M2MB_O_RDONLY);
    if (file >= 0) m2mb_fs_read(file, text, sizeof text - 1);
    if (file >= 0) m2mb_fs_close(file);
    server = {.port = 0, .address = 0x0202000A};
    if (!sample::read_number(text, port) || m2mb_pdp_init(&pdp, nullptr, nullptr) != m2mb::kDone ||
        (server.port = m2mb_socket_bsd_htons(port),
         !m2mb::make_task("beacon", kPriority, kStackSize, work, nullptr))) {
        TRACE(ERROR, "no beacon");
    }
}
