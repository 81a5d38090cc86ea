// For tests of whatever stands on USB: the stack as the image starts it, and a program of the PC.
#pragma once

#include <fcntl.h>
#include <gtest/gtest.h>
#include <poll.h>
#include <termios.h>
#include <unistd.h>

#include <map>

#include "core/debugtools/dog/dog.h"
#include "core/kernel/rcinit/table.h"
#include "core/mproc/bam/bam.h"
#include "core/power/sleep/sleep.h"
#include "core/services/timer/testing.h"
#include "core/storage/efs/testing.h"
#include "core/systemdrivers/clock/testing.h"
#include "core/systemdrivers/tlmm/tlmm.h"
#include "core/wiredconnectivity/hsusb/ecm/ecm.h"
#include "core/wiredconnectivity/hsusb/os/task.h"
#include "core/wiredconnectivity/hsusb/serial/serial.h"
#include "core/wiredconnectivity/hsusb/start/start.h"
#include "platform/flash/testing.h"
#include "platform/testing/host.h"
#include "platform/usb/pc.h"

namespace testing_usb {

using testing_kernel::sleep_ms;

inline std::filesystem::path folder;  // the PC's

inline constexpr rcinit_info kGroup1[] = {rcinit_task<"rcinit">(71, 6144),
                                          rcinit_task<"rcinit_worker">(70, 6144),
                                          rcinit_task<"hsu_al_task", hsu_al_task>(44, 4096)};
inline constexpr rcinit_info kGroup2[] = {rcinit_function<"hsusb", hsusb>(),
                                          rcinit_task<"hs_usb_0">(40, 8192)};

inline void start_stack() {
    static constexpr auto kNames = rcinit_names(kGroup1, kGroup2);
    static constexpr auto kList1 = rcinit_list(kGroup1);
    static constexpr auto kList2 = rcinit_list(kGroup2);
    static constexpr rcinit_policy kPolicies[] = {
        {"default", {nullptr, kList1.data(), kList2.data()}}};
    static constexpr rcinit_table kTable = {kNames, kPolicies};
    bam_drv_init();
    rcinit_start(kTable);
    sleep_ms(100);
}

struct Start {
    bool cable = true;
    std::map<std::string, std::string> items = {};  // files in /nv/item_files/hsusb
};

// In virtual time, 100 ms after the start. Once a process.
inline void run(const Start& start, const std::function<void()>& body) {
    const testing_flash::Folder flash;
    const testing_host::Folder links;
    folder = links.path;
    ASSERT_TRUE(usb::pc::use_folder(folder));
    if (start.cable) usb::pc::plug();
    std::vector<testing_dal::Device> devices = testing_clock::kDevices;
    devices.push_back({nullptr, &tlmm_driver});
    testing_rpm::run(
        [&] {
            testing_timer::start_service();
            ASSERT_EQ(busywait_init(), 0);
            vcs_init();
            clk_regime_init();
            sleep_init();
            dsm_init();
            dog_init();
            hsu_al_ser_register();
            hsu_al_ecm_register();
            for (const auto& [name, value] : start.items) {
                testing_efs::put("/nv/item_files/hsusb/" + name, value);
            }
            start_stack();
            body();
        },
        devices);
}

// It has the link of that function open. Each step lets 30 ms pass.
class Program {
  public:
    explicit Program(const char* function)
        : file_(::open((folder / function).c_str(), O_RDWR | O_NOCTTY | O_NONBLOCK)) {
        EXPECT_GE(file_, 0) << function;
        settle();
    }
    Program(const Program&) = delete;
    Program& operator=(const Program&) = delete;
    ~Program() {
        ::close(file_);
        settle();
    }

    std::size_t send(std::string_view bytes) {  // how many the line took
        const ssize_t count = ::write(file_, bytes.data(), bytes.size());
        settle();
        return std::max<ssize_t>(count, 0);
    }
    std::string received() {
        settle();
        std::string all;
        char part[4096];
        for (ssize_t count; (count = ::read(file_, part, sizeof part)) > 0;)
            all.append(part, count);
        return all;
    }
    bool is_hung_up() const {
        pollfd state{file_, 0, 0};
        return ::poll(&state, 1, 0) == 1 && (state.revents & POLLHUP) != 0;
    }
    int file() const { return file_; }

  private:
    static void settle() { sleep_ms(30); }

    const int file_;
};

}  // namespace testing_usb
