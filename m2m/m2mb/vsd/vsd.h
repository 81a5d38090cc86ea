// Virtual serial devices: a user port, such as an instance of the AT parser, is attached to a lower
// port that carries its bytes: a serial port, an AT interface or a channel of the multiplexer.
//
//     VSD_SetIndication(VSD_UPORT_AT0, on_event);
//     VSD_Attach(VSD_UPORT_AT0, HW_ASC0);
//     ... at VSD_RECEIVED:
//     count = VSD_Rx(VSD_UPORT_AT0, buffer, sizeof buffer);
//     VSID_Rx_Activate(VSD_UPORT_AT0);
#pragma once

#include <cstdint>

enum VSD_LPORT : std::uint32_t {
    HW_ASC_NULL = 0,
    HW_ASC0 = 1,  // serial ports: two UARTs and two USB ports
    HW_ASC1 = 2,
    HW_ASC_USB0 = 3,
    HW_ASC_USB1 = 4,
    VSD_LPORT_ATI0 = 5,  // AT interfaces
    VSD_LPORT_ATI1 = 6,
    VSD_LPORT_ATI2 = 7,
    VSD_LPORT_ATI3 = 8,
    VSD_LPORT_ATI4 = 9,
    HW_ASC_CMUX1 = 10,  // channels of the multiplexer
    HW_ASC_CMUX2 = 11,
    HW_ASC_CMUX3 = 12,
    HW_ASC_CMUX4 = 13,
    HW_ASC_NUMBER = 14,
};
// A UART or a USB port, no interface and no channel.
constexpr bool VSD_IsSerial(std::uint32_t lower_port) {
    return lower_port >= HW_ASC0 && lower_port <= HW_ASC_USB1;
}

enum VSD_UPORT : std::uint32_t {
    VSD_UPORT_NULL = 0,
    VSD_UPORT_AT0 = 1,  // instances 0 to 4 of the AT parser
    VSD_UPORT_AT1 = 2,
    VSD_UPORT_AT2 = 3,
    VSD_UPORT_AT3 = 4,
    VSD_UPORT_AT4 = 5,
    VSD_UPORT_TRACE = 6,
    VSD_UPORT_DIRECT = 7,
    VSD_UPORT_GPS = 8,
    VSD_UPORT_SAP = 9,
    VSD_UPORT_PYSER = 10,
    VSD_UPORT_PYSER2 = 11,
    VSD_UPORT_IPEGSM = 12,
    VSD_UPORT_TRANSPRUNAT = 13,
    VSD_UPORT_PYUSB0 = 14,
    NUM_VSD_UPORT = 15,
};

enum VSD_EVENT : std::uint32_t {
    VSD_RECEIVED = 0,  // bytes wait
    VSD_COMPLETE = 1,  // a command has ended
    VSD_SENT = 3,      // all has left
    VSD_DTR = 4,       // value 1: high
    VSD_OUTPUT = 6,    // the modem has written something
};
// Runs where the lower port's events come from: it must not wait for long.
using VSD_INDICATION = void (*)(std::uint32_t user_port, std::uint32_t event, std::uint32_t value);
using VSD_INIT = int (*)(std::uint32_t instance, std::uint32_t user_port, std::uint32_t lower_port);

// Every call below answers one of these, or what the lower port answers.
inline constexpr int VSD_BAD_PORT = -1;
inline constexpr int VSD_NOT_ATTACHED = -2;
inline constexpr int VSD_NOT_AVAILABLE = -3;  // with this kind of lower port, here and in the next
inline constexpr int VSD_NOT_POSSIBLE = -4;
// VSD_TxSuspend, VSD_TxResume, VSD_TxIsSuspended and VSD_Ioctl have other numbers for the first
// two.
inline constexpr int VSD_CONTROL_BAD_PORT = -2;
inline constexpr int VSD_CONTROL_NOT_ATTACHED = -3;

// Takes the lower port from whoever has it. Lower port 0 detaches.
int VSD_Attach(std::uint32_t user_port, std::uint32_t lower_port);
// The same without taking it away or opening it.
int VSD_Reattach(std::uint32_t user_port, std::uint32_t lower_port);
std::uint32_t VSD_GetLowerPort(std::uint32_t user_port);  // HW_ASC_NULL: none
int VSD_SetIndication(std::uint32_t user_port, VSD_INDICATION indication);
// For whoever has borrowed the lower port: passes on an event of that port.
void VSD_Indicate(std::uint32_t user_port, std::uint32_t event, std::uint32_t value);
int VSD_SetInit(std::uint32_t user_port, VSD_INIT init);
// How DTR is told, user ports 1 to 5 only: 0 as it is; 1 only its fall; 2 and 3 high as 2 and low
// as 1; else not at all.
int VSD_SetDtrMode(std::uint32_t user_port, std::uint32_t mode);

int VSD_Tx(std::uint32_t user_port, const void* data, std::uint32_t length);  // bytes taken
int VSD_TxCompletion(std::uint32_t user_port, const void* data, std::uint32_t length);  // VSD_SENT
int VSD_TxFreeSpace(std::uint32_t user_port);
int VSD_TxSize(std::uint32_t user_port);   // the free space once all has left
int VSD_TxFlush(std::uint32_t user_port);  // discards what waits
int VSD_TxSuspend(std::uint32_t user_port);
int VSD_TxResume(std::uint32_t user_port);
int VSD_TxIsSuspended(std::uint32_t user_port, std::uint32_t* suspended);

int VSD_Rx(std::uint32_t user_port, void* buffer, std::uint32_t length);  // echoes, when it is on
int VSD_RxPending(std::uint32_t user_port);
bool VSD_HasInput(std::uint32_t user_port);  // also where the call above is not available
int VSD_RxFlush(std::uint32_t user_port, std::uint32_t most = UINT32_MAX);  // bytes
int VSID_Rx_Activate(std::uint32_t user_port);  // bytes that still wait are reported anew

enum VSD_ECHO : std::uint32_t { VSD_ECHO_KEEP = 0, VSD_ECHO_OFF = 1, VSD_ECHO_ON = 2 };
struct VSD_CONFIG_T {
    std::uint32_t echo = VSD_ECHO_KEEP;
    std::uint32_t flow = 9;        // a hw_asc_flow; 9: as it is
    std::uint32_t rate = 0;        // only read, for serial ports
    std::uint32_t format = 0;      // of the characters; no lower port has a choice
    bool sent_indication = false;  // on a channel every transmission ends in VSD_SENT
};
int VSD_Configure(std::uint32_t user_port, const VSD_CONFIG_T& config);
int VSD_GetConfig(std::uint32_t user_port, VSD_CONFIG_T* config);
int VSD_SetOnline(std::uint32_t user_port, bool on);
int VSD_SetRunning(std::uint32_t user_port, bool on);
int VSD_SetPrompt(std::uint32_t user_port, bool open);
int VSD_Ioctl(std::uint32_t user_port, std::uint32_t request, std::uint32_t count,
              std::uint32_t* value);
std::uint32_t VSD_GetDevHandle(std::uint32_t user_port);  // 0: none

// ---- For the AT interfaces and the multiplexer, which carry the other lower ports

struct VSD_CARRIER_T {
    int (*set_callback)(std::uint32_t lower_port,
                        void (*callback)(std::uint32_t event, std::uint32_t value));
    int (*transmit)(std::uint32_t lower_port, const void* data, std::uint32_t length,
                    bool completion);
    int (*room)(std::uint32_t lower_port);
    int size;  // the room once all has left
    int (*receive)(std::uint32_t lower_port, void* buffer, std::uint32_t length);
    int (*waiting)(std::uint32_t lower_port);  // bytes to receive
    int (*set_online)(std::uint32_t lower_port, bool on);
    int (*set_running)(std::uint32_t lower_port, bool on);                   // interfaces
    int (*configure)(std::uint32_t lower_port, const VSD_CONFIG_T& config);  // multiplexer
    int (*set_init)(std::uint32_t lower_port, VSD_INIT init);                // multiplexer
};
// For the AT interfaces with their first port, for the multiplexer with its first. The record must
// live on. Until then those ports can be attached but carry nothing.
void VSD_RegisterCarrier(std::uint32_t first_port, const VSD_CARRIER_T* carrier);
