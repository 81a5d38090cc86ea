#include "platform/modem/node/service.h"

#include <gtest/gtest.h>

#include "platform/modem/idl/dms.h"
#include "platform/modem/idl/fs.h"
#include "platform/modem/node/caller.h"
#include "platform/modem/node/link.h"

namespace {

using modem::Bytes;
using modem::Mishap;
using All = std::vector<Bytes>;

constexpr ipc::Address kFirmwarePort{ipc::kFirmwareNode, 5};
constexpr std::uint64_t kTick = 192'000;

// Device management as the firmware knows it: mode, and a report of each change.
class Dms : public modem::Service {
  public:
    Dms() : Service(kDmsService) {
        on(1, [](modem::Client& client, const dms_event_report_req& in) {
            client.want(1, in.operating_mode != 0);
        });
        on(45, [this](dms_get_operating_mode_resp& out) { out.mode = mode_; });
        on(46, [this](const dms_set_operating_mode_req& in) {
            if (in.mode > kDmsPersistentLowPower) return kPcxErrorBadArgument;
            mode_ = in.mode;
            indicate(1, dms_event_report_ind{.operating_mode_present = 1, .operating_mode = mode_});
            return kPcxErrorNone;
        });
        up();
    }

    int gone = 0;

  private:
    void client_gone(modem::Client&) override { ++gone; }

    std::uint32_t mode_ = 0;
};

// ---- The firmware's end, byte by byte

void send(ipc::Address to, const Bytes& datagram) {
    Bytes frame(ipc::FrameHeader::kSize + datagram.size());
    ByteWriter out(frame);
    ipc::FrameHeader{kFirmwarePort, to}.write(out);
    out.bytes(datagram);
    modem::link_send(frame);
}

void tell(const ipc::Notice& notice) {
    Bytes bytes(ipc::Notice::kSize);
    ByteWriter out(bytes);
    notice.write(out);
    send({ipc::kModemNode, ipc::kControlPort}, bytes);
    hw::busy_wait(1);
}

// Where the last datagram or notice came from.
ipc::Address sender;

// The datagrams that have come to the firmware's port.
All received() {
    All all;
    for (auto frame = modem::link_peek(); !frame.empty(); frame = modem::link_peek()) {
        ByteReader in(frame);
        ipc::FrameHeader header;
        header.read(in);
        sender = header.source;
        if (header.target == kFirmwarePort) {
            const auto datagram = in.rest();
            all.emplace_back(datagram.begin(), datagram.end());
        } else {
            ipc::Notice notice;
            notice.read(in);
            sender = notice.address;
        }
        modem::link_drop();
    }
    return all;
}

All after(std::uint64_t counts) {
    hw::busy_wait(counts);
    return received();
}

class ModemService : public testing::Test {
  protected:
    ModemService() {
        tell({ipc::Event::kHello, {}, {}});
        received();
        server_ = sender;
    }

    Dms dms_;
    ipc::Address server_;
};

const Bytes kSetMode{0, 7, 0, 46, 0, 7, 0, 1, 4, 0, 1, 0, 0, 0};
const Bytes kModeIsSet{1, 7, 0, 46, 0, 11, 0, 2, 8, 0, 0, 0, 0, 0, 0, 0, 0, 0};
const Bytes kReportModes{0, 1, 0, 1, 0, 4, 0, 0x14, 1, 0, 1};
const Bytes kModeReport{2, 0, 0, 1, 0, 7, 0, 0x14, 4, 0, 1, 0, 0, 0};

TEST_F(ModemService, AnswersBeforeItReports) {
    send(server_, kSetMode);
    EXPECT_EQ(All{kModeIsSet}, after(10 * kTick)) << "nobody wants the report";

    send(server_, kReportModes);
    after(kTick);
    send(server_, kSetMode);
    EXPECT_EQ(All{kModeIsSet}, after(1));
    EXPECT_TRUE(after(kTick - 2).empty()) << "too early";
    EXPECT_EQ(All{kModeReport}, after(1));
}

TEST_F(ModemService, LosesTheOldestIndicationsOfAFlood) {
    send(server_, kReportModes);
    after(1);
    for (std::size_t i = 0; i < Dms::kMostWaiting + 10; ++i) {
        dms_.indicate_raw(1, Bytes{static_cast<std::uint8_t>(i)});
    }
    send(server_, kSetMode);
    All all;
    for (All next = after(kTick); !next.empty(); next = after(kTick)) all.push_back(next[0]);
    ASSERT_GE(all.size(), Dms::kMostWaiting);
    EXPECT_LE(all.size(), Dms::kMostWaiting + 1);
    EXPECT_EQ(11, all.front().back());
    EXPECT_EQ(kModeIsSet, all[all.size() - 2]);
    EXPECT_EQ(kModeReport, all.back());
}

TEST_F(ModemService, RefusesWhatItDoesNotKnow) {
    const auto refused = [](std::uint8_t message, std::uint8_t error) {
        return Bytes{1, 1, 0, message, 0, 11, 0, 2, 8, 0, 1, 0, 0, 0, error, 0, 0, 0};
    };
    const struct {
        Bytes request;
        Bytes answer;
    } kCases[] = {
        {{0, 1, 0, 200, 0, 0, 0}, refused(200, 94)},                     // not described
        {{0, 1, 0, 33, 0, 0, 0}, refused(33, 94)},                       // no handler
        {{0, 1, 0, 46, 0, 0, 0}, refused(46, 1)},                        // element missing
        {{0, 1, 0, 46, 0, 9, 0, 1, 4, 0, 1, 0, 0, 0}, refused(46, 1)},   // length too large
        {{0, 1, 0, 46, 0, 7, 0, 1, 4, 0, 9, 0, 0, 0}, refused(46, 48)},  // by its handler
        {{0, 1, 0}, {}},
        {{1, 1, 0, 46, 0, 0, 0}, {}},  // no request
    };
    for (const auto& c : kCases) {
        send(server_, c.request);
        const auto answers = after(kTick);
        EXPECT_EQ(c.answer, answers.empty() ? Bytes{} : answers[0]);
    }
}

TEST_F(ModemService, NextAnswerGoesWrongOnce) {
    const struct {
        Mishap mishap;
        Bytes at_once, later;
    } kCases[] = {
        {{Mishap::kLost}, {}, {}},
        {{Mishap::kLate, 500}, {}, kModeIsSet},
        {{Mishap::kRefused, 23}, {1, 7, 0, 46, 0, 11, 0, 2, 8, 0, 1, 0, 0, 0, 23, 0, 0, 0}, {}},
    };
    for (const auto& c : kCases) {
        dms_.next_answer(46, c.mishap);
        send(server_, kSetMode);
        const auto at_once = after(40 * kTick);
        EXPECT_EQ(c.at_once, at_once.empty() ? Bytes{} : at_once[0]);
        const auto later = after(11 * kTick);
        EXPECT_EQ(c.later, later.empty() ? Bytes{} : later[0]);
        send(server_, kSetMode);
        EXPECT_EQ(All{kModeIsSet}, after(kTick));
    }
}

TEST_F(ModemService, ForgetsItsClients) {
    send(server_, kReportModes);
    after(kTick);
    tell({ipc::Event::kPortClosed, {}, kFirmwarePort});
    EXPECT_EQ(1, dms_.gone);

    send(server_, kReportModes);
    after(kTick);
    dms_.down();
    EXPECT_EQ(2, dms_.gone);
    send(server_, kSetMode);
    EXPECT_TRUE(after(kTick).empty());
    dms_.up();
    send(server_, kSetMode);
    EXPECT_EQ(All{kModeIsSet}, after(10 * kTick)) << "the report must be asked for again";
}

TEST(ModemCaller, AsksTheFirmware) {
    modem::Caller files(kFsService);
    std::string seen;
    const auto ask = [&] {
        files.request<pcx_result_resp>(0x20, fs_command_req{.command = "ab"},
                                       [&](const pcx_result_resp* answer) {
                                           seen += answer == nullptr ? "lost " : "answered ";
                                       });
    };
    tell({ipc::Event::kHello, {}, {}});
    ask();
    EXPECT_EQ("lost ", seen) << "nobody serves it";

    tell({ipc::Event::kServerUp, {0xAC, 0}, kFirmwarePort});
    ask();
    EXPECT_EQ((All{Bytes{0, 1, 0, 0x20, 0, 5, 0, 1, 2, 0, 'a', 'b'}}), received());
    send(sender, {1, 1, 0, 0x20, 0, 11, 0, 2, 8, 0, 0, 0, 0, 0, 0, 0, 0, 0});
    hw::busy_wait(1);
    EXPECT_EQ("lost answered ", seen);

    ask();
    tell({ipc::Event::kServerDown, {0xAC, 0}, kFirmwarePort});
    EXPECT_EQ("lost answered lost ", seen);
}

}  // namespace
