// Takes the frames off what the host sends.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>

namespace diag {

class Decoder {
  public:
    // Removes bytes from `in` until a packet is whole, and returns it; it stays until the next
    // call. Empty when `in` ends before. Damaged packets are dropped.
    std::span<const std::uint8_t> next(std::span<const std::uint8_t>& in);
    void reset();  // forgets what it has of a packet

    // When frames with a length have failed for so long, the host is taken to have gone back to the
    // escaped form. Returns whether this may still come, or a frame with a length is incomplete.
    static constexpr std::uint32_t kFallBackMs = 500;
    bool check_fall_back();
    // When nothing more waits: after the same time the rest of such a frame is not expected any
    // more, or it would swallow whatever comes next.
    void drop_late_rest();

  private:
    std::span<const std::uint8_t> next_escaped(std::span<const std::uint8_t>& in);
    std::span<const std::uint8_t> measured_part(std::span<const std::uint8_t>& in);
    void count_failure();
    void count_success();

    std::array<std::uint8_t, 16384> packet_;
    std::size_t used_ = 0;
    bool escaped_ = false;  // the last byte was an escape

    // Frames with a length: after two good ones in a row a failure is forgotten.
    std::size_t place_ = 0;  // in the frame
    std::size_t length_ = 0;
    std::uint64_t fed_at_ = 0;  // when the latest bytes came
    std::uint32_t failed_bytes_ = 0;
    std::uint64_t failed_since_ = 0;
    unsigned good_frames_ = 0;
};

}  // namespace diag
