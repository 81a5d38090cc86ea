// Fills records with anything: what a module could send by mistake.
#include "m2m/m2mb/rm/records.h"
#include "m2m/m2mb/trace/trace.h"
#include "m2m/sdk/library/client.h"
#include "m2m/sdk/library/module.h"

TRACE_SOURCE("random", TC_M2M_USER);

namespace {

constexpr std::uint32_t kRequests = 30'000;

std::uint32_t state = 1;
std::uint32_t random(std::uint32_t limit) {
    state = state * 1664525 + 1013904223;
    return (state >> 8) % limit;
}

char texts[][12] = {"/a", "w+", "r", "#X", "Mine", "/folder"};
std::uint32_t buffer[512];

std::uint32_t any_word() {
    switch (random(10)) {
        case 0:
            return 0;
        case 1:
            return state;
        case 2:
            return ~0u - random(32);
        case 3:
            return 0xF0000000 + random(64);
        case 4:
        case 5:
            return reinterpret_cast<std::uint32_t>(texts[random(6)]);
        case 6:
            return reinterpret_cast<std::uint32_t>(buffer) + random(2048);
        case 7:
            return reinterpret_cast<std::uint32_t>(any_word);
        default:
            return random(16);
    }
}

}  // namespace

void module_main() {
    constexpr M2MB_FAMILY kFamilies[] = {M2MB_FAMILY_FS,   M2MB_FAMILY_OS,  M2MB_FAMILY_HWTMR,
                                         M2MB_FAMILY_ATP,  M2MB_FAMILY_ATI, M2MB_FAMILY_UART,
                                         M2MB_FAMILY_TRACE};
    std::uint32_t served = 0;
    for (std::uint32_t i = 0; i < kRequests; ++i) {
        std::uint32_t request[16];
        for (std::uint32_t& word : request) word = any_word();
        request[0] = random(70) | request[0] << 16;
        M2MB_RESPONSE_T response{};
        response.word = any_word();
        const M2MB_FAMILY family = kFamilies[random(7)];
        const std::uint32_t first = family == M2MB_FAMILY_OS ? 0x100 : 0;
        const auto result = module::request(family, first + random(32), request, response);
        served += result == M2MB_RESULT_SUCCESS || result == M2MB_REQIND_LARGER;
    }
    // Some requests have written over the module's own data: nothing is formatted here.
    m2mb_trace_enableAll();
    TRACE(LOG, served > kRequests / 10 ? "done" : "too few were served");
}
