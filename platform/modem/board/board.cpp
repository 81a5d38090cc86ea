#include "platform/modem/board/board.h"

#include <algorithm>

#include "platform/hw/i2c/charger.h"
#include "platform/hw/pins.h"
#include "platform/hw/sensors.h"
#include "platform/modem/script/script.h"

namespace modem {
namespace {

std::uint32_t read_pin(Words& words) { return words.number(0, hw::kPinCount - 1); }

Action pin(Words& words) {
    constexpr std::pair<const char*, hw::PinHold> kHolds[] = {
        {"high", hw::PinHold::kHigh}, {"low", hw::PinHold::kLow}, {"open", hw::PinHold::kOpen}};
    const std::uint32_t number = read_pin(words);
    for (const auto& hold : kHolds) {
        if (words.is(hold.first)) return [=] { hw::pin_hold(number, hold.second); };
    }
    return {};
}

Action wire(Words& words) {
    const std::uint32_t from = read_pin(words);
    const std::uint32_t to = read_pin(words);
    if (from == to) return {};
    return [=] { hw::pin_wire(from, to); };
}

Action watch(Words& words) {
    return [number = read_pin(words)] { hw::pin_watch(number); };
}

Action adc(Words& words) {
    const auto input = std::ranges::find(hw::kAdcInputs, words.word(), &hw::AdcInput::name);
    if (input == std::end(hw::kAdcInputs)) return {};
    const std::int32_t sample = words.number(input->is_voltage ? 0 : INT32_MIN, INT32_MAX);
    return [=] { hw::adc_set(input - hw::kAdcInputs, sample); };
}

Action temperature(Words& words) {
    const std::uint32_t sensor = words.number(0, hw::kTemperatureSensors - 1);
    const std::int32_t degrees = words.number(hw::kColdest, hw::kHottest);
    return [=] { hw::temperature_set(sensor, degrees); };
}

Action charger(Words& words) {
    if (words.is("none")) return [] { hw::charger_fit(false); };
    const std::uint8_t number = words.number(0, UINT8_MAX);
    const std::uint8_t value = words.number(0, UINT8_MAX);
    if (!hw::charger_has_register(number)) return {};
    return [=] { hw::charger_register(number) = value; };
}

}  // namespace

void add_board_steps() {
    add_step("pin", pin);
    add_step("wire", wire);
    add_step("watch", watch);
    add_step("adc", adc);
    add_step("temperature", temperature);
    add_step("charger", charger);
}

}  // namespace modem
