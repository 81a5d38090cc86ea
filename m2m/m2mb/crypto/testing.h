// For tests of what stands on cryptography or secure storage. They name core/securemsm/listeners,
// m2m/m2mb/testing and platform/secure/images in TEST_NEEDS, and com_test_app in TEST_APPLICATIONS.
#pragma once

#include "core/securemsm/listeners/testing.h"
#include "m2m/m2mb/testing/testing.h"

namespace testing_crypto {

// `testing_m2mb::run` with the secure world and its crypto application, before the ground's starts.
inline void run(testing_m2mb::Ground ground, const std::function<void()>& body) {
    if (ground.device != nullptr) ground.devices = {std::exchange(ground.device, nullptr)};
    ground.devices.insert(ground.devices.end(),
                          {&clock_driver, &chip_info_driver, &platform_info_driver});
    ground.named_devices.push_back({"VCS", &vcs_driver});
    ground.starts.insert(ground.starts.begin(), [] {
        npa_init();
        rpm_transport_init();
        rpm_init();
        ASSERT_EQ(busywait_init(), 0);
        vcs_init();
        clk_regime_init();
        icbarb_init();
        testing_secure::start({"com_test_app.mbn"});
    });
    testing_m2mb::run(ground, body);
}

inline std::string from_hex(std::string_view digits) {
    std::string bytes;
    for (std::size_t i = 0; i + 1 < digits.size(); i += 2) {
        bytes += static_cast<char>(std::stoi(std::string(digits.substr(i, 2)), nullptr, 16));
    }
    return bytes;
}

inline std::string to_hex(const void* bytes, std::size_t size) {
    std::string digits;
    for (const std::uint8_t byte : std::span(static_cast<const std::uint8_t*>(bytes), size)) {
        digits += {"0123456789abcdef"[byte >> 4], "0123456789abcdef"[byte & 15]};
    }
    return digits;
}
inline std::string to_hex(std::string_view bytes) { return to_hex(bytes.data(), bytes.size()); }

// What `openssl` with these words makes of the input.
inline std::string openssl(const std::string& words, const std::string& input) {
    const testing_host::Folder folder;
    testing_host::write_file(folder.path / "in", input);
    testing_host::shell("cd " + folder.path.string() + " && openssl " + words + " <in >out");
    return testing_host::read_file(folder.path / "out");
}

}  // namespace testing_crypto
