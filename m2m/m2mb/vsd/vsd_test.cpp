#include "m2m/m2mb/vsd/vsd.h"

#include <gtest/gtest.h>

#include <functional>
#include <iterator>
#include <string>
#include <utility>

namespace {

// Carries AT interfaces and channels: what is written waits here, and so does what can be read.
std::string written, readable;
void (*callbacks[HW_ASC_NUMBER])(std::uint32_t event, std::uint32_t value);

const VSD_CARRIER_T kCarrier = {
    .set_callback =
        [](std::uint32_t port, void (*callback)(std::uint32_t, std::uint32_t)) {
            callbacks[port] = callback;
            return 0;
        },
    .transmit = [](std::uint32_t, const void* data, std::uint32_t length, bool completion) -> int {
        written.append(static_cast<const char*>(data), length);
        if (completion) written += "!";
        return static_cast<int>(length);
    },
    .room = [](std::uint32_t port) { return static_cast<int>(port); },
    .size = 100,
    .receive = [](std::uint32_t, void* buffer, std::uint32_t length) -> int {
        const std::size_t count = readable.copy(static_cast<char*>(buffer), length);
        readable.erase(0, count);
        return static_cast<int>(count);
    },
    .waiting = [](std::uint32_t) { return static_cast<int>(readable.size()); },
    .set_online = [](std::uint32_t, bool) { return 0; },
    .set_running = [](std::uint32_t, bool) { return 0; },
    .configure = [](std::uint32_t, const VSD_CONFIG_T& config) { return int(config.flow); },
    .set_init = [](std::uint32_t, VSD_INIT init) { return init(1, 2, 3); },
};

std::string happened;
void note(std::uint32_t port, std::uint32_t event, std::uint32_t value) {
    for (const std::uint32_t number : {port, event, value})
        happened += std::to_string(number) + " ";
}

void register_carriers() {
    VSD_RegisterCarrier(VSD_LPORT_ATI0, &kCarrier);
    VSD_RegisterCarrier(HW_ASC_CMUX1, &kCarrier);
}

TEST(VirtualPorts, MoveFromUserToUser) {
    register_carriers();
    VSD_SetIndication(VSD_UPORT_AT0, note);
    VSD_SetIndication(VSD_UPORT_AT1, note);
    EXPECT_EQ(VSD_Attach(VSD_UPORT_AT0, VSD_LPORT_ATI0), 0);
    callbacks[VSD_LPORT_ATI0](VSD_RECEIVED, 5);
    EXPECT_EQ(VSD_Attach(VSD_UPORT_AT1, VSD_LPORT_ATI0), 0);
    callbacks[VSD_LPORT_ATI0](VSD_RECEIVED, 6);
    EXPECT_EQ(happened, "1 0 5 2 0 6 ");
    EXPECT_EQ(VSD_GetLowerPort(VSD_UPORT_AT0), HW_ASC_NULL);
    EXPECT_EQ(VSD_Tx(VSD_UPORT_AT0, "x", 1), -2);
    EXPECT_EQ(VSD_TxCompletion(VSD_UPORT_AT1, "x", 1), 1);
    EXPECT_EQ(written, "x!");
    EXPECT_EQ(VSD_Attach(VSD_UPORT_AT1, HW_ASC_NULL), 0);
    EXPECT_EQ(callbacks[VSD_LPORT_ATI0], nullptr);
    EXPECT_EQ(VSD_Attach(VSD_UPORT_AT1, HW_ASC_NUMBER), 0);
    EXPECT_EQ(VSD_GetLowerPort(VSD_UPORT_AT1), HW_ASC_NULL);
    EXPECT_EQ(VSD_Reattach(VSD_UPORT_AT1, HW_ASC_NUMBER), -1);
    EXPECT_EQ(VSD_Attach(VSD_UPORT_AT0, HW_ASC0), -1) << "there is no such device here";
}

TEST(VirtualPorts, HearAtOnceOfWhatWaits) {
    static VSD_CARRIER_T eager = kCarrier;
    eager.set_callback = [](std::uint32_t, void (*callback)(std::uint32_t, std::uint32_t)) {
        if (callback != nullptr) callback(VSD_RECEIVED, readable.size());
        return 0;
    };
    static std::string heard;
    VSD_SetIndication(VSD_UPORT_AT4, [](std::uint32_t port, std::uint32_t, std::uint32_t) {
        char buffer[10];
        const int count = VSD_Rx(port, buffer, sizeof buffer);
        if (count > 0) heard.assign(buffer, static_cast<std::size_t>(count));
    });
    VSD_RegisterCarrier(VSD_LPORT_ATI0, &eager);
    readable = "abc";
    EXPECT_EQ(VSD_Attach(VSD_UPORT_AT4, VSD_LPORT_ATI4), 0);
    EXPECT_EQ(heard, "abc");
    EXPECT_EQ(VSD_Attach(VSD_UPORT_AT4, HW_ASC_NULL), 0);
}

TEST(VirtualPorts, EchoOnceToldSo) {
    register_carriers();
    VSD_Attach(VSD_UPORT_AT0, VSD_LPORT_ATI0);
    const auto read = [] {
        readable = "abc";
        char buffer[10];
        EXPECT_EQ(VSD_Rx(VSD_UPORT_AT0, buffer, sizeof buffer), 3);
        return std::exchange(written, "");
    };
    VSD_CONFIG_T config;
    EXPECT_EQ(read(), "");
    EXPECT_EQ(VSD_GetConfig(VSD_UPORT_AT0, &config), 0);
    EXPECT_EQ(config.echo, VSD_ECHO_ON) << "as it will be";
    VSD_Configure(VSD_UPORT_AT0, {.echo = VSD_ECHO_ON});
    EXPECT_EQ(read(), "abc");
    VSD_Configure(VSD_UPORT_AT0, {});
    EXPECT_EQ(read(), "abc");
    VSD_Configure(VSD_UPORT_AT0, {.echo = VSD_ECHO_OFF});
    EXPECT_EQ(read(), "");
    VSD_GetConfig(VSD_UPORT_AT0, &config);
    EXPECT_EQ(config.echo, VSD_ECHO_OFF);
}

TEST(VirtualPorts, FilterDtr) {
    register_carriers();
    VSD_SetIndication(VSD_UPORT_AT0, note);
    VSD_Attach(VSD_UPORT_AT0, VSD_LPORT_ATI0);
    constexpr const char* kHeard[] = {"1 4 1 1 4 0 ", "1 4 0 ", "1 4 2 1 4 1 ", "1 4 2 1 4 1 ", ""};
    for (std::uint32_t mode = 0; mode < std::size(kHeard); ++mode) {
        VSD_SetDtrMode(VSD_UPORT_AT0, mode);
        for (const std::uint32_t high : {1, 0}) callbacks[VSD_LPORT_ATI0](VSD_DTR, high);
        EXPECT_EQ(std::exchange(happened, ""), kHeard[mode]) << mode;
    }
}

TEST(VirtualPorts, AnswerByTheKindOfTheirLowerPort) {
    register_carriers();
    static std::uint32_t started = 0;
    VSD_SetInit(VSD_UPORT_AT2, [](std::uint32_t instance, std::uint32_t, std::uint32_t) {
        started = instance;
        return 0;
    });
    VSD_Attach(VSD_UPORT_AT0, VSD_LPORT_ATI0);
    ASSERT_EQ(VSD_Reattach(VSD_UPORT_AT1, HW_ASC_CMUX2), 0);
    std::uint32_t value;
    const struct {
        std::function<int(std::uint32_t port)> call;
        int no_port, detached, interface, channel;
    } kCases[] = {
        {[](std::uint32_t port) { return VSD_Tx(port, "x", 1); }, -1, -2, 1, 1},
        {VSD_TxFreeSpace, -1, -2, VSD_LPORT_ATI0, HW_ASC_CMUX2},
        {VSD_TxFlush, -1, -2, 0, 0},
        {VSD_TxSuspend, -2, -3, 0, 0},
        {VSD_TxResume, -2, -3, 0, -4},
        {[&](std::uint32_t port) { return VSD_TxIsSuspended(port, &value); }, -2, -3, 0, 0},
        {VSD_RxPending, -1, -2, -3, -3},
        {[](std::uint32_t port) { return VSD_Configure(port, {}); }, -1, -2, 0, 9},
        {[](std::uint32_t port) { return VSD_SetRunning(port, true); }, -1, -2, 0, -1},
        {[](std::uint32_t port) { return VSD_SetPrompt(port, true); }, -1, -2, 0, -3},
        {[&](std::uint32_t port) { return VSD_Ioctl(port, 24, 1, &value); }, -2, -3, -4, -4},
    };
    for (const auto& one : kCases) {
        const auto index = &one - kCases;
        EXPECT_EQ(one.call(VSD_UPORT_NULL), one.no_port) << index;
        EXPECT_EQ(one.call(NUM_VSD_UPORT), one.no_port) << index;
        EXPECT_EQ(one.call(VSD_UPORT_TRACE), one.detached) << index;
        EXPECT_EQ(one.call(VSD_UPORT_AT0), one.interface) << index;
        EXPECT_EQ(one.call(VSD_UPORT_AT1), one.channel) << index;
    }
    // Channel 3 starts the user of user port 3.
    EXPECT_EQ(VSD_Attach(VSD_UPORT_AT3, HW_ASC_CMUX3), 0);
    EXPECT_EQ(started, 1u);
}

}  // namespace
