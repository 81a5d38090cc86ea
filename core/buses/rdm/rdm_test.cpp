/*
 * Drives the device map through its public calls, with open and close functions that only log what
 * they were asked to do. The test plays the services: rdm_notify answers the open or close under
 * way, 0 for success and -1 for failure, and may set off the next step. After each step happened()
 * yields the new log lines, and stored() shows whether the map in the file system has changed.
 */
#include "core/buses/rdm/rdm.h"

#include <gtest/gtest.h>

#include <string>
#include <utility>
#include <vector>

#include "core/storage/efs/efs.h"
#include "core/storage/efs/testing.h"
#include "platform/flash/testing.h"
#include "platform/log/log.h"

namespace {

using Lines = std::vector<std::string>;

constexpr char kMap[] = "/nv/item_files/rdm_map";

// Shared by all tests and not cleared by the fixture, so a test must take its last events before
// it ends.
Lines events;
// Empties the log as it returns it: each check sees only what came since the one before.
Lines happened() { return std::exchange(events, {}); }

std::string text(const char* what, std::uint32_t a, std::uint32_t b) {
    char line[40];
    // The last number is hexadecimal: port 0x0202 reads 202, and device 21 reads 15.
    std::snprintf(line, sizeof line, "%s %u %X", what, unsigned(a), unsigned(b));
    return line;
}

// A service is known by its data word here.
void open_port(sio_port_id port, std::uint32_t service) {
    events.push_back(text("open", service, port));
}
void close_port(sio_port_id port, std::uint32_t service) {
    events.push_back(text("close", service, port));
}
void assigned(int status, std::uint32_t service, std::uint32_t device) {
    events.push_back(text(status == 0 ? "done" : status == 1 ? "busy" : "failed", service, device));
}

class Rdm : public testing::Test {
  protected:
    Rdm() {
        // Each service gets its own number as data word. The bridge is left out, so that a test
        // can choose how it registers.
        for (const std::uint32_t service : {kRdmDiag, kRdmCmux, kRdmRmnet}) {
            rdm_register_func_ext(service, open_port, close_port, service);
        }
        rdm_set_compatible(kRdmRmnet, kRdmUsbControl);
    }
    static void register_bridge() {
        rdm_register_func_ext(kRdmBridge, open_port, close_port, kRdmBridge);
        for (const std::uint32_t device : {4, 5, 1, 2}) rdm_set_compatible(kRdmBridge, device);
    }
    static void store(const std::string& map) { testing_efs::put(kMap, map); }
    static std::string stored() { return testing_efs::content(kMap); }

  private:
    testing_flash::Folder folder_;
};

TEST_F(Rdm, FirstStartWritesAMapThatCanBeChangedByHand) {
    register_bridge();
    rdm_persistence();
    // A line holds a service and a device in decimal: "0 3" leads to the open of port 0x0202 for
    // service 0 below.
    EXPECT_EQ(stored(), "0 3\n5 11\n");
    rdm_opens();
    EXPECT_EQ(happened(), (Lines{"open 0 202", "open 5 307", "open 8 1C00", "open 8 1C01",
                                 "open 8 1C02", "open 8 1C03", "open 8 1C04"}));
}

TEST_F(Rdm, AServiceOpensItsDevicesOneAfterTheOther) {
    // Stray blanks, a carriage return, an empty line and a missing last line end must all be
    // tolerated; lines that make no sense are logged and passed over.
    store(" 8 1 \r\n8 4\nnonsense\n0 99\n5 2\n\n0 3");
    std::string log;
    log_capture(&log);
    // Without a data word the bridge's events carry 0, as those of kRdmDiag do: below, 101 and 201
    // are the bridge's ports and 202 is the other's.
    rdm_register_open_func(kRdmBridge, open_port);  // without data word
    for (const std::uint32_t device : {1, 4}) rdm_set_compatible(kRdmBridge, device);
    rdm_persistence();
    rdm_opens();
    log_capture(nullptr);
    EXPECT_NE(log.find("\"nonsense\""), std::string::npos);
    EXPECT_NE(log.find("no device 99"), std::string::npos);
    EXPECT_NE(log.find("UART 2 stays closed"), std::string::npos) << "5 cannot use it";
    EXPECT_EQ(happened(), (Lines{"open 0 101", "open 0 202"}));
    // Only this answer lets the bridge's second device, 4, be opened.
    rdm_notify(kRdmBridge, 0);
    EXPECT_EQ(happened(), Lines{"open 0 201"});
    rdm_notify(kRdmBridge, -1);
    rdm_notify(kRdmBridge, 0);
    EXPECT_EQ(happened(), Lines{}) << "a failed open is not tried again";
    EXPECT_EQ(stored(), " 8 1 \r\n8 4\nnonsense\n0 99\n5 2\n\n0 3") << "nothing was assigned";
}

TEST_F(Rdm, VirtualPortsLeaveTheBridgesThatTheMapNeeds) {
    register_bridge();
    // Beside each map stand the last digits of the virtual ports that still open. A bridge on 4 or
    // 5 costs port 1, on both ports 1 and 2; a bridge on 1 leaves port 1 alone, so 1 and 4
    // together leave none.
    const std::pair<const char*, const char*> kCases[] = {
        {"0 1\n0 4\n0 5", "01234"}, {"0 1\n0 4\n8 5", "0234"}, {"0 1\n8 4\n8 5", "034"},
        {"8 1\n0 4\n0 5", "1"},     {"8 1\n8 4\n0 5", ""},
    };
    for (const auto& [map, expected] : kCases) {
        store(map);
        rdm_persistence();
        rdm_opens();
        std::string opened;
        for (const std::string& event : happened()) {
            if (event.starts_with("open 8 1C")) opened += event.back();
        }
        EXPECT_EQ(opened, expected) << map;
    }
}

TEST_F(Rdm, ADeviceMovesBetweenServices) {
    register_bridge();
    store("0 1\n5 11\n");
    rdm_persistence();
    rdm_opens();
    // Settles the open from the start, whose events are then thrown away, so that the move begins
    // with nothing under way for this service.
    rdm_notify(kRdmDiag, 0);
    happened();

    // The device has an owner, which must close it before the bridge may open it.
    EXPECT_NE(rdm_assign_port_ext(kRdmBridge, kRdmUart1, assigned), 0);
    EXPECT_EQ(happened(), Lines{"close 0 101"});
    // A request during a move is accepted too, but its callback reports busy at once.
    EXPECT_NE(rdm_assign_port_ext(kRdmBridge, kRdmUart2, assigned), 0);
    EXPECT_EQ(happened(), Lines{"busy 8 2"});
    rdm_notify(kRdmBridge, 0);  // about something else
    EXPECT_EQ(happened(), Lines{});
    rdm_notify(kRdmDiag, 0);
    EXPECT_EQ(happened(), Lines{"open 8 101"});
    EXPECT_EQ(stored(), "0 1\n5 11\n") << "not before it is open";
    rdm_notify(kRdmBridge, 0);
    EXPECT_EQ(happened(), Lines{"done 8 1"});
    EXPECT_EQ(stored(), "8 1\n5 11\n");
    EXPECT_NE(rdm_assign_port_ext(kRdmBridge, kRdmUart1, assigned), 0);
    EXPECT_EQ(happened(), Lines{"done 8 1"}) << "it has it";

    // The owner cannot close: everything stays.
    EXPECT_NE(rdm_assign_port_ext(kRdmDiag, kRdmUart1, assigned), 0);
    rdm_notify(kRdmBridge, -1);
    EXPECT_EQ(happened(), (Lines{"close 8 101", "failed 0 1"}));
    EXPECT_EQ(stored(), "8 1\n5 11\n");
    // Without a callback the log shows the open alone.
    EXPECT_NE(rdm_assign_port_ext(kRdmDiag, kRdmUsbDiag, nullptr), 0) << "nobody is busy any more";
    EXPECT_EQ(happened(), Lines{"open 0 202"});
}

TEST_F(Rdm, RefusesWhatDoesNotFit) {
    register_bridge();
    // A refusal is the result 0 and nothing else: the empty log at the end proves that the
    // callback was not called.
    EXPECT_EQ(rdm_assign_port_ext(20, 1, assigned), 0);
    EXPECT_EQ(rdm_assign_port_ext(kRdmBridge, 99, assigned), 0);
    EXPECT_EQ(rdm_assign_port_ext(kRdmBridge, 0, assigned), 0);
    EXPECT_EQ(rdm_assign_port_ext(kRdmBridge, kRdmUsbDiag, assigned), 0) << "not compatible";
    EXPECT_EQ(rdm_assign_port_ext(7, 1, assigned), 0) << "nobody serves it";
    EXPECT_EQ(rdm_register_open_func(20, open_port), 0);
    EXPECT_EQ(rdm_set_compatible(8, 99), 0);
    // Answers from an unknown service, or from one that was asked nothing, must have no effect.
    rdm_notify(20, 0);
    rdm_notify(kRdmBridge, 0);
    EXPECT_EQ(happened(), Lines{});
}

TEST_F(Rdm, ChannelsOfTheMultiplexerAreNotStored) {
    const rdm_device_type channel{21, "RDM_MUX_DEV_0", kSioCmux};
    EXPECT_NE(rdm_register_device(&channel), 0);
    EXPECT_EQ(rdm_register_device(&channel), 0) << "twice";
    rdm_set_compatible(kRdmCmux, 21);
    rdm_persistence();
    EXPECT_NE(rdm_assign_port_ext(kRdmCmux, 21, assigned), 0);
    rdm_notify(kRdmCmux, 0);
    EXPECT_EQ(happened(), (Lines{"open 1 901", "done 1 15"}));
    // Still the map of the first start, although the assignment succeeded.
    EXPECT_EQ(stored(), "0 3\n5 11\n");
}

TEST_F(Rdm, PortConfiguration) {
    // 255 stands for an item that is not stored; otherwise its byte is the answer.
    EXPECT_EQ(rdm_get_portcfg(), 255);
    testing_efs::put("/nv/item_files/brant/portcfg", "\x03");
    EXPECT_EQ(rdm_get_portcfg(), 3);
}

}  // namespace
