/*
 * Carries out the I/O control commands of an open port in the caller's task. A table gives each
 * line command its line and action, so that one function serves them all; inbound flow and the RTS
 * callback follow, and what is left goes to the wire. Callbacks are only noted in the port here:
 * byte_ports_changed wakes the serving task, which calls them.
 */
#include "core/buses/sio/ports.h"

namespace sio {
namespace {

enum class Act { kOn, kOff, kGet, kNotify, kQuiet };

struct LineCommand {
    std::uint32_t command;
    Line line;
    Act act;
};
constexpr LineCommand kLineCommands[] = {
    {kSioCdOn, kCd, Act::kOn},
    {kSioCdOff, kCd, Act::kOff},
    {kSioCdGet, kCd, Act::kGet},
    {kSioRiOn, kRi, Act::kOn},
    {kSioRiOff, kRi, Act::kOff},
    {kSioRiGet, kRi, Act::kGet},
    {kSioDtrNotify, kDtr, Act::kNotify},
    {kSioDtrQuiet, kDtr, Act::kQuiet},
    {kSioDtrOn, kDtr, Act::kOn},
    {kSioDtrOff, kDtr, Act::kOff},
    {kSioDtrGet, kDtr, Act::kGet},
    {kSioRtsGet, kRts, Act::kGet},
    {kSioDtrNotifyExt, kDtr, Act::kNotify},
    {kSioDtrQuietExt, kDtr, Act::kQuiet},
    {kSioCdNotify, kCd, Act::kNotify},
    {kSioCdQuiet, kCd, Act::kQuiet},
    {kSioRiNotify, kRi, Act::kNotify},
    {kSioRiQuiet, kRi, Act::kQuiet},
    {kSioDtrGetNow, kDtr, Act::kGet},
};

// RTS never comes here: its callback has another type, and the table only reads that line.
sio_line_callback& callback_of(Port& port, Line line) {
    return line == kDtr ? port.dtr : line == kCd ? port.cd : port.ri;
}

int line_command(Port& port, const LineCommand& command, void* parameter) {
    switch (command.act) {
        case Act::kOn:
        case Act::kOff:
            port.wire->drive(command.line, command.act == Act::kOn);
            return 0;
        // Asks the wire itself, as port.lines holds only what was last reported. A set kCd, 4 in
        // the mask, is stored as 1.
        case Act::kGet:
            if (parameter == nullptr) return -1;
            *static_cast<std::uint8_t*>(parameter) = (port.wire->lines() & command.line) != 0;
            return 0;
        case Act::kNotify:
            if (parameter == nullptr) return -1;
            callback_of(port, command.line) = *static_cast<const sio_line_callback*>(parameter);
            port.lines &= ~command.line;  // one that is on by now is reported
            byte_ports_changed();
            return 0;
        case Act::kQuiet:
            callback_of(port, command.line) = {};
            return 0;
    }
    return -1;
}

}  // namespace

int port_ioctl(Port& port, std::uint32_t command, void* parameter) {
    for (const LineCommand& row : kLineCommands) {
        if (row.command == command) return line_command(port, row, parameter);
    }
    switch (command) {
        case kSioInboundFlowOn:
        case kSioInboundFlowOff:
            // While this is off, received bytes stay in the wire and the task may sleep without a
            // limit, so turning it on has to wake it.
            port.inbound = command == kSioInboundFlowOn;
            byte_ports_changed();
            return 0;
        case kSioRtsNotify:
            if (parameter == nullptr) return -1;
            port.rts = *static_cast<const sio_rts_callback*>(parameter);
            // As for the other lines: an RTS that is on already counts as a change.
            port.lines &= ~kRts;
            byte_ports_changed();
            return 0;
        default:
            return port.wire->ioctl(command, parameter);
    }
}

}  // namespace sio
