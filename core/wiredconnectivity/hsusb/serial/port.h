// The transfer engine: one serial function between its user and the device core. Everything but
// `deliver` runs under the giant lock.
//
// One read is outstanding while the user takes data and the pool has room for it. A chain to send
// waits in the user's transmit queue, then perhaps as the held-back chain, then as a pending write.
#pragma once

#include <array>
#include <optional>

#include "core/buses/sio/sio.h"
#include "core/wiredconnectivity/hsusb/config/config.h"
#include "core/wiredconnectivity/hsusb/os/task.h"
#include "core/wiredconnectivity/hsusb/os/timers.h"
#include "platform/usb/usb.h"

namespace hsu {

class SerialPort : public cdc_client {
  public:
    static constexpr std::size_t kMostWrites = 5;

    struct Setup {
        dsm_pool_mgmt_type* pool;
        std::size_t most_writes;
        // An item to send holds an address in `app_ptr` and a length in `app_field`.
        bool sends_application_buffers;
        std::optional<bool> holds;  // data while the function is disabled; nothing: as before
    };

    struct Statistics {
        std::uint32_t empty_reads, read_errors, reads, received_bytes, dropped_received;
        std::uint32_t transmits, dequeues, writes, sent_bytes, most_pending, dropped_sent;
        std::uint32_t write_errors, cancelled, resent, gathered, resume_runs;
    };

    void attach(cdc_function* function) { function_ = function; }

    bool is_attached() const { return function_ != nullptr; }
    bool is_open() const { return record_.stream_id != SIO_NO_STREAM_ID; }  // until it is free
    std::uint32_t opens() const { return opens_; }
    const Statistics& statistics() const { return statistics_; }
    virtual bool has_host() const { return is_enabled_; }

    [[nodiscard]] virtual bool open(const sio_open_type& record, const Setup& setup);
    virtual void transmit(dsm_item_type* chain);
    virtual bool ioctl(std::uint32_t command, void* parameter);  // false: not supported
    void flush(sio_done_callback done);
    void close();  // drops what is not sent
    void close_when_sent(sio_done_callback done);

    void pool_refilled();

    // For the adaptation task. A chain knows its port.
    static void hsu_al_ser_base_forward_rx_to_app(dsm_item_type* chain);
    static bool is_taken(const dsm_item_type* chain);

    void enabled() override;
    void disabled() override;
    void uninitialised() override;
    void resumed() override;
    void read_done(const cdc_completion& read) override;
    void write_done(std::span<const cdc_completion> writes) override;

  protected:
    ~SerialPort() = default;

    virtual void on_received(dsm_item_type&) {}
    virtual void on_closed() {}

    // A timer whose expiry calls a member, in the adaptation task.
    template <class Port, void (Port::*kMember)()>
    hsu_timer make_timer(TimerId id) {
        return hsu_timer_init(
            id, kHsuTimerLocked, [](void* self) { (static_cast<Port*>(self)->*kMember)(); },
            static_cast<Port*>(this));
    }

    bool is_modem_port() const { return class_of(code_) == kModemClass; }
    bool has_backlog() const;
    bool is_flushing() const { return is_flushing_; }
    void start_flush();
    void set_inbound_flow(bool on);
    void stop_transfer_timers();
    bool holds() const { return holds_; }
    void drop_backlog();
    bool has_pending_writes() const { return pending_count_ != 0; }
    void abort_writes();  // what waits behind them is dropped too

    cdc_function* function_ = nullptr;
    sio_open_type record_;
    bool is_enabled_ = false;
    bool is_bypassed_ = false;  // the hardware moves the data
    std::uint32_t read_size_ = 0;

  private:
    struct Write {
        dsm_item_type* chain;
        const std::uint8_t* gathered;  // null: the chain's own bytes are sent
    };

    bool is_active() const { return is_open() && !is_closing_; }
    const char* name() const;
    void release_reference();
    void hsu_al_ser_base_i_internal_close();

    // receive.cpp
    void set_up_read();
    void wait_for_pool();
    void on_throttle_timer();
    void take_read(const cdc_completion& read);
    void note_packet(std::span<const std::uint8_t> packet);
    void post_received(dsm_item_type* chain);

    // transmit.cpp
    void enqueue(dsm_item_type* chain);
    void send_all();
    bool send(dsm_item_type* chain);  // false: the bus is suspended
    std::span<const std::uint8_t> prepare(Write& write);
    std::span<const std::uint8_t> application_buffer(const dsm_item_type& item) const;
    void note_write(std::span<const std::uint8_t> bytes);
    void note_completion(const cdc_completion& write);
    void take_back(std::size_t completed, std::size_t reported);
    void free_pending(std::size_t count);
    void end_transfer_if_done();
    void end_flush();
    void arm_resume_timer();
    void on_resume_timer();
    void on_flush_timer();
    static void release(Write write);

    Function code_ = Function::kNone;
    Setup setup_{};
    bool holds_ = true;
    std::uint32_t opens_ = 0;
    bool is_closing_ = false;
    std::uint32_t references_ = 0;  // aborts that a close waits for
    sio_done_callback closed_ = nullptr;
    Statistics statistics_{};

    dsm_item_type* reading_ = nullptr;
    std::optional<cdc_completion> buffered_;  // of `reading_`, while the user takes no data
    bool takes_data_ = true;
    bool waits_for_pool_ = false;
    std::uint32_t short_packets_ = 0;
    hsu_timer throttle_timer_;

    dsm_item_type* held_back_ = nullptr;
    std::array<Write, kMostWrites> pending_{};
    std::size_t pending_count_ = 0;
    bool is_transferring_ = false;
    bool is_sending_all_ = false;
    bool has_aborted_ = false;
    std::uint32_t application_completions_ = 0;
    hsu_timer resume_timer_;

    bool is_flushing_ = false;
    std::uint32_t flush_ms_ = 0;
    sio_done_callback flushed_ = nullptr;
    hsu_timer flush_timer_;
};

}  // namespace hsu
