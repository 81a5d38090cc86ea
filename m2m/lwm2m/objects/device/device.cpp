#include "m2m/lwm2m/objects/device/device.h"

#include <cstdio>
#include <cstdlib>
#include <utility>

#include "m2m/lwm2m/services/services.h"
#include "m2m/m2mb/fs/fs.h"
#include "m2m/m2mb/net/net.h"
#include "m2m/m2mb/rtc/rtc.h"

TRACE_SOURCE("brant_device_object", TC_LWM2M);

namespace lwm2m::objects {
namespace {

enum : int {
    kManufacturer = 0,
    kModel = 1,
    kSerialNumber = 2,
    kFirmwareVersion = 3,
    kReboot = 4,
    kFactoryReset = 5,
    kPowerSources = 6,
    kVoltage = 7,
    kCurrent = 8,
    kBatteryLevel = 9,
    kMemoryFree = 10,
    kErrorCode = 11,
    kResetErrorCode = 12,
    kCurrentTime = 13,
    kUtcOffset = 14,
    kBinding = 16,
    kDeviceType = 17,
    kHardwareVersion = 18,
    kSoftwareVersion = 19,
    kBatteryStatus = 20,
    kMemoryTotal = 21,
    kSubscription = 30000,
};

constexpr int kErrorCodes = 10, kLastErrorCode = 8;
constexpr int kQuarterMinutes = 15, kHourQuarters = 4, kMostHours = 24;

constexpr Resource kResources[] = {
    {kManufacturer, "Manufacturer", kString, 0, 1, kRead},
    {kModel, "Model", kString, 0, 1, kRead},
    {kSerialNumber, "Serial Number", kString, 0, 1, kRead},
    {kFirmwareVersion, "Firmware Version", kString, 0, 1, kRead},
    {kReboot, "Reboot", kNone, 1, 1, kExecute},
    {kFactoryReset, "FactoryReset", kNone, 0, 1, kExecute},
    {kPowerSources, "AvailablePowerSources", kInteger, 1, 3, kRead},
    {kVoltage, "PowerSourceVoltage", kInteger, 1, 3, kRead},
    {kCurrent, "PowerSourceCurrent", kInteger, 1, 3, kRead},
    {kBatteryLevel, "BatteryLevel", kInteger, 0, 1, kRead},
    {kMemoryFree, "MemoryFree", kInteger, 0, 1, kRead},
    {kCurrentTime, "CurrentTime", kTime, 0, 1, kReadWrite, always, kNotStored},
    {kUtcOffset, "UTCOffset", kString, 0, 1, kReadWrite, always, kNotStored},
    {kErrorCode, "ErrorCode", kInteger, 1, kErrorCodes, kRead},
    {kResetErrorCode, "ResetErrorCode", kNone, 0, 1, kExecute},
    {kBinding, "SupportedBindingandModes", kString, 1, 1, kRead},
    {kDeviceType, "DeviceType", kString, 0, 1, kRead},
    {kHardwareVersion, "Hardware Version", kString, 0, 1, kRead},
    {kSoftwareVersion, "Software Version", kString, 0, 1, kRead},
    {kMemoryTotal, "Memory Total", kInteger, 0, 1, kRead},
    {kBatteryStatus, "Battery Status", kInteger, 1, 1, kRead},
    {kSubscription, "LWM2M_OBJ_DEVICE_CUSTOM_VZW", kString, 2, 2, kRead, is_for<kForVzw>},
};

struct Errors {
    std::int32_t count;
    std::int32_t codes[kErrorCodes];
};

// ---- The clock

// Open for one request.
class Clock {
  public:
    Clock() = default;
    Clock(const Clock&) = delete;
    Clock& operator=(const Clock&) = delete;
    ~Clock() {
        if (*this) m2mb_rtc_close(handle_);
    }

    explicit operator bool() const { return handle_ != -1; }
    bool ask(M2MB_RTC_REQUEST request, void* record) const {
        return m2mb_rtc_ioctl(handle_, request, record) != -1;
    }

  private:
    int handle_ = m2mb_rtc_open("/dev/rtc0", 0);
};

int fail(const char* why) {
    AGENT_TRACE(ERROR, "%s", why);
    return kInternalError;
}

// `why` is a format for the resource.
int refuse(const Call& call, const char* why, int result = kInternalError) {
    AGENT_TRACE(ERROR, why, call.resource);
    return result;
}

int read_time(Call& call) {
    const Clock clock;
    if (!clock) return fail("m2mb_rtc_open failed");
    M2MB_RTC_TIMEVAL_T now{};
    if (!clock.ask(M2MB_RTC_GET_TIMEVAL, &now)) {
        AGENT_TRACE(ERROR, "Error Reading RTC TIMEVAL");
        now.seconds = 0;
    }
    return call.serve(std::int64_t{now.seconds});
}

int write_time(Call& call) {
    const auto seconds = call.number();
    if (!seconds || !std::in_range<std::uint32_t>(*seconds)) return kInternalError;
    const Clock clock;
    if (!clock) return refuse(call, "Write of resource %d failed. INVALID HANDLE");
    M2MB_RTC_TIMEVAL_T time{static_cast<std::uint32_t>(*seconds), 0};
    if (!clock.ask(M2MB_RTC_SET_TIMEVAL, &time))
        return refuse(call, "Write of resource %d failed.");
    return kChanged;
}

int read_zone(Call& call) {
    const Clock clock;
    if (!clock) return fail("m2mb_rtc_open failed");
    M2MB_RTC_TIME_T now{};
    if (!clock.ask(M2MB_RTC_GET_TIME, &now)) return fail("Error Reading RTC SYSTEM_TIME ");
    const int quarters = std::abs(now.time_zone);
    std::snprintf(call.scratch.text, kTextSize,
                  is_for<kForVzw>() ? "UTC%c%02d:%02d" : "%c%02d:%02d",
                  now.time_zone < 0 ? '-' : '+', quarters / kHourQuarters,
                  quarters % kHourQuarters * kQuarterMinutes);
    return call.serve(call.scratch.text);
}

// In quarter hours. The widths keep both numbers, and the zone, within their types.
std::optional<std::int16_t> parse_zone(const char* text) {
    char sign = 0, further = 0;
    int hours = 0, minutes = 0;
    const int fields = std::sscanf(text, is_for<kForVzw>() ? "UTC%c%5d:%5d%c" : "%c%5d:%5d%c",
                                   &sign, &hours, &minutes, &further);
    if (fields < 3 || (further >= '0' && further <= '9') || (sign != '+' && sign != '-') ||
        std::abs(hours) > kMostHours || minutes < 0 || minutes % kQuarterMinutes != 0) {
        return std::nullopt;
    }
    const int quarters = hours * kHourQuarters + minutes / kQuarterMinutes;
    return static_cast<std::int16_t>(sign == '-' ? -quarters : quarters);
}

int write_zone(Call& call) {
    const auto zone = parse_zone(call.text());
    if (!zone) return refuse(call, "Write of resource %d failed. Wrong UTC settings.", kBadRequest);
    const Clock clock;
    if (!clock) return refuse(call, "Write of resource %d failed. INVALID HANDLE");
    M2MB_RTC_TIME_T now{};
    if (!clock.ask(M2MB_RTC_GET_TIME, &now)) {
        return refuse(call, "Write of resource %d failed. No valid data read.");
    }
    now.time_zone = *zone;
    if (!clock.ask(M2MB_RTC_SET_TIME, &now)) return refuse(call, "Write of resource %d failed.");
    return kChanged;
}

// ---- The other values

int read_information(Call& call, int (*get)(char* out, std::size_t size)) {
    return call.serve_text_or_empty(get(call.scratch.text, kTextSize));
}

int read_memory(Call& call) {
    M2MB_FS_STATVFS_T space{};
    if (m2mb_fs_statvfs("/", &space) != 0) return kInternalError;
    const std::uint64_t blocks = call.resource == kMemoryFree ? space.free_blocks : space.blocks;
    return call.serve(static_cast<std::int32_t>(blocks * space.block_size / 1024));
}

int read_error_code(Call& call) {
    if (call.resource_instance < 0 || call.resource_instance >= kErrorCodes) return kInternalError;
    const std::int32_t code = call.data<Errors>().codes[call.resource_instance];
    return code >= 0 && code <= kLastErrorCode ? call.serve(code) : kInternalError;
}

int read_subscription(Call& call) {
    if (!is_for<kForVzw>()) return kInternalError;
    if (call.resource_instance == 0) {
        char iccid[kIccidSize] = "";
        const bool is_known = brant_lwm2m_utils_get_iccid(iccid) == 0 && iccid[0] != '\0';
        return is_known ? call.serve(iccid) : kInternalError;
    }
    std::int32_t state = 0;
    if (call.resource_instance != 1 || brant_lwm2m_utils_get_reg_state(&state) != 0) {
        return kInternalError;
    }
    if (state == M2MB_NET_HOME) return call.serve("Home");
    return state == M2MB_NET_ROAMING ? call.serve("Roaming") : kInternalError;
}

// ---- Reboot and factory reset

int reboot(const Call& call) {
    if (!schedule_reboot(call.client)) return fail("error while triggering a module reboot");
    announce_reboot(RebootReason::kRequest);
    return kOk;
}

// The next start finds the marker, and takes the agent back to its default tree.
int reset_to_factory(const Call& call) {
    AgentId agent = getTaskLwm2mAgentIdByName(nullptr);
    if (!is_agent(agent)) agent = getTaskLwm2mAgentId(nullptr);
    if (!is_agent(agent)) return fail("error in task dir path retrieving");
    char path[kPathSize];
    std::snprintf(path, sizeof path, "%s%s/%s", brant_lwm2m_utils_get_root_mode() ? "lwm2m/" : "",
                  brant_lwm2m_agent_name(agent), kFactoryResetMarker);
    if (brant_lwm2m_utils_create_file(path) != 0) {
        return fail("Failure when creating the Factory Reset file marker");
    }
    return reboot(call);
}

// ---- The handler

int read(Call& call) {
    const Config* config = brant_lwm2m_appconfig_get_config();
    switch (call.resource) {
        case kManufacturer:
            return read_information(call, brant_lwm2m_utils_get_manufacturer);
        case kModel:
            return read_information(call, brant_lwm2m_utils_get_model);
        case kSerialNumber:
            return read_information(call, brant_lwm2m_utils_get_imei);
        case kFirmwareVersion:
            return read_information(call, brant_lwm2m_utils_get_fw_version);
        case kHardwareVersion:
            return read_information(call, brant_lwm2m_utils_get_hw_version);
        case kSoftwareVersion:
            return read_information(call, config == nullptr || is_for<kForAtt>()
                                              ? brant_lwm2m_utils_get_svn
                                              : brant_lwm2m_utils_get_sw_version);
        case kMemoryFree:
        case kMemoryTotal:
            return read_memory(call);
        case kErrorCode:
            return read_error_code(call);
        case kCurrentTime:
            return read_time(call);
        case kUtcOffset:
            return read_zone(call);
        case kBinding:
            return config != nullptr ? call.serve(config->dm_binding_mode) : kInternalError;
        case kDeviceType:
            return config != nullptr ? call.serve(config->misc_dev_type) : kInternalError;
        case kSubscription:
            return read_subscription(call);
    }
    return kInternalError;
}

int write(Call& call) {
    if (call.resource == kCurrentTime) return write_time(call);
    return call.resource == kUtcOffset ? write_zone(call) : kInternalError;
}

int execute(Call& call) {
    switch (call.resource) {
        case kReboot:
            return reboot(call);
        case kFactoryReset:
            return reset_to_factory(call);
        case kResetErrorCode:
            AGENT_TRACE(LOG, "Executing resource: %d", call.resource);
            call.data<Errors>() = {};
            return kOk;
    }
    return kInternalError;
}

constexpr Object kDevice{
    .id = kDeviceObject,
    .name = "Device",
    .minimum = 1,
    .maximum = 1,
    .resources = kResources,
    .handler = Brant_DeviceObject_Handler,
    .trace_source = "brant_device_object",
    .delete_trace = "Device Delete Instance %d Required.",
    .new_data = make_data<Errors>,
    .read = read,
    .write = write,
    .execute = execute,
};

}  // namespace
}  // namespace lwm2m::objects

using namespace lwm2m::objects;

void Brant_DeviceObject_Define(TarnStaticClient* client) { define<kDevice>(client); }
void Brant_DeviceObject_Start(TarnStaticClient* client) { make_instance(client, kDevice, 0); }
LWM2M_OBJECT_HANDLER(Brant_DeviceObject_Handler, kDevice)
