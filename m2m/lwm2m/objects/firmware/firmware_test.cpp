#include "m2m/lwm2m/objects/firmware/firmware.h"

#include <optional>

#include "core/power/npa/resource.h"
#include "dataservices/netservice/httpc/httpc.h"
#include "m2m/fota/api/area_writer.h"
#include "m2m/fota/api/downloads.h"
#include "m2m/fota/download/download.h"
#include "m2m/fota/make_package/package_writer.h"
#include "m2m/fota/testing.h"
#include "m2m/lwm2m/objects/firmware/address.h"
#include "m2m/lwm2m/objects/testing/testing.h"
#include "platform/testing/server.h"

namespace {

using namespace testing_agent_objects;

const std::string kPackage =
    fota::Package{.images = {fota::raw_image(16, testing_fota::noise(3000, 1))}}.bytes();

const std::string kOther =
    fota::Package{.images = {fota::raw_image(16, testing_fota::noise(3000, 2))}}.bytes();

// What the downloads have been asked for; the test ends them.
std::string g_requests;

void with_scripted_downloads(const std::function<void()>& body) {
    nand::geometry.block_pages = 2;
    run([&] {
        fota::register_download(M2MB_FOTA_HTTP, [](const fota::Download& asked, M2MB_OS_TASK_T**) {
            g_requests += std::string(asked.http.host) + asked.http.path + ' ';
            EXPECT_TRUE(!asked.http.use_tls || asked.http.tls->authenticate)
                << "anybody's package would be installed";
            return 1;
        });
        body();
    });
}

void end_download(int status) {
    testing_agent::Task().run(
        [&] { fota::end_download(M2MB_FOTA_HTTP_ENDED, static_cast<M2MB_FOTA_STATUS>(status)); });
}

bool waits_for_check() {
    std::uint8_t is_pending = 0;
    getTaskLwm2mDeltaPending(nullptr, &is_pending);
    return is_pending != 0;
}

struct Updater : Agent {
    explicit Updater(const char* operator_name = "BRANT")
        : Agent({OBJECT(Firmware)}, operator_name) {
        EXPECT_EQ(0, brant_lwm2m_utils_fota_init(Brant_FirmwareObject_Callback));
    }
    // "STATE RESULT"
    std::string status() const { return get("/5/0/3").substr(4) + get("/5/0/5").substr(3); }
    void download(const std::string& package) const {
        EXPECT_EQ("204", write("/5/0/1", "http://host/u"));
        testing_fota::fill(fota::kPackageArea, package);
        end_download(M2MB_FOTA_DOWNLOADED);
        EXPECT_TRUE(waits_for_check());
        EXPECT_EQ(0, Brant_Firmware_DeltaCheck());
        EXPECT_FALSE(waits_for_check());
    }
};

TEST(FirmwareAddress, IsSplitAtTheFirstColonOrSlash) {
    const std::pair<const char*, const char*> cases[] = {
        {"http://a.b/c", "a.b 80 /c"},
        {"https://a.b/c/d?e", "a.b 443 /c/d?e secure"},
        {"http://a:65535/c", "a 65535 /c"},
        {"http://a/c:81/d", "a 80 /c:81/d"},
        {"http://a/c\r\nHost: b", "a 80 /c"},
        {"http://a:65536/c", ""},
        {"http://a:-1/c", ""},
        {"http://a:8x/c", ""},
        {"http://a:/c", ""},
        {"http://a:80", ""},
        {"http://a/", ""},
        {"http:///c", ""},
    };
    for (const auto& [uri, expected] : cases) {
        M2MB_FOTA_HTTP_T to{};
        const bool is_parsed = lwm2m::firmware::parse_http(uri, &to);
        EXPECT_EQ(expected, !is_parsed ? ""
                                       : std::string(to.host) + ' ' + std::to_string(to.port) +
                                             ' ' + to.path + (to.use_tls ? " secure" : ""));
    }
    M2MB_FOTA_FTP_T to{};
    ASSERT_TRUE(lwm2m::firmware::parse_ftp("ftp://me:pass@host/a/b", &to));
    EXPECT_EQ("me pass ftp://host/a/b", std::string(to.user) + ' ' + to.password + ' ' + to.url);
    EXPECT_FALSE(lwm2m::firmware::parse_ftp("ftp://host/a/b", &to));
}

TEST(FirmwareObject, AnAddressThatLeadsNowhereLeavesItIdle) {
    with_scripted_downloads([] {
        const Updater agent;
        const struct {
            std::string uri, answer, status;
        } cases[] = {
            {"coap://host/u", "204", "0 9"},
            {"host/u", "204", "0 7"},
            {"ftp://me:pass@host/u", "204", "0 9"},
            {"HTTP://host/u", "204", "0 7"},
            {"", "204", "0 0"},
            {"http://host/" + std::string(243, 'u'), "500", "0 0"},
            {"http://host/" + std::string(244, 'u'), "500", "0 7"},
            {"http://host", "204", "0 7"},
            {"http://host:70000/u", "204", "0 7"},
            {"http://host/" + std::string(242, 'u'), "204", "1 0"},
            {"http://host/" + std::string(244, 'u'), "400", "1 0"},
        };
        std::string shown;
        for (const auto& [uri, answer, status] : cases) {
            EXPECT_EQ(answer, agent.write("/5/0/1", uri)) << uri;
            EXPECT_EQ(status, agent.status()) << uri;
            if (answer == "204") shown = uri;
            EXPECT_EQ(shown, agent.value(5, 0, 1));
        }
        agent.expect_refusals(5, 0, {{0, kPackage, 500}, {3, raw(2), 500}});
        EXPECT_EQ(raw(2) + raw(3), agent.value(5, 0, 8, 0) + agent.value(5, 0, 8, 1));
        agent.expect_reads_take_nothing("/5/0", 100);
        end_download(M2MB_FOTA_BROKEN_OFF);
    });
}

TEST(FirmwareObject, EachFailedDownloadHasItsResultAndTheNextOneStarts) {
    with_scripted_downloads([] {
        const Updater agent;
        for (const auto& [ended, status] : {std::pair{2, "0 7"},
                                            {6, "0 7"},
                                            {4, "0 4"},
                                            {7, "0 4"},
                                            {1, "2 8"},
                                            {3, "2 8"},
                                            {8, "0 2"}}) {
            EXPECT_EQ("204", agent.write("/5/0/1", "http://host/u"));
            EXPECT_EQ("host/u ", std::exchange(g_requests, ""));
            end_download(ended);
            EXPECT_EQ(status, agent.status()) << ended;
            EXPECT_EQ("405", agent.post("/5/0/2"));
            EXPECT_EQ(status, agent.status());
        }
        EXPECT_EQ("(none)", content("FOTA_LWM2M_BRN"));

        fota::register_download(M2MB_FOTA_HTTP, [](const auto&, auto**) { return 0; });
        EXPECT_EQ("204", agent.write("/5/0/1", "http://host/u"));
        EXPECT_EQ("0 7", agent.status());
        brant_lwm2m_utils_fota_deinit();
        EXPECT_EQ("204", agent.write("/5/0/1", "http://host/u"));
        EXPECT_EQ("0 4", agent.status());
    });
}

TEST(FirmwareObject, ADownloadThatNobodyWantsAnyMoreIsIgnored) {
    with_scripted_downloads([] {
        const Updater agent;
        EXPECT_EQ("204", agent.write("/5/0/1", "http://host/1"));
        EXPECT_EQ("400", agent.write("/5/0/1", "http://host/2"));
        EXPECT_EQ("204", agent.write("/5/0/1", ""));
        EXPECT_EQ("204", agent.write("/5/0/1", "https://host/3"));
        EXPECT_EQ("host/1 ", g_requests);
        end_download(M2MB_FOTA_DOWNLOADED);
        EXPECT_FALSE(waits_for_check());
        EXPECT_EQ("1 0", agent.status());

        EXPECT_EQ("204", agent.write("/5/0/1", ""));
        end_download(M2MB_FOTA_NOT_STORED);
        EXPECT_EQ("0 0", agent.status());

        EXPECT_EQ("204", agent.write("/5/0/1", "http://host/4"));
        end_download(M2MB_FOTA_DOWNLOADED);
        EXPECT_EQ("204", agent.write("/5/0/1", "")) << "before its check";
        EXPECT_FALSE(waits_for_check());

        EXPECT_EQ("204", agent.write("/5/0/1", "http://host/5"));
        EXPECT_EQ("202", agent.remove("/5/0"));
        end_download(M2MB_FOTA_DOWNLOADED);
        EXPECT_FALSE(waits_for_check());
        EXPECT_EQ(-1, Brant_Firmware_DeltaCheck());
        EXPECT_EQ("host/1 host/3 host/4 host/5 ", g_requests);
    });
}

TEST(FirmwareObject, OnlyASoundPackageIsInstalledAndTheNextStartTellsOfIt) {
    with_scripted_downloads([] {
        pretend_session();
        {
            const Updater agent;
            std::string damaged = kPackage;
            damaged[damaged.size() - 100] ^= 1;
            agent.download(damaged);
            EXPECT_EQ("0 5", agent.status());
            agent.download(kPackage);
            EXPECT_EQ("2 0", agent.status());

            testing_agent::Trace trace;
            EXPECT_EQ("204", agent.post("/5/0/2"));
            EXPECT_EQ("3 0", agent.status());
            // The answer to a registration may come behind the order, or from another server.
            EXPECT_EQ(0, brant_lwm2m_utils_fota_success_remove(lwm2m::kOwnUpdate));
            EXPECT_EQ("", content("FOTA_LWM2M_BRN"));
            EXPECT_EQ("0 after 4000", next_notice());
            EXPECT_EQ("400", agent.write("/5/0/1", "http://host/u"));
            sleep_ms(3900);
            EXPECT_FALSE(trace.had("Reboot scheduled from server"));
            sleep_ms(200);
            EXPECT_TRUE(trace.had("Reboot scheduled from server"));
        }
        g_requests.clear();
        EXPECT_EQ("0 0", Updater().status());
        put("FOTA_SUCCESS", "");
        EXPECT_EQ("0 0", Updater("CUSTOM").status()) << "another's update";
        EXPECT_EQ("0 1", Updater().status());
        EXPECT_EQ("", g_requests) << "the address is not written again";
    });
}

TEST(FirmwareObject, ASuccessIsToldUntilTheNextUpdateBegins) {
    with_scripted_downloads([] {
        const std::function<void()> next_updates[] = {
            [] { EXPECT_EQ("204", Updater().write("/5/0/1", "")); },
            [] { testing_fota::fill(fota::kPackageArea, kOther); },  // by the host
        };
        for (const auto& begin_next : next_updates) {
            put("FOTA_SUCCESS", "");
            put("FOTA_LWM2M_BRN", "");
            EXPECT_EQ("0 1", Updater().status());
            EXPECT_EQ(0, brant_lwm2m_utils_fota_success_remove(lwm2m::kOwnUpdate)) << "registered";
            EXPECT_EQ("0 1", Updater().status());
            begin_next();
            EXPECT_EQ("0 0", Updater().status());
        }
    });
}

TEST(FirmwareObject, ACheckedPackageIsInstalledAlsoAfterTheAgentWasOutOfService) {
    with_scripted_downloads([] {
        pretend_session();
        const Updater agent;
        const auto go_out_of_service = [] {
            EXPECT_EQ(0, brant_lwm2m_utils_fota_deinit());
            EXPECT_EQ(0, brant_lwm2m_utils_fota_init(Brant_FirmwareObject_Callback));
        };
        agent.download(kPackage);
        go_out_of_service();
        testing_fota::fill(fota::kPackageArea, std::string(100, 'x'));
        EXPECT_EQ("405", agent.post("/5/0/2")) << "it is not the same package any more";
        EXPECT_EQ("2 8", agent.status());

        agent.download(kPackage);
        go_out_of_service();
        EXPECT_EQ("204", agent.post("/5/0/2"));
        EXPECT_EQ("3 0", agent.status());
    });
}

// As AT#OTAUPW does, and AT#OTAUP=1 when it is checked.
void store_as_host(const std::string& package, bool is_checked) {
    fota::AreaWriter writer;
    using Result = fota::AreaWriter::Result;
    const auto* bytes = reinterpret_cast<const std::uint8_t*>(package.data());
    EXPECT_EQ(Result::kDone, writer.write({bytes, package.size()}));
    EXPECT_EQ(Result::kDone, writer.finish());
    M2MB_FOTA_T* host;
    ASSERT_EQ(1, m2mb_fota_init(&host, nullptr, nullptr));
    if (is_checked) {
        EXPECT_EQ(1, m2mb_fota_update_package_check_setup(host, M2MB_FOTA_CHECK_SOURCE));
    }
    m2mb_fota_release(host);
}

TEST(FirmwareObject, AServerInstallsOnlyThePackageThatItHasSent) {
    with_scripted_downloads([] {
        pretend_session();
        const Updater agent;
        for (const bool is_checked : {false, true}) {
            agent.download(kPackage);
            EXPECT_EQ("2 0", agent.status());
            store_as_host(kOther, is_checked);
            EXPECT_EQ("405", agent.post("/5/0/2"));
            EXPECT_EQ("2 8", agent.status());
            EXPECT_EQ(0, m2mb_fota_update_pending());
            EXPECT_EQ("(none)", content("FOTA_LWM2M_BRN"));
        }
    });
}

TEST(FirmwareObject, AnUpdateThatTheHostTakesBackIsNoSuccess) {
    with_scripted_downloads([] {
        pretend_session();
        put("FOTA_SUCCESS", "");
        {
            const Updater agent;
            agent.download(kPackage);
            EXPECT_EQ("204", agent.post("/5/0/2"));
            EXPECT_EQ(1, m2mb_fota_update_pending());
            store_as_host(kOther, false);
            EXPECT_EQ(0, m2mb_fota_update_pending());
        }
        EXPECT_EQ("0 0", Updater().status());
    });
}

TEST(FirmwareObject, AnUpdateBySmsInItsPlaceIsNoSuccess) {
    with_scripted_downloads([] {
        pretend_session();
        {
            const Updater agent;
            agent.download(kPackage);
            EXPECT_EQ("204", agent.post("/5/0/2"));
            EXPECT_EQ(0, brant_lwm2m_utils_fota_success_remove(lwm2m::kAnyUpdate));
            store_as_host(kOther, false);
        }
        put("FOTA_SUCCESS", "");
        EXPECT_EQ("0 0", Updater().status());
    });
}

TEST(FirmwareObject, APackageWaitsForItsCheckWhileSomebodyElseIsBusy) {
    with_scripted_downloads([] {
        const Updater agent;
        EXPECT_EQ("204", agent.write("/5/0/1", "http://host/u"));
        testing_fota::fill(fota::kPackageArea, kPackage);
        end_download(M2MB_FOTA_DOWNLOADED);
        M2MB_FOTA_T* module = nullptr;
        ASSERT_EQ(1, m2mb_fota_init(&module, nullptr, nullptr));
        const M2MB_FOTA_HTTP_T none{1, "none", 80, "/u", 0, 0, nullptr};
        ASSERT_EQ(1, m2mb_fota_get_delta(module, M2MB_FOTA_HTTP, &none));
        EXPECT_EQ(0, Brant_Firmware_DeltaCheck());
        EXPECT_EQ("1 0", agent.status());
        end_download(M2MB_FOTA_BAD_ADDRESS);

        brant_lwm2m_utils_fota_deinit();
        EXPECT_EQ(0, Brant_Firmware_DeltaCheck()) << "out of service";
        EXPECT_TRUE(waits_for_check());
        brant_lwm2m_utils_fota_init(Brant_FirmwareObject_Callback);
        EXPECT_EQ(0, Brant_Firmware_DeltaCheck());
        EXPECT_FALSE(waits_for_check());
        EXPECT_EQ("2 0", agent.status());
    });
}

// The check may come a minute after the download.
TEST(FirmwareObject, APackageThatSomebodyElseReplacesBeforeItsCheckIsTheServersNoMore) {
    with_scripted_downloads([] {
        pretend_session();
        const Updater agent;
        EXPECT_EQ("204", agent.write("/5/0/1", "http://host/u"));
        testing_fota::fill(fota::kPackageArea, kPackage);
        end_download(M2MB_FOTA_DOWNLOADED);
        store_as_host(kOther, true);
        EXPECT_EQ(0, Brant_Firmware_DeltaCheck());
        EXPECT_FALSE(waits_for_check());
        EXPECT_EQ("0 5", agent.status());
        EXPECT_EQ("405", agent.post("/5/0/2"));
        agent.download(kPackage);
        EXPECT_EQ("2 0", agent.status());
    });
}

TEST(FirmwareObject, AnAddressWaitsWhileSomebodyElseIsBusy) {
    with_scripted_downloads([] {
        const Updater agent;
        M2MB_FOTA_T* module = nullptr;
        ASSERT_EQ(1, m2mb_fota_init(&module, nullptr, nullptr));
        const M2MB_FOTA_HTTP_T none{1, "none", 80, "/u", 0, 0, nullptr};
        ASSERT_EQ(1, m2mb_fota_get_delta(module, M2MB_FOTA_HTTP, &none));
        EXPECT_EQ("204", agent.write("/5/0/1", "http://host/1"));
        EXPECT_EQ("1 0", agent.status());
        EXPECT_EQ("204", agent.write("/5/0/1", ""));
        EXPECT_FALSE(waits_for_check());
        EXPECT_EQ("204", agent.write("/5/0/1", "http://host/2"));
        EXPECT_EQ(0, Brant_Firmware_DeltaCheck());
        EXPECT_EQ("1 0", agent.status());
        end_download(M2MB_FOTA_BAD_ADDRESS);
        EXPECT_TRUE(waits_for_check());
        EXPECT_EQ(0, Brant_Firmware_DeltaCheck());
        EXPECT_FALSE(waits_for_check());
        EXPECT_EQ("none/u host/2 ", g_requests);
        end_download(M2MB_FOTA_BROKEN_OFF);
        EXPECT_EQ("0 4", agent.status());
    });
}

TEST(FirmwareObject, ACheckedPackageOutlivesRestartsUntilItIsInstalledOrReplaced) {
    with_scripted_downloads([] {
        pretend_session();
        Updater().download(kPackage);
        EXPECT_EQ("0 0", Updater("CUSTOM").status()) << "another agent's package";
        {
            const Updater agent;
            EXPECT_EQ("2 0", agent.status());
            store_as_host(kOther, false);
        }
        EXPECT_EQ("0 0", Updater().status());
        Updater().download(kPackage);
        {
            const Updater agent;
            EXPECT_EQ("204", agent.post("/5/0/2"));
            EXPECT_EQ("3 0", agent.status());
        }
        EXPECT_EQ("0 0", Updater().status());
        Updater().download(kPackage);
        EXPECT_EQ("204", Updater().write("/5/0/1", ""));
        EXPECT_EQ("0 0", Updater().status());
    });
}

// A server that finds neither state nor result takes it that it has never ordered the package.
TEST(FirmwareObject, AnOrderThatHasFailedIsToldUntilTheNextOne) {
    with_scripted_downloads([] {
        put("FOTA_PACKAGE_BRN", "ordered");
        EXPECT_EQ("0 4", Updater().status()) << "as earlier firmware has noted it";
        constexpr int kNever = -1;
        for (const auto& [ended, status] : {std::pair{kNever, "0 4"},
                                            {int{M2MB_FOTA_BROKEN_OFF}, "0 4"},
                                            {int{M2MB_FOTA_BAD_ADDRESS}, "0 7"},
                                            {int{M2MB_FOTA_CLIENT_FAILED}, "0 8"},
                                            {int{M2MB_FOTA_DOWNLOADED}, "0 5"}}) {
            SCOPED_TRACE(ended);
            std::optional<Updater> agent(std::in_place);
            EXPECT_EQ("204", agent->write("/5/0/1", "http://host/u"));
            if (ended != kNever) end_download(ended);
            if (waits_for_check()) Brant_Firmware_DeltaCheck();
            agent.emplace();
            EXPECT_EQ(status, agent->status());
            agent.reset();
            EXPECT_EQ(status, Updater().status()) << "the server may ask much later";
            if (ended == kNever) end_download(M2MB_FOTA_DOWNLOADED);
        }
        for (const bool is_restarted : {false, true}) {
            Updater().download(kPackage);
            std::optional<Updater> agent(std::in_place);
            EXPECT_EQ("2 0", agent->status());
            EXPECT_EQ("204", agent->write("/5/0/1", "http://host/u"));
            if (is_restarted) agent.emplace();
            EXPECT_EQ("204", agent->write("/5/0/1", "")) << "cancelled";
            end_download(M2MB_FOTA_BROKEN_OFF);
            EXPECT_EQ("0 0", agent->status());
            agent.reset();
            EXPECT_EQ("0 0", Updater().status());
        }
        Updater().download(kPackage);
        {
            const Updater agent;
            brant_lwm2m_utils_fota_deinit();  // out of service
            EXPECT_EQ("204", agent.write("/5/0/1", "http://host/u"));
        }
        EXPECT_EQ("0 4", Updater().status()) << "the package before is not what it has ordered";
    });
}

TEST(FirmwareObject, FetchesAPackageFromAWebServerAndTellsObservers) {
    const testing_host::Server web(testing_host::nginx());
    web.put("www/u.bin", kPackage);
    hw::clock_mode(hw::ClockMode::kHost);
    nand::geometry.block_pages = 2;
    const auto start_clients = [] {
        net::hooks.httpc_init = httpc_init;
        m2mb_fota_downloads_register();
    };
    const auto body = [&] {
        const Updater agent("CUSTOM");
        agent.bring_context_up();
        EXPECT_EQ("205 0", agent.observe("/5/0/3"));
        const auto await = [&](const std::string& states) {
            for (int turns = 0; turns < 200 && notified("/5/0/3") != states; ++turns) {
                if (waits_for_check()) Brant_Firmware_DeltaCheck();
                agent.run_for(500);
            }
            EXPECT_EQ(states, notified("/5/0/3"));
        };
        EXPECT_EQ("204", agent.write("/5/0/1",
                                     "http://10.0.2.2:" + std::to_string(web.port()) + "/u.bin"));
        await("1");
        await("1 2");
        EXPECT_EQ("2 0", agent.status());
        EXPECT_EQ("204", agent.post("/5/0/2"));
        EXPECT_EQ("", content("FOTA_LWM2M_CAR"));
    };
    run(body, {npa_init, start_clients});
}

}  // namespace
