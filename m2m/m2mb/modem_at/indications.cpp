// What the service tells, handed to the functions that have registered for it.
#include <array>
#include <cstring>
#include <iterator>

#include "core/buses/vsd/vsd.h"
#include "m2m/m2mb/modem_at/client.h"
#include "m2m/m2mb/modem_at/modem_at.h"
#include "m2m/m2mb/trace/trace.h"
#include "platform/bytes/bytes.h"
#include "platform/modem/idl/m2m.h"

TRACE_SOURCE("m2m_pcx_at_clnt", TC_PCX);

namespace {

struct Slot {
    m2m_pcx_at_callback callback = nullptr;
    void* buffer = nullptr;
    std::uint32_t size = 0;

    void call(std::uint32_t first, std::uint32_t second, std::uint32_t third = 0) const {
        if (callback != nullptr) callback(first, second, third);
    }
};
std::array<Slot, 8> slots;

constexpr std::uint32_t kLastParserSlot = 5;

void on_text(const m2m_text& text) {
    const Slot& slot = slots[M2M_PCX_AT_TEXT];
    const std::uint32_t length = std::strlen(text.line) + 5;  // with two codes and the NUL
    if (slot.callback == nullptr || slot.buffer == nullptr || slot.size < length) return;
    ByteWriter out(slot.buffer, slot.size);
    out.le16(static_cast<std::uint16_t>(text.first));
    out.le16(static_cast<std::uint16_t>(text.second));
    out.bytes(text.line, length - 4);
    slot.call(reinterpret_cast<std::uint32_t>(slot.buffer), length);
}

void on_parser_state(const m2m_port_state& change) {
    constexpr const char* kNames[] = {"IDLE", "RUNNING", "COMMAND", "ONLINE",
                                      "OPEN", "CLOSED",  "CMUX",    "NO CMUX"};
    if (change.state >= std::size(kNames)) {
        TRACE(ERROR, "unknown state [%u]", unsigned(change.state));
        return;
    }
    TRACE(DEBUG, "port %u: %s", unsigned(change.port), kNames[change.state]);
    std::uint32_t device = 0;
    if (!m2m_vsd_smd2vsd(change.port, &device)) {
        TRACE(ERROR, "ERROR invalid device [%u]", unsigned(change.port));
        return;
    }
    const std::uint32_t slot = device + M2M_PCX_AT_PARSER;
    if (slot > kLastParserSlot) {
        TRACE(ERROR, "ERROR invalid callback index [%u]", unsigned(slot));
        return;
    }
    slots[slot].call(device, change.state, change.value);
}

void on_level(const m2m_level& change) {
    slots[M2M_PCX_AT_LEVEL].call(static_cast<std::uint32_t>(change.level), change.dtr);
    if (change.level == -1) slots[M2M_PCX_AT_DTR].call(0, change.dtr);
}

template <typename Indication>
bool decode(pcx_client_handle client, std::uint32_t message, const void* buffer,
            std::uint32_t length, Indication* out) {
    const std::int32_t result = pcx::decode(client, message, buffer, length, out);
    if (result == kPcxOk) return true;
    TRACE(ERROR, "decode indication message Failed [%d]", int{result});
    return false;
}

}  // namespace

int m2m_pcx_at_cb_register(std::uint32_t slot, m2m_pcx_at_callback callback, void* buffer,
                           std::uint32_t size) {
    if (slot >= slots.size()) return -2;
    slots[slot] = {callback, buffer, size};
    return 0;
}

void modem_at::tell_level(const m2m_level_answer& now) {
    slots[M2M_PCX_AT_LEVEL].call(now.level, now.dtr);
}

void modem_at::tell_parsers_gone() {
    for (std::uint32_t slot = M2M_PCX_AT_PARSER; slot <= kLastParserSlot; ++slot) {
        slots[slot].call(slot - M2M_PCX_AT_PARSER, M2M_PCX_AT_GONE);
    }
}

void modem_at::on_indication(pcx_client_handle client, std::uint32_t message, void* buffer,
                             std::uint32_t length, void*) {
    if (buffer == nullptr || length == 0) return;
    const auto read = [=](auto& indication) {
        return decode(client, message, buffer, length, &indication);
    };
    if (message == kM2mText) {
        if (m2m_text_ind text; read(text)) on_text(text.arguments);
    } else if (message == kM2mParserState) {
        if (m2m_parser_state_ind state; read(state)) on_parser_state(state.state);
    } else if (message == kM2mLevel) {
        if (m2m_level_ind level; read(level)) on_level(level.change);
    }
}
