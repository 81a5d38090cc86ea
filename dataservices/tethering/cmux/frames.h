// Frames on the wire: flag, address, control, one or two length octets, information, FCS, flag.
// They are built around their information, and split off the chunks in which they came.
#pragma once

#include <cstdint>
#include <memory>
#include <span>

#include "core/services/utils/queue.h"
#include "dataservices/tethering/cmux/cmux.h"

namespace ds_mux {

using Bytes = std::span<const std::uint8_t>;

inline constexpr std::uint8_t kDlcis = kDsMuxPorts + 1;
inline constexpr std::uint8_t kFlag = 0xF9;
inline constexpr std::uint8_t kLastOctet = 0x01;  // the EA bit of a field
inline constexpr std::uint8_t kCommandBit = 0x02;
inline constexpr std::uint32_t kLongestInformation = 32767;

enum class FrameType : std::uint8_t { kNone, kSabm, kUa, kDm, kDisc, kUih, kUi };

struct Frame {
    q_link_type link{};
    FrameType type = FrameType::kNone;
    std::uint8_t dlci = 0;
    std::uint8_t control = 0;  // as received
    bool command_response = false;
    bool poll_final = false;
    std::uint16_t length = 0;
    dsm_item_type* information = nullptr;
    std::uint8_t fcs = 0;  // so far, while it is received
};

struct FreeFrame {  // with its information
    void operator()(Frame* frame) const;
};
using FramePtr = std::unique_ptr<Frame, FreeFrame>;

FramePtr ds_mux_util_alloc_frame_info();
// The module never initiates: its commands have C/R 0, its responses 1.
Frame ds_mux_util_fill_frame_info(std::uint8_t dlci, FrameType type, bool is_command,
                                  bool poll_final);
Frame ds_mux_util_init_frame_info(std::uint8_t dlci, FrameType type);
FrameType ds_mux_util_data_frame_type(std::uint8_t subset);

// `*packet` is the information, or null. After a failure it is only good to be freed.
[[nodiscard]] ds_mux_result ds_mux_util_encode_frame(dsm_item_type** packet, const Frame& frame);

class Decoder {
  public:
    Decoder() { q_init(&complete_); }
    Decoder(const Decoder&) = delete;
    ~Decoder();

    // Takes the chunk over. After a fault, its rest and the frame that was begun are dropped.
    ds_mux_result ds_mux_util_decode_input(dsm_item_type* chunk);
    void forget_half_frame();
    bool is_in_frame() const { return state_ != STOP_PARSED; }
    bool has_frame() const { return q_cnt(&complete_) != 0; }
    FramePtr next_frame();  // null when no further one is complete

  private:
    enum State {
        STOP_PARSED,
        START_PARSED,
        ADDR_PARSED,
        CTRL_PARSED,
        HALF_LEN_PARSED,
        LEN_PARSED,
        INFO_PARSED,
        FCS_PARSED,
    };

    bool take_octet(std::uint8_t octet);
    bool take_address(std::uint8_t octet);
    bool take_control(std::uint8_t octet);
    void ds_mux_util_ctrl_parsed(std::uint8_t octet);
    bool ds_mux_util_len_parsed(dsm_item_type** chunk);
    void end_information();

    State state_ = STOP_PARSED;
    FramePtr frame_;
    q_type complete_{};
};

}  // namespace ds_mux
