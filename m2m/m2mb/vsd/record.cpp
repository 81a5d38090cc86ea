#include "m2m/m2mb/vsd/record.h"

#include <array>
#include <utility>

#include "m2m/m2mb/trace/trace.h"

TRACE_SOURCE("m2mb_vsd", TC_ATI);

namespace vsd {
namespace {

const VSD_CARRIER_T* interfaces;
const VSD_CARRIER_T* multiplexer;

constexpr const char* kLowerNames[HW_ASC_NUMBER] = {
    "HW_ASC_NULL",    "HW_ASC0",        "HW_ASC1",        "HW_ASC_USB0",    "HW_ASC_USB1",
    "VSD_LPORT_ATI0", "VSD_LPORT_ATI1", "VSD_LPORT_ATI2", "VSD_LPORT_ATI3", "VSD_LPORT_ATI4",
    "HW_ASC_CMUX1",   "HW_ASC_CMUX2",   "HW_ASC_CMUX3",   "HW_ASC_CMUX4",
};
constexpr const char* kNames[NUM_VSD_UPORT] = {
    "VSD_UPORT_NULL",   "VSD_UPORT_AT0",         "VSD_UPORT_AT1",    "VSD_UPORT_AT2",
    "VSD_UPORT_AT3",    "VSD_UPORT_AT4",         "VSD_UPORT_TRACE",  "VSD_UPORT_DIRECT",
    "VSD_UPORT_GPS",    "VSD_UPORT_SAP",         "VSD_UPORT_PYSER",  "VSD_UPORT_PYSER2",
    "VSD_UPORT_IPEGSM", "VSD_UPORT_TRANSPRUNAT", "VSD_UPORT_PYUSB0",
};

// False: the event is dropped.
bool filter_dtr(std::uint32_t mode, std::uint32_t& value) {
    switch (mode) {
        case 0:
            return true;
        case 1:
            return value == 0;
        case 2:
        case 3:
            value = value != 0 ? 2 : 1;
            return true;
        default:
            return false;
    }
}

void pass_on(std::uint32_t number, std::uint32_t event, std::uint32_t value) {
    const UserPort& port = user_ports[number];
    const bool is_parser = number <= VSD_UPORT_AT4;
    if (is_parser && event == VSD_DTR && !filter_dtr(port.dtr_mode, value)) return;
    if (port.indication != nullptr) port.indication(number, event, value);
}

template <std::uint32_t... kNumbers>
constexpr auto make_callbacks(std::integer_sequence<std::uint32_t, kNumbers...>) {
    return std::array<hw_asc_callback, sizeof...(kNumbers)>{
        [](std::uint32_t event, std::uint32_t value) { pass_on(kNumbers, event, value); }...};
}
constexpr auto kCallbacks =
    make_callbacks(std::make_integer_sequence<std::uint32_t, NUM_VSD_UPORT>{});

}  // namespace

UserPort user_ports[NUM_VSD_UPORT];

Kind kind_of(std::uint32_t lower_port) {
    if (lower_port == HW_ASC_NULL || lower_port >= HW_ASC_NUMBER) return Kind::kNone;
    if (VSD_IsSerial(lower_port)) return Kind::kSerial;
    return lower_port < HW_ASC_CMUX1 ? Kind::kInterface : Kind::kChannel;
}

const VSD_CARRIER_T* carrier_of(std::uint32_t lower_port) {
    const Kind kind = kind_of(lower_port);
    if (kind == Kind::kInterface) return interfaces;
    return kind == Kind::kChannel ? multiplexer : nullptr;
}

const char* user_port_name(std::uint32_t number) {
    return number < NUM_VSD_UPORT ? kNames[number] : "?";
}

const char* lower_port_name(std::uint32_t number) {
    return number < HW_ASC_NUMBER ? kLowerNames[number] : "?";
}

int fail(int position, std::uint32_t user_port, int result) {
    TRACE(ERROR, "VS Error Pos:%d UPort:%s %d", position, user_port_name(user_port), result);
    return result;
}

hw_asc_callback callback_of(std::uint32_t user_port) { return kCallbacks[user_port]; }

}  // namespace vsd

void VSD_Indicate(std::uint32_t user_port, std::uint32_t event, std::uint32_t value) {
    if (vsd::is_user_port(user_port)) vsd::pass_on(user_port, event, value);
}

void VSD_RegisterCarrier(std::uint32_t first_port, const VSD_CARRIER_T* carrier) {
    if (first_port == VSD_LPORT_ATI0) vsd::interfaces = carrier;
    if (first_port == HW_ASC_CMUX1) vsd::multiplexer = carrier;
}
