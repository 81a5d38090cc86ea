/*
 * Drives clients, services and the framework's start in the testing kernel, and compares times to
 * the millisecond. `Modem` is a peer that speaks in raw bytes, so a test can check the wire format
 * and send answers that are late, broken or from the wrong sender. `Service` stands on the service
 * calls instead and has a thread of its own. What callbacks report is gathered as strings in
 * `Events`, so that their order can be compared too. Callbacks run in another thread: the short
 * sleeps before a check give them time to finish.
 */
#include "core/mproc/pcx/pcx.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "core/kernel/dxi/dxi.h"
#include "core/kernel/dxi/testing.h"
#include "core/kernel/testing.h"
#include "core/mproc/ipc_router/router.h"
#include "core/mproc/pcx/csi.h"
#include "core/services/msg/testing.h"
#include "platform/hw/clock.h"
#include "platform/modem/idl/dms.h"
#include "platform/modem/node/node.h"

namespace {

using Bytes = std::vector<std::uint8_t>;

// The clock makes 19,200 counts in a millisecond, and the rest is cut off: 38,399 counts are still
// 1 ms.
std::uint64_t now_ms() { return hw::clock_now() / 19'200; }

// The router is set up before the framework, whose start opens a port on it. A failed ASSERT
// leaves the inner function, so `body` does not run on a half-made system.
void run(std::function<void()> body) {
    testing_kernel::run([&] {
        constexpr kron_dxi_block kNone[] = {{0, 0, nullptr}};
        kron_dxi_init(kNone);
        ASSERT_EQ(0, ipc_router_init());
        ASSERT_EQ(0, pcx_fw_init());
        body();
    });
}

// A modem's service that keeps what it gets and answers as the test says.
class Modem : public modem::Port {
  public:
    // Each datagram as it came, header included: one byte of kind, then transaction, message and
    // length with two bytes each, low byte first.
    std::vector<Bytes> requests;
    // Whoever sent last. It is not set before the first datagram, so a test must let the client
    // ask once before it can send an indication.
    ipc::Address client;
    std::function<void(const Bytes& request)> answer = [this](const Bytes& request) {
        succeed(request);
    };

    void serve(std::uint32_t instance = 0) { announce({2, instance}); }
    void reply(const Bytes& bytes) { send(client, bytes); }
    // Takes transaction and message from the request, so the client can match the answer. The
    // length of 11 is one element: type 2, two bytes of length, and 8 bytes of result, all zero
    // for success.
    void succeed(const Bytes& request) {
        reply({1, request[1], request[2], request[3], request[4], 11, 0, 2, 8, 0, 0, 0, 0, 0, 0, 0,
               0, 0});
    }

  private:
    void received(ipc::Address from, std::span<const std::uint8_t> datagram) override {
        client = from;
        requests.emplace_back(datagram.begin(), datagram.end());
        // `answer` gets a copy, which stays valid when `requests` grows or is cleared while it
        // runs.
        answer(Bytes(requests.back()));
    }
};

pcx_client_handle open_client(pcx_client_ind_cb indication = nullptr, void* data = nullptr) {
    pcx_client_handle client = nullptr;
    EXPECT_EQ(kPcxOk, pcx_client_init_instance(kDmsService, kPcxAnyInstance, indication, data,
                                               nullptr, 1000, &client));
    return client;
}

// The response lives in this frame. After a time-out nothing may write to it any more, which the
// tests with late answers rely on.
std::int32_t enter_psm(pcx_client_handle client, std::uint32_t timeout_ms = 1000) {
    dms_enter_psm_req request{1, 600, 1, 1};
    pcx_result_resp response;
    return pcx_client_send_msg_sync(client, 97, &request, sizeof request, &response,
                                    sizeof response, timeout_ms);
}

// The length 0x0B is 11: element 0x10 takes 3 + 4 bytes and element 0x11 takes 3 + 1. The value
// 600 is 0x258 and goes out as 0x58, 2, 0, 0. The transaction is 1, the first of this client.
TEST(Client, RequestOnTheWire) {
    run([] {
        Modem modem;
        modem.serve();
        EXPECT_EQ(kPcxOk, enter_psm(open_client()));
        EXPECT_EQ((Bytes{0, 1, 0, 0x61, 0, 0x0B, 0, 0x10, 4, 0, 0x58, 2, 0, 0, 0x11, 1, 0, 1}),
                  modem.requests.at(0));
    });
}

// The first request gets no answer and times out. During the second one its answer comes after
// all, just before the right one, and must not be taken for it.
TEST(Client, LateAnswerIsNotTheNextOnes) {
    run([] {
        Modem modem;
        modem.serve();
        const pcx_client_handle client = open_client();
        modem.answer = [](const Bytes&) {};
        const std::uint64_t begin = now_ms();
        EXPECT_EQ(kPcxTimeout, enter_psm(client, 1000));
        EXPECT_EQ(1000u, now_ms() - begin);

        dms_get_operating_mode_resp mode{};
        modem.answer = [&](const Bytes& request) {
            modem.succeed(modem.requests[0]);
            // The length of 18 is the result with 11 bytes and element 1 with 3 + 4, whose value 3
            // is the mode looked for below.
            modem.reply({1, request[1], 0, 45, 0, 18, 0, 2, 8, 0, 0, 0, 0,
                         0, 0,          0, 0,  0, 1,  4, 0, 3, 0, 0, 0});
        };
        // The time-out of 0 waits for ever, so only the right answer can end this call.
        EXPECT_EQ(kPcxOk, pcx_client_send_msg_sync(client, 45, nullptr, 0, &mode, sizeof mode, 0));
        EXPECT_EQ(3u, mode.mode);
    });
}

// A module's call must end when its caller is ended, long before its own time-out: both waits ask
// for 60 seconds and return after 100 ms, the first while looking for a service, the second while
// waiting for an answer.
TEST(Client, WaitsNoLongerThanItsCallerMay) {
    run([] {
        testing_dxi::pretend_module();
        const auto end_after = [](std::uint32_t ms) {
            testing_dxi::caller.is_ending = false;
            // The thread outlives this call, so it keeps `ms` by value.
            testing_kernel::spawn("ends it", 99, [=] {
                testing_kernel::sleep_ms(ms);
                testing_dxi::end_callers();
            });
        };
        end_after(100);
        pcx_client_handle client = nullptr;
        EXPECT_EQ(kPcxTimeout, pcx_client_init_instance(kDmsService, kPcxAnyInstance, nullptr,
                                                        nullptr, nullptr, 60'000, &client));
        EXPECT_EQ(100u, now_ms());

        testing_dxi::caller.is_ending = false;
        Modem modem;
        modem.serve();
        client = open_client();
        Bytes asked;
        modem.answer = [&](const Bytes& request) { asked = request; };
        end_after(100);
        EXPECT_EQ(kPcxTimeout, enter_psm(client, 60'000));
        EXPECT_EQ(200u, now_ms());
        // The request was given up at 200 ms and its response is gone with the frame of
        // `enter_psm`. The answer is sent only now, and the next request must still get its own.
        modem.succeed(asked);
        testing_kernel::sleep_ms(10);

        testing_dxi::caller.is_ending = false;
        modem.answer = [&](const Bytes& request) { modem.succeed(request); };
        EXPECT_EQ(kPcxOk, enter_psm(client)) << "the late answer has met nobody";
    });
}

// The service comes at 3000 ms, which ends the first wait early. It has instance 0, so the search
// for instance 1 runs its full 10 seconds, from 3000 to 13,000.
TEST(Client, WaitsForItsService) {
    run([] {
        Modem modem;
        testing_kernel::spawn("modem", 50, [&] {
            testing_kernel::sleep_ms(3000);
            modem.serve();
        });
        pcx_client_handle client = nullptr;
        const auto open = [&](std::uint32_t instance, std::uint32_t ms) {
            return pcx_client_init_instance(kDmsService, instance, nullptr, nullptr, nullptr, ms,
                                            &client);
        };
        EXPECT_EQ(kPcxOk, open(kPcxAnyInstance, 10'000));
        EXPECT_EQ(3000u, now_ms());
        EXPECT_EQ(kPcxTimeout, open(1, 10'000)) << "another instance";
        EXPECT_EQ(13'000u, now_ms());
        EXPECT_EQ(kPcxTimeout, open(1, 4));
        EXPECT_EQ(13'000u, now_ms()) << "less than half a tick only looks";
    });
}

// The callbacks are static because the calls take plain function pointers; `data` brings them back
// to the object, which must outlive the client's callbacks.
struct Events {
    std::vector<std::string> seen;
    static void error(pcx_client_handle, std::int32_t error, void* data) {
        static_cast<Events*>(data)->seen.push_back("error " + std::to_string(error));
    }
    static void notify(pcx_client_handle, void* data, std::uint32_t event) {
        static_cast<Events*>(data)->seen.push_back(event == 0 ? "up" : "down");
    }
    static void response(pcx_client_handle, std::uint32_t message, void* response, std::uint32_t,
                         void* data, std::int32_t error) {
        // A null response is what tells a lost answer from one that came: "97 lost -2" against "97
        // answered 0".
        static_cast<Events*>(data)->seen.push_back(std::to_string(message) +
                                                   (response == nullptr ? " lost " : " answered ") +
                                                   std::to_string(error));
    }
    static void indication(pcx_client_handle client, std::uint32_t message, void* buffer,
                           std::uint32_t length, void* data) {
        dms_psm_status_ind status;
        EXPECT_EQ(kPcxOk, pcx_client_message_decode(client, kPcxIndication, message, buffer, length,
                                                    &status, sizeof status));
        static_cast<Events*>(data)->seen.push_back("status " + std::to_string(status.status));
    }
};
using Seen = std::vector<std::string>;

// Two requests are open when the server goes at 100 ms: one with a callback and one that blocks
// this thread. Both end with -2, and the lost answer is reported before the error callback.
TEST(Client, ServiceGoesDown) {
    run([] {
        Modem modem;
        modem.serve();
        const pcx_client_handle client = open_client();
        Events events;
        pcx_client_register_error_cb(client, Events::error, &events);
        modem.answer = [](const Bytes&) {};
        pcx_result_resp response;
        dms_enter_psm_req request{};
        EXPECT_EQ(kPcxOk,
                  pcx_client_send_msg_async(client, 97, &request, sizeof request, &response,
                                            sizeof response, Events::response, &events, nullptr));
        testing_kernel::spawn("modem", 50, [&] {
            testing_kernel::sleep_ms(100);
            modem.withdraw();
        });
        EXPECT_EQ(kPcxNoServer, enter_psm(client));
        testing_kernel::sleep_ms(10);
        EXPECT_EQ((Seen{"97 lost -2", "error -2"}), events.seen);
        // The client stays unusable; a new request fails without a server to send it to.
        EXPECT_EQ(kPcxNoServer, enter_psm(client));

        events.seen.clear();
        // The server has gone already, so the callback runs inside this call and no sleep is
        // needed before the check.
        pcx_client_register_error_cb(client, Events::error, &events);
        EXPECT_EQ(Seen{"error -2"}, events.seen) << "at once";
    });
}

// Follows a notifier through a time-out, a server that comes, goes and comes again, and its
// release. The signal serves whoever waits for a server, while the callback hears of both
// directions.
TEST(Client, NotifierTellsOfEveryChange) {
    run([] {
        pcx_os_params params{};
        pcx_client_handle notifier = nullptr;
        ASSERT_EQ(kPcxOk, pcx_client_notifier_init(kDmsService, &params, &notifier));
        pcx_os_signal_start_timer(&params, 2000);
        EXPECT_EQ(kPcxTimeout, pcx_os_signal_wait(&params, 2000));
        EXPECT_EQ(1u, params.timed_out);
        EXPECT_EQ(2000u, now_ms());

        Events events;
        pcx_client_register_notify_cb(notifier, Events::notify, &events);
        EXPECT_EQ(Seen{}, events.seen);
        // Stops the timer as well. Its deadline of 2000 has passed, and without this the next wait
        // would have no time left.
        pcx_os_signal_clear(&params);
        Modem modem;
        modem.serve();
        EXPECT_EQ(kPcxOk, pcx_os_signal_wait(&params, 2000));
        EXPECT_EQ(0u, params.timed_out);
        modem.withdraw();
        testing_kernel::sleep_ms(10);
        EXPECT_EQ((Seen{"up", "down"}), events.seen);

        modem.serve();
        // Lets the queued "up" arrive before the list is cleared, so that the one seen below can
        // only come from the registration.
        testing_kernel::sleep_ms(10);
        events.seen.clear();
        pcx_client_register_notify_cb(notifier, Events::notify, &events);
        EXPECT_EQ(Seen{"up"}, events.seen) << "in this thread";
        EXPECT_EQ(kPcxOk, pcx_client_release(notifier));
        EXPECT_EQ(kPcxBadHandle, pcx_client_release(notifier));
        // The notifier used the signal inside the block, and its release has taken that back.
        EXPECT_EQ(nullptr, params.signal);
    });
}

TEST(Client, IndicationsAndAnswersComeInOrder) {
    run([] {
        Modem modem;
        modem.serve();
        Events events;
        const pcx_client_handle client = open_client(Events::indication, &events);
        // An indication (kind 2) of message 98 without a transaction. The length of 7 is element 1
        // with 3 + 4 bytes, whose value is 2.
        const Bytes status{2, 0, 0, 98, 0, 7, 0, 1, 4, 0, 2, 0, 0, 0};
        // The answer is sent between two indications, so a path that let either kind overtake the
        // other would change the order in `seen`.
        modem.answer = [&](const Bytes& request) {
            modem.reply(status);
            modem.succeed(request);
            modem.reply(status);
        };
        pcx_result_resp response;
        dms_enter_psm_req request{};
        pcx_client_send_msg_async(client, 97, &request, sizeof request, &response, sizeof response,
                                  Events::response, &events, nullptr);
        testing_kernel::sleep_ms(10);
        EXPECT_EQ((Seen{"status 2", "97 answered 0", "status 2"}), events.seen);
    });
}

// The callback blocks on a request to its own client and then releases that client. This works
// only if the answer does not need the thread of callbacks, and if the release does not wait for
// the callback that calls it.
TEST(Client, CallbackMayAskAndRelease) {
    run([] {
        Modem modem;
        modem.serve();
        // Static, since a lambda that is passed as a plain function pointer can't capture
        // anything.
        static std::int32_t asked, released;
        const pcx_client_handle client =
            open_client([](pcx_client_handle from, std::uint32_t, void*, std::uint32_t, void*) {
                asked = enter_psm(from);
                released = pcx_client_release(from);
            });
        // Shows the modem where the client is; the replies below go there.
        enter_psm(client);
        asked = released = -1;
        modem.reply({2, 0, 0, 98, 0, 0, 0});
        // Comes while the first callback runs or waits. If it were delivered after the release,
        // both results would be overwritten with errors.
        modem.reply({2, 0, 0, 98, 0, 0, 0});
        testing_kernel::sleep_ms(10);
        EXPECT_EQ(kPcxOk, asked);
        EXPECT_EQ(kPcxOk, released) << "and no second call";
        EXPECT_EQ(kPcxBadHandle, enter_psm(client));
    });
}

// The release comes 100 ms into a callback of 500 ms, with a request still open. It has to wait
// for the rest of the callback and then report the request as lost.
TEST(Client, ReleaseWaitsForItsCallbackAndEndsRequests) {
    run([] {
        Modem modem;
        modem.serve();
        static bool ended;
        const pcx_client_handle client =
            open_client([](pcx_client_handle, std::uint32_t, void*, std::uint32_t, void*) {
                testing_kernel::sleep_ms(500);
                ended = true;
            });
        enter_psm(client);
        modem.answer = [](const Bytes&) {};
        Events events;
        pcx_result_resp response;
        dms_enter_psm_req request{};
        pcx_client_send_msg_async(client, 97, &request, sizeof request, &response, sizeof response,
                                  Events::response, &events, nullptr);
        modem.reply({2, 0, 0, 98, 0, 0, 0});
        testing_kernel::sleep_ms(100);
        EXPECT_EQ(kPcxOk, pcx_client_release(client));
        EXPECT_TRUE(ended);
        // There is no sleep before this check: the callback of the lost request has run within the
        // release.
        EXPECT_EQ(Seen{"97 lost -2"}, events.seen);
    });
}

// Six messages come before the right answer: one too short for a header, one whose length of 9 has
// no bytes behind it, a request, an unknown transaction, a wrong message number, and one from
// another sender. None may end the request, and each leaves one line in the log.
TEST(Client, DropsWhatMakesNoSense) {
    run([] {
        Modem modem;
        modem.serve();
        const pcx_client_handle client = open_client();
        std::string log;
        testing_msg::capture(&log);
        modem.answer = [&](const Bytes& request) {
            modem.reply({1});
            modem.reply({1, 1, 0, 97, 0, 9, 0});
            modem.reply({0, 1, 0, 97, 0, 0, 0});
            modem.reply({1, 77, 0, 97, 0, 0, 0});
            modem.reply({1, 1, 0, 98, 0, 0, 0});
            Modem stranger;
            // The stranger sends to the right client, with a matching transaction and message, so
            // only its address is wrong.
            stranger.client = modem.client;
            stranger.reply({1, 1, 0, 97, 0, 0, 0});
            modem.succeed(request);
        };
        EXPECT_EQ(kPcxOk, enter_psm(client));
        modem.answer = [&](const Bytes& request) { modem.reply({1, request[1], 0, 97, 0, 0, 0}); };
        EXPECT_EQ(kPcxNotCoded, enter_psm(client)) << "an answer without its result";
        testing_msg::capture(nullptr);
        EXPECT_EQ(6, std::count(log.begin(), log.end(), '\n'));
    });
}

// The sizes must match the message's structures exactly, neither smaller nor larger, and 98 is no
// request but an indication. The last call shows that the refused ones leave the client usable.
TEST(Client, RefusesOtherSizes) {
    run([] {
        Modem modem;
        modem.serve();
        const pcx_client_handle client = open_client();
        dms_enter_psm_req request{};
        pcx_result_resp response;
        const auto send = [&](std::uint32_t message, std::uint32_t size, std::uint32_t answer) {
            return pcx_client_send_msg_sync(client, message, &request, size, &response, answer, 10);
        };
        EXPECT_EQ(kPcxBadArgument, send(97, sizeof request - 1, sizeof response));
        EXPECT_EQ(kPcxBadArgument, send(97, sizeof request, sizeof response + 4));
        EXPECT_EQ(kPcxBadArgument, send(98, sizeof request, sizeof response));
        EXPECT_EQ(kPcxOk, send(97, sizeof request, sizeof response));
    });
}

// ---- Services of this processor

struct Service {
    pcx_os_params params{};
    pcx_service_handle handle = nullptr;
    pcx_connection client = nullptr;
    int disconnected = 0;

    Service() {
        const pcx_csi_options options{3};
        EXPECT_EQ(kPcxOk, pcx_csi_register_with_options(kDmsService, connect, disconnect, process,
                                                        this, &params, &options, &handle));
        testing_kernel::spawn("service", 90, [this] {
            for (;;) {
                pcx_os_signal_wait(&params, 0);
                // Cleared before the events are handled: one that comes during the handling sets
                // the bit again and is seen in the next round. Cleared afterwards, it would be
                // lost.
                pcx_os_signal_clear(&params);
                pcx_csi_handle_event(handle, &params);
            }
        });
    }

    static std::int32_t connect(pcx_connection client, void* cookie, void** out) {
        auto* service = static_cast<Service*>(cookie);
        // Keeps the connection for indications. What goes into `out` comes back as `connection` in
        // `disconnect`, which counts there.
        service->client = client;
        *out = &service->disconnected;
        return 0;
    }
    static void disconnect(void* connection, void*) { ++*static_cast<int*>(connection); }
    static std::int32_t process(void*, pcx_request_handle request, std::uint32_t message,
                                void* structure, std::uint32_t size, void* cookie) {
        auto* service = static_cast<Service*>(cookie);
        if (message == 46) {
            EXPECT_EQ(sizeof(dms_set_operating_mode_req), size);
            const auto* mode = static_cast<dms_set_operating_mode_req*>(structure);
            // Sends the wanted mode back as the error, so that the client can see that its request
            // was decoded.
            pcx_result_resp response{1, mode->mode};
            EXPECT_EQ(kPcxOk, pcx_csi_send_resp(request, 46, &response, sizeof response));
            // A request can be answered once; its handle is no good afterwards.
            EXPECT_EQ(kPcxBadHandle, pcx_csi_send_resp(request, 46, &response, sizeof response));
            dms_psm_status_ind status{};
            status.status = 4;
            EXPECT_EQ(kPcxOk, pcx_csi_send_ind(service->client, 98, &status, sizeof status));
            return 0;
        }
        EXPECT_EQ(nullptr, structure);
        // Nothing has been sent, so the client that asked with message 45 waits until its
        // time-out.
        return 3;
    }
};

TEST(Service, ServesAClientOfThisProcessor) {
    run([] {
        Service service;
        pcx_service_info info;
        ASSERT_EQ(kPcxOk, pcx_client_get_any_service(kDmsService, 0xFFFF, &info));
        EXPECT_EQ(3u, info.instance);
        std::uint32_t entries = 0, services = 0;
        EXPECT_EQ(kPcxOk, pcx_client_get_service_list(kDmsService, nullptr, &entries, &services));
        EXPECT_EQ(1u, services);

        Events events;
        const pcx_client_handle client = open_client(Events::indication, &events);
        dms_set_operating_mode_req request{5};
        pcx_result_resp response{};
        EXPECT_EQ(kPcxOk, pcx_client_send_msg_sync(client, 46, &request, sizeof request, &response,
                                                   sizeof response, 1000));
        // The call itself answers `kPcxOk` because a response came. That the service refused
        // stands only in the response, so a caller has to look at both.
        EXPECT_EQ(5u, response.error);
        testing_kernel::sleep_ms(10);
        EXPECT_EQ(Seen{"status 4"}, events.seen);

        dms_get_operating_mode_resp mode{};
        EXPECT_EQ(kPcxTimeout,
                  pcx_client_send_msg_sync(client, 45, nullptr, 0, &mode, sizeof mode, 1000))
            << "given up by the service";

        EXPECT_EQ(0, service.disconnected);
        pcx_client_release(client);
        // The service's own thread handles the disconnection, so it needs a moment to run.
        testing_kernel::sleep_ms(10);
        EXPECT_EQ(1, service.disconnected);
        EXPECT_EQ(kPcxBadHandle, pcx_csi_send_ind(service.client, 98, &mode, sizeof mode));
    });
}

// Sends raw requests past the client's checks. What can't be decoded is answered without the
// service's callback: result 1, and 94 or 1 as the error. What is no request, or too short for a
// header, gets no answer.
TEST(Service, AnswersBadRequestsItself) {
    run([] {
        Service service;
        testing_kernel::sleep_ms(10);
        const auto server = modem::find_server({2, 3});
        ASSERT_TRUE(server);
        const struct {
            Bytes request;
            int error;  // -1: no answer
        } kCases[] = {
            {{0, 7, 0, 0xEE, 0, 0, 0}, 94},                    // no such message
            {{0, 7, 0, 46, 0, 0, 0}, 1},                       // a mandatory element is missing
            {{0, 7, 0, 46, 0, 6, 0, 1, 4, 0, 1, 0, 0}, 1},     // cut short
            {{0, 7, 0, 46, 0, 9, 0, 1, 4, 0, 1, 0, 0, 0}, 1},  // longer than it is
            {{2, 7, 0, 46, 0, 0, 0}, -1},
            {{0, 7, 0}, -1},
        };
        // Used as a bare client here: `requests` holds the service's answers. The empty `answer`
        // keeps it from replying to them.
        Modem client;
        client.answer = [](const Bytes&) {};
        for (const auto& c : kCases) {
            client.requests.clear();
            client.send(*server, c.request);
            testing_kernel::sleep_ms(10);
            if (c.error < 0) {
                EXPECT_TRUE(client.requests.empty());
                continue;
            }
            ASSERT_EQ(1u, client.requests.size());
            EXPECT_EQ((Bytes{1, 7, 0, c.request[3], 0, 11, 0, 2, 8, 0, 1, 0, 0, 0,
                             static_cast<std::uint8_t>(c.error), 0, 0, 0}),
                      client.requests[0]);
        }
    });
}

TEST(Framework, ModuleRequestsAreUnsupported) {
    run([] {
        // Less 0x10000 these are 50, 89, 90 and 109.
        for (const std::uint32_t id : {65586u, 65625u, 65626u, 65645u}) {
            EXPECT_EQ(-8, kron_dxi_dispatch(id - 0x10000, 0, 0, kDxiNoWords));
        }
    });
}

// A service handed in before the start waits for it; one handed in later starts at once. The sum
// of 1 + 10 = 11 also shows that the first is not started again.
TEST(Framework, StartsServicesHandedInBeforeAndAfter) {
    static int started = 0;
    pcx_fw_add_service([] { started += 1; });
    EXPECT_EQ(0, started);
    pcx_fw_service();
    EXPECT_EQ(1, started);
    pcx_fw_add_service([] { started += 10; });
    EXPECT_EQ(11, started);
}

}  // namespace
