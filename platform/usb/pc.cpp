/*
 * Plays the PC at the other end of the bus. The functions in pc are its controls, such as
 * plugging, configuring and suspending; those in bus are what the device core calls to take
 * requests, move data and give answers. Both work on the one Pc in g: controls queue requests and
 * raise the interrupt, and the core fetches them with next_request(). In the chosen folder, serial
 * functions appear as terminals and the network function as a socket, and what programs do there
 * is turned into requests too.
 */
#include "platform/usb/pc.h"

#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <deque>
#include <filesystem>
#include <fstream>
#include <sstream>
#include <utility>

#include "platform/hw/clock.h"
#include "platform/hw/interrupts.h"
#include "platform/hw/usb.h"
#include "platform/log/log.h"
#include "platform/usb/bus.h"
#include "platform/usb/cable.h"
#include "platform/usb/terminal.h"

namespace usb {
namespace {

using bus::Request;

constexpr std::uint16_t kDtrAndRts = 3;
constexpr std::uint16_t kOwnAndGroupFrames = 0x0E;  // as a packet filter
constexpr char kCableName[] = "NET1";
constexpr std::size_t kStatesKept = 16;
// Three milliseconds in counts of the clock.
constexpr std::uint64_t kIdleUntilPowerEvent = hw::kCountsPerSecond / 1000 * 3;

struct Port {
    std::unique_ptr<Terminal> terminal;  // null: the function has no link
    bool was_open = false;               // as the device was told, here and in the next
    std::uint32_t bit_rate = 0;
    std::vector<std::uint16_t> states;

    std::unique_ptr<Cable> cable;  // in place of the terminal
    std::uint32_t program = 0;     // at the cable, as the device was told
};

struct Pc {
    std::filesystem::path folder;
    bool has_cable = false;
    const usb_core_info* device = nullptr;  // while it pulls its line up
    std::uint32_t served = 0;
    const cdc_attributes* network = nullptr;

    bool is_attached = false;
    bool is_configured = false;
    bool is_suspended = false;
    std::vector<Port> ports;

    std::deque<Request> requests;
    pc::Answer answer;
    pc::NetworkNotices notices;
    bool has_news = false;
    bool has_power_event = false;
    hw::Alarm link_falls_asleep;
    std::optional<std::uint64_t> woken_at;
};
Pc& g = *new Pc;  // never destroyed: its files are watched to the end

void interrupt() {
    // Set before the line is raised, because the core's check() looks for it in the interrupt.
    g.has_news = true;
    hw::interrupt_raise(hw::kUsbLine);
}

void post(Request request) {
    g.requests.push_back(std::move(request));
    interrupt();
}

void suspend_link(bool suspended) {
    // Raised only when the link really was asleep; detach() calls this for an awake link as well.
    if (g.is_suspended && !suspended) hw::interrupt_raise(hw::kUsbPhyLine);
    g.is_suspended = suspended;
    // An event left from an earlier sleep must not count for this one.
    g.has_power_event = false;
    hw::usb_suspend_link(suspended);
    // A resume within the three milliseconds stops the alarm, so no power event follows.
    if (!suspended) return hw::alarm_clear(g.link_falls_asleep);
    g.link_falls_asleep.fire = [](void*) {
        g.has_power_event = true;
        hw::interrupt_raise(hw::kUsbPowerEventLine);
    };
    hw::alarm_set(g.link_falls_asleep, hw::clock_now() + kIdleUntilPowerEvent);
}

usb_function_type type_at(std::size_t place) {
    return g.device->configuration.interfaces[place].type;
}

// ---- The terminals and the cable

std::vector<std::uint8_t> line_coding(std::uint32_t rate) {
    constexpr std::uint8_t kDataBits = 8;
    const auto byte = [=](unsigned n) { return static_cast<std::uint8_t>(rate >> 8 * n); };
    // The rate comes first, lowest byte in front, then one stop bit, no parity and eight data
    // bits. A rate of 115200, or 0x1C200, gives 00 C2 01 00 00 00 08.
    return {byte(0), byte(1), byte(2), byte(3), 0, 0, kDataBits};
}

void tell_changes(std::size_t place, Port& port) {
    const Terminal& terminal = *port.terminal;
    // The exchange notes the new rate and yields the old one, so each change is told once. The
    // rate goes before the control lines, so the device knows it when the port opens.
    if (std::exchange(port.bit_rate, terminal.bit_rate()) != terminal.bit_rate()) {
        post({Request::kSetLineCoding, place, 0, line_coding(port.bit_rate)});
    }
    if (std::exchange(port.was_open, terminal.is_open()) != terminal.is_open()) {
        post({Request::kSetControlLines, place, port.was_open ? kDtrAndRts : std::uint16_t{0}});
    }
}

void tell_program(std::size_t place, Port& port) {
    const std::uint32_t before = std::exchange(port.program, port.cable->program());
    if (before == port.program) return;
    // When program 4 follows program 3 between two calls, the device gets setting 0 and then 1,
    // which cancels the old transfers and starts the function afresh. From none to 4 it gets only
    // the 1.
    if (before != 0) post({Request::kSetInterface, place, 0});
    if (port.program == 0) return;
    post({Request::kSetInterface, place, 1});
    // Must follow the setting, since the core refuses requests to a function that is not yet
    // enabled.
    post({Request::kSetPacketFilter, place, kOwnAndGroupFrames});
    if (g.network->subclass != kCdcEthernetSubclass) {
        post({Request::kSetControlLines, place, kDtrAndRts});
    }
}

// A bus that is suspended keeps its news until the resume.
void on_news() {
    if (!g.is_configured || g.is_suspended) return;
    for (std::size_t place = 0; place < g.ports.size(); ++place) {
        Port& port = g.ports[place];
        if (port.cable != nullptr) tell_program(place, port);
        // Other functions with a terminal carry bytes only; they have no lines or rate to report.
        if (port.terminal != nullptr && type_at(place) == usb_function_type::kAcm) {
            tell_changes(place, port);
        }
    }
    // Raised even if no request was posted, because the news may be that bytes can be read or
    // written.
    interrupt();
}

void make_terminal(std::size_t place) {
    const char* name = g.device->configuration.interfaces[place].name;
    auto host = hw::uart_unpluggable_pty(name, (g.folder / name).c_str());
    if (host == nullptr) return;
    Port& port = g.ports[place];
    port.terminal = std::make_unique<Terminal>(std::move(host), on_news);
    // The rate at the start is taken as known, so only a later change is told.
    port.bit_rate = port.terminal->bit_rate();
}

void make_port(std::size_t place) {
    if (type_at(place) != usb_function_type::kEcm) return make_terminal(place);
    g.ports[place].cable = Cable::make(g.folder / kCableName, on_news);
}

// Nothing moves while this is false: the functions in bus then report no data and no room, and the
// transfers stay pending.
bool is_served(std::size_t place) {
    return g.is_configured && !g.is_suspended && place < g.ports.size();
}

Terminal* terminal_at(std::size_t place) {
    return is_served(place) ? g.ports[place].terminal.get() : nullptr;
}

Cable* cable_at(std::size_t place) {
    return is_served(place) ? g.ports[place].cable.get() : nullptr;
}

// Past the last one for a name that the device does not have.
std::size_t place_of(std::string_view function) {
    std::size_t place = 0;
    while (place < g.ports.size() && function != g.device->configuration.interfaces[place].name) {
        ++place;
    }
    return place;
}

void ask(Request::Kind kind, std::string_view function, std::uint16_t value = 0,
         std::vector<std::uint8_t> data = {}) {
    // An unknown name is posted as well, so that the refusal comes from the device as an answer.
    if (g.is_attached) post({kind, place_of(function), value, std::move(data)});
}

// ---- The file `device`

// It appears whole, and after the links.
void write_description() {
    const usb_device_info& info = g.device->device;
    char ids[40];
    std::snprintf(ids, sizeof ids, "vendor 0x%04X\nproduct 0x%04X\n", info.vendor, info.product);
    const auto draft = g.folder / ".device";
    std::ofstream text(draft);
    text << ids << "manufacturer " << info.manufacturer << "\nname " << info.name << "\nserial "
         << info.serial;
    if (g.network != nullptr) text << "\nmac " << g.network->mac.data();
    text << "\nfunctions";
    for (const usb_interface& function : g.device->configuration.interfaces) {
        text << ' ' << function.name;
    }
    text << '\n';
    // The text must be on file before the rename shows it. A rename within one folder replaces an
    // old file in one step, so no reader finds half a description.
    text.close();
    std::error_code error;
    std::filesystem::rename(draft, g.folder / "device", error);
    if (error) log_line("usb: %s/device: %s", g.folder.c_str(), error.message().c_str());
}

void remove_description() {
    // Without a folder the names below would be taken relative to the working directory.
    if (g.folder.empty()) return;
    ::unlink((g.folder / "device").c_str());
    std::error_code error;
    const auto socket = g.folder / kCableName;
    // A file of this name that is not a socket is left alone.
    if (std::filesystem::is_socket(socket, error)) ::unlink(socket.c_str());
}

// What an image has left that was ended by force.
void remove_old_device() {
    std::ifstream text(g.folder / "device");
    for (std::string line; std::getline(text, line);) {
        if (!line.starts_with("functions ")) continue;
        // The names are read from the old description, because the device of this run may have
        // others.
        std::istringstream names(line.substr(line.find(' ')));
        for (std::string name; names >> name;) {
            std::error_code error;
            // Only the last part of the name is used, so the link is looked for directly in this
            // folder. Anything that is no symbolic link stays.
            const auto link = g.folder / std::filesystem::path(name).filename();
            if (std::filesystem::is_symlink(link, error)) ::unlink(link.c_str());
        }
    }
    remove_description();
}

// ---- Coming and going

void attach() {
    // Set first, since reset() and configure() below do nothing while detached.
    g.is_attached = true;
    g.ports.resize(g.device->configuration.interfaces.size());
    if (!g.folder.empty()) {
        for (std::size_t place = 0; place < g.ports.size(); ++place) {
            // A bit is set for each function with a client; the rest keep a port without a link.
            if ((g.served >> place & 1) != 0) make_port(place);
        }
        write_description();
    }
    post({Request::kAttach});
    // Posted directly, because pc::resume() does nothing for a link that is not suspended.
    post({Request::kResume});
    pc::reset();
    pc::configure(1);
}

void detach() {
    // With is_configured cleared, on_news() returns early. It must, as g.device may already be
    // null and the ports are about to go.
    g.is_attached = g.is_configured = false;
    suspend_link(false);
    remove_description();
    g.ports.clear();
    // Requests meant for the old connection are dropped; the detach is the only one left for the
    // core.
    g.requests.clear();
    post({Request::kDetach});
}

void settle() {
    const bool sees_device = g.has_cable && g.device != nullptr;
    // Acts only on a change, so plugging twice or connecting without a cable does nothing here.
    if (sees_device != g.is_attached) sees_device ? attach() : detach();
}

void set_cable(bool plugged) {
    g.has_cable = plugged;
    settle();
    hw::usb_supply(plugged);
}

}  // namespace

namespace pc {

bool use_folder(const std::string& folder) {
    std::error_code error;
    std::filesystem::create_directories(folder, error);
    // The directory itself is what counts: one that existed before is as good as a new one.
    if (!std::filesystem::is_directory(folder)) {
        log_line("usb: %s: %s", folder.c_str(), error.message().c_str());
        return false;
    }
    // Made absolute because the clean-up at exit may run from another working directory.
    const auto path = std::filesystem::absolute(folder);
    // The claim comes before remove_old_device(), which would otherwise delete the files of a
    // module that is still running.
    if (!hw::claim_name((path / "device").c_str())) {
        log_line("usb: %s: another module uses this folder", folder.c_str());
        return false;
    }
    g.folder = path;
    remove_old_device();
    std::atexit(remove_description);
    // quick_exit() does not run the handlers of atexit(), so both need one.
    std::at_quick_exit(remove_description);
    return true;
}

void plug() { set_cable(true); }
void unplug() { set_cable(false); }

void reset() {
    if (!g.is_attached) return;
    // A reset also wakes the link; the resume is queued before it, as the core refuses control
    // requests while suspended.
    resume();
    g.is_configured = false;
    post({Request::kReset});
}

void configure(std::uint8_t configuration) {
    if (!g.is_attached) return;
    // Posted even when it will be refused, so that the refusal can be seen in last_answer().
    post({Request::kConfigure, 0, configuration});
    if (g.is_suspended || configuration > 1) return;  // the device refuses that
    g.is_configured = configuration != 0;
    for (Port& port : g.ports) {
        // The device takes its functions down with each configuration and forgets what it was
        // told. Clearing these makes on_news() tell it again of open terminals and of the program
        // at the cable.
        port.was_open = false;
        port.program = 0;
    }
    on_news();
}

void suspend() {
    if (!g.is_attached || g.is_suspended) return;
    suspend_link(true);
    post({Request::kSuspend});
}

void resume() {
    if (!g.is_suspended) return;
    suspend_link(false);
    post({Request::kResume});
    // Catches up on what the terminals and the cable did during the suspension.
    on_news();
}

void forbid_remote_wakeup() { ask(Request::kForbidWakeup, ""); }

void set_control_lines(std::string_view function, std::uint16_t lines) {
    ask(Request::kSetControlLines, function, lines);
}
void set_line_coding(std::string_view function, std::vector<std::uint8_t> coding) {
    ask(Request::kSetLineCoding, function, 0, std::move(coding));
}
void set_packet_filter(std::string_view function, std::uint16_t filter) {
    ask(Request::kSetPacketFilter, function, filter);
}
void get_line_coding(std::string_view function) { ask(Request::kGetLineCoding, function); }
void send_encapsulated_command(std::string_view function, std::vector<std::uint8_t> command) {
    ask(Request::kCommand, function, 0, std::move(command));
}
void get_encapsulated_response(std::string_view function) { ask(Request::kGetResponse, function); }

// Each answer replaces the one before, so it has to be read after the core has served the request
// and before the next.
const Answer& last_answer() { return g.answer; }

std::vector<std::uint16_t> serial_states(std::string_view function) {
    const std::size_t place = place_of(function);
    return place < g.ports.size() ? g.ports[place].states : std::vector<std::uint16_t>();
}

const NetworkNotices& network_notices() { return g.notices; }

std::optional<std::uint64_t> last_remote_wakeup() { return g.woken_at; }

}  // namespace pc

namespace bus {

void connect(const usb_core_info& device, std::uint32_t served, const cdc_attributes* network) {
    g.network = network;
    g.device = &device;
    g.served = served;
    // Comes last, because attach() uses all three values.
    settle();
}

void disconnect() {
    g.device = nullptr;
    settle();
}

bool take_news() { return std::exchange(g.has_news, false); }
bool take_power_event() { return std::exchange(g.has_power_event, false); }

std::optional<Request> next_request() {
    if (g.requests.empty()) return {};
    Request request = std::move(g.requests.front());
    g.requests.pop_front();
    return request;
}

void answer(pc::Answer answer) { g.answer = std::move(answer); }

void forget_control_requests() {
    // Compares kinds by their number, so the order of Request::Kind decides what is dropped and
    // what stays queued.
    std::erase_if(g.requests,
                  [](const Request& one) { return one.kind >= Request::kForbidWakeup; });
}

std::size_t receive(std::size_t place, std::span<std::uint8_t> to) {
    Terminal* terminal = terminal_at(place);
    return terminal != nullptr ? terminal->read(to) : 0;
}

std::size_t send(std::size_t place, std::span<const iovec> data) {
    Terminal* terminal = terminal_at(place);
    return terminal != nullptr ? terminal->write(data) : 0;
}

std::optional<std::size_t> receive_frame(std::size_t place, std::span<std::uint8_t> to) {
    Cable* cable = cable_at(place);
    // An empty optional means no frame, whereas a size of 0 is an empty frame.
    return cable != nullptr ? cable->read(to) : std::nullopt;
}

bool send_frame(std::size_t place, std::span<const std::uint8_t> frame) {
    Cable* cable = cable_at(place);
    return cable != nullptr && cable->write(frame);
}

void raise_news() {
    if (g.is_configured && !g.is_suspended) interrupt();
}

pc::NetworkNotices& network_notices() { return g.notices; }

void send_serial_state(std::size_t place, std::uint16_t state) {
    if (place >= g.ports.size()) return;
    std::vector<std::uint16_t>& states = g.ports[place].states;
    // Keeps the latest 16 states; the 17th pushes out the first.
    if (states.size() == kStatesKept) states.erase(states.begin());
    states.push_back(state);
}

void wake_up() {
    g.woken_at = hw::clock_now();
    // The PC answers the wake-up with a resume, and only that request clears the core's suspended
    // and waking state.
    pc::resume();
}

}  // namespace bus
}  // namespace usb
