#include "core/services/diag/diagpkt/dispatch.h"

#include "core/services/diag/diagpkt/registry.h"
#include "core/services/diag/diagpkt/responses.h"
#include "platform/bytes/bytes.h"

namespace {

bool (*is_allowed)(const void* request, std::size_t length) = nullptr;

diagpkt_peer peer;

// The two that ask for a version are the other processor's when it wants them.
bool is_given_away(const diagpkt::Address& address) {
    return address.subsystem == kDiagNone && (address.code == 0 || address.code == 124) &&
           diagpkt::peer_serves(address);
}

void* forward(const void* request, std::size_t length) {
    if (peer.forward != nullptr && peer.forward(request, length)) return nullptr;
    return diagpkt_err_rsp(kDiagBadCommand, request, length);
}

bool is_subsystem(std::uint8_t command) {
    return command == kDiagSubsystem || command == kDiagSubsystem2;
}

void* serve(const void* request, std::size_t length) {
    ByteReader in(request, length);
    diagpkt::Address address{.code = in.u8()};
    if (is_subsystem(static_cast<std::uint8_t>(address.code))) {
        address.kind = address.code == kDiagSubsystem2 ? kDiagSubsystem2 : kDiagNone;
        address.subsystem = in.u8();
        address.code = in.le16();
    }
    if (!in.ok()) return diagpkt_err_rsp(kDiagBadLength, request, length);
    if (is_allowed != nullptr && !is_allowed(request, length)) return nullptr;

    const auto [table, handler] =
        is_given_away(address) ? diagpkt::Match{} : diagpkt::find(address);
    if (table == nullptr && diagpkt::peer_serves(address)) return forward(request, length);
    if (handler == nullptr) return diagpkt_err_rsp(kDiagBadCommand, request, length);
    if (table->port >= 0) return forward(request, length);
    void* response = handler(request, static_cast<std::uint16_t>(length));
    if (table->proc_id == kDiagEverywhere && peer.served_everywhere != nullptr) {
        peer.served_everywhere(address.subsystem, address.code);
    }
    return response;
}

}  // namespace

void diagpkt_process(const void* request, std::size_t length, diagpkt_completion completion,
                     std::uint32_t parameter) {
    if (length == 0) return;
    diagpkt::next_completion = {completion, parameter};
    diagpkt_commit(serve(request, length));
    const auto left = std::exchange(diagpkt::next_completion, {});
    if (left.call != nullptr) left.call(nullptr, 0, left.parameter);
}

void diagpkt_set_peer(const diagpkt_peer& other) { peer = other; }

void diagpkt_set_filter(bool (*allowed)(const void* request, std::size_t length)) {
    is_allowed = allowed;
}

std::uint8_t diagpkt_subsys_get_id(const void* packet) {
    ByteReader in(packet, 4);
    return is_subsystem(in.u8()) ? in.u8() : kDiagNone;
}

std::uint16_t diagpkt_subsys_get_cmd_code(const void* packet) {
    ByteReader in(packet, 4);
    if (!is_subsystem(in.u8())) return 0xFFFF;
    in.skip(1);
    return in.le16();
}
