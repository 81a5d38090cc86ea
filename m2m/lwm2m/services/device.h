// What the module is, the texts that it keeps for its host, and the handles of the services that
// objects use themselves.
#pragma once

#include <cstddef>
#include <cstdint>

#include "m2m/lwm2m/base/agent.h"
#include "m2m/lwm2m/xml/xml.h"
#include "m2m/m2mb/ati/ati.h"

namespace lwm2m {

inline constexpr std::size_t kIccidSize = 21;     // with the terminator, like the next
inline constexpr std::size_t kHostTextSize = 66;  // a text has 65 characters at most
inline constexpr int kHosts = 3;

enum HostSection : int {
    kHostManufacturer = 0,
    kHostModel = 1,
    kHostSoftwareVersion = 2,
    kHostSections = 3,
};

}  // namespace lwm2m

// ---- Handles

int brant_lwm2m_utils_info_init();
int brant_lwm2m_utils_info_deinit();
int brant_lwm2m_utils_nv_init();
int brant_lwm2m_utils_nv_deinit();
// A callback's user data is the slot's word: `brant_lwm2m_task_of_handle_data` tells the task.
int brant_lwm2m_utils_ati_init(M2MB_ATI_CALLBACK callback);  // on MISC_ATCMD_INSTANCE
int brant_lwm2m_utils_ati_deinit();
int brant_lwm2m_utils_xml_init(M2MB_LWM2M_XML_CALLBACK callback);
int brant_lwm2m_utils_xml_deinit();
int brant_lwm2m_utils_atp_init();    // for the lines to the host
int brant_lwm2m_utils_atp_deinit();  // does nothing: the handle is the parser's own

// ---- Information. A text that does not fit is a failure.

// `item` is an M2MB_INFO_ITEM.
int brant_lwm2m_utils_get_info(char* out, std::size_t size, int item, lwm2m::Task task = nullptr);
int brant_lwm2m_utils_get_imei(char* out, std::size_t size);
int brant_lwm2m_utils_get_factory_imei(char* out, std::size_t size);
int brant_lwm2m_utils_get_fw_version(char* out, std::size_t size);
int brant_lwm2m_utils_get_sw_version(char* out, std::size_t size);
int brant_lwm2m_utils_get_hw_version(char* out, std::size_t size);
int brant_lwm2m_utils_get_manufacturer(char* out, std::size_t size);
int brant_lwm2m_utils_get_model(char* out, std::size_t size);
int brant_lwm2m_utils_get_imsi(char* out, std::size_t size);
int brant_lwm2m_utils_get_iccid(char* out);                        // `kIccidSize` bytes
int brant_lwm2m_utils_get_svn(char* out, std::size_t size);        // "7" becomes "07", "" "0"
int brant_lwm2m_utils_get_tid_value(char* out, std::size_t size);  // 32 digits, "," and the type
int brant_lwm2m_utils_get_tid_type(std::uint8_t* out);
// The last 25 characters, for the agent VZW 10. -1: empty or too long; -2: it cannot be read. With
// `retry` it asks every 10 s until there is one.
int brant_lwm2m_utils_get_msisdn(char* out, std::size_t size, bool retry);
// How many SMS have been sent, modulo 256: as the first byte of a text, and as a number.
int brant_lwm2m_utils_get_smss(lwm2m::Task task, char* out, std::size_t size);
int brant_lwm2m_utils_get_sms_tx_counter(lwm2m::Task task, std::uint8_t* out);

// ---- The texts of the hosts 0 to 2, in the modem's NV items. `out` has `kHostTextSize` bytes.

int brant_lwm2m_utils_nv_read_item(char* out, int host);  // its unique id
int brant_lwm2m_utils_nv_write_item(const char* text, int host);
int brant_lwm2m_utils_nv_read_section(char* out, int host, int section);
int brant_lwm2m_utils_nv_write_section(const char* text, int host, int section);
int brant_lwm2m_utils_nv_read_manufacturer(char* out, int host);
int brant_lwm2m_utils_nv_write_manufacturer(const char* text, int host);
int brant_lwm2m_utils_nv_read_model(char* out, int host);
int brant_lwm2m_utils_nv_write_model(const char* text, int host);
int brant_lwm2m_utils_nv_read_sw_version(char* out, int host);
int brant_lwm2m_utils_nv_write_sw_version(const char* text, int host);

// A whole item and a terminator. `*buffer` is null or of the heap; it is freed, and replaced by one
// that is the caller's, too.
int brant_lwm2m_utils_nv_read(char** buffer, std::uint32_t item);
int brant_lwm2m_utils_nv_write(char* buffer, std::uint32_t item);  // frees the buffer

constexpr bool brant_lwm2m_utils_is_boolean(std::int64_t value) { return value == 0 || value == 1; }
