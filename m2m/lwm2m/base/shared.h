// What the services' callbacks keep for all agents together: network, SMS, system and power saving,
// each under a mutex of its own. The task only appears in the trace; no record is claimed.
#pragma once

#include <cstdint>

#include "m2m/lwm2m/base/agent.h"

namespace lwm2m {

// The bits that a service's callback sets in its event group.
inline constexpr std::uint32_t kNetAnswered = 1;
inline constexpr std::uint32_t kSysAnswered = 4;
inline constexpr std::uint32_t kSmsAnswered = 8;
inline constexpr std::uint32_t kPsmAnswered = 16;

enum NetData : int {
    kSignalStrength = 0,
    kSignalQuality = 1,
    kCellId = 2,
    kNetworkCode = 3,
    kCountryCode = 4,
    kAreaCode = 5,
    kAccessTechnology = 6,
    kRegistrationState = 7,
    kSrxlev = 8,
    kSinr = 9,
    kBitErrorRate = 10,
    kNetDataCount = 11,
};
inline constexpr int kAccessTechnologies = 12;
inline constexpr int kScaSize = 22;  // with the terminator

struct OperatingMode {
    std::uint8_t mode;  // M2MB_SYS_ONLINE (0) to M2MB_SYS_OTHER_MODE (4)
    std::uint8_t persistent;
    bool operator==(const OperatingMode&) const = default;
};

enum PsmParameter : int {
    kPsmEnabled = 0,  // 0 or 1
    kPsmActiveTimer = 1,
    kPsmPeriodicTimer = 2,
    kPsmParameters = 3,
};

}  // namespace lwm2m

// 0 network, 1 SMS, 2 system, 3 power saving. `brant_lwm2m_task_mutexes_init` calls it.
int initCommonDetailsMutex(int index);

int getTaskLwm2mNetHandleEdrx(lwm2m::Task task, int technology, std::uint8_t* value,
                              std::uint8_t* flag);
// A flag above 1 fails, but the value is stored.
int setTaskLwm2mNetHandleEdrx(lwm2m::Task task, int technology, std::uint8_t value,
                              std::uint8_t flag);
int getTaskLwm2mNetHandleData(lwm2m::Task task, int index, std::int32_t* out);
int setTaskLwm2mNetHandleData(lwm2m::Task task, int index, std::int32_t value);
int getTaskLwm2mNetHandleLastResult(lwm2m::Task task, int* out);
int setTaskLwm2mNetHandleLastResult(lwm2m::Task task, int result);

int getTaskLwm2mSmsHandleSca(lwm2m::Task task, char (&out)[lwm2m::kScaSize]);
int setTaskLwm2mSmsHandleSca(lwm2m::Task task, const char* address);
int getTaskLwm2mSmsHandleLastResult(lwm2m::Task task, int* out);
int setTaskLwm2mSmsHandleLastResult(lwm2m::Task task, int result);

int getTaskLwm2mSysHandleOperatingMode(lwm2m::Task task, lwm2m::OperatingMode* out);
int setTaskLwm2mSysHandleOperatingMode(lwm2m::Task task, lwm2m::OperatingMode mode);
int getTaskLwm2mSysHandleLastResult(lwm2m::Task task, int* out);
int setTaskLwm2mSysHandleLastResult(lwm2m::Task task, int result);

int getTaskLwm2mPSMHandleConfParam(lwm2m::Task task, int parameter, std::uint32_t* out);
int setTaskLwm2mPSMHandleConfParam(lwm2m::Task task, int parameter, std::uint32_t value);
int getTaskLwm2mPSMHandleLastResult(lwm2m::Task task, int* out);
int setTaskLwm2mPSMHandleLastResult(lwm2m::Task task, int result);

// ---- Under the mutex of the task table

// The switch of the unsolicited lines. It reads as set only for a caller that is `kForBrant`.
bool brant_lwm2m_urc_get_forced();
int brant_lwm2m_urc_set_forced(bool is_on);

namespace lwm2m {

// The host hears the lines of this scope even while it wants none.
class ForcedLines {
  public:
    ForcedLines() {
        if (!were_on_) brant_lwm2m_urc_set_forced(true);
    }
    ~ForcedLines() {
        if (!were_on_) brant_lwm2m_urc_set_forced(false);
    }
    ForcedLines(const ForcedLines&) = delete;
    ForcedLines& operator=(const ForcedLines&) = delete;

  private:
    const bool were_on_ = brant_lwm2m_urc_get_forced();
};

}  // namespace lwm2m

bool brant_lwm2m_get_network_ready();  // true at the start, and when it cannot be read
int brant_lwm2m_set_net_registered(bool is_registered);

// The operator's agent that this module registers with. An unknown name unsets it.
int brant_lwm2m_set_operator_agent(const char* name);
const char* brant_lwm2m_operator_agent_name();
