// Serial ports: users open streams on ports, drivers serve the ports.
//
// Callbacks run in a task, never in an interrupt, and no call of this header may be made from one.
#pragma once

#include <cstdint>

#include "core/buses/sio/commands.h"
#include "core/memory/dsm/dsm.h"
#include "core/memory/dsm/watermark.h"

// The high byte is the driver, the low byte its port.
using sio_port_id = std::uint16_t;

enum : sio_port_id {
    kSioUart1 = 0x0101,
    kSioUart2 = 0x0102,
    kSioUart3 = 0x0103,  // for the module debugger
    kSioUsbModem1 = 0x0201,
    kSioUsbModem2 = 0x021B,
    kSioUsbDiag = 0x0202,
    kSioUsbControl = 0x0307,  // of the host's data connection
    kSioModemControl = 0x0432,
    kSioCmux = 0x0901,     // 0x0901 to 0x0903
    kSioVirtual = 0x1C00,  // 0x1C00 to 0x1C04
};

// The modem's AT channels, in the order of the virtual ports that reach them.
inline constexpr sio_port_id kSioModemAt[] = {1025, 1045, 1035, 1036, 1037};

inline constexpr std::int16_t SIO_NO_STREAM_ID = -1;

// Takes the packet over.
using sio_receive_callback = void (*)(dsm_item_type* packet);
using sio_done_callback = void (*)();

struct sio_open_param {
    dsm_pool_mgmt_type* rx_pool = nullptr;  // received data is put into its items
    std::uint8_t bam_mode = 0;              // of USB ports
};

struct sio_open_type {
    std::int16_t stream_id = SIO_NO_STREAM_ID;  // set before the driver sees the record
    std::uint32_t stream_type = 0;
    std::uint32_t stream_mode = 0;  // 4: bytes both ways; 1 and 3 are variants of the USB ports
    dsm_watermark_type* rx_queue = nullptr;  // gets what is received when there is no `rx_func`
    dsm_watermark_type* tx_queue = nullptr;  // where data waits that the port cannot send yet
    std::uint16_t rx_bitrate = 0;            // codes of bit_rates.h
    std::uint16_t tx_bitrate = 0;
    sio_port_id port_id = 0;
    sio_receive_callback rx_func = nullptr;
    std::uint8_t tail_char_used = 0;  // a driver that gathers bytes delivers them at this one
    std::uint8_t tail_char = 0;
    std::uint8_t tx_flow = 0;  // 0: none, else by the lines
    std::uint8_t rx_flow = 0;
    sio_open_param* open_param = nullptr;  // may be null
};

// ---- For users

// The stream id, or -1 when there is no such port or its driver refuses it. The queues and the pool
// stay in use until the stream is closed, the records do not. Some ports have a control stream
// besides.
std::int16_t sio_open(sio_open_type* record);
std::int16_t sio_control_open(sio_open_type* record);

// The id is refused from now on. `done` is called once, when the driver has let go of the queues;
// at once for a stream that is not open. Null waits for that moment instead: hold no lock then that
// one of the stream's callbacks takes.
void sio_close(std::int16_t stream, sio_done_callback done);

// A command and its parameter from commands.h. Non-zero: the stream is not open, or its driver does
// not know the command; nothing has changed then.
int sio_ioctl(std::int16_t stream, std::uint32_t command, void* parameter);

// Takes the packet over, also when the stream is closed. A null one is ignored.
void sio_transmit(std::int16_t stream, dsm_item_type* packet);

// `done` is called once, when everything handed over before has left (or was dropped). A second
// call before that replaces it.
void sio_flush_tx(std::int16_t stream, sio_done_callback done);

// For control streams; the calls above take either kind.
inline void sio_control_close(std::int16_t stream, sio_done_callback done) {
    sio_close(stream, done);
}
inline int sio_control_ioctl(std::int16_t stream, std::uint32_t command, void* parameter) {
    return sio_ioctl(stream, command, parameter);
}
inline void sio_control_transmit(std::int16_t stream, dsm_item_type* packet) {
    sio_transmit(stream, packet);
}

// The same command for a port whose stream somebody else has, opened here or by the driver's own
// calls: the bit rate of a UART is changed this way while a virtual device stands in for it.
int sio_port_ioctl(sio_port_id port, std::uint32_t command, void* parameter);

// ---- For drivers. They may register at any time from the start of the kernel on.

// Null functions: the port has none of that kind. A port is open once; its driver refuses a second
// open, and an open while a close is under way, with a non-zero answer.
struct sio_driver_ops {
    int (*open)(sio_open_type* record) = nullptr;  // 0: open
    void (*close)(sio_port_id port, sio_done_callback done) = nullptr;
    int (*ioctl)(sio_port_id port, std::uint32_t command, void* parameter) = nullptr;
    void (*transmit)(sio_port_id port, dsm_item_type* packet) = nullptr;  // takes it over
    void (*flush_tx)(sio_port_id port, sio_done_callback done) = nullptr;
    int (*control_open)(sio_open_type* record) = nullptr;
    void (*control_close)(sio_port_id port, sio_done_callback done) = nullptr;
    int (*control_ioctl)(sio_port_id port, std::uint32_t command, void* parameter) = nullptr;
    void (*control_transmit)(sio_port_id port, dsm_item_type* packet) = nullptr;
    sio_port_id port_id = 0;
    std::uint16_t port_count = 1;  // ports from `port_id` on that these functions serve
};

// Copies the record. Non-zero when it was taken; 0 when one of its ports has a driver already.
int sio_register_driver(const sio_driver_ops* driver);

// Gives received data to the stream's function or queue, or frees it when there is neither.
void sio_deliver(const sio_open_type& record, dsm_item_type* packet);
// Bytes that the stream takes now. A driver leaves the rest where it holds back the sender.
std::uint32_t sio_receive_room(const sio_open_type& record);
