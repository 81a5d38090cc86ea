#include "dataservices/tethering/hbx_rmnet/hbx_rmnet.h"

#include "dataservices/mobileap/manager/testing.h"
#include "dataservices/tethering/hbx_bridge/testing.h"
#include "platform/bytes/testing.h"
#include "platform/modem/channels/channels.h"
#include "platform/modem/idl/dpm.h"
#include "platform/testing/mutate/mutate.h"

namespace {

using testing_bytes::from_hex;
using testing_bytes::to_hex;
using testing_dss::script;
using testing_dss::settle;
using testing_mobap::UsbPort;

const std::string kHosts = "08000200000004000000", kPeripherals = "08000500000008000000";

std::string message(std::uint8_t service, std::uint8_t id, const std::string& elements_in_hex) {
    const std::string elements = from_hex(elements_in_hex);
    const auto size = static_cast<char>(elements.size());
    return std::string{1,
                       static_cast<char>(12 + size),
                       0,
                       0,
                       static_cast<char>(service),
                       1,
                       0,
                       7,
                       0,
                       static_cast<char>(id),
                       0,
                       size,
                       0} +
           elements;
}

void send(const std::string& packet) { UsbPort::record.rx_func(sio::testing::packet_of(packet)); }

// The answers, in hexadecimal.
std::string ask(const std::string& packet) {
    send(packet);
    settle();
    std::string all;
    for (const std::string& one : std::exchange(UsbPort::responses, {})) all += to_hex(one) + ' ';
    return all;
}

bool has(const std::string& text, const std::string& part) { return text.find(part) != text.npos; }

bool channel_is_open() { return settle(), modem::channel(1074).modem.other_attached(); }

void with_bridge(const std::function<void()>& body) {
    UsbPort::is_ecm = false;
    testing_mobap::run([&] {
        dsm_init();
        testing_bridge::start_ports();
        hbx_task_init();
        testing_kernel::spawn("hbx_task", 48, hbx_task_entry);
        rdm_persistence();
        rdm_opens();
        settle();
        body();
        settle();
        EXPECT_EQ(dsm_small_pool.free_count, dsm_small_pool.item_count);
    });
}

TEST(RmnetBridge, ExchangesTheEndpointsWhereTheyLie) {
    with_bridge([] {
        UsbPort::set_dtr(true);
        settle();
        EXPECT_TRUE(has(ask(message(26, 0x20, "14" + kHosts)), "14" + kPeripherals))
            << "the modem repeats what it got";
        ask(message(26, 0x20, "10 0100 00"));
        EXPECT_TRUE(has(ask(message(1, 0x20, "")), "12" + kHosts));
        EXPECT_TRUE(has(ask(message(1, 0xA4, "")),
                        "101100"
                        "01" +
                            kHosts.substr(4)));

        modem::ChannelEnd& end = modem::channel(1074).modem;
        end.attach([](void*) {}, nullptr);  // the test is the modem from here on
        for (const auto& [service, id, element] : {std::tuple{1, 0xA2, "10"},
                                                   {26, 0x20, "14"},
                                                   {26, 0x21, "14"},
                                                   {26, 0x2B, "11"},
                                                   {26, 0x2C, "11"}}) {
            const std::string unknown = "7702001234";
            ask(message(service, id, unknown + element + kHosts));
            std::uint8_t bytes[100];
            EXPECT_EQ(std::string(bytes, bytes + end.read(bytes)),
                      message(service, id, unknown + element + kPeripherals));
        }
        for (const std::string& bad :
             {message(1, 0x20, "").substr(0, 12), message(1, 0x20, "100200aa"),
              message(1, 0x20, "100100aa").substr(0, 16), message(1, 0xA2, "100100aa")}) {
            ask(bad);
            std::uint8_t bytes[100];
            EXPECT_EQ(end.read(bytes), 0u) << to_hex(bad);
        }
    });
}

TEST(RmnetBridge, OpensTheChannelForDtrOrAPacketAndTriesAgainAfterARefusal) {
    with_bridge([] {
        const std::string question = message(26, 0x21, "");
        EXPECT_FALSE(channel_is_open());
        script("fail dpm 0x20 3");
        UsbPort::set_dtr(true);
        EXPECT_FALSE(channel_is_open());
        EXPECT_NE(ask(question), "");

        UsbPort::set_dtr(true);
        UsbPort::set_dtr(false);
        EXPECT_FALSE(channel_is_open());
        script("down dpm");
        EXPECT_EQ(ask(question), "");
        UsbPort::set_dtr(true);
        script("up dpm");
        EXPECT_TRUE(channel_is_open());
    });
}

TEST(RmnetBridge, WaitsForAPortMapperThatWentAsSoonAsItHadCome) {
    with_bridge([] {
        script("down dpm");
        UsbPort::set_dtr(true);
        script("up dpm\ndown dpm");
        testing_kernel::sleep_ms(15'000);
        EXPECT_FALSE(channel_is_open());
        script("up dpm");
        EXPECT_TRUE(channel_is_open());
    });
}

TEST(RmnetBridge, LeadsToTheModemAgainWhateverThePortMapperDoes) {
    with_bridge([] {
        UsbPort::set_dtr(true);
        for (const auto& [steps, _] : testing_modem::mishaps("dpm", kDpmService)) {
            script(steps);
            testing_kernel::sleep_ms(60'000);
            EXPECT_NE(ask(message(26, 0x21, "")), "") << steps;
        }
    });
}

TEST(RmnetBridge, HoldsTheModemBackWhileTheHostFetchesNothing) {
    with_bridge([] {
        UsbPort::set_dtr(true);
        settle();
        UsbPort::fetches = false;
        modem::ChannelEnd& end = modem::channel(1074).modem;
        const std::string answer = message(3, 1, "106400" + std::string(200, '0'));
        for (int i = 0; i < 90; ++i) {
            ASSERT_NE(
                end.write({reinterpret_cast<const std::uint8_t*>(answer.data()), answer.size()}),
                0u);
            testing_kernel::sleep_ms(10);
        }
        int fetched = 0;
        while (dsm_item_type* packet = dsm_dequeue(UsbPort::record.tx_queue)) {
            fetched += sio::testing::text_of(packet) == answer;
            testing_kernel::sleep_ms(10);
        }
        EXPECT_EQ(fetched, 90);
    });
}

TEST(RmnetBridge, DropsTheHostsMessagesOnlyWhileTheModemTakesNone) {
    with_bridge([] {
        UsbPort::set_dtr(true);
        settle();
        modem::ChannelEnd& end = modem::channel(1074).modem;
        end.attach([](void*) {}, nullptr);
        const auto taken = [&] {
            std::string all;
            std::uint8_t bytes[4096];
            while (const std::size_t size = end.read(bytes)) {
                all.append(bytes, bytes + size);
                testing_kernel::sleep_ms(50);
            }
            return all;
        };
        const std::string question = message(3, 1, "106400" + std::string(200, '0'));
        for (int i = 0; i < 1000; ++i) {
            send(question);
            if (i % 10 == 0) testing_kernel::sleep_ms(10);
        }
        const std::size_t bytes = taken().size();
        EXPECT_EQ(bytes % question.size(), 0u);
        EXPECT_LT(bytes, 500 * question.size());
        EXPECT_EQ(ask(question), "");
        EXPECT_EQ(taken(), question);
    });
}

TEST(RmnetBridge, MutatedMessagesHoldNoLaterOneUp) {
    with_bridge([] {
        UsbPort::set_dtr(true);
        settle();
        const std::string question = message(26, 0x21, "");
        const auto parse = [&](std::string_view input) {
            for (const std::string_view packet : testing_mutate::packets_of(input)) {
                ask(std::string(packet));
            }
            EXPECT_NE(ask(question), "");
        };
        testing_mutate::run(
            {testing_mutate::row({message(26, 0x20, "7702001234" + ("14" + kHosts)), question}),
             testing_mutate::row({message(1, 0xA2, "10" + kHosts), message(1, 0x20, "100100aa")}),
             testing_mutate::row({message(26, 0x2B, "11" + kHosts), message(0, 0x22, "01010003"),
                                  message(3, 1, "106400" + std::string(200, '0'))})},
            parse, 500);
    });
}

}  // namespace
