// For tests that need the secure world as the image starts it. They name platform/secure/images and
// this component in TEST_NEEDS, and their applications in TEST_APPLICATIONS.
#pragma once

#include <initializer_list>
#include <string>

#include "core/securemsm/clock_vote/testing.h"
#include "core/securemsm/listeners/listeners.h"
#include "core/securemsm/scm/scm.h"
#include "core/securemsm/trix/trix.h"
#include "platform/flash/testing.h"
#include "platform/secure/images/images.h"
#include "platform/secure/probe/probe.h"

namespace testing_secure {

// In a kernel that runs, on a flash folder: installs the library and these images ("probe.mbn"),
// and starts the drivers. The keymaster is loaded when "keyrix32.mbn" is among them.
inline void start(std::initializer_list<const char*> images) {
    secure::renew_image("tabase.mbn");
    for (const char* image : images) secure::renew_image(image);
    EXPECT_EQ(scm_init(), 0);
    EXPECT_EQ(vaultcom_init(), 0);
    EXPECT_EQ(trix_invoke_init(), 0);
}

// The same on a new flash folder, with the clocks running.
inline void run(std::initializer_list<const char*> images, const std::function<void()>& body) {
    const testing_flash::Folder folder;
    testing_clock_vote::run([&] {
        start(images);
        body();
    });
}

// The test application, loaded, with its service open.
struct Probe {
    int invoke(std::uint32_t op, trix_arg* args = nullptr, trix_counts counts = 0) const {
        return service.invoke(op, args, counts);
    }
    int invoke_with(std::uint32_t op, std::int32_t number) const {
        trix_arg arg = trix_in(&number, sizeof number);
        return invoke(op, &arg, 0x01);
    }
    // `response` has the length that is wanted.
    int ask(probe::Ask what, std::span<const std::uint8_t> request,
            std::span<std::uint8_t> response) const {
        trix_arg args[] = {trix_in(&what, sizeof what), trix_in(request.data(), request.size()),
                           trix_out(response.data(), response.size())};
        return invoke(probe::kAsk, args, 0x12);
    }

    trix::Ref controller{ta_load_from_file("/firmware/image/probe.mbn")};
    trix::Ref opener{client_env_get()};
    trix::Ref service{client_env_open(opener.get(), probe::kService)};
};

}  // namespace testing_secure
