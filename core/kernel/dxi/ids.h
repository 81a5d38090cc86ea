// Which service owns which request ids. The gaps between blocks are nobody's.
#pragma once

#include <cstdint>

namespace dxi {

struct Ids {
    std::uint32_t first;
    std::uint32_t count;
};

inline constexpr Ids kLocationIds{65536, 49};
inline constexpr Ids kPcxClientIds{65586, 40};
inline constexpr Ids kPcxCodingIds{65626, 20};
inline constexpr Ids kDiagnosticsIds{65686, 100};
inline constexpr Ids kTimerIds{65786, 50};  // with sleep and the time of day
inline constexpr Ids kFileIds{65836, 100};
inline constexpr Ids kPinIds{65936, 50};
inline constexpr Ids kGpioInterruptIds{65986, 50};
inline constexpr Ids kAdcIds{66036, 50};
inline constexpr Ids kSensorIds{66086, 50};
inline constexpr Ids kDataCallIds{66137, 30};
inline constexpr Ids kSocketIds{66167, 30};
inline constexpr Ids kNetworkIds{66197, 30};  // interfaces, routes, pings, addresses as text
inline constexpr Ids kSslIds{66227, 20};
inline constexpr Ids kDnsIds{66247, 20};
inline constexpr Ids kHttpIds{66267, 14};
inline constexpr Ids kMqttIds{66287, 15};
inline constexpr Ids kLwm2mIds{66307, 20};
inline constexpr Ids kAtForwardingIds{66327, 5};
inline constexpr Ids kNetworkUtilityIds{66332, 2};
inline constexpr Ids kFlashLoggerIds{66336, 2};
inline constexpr Ids kMoreLwm2mIds{66338, 10};
inline constexpr Ids kDeviceInfoIds{66348, 10};
inline constexpr Ids kCoapIds{66358, 15};
inline constexpr Ids kMoreMqttIds{66373, 10};
inline constexpr Ids kVersionIds{66383, 5};
inline constexpr Ids kMoreFlashLoggerIds{66388, 5};
inline constexpr Ids kUartIds{66436, 8};
inline constexpr Ids kSpiIds{66466, 10};
inline constexpr Ids kI2cIds{66496, 5};
inline constexpr Ids kReservedIds{66536, 25};
inline constexpr Ids kUsbIds{66561, 25};
inline constexpr Ids kPsmIds{66586, 20};
inline constexpr Ids kPmicClockIds{66636, 10};
inline constexpr Ids kPmicUtilityIds{66646, 15};
inline constexpr Ids kSystemCounterIds{66662, 3};
inline constexpr Ids kSecureObjectIds{66691, 10};
inline constexpr Ids kPwmIds{66731, 50};
inline constexpr Ids kModuleCallbackIds{66781, 10};

}  // namespace dxi
