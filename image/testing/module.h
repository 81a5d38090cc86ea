// Runs the module's program with a host's program at its first serial port. For tests and
// benchmarks, which are built with its path, APPIMAGE.
#pragma once

#include <fcntl.h>
#include <poll.h>
#include <spawn.h>
#include <sys/wait.h>
#include <termios.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <csignal>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <initializer_list>
#include <iterator>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace testing_image {

using Clock = std::chrono::steady_clock;
constexpr auto kLongest = std::chrono::seconds(60);  // on a slow machine

struct Folder {
    std::filesystem::path path =
        ::mkdtemp((std::filesystem::temp_directory_path() / "module-XXXXXX").string().data());

    Folder() = default;
    Folder(const Folder&) = delete;
    Folder& operator=(const Folder&) = delete;
    ~Folder() { std::filesystem::remove_all(path); }
};

// A program that ends with this object.
class Program {
  public:
    // With a terminal it reads and writes there.
    explicit Program(std::initializer_list<std::string> words, const char* terminal = nullptr) {
        std::vector<char*> arguments;
        for (const std::string& word : words) arguments.push_back(const_cast<char*>(word.c_str()));
        arguments.push_back(nullptr);
        posix_spawn_file_actions_t files;
        ::posix_spawn_file_actions_init(&files);
        if (terminal != nullptr) {
            ::posix_spawn_file_actions_addopen(&files, 0, terminal, O_RDWR, 0);
            ::posix_spawn_file_actions_adddup2(&files, 0, 1);
        }
        ::posix_spawnp(&id_, arguments[0], &files, nullptr, arguments.data(), environ);
        ::posix_spawn_file_actions_destroy(&files);
    }
    Program(const Program&) = delete;
    Program& operator=(const Program&) = delete;
    ~Program() {
        if (id_ <= 0) return;
        ::kill(id_, SIGTERM);
        ::waitpid(id_, nullptr, 0);
    }

    pid_t id() const { return id_; }

  private:
    pid_t id_ = 0;
};

// One end of a terminal line that changes no byte.
class Line {
  public:
    explicit Line(int file) : file_(file) {
        termios settings{};
        ::tcgetattr(file_, &settings);
        ::cfmakeraw(&settings);
        ::tcsetattr(file_, TCSANOW, &settings);
    }
    Line(Line&& other) : file_(std::exchange(other.file_, -1)) {}
    ~Line() { ::close(file_); }

    // Sends all and returns what comes back, as much as is expected.
    std::string talk(std::string_view typed, std::size_t expected) {
        std::string received;
        const auto end = Clock::now() + kLongest;
        while (received.size() < expected && Clock::now() < end) {
            const short wanted = typed.empty() ? POLLIN : POLLIN | POLLOUT;
            pollfd line{file_, wanted, 0};
            if (::poll(&line, 1, 100) != 1) continue;
            if ((line.revents & POLLIN) != 0) {
                char part[4096];
                const ssize_t count = ::read(file_, part, sizeof part);
                if (count > 0) received.append(part, std::size_t(count));
            } else if ((line.revents & POLLOUT) != 0) {
                const ssize_t count =
                    ::write(file_, typed.data(), std::min<std::size_t>(typed.size(), 1024));
                if (count > 0) typed.remove_prefix(std::size_t(count));
            }
        }
        return received;
    }

  private:
    int file_;
};

class Module {
  public:
    explicit Module(const Folder& folder)
        : folder_(folder.path),
          program_({APPIMAGE, "--flash", folder_ / "flash", "--uart1", "pty:" + port().string()}),
          line_(open()) {}
    ~Module() { std::filesystem::remove(port()); }

    std::string talk(std::string_view typed, std::size_t expected) {
        return line_.talk(typed, expected);
    }
    pid_t id() const { return program_.id(); }
    std::string file(const char* path) const {
        std::ifstream in(folder_ / "flash/files" / path, std::ios::binary);
        return {std::istreambuf_iterator<char>(in), {}};
    }

  private:
    std::filesystem::path port() const { return folder_ / "port"; }
    int open() const {
        const auto end = Clock::now() + kLongest;
        for (;;) {
            const int file = ::open(port().c_str(), O_RDWR | O_NOCTTY);
            if (file >= 0 || Clock::now() > end) return file;
            ::usleep(10'000);
        }
    }

    const std::filesystem::path folder_;
    Program program_;
    Line line_;
};

}  // namespace testing_image
