// The application framework's own clients of six modem services, and their answers as getters and
// setters. Each call asks the modem and waits, two seconds for a value and ten for a change; it
// fails while the modem's service is not there. Texts and records that are returned by pointer come
// from the default heap, and the caller frees them; null and -1 mean that the value cannot be had.
#pragma once

#include <cstdint>
#include <span>

#include "core/mproc/pcx/pcx.h"
#include "dataservices/iot_app/pcx/info_record.h"
#include "platform/modem/idl/dms.h"

// ---- The clients count their users, but for WMS. The first six wait for the service, up to ten
// seconds; -1: it is not there yet. The client opens when it comes, and after each restart.

int iotapp_pcx_dms_init();
int iotapp_pcx_nas_init();
int iotapp_pcx_uim_init();
int iotapp_pcx_wds_init();
int iotapp_pcx_dsd_init();
int iotapp_pcx_wms_init();
// The last user waits for an indication that is being handled: hold no lock that a listener takes.
void iotapp_pcx_dms_release();
void iotapp_pcx_nas_release();
void iotapp_pcx_uim_release();
void iotapp_pcx_wds_release();
void iotapp_pcx_dsd_release();
void iotapp_pcx_wms_release();

// Who hears of the modem's indications, in the thread of their callbacks. Each owner fills its own
// place; an empty one is skipped.
struct iotapp_pcx_listeners_type {
    void (*nas_status)(int has_service);                // `iot_dss`
    void (*notify)(const device_info_record& changed);  // device information
    void (*notify_network)(bool has_service);           // likewise
    void (*sms_arrived)();                              // the LwM2M client, as the next one
    // The length of the payload, which is allocated for the caller, or -1.
    int (*sms_decode_msg)(const std::uint8_t* data, std::uint32_t length, std::uint8_t** payload,
                          bool starts_with_tpdu);
};
extern iotapp_pcx_listeners_type iotapp_pcx_listeners;

// For who holds a lock that others wait for: while it is in scope, all questions of this thread
// together wait no longer than that. Only one thread at a time has one; an inner one changes
// nothing.
class ModemPatience {
  public:
    explicit ModemPatience(std::uint32_t ms);
    ~ModemPatience();
    ModemPatience(const ModemPatience&) = delete;
    ModemPatience& operator=(const ModemPatience&) = delete;

  private:
    const bool is_outer_;
};
std::uint32_t iotapp_modem_wait_ms(std::uint32_t most);  // for the next question of this thread

// ---- What the last answers and indications have said about the network

enum iotapp_rat : std::uint8_t { kRatLte = 1, kRatGsm = 2, kRatWcdma = 3 };
// As LwM2M numbers them.
enum iotapp_bearer : std::uint8_t {
    kBearerGsm = 0,
    kBearerWcdma = 2,
    kBearerLteTdd = 5,
    kBearerLteFdd = 6,
    kBearerNbIot = 7,
};

struct iotapp_network {
    iotapp_rat serving_rat;
    iotapp_bearer lte_mode;  // the service type: FDD, TDD or NB-IoT
    iotapp_bearer bearer;    // never NB-IoT
    bool roaming;
};
iotapp_network iotapp_pcx_network();

// ---- Device management

char* get_device_serial_number();  // the IMEI
char* get_device_manufacturer();
char* get_device_model_number();
char* get_device_hw_version();
char* get_device_sw_version();
char* get_device_modem_build_id();
char* get_device_fw_version();
int get_device_power_state();  // the status in bits 8 to 15, the battery's level in bits 0 to 7
char* get_msisdn_frm_uim();
int set_psm_params(const dms_set_psm_config_req* request);
dms_get_psm_config_resp* get_psm_params();
int register_psm_cfg_change();

// ---- Network access. Signal and cell are those of the serving technology.

int nas_get_rxqual_gsm();
int nas_get_signal_strength(const char* name);  // "4G Signal Strength", "RSRQ"
char* get_mcc_mnc_info(const char* name);       // "MCC", "MNC"
// "Base Station ID", "MCC", "MNC", "RoamStatus", "TAC", "LAC"
std::int64_t nas_get_ue_info(const char* name);

struct lwm2m_connectivity {
    std::int32_t network_bearer;
    std::int32_t signal_strength;
    std::int32_t link_quality;
    std::uint32_t cell_id;
    std::uint16_t mcc;
    std::uint16_t mnc;
};
enum : std::uint32_t {
    kNoSignalStrength = 0x1,
    kNoLinkQuality = 0x2,
    kNoCellId = 0x4,
    kNoMcc = 0x8,
    kNoMnc = 0xA,
};
// Fills all but the bearer. What is missing stays as it was, and `missing` gets its bits.
void m2m_get_connectivity_info(lwm2m_connectivity* record, std::uint32_t* missing);

int pcx_nas_get_network_time(std::uint8_t* daylight_saving);  // the time zone in minutes
char* iotapp_pcx_nas_get_mdn_info();
// "RCCS", "EMMS", "TADV", "SERVING_PCI", "SERVING_EARFCN"
std::int64_t iotapp_pcx_get_cell_loc_info(const char* name);
// "RSRP" and "RSRQ" in tenths, "PCI", "EARFCN": of the first cell measured on the own frequency.
int nas_get_neighbour_intra_cell_measurement_info(const char* name);

int iotapp_pcx_get_service_status();  // 1 with packet service, 0 without; -1: no answer
int iotapp_pcx_get_mode_pref();       // 0x04 GSM, 0x08 UMTS, 0x10 LTE
int pcx_nas_get_lte_op_mode();        // as `kInfoLteMode`

// For `kInfoCiotMode` to `kInfoAcquisitionOrder`. `kInfoDetach` and `kInfoAttach` are set without
// values. Setting answers 0, -1, -2 for what cannot be set, and -8 when the modem refuses the
// value.
device_info_list* pcx_nas_get_sys_sel_pref(unsigned id);
int pcx_nas_set_sys_sel_pref(unsigned id, std::uint32_t count, const std::uint32_t* values);

// For the current LTE mode: the cycle length in the low four bits, the paging window in the high.
int nas_set_edrx_params(std::uint8_t value);
int nas_get_edrx_params(std::uint8_t* value);

// ---- Short messages

// A message as it was passed through, or read from the modem's store when it came.
struct iotapp_sms {
    bool held;                 // false: it could not be read yet, or there is none
    std::uint8_t acknowledge;  // 0: `wms_send_mt_ack` is due
    std::uint32_t transaction;
    std::uint8_t format;
    std::uint8_t length;
    std::uint8_t data[255];  // from the TPDU on
};
// Arrivals wait here until they are taken, also without a listener. `sms_arrived` is also called
// without one, when messages may lie unread in the modem's stores.
bool iotapp_pcx_has_sms();
// The next one that has come; `sms_arrived` is called again when more wait. The calls below are
// about the one that was taken last.
iotapp_sms iotapp_pcx_take_sms();

int wms_set_mt_report();
int wms_send_mt_ack();
int wms_delete_taken_sms();  // where the modem has stored it
// Reads the message from the modem's store and answers what the decoder answers. Without `payload`
// the decoded bytes are dropped.
int pcx_wms_raw_read_msg(std::uint8_t** payload = nullptr);
// Each message that lies unread in the modem's stores, and that no arrival tells of: in `visit` it
// counts as the one that was taken last. False: the modem shows none of its stores now.
bool wms_visit_unread_sms(void (*visit)(void* user), void* user);
int wms_set_smsc_address(const char* text);
char* wms_get_smsc_address();

// ---- The card

char* get_iccid_frm_physical_slot();
char* get_imsi_frm_physical_slot();
int uim_get_sim_state();  // 7 is ready; 0 without a card's application, and without the client

// ---- Profiles of packet data. The setters answer 0, the modem's error, or -1.

int iotapp_pcx_wds_get_profile_id(const char* apn);
int wds_get_profile_by_apn(std::uint8_t apn_class);
int wds_set_profile_apn(std::uint8_t index, const char* apn);

enum wds_profile_action : std::uint8_t {
    kProfileUpdate = 0,
    kProfileUpdateSingleFamily = 1,
    kProfileCreate = 2,
};
struct wds_profile_request {
    std::uint16_t instance;  // this and the action are the caller's own
    wds_profile_action action;
    char apn[151];
    bool enabled;
    bool user_name_present;
    char user_name[128];
    bool secret_present;
    char secret[128];
    bool authentication_present;
    std::uint8_t authentication;
    std::uint32_t pdp_type;  // a `wds_pdp_type`
    bool single_family;      // the matching profile has one family and is to get both
    std::uint32_t matching_pdp_type;
};
int wds_set_profile_params(const wds_profile_request* request);        // creates one
int wds_profile_request_238(const wds_profile_request* request);       // updates the matching one
int wds_profile_request_239(std::uint32_t pdp_type, const char* apn);  // deletes one

// For other messages of that service; null while it is not open.
pcx_client_handle iotapp_pcx_wds_client();

// ---- The data system

int dsd_get_network_bearer(lwm2m_connectivity* record);  // 0 or -1
int dsd_get_bearer_info();                               // an `iotapp_bearer`
