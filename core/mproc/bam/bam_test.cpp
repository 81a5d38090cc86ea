#include "core/mproc/bam/bam.h"

#include <gtest/gtest.h>

#include <functional>
#include <string>

#include "core/kernel/testing.h"
#include "core/systemdrivers/chip/interrupt_controller.h"
#include "core/systemdrivers/dal/testing.h"
#include "platform/hw/bam/bam.h"

namespace {

constexpr std::uint32_t kFifo = 0x08627800;

std::vector<std::uint32_t> events;

// The trace block's data goes to the USB controller.
struct Path {
    bam_device_config usb_config{.physical_base = 0x01B04000, .interrupt = 175};
    bam_device_config trace_config{.physical_base = 0x06064000, .virtual_base = 0x1234};
    bam_handle usb = bam_init(&usb_config, [](std::uint32_t event) { events.push_back(event); });
    bam_handle trace = bam_init(&trace_config, nullptr);
    bam_pipe_config in{.direction = kBamPipeIn, .data_fifo = kFifo, .data_fifo_size = 1536};
    bam_pipe_config out{
        .data_fifo = kFifo,
        .data_fifo_size = 1536,
        .callback = [](void* to,
                       std::uint32_t event) { static_cast<Path*>(to)->woken.push_back(event); },
        .context = this};
    bam_pipe_handle source = bam_pipe_init(trace, 0, &in, nullptr);
    bam_pipe_handle target = bam_pipe_init(usb, 0, &out, nullptr);
    std::vector<std::uint32_t> woken;
};

std::size_t put(const std::string& text) {
    return hw::bam_put(hw::kTraceBam, 0,
                       {reinterpret_cast<const std::uint8_t*>(text.data()), text.size()});
}

std::string get() {
    std::uint8_t bytes[4096];
    const std::size_t count = hw::bam_get(hw::kUsbBam, 0, bytes);
    return {bytes, bytes + count};
}

void run(const std::function<void()>& body) {
    testing_kernel::run([&] {
        ASSERT_EQ(testing_dal::start({{nullptr, &interrupt_controller_driver}}), 0);
        ASSERT_EQ(bam_drv_init(), 0);
        body();
    });
}

TEST(Bam, BytesPassWhileBothPipesAreEnabled) {
    run([] {
        Path path;
        ASSERT_NE(path.source, nullptr);
        ASSERT_NE(path.target, nullptr);
        EXPECT_EQ(path.usb_config.virtual_base, 0x01B04000u);
        EXPECT_EQ(path.trace_config.virtual_base, 0x1234u);
        EXPECT_EQ(put("too early"), 0u);

        EXPECT_EQ(bam_pipe_enable(path.source), 0);
        EXPECT_EQ(bam_pipe_isempty(path.target), 1);
        EXPECT_EQ(put("trace"), 5u);
        EXPECT_EQ(bam_pipe_isempty(path.target), 0);
        EXPECT_EQ(get(), "");
        EXPECT_EQ(bam_pipe_enable(path.target), 0);
        EXPECT_EQ(get(), "trace");
        EXPECT_EQ(put(std::string(2000, 'x')), 1536u);
        EXPECT_EQ(put("full"), 0u);

        EXPECT_EQ(bam_reset(path.usb), 0);
        EXPECT_EQ(get(), "");
        EXPECT_EQ(bam_pipe_enable(path.target), 0);
        EXPECT_EQ(get(), "");
        put("again");
        EXPECT_EQ(get(), "again");
        EXPECT_EQ(bam_pipe_disable(path.source), 0);
        EXPECT_EQ(put("x"), 0u);
    });
}

TEST(Bam, TellsOfDataAndErrors) {
    run([] {
        Path path;
        bam_pipe_enable(path.source);
        bam_pipe_enable(path.target);
        put("1");
        EXPECT_EQ(bam_pipe_setirqmode(path.target, 1, 0x04000004), 0);
        put("2");
        testing_kernel::sleep_ms(10);
        EXPECT_TRUE(path.woken.empty());  // it was not empty
        get();
        put("3");
        testing_kernel::sleep_ms(10);
        EXPECT_EQ(path.woken, std::vector<std::uint32_t>{kBamPipeWakeUp});
        get();
        EXPECT_EQ(bam_pipe_setirqmode(path.target, 0, 0), 0);
        put("4");
        EXPECT_TRUE(events.empty());
        hw::bam_fail(hw::kUsbBam);
        testing_kernel::sleep_ms(10);
        EXPECT_EQ(path.woken.size(), 1u);
        EXPECT_EQ(events, std::vector<std::uint32_t>{kBamError});
    });
}

TEST(Bam, RefusesWhatDoesNotExist) {
    run([] {
        bam_device_config nowhere{.physical_base = 0x01B05000};
        EXPECT_EQ(bam_init(&nowhere, nullptr), nullptr);
        Path path;
        EXPECT_EQ(bam_init(&path.usb_config, nullptr), nullptr);
        bam_info info;
        ASSERT_EQ(bam_get_info(path.usb, &info), 0);
        int result = 0;
        EXPECT_EQ(bam_pipe_init(path.usb, info.pipes, &path.out, &result), nullptr);
        EXPECT_EQ(result, -1);
        EXPECT_EQ(bam_pipe_init(path.usb, 0, &path.out, nullptr), nullptr);
        const bam_pipe_config no_fifo{};
        EXPECT_EQ(bam_pipe_init(path.usb, 1, &no_fifo, nullptr), nullptr);

        EXPECT_EQ(bam_deinit(path.usb, 1), 0);
        EXPECT_EQ(bam_pipe_enable(path.target), -1);
        EXPECT_EQ(bam_pipe_isempty(path.target), 1);
        EXPECT_EQ(bam_reset(path.usb), -1);
        EXPECT_NE(bam_init(&path.usb_config, nullptr), nullptr);
    });
}

}  // namespace
