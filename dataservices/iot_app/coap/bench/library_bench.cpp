// The peer: libcoap. Its names clash with the firmware's, hence a file of its own.
#include <benchmark/benchmark.h>
#include <coap3/coap.h>

#include "dataservices/iot_app/coap/bench/registration.h"

namespace {

const std::uint8_t* at(std::string_view text) {
    return reinterpret_cast<const std::uint8_t*>(text.data());
}

void libcoap_parses(benchmark::State& state) {
    const std::string bytes = registration::bytes();
    for (auto _ : state) {
        coap_pdu_t* message = coap_pdu_init(COAP_MESSAGE_CON, COAP_EMPTY_CODE, 0, 1152);
        if (!coap_pdu_parse(COAP_PROTO_UDP, at(bytes), bytes.size(), message)) {
            state.SkipWithError("not parsed");
        }
        coap_delete_pdu(message);
    }
}
BENCHMARK(libcoap_parses);

void libcoap_builds(benchmark::State& state) {
    for (auto _ : state) {
        coap_pdu_t* message = coap_pdu_init(COAP_MESSAGE_CON, COAP_REQUEST_CODE_POST, 1, 1152);
        coap_add_token(message, 4, at("abcd"));
        coap_add_option(message, COAP_OPTION_URI_PATH, 2, at("rd"));
        coap_add_option(message, COAP_OPTION_CONTENT_FORMAT, 1, at("\x28"));
        for (const std::string_view query : registration::kQueries) {
            coap_add_option(message, COAP_OPTION_URI_QUERY, query.size(), at(query));
        }
        coap_add_data(message, registration::kLinks.size(), at(registration::kLinks));
        coap_delete_pdu(message);
    }
}
BENCHMARK(libcoap_builds);

}  // namespace
