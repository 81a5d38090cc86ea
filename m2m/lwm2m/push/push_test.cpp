#include "m2m/lwm2m/push/push.h"

#include "m2m/lwm2m/base/testing.h"

namespace {

using namespace lwm2m;
using testing_agent::run;

int open_one() {
    int descriptor = -1;
    brant_lwm2m_sms_push_open(&descriptor);
    return descriptor;
}

std::vector<int> listing(const char* sender, int room = 8) {
    std::vector<int> found(room);
    const bool is_listed = brant_lwm2m_sms_push_is_whitelisted(sender, found.data(), &room);
    found.resize(room);
    EXPECT_EQ(is_listed, !found.empty());
    return found;
}

TEST(Push, HasEightDescriptorsFromZero) {
    run([] {
        EXPECT_EQ(-1, task_push_descriptor());
        set_task_push_descriptor(open_one());
        EXPECT_EQ(0, task_push_descriptor());
        for (const int next : {1, 2, 3, 4, 5, 6, 7, -1}) EXPECT_EQ(next, open_one());
        EXPECT_EQ(0, brant_lwm2m_sms_push_close(3));
        EXPECT_EQ(-1, brant_lwm2m_sms_push_add_number(3, "1"));
        EXPECT_EQ(3, open_one());
    });
}

TEST(Push, ListsSixNumbersEachOnce) {
    run([] {
        const int first = open_one(), second = open_one();
        for (int reload = 0; reload < 3; ++reload) {
            for (const char* number : {"+4917", "3906", "", "31", "32", "33", "34"}) {
                EXPECT_EQ(0, brant_lwm2m_sms_push_add_number(first, number));
            }
        }
        EXPECT_EQ(-1, brant_lwm2m_sms_push_add_number(first, "35"));
        EXPECT_EQ(-1, brant_lwm2m_sms_push_add_number(second, std::string(30, '1').c_str()));
        brant_lwm2m_sms_push_add_number(second, "4917");
        const std::pair<const char*, std::vector<int>> kCases[] = {
            {"4917", {0, 1}}, {"+4917", {0, 1}}, {"+3906", {0}},
            {"003906", {}},   {"491", {}},       {"9", {}}};
        for (const auto& [sender, found] : kCases) EXPECT_EQ(found, listing(sender)) << sender;
        EXPECT_EQ(std::vector{0}, listing("4917", 1));
        brant_lwm2m_sms_push_close(first);
        EXPECT_EQ(std::vector{1}, listing("4917"));
    });
}

TEST(Push, KeepsMessagesInOrderWithTheirSender) {
    run([] {
        const std::uint32_t before = testing_agent::free_heap();
        const int descriptor = open_one();
        EXPECT_EQ(0, SMS_push_add(descriptor, kPushHex, "0A1bx", 5, "+4917"));
        EXPECT_EQ(0, SMS_push_add(descriptor, kPushHex, "0", 1, nullptr));
        EXPECT_EQ(0, SMS_push_add(descriptor, kPushBinary, "abcdef", 6, "3906"));
        EXPECT_EQ(-1, SMS_push_add(descriptor, 1, "a", 1, nullptr));
        EXPECT_EQ(-1, SMS_push_add(8, kPushBinary, "a", 1, nullptr));
        for (const std::string expected : {"\x0a\x1b +4917", "none", "abcd 3906", "none"}) {
            char bytes[4], sender[kPushSenderSize];
            const int length = brant_lwm2m_sms_push_read(descriptor, bytes, sizeof bytes, sender);
            EXPECT_EQ(expected, length < 0 ? "none" : std::string(bytes, length) + " " + sender);
        }
        for (int added = 0; added < 300; ++added) {
            EXPECT_EQ(added < 255 ? 0 : -1, SMS_push_add(descriptor, kPushBinary, "a", 1, "1"));
        }
        EXPECT_EQ(255, brant_lwm2m_sms_push_count(descriptor));
        brant_lwm2m_sms_push_close(descriptor);
        EXPECT_EQ(0, brant_lwm2m_sms_push_count(open_one()));
        EXPECT_EQ(before, testing_agent::free_heap());
    });
}

}  // namespace
