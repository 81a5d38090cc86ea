// A command that ends at once, and one that never does.
#include "m2m/m2mb/atp/atp.h"
#include "m2m/sdk/library/module.h"

void module_main() {
    constexpr std::uint32_t kAlways = M2MB_ATP_WITHOUT_PIN | M2MB_ATP_WITHOUT_SIM;
    M2MB_ATP_T* parser = nullptr;
    m2mb_atp_init(&parser, nullptr, nullptr);
    m2mb_atp_register(
        parser, "#DONE", kAlways,
        [](M2MB_ATP_T* handle, std::uint32_t, std::uint32_t, const void* instance, void*) {
            m2mb_atp_release(handle, *static_cast<const std::uint16_t*>(instance), M2MB_ATP_OK, 0);
        },
        nullptr);
    m2mb_atp_register(
        parser, "#STUCK", kAlways,
        [](M2MB_ATP_T*, std::uint32_t, std::uint32_t, const void*, void*) {}, nullptr);
}
