/*
 * Fills one static configuration from the properties named "time" and hands out a constant
 * reference to it. config_read must run before a reader relies on the values.
 */
#include "core/services/time/config.h"

#include "core/systemdrivers/properties/properties.h"

namespace {

struct Key {
    const char* name;
    std::uint32_t time_config::*value;
};

// Makes the property name and the member from one word, so the two cannot differ.
#define KEY(name) \
    { #name, &time_config::name }
constexpr Key kKeys[] = {
    KEY(os),
    KEY(processor),
    KEY(image),
    KEY(cdma_1x),
    KEY(hdr),
    KEY(gsm),
    KEY(gps_one),
    KEY(mflo),
    KEY(multiproc_sync),
    KEY(tod_multiproc_sync),
    KEY(wince_oal),
    KEY(wince_bootloader),
    KEY(htorpc),
    KEY(oncrpc),
    KEY(export_time_remote_atom),
    KEY(oncrpc_server_cleanup_support),
    KEY(sec_time),
    KEY(sec_time_v2),
    KEY(tod_sync_pmic_rtc),
    KEY(time_tod_as_rtc_offset),
    KEY(use_pmic_rtc),
    KEY(time_dem_sync),
    KEY(use_timer_task),
    KEY(use_os_memory_protection),
    KEY(timer_trace_enabled),
};
#undef KEY

time_config config;

}  // namespace

void config_read() {
    DalPropHandle properties;
    // Without the properties the configuration stays as it was.
    if (DalSys_GetPropertyHandleByName("time", &properties) != kDalOk) return;
    for (const Key& key : kKeys) {
        config.*key.value = dal_property_number(properties, key.name, 0);
    }
}

const time_config& time_get_config() { return config; }
