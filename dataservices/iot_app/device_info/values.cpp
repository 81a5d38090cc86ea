// Where the value of each id comes from, and where a new one goes.
#include <algorithm>
#include <cstdio>
#include <cstring>
#include <string_view>

#include "core/memory/heap.h"
#include "core/services/time/time.h"
#include "core/systemdrivers/chip/chip_info.h"
#include "core/systemdrivers/dal/dal.h"
#include "dataservices/iot_app/device_info/device_info.h"
#include "dataservices/iot_app/log/log.h"
#include "dataservices/iot_app/pcx/clients.h"

IOTAPP_LOG_SOURCE("dxi_device_info");

// Both pointers start as null, which battery answers with kAbsent until they are filled.
device_info_battery_type device_info_battery;

namespace {

// The integer sources' sign for "no value". read_integer turns it into kInfoFailed, so a source
// cannot report -1 as a real value.
constexpr std::int64_t kAbsent = -1;

// ---- Texts

char* mcc() { return get_mcc_mnc_info("MCC"); }
// As with the other text sources, the string is handed over and read_text frees it.
char* mnc() { return get_mcc_mnc_info("MNC"); }

char* last_power_on() {
    constexpr std::uint16_t kYearOfUnsetClock = 1980;
    constexpr std::size_t kSize = 40;
    std::uint64_t uptime_ms;
    time_get_uptime_ms(&uptime_ms);
    const std::uint64_t now_ms = time_get_ms_u64();
    time_julian_type at;
    time_jul_from_secs_ms(now_ms, &at);
    // An uptime longer than the clock's time would wrap around in the unsigned subtraction below,
    // so it counts as no answer, like an unset clock.
    if (at.year == kYearOfUnsetClock || now_ms < uptime_ms) return nullptr;
    time_jul_from_secs_ms(now_ms - uptime_ms, &at);
    auto* text = static_cast<char*>(heap::malloc(kSize));
    if (text == nullptr) return nullptr;
    // Month first and without leading zeros: 9:05:07 in the morning appears as 9:5:7.
    std::snprintf(text, kSize, "%d-%d-%d %d:%d:%d", at.month, at.day, at.year, at.hour, at.minute,
                  at.second);
    return text;
}

char* chip_name() {
    constexpr std::size_t kSize = sizeof device_info_record::text;
    // Zeroed, and the driver is told one byte less than there is, so the name ends in a zero even
    // if it fills its space.
    heap::Ptr<char> name(static_cast<char*>(heap::calloc(1, kSize)));
    DalDeviceHandle* chip = nullptr;
    // The allocation is tested first, so that no device is attached when it fails.
    if (name == nullptr || DalSys_DeviceAttach(kChipInfoId, &chip) != 0) return nullptr;
    const int result = dal_call(chip, &ChipInfoInterface::name, name.get(), kSize - 1);
    DalSys_DeviceDetach(chip);
    // On success the caller takes over the memory; on failure the pointer frees it.
    return result == 0 ? name.release() : nullptr;
}

// Each row joins an id to a function whose string read_text frees, so a new source must return
// heap memory or null. The line needs exactly one %s, as the text is its only argument.
constexpr struct TextSource {
    device_info_id id;
    char* (*read)();
    const char* line;
    bool counts_zero = false;  // in the record's length
} kTexts[] = {
    {kInfoBuildId, get_device_modem_build_id, "Build id: %s\n"},
    {kInfoImei, get_device_serial_number, "IMEI: %s\n"},
    {kInfoImsi, get_imsi_frm_physical_slot, "IMSI: %s\n"},
    {kInfoOsVersion, get_device_sw_version, "OS version: %s\n"},
    {kInfoManufacturer, get_device_manufacturer, "Manufacturer: %s\n"},
    {kInfoModel, get_device_model_number, "Device model id: %s\n"},
    {kInfoIccid, get_iccid_frm_physical_slot, "ICCID: %s\n"},
    {kInfoMcc, mcc, "MCC: %s\n"},
    {kInfoMnc, mnc, "MNC: %s\n"},
    {kInfoMdn, get_msisdn_frm_uim, "MDN: %s\n"},
    {kInfoLastPowerOn, last_power_on, "last power on :%s\n", true},
    {kInfoChipId, chip_name, "Chip id: %s\n", true},
};

// ---- Integers

template <auto Getter>
std::int64_t plain(const char*) {
    // Fits a getter without arguments into the table, whose functions all take a key.
    return Getter();
}

std::int64_t signal(const char* name) { return nas_get_signal_strength(name); }

std::int64_t time_zone(const char*) {
    // The call demands a place for this, but only the zone it returns is passed on.
    std::uint8_t daylight_saving;
    return pcx_nas_get_network_time(&daylight_saving);
}

// Looks the function up at each read, so a source filled in later is used at once. Either of the
// two may be missing without the other.
template <auto device_info_battery_type::*Source>
std::int64_t battery(const char*) {
    const auto read = device_info_battery.*Source;
    return read != nullptr ? read() : kAbsent;
}

template <auto Present, auto Timer>
std::int64_t psm_timer(const char*) {
    const heap::Ptr<dms_get_psm_config_resp> psm(get_psm_params());
    // The flag decides, not the number: a timer of 0 s that is present is answered as 0, one that
    // is not present as kAbsent.
    return psm != nullptr && (*psm).*Present ? std::int64_t{(*psm).*Timer} : kAbsent;
}
using Psm = dms_get_psm_config_resp;

constexpr char kServiceLegend[] = "< Network service state value: 0 - No service    1- Service >\n";

// The key is what the reading function is asked for, the name only what the log shows. Two ids may
// share a key, as the base station and the cell do.
constexpr struct IntegerSource {
    device_info_id id;
    std::int64_t (*read)(const char* key);
    const char* key;
    const char* name;
    const char* legend = nullptr;
} kIntegers[] = {
    {kInfoBatteryStatus, battery<&device_info_battery_type::status>, nullptr, "Battery status",
     "<Battery status value: 0- Over voltage   1- Low voltage   2- Battery missing   3-Good "
     "battery "
     "voltage> \n"},
    {kInfoBatteryPercent, battery<&device_info_battery_type::percent>, nullptr,
     "Battery percentage"},
    {kInfoTimeZone, time_zone, nullptr, "Time zone"},
    {kInfoSignalStrength, signal, "4G Signal Strength", "4G signal strength"},
    {kInfoBaseStation, nas_get_ue_info, "Base Station ID", "Base station id"},
    {kInfoServiceState, plain<iotapp_pcx_get_service_status>, nullptr, "Network service state",
     kServiceLegend},
    {kInfoTac, nas_get_ue_info, "TAC", "TAC"},
    {kInfoCellId, nas_get_ue_info, "Base Station ID", "Cell id"},
    {kInfoRrcState, iotapp_pcx_get_cell_loc_info, "RCCS", "RRC state",
     "< RRC state value: 0- Idle    1- Connected >\n"},
    {kInfoEmmState, iotapp_pcx_get_cell_loc_info, "EMMS", "EMM state"},
    {kInfoServingPci, iotapp_pcx_get_cell_loc_info, "SERVING_PCI", "Serving PCI"},
    {kInfoRsrq, signal, "RSRQ", "RSRQ"},
    {kInfoServingEarfcn, iotapp_pcx_get_cell_loc_info, "SERVING_EARFCN", "Serving EARFCN"},
    {kInfoNetwork, plain<iotapp_pcx_get_service_status>, nullptr, "Network indication",
     kServiceLegend},
    {kInfoRoaming, nas_get_ue_info, "RoamStatus", "Roaming state",
     " <Roaming state value: 0- Roaming OFF    1-Roaming ON  >\n"},
    {kInfoSimState, plain<uim_get_sim_state>, nullptr, "SIM state"},
    {kInfoNetworkBearer, plain<dsd_get_bearer_info>, nullptr, "Network bearer"},
    {kInfoPsmTimer, psm_timer<&Psm::periodic_timer_s_present, &Psm::periodic_timer_s>, nullptr,
     "PSM timer"},
    {kInfoActiveTimer, psm_timer<&Psm::active_timer_s_present, &Psm::active_timer_s>, nullptr,
     "Active timer"},
    {kInfoLteMode, plain<pcx_nas_get_lte_op_mode>, nullptr, "LTE operating mode",
     "< value: 0: No service   1: LTE WB   2: LTE M1   3: LTE NB \n >\n"},
    {kInfoLac, nas_get_ue_info, "LAC", "LAC"},
};

// ---- Into the record

void prepare(device_info_record& record, device_info_type type) {
    // Kept aside because clearing the record would lose it. Called only once a value has been
    // obtained, so a failed read leaves the rest of the record as it was.
    const std::uint8_t id = record.id;
    std::memset(&record, 0, sizeof record);
    record.id = id;
    record.type = type;
}

int read_text(const TextSource& source, device_info_record& record) {
    const heap::Ptr<char> text(source.read());
    if (text == nullptr) return kInfoFailed;
    prepare(record, kInfoText);
    // Copies no more than the array holds and adds no zero. Shorter texts end in one because
    // prepare cleared the record; a text that fills the array does not.
    record.length = std::string_view(text.get()).copy(record.text, sizeof record.text);
    // For 2-29-2024 22:58:30 the length goes from 18 to 19. chip_name leaves a byte spare, so its
    // counted zero still lies within the array.
    if (source.counts_zero) ++record.length;
    IOTAPP_LOG(HIGH, source.line, text.get());
    return kInfoOk;
}

int read_integer(const IntegerSource& source, device_info_record& record) {
    // Read before prepare clears the record, so on failure the caller's contents stay.
    const std::int64_t value = source.read(source.key);
    if (value == kAbsent) return kInfoFailed;
    prepare(record, kInfoInteger);
    record.integer = value;
    if (source.legend != nullptr) IOTAPP_LOG(HIGH, "%s", source.legend);
    IOTAPP_LOG(HIGH, "%s: %lld\n", source.name, value);
    return kInfoOk;
}

int read_profile_index(device_info_record& record) {
    // Here the record is also the question: its text names the access point.
    if (record.type != kInfoText) return kInfoFailed;
    // One byte longer than the text, so the name is terminated even when it fills the record. It
    // must be a copy, as read_integer clears the record before it is done.
    char apn[sizeof record.text + 1] = {};
    std::ranges::copy(record.text, apn);
    const auto read = [](const char* key) -> std::int64_t {
        return iotapp_pcx_wds_get_profile_id(key);
    };
    // The source exists only for this call; its key points to the local name, which outlives it.
    return read_integer({kInfoProfileIndex, read, apn, "Profile index"}, record);
}

int read_list(device_info_record& record) {
    const heap::Ptr<device_info_list> list(pcx_nas_get_sys_sel_pref(record.id));
    if (list == nullptr) return kInfoFailed;
    prepare(record, kInfoList);
    // The list is copied into the record, and the one obtained is freed on return.
    record.list = *list;
    IOTAPP_LOG(HIGH, "Preference %d: %u values, first 0x%x\n", record.id, list->count,
               list->values[0]);
    return kInfoOk;
}

int write_psm_timer(std::uint8_t id, std::uint32_t seconds) {
    // Starts with all flags off, so the request names one timer only and marks the other as not
    // present.
    dms_set_psm_config_req request{};
    request.enabled_present = request.enabled = 1;
    // Anything but kInfoActiveTimer sets the periodic timer, so the caller must have checked the
    // id.
    if (id == kInfoActiveTimer) {
        request.active_timer_s_present = 1;
        request.active_timer_s = seconds;
    } else {
        request.periodic_timer_s_present = 1;
        request.periodic_timer_s = seconds;
    }
    return set_psm_params(&request);
}

}  // namespace

int device_info_read(std::uint8_t id, device_info_record* record) {
    // Set before any source runs, because prepare and read_list take the id from the record. The
    // pointer is not tested here; the callers above do that.
    record->id = id;
    for (const TextSource& source : kTexts) {
        if (source.id == id) return read_text(source, *record);
    }
    for (const IntegerSource& source : kIntegers) {
        if (source.id == id) return read_integer(source, *record);
    }
    if (id == kInfoProfileIndex) return read_profile_index(*record);
    // Relies on the ids of the preferences being consecutive. A list added outside this range
    // needs a condition of its own.
    if (id >= kInfoCiotMode && id <= kInfoAcquisitionOrder) return read_list(*record);
    return kInfoBadParameter;
}

int device_info_write(std::uint8_t id, std::uint32_t count, const std::uint32_t* values) {
    if (values == nullptr) return kInfoFailed;
    // This range ends at another id than the one for reading, so whether an id can be read does
    // not tell whether it can be written.
    if (id >= kInfoCiotMode && id <= kInfoAttach)
        return pcx_nas_set_sys_sel_pref(id, count, values);
    // Uses the first value without looking at the count, so callers must supply at least one. For
    // modules, set in requests.cpp sees to that.
    if (id == kInfoPsmTimer || id == kInfoActiveTimer) return write_psm_timer(id, values[0]);
    return kInfoBadParameter;
}
