#include "core/services/diag/task/diag.h"

#include <gtest/gtest.h>

#include "core/kernel/rcinit/rcevt.h"
#include "core/power/npa/query.h"
#include "core/services/diag/diagbuf/encoder.h"
#include "core/services/diag/event/event.h"
#include "core/services/diag/task/testing.h"
#include "core/services/msg/msg.h"
#include "core/storage/efs/testing.h"
#include "platform/hw/interrupts.h"
#include "platform/kernel/kernel.h"

using testing_diag::answer;
using testing_diag::bytes;
using testing_diag::framed;
using testing_diag::hex;
using testing_diag::host;
using testing_efs::content;
using testing_kernel::sleep_ms;

namespace {

// Answered by a bad command with the number in it.
std::string request(char number) { return framed({'\x01', number}); }
std::string refusal(char number) { return framed({'\x13', '\x01', number}); }

TEST(Diag, AnswersOverThePort) {
    testing_diag::run([] {
        std::string forty;
        for (char c = 1; c < 0x28; ++c) forty += c;
        const struct {
            std::string sent;
            const char* received;
        } cases[] = {
            {bytes("7D 5D 01 00 00 C8 77 7E"),
             "7D 5D 01 01 00 19 00 00 00 00 00 81 00 F4 01 FA 01 E8 03 EF 03 D0 07 D8 07 B8 0B C6 "
             "0B A0 0F AA 0F 94 11 E8 11 F8 11 08 12 88 13 AC 13 7C 15 8D 15 70 17 C1 17 64 19 79 "
             "19 58 1B 5B 1B BC 1B C7 1B 20 1C 21 1C 40 1F 40 1F 34 21 53 21 28 23 30 23 B8 24 D0 "
             "24 1C 25 31 25 D8 27 E2 27 0B 28 0F 28 3C 28 3C 28 6E 28 89 28 A0 28 AF 28 B6 CB 7E"},
            {bytes("4B 12 1A 9E 7E"), "15 4B 12 B9 EB 7E"},
            {bytes("C8") + forty + bytes("51 CA 7E"),
             "13 C8 01 02 03 04 05 06 07 08 09 0A 0B 0C 0D 0E 0F 7F AE 7E"},
            {bytes("7D 5D 01 00 00 C9 77 7E"), ""},
            {bytes("7E 7E 7E"), ""},
            {"", ""},
        };
        for (const auto& [sent, received] : cases) EXPECT_EQ(hex(answer(sent)), received);
    });
}

TEST(Diag, FramesMayBeCutAnywhere) {
    testing_diag::run([] {
        const std::string sent = bytes("7D 5D 01 00 00 C8 77 7E");
        for (std::size_t cut = 1; cut != sent.size(); ++cut) {
            EXPECT_EQ(answer(sent.substr(0, cut)), "");
            EXPECT_EQ(answer(sent.substr(cut) + request(1)).substr(0, 5), bytes("7D 5D 01 01 00"));
        }
        // What never ends is thrown away, and the next frame is good again.
        for (int i = 0; i < 10; ++i) answer(std::string(4096, 'x'));
        EXPECT_EQ(answer("\x7E" + request(2)), refusal(2));
    });
}

TEST(Diag, AMessageArrivesWhenItsSubsystemIsWanted) {
    testing_diag::run([] {
        answer(framed(bytes("7D 04 41 00 41 00 00 00 08 00 00 00")));
        host.received.clear();
        constexpr msg_const_rec wanted{77, 65, kMsgError, "%d", "a.c"};
        constexpr msg_const_rec other{77, 66, kMsgError, "%d", "a.c"};
        msg_err_send_1(&wanted, 3);
        msg_err_send_1(&other, 4);
        sleep_ms(300);
        EXPECT_EQ(host.received,
                  framed(bytes("79 00 01 00 00 00 00 00 00 00 00 00 4D 00 41 00 08 00 00 00 "
                               "03 00 00 00 25 64 00 61 2E 63 00")));
    });
}

TEST(Diag, MessagesOfInterruptsArriveAtOnce) {
    testing_diag::run([] {
        answer(framed(bytes("7D 04 41 00 41 00 00 00 08 00 00 00")));
        host.received.clear();
        static constexpr msg_const_rec site{77, 65, kMsgError, "%d", "a.c"};
        constexpr unsigned kLine = 700;
        hw::interrupt_register(
            kLine, [](void*) { msg_err_send_1(&site, 3); }, nullptr, hw::Trigger::kRisingEdge);
        hw::interrupt_raise(kLine);
        sleep_ms(10);
        EXPECT_EQ(host.received.size(), 34u);
        {
            const kernel::InterruptLock lock;
            msg_err_send_1(&site, 3);
        }
        sleep_ms(10);
        EXPECT_EQ(host.received.size(), 68u);
    });
}

TEST(Diag, FramesByLength) {
    testing_diag::run([] {
        const std::string by_length = bytes("7E 01 02 00 01 05 7E");
        EXPECT_EQ(answer(framed(bytes("4B 12 18 02"))), framed(bytes("4B 12 18 02")));
        EXPECT_EQ(answer(by_length + by_length.substr(0, 5)), bytes("7E 01 03 00 13 01 05 7E"));
        EXPECT_EQ(answer(by_length.substr(5)), bytes("7E 01 03 00 13 01 05 7E"));
        // Half a second after the first frame of the other kind it is back.
        EXPECT_EQ(answer(request(3)), "");
        EXPECT_EQ(answer(request(4)), refusal(4));

        answer(framed(bytes("4B 12 18 02")));
        host.send(std::string(501, 'x') + "\x7E" + request(5));
        sleep_ms(100);
        EXPECT_EQ(host.received.substr(7), refusal(5));

        answer(framed(bytes("4B 12 18 02")));
        EXPECT_EQ(answer(bytes("7E 01 FF FF") + by_length), bytes("7E 01 03 00 13 01 05 7E"));

        // A host that was cut off in a long frame does not spoil the requests of the next one.
        answer(framed(bytes("4B 12 18 02")));
        answer(bytes("7E 01 00 20 01"));
        sleep_ms(200);
        EXPECT_EQ(answer(by_length), bytes("7E 01 03 00 13 01 05 7E"));
        EXPECT_EQ(answer(request(3)), "");
        EXPECT_EQ(answer(request(4)), refusal(4));

        // Also when the host waits for an answer and sends nothing more.
        answer(framed(bytes("4B 12 18 02")));
        EXPECT_EQ(answer(request(6)), "");
        diagpkt_commit(diagpkt_err_rsp(kDiagBadCommand, "\x01\x07", 2));
        sleep_ms(10);
        EXPECT_EQ(host.received, refusal(7));
    });
}

TEST(Diag, AStoredScriptIsPlayedOnceAndTheEventSwitchAtEachStart) {
    static std::string played;
    testing_diag::run(
        [] {
            EXPECT_EQ(played, "ab");
            EXPECT_EQ(content(".DIAGIN") + content(".DIAGCFG"), "(none)" + framed(bytes("60 01")));
            EXPECT_TRUE(event_reporting());

            answer(framed(bytes("60 00")));
            EXPECT_EQ(content(".DIAGCFG"), bytes("60 00 12 6A 7E"));
            answer(framed(bytes("60 01")));
            EXPECT_EQ(content(".DIAGCFG"), bytes("60 01 9B 7B 7E"));
        },
        [] {
            static constexpr diagpkt_user_tbl_entry kRows[] = {
                {200, 200, [](const void* request, std::uint16_t) -> void* {
                     played += static_cast<const char*>(request)[1];
                     return nullptr;
                 }}};
            static constexpr diagpkt_master_tbl kTable{.count = 1, .table = kRows};
            diagpkt_tbl_reg(&kTable);
            const std::string saved = framed(bytes("60 01"));
            // The second request crosses the border of the buffer, the last one is cut.
            const std::string script = framed(
                                           "\xC8"
                                           "a" +
                                           std::string(250, 'x')) +
                                       framed(
                                           "\xC8"
                                           "b") +
                                       framed(
                                           "\xC8"
                                           "c")
                                           .substr(0, 4);
            efs_put(".DIAGCFG", saved.data(), saved.size(), kEfsCreate, 0600);
            efs_put(".DIAGIN", script.data(), script.size(), kEfsCreate, 0600);
        });
}

// The saved file was cut; the script's requests take their time, and a host comes meanwhile.
TEST(Diag, WhatAHostSendsDuringTheStartIsPlayedLast) {
    static std::string played;
    testing_diag::run(
        [] {
            sleep_ms(300);
            EXPECT_EQ(answer(framed("\xC8"
                                    "x") +
                             framed(bytes("60 01"))),
                      "");
            EXPECT_EQ(content(".DIAGINTMP").size(), 10u);
            sleep_ms(2'000);
            EXPECT_EQ(played, "abcdefghijx");
            EXPECT_EQ(content(".DIAGINTMP") + content(".DIAGCFG"),
                      "(none)" + framed(bytes("60 01")));
        },
        [] {
            static constexpr diagpkt_user_tbl_entry kRows[] = {
                {200, 200, [](const void* request, std::uint16_t) -> void* {
                     sleep_ms(200);
                     played += static_cast<const char*>(request)[1];
                     return nullptr;
                 }}};
            static constexpr diagpkt_master_tbl kTable{.count = 1, .table = kRows};
            diagpkt_tbl_reg(&kTable);
            std::string script;
            for (char name = 'a'; name <= 'j'; ++name) script += framed({'\xC8', name});
            efs_put(".DIAGCFG", "\xC8y", 2, kEfsCreate, 0600);
            efs_put(".DIAGIN", script.data(), script.size(), kEfsCreate, 0600);
        });
}

TEST(Diag, AFailedOpenIsTriedAgain) {
    host.refused_opens = 3;
    testing_diag::run([] {
        EXPECT_EQ(host.opens, 1u);
        sleep_ms(29'000);
        EXPECT_EQ(host.opens, 3u);
        sleep_ms(2'000);
        EXPECT_EQ(answer(request(1)), refusal(1));
        // The device mapper knows that the port is taken.
        rdm_reopen(kRdmDiag);
        sleep_ms(100);
        EXPECT_EQ(host.opens, 4u);
    });
}

TEST(Diag, AfterFiveMoreFailedOpensThePortStaysClosed) {
    host.refused_opens = 100;
    testing_diag::run([] {
        sleep_ms(200'000);
        EXPECT_EQ(host.opens, 6u);
    });
}

// A tool that asks and does not read, and goes then: the service lives on for the next one.
TEST(Diag, AFloodOfRequestsFromAHostThatDoesNotRead) {
    testing_diag::run([] {
        const std::string ranges = bytes("7D 5D 01 00 00 C8 77 7E");
        host.reads = false;
        for (int i = 0; i < 2000 && host.stream.open_param->rx_pool->free_count != 0; ++i) {
            host.send(ranges + ranges + ranges);
            sleep_ms(10);
        }
        EXPECT_EQ(host.stream.open_param->rx_pool->free_count, 0);
        host.read_on();
        sleep_ms(1'000);
        EXPECT_EQ(answer(request(1)), refusal(1));

        host.reads = false;
        for (int i = 0; i < 12; ++i) host.send(ranges + ranges + ranges);
        host.connect(false);
        host.send(ranges);
        sleep_ms(1'000);
        host.read_on();
        host.received.clear();
        host.connect(true);
        sleep_ms(1'000);
        EXPECT_EQ(host.received, "");
        EXPECT_EQ(answer(request(2)), refusal(2));
    });
}

TEST(Diag, ATurnOfHostsLeavesNoAnswersToTheNextOne) {
    testing_diag::run([] {
        host.reads = false;
        for (int i = 0; i < 30; ++i) answer(request(1));
        host.connect(false);
        host.connect(true);
        host.read_on();
        EXPECT_EQ(answer(request(2)), refusal(2));
    });
}

TEST(Diag, GivesUpAPortWhoseHostDoesNotRead) {
    testing_diag::run([] {
        static int status = -1;
        rdm_register_open_func(kRdmCmux,
                               [](sio_port_id, std::uint32_t) { rdm_notify(kRdmCmux, 0); });
        rdm_set_compatible(kRdmCmux, kRdmUart2);
        host.reads = false;
        while (host.stream.open_param->rx_pool->free_count != 0) {
            host.send(request(1) + request(2) + request(3));
            sleep_ms(10);
        }
        rdm_assign_port_ext(kRdmCmux, kRdmUart2,
                            [](int result, std::uint32_t, std::uint32_t) { status = result; });
        sleep_ms(1'000);
        EXPECT_EQ(status, 0);
    });
}

TEST(Diag, GivingUpItsFormerPortLeavesTheNextOneOpen) {
    testing_diag::run([] {
        static int status = -1;
        sio_driver_ops second = testing_diagcomm::kPort;
        second.port_id = kSioUart1;
        sio_register_driver(&second);
        rdm_assign_port_ext(kRdmDiag, kRdmUart1, nullptr);
        sleep_ms(100);
        EXPECT_EQ(answer(request(1)), refusal(1));
        rdm_register_open_func(kRdmCmux,
                               [](sio_port_id, std::uint32_t) { rdm_notify(kRdmCmux, 0); });
        rdm_set_compatible(kRdmCmux, kRdmUart2);
        rdm_assign_port_ext(kRdmCmux, kRdmUart2,
                            [](int result, std::uint32_t, std::uint32_t) { status = result; });
        EXPECT_EQ(answer(request(2)), refusal(2));
        EXPECT_EQ(status, 0);
    });
}

TEST(Diag, OtherThreadsAskToo) {
    testing_diag::run([] {
        static std::string got;
        EXPECT_TRUE(diag_queue_request(
            "\x01z", 2,
            [](const void* response, std::size_t length, std::uint32_t parameter) {
                got = std::string(static_cast<const char*>(response), length) +
                      std::to_string(parameter);
            },
            9));
        EXPECT_FALSE(diag_queue_request(nullptr, 1, nullptr, 0));
        EXPECT_FALSE(diag_queue_request("", 0, nullptr, 0));
        EXPECT_FALSE(diag_queue_request(got.data(), 2000, nullptr, 0));
        sleep_ms(10);
        EXPECT_EQ(got, "\x13\x01z9");
        EXPECT_EQ(host.received, "");
    });
}

TEST(Diag, ALockedDeviceAnswersHarmlessCommandsOnly) {
    testing_diag::run([] {
        EXPECT_FALSE(diag_is_security_locked());
        diag_set_security_locked(true);
        const struct {
            const char* request;
            bool answered;
        } cases[] = {{"0C", true},           {"0D", false},          {"4B 04 0F 00", true},
                     {"4B 04 01 00", false}, {"4B 0C 00 01", true},  {"4B 3E 00 00", false},
                     {"4B 12 61 00", true},  {"80 04 0F 00", false}, {"4B 04", true}};
        for (const auto& [sent, answered] : cases) {
            EXPECT_EQ(!answer(framed(bytes(sent))).empty(), answered) << sent;
        }
    });
}

TEST(Diag, IdleFunctions) {
    testing_diag::run([] {
        static int calls = 0;
        static constexpr auto count = [](std::uint32_t by) { calls += static_cast<int>(by); };
        EXPECT_TRUE(diag_idle_processing_register(count, 2));
        EXPECT_TRUE(diag_idle_processing_register(count, 5));
        sleep_ms(10);
        EXPECT_GT(calls, 0);
        EXPECT_EQ(calls % 2, 0);
        EXPECT_FALSE(diag_idle_processing_unregister(count, 5));
        EXPECT_TRUE(diag_idle_processing_unregister(count, 2));

        constexpr diag_idle_function others[] = {
            [](std::uint32_t) {}, [](std::uint32_t) {}, [](std::uint32_t) {}, [](std::uint32_t) {},
            [](std::uint32_t) {}, [](std::uint32_t) {}, [](std::uint32_t) {}, [](std::uint32_t) {},
            [](std::uint32_t) {}, [](std::uint32_t) {}};
        int taken = 0;
        for (const diag_idle_function other : others) {
            taken += diag_idle_processing_register(other, 0);
        }
        EXPECT_EQ(taken, 10);
    });
}

TEST(Diag, AChangeOfMasksIsAnnounced) {
    testing_diag::run([] {
        answer(framed(bytes("7D 05 00 00 01 00 00 00")));
        EXPECT_EQ(rcevt_get_count(rcevt_create("diag:msg_mask_change")), 1u);
        EXPECT_EQ(rcevt_get_count(rcevt_create("diag:log_mask_change")), 0u);
    });
}

TEST(Diag, TheHostStartsThreads) {
    testing_diag::run([] {
        const std::string head = bytes("4B 12 0E 02 00 00 00 00");
        const std::string rest(64, '\0');
        for (int i = 0; i < 40; ++i) {
            EXPECT_EQ(answer(framed(head + bytes("C8 00 00 00") + rest)),
                      framed(bytes("4B 12 0E 02 40 00 00 00 C8 00 00 00") + rest));
        }
        EXPECT_EQ(answer(framed(head + bytes("00 01 00 00") + rest)).substr(0, 2), "\x14K");
        for (const char* relative : {"00 01 00 00 01 00 00 00", "FF FF FF FF 01 00 00 00"}) {
            const std::string tail = bytes(relative) + rest.substr(4);
            EXPECT_EQ(answer(framed(head + tail)), framed(bytes("4B 12 0E 02 40 00 00 00") + tail));
        }
        EXPECT_EQ(answer(framed(head + rest)).substr(0, 2), "\x15K");
    });
}

TEST(Diag, HoldsTheSupplyOnceAHostWasThere) {
    static std::string votes;
    static npa_resource_definition supply{
        .name = "/core/cpu/vdd", .units = "on/off", .max = 1, .plugin = &npa_max_plugin};
    static npa_node_definition node{.name = "/node/core/cpu/vdd",
                                    .driver =
                                        [](npa_resource*, npa_client* client, std::uint32_t keep) {
                                            if (client->type != NPA_CLIENT_RESERVED2) {
                                                votes += std::to_string(keep);
                                            }
                                            return keep;
                                        },
                                    .resource_count = 1,
                                    .resources = &supply};
    testing_diag::run(
        [] {
            diag_sleep_vote(1, false);
            diag_sleep_vote(1, true);
            EXPECT_EQ(votes, "");
            answer(request(1));
            votes.clear();
            diag_sleep_vote(1, false);
            diag_sleep_vote(2, false);
            diag_sleep_vote(1, true);
            diag_sleep_vote(4, false);
            EXPECT_EQ(votes, "1");
            EXPECT_TRUE(diag_traffic_active());
            diag_sleep_vote(2, true);
            EXPECT_EQ(votes, "10");

            // What waits for a host that does not read, or for the next one, holds nothing.
            answer(framed(bytes("7D 04 41 00 41 00 00 00 08 00 00 00")));
            constexpr msg_const_rec site{77, 65, kMsgError, "%d", "a.c"};
            host.reads = false;
            for (int i = 0; i < 3000; ++i) msg_send(&site);
            sleep_ms(1'000);
            EXPECT_EQ(votes.back(), '0');
            host.read_on();
            host.connect(false);
            msg_send(&site);
            sleep_ms(1'000);
            EXPECT_EQ(votes.back(), '0');

            votes = "10";
            diag_sleep_vote_enable(false);
            diag_sleep_vote(1, false);
            EXPECT_EQ(votes, "10");
        },
        [] { npa_define_node(&node, nullptr, nullptr, nullptr); });
}

}  // namespace
