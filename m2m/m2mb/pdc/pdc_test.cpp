// What the modem's own answers do not show; those are tested through the commands.
#include "m2m/m2mb/pdc/pdc.h"

#include <gtest/gtest.h>

#include "m2m/m2mb/testing/testing.h"

namespace {

using testing_m2mb::script;

std::string events;  // each: "number error", then "+" with data
const M2MB_PDC_LIST_T* list;

void note(M2MB_PDC_T*, std::uint32_t event, std::uint16_t error, const void* data, void*) {
    events += std::to_string(event) + " " + std::to_string(error) + (data != nullptr ? "+;" : ";");
    if (event == M2MB_PDC_LISTED) list = static_cast<const M2MB_PDC_LIST_T*>(data);
}

std::string soon() {
    testing_kernel::sleep_ms(200);
    return std::exchange(events, "");
}

TEST(Pdc, OddIndications) {
    testing_m2mb::run({.modem = true}, [] {
        M2MB_PDC_T* pdc = nullptr;
        ASSERT_EQ(m2mb_pdc_init(&pdc, note, nullptr), 1);
        EXPECT_EQ(m2mb_pdc_get_config_info(pdc, 0), 0) << "no list yet";
        EXPECT_EQ(m2mb_pdc_register_indications(pdc), 1);
        EXPECT_EQ(m2mb_pdc_list_configs(pdc), 1);
        EXPECT_EQ(soon(), "2 0;6 0+;");
        EXPECT_EQ(m2mb_pdc_get_config_info(pdc, 2), 0);
        EXPECT_EQ(m2mb_pdc_set_selected_config(pdc, 1), 1);
        EXPECT_EQ(soon(), "5 0+;3 0+;");

        script("send pdc 40 0102000000100400000101021101004d");
        EXPECT_EQ(soon(), "7 0;") << "nobody has asked";
        script("fail pdc 40 3");
        EXPECT_EQ(m2mb_pdc_get_config_info(pdc, 0), 1);
        EXPECT_EQ(soon(), "7 3;");
        script("send pdc 40 01020000001101004d");
        EXPECT_EQ(soon(), "7 0;") << "without a version";
        script("send pdc 36 010900");
        EXPECT_EQ(soon(), "10 0;");

        script("send pdc 36 0102000000100d0002010000000141000000000142");
        ASSERT_EQ(soon(), "6 0+;");
        ASSERT_EQ(list->count, 2u);
        EXPECT_EQ(list->entries[0].id[0], 'A');
        EXPECT_EQ(list->entries[1].id_length, 0u) << "of the platform";
        script("send pdc 34 010200000010010041");
        EXPECT_EQ(soon(), "4 0+;");
        EXPECT_TRUE(list->entries[0].is_active);
        EXPECT_FALSE(list->entries[1].is_pending);
        script("send pdc 34 0102001000");
        EXPECT_EQ(soon(), "4 0+;");
        EXPECT_FALSE(list->entries[0].is_active);

        script("late pdc 0 100");
        EXPECT_EQ(m2mb_pdc_reset(pdc), 1);
        EXPECT_EQ(m2mb_pdc_deinit(pdc), 1);
        EXPECT_EQ(soon(), "");
        EXPECT_EQ(m2mb_pdc_reset(pdc), -1);
    });
}

}  // namespace
