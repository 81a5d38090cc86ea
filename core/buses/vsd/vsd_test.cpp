/*
 * Drives the virtual serial devices end to end: bytes given to a device pass through the port
 * layer and a joined stream to the modem's side of a channel, and answers come back the same way.
 * The transfer cases run in run(), which starts the port layers and the task that moves the bytes,
 * and their sleeps let that task work. The number mapping is checked without it, against a table
 * of bridge functions in which device 4 stays unbridged.
 */
#include "core/buses/vsd/vsd.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "core/buses/sio/byte_port.h"
#include "core/buses/sio/testing.h"
#include "core/buses/smd_sio/smd_sio.h"
#include "core/kernel/testing.h"
#include "platform/modem/channels/channels.h"

namespace {

using sio::testing::QueuedStream;

// The body is a plain function pointer and cannot capture, which is why data that a case shares
// with its callbacks is static.
void run(void (*test)()) {
    testing_kernel::run([test] {
        dsm_init();
        sio::byte_ports_init();
        smd_register();
        m2m_vsd_init();
        testing_kernel::spawn("smdtask", 47, [] { sio::serve_byte_ports(); });
        test();
    });
}

// The result may be less than the text's size; a caller that wants the rest sent has to offer it
// again from there.
std::uint32_t give(std::uint32_t device, const std::string& text) {
    return m2m_vsd_rx_usr_data(device, text.data(), text.size());
}

std::string take(std::uint32_t device, std::uint32_t maximum = 4096) {
    std::string text(maximum, '\0');
    text.resize(m2m_vsd_tx_usr_data(device, text.data(), maximum));
    return text;
}

// A client like the serial bridge: either port's packets go to the other.
struct Bridge {
    // Static, because the captureless packet functions below could not reach members of the
    // object. A second Bridge would therefore redirect the first.
    static inline std::int16_t virtual_port, modem_port;
    QueuedStream host{kSioVirtual, [](dsm_item_type* packet) { sio_transmit(modem_port, packet); }};
    QueuedStream smd{1025, [](dsm_item_type* packet) { sio_transmit(virtual_port, packet); }};

    Bridge() {
        virtual_port = host.id();
        modem_port = smd.id();
    }
};

TEST(Vsd, JoinsTheParserToTheModem) {
    static std::vector<std::uint32_t> told;
    run([] {
        const Bridge bridge;
        EXPECT_EQ(m2m_vsd_register_tx_cb(0, [](std::uint32_t device) { told.push_back(device); }),
                  1);

        EXPECT_EQ(give(0, "AT+CSQ\r"), 7U);
        std::uint8_t line[100];
        modem::ChannelEnd& end = modem::channel(1025).modem;
        EXPECT_EQ(std::string(line, line + end.read(line)), "AT+CSQ\r");

        const std::string answer = "\r\n+CSQ: 24,99\r\n\r\nOK\r\n";
        end.write({reinterpret_cast<const std::uint8_t*>(answer.data()), answer.size()});
        testing_kernel::sleep_ms(10);
        EXPECT_EQ(told, std::vector<std::uint32_t>{0});
        // A short take must leave the rest waiting in order: five bytes here, the others next,
        // then nothing.
        EXPECT_EQ(take(0, 5), answer.substr(0, 5));
        EXPECT_EQ(take(0), answer.substr(5));
        EXPECT_EQ(take(0), "");
    });
}

TEST(Vsd, ASlowModemHoldsTheParserBack) {
    run([] {
        const Bridge bridge;
        std::string all(200'000, '\0'), got;
        // The value rises every two or three bytes, as i = 2 gives 14 >> 4 = 0 and i = 3 gives 21
        // >> 4 = 1, so a dropped byte shifts the pattern and fails the comparison.
        for (std::size_t i = 0; i < all.size(); ++i) all[i] = static_cast<char>(i * 7 >> 4);
        std::uint8_t piece[1500];
        for (std::size_t sent = 0; got.size() < all.size();) {
            // Up to 4096 bytes are offered per round and at most 1500 are read, so the backlog
            // grows until less is taken. The next offer starts after what was taken; once
            // everything is sent, it is empty.
            sent += give(0, all.substr(sent, 4096));
            const std::size_t count = modem::channel(1025).modem.read(piece);
            // Ends the case when the flow stalls, as the loop would otherwise go on without end.
            ASSERT_NE(count, 0U) << got.size();
            got.append(piece, piece + count);
            testing_kernel::sleep_ms(10);
        }
        EXPECT_TRUE(got == all);
    });
}

TEST(Vsd, TakesWhatItHasRoomForAndKeepsIt) {
    run([] {
        const std::uint32_t room = m2m_vsd_get_pool_free_size(2);
        EXPECT_GE(room, 8192U);
        const std::string much(room + 100, 'x');
        // An offer that is too long is taken in part, not refused.
        EXPECT_EQ(give(2, much), room);
        EXPECT_EQ(m2m_vsd_get_pool_free_size(2), 0U);
        EXPECT_EQ(m2m_vsd_get_pool_free_size(3), room) << "each device has its own";
        // Opened after the bytes were given, so they have to wait for the stream.
        QueuedStream host(kSioVirtual + 2);
        std::string got;
        for (int i = 0; i < 4; ++i) {
            got += host.read();
            testing_kernel::sleep_ms(20);
        }
        EXPECT_EQ(got.size(), room);
    });
}

TEST(Vsd, RefusesWhatIsNoDevice) {
    run([] {
        char byte = 'x';
        std::uint32_t number = 99;
        EXPECT_EQ(m2m_vsd_rx_usr_data(5, &byte, 1), 0U);
        EXPECT_EQ(m2m_vsd_rx_usr_data(0, nullptr, 1), 0U);
        EXPECT_EQ(m2m_vsd_tx_usr_data(5, &byte, 1), 0U);
        EXPECT_EQ(m2m_vsd_tx_usr_data(0, nullptr, 1), 0U);
        EXPECT_EQ(m2m_vsd_register_tx_cb(5, nullptr), 0);
        EXPECT_EQ(m2m_vsd_set_flowctrl(5, 1), 0);
        EXPECT_EQ(m2m_vsd_get_pool_free_size(5), 0U);
        EXPECT_EQ(m2m_vsd_link_phy_dev(0, kSioUsbDiag, nullptr), 0);
        EXPECT_EQ(m2m_vsd_link_phy_dev(5, kSioUart1, nullptr), 0);
        EXPECT_EQ(m2m_vsd_vsd2smd(0, &number), 0) << "no bridge";
        // It started as 99, so a 0 shows that the failed call wrote the index.
        EXPECT_EQ(number, 0U);
        EXPECT_FALSE(m2m_vsd_smd2vsd(6, &number));
        EXPECT_EQ(QueuedStream(kSioVirtual + 5).id(), SIO_NO_STREAM_ID);
    });
}

// ---- With a bridge that has opened all ports but the last

std::vector<sio_port_id> saved;
const m2m_vsd_bridge kBridge = {
    .find_port =
        [](sio_port_id port, std::int16_t** stream) {
            static std::int16_t id = 77;
            *stream = port < kSioVirtual + 4 ? &id : nullptr;
        },
    .save_stream = [](sio_port_id port) { saved.push_back(port); },
    .smd_to_index = [](sio_port_id port) -> std::uint32_t {
        // 1035 to 1038 become 7 to 10, as in 1036 - 1035 + 7 = 8; the two other channels have
        // numbers of their own.
        return port == 1025 ? 6 : port == 1045 ? 11 : port - 1035 + 7;
    },
    .index_to_smd = [](std::uint32_t index) -> sio_port_id {
        return index == 6 ? 1025 : index == 11 ? 1045 : 1035 + index - 7;
    },
};

TEST(Vsd, KnowsTheModemsNumbers) {
    m2m_vsd_connect_bridge(kBridge);
    // By device: the channels 1025, 1045, 1035 and 1036 in kBridge's numbering.
    const std::uint32_t indexes[] = {6, 11, 7, 8};
    for (std::uint32_t device = 0; device < 4; ++device) {
        std::uint32_t number = 99;
        EXPECT_EQ(m2m_vsd_vsd2smd(device, &number), 1);
        EXPECT_EQ(number, indexes[device]);
        EXPECT_TRUE(m2m_vsd_smd2vsd(indexes[device], &number));
        EXPECT_EQ(number, device);
    }
    std::uint32_t number;
    EXPECT_EQ(m2m_vsd_vsd2smd(4, &number), 0);
    EXPECT_FALSE(m2m_vsd_smd2vsd(9, &number));
    EXPECT_FALSE(m2m_vsd_smd2vsd(10, &number)) << "1038 has no device";
}

TEST(Vsd, ChangesTheRateOfTheUartItStandsFor) {
    static std::uint16_t rate = 17;
    run([] {
        m2m_vsd_connect_bridge(kBridge);
        const sio_driver_ops uart = {
            .ioctl = [](sio_port_id, std::uint32_t command, void* parameter) -> int {
                // The conditional below picks both sides: a set command does rate = code, any
                // other does code = rate.
                auto& code = *static_cast<std::uint16_t*>(parameter);
                (command == kSioBitRateSet ? rate : code) = command == kSioBitRateSet ? code : rate;
                return 0;
            },
            .port_id = kSioUart1,
        };
        ASSERT_NE(sio_register_driver(&uart), 0);
        QueuedStream host(kSioVirtual + 1);
        std::uint16_t code = 0;
        EXPECT_NE(sio_ioctl(host.id(), kSioBitRateGet, &code), 0) << "not linked yet";
        EXPECT_EQ(m2m_vsd_link_phy_dev(1, kSioUart1, nullptr), 1);
        // Linking a UART saves the stream of the device's own port, not that of the UART.
        EXPECT_EQ(saved, std::vector<sio_port_id>{kSioVirtual + 1});
        EXPECT_EQ(sio_ioctl(host.id(), kSioBitRateGet, &code), 0);
        EXPECT_EQ(code, 17);
        code = 20;
        EXPECT_EQ(sio_ioctl(host.id(), kSioBitRateSet, &code), 0);
        EXPECT_EQ(rate, 20);

        EXPECT_EQ(m2m_vsd_link_phy_dev(1, kSioUsbModem1, nullptr), 1);
        // The USB link replaces the UART and saves no stream, so the count stays at one.
        EXPECT_EQ(saved.size(), 1U);
        EXPECT_NE(sio_ioctl(host.id(), kSioBitRateSet, &code), 0) << "USB has no rate";
    });
}

}  // namespace
