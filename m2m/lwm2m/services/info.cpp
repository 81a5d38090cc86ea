#include "m2m/m2mb/info/info.h"

#include <algorithm>
#include <cstring>
#include <string_view>

#include "m2m/lwm2m/services/device.h"
#include "m2m/lwm2m/services/handle.h"

TRACE_SOURCE("brant_lwm2m_utils", TC_LWM2M);

using namespace lwm2m;

namespace {

constexpr std::size_t kTidDigits = 32;
constexpr std::size_t kMsisdnLength = 25;
constexpr std::size_t kVzwMsisdnLength = 10;
constexpr std::uint32_t kMsisdnRetryMs = 10000;

constexpr ServiceHandle<M2MB_INFO_T> kInfo = {
    kInfoSlot,
    m2mb_info_deinit,
    {
        .open = "brant_lwm2m_utils_info_init failed",
        .no_handle = "brant_lwm2m_utils_info_init failed",
        .store = "brant_lwm2m_utils_info_init failed - Not able to store handle value",
        .close = "m2mb_info_deinit failed!",
        .clear = "brant_lwm2m_utils_info_deinit failed - not able to reset the stored handle value",
    },
};

int get(const char* caller, M2MB_INFO_ITEM item, char* out, std::size_t size, Task task = nullptr) {
    if (out == nullptr) {
        AGENT_TRACE(ERROR, "%s fails! INVALID ARGS", caller);
        return kBadArgument;
    }
    const int result = brant_lwm2m_utils_get_info(out, size, item, task);
    if (result != 0) AGENT_TRACE(ERROR, "%s fails!", caller);
    return result;
}

int read_msisdn(char* out, std::size_t size, std::size_t kept_length) {
    const char* text = nullptr;
    if (m2mb_info_get(kInfo.of(), M2MB_INFO_MSISDN, &text) != m2mb::kDone) {
        AGENT_TRACE(ERROR, "brant_lwm2m_utils_get_msisdn ERROR!");
        return kBadArgument;
    }
    if (text == nullptr) {
        AGENT_TRACE(ERROR, "brant_lwm2m_utils_get_msisdn fails! NULL DATA");
        return kBadArgument;
    }
    const std::size_t whole = std::strlen(text), length = std::min(whole, kept_length);
    if (length == 0 || length >= size) {
        AGENT_TRACE(ERROR, "brant_lwm2m_utils_get_msisdn got tmpLen %d!", int(length));
        return kFailed;
    }
    std::strcpy(out, text + whole - length);
    return 0;
}

}  // namespace

int brant_lwm2m_utils_info_init() {
    return kInfo.open([](M2MB_INFO_T** out, void*) { return m2mb_info_init(out); });
}

int brant_lwm2m_utils_info_deinit() { return kInfo.close(); }

int brant_lwm2m_utils_get_info(char* out, std::size_t size, int item, Task task) {
    if (item < 0 || item > M2MB_INFO_FACTORY_IMEI || out == nullptr || size == 0) {
        AGENT_TRACE(ERROR, "brant_lwm2m_utils_get_info(%d) fails! INVALID ARGS", item);
        return kBadArgument;
    }
    M2MB_INFO_T* handle = kInfo.of(task);
    if (handle == nullptr) {
        AGENT_TRACE(ERROR, "brant_lwm2m_utils_get_info(%d) fails! INVALID HANDLE", item);
        return kFailed;
    }
    const char* text = nullptr;
    const int result = m2mb_info_get(handle, item, &text);
    if (result != m2mb::kDone || text == nullptr) {
        AGENT_TRACE(ERROR, "brant_lwm2m_utils_get_info(%d) fails! ERR %d. PTR %s", item, result,
                    text != nullptr ? "OK" : "NOK");
        return kFailed;
    }
    if (std::strlen(text) >= size) {
        AGENT_TRACE(ERROR, "brant_lwm2m_utils_get_info(%d) fails! LEN ERROR ", item);
        return kFailed;
    }
    std::strcpy(out, text);
    return 0;
}

int brant_lwm2m_utils_get_imei(char* out, std::size_t size) {
    return get(__func__, M2MB_INFO_IMEI, out, size);
}

int brant_lwm2m_utils_get_factory_imei(char* out, std::size_t size) {
    return get(__func__, M2MB_INFO_FACTORY_IMEI, out, size);
}

int brant_lwm2m_utils_get_fw_version(char* out, std::size_t size) {
    return get(__func__, M2MB_INFO_FIRMWARE_VERSION, out, size);
}

int brant_lwm2m_utils_get_sw_version(char* out, std::size_t size) {
    return get(__func__, M2MB_INFO_SOFTWARE_VERSION, out, size);
}

int brant_lwm2m_utils_get_hw_version(char* out, std::size_t size) {
    return get(__func__, M2MB_INFO_HARDWARE_REVISION, out, size);
}

int brant_lwm2m_utils_get_manufacturer(char* out, std::size_t size) {
    return get(__func__, M2MB_INFO_MANUFACTURER, out, size);
}

int brant_lwm2m_utils_get_model(char* out, std::size_t size) {
    return get(__func__, M2MB_INFO_MODEL, out, size);
}

int brant_lwm2m_utils_get_imsi(char* out, std::size_t size) {
    return get(__func__, M2MB_INFO_IMSI, out, size);
}

int brant_lwm2m_utils_get_iccid(char* out) {
    return get(__func__, M2MB_INFO_ICCID, out, kIccidSize);
}

int brant_lwm2m_utils_get_svn(char* out, std::size_t size) {
    if (const int result = get(__func__, M2MB_INFO_SVN, out, size); result != 0) return result;
    const std::size_t length = std::strlen(out);
    if (length > 1) return 0;
    if (length + 1 >= size) {
        AGENT_TRACE(WARNING, "brant_lwm2m_utils_get_svn value could be compromised!");
        return 0;
    }
    std::memmove(out + 1, out, length + 1);
    out[0] = '0';
    return 0;
}

int brant_lwm2m_utils_get_tid_value(char* out, std::size_t size) {
    return get(__func__, M2MB_INFO_TERMINAL_ID, out, size);
}

int brant_lwm2m_utils_get_tid_type(std::uint8_t* out) {
    char text[kTidDigits + sizeof ",0"] = "";
    const int result =
        get(__func__, M2MB_INFO_TERMINAL_ID, out != nullptr ? text : nullptr, sizeof text);
    if (result != 0) return result;
    const char type = text[kTidDigits + 1];
    if (type != '0' && type != '1') {
        AGENT_TRACE(ERROR, "brant_lwm2m_utils_get_tid_type wrong tid_type %c", type);
        return kFailed;
    }
    *out = type - '0';
    return 0;
}

int brant_lwm2m_utils_get_msisdn(char* out, std::size_t size, bool retry) {
    if (out == nullptr || size == 0) {
        AGENT_TRACE(ERROR, "brant_lwm2m_utils_get_msisdn fails! INVALID ARGS");
        return kBadArgument;
    }
    const bool is_vzw = getTaskLwm2mAgentId(nullptr) == kAgentVzw;
    for (int attempt = 1;; ++attempt) {
        const int result = read_msisdn(out, size, is_vzw ? kVzwMsisdnLength : kMsisdnLength);
        if (result == 0 || !retry) return result;
        AGENT_TRACE(LOG, "Waiting msisdn info retry nr %d. Now wait 10 secs.", attempt);
        m2mb_os_taskSleep(m2mb_os_ms2ticks(kMsisdnRetryMs));
    }
}

int brant_lwm2m_utils_get_smss(Task task, char* out, std::size_t size) {
    return get(__func__, M2MB_INFO_SMS_SENT, out, size, task);
}

int brant_lwm2m_utils_get_sms_tx_counter(Task task, std::uint8_t* out) {
    if (out == nullptr) return kBadArgument;
    char text[2];
    const int result = brant_lwm2m_utils_get_smss(task, text, sizeof text);
    if (result == 0) *out = text[0];
    return result;
}
