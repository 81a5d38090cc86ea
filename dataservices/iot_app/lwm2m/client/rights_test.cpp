// Two servers, and what each of them may do.
#include <gtest/gtest.h>

#include "dataservices/iot_app/lwm2m/client/testing.h"

namespace {

using namespace testing_client;

// The servers 101 and 102.
void run_two(const std::function<void(Manager& first, Manager& second)>& body,
             const std::string& documents = "") {
    // An ASSERT that fails leaves only this lambda, so the body doesn't run when either server has
    // missed its registration.
    run([&] {
        Manager second, first;
        start({.lifetime = 86400, .documents = second_server(second.uri()) + documents});
        // Both registrations are taken off here, so that the body's first `next()` gives what the
        // body itself has caused.
        ASSERT_TRUE(first.next(30).starts_with("POST /rd?"));
        ASSERT_TRUE(second.next(30).starts_with("POST /rd?"));
        body(first, second);
    });
}

TEST(Rights, AServerGivesItselfNone) {
    // Access control instance 1: object 3, instance 0, owned by 101. The rights are a sum of bits:
    // 15 = 1 read + 2 write + 4 execute + 8 delete. 102 has no entry, so it gets 4.01.
    constexpr char kDeviceOf101[] =
        R"({"bn":"/2/1/","e":[{"n":"0","v":3},{"n":"1","v":0},{"n":"2/101","v":15},)"
        R"({"n":"3","v":101}]})";
    run_two(
        [](Manager& first, Manager& second) {
            EXPECT_EQ(second.ask("get /3/0/0"), "4.01");
            // For 102 alone: the device, and the account of 101.
            EXPECT_EQ(second.ask("post /2 11542 0xc10003c10100830241660fc10366"), "4.01");
            EXPECT_EQ(second.ask("post /2 11542 0xc10001c10100830241660fc10366"), "4.01");
            // Asked again, because a refused request that had stored its entry all the same would
            // show here as 2.05.
            EXPECT_EQ(second.ask("get /3/0/0"), "4.01");
            EXPECT_EQ(first.ask("get /3/0/0"), "2.05 Brant");
            EXPECT_EQ(first.ask("get /1/0/1"), "2.05 86400");
            EXPECT_EQ(second.ask("post /2 11542 0xc10007c10100830241660fc10366"), "2.01 /2/0");
            EXPECT_EQ(first.ask("get /7/0/8"), "4.01");
        },
        kDeviceOf101);
}

TEST(Rights, GoWithTheirInstance) {
    run_two([](Manager& first, Manager& second) {
        // Deleting or creating an instance makes the client send each server an update. They are
        // taken off at once, or a later `next()` would return an old one.
        const auto expect_update = [&] {
            EXPECT_EQ(first.next(), "POST /rd/5a");
            EXPECT_EQ(second.next(), "POST /rd/5a");
        };
        EXPECT_EQ(first.ask("delete /7/0"), "2.02");
        expect_update();
        EXPECT_EQ(first.ask("post /7 11542 0xc1083c"), "2.01 /7/0");
        expect_update();
        // 8 is the delete bit alone, so this entry doesn't let 102 read.
        EXPECT_EQ(first.ask("put /2/0/2/102 0 8"), "2.04");  // 102 may delete it
        EXPECT_EQ(second.ask("delete /7/0"), "2.02");
        expect_update();
        EXPECT_EQ(second.ask("post /7 11542 0xc1083c"), "2.01 /7/0");
        expect_update();
        // Had the entry with its lone delete bit outlived the instance, this read would be
        // refused. 102 can read because it has created the instance anew.
        EXPECT_EQ(second.ask("get /7/0/8"), "2.05 60");
    });
}

// Else another try would find them in memory alone, and a restart would open the instance to all.
TEST(Rights, ThatCannotBeStoredAreNotThere) {
    run_two([](Manager& first, Manager& second) {
        constexpr char kCreate[] = "post /11 11542 0xc10041c10403";
        const bool was_full =
            testing_flash::fills_up(1, [&] { EXPECT_EQ(second.ask(kCreate), "5.00"); });
        // Makes sure that the flash did fill up, as the 5.00 above would otherwise prove nothing.
        EXPECT_TRUE(was_full);
        EXPECT_EQ(second.ask(kCreate), "2.01 /11/0");
        EXPECT_EQ(first.ask("get /11/0/0"), "4.01");
        lwm2m_client::raise(LWM2M_RESTART_IND);
        // Without a "?" the prefix fits a new registration as well as an update, either of which
        // may follow the restart.
        EXPECT_TRUE(first.next(30).starts_with("POST /rd"));
        EXPECT_EQ(first.ask("get /11/0/0"), "4.01");
    });
}

}  // namespace
