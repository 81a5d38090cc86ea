/*
 * Moves serial ports between services, in steps that the services complete by rdm_notify. begin
 * reserves the device and the services concerned, advance asks the owner to close or the next
 * service to open, and a notice leads from the close to the open and then to finish, which records
 * the owner and stores a changed map. A device's mapping, owner and next service are kept apart,
 * so a mapped port may still be closed. rdm_persistence fills in the mappings that rdm_opens then
 * opens; services register their functions before that or ask later by rdm_reopen.
 */
#include "core/buses/rdm/rdm.h"

#include <algorithm>
#include <array>
#include <cstring>

#include "core/buses/rdm/map_file.h"
#include "core/storage/efs/efs.h"
#include "platform/kernel/kernel.h"
#include "platform/log/log.h"

namespace {

// One past the last service, so it must be ruled out before it indexes services.
constexpr std::uint32_t kNobody = kRdmServices;

enum Status { kDone = 0, kBusy = 1, kFailed = 2 };

struct Device {
    std::uint32_t id = 0;  // 0: free
    char name[sizeof rdm_device_type::name] = {};
    sio_port_id port = 0;
    bool fixed = false;              // one of the board's, whose mapping is stored
    std::uint32_t mapped = kNobody;  // as the stored map has it
    std::uint32_t owner = kNobody;   // has the port open
    std::uint32_t next = kNobody;    // is to get it
    bool waiting = false;            // for its service at start-up
    rdm_assign_callback callback = nullptr;
};

// The 18 places left have id 0 and are free. There may be no more than 32 in all, for usable has a
// bit for each.
std::array<Device, 24> devices = {{
    {kRdmUart1, "UART 1", kSioUart1, true},
    {kRdmUart2, "UART 2", kSioUart2, true},
    {kRdmUsbDiag, "USB diag", kSioUsbDiag, true},
    {kRdmUsbModem1, "USB modem 1", kSioUsbModem1, true},
    {kRdmUsbModem2, "USB modem 2", kSioUsbModem2, true},
    {kRdmUsbControl, "USB control", kSioUsbControl, true},
}};

struct Service {
    rdm_port_func open = nullptr;
    rdm_port_func close = nullptr;
    std::uint32_t data = 0;
    std::uint32_t usable = 0;  // a bit for each place in `devices`
    Device* busy = nullptr;    // on its way to this service or away from it
};
std::array<Service, kRdmServices> services;

constexpr rdm::Mapping kFirstMap[] = {{kRdmDiag, kRdmUsbDiag}, {kRdmRmnet, kRdmUsbControl}};

// The diagnostics take any byte port and declare none.
constexpr std::uint32_t kDiagDevices[] = {kRdmUart1, kRdmUart2, kRdmUsbDiag};

Device* find(std::uint32_t id) {
    const auto found = std::ranges::find(devices, id, &Device::id);
    return id == 0 || found == devices.end() ? nullptr : &*found;
}

std::uint32_t bit_of(const Device& device) { return 1U << (&device - devices.data()); }

bool can_use(std::uint32_t service, const Device& device) {
    if (service == kRdmDiag && std::ranges::find(kDiagDevices, device.id) != std::end(kDiagDevices))
        return true;
    return (services[service].usable & bit_of(device)) != 0;
}

void store_map() {
    std::array<rdm::Mapping, devices.size()> map;
    std::size_t count = 0;
    for (const Device& device : devices) {
        // Devices registered later are not fixed, so their mapping lasts only until a restart.
        if (device.fixed && device.mapped != kNobody) map[count++] = {device.mapped, device.id};
    }
    rdm::map_write(std::span(map).first(count));
}

void finish(Device& device, int status) {
    // Copied before next is cleared and the callback runs, which may itself assign this device
    // again.
    const std::uint32_t service = device.next;
    const rdm_assign_callback callback = device.callback;
    device.next = kNobody;
    services[service].busy = nullptr;
    if (status == kDone) {
        device.owner = service;
        // Opening a port as the map already has it writes no file. A failure leaves the mapping
        // alone.
        if (device.mapped != service) {
            device.mapped = service;
            if (device.fixed) store_map();
        }
    }
    if (callback != nullptr) callback(status, service, device.id);
}

// Asks the present owner to close, then the next one to open.
void advance(Device& device) {
    if (device.owner != kNobody) {
        const Service& owner = services[device.owner];
        if (owner.close != nullptr) return owner.close(device.port, owner.data);
        // Without a close function the owner loses the port at once.
        services[device.owner].busy = nullptr;
        device.owner = kNobody;
    }
    const Service& next = services[device.next];
    next.open(device.port, next.data);
}

// False when one of those concerned is still at something else.
bool begin(Device& device, std::uint32_t service, rdm_assign_callback callback) {
    {
        const kernel::InterruptLock lock;
        Service* owner = device.owner != kNobody ? &services[device.owner] : nullptr;
        // busy is a single pointer, so a service can take part in one move at a time.
        if (device.next != kNobody || services[service].busy != nullptr) return false;
        if (owner != nullptr && owner->busy != nullptr) return false;
        device.next = service;
        device.callback = callback;
        services[service].busy = &device;
        if (owner != nullptr) owner->busy = &device;
    }
    // Outside the lock and after the reservation, because a service may call rdm_notify from
    // within its open or close.
    advance(device);
    return true;
}

// A service opens one device after the other.
void open_waiting() {
    for (Device& device : devices) {
        if (!device.waiting) continue;
        // Cleared first: a notice from within begin calls open_waiting again, which must not find
        // this device still waiting. A busy service puts the mark back, and a later notice
        // retries.
        device.waiting = false;
        if (device.owner == kNobody && !begin(device, device.mapped, nullptr)) {
            device.waiting = true;
        }
    }
}

void take_mapping(const rdm::Mapping& line) {
    Device* device = find(line.device);
    if (device == nullptr || !device->fixed || line.service >= kRdmServices) {
        log_line("rdm: no device %u for service %u", unsigned(line.device), unsigned(line.service));
        return;
    }
    device->mapped = line.service;
}

// Virtual port n must lie on bridge n, which may be needed otherwise: the USB modem ports take
// bridges 1 and 2, the first UART bridge 0 and, for its multiplexer, the channels of 2 to 4.
bool is_left_to_virtual_port(std::uint32_t bridge) {
    const auto is_bridged = [](rdm_device id) { return find(id)->mapped == kRdmBridge; };
    const std::uint32_t usb_ports = is_bridged(kRdmUsbModem1) + is_bridged(kRdmUsbModem2);
    // With one modem port bridged only bridge 1 is taken, with both 1 and 2.
    if (bridge >= 1 && bridge <= usb_ports) return false;
    return bridge == 1 || !is_bridged(kRdmUart1);
}

}  // namespace

int rdm_register_device(const rdm_device_type* device) {
    if (device == nullptr || device->id == 0) return 0;
    // Makes the search for the id and the claim of a free place one step.
    const kernel::InterruptLock lock;
    if (find(device->id) != nullptr) return 0;
    const auto free = std::ranges::find(devices, 0U, &Device::id);
    if (free == devices.end()) return 0;
    free->id = device->id;
    // Copies 15 bytes; the last one keeps its initial zero and ends the name.
    std::memcpy(free->name, device->name, sizeof free->name - 1);
    free->port = static_cast<sio_port_id>(device->attributes);
    return 1;
}

int rdm_register_func_ext(std::uint32_t service, rdm_port_func open, rdm_port_func close,
                          std::uint32_t data) {
    if (service >= kRdmServices) return 0;
    services[service].open = open;
    services[service].close = close;
    services[service].data = data;
    return 1;
}

int rdm_register_open_func(std::uint32_t service, rdm_port_func open) {
    if (service >= kRdmServices) return 0;
    services[service].open = open;
    return 1;
}

int rdm_register_close_func(std::uint32_t service, rdm_port_func close) {
    if (service >= kRdmServices) return 0;
    services[service].close = close;
    return 1;
}

// The device must be registered first, as the bit comes from its place.
int rdm_set_compatible(std::uint32_t service, std::uint32_t id) {
    const Device* device = find(id);
    if (service >= kRdmServices || device == nullptr) return 0;
    services[service].usable |= bit_of(*device);
    return 1;
}

int rdm_assign_port_ext(std::uint32_t service, std::uint32_t id, rdm_assign_callback callback) {
    Device* device = find(id);
    if (service >= kRdmServices || device == nullptr) return 0;
    if (services[service].open == nullptr || !can_use(service, *device)) return 0;

    // A device on its way to another service does not count as held; begin then refuses it and the
    // caller hears kBusy.
    const bool has_it = device->owner == service && device->next == kNobody;
    if (!has_it && begin(*device, service, callback)) return 1;
    if (callback != nullptr) callback(has_it ? kDone : kBusy, service, id);
    return 1;
}

void rdm_notify(std::uint32_t service, int result) {
    if (service >= kRdmServices || services[service].busy == nullptr) return;
    Device& device = *services[service].busy;
    // The owner answers a close, and the service to come answers an open. Moving device 3 from
    // service 0 to 5: rdm_notify(0, 0) frees the port and asks 5 to open, rdm_notify(5, 0) ends in
    // finish.
    if (device.owner == service) {
        services[service].busy = nullptr;
        if (result == 0) {
            device.owner = kNobody;
            advance(device);
        } else {
            // The close failed: the owner keeps the port and the next service is released.
            finish(device, kFailed);
        }
    } else if (device.owner == kNobody) {
        finish(device, result == 0 ? kDone : kFailed);
    }
    // The service may be free now for the next device mapped to it.
    open_waiting();
}

void rdm_reopen(std::uint32_t service) {
    if (service >= kRdmServices || services[service].open == nullptr) return;
    for (Device& device : devices) {
        if (device.mapped == service && device.owner == kNobody && device.next == kNobody) {
            device.waiting = can_use(service, device);
        }
    }
    open_waiting();
}

std::uint8_t rdm_get_portcfg() {
    std::uint8_t value;
    return efs_get("/nv/item_files/brant/portcfg", &value, sizeof value) == sizeof value ? value
                                                                                         : 255;
}

void rdm_persistence() {
    // The first map applies only when there is no file, and is stored so that the next start can
    // read it.
    if (rdm::map_read(take_mapping)) return;
    for (const rdm::Mapping& line : kFirstMap) take_mapping(line);
    store_map();
}

void rdm_opens() {
    for (Device& device : devices) {
        if (device.mapped == kNobody) continue;
        device.waiting = services[device.mapped].open != nullptr && can_use(device.mapped, device);
        if (!device.waiting) {
            log_line("rdm: %s stays closed, service %u does not take it", device.name,
                     unsigned(device.mapped));
        }
    }
    open_waiting();

    // No device stands for these ports and no notice follows.
    const Service& bridge = services[kRdmBridge];
    // Without an open function for the bridge the loop does not run at all.
    for (std::uint32_t i = 0; bridge.open != nullptr && i < std::size(kSioModemAt); ++i) {
        if (is_left_to_virtual_port(i)) bridge.open(kSioVirtual + i, bridge.data);
    }
}
