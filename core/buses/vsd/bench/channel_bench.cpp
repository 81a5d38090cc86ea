// From the modem's channel to a virtual device in pieces of 1024 bytes, through a client like the
// serial bridge; against socat between two pseudo-terminals.
#include <array>
#include <cstdint>

#include "core/buses/sio/byte_port.h"
#include "core/buses/sio/testing.h"
#include "core/buses/smd_sio/smd_sio.h"
#include "core/buses/uart/bench/socat.h"
#include "core/buses/vsd/vsd.h"
#include "core/kernel/testing.h"
#include "platform/modem/channels/channels.h"

namespace {

constexpr std::size_t kPiece = 1024;

void channel_to_device(benchmark::State& state) {
    static std::int16_t device_port;
    sio::testing::QueuedStream device(kSioVirtual);
    sio::testing::QueuedStream channel(
        kSioModemAt[0], [](dsm_item_type* packet) { sio_transmit(device_port, packet); });
    device_port = device.id();

    modem::ChannelEnd& modem = modem::channel(kSioModemAt[0]).modem;
    std::array<std::uint8_t, kPiece> piece{};
    for (auto _ : state) {
        modem.write(piece);
        for (std::size_t got = 0; got < kPiece;) {
            got += m2m_vsd_tx_usr_data(0, piece.data(), piece.size());
        }
    }
    state.SetBytesProcessed(state.iterations() * kPiece);
}
BENCHMARK(channel_to_device);

BENCHMARK(socat_between_terminals)->Arg(kPiece)->UseRealTime();

}  // namespace

int main(int argc, char** argv) {
    benchmark::Initialize(&argc, argv);
    testing_kernel::run([] {
        dsm_init();
        sio::byte_ports_init();
        smd_register();
        m2m_vsd_init();
        testing_kernel::spawn("smdtask", 47, [] { sio::serve_byte_ports(); });
        benchmark::RunSpecifiedBenchmarks();
    });
}
