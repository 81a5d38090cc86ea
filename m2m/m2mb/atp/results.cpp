#include "m2m/m2mb/atp/results.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <utility>

#include "core/kernel/dxi/module_access.h"
#include "m2m/m2mb/atp/questions.h"
#include "m2m/m2mb/os/os.h"
#include "m2m/m2mb/trace/trace.h"
#include "m2m/m2mb/vsd/vsd.h"

TRACE_SOURCE("m2mb_atp", TC_ATI);

namespace atp {
namespace {

constexpr std::string_view kLineEnd = "\r\n";

// A result on its way into one write.
class Composer {
  public:
    void add(std::string_view text) {
        const std::size_t taken = std::min(text.size(), bytes_.size() - length_);
        std::ranges::copy(text.substr(0, taken), bytes_.begin() + length_);
        length_ += taken;
    }
    void add(std::int32_t number) {
        char digits[12];
        std::snprintf(digits, sizeof digits, "%d", int(number));
        add(std::string_view(digits));
    }
    std::string_view text() const { return {bytes_.data(), length_}; }

  private:
    std::array<char, 128> bytes_;
    std::size_t length_ = 0;
};

void add_cme(Composer& out, std::int32_t code, const char* text) {
    const std::int32_t format = m2mb_extatp_get_CMEE();
    if (format != 1 && format != 2) return out.add("ERROR");
    out.add("+CME ERROR: ");
    if (format == 1) return out.add(code);
    if (code >= 0) out.add(text != nullptr ? text : cme_text(code));
}

void add_cms(Composer& out, std::int32_t code, const char* text) {
    out.add("+CMS ERROR: ");
    if (text != nullptr && m2mb_extatp_get_CMEE() == 2) return out.add(text);
    out.add(code);
}

bool write(const M2MB_ATP_INSTANCE_T& instance, std::string_view text) {
    const auto size = static_cast<int>(text.size());
    return instance.restarts || VSD_Tx(instance.user_port, text.data(), size) == size;
}
void write_and_tell(const M2MB_ATP_INSTANCE_T& instance, std::string_view text) {
    if (instance.restarts) return;
    VSD_TxCompletion(instance.user_port, text.data(), static_cast<std::uint32_t>(text.size()));
}

// The line ends, and a result.
constexpr int kBesideText = 3 * kLineEnd.size() + kRoomForResults;

std::size_t room_for_text(const M2MB_ATP_INSTANCE_T& instance) {
    const int room = VSD_TxFreeSpace(instance.user_port) - kBesideText;
    return static_cast<std::size_t>(std::max(room, 0));
}

// In pieces, when the line is longer than what the port holds; `room` is for the first.
bool write_text(const M2MB_ATP_INSTANCE_T& instance, std::string_view text, std::size_t room) {
    constexpr std::uint32_t kPatienceTicks = 6000;
    for (std::uint32_t waited = 0; !instance.restarts; ++waited) {
        const std::string_view piece = text.substr(0, room);
        if (!write(instance, piece)) return false;
        text.remove_prefix(piece.size());
        if (text.empty()) return true;
        if (!piece.empty()) waited = 0;
        if (waited == kPatienceTicks || dxi_caller_is_ending()) return false;
        m2mb_os_taskSleep(1);
        room = room_for_text(instance);
    }
    return true;
}

void start_response(M2MB_ATP_INSTANCE_T& instance) {
    if (!std::exchange(instance.response_started, true)) write(instance, kLineEnd);
}

void start_text(M2MB_ATP_INSTANCE_T& instance) {
    start_response(instance);
    instance.text_sent = true;
}

}  // namespace

int room_for_output(std::uint32_t user_port) {
    const int room = VSD_TxFreeSpace(user_port);
    return room < 0 ? room : std::max(room - static_cast<int>(kRoomForResults), 0);
}

void m2mb_atp_send_message(M2MB_ATP_INSTANCE_T& instance, std::int32_t type, std::int32_t code,
                           const char* text) {
    Composer out;
    if (!std::exchange(instance.response_started, true)) out.add(kLineEnd);
    if (std::exchange(instance.text_sent, true)) out.add(kLineEnd);
    if (std::exchange(instance.suppress_final, false)) return;
    switch (type) {
        case M2MB_ATP_OK:
            out.add("OK");
            break;
        case M2MB_ATP_ERROR:
            out.add("ERROR");
            break;
        case M2MB_ATP_CME_ERROR:
            add_cme(out, code, text);
            break;
        case M2MB_ATP_CMS_ERROR:
            add_cms(out, code, text);
            break;
        default:
            return;
    }
    out.add(kLineEnd);
    write_and_tell(instance, out.text());
}

bool m2mb_atp_send_string_on_instance(M2MB_ATP_INSTANCE_T& instance, std::string_view text) {
    constexpr std::size_t kLongestWhole = 1536;  // a channel of the multiplexer holds 2047
    if (instance.restarts) return true;
    const std::size_t room = room_for_text(instance);  // first: it counts all line ends
    if (room < std::clamp<std::size_t>(text.size(), 1, kLongestWhole)) return false;
    start_text(instance);
    return write_text(instance, text, room) && write(instance, kLineEnd);
}

void m2mb_atp_send_string(M2MB_ATP_INSTANCE_T& instance, std::string_view text) {
    start_text(instance);
    write(instance, text);
}

void m2mb_atp_send_crlf(M2MB_ATP_INSTANCE_T& instance) { write_and_tell(instance, kLineEnd); }

bool has_room(const M2MB_ATP_INSTANCE_T& instance, std::size_t length) {
    const int wanted = static_cast<int>(length) + kBesideText;
    return VSD_TxFreeSpace(instance.user_port) >= std::min(wanted, VSD_TxSize(instance.user_port));
}

void send_unsolicited(M2MB_ATP_INSTANCE_T& instance, std::string_view line) {
    line = line.substr(0, room_for_text(instance));  // first: it counts all line ends
    start_response(instance);
    write(instance, line);
    write_and_tell(instance, "\r\n\r\n");
}

}  // namespace atp

int m2mb_atp_msgout(M2MB_ATP_T*, std::uint32_t number, const char* text) {
    return m2mb_atp_msgout_bytes(number, text, text != nullptr ? std::strlen(text) : 0);
}

int m2mb_atp_msgout_bytes(std::uint32_t number, const char* bytes, std::size_t size) {
    atp::M2MB_ATP_INSTANCE_T* instance = atp::find_instance(number);
    if (instance == nullptr || bytes == nullptr) {
        TRACE(ERROR, "INVALID BUFFER");
        return m2mb::kInvalid;
    }
    if (atp::m2mb_atp_send_string_on_instance(*instance, {bytes, size})) return m2mb::kDone;
    TRACE(ERROR, "OUTPUT BUFFER IS FULL");
    return m2mb::kFailed;
}
