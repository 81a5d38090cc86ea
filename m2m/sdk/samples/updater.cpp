// An application that fetches an update package and has it installed.
//
//     AT#UPDCALL=1                            brings context 1 up, which HTTP needs
//     #UPDCALL: 0                             the event: 0 up, 1 down
//
//     AT#UPDHTTP="10.0.2.2",8080,"/u.bin",0   0 HTTP, 1 HTTPS, 2 HTTPS that checks the server
//     AT#UPDFTP="ftp://10.0.2.2:2121/u.bin","user","password"
//     #UPDATE: 0,0                            some seconds later: the event and the status
//
//     AT#UPDCHECK                             checks the package
//     #UPDCHECK: 1                            the result code
//
//     AT#UPDSTART                             asks for the update, and restarts the module
#include "m2m/fota/api/fota.h"
#include "m2m/m2mb/pdp/pdp.h"
#include "m2m/m2mb/power/power.h"
#include "m2m/m2mb/trace/trace.h"
#include "m2m/sdk/library/module.h"
#include "m2m/sdk/samples/commands.h"

TRACE_SOURCE("updater", TC_M2M_USER);

namespace {

using sample::Line;
using sample::read_number;
using sample::read_text;

M2MB_FOTA_T* fota;
M2MB_PDP_T* pdp;
M2MB_POWER_T* power;
std::uint8_t cid = 1;
bool is_context_up;

void on_context(M2MB_PDP_T*, std::uint32_t event, std::uint8_t, void*) {
    is_context_up = event == M2MB_PDP_UP;
    sample::announce(Line().add("#UPDCALL: %u", event));
}

void on_download(M2MB_FOTA_T*, std::uint32_t event, std::uint16_t, const void* data, void*) {
    const auto& ended = *static_cast<const M2MB_FOTA_ENDED_T*>(data);
    sample::announce(Line().add("#UPDATE: %u,%u", event, ended.status));
}

bool call(char** parameters, Line&) {
    std::uint32_t number;
    if (!read_number(parameters[0], number) || number > UINT8_MAX) return false;
    cid = number;
    // A network that gives only IPv6 refuses IPv4.
    return m2mb_pdp_activate(pdp, cid, nullptr, nullptr, nullptr, M2MB_PDP_IPV4) == m2mb::kDone;
}

bool fetch_over_http(char** parameters, Line&) {
    constexpr std::uint8_t kCiphers[] = {0x9C, 0x3D};  // RSA with AES-128-GCM, and AES-256-CBC
    M2MB_FOTA_HTTP_T where{};
    std::uint32_t port, security;
    if (!read_text(parameters[0], where.host) || !read_number(parameters[1], port) ||
        !read_text(parameters[2], where.path) || !read_number(parameters[3], security) ||
        port > UINT16_MAX || security > 2) {
        return false;
    }
    const M2MB_FOTA_TLS_T checking{0, 1, kCiphers, sizeof kCiphers};
    where.cid = cid;
    where.port = port;
    where.use_tls = security != 0;
    where.tls = security == 2 ? &checking : nullptr;
    return m2mb_fota_get_delta(fota, M2MB_FOTA_HTTP, &where) == m2mb::kDone;
}

bool fetch_over_ftp(char** parameters, Line&) {
    M2MB_FOTA_FTP_T where{};
    where.cid = cid;
    where.is_context_up = is_context_up;
    return read_text(parameters[0], where.url) && read_text(parameters[1], where.user) &&
           read_text(parameters[2], where.password) &&
           m2mb_fota_get_delta(fota, M2MB_FOTA_FTP, &where) == m2mb::kDone;
}

bool check(char**, Line& answer) {
    const int passed = m2mb_fota_update_package_check_setup(fota, M2MB_FOTA_CHECK_SOURCE);
    std::uint8_t code = M2MB_FOTA_BUSY;
    m2mb_fota_result_code_get(fota, &code);
    answer.add("#UPDCHECK: %u", code);
    return passed == m2mb::kDone;
}

bool start(char**, Line&) {
    return m2mb_fota_start(fota) == m2mb::kDone &&
           m2mb_power_turn_off(power, M2MB_POWER_REBOOT) == m2mb::kDone;
}

constexpr sample::Command kCommands[] = {
    {"#UPDCALL", 1, call},   {"#UPDHTTP", 4, fetch_over_http}, {"#UPDFTP", 3, fetch_over_ftp},
    {"#UPDCHECK", 0, check}, {"#UPDSTART", 0, start},
};

}  // namespace

void module_main() {
    if (m2mb_fota_init(&fota, on_download, nullptr) != m2mb::kDone ||
        m2mb_pdp_init(&pdp, on_context, nullptr) != m2mb::kDone ||
        m2mb_power_init(&power, nullptr, nullptr) != m2mb::kDone || !sample::offer(kCommands)) {
        TRACE(ERROR, "no update commands");
    }
}
