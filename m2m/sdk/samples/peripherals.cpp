// An application that uses pins and buses and knows its device: see docs/peripherals.md. Each
// command shows the results of its calls.
#include <cstring>
#include <iterator>

#include "m2m/m2mb/atp/atp.h"
#include "m2m/m2mb/gpio/gpio.h"
#include "m2m/m2mb/i2c/i2c.h"
#include "m2m/m2mb/info/info.h"
#include "m2m/m2mb/spi/spi.h"
#include "m2m/sdk/library/format.h"
#include "m2m/sdk/library/module.h"

namespace {

using Numbers = std::uint32_t[3];  // the parameters; 0 where there is none
using Answer = char[280];

// Filled only by a pin_open that succeeded in full, and indexed by the same number that went into
// the device name.
int pins[12];  // handles, by number
// Raised by the driver callbacks and never reset, so they count since the start; interrupts adds
// up those of all pins together.
std::uint32_t interrupts, completions;

// Opens the device whose name has that number.
int open(int (*call)(const char* name), const char* kind, std::uint32_t number) {
    // "GPIO" and 4 give "/dev/GPIO4". read_numbers lets through nine digits at most, so the
    // longest name, "/dev/spidev" with nine of them, takes 21 of the 32 bytes with its end.
    char name[32];
    module::print(name, sizeof name, "/dev/%s%u", kind, number);
    return call(name);
}

// 11 reads the last slot, while 12 and above give -1 instead of reading past the table.
int pin_of(std::uint32_t number) { return number < std::size(pins) ? pins[number] : -1; }

// ITEM
void info(const Numbers& in, Answer& answer) {
    M2MB_INFO_T* handle = nullptr;
    // Leaves something printable if the call fails without setting a text.
    const char* text = "";
    m2mb_info_init(&handle);
    const int result = m2mb_info_get(handle, in[0], &text);
    // Printed before the handle is given back, since the text may belong to it.
    module::print(answer, sizeof answer, "#INFO: %d,\"%s\"", result, text);
    m2mb_info_deinit(handle);
}

// PIN,DIRECTION
void pin_open(const Numbers& in, Answer& answer) {
    const M2MB_GPIO_CALLBACK count = [](int, void*) { ++interrupts; };
    const int pin = open(m2mb_gpio_open, "GPIO", in[0]);
    // One call makes two settings, each a request followed by its argument; a pin that did not
    // open skips them and reports -1.
    const int result = pin == -1 ? -1
                                 : m2mb_gpio_multi_ioctl(pin, 2, M2MB_GPIO_IOCTL_SET_DIR, in[1],
                                                         M2MB_GPIO_IOCTL_SET_INTR_CB, count);
    if (result == 0) {
        pins[in[0]] = pin;
    } else {
        m2mb_gpio_close(pin);
    }
    module::print(answer, sizeof answer, "#PINOPEN: %d", result);
}

// PIN,LEVEL
void pin_write(const Numbers& in, Answer& answer) {
    module::print(answer, sizeof answer, "#PINWRITE: %d", m2mb_gpio_write(pin_of(in[0]), in[1]));
}

// PIN,COUNTS: switches the interrupt on for rising edges, unless it is on.
void pin_watch(const Numbers& in, Answer& answer) {
    const int pin = pin_of(in[0]);
    std::uint32_t counted = 0;
    m2mb_gpio_ioctl(pin, M2MB_GPIO_IOCTL_ENABLE_INTR);
    m2mb_gpio_ioctl(pin, M2MB_GPIO_IOCTL_SET_INTR_TYPE, in[1]);
    // The request takes its argument as a 32-bit integer, so the address is cast, which compiles
    // only where pointers fit in 32 bits.
    const int result = m2mb_gpio_ioctl(pin, M2MB_GPIO_IOCTL_GET_INTR_COUNT,
                                       reinterpret_cast<std::uint32_t>(&counted));
    module::print(answer, sizeof answer, "#PINWATCH: %d,%u,%u", result, interrupts, counted);
}

// BUS,HZ: shows how many bytes went round, whether they are the same, and the earlier callbacks.
// The bus stays open until the next command, as a closed one has no callbacks.
void spi_loop(const Numbers& in, Answer& answer) {
    static int spi = -1;
    static std::uint8_t sent[4096], received[4096];
    // The pattern repeats every 251 bytes, not 256: byte 256 holds 5, not 0, so data displaced by
    // a whole block does not pass for the same.
    for (std::uint32_t i = 0; i < sizeof sent; ++i) sent[i] = static_cast<std::uint8_t>(i % 251);
    // Otherwise the bytes of an earlier run could pass for a good transfer.
    std::memset(received, 0, sizeof received);
    // Taken before this transfer starts, so its own callback shows only in the answer to a later
    // command.
    const std::uint32_t earlier = completions;
    M2MB_SPI_CFG_T configuration{};
    configuration.frequency = in[1];
    configuration.callback = [](int, std::uint32_t, std::uint32_t, void*) { ++completions; };
    m2mb_spi_close(spi);
    spi = open(m2mb_spi_open, "spidev", in[0]);
    int result = m2mb_spi_ioctl(spi, M2MB_SPI_SET_CFG, &configuration);
    // When the configuration is refused nothing is transferred: received stays zero, and the
    // comparison below shows 0.
    if (result == 0) result = m2mb_spi_write_read(spi, sent, received, sizeof sent);
    module::print(answer, sizeof answer, "#SPILOOP: %d,%d,%u", result,
                  std::memcmp(sent, received, sizeof sent) == 0, earlier);
}

// ADDRESS,REGISTER: writes DE AD and reads two bytes.
void i2c_echo(const Numbers& in, Answer& answer) {
    const std::uint8_t sent[] = {0xDE, 0xAD};
    std::uint8_t received[2] = {};
    // Only the low eight bits of the register number remain: 258 becomes 2.
    M2MB_I2C_CFG_T configuration{2, 3, static_cast<std::uint8_t>(in[1])};
    const int i2c = open(m2mb_i2c_open, "I2C-", in[0]);
    m2mb_i2c_ioctl(i2c, M2MB_I2C_SET_CFG, &configuration);
    const int written = m2mb_i2c_write(i2c, sent, sizeof sent);
    const int read = m2mb_i2c_read(i2c, received, sizeof received);
    m2mb_i2c_close(i2c);
    module::print(answer, sizeof answer, "#I2CECHO: %d,%d,%02X%02X", written, read, received[0],
                  received[1]);
}

struct Command {
    const char* name;
    void (*run)(const Numbers& in, Answer& answer);
};
constexpr Command kCommands[] = {
    {"#PINOPEN", pin_open}, {"#PINWRITE", pin_write}, {"#PINWATCH", pin_watch},
    {"#SPILOOP", spi_loop}, {"#I2CECHO", i2c_echo},   {"#INFO", info},
};

// Adds digits onto what is there and leaves absent parameters alone, so the caller must pass
// zeroed numbers. An empty parameter counts as 0.
bool read_numbers(const M2MB_ATP_PARAM_T& input, Numbers& numbers) {
    if (input.type != M2MB_ATP_SET || input.count > std::size(numbers)) return false;
    for (std::uint32_t i = 0; i < input.count; ++i) {
        // Nine digits reach 999999999, which fits 32 bits; ten might overflow.
        if (std::strlen(input.parameters[i]) > 9) return false;
        for (const char* digit = input.parameters[i]; *digit != '\0'; ++digit) {
            if (*digit < '0' || *digit > '9') return false;
            // "42" becomes 4, then 4 * 10 + 2.
            numbers[i] = numbers[i] * 10 + (*digit - '0');
        }
    }
    return true;
}

void on_command(M2MB_ATP_T* parser, std::uint32_t event, std::uint32_t, const void* data,
                void* row) {
    if (event != M2MB_ATP_COMMAND) return;
    const std::uint32_t instance = *static_cast<const std::uint16_t*>(data);
    M2MB_ATP_PARAM_T* input = nullptr;
    Numbers numbers = {};
    // The input is looked at only after the call has delivered it, as || stops at the first
    // failure.
    if (m2mb_atp_get_input_data(parser, instance, &input) != 1 || !read_numbers(*input, numbers)) {
        m2mb_atp_release(parser, instance, M2MB_ATP_ERROR, 0);
        return;
    }
    // Not initialised, so each handler must print into it on every path.
    Answer answer;
    static_cast<const Command*>(row)->run(numbers, answer);
    // The line goes out before the release, which ends the command with its result code. OK means
    // only that the handler ran: failed calls show in the line itself.
    m2mb_atp_msgout(parser, instance, answer);
    m2mb_atp_release(parser, instance, M2MB_ATP_OK, 0);
}

}  // namespace

void module_main() {
    constexpr std::uint32_t kAlways = M2MB_ATP_WITHOUT_PIN | M2MB_ATP_WITHOUT_SIM;
    M2MB_ATP_T* parser = nullptr;
    if (m2mb_atp_init(&parser, nullptr, nullptr) != 1) return;
    for (const Command& command : kCommands) {
        // Each row comes back to on_command as its last argument and selects the handler. The
        // table is static, so the pointer stays valid after this function returns; the cast only
        // fits the parameter type, and nothing writes through it.
        m2mb_atp_register(parser, command.name, kAlways, on_command,
                          const_cast<Command*>(&command));
    }
}
