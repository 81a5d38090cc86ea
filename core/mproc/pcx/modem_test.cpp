// The firmware's client and the modem's services meet, and the modem misbehaves as a script says.
#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "core/kernel/testing.h"
#include "core/mproc/pcx/client.h"
#include "core/mproc/pcx/csi.h"
#include "core/mproc/pcx/pcx.h"
#include "core/mproc/pcx/testing.h"
#include "core/mproc/pcx_fs_svc/fs_svc.h"
#include "platform/hw/clock.h"
#include "platform/modem/channels/channels.h"
#include "platform/modem/idl/dms.h"
#include "platform/modem/idl/nas.h"
#include "platform/modem/idl/wms.h"

namespace {

// The clock makes 19,200 ticks in a millisecond, so 192,000 ticks give 10. The division drops what
// is left of a millisecond, so short spans can look up to one shorter or longer than they are.
std::uint64_t now_ms() { return hw::clock_now() / 19'200; }

using testing_pcx::run;
using testing_pcx::script;

// A failure is recorded but does not stop the test, so the caller goes on with whatever handle it
// has. The tests here do not release the clients they get from it.
pcx_client_handle open_client(pcx_service_object service, pcx_client_ind_cb indication = nullptr,
                              void* data = nullptr) {
    pcx_client_handle client = nullptr;
    EXPECT_EQ(kPcxOk, pcx_client_init_instance(service, kPcxAnyInstance, indication, data, nullptr,
                                               1000, &client));
    return client;
}

// 34 is also the number by which the scripts lose, delay or refuse this answer. The return value
// tells only whether an answer came; a refusal by the service still returns `kPcxOk` and stands in
// `result` and `error` of the response.
std::int32_t ask_model(pcx_client_handle client, dms_model_resp* response) {
    return pcx_client_send_msg_sync(client, 34, nullptr, 0, response, sizeof *response, 1000);
}

TEST(WithModem, AClientClosesItself) {
    run([] {
        pcx_client_handle handle = nullptr;
        {
            pcx::Client first;
            ASSERT_EQ(kPcxOk, first.open(kDmsService, 1000));
            // The handle moves to `dms`, which alone has to release it at the end of the block.
            // The copy in `handle` outlives the block, so that the release below can show that the
            // handle is no longer valid.
            const pcx::Client dms = std::move(first);
            handle = dms.handle();
            pcx_result_resp done;
            dms_get_operating_mode_resp now;
            const dms_set_operating_mode_req wanted{kDmsLowPower};
            EXPECT_EQ(kPcxOk, dms.ask(kDmsSetOperatingMode, wanted, &done, 1000));
            EXPECT_EQ(kPcxOk, dms.ask(kDmsGetOperatingMode, &now, 1000));
            EXPECT_EQ(kDmsLowPower, now.mode);
            // The response type belongs to another message, which must be refused rather than
            // written into `now`.
            EXPECT_EQ(kPcxBadArgument, dms.ask(kDmsGetModel, &now, 1000));
        }
        EXPECT_EQ(kPcxBadHandle, pcx_client_release(handle));
    });
}

TEST(WithModem, AnswersAsFastAsItIsAsked) {
    run([] {
        pcx::Client dms;
        ASSERT_EQ(kPcxOk, dms.open(kDmsService, 1000));
        const std::uint64_t begin = now_ms();
        dms_model_resp model;
        for (int i = 0; i < 100; ++i) ASSERT_EQ(kPcxOk, dms.ask(kDmsGetModel, &model, 1000));
        // 100 questions in less than 10 ms leave under 0.1 ms for one, so a single wait of some
        // milliseconds for each answer would already fail.
        EXPECT_LT(now_ms() - begin, 10u);
    });
}

TEST(WithModem, AReaderThatKeepsOnlyTheLatestSeesEveryIndication) {
    run([] {
        static kron_signal_t arrived;
        kron_signal_init(&arrived);
        // The signal is a flag and does not count: two indications before the reader wakes would
        // leave one wake-up. So the reader reaches 50 only if it gets to run between one
        // indication and the next.
        const auto wake = [](pcx_client_handle, std::uint32_t, void*, std::uint32_t, void*) {
            kron_signal_set(&arrived, 1);
        };
        pcx::Client dms;
        ASSERT_EQ(kPcxOk, dms.open(kDmsService, 1000, wake));
        dms_model_resp model;
        ASSERT_EQ(kPcxOk, dms.ask(kDmsGetModel, &model, 1000));
        int seen = 0;
        const kron_thread_t reader = testing_kernel::spawn("slow reader", 250, [&] {
            // `seen` rises after a wait has returned, so it counts wake-ups. The loop has no end
            // and uses locals of the test by reference, which is why the thread must be deleted
            // before they go.
            for (;; ++seen) kron_signal_wait(&arrived, 1, kSignalClear);
        });
        for (int i = 0; i < 50; ++i) script("send dms 98");
        testing_kernel::sleep_ms(20);
        EXPECT_EQ(50, seen);
        kron_thread_delete(reader);
    });
}

TEST(WithModem, AnswersThatAreLostLateOrRefused) {
    run([] {
        const pcx_client_handle client = open_client(kDmsService);
        dms_model_resp model{};
        EXPECT_EQ(kPcxOk, ask_model(client, &model));
        EXPECT_STREQ("NX510", model.model);

        script("lose dms 34");
        const std::uint64_t begin = now_ms();
        EXPECT_EQ(kPcxTimeout, ask_model(client, &model));
        EXPECT_EQ(1000u, now_ms() - begin);

        // The answer is due 500 ms after the request has given up, so the next request is made
        // while it is still outstanding. It must not be taken for the answer to message 33.
        script("late dms 34 1500");
        EXPECT_EQ(kPcxTimeout, ask_model(client, &model));
        dms_manufacturer_resp manufacturer{};
        EXPECT_EQ(kPcxOk, pcx_client_send_msg_sync(client, 33, nullptr, 0, &manufacturer,
                                                   sizeof manufacturer, 1000));
        EXPECT_STREQ("Brant", manufacturer.manufacturer) << "not the late answer";

        script("fail dms 34 94");
        EXPECT_EQ(kPcxOk, ask_model(client, &model));
        EXPECT_EQ(1u, model.result);
        EXPECT_EQ(std::uint32_t{kPcxErrorNotSupported}, model.error);
    });
}

TEST(WithModem, AServiceRestarts) {
    run([] {
        // The notifier and the client write to the same list, so the order between them is checked
        // too: the client's error comes before the notifier's "down".
        static std::vector<std::string> seen;
        pcx_os_params params{};
        pcx_client_handle notifier = nullptr;
        ASSERT_EQ(kPcxOk, pcx_client_notifier_init(kDmsService, &params, &notifier));
        pcx_client_register_notify_cb(
            notifier,
            [](pcx_client_handle, void*, std::uint32_t event) {
                seen.push_back(event == 0 ? "up" : "down");
            },
            nullptr);
        const pcx_client_handle client = open_client(kDmsService);
        pcx_client_register_error_cb(
            client,
            [](pcx_client_handle, std::int32_t error, void*) {
                seen.push_back("error " + std::to_string(error));
            },
            nullptr);

        // The first sleep ends at 2 s, between the stop at 1 s and the start at 3 s, so the
        // request finds no server. The second ends at 4 s, with the service back.
        script("at 1 down dms\nat 3 up dms");
        testing_kernel::sleep_ms(2000);
        dms_model_resp model{};
        EXPECT_EQ(kPcxNoServer, ask_model(client, &model));
        testing_kernel::sleep_ms(2000);
        EXPECT_EQ((std::vector<std::string>{"up", "error -2", "down", "up"}), seen);
        // Asks through a new client, as the old one has reported its error with the end of the
        // service.
        EXPECT_EQ(kPcxOk, ask_model(open_client(kDmsService), &model));
    });
}

TEST(WithModem, RegistrationIsLostFiveSecondsAfterTheStart) {
    run([] {
        // Times are kept in units of 10 ms, so the 5 s of the script are 500 units, and the
        // tolerance of 1 is 10 ms.
        static std::vector<std::pair<std::uint64_t, std::uint32_t>> seen;
        const pcx_client_handle client =
            open_client(kNasService, [](pcx_client_handle self, std::uint32_t message, void* bytes,
                                        std::uint32_t length, void*) {
                nas_system_info_ind info;
                // An indication arrives as encoded bytes and must be decoded before its fields can
                // be read.
                EXPECT_EQ(kPcxOk, pcx_client_message_decode(self, kPcxIndication, message, bytes,
                                                            length, &info, sizeof info));
                seen.emplace_back(now_ms() / 10, info.lte_status);
            });
        nas_indication_register_req request{};
        request.system_info_present = request.system_info = 1;
        pcx_result_resp response;
        pcx_client_send_msg_sync(client, 3, &request, sizeof request, &response, sizeof response,
                                 1000);
        const std::uint64_t begin = now_ms() / 10;
        script("at 5 net none");
        testing_kernel::sleep_ms(6000);
        ASSERT_EQ(1u, seen.size());
        EXPECT_NEAR(begin + 500, seen[0].first, 1);
        EXPECT_EQ(std::uint32_t{kNasNoService}, seen[0].second);
    });
}

TEST(WithModem, AMessageReachesItsClient) {
    run([] {
        static std::vector<wms_event_report_ind> seen;
        const pcx_client_handle client =
            open_client(kWmsService, [](pcx_client_handle self, std::uint32_t message, void* bytes,
                                        std::uint32_t length, void*) {
                // The entry is added first, with its fields at zero, and decoded in place. So a
                // failed decode still counts as an arrival, and the size check below tells it from
                // a message that never came.
                seen.emplace_back();
                EXPECT_EQ(kPcxOk,
                          pcx_client_message_decode(self, kPcxIndication, message, bytes, length,
                                                    &seen.back(), sizeof seen.back()));
            });
        wms_event_report_req request{1, 1, 1, 1, 1, 1};
        pcx_result_resp response;
        pcx_client_send_msg_sync(client, 1, &request, sizeof request, &response, sizeof response,
                                 1000);
        script("sms 123 hello");
        testing_kernel::sleep_ms(20);
        ASSERT_EQ(1u, seen.size());
        EXPECT_EQ(1, seen[0].stored_present);
    });
}

// The modem's parser tells the firmware which profile to load.
TEST(WithModem, ProfileCommandsReachTheFirmware) {
    run([] {
        static std::vector<int> seen;
        // The list is replaced, not extended, so it shows the latest command only. The callback is
        // registered before the service starts, so that no command can come before it.
        pcx_fs_register_profile_cb([](int restore, int instance, int profile, int full) {
            seen = {restore, instance, profile, full};
            return 1;
        });
        pcx_fs_service_start();
        testing_kernel::sleep_ms(100);
        modem::ChannelEnd& host = modem::channel(1045).firmware;
        host.attach();
        const auto type = [&](std::string_view line) {
            host.write({reinterpret_cast<const std::uint8_t*>(line.data()), line.size()});
            // The command passes through the modem and back to the callback in another thread, so
            // `seen` and the answer are looked at only after this pause.
            testing_kernel::sleep_ms(50);
        };
        type("ATZ1\r");
        // In the order of the callback: no restore, instance 1, profile 1 from the digit of
        // `ATZ1`, and not full.
        EXPECT_EQ((std::vector{0, 1, 1, 0}), seen);
        std::uint8_t answer[64];
        const std::size_t length = host.read(answer);
        // The comparison is exact, so an echo of the command before the OK would fail, too.
        EXPECT_EQ("\r\nOK\r\n", std::string(answer, answer + length));
        testing_kernel::sleep_ms(50);
        type("AT&F\r");
        EXPECT_EQ(1, seen[0]) << "back to the defaults";
        host.detach();
    });
}

}  // namespace
