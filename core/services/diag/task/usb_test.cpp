// A tool on the USB port, whose cable is pulled.
#include <gtest/gtest.h>

#include "core/services/diag/task/diag.h"
#include "core/services/diag/task/testing.h"
#include "core/wiredconnectivity/hsusb/start/testing.h"

using testing_diag::bytes;
using testing_diag::framed;
using testing_usb::Program;
using testing_usb::sleep_ms;

namespace {

std::string answer(Program& tool, char number) {
    tool.send(framed({'\x01', number}));
    sleep_ms(500);
    return tool.received();
}

TEST(DiagOverUsb, NothingOfAHostThatHasGoneReachesTheNextOne) {
    testing_usb::run({}, [] {
        testing_kernel::spawn("diag", 226, [] {
            diag_init();
            diag::serve();
        });
        sleep_ms(100);
        efs_put("/nv/item_files/rdm_map", "0 3\n", 4, kEfsCreate | kEfsDirectories, 0644);
        rdm_persistence();
        rdm_opens();
        sleep_ms(100);

        static int left = 0;
        diag_on_host_left([] { ++left; });
        const std::string many_answers = bytes("7D 5D 01 00 00 C8 77 7E");
        const std::string other_framing = framed(bytes("4B 12 18 02"));
        for (const std::string& last : {many_answers, other_framing}) {
            const int before = left;
            {
                Program tool("DIAG");
                EXPECT_EQ(answer(tool, 1), framed("\x13\x01\x01"));
                for (int i = 0; i < 200; ++i) tool.send(last);
                usb::pc::unplug();
                sleep_ms(1'000);
            }
            EXPECT_GT(left, before);
            usb::pc::plug();
            sleep_ms(100);
            Program next("DIAG");
            EXPECT_EQ(answer(next, 2), framed("\x13\x01\x02"));
        }
    });
}

}  // namespace
