#include "m2m/lwm2m/credentials/key_store.h"

#include <array>

#include "core/securemsm/listeners/testing.h"
#include "core/storage/efs/testing.h"
#include "dataservices/netservice/port/port.h"
#include "dataservices/netservice/ssl/store/store.h"
#include "m2m/lwm2m/core/hooks.h"

namespace {

using namespace lwm2m;

TEST(KeyStore, KeepsTheKeysThatAreStillNamed) {
    const testing_flash::Folder folder;
    testing_clock_vote::run([] {
        testing_secure::start({"keyrix32.mbn"});
        net::create_locks();
        ASSERT_EQ(0, ssl_store_init());
        register_key_store();
        constexpr std::array<std::uint8_t, 3> kKey{0, 1, 0xFF};
        const std::string first = keys().store("lwm2m_ATT_", kKey);
        const std::string second = keys().store("lwm2m_ATT_", kKey);
        const std::string others = keys().store("lwm2m_BRN_", kKey);
        EXPECT_TRUE(first.starts_with("lwm2m_ATT_")) << first;
        EXPECT_NE(first, second);
        keys().keep_only("lwm2m_ATT_", {second});
        EXPECT_EQ("", keys().load(first));
        for (const std::string& name : {second, others}) {
            EXPECT_EQ(std::string("\0\1\xFF", 3), keys().load(name));
        }
    });
}

}  // namespace
