#include "m2m/lwm2m/credentials/credentials.h"

#include "core/storage/flash/flash_device.h"
#include "m2m/lwm2m/base/factory.h"
#include "m2m/lwm2m/base/testing.h"
#include "m2m/m2mb/info/testing.h"
#include "platform/bytes/testing.h"

namespace {

// From sha256sum and md5sum, by the script in docs/lwm2m-credentials.md.
constexpr char kIdentity[] = "ad9e6367f1dd2906d55e6ea12cf662eb";
constexpr char kKey[] = "99baba5ca0ffe7f189bb6c4feb29149c";
constexpr char kSmsKey[] = "b399b62a28aa91fd0eeadb77e51beb3c";

std::string taken(char* result, std::size_t size = 32) {
    const m2mb::Ptr<char[]> owner(result);
    return result != nullptr ? std::string(result, size) : "(null)";
}

void put_constants(const std::string& psk, const std::string& sms) {
    testing_agent::put(lwm2m::kFactoryFile,
                       "[LWM2M]\nPSK_CONSTANT=" + psk + "\nSMS_CONSTANT=" + sms + "\n");
}

void run(const std::function<void()>& body) {
    testing_agent::run(body, {.modem = true, .device = &flash_driver});
}

TEST(Credentials, FollowFromTheImeiTheFactoryBytesAndTheConstants) {
    run([] {
        testing_info::install(testing_info::record(2));
        put_constants("a1b2c3", "0102030405");
        EXPECT_EQ(kIdentity, taken(brant_lwm2m_factory_identity_get()));
        EXPECT_EQ(kKey, taken(brant_lwm2m_factory_key_get()));
        EXPECT_EQ(kSmsKey, taken(brant_lwm2m_sms_key_get(nullptr, true)));
        EXPECT_EQ(kSmsKey,
                  testing_bytes::to_hex(taken(brant_lwm2m_sms_key_get(nullptr, false), 16)));

        testing_m2mb::script("set imei 356938035643809");
        EXPECT_NE(kIdentity, taken(brant_lwm2m_factory_identity_get()));
        EXPECT_NE(kKey, taken(brant_lwm2m_factory_key_get()));
        EXPECT_NE(kSmsKey, taken(brant_lwm2m_sms_key_get(nullptr, true)));
        const lwm2m::IdentityRecord first{"490154203237518"};
        EXPECT_EQ(kSmsKey, taken(brant_lwm2m_sms_key_get(&first, true)));
    });
}

TEST(Credentials, AreNullWithoutOneOfTheirInputs) {
    run([] {
        put_constants("a1b2c3", "0102030405");
        EXPECT_EQ(nullptr, brant_lwm2m_factory_identity_get()) << "no factory record";
        testing_info::install(testing_info::record(2));
        for (const lwm2m::IdentityRecord identity :
             {lwm2m::IdentityRecord{"49015420323751"}, {"49015420323751x"}}) {
            EXPECT_EQ(nullptr, brant_lwm2m_sms_key_get(&identity, true));
        }
        EXPECT_EQ(nullptr, brant_lwm2m_factory_cred_derive1(nullptr, nullptr));
        for (const char* wrong : {"", "a1b2", "a1b2c3d4", "a1b2cx"}) {
            put_constants(wrong, wrong);
            EXPECT_EQ(nullptr, brant_lwm2m_factory_key_get()) << wrong;
            EXPECT_EQ(nullptr, brant_lwm2m_sms_key_get(nullptr, false)) << wrong;
        }
        const lwm2m::IdentityRecord identity{"490154203237518"};
        const lwm2m::FactoryBytes factory{};
        const testing_agent::ShortHeap heap(0);
        EXPECT_EQ(nullptr, brant_lwm2m_factory_cred_derive1(&identity, &factory));
    });
}

}  // namespace
