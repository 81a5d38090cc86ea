/*
 * Speaks the diagnostic protocol with the firmware over three channels: data for messages, control
 * for announcements and masks, command for requests. The channels call serve(), which notes
 * openings, reads whole units and sends on what waited for room. All state sits in one Service
 * object; the masks that the control channel brings decide whether the text of a `debug` step is
 * sent, and the diag_ functions report them.
 */
#include "platform/modem/diag/diag.h"

#include <bitset>
#include <map>
#include <string>
#include <utility>
#include <vector>

#include "platform/bytes/bytes.h"
#include "platform/hw/clock.h"
#include "platform/modem/channels/channels.h"
#include "platform/modem/idl/diag.h"
#include "platform/modem/script/script.h"

namespace modem {
namespace {

using Bytes = std::span<const std::uint8_t>;

constexpr std::uint16_t kOwnSubsystem = 240;
constexpr std::uint16_t kMessageSubsystem = 65;
constexpr std::uint32_t kMessageLevel = 8;
constexpr std::size_t kLongestText = 1024;
constexpr std::size_t kMostUnsent = 256 * 1024;

// One channel. What it has no room for waits here.
class Link {
  public:
    Link(std::uint16_t port, void (*changed)(void*)) : end_(channel(port).modem) {
        end_.attach(changed, nullptr);
        end_.drive(kDtr, true);
    }

    // True once each time that the firmware has opened it.
    bool has_opened() {
        const bool was_open = std::exchange(is_open_, (end_.lines() & kDtr) != 0);
        if (is_open_ == was_open) return false;
        // Bytes of an earlier session, perhaps half a unit, must not run into the next one.
        unsent_.clear();
        received_.clear();
        return is_open_;
    }

    void send(std::initializer_list<Bytes> pieces) {
        // The limit is checked before adding, so a frame is queued whole or dropped whole, and the
        // queue may pass the limit by one frame. Nothing is queued until has_opened() has seen the
        // link open.
        if (!is_open_ || unsent_.size() > kMostUnsent) return;
        for (const Bytes piece : pieces) unsent_.insert(unsent_.end(), piece.begin(), piece.end());
        send_on();
    }
    void send_on() { unsent_.erase(unsent_.begin(), unsent_.begin() + end_.write(unsent_)); }

    // `take` reads one unit, or leaves its reader marked when that is not whole yet.
    void receive(void (*take)(ByteReader& in)) {
        std::uint8_t piece[2048];
        while (const std::size_t count = end_.read(piece)) {
            received_.insert(received_.end(), piece, piece + count);
        }
        std::size_t left = received_.size();
        // `left` moves on only after a whole unit. Of 20 bytes with a unit of 12 in front and a
        // cut one behind, it goes from 20 to 8, the second take fails, and those 8 stay for the
        // next call.
        for (ByteReader in(received_); left != 0; left = in.left()) {
            take(in);
            if (!in.ok()) break;
        }
        received_.erase(received_.begin(), received_.end() - left);
    }

  private:
    ChannelEnd& end_;
    bool is_open_ = false;
    std::vector<std::uint8_t> unsent_, received_;
};

void serve(void*);

struct Service {
    Link data{kDiagLinkData, serve}, control{kDiagLinkControl, serve};
    Link command{kDiagLinkCommand, serve};
    std::map<std::uint16_t, std::uint32_t> message_masks;
    std::bitset<0x10000> events, logs;
    std::uint8_t preset = 0;
};
Service& service() {
    static auto& one = *new Service;
    return one;
}

void send_frame(Link& link, Bytes packet) {
    std::uint8_t header[4] = {kDiagLinkFlag, kDiagLinkVersion};
    ByteWriter(header + 2, 2).le16(static_cast<std::uint16_t>(packet.size()));
    link.send({header, packet, {&kDiagLinkFlag, 1}});
}

void send_control(diag_link_message id, std::initializer_list<std::uint8_t> data) {
    std::uint8_t header[8];
    ByteWriter out(header);
    out.le32(id);
    out.le32(data.size());
    service().control.send({header, {data.begin(), data.size()}});
}

void announce() {
    send_control(kDiagLinkFeatures, {2, 0, 0, 0, kDiagLinkHasPresets | kDiagLinkHasFrames, 0});
    send_control(kDiagLinkPresetCount, {1});
    send_control(kDiagLinkCommands, {255, 0, kOwnSubsystem, 0, 0, 0, 255, 0});
}

void keep_masks(std::uint32_t message, ByteReader in) {
    in.skip(1);
    const std::uint32_t first = in.le16(), last = in.le16();
    std::uint8_t bits = 0;
    // Both ends count. `id` is wider than 16 bits, so that a `last` of 65535 still ends the loop.
    for (std::uint32_t id = first; id <= last && in.ok(); ++id) {
        if (message == kDiagLinkMsgMasks) {
            service().message_masks[id] = in.le32();
            continue;
        }
        // One bit for each id, lowest first, with a new byte every eight: when `first` is 100, a
        // byte of 5 turns on 100 and 102 and turns off 101 and 103 to 107.
        bits = (id - first) % 8 == 0 ? in.u8() : bits >> 1;
        (message == kDiagLinkEventMasks ? service().events : service().logs)[id] = (bits & 1) != 0;
    }
}

void take_control(ByteReader& in) {
    const std::uint32_t id = in.le32();
    // A reader of its own, so that a body too short for its masks does not mark `in`, which would
    // hold up the messages behind it.
    ByteReader data(in.bytes(in.le32()));
    if (!in.ok()) return;
    if (id >= kDiagLinkMsgMasks && id <= kDiagLinkLogMasks) keep_masks(id, data);
    if (id == kDiagLinkPreset) service().preset = data.u8();
}

void take_request(ByteReader& in) {
    in.skip(2);
    const Bytes request = in.bytes(in.le16());
    // The closing byte must have come too; until then the reader is marked and the request waits
    // for its rest.
    if (in.skip(1)) send_frame(service().command, request);
}

void serve(void*) {
    Service& own = service();
    // Called for its effect: without it the link would count as closed, and send() would drop
    // every message.
    own.data.has_opened();
    own.command.has_opened();
    if (own.control.has_opened()) announce();
    own.control.receive(take_control);
    own.command.receive(take_request);
    for (Link* link : {&own.data, &own.control, &own.command}) link->send_on();
}

// Packet 121: its head, the site, no arguments, the text and the file's name.
void send_message(const std::string& text) {
    if ((diag_message_mask(kMessageSubsystem) & kMessageLevel) == 0) return;
    // 20 bytes of head, the NUL of the text and 6 bytes of name make 27, so the 32 suffice even
    // for the longest text.
    std::uint8_t packet[32 + kLongestText];
    ByteWriter out(packet);
    out.le32(121);
    out.le64(hw::clock_now());
    out.le16(1);
    out.le16(kMessageSubsystem);
    out.le32(kMessageLevel);
    out.bytes(text.c_str(), text.size() + 1);
    out.bytes("modem", 6);
    send_frame(service().data, out.written());
}

}  // namespace

void diag_start() {
    service();
    add_step("debug", [](Words& words) -> Action {
        const std::string text = words.rest();
        if (text.size() > kLongestText) return {};
        // The text is copied in, as the action runs after `words` is gone; the mask that counts is
        // the one at that time.
        return [text] { send_message(text); };
    });
}

std::uint32_t diag_message_mask(std::uint16_t subsystem) {
    const auto found = service().message_masks.find(subsystem);
    return found == service().message_masks.end() ? 0 : found->second;
}
bool diag_event_is_on(std::uint16_t id) { return service().events[id]; }
bool diag_log_is_on(std::uint16_t code) { return service().logs[code]; }
std::uint8_t diag_preset() { return service().preset; }

}  // namespace modem
