// The SIM: its files and its state.
#include "platform/modem/idl/uim.h"

#include <algorithm>

#include "platform/modem/services/service.h"

namespace modem {
namespace {

// Digits in pairs, the first in the low half; the last half may be a filler.
Bytes packed(std::string_view digits) {
    // "12345" becomes 21 43 F5 in hex: the low four bits of an ASCII digit are its value, and the
    // fifth digit has no partner, so the filler F takes the high half. No digits give no bytes.
    Bytes bytes;
    for (std::size_t i = 0; i < digits.size(); i += 2) {
        const std::uint8_t low = digits[i] & 0xF;
        const std::uint8_t high = i + 1 < digits.size() ? digits[i + 1] & 0xF : 0xF;
        bytes.push_back(high << 4 | low);
    }
    return bytes;
}

// Its length, then a half that tells an odd number of digits, then the digits.
Bytes imsi_file() {
    constexpr std::size_t kBytes = 8;
    const std::string& digits = state().imsi;
    const std::string parity = digits.size() % 2 == 1 ? "9" : "1";
    // The parity digit takes the first low half. 15 digits make 16 with it, which fill the 8
    // bytes; 6 digits make 7, which take 4 bytes.
    Bytes file = packed(parity + digits);
    // Counted before the padding, so 6 digits give a length of 4 although the file is filled up to
    // 8 bytes with FF. With the length in front the file has 9 bytes.
    const auto used = static_cast<std::uint8_t>(file.size());
    file.resize(kBytes, 0xFF);
    file.insert(file.begin(), used);
    return file;
}

constexpr std::uint8_t kMaster[] = {0x3F, 0x00};
constexpr std::uint8_t kApplication[] = {0x3F, 0x00, 0x7F, 0xFF};

const struct {
    std::uint16_t id;
    std::span<const std::uint8_t> path;
    // Called anew for each read, so a file shows the state of that moment.
    Bytes (*content)();
} kFiles[] = {
    {0x2FE2, kMaster, [] { return packed(state().iccid); }},
    {0x6F07, kApplication, imsi_file},
    {0x6F43, kApplication,
     [] {
         return Bytes{state().messages_sent, 0xFF};  // the second: memory is not full
     }},
};

void read_file(const uim_read_file_req& in, uim_read_file_resp& out) {
    constexpr uim_status_words kDone{0x90, 0x00}, kNotFound{0x6A, 0x82}, kWrongOffset{0x6B, 0x00};
    out.status_present = 1;
    // This stands unless a file matches both the id and the whole path; the right id under another
    // path is not found either.
    out.status = kNotFound;
    const std::span path(in.file.path, in.file.path_count);
    for (const auto& file : kFiles) {
        if (file.id != in.file.id || !std::ranges::equal(file.path, path)) continue;
        const Bytes content = file.content();
        // An offset equal to the size passes and gives an empty content. One beyond it must end
        // here, or the subtraction below would wrap around.
        if (in.part.offset > content.size()) {
            out.status = kWrongOffset;
            return;
        }
        const std::size_t left = content.size() - in.part.offset;
        // A length of 0 asks for all that is left, and a longer one than that is cut. In a file of
        // 9 bytes, offset 4 with length 10 gives 5 bytes.
        const std::size_t count =
            in.part.length == 0 ? left : std::min<std::size_t>(left, in.part.length);
        out.status = kDone;
        out.content_present = 1;
        out.content_count = count;
        std::copy_n(content.begin() + in.part.offset, count, out.content);
    }
}

// Holds no state of its own: the handlers read state(), and the script's steps and settings change
// it.
class Uim : public NamedService {
  public:
    Uim() : NamedService("uim", kUimService) {
        on(kUimReadFile, [](const uim_read_file_req& in, uim_read_file_resp& out) {
            // Only an absent card refuses; one that waits for its PIN still gives its files.
            if (state().sim == Sim::kAbsent) return kPcxErrorRefused;
            read_file(in, out);
            return kPcxErrorNone;
        });
        on(kUimGetCardStatus, [](uim_card_status_resp& out) {
            constexpr std::uint8_t kDetected = 1, kPinWanted = 2, kReady = 7;
            const Sim sim = state().sim;
            out.cards_present = 1;
            out.cards_count = 2;  // the first slot is empty
            uim_card& card = out.cards[1];
            card.state = sim == Sim::kAbsent ? kUimCardAbsent : kUimCardPresent;
            // An absent card keeps its place in the list but shows no applications.
            if (sim == Sim::kAbsent) return;
            card.applications_count = 2;
            // The first application looks the same in both states of a present card; only the
            // second follows the PIN.
            card.applications[0] = {kUimIsim, kDetected, kUimPinNotVerified};
            card.applications[1] = sim == Sim::kReady
                                       ? uim_application{kUimUsim, kReady, kUimPinVerified}
                                       : uim_application{kUimUsim, kPinWanted, kUimPinNotVerified};
        });
        // The word is read now, the SIM changes when the returned action runs. Any other word
        // gives nullptr in place of an action.
        step("sim", [](Words& words) -> Action {
            const std::string_view word = words.word();
            if (word == "in") return [] { set_sim(Sim::kReady); };
            if (word == "out") return [] { set_sim(Sim::kAbsent); };
            if (word == "pin") return [] { set_sim(Sim::kPinNeeded); };
            return nullptr;
        });
        digits_setting("imsi", &State::imsi, 6, 15, Change::kSim);
        digits_setting("iccid", &State::iccid, 18, 20, Change::kSim);
        digits_setting("msisdn", &State::msisdn, 1, 20);
    }

  private:
    static void set_sim(Sim sim) {
        // Setting the same state again announces nothing. Otherwise the state is changed first, so
        // that whoever reads it on an announcement finds the new one.
        if (state().sim == sim) return;
        state().sim = sim;
        announce(Change::kSim);
        announce(Change::kNetwork);
    }
};

}  // namespace

NamedService& uim_service() {
    static Uim& service = *new Uim;
    return service;
}

}  // namespace modem
