// Makes each call once, tries addresses that are not its own, and begins a download. It prints the
// results, and the download's end.
#include "m2m/fota/api/fota.h"
#include "m2m/m2mb/trace/trace.h"
#include "m2m/sdk/library/module.h"

TRACE_SOURCE("fota_calls", TC_M2M_USER);

namespace {

M2MB_FOTA_T* fota;
char block[2048] = "first";

void on_event(M2MB_FOTA_T*, std::uint32_t event, std::uint16_t size, const void* data, void*) {
    TRACE(LOG, "event %u of %u bytes, status %u", event, size,
          static_cast<const M2MB_FOTA_ENDED_T*>(data)->status);
}

void make_calls() {
    std::uint32_t block_size = 0, area_size = 0;
    std::uint16_t verbose = 0, speed = 0, state = 0;
    std::uint8_t code = 0;
    int done = m2mb_fota_update_package_info_get(fota, &block_size, &area_size);
    done += m2mb_fota_update_package_write(fota, block_size, block);
    done += m2mb_fota_config_set(fota, 2, 9);
    done += m2mb_fota_config_get(fota, &verbose, &speed);
    done += m2mb_fota_abort(fota) + m2mb_fota_reset(fota) + m2mb_fota_state_get(fota, &state);
    const int refused = m2mb_fota_start(fota) + m2mb_fota_update_package_check_setup(fota, 0);
    done += m2mb_fota_result_code_get(fota, &code);
    TRACE(LOG, "%d %d: area %u %u, config %u %u, state %X, code %u", done, refused, block_size,
          area_size, verbose, speed, state, code);
}

template <typename T>
T* foreign() {
    return reinterpret_cast<T*>(16);
}

}  // namespace

void module_main() {
    m2mb_fota_init(&fota, on_event, nullptr);
    make_calls();

    M2MB_FOTA_TLS_T tls{0, 0, foreign<std::uint8_t>(), 1};
    M2MB_FOTA_HTTP_T where{1, "host", 0, "/", 0, 1, &tls};
    int taken = m2mb_fota_get_delta(fota, M2MB_FOTA_HTTP, &where);
    where.tls = foreign<M2MB_FOTA_TLS_T>();
    taken += m2mb_fota_get_delta(fota, M2MB_FOTA_HTTP, &where);
    taken += m2mb_fota_get_delta(fota, M2MB_FOTA_HTTP, foreign<void>());
    taken += m2mb_fota_get_delta(fota, M2MB_FOTA_FTP, foreign<void>());
    taken += m2mb_fota_update_package_write(fota, 0, foreign<void>());
    taken += m2mb_fota_state_get(fota, foreign<std::uint16_t>());
    where.tls = nullptr;
    const int started = m2mb_fota_get_delta(fota, M2MB_FOTA_HTTP, &where);
    TRACE(LOG, "foreign %d, download %d, deinit %d", taken, started, m2mb_fota_deinit(fota));
}
