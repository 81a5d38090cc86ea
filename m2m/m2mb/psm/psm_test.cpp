#include "m2m/m2mb/psm/psm.h"

#include <gtest/gtest.h>

#include "m2m/m2mb/testing/testing.h"

namespace {

using testing_m2mb::script;

std::string events;  // each: "number status value;"

void note(M2MB_PSM_T*, std::uint32_t event, std::uint16_t size, const void* data, void*) {
    const auto text = [](const auto* record) {
        return " " + std::to_string(record->status) + " " + std::to_string(record->value);
    };
    events += std::to_string(event);
    if (size == 2) events += text(static_cast<const M2MB_PSM_FLAG_T*>(data));
    if (size == 8) events += text(static_cast<const M2MB_PSM_TIMER_T*>(data));
    events += ";";
}

std::string answer(int sent) {
    EXPECT_EQ(sent, 1);
    testing_kernel::sleep_ms(2000);
    return std::exchange(events, "");
}

TEST(Psm, SettingsAreReadBack) {
    testing_m2mb::run({.modem = true}, [] {
        M2MB_PSM_T* psm = nullptr;
        ASSERT_EQ(m2mb_psm_init(&psm, note, nullptr), 1);
        EXPECT_EQ(m2mb_psm_set_psm_enabled(psm, 2), -1);
        EXPECT_EQ(answer(m2mb_psm_set_periodic_timer(psm, 7200)), "6 0 1;");
        EXPECT_EQ(answer(m2mb_psm_set_active_timer(psm, 60)), "4 0 1;");
        EXPECT_EQ(answer(m2mb_psm_set_psm_enabled(psm, 1)), "2 0 1;");
        EXPECT_EQ(answer(m2mb_psm_get_periodic_timer(psm)), "5 0 7200;");
        EXPECT_EQ(answer(m2mb_psm_get_active_timer(psm)), "3 0 60;");
        EXPECT_EQ(answer(m2mb_psm_get_psm_enabled(psm)), "1 0 1;");

        script("fail dms 96 23\nfail dms 102 23");
        EXPECT_EQ(answer(m2mb_psm_get_periodic_timer(psm)), "5 2 0;");
        EXPECT_EQ(answer(m2mb_psm_set_active_timer(psm, 1)), "4 2 0;");
        script("lose dms 96\nat 1 down dms");
        EXPECT_EQ(answer(m2mb_psm_get_psm_enabled(psm)), "0;");

        EXPECT_EQ(m2mb_psm_deinit(psm), 1);
        EXPECT_EQ(m2mb_psm_deinit(psm), 1);
        EXPECT_EQ(m2mb_psm_get_psm_enabled(psm), 0);
        EXPECT_EQ(m2mb_psm_get_psm_enabled(nullptr), -1);
    });
}

}  // namespace
