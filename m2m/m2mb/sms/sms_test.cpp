#include "m2m/m2mb/sms/sms.h"

#include <gtest/gtest.h>

#include "m2m/m2mb/testing/testing.h"
#include "platform/modem/idl/wms.h"
#include "platform/modem/node/service.h"

namespace {

using testing_m2mb::script;

constexpr std::uint8_t kPdu[] = {0x00, 0x01, 0x00, 0x03, 0x81, 0x21, 0xF3, 0x00, 0x00, 0x01, 0x78};
constexpr char kPduInHex[] = "000100038121f300000178";

M2MB_SMS_T* sms;
std::string events;  // each: "number:record;", with what it points to in place of its pointer
std::function<void()> in_callback;

std::string hex(const void* bytes, std::size_t count) {
    std::string text;
    for (const std::uint8_t byte : std::span(static_cast<const std::uint8_t*>(bytes), count)) {
        text += {"0123456789abcdef"[byte >> 4], "0123456789abcdef"[byte & 15]};
    }
    return text;
}

void note(M2MB_SMS_T*, std::uint32_t event, std::uint16_t size, const void* record, void*) {
    const auto* bytes = static_cast<const std::uint8_t*>(record);
    const bool points = event == 5 || event == 9 || event == 11 || event == 12;
    events += std::to_string(event) + ":" + hex(bytes, points ? size - 4 : size);
    if (points) {
        const void* target;
        std::memcpy(&target, bytes + size - 4, 4);
        events += ">" + hex(target, bytes[size - (event == 12 ? 8 : 6)]);
    }
    events += ";";
    if (in_callback) in_callback();
}

std::string heard() {
    testing_kernel::sleep_ms(2000);
    return std::exchange(events, "");
}

std::string answer(int sent) {
    EXPECT_EQ(sent, 1);
    return heard();
}

void with_handle(const std::function<void()>& body) {
    testing_m2mb::run({.modem = true}, [&] {
        ASSERT_EQ(m2mb_sms_init(&sms, note, nullptr), 1);
        body();
        m2mb_sms_release(sms);
    });
}

TEST(Sms, WaitsForASlowNetwork) {
    with_handle([] {
        script("late wms 0x20 100000");
        EXPECT_EQ(m2mb_sms_send(sms, sizeof kPdu, kPdu), 1);
        testing_kernel::sleep_ms(99'000);
        EXPECT_EQ(events, "");
        EXPECT_TRUE(heard().starts_with(std::to_string(M2MB_SMS_SEND_RESP) + ":"));
    });
}

TEST(Sms, AStoredMessageGoesItsWay) {
    with_handle([] {
        EXPECT_EQ(answer(m2mb_sms_write(sms, sizeof kPdu, kPdu)), "2:0000000000000000;");
        EXPECT_EQ(m2mb_sms_conf(sms, 3, M2MB_SMS_SET_WRITE_TAG, 1), 1);
        EXPECT_EQ(answer(m2mb_sms_write(sms, 3, kPdu)), "2:0000000001000000;");
        EXPECT_EQ(answer(m2mb_sms_get_storage_stat(sms)), "10:000100000200000014000000;");
        EXPECT_EQ(answer(m2mb_sms_get_storage_indexes(sms, 1)), "11:00010100>01;");

        EXPECT_EQ(m2mb_sms_read(sms, 1), 1);
        EXPECT_EQ(answer(m2mb_sms_read(sms, 0)),
                  std::string("5:000000000100000000010300>000100;5:000000000000000000030b00>") +
                      kPduInHex + ";");
        EXPECT_EQ(answer(m2mb_sms_send_from_mem(sms, 0)), "3:00000100;");
        EXPECT_EQ(answer(m2mb_sms_set_tag(sms, 1, 2)), "7:0001;");
        EXPECT_EQ(answer(m2mb_sms_get_storage_indexes(sms, 2)), "11:00010200>0001;");
        EXPECT_EQ(answer(m2mb_sms_delete(sms, 0)), "6:0001;");
        EXPECT_EQ(answer(m2mb_sms_delete(sms, 0)), "6:0100;");
        EXPECT_EQ(answer(m2mb_sms_send_from_mem(sms, 0)), "3:01000100;");

        EXPECT_EQ(m2mb_sms_set_storage(sms, 2), 1);
        EXPECT_EQ(answer(m2mb_sms_get_storage_stat(sms)), "10:000200000000000014000000;");
    });
}

TEST(Sms, CentreAndRoutesAreReadBack) {
    with_handle([] {
        EXPECT_EQ(answer(m2mb_sms_set_sca(sms, "+4912")), "8:0001;");
        EXPECT_EQ(answer(m2mb_sms_get_sca(sms)), "9:0031343500000600>2b3439313200;");

        std::uint8_t storage = 7, action = 7;
        EXPECT_EQ(m2mb_sms_get_route(sms, 9, &storage, &action), 1);
        EXPECT_EQ(storage * 10 + action, 77) << "no such class";
        EXPECT_EQ(m2mb_sms_set_route(sms, 9, 1, 1), 0);
        EXPECT_EQ(m2mb_sms_set_route(sms, 4, M2MB_SMS_STORAGE_NONE, 2), 1);
        EXPECT_EQ(m2mb_sms_get_route(sms, 4, &storage, &action), 1);
        EXPECT_EQ(storage * 10 + action, 2);
    });
}

TEST(Sms, WhatArrivesIsToldOnceItIsWanted) {
    with_handle([] {
        script("sms 123 hello");
        EXPECT_EQ(heard(), "");
        ASSERT_EQ(m2mb_sms_enable_ind(sms, M2MB_SMS_INCOMING_IND, 5), 1);
        ASSERT_EQ(m2mb_sms_enable_ind(sms, M2MB_SMS_MEMORY_RESERVED_IND, 1), 1);
        const struct {
            const char *step, *events;
        } kCases[] = {
            {"set sms stored\nsms 123 hello", "12:00000002ffffffff0100000000000000>;"},
            // Passed through, 3GPP2, over IMS.
            {"send wms 0x01 11090000070000000002aabb1201000016010001",
             "12:0001010007000000ffffffff03000000>00aabb;"},
            {"send wms 0x01 11070000070000000600", "12:0000000007000000ffffffff00000000>;"},
            {"send wms 0x01 1109000007000000060caabb", ""},  // shorter than it says
            {"send wms 0x01 12010001", ""},
            {"send wms 0x3F 01040000000000", "13:000001;"},
        };
        for (const auto& one : kCases) {
            script(one.step);
            EXPECT_EQ(heard(), one.events) << one.step;
        }
        script("down wms");
        script("fail wms 1 93\nup wms");
        testing_kernel::sleep_ms(1100);
        heard();
        script("sms 123 hello");
        EXPECT_TRUE(heard().starts_with("12:")) << "the modem was asked again";
        EXPECT_EQ(answer(m2mb_sms_ack(sms, 1, 1, 0, 0)), "4:0000;");
        EXPECT_EQ(answer(m2mb_sms_ack(sms, 0, 99, 1, 2)), "4:0103;");
    });
}

// Also a module that knows nothing of IMS, and answers late.
TEST(Sms, AMessageIsAcknowledgedTheWayItCame) {
    static std::string ways;
    struct Modem : modem::Service {
        Modem() : Service(kWmsService) {
            on(kWmsRegisterIndications, [](const wms_indication_register_req&) {});
            on(kWmsEventReport, [](modem::Client& client, const wms_event_report_req&) {
                client.want(kWmsEventReport);
            });
            on(kWmsAcknowledge, [](const wms_acknowledge_req& in, wms_acknowledge_resp&) {
                ways += in.over_ims_present ? std::to_string(in.over_ims) : "-";
            });
        }
        using Service::indicate;
    };
    testing_m2mb::run({.modem = true}, [] {
        modem::find_service(pcx_idl_service_id(kWmsService))->down();
        auto& modem = *new Modem;
        modem.up();
        ASSERT_EQ(m2mb_sms_init(&sms, note, nullptr), 1);
        for (const std::uint32_t transaction : {7, 8, 9}) {
            wms_event_report_ind report{};
            report.passed_present = 1;
            report.passed.transaction = transaction;
            report.over_ims_present = report.over_ims = transaction == 8;
            modem.indicate(kWmsEventReport, report);
        }
        heard();
        for (const std::uint32_t transaction : {7, 8, 9}) {
            EXPECT_EQ(answer(m2mb_sms_ack(sms, 1, transaction, 0, 0)), "4:0000;");
        }
        EXPECT_EQ(ways, "-1-");
    });
}

TEST(Sms, AServiceThatComesLateIsHeardAllTheSame) {
    testing_m2mb::run({.modem = true}, [] {
        script("down wms\nat 8 up wms");
        ASSERT_EQ(m2mb_sms_init(&sms, note, nullptr), 1);
        EXPECT_EQ(m2mb_sms_enable_ind(sms, M2MB_SMS_INCOMING_IND, 1), 1);
        testing_kernel::sleep_ms(9000);
        heard();
        script("sms 123 hello");
        EXPECT_TRUE(heard().starts_with("12:"));
    });
}

TEST(Sms, AHandleStaysWhileItsCallbackRuns) {
    with_handle([] {
        ASSERT_EQ(m2mb_sms_enable_ind(sms, M2MB_SMS_INCOMING_IND, 1), 1);
        in_callback = [] {
            EXPECT_EQ(m2mb_sms_enable_ind(sms, M2MB_SMS_INCOMING_IND, 0), 0);
            EXPECT_EQ(m2mb_sms_enable_ind(sms, M2MB_SMS_MEMORY_FULL_IND, 0), 1);
            EXPECT_EQ(m2mb_sms_deinit(sms), 0);
        };
        script("sms 1 a");
        EXPECT_NE(heard(), "");
        EXPECT_EQ(m2mb_sms_enable_ind(sms, M2MB_SMS_INCOMING_IND, 0), 1);
        EXPECT_EQ(m2mb_sms_deinit(sms), 1);
        EXPECT_EQ(m2mb_sms_get_sca(sms), 0);
    });
}

TEST(Sms, WhatDoesNotFitIsRefused) {
    with_handle([] {
        const std::uint8_t pdu[256] = {};
        std::uint8_t value = 9;
        M2MB_SMS_T* other = nullptr;
        EXPECT_EQ(m2mb_sms_init(&other, nullptr, nullptr), 0);
        EXPECT_EQ(m2mb_sms_send(sms, 256, pdu), 0);
        EXPECT_EQ(m2mb_sms_write(sms, 256, pdu), 0);
        EXPECT_EQ(m2mb_sms_set_sca(sms, "1234567890123456789012"), 0);
        EXPECT_EQ(m2mb_sms_set_storage(sms, 0), 0);
        EXPECT_EQ(m2mb_sms_enable_ind(sms, 11, 1), 0);
        EXPECT_EQ(m2mb_sms_conf(sms, 3, M2MB_SMS_SET_WRITE_TAG, 4), 0);
        EXPECT_EQ(m2mb_sms_conf(sms, 3, M2MB_SMS_SET_FORMAT, 2), 0);
        EXPECT_EQ(m2mb_sms_conf(sms, 3, M2MB_SMS_GET_WRITE_TAG, nullptr), 0);
        EXPECT_EQ(m2mb_sms_conf(sms, 3, M2MB_SMS_GET_WRITE_TAG, &value), 1);
        EXPECT_EQ(value, 3);
        EXPECT_EQ(heard(), "");

        script("fail wms 0x47 3");
        EXPECT_EQ(m2mb_sms_init(&other, note, nullptr), 0);
    });
}

TEST(Sms, NoMoreRequestsAreUnderWayThanCanBeCounted) {
    with_handle([] {
        for (int i = 0; i < 255; ++i) {
            script("lose wms 0x34");
            ASSERT_EQ(m2mb_sms_get_sca(sms), 1) << i;
            testing_kernel::sleep_ms(10);
        }
        std::uint8_t byte;
        EXPECT_EQ(m2mb_sms_get_sca(sms), 0);
        EXPECT_EQ(m2mb_sms_get_route(sms, 0, &byte, &byte), 0);
        EXPECT_EQ(m2mb_sms_deinit(sms), 0);
        m2mb_sms_release(sms);
        EXPECT_EQ(heard(), "");
    });
}

}  // namespace
