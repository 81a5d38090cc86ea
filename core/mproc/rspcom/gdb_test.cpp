// The real debugger at the other end.
#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <fstream>
#include <iterator>
#include <string>

#include "core/buses/sio/byte_port.h"
#include "core/buses/uart/uart.h"
#include "core/kernel/testing.h"
#include "core/mproc/rspcom/rspcom.h"
#include "platform/hw/clock.h"
#include "platform/hw/uart/uart.h"
#include "platform/log/log.h"

namespace {

// A stopped program whose registers are all 0. To everything else the answer is empty, which says
// that it isn't served.
void answer(rspcom_handle client, std::uint32_t, const void* data, std::uint32_t length) {
    // The data carries no terminator, so its length bounds the copy. An empty packet is harmless
    // below: `packet[0]` of an empty string reads as a null character.
    const std::string packet(static_cast<const char*>(data), length);
    std::string reply;
    if (packet == "?") reply = "S05";
    // Sixteen registers of four bytes, two hex digits to a byte: 128 characters.
    if (packet == "g") reply = std::string(16 * 8, '0');
    if (packet[0] == 'm') reply = "E01";
    EXPECT_EQ(rspcom_send(client, 0, reply.data(), reply.size()), 0);
}

// Returns only in the parent, with the child's id. The child either becomes gdb or leaves with
// 127, the status by which the test knows that gdb could not be run.
pid_t start_gdb(const std::string& port, const std::string& output) {
    const pid_t child = ::fork();
    if (child != 0) return child;
    const int file = ::open(output.c_str(), O_WRONLY | O_CREAT | O_TRUNC, 0600);
    ::dup2(file, STDOUT_FILENO);
    ::dup2(file, STDERR_FILENO);
    const std::string target = "target remote 127.0.0.1:" + port;
    ::execlp("gdb-multiarch", "gdb-multiarch", "-nx", "-batch", "-ex", "set architecture arm",
             "-ex", target.c_str(), "-ex", "maintenance packet ?", nullptr);
    ::_exit(127);
}

// Polls instead of blocking in `waitpid`: gdb ends only after the link has answered it, and the
// sleeps give the link's tasks time to do so.
int status_of(pid_t child) {
    int status = 0;
    while (::waitpid(child, &status, WNOHANG) == 0) testing_kernel::sleep_ms(10);
    return WEXITSTATUS(status);
}

TEST(Rspcom, GdbGetsTheClientsAnswer) {
    // gdb is a real process and waits in the host's time.
    hw::clock_mode(hw::ClockMode::kHost);
    ASSERT_TRUE(hw::uart_connect(0, "none"));
    // TCP port 0 lets the system pick a free one; its number is known only from the log.
    ASSERT_TRUE(hw::uart_connect(2, "tcp:0"));
    std::string log;
    log_capture(&log);
    ASSERT_TRUE(hw::uarts_start());
    log_capture(nullptr);
    // The digits after the last colon, without the log's final character: for a log ending in
    // ":40123\n" the length works out as 5.
    const std::string port = log.substr(log.rfind(':') + 1, log.size() - log.rfind(':') - 2);

    testing_kernel::run([&] {
        dsm_init();
        sio::byte_ports_init();
        testing_kernel::spawn("ports", 47, [] { sio::serve_byte_ports(); });
        uart_init();
        rspcom_init();
        rspcom_xport_sio_init();
        const rspcom_client client{0, "test", nullptr, answer};
        rspcom_handle handle;
        ASSERT_EQ(rspcom_register_client(&client, &handle), 0);

        // The process id keeps runs at the same time from sharing a file.
        const std::string output = testing::TempDir() + "gdb_test_" + std::to_string(::getpid());
        const int status = status_of(start_gdb(port, output));
        std::ifstream file(output);
        const std::string said{std::istreambuf_iterator(file), {}};
        ::unlink(output.c_str());
        ASSERT_NE(127, status) << "gdb-multiarch is not installed";
        EXPECT_NE(said.find("received: \"S05\""), std::string::npos) << said;
    });
}

}  // namespace
