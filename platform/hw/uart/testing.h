// For tests of everything above a byte port: the host's program at the far end. It works in virtual
// time, too.
#pragma once

#include <sys/socket.h>
#include <unistd.h>

#include <string>
#include <string_view>

#include "platform/hw/uart/host.h"
#include "platform/hw/uart/uart.h"

namespace testing_uart {

class Host {
  public:
    explicit Host(unsigned port) {
        int ends[2];
        ::socketpair(AF_UNIX, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0, ends);
        hw::uart_attach(port, hw::uart_socket(ends[0]));
        file_ = ends[1];
    }
    ~Host() { hang_up(); }
    Host(const Host&) = delete;
    Host& operator=(const Host&) = delete;

    // Returns how many bytes the wire took.
    std::size_t send(std::string_view bytes) {
        const ssize_t count = ::send(file_, bytes.data(), bytes.size(), MSG_NOSIGNAL);
        return count < 0 ? 0 : static_cast<std::size_t>(count);
    }
    // What the module sent since the last call.
    std::string received() {
        std::string all;
        char part[4096];
        for (ssize_t count; (count = ::read(file_, part, sizeof part)) > 0;) {
            all.append(part, static_cast<std::size_t>(count));
        }
        return all;
    }
    void hang_up() {
        if (file_ >= 0) ::close(file_);
        file_ = -1;
    }

  private:
    int file_;
};

}  // namespace testing_uart
