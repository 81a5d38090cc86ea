// For tests: a program of the PC at the socket of the network function.
#pragma once

#include <poll.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

#include <cstdint>
#include <filesystem>
#include <optional>
#include <span>
#include <vector>

namespace testing_usb {

class Plug {
  public:
    explicit Plug(const std::filesystem::path& links) {
        sockaddr_un address{.sun_family = AF_UNIX, .sun_path = {}};
        (links / "NET1").native().copy(address.sun_path, sizeof address.sun_path - 1);
        is_in_ = ::connect(file_, reinterpret_cast<sockaddr*>(&address), sizeof address) == 0;
    }
    Plug(const Plug&) = delete;
    Plug& operator=(const Plug&) = delete;
    ~Plug() { ::close(file_); }

    bool is_in() const { return is_in_; }
    bool send(std::span<const std::uint8_t> frame) const {
        return ::send(file_, frame.data(), frame.size(), MSG_NOSIGNAL) >= 0;
    }
    // Waits in the host's time.
    std::optional<std::vector<std::uint8_t>> next(int timeout_ms = 0) const {
        pollfd state{file_, POLLIN, 0};
        if (timeout_ms != 0) ::poll(&state, 1, timeout_ms);
        std::uint8_t frame[0x4001];
        const ssize_t size = ::recv(file_, frame, sizeof frame, 0);
        if (size <= 0) return {};
        return std::vector(frame, frame + size);
    }
    int file() const { return file_; }

  private:
    const int file_ = ::socket(AF_UNIX, SOCK_SEQPACKET | SOCK_NONBLOCK | SOCK_CLOEXEC, 0);
    bool is_in_;
};

}  // namespace testing_usb
