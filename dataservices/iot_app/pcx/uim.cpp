// The card: its numbers and its state.
#include "platform/modem/idl/uim.h"

#include <algorithm>

#include "dataservices/iot_app/pcx/shared.h"

IOTAPP_LOG_SOURCE("iotapp_pcx_uim");

using namespace iotapp;

namespace {

using Bytes = std::span<const std::uint8_t>;

constexpr std::uint16_t kIccidFile = 0x2FE2, kImsiFile = 0x6F07;
constexpr std::uint8_t kMasterPath[] = {0x3F, 0x00};
constexpr std::uint8_t kApplicationPath[] = {0x3F, 0x00, 0x7F, 0xFF};
constexpr std::size_t kLongestIccid = 30, kLongestImsi = 18;

constinit Service uim("UIM", kIotappLogName, nullptr);

Answer<uim_read_file_resp> read_file(std::uint16_t id, Bytes path,
                                     const char* caller = __builtin_FUNCTION()) {
    uim_read_file_req request{};
    request.file.id = id;
    request.file.path_count = path.size();
    std::ranges::copy(path, request.file.path);
    return uim.ask<uim_read_file_resp>(kUimReadFile, request, caller);
}

// Two digits a byte, the first in the low half; the first `skip` are left out.
std::string_view unpack(Bytes bytes, std::size_t skip, std::span<char> out) {
    std::size_t count = 0;
    for (std::size_t i = skip; i < 2 * bytes.size() && count < out.size(); ++i) {
        out[count++] = "0123456789ABCDEF"[bytes[i / 2] >> (i % 2 * 4) & 0xF];
    }
    return {out.data(), count};
}

}  // namespace

int iotapp_pcx_uim_init() { return uim.acquire(kUimService); }

void iotapp_pcx_uim_release() { uim.release(); }

char* get_iccid_frm_physical_slot() {
    const auto file = read_file(kIccidFile, kMasterPath);
    if (!file || file->content_count == 0) return nullptr;
    char digits[kLongestIccid];
    return new_text(unpack({file->content, file->content_count}, 0, digits));
}

// The file has the length of the rest, then half a byte that is no digit; F fills it up.
char* get_imsi_frm_physical_slot() {
    const auto file = read_file(kImsiFile, kApplicationPath);
    if (!file || file->content_count < 2) return nullptr;
    const Bytes packed(file->content + 1,
                       std::min<std::size_t>(file->content[0], file->content_count - 1));
    char digits[kLongestImsi];
    const std::string_view imsi = unpack(packed, 1, digits);
    return imsi.empty() ? nullptr : new_text(imsi.substr(0, imsi.find('F')));
}

int uim_get_sim_state() {
    if (uim.handle() == nullptr) return 0;
    const auto answer = uim.ask<uim_card_status_resp>(kUimGetCardStatus);
    const uim_card* const card = answer ? uim_card_in_use(*answer) : nullptr;
    if (card == nullptr) return -1;
    for (const uim_application& each : std::span(card->applications, card->applications_count)) {
        if (uim_is_subscriber(each)) return each.state;
    }
    return 0;
}
