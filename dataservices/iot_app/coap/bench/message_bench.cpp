// Parsing and serialising a registration.
#include <benchmark/benchmark.h>

#include "core/kernel/bench/main.cpp"
#include "dataservices/iot_app/coap/bench/registration.h"
#include "dataservices/iot_app/coap/message.h"

std::string registration::bytes() {
    coap_message message;
    coap_message_init(&message, coap::kConfirmable, coap::kPost, 1);
    std::string query;
    for (const std::string_view item : kQueries) (query += item) += '&';
    coap_set_token(&message, "abcd", 4);
    coap_set_uri_path(&message, "rd");
    coap_set_content_format(&message, 40);
    coap_set_uri_query(&message, query);
    coap_set_payload(&message, kLinks.data(), kLinks.size());
    std::uint8_t bytes[coap::kLongestDatagram];
    const std::size_t length = coap_message_serialize(&message, bytes, sizeof bytes);
    coap_free_option_lists(&message);
    return {bytes, bytes + length};
}

namespace {

void firmware_parses(benchmark::State& state) {
    const std::string bytes = registration::bytes();
    for (auto _ : state) {
        coap_message parsed;
        if (coap_message_parse(&parsed, bytes.data(), bytes.size()) != 0) {
            state.SkipWithError("not parsed");
        }
        coap_message_free(coap_parsed_record(parsed));
    }
}
BENCHMARK(firmware_parses);

void firmware_serialises(benchmark::State& state) {
    const std::string bytes = registration::bytes();
    const coap::Memory heap;
    coap_message message;
    if (coap_message_parse(&message, bytes.data(), bytes.size()) != 0) return;
    for (auto _ : state) {
        const std::size_t size = coap_message_size_estimate(&message);
        auto* const packet = static_cast<std::uint8_t*>(heap.allocate(size));
        benchmark::DoNotOptimize(coap_message_serialize(&message, packet, size));
        heap.release(packet);
    }
    coap_message_release(&message);
}
BENCHMARK(firmware_serialises);

}  // namespace
