// A program of the module as the SIM: the modem connects when the program is there and, after each
// reset of the card, selects its root. Scripts send further commands.
#include "platform/modem/idl/uim_remote.h"

#include <algorithm>

#include "platform/modem/services/service.h"

namespace modem {
namespace {

constexpr std::uint32_t kSlot = 1;
constexpr std::uint8_t kSelectRoot[] = {0x00, 0xA4, 0x00, 0x0C, 0x02, 0x3F, 0x00};

class UimRemote : public NamedService {
  public:
    UimRemote() : NamedService("uim_remote", kUimRemoteService) {
        on(kUimRemoteEvent, [this](Client& client, const uim_remote_event_req& in) {
            if (in.happened.slot != kSlot) return kPcxErrorNone;  // the program's watchdog
            switch (in.happened.event) {
                case kUimRemoteAvailable:
                    indicate(client, kUimRemoteConnect, uim_remote_slot_ind{kSlot});
                    return kPcxErrorNone;
                case kUimRemoteUnavailable:
                    indicate(client, kUimRemoteDisconnect, uim_remote_slot_ind{kSlot});
                    return kPcxErrorNone;
                case kUimRemoteCardReset:
                    select_root(client);
                    return kPcxErrorNone;
                default:
                    return kPcxErrorBadArgument;
            }
        });
        on(kUimRemoteApdu, [this](const uim_remote_apdu_req& in) {
            const bool asked = in.answer.apdu_id != 0 && in.answer.apdu_id <= last_command_;
            const bool whole = !in.part_present ||
                               in.part.offset + std::uint64_t{in.segment_count} <= in.part.total;
            return asked && whole ? kPcxErrorNone : kPcxErrorBadArgument;
        });
    }

  private:
    void select_root(const Client& client) {
        uim_remote_apdu_ind out{};
        out.command = {kSlot, ++last_command_};
        out.apdu_count = sizeof kSelectRoot;
        std::ranges::copy(kSelectRoot, out.apdu);
        indicate(client, kUimRemoteApdu, out);
    }

    std::uint32_t last_command_ = 0;
};

}  // namespace

NamedService& uim_remote_service() {
    static UimRemote& service = *new UimRemote;
    return service;
}

}  // namespace modem
