/*
 * Turns the bytes of a port into command lines and runs the commands of each line one after
 * another. take_input() decides from the instance's state who gets the input: the modem, the
 * command's handler or the line being typed. A finished line goes through run_line() to
 * ATP_SetState(), which starts commands until one is left running or the line ends. The end of a
 * command comes back as an Answer, either straight to ATP_SetState() or by pass_on_output() once
 * the modem's text has left. end_line() then gives back the state from before and has the port
 * looked at again.
 */
#include "m2m/m2mb/atp/collector.h"

#include <algorithm>
#include <utility>

#include "m2m/m2mb/atp/host.h"
#include "m2m/m2mb/atp/line.h"
#include "m2m/m2mb/atp/modem_parser.h"
#include "m2m/m2mb/atp/results.h"
#include "m2m/m2mb/atp/task.h"
#include "m2m/m2mb/atp/unsolicited.h"
#include "m2m/m2mb/trace/trace.h"
#include "m2m/m2mb/vsd/vsd.h"

TRACE_SOURCE("m2mb_atp", TC_ATI);

namespace atp {
namespace {

constexpr char kBackspace = 8, kEnter = '\r', kFirstPrintable = 32;

// A view from read_port() points in here, so it holds only until the next read, whichever instance
// that is for.
std::array<char, kLargestPiece> chunk;  // the parser's task reads for all

// ---- Lines

void type(M2MB_ATP_INSTANCE_T& instance, char byte) {
    // What is too long is cut without a word, and the line still runs with its beginning.
    if (instance.typed_length < kLongestLine) instance.typed[instance.typed_length++] = byte;
}

void erase(M2MB_ATP_INSTANCE_T& instance) {
    instance.after_backspace = true;
    if (instance.typed_length != 0) {
        --instance.typed_length;
    } else {
        // A backspace on an empty line takes back the T. Another T starts the line again, while
        // one more backspace leads to kIdle.
        instance.state = State::kAfterA;
    }
}

void keep_line(M2MB_ATP_INSTANCE_T& instance) {
    // The copy lets "A/" repeat the last finished line, even after another one has been half typed
    // over it.
    std::copy_n(instance.typed.begin(), instance.typed_length, instance.line.begin());
    instance.length = instance.typed_length;
    instance.state = State::kComplete;
}

void take_typed(M2MB_ATP_INSTANCE_T& instance, char byte) {
    // Enter and backspace are control characters too, so they come before the test that drops
    // those behind a backspace.
    if (byte == kEnter) return keep_line(instance);
    if (byte == kBackspace) return erase(instance);
    // A '#' at the start is held back until the next byte shows whether it begins a command or is
    // the "#/" that repeats the last line.
    if (byte == '#' && instance.typed_length == 0) {
        instance.state = State::kAfterHash;
        return;
    }
    // Some terminals send more than one character for a backspace.
    if (instance.after_backspace && byte >= 0 && byte < kFirstPrintable) return;
    // With a signed char, bytes from 0x80 on are negative. The test above lets them through as
    // text.
    instance.after_backspace = false;
    type(instance, byte);
}

// Null bytes come from a disturbed line, and a handler's text would end at one.
void take_byte(M2MB_ATP_INSTANCE_T& instance, char byte) {
    if (byte == '\0') return;
    switch (instance.state) {
        case State::kIdle:
            if (to_upper(byte) == 'A') instance.state = State::kAfterA;
            return;
        case State::kAfterA:
            if (to_upper(byte) == 'T') {
                instance.typed_length = 0;
                instance.state = State::kTyping;
            } else {
                // "A/" needs no Enter, and it leaves `line` as it is, so run_line() finds the
                // previous one there.
                instance.state = byte == '/' ? State::kComplete : State::kIdle;
            }
            return;
        case State::kAfterHash:
            if (byte == '/') {
                instance.state = State::kComplete;
                return;
            }
            // The '#' held back goes in first. The byte behind it may be an Enter or a backspace,
            // so it takes the usual way.
            type(instance, '#');
            instance.state = State::kTyping;
            return take_typed(instance, byte);
        case State::kTyping:
            return take_typed(instance, byte);
        default:
            TRACE(ERROR, "AT Parser Error Inst:%u State:%u OldState:%u Pos:%u Val:%u",
                  unsigned(instance.number), unsigned(instance.state), unsigned(instance.old_state),
                  unsigned(instance.position), unsigned(static_cast<unsigned char>(byte)));
    }
}

void run_line(M2MB_ATP_INSTANCE_T& instance) {
    VSD_SetRunning(instance.user_port, true);
    instance.position = 0;
    // Tells a host's line from a command that came by Answer::kRunning alone. handler_answers()
    // needs the difference.
    instance.runs_line = true;
    ATP_SetState(instance, Answer::kNext);
}

// What follows a line whose command still runs is dropped.
void _m2mb_atp_collect_data(M2MB_ATP_INSTANCE_T& instance, std::string_view bytes) {
    for (const char byte : bytes) {
        take_byte(instance, byte);
        // The line may be over when this returns. The bytes behind it then begin the next one, so
        // "AT\rAT\r" in one read can give two results.
        if (instance.state == State::kComplete) run_line(instance);
        if (instance.state >= State::kRunning) return;
    }
}

// ---- Input

std::string_view read_port(M2MB_ATP_INSTANCE_T& instance, std::uint32_t most) {
    const int count = read_input(instance, chunk.data(), most);
    if (count <= 0) return {};
    VSID_Rx_Activate(instance.user_port);
    instance.look_at_port = true;  // there may be more
    return {chunk.data(), static_cast<std::size_t>(count)};
}

// The rest of a line comes before its host hangs up, or never.
void forget_half_line(M2MB_ATP_INSTANCE_T& instance) {
    if (!meets_next_host(instance)) return;
    instance.state = State::kIdle;
    // Lines that nobody asked for wait while one is being typed. With the half line gone they may
    // leave.
    flush_unsolicited(instance);
}

// A host that reads no answers cannot send more lines: each gets its answer in the end. Three bytes
// may come back as nine, echo and "OK".
void take_lines(M2MB_ATP_INSTANCE_T& instance) {
    constexpr int kLeastRoom = 1024;
    forget_half_line(instance);
    pass_on_output(instance);
    const int room = VSD_TxFreeSpace(instance.user_port);
    if (room < 0) return;
    if (room < kLeastRoom) return wait_for_room(instance, true);
    // "AT\r" comes back as 3 bytes of echo and 6 of result, three times its size, and a quarter
    // keeps some to spare. With 1024 free, 256 bytes are read: 85 such lines, which need 765.
    const std::uint32_t most = std::min<std::uint32_t>(room / 4, chunk.size());
    _m2mb_atp_collect_data(instance, read_port(instance, most));
}

void take_data_for_modem(M2MB_ATP_INSTANCE_T& instance) {
    if (modem_has_room(instance.number)) {
        forward_data(instance.number, read_port(instance, chunk.size()));
    } else {
        // Nothing is read, so the data stay in the port until a later try finds room.
        instance.waits_for_room = true;
    }
}

// Only tells the handler that there is input. The handler fetches it itself, and without input it
// hears nothing.
void offer_data(const M2MB_ATP_INSTANCE_T& instance) {
    const M2MB_ATP_CMD_T* command = instance.command;
    if (command == nullptr || !VSD_HasInput(instance.user_port)) return;
    const M2MB_ATP_DATA_T data{static_cast<std::uint16_t>(instance.number), 0, 0, 0};
    command->callback(command->owner, M2MB_ATP_DATA, sizeof data, &data, command->user_data);
}

// ---- States

void restore_echo(const M2MB_ATP_INSTANCE_T& instance) {
    if (instance.echo && !instance.restarts)
        VSD_Configure(instance.user_port, {.echo = VSD_ECHO_ON});
}

// What is left of the data must not run as commands. After a move the input is the next host's.
void drop_data(M2MB_ATP_INSTANCE_T& instance) {
    if (instance.state == State::kOnline && !instance.restarts) drop_input(instance);
}

void go_online(M2MB_ATP_INSTANCE_T& instance) {
    VSD_CONFIG_T config;
    // If the setting cannot be read, echo counts as off and is neither switched off here nor on
    // again later.
    instance.echo = VSD_GetConfig(instance.user_port, &config) >= 0 && config.echo == VSD_ECHO_ON;
    if (instance.echo) VSD_Configure(instance.user_port, {.echo = VSD_ECHO_OFF});
    VSD_SetOnline(instance.user_port, true);
    instance.state = State::kOnline;
    // Data may have come while the command was still running, when the port was left alone.
    instance.look_at_port = true;
    pass_on_output(instance);  // the end of "CONNECT"
}

void leave_online(const M2MB_ATP_INSTANCE_T& instance) {
    if (instance.state == State::kOnline) VSD_SetOnline(instance.user_port, false);
}

void end_line(M2MB_ATP_INSTANCE_T& instance) {
    leave_online(instance);
    restore_echo(instance);
    instance.response_started = instance.suppress_final = instance.runs_line = false;
    instance.position = instance.length;  // what is left of the line never runs
    // A line that was half typed when the modem began a command goes on where it stopped.
    const State typing = std::exchange(instance.interrupted, State::kIdle);
    // From kIdle there is nothing to end, so a second end writes nothing and leaves the port as it
    // is.
    if (std::exchange(instance.state, typing) == State::kIdle) return;
    if (!instance.restarts) VSD_SetRunning(instance.user_port, false);
    // runs_line is off by now, so handler_answers() no longer holds back the modem's text. It
    // leaves before the waiting lines.
    pass_on_output(instance);
    flush_unsolicited(instance);
    instance.look_at_port = true;
}

void abort_line(M2MB_ATP_INSTANCE_T& instance) {
    // Has to come first: drop_data() goes by kOnline, which end_line() takes away.
    drop_data(instance);
    end_line(instance);
}

// With text or data, and the modem has no part in it.
bool handler_answers(const M2MB_ATP_INSTANCE_T& instance) {
    if (!instance.runs_line || instance.after_output || modem_runs_command(instance.number))
        return false;
    const bool has_data_mode =
        instance.state == State::kOnline && instance.input_mode != M2MB_ATP_INPUT_LINES;
    return instance.state == State::kRunning || has_data_mode;
}

}  // namespace

void take_input(M2MB_ATP_INSTANCE_T& instance) {
    if (instance.restarts) return;
    const bool is_for_modem = instance.input_mode == M2MB_ATP_INPUT_LINES;
    if (instance.state == State::kOnline) {
        if (is_for_modem) return take_data_for_modem(instance);
        if (instance.input_mode >= M2MB_ATP_INPUT_ONLINE) offer_data(instance);
    } else if (instance.prompt_open) {
        if (is_for_modem) return take_data_for_modem(instance);
        offer_data(instance);
        VSID_Rx_Activate(instance.user_port);
    } else if (instance.state != State::kRunning && !instance.modem_leaves_data) {
        // While a command runs, or the modem still leaves data mode, the bytes stay in the port.
        // end_line() sets look_at_port for them.
        take_lines(instance);
    }
}

void ATP_SetState(M2MB_ATP_INSTANCE_T& instance, Answer answer) {
    instance.old_state = instance.state;
    switch (answer) {
        case Answer::kNext:
            if (instance.restarts) return end_line(instance);
            leave_online(instance);
            instance.state = State::kRunning;
            answer = start_next_command(instance);
            // A command that is over at once brings its answer along, so this goes down the line
            // until one keeps running or the line ends.
            if (answer != Answer::kRunning) ATP_SetState(instance, answer);
            return;
        case Answer::kRunning:
            if (instance.state < State::kRunning) instance.interrupted = instance.state;
            instance.state = State::kRunning;
            return;
        case Answer::kAbort:
            return abort_line(instance);
        case Answer::kOnline:
            return go_online(instance);
        case Answer::kEndOfLine:
            // The result comes before end_line(), which lets out the lines that have waited for
            // it.
            m2mb_atp_send_message(instance, M2MB_ATP_OK, 0, nullptr);
            return end_line(instance);
        case Answer::kEndWithoutResult:
            return end_line(instance);
        case Answer::kCommandMode:
            // Has to happen while the state is still kOnline. Afterwards the rest of the line
            // runs, as in a line with a command behind the one that took data.
            drop_data(instance);
            restore_echo(instance);
            return ATP_SetState(instance, Answer::kNext);
    }
}

void set_prompt(M2MB_ATP_INSTANCE_T& instance, bool open) {
    instance.prompt_open = open;
    VSD_SetPrompt(instance.user_port, open);
    if (open) tell(instance.number, M2MB_ATP_CHAR_IND);
}

void pass_on_output(M2MB_ATP_INSTANCE_T& instance) {
    if (handler_answers(instance)) return;  // what the modem tells of itself waits for the end
    if (!_extatp_tx_data(instance))
        return wait_for_room(instance, instance.state >= State::kRunning);
    // Taken out before it is used, because ATP_SetState() can come back here through end_line().
    // So it counts once, and not at all when the command has ended in another way.
    const auto answer = std::exchange(instance.after_output, std::nullopt);
    if (!answer || instance.state != State::kRunning) return;
    instance.suppress_final = *answer == Answer::kNext;  // the modem has sent the result
    ATP_SetState(instance, *answer);
}

void wait_for_room(M2MB_ATP_INSTANCE_T& instance, bool is_urgent) {
    if (is_urgent && !VSD_IsSerial(VSD_GetLowerPort(instance.user_port))) {
        instance.waits_for_room = true;
    } else {
        VSD_TxCompletion(instance.user_port, "", 0);  // tells when all has left
    }
}

}  // namespace atp
