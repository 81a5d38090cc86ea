// Parsing a registration, beside libcoap.
#include <benchmark/benchmark.h>
#include <coap3/coap.h>

#include <vector>

#include "platform/coap/coap.h"

namespace {

std::vector<std::uint8_t> registration() {
    static constexpr std::uint8_t kToken[] = {1, 2, 3, 4};
    static constexpr std::uint8_t kLinks[] =
        "</1/1>,</2>,</3/0>,</4/0>,</5/0>,</6/0>,</7/0>,</10/0>,</11/0>,</16/0>,</33211/0>";
    std::vector<std::uint8_t> bytes(256);
    bytes.resize(coap_kit::serialise(
        {.code = coap_kit::kPost,
         .token = coap_kit::Token(kToken),
         .uri_path = "rd",
         .uri_query = "ep=urn:imei:490154203237518&lt=200&b=U&lwm2m=1.0&sms=15550001111",
         .content_format = 40,
         .payload = kLinks},
        bytes));
    return bytes;
}

// With the copy that it needs because it changes the bytes.
void firmware_parses(benchmark::State& state) {
    const std::vector<std::uint8_t> bytes = registration();
    std::vector<std::uint8_t> copy;
    for (auto _ : state) {
        copy = bytes;
        coap_kit::Message message;
        if (coap_kit::parse(copy, &message).code != 0) state.SkipWithError("not parsed");
        benchmark::DoNotOptimize(message);
    }
}
BENCHMARK(firmware_parses);

void libcoap_parses(benchmark::State& state) {
    const std::vector<std::uint8_t> bytes = registration();
    coap_pdu_t* message = coap_pdu_init(COAP_MESSAGE_CON, COAP_EMPTY_CODE, 0, 1152);
    for (auto _ : state) {
        if (!coap_pdu_parse(COAP_PROTO_UDP, bytes.data(), bytes.size(), message)) {
            state.SkipWithError("not parsed");
        }
    }
    coap_delete_pdu(message);
}
BENCHMARK(libcoap_parses);

}  // namespace
