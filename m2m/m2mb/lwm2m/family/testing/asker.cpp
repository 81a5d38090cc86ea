// Enables the agent, and tries what a module may not. Then it fills its share of the queue with
// reads. A change of the object that it watches makes it deaf.
#include "m2m/lwm2m/api/api.h"
#include "m2m/m2mb/os/os.h"
#include "m2m/m2mb/trace/trace.h"
#include "m2m/sdk/library/module.h"

TRACE_SOURCE("asker", TC_M2M_USER);

namespace {

constexpr m2mb_lwm2m_uri kText{3, 9000, 0, 2, 0};
char buffer[8];

void on_event(m2mb_lwm2m_handle*, std::uint32_t event, std::uint16_t, const void* record, void*) {
    if (event == M2MB_LWM2M_WRITE_RES) {
        const auto* text = static_cast<const M2MB_LWM2M_WRITE_RES_T*>(record)->data;
        TRACE(LOG, "written %c", *static_cast<const char*>(text));
    } else if (event == M2MB_LWM2M_MON_RES) {
        const m2mb_lwm2m_uri* list = static_cast<const M2MB_LWM2M_MON_RES_T*>(record)->list;
        if (list != nullptr) TRACE(LOG, "watched %d %d", list[0].object, list[1].object);
    } else if (event == M2MB_LWM2M_READ_RES) {
        TRACE(LOG, "read %s", buffer);
    } else if (event == M2MB_LWM2M_MON_INFO_IND) {
        m2mb_os_taskSleep(m2mb_os_ms2ticks(3600000));
    }
}

}  // namespace

void module_main() {
    m2mb_lwm2m_handle* agent = nullptr;
    m2mb_lwm2m_init(&agent, on_event, nullptr);
    const M2MB_LWM2M_ENABLE_REQ_T enable{};
    m2mb_lwm2m_enable(agent, &enable);

    const M2MB_LWM2M_STS_REQ_T foreign{M2MB_LWM2M_STS_URL, reinterpret_cast<char*>(16), 8, 0, 0};
    TRACE(LOG, "refused %d %d %d %d %d",
          m2mb_lwm2m_read(agent, &kText, reinterpret_cast<void*>(module_main), 4),
          m2mb_lwm2m_sts(agent, &foreign), m2mb_lwm2m_read(agent, &kText, buffer, 0),
          m2mb_lwm2m_exec(nullptr, &kText), m2mb_lwm2m_enable(agent, nullptr));

    const M2MB_LWM2M_MON_REQ_T watch{M2MB_LWM2M_MON_SET, 1}, list{M2MB_LWM2M_MON_LIST, 0};
    m2mb_lwm2m_write(agent, &kText, "abc", 3);
    m2mb_lwm2m_mon(agent, &kText, &watch);
    m2mb_lwm2m_mon(agent, &kText, &list);
    m2mb_os_taskSleep(m2mb_os_ms2ticks(3000));
    int taken = 0;
    while (m2mb_lwm2m_read(agent, &kText, buffer, sizeof buffer) == m2mb::kDone) ++taken;
    TRACE(LOG, "taken %d", taken);
}
