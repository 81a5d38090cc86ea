#include <algorithm>

#include "core/wiredconnectivity/hsusb/log/log.h"
#include "core/wiredconnectivity/hsusb/os/buffers.h"
#include "core/wiredconnectivity/hsusb/os/os.h"
#include "core/wiredconnectivity/hsusb/serial/acm.h"
#include "core/wiredconnectivity/hsusb/serial/obex.h"
#include "core/wiredconnectivity/hsusb/serial/serial.h"

using namespace hsu;

namespace {

using enum Function;

constexpr std::uint32_t kCloseStepMs = 100;
constexpr std::uint32_t kCloseLimitMs = 1000;

constexpr sio_port_id kRegisteredPorts[] = {0x201, 0x202, 0x205, 0x203, 0x204, 0x20F, 0x21C,
                                            0x21D, 0x214, 0x210, 0x215, 0x217, 0x206, 0x21B};

// How a port is opened, and the log line for each way in which that fails.
struct Kind {
    Function function;
    const char* no_instance;
    const char* failed;
    const char* no_parameters = nullptr;  // null: it receives into a pool of the driver's
    const char* no_pool = nullptr;
    bool sends_application_buffers = false;
    std::optional<bool> holds = {};
};
constexpr Kind kKinds[] = {
    {MDM, "%s, acm_slot_empty", "%s, MDM_open_fail"},
    {CSVT, "%s, csvt_slot_empty", "%s, CSVT_open_fail"},
    {DIAG, "%s, DIAG_slot_alloc_fail", "%s, DIAG_open_fail", "%s, DIAG_open_param_null",
     "%s, DIAG_dsm_null", false, true},
    {NMEA, "%s, NMEA_slot_alloc_fail", "%s, NMEA_open_fail"},
    {SER3, "%s, SER3_slot_alloc_fail", "%s, SER3_open_fail", nullptr, nullptr, false, false},
    {SER4, "%s, SER4_alloc_fail", "%s, SER4_open_fail", "%s, SER4_open_param_null",
     "%s, SER4_dsm_null", true},
    {SER5, "%s, SER5_slot_alloc_fail", "%s, SER5_open_fail"},
    {SER6, "%s, SER6_slot_alloc_fail", "%s, SER6_open_fail"},
    {DCI, "%s, DCI_slot_alloc_fail", "%s, DCI_open_fail", "%s, DCI_open_fail", "%s, DCI_open_fail"},
    {DBGSS, "%s, DBGSS_slot_alloc_fail", "%s, DBGSS_open_fail", "%s, DBGSS_open_param_null",
     "%s, DBGSS_dsm_fail", true},
};

// A port whose user takes nothing must not stop the others.
struct Pool {
    static constexpr std::uint32_t kItems = 16;

    dsm_pool_mgmt_type items;
    alignas(64) std::uint8_t area[kItems * (kSerialItemSize + 68) + 31];
};
std::array<Pool, std::size(kKinds)> pools;

std::array<AcmPort, 2> modem_ports;
std::array<ObexPort, 8> serial_class_ports;

void resume_reads(void*) {
    for (AcmPort& port : modem_ports) port.pool_refilled();
    for (ObexPort& port : serial_class_ports) port.pool_refilled();
}

// Tells when it has room again: with pauses, what a host sent before it hung up would still come
// when its data mode has long ended.
dsm_pool_mgmt_type* own_pool(const Kind& kind) {
    constexpr std::uint32_t kRoom = 0, kRising = 1;
    Pool& pool = pools[&kind - kKinds];
    if (pool.items.item_count == 0) {
        dsm_init_pool(&pool.items, pool.area, sizeof pool.area, kSerialItemSize, 0, 0);
        dsm_reg_mem_event_level(&pool.items, kRoom, 1);
        dsm_reg_mem_event_cb(&pool.items, kRoom, kRising,
                             [](dsm_pool_mgmt_type*, std::int8_t, std::uint32_t) {
                                 hsu_al_task_enqueue_cmd(resume_reads, nullptr);
                             });
    }
    return &pool.items;
}

// Null: the composition lacks the function, or the function has no driver.
SerialPort* instance_of(sio_port_id id) {
    const Function function = hsu_conf_sel_port_to_iface(id);
    SerialPort* port = nullptr;
    if (class_of(function) == kModemClass) port = &modem_ports[function == CSVT];
    if (class_of(function) == kSerialClass) {
        const std::uint8_t slot = hsu_conf_sel_get_iface_slot(function);
        if (slot == kNoSlot) HSU_LOG(kFailures, "%s, port_id_not_present_in_comp, port_id %u", id);
        if (slot < serial_class_ports.size()) port = &serial_class_ports[slot];
    }
    return port != nullptr && port->is_attached() ? port : nullptr;
}

SerialPort& open_instance(sio_port_id id) {
    SerialPort* port = instance_of(id);
    HSU_ASSERT(port != nullptr && port->is_open());
    return *port;
}

// An open port, with the giant lock. Another task may close it while this one waits for the lock:
// then there is none.
class LockedPort {
  public:
    explicit LockedPort(sio_port_id id) : port_(open_instance(id)), opens_(port_.opens()) {}
    explicit operator bool() const { return port_.is_open() && port_.opens() == opens_; }
    SerialPort* operator->() const { return &port_; }

  private:
    SerialPort& port_;
    const std::uint32_t opens_;
    const GiantLock lock_;
};

// The line for the failure; null on success.
const char* open(SerialPort& port, const Kind& kind, const sio_open_type& record) {
    dsm_pool_mgmt_type* pool = nullptr;
    if (kind.no_parameters != nullptr) {
        if (record.open_param == nullptr) return kind.no_parameters;
        pool = record.open_param->rx_pool;
        if (pool == nullptr) return kind.no_pool;
    } else if (kind.function == SER3 && record.open_param != nullptr &&
               record.open_param->rx_pool != nullptr) {
        pool = record.open_param->rx_pool;
    }
    if (class_of(kind.function) == kModemClass && record.stream_mode == kHsuSecondPoolMode) {
        pool = &second_serial_pool;
    }
    if (pool == nullptr) pool = own_pool(kind);
    const SerialPort::Setup setup = {
        .pool = pool,
        .most_writes = kind.sends_application_buffers ? 1 : SerialPort::kMostWrites,
        .sends_application_buffers = kind.sends_application_buffers,
        .holds = kind.holds,
    };
    return port.open(record, setup) ? nullptr : kind.failed;
}

}  // namespace

ObexPort& hsu::obex_port(std::uint32_t slot) { return serial_class_ports[slot]; }

void hsu_al_ser_register() {
    for (const sio_port_id port : kRegisteredPorts) {
        const sio_driver_ops driver = {.open = hsu_al_ser_open,
                                       .close = hsu_al_ser_close,
                                       .ioctl = hsu_al_ser_ioctl,
                                       .transmit = hsu_al_ser_transmit,
                                       .flush_tx = hsu_al_ser_flush_tx,
                                       .port_id = port};
        sio_register_driver(&driver);
    }
}

int hsu_al_ser_open(sio_open_type* record) {
    if (!stack_is_started()) {
        HSU_LOG(kFailures, "%s, usb_not_init, open_ptr 0x%8X", record);
        return kHsuNotStarted;
    }
    if (record == nullptr) {
        HSU_LOG(kFailures, "%s, open_ptr_null, open_ptr 0x%8X", record);
        return kHsuOpenFailed;
    }
    const Function function = hsu_conf_sel_port_to_iface(record->port_id);
    const Kind* kind = std::ranges::find(kKinds, function, &Kind::function);
    if (kind == std::end(kKinds)) {
        HSU_LOG(kFailures, "%s, unknown, port_id 0x%8X", record->port_id);
        return kHsuOpenFailed;
    }
    const GiantLock lock;
    if (function == SER3) HSU_LOG(kData, "%s, SER3_OPEN_ENTER");
    SerialPort* port = instance_of(record->port_id);
    if (port == nullptr || port->is_open()) {
        HSU_LOG(kFailures, kind->no_instance);
        return class_of(function) == kModemClass ? kHsuNoModemPort : kHsuOpenFailed;
    }
    if (const char* failure = open(*port, *kind, *record)) {
        HSU_LOG(kFailures, failure);
        return kHsuOpenFailed;
    }
    HSU_LOG(kData, "%s, hsu_al_ser_open, success");
    return kHsuOpened;
}

void hsu_al_ser_close(sio_port_id id, sio_done_callback done) {
    const GiantLock lock;
    SerialPort& port = open_instance(id);
    HSU_LOG(kData, "%s, hsu_al_ser_close");
    if (done != nullptr) {
        HSU_LOG(kData, "%s, hsu_al_ser_close, flush_start");
        return port.close_when_sent(done);
    }
    const std::uint32_t opens = port.opens();  // somebody may open it again during a sleep
    port.close();
    HSU_LOG(kData, "%s, hsu_al_ser_close, no_cb_wait_start");
    for (std::uint32_t ms = 0; port.is_open() && port.opens() == opens; ms += kCloseStepMs) {
        HSU_ASSERT(ms < kCloseLimitMs);
        hsu_os_delay_ms(kCloseStepMs);
    }
    HSU_LOG(kData, "%s, hsu_al_ser_close, no_cb_wait_finish");
}

void hsu_al_ser_transmit(sio_port_id id, dsm_item_type* chain) {
    HSU_ASSERT(chain != nullptr);
    const LockedPort port(id);
    if (!port) return dsm_free_packet(&chain);
    if (hsu_conf_sel_port_to_iface(id) == SER4) HSU_LOG(kSer4, "%s, ser4_transfer_initiated");
    port->transmit(chain);
}

void hsu_al_ser_flush_tx(sio_port_id id, sio_done_callback done) {
    const LockedPort port(id);
    if (port) return port->flush(done);
    if (done != nullptr) done();
}

int hsu_al_ser_ioctl(sio_port_id id, std::uint32_t command, void* parameter) {
    if (!stack_is_started()) return -1;
    const GiantLock lock;
    SerialPort* port = instance_of(id);
    if (port == nullptr || !port->is_open()) return -1;
    if (port->ioctl(command, parameter)) return 0;
    HSU_LOG(kData, "%s, hsu_al_ser_ioctl, ioctl_not_supported, cmd 0x%8X", command);
    return -1;
}

bool hsu_al_ser_has_host(sio_port_id id) {
    const GiantLock lock;
    return open_instance(id).has_host();
}

void hsu_al_ser_init() {
    set_delivery(Inbox::kSerial, {SerialPort::hsu_al_ser_base_forward_rx_to_app});
    set_delivery(Inbox::kAcm,
                 {SerialPort::hsu_al_ser_base_forward_rx_to_app, SerialPort::is_taken});
}

cdc_client* hsu_al_ser_acm_initialise(std::uint32_t index, cdc_function* function,
                                      cdc_attributes* attributes) {
    HSU_ASSERT(index < modem_ports.size());
    *attributes = {.flags = 15,
                   .requests = 1,
                   .subclass = static_cast<std::uint8_t>(index == 0 ? 255 : 254),
                   .protocol = 255,
                   .poll_ms = 50,
                   .read_size = kSerialItemSize,
                   .write_size = kGatherSize};
    modem_ports[index].initialise(function);
    return &modem_ports[index];
}

cdc_client* hsu_al_ser_obex_initialise(std::uint32_t index, cdc_function* function,
                                       cdc_attributes* attributes) {
    constexpr std::uint32_t kFlags = 31, kHasBamEndpoints = 0x400;
    HSU_ASSERT(index < serial_class_ports.size());
    const bool is_trace = index == hsu_conf_sel_get_iface_slot(DBGSS);
    *attributes = {.flags = is_trace ? kFlags | kHasBamEndpoints : kFlags,
                   .requests = 1,
                   .subclass = 255,
                   .protocol = 255,
                   .poll_ms = 0,
                   .read_size = kSerialItemSize,
                   .write_size = kGatherSize};
    serial_class_ports[index].initialise(function, is_trace);
    return &serial_class_ports[index];
}
