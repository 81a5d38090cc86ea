/*
 * Gives a port a far end that hands back to its reader whatever was written, through one
 * non-blocking pipe whose two ends are the host's input and output.
 */
#include <fcntl.h>
#include <unistd.h>

#include "platform/hw/uart/host.h"

namespace hw {
namespace {

class Loop final : public UartHost {
  public:
    Loop() {
        int ends[2];
        if (::pipe2(ends, O_NONBLOCK | O_CLOEXEC) != 0) return;
        input = ends[0];
        output = ends[1];
        connected = true;
    }
    ~Loop() override {
        ::close(input);
        ::close(output);
    }
    void input_ended() override {}
};

}  // namespace

std::unique_ptr<UartHost> uart_loop() { return std::make_unique<Loop>(); }

}  // namespace hw
