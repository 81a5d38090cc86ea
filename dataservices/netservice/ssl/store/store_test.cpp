/*
 * Exercises the store on a test flash, secure world and kernel, from the raw bytes of a file up to
 * the conversion of certificates and PSK text. Tests run their body inside start_world, mostly by
 * way of run, which adds a fresh folder and ssl_store_init; those that need a start to go wrong or
 * to be repeated on the same flash build this up themselves. put and get go through the store,
 * while content and overwrite work on the file beneath it. Results appear as plain numbers: -1 for
 * a failure, -2 for a bad argument, -4 for a file that cannot be read.
 */
#include "dataservices/netservice/ssl/store/store.h"

#include <gtest/gtest.h>

#include "core/securemsm/listeners/testing.h"
#include "core/storage/efs/protected_paths.h"
#include "core/storage/efs/testing.h"
#include "dataservices/netservice/port/port.h"
#include "platform/testing/host.h"
#include "platform/tls/testing.h"

namespace {

using namespace ssl;
using namespace std::string_literals;
using testing_efs::content;
using testing_tls::Party;

const std::string kCaFolder = "/datatx/private/ssl/ca_lists/";

// Makes no flash folder of its own, so that several starts can follow each other on one folder.
void start_world(const std::function<void()>& body) {
    testing_clock_vote::run([&] {
        testing_secure::start({"keyrix32.mbn"});
        net::create_locks();
        body();
    });
}

// A failed ASSERT only leaves the lambda, which is enough to skip the body when ssl_store_init
// fails.
void run(const std::function<void()>& body) {
    const testing_flash::Folder folder;
    start_world([&] {
        ASSERT_EQ(ssl_store_init(), 0);
        body();
    });
}

// Empty bytes delete the file, as SSL_cert_store takes a length of 0 for a deletion.
int put(const std::string& name, std::string_view bytes, StoreType type = kCaList) {
    return SSL_cert_store(name.c_str(), type, bytes.data(), bytes.size());
}

// Its plain content, or the result.
std::string get(const char* name, StoreType type = kCaList) {
    Path path;
    SSL_cert_get_abs_path(name, type, path, sizeof path, false);
    Loaded file;
    // A failure comes back as text, so "-4" stands for a file that could not be read.
    if (const int failed = file.load(type, path)) return std::to_string(failed);
    return {file.bytes().begin(), file.bytes().end()};
}

// Writes past the store: the bytes are not enciphered, and the cache is not told.
void overwrite(const std::string& path, std::string_view bytes) {
    ASSERT_EQ(efs_put(path.c_str(), bytes.data(), bytes.size(), kEfsWrite | kEfsCreate, 0777), 0);
}

template <typename Input>
int convert(StoreType type, const Input& input) {
    const ssl_store_request request{type, &input};
    return SSL_cert_convert_and_store(&request, "c");
}

std::vector<std::string> listed() {
    ssl_name_list list;
    // The call fills the rows before the vector reads them. Its result serves as the count, so it
    // must not be negative here.
    return {list.names, list.names + SSL_cert_list(kCaList, &list)};
}

TEST(Store, FilesAreEncipheredEachWithItsOwnNonce) {
    run([] {
        for (const std::size_t size : {1, 2048, 2049, 20'000}) {
            // Both files get the same plain text, so a difference behind the nonce shows that the
            // nonces differ.
            const std::string secret(size, 's');
            ASSERT_EQ(put("a", secret) | put("b", secret), 0);
            const std::string a = content(kCaFolder + "a"), b = content(kCaFolder + "b");
            // The ciphertext is 8 bytes longer than the plain text: 2049 bytes make a file of
            // 2069.
            EXPECT_EQ(a.size(), 12 + size + 8);
            EXPECT_EQ(a.find("ssssssss"), a.npos);
            EXPECT_NE(a.substr(12), b.substr(12));
            EXPECT_EQ(get("a"), secret);
        }
    });
}

TEST(Store, ADamagedFileIsNotRead) {
    run([] {
        put("a", "secret");
        const std::string whole = content(kCaFolder + "a");
        // The file has 12 + 6 + 8 = 26 bytes. Each of them is altered by one bit in turn, and the
        // file is also cut to each shorter length, down to none.
        for (std::size_t at = 0; at < whole.size(); ++at) {
            std::string altered = whole;
            altered[at] ^= 1;
            for (const std::string& damaged : {altered, whole.substr(0, at)}) {
                overwrite(kCaFolder + "a", damaged);
                EXPECT_EQ(get("a"), "-4") << at;
            }
        }
        EXPECT_EQ(get("missing"), "-4");
    });
}

TEST(Store, ANameReachesOnlyItsOwnDirectory) {
    run([] {
        EXPECT_EQ(put(std::string(63, 'n'), "x"), 0);
        // A long name and an unknown type fail with -1 when the path is built; a name that is not
        // plain gets -2 before that, for storing and deleting alike.
        EXPECT_EQ(put(std::string(64, 'n'), "x"), -1);
        EXPECT_EQ(put("a", "x", StoreType{5}), -1);
        for (const char* name : {"../keyblob/takey.blob", "a/b", ".", ".."}) {
            EXPECT_EQ(put(name, "x"), -2);
            EXPECT_EQ(put(name, ""), -2);
            EXPECT_EQ(Is_SSL_cert_file_exist(name, kCaList), -2);
        }
    });
}

TEST(Store, ACredentialTakesItsSessionsAlong) {
    run([] {
        for (const char* again : {"new", ""}) {
            // "c.session" lacks the underscore and counts as a credential, and "cc_x.session" does
            // not belong to "c"; both must survive the change of "c".
            for (const char* name :
                 {"c", "c_.session", "c_srv.session", "c.session", "cc_x.session"}) {
                overwrite(kCaFolder + name, "x");
            }
            EXPECT_EQ(put("c", again), 0);
            std::vector<std::string> left = {"c", "c.session"};
            if (*again == '\0') left.erase(left.begin());
            EXPECT_EQ(listed(), left);
            EXPECT_EQ(content(kCaFolder + "c_srv.session"), "(none)");
            EXPECT_EQ(content(kCaFolder + "cc_x.session"), "x");
        }
        EXPECT_EQ(Is_SSL_cert_file_exist("c", kCaList), -1);
        // Deleting what is already gone is a failure, not a success.
        EXPECT_EQ(put("c", ""), -1);
        // Twelve files from "d" to "o" join "c.session", but the list holds only 10 of the 13.
        for (char name = 'd'; name < 'p'; ++name) overwrite(kCaFolder + name, "x");
        EXPECT_EQ(listed().size(), 10u);
    });
}

TEST(Store, HoldersShareOneCopyThatOutlivesItsFile) {
    run([] {
        put("a", "old");
        const std::string path = kCaFolder + "a";
        Loaded first, second;
        testing_kernel::spawn("other", 100,
                              [&] { EXPECT_EQ(second.load(kCaList, path.c_str()), 0); });
        ASSERT_EQ(first.load(kCaList, path.c_str()), 0);
        // Gives the other task time to load its copy before the file changes.
        testing_kernel::sleep_ms(100);
        const void* copy = first.bytes().data();
        EXPECT_EQ(second.bytes().data(), copy);
        put("a", "new");
        EXPECT_EQ(get("a"), "new");
        put("a", "");
        EXPECT_EQ(get("a"), "-4");
        first.release();
        EXPECT_EQ(std::string(second.bytes().begin(), second.bytes().end()), "old");
        second.release();
        // The pointer serves only as a key here. After the last release the cache no longer knows
        // it and answers -2.
        EXPECT_EQ(ssl_cache_release(kCaList, copy), -2);
    });
}

TEST(Store, SessionsNeitherHideCredentialsNorPileUp) {
    run([] {
        put("a", "x");
        put("b", "x");
        for (int host = 10; host < 40; ++host) {
            const std::string path = kCaFolder + "a_" + std::to_string(host) + ".session";
            EXPECT_EQ(ssl_store_write_session(path.c_str(), "x", 1), 0);
            EXPECT_NE(content(path), "(none)");
        }
        EXPECT_EQ(listed(), (std::vector<std::string>{"a", "b"}));
        int left = 0;
        for (int host = 10; host < 40; ++host)
            left += content(kCaFolder + "a_" + std::to_string(host) + ".session") != "(none)";
        // These are 15 older ones and the one written last, which the clearing does not count.
        EXPECT_EQ(left, 16);
    });
}

TEST(Store, ConvertsPskText) {
    run([] {
        // The suffix s keeps the zero bytes, at the first of which a plain literal would end. A
        // key of 512 digits, or 256 bytes, is accepted, while 514 digits are refused. One bad
        // line, such as the odd "id2:F", spoils the whole text.
        const std::pair<std::string, std::string> cases[] = {
            {"id1:0A0b\r\nid2:FF", "\xB7\0\0\2\0\3id1\0\2\x0A\x0B\0\3id2\0\1\xFF"s},
            {"|u:v|:01\n", "\xB7\0\0\1\0\3u:v\0\1\1"s},
            {"i:01", "\xB7\0\0\1\0\1i\0\1\1"s},
            {"i:" + std::string(512, '0'), "\xB7\0\0\1\0\1i\1\0"s + std::string(256, 0)},
            {"i:" + std::string(514, '0'), ""},
            {"id1:0A\nid2:F", ""},
            {":0A", ""},
            {"id:", ""},
            {"id", ""},
            {"id:0G", ""},
            {"id:-1", ""},
            {"|u|v:01", ""},
            {"", ""},
        };
        for (const auto& [text, table] : cases) {
            // Clears the table of the case before, so that after a refused text there is nothing
            // to read and get answers -4.
            put("c", "", kPskTable);
            EXPECT_EQ(convert(kPskTable, ssl_bytes_input{text.size(), text.data()}),
                      table.empty() ? -1 : 0);
            EXPECT_EQ(get("c", kPskTable), table.empty() ? "-4" : table) << text;
        }
    });
}

TEST(Store, ConvertsCertificatesOrSaysWhyNot) {
    const Party own = testing_tls::make({.name = "own"}),
                other = testing_tls::make({.name = "other"});
    const auto key_by = [&](const std::string& command) {
        // Passes the key through openssl to get it in another form. Commands that make a key of
        // their own, such as genpkey, have no use for the input.
        return testing_host::shell("echo '" + own.key + "' | openssl " + command + " 2>/dev/null");
    };
    const std::string locked = key_by("ec -aes128 -passout pass:open");
    // The phrase "open" fits the locked keys, so the cases tell apart a missing phrase (-2996), a
    // wrong one (-2999) and a cipher that is not taken (-2992).
    const std::tuple<std::string, std::string, const char*, int> cases[] = {
        {own.certificate, own.key, nullptr, 0},
        {own.certificate, key_by("pkey -outform DER"), nullptr, 0},
        {own.certificate, locked, "open", 0},
        {own.certificate, locked, nullptr, -2996},
        {own.certificate, locked, "wrong", -2999},
        {own.certificate, key_by("ec -camellia128 -passout pass:open"), "open", -2992},
        {own.certificate, key_by("pkcs8 -topk8 -v2 des3 -passout pass:open"), "open", 0},
        {own.certificate, key_by("pkcs8 -topk8 -v2 aes256 -passout pass:open"), "open", -2992},
        {own.certificate, key_by("ec -pubout"), nullptr, 1},
        {own.certificate, key_by("genpkey -algorithm ed25519"), nullptr, -2994},
        {own.certificate, key_by("genrsa 512"), nullptr, -2993},
        {own.certificate, "no key", nullptr, -2995},
        {own.certificate, other.key, nullptr, -2991},
        {"no certificate", own.key, nullptr, -2990},
        {own.certificate, "", nullptr, -2},
    };
    run([&] {
        for (const auto& [chain, key, phrase, result] : cases) {
            const ssl_certificate_input input{chain.data(), chain.size(), key.data(), key.size(),
                                              phrase};
            EXPECT_EQ(convert(kCertificate, input), result) << key;
        }
        // A failed read would give "-4", whose two characters fail this as well.
        EXPECT_EQ(get("c", kCertificate).size() % 8, 0u);

        const ssl_ca_input one{own.certificate.data(), own.certificate.size()}, junk{"junk", 4};
        const auto der = tls::read_certificates(testing_tls::bytes(own.certificate)).at(0).der;
        EXPECT_EQ(convert(kCaList, ssl_ca_list_input{2, {&one, &one}}), 0);
        EXPECT_EQ(convert(kCaList, ssl_ca_list_input{2, {&one, &junk}}), -1);
        EXPECT_EQ(convert(kCaList, ssl_ca_list_input{2, {&one}}), -2);
        EXPECT_EQ(convert(kCaList, ssl_ca_list_input{11, {&one}}), -2);
        // Still the pair from the first list: the refused ones have left the file as it was, and a
        // certificate given twice is kept twice.
        EXPECT_EQ(get("c"),
                  std::string(der.begin(), der.end()) + std::string(der.begin(), der.end()));
        EXPECT_EQ(convert(StoreType{5}, one), -8);
    });
}

TEST(Store, IsGuardedEvenWithoutItsKey) {
    const testing_flash::Folder folder;
    testing_clock_vote::run([] {
        // No image is loaded, so no key can be had; the start succeeds all the same, and only
        // storing fails.
        testing_secure::start({});
        net::create_locks();
        EXPECT_EQ(ssl_store_init(), 0);
        EXPECT_EQ(put("a", "x"), -1);
        for (const FsCaller caller : {FsCaller::kDiagnostics, FsCaller::kModule}) {
            // The "." is resolved before the comparison, and the folder itself is covered too,
            // while "privateer" merely begins alike.
            EXPECT_EQ(fs_protected_paths_check("/datatx/./private/ssl/x", caller), 1013);
            EXPECT_EQ(fs_protected_paths_check("/datatx/private", caller), 1013);
            EXPECT_EQ(fs_protected_paths_check("/datatx/privateer", caller), 0);
        }
        for (const char* path : {"/safe/keys.ini", "/SDA/TSD/2", "/secr_data"}) {
            EXPECT_EQ(fs_protected_paths_check(path, FsCaller::kDiagnostics), 1013) << path;
        }
    });
}

TEST(Store, AKeyIsReplacedWithItsFilesOnlyWhenItIsLost) {
    const testing_flash::Folder folder;
    const std::string secret = folder.path() + "/secure/secret", aside = secret + ".aside";
    // Each call is one more start on the same flash folder, so what a body leaves behind is found
    // by the next.
    const auto start = [&](const std::function<void()>& body) {
        ASSERT_EQ(folder.start([&] {
            start_world([&] {
                EXPECT_EQ(ssl_store_init(), 0);
                body();
            });
        }),
                  0);
    };
    // Spoils the blob beneath the running store; it is the next start that has to find it useless.
    const auto damage_key = [](std::string_view left) {
        efs_put("/datatx/private/ssl/keyblob/takey.blob", left.data(), left.size(),
                kEfsWrite | kEfsTruncate, 0777);
    };
    // A new key cannot open the old files, so they must be gone, and storing must work again.
    const auto begin_anew = [] {
        EXPECT_EQ(listed(), std::vector<std::string>());
        EXPECT_EQ(put("a", "new"), 0);
    };
    start([&] { EXPECT_EQ(put("a", "old"), 0); });

    std::filesystem::copy_file(secret, aside);
    std::filesystem::resize_file(secret, 31);  // the chip cannot read it for a while
    // A secret that cannot be read now does not prove the key lost, so storing fails but nothing
    // is replaced. The next start shows this by reading "old".
    start([] { EXPECT_EQ(put("a", "new"), -1); });
    std::filesystem::rename(aside, secret);
    start([&] {
        EXPECT_EQ(get("a"), "old");
        damage_key("");
    });
    start([&] {
        begin_anew();
        damage_key(std::string(427, 'x'));
    });
    start(begin_anew);
    start([] { EXPECT_EQ(get("a"), "new"); });
    // Now the secret is missing, not just unreadable, and that does count as a loss.
    std::filesystem::remove(secret);
    start(begin_anew);
}

TEST(Store, AKeyThatTheStartCouldNotMakeIsMadeWhenItIsNeeded) {
    const testing_flash::Folder folder;
    start_world([] {
        const char* nonce = "/datatx/private/ssl/keyblob/takey.nonce";
        // Written once only to make the folders above it, as ssl_store_init has not run yet; then
        // a directory takes its place.
        efs_put(nonce, "x", 1, kEfsWrite | kEfsCreate | kEfsDirectories, 0777);
        efs_unlink(nonce);
        efs_mkdir(nonce, 0777);  // so that it cannot be written
        EXPECT_EQ(ssl_store_init(), 0);
        EXPECT_EQ(put("a", "x"), -1);
        // No blob may stay behind without its nonce.
        EXPECT_EQ(content("/datatx/private/ssl/keyblob/takey.blob"), "(none)");
        efs_rmdir(nonce);
        // The same world goes on without a new start: storing makes the key itself.
        EXPECT_EQ(put("a", "x"), 0);
        EXPECT_EQ(get("a"), "x");
    });
}

}  // namespace
