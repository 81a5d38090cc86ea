#include "dataservices/iot_app/debug/debug.h"

#include <cstring>
#include <utility>

#include "core/kernel/module/debug.h"
#include "core/kernel/mutexes.h"
#include "core/kernel/pipes.h"
#include "core/kernel/signals.h"
#include "core/kernel/start_thread.h"
#include "core/memory/heap.h"
#include "core/mproc/rspcom/rspcom.h"
#include "dataservices/iot_app/debug/server.h"

namespace {

constexpr std::uint16_t kPriority = 18;
constexpr std::uint32_t kPipeElements = 32;
constexpr std::size_t kLongestReply = 999;

// The two values share bits, so they only wake the thread: the flags beside the signal tell why.
constexpr std::uint32_t kStopEvent = 0x11DB, kResumeEvent = 0x12DB, kAnyEvent = 0xFFFF;

struct Packet {
    char* data;  // from the heap
    std::uint32_t length;
};

struct {
    kron_pipe_t packets;
    kron_mutex_t receive_mutex, reply_mutex;
    rspcom_handle client;
    bool is_connected;
    kron_thread_t server;

    kron_signal_t events;
    bool has_stopped, resumes, steps;
    bool is_reported;
    bool awaits_stop;  // at any other time the debugger drops a stop reply
} g;

// ---- The link

void lldb_connect_cb() {
    g.is_connected = true;
    g.awaits_stop = false;
    // An earlier debugger's last stop would seem to be where the module stands.
    if (kron_module_debug_state() != kKronDebugStopped) kron_module_registers = {};
    lldb::space = kFirmwareSpace;
}

void lldb_rx_cb(rspcom_handle client, std::uint32_t, const void* data, std::uint32_t length) {
    if (!g.is_connected || length == 0) return;
    const Lock lock(g.receive_mutex);
    g.client = client;
    heap::Ptr<char[]> copy(static_cast<char*>(heap::malloc(length)));
    if (copy == nullptr) return;
    const Packet packet{static_cast<char*>(std::memcpy(copy.get(), data, length)), length};
    if (kron_pipe_send(g.packets, &packet) == 0) copy.release();
}

bool lldb_transport_enabled() { return kRspcomEnabled; }

bool lldb_transport_open() {
    const rspcom_client client{0, "kernel_module", lldb_connect_cb, lldb_rx_cb};
    return lldb_transport_enabled() && rspcom_register_client(&client, &g.client) == 0;
}

void lldb_send_reply(std::string_view text) { rspcom_send(g.client, 0, text.data(), text.size()); }

// ---- The threads

[[noreturn]] void lldb_server_loop() {
    for (;;) {
        Packet packet{};
        if (kron_pipe_receive(g.packets, &packet) != 0) continue;
        const heap::Ptr<char[]> owner(packet.data);
        if (g.is_connected) lldb::serve({packet.data, packet.length});
    }
}

void lldb_server_thread(void*) { lldb_server_loop(); }

void on_stop() {
    g.has_stopped = true;
    g.is_reported = false;
    kron_signal_set(&g.events, kStopEvent);
}

void report_stop() {
    if (kron_module_debug_state() != kKronDebugStopped) return;
    kron_module_suspend_threads();
    lldb_bp_restore(kron_module_stop_address());
    if (!g.is_connected) {
        g.is_reported = true;  // the next debugger asks
    } else if (std::exchange(g.awaits_stop, false)) {
        lldb_send_stop_reply();
    }
}

void lldb_brkpt_thread(void*) {
    for (;;) {
        kron_signal_wait(&g.events, kAnyEvent, kSignalClear);
        if (std::exchange(g.has_stopped, false)) report_stop();
        if (std::exchange(g.resumes, false)) kron_module_thread_hooks(g.steps);
    }
}

bool make_pipe() {
    kron_pipe_attr_t attr;
    kron_pipe_attr_init(&attr);
    kron_pipe_attr_set_elements(&attr, kPipeElements);
    kron_pipe_attr_set_element_size(&attr, sizeof(Packet));
    return kron_pipe_create(&g.packets, &attr) == 0;
}

}  // namespace

void lldb_put_reply(std::string_view text) {
    const Lock lock(g.reply_mutex);
    lldb_send_reply(text.substr(0, kLongestReply));
}

std::uint32_t lldb::server_thread_id() { return reinterpret_cast<std::uint32_t>(g.server); }

bool lldb::is_stop_reported() {
    return g.is_reported && kron_module_debug_state() == kKronDebugStopped;
}

void lldb::stop_is_told() { g.is_reported = kron_module_debug_state() == kKronDebugStopped; }

void lldb::await_stop() {
    g.awaits_stop = true;
    on_stop();  // there may be one already
}

void lldb::resume(bool steps) {
    g.is_reported = false;
    g.awaits_stop = true;
    g.resumes = true;
    g.steps = steps;
    kron_signal_set(&g.events, kResumeEvent);
}

void lldb::disconnect() { g.is_connected = false; }

int lldb_driver() {
    kron_signal_init(&g.events);
    if (!make_pipe()) return 1;
    kron_pimutex_init(&g.receive_mutex);
    kron_pimutex_init(&g.reply_mutex);
    kron_thread_t handler;
    if (!lldb_transport_open() ||
        start_thread(&g.server, "LLDB_Server", kPriority, 8192, lldb_server_thread) != 0 ||
        start_thread(&handler, "LLDB Brkpt Handler", kPriority, 2048, lldb_brkpt_thread) != 0) {
        return 1;
    }
    // Without a port nobody could let a stopped module go on.
    if (rspcom_has_port()) {
        kron_module_set_debugger({lldb_check_module, lldb::is_breakpoint, on_stop});
        kron_module_on_end(lldb::forget_breakpoints);
    }
    return 0;
}
