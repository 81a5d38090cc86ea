/*
 * Joins each port the firmware sees to a UartHost. Watched files and the firmware's calls change a
 * port's event bits; settle() then decides from them which files to watch and whether the
 * interrupt line is raised. The bits for data and room stay set until a read or write falls short,
 * so the firmware goes on until it gets less than it asked for. uarts_start() opens the hosts that
 * uart_connect() chose before.
 */
#include "platform/hw/uart/uart.h"

#include <poll.h>
#include <signal.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <charconv>
#include <span>
#include <string>
#include <string_view>
#include <utility>

#include "platform/hw/clock.h"
#include "platform/hw/interrupts.h"
#include "platform/hw/reset.h"
#include "platform/hw/uart/host.h"
#include "platform/log/log.h"

namespace hw {
namespace {

constexpr const char* kNames[kUarts] = {"uart1", "uart2", "gdb"};

struct Port {
    std::unique_ptr<UartHost> host;     // null: the port does not exist
    // The port's own host while the loop stands in `host`; not null exactly while the loop is on.
    std::unique_ptr<UartHost> cut_off;  // by a loop
    std::uint32_t selected = 0;
    // Room is assumed until a write falls short, so selecting this event raises the line at once.
    std::uint32_t events = kUartRoom;
    std::uint32_t driven = 0;
    bool connected = false;  // as the firmware was told
    // The files that are watched.
    int input = -1;
    int output = -1;
    int open = -1;     // for its end
    int arrival = -1;  // for a program that opens the port
};

Port& port_of(unsigned number) {
    // Never destroyed or moved: the watchers hold the addresses of these ports.
    static auto& all = *new std::array<Port, kUarts>;
    return all[number];
}
unsigned number_of(const Port& port) { return static_cast<unsigned>(&port - &port_of(0)); }

std::string& choice(unsigned number) {
    // An empty choice leaves the port without a host, so it does not exist; "none" gives one that
    // exists and writes to nowhere.
    static auto& all = *new std::array<std::string, kUarts>{"stdio", "none", ""};
    return all[number];
}

bool can_read(int file) {
    if (file < 0) return false;
    pollfd state{file, POLLIN, 0};
    // A hang-up alone, without data, does not count.
    return ::poll(&state, 1, 0) > 0 && (state.revents & POLLIN) != 0;
}

void settle(Port& port);

// The event is a template argument because a watcher takes a plain function and one context, which
// is the port.
template <std::uint32_t Event>
void ready(void* context) {
    auto& port = *static_cast<Port*>(context);
    port.events |= Event;
    settle(port);
}

void look(void* context) {
    auto& port = *static_cast<Port*>(context);
    port.host->look();
    settle(port);
}

// What was watched may have been closed or replaced meanwhile.
template <void (*Watch)(int, void (*)(void*), void*), void (*Unwatch)(int), void (*Ready)(void*)>
void watch(Port& port, int& watched, int file) {
    if (watched == file) return;
    if (watched >= 0) Unwatch(watched);
    if (file >= 0) Watch(file, Ready, &port);
    watched = file;
}

// After every change: what the host's files are asked to tell, and the interrupt line.
void settle(Port& port) {
    UartHost& host = *port.host;
    if (host.connected != port.connected) {
        port.connected = host.connected;
        port.events |= kUartLines;
        // A new far end may take what the last one could not.
        if (host.output >= 0) port.events |= kUartRoom;
    }
    // A closed file would tell all the time that it can be read.
    if (!host.connected && can_read(host.input)) port.events |= kUartReceived;
    // An event that is already set needs no watch. With data and room selected and only room set,
    // only the input is watched.
    const std::uint32_t awaited = port.selected & ~port.events;
    const bool waits = (awaited & kUartReceived) != 0 && host.connected;
    watch<watch_input, unwatch_input, ready<kUartReceived>>(port, port.input,
                                                            waits ? host.input : -1);
    watch<watch_output, unwatch_output, ready<kUartRoom>>(
        port, port.output, (awaited & kUartRoom) != 0 ? host.output : -1);
    // While the input is watched for data, a read finds the end by itself; otherwise only this
    // watch would tell of it.
    const bool may_go = host.comes_and_goes && host.connected && !waits;
    watch<watch_hang_up, unwatch_hang_up, look>(port, port.open, may_go ? host.input : -1);
    watch<watch_input, unwatch_input, look>(port, port.arrival, host.connected ? -1 : host.arrival);

    const unsigned line = kUartLine + number_of(port);
    if ((port.selected & port.events) != 0) {
        interrupt_raise(line);
    } else {
        interrupt_lower(line);
    }
}

// Calls `transfer` for what is left until it is done, would wait, or fails.
struct Moved {
    std::size_t count = 0;
    bool ended = false;
};
template <class Transfer>
Moved move(std::size_t size, Transfer transfer) {
    Moved moved;
    while (moved.count < size) {
        // The transfer is given the count so far as its offset. If 100 bytes are wanted and 60
        // come before EAGAIN, the count is 60 and nothing has ended; 0 or an error other than
        // EINTR and EAGAIN is an end.
        const ssize_t count = transfer(moved.count);
        if (count > 0) {
            moved.count += static_cast<std::size_t>(count);
        } else if (count == 0 || errno != EINTR) {
            moved.ended = count == 0 || errno != EAGAIN;
            break;
        }
    }
    return moved;
}

std::unique_ptr<UartHost> open_host(unsigned number) {
    const std::string_view host = choice(number);
    const char* name = kNames[number];
    if (host == "none") return uart_no_host();
    if (host == "stdio") return uart_stdio(name);
    const auto colon = host.find(':');
    // "pty:/tmp/m" gives "/tmp/m", and "pty" gives "". The pointer goes into the stored string, so
    // it ends with that string's null.
    const char* value = colon == host.npos ? "" : host.data() + colon + 1;
    if (host.starts_with("tcp")) return uart_tcp(name, static_cast<unsigned>(std::atoi(value)));
    return uart_pty(name, value);
}

bool is_tcp_port(std::string_view text) {
    std::uint16_t port;
    // The whole text must be a number that fits 16 bits: "65536", "80x" and "" all fail.
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), port);
    return error == std::errc{} && end == text.data() + text.size();
}

}  // namespace

void uart_attach(unsigned number, std::unique_ptr<UartHost> host) {
    Port& port = port_of(number);
    (port.cut_off != nullptr ? port.cut_off : port.host) = std::move(host);
    settle(port);
}

bool uart_connect(unsigned number, const char* text) {
    const std::string_view host = text;
    // The last port is the debugger's: it takes "tcp:" with a number but neither "none" nor
    // "stdio". Each port takes "pty", and "pty:" only with a link after it. Other text leaves the
    // choice as it was.
    const bool debugger = number == kUarts - 1;
    const bool known = host == "pty" || (host.starts_with("pty:") && host.size() > 4) ||
                       (debugger ? host.starts_with("tcp:") && is_tcp_port(host.substr(4))
                                 : host == "none" || host == "stdio");
    if (known) choice(number) = host;
    return known;
}

bool uarts_start() {
    ::signal(SIGPIPE, SIG_IGN);  // a write tells it too
    if (choice(0) == "stdio" && choice(1) == "stdio") {
        log_line("uart1 and uart2 cannot both be the terminal");
        return false;
    }
    // The terminal last: the others tell their names there.
    for (const bool stdio : {false, true}) {
        for (unsigned number = 0; number < kUarts; ++number) {
            if (choice(number).empty() || (choice(number) == "stdio") != stdio) continue;
            auto host = open_host(number);
            if (host == nullptr) return false;
            uart_attach(number, std::move(host));
        }
    }
    // What somebody types at a terminal stays readable, and one that is stopped stops nobody.
    if (::isatty(STDERR_FILENO)) log_to_file((flash_folder() + "/log").c_str());
    return true;
}

bool uart_exists(unsigned number) { return number < kUarts && port_of(number).host != nullptr; }

void uart_select(unsigned number, std::uint32_t events) {
    if (!uart_exists(number)) return;
    Port& port = port_of(number);
    port.selected = events;
    settle(port);
}

std::uint32_t uart_events(unsigned number) {
    if (!uart_exists(number)) return 0;
    Port& port = port_of(number);
    const std::uint32_t events = port.selected & port.events;
    // A change of the lines is reported once and cleared by this call; one that is not selected
    // stays until it is.
    if ((events & kUartLines) != 0) {
        port.events &= ~kUartLines;
        settle(port);
    }
    return events;
}

std::size_t uart_read(unsigned number, void* buffer, std::size_t size) {
    if (!uart_exists(number)) return 0;
    Port& port = port_of(number);
    Moved moved;
    if (port.host->input >= 0) {
        moved = move(size, [&](std::size_t done) {
            return ::read(port.host->input, static_cast<char*>(buffer) + done, size - done);
        });
    }
    // Only the bytes just read are changed. A loop is no keyboard, so its bytes come back as
    // written.
    if (port.host->is_keyboard) {
        const std::span keys(static_cast<char*>(buffer), moved.count);
        std::ranges::replace(keys, '\x7F', '\b');
        std::ranges::replace(keys, '\n', '\r');
    }
    // A full buffer says nothing about what is left, so the event stays set and the next read
    // finds out.
    if (moved.count == size) return size;
    port.events &= ~kUartReceived;
    if (moved.ended) port.host->input_ended();
    settle(port);
    return moved.count;
}

std::size_t uart_write(unsigned number, const void* data, std::size_t size) {
    if (!uart_exists(number)) return 0;
    Port& port = port_of(number);
    // A program that has just come must not lose its first answer.
    if (port.host->comes_and_goes && !port.host->connected) look(&port);
    Moved moved;
    if (port.host->output >= 0) {
        moved = move(size, [&](std::size_t done) {
            return ::write(port.host->output, static_cast<const char*>(data) + done, size - done);
        });
    }
    if (moved.count == size) return size;
    // Without an output the count is 0 and this bit goes too; settle() sets it again when a host
    // with an output connects.
    port.events &= ~kUartRoom;
    if (moved.ended) port.host->output_ended();
    settle(port);
    return moved.count;
}

std::uint32_t uart_lines(unsigned number) {
    // Taken from what settle() last noted, so the lines agree with the event that announced them.
    return uart_exists(number) && port_of(number).connected ? kUartDtr | kUartCts : 0;
}

void uart_drive_lines(unsigned number, std::uint32_t lines) {
    if (uart_exists(number)) port_of(number).driven = lines;
}
std::uint32_t uart_driven_lines(unsigned number) {
    return uart_exists(number) ? port_of(number).driven : 0;
}

void uart_loop_back(unsigned number, bool on) {
    if (!uart_exists(number)) return;
    Port& port = port_of(number);
    if (on == (port.cut_off != nullptr)) return;
    if (on) {
        port.cut_off = std::exchange(port.host, uart_loop());
    } else {
        port.host = std::move(port.cut_off);
    }
    // Both are set since the other host's state is not known here; the next short read or write
    // corrects them.
    port.events |= kUartReceived | kUartRoom;
    settle(port);
}

}  // namespace hw
