// The host's folders, files, ports and programs, for tests and benchmarks.
//
// What the host cannot give ends the process with a line that says why: such a test fails, it is
// never skipped.
#pragma once

#include <sys/types.h>

#include <chrono>
#include <cstdint>
#include <filesystem>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

namespace testing_host {

using Clock = std::chrono::steady_clock;
constexpr auto kLongest = std::chrono::seconds(60);  // for anything, on a slow machine

[[noreturn]] void give_up(const std::string& why);

// Asks again and again, in real time. False when it has not come true in that time.
[[nodiscard]] bool eventually(const std::function<bool()>& condition,
                              std::chrono::seconds longest = kLongest);

// A new folder that is removed with this object.
struct Folder {
    Folder();
    Folder(const Folder&) = delete;
    Folder& operator=(const Folder&) = delete;
    ~Folder();

    const std::filesystem::path path;
};

std::string read_file(const std::filesystem::path& path);  // empty when it is missing
void write_file(const std::filesystem::path& path, std::string_view content);  // and its folders

// A port of the loopback that is free now, for TCP and for UDP.
std::uint16_t free_port();

// A program that ends with this object, or with this process. It is looked for among those that
// `./test` has unpacked, then on the PATH.
class Program {
  public:
    struct Files {
        std::filesystem::path terminal = {};  // it reads and writes there
        std::filesystem::path log = {};       // its errors and, without a terminal, its output
    };

    explicit Program(const std::vector<std::string>& words) : Program(words, Files{}) {}
    Program(const std::vector<std::string>& words, const Files& files);
    Program(const Program&) = delete;
    Program& operator=(const Program&) = delete;
    ~Program();

    pid_t id() const { return id_; }
    bool has_ended();
    // Sends the signal, if any, and waits for the end. Its exit status, or -1 after a signal.
    int end(int signal = 0);

  private:
    bool collect(int options);

    pid_t id_;
    bool ended_ = false;
    int status_ = -1;
};

// Runs a line of the shell, which must succeed, and returns its output.
std::string shell(const std::string& line);

}  // namespace testing_host
