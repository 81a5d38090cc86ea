#include "m2m/lwm2m/services/location.h"

#include <cmath>
#include <cstring>

#include "m2m/lwm2m/services/handle.h"
#include "m2m/m2mb/os/static_mutex.h"

TRACE_SOURCE("brant_lwm2m_utils", TC_LWM2M);

using namespace lwm2m;

namespace {

constexpr ServiceHandle<M2MB_GNSS_T> kGnss = {
    kGnssSlot,
    [](M2MB_GNSS_T* handle) -> int {
        m2mb_gnss_release(handle);  // a deinit would fail while a report is being handed over
        return m2mb::kDone;
    },
    {
        .open = "m2mb_gnss_init failed",
        .no_handle = "m2mb_gnss_init failed - Not well initialized",
        .store = "brant_lwm2m_utils_gnss_init failed - Not able to store handle value",
        .close = "m2mb_gnss_deinit failed!",
        .clear = "brant_lwm2m_utils_gnss_deinit failed - not able to reset the stored handle value",
    },
};

struct {
    m2mb::StaticMutex mutex;
    M2MB_GNSS_POSITION_T position = {};
} g;

void on_report(M2MB_GNSS_T* handle, std::uint32_t event, std::uint32_t size, const void* report,
               void*) {
    brant_lwm2m_utils_gnss_cb(handle, event, size, report);
}

}  // namespace

int brant_lwm2m_utils_gnss_init() {
    const auto open = [](M2MB_GNSS_T** out, void* user_data) {
        return m2mb_gnss_init(out, on_report, user_data);
    };
    if (kGnss.of() == nullptr && kGnss.open(open) == 0) return 0;
    AGENT_TRACE(ERROR, "%s@%d: failed initializing gnss service", __func__, __LINE__);
    return kFailed;
}

int brant_lwm2m_utils_gnss_deinit() { return kGnss.close(); }

int brant_lwm2m_utils_gnss_start() {
    if (brant_lwm2m_utils_gnss_init() != 0) return kFailed;
    if (m2mb_gnss_enable(kGnss.of(), M2MB_GNSS_SERVICE_POSITION_REPORT) != m2mb::kDone) {
        AGENT_TRACE(ERROR, "%s@%d: error in gnss enabling", __func__, __LINE__);
    } else if (m2mb_gnss_start(kGnss.of()) != m2mb::kDone) {
        AGENT_TRACE(ERROR, "%s@%d: error in gnss starting", __func__, __LINE__);
    } else {
        return 0;
    }
    brant_lwm2m_utils_gnss_deinit();  // or no later start would get past the init
    return kFailed;
}

int brant_lwm2m_utils_gnss_stop() {
    M2MB_GNSS_T* handle = kGnss.of();
    if (handle == nullptr) return 0;
    if (m2mb_gnss_stop(handle) != m2mb::kDone) {
        AGENT_TRACE(ERROR, "%s@%d: error in gnss stopping", __func__, __LINE__);
        return kFailed;
    }
    if (m2mb_gnss_disable(handle, M2MB_GNSS_SERVICE_POSITION_REPORT) != m2mb::kDone) {
        AGENT_TRACE(ERROR, "%s@%d: error in gnss disabling", __func__, __LINE__);
        return kFailed;
    }
    return brant_lwm2m_utils_gnss_deinit();
}

int brant_lwm2m_utils_gnss_cb(M2MB_GNSS_T*, std::uint32_t, std::uint32_t size, const void* report) {
    if (report == nullptr || size < sizeof g.position) return 0;
    const ::Lock lock(g.mutex);
    std::memcpy(&g.position, report, sizeof g.position);
    return 0;
}

int brant_lwm2m_utils_gnss_get_location(const M2MB_GNSS_POSITION_T** out) {
    if (out == nullptr) return kBadArgument;
    const ::Lock lock(g.mutex);
    g.position.third_component = std::hypot(g.position.horizontal_speed, g.position.vertical_speed);
    *out = &g.position;
    return 0;
}
