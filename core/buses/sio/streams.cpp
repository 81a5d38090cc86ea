/*
 * Routes calls on a stream or port to the driver that serves the port. Registration copies a
 * driver into `drivers`; opening finds it by port, takes a place in `streams` and asks the driver,
 * and later calls look the stream up by id and go on to the data or control function. A missing
 * function or an unknown id never blocks the caller: packets are freed, done callbacks run at once
 * and ioctls return -1. Received data goes the other way, through `sio_deliver`, with
 * `sio_receive_room` telling how much fits.
 */
#include <array>

#include "core/buses/sio/sio.h"
#include "platform/kernel/kernel.h"

namespace {

struct Driver {
    sio_driver_ops ops;

    // The first test keeps the difference from going below zero. With two ports from 0x0A01 on,
    // 0x0A02 gives 1 and is served, 0x0A03 gives 2 and is not.
    bool serves(sio_port_id port) const {
        return port >= ops.port_id && port - ops.port_id < ops.port_count;
    }
};

std::array<Driver, 64> drivers;  // registered ones first, for good
std::size_t driver_count = 0;

struct Stream {
    std::int16_t id = 0;  // 0: free
    // Outlives the close, so the next stream in this place gets a different id.
    std::uint16_t uses = 0;
    bool control = false;
    sio_port_id port = 0;
    // Points into `drivers`, whose entries are never moved or removed.
    const sio_driver_ops* ops = nullptr;
};

// A stream id names a place in the table and how often it was used, so that one which was closed is
// not taken for the next stream in its place.
constexpr unsigned kIndexBits = 6;
// 9 bits remain for the uses, so they stay below 512. The largest id is 511 << 6 | 63 = 32767,
// which just fits a positive `std::int16_t`.
constexpr unsigned kUseLimit = 1U << (15 - kIndexBits);
std::array<Stream, 1U << kIndexBits> streams;

const sio_driver_ops* driver_of(sio_port_id port) {
    for (std::size_t i = 0; i < driver_count; ++i) {
        if (drivers[i].serves(port)) return &drivers[i].ops;
    }
    return nullptr;
}

Stream* find(std::int16_t id) {
    // Without this, 0 would match a free place, whose id is 0 as well.
    if (id <= 0) return nullptr;
    Stream& stream = streams[id % streams.size()];
    return stream.id == id ? &stream : nullptr;
}

Stream* take_place(sio_port_id port, const sio_driver_ops* ops, bool control) {
    // Keeps two openers from finding the same place free.
    const kernel::InterruptLock lock;
    for (std::size_t i = 0; i < streams.size(); ++i) {
        Stream& stream = streams[i];
        if (stream.id != 0) continue;
        // Starts over at 1, not 0, as use 0 of place 0 would give the id that means free.
        stream.uses = stream.uses + 1U < kUseLimit ? stream.uses + 1U : 1U;
        stream.port = port;
        stream.ops = ops;
        stream.control = control;
        // The third use of place 3 gives 3 << 6 | 3 = 195, and 195 % 64 leads `find` back to place
        // 3.
        stream.id = static_cast<std::int16_t>(stream.uses << kIndexBits | i);
        return &stream;
    }
    return nullptr;
}

std::int16_t open(sio_open_type* record, bool control) {
    if (record == nullptr) return SIO_NO_STREAM_ID;
    record->stream_id = SIO_NO_STREAM_ID;
    const sio_driver_ops* ops = driver_of(record->port_id);
    if (ops == nullptr) return SIO_NO_STREAM_ID;
    const auto driver_open = control ? ops->control_open : ops->open;
    if (driver_open == nullptr) return SIO_NO_STREAM_ID;
    Stream* stream = take_place(record->port_id, ops, control);
    if (stream == nullptr) return SIO_NO_STREAM_ID;

    // The driver may call back before it returns: the id is valid from here on.
    const std::int16_t id = stream->id;
    record->stream_id = id;
    if (driver_open(record) == 0) return id;
    stream->id = 0;
    record->stream_id = SIO_NO_STREAM_ID;
    return SIO_NO_STREAM_ID;
}

}  // namespace

std::int16_t sio_open(sio_open_type* record) { return open(record, false); }

std::int16_t sio_control_open(sio_open_type* record) { return open(record, true); }

void sio_close(std::int16_t id, sio_done_callback done) {
    Stream* stream = find(id);
    if (stream != nullptr) {
        // The place is freed before the driver is called, so a new open may reuse it during the
        // close; the copy keeps the port and functions of the old stream. Once called, the
        // driver's close is the one to run `done`.
        const Stream closed = *stream;
        stream->id = 0;
        const auto close = closed.control ? closed.ops->control_close : closed.ops->close;
        if (close != nullptr) return close(closed.port, done);
    }
    if (done != nullptr) done();
}

int sio_ioctl(std::int16_t id, std::uint32_t command, void* parameter) {
    const Stream* stream = find(id);
    if (stream == nullptr) return -1;
    const auto ioctl = stream->control ? stream->ops->control_ioctl : stream->ops->ioctl;
    return ioctl == nullptr ? -1 : ioctl(stream->port, command, parameter);
}

int sio_port_ioctl(sio_port_id port, std::uint32_t command, void* parameter) {
    const sio_driver_ops* ops = driver_of(port);
    return ops == nullptr || ops->ioctl == nullptr ? -1 : ops->ioctl(port, command, parameter);
}

// Takes the packet over in each case: it goes to the driver or is freed here, so the caller must
// not touch it again.
void sio_transmit(std::int16_t id, dsm_item_type* packet) {
    if (packet == nullptr) return;
    const Stream* stream = find(id);
    if (stream != nullptr) {
        const auto send = stream->control ? stream->ops->control_transmit : stream->ops->transmit;
        if (send != nullptr) return send(stream->port, packet);
    }
    dsm_free_packet(&packet);
}

void sio_flush_tx(std::int16_t id, sio_done_callback done) {
    const Stream* stream = find(id);
    // Control streams have no flush of their own and use the same function.
    if (stream != nullptr && stream->ops->flush_tx != nullptr) {
        return stream->ops->flush_tx(stream->port, done);
    }
    if (done != nullptr) done();
}

int sio_register_driver(const sio_driver_ops* driver) {
    if (driver == nullptr || driver->port_count == 0) return 0;
    const kernel::InterruptLock lock;
    if (driver_count == drivers.size()) return 0;
    const Driver added{*driver};
    for (std::size_t i = 0; i < driver_count; ++i) {
        // Two ranges overlap exactly when one contains the first port of the other, so both
        // directions are tested.
        if (drivers[i].serves(driver->port_id) || added.serves(drivers[i].ops.port_id)) return 0;
    }
    drivers[driver_count++] = added;
    return 1;
}

void sio_deliver(const sio_open_type& record, dsm_item_type* packet) {
    // The function wins when a record has both a function and a queue.
    if (record.rx_func != nullptr) return record.rx_func(packet);
    if (record.rx_queue != nullptr) return dsm_enqueue(record.rx_queue, &packet);
    dsm_free_packet(&packet);
}

std::uint32_t sio_receive_room(const sio_open_type& record) {
    if (record.rx_func != nullptr || record.rx_queue == nullptr) return UINT32_MAX;
    const std::uint32_t limit = record.rx_queue->do_not_exceed;
    const std::uint32_t waiting = dsm_queue_cnt(record.rx_queue);
    // With a limit of 8192 and 8000 bytes waiting, 192 fit. A queue above its limit yields 0,
    // where the bare unsigned difference would wrap to a huge number.
    return waiting < limit ? limit - waiting : 0;
}
