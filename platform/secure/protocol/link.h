// What goes over the socket between the monitor and the world: one answer for each request.
#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <vector>

namespace secure {

using Bytes = std::vector<std::uint8_t>;
using Results = std::array<std::uint32_t, 3>;

inline constexpr int kWorldSocket = 3;  // the file as which the world gets its end

struct Request {
    std::uint32_t id = 0;
    std::array<std::uint32_t, 4> args{};
    std::uint64_t counter = 0;            // the firmware's, at 19.2 MHz
    std::span<const std::uint8_t> input;  // the memory that the call names
};

// What the world wants written into the firmware's memory.
struct Output {
    std::uint32_t address;
    Bytes bytes;
};

struct Answer {
    std::int32_t status = 0;
    Results results{};
    std::vector<Output> outputs{};
};

// One end of the socket. Its calls wait, and give false when the other end is gone or talks
// nonsense.
class Link {
  public:
    explicit Link(int socket) : socket_(socket) {}

    bool send(const Request& request);
    bool send(const Answer& answer);
    bool receive(Request* request);  // its input is good until the next call
    bool receive(Answer* answer);

  private:
    template <typename Fill>
    bool send_frame(std::size_t size, const Fill& fill);
    bool receive_frame(std::span<const std::uint8_t>* body);
    bool fill(std::size_t* have, std::size_t wanted);

    int socket_;
    Bytes frame_;
};

}  // namespace secure
