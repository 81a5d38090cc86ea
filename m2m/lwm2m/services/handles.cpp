// The services whose handles the objects take from the slots and use themselves.
#include "m2m/lwm2m/services/device.h"
#include "m2m/lwm2m/services/handle.h"
#include "m2m/m2mb/atp/atp.h"

using namespace lwm2m;

namespace {

constexpr std::int16_t kSpareAtInstance = static_cast<std::int16_t>(0xBEEF);  // none of a port

constexpr ServiceHandle<M2MB_ATI_T> kAti = {
    kAtiSlot,
    m2mb_ati_deinit,
    {
        .open = "M2MB_ATI init failed! Error %d.",
        .no_handle = "m2mb_ati_init failed - Not well initialized",
        .store = "brant_lwm2m_utils_ati_init failed - Not able to store handle value",
        .close = "m2mb_ati_deinit failed!",
        .clear = "brant_lwm2m_utils_ati_deinit failed - not able to reset the stored handle value",
    },
};

constexpr ServiceHandle<m2mb_lwm2m_xml_handle> kXml = {
    kXmlSlot,
    m2mb_lwm2m_xml_deinit,
    {
        .open = "m2mb_lwm2m_xml_init failed",
        .no_handle = "m2mb_lwm2m_xml_init failed - Not well initialized",
        .store = "brant_lwm2m_utils_xml_init failed - Not able to store handle value",
        .close = "m2mb_lwm2m_xml_deinit failed!",
        .clear = "brant_lwm2m_utils_xml_deinit failed - not able to reset the stored handle value",
    },
};

constexpr ServiceHandle<M2MB_ATP_T> kAtp = {
    kAtpSlot,
    [](M2MB_ATP_T*) -> int { return m2mb::kDone; },
    {
        .open = "m2mb_atp_get_atp_handle failed",
        .no_handle = "m2mb_atp_get_atp_handle failed - Not well initialized",
        .store = "brant_lwm2m_utils_atp_init failed - Not able to store handle value",
        .close = "",
        .clear = "",
    },
};

}  // namespace

int brant_lwm2m_utils_ati_init(M2MB_ATI_CALLBACK callback) {
    return kAti.open([=](M2MB_ATI_T** out, void* user_data) {
        const int result = m2mb_ati_init(out, kSpareAtInstance, callback, user_data);
        if (result == m2mb::kDone) return result;
        return m2mb_ati_init(out, brant_lwm2m_appconfig_get_atcmd_instance(), callback, user_data);
    });
}

int brant_lwm2m_utils_ati_deinit() { return kAti.close(); }

int brant_lwm2m_utils_xml_init(M2MB_LWM2M_XML_CALLBACK callback) {
    return kXml.open([=](m2mb_lwm2m_xml_handle** out, void* user_data) {
        return m2mb_lwm2m_xml_init(out, callback, user_data);
    });
}

int brant_lwm2m_utils_xml_deinit() { return kXml.close(); }

int brant_lwm2m_utils_atp_init() {
    return kAtp.open([](M2MB_ATP_T** out, void*) { return m2mb_atp_get_atp_handle(out); });
}

int brant_lwm2m_utils_atp_deinit() { return 0; }
