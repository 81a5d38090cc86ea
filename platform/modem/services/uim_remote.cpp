// A program of the module as the SIM: the modem connects when the program is there and, after each
// reset of the card, selects its root. Scripts send further commands.
#include "platform/modem/idl/uim_remote.h"

#include <algorithm>

#include "platform/log/log.h"
#include "platform/modem/services/remote_card.h"
#include "platform/modem/services/service.h"

namespace modem {
namespace {

// Plays the modem's side towards a program that acts as the card in one slot. Events from the
// program set whether the card is in and make the modem connect, disconnect or send its first
// command. Commands from there and from scripts take their numbers from one counter, and a
// response is accepted only for a number already given out. What comes back is kept in a
// RemoteCard, which other code reads through remote_card().
constexpr std::uint32_t kSlot = 1;
constexpr std::uint8_t kSelectRoot[] = {0x00, 0xA4, 0x00, 0x0C, 0x02, 0x3F, 0x00};

class UimRemote : public NamedService {
  public:
    UimRemote() : NamedService("uim_remote", kUimRemoteService) {
        // An event for another slot does not reach take_event: only its ATR is looked at, as a
        // possible watchdog mark.
        on(kUimRemoteEvent, [this](Client& client, const uim_remote_event_req& in) {
            return in.happened.slot == kSlot ? take_event(client, in.happened.event)
                                             : take_watchdog({in.atr, in.atr_count});
        });
        on(kUimRemoteApdu, [this](const uim_remote_apdu_req& in) { return take_response(in); });
        step("apdu", [this](Words& words) -> Action {
            const Bytes apdu = words.hex();
            // A longer command is turned away while the script is read, as next_command copies
            // without a check of its own.
            if (apdu.size() > sizeof uim_remote_apdu_ind::apdu) return nullptr;
            return [this, apdu] {
                // The number is drawn when the action runs, and once for all clients, so each of
                // them gets the same command under the same number.
                const uim_remote_apdu_ind out = next_command(apdu);
                for (const auto& [number, client] : clients())
                    indicate(*client, kUimRemoteApdu, out);
            };
        });
    }

    RemoteCard card;

  private:
    pcx_service_error take_event(const Client& client, std::uint32_t event) {
        // Only events up to kUimRemoteAvailable say whether the card is there. A reset lies
        // outside the test and leaves is_in as it was.
        if (event <= kUimRemoteAvailable) card.is_in = event == kUimRemoteAvailable;
        switch (event) {
            case kUimRemoteAvailable:
                indicate(client, kUimRemoteConnect, uim_remote_slot_ind{kSlot});
                return kPcxErrorNone;
            case kUimRemoteUnavailable:
                indicate(client, kUimRemoteDisconnect, uim_remote_slot_ind{kSlot});
                return kPcxErrorNone;
            case kUimRemoteCardReset:
                indicate(client, kUimRemoteApdu, next_command(kSelectRoot));
                return kPcxErrorNone;
            default:
                return kPcxErrorBadArgument;
        }
    }

    pcx_service_error take_watchdog(std::span<const std::uint8_t> mark) {
        constexpr std::uint8_t kName[] = {'W', 'D', 'O', 'G'};
        // The mark is five bytes, the four letters and then the value to keep. Anything else is
        // ignored but still answered without an error.
        if (mark.size() == sizeof kName + 1 &&
            std::ranges::equal(mark.first(sizeof kName), kName)) {
            card.watchdog = mark.back();
        }
        return kPcxErrorNone;
    }

    pcx_service_error take_response(const uim_remote_apdu_req& in) {
        // Numbers start at 1, so before the first command nothing can be answered. An earlier
        // command than the last may still be.
        const bool asked = in.answer.apdu_id != 0 && in.answer.apdu_id <= last_command_;
        // Added in 64 bits so that a large offset cannot wrap around to a small sum. Of a total of
        // 300, offset 200 with 100 bytes passes and with 101 does not.
        const bool whole =
            !in.part_present || in.part.offset + std::uint64_t{in.segment_count} <= in.part.total;
        if (!asked || !whole) return kPcxErrorBadArgument;
        card.answered = in.answer.apdu_id;
        card.response.assign(in.segment, in.segment + in.segment_count);
        unsigned status = 0;
        // Leaves the last two bytes: 01 90 00 gives 9000. A single byte stands alone in the low
        // half, and an empty response gives 0.
        for (const std::uint8_t byte : card.response) status = (status << 8 | byte) & 0xFFFF;
        log_line("modem: APDU %u answered, length %zu, status %04X", unsigned{card.answered},
                 card.response.size(), status);
        return kPcxErrorNone;
    }

    uim_remote_apdu_ind next_command(std::span<const std::uint8_t> apdu) {
        uim_remote_apdu_ind out{};
        out.command = {kSlot, ++last_command_};
        out.apdu_count = apdu.size();
        std::ranges::copy(apdu, out.apdu);
        return out;
    }

    std::uint32_t last_command_ = 0;
};

// Gives the full type, as remote_card() needs the member that NamedService does not show.
UimRemote& uim_remote() {
    static UimRemote& service = *new UimRemote;
    return service;
}

}  // namespace

NamedService& uim_remote_service() { return uim_remote(); }

const RemoteCard& remote_card() { return uim_remote().card; }

}  // namespace modem
