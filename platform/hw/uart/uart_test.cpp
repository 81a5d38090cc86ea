/*
 * Runs the ports against real far ends: pseudo-terminals opened through a symbolic link, a TCP
 * connection to this machine, and child processes on a terminal of their own. A test chooses the
 * far ends, starts them, then plays the host with system calls while it reads and writes the port
 * from the module's side. The host's moves show only after the devices have had time to work, so a
 * test waits with `until` or `event` before it checks lines or received bytes.
 */
#include "platform/hw/uart/uart.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <linux/capability.h>
#include <netinet/in.h>
#include <pty.h>
#include <signal.h>
#include <sys/ioctl.h>
#include <sys/socket.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <termios.h>
#include <unistd.h>

#include <cstring>
#include <filesystem>
#include <fstream>
#include <functional>
#include <string>

#include "platform/hw/clock.h"
#include "platform/hw/interrupts.h"
#include "platform/hw/processor.h"
#include "platform/hw/reset.h"
#include "platform/hw/uart/testing.h"
#include "platform/log/log.h"

namespace {

using namespace hw;

// The process number keeps test programs that run side by side apart. Two calls with the same name
// in one process give the same path.
std::string temporary(const char* name) {
    return testing::TempDir() + name + std::to_string(::getpid());
}

// Lets the devices work until something has happened, at most for half a minute.
bool until(const std::function<bool()>& happened) {
    // The host acts in real time, so the limit has to be counted in it. The mode stays set after
    // the return.
    clock_mode(ClockMode::kHost);
    const std::uint64_t end = clock_now() + 30 * kCountsPerSecond;
    // The condition is looked at before the limit, so what has already happened needs no wait.
    while (!happened()) {
        if (clock_now() > end) return false;
        busy_wait(kCountsPerSecond / 1000);
    }
    return true;
}

// Reads once and cuts the string to what came, so an empty one means that nothing was there. The
// default size is larger than the short texts of the tests: a read that gets fewer bytes than it
// asked for is what ends `kUartReceived`.
std::string read_port(unsigned port, std::size_t size = 100) {
    std::string bytes(size, '\0');
    bytes.resize(uart_read(port, bytes.data(), size));
    return bytes;
}
// Reads once, at most 100 bytes, and blocks unless the file was opened with O_NONBLOCK. The end of
// the file and an error both give an empty string, since a count of -1 is raised to 0.
std::string read_file(int file) {
    char bytes[100];
    const ssize_t count = ::read(file, bytes, sizeof bytes);
    return {bytes, static_cast<std::size_t>(std::max<ssize_t>(count, 0))};
}

// The event must have been selected before, or this waits the full half minute and fails. Asking
// also uses up a change of the lines, which is told once.
bool event(unsigned port, std::uint32_t wanted) {
    return until([=] { return (uart_events(port) & wanted) != 0; });
}

TEST(Uart, ChoiceOfTheHost) {
    // A name has to match as a whole: "ptys" has a letter too many, "pty:" lacks its link, 70000
    // is above the highest TCP port, 65535, and "1x" has a rest behind the number.
    constexpr struct {
        unsigned port;
        const char* host;
        bool known;
    } kCases[] = {
        {0, "stdio", true},    {0, "pty", true},        {1, "pty:tty", true}, {1, "none", true},
        {0, "pty:", false},    {0, "", false},          {0, "tcp:1", false},  {1, "ptys", false},
        {2, "tcp:4000", true}, {2, "pty", true},        {2, "stdio", false},  {2, "none", false},
        {2, "tcp:", false},    {2, "tcp:70000", false}, {2, "tcp:1x", false},
    };
    for (const auto& one : kCases) {
        EXPECT_EQ(uart_connect(one.port, one.host), one.known) << one.port << one.host;
    }
}

TEST(Uart, PseudoTerminal) {
    clock_mode(ClockMode::kHost);
    const std::string link = temporary("uart");
    // Keeps port 0 away from the test's own input and output.
    ASSERT_TRUE(uart_connect(0, "none"));
    ASSERT_TRUE(uart_connect(1, ("pty:" + link).c_str()));
    ASSERT_TRUE(uarts_start());
    EXPECT_FALSE(uart_exists(2));
    // Static, because a handler passed as a plain function pointer can capture nothing.
    static int interrupts;
    interrupt_register(
        kUartLine + 1, [](void*) { ++interrupts; }, nullptr, Trigger::kHighLevel);

    // Nobody has it open: what the module sends waits.
    uart_select(1, kUartReceived | kUartLines);
    EXPECT_EQ(uart_lines(1), 0u);
    // The write takes 0 of the 5 bytes, so they stay with the caller. They are not sent again
    // here, and the host's first read below must not show them.
    EXPECT_EQ(uart_write(1, "early", 5), 0u);

    // A host program that sets nothing gets no echo and no changed line ends.
    int host = ::open(link.c_str(), O_RDWR | O_NOCTTY);
    ASSERT_TRUE(event(1, kUartLines));
    EXPECT_GT(interrupts, 0);
    EXPECT_EQ(uart_lines(1), kUartDtr | kUartCts);
    // To the host's terminal these are input. With the usual settings it would turn the carriage
    // return into a line feed and take 26, Ctrl-Z, as the suspend key; an echo would turn up in
    // the port's next read.
    EXPECT_EQ(uart_write(1, "a\r\n\x1a", 4), 4u);
    EXPECT_EQ(read_file(host), "a\r\n\x1a");
    EXPECT_EQ(::write(host, "AT\r\x03", 4), 4);
    ASSERT_TRUE(event(1, kUartReceived));
    EXPECT_EQ(read_port(1), "AT\r\x03");
    // Both selected events are down: the wait above has used up the change of the lines, and the
    // read got 4 bytes of the 100 it asked for.
    EXPECT_EQ(uart_events(1), 0u);

    // The last bytes are there although the host has gone, and none of them come twice.
    uart_select(1, kUartLines);
    // Received bytes are not selected while the host leaves. The lines have to drop although three
    // bytes are unread, and selecting them afterwards must still find them.
    EXPECT_EQ(::write(host, "bye", 3), 3);
    ::close(host);
    ASSERT_TRUE(event(1, kUartLines));
    EXPECT_EQ(uart_lines(1), 0u);
    uart_select(1, kUartReceived);
    ASSERT_TRUE(event(1, kUartReceived));
    EXPECT_EQ(read_port(1), "bye");
    EXPECT_EQ(uart_events(1), 0u);

    host = ::open(link.c_str(), O_RDWR | O_NOCTTY);
    // Sent without waiting for the lines: what a program writes right after opening must not get
    // lost in the change of hosts.
    EXPECT_EQ(::write(host, "again", 5), 5);
    ASSERT_TRUE(event(1, kUartReceived));
    EXPECT_EQ(read_port(1), "again");
    ::close(host);
}

TEST(Uart, TheNextProgramGetsNothingThatWasMeantForTheLast) {
    const std::string link = temporary("uart");
    ASSERT_TRUE(uart_connect(0, ("pty:" + link).c_str()));
    ASSERT_TRUE(uarts_start());
    int host = ::open(link.c_str(), O_RDWR | O_NOCTTY);
    const std::string unread(100'000, 'u');
    // How much is taken depends on the terminal's buffers, so the test asks only for more than
    // nothing. It leaves bytes that this host never reads.
    EXPECT_GT(uart_write(0, unread.data(), unread.size()), 0u);
    ::close(host);
    ASSERT_TRUE(until([] { return uart_lines(0) == 0; }));
    // All 7 bytes count as written although they go nowhere. Before the first program came, the
    // same call would have returned 0.
    EXPECT_EQ(uart_write(0, "between", 7), 7u);

    host = ::open(link.c_str(), O_RDWR | O_NOCTTY);
    EXPECT_EQ(uart_write(0, "new", 3), 3u);
    // Leftover bytes of either earlier write would stand in front of "new" in this read.
    EXPECT_EQ(read_file(host), "new");
    ::close(host);
}

// The superuser's right to open it all the same.
void give_up_privileges() {
    // Process number 0 means the caller. Version 3 of the interface splits the capabilities into
    // two sets of 32 bits, hence the array of two.
    __user_cap_header_struct header{_LINUX_CAPABILITY_VERSION_3, 0};
    __user_cap_data_struct sets[2]{};
    ASSERT_EQ(::syscall(SYS_capget, &header, sets), 0);
    // CAP_SYS_ADMIN is number 21, so its bit lies in the first set. Linux lets a holder open a
    // terminal that is marked exclusive, and the check for a failing open below would then not
    // hold.
    sets[0].effective &= ~(1u << CAP_SYS_ADMIN);
    ASSERT_EQ(::syscall(SYS_capset, &header, sets), 0);
}

TEST(Uart, AProgramThatKeptThePortForItselfLeavesItToOthers) {
    give_up_privileges();
    const std::string link = temporary("uart");
    ASSERT_TRUE(uart_connect(0, ("pty:" + link).c_str()));
    ASSERT_TRUE(uarts_start());
    for (const char* text : {"one", "two"}) {
        const int host = ::open(link.c_str(), O_RDWR | O_NOCTTY);
        // In the second round this succeeds only if the first program's exclusive mark went away
        // with it.
        ASSERT_GE(host, 0) << text;
        ASSERT_TRUE(until([] { return uart_lines(0) != 0; }));
        ASSERT_EQ(::ioctl(host, TIOCEXCL), 0);
        EXPECT_EQ(::open(link.c_str(), O_RDWR | O_NOCTTY), -1);
        EXPECT_EQ(::write(host, text, 3), 3);
        EXPECT_EQ(uart_write(0, text, 3), 3u);
        EXPECT_EQ(read_file(host), text);
        ::close(host);
        // The port is read only after the program has gone: its three bytes outlast it, and the
        // second read shows that they do not come twice.
        ASSERT_TRUE(until([] { return uart_lines(0) == 0; }));
        EXPECT_EQ(read_port(0), text);
        EXPECT_EQ(read_port(0), "");
    }
}

TEST(Uart, ALinkIsReplacedUnlessItIsInUse) {
    const std::string link = temporary("uart");
    // As /dev/null exists, the mere existence of a link's target cannot be the sign that the link
    // is in use.
    std::filesystem::create_symlink("/dev/null", link);  // left behind, and leads somewhere
    ASSERT_NE(uart_pty("uart1", link.c_str()), nullptr);
    const auto terminal = std::filesystem::read_symlink(link);
    EXPECT_NE(terminal, "/dev/null");
    // The terminal from the first call is still open, so this one gets null and must leave the
    // link pointing where it did.
    EXPECT_EQ(uart_pty("uart2", link.c_str()), nullptr);
    EXPECT_EQ(std::filesystem::read_symlink(link), terminal);
}

TEST(Uart, AFileInTheLinksPlaceMakesRoomOnlyAfterAPowerOff) {
    const std::string first = temporary("first"), again = temporary("again");
    const std::string flash = temporary("flash");
    std::ofstream(first) << "AT\r";
    EXPECT_EQ(uart_pty("uart1", first.c_str()), nullptr);
    EXPECT_TRUE(std::filesystem::is_regular_file(first));

    std::ofstream(again) << "AT\r";
    flash_folder(flash);
    std::ofstream(flash + "/woken") << 1;  // the alarm has switched the module on
    // The same kind of file that was kept above now gives way to the link, with the mark in the
    // flash folder.
    EXPECT_NE(uart_pty("uart1", again.c_str()), nullptr);
    EXPECT_TRUE(std::filesystem::is_symlink(again));
    std::filesystem::remove_all(flash);
}

// Virtual time shows it: it would move if anything looked for the host now and then.
TEST(Uart, AHostWakesTheProcessorByItself) {
    // Neither `until` nor the host's clock may be used in this test: time would pass by itself,
    // and the check for 0 at the end would fail.
    const std::string link = temporary("uart");
    ASSERT_TRUE(uart_connect(0, "none"));
    ASSERT_TRUE(uart_connect(1, ("pty:" + link).c_str()));
    ASSERT_TRUE(uarts_start());
    const int host = ::open(link.c_str(), O_RDWR | O_NOCTTY);
    ASSERT_TRUE(wait_for_event());
    EXPECT_NE(uart_lines(1), 0u);
    ::close(host);  // while nobody reads the port
    ASSERT_TRUE(wait_for_event());
    EXPECT_EQ(uart_lines(1), 0u);
    EXPECT_EQ(clock_now(), 0u);
}

TEST(Uart, HoldsBackBothSides) {
    clock_mode(ClockMode::kHost);
    const std::string link = temporary("uart");
    ASSERT_TRUE(uart_connect(0, ("pty:" + link).c_str()));
    ASSERT_TRUE(uarts_start());
    // One thread plays both sides, so the host must not block: when nothing fits or nothing is
    // there, its calls return -1 and the loops go on.
    const int host = ::open(link.c_str(), O_RDWR | O_NOCTTY | O_NONBLOCK);
    ASSERT_TRUE(until([] { return uart_lines(0) != 0; }));

    // The values climb by 7 over 8 bytes: indexes 0 to 10 give 0 0 1 2 3 4 5 6 7 7 8. All 256 byte
    // values occur, so a terminal that treated one of them specially would spoil the comparison.
    const auto pattern = [](std::size_t i) { return static_cast<char>(i * 7 >> 3); };
    constexpr std::size_t kBytes = 300'000;
    std::string all(kBytes, '\0');
    for (std::size_t i = 0; i < kBytes; ++i) all[i] = pattern(i);

    // The module sends until nothing fits any more, and goes on when told that there is room.
    std::size_t sent = 0;
    std::string got;
    bool held = false;
    while (got.size() < kBytes) {
        sent += uart_write(0, all.data() + sent, kBytes - sent);
        // Room is selected only while something is left to send. It would otherwise hold after the
        // last byte, the reading loop below would not run, and the outer loop would never end.
        uart_select(0, sent < kBytes ? kUartRoom : UartEvent{});
        // Notes that the port really was full at some time; without that the test would not have
        // shown any holding back.
        held |= uart_events(0) == 0 && sent < kBytes;
        while (uart_events(0) == 0 && got.size() < sent) got += read_file(host), busy_wait(0);
    }
    EXPECT_TRUE(held);
    EXPECT_TRUE(got == all);

    // The other way the host has to wait.
    sent = 0, held = false, got.clear();
    uart_select(0, kUartReceived);
    while (got.size() < kBytes) {
        // Fills the terminal until a write fails for want of room, or until everything is sent.
        for (ssize_t count; sent < kBytes;) {
            count = ::write(host, all.data() + sent, kBytes - sent);
            if (count < 0) break;
            sent += static_cast<std::size_t>(count);
        }
        held |= sent < kBytes;
        ASSERT_TRUE(event(0, kUartReceived));
        // Takes at most 1,000 bytes a round, while the host refills as much as fits. A full read
        // leaves the event up, so the rest is fetched without a new arrival.
        got += read_port(0, 1000);
    }
    EXPECT_TRUE(held);
    EXPECT_TRUE(got == all);
    ::close(host);
}

TEST(Uart, LoopCutsTheHostOff) {
    testing_uart::Host host(0);
    uart_select(0, kUartReceived);
    host.send("before");
    uart_loop_back(0, true);
    EXPECT_EQ(uart_write(0, "loop", 4), 4u);
    // "before" was sent earlier but is not returned here: it waits behind the loop until that is
    // switched off.
    EXPECT_EQ(read_port(0), "loop");
    uart_loop_back(0, false);
    EXPECT_EQ(host.received(), "");
    EXPECT_EQ(read_port(0), "before");
}

TEST(Uart, AHostThatComesBesideALoopIsThereAfterIt) {
    testing_uart::Host first(0);
    uart_select(0, kUartReceived);
    uart_loop_back(0, true);
    // Takes its place at the port while the loop is on. Its bytes stay hidden until the loop ends
    // and must then be found.
    testing_uart::Host second(0);
    second.send("hello");
    EXPECT_EQ(read_port(0), "");
    uart_loop_back(0, false);
    EXPECT_EQ(read_port(0), "hello");
}

// It would call the processor for ever.
TEST(Uart, APortWithoutAHostHasNothingToReadBehindALoop) {
    uart_attach(1, uart_no_host());
    uart_loop_back(1, true);
    uart_loop_back(1, false);
    EXPECT_EQ(read_port(1), "");
    uart_select(1, kUartReceived);
    EXPECT_EQ(uart_events(1), 0u);
}

TEST(Uart, DebuggerOverTcp) {
    clock_mode(ClockMode::kHost);
    std::string log;
    log_capture(&log);
    ASSERT_TRUE(uart_connect(0, "none"));
    // TCP port 0 lets the system pick a free one. Its number is learnt from the captured log line.
    ASSERT_TRUE(uart_connect(2, "tcp:0"));
    ASSERT_TRUE(uarts_start());
    // Ends the capture before `log` goes out of scope.
    log_capture(nullptr);
    unsigned port = 0;
    ASSERT_EQ(std::sscanf(log.c_str(), "gdb: 127.0.0.1:%u", &port), 1);

    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_port = htons(static_cast<std::uint16_t>(port));
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    uart_select(2, kUartReceived);
    for (const char* text : {"first", "second"}) {
        const int debugger = ::socket(AF_INET, SOCK_STREAM, 0);
        ASSERT_EQ(::connect(debugger, reinterpret_cast<sockaddr*>(&address), sizeof address), 0);
        ASSERT_EQ(::write(debugger, text, std::strlen(text)), static_cast<int>(std::strlen(text)));
        ASSERT_TRUE(event(2, kUartReceived));
        EXPECT_EQ(read_port(2), text);
        EXPECT_EQ(uart_write(2, "+", 1), 1u);
        EXPECT_EQ(read_file(debugger), "+");
        ::close(debugger);
        // The end of a connection raises `kUartReceived` as well, with no bytes behind it. After
        // the empty read the lines are off, and the next debugger can connect.
        ASSERT_TRUE(event(2, kUartReceived));
        EXPECT_EQ(read_port(2), "");
        EXPECT_EQ(uart_lines(2), 0u);
    }
}

constexpr tcflag_t kCooked = ISIG | ICANON | ECHO;

tcflag_t local_mode(int screen) {
    termios mode{};
    ::tcgetattr(screen, &mode);
    // Masked, so that other flags do not disturb the comparison. If the terminal cannot be asked
    // the result is 0, which is neither of the modes waited for.
    return mode.c_lflag & kCooked;
}

// Runs an image as a person would, on a terminal. It sends six keys back and then ends.
pid_t on_terminal(int* screen, void (*end)()) {
    termios cooked{};
    cooked.c_iflag = ICRNL | IXON;
    cooked.c_oflag = OPOST | ONLCR;
    cooked.c_cflag = CS8 | CREAD;
    cooked.c_lflag = kCooked;
    cooked.c_cc[VINTR] = 3;
    cooked.c_cc[VQUIT] = 28;
    cooked.c_cc[VSUSP] = 26;
    const pid_t child = ::forkpty(screen, nullptr, &cooked, nullptr);
    // The parent leaves here, also with -1 when the fork failed. The child goes on with the
    // terminal as its input, output and error, and must never return into the test program.
    if (child != 0) return child;

    clock_mode(ClockMode::kHost);
    if (!uarts_start()) ::_exit(1);
    log_line("not for the screen");
    uart_select(0, kUartReceived);
    std::string keys;
    // The keys may come in several pieces, so they are gathered until all six are there.
    until([&] { return (keys += read_port(0)).size() >= 6; });
    uart_write(0, keys.data(), keys.size());
    end();
    ::_exit(2);
}

TEST(Uart, TerminalIsPutBack) {
    const std::string folder = temporary("flash");
    flash_folder(folder);
    // The statuses are in the form `waitpid` gives: an exit code stands in bits 15 to 8, so exit 7
    // is 0x700, and a signal's number in the lowest bits.
    constexpr struct {
        const char* name;
        void (*end)();
        int status;
    } kEnds[] = {
        {"exit", [] { std::exit(7); }, 7 << 8},
        {"reset", [] { reset(ResetReason::kRequested); }, kResetStatus << 8},
        {"killed", [] { ::kill(::getpid(), SIGKILL); }, SIGKILL},
        {"Ctrl-C", [] { ::sleep(10); }, SIGINT},
    };
    for (const auto& end : kEnds) {
        SCOPED_TRACE(end.name);
        int screen;
        const pid_t child = on_terminal(&screen, end.end);
        // Keys sent before the child has changed the mode would be echoed and held for a line end.
        // ISIG stays on, so that Ctrl-C still ends the program.
        ASSERT_TRUE(until([&] { return local_mode(screen) == ISIG; }));

        // What a terminal keeps for itself reaches the port, and nothing comes back by itself.
        ASSERT_EQ(::write(screen, "A\x1a\x1c\x11\x7f\n", 6), 6);
        std::string shown;
        while (shown.size() < 6) shown += read_file(screen);
        // Delete, 0x7F, arrives as a backspace and the line feed as a carriage return; the other
        // four are unchanged. An echo would add bytes, and the log line would show here too.
        EXPECT_EQ(shown, "A\x1a\x1c\x11\b\r");

        if (end.status == SIGINT) {
            ASSERT_EQ(::write(screen, "\x03", 1), 1);
        }
        int status = 0;
        ::waitpid(child, &status, 0);
        EXPECT_EQ(status, end.status);
        // A killed process cannot put its own terminal back, so the old mode may return only after
        // `waitpid` has.
        EXPECT_TRUE(until([&] { return local_mode(screen) == kCooked; }));
        ::close(screen);
    }
    EXPECT_GT(std::filesystem::file_size(folder + "/log"), 0u);
    std::filesystem::remove_all(folder);
}

TEST(Uart, LogStaysOffATerminalThatIsNoPort) {
    const std::string folder = temporary("flash");
    flash_folder(folder);
    int screen;
    const pid_t child = ::forkpty(&screen, nullptr, nullptr, nullptr);
    if (child == 0) {
        // The port does not use the terminal here, but standard error still is one, so the log has
        // to move to its file all the same.
        const bool started = uart_connect(0, "none") && uarts_start();
        log_line("not for the screen");
        ::_exit(started ? 0 : 1);
    }
    int status = 0;
    ::waitpid(child, &status, 0);
    EXPECT_EQ(status, 0);
    EXPECT_EQ(read_file(screen), "");
    ::close(screen);
    // `sizeof` counts the literal's closing zero: 18 characters and 1 make 19, the text and its
    // line end. The log holds nothing else.
    EXPECT_EQ(std::filesystem::file_size(folder + "/log"), sizeof "not for the screen");
    std::filesystem::remove_all(folder);
}

}  // namespace
