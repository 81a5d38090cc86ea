#include "dataservices/tethering/cmux/frames.h"

#include <algorithm>
#include <new>
#include <utility>

#include "core/memory/heap.h"
#include "core/services/msg/msg.h"
#include "dataservices/tethering/cmux/pools.h"
#include "platform/bytes/bytes.h"
#include "platform/bytes/crc.h"

namespace ds_mux {
namespace {

using Crc = ReflectedCrc<std::uint8_t, 0xE0>;

constexpr std::uint8_t kFcsStart = 0xFF;
constexpr std::uint8_t kPollFinal = 0x10;
constexpr std::uint32_t kLongestShort = 127;  // for one length octet
constexpr std::uint32_t kShortHeader = 3;

// A frame that is not complete may keep so many of the port's eight items from it.
constexpr int kMostHeldItems = 3;

struct Control {
    FrameType type;
    std::uint8_t octet;
};
constexpr Control kControls[] = {
    {FrameType::kSabm, 0x2F}, {FrameType::kUa, 0x63},  {FrameType::kDm, 0x0F},
    {FrameType::kDisc, 0x43}, {FrameType::kUih, 0xEF}, {FrameType::kUi, 0x03},
};

std::uint8_t fold(std::uint8_t fcs, const dsm_item_type* packet, std::uint32_t count) {
    for (; count != 0; packet = packet->pkt_ptr) {
        const std::uint32_t here = std::min<std::uint32_t>(count, packet->used);
        fcs = Crc::run(fcs, packet->data_ptr, here);
        count -= here;
    }
    return fcs;
}

std::uint8_t fold(std::uint8_t fcs, std::uint8_t octet) { return Crc::run(fcs, &octet, 1); }

bool push_front(dsm_item_type** packet, Bytes octets, dsm_pool_mgmt_type* pool) {
    return dsm_pushdown_packed(packet, octets.data(), octets.size(), pool) == octets.size();
}

bool ds_mux_util_insert_len(dsm_item_type** packet, std::uint32_t length,
                            dsm_pool_mgmt_type* pool) {
    if (length > kLongestInformation) {
        MSG_ERROR("ds_mux_util_insert_len(): Invalid len %d", length);
        return false;
    }
    std::uint8_t octets[2];
    ByteWriter out(octets);
    if (length <= kLongestShort) {
        out.u8(length << 1 | kLastOctet);
    } else {
        out.le16(length << 1);
    }
    return push_front(packet, out.written(), pool);
}

// The packet begins with the address.
bool ds_mux_util_generate_fcs(const dsm_item_type* packet, FrameType type, std::uint32_t length,
                              std::uint8_t* fcs) {
    const std::uint32_t covered =
        kShortHeader + (length > kLongestShort) + (type == FrameType::kUi ? length : 0);
    const std::uint32_t present = dsm_length_packet(packet);
    if (present < covered) {
        MSG_ERROR("ds_mux_util_generate_fcs(): invalid len %d pkt len %d", covered, present);
        return false;
    }
    *fcs = ~fold(kFcsStart, packet, covered);
    return true;
}

int items_of_port(const dsm_item_type* packet) {
    int count = 0;
    for (; packet != nullptr; packet = packet->pkt_ptr) count += packet->pool != assembly_pool();
    return count;
}

}  // namespace

void FreeFrame::operator()(Frame* frame) const {
    dsm_free_packet(&frame->information);
    heap::free(frame);
}

FramePtr ds_mux_util_alloc_frame_info() {
    void* block = heap::malloc(sizeof(Frame));
    if (block != nullptr) return FramePtr(new (block) Frame);
    MSG_ERROR("ds_mux_util_decode_input(): Failed: memory alloc for frame ");
    return nullptr;
}

Frame ds_mux_util_fill_frame_info(std::uint8_t dlci, FrameType type, bool is_command,
                                  bool poll_final) {
    return {.type = type, .dlci = dlci, .command_response = !is_command, .poll_final = poll_final};
}

Frame ds_mux_util_init_frame_info(std::uint8_t dlci, FrameType type) {
    return {.type = type, .dlci = dlci};
}

FrameType ds_mux_util_data_frame_type(std::uint8_t subset) {
    return subset == 0 ? FrameType::kUih : subset == 1 ? FrameType::kUi : FrameType::kNone;
}

ds_mux_result ds_mux_util_encode_frame(dsm_item_type** packet, const Frame& frame) {
    const auto* control = std::ranges::find(kControls, frame.type, &Control::type);
    if (packet == nullptr || control == std::end(kControls) || frame.dlci >= kDlcis) {
        return kDsMuxFailed;
    }
    dsm_pool_mgmt_type* pool = frame_pool(frame.dlci);
    const std::uint8_t head[] = {
        std::uint8_t(frame.dlci << 2 | (frame.command_response ? kCommandBit : 0) | kLastOctet),
        std::uint8_t(control->octet | (frame.poll_final ? kPollFinal : 0))};
    std::uint8_t tail[] = {0, kFlag};
    const bool is_built = ds_mux_util_insert_len(packet, frame.length, pool) &&
                          push_front(packet, head, pool) &&
                          ds_mux_util_generate_fcs(*packet, frame.type, frame.length, &tail[0]) &&
                          dsm_pushdown_tail(packet, tail, sizeof tail, pool) == sizeof tail &&
                          push_front(packet, {&kFlag, 1}, pool);
    return is_built ? kDsMuxOk : kDsMuxFailed;
}

Decoder::~Decoder() {
    while (next_frame() != nullptr) {
    }
    q_destroy(&complete_);
}

ds_mux_result Decoder::ds_mux_util_decode_input(dsm_item_type* chunk) {
    if (chunk == nullptr) {
        MSG_ERROR("ds_mux_util_decode_input(): Invalid params dsm item 0x%x  rx info 0x%x", 0,
                  err_word(this));
        return kDsMuxBadParameter;
    }
    bool is_sound = true;
    while (is_sound && chunk != nullptr) {
        if (state_ == LEN_PARSED) {
            is_sound = ds_mux_util_len_parsed(&chunk);
        } else if (const std::int32_t octet = dsm_pull8(&chunk); octet >= 0) {
            is_sound = take_octet(octet);
        }
    }
    if (is_sound && frame_ != nullptr && items_of_port(frame_->information) > kMostHeldItems) {
        is_sound = move_into(assembly_pool(), &frame_->information);
    }
    if (is_sound) return kDsMuxOk;
    dsm_free_packet(&chunk);
    forget_half_frame();
    return kDsMuxFailed;
}

void Decoder::forget_half_frame() {
    frame_.reset();
    state_ = STOP_PARSED;
}

FramePtr Decoder::next_frame() { return FramePtr(static_cast<Frame*>(q_get(&complete_))); }

bool Decoder::take_octet(std::uint8_t octet) {
    switch (state_) {
        case STOP_PARSED:
            if (octet == kFlag) state_ = START_PARSED;
            return true;
        case START_PARSED:
            return octet == kFlag || take_address(octet);
        case ADDR_PARSED:
            return take_control(octet);
        case CTRL_PARSED:
        case HALF_LEN_PARSED:
            ds_mux_util_ctrl_parsed(octet);
            return true;
        case INFO_PARSED:
            state_ = FCS_PARSED;
            return octet == frame_->fcs;
        case FCS_PARSED:
            if (octet != kFlag) return false;
            q_put(&complete_, &frame_.release()->link);
            state_ = STOP_PARSED;
            return true;
        default:
            return false;
    }
}

bool Decoder::take_address(std::uint8_t octet) {
    if ((octet & kLastOctet) == 0) {
        MSG_ERROR("ds_mux_util_decode_input(): EA bit is not set in address ");
        return false;
    }
    frame_ = ds_mux_util_alloc_frame_info();
    if (frame_ == nullptr) return false;
    frame_->command_response = (octet & kCommandBit) != 0;
    frame_->dlci = octet >> 2;
    frame_->fcs = fold(kFcsStart, octet);
    state_ = ADDR_PARSED;
    return true;
}

bool Decoder::take_control(std::uint8_t octet) {
    const auto* control = std::ranges::find(kControls, octet & ~kPollFinal, &Control::octet);
    if (control == std::end(kControls)) return false;
    frame_->type = control->type;
    frame_->control = octet;
    frame_->poll_final = (octet & kPollFinal) != 0;
    frame_->fcs = fold(frame_->fcs, octet);
    state_ = CTRL_PARSED;
    return true;
}

void Decoder::ds_mux_util_ctrl_parsed(std::uint8_t octet) {
    const bool is_first = state_ == CTRL_PARSED;
    frame_->length |= is_first ? octet >> 1 : octet << 7;
    frame_->fcs = fold(frame_->fcs, octet);
    state_ = is_first && (octet & kLastOctet) == 0 ? HALF_LEN_PARSED : LEN_PARSED;
    if (state_ == LEN_PARSED && frame_->length == 0) end_information();
}

bool Decoder::ds_mux_util_len_parsed(dsm_item_type** chunk) {
    const std::uint32_t missing = frame_->length - dsm_length_packet(frame_->information);
    dsm_item_type* rest = nullptr;
    if (!dsm_split_packet(chunk, &rest, missing, split_pool())) return false;
    dsm_append(&frame_->information, chunk);
    *chunk = rest;
    if (dsm_length_packet(frame_->information) == frame_->length) end_information();
    return true;
}

void Decoder::end_information() {
    const std::uint32_t covered = frame_->type == FrameType::kUi ? frame_->length : 0;
    frame_->fcs = ~fold(frame_->fcs, frame_->information, covered);
    state_ = INFO_PARSED;
}

}  // namespace ds_mux
