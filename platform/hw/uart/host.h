// The far end of a port. One file for each kind; uart.cpp works with any.
#pragma once

#include <memory>

namespace hw {

class UartHost {
  public:
    virtual ~UartHost() = default;

    int input = -1;          // file to read from; -1: nothing comes any more
    int output = -1;         // file to write to; -1: what is written has to wait
    bool connected = false;  // a program has the port open

    // A person types there: the Backspace key, which sends 127, arrives as 8, and LF as CR,
    // since that is what the terminal has made of an Enter that was typed ahead.
    bool is_keyboard = false;

    // A host that comes and goes is looked at when `arrival` can be read or its input is closed.
    bool comes_and_goes = false;
    int arrival = -1;  // while no program has the port open
    virtual void look() {}

    // A file told that its far end is gone.
    virtual void input_ended() = 0;
    virtual void output_ended() { input_ended(); }

  protected:
    UartHost() = default;
    UartHost(const UartHost&) = delete;
    UartHost& operator=(const UartHost&) = delete;
};

// Null, after a log line, when it cannot be opened. `name` is the port's in the log.
std::unique_ptr<UartHost> uart_no_host();
std::unique_ptr<UartHost> uart_stdio(const char* name);
std::unique_ptr<UartHost> uart_pty(const char* name, const char* link);  // link "": none
std::unique_ptr<UartHost> uart_tcp(const char* name, unsigned port);
std::unique_ptr<UartHost> uart_socket(int file);  // connected already
std::unique_ptr<UartHost> uart_loop();

// A pseudo-terminal that ends with the object and at a reset: its program gets a hang-up, and the
// link goes.
std::unique_ptr<UartHost> uart_unpluggable_pty(const char* name, const char* link);

// Reserves a file name for as long as this process lives. False: another module has it.
bool claim_name(const char* path);

int open_nowhere();  // takes everything, gives nothing

void uart_attach(unsigned port, std::unique_ptr<UartHost> host);

}  // namespace hw
