// Runs the module's program with a host's program at its first serial port. For tests and
// benchmarks, which are built with its path, APPIMAGE.
#pragma once

#include <fcntl.h>
#include <poll.h>
#include <termios.h>
#include <unistd.h>

#include <algorithm>
#include <csignal>
#include <cstdio>
#include <filesystem>
#include <functional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "platform/testing/host.h"

namespace testing_image {

using testing_host::Clock;
using testing_host::Folder;
using testing_host::kLongest;
using testing_host::Program;

// One end of a terminal line that changes no byte.
class Line {
  public:
    explicit Line(int file) : file_(file) {
        termios settings{};
        ::tcgetattr(file_, &settings);
        ::cfmakeraw(&settings);
        ::tcsetattr(file_, TCSANOW, &settings);
    }
    // Waits until the terminal of that name is there.
    explicit Line(const std::filesystem::path& link) : Line(open(link)) {}
    Line(Line&& other) : file_(std::exchange(other.file_, -1)) {}
    ~Line() { ::close(file_); }

    // Reads nothing meanwhile: for no more than the line and the module can hold.
    void send(std::string_view bytes) {
        while (!bytes.empty()) {
            const ssize_t count = ::write(file_, bytes.data(), bytes.size());
            if (count < 0) testing_host::give_up("the line takes nothing");
            bytes.remove_prefix(std::size_t(count));
        }
    }
    // Reads nothing, and sends until the line has taken nothing for a while. How much it has taken.
    std::size_t fill(std::string_view bytes) {
        const int flags = ::fcntl(file_, F_GETFL);
        ::fcntl(file_, F_SETFL, flags | O_NONBLOCK);
        std::size_t taken = 0;
        for (pollfd line{file_, POLLOUT, 0}; taken < bytes.size() && ::poll(&line, 1, 500) == 1;) {
            taken += std::max<ssize_t>(::write(file_, &bytes[taken], bytes.size() - taken), 0);
        }
        ::fcntl(file_, F_SETFL, flags);
        return taken;
    }
    // Sends all and returns what comes back, as much as is expected.
    std::string talk(std::string_view typed, std::size_t expected) {
        return talk_until(typed, [=](const std::string& text) { return text.size() >= expected; });
    }
    // Sends a command and returns what comes back, up to its final result.
    std::string ask(const std::string& command) { return talk_until(command + '\r', is_final); }

    std::string talk_until(std::string_view typed,
                           const std::function<bool(const std::string&)>& is_whole) {
        std::string received;
        const auto end = Clock::now() + kLongest;
        while (!is_whole(received) && Clock::now() < end) {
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
    static int open(const std::filesystem::path& link) {
        int file = -1;
        const auto opens = [&] {
            file = ::open(link.c_str(), O_RDWR | O_NOCTTY | O_CLOEXEC);
            return file >= 0;
        };
        if (!testing_host::eventually(opens)) testing_host::give_up("no port " + link.string());
        return file;
    }
    static bool is_final(const std::string& text) {
        if (!text.ends_with("\r\n")) return false;
        const std::string last = text.substr(text.rfind('\n', text.size() - 2) + 1);
        return last == "OK\r\n" || last == "ERROR\r\n" || last.starts_with("+CME ERROR") ||
               last.starts_with("+CMS ERROR");
    }

    int file_;
};

// Before the start: a file in the module's file system, such as "datatx/a.ini".
inline void put(const Folder& folder, const std::filesystem::path& path, std::string_view content) {
    testing_host::write_file(folder.path / "flash/files" / path, content);
}

// Before the start: customer modules that start with the system.
inline void install(const Folder& folder, const std::vector<std::filesystem::path>& images) {
    std::string list = "[m2m]\nrun=1\n";
    for (const std::filesystem::path& image : images) {
        put(folder, "mod" / image.filename(), testing_host::read_file(image));
        list += "[exe]\nname=" + image.filename().string() + "\nrun=1\n";
    }
    put(folder, "mod/appcfg.ini", list);
}

struct Start {
    std::string script = {};  // for the modem and the board
    std::vector<std::string> options = {};
};

// The module, and the host's end of its first serial port.
class Module {
  public:
    explicit Module(const Folder& folder, const Start& start = {})
        : folder_(folder.path), program_(words(start), {.log = folder_ / "log"}), line_(port()) {}
    // Its log joins the test's output, where a sanitiser's report belongs.
    ~Module() {
        program_.end(SIGTERM);
        std::fputs(log().c_str(), stderr);
        std::filesystem::remove(folder_ / "log");
        std::filesystem::remove(port());
    }

    Program& program() { return program_; }
    Line& line() { return line_; }
    std::string talk(std::string_view typed, std::size_t expected) {
        return line_.talk(typed, expected);
    }
    pid_t id() const { return program_.id(); }
    std::string ask(const std::string& command) { return line_.ask(command); }
    // Asks until the answer is OK, as it is once a customer module has registered the command.
    [[nodiscard]] bool knows(const std::string& command) {
        return testing_host::eventually([&] { return ask(command).ends_with("OK\r\n"); });
    }

    std::string file(const char* path) const {
        return testing_host::read_file(folder_ / "flash/files" / path);
    }
    std::string log() const { return testing_host::read_file(folder_ / "log"); }
    [[nodiscard]] bool logs(std::string_view text) const {  // now or soon
        return testing_host::eventually([&] { return log().find(text) != std::string::npos; });
    }

  private:
    std::filesystem::path port() const { return folder_ / "port"; }
    std::vector<std::string> words(const Start& start) const {
        std::vector<std::string> all{APPIMAGE, "--flash", folder_ / "flash", "--uart1",
                                     "pty:" + port().string()};
        if (!start.script.empty()) {
            testing_host::write_file(folder_ / "script", start.script);
            all.insert(all.end(), {"--modem", folder_ / "script"});
        }
        all.insert(all.end(), start.options.begin(), start.options.end());
        return all;
    }

    const std::filesystem::path folder_;
    Program program_;
    Line line_;
};

}  // namespace testing_image
