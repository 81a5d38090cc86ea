#include "core/kernel/dxi/testing.h"
#include "core/kernel/module/serving.h"
#include "m2m/fota/api/area_writer.h"
#include "m2m/fota/api/downloads.h"
#include "m2m/fota/api/fota.h"
#include "m2m/fota/make_package/package_writer.h"
#include "m2m/fota/testing.h"
#include "platform/testing/mutate/mutate.h"

namespace {

using namespace testing_fota;
using fota::kApps;
using fota::Package;

const std::string kOld = noise(3 * kBlock, 1), kApplication = noise(kBlock + 100, 2);
const std::string kModem = noise(100, 3) + std::string(kBlock + 7, 'm');

M2MB_FOTA_T* g_fota;

void with_handle(const std::function<void()>& body, const std::string& layout = kSmallest) {
    run(
        [&] {
            ASSERT_EQ(1, m2mb_fota_init(&g_fota, nullptr, nullptr));
            fill(kApps, kOld);
            body();
            m2mb_fota_release(g_fota);
        },
        layout);
}

int code() {
    std::uint8_t result = 99;
    m2mb_fota_result_code_get(g_fota, &result);
    return result;
}

int check(const std::string& package, std::uint8_t action = 0) {
    fill(fota::kPackageArea, package + std::string(3 * kBlock, '\xFF'));
    const int passed = m2mb_fota_update_package_check_setup(g_fota, action);
    const int result = code();
    EXPECT_EQ(passed, result == 1);
    return result;
}

Package good() {
    return {.images = {fota::raw_image(kApps, kApplication).from(kOld),
                       fota::packed_image(kQdsp, kModem, kBlock)}};
}

TEST(FotaCheck, JudgesEachField) {
    using Header = upd_pkg_header;
    using Image = upd_pkg_image_header;
    const auto header = [](void (*change)(Header&)) {
        Package package = good();
        package.last_word = change;
        return package.bytes();
    };
    const auto image = [](int index, const std::function<void(Image&)>& change) {
        Package package = good();
        package.images[index].last_word = change;
        return package.bytes();
    };
    const auto flipped = [](Package package, std::size_t at) {
        std::string bytes = package.bytes();
        bytes[at] ^= 1;
        return bytes;
    };
    const std::string whole = good().bytes();
    const std::size_t raw = 992, packed = raw + kApplication.size();
    Package overwritten = good();
    overwritten.images.push_back(fota::raw_image(kApps, "later"));
    const std::string written_in_part = overwritten.bytes();
    overwritten.images[0].header.check_target = 0;
    Package replaced = good();
    replaced.images.push_back(fota::raw_image(kApps, kOld));

    Package longer_target = good();
    longer_target.images[0].header.target_length = kOld.size();
    const std::string partition =
        kApplication + std::string(kBlock - 100, '\xFF') + kOld.substr(2 * kBlock);
    longer_target.images[0].header.target_sha256 = fota::sha256(partition.data(), partition.size());
    fota::PackageImage profile_eraser_with_digest = fota::profile_eraser(1);
    profile_eraser_with_digest.header.check_target = 1;
    const auto proof_of_record = [](std::size_t size) {
        fota::PackageImage proof = fota::profile_eraser(5);
        return Package{.images = {proof.from(std::string(size, '\xFF'))}}.bytes();
    };

    const struct {
        const char* what;
        std::string package;
        int result;
    } kCases[] = {
        {"good", whole, 1},
        {"no images", Package{}.bytes(), 1},
        {"nothing", "", 10},
        {"tag without an end", header([](Header& h) { h.tag[7] = 'X'; }), 10},
        {"damaged image header", flipped(good(), 700), 21},
        {"endless checked region", header([](Header& h) { h.checked_length = -400; }), 20},
        {"more images than area", header([](Header& h) { h.image_count = 0xFFFF; }), 3},
        {"other source", image(0, [](Image& i) { --i.source_length; }), 21},
        {"other source, unchecked",
         image(0, [](Image& i) { i.source_length = i.check_source = 0; }), 1},
        {"customisation", image(0, [](Image& i) { i.source_length = i.agent_type = 3; }), 1},
        {"source too long", image(0, [](Image& i) { i.source_length = -1; }), 20},
        {"damaged raw payload", flipped(good(), raw + kBlock + 99), 21},
        {"damaged packed payload", flipped(good(), packed + 60), 21},
        {"damaged magic", flipped(good(), packed + 10), 21},
        {"cut off", whole.substr(0, whole.size() - 1), 21},
        {"payload wraps", image(0, [](Image& i) { i.payload_offset = -100; }), 21},
        {"chunk behind the payload", image(1, [](Image& i) { i.payload_length = 100; }), 21},
        {"payload is a part of its target", longer_target.bytes(), 1},
        {"other bytes behind the payload", image(0, [](Image& i) { i.target_length = 9000; }), 21},
        {"target behind the partition", image(0, [](Image& i) { i.target_length = 99999; }), 20},
        {"digest of what the agent changes",
         Package{.images = {profile_eraser_with_digest}}.bytes(), 20},
        {"damaged, but written again", flipped(overwritten, raw + 300), 1},
        {"written again in part", written_in_part, 21},
        {"larger than its partition", Package{.images = {fota::raw_image(1, kOld + kOld)}}.bytes(),
         21},
        {"unknown agent", image(1, [](Image& i) { i.agent_type = 4; }), 20},
        {"unknown agent, not used",
         image(1, [](Image& i) { i.agent_type = 4, i.install = i.check_target = 0; }), 1},
        {"profiles before the first", Package{.images = {fota::profile_eraser(-1)}}.bytes(), 20},
        {"profiles behind the last", Package{.images = {fota::profile_eraser(6)}}.bytes(), 20},
        {"no profiles", Package{.images = {fota::profile_eraser(5)}}.bytes(), 1},
        {"payload that is cut off, target unchecked",
         image(1, [](Image& i) { i.payload_length = 100, i.check_target = 0; }), 21},
        {"target that nobody makes", image(0, [](Image& i) { i.install = 0; }), 21},
        {"target that is made over", replaced.bytes(), 21},
        {"digest of a factory record's part", proof_of_record(991), 20},
        {"digest of a factory record", proof_of_record(992), 1},
        {"delta of a factory record",
         image(1, [](Image& i) { i.partition = fota::kKcfStore, i.agent_type = 2; }), 20},
        {"digest of memory", image(0, [](Image& i) { i.partition = 19, i.agent_type = 1000; }), 20},
    };
    with_handle([&] {
        for (const auto& c : kCases) EXPECT_EQ(c.result, check(c.package)) << c.what;
        for (const int id : {0, 2, 3, 4, 9, 19, 1000}) {
            EXPECT_EQ(20, check(image(1, [=](Image& i) { i.partition = id; }))) << id;
        }
        for (const int id : {0, 2, 3, 4}) {  // of the installation's own
            EXPECT_EQ(20, check(image(1, [=](Image& i) { i.partition = id, i.agent_type = 1000; })))
                << id;
        }
        EXPECT_EQ(13, check(whole, 2));
        EXPECT_TRUE(content(fota::kAppsBackup, kOld.size()) == kOld);
    });
}

TEST(FotaCheck, FailsWhenTheApplicationCannotBeBackedUp) {
    with_handle([] { EXPECT_EQ(0, m2mb_fota_partition_copy(kApps, kQdsp)); },
                "apps 7\nqdsp 6\nscrub 90\n");
}

TEST(FotaApi, StartsOnlyWhatWasCheckedSinceItWasWritten) {
    with_handle([] {
        const std::string package = good().bytes();
        const std::function<void()> kSpoilers[] = {
            [] { m2mb_fota_reset(g_fota); },
            [&] { EXPECT_EQ(1, m2mb_fota_update_package_write(g_fota, 0, package.data())); },
            [] {
                const std::vector<std::uint8_t> page(kPage);
                EXPECT_EQ(fota::AreaWriter::Result::kDone, fota::AreaWriter().write(page));
            },
        };
        for (const auto& spoil : kSpoilers) {
            ASSERT_EQ(1, check(package));
            spoil();
            EXPECT_EQ(0, m2mb_fota_start(g_fota));
            EXPECT_EQ(4, code());
            EXPECT_EQ(1, code());
        }
        EXPECT_EQ(1, check(Package{}.bytes(), 1));
        EXPECT_EQ(0, m2mb_fota_start(g_fota)) << "that was the check of the targets";
        EXPECT_EQ(0, m2mb_fota_update_package_write(g_fota, kPage, package.data()));
        EXPECT_EQ(4, code());

        const std::function<void()> kEnds[] = {
            [] { EXPECT_EQ(1, m2mb_fota_abort(g_fota)); },
            kSpoilers[1],
            kSpoilers[2],
        };
        for (const auto& end : kEnds) {
            ASSERT_EQ(1, check(package));
            EXPECT_EQ(1, m2mb_fota_start(g_fota));
            EXPECT_EQ(1, m2mb_fota_update_pending());
            end();
            EXPECT_EQ(0, m2mb_fota_update_pending());
        }
    });
}

// As an LwM2M agent does, whose server alone says when its package is installed.
TEST(FotaApi, InstallsForNobodyElseWhatOneHasCheckedAlone) {
    with_handle([] {
        M2MB_FOTA_T* agent = nullptr;
        ASSERT_EQ(1, m2mb_fota_init(&agent, nullptr, nullptr));
        ASSERT_EQ(1, check(good().bytes()));
        EXPECT_EQ(1, m2mb_fota_update_package_check_alone(agent));
        EXPECT_EQ(1, m2mb_fota_start(g_fota)) << "it had been checked for all before";

        m2mb_fota_reset(g_fota);
        EXPECT_EQ(1, m2mb_fota_update_package_check_alone(agent));
        EXPECT_EQ(0, m2mb_fota_start(g_fota));
        EXPECT_EQ(4, code());
        EXPECT_EQ(1, m2mb_fota_start(agent));
        EXPECT_EQ(1, m2mb_fota_update_package_check_setup(g_fota, M2MB_FOTA_CHECK_SOURCE));
        EXPECT_EQ(1, m2mb_fota_start(g_fota));

        m2mb_fota_reset(g_fota);
        EXPECT_EQ(1, m2mb_fota_update_package_check_alone(agent));
        m2mb_fota_release(agent);
        EXPECT_EQ(0, m2mb_fota_start(g_fota));
    });
}

TEST(FotaApi, TakesNobodyElsesPackageForTheOneThatWasFetched) {
    with_handle([] {
        fota::register_download(M2MB_FOTA_HTTP,
                                [](const fota::Download&, M2MB_OS_TASK_T**) { return 1; });
        M2MB_FOTA_T* host = nullptr;
        ASSERT_EQ(1, m2mb_fota_init(&host, nullptr, nullptr));
        const std::string package = good().bytes();
        const auto store = [&](M2MB_FOTA_T* handle) {
            for (std::size_t at = 0; at < package.size(); at += kBlock) {
                std::string block = package.substr(at, kBlock);
                block.resize(kBlock, '\xFF');
                EXPECT_EQ(1, m2mb_fota_update_package_write(handle, at, block.data()));
            }
        };
        const auto check = [](M2MB_FOTA_T* handle) {
            return m2mb_fota_update_package_check_setup(handle, M2MB_FOTA_CHECK_SOURCE);
        };
        const auto fetch = [&] {
            const M2MB_FOTA_HTTP_T where{1, "host", 0, "/p", 0, 0, nullptr};
            ASSERT_EQ(1, m2mb_fota_get_delta(g_fota, M2MB_FOTA_HTTP, &where));
            fota::end_download(M2MB_FOTA_HTTP_ENDED, M2MB_FOTA_DOWNLOADED);
        };
        store(host);
        fetch();
        EXPECT_EQ(1, check(g_fota) & m2mb_fota_start(g_fota));
        store(host);
        EXPECT_EQ(1, check(host));
        EXPECT_EQ(0, m2mb_fota_start(g_fota));
        EXPECT_EQ(0, check(g_fota));
        EXPECT_EQ(10, code());
        EXPECT_EQ(1, check(g_fota) & m2mb_fota_start(g_fota)) << "it wants the other one";
        fetch();
        store(g_fota);
        EXPECT_EQ(1, check(g_fota)) << "its own";
        m2mb_fota_release(host);
    });
}

TEST(FotaApi, ANewStateKeepsTheSettingsAndForgetsTheAgentsWords) {
    with_handle([] {
        EXPECT_EQ(1, m2mb_fota_config_set(g_fota, 2, 7));
        EXPECT_EQ(1, m2mb_fota_config_set(g_fota, 4, 0));
        EXPECT_EQ(0, m2mb_fota_config_set(g_fota, 0xFFFF, 1));
        EXPECT_EQ(6, code());
        EXPECT_EQ(0, m2mb_fota_config_set(g_fota, 1, 0xFFFF));
        EXPECT_EQ(7, code());
        EXPECT_EQ(
            3, m2mb_fota_agent_phase_set(1) + m2mb_fota_spare_a_set(2) + m2mb_fota_spare_b_set(3));
        EXPECT_EQ(std::string("\1\0\xFF\xFF\2\0\3\0", 8), content(0, 8, 8));
        EXPECT_EQ(1, m2mb_fota_stat_field_set(g_fota, 0xCCDD));
        EXPECT_EQ(1, m2mb_fota_state_param_set(g_fota, 5, 0xAABB));
        EXPECT_EQ(std::string("\5\0\xFA\xFF\2\0\7\0\xFF\xFF\xBB\xAA\0\0\xFF\xFF\xDD\xCC", 18),
                  content(0, 18));
    });
}

TEST(FotaApi, ADownloadKeepsOthersOutAndOutlivesItsClient) {
    with_handle([] {
        static const fota::Download* download;
        fota::register_download(M2MB_FOTA_HTTP, [](const fota::Download& given, M2MB_OS_TASK_T**) {
            download = &given;
            return 1;
        });
        const std::uint32_t heap_before = testing_os::heap_in_use();
        M2MB_FOTA_T* client;
        const M2MB_FOTA_CALLBACK never = [](auto...) { ADD_FAILURE(); };
        ASSERT_EQ(1, m2mb_fota_init(&client, never, nullptr));
        std::uint8_t ciphers[] = {0x35, 0x3C};
        M2MB_FOTA_TLS_T tls{0, 1, ciphers, 2};
        M2MB_FOTA_HTTP_T where{1, "host", 0, "/p", 0, 1, &tls};
        EXPECT_EQ(0, m2mb_fota_get_delta(client, 1, &where));
        EXPECT_EQ(0, code());
        ASSERT_EQ(1, m2mb_fota_get_delta(client, M2MB_FOTA_HTTP, &where));
        ciphers[1] = tls.authenticate = where.cid = 0;
        EXPECT_EQ(1, download->http.cid & download->http.tls->authenticate);
        EXPECT_EQ(0x3C, download->http.tls->ciphers[1]);

        EXPECT_EQ(0, m2mb_fota_reset(g_fota) + m2mb_fota_deinit(client));
        m2mb_fota_release(client);
        fota::end_download(M2MB_FOTA_HTTP_ENDED, M2MB_FOTA_DOWNLOADED);
        EXPECT_EQ(22, code());
        EXPECT_EQ(0, m2mb_fota_reset(client));
        EXPECT_EQ(1, code()) << "an unknown handle stores nothing";
        EXPECT_EQ(heap_before, testing_os::heap_in_use());
    });
}

TEST(FotaApi, AModuleThatAlwaysBeginsAnewLeavesATurnToAServersUpdate) {
    with_handle([] {
        fota::register_download(M2MB_FOTA_HTTP, [](auto...) { return 1; });
        const auto open = [](std::uint32_t module) {
            const kron_serving serving(module);
            M2MB_FOTA_T* handle = nullptr;
            m2mb_fota_init(&handle, nullptr, nullptr);
            return handle;
        };
        const M2MB_FOTA_HTTP_T where{};
        const auto asks = [&](M2MB_FOTA_T* handle) {
            return m2mb_fota_get_delta(handle, M2MB_FOTA_HTTP, &where) == 1;
        };
        const auto fail = [] { fota::end_download(M2MB_FOTA_HTTP_ENDED, M2MB_FOTA_BROKEN_OFF); };
        M2MB_FOTA_T *const greedy = open(1), *const other = open(2), *const server = g_fota;
        ASSERT_TRUE(asks(greedy));
        EXPECT_FALSE(asks(server));
        EXPECT_FALSE(asks(other));
        fail();
        EXPECT_FALSE(asks(greedy) || asks(other));
        EXPECT_EQ(22, code());
        EXPECT_TRUE(asks(server));
        EXPECT_FALSE(asks(greedy));
        fail();
        EXPECT_TRUE(asks(server)) << "on another context, say: no module puts it off";
        fail();
        EXPECT_TRUE(asks(greedy)) << "no server waits";
        EXPECT_FALSE(asks(server));
        fail();
        testing_kernel::sleep_ms(76'000);
        EXPECT_TRUE(asks(greedy)) << "the server has not come back";
        fail();
    });
}

TEST(FotaAreaWriter, FillsTheLastPageAndStopsAtTheAreasEnd) {
    with_handle([] {
        using Result = fota::AreaWriter::Result;
        const std::uint32_t size = fota::Partition(fota::kPackageArea).size();
        fill(fota::kAgentBackup, "backup", 4 * kBlock + size);
        const std::vector<std::uint8_t> data(size + 1, 'x');
        fota::AreaWriter too_long;
        EXPECT_EQ(Result::kDone, too_long.write(data));
        EXPECT_EQ(Result::kNotErased, too_long.finish());
        EXPECT_EQ("xbackup", content(fota::kAgentBackup, 7, 4 * kBlock + size - 1));

        fota::AreaWriter writer;
        EXPECT_EQ(Result::kDone, writer.write(std::vector<std::uint8_t>(kPage + 1, 'a')));
        EXPECT_EQ(Result::kDone, writer.finish());
        EXPECT_EQ(std::string(kPage + 1, 'a') + std::string(3 * kPage - 1, '\xFF'),
                  content(fota::kPackageArea, kBlock));
    });
}

TEST(FotaAreaWriter, OfTwoAtOnceTheLaterOneGoesOn) {
    with_handle([] {
        using Result = fota::AreaWriter::Result;
        const std::vector<std::uint8_t> first(kPage, '1'), second(kPage, '2');
        fota::AreaWriter download, host;
        EXPECT_EQ(Result::kDone, download.write(first));
        EXPECT_EQ(Result::kDone, host.write(second));
        EXPECT_EQ(Result::kNotWritten, download.write(first));
        EXPECT_EQ(Result::kDone, host.write(second));
        EXPECT_EQ(std::string(2 * kPage, '2') + std::string(2 * kPage, '\xFF'),
                  content(fota::kPackageArea, kBlock));
        EXPECT_EQ(1, m2mb_fota_update_package_write(g_fota, 0, std::string(kBlock, '3').data()));
        EXPECT_EQ(Result::kNotWritten, host.finish());

        fota::AreaWriter interrupted, meanwhile;
        EXPECT_EQ(Result::kDone, interrupted.write(first));
        interrupted.begin_again();
        EXPECT_EQ(Result::kDone, meanwhile.write(second));
        EXPECT_EQ(Result::kDone, meanwhile.finish());
        EXPECT_EQ(Result::kNotWritten, interrupted.write(first));
    });
}

TEST(FotaAreaWriter, LetsOthersRunWhenDataComesAsFastAsItIsStored) {
    with_handle(
        [] {
            bool has_run = false;
            testing_kernel::spawn("below", 250, [&] { has_run = true; });
            fota::AreaWriter writer;
            for (int at = 0; at < 200 * 1024; at += 2048) {
                (void)writer.write(std::vector<std::uint8_t>(2048, 'x'));
            }
            EXPECT_TRUE(has_run);
        },
        "apps 6\nqdsp 60\nscrub 160\n");
}

TEST(FotaCheck, AModuleThatIsStoppedLeavesItsCheck) {
    with_handle(
        [] {
            testing_dxi::pretend_module();
            const Package large{.images = {fota::raw_image(kQdsp, noise(200 * 1024, 5))}};
            fill(fota::kPackageArea, large.bytes());
            testing_kernel::spawn("stop", 200, [] {
                testing_kernel::sleep_ms(1);
                testing_dxi::end_callers();
            });
            EXPECT_EQ(0, m2mb_fota_update_package_check_setup(g_fota, M2MB_FOTA_CHECK_SOURCE));
            EXPECT_TRUE(testing_dxi::caller.is_ending);
            testing_dxi::caller.is_ending = false;
            EXPECT_EQ(1, m2mb_fota_update_package_check_setup(g_fota, M2MB_FOTA_CHECK_SOURCE));
        },
        "apps 6\nqdsp 60\nscrub 160\n");
}

TEST(FotaCheck, MutatedPackagesPassOnlyWithTheirImagesWhole) {
    with_handle([] {
        const std::string whole = good().bytes();
        testing_mutate::run(
            {whole},
            [&](std::string_view input) {
                const std::string package = std::string(input) + std::string(whole.size(), '\xFF');
                constexpr std::size_t kFrom = upd_pkg_header::kCheckedFrom;
                if (check(package) != 1) return;
                EXPECT_EQ(package.compare(kFrom, whole.size() - kFrom, whole, kFrom), 0);
            },
            100);
    });
}

}  // namespace
