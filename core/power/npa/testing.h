// For tests of whatever votes on power resources or defines them.
#pragma once

#include <cstdlib>
#include <functional>
#include <string>
#include <utility>
#include <vector>

#include "core/kernel/testing.h"
#include "core/power/npa/npa.h"
#include "core/power/npa/resource.h"
#include "core/services/timetick/system_timer.h"
#include "core/systemdrivers/dal/testing.h"

namespace testing_npa {

// `testing_kernel::run` with the framework started, and with more drivers if need be.
inline void run(std::function<void()> body, std::vector<testing_dal::Device> drivers = {}) {
    drivers.push_back({"SystemTimer", &system_timer_driver});
    testing_kernel::run([body = std::move(body), drivers = std::move(drivers)] {
        if (testing_dal::start(drivers) != 0) std::abort();
        npa_init();
        body();
    });
}

// The lines of a driver log, one after the other.
inline std::string log_text(const char* name) {
    std::string text;
    ulog_read(
        ulog_find(name),
        [](void* to, std::uint64_t, const char* line) {
            static_cast<std::string*>(to)->append(line).append("\n");
        },
        &text);
    return text;
}

}  // namespace testing_npa
