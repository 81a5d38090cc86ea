// Wake-up messages.
#include "dataservices/iot_app/lwm2m/client/sms.h"

#include <gtest/gtest.h>

#include "dataservices/iot_app/lwm2m/client/testing.h"
#include "dataservices/iot_app/lwm2m/values/testing.h"
#include "platform/modem/idl/wms.h"
#include "platform/modem/services/messages.h"
#include "platform/testing/mutate/mutate.h"

namespace {

using namespace testing_client;
using lwm2m_client::kSmsRateFile;
using testing_bytes::from_hex;
using testing_bytes::to_hex;

// Checks how a short message wakes the sleeping client or resets it. The first tests give bytes
// straight to the decoder and to the parser of the wake-up command. Those that follow mostly run
// the whole client on a scripted modem: `push` hands the modem a message, and a server played by
// the test shows what the client does about it. A test that wants to see a wake-up first waits
// until the client sleeps, since one that is awake hears the server anyway. The message store and
// the rate file outlast a message, so they are checked as well.
constexpr char kPush[] = "010603c4af9a";
// Both are CoAP. 40 is a confirmable message without a token, 02 is POST and 0001 the id; b1 31 is
// option 11, a path segment, with the one character "1", and 01 30 and 01 38 add "0" and "8". That
// makes /1/0/8, and the other makes /3/0/5.
constexpr char kUpdate[] = "40020001b13101300138", kReset[] = "40020001b13301300135";

// The short ACK_TIMEOUT lets the client fall asleep within the 15 seconds that most tests wait.
// Resource 9 of the Security instance is the number that may wake it; its plus sign does not
// hinder the match, as `push` gives the number without one.
const Factory kSleepy{.config = "ACK_TIMEOUT=5;",
                      .security = R"({"n":"2","v":3},{"n":"9","sv":"+15551234567"})"};

void push(const std::string& request, const std::string& number = "15551234567") {
    script(("push " + number + " " + kPush + request).c_str());
}

// The span copies nothing, so it is valid only as long as the string.
std::span<const std::uint8_t> span_of(const std::string& bytes) {
    return {reinterpret_cast<const std::uint8_t*>(bytes.data()), bytes.size()};
}

std::string decode(const std::string& pdu, bool starts_with_tpdu = true) {
    // A vector of exactly this size has no terminator behind its bytes, so that a read past the
    // end leaves the allocation.
    const std::vector<std::uint8_t> exact(pdu.begin(), pdu.end());
    std::uint8_t* payload = nullptr;
    const int length = sms_decode_msg(exact.data(), exact.size(), &payload, starts_with_tpdu);
    // Ownership is taken before the length is looked at, so a refused message frees whatever the
    // decoder had allocated.
    const heap::Ptr<std::uint8_t> owned(payload);
    return length < 0 ? "refused" : to_hex(std::string(payload, payload + length));
}

TEST(Sms, IsDecoded) {
    // First octet, sender, protocol; behind the coding scheme, the time stamp.
    const std::string head = "44 0b912143658709f1 00", stamp = "00000000000000";
    // With the coding schemes 04 and f5 the length counts bytes, and what lies behind them is
    // ignored. With 00 it counts characters of seven bits, which spell hexadecimal digits: four
    // take 28 bits, hence four bytes, and give two bytes of payload. An odd last digit is dropped.
    // Five characters need 35 bits, so four bytes are too few.
    const std::pair<std::string, const char*> kCases[] = {
        {head + "04" + stamp + "03 010203", "010203"},
        {head + "f5" + stamp + "02 010203", "0102"},
        {head + "00" + stamp + "04 b0604c0c", "0a1b"},     // "0A1b"
        {head + "00" + stamp + "05 b0604c2c03", "0a1b"},   // "0A1b2"
        {head + "00" + stamp + "05 b0604cdc00", "0a1b"},   // "0A1b" and a carriage return
        {head + "00" + stamp + "04 b0634c0c", "refused"},  // "0G1b"
        {head + "00" + stamp + "05 b0604c0c", "refused"},
        {head + "04" + stamp + "04 010203", "refused"},
        {head + "04" + stamp + "00", "refused"},
        {head + "08" + stamp + "02 0102", "refused"},
        {"04" + head.substr(2) + "04" + stamp + "01 01", "refused"},
        {"44 ff91 2143", "refused"},
    };
    testing_values::run([&] {
        for (const auto& [pdu, payload] : kCases) EXPECT_EQ(decode(from_hex(pdu)), payload) << pdu;
        // The address of the service centre goes in front: 03 counts the bytes 91 21 43. Each
        // shorter piece of the message must be refused, wherever it is cut.
        const std::string whole = from_hex("03912143" + kCases[0].first);
        for (std::size_t size = 0; size < whole.size(); ++size)
            EXPECT_EQ(decode(whole.substr(0, size), false), "refused") << size;
        EXPECT_EQ(decode(whole, false), "010203");
        // The decoder keeps the sender of the last message. The digits are swapped in pairs, 21 43
        // 65 87 09 f1, and the f only fills up the odd eleventh.
        EXPECT_STREQ(lwm2m_client::sms_sender(), "12345678901");
        EXPECT_EQ(decode(from_hex("44 0bd02143658709f1 00 04" + stamp + "01 05")), "05");
        EXPECT_STREQ(lwm2m_client::sms_sender(), "") << "a name is no number";
    });
}

TEST(Sms, OnlyAPushWithAPostIsACommand) {
    // A user data header of six bytes: element 05 with four bytes, the ports 2948 and 9200.
    const std::string ports = "06 05040b8423f0";
    // Behind the ports come a transaction id, the type 06, and the length of the push headers,
    // then the CoAP message. A payload, behind ff, is kept as an argument for the update but not
    // for the reset. The refused ones have another type, nothing behind the push, lengths that
    // point past the end, a CoAP message cut short, CoAP version 2, a GET, or a path segment that
    // is no number.
    const std::pair<std::string, const char*> kCases[] = {
        {ports + kPush + kUpdate, "/1/0/8"},
        {ports + kPush + kUpdate + "ff55", "/1/0/8 U"},
        {ports + kPush + kReset + "ff55", "/3/0/5"},
        {"00 010600 50020001b133", "/3"},  // neither the application id nor the type counts
        {ports + "010703c4af9a" + kUpdate, ""},
        {ports + kPush, ""},
        {ports + "0106ff00" + kUpdate, ""},
        {"ff" + std::string(kPush) + kUpdate, ""},
        {ports + kPush + "4002", ""},
        {ports + kPush + "80020001b131", ""},
        {ports + kPush + "40010001b131", ""},
        {ports + kPush + "40020001b178", ""},
        {ports + kPush + "40020001b531", ""},
    };
    testing_values::run([&] {
        for (const auto& [data, expected] : kCases) {
            const auto command = lwm2m_handle_sms_wakeup(span_of(from_hex(data)));
            std::string shown = command ? lwm2m_client::PathText(&command->path).text : "";
            if (command && command->length != 0) shown += {' ', char(*command->argument)};
            EXPECT_EQ(shown, expected) << data;
        }
    });
}

TEST(Sms, MutatedMessagesAreSurvived) {
    testing_values::run([] {
        const std::string head = "44 0b912143658709f1 00";
        // The first seed holds data, and its length 0x19 is 25: 7 bytes of ports, 6 of push, 10 of
        // CoAP and 2 of payload. The second is text, so that mutation reaches both ways of
        // decoding.
        testing_mutate::run(
            {from_hex(head + "04 00000000000000 19 0605040b8423f0" + kPush + kUpdate + "ff55"),
             from_hex(head + "00 00000000000000 05 b0604c2c03")},
            [](std::string_view pdu) {
                // No result is expected here. What still decodes goes on to the second parser, as
                // a real message would.
                const std::string payload = decode(std::string(pdu));
                if (payload != "refused") lwm2m_handle_sms_wakeup(span_of(from_hex(payload)));
            });
    });
}

TEST(Sms, WakesTheClientOnceAnHour) {
    run_managed(
        [](Manager& server) {
            sleep_s(15);
            push(kUpdate, "15551234568");
            // Three things must be empty at once: no request came, the sleeping client did not
            // answer, and no rate file was written, so a stranger's message does not use up the
            // limit.
            EXPECT_EQ(server.next() + server.ask("get /3/0/0") + content(kSmsRateFile), "");

            const std::uint32_t sent = lwm2m_gettime();
            push(kUpdate);
            EXPECT_EQ(server.next(), "POST /rd/5a");
            EXPECT_EQ(server.ask("get /3/0/0"), "2.05 Brant");
            // The wait also lets the client fall asleep again, which the next push relies on.
            EXPECT_EQ(server.next(15), "");
            std::string file = content(kSmsRateFile);
            ASSERT_EQ(file.size(), 24u);
            // Bytes 16 to 19 are the end of the hour, little-endian. They depend on the clock and
            // are cut out before the rest is compared: sixteen zero bytes, then a count of 1.
            EXPECT_NEAR(ByteReader(file.substr(16)).le32(), sent + 3600, 1);
            EXPECT_EQ(to_hex(file.erase(16, 4)), std::string(32, '0') + "01000000");

            push(kUpdate);
            // The second update within the hour does not even wake the client, or it would have
            // answered.
            EXPECT_EQ(server.next() + server.ask("get /3/0/0"), "");
            sleep_s(3600);
            push(kUpdate);
            EXPECT_EQ(server.next(), "POST /rd/5a");
        },
        kSleepy);
}

TEST(Sms, OfAnothersServerStaysForWhoeverItWakes) {
    run_managed(
        [](Manager& server) {
            sleep_s(15);
            push(kUpdate, "777");
            push(kUpdate);
            EXPECT_EQ(server.next(), "POST /rd/5a");
            const modem::MessageStore& store = *modem::message_store(kWmsNonVolatile);
            // The stranger's message came first and has place 0, where it remains; the client's
            // own had place 1 and is removed once it is used.
            EXPECT_NE(store.find(0), nullptr);
            EXPECT_EQ(store.find(1), nullptr);
        },
        kSleepy);
}

// While it roams, the client has no time for messages.
TEST(Sms, TakenLateCostsNoOtherThatHasItsPlaceByThen) {
    run_managed(
        [](Manager& server) {
            sleep_s(15);
            script("net roaming");
            sleep_s(20);
            push(kUpdate);
            sleep_s(5);
            modem::MessageStore& store = *modem::message_store(kWmsNonVolatile);
            // The place 0 is free again, and the next message, "hello", gets it. The client comes
            // to the push only after that, and must not delete by the place alone.
            EXPECT_TRUE(store.remove(0)) << "by the host";
            script("sms 123 hello\nat 5 net home");
            EXPECT_EQ(server.next(60), "POST /rd/5a");
            EXPECT_NE(store.find(0), nullptr);
        },
        kSleepy);
}

TEST(Sms, WakesTheClientAlsoWhenItWasOnlyStored) {
    Factory factory = kSleepy;
    // Two updates are wanted within one hour, which the usual limit of one would refuse. Items end
    // in a semicolon, so more can be appended.
    factory.config += "MAX_NO_OF_REG_UPDATE_PER_HOUR_BY_SMS=9;";
    run_managed(
        [](Manager& server) {
            sleep_s(15);
            script("set sms stored");
            push(kUpdate);
            EXPECT_EQ(server.next(), "POST /rd/5a");
            EXPECT_EQ(modem::message_store(kWmsNonVolatile)->find(0), nullptr);

            script("fail wms 34 48");
            push(kUpdate);
            EXPECT_EQ(server.next(), "POST /rd/5a") << "it is read once more";
        },
        factory);
}

TEST(Sms, BringsTheClientBackToAServerThatWasDown) {
    run([] {
        Manager server;
        Factory factory = kSleepy;
        factory.uri = server.uri();
        // `run_managed` would not do here, as it agrees to the registration. This server leaves
        // each attempt unanswered until the push.
        start(factory);
        sleep_s(7200);  // the pauses have grown
        EXPECT_TRUE(within(200, [] { return status_of() == STATE_REG_RETRYING; }));
        while (server.receive(1)) continue;
        // The loop before has emptied the socket with `receive`, which answers nothing, so the
        // client is still unregistered and `next` sees only what comes from now on. A query behind
        // /rd means a new registration, not an update.
        push(kUpdate);
        EXPECT_TRUE(server.next().starts_with("POST /rd?"));
    });
}

TEST(Sms, ResetsTheClient) {
    run_managed(
        [](Manager& server) {
            // A value that differs from the factory's, to show below that the reset has undone it.
            server.ask("put /1/0/5 0 9");
            script("set sms passed");
            push(kReset);
            EXPECT_EQ(server.next(), "DELETE /rd/5a");
            EXPECT_TRUE(server.next(30).starts_with("POST /rd?"));
            EXPECT_EQ(server.ask("get /1/0/5"), "2.05 0");
            // The limit for resets outlasts the reset itself, otherwise the second one would go
            // through.
            push(kReset);
            EXPECT_EQ(server.next(), "");
            EXPECT_TRUE(has_logged("Factory Reset limit exceeded"));
        },
        kSleepy);
}

TEST(Sms, IsFoundInTheStoreWhenItCameWhileNobodyListened) {
    run_managed(
        [](Manager& server) {
            stop();
            EXPECT_EQ(server.next(), "DELETE /rd/5a");
            // A stranger's message lies in front of the client's own, so looking at the first one
            // only would not find it.
            push(kReset, "777");
            push(kReset);
            // Not `start`, which would write the factory's files again.
            lwm2m_client_start();
            EXPECT_TRUE(within(60, [] { return has_logged("Factory Reset through SMS"); }));
        },
        kSleepy);
}

TEST(Sms, IsHeardAlsoWhenAHostDeletesItWhileTheClientStarts) {
    run([] {
        start(kSleepy);
        testing_kernel::sleep_ms(500);
        push(kReset);
        // The removal succeeds only if the message had been stored, so the client cannot find it
        // there later.
        EXPECT_TRUE(modem::message_store(kWmsNonVolatile)->remove(0));
        EXPECT_TRUE(within(60, [] { return has_logged("Factory Reset through SMS"); }));
    });
}

class UnheardSms : public testing::TestWithParam<const char*> {};
TEST_P(UnheardSms, IsFoundOnceTheModemReports) {
    run_managed(
        [](Manager&) {
            sleep_s(15);
            // Each parameter ends in an unfinished "at" with a time, which the push completes.
            script(std::string(GetParam()) + " push 15551234567 " + kPush + kReset);
            EXPECT_TRUE(within(60, [] { return has_logged("Factory Reset through SMS"); }));
        },
        kSleepy);
}
INSTANTIATE_TEST_SUITE_P(, UnheardSms,
                         testing::Values("down wms\nat 5 fail wms 1 93\nat 5 up wms\nat 5.5",
                                         "down wms\nat 30 up wms\nat 9",
                                         // Another one comes before the client has time for it.
                                         "net roaming\nat 20 sms 777 hello\nat 25 net home\n"
                                         "down wms\nat 5 fail wms 1 93\nat 5 up wms\nat 5.5"));

// While it starts, nobody takes the messages, and there is room for few.
TEST(Sms, ThatComeWhileTheClientRestartsDoNotMakeItDeaf) {
    run_managed(
        [](Manager& server) {
            sleep_s(15);
            lwm2m_client::raise(LWM2M_RESTART_IND);
            EXPECT_TRUE(within(60, [] { return has_logged("Restart was recevied, restarting"); }));
            // The first start has logged the same words; without this the next wait would end at
            // once.
            log().clear();
            EXPECT_TRUE(within(60, [] { return has_logged("reg_update_limit"); }));
            for (int i = 0; i < 8; ++i) push(kUpdate, "777");
            while (!server.next(20).empty()) continue;
            // The loop before has agreed to the new registration and waited until 20 seconds
            // passed in silence, so the client is up when this one comes.
            push(kReset);
            EXPECT_TRUE(within(60, [] { return has_logged("Factory Reset through SMS"); }));
        },
        kSleepy);
}

// Abroad the client takes no messages, and there is room for few.
class SmsOfAJourney : public testing::TestWithParam<bool> {};
TEST_P(SmsOfAJourney, AreAllHeardAfterIt) {
    run_managed(
        [](Manager&) {
            sleep_s(15);
            script("net roaming");
            sleep_s(10);
            for (int i = 0; i < 9; ++i) push(kUpdate, "777");
            push(kReset);
            sleep_s(10);
            if (GetParam()) script("lose wms 49");
            script("net home");
            if (GetParam()) {  // nor does the modem show its other store
                sleep_s(1);
                script("lose wms 49");
                sleep_s(60);
                EXPECT_FALSE(has_logged("Factory Reset through SMS"));
                // The reset still lies in a store that the client could not read. Any new message,
                // even a stranger's, makes it look again.
                push(kUpdate, "777");
            }
            EXPECT_TRUE(within(60, [] { return has_logged("Factory Reset through SMS"); }));
        },
        kSleepy);
}
INSTANTIATE_TEST_SUITE_P(StoresAreBusy, SmsOfAJourney, testing::Bool());

TEST(Sms, AmongSeveralServersItsSenderNeedsTheRightToExecute) {
    Factory factory = kSleepy;
    // The access control instance for /1/0 gives the server 102 the value 3, to read and to write,
    // but not the 4 to execute. The owner is 101, which therefore still may.
    factory.documents =
        second_server("coap://10.0.2.2:1", R"({"n":"9","sv":"777"},)") +
        R"({"bn":"/2/0/","e":[{"n":"0","v":1},{"n":"1","v":0},{"n":"2/102","v":3},{"n":"3","v":101}]})";
    run_managed(
        [](Manager& server) {
            push(kUpdate, "777");
            EXPECT_EQ(server.next() + content(kSmsRateFile), "");
            push(kUpdate);
            EXPECT_EQ(server.next(), "POST /rd/5a");
        },
        factory);
}

TEST(Sms, ALimitOfZeroRefusesTheFirst) {
    run([] {
        // Only the limit for updates is set; the one for resets stays zero. No client is started,
        // so no file overrides this.
        cfg_info.max_no_of_reg_update_per_hour_by_sms = 2;
        EXPECT_FALSE(lwm2m_sms_rate_store(lwm2m_client::SmsOperation::kFactoryReset));
        EXPECT_FALSE(lwm2m_client::file_exists(kSmsRateFile));
        for (const bool is_allowed : {true, true, false})
            EXPECT_EQ(lwm2m_sms_rate_store(lwm2m_client::SmsOperation::kUpdate), is_allowed);
    });
}

}  // namespace
