#include "platform/modem/board/board.h"

#include <gtest/gtest.h>

#include "platform/hw/pins.h"
#include "platform/hw/registers.h"
#include "platform/hw/sensors.h"
#include "platform/modem/script/script.h"

namespace {

bool step(const char* text) {
    std::string fault;
    modem::add_board_steps();
    return modem::run_script(text, &fault);
}

void write(std::uint32_t pin, hw::PinWord word, std::uint32_t value) {
    hw::write32(hw::kPinBlock + hw::pin_registers(pin) + word, value);
}

TEST(BoardSteps, AWiredInputFollowsTheOutputAndElseItsPull) {
    testing::internal::CaptureStderr();
    ASSERT_TRUE(step("wire 5 79\nwatch 79"));
    write(79, hw::kPinSetting, 3 << hw::kPinPullShift);
    write(5, hw::kPinSetting, hw::kPinIsOutput);
    write(5, hw::kPinLevel, hw::kPinDrivesHigh);
    ASSERT_TRUE(step("pin 79 low\npin 79 low\npin 79 open"));
    write(5, hw::kPinLevel, 0);
    EXPECT_EQ(testing::internal::GetCapturedStderr(),
              "pin 79: high\npin 79: low\npin 79: high\npin 79: low\npin 79: high\n");
}

TEST(BoardSteps, SetWhatIsMeasured) {
    ASSERT_TRUE(step("adc PA_THERM1 -7000\ntemperature 4 -40"));
    EXPECT_EQ(std::int32_t(hw::read32(hw::adc_sample(3))), -7000);
    EXPECT_EQ(std::int32_t(hw::read32(hw::temperature_sensor(4))), -40);
}

TEST(BoardSteps, RefuseWhatTheBoardLacks) {
    for (const char* line :
         {"pin 80 high", "pin 5", "pin 5 up", "wire 5 5", "wire 5 80", "watch -1", "adc VBAT 1",
          "adc VBATT -1", "temperature 5 20", "temperature 0 126"}) {
        EXPECT_FALSE(step(line)) << line;
    }
}

}  // namespace
