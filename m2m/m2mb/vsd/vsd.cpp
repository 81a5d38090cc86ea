// Data and settings of a user port, each by the kind of its lower port.
#include "m2m/m2mb/vsd/vsd.h"

#include <algorithm>

#include "m2m/m2mb/trace/trace.h"
#include "m2m/m2mb/vsd/record.h"

TRACE_SOURCE("m2mb_vsd", TC_ATI);

namespace {

using vsd::Echo;
using vsd::fail;
using vsd::Kind;
using vsd::user_ports;
using vsd::UserPort;

// Errors for a bad user port and for one without a lower port.
struct Missing {
    int user_port = VSD_BAD_PORT;
    int lower_port = VSD_NOT_ATTACHED;
};

// `serial` gets the lower port's number; `carried` its carrier, too, and is not called while
// there is none. `position` names the operation in the log.
template <typename Serial, typename Carried>
int route(int position, std::uint32_t number, Missing missing, Serial serial, Carried carried) {
    if (!vsd::is_user_port(number)) return fail(position, number, missing.user_port);
    const std::uint32_t lower = user_ports[number].lower_port;
    if (lower == HW_ASC_NULL) return fail(position, number, missing.lower_port);
    int result;
    if (vsd::kind_of(lower) == Kind::kSerial) {
        result = serial(lower);
    } else if (const VSD_CARRIER_T* carrier = vsd::carrier_of(lower)) {
        result = carried(*carrier, lower);
    } else {
        result = VSD_NOT_ATTACHED;
    }
    return result < 0 ? fail(position, number, result) : result;
}

// For what interfaces and channels answer alike, whether anybody carries them or not.
template <typename Serial>
int route(int position, std::uint32_t number, Missing missing, Serial serial, int interface,
          int channel) {
    if (!vsd::is_user_port(number)) return fail(position, number, missing.user_port);
    const std::uint32_t lower = user_ports[number].lower_port;
    if (lower == HW_ASC_NULL) return fail(position, number, missing.lower_port);
    const Kind kind = vsd::kind_of(lower);
    const int result = kind == Kind::kSerial      ? serial(lower)
                       : kind == Kind::kInterface ? interface
                                                  : channel;
    return result < 0 ? fail(position, number, result) : result;
}

constexpr Missing kHolding{VSD_CONTROL_BAD_PORT, VSD_CONTROL_NOT_ATTACHED};

void trace_data(const char* what, std::uint32_t port, std::uint32_t length, int result) {
    if (port == VSD_UPORT_TRACE || length == 0) return;
    TRACE(DEBUG, "VS %s UPort:%s Req:%u Ret:%d", what, vsd::user_port_name(port), unsigned(length),
          result);
}

int transmit(int position, std::uint32_t user_port, const void* data, std::uint32_t length,
             bool completion) {
    const int result = route(
        position, user_port, {},
        [=](std::uint32_t lower) {
            return completion ? HW_ASC_Write(lower, data, length) : HW_ASC_Tx(lower, data, length);
        },
        [=](const VSD_CARRIER_T& carrier, std::uint32_t lower) {
            return carrier.transmit(lower, data, length, completion);
        });
    trace_data("Tx", user_port, length, result);
    return result;
}

}  // namespace

int VSD_Tx(std::uint32_t user_port, const void* data, std::uint32_t length) {
    return transmit(1, user_port, data, length, false);
}

int VSD_TxCompletion(std::uint32_t user_port, const void* data, std::uint32_t length) {
    return transmit(2, user_port, data, length, true);
}

int VSD_TxFreeSpace(std::uint32_t user_port) {
    return route(
        3, user_port, {}, HW_ASC_TxFreeSpace,
        [](const VSD_CARRIER_T& carrier, std::uint32_t lower) { return carrier.room(lower); });
}

int VSD_TxSize(std::uint32_t user_port) {
    return route(
        3, user_port, {}, [](std::uint32_t) { return kHwAscQueueSize; },
        [](const VSD_CARRIER_T& carrier, std::uint32_t) { return carrier.size; });
}

int VSD_TxFlush(std::uint32_t user_port) { return route(4, user_port, {}, HW_ASC_TxFlush, 0, 0); }

int VSD_TxSuspend(std::uint32_t user_port) {
    return route(5, user_port, kHolding, HW_ASC_TxSuspend, 0, 0);
}

int VSD_TxResume(std::uint32_t user_port) {
    return route(6, user_port, kHolding, HW_ASC_TxResume, 0, VSD_NOT_POSSIBLE);
}

int VSD_TxIsSuspended(std::uint32_t user_port, std::uint32_t* suspended) {
    if (suspended != nullptr) *suspended = 0;
    return route(
        7, user_port, kHolding,
        [=](std::uint32_t lower) { return HW_ASC_TxIsSuspended(lower, suspended); }, 0, 0);
}

int VSD_Rx(std::uint32_t user_port, void* buffer, std::uint32_t length) {
    const int count = route(
        8, user_port, {}, [=](std::uint32_t lower) { return HW_ASC_Rx(lower, buffer, length); },
        [=](const VSD_CARRIER_T& carrier, std::uint32_t lower) {
            return carrier.receive(lower, buffer, length);
        });
    trace_data("Rx", user_port, length, count);
    if (count > 0 && user_ports[user_port].echo == Echo::kOn) {
        VSD_Tx(user_port, buffer, static_cast<std::uint32_t>(count));
    }
    return count;
}

int VSD_RxPending(std::uint32_t user_port) {
    return route(9, user_port, {}, HW_ASC_RxPending, VSD_NOT_AVAILABLE, VSD_NOT_AVAILABLE);
}

bool VSD_HasInput(std::uint32_t user_port) {
    return route(9, user_port, {}, HW_ASC_RxPending,
                 [](const VSD_CARRIER_T& carrier, std::uint32_t lower) {
                     return carrier.waiting(lower);
                 }) > 0;
}

int VSD_RxFlush(std::uint32_t user_port, std::uint32_t most) {
    const auto read_all = [most](auto read) {
        std::uint8_t dropped[256];
        int count;
        for (std::uint32_t left = most;; left -= static_cast<std::uint32_t>(count)) {
            count = read(dropped, std::min<std::uint32_t>(left, sizeof dropped));
            if (count <= 0) return count;
        }
    };
    return route(
        10, user_port, {},
        [&](std::uint32_t lower) {
            return read_all(
                [=](void* to, std::uint32_t size) { return HW_ASC_Rx(lower, to, size); });
        },
        [&](const VSD_CARRIER_T& carrier, std::uint32_t lower) {
            return read_all(
                [&](void* to, std::uint32_t size) { return carrier.receive(lower, to, size); });
        });
}

int VSID_Rx_Activate(std::uint32_t user_port) {
    return route(11, user_port, {}, HW_ASC_Rx_Resume,
                 [](const VSD_CARRIER_T&, std::uint32_t lower) {
                     return vsd::kind_of(lower) == Kind::kChannel ? HW_ASC_Rx_Resume(HW_ASC0) : 0;
                 });
}

int VSD_Configure(std::uint32_t user_port, const VSD_CONFIG_T& config) {
    if (vsd::is_user_port(user_port) && user_ports[user_port].lower_port != HW_ASC_NULL &&
        config.echo != VSD_ECHO_KEEP) {
        user_ports[user_port].echo = config.echo == VSD_ECHO_ON ? Echo::kOn : Echo::kOff;
    }
    return route(
        12, user_port, {},
        [&](std::uint32_t lower) { return HW_ASC_SetFlowControl(lower, 0, 0, config.flow, 0); },
        [&](const VSD_CARRIER_T& carrier, std::uint32_t lower) {
            return vsd::kind_of(lower) == Kind::kChannel ? carrier.configure(lower, config) : 0;
        });
}

int VSD_GetConfig(std::uint32_t user_port, VSD_CONFIG_T* config) {
    if (config == nullptr) return VSD_BAD_PORT;
    const int result = route(
        13, user_port, {},
        [=](std::uint32_t lower) {
            hw_asc_config serial;
            if (const int failed = HW_ASC_GetConfig(lower, &serial); failed < 0) return failed;
            *config = {.flow = serial.flow, .rate = serial.rate};
            return 0;
        },
        0, 0);
    if (result < 0) return result;
    config->echo = user_ports[user_port].echo == Echo::kOff ? VSD_ECHO_OFF : VSD_ECHO_ON;
    return result;
}

int VSD_SetOnline(std::uint32_t user_port, bool on) {
    return route(
        14, user_port, {}, [=](std::uint32_t lower) { return HW_ASC_SetMode(lower, on); },
        [=](const VSD_CARRIER_T& carrier, std::uint32_t lower) {
            return carrier.set_online(lower, on);
        });
}

int VSD_SetRunning(std::uint32_t user_port, bool on) {
    return route(
        15, user_port, {}, [](std::uint32_t) { return 0; },
        [=](const VSD_CARRIER_T& carrier, std::uint32_t lower) {
            return vsd::kind_of(lower) == Kind::kChannel ? VSD_BAD_PORT
                                                         : carrier.set_running(lower, on);
        });
}

int VSD_SetPrompt(std::uint32_t user_port, bool open) {
    TRACE(DEBUG, "VS Update Prompt UPort:%s Status:%s", vsd::user_port_name(user_port),
          open ? "OPEN" : "CLOSED");
    return route(
        16, user_port, {}, [=](std::uint32_t lower) { return HW_ASC_SetPrompt(lower, open); }, 0,
        VSD_NOT_AVAILABLE);
}

int VSD_Ioctl(std::uint32_t user_port, std::uint32_t request, std::uint32_t count,
              std::uint32_t* value) {
    return route(
        17, user_port, kHolding,
        [=](std::uint32_t lower) { return HW_ASC_Ioctl(lower, request, count, value); },
        VSD_NOT_POSSIBLE, VSD_NOT_POSSIBLE);
}

std::uint32_t VSD_GetDevHandle(std::uint32_t user_port) {
    const std::uint32_t lower = VSD_GetLowerPort(user_port);
    return vsd::kind_of(lower) == Kind::kSerial ? HW_ASC_GetDevHandle(lower) : 0;
}
