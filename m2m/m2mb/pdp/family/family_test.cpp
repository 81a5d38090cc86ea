#include "m2m/m2mb/pdp/family/family.h"

#include "m2m/m2mb/pdp/family/records.h"
#include "m2m/m2mb/pdp/testing.h"
#include "m2m/m2mb/rm/testing.h"

namespace {

constexpr std::uint8_t kCid = 2;

bool is_active() {
    testing_dss::settle();
    std::uint8_t status = 9;
    EXPECT_EQ(m2mb_pdp_get_status(nullptr, kCid, &status), m2mb::kDone);
    return status == 1;
}

// A module that closes its handle as soon as the context is up, and uses the context all the same.
struct Module {
    int ask(std::uint16_t subfunction) {
        M2MB_PDP_ACTIVATE_T request{{0, 0, handle}, kCid, nullptr, 0, nullptr, 0, nullptr, 0, 0};
        request.about.size = subfunction == M2MB_PDP_ACTIVATE     ? M2MB_PDP_ACTIVATE_SIZE
                             : subfunction == M2MB_PDP_DEACTIVATE ? M2MB_PDP_DEACTIVATE_SIZE
                                                                  : sizeof request.about;
        return client.ask(M2MB_FAMILY_PDP, subfunction, request).early_byte;
    }
    void ask_with_new_handle(std::uint16_t subfunction) {
        for (const std::uint16_t one : {M2MB_PDP_INIT, M2MB_PDP_SUBFUNCTION(subfunction)}) {
            EXPECT_EQ(ask(one), m2mb::kDone) << one;
        }
        testing_dss::settle();
        EXPECT_EQ(ask(M2MB_PDP_DEINIT), m2mb::kDone);
    }

    std::uint32_t handle = 1;
    testing_rm::Client client = testing_rm::new_client();
};

void run(const std::function<void()>& body) {
    testing_m2mb::run({.modem = true, .starts = {testing_pdp::start, m2mb_pdp_register}}, body);
}

TEST(PdpFamily, AContextWhoseHandleIsClosedEndsWithTheLastModuleThatHasActivatedIt) {
    run([] {
        Module first, second;
        first.ask_with_new_handle(M2MB_PDP_ACTIVATE);
        second.ask_with_new_handle(M2MB_PDP_ACTIVATE);
        EXPECT_TRUE(is_active());
        testing_rm::release_all(first.client);
        EXPECT_TRUE(is_active());
        testing_rm::release_all(second.client);
        EXPECT_FALSE(is_active());
    });
}

TEST(PdpFamily, AContextWhoseHandleIsClosedEndsByAnotherHandleOfTheModule) {
    run([] {
        Module module;
        for (int i = 0; i < 2; ++i) {
            module.ask_with_new_handle(M2MB_PDP_ACTIVATE);
            EXPECT_TRUE(is_active());
            module.ask_with_new_handle(M2MB_PDP_DEACTIVATE);
            EXPECT_FALSE(is_active());
        }
        module.handle = UINT32_MAX;  // that of one that has gone
        EXPECT_EQ(module.ask(M2MB_PDP_DEINIT), m2mb::kFailed);
    });
}

}  // namespace
