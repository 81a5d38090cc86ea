// Each service byte by byte, and what happens to all of them.
#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>

#include "platform/flash/testing.h"
#include "platform/modem/idl/at.h"
#include "platform/modem/idl/dms.h"
#include "platform/modem/idl/m2m.h"
#include "platform/modem/idl/nas.h"
#include "platform/modem/idl/time.h"
#include "platform/modem/idl/uim.h"
#include "platform/modem/idl/wms.h"
#include "platform/modem/services/at_settings.h"
#include "platform/modem/services/clock.h"
#include "platform/modem/services/testing.h"

namespace {

using testing_modem::Bytes;
using testing_modem::Client;
using testing_modem::run;

const pcx_service_object kDms = kDmsService;
const pcx_service_object kNas = kNasService;
const pcx_service_object kWms = kWmsService;
const pcx_service_object kUim = kUimService;
const pcx_service_object kTime = kTimeService;
const pcx_service_object kM2m = kM2mService;

// The result element, tag 0x02 with a length of 8, low byte first: a 32-bit outcome, 0 for
// success, then a 32-bit error number. In `refused` the outcome is 1 and the error sits in the low
// byte of the second word.
const Bytes kDone{0x02, 8, 0, 0, 0, 0, 0, 0, 0, 0, 0};

Bytes refused(std::uint8_t error) { return {0x02, 8, 0, 1, 0, 0, 0, error, 0, 0, 0}; }
// The other elements of an answer follow its result, so a test can compare the whole response
// including the order of its elements.
Bytes done(const Bytes& elements) {
    Bytes all = kDone;
    all.insert(all.end(), elements.begin(), elements.end());
    return all;
}

// gtest builds the fixture anew for each test, so the services are started before any client
// attaches to them.
struct Services : testing::Test {
    Services() { modem::services_start(); }
};

TEST_F(Services, OperatingModeAndWhatFollows) {
    Client dms(kDms), m2m(kM2m), nas(kNas);
    // Asks for the mode in later reports: the indication 1 expected below carries the same tag
    // 0x14.
    EXPECT_EQ(kDone, dms.ask(1, {0x14, 1, 0, 1}));
    m2m.ask(0, {0x01, 4, 0, 8, 0, 0, 0});
    nas.ask(3, {0x18, 1, 0, 1});

    EXPECT_EQ(kDone, dms.ask(46, {0x01, 4, 0, 1, 0, 0, 0}));
    EXPECT_EQ((Bytes{0x14, 4, 0, 1, 0, 0, 0}), dms.indication(1));
    EXPECT_EQ((Bytes{0x01, 8, 0, 4, 0, 0, 0, 0, 0, 0, 0}), m2m.indication(10)) << "+CFUN 4";
    EXPECT_EQ(std::uint32_t{kNasNoService}, nas.indication<nas_system_info_ind>(78).lte_status);

    // Mode 0 brings the radio back only after a second. Asked at once, the module still has no
    // service; the indication follows later, hence a wait of 1100 ms instead of the usual 1000.
    dms.ask(46, {0x01, 4, 0, 0, 0, 0, 0});
    EXPECT_EQ(std::uint32_t{kNasNoService}, nas.ask<nas_system_info_resp>(77).lte_status);
    EXPECT_EQ(std::uint32_t{kNasFullService},
              nas.indication<nas_system_info_ind>(78, 1100).lte_status);
    EXPECT_EQ(refused(kPcxErrorBadArgument), dms.ask(46, {0x01, 4, 0, 7, 0, 0, 0}));
}

TEST_F(Services, Identity) {
    Client dms(kDms);
    EXPECT_EQ(done({0x01, 5, 0, 'B', 'r', 'a', 'n', 't'}), dms.ask(33));
    EXPECT_STREQ("490154203237518", dms.ask<dms_serial_numbers_resp>(37).imei);
    EXPECT_STREQ("1.0", dms.ask<dms_revision_resp>(35).hardware);
    const std::string versions = dms.ask<dms_software_versions_resp>(81).first;
    // `find` gives npos, the largest value, for a missing character: a text without '\n' fails
    // here, one without '\r' passes.
    EXPECT_LT(versions.find('\n'), versions.find('\r'));
    run("set msisdn 49170");
    EXPECT_STREQ("49170", dms.ask<dms_subscriber_numbers_resp>(36).msisdn);
    run("sim out");
    EXPECT_EQ(refused(kPcxErrorNotProvisioned), dms.ask(36));
}

TEST_F(Services, PowerSavingMode) {
    Client dms(kDms);
    dms.ask(3, {0x10, 1, 0, 1, 0x11, 1, 0, 1});
    EXPECT_EQ(kDone, dms.ask(102, {0x10, 1, 0, 1, 0x11, 4, 0, 30, 0, 0, 0}));
    EXPECT_EQ((Bytes{0x10, 1, 0, 1, 0x11, 4, 0, 30, 0, 0, 0}), dms.indication(103));
    // Sends only the timer, with the value it already has, so the configuration stays as it was
    // and no indication 103 may follow.
    EXPECT_EQ(kDone, dms.ask(102, {0x11, 4, 0, 30, 0, 0, 0}));
    EXPECT_EQ(Bytes{}, dms.indication(103)) << "nothing has changed";

    // 0x0258 is 600 s. The answer to this request comes later as indication 98: not within 900 ms,
    // but within the next wait, with status 0 and 0x0E10, which is 3600 s.
    dms.ask(97, {0x10, 4, 0, 0x58, 2, 0, 0, 0x11, 1, 0, 1});
    EXPECT_EQ(Bytes{}, dms.indication(98, 900));
    EXPECT_EQ((Bytes{0x01, 4, 0, 0, 0, 0, 0, 0x11, 4, 0, 0x10, 0x0E, 0, 0}), dms.indication(98));

    // Each script line makes its own indication: status 1 with the reason 2 under tag 0x10, then
    // status 2 with 600 s under tag 0x11.
    run("psm rejected 2\npsm ready 600");
    EXPECT_EQ((Bytes{0x01, 4, 0, 1, 0, 0, 0, 0x10, 4, 0, 2, 0, 0, 0}), dms.indication(98));
    EXPECT_EQ((Bytes{0x01, 4, 0, 2, 0, 0, 0, 0x11, 4, 0, 0x58, 2, 0, 0}), dms.indication(98));
}

TEST_F(Services, NetworkAsTheScriptTells) {
    Client nas(kNas);
    nas.ask(3, {0x18, 1, 0, 1, 0x19, 1, 0, 1});
    // In the 19 bytes of tag 0x22 a 1 stands before each field that is present: domain 3, roaming
    // 0, the network, the area, the cell. The network code has two digits, so 0xFF fills its sixth
    // place. The cell 0x01A2D001, low byte first, is 27447297.
    EXPECT_EQ(done({0x14, 4,   0,   2,   0,    0,    0,           // full service
                    0x22, 19,  0,   1,   3,    1,    0,           // E-UTRAN, at home
                    1,    '0', '0', '1', '0',  '1',  0xFF,        // 001 01
                    1,    1,   0,   1,   0x01, 0xD0, 0xA2, 0x01,  // area and cell
                    0x26, 4,   0,   2,   0,    0,    0}),         // M1
              nas.ask(77));

    run("net roaming");
    const auto abroad = nas.indication<nas_system_info_ind>(78);
    EXPECT_EQ(1, abroad.lte.roaming);
    EXPECT_EQ(27447297u, abroad.lte.cell);
    run("net denied");
    const auto denied = nas.indication<nas_system_info_ind>(78);
    EXPECT_EQ(std::uint32_t{kNasNoService}, denied.lte_status);
    EXPECT_EQ(kNasDomainBarred, denied.lte.domain);
    // Two script lines change the network twice. The first indication, for the return home, is
    // taken out and dropped so that the next one read is that for GSM.
    run("net home\nrat gsm");
    nas.indication(78);
    const auto gsm = nas.indication<nas_system_info_ind>(78);
    EXPECT_EQ(std::uint32_t{kNasFullService}, gsm.gsm_status);
    EXPECT_FALSE(gsm.lte_status_present);

    run("rat m1\nset rssi -80");
    // Signed values: 0xB0 is the RSSI of -80 just set, 0xF7 an RSRQ of -9, 0xFFA1 an RSRP of -95
    // and 12 the SNR.
    EXPECT_EQ((Bytes{0x12, 6, 0, 0xB0, 0xF7, 0xA1, 0xFF, 12, 0}), nas.indication(81));
}

TEST_F(Services, DetachingLeavesThePacketDomain) {
    Client nas(kNas);
    nas.ask(3, {0x18, 1, 0, 1});
    // Value 1 under tag 0x15 detaches: domain 3 loses its packet bit 2 and leaves 1, the circuit
    // domain. Value 2 attaches again and restores 3.
    EXPECT_EQ(kDone, nas.ask(51, {0x15, 1, 0, 1}));
    EXPECT_EQ(kNasCircuitDomain, nas.indication<nas_system_info_ind>(78).lte.domain);
    nas.ask(51, {0x15, 1, 0, 2});
    EXPECT_EQ(kNasBothDomains, nas.indication<nas_system_info_ind>(78).lte.domain);
    // A selection of mode 0 is refused; the restart test below sets mode 4 with the same element.
    EXPECT_EQ(refused(kPcxErrorSettingRefused), nas.ask(51, {0x10, 2, 0, 0, 0}));
}

TEST_F(Services, FilesOfTheCard) {
    Client uim(kUim);
    // The file number goes low byte first, so 0xE2, 0x2F is 0x2FE2, while the path 0x3F, 0x00
    // keeps the card's own order. Offset and length of 0 ask for the whole file.
    const Bytes iccid{0x01, 2, 0, 0,    0,                    // session
                      0x02, 5, 0, 0xE2, 0x2F, 2, 0x3F, 0x00,  // file
                      0x03, 4, 0, 0,    0,    0, 0};          // all of it
    // The status words 0x90 0x00 come first, then ten bytes with the two digits of each swapped:
    // 89 88 21 10 becomes 0x98 0x88 0x12 0x01.
    EXPECT_EQ(done({0x10, 2, 0, 0x90, 0x00, 0x11, 10, 0, 0x98, 0x88, 0x12, 0x01, 0x00, 0x00, 0x10,
                    0x32, 0x54, 0x76}),
              uim.ask(32, iccid));

    uim_read_file_req request{};
    request.file = {0x6F07, 4, {0x3F, 0x00, 0x7F, 0xFF}};
    const auto imsi = uim.ask<uim_read_file_resp>(32, request);
    // The card holds the length 8, then the 15 digits of 001010123456789. The first digit shares a
    // byte with the nibble 9, giving 0x09; the others follow in swapped pairs, 23 as 0x32.
    EXPECT_EQ((Bytes{8, 0x09, 0x10, 0x10, 0x10, 0x32, 0x54, 0x76, 0x98}),
              Bytes(imsi.content, imsi.content + imsi.content_count));

    request.file.id = 0x6F08;
    const auto missing = uim.ask<uim_read_file_resp>(32, request);
    // A file that is not there is no refusal of the service: the response decodes as usual and the
    // card's status word tells of it.
    EXPECT_EQ(0x6A, missing.status.sw1);

    // Two cards, each with a state and a count of applications. The first is empty, 0 and 0; the
    // second has state 1 and two applications of three bytes each. Without the SIM both are empty.
    EXPECT_EQ(done({0x10, 11, 0, 2, 0, 0, 1, 2, 5, 1, 1, 2, 7, 2}), uim.ask(47));
    run("sim pin");
    EXPECT_EQ(kUimPinNotVerified, uim.ask<uim_card_status_resp>(47).cards[1].applications[1].pin1);
    run("sim out");
    EXPECT_EQ(done({0x10, 5, 0, 2, 0, 0, 0, 0}), uim.ask(47));
}

TEST_F(Services, TimeBases) {
    Client time(kTime);
    EXPECT_EQ(kDone, time.ask(0x20, {0x01, 12, 0, 1, 0, 0, 0, 0xE8, 3, 0, 0, 0, 0, 0, 0}));
    EXPECT_EQ(refused(kPcxErrorBadArgument),
              time.ask(0x20, {0x01, 12, 0, 13, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0}));
    EXPECT_EQ(kDone, time.ask(0x21, {0x01, 4, 0, 1, 0, 0, 0}));
    EXPECT_EQ(done({0x01, 1, 0, 18}), time.ask(0x25));
    // The script gives the raw elements of an indication: tag 0x01 with the four bytes of base 2,
    // then tag 0x02 with the eight bytes of offset 5.
    run("send time 0x28 010400020000000208000500000000000000");
    const auto changed = time.indication<time_base_ind>(0x28);
    EXPECT_EQ(2u, changed.base);
    EXPECT_EQ(5, changed.offset);
}

TEST_F(Services, AMessageArrivesAndIsKept) {
    Client wms(kWms);
    wms.ask(0x47, {0x10, 1, 0, 1});
    wms.ask(0x01, {0x10, 1, 0, 1, 0x11, 1, 0, 1, 0x12, 1, 0, 1});
    // By default one message is both stored and passed on, and the passed copy wants an
    // acknowledgement.
    run("sms 123 hello");
    const auto both = wms.indication<wms_event_report_ind>(1);
    EXPECT_EQ(std::uint32_t{kWmsNonVolatile}, both.stored.storage);
    EXPECT_EQ(0u, both.stored.index);
    EXPECT_EQ(1, both.passed.acknowledge);
    const Bytes passed(both.passed.data, both.passed.data + both.passed.data_count);
    EXPECT_EQ(0x04, passed.at(0)) << "begins with the TPDU";

    const auto read =
        wms.ask<wms_raw_read_resp>(0x22, wms_raw_read_req{{kWmsNonVolatile, 0}, {}, {}, {}, {}});
    // The stored form puts the service centre before the TPDU: seven bytes, type 0x91, then
    // swapped digits with 0xF as filler, which read 15550009999. The passed form lacks this
    // prefix.
    Bytes expected{7, 0x91, 0x51, 0x55, 0x00, 0x90, 0x99, 0xF9};
    expected.insert(expected.end(), passed.begin(), passed.end());
    EXPECT_EQ(expected, Bytes(read.message.data, read.message.data + read.message.data_count));
    EXPECT_EQ(kWmsNotRead, read.message.tag);
    EXPECT_EQ(refused(kPcxErrorNoSuchMessage), wms.ask(0x22, {0x01, 8, 0, 1, 0, 0, 0, 1, 0, 0, 0}));

    run("set sms stored\nsms 123 two");
    EXPECT_FALSE(wms.indication<wms_event_report_ind>(1).passed_present);
    run("set sms passed\nsms 123 three");
    const auto only_passed = wms.indication<wms_event_report_ind>(1);
    EXPECT_FALSE(only_passed.stored_present);
    EXPECT_EQ(0, only_passed.passed.acknowledge);
    // The acknowledgement below writes the transaction as four bytes of which only the lowest is
    // filled, so the number has to stay below 256.
    const auto transaction = static_cast<std::uint8_t>(only_passed.passed.transaction);
    EXPECT_EQ(kDone, wms.ask(0x37, {0x01, 6, 0, transaction, 0, 0, 0, 1, 1}));

    std::string fault;
    EXPECT_FALSE(modem::run_script("pdu " + std::string(512, '0'), &fault)) << "256 bytes";

    // A count of 2, then a four-byte index and a tag for each message. Only "hello" and "two" were
    // stored, at 0 and 1; "three" was merely passed on.
    EXPECT_EQ(done({0x01, 11, 0, 2, 0, 0, 0, 0, 1, 1, 0, 0, 0, 1}),
              wms.ask(0x31, {0x01, 4, 0, 1, 0, 0, 0}));
    // 20 places in all, of which 20 - 2 = 18 are free.
    EXPECT_EQ(done({0x01, 4, 0, 20, 0, 0, 0, 0x10, 4, 0, 18, 0, 0, 0}),
              wms.ask(0x36, {0x01, 4, 0, 1, 0, 0, 0}));
}

TEST_F(Services, AFullStoreIsTold) {
    Client wms(kWms);
    wms.ask(0x47, {0x10, 1, 0, 1});
    for (int i = 0; i < 20; ++i) run("sms 1 x");
    // Twenty messages just fill the store, which is not reported yet. The report comes when the
    // twenty-first finds no place.
    EXPECT_EQ(Bytes{}, wms.indication(0x3F));
    run("sms 1 x");
    EXPECT_EQ((Bytes{0x01, 4, 0, 1, 0, 0, 0, 0x10, 1, 0, 1}), wms.indication(0x3F));
    // Frees place 7, the only free one, so the message written next has to get the index 7.
    EXPECT_EQ(kDone, wms.ask(0x24, {0x01, 4, 0, 1, 0, 0, 0, 0x10, 4, 0, 7, 0, 0, 0}));
    EXPECT_EQ(done({0x01, 4, 0, 7, 0, 0, 0}),
              wms.ask(0x21, {0x01, 7, 0, 1, 0, 0, 0, 6, 1, 0, 0x10, 1, 0, 3}));
}

TEST_F(Services, RoutesAndCentreAddress) {
    Client wms(kWms);
    wms.ask(0x01, {0x10, 1, 0, 1});
    const auto routes = wms.ask<wms_get_routes_resp>(0x33);
    ASSERT_EQ(5u, routes.routes_count);
    // Changes the route found as `routes[4]` to the storage 0xFFFFFFFF. An ordinary message then
    // arrives without a stored part.
    EXPECT_EQ(kDone, wms.ask(0x32, {0x01, 8, 0, 1, 0, 4, 0xFF, 0xFF, 0xFF, 0xFF, 2}));
    run("sms 1 x");
    EXPECT_FALSE(wms.indication<wms_event_report_ind>(1).stored_present);

    EXPECT_EQ(kDone, wms.ask(0x35, {0x01, 3, 0, '1', '2', '3'}));
    // The address type 129 is answered as three characters of text, followed by the length 3 and
    // the digits.
    EXPECT_EQ(done({0x01, 7, 0, '1', '2', '9', 3, '1', '2', '3'}), wms.ask(0x34));
    EXPECT_EQ(refused(kPcxErrorBadArgument), wms.ask(0x35, {0x01, 1, 0, 'x'}));
}

TEST_F(Services, SendsWhileThereIsService) {
    Client wms(kWms);
    // Format 6, then 11 bytes of message: 0 for no centre address, the TPDU type 1, reference 0,
    // three digits of type 0x81 in 0x21 0xF3, which is 123, two zero bytes, and a text of length
    // 1.
    const Bytes message{0x01, 13, 0, 6, 11, 0, 1, 0, 3, 0x81, 0x21, 0xF3, 0, 0, 1, 'x'};
    EXPECT_EQ(done({0x01, 2, 0, 1, 0}), wms.ask(0x20, message));
    EXPECT_EQ(refused(kPcxErrorRefused), wms.ask(0x20, {0x01, 4, 0, 6, 2, 0, 1}));  // cut short
    run("net none");
    EXPECT_EQ(refused(kPcxErrorRefused), wms.ask(0x20, message));
}

TEST_F(Services, NvItems) {
    Client m2m(kM2m);
    // Item 0xC418, or 50200, has 0x0249 = 585 bytes. An unknown item is no error but has the size
    // 0.
    EXPECT_EQ((Bytes{0x01, 12, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0x49, 2, 0, 0}),
              m2m.ask(9, {0x01, 4, 0, 0x18, 0xC4, 0, 0}));
    EXPECT_EQ(0u, m2m.ask<m2m_nv_size_resp>(9, m2m_nv_size_req{12345}).answer.size);

    EXPECT_EQ((Bytes{0x01, 12, 0, 2, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0}),
              m2m.ask(8, {0x01, 11, 0, 2, 0, 7, 8, 1, 0x1B, 0x0B, 0, 0, 0, 0}));
    // Item 2843 is 0x0B1B. The read asks for 0x0400 bytes and gets the two that were written, with
    // their count in front.
    EXPECT_EQ((Bytes{0x01, 10, 0, 2, 0, 0, 0, 0, 0, 0, 0, 7, 8}),
              m2m.ask(7, {0x01, 11, 0, 0, 4, 0, 0, 1, 0x1B, 0x0B, 0, 0, 0, 0}));
}

TEST_F(Services, InternalCommands) {
    Client m2m(kM2m);
    // Joins result and line to one text: "0OK" is result 0 with the line "OK", and "1" a failure
    // with an empty line.
    const auto answer = [&](std::uint32_t code, const char* line) {
        m2m_command_req request{};
        request.command.code = code;
        modem::put_text(request.command.line, line);
        const auto response = m2m.ask<m2m_command_resp>(5, request);
        return std::to_string(response.answer.result) + response.answer.line;
    };
    EXPECT_EQ("0+WS46: 28", answer(21, "?"));
    EXPECT_EQ("0#WS46: 0", answer(22, "?"));
    EXPECT_EQ("0OK", answer(23, "1"));
    EXPECT_EQ("0", answer(1, "2,3,50,1f,2,0AFF"));
    // Reads three bytes from 0x1f where two were written, so the last is 00. Two bytes from 0xff
    // would end beyond 0x100 and fail below.
    EXPECT_EQ("00AFF00", answer(2, "2,3,50,1f,3"));
    EXPECT_EQ("1", answer(2, "2,3,51,1f,3")) << "another address";
    EXPECT_EQ("1", answer(2, "2,3,50,ff,2")) << "past the end";
    EXPECT_EQ("1", answer(3, "1"));
    run("answer 3 #ADC: 512");
    EXPECT_EQ("0#ADC: 512", answer(3, "1"));
}

TEST_F(Services, MishapsOfScripts) {
    Client dms(kDms);
    run("lose dms 33\nfail dms 34 52\nlate dms 37 3000");
    EXPECT_EQ(Bytes{}, dms.ask(33));
    // The second answer is whole: 11 bytes of result and 8 for the name, a header of 3 and the
    // five letters of "Brant".
    EXPECT_EQ(kDone.size() + 8, dms.ask(33).size()) << "only once";
    EXPECT_EQ(refused(52), dms.ask(34));
    // Waits 100 ms less than the delay. The late response cannot be mistaken for a later one,
    // since the client also matches the transaction number.
    EXPECT_EQ(Bytes{}, dms.ask(37, {}, 2900));
    EXPECT_EQ(refused(kPcxErrorNotSupported), dms.ask(35000));
    EXPECT_EQ(refused(kPcxErrorMalformed), dms.ask(46));
}

TEST(Restart, KeepsWhatWasSet) {
    const testing_flash::Folder flash;
    ASSERT_EQ(0, flash.start([] {
        modem::services_start();
        Client dms(kDms), nas(kNas), wms(kWms), m2m(kM2m);
        dms.ask(102, {0x10, 1, 0, 1, 0x11, 4, 0, 30, 0, 0, 0});
        nas.ask(51, {0x10, 2, 0, 0x04, 0});
        wms.ask(0x35, {0x01, 3, 0, '1', '2', '3'});
        // Has to arrive before route 4 is pointed at the SIM below, as the list after the restart
        // looks for it in the non-volatile storage.
        run("sms 123 hello");
        m2m.ask(8, {0x01, 11, 0, 2, 0, 7, 8, 1, 0x1B, 0x0B, 0, 0, 0, 0});
        wms.ask(0x32, {0x01, 8, 0, 1, 0, 4, 0, 0, 0, 0, 2});
        modem::set_at_setting("+CNMI mode", 2);
        modem::set_at_setting("X", 4);
    }));
    modem::services_start();
    Client dms(kDms), nas(kNas), wms(kWms), m2m(kM2m);
    EXPECT_EQ(1, dms.ask<dms_get_psm_config_resp>(96).enabled);
    EXPECT_EQ(30u, dms.ask<dms_get_psm_config_resp>(96).active_timer_s);
    EXPECT_EQ(4, nas.ask<nas_get_selection_resp>(52).mode);
    EXPECT_STREQ("123", wms.ask<wms_get_centre_resp>(0x34).centre.digits);
    EXPECT_EQ(std::uint32_t{kWmsSim}, wms.ask<wms_get_routes_resp>(0x33).routes[4].storage);
    EXPECT_EQ(2u, modem::at_setting("+CNMI mode"));
    EXPECT_EQ(4u, modem::at_setting("X"));
    EXPECT_EQ(1u, wms.ask<wms_list_messages_resp>(
                         0x31, wms_list_messages_req{kWmsNonVolatile, {}, {}, {}, {}})
                      .messages_count);
    EXPECT_EQ(7,
              m2m.ask<m2m_nv_read_resp>(7, m2m_nv_read_req{{2, 1, 2843, 0, 0}, {}}).piece.data[0]);
}

TEST(Restart, KeepsTheTimeUntilTheChipsClockBeginsAnew) {
    using namespace std::chrono;
    const testing_flash::Folder flash;
    // Starts the module with the chip's clock at `chip` seconds after 6 January 1980, sets the
    // time `set` further ahead unless that is 0, and returns how far the module's time is ahead of
    // the chip's. The folder is shared, so each call finds what the ones before it kept.
    const auto ahead_at = [&](seconds chip, milliseconds set = 0ms) {
        const sys_seconds begin = sys_days(1980y / January / 6);
        const sys_seconds virtual_start = sys_days(2024y / January / 1);
        // Negative, as 1980 lies before the virtual start, and so wrapped to 32 bits: for `chip` 0
        // it is -1388102400, written as 2906864896.
        const auto offset = static_cast<std::uint32_t>((begin + chip - virtual_start).count());
        std::ofstream(flash.path() + "/rtc")
            << "running 1\noffset " << offset << "\nstood 0\nadjust 0\narmed 0\nalarm 0\n";
        int ahead = 0;
        EXPECT_EQ(0, flash.start([&] {
            EXPECT_TRUE(set == 0ms || modem::set_module_time(begin + chip + set));
            std::ofstream(flash.path() + "/ahead")
                << duration_cast<seconds>(modem::module_time() - begin - chip).count();
        }));
        std::ifstream(flash.path() + "/ahead") >> ahead;
        return seconds(ahead);
    };
    EXPECT_EQ(1h, ahead_at(30s, 1h));
    EXPECT_EQ(1h, ahead_at(40s)) << "a restart in the clock's first minute";
    // The chip's clock is now behind the 30 s at which the time was set, so it has begun anew and
    // the hour is dropped. The next call shows that it stays dropped when the clock is later
    // again.
    EXPECT_EQ(0s, ahead_at(0s));
    EXPECT_EQ(0s, ahead_at(24h));

    EXPECT_EQ(1h, ahead_at(24h, 1h));
    // Cuts the kept file to 104 bytes. A file of this length must not keep the hour alive either
    // when the clock begins anew.
    std::filesystem::resize_file(flash.path() + "/modem/time_bases", 13 * 8);  // an older one
    EXPECT_EQ(0s, ahead_at(0s));
}

}  // namespace
