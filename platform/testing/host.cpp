/*
 * Gives tests temporary folders, files, free ports and child processes. A Program forks in its
 * constructor: the child goes through become, which sets up signals, streams and PATH before it
 * runs the command, while the parent learns of its end through collect. The destructor asks the
 * child to stop and waits for it. On top of these, shell runs one line and returns its output.
 * Failures the helpers cannot work around go to give_up, which aborts.
 */
#include "platform/testing/host.h"

#include <fcntl.h>
#include <netinet/in.h>
#include <sys/prctl.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <sstream>
#include <thread>

namespace testing_host {
namespace {

constexpr int kNotStartedStatus = 127;

std::filesystem::path new_folder() {
    std::string name = std::filesystem::temp_directory_path() / "test.XXXXXX";
    // mkdtemp replaces the X's in the string itself, so name holds the real path afterwards.
    if (::mkdtemp(name.data()) == nullptr) give_up("no folder " + name);
    return name;
}

// The port that a socket of this type could be bound to, or 0. Port 0 asks for any.
std::uint16_t try_port(int type, std::uint16_t port) {
    sockaddr_in address{AF_INET, htons(port), {htonl(INADDR_LOOPBACK)}, {}};
    auto* const any = reinterpret_cast<sockaddr*>(&address);
    socklen_t size = sizeof address;
    const int socket = ::socket(AF_INET, type, 0);
    // getsockname fills in the port that the system chose when 0 was asked for.
    const bool bound = ::bind(socket, any, size) == 0 && ::getsockname(socket, any, &size) == 0;
    ::close(socket);
    return bound ? ntohs(address.sin_port) : 0;
}

void redirect(const std::filesystem::path& path, int flags, std::initializer_list<int> files) {
    if (path.empty()) return;
    const int file = ::open(path.c_str(), flags, 0600);
    for (const int standard : files) ::dup2(file, standard);
}

[[noreturn]] void become(const std::vector<std::string>& words, const Program::Files& files) {
    ::prctl(PR_SET_PDEATHSIG, SIGTERM);
    // The signal mask survives fork and exec, so a signal blocked in the test, even SIGTERM, would
    // stay blocked in the program.
    sigset_t none;
    ::sigemptyset(&none);
    ::sigprocmask(SIG_SETMASK, &none, nullptr);
    redirect("/dev/null", O_RDONLY, {STDIN_FILENO});
    redirect(files.log, O_WRONLY | O_CREAT | O_APPEND, {STDOUT_FILENO, STDERR_FILENO});
    // Comes after the log, so a terminal takes over standard output while errors still go to the
    // log.
    redirect(files.terminal, O_RDWR, {STDIN_FILENO, STDOUT_FILENO});

    const char* const usual = std::getenv("PATH");
    const std::string path = UNPACKED_PROGRAMS "/usr/sbin:" UNPACKED_PROGRAMS "/usr/bin:" +
                             std::string(usual != nullptr ? usual : "/usr/bin") + ":/usr/sbin";
    ::setenv("PATH", path.c_str(), 1);

    std::vector<char*> arguments;
    for (const std::string& word : words) arguments.push_back(const_cast<char*>(word.c_str()));
    arguments.push_back(nullptr);
    ::execvp(arguments[0], arguments.data());
    // Reached only if execvp failed. The _exit below skips the exit handlers copied from the test
    // process.
    std::perror(arguments[0]);
    ::_exit(kNotStartedStatus);
}

}  // namespace

void give_up(const std::string& why) {
    std::fprintf(stderr, "The host fails this test: %s\n", why.c_str());
    std::abort();
}

bool eventually(const std::function<bool()>& condition, std::chrono::seconds longest) {
    const auto end = Clock::now() + longest;
    while (!condition()) {
        // Looked at only after a failed check, so the condition is tried at least once.
        if (Clock::now() > end) return false;
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    }
    return true;
}

Folder::Folder() : path(new_folder()) {}

Folder::~Folder() {
    std::error_code ignored;
    // With an error code a failed removal does not throw, which would end the process in a
    // destructor.
    std::filesystem::remove_all(path, ignored);
}

std::string read_file(const std::filesystem::path& path) {
    std::ostringstream content;
    content << std::ifstream(path, std::ios::binary).rdbuf();
    return content.str();
}

void write_file(const std::filesystem::path& path, std::string_view content) {
    std::filesystem::create_directories(path.parent_path());
    // The flush is part of the check, as an error while writing out the buffer would go unnoticed
    // in the stream's destructor.
    if (!(std::ofstream(path, std::ios::binary) << content << std::flush)) {
        give_up("cannot write " + path.string());
    }
}

std::uint16_t free_port() {
    for (;;) {
        const std::uint16_t port = try_port(SOCK_STREAM, 0);
        if (port == 0) give_up("no free port");
        // The same number must be free for TCP and UDP; if UDP refuses it, the next round asks for
        // another.
        if (try_port(SOCK_DGRAM, port) == port) return port;
    }
}

Program::Program(const std::vector<std::string>& words, const Files& files) : id_(::fork()) {
    if (id_ < 0) give_up("no process for " + words[0]);
    // The child does not return from become, so only the parent goes on with this object.
    if (id_ == 0) become(words, files);
}

Program::~Program() { end(SIGTERM); }

bool Program::has_ended() { return collect(WNOHANG); }

int Program::end(int signal) {
    // Once the child is collected, its id may belong to another process, so no signal is sent
    // then.
    if (!ended_ && signal != 0) ::kill(id_, signal);
    while (!collect(0) && errno == EINTR) continue;
    return status_;
}

bool Program::collect(int options) {
    int status;
    if (!ended_ && ::waitpid(id_, &status, options) == id_) {
        ended_ = true;
        // A child ended by a signal has no exit status, so status_ keeps the value it had.
        if (WIFEXITED(status)) status_ = WEXITSTATUS(status);
    }
    return ended_;
}

std::string shell(const std::string& line) {
    const Folder folder;
    const std::filesystem::path log = folder.path / "output";
    // The temporary Program has ended before the log is read, so the output is complete.
    if (Program({"sh", "-c", line}, {.log = log}).end() != 0) give_up(line + "\n" + read_file(log));
    return read_file(log);
}

}  // namespace testing_host
