#include "m2m/lwm2m/credentials/personal.h"

#include "m2m/m2mb/crypto/testing.h"
#include "m2m/m2mb/secure_ms/owned.h"
#include "m2m/m2mb/secure_ms/sealed_file.h"

namespace {

using testing_crypto::openssl;

const std::string kKey(32, 'k');

void seal(const std::string& text) {
    const std::string cipher =
        "enc -aes-256-cbc -K " + testing_crypto::to_hex(kKey) + " -iv " + std::string(32, '0');
    testing_m2mb::put("/SDA/oe_perso_data.ini",
                      openssl(cipher, text + openssl("dgst -sha256 -binary", text)));
}

TEST(PersonalCredentials, AreReadWholeOrNotAtAll) {
    testing_crypto::run({}, [] {
        ASSERT_EQ(1, m2mb_secure_ms_init());
        m2mb::Item item = m2mb::open_item(
            M2MB_SECURE_MS_SYSTEM_FILE, m2mb::kSealKeyItem,
            M2MB_SECURE_MS_CREATE | M2MB_SECURE_MS_GUARDED | M2MB_SECURE_MS_UNREADABLE);
        ASSERT_EQ(1, m2mb_secure_ms_write(item.get(), kKey.data(), kKey.size()));
        ASSERT_TRUE(m2mb::commit(std::move(item)));

        const std::string identity(32, '1'), psk(32, '2'), sms(32, '3');
        const std::string two = "dtls_identity=" + identity + "\r\ndtls_psk=" + psk + "\r\n";
        Lwm2m_OeBrn_bs_T record;
        EXPECT_EQ(0, oe_credentials_get_lwm2m_bs(&record));
        seal("[oe_brn_lwm2m_bs]\r\n" + two + "sms_psk=" + sms);
        ASSERT_EQ(1, oe_credentials_get_lwm2m_bs(&record));
        EXPECT_EQ(identity + psk + sms,
                  std::string(record.dtls_identity) + record.dtls_psk + record.sms_psk);

        for (const std::string& text : {"[oe_brn_lwm2m_bs]\n" + two + "sms_psk=" + sms + "3",
                                        "[other]\n" + two + "sms_psk=" + sms}) {
            seal(text);
            EXPECT_EQ(0, oe_credentials_get_lwm2m_bs(&record));
            EXPECT_STREQ("", record.dtls_psk);
        }
    });
}

}  // namespace
