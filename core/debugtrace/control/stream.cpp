// The trace port of USB. The sink runs while the port's DTR is high. Through the pipe the hardware
// moves the trace; in streaming a timer hands the port items that point into the RAM buffer, and
// the controller gets that room back when they are freed.
#include <algorithm>
#include <array>
#include <utility>

#include "core/buses/sio/sio.h"
#include "core/debugtrace/control/devices.h"
#include "core/services/timer/timer.h"
#include "core/services/timetick/units.h"
#include "core/wiredconnectivity/hsusb/bam/bam.h"

namespace {

using dbgss::devices;

constexpr std::uint32_t kDrainPeriodUs = 1'000'000;
constexpr std::uint32_t kThreshold = 1'024'000;
constexpr std::uint32_t kItems = 16;
constexpr std::uint32_t kItemSize = 512;  // for what the host sends, which is dropped
constexpr std::uint32_t kPoolId = 0x44424753;

enum Form : std::uint8_t { kBuffered = kDbgssSinkUsb, kStreaming = kDbgssSinkUsbStreaming };

// Between the control's callers, the port's task and the timer's. The port calls `follow_dtr` with
// a lock of its own, so nobody who holds this one calls the port.
StaticMutex mutex;
std::int16_t stream = SIO_NO_STREAM_ID;
Form form;
std::uint32_t read_offset = 0;
std::uint32_t items_sent = 0, allocation_failures = 0;

timer_type drain_timer;
dsm_pool_mgmt_type pool;
alignas(64) std::array<std::uint8_t, kItems*(kItemSize + 68) + 12> pool_area;
q_type sent_packets;
dsm_watermark_type sent;

// An item has forgotten its length when it comes back.
struct Lent {
    const dsm_item_type* item;
    std::uint32_t length;
};
std::array<Lent, kItems> lent;

// The buffer's next bytes; null when no item is free.
dsm_item_type* lend(std::uint32_t length) {
    dsm_item_type* item = dsm_new_buffer(&pool);
    if (item == nullptr) {
        ++allocation_failures;
        return nullptr;
    }
    const auto buffer = dbgss::ram_buffer();
    *std::ranges::find(lent, nullptr, &Lent::item) = {item, length};
    item->app_ptr = &buffer[read_offset];
    item->app_field = length;
    read_offset = (read_offset + length) % buffer.size();
    ++items_sent;
    return item;
}

void drain(std::uint32_t) {
    dsm_item_type *to_the_end = nullptr, *rest = nullptr;
    std::int16_t to;
    {
        const Lock lock(mutex);
        to = stream;
        if (to == SIO_NO_STREAM_ID || form != kStreaming) return;
        std::uint32_t written = read_offset;
        dal_call(devices.tmc, &TmcInterface::get_write_offset, &written);
        if (written < read_offset) {
            to_the_end = lend(dbgss::ram_buffer().size() - read_offset);
            if (to_the_end == nullptr) return;
        }
        if (written > read_offset) rest = lend(written - read_offset);
    }
    sio_transmit(to, to_the_end);
    sio_transmit(to, rest);
}

void transmit_done(void*, dsm_item_type* item) {
    const auto found = std::ranges::find(lent, item, &Lent::item);
    if (found == lent.end()) return;
    dal_call(devices.tmc, &TmcInterface::release, std::exchange(*found, {}).length);
}

void run_sink(bool on) {
    if (!on) timer_clr(&drain_timer, units::kMicroseconds);
    dal_call(devices.tmc, &TmcInterface::enable, on);
    if (on && form == kStreaming) {
        timer_try_set_64(&drain_timer, kDrainPeriodUs, kDrainPeriodUs, units::kMicroseconds);
    }
}

void follow_dtr(void*) {
    const std::int16_t asked = stream;
    std::uint8_t high = 0;
    sio_ioctl(asked, kSioDtrGet, &high);
    const Lock lock(mutex);
    if (asked != SIO_NO_STREAM_ID && asked == stream) run_sink(high != 0);
}

int connect_pipe(const bam_pipe_config* config, std::uint32_t* pipe_index) {
    bam_pipe_handle pipe;
    const int result = hsu_al_bam_peer_init();
    return result != 0 ? result : hsu_al_bam_peer_pipe_connect(config, &pipe, pipe_index);
}

void prepare() {
    static bool is_prepared = false;
    if (std::exchange(is_prepared, true)) return;
    dsm_init_pool(&pool, pool_area.data(), pool_area.size(), kItemSize, 0, kPoolId);
    dsm_pool_set_free_cb(&pool, transmit_done, nullptr);
    dsm_queue_init(&sent, UINT32_MAX, &sent_packets);
    hsu_al_bam_register_trace_connect(connect_pipe);
    timer_def_osal(&drain_timer, nullptr, kTimerNotifyFunc1, drain, 0);  // deferrable
}

// Streaming never fills the buffer whole: a full one would look empty.
void set_up_controller(Form wanted) {
    const auto buffer = dbgss::ram_buffer();
    const std::uint32_t threshold = kThreshold < buffer.size() ? kThreshold : kThreshold / 2;
    dal_call(devices.tmc, &TmcInterface::set_parameter, kTmcThreshold, threshold);
    dal_call(devices.tmc, &TmcInterface::set_mode, wanted);
    dal_call(devices.tmc, &TmcInterface::set_buffer, buffer);
}

bool dbgss_sio_open(sio_port_id port, Form wanted) {
    prepare();
    sio_open_param parameters{.rx_pool = &pool, .bam_mode = wanted == kBuffered};
    sio_open_type record{.stream_mode = wanted == kBuffered ? 4u : 0u,
                         .tx_queue = &sent,
                         .port_id = port,
                         .open_param = &parameters};
    const std::int16_t opened = sio_open(&record);
    if (opened == SIO_NO_STREAM_ID) return false;
    {
        const Lock lock(mutex);
        set_up_controller(wanted);
        stream = opened;
        form = wanted;
        read_offset = 0;
        lent = {};
    }
    sio_line_callback callback{follow_dtr, nullptr};
    sio_ioctl(opened, kSioDtrNotify, &callback);  // calls it at once when DTR is high
    return true;
}

void dbgss_sio_close() {
    std::int16_t closing;
    {
        const Lock lock(mutex);
        run_sink(false);
        closing = std::exchange(stream, SIO_NO_STREAM_ID);
    }
    sio_ioctl(closing, kSioDtrQuietExt, nullptr);
    sio_close(closing, nullptr);  // waits: the next sink reuses the RAM buffer
    dsm_empty_queue(&sent);
}

}  // namespace

bool dbgss::open_usb_pipe() { return dbgss_sio_open(kHsuTracePort, kBuffered); }
bool dbgss::open_usb_stream() { return dbgss_sio_open(kHsuTracePort, kStreaming); }
void dbgss::close_usb() { dbgss_sio_close(); }
