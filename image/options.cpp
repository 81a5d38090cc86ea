/*
 * Reads the command line as pairs of a name and a value and looks each name up in a table, whose
 * function checks the value and puts it into effect. The same table gives the usage text. Options
 * take effect one by one as they are read, so those before a refused one have already been
 * applied. `main` calls this before it starts the board.
 */
#include "image/options.h"

#include <charconv>
#include <cstdio>
#include <cstdlib>
#include <cstring>

#include "core/services/diag/task/diag.h"
#include "platform/flash/files.h"
#include "platform/hw/reset.h"
#include "platform/hw/uart/uart.h"
#include "platform/modem/modem.h"
#include "platform/modem/udp/udp.h"
#include "platform/usb/pc.h"

namespace {

struct Option {
    const char* name;
    const char* value;  // what its value is called
    const char* help;
    bool (*apply)(const char* value);  // false: refused
};

bool flash_folder(const char* folder) {
    if (*folder == '\0') return false;
    hw::flash_folder(folder);
    return true;
}

// Text after the number is refused, and so is an empty value, which counts as 0. The largest
// count, 2047, gives 2146435072 bytes, just below 2^31.
bool file_space(const char* megabytes) {
    char* end;
    const unsigned long count = std::strtoul(megabytes, &end, 10);
    if (*end != '\0' || count == 0 || count > 2047) return false;
    flash::file_capacity(count << 20);
    return true;
}

// The port is a template argument so that each one has a plain function that fits into the table.
template <unsigned Port>
bool uart(const char* host) {
    return hw::uart_connect(Port, host);
}

bool diag_udp(const char* value) {
    std::uint16_t port = 0;
    const char* end = value + std::strlen(value);
    // Refuses a sign, an empty value and numbers above 65535. With "80x" the reading stops before
    // the x, and the comparison with `end` refuses it.
    const auto [stop, error] = std::from_chars(value, end, port);
    diag_use_socket();
    return error == std::errc{} && stop == end && modem::udp_client(port, {4097, 2});
}

bool usb_folder(const char* folder) {
    if (*folder == '\0' || !usb::pc::use_folder(folder)) return false;
    // The cable goes in only after the folder has been accepted.
    usb::pc::plug();
    return true;
}

bool modem_script(const char* path) {
    modem::script_file(path);
    return *path != '\0';
}

constexpr Option kOptions[] = {
    {"--flash", "DIR", "folder of the module's files, made if missing (default: flash)",
     flash_folder},
    {"--files", "MIB", "space for files (default: 64)", file_space},
    {"--uart1", "HOST", "first serial port: stdio (default), pty, pty:LINK or none", uart<0>},
    {"--uart2", "HOST", "second serial port, likewise (default: none)", uart<1>},
    {"--usb", "DIR", "plugs the USB cable in; the ports appear in this folder", usb_folder},
    {"--gdb", "HOST", "port of the module debugger: pty, pty:LINK or tcp:PORT", uart<2>},
    {"--modem", "FILE", "script that tells what happens to the modem", modem_script},
    {"--diag-udp", "PORT", "UDP port of this host whose datagrams go to diagnostics", diag_udp},
};

void print_usage(std::FILE* out, const char* program) {
    std::fprintf(out, "usage: %s [options]\n", program);
    for (const Option& option : kOptions) {
        std::fprintf(out, "  %-10s %-5s %s\n", option.name, option.value, option.help);
    }
}

// Gives false in each case, so that the caller can return it directly.
bool refuse(const char* program, const char* option, const char* why, const char* value = "") {
    std::fprintf(stderr, "%s: %s%s\n", option, why, value);
    print_usage(stderr, program);
    return false;
}

const Option* find(const char* name) {
    for (const Option& option : kOptions) {
        if (std::strcmp(option.name, name) == 0) return &option;
    }
    return nullptr;
}

}  // namespace

bool options_apply(int argc, char** argv) {
    bool flash_given = false;
    // Names stand at 1, 3, 5 and so on, each followed by its value. A `--help` in the place of a
    // value is taken as that value.
    for (int i = 1; i < argc; i += 2) {
        if (std::strcmp(argv[i], "--help") == 0) {
            print_usage(stdout, argv[0]);
            std::exit(EXIT_SUCCESS);
        }
        const Option* option = find(argv[i]);
        if (option == nullptr) return refuse(argv[0], argv[i], "unknown option");
        if (i + 1 == argc) return refuse(argv[0], argv[i], "its value is missing");
        if (!option->apply(argv[i + 1])) {
            return refuse(argv[0], argv[i], "wrong value ", argv[i + 1]);
        }
        // The option is recognised by its function, not by its name.
        flash_given |= option->apply == flash_folder;
    }
    // The default folder is set only if none was given.
    return flash_given || flash_folder("flash");
}
