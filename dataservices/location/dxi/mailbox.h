// The calls that a module's client has yet to get. Their reports share one buffer, so the next one
// is copied only when the callback for the one before has returned.
#pragma once

#include <cstdint>
#include <initializer_list>
#include <span>

#include "dataservices/location/task/memutils.h"

class LocationAPI;
struct dxi_loc_client;

namespace dxi_loc {

// A callback's argument: a number, or an address in the client's buffer.
struct Argument {
    std::uint32_t value = 0;
    bool is_offset = false;
};
constexpr Argument in_buffer(std::uint32_t offset) { return {offset, true}; }

struct Call {
    std::uint32_t function;
    Argument arguments[3];
    std::uint32_t least_buffer = 0;  // in bytes; 0: the call has no report
    // The report is a record that points to what follows it, by the pointer at this offset.
    std::uint32_t pointer_at = 0, record_size = 0;
    bool is_sentence = false;  // an NMEA record, whose text is cut to the buffer
    bool comes_again = false;  // the next report says it anew, so this one may be dropped early
};

class Mailbox {
  public:
    Mailbox() = default;
    Mailbox(const Mailbox&) = delete;
    Mailbox& operator=(const Mailbox&) = delete;
    ~Mailbox();

    // In the location task; it never waits for the module. The pieces make up the report.
    static void send(const LocationAPI* client, const Call& call,
                     std::initializer_list<std::span<const std::byte>> pieces = {});
    // The clean-up of a module's callbacks.
    static void returned(const std::uint32_t (&words)[5]);

    // While a request of its module runs, a client gets no call: the request's id reaches the
    // module only at the end, and the response would overtake it.
    class Pause {
      public:
        Pause(std::uint32_t module, std::uint32_t client);
        ~Pause();
        Pause(const Pause&) = delete;
        Pause& operator=(const Pause&) = delete;

      private:
        std::uint32_t serial_ = 0;
    };

  private:
    struct Letter;

    static void release(Letter* first, const Letter* end);
    static bool copy(const dxi_loc_client& client, Letter& letter);
    static void deliver(dxi_loc_client& client);
    bool has_room_for(const Call& call) const;

    // Those before `waiting_` are delivered. The next `send` frees them: the callback thread must
    // not.
    Letter* first_ = nullptr;
    Letter* waiting_ = nullptr;
    bool is_called_ = false;  // a callback is queued or runs
    std::uint32_t pauses_ = 0;
};

}  // namespace dxi_loc
