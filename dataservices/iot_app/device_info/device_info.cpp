// Handles, callbacks and the delivery of changes. What the ids stand for is in values.cpp.
#include "dataservices/iot_app/device_info/device_info.h"

#include <algorithm>
#include <array>

#include "core/debugtools/sys_m/sys_m.h"
#include "core/kernel/module/module.h"
#include "core/memory/heap.h"
#include "dataservices/iot_app/log/log.h"
#include "dataservices/iot_app/pcx/clients.h"
#include "dataservices/netservice/port/hooks.h"
#include "dataservices/netservice/port/port.h"
#include "dataservices/netservice/regions/regions.h"

// The same source name is used in values.cpp, so the log lines of both belong to one source.
IOTAPP_LOG_SOURCE("dxi_device_info");

namespace {

// A slot with a handle but no callback is open and silent. Freeing a slot clears both fields, so a
// new owner never inherits a callback.
struct Slot {
    device_info_handle handle;  // 0: free
    device_info_callback2 callback;
};

// The lock guards the handles. The modem is never asked, and no client of it ended, while it is
// held: the thread of the modem's indications takes it too.
struct {
    std::array<Slot, 25> slots;  // modules get 20
    // Filled from the front and never cleared, so the first null entry ends the used part.
    std::array<device_info_callback, 5> functions;
    // Counts only device_info_clients_init; open handles are not in it, although they use the same
    // clients.
    unsigned firmware_users;
} g;

// One thread may take this twice: dxi_Device_Info_Set_Callback2 holds it while is_open takes it
// again. The lock must therefore stay recursive.
struct TableLock : net::Locked {
    TableLock() : Locked(net::kDeviceInfoLock) {}
};

// Searching for 0 gives the first free slot, which is how take_slot gets one. Whoever looks for an
// open handle has to rule out 0 first, as is_open and free_slot do.
Slot* find(device_info_handle handle) {
    const auto slot = std::ranges::find(g.slots, handle, &Slot::handle);
    return slot == g.slots.end() ? nullptr : &*slot;
}

bool is_open(device_info_handle handle) {
    TableLock lock;
    return handle != 0 && find(handle) != nullptr;
}

// Uses the handle itself as the condition, so a slot counts when its handle is not 0. Get2 and Set
// use this to tell "nobody has opened anything" from "this handle is wrong".
bool any_open() {
    TableLock lock;
    return std::ranges::any_of(g.slots, &Slot::handle);
}

// Decides only whether a registration takes effect. Delivery does not ask it, so a listener
// registered for one of these ids is also told about the others.
bool notifies(std::uint8_t id) {
    constexpr std::uint8_t kIds[] = {
        kInfoSignalStrength,
        kInfoMcc,
        kInfoMnc,
        kInfoCellId,
        kInfoNetwork,
        kInfoRoaming,
        kInfoNetworkBearer,
        kInfoSignalQuality,
        kInfoFirstDataService,
        kInfoSecondDataService,
        kInfoThirdDataService,
        kInfoLteMode,
    };
    return std::ranges::count(kIds, id) != 0;
}

// Every handle is one user of the clients.
void open_clients() {
    // Both listeners are set before the first client opens, so an indication that arrives during
    // the opening already finds them. Setting them again for a later user stores the same
    // functions.
    iotapp_pcx_listeners.notify = [](const device_info_record& changed) {
        device_info_notify_record(&changed);
        device_info_notify_apps_record(&changed);
    };
    // This notice carries only a truth value; the two calls wrap it into a kInfoNetwork record.
    // Functions are told before handles.
    iotapp_pcx_listeners.notify_network = [](bool has_service) {
        device_info_notify_value(has_service);
        device_info_notify_apps_value(has_service);
    };
    // Each init needs its counterpart in close_clients. A client added to one list only would lose
    // the balance between users and releases.
    iotapp_pcx_nas_init();
    iotapp_pcx_dms_init();
    iotapp_pcx_uim_init();
    iotapp_pcx_wds_init();
    iotapp_pcx_dsd_init();
}

void close_clients() {
    iotapp_pcx_nas_release();
    iotapp_pcx_dms_release();
    iotapp_pcx_uim_release();
    iotapp_pcx_wds_release();
    iotapp_pcx_dsd_release();
}

int take_slot(device_info_handle* out) {
    // Without the lock: random numbers may have to wait for the secure world.
    const device_info_handle handle = net::draw_handle(is_open);
    // The handle was drawn before the lock was taken, so another thread may have stored the same
    // number since; it is looked up once more below.
    TableLock lock;
    Slot* slot = find(0);
    // A full table is reported before the drawn handle is judged, so the caller gets
    // kInfoNoFreeHandle and not the general failure.
    if (slot == nullptr) return kInfoNoFreeHandle;
    if (handle == 0 || find(handle) != nullptr) return kInfoFailed;
    *slot = {handle, nullptr};
    *out = handle;
    return kInfoOk;
}

// True for exactly one caller per open handle. A second release of the same number finds nothing,
// and so the clients are closed once for each time they were opened.
bool free_slot(device_info_handle handle) {
    TableLock lock;
    Slot* slot = handle != 0 ? find(handle) : nullptr;
    if (slot != nullptr) *slot = {};
    return slot != nullptr;
}

// The caller owns the copy and must test it: it is null when the heap is full, which is logged
// here.
heap::Ptr<device_info_record> copy_of(const device_info_record& record) {
    heap::Ptr<device_info_record> copy(
        static_cast<device_info_record*>(heap::malloc(sizeof record)));
    if (copy != nullptr) {
        *copy = record;
    } else {
        IOTAPP_LOG(ERROR, "DXI_LWM2M_LOG : kernel space memory allocation failure \n");
    }
    return copy;
}

// The call is only queued, so the record must be the module's own.
void tell_module(const Slot& slot, std::uint32_t module, const device_info_record& record) {
    // Held to the end, so the handle cannot be released between the check and the queueing of the
    // call.
    TableLock lock;
    if (find(slot.handle) == nullptr) return;
    // The pool is found by handle, kind and module together. A handle for which the module offered
    // no region finds none, and its change is logged and dropped while other handles are still
    // served.
    const auto region = net_utils_find_shm_region(slot.handle, net::kRegionDeviceInfo, module);
    void* copy = nullptr;
    // A missing region is treated like a region without a pool, so both end in the same message.
    switch (region ? net::region_allocate(*region, sizeof record, &copy, &record)
                   : net::kRegionNoPool) {
        case net::kRegionOk:
            return slot.callback(slot.handle, static_cast<device_info_record*>(copy));
        case net::kRegionNoPool:
            return IOTAPP_LOG(ERROR, "DXI_DEVICE_INFO : User space pool pointer is invalid \n");
        case net::kRegionNoMemory:
            return IOTAPP_LOG(ERROR, "DXI_DEVICE_INFO : User space memory allocation failure \n");
    }
}

// Unlike a module's, this callback runs at once in the current thread, and its copy is freed when
// it returns. If the copy cannot be made, only this listener misses the change.
void tell_firmware(const Slot& slot, const device_info_record& record) {
    const auto copy = copy_of(record);
    if (copy != nullptr && find(slot.handle) != nullptr) slot.callback(slot.handle, copy.get());
}

device_info_record network_record(bool value) {
    // Starts as all zeros because the whole record is passed on, not just the three fields set
    // here.
    device_info_record record{};
    record.id = kInfoNetwork;
    record.type = kInfoBoolean;
    record.boolean = value;
    return record;
}

}  // namespace

int dxi_Device_Info_Init2(device_info_handle* out) {
    if (out == nullptr) return kInfoBadParameter;
    // The slot comes first: when none is free, the clients stay unopened and there is nothing to
    // undo. They are opened after take_slot has given the lock back.
    const int result = take_slot(out);
    if (result == kInfoOk) open_clients();
    return result;
}

int dxi_Device_Info_Get2(device_info_handle handle, std::uint8_t id, device_info_record* record) {
    // The order of the checks decides the answer. With no handle open at all, even a null record
    // gives kInfoNotInitialised; a wrong handle gives kInfoBadHandle only while some other one is
    // open.
    if (!any_open()) {
        IOTAPP_LOG(ERROR, "dxi_Device_Info_Get2 : Not initialized \n");
        return kInfoNotInitialised;
    }
    if (record == nullptr) {
        IOTAPP_LOG(ERROR, "dxi_Device_Info_Get2 : Invalid param \n");
        return kInfoBadParameter;
    }
    if (!is_open(handle)) {
        IOTAPP_LOG(ERROR, "dxi_Device_Info_Get2 : Invalid device info hndl\n");
        return kInfoBadHandle;
    }
    return device_info_read(id, record);
}

int dxi_Device_Info_Set(device_info_handle handle, std::uint8_t id, std::uint32_t count,
                        const std::uint32_t* values) {
    if (!any_open()) {
        IOTAPP_LOG(ERROR, "dxi_Device_Info_Set : Not initialized \n");
        return kInfoNotInitialised;
    }
    // Null values are not refused here but in device_info_write, which answers kInfoFailed.
    return is_open(handle) ? device_info_write(id, count, values) : kInfoBadHandle;
}

int dxi_Device_Info_Set_Callback2(device_info_handle handle, std::uint8_t id,
                                  device_info_callback2 callback) {
    if (callback == nullptr) {
        IOTAPP_LOG(ERROR, "dxi_Device_Info_Set_Callback2 : Invalid param \n");
        return kInfoBadParameter;
    }
    // One lock spans the check and the store, so find cannot return null below.
    TableLock lock;
    if (!is_open(handle)) return kInfoBadHandle;
    // An id outside the list leaves the former callback in place and still answers kInfoOk.
    // Otherwise the new callback replaces the old one, whatever id that was set for.
    if (notifies(id)) find(handle)->callback = callback;
    return kInfoOk;
}

int dxi_Device_Info_Release2(device_info_handle handle) {
    // The slot is cleared before the clients are closed, so the table no longer offers this
    // callback while they shut down.
    if (!free_slot(handle)) {
        IOTAPP_LOG(ERROR, "dxi_Device_Info_Release2 : Invalid hndl \n");
        return kInfoBadHandle;
    }
    close_clients();
    return kInfoOk;
}

int dxi_Device_Info_Reset(device_info_handle handle) {
    if (!is_open(handle)) return kInfoBadHandle;
    device_info_reset();
    return kInfoOk;
}

void device_info_clients_init() {
    // Opened before the count rises, so dxi_Device_Info_Get refuses until the clients have been
    // started.
    open_clients();
    ++g.firmware_users;
}

void device_info_clients_release() {
    // A release too many is ignored. Passing it on would take away a use of the clients that
    // belongs to an open handle.
    if (g.firmware_users == 0) return;
    --g.firmware_users;
    close_clients();
}

int dxi_Device_Info_Get(std::uint8_t id, device_info_record* record) {
    // Only firmware_users counts here: an open handle does not make this call work. Each refusal
    // made here is kInfoFailed, without the finer codes of Get2.
    return g.firmware_users != 0 && record != nullptr ? device_info_read(id, record) : kInfoFailed;
}

int dxi_Device_Info_Set_Callback(std::uint8_t id, device_info_callback callback) {
    // The id is judged before the callback, so an id that is never told answers kInfoOk even with
    // a null callback.
    if (!notifies(id)) return kInfoOk;
    if (callback == nullptr) return kInfoFailed;
    // Stops at the same function or at the first empty place. As places fill from the front, a
    // function registered twice is found before any empty one and keeps a single place: a, a, b,
    // c, d, e fill five places, and a sixth function is refused.
    const auto place = std::ranges::find_if(g.functions, [=](device_info_callback each) {
        return each == callback || each == nullptr;
    });
    if (place == g.functions.end()) return kInfoFailed;
    *place = callback;
    return kInfoOk;
}

void device_info_reset() { sys_m_request_reset(); }

void device_info_notify_record(const device_info_record* record) {
    for (const device_info_callback function : g.functions) {
        if (function == nullptr) continue;
        // Each function gets a copy of its own, freed after its call. A failed allocation skips
        // this function and goes on with the next.
        if (const auto copy = copy_of(*record)) function(copy.get());
    }
}

void device_info_notify_apps_record(const device_info_record* record) {
    // The slot is copied because a callback may release its own handle, which clears the entry in
    // the table during this loop.
    for (const Slot slot : g.slots) {
        if (slot.callback == nullptr) continue;
        // The address of the callback tells who owns it. Code inside a module must be reached
        // through the module's queue and memory; anything else is called directly.
        if (const auto module =
                kron_module_of_callable(reinterpret_cast<std::uint32_t>(slot.callback))) {
            tell_module(slot, module, *record);
        } else {
            tell_firmware(slot, *record);
        }
    }
}

void device_info_notify_value(bool value) {
    // A local record is enough, since listeners are given copies and not this one.
    const device_info_record record = network_record(value);
    device_info_notify_record(&record);
}

void device_info_notify_apps_value(bool value) {
    const device_info_record record = network_record(value);
    device_info_notify_apps_record(&record);
}
