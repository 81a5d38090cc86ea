// A download into a file, beside a bare loop that receives and writes the same bytes, and beside
// curl. Every command waits a second: compare the processor times.
#include <benchmark/benchmark.h>

#include "core/power/npa/npa.h"
#include "m2m/ftpc/ftpc.h"
#include "m2m/m2mb/fs/fs.h"
#include "m2m/m2mb/pdp/testing.h"
#include "platform/testing/server.h"

namespace {

constexpr std::uint32_t kBytes = 4'000'000;
constexpr char kSettings[] = R"(listen=YES
listen_address=127.0.0.1
listen_port={port}
run_as_launching_user=YES
seccomp_sandbox=NO
anonymous_enable=YES
ftp_username={user}
anon_root={folder}/files
pasv_address=10.0.2.2
)";

std::uint16_t g_ftp_port, g_web_port;

void check_file(benchmark::State& state) {
    M2MB_FS_STAT_T status{};
    m2mb_fs_stat("/got", &status);
    if (status.size != kBytes) state.SkipWithError("the file has not arrived");
    m2mb_fs_unlink("/got");
    state.SetBytesProcessed(kBytes);
}

void through_the_client(benchmark::State& state) {
    m2mb_ftpc_handle* ftp = nullptr;
    m2mb_ftpc_init(&ftp, nullptr, nullptr);
    m2mb_ftpc_connect(ftp, ("10.0.2.2:" + std::to_string(g_ftp_port)).c_str());
    m2mb_ftpc_login(ftp, "anonymous", "me");
    ftpc_xfer_info local{.path = "/got"};
    for (auto _ : state) m2mb_ftpc_get(ftp, &local, "a", M2MB_FTPC_BINARY);
    m2mb_ftpc_deinit(ftp);
    check_file(state);
}

void bare_loop(benchmark::State& state) {
    const testing_inet::Socket socket(sock::kInet, sock::kStream);
    socket.connect(testing_inet::at(testing_net::kGateway, g_web_port));
    for (auto _ : state) {
        M2MB_FS_FILE_T* file = m2mb_fs_fopen("/got", "wb");
        socket.send("GET /a\r\n");  // the oldest form has no header in its answer
        char piece[8192];
        for (int count; (count = dxi_recv(socket, piece, sizeof piece, 0)) > 0;) {
            m2mb_fs_fwrite(piece, 1, count, file);
        }
        m2mb_fs_fclose(file);
    }
    check_file(state);
}

void curl(benchmark::State& state) {
    const std::string url = "ftp://127.0.0.1:" + std::to_string(g_ftp_port) + "/a";
    for (auto _ : state) testing_host::shell("curl -so /dev/null " + url);
    state.SetBytesProcessed(kBytes);
}

BENCHMARK(through_the_client)->Iterations(1)->UseRealTime()->Unit(benchmark::kMillisecond);
BENCHMARK(bare_loop)->Iterations(1)->UseRealTime()->Unit(benchmark::kMillisecond);
BENCHMARK(curl)->Iterations(1)->UseRealTime()->Unit(benchmark::kMillisecond);

}  // namespace

int main(int argc, char** argv) {
    benchmark::Initialize(&argc, argv);
    const testing_host::Server files({"vsftpd {folder}/conf", {{"conf", kSettings}}});
    const testing_host::Server web(testing_host::nginx());
    files.put("files/a", testing_inet::pattern(kBytes));
    web.put("www/a", testing_inet::pattern(kBytes));
    g_ftp_port = files.port();
    g_web_port = web.port();
    hw::clock_mode(hw::ClockMode::kHost);
    testing_m2mb::run({.modem = true, .starts = {npa_init, testing_pdp::start}}, [] {
        testing_pdp::Client context;
        context.activate(1);
        benchmark::RunSpecifiedBenchmarks();
    });
}
