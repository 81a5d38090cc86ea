#include "platform/modem/script/follow.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>

#include "platform/hw/clock.h"
#include "platform/log/log.h"

namespace modem {
namespace {

class Follower {
  public:
    explicit Follower(int pipe) : pipe_(pipe) {
        const auto ready = [](void* follower) { static_cast<Follower*>(follower)->read(); };
        hw::watch_input(pipe, ready, this);
    }

  private:
    void read() {
        char part[512];
        for (ssize_t count; (count = ::read(pipe_, part, sizeof part)) > 0;) {
            text_.append(part, static_cast<std::size_t>(count));
        }
        for (std::size_t end; (end = text_.find('\n')) != text_.npos; text_.erase(0, end + 1)) {
            const std::string line = text_.substr(0, end);
            std::string fault;
            log_line("modem: %s", line.c_str());
            if (!run_script(line, &fault)) log_line("modem: %s", fault.c_str());
        }
    }

    const int pipe_;
    std::string text_;
};

// Both ways, so that it stays open when a writer has gone.
void follow(const std::string& path) {
    ::mkfifo(path.c_str(), 0600);  // unless it is there
    const int pipe = ::open(path.c_str(), O_RDWR | O_NONBLOCK | O_CLOEXEC);
    if (pipe < 0) return log_line("%s: %s", path.c_str(), std::strerror(errno));
    new Follower(pipe);  // for as long as the process runs
}

}  // namespace

Action read_follow(Words& words) {
    return [path = words.rest()] { follow(path); };
}

}  // namespace modem
