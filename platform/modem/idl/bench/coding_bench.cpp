// The two largest answers that are asked for often, coded and decoded, against copying the same
// bytes.
#include <benchmark/benchmark.h>

#include <cstring>
#include <memory>
#include <vector>

#include "platform/modem/idl/nas.h"
#include "platform/modem/idl/wds.h"

namespace {

template <class Item, std::size_t Size>
void fill(std::uint32_t& count, Item (&)[Size]) {
    count = Size;
}

nas_cell_location_resp all_cells() {
    nas_cell_location_resp out{};
    out.gsm_present = out.utran_present = out.lte_present = out.other_lte_present = 1;
    out.lte_gsm_present = out.lte_utran_present = 1;
    out.rrc_state_present = out.emm_state_present = out.timing_advance_present = 1;
    fill(out.gsm.neighbours_count, out.gsm.neighbours);
    fill(out.utran.neighbours_count, out.utran.neighbours);
    fill(out.utran.gsm_count, out.utran.gsm);
    fill(out.lte.cells_count, out.lte.cells);
    const auto fill_frequencies = [](auto& group) {
        fill(group.frequencies_count, group.frequencies);
        for (auto& frequency : group.frequencies) fill(frequency.cells_count, frequency.cells);
    };
    fill_frequencies(out.other_lte);
    fill_frequencies(out.lte_gsm);
    fill_frequencies(out.lte_utran);
    return out;
}

wds_list_contexts_resp thirty_profiles() {
    wds_list_contexts_resp out{};
    out.contexts_present = 1;
    fill(out.contexts_count, out.contexts);
    for (auto& context : out.contexts) std::strcpy(context.apn, "internet.operator.example");
    return out;
}

template <class Structure>
struct Message {
    pcx_service_object service;
    std::uint32_t id;
    std::unique_ptr<Structure> structure;
    std::vector<std::uint8_t> bytes = {};

    Message(pcx_service_object from, std::uint32_t message, const Structure& value)
        : service(from), id(message), structure(std::make_unique<Structure>(value)) {
        bytes.resize(pcx_idl_message_most(service, kPcxResponse, id));
        std::uint32_t length = 0;
        encode(length);
        bytes.resize(length);
    }
    std::int32_t encode(std::uint32_t& length) {
        return pcx_idl_message_encode(service, kPcxResponse, id, structure.get(), sizeof(Structure),
                                      bytes.data(), bytes.size(), &length);
    }
    std::int32_t decode() {
        return pcx_idl_message_decode(service, kPcxResponse, id, bytes.data(), bytes.size(),
                                      structure.get(), sizeof(Structure));
    }
};

auto cells() { return Message{kNasService, 67, all_cells()}; }
auto profiles() { return Message{kWdsService, 0xF1, thirty_profiles()}; }

template <auto make>
void encode(benchmark::State& state) {
    auto message = make();
    for (auto _ : state) {
        std::uint32_t length = 0;
        if (message.encode(length) != kPcxOk) state.SkipWithError("not coded");
    }
    state.SetBytesProcessed(state.iterations() * message.bytes.size());
}

template <auto make>
void decode(benchmark::State& state) {
    auto message = make();
    for (auto _ : state) {
        if (message.decode() != kPcxOk) state.SkipWithError("not decoded");
    }
    state.SetBytesProcessed(state.iterations() * message.bytes.size());
}

template <auto make>
void copy(benchmark::State& state) {
    const auto message = make();
    std::vector<std::uint8_t> to(message.bytes.size());
    for (auto _ : state) {
        std::memcpy(to.data(), message.bytes.data(), to.size());
        benchmark::DoNotOptimize(to.data());
        benchmark::ClobberMemory();
    }
    state.SetBytesProcessed(state.iterations() * to.size());
}

BENCHMARK(encode<cells>);
BENCHMARK(decode<cells>);
BENCHMARK(copy<cells>);
BENCHMARK(encode<profiles>);
BENCHMARK(decode<profiles>);
BENCHMARK(copy<profiles>);

}  // namespace
