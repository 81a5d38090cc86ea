#include "platform/secure/monitor/process.h"

#include <fcntl.h>
#include <poll.h>
#include <pthread.h>
#include <signal.h>
#include <spawn.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <cstdlib>
#include <filesystem>
#include <utility>

#include "platform/hw/clock.h"
#include "platform/hw/reset.h"
#include "platform/kernel/kernel.h"
#include "platform/log/log.h"
#include "platform/secure/monitor/monitor.h"

namespace secure {
namespace {

constexpr char kBuiltFolder[] = "secure_world";
constexpr char kProgram[] = "vaultos";
constexpr int kPatienceMs = 1;

struct World {
    bool started = false;
    pid_t id = 0;
    int socket = -1;  // -1 after the start: it is gone
    Link link{-1};
    kernel::Semaphore readable{};
    bool has_semaphore = false;
};

World& world() {
    static auto& the = *new World;
    return the;
}

void end_world() {
    const pid_t id = std::exchange(world().id, 0);
    if (id == 0) return;
    ::kill(id, SIGKILL);
    while (::waitpid(id, nullptr, 0) < 0 && errno == EINTR) continue;
}

void close_socket() {
    const int socket = std::exchange(world().socket, -1);
    hw::unwatch_input(socket);
    hw::unwatch_hang_up(socket);
    ::close(socket);
}

// A copy of this process gets a world of its own.
void disown_world() {
    close_socket();
    world().started = false;
    world().id = 0;
}

void wake_caller(void*) {
    hw::unwatch_input(world().socket);
    if (world().has_semaphore) kernel::semaphore_put_below(&world().readable, 1);
}

void lose_world(void* = nullptr) {
    if (world().socket < 0) return;
    close_socket();
    end_world();
    log_line("secure world: it has ended; what needs it fails until the next reset");
    wake_caller(nullptr);
}

// The world gets the socket and standard error, and a process group that Ctrl-C does not reach.
pid_t spawn(int socket) {
    posix_spawn_file_actions_t files;
    ::posix_spawn_file_actions_init(&files);
    ::posix_spawn_file_actions_adddup2(&files, socket, kWorldSocket);
    ::posix_spawn_file_actions_addopen(&files, STDIN_FILENO, "/dev/null", O_RDWR, 0);
    ::posix_spawn_file_actions_adddup2(&files, STDIN_FILENO, STDOUT_FILENO);
    ::posix_spawn_file_actions_addclosefrom_np(&files, kWorldSocket + 1);
    posix_spawnattr_t attributes;
    ::posix_spawnattr_init(&attributes);
    ::posix_spawnattr_setflags(&attributes, POSIX_SPAWN_SETPGROUP);

    std::string program = built_folder() + '/' + kProgram;
    std::string store = store_folder();
    char* const words[] = {program.data(), store.data(), nullptr};
    pid_t id = 0;
    if (::posix_spawn(&id, program.c_str(), &files, &attributes, words, environ) != 0) id = 0;
    ::posix_spawnattr_destroy(&attributes);
    ::posix_spawn_file_actions_destroy(&files);
    return id;
}

// The host's ticks cut a wait short, which must not cost the caller a whole tick of sleep.
bool answers_soon() {
    pollfd socket{world().socket, POLLIN, 0};
    const int ready = ::poll(&socket, 1, kPatienceMs);
    return (ready < 0 ? ::poll(&socket, 1, kPatienceMs) : ready) > 0;
}

void sleep_until_readable() {
    World& w = world();
    if (!std::exchange(w.has_semaphore, true)) {
        kernel::semaphore_create(&w.readable, "secure world", 0, sizeof w.readable);
    }
    if (w.socket < 0) return;
    hw::watch_input(w.socket, wake_caller, nullptr);
    kernel::semaphore_get(&w.readable, kernel::kForever);
}

}  // namespace

// A program that is missing shows like one that has ended: by the end of its socket.
void start_world() {
    World& w = world();
    if (std::exchange(w.started, true)) return;
    [[maybe_unused]] static const bool ends_with_us =
        std::at_quick_exit(end_world) == 0 && std::atexit(end_world) == 0 &&
        ::pthread_atfork(nullptr, nullptr, disown_world) == 0;

    int ends[2];
    if (::socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends) != 0) {
        return log_line("secure world: the host gives no socket");
    }
    w.id = spawn(ends[1]);
    ::close(ends[1]);
    w.socket = ends[0];
    w.link = Link(w.socket);
    if (hw::clock_mode() == hw::ClockMode::kHost) hw::watch_hang_up(w.socket, lose_world, nullptr);
}

std::string store_folder() {
    return hw::flash_folder().empty() ? "" : hw::flash_folder() + "/secure";
}

std::string built_folder() {
    std::error_code error;
    std::filesystem::path place = std::filesystem::read_symlink("/proc/self/exe", error);
    while (place.has_relative_path()) {
        place = place.parent_path();
        if (std::filesystem::exists(place / kBuiltFolder / kProgram, error)) break;
    }
    return place / kBuiltFolder;
}

int world_process() { return world().id; }

bool process::send(const Request& request) {
    start_world();
    if (world().socket >= 0 && world().link.send(request)) return true;
    lose_world();
    return false;
}

process::Wait process::receive(Answer* answer, bool may_sleep) {
    if (world().socket < 0) return Wait::kGone;
    if (may_sleep && !answers_soon()) {
        sleep_until_readable();
        return Wait::kNotYet;
    }
    if (world().link.receive(answer)) return Wait::kAnswered;
    lose_world();
    return Wait::kGone;
}

}  // namespace secure
