// The USB device core: it enumerates the device and moves the bytes of its functions.
//
//     core.cpp      the device's state, and the core's task
//     cdc.cpp       the transfers of one function
//     bus.h         what passes between the core and the PC
//     pc.cpp        the PC (pc.h), whose programs sit at pseudo-terminals (terminal.cpp) and
//                   at the socket of the network function (cable.cpp)
//
// Callers hold the giant lock. Callbacks come with it held, in the core's task and, but for
// `cdc_handle_tx_completion`, never from within a call. A physical address is the address itself.
#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "platform/usb/os.h"

inline constexpr int kUsbOk = 0;
inline constexpr int kUsbFailed = -1;
inline constexpr int kUsbTryAgain = -11;
inline constexpr int kUsbNoMemory = -12;
inline constexpr int kUsbBusy = -16;
inline constexpr int kUsbInvalid = -22;
inline constexpr int kUsbStackTooSmall = -30;
inline constexpr int kUsbNotSupported = -95;
inline constexpr int kUsbSuspended = -200;

// ---- Functions

struct cdc_function;

enum cdc_status : int { kCdcError = -1, kCdcDone = 0, kCdcCancelled = 1 };

struct cdc_completion {
    int status;
    const void* buffer;
    std::uint32_t size;  // bytes moved
};

using cdc_line_coding =
    std::array<std::uint8_t, 7>;  // rate (32 bits), stop bits, parity, data bits

// The driver of a function. No transfer is outstanding when `disabled` comes.
class cdc_client {
  public:
    virtual void enabled() = 0;
    virtual void disabled() = 0;
    virtual void uninitialised() = 0;
    virtual void resumed() = 0;
    virtual void read_done(const cdc_completion&) {}
    virtual void reads_done(std::span<const cdc_completion>) {}  // of `cdc_read_multiple`, in order
    virtual void write_done(std::span<const cdc_completion> writes) = 0;  // oldest first
    virtual void notification_done(int) {}
    virtual void response_done(int) {}

    // Requests of the PC.
    virtual int encapsulated_command(std::span<const std::uint8_t>) { return kUsbNotSupported; }
    virtual int set_line_coding(const cdc_line_coding&) { return kUsbNotSupported; }
    virtual int get_line_coding(cdc_line_coding&) { return kUsbNotSupported; }
    virtual int set_control_lines(std::uint16_t) { return kUsbNotSupported; }
    virtual int set_packet_filter(std::uint16_t) { return kUsbNotSupported; }

  protected:
    ~cdc_client() = default;
};

// These answer 0, `kUsbSuspended`, or `kUsbInvalid` for a function that is not enabled. A buffer
// stays in use until its completion. One read and one notification at a time.
int cdc_read(cdc_function* function, void* buffer, std::uint32_t size);
int cdc_write(cdc_function* function, const void* data, std::uint32_t size);
int cdc_acm_notify_serial_state(cdc_function* function, std::uint16_t state);

// For the network function, where a buffer is a frame. Writes begin with
// `cdc_handle_tx_completion`. One batch of reads at a time, of at most 8;
// it completes piece by piece. A frame that is too long fills its buffer and loses the rest.
int cdc_read_multiple(cdc_function* function, void* const* buffers, const std::uint32_t* sizes,
                      std::uint32_t count, std::uint32_t setting);
int cdc_write_multiple(cdc_function* function, const void* const* frames,
                       const std::uint32_t* sizes, std::uint32_t count, std::uint32_t setting);
int cdc_ecm_notify_connection(cdc_function* function, bool is_connected);
int cdc_ecm_notify_speed_change(cdc_function* function, std::uint32_t upstream,
                                std::uint32_t downstream);

// The PC is told of a response and fetches it. Until then the function is not ready for another
// one: `kUsbBusy`.
int cdc_send_encap_response(cdc_function* function, std::span<const std::uint8_t> response);
int cdc_resend_response_available(cdc_function* function);
bool cdc_is_ready(const cdc_function* function);

// What comes into that pipe of the controller's BAM goes to the PC, until the bus is suspended, the
// function is disabled or it is stopped. The other direction has no such transfer.
int cdc_sps_read_write_infinite(cdc_function* function, std::uint8_t producer_pipe, bool reads,
                                std::uint8_t consumer_pipe, bool writes);
void cdc_sps_stop_infinite(cdc_function* function, std::uint8_t pipe);

// Completes those writes of the network function that can. All others complete by themselves.
void cdc_handle_tx_completion(cdc_function* function);

struct cdc_endpoints {
    std::uint8_t interrupt, out, in;
};
cdc_endpoints cdc_get_endpoints(const cdc_function* function);  // their addresses

// What is outstanding when the core's task next runs completes as cancelled, also on a bus that is
// suspended or unplugged.
void cdc_abort_read(cdc_function* function);
void cdc_abort_write(cdc_function* function);

// ---- The start

enum class usb_function_type : std::uint8_t { kObex, kAcm, kEcm, kOther };

struct cdc_attributes {
    std::uint32_t flags;
    std::uint8_t requests;
    std::uint8_t subclass, protocol;
    std::uint32_t poll_ms;
    std::uint32_t read_size, write_size;
    std::array<char, 13> mac = {};  // of a network function: the PC's address, in hexadecimal
};
// A network function of another subclass is the vendor's own, and has control lines.
inline constexpr std::uint8_t kCdcEthernetSubclass = 6;

struct usb_function_class {
    usb_function_type type;
    std::uint8_t count;
    // For each function of the class, in interface order. While there is none, or it answers null,
    // the function is only listed; so is every network function but the first.
    cdc_client* (*initialise)(std::uint32_t index, cdc_function* function,
                              cdc_attributes* attributes);
};

struct usb_interface {
    usb_function_type type;
    const char* name;
};

struct usb_device_info {
    std::uint16_t vendor, product, release;
    std::uint8_t device_class, subclass, protocol;
    const char* manufacturer;
    const char* name;
    const char* serial;
};

struct usb_configuration {
    const char* name;
    std::uint8_t attributes;
    std::uint8_t max_power;  // in units of 2 mA
    std::span<const usb_function_class> classes;
    std::span<const usb_interface> interfaces;
};

struct usb_core_info {
    bool is_high_speed;
    usb_device_info device;
    usb_configuration configuration;
};

struct usb_stack_memory {
    void* address;
    std::uint32_t physical;
    std::uint32_t size;
};

// Initialises the functions, with or without a cable. There is one core. What the arguments point
// to stays in use.
int jstart_stack(const usb_stack_memory& memory, std::span<const usb_core_info> cores,
                 const usb_os_ops& os);

// ---- The device

enum class usb_device_state : std::uint32_t {
    kSuspended = 0,
    kAttached = 1,
    kConfigured = 2,
    kWaking = 3,  // a remote wake-up is signalled, and the PC has not answered yet
    kDetached = 5,
};
usb_device_state core_get_device_state(std::uint32_t core);
std::uint32_t core_get_curr_configuration(std::uint32_t core);  // 0: none

// `kUsbTryAgain`: too soon after the suspend, and the system calls again when it is time.
int jslave_wakeup_host(std::uint32_t core);
void core_signal_resume(std::uint32_t core);  // the signalling alone

struct usb_transfer_counters {
    std::array<std::uint32_t, 8> endpoints;  // out and in of the first four functions with a driver
    std::uint32_t reads, writes, cancelled, refused, requests;
    std::array<std::uint32_t, 34> by_request;  // by the kind of the PC's request
};
const usb_transfer_counters& core_get_counters(std::uint32_t core);

// ---- The controller. A null operation is one that it does not have.

struct usb_controller_ops {
    int (*start)();
    int (*stop)();
    void (*connect)();  // the PC sees the device, if there is a cable
    void (*disconnect)();
    void (*free_requests)();  // control requests that wait for their answer
    void (*dbm_init)();
    void (*dbm_ep_init)(std::uint32_t endpoint);
    void (*dbm_ep_reset)(std::uint32_t endpoint);
    void (*set_bam_pipe_params)(const void* connection);
};
const usb_controller_ops* core_get_controller(std::uint32_t core);  // null: no such core runs
