/*
 * Sends requests to a firmware service and matches each response with its callback. A request
 * waits in `open_` under its transaction number until the fitting response comes or its server
 * goes away. Either way the entry leaves the map before the callback runs. Indications belong to
 * no request and go straight to `indicated`.
 */
#include "platform/modem/node/caller.h"

#include "platform/log/log.h"

namespace modem {

void Caller::request_raw(std::uint16_t message, std::span<const std::uint8_t> elements,
                         RawAnswer answered) {
    const auto server = find_server(server_);
    if (!server) return answered(nullptr);
    std::vector<std::uint8_t> bytes(pcx_header::kSize + elements.size());
    ByteWriter out(bytes);
    const std::uint16_t transaction = ++last_transaction_;
    pcx_header{kPcxRequest, transaction, message, static_cast<std::uint16_t>(elements.size())}
        .write(out);
    out.bytes(elements);
    open_[transaction] = {message, *server, std::move(answered)};
    Port::send(*server, bytes);
}

void Caller::send(std::uint16_t message, const void* structure, std::uint32_t size,
                  RawAnswer answered) {
    std::vector<std::uint8_t> elements(pcx_idl_message_most(service_, kPcxRequest, message));
    std::uint32_t length = 0;
    if (pcx_idl_message_encode(service_, kPcxRequest, message, structure, size, elements.data(),
                               elements.size(), &length) != kPcxOk) {
        log_line("modem: request %u to service %u cannot be coded", message,
                 static_cast<unsigned>(server_.service));
        return answered(nullptr);
    }
    // Only the bytes that the encoder wrote are sent, not the whole buffer.
    request_raw(message, std::span(elements).first(length), std::move(answered));
}

void Caller::received(ipc::Address, std::span<const std::uint8_t> message) {
    ByteReader in(message);
    pcx_header header;
    if (!header.read(in) || header.kind == kPcxRequest) {
        return log_line("modem: a message of %zu bytes from service %u dropped", message.size(),
                        static_cast<unsigned>(server_.service));
    }
    const auto elements = in.rest();
    if (header.kind == kPcxIndication) {
        if (indicated) indicated(header.message, elements);
        return;
    }
    const auto found = open_.find(header.transaction);
    // A response to a request that was already given up is ignored. One with the wrong message
    // number is too, and its request stays open.
    if (found == open_.end() || found->second.message != header.message) return;
    const RawAnswer answered = std::move(found->second.answered);
    open_.erase(found);
    answered(&elements);
}

void Caller::lose(ipc::Address address) {
    // The callbacks are gathered first and run last, because one of them may make a new request
    // and so change `open_` during the loop.
    std::vector<RawAnswer> lost;
    for (auto& [transaction, open] : open_) {
        if (open.server == address) lost.push_back(std::move(open.answered));
    }
    std::erase_if(open_, [&](const auto& open) { return open.second.server == address; });
    for (const RawAnswer& answered : lost) answered(nullptr);
}

}  // namespace modem
