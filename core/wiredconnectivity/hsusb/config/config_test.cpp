/*
 * Checks how a stored setting becomes a composition and how functions get their slots. Each test
 * runs its body on the test kernel with a flash folder of its own; `choose` writes the setting,
 * reads all settings and makes the choice, in that order.
 */
#include "core/wiredconnectivity/hsusb/config/config.h"

#include <gtest/gtest.h>

#include "core/kernel/testing.h"
#include "core/storage/efs/testing.h"
#include "platform/flash/testing.h"
#include "platform/hw/registers.h"
#include "platform/hw/usb.h"

namespace {

using enum hsu::Function;

constexpr char kItem[] = "/nv/item_files/hsusb/device_composition";

void run(const std::function<void()>& body) {
    const testing_flash::Folder folder;
    testing_kernel::run([&] {
        // Platform detection does not run here, so the default is set by hand: 128 selects product
        // 0x110A.
        hsu_conf_sel_comp_utils_update_default_comp_nv_value(128);
        body();
    });
}

const hsu::Composition& choose(const std::string& stored) {
    efs_put(kItem, stored.data(), stored.size(), kEfsCreate | kEfsDirectories, 0777);
    hsu::read_nv_items();
    hsu::choose_composition();
    return *hsu_conf_sel_get_cur_comp();
}

TEST(UsbComposition, FallsBackFromWhatCannotBeUsed) {
    run([] {
        // Refused twice, with ACM3, not selectable, unknown, too long, empty.
        for (const char* stored : {"\x4F", "\x54", "\x1D", "\xFF", "\x02", "\x23\x23", ""}) {
            EXPECT_EQ(choose(stored).product, 0x110A) << int(*stored);
            EXPECT_EQ(testing_efs::content(kItem), "\x80");
        }
        // 0x43 shifted right by one is 0x21, whose low five bits are 1, the strapped case. The
        // default is then 66, which is 0x42 in the file.
        hw::write32(hw::kBootConfiguration, 0x43);
        EXPECT_EQ(choose("").product, 0x90A8);
        EXPECT_EQ(testing_efs::content(kItem), "\x42");
    });
}

TEST(UsbComposition, KeepsEveryOtherRow) {
    run([] {
        unsigned kept = 0;
        for (unsigned value = 0; value < 256; ++value) {
            // A value that falls back yields 128, so it counts only if it is 128 itself. The
            // explicit length lets a zero byte be stored.
            kept += choose(std::string(1, static_cast<char>(value))).nv_value == value;
        }
        EXPECT_EQ(kept, 63u - 2 - 13) << "less the two refused ones and those with ACM3";
    });
}

TEST(UsbComposition, NumbersEachClassInInterfaceOrder) {
    run([] {
        EXPECT_EQ(choose("\x39").product, 0x9090);
        for (const auto& [function, slot] :
             {std::pair{DIAG, 0}, {SER4, 1}, {MDM, 0}, {CSVT, 0xFF}, {NET2, 1}, {NET10, 2}}) {
            EXPECT_EQ(hsu_conf_sel_get_iface_slot(function), slot) << hsu::function_name(function);
        }
        EXPECT_EQ(hsu::network_instances(), 2u);
    });
}

}  // namespace
