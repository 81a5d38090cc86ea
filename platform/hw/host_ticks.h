// The host's signals: while threads run, they tell the next kernel call that time has passed, or
// that a socket has something.
#pragma once

#include <signal.h>

#include <cstdint>

namespace hw {

std::uint64_t host_clock();           // the host's monotonic clock in counts
std::uint64_t host_processor_time();  // of this process, in counts

// The first signal comes at `due` (host clock), then one a tick until `host_ticks_stop`.
void host_ticks_start(std::uint64_t due);
void host_ticks_stop();

// True once after each signal.
bool host_tick_came();

// From now on the socket's input gives a signal. The second is true once after such signals.
void host_signal_input(int socket);
bool host_input_came();

// Called in each signal of either kind, with the host's context of the interrupted code.
void host_tick_hook(void (*hook)(void* context, bool is_tick));

// The host's context has the x87 registers twice, and some emulators take them back from the copy
// that they have not filled. Functions return floating point there.
void host_keep_x87(void* context);

// The handler of a signal after which the interrupted code goes on. Some emulators give a signal a
// stack without the alignment that vector instructions need.
template <void (*handle)(int signal, siginfo_t* info, void* context)>
[[gnu::force_align_arg_pointer]] void host_handler(int signal, siginfo_t* info, void* context) {
    host_keep_x87(context);
    handle(signal, info, context);
}

}  // namespace hw
