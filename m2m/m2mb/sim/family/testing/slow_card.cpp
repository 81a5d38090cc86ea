// A card that answers a command with the command itself, 100 ms late. Of a crypto request it gives
// the data back, unless that begins with "?", which gets no answer, or "!", which gets one from
// memory that is not the module's, and then none. "~" gets its answer after 25 seconds.
#include <algorithm>

#include "m2m/m2mb/os/os.h"
#include "m2m/m2mb/sim/sim.h"
#include "m2m/sdk/library/module.h"
#include "platform/kernel/kernel.h"

namespace {

void on_crypto(const M2MB_SIM_CRYPTO_T& request) {
    static std::uint8_t answer[2000];
    if (request.data[0] == '?') return;
    if (request.data[0] == '~') kernel::thread_sleep(2500);
    if (request.data[0] == '!') {
        const int refused = m2mb_sim_send_crypto_resp(reinterpret_cast<std::uint8_t*>(16), 1, 1);
        return void(m2mb_sim_send_crypto_resp(nullptr, 0, refused == 0 ? 7 : 1));
    }
    std::copy_n(request.data, request.length, answer + 1);
    m2mb_sim_send_crypto_resp(answer, request.length, 1);
    std::ranges::fill(answer, 0);
}

void on_event(M2MB_SIM_T* sim, std::uint32_t event, std::uint16_t, const void* record, void*) {
    m2mb_os_taskSleep(m2mb_os_ms2ticks(100));
    if (event == M2MB_SIM_CRYPTO_IND) on_crypto(*static_cast<const M2MB_SIM_CRYPTO_T*>(record));
    if (event != M2MB_SIM_APDU_IND) return;
    const auto& command = *static_cast<const M2MB_SIM_APDU_T*>(record);
    m2mb_sim_send_remote_apdu_resp(sim, command.bytes, command.length);
}

}  // namespace

void module_main() {
    M2MB_SIM_T* sim = nullptr;
    m2mb_sim_init(&sim, on_event, nullptr);
    m2mb_sim_select_sim(sim, 1);
}
