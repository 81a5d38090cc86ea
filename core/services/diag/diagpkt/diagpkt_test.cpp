#include "core/services/diag/diagpkt/diagpkt.h"

#include <gtest/gtest.h>

#include <cstring>
#include <string>
#include <vector>

#include "core/kernel/testing.h"
#include "core/services/diag/diagbuf/testing.h"
#include "core/services/diag/diagpkt/dispatch.h"
#include "core/services/diag/heaps/diag_heaps.h"
#include "platform/testing/fatal.h"

namespace {

using testing_diagbuf::port;
using testing_diagbuf::sent_text;

// The body is the diagnostic task.
void run(std::function<void()> body) {
    testing_kernel::run([&] {
        testing_diagbuf::start();
        diag_heaps_init();
        body();
    });
}

std::string answer(const std::string& request) {
    diagpkt_process(request.data(), request.size());
    diagpkt_rsp_q_drain();
    const std::string frame = sent_text();
    return frame.size() < 4 ? frame : frame.substr(3, frame.size() - 4);
}

template <char kMark>
void* mark(const void*, std::uint16_t) {
    auto* response = static_cast<char*>(diagpkt_alloc(9, 2));
    response[1] = kMark;
    return response;
}

constexpr diagpkt_user_tbl_entry kRows[] = {{10, 12, mark<'a'>}, {12, 13, mark<'b'>}, {14, 14, {}}};
constexpr diagpkt_user_tbl_entry kLater[] = {{0, 0xFFFF, mark<'c'>}};
constexpr diagpkt_master_tbl kPrimary{.count = 3, .table = kRows};
constexpr diagpkt_master_tbl kPrimaryLater{.count = 1, .table = kLater};
constexpr diagpkt_master_tbl kSubsystem{.subsys_id = 7, .count = 3, .table = kRows};
constexpr diagpkt_master_tbl kSubsystem2{
    .cmd_code = kDiagSubsystem2, .subsys_id = 7, .count = 1, .table = kLater};
constexpr diagpkt_master_tbl kElsewhere{.subsys_id = 8, .count = 3, .proc_id = 5, .table = kRows};

TEST(Diagpkt, TheFirstMatchingRowAnswers) {
    run([] {
        diagpkt_master_tbl other{.subsys_id = 9, .count = 1, .proc_id = 255, .table = kLater};
        diagpkt_tbl_reg_dflt(&other);
        for (const auto* table :
             {&kPrimary, &kSubsystem, &kSubsystem2, &kElsewhere, (const diagpkt_master_tbl*){}}) {
            diagpkt_tbl_reg(table);
        }
        const std::string forty(40, '\x01');
        const struct {
            std::string request, response;
        } cases[] = {
            {"\x0A",
             "\x09"
             "a"},
            {"\x0C",
             "\x09"
             "a"},
            {"\x0D",
             "\x09"
             "b"},
            {"\x0E", "\x13\x0E"},
            {"\x0F", "\x13\x0F"},
            {forty, '\x13' + forty.substr(0, 16)},
            {"", ""},
            {{"\x4B\x07\x0D\0", 4},
             "\x09"
             "b"},
            {{"\x80\x07\x0D\0", 4},
             "\x09"
             "c"},
            {{"\x4B\x07\x0D\1", 4}, {"\x13\x4B\x07\x0D\1", 5}},
            {{"\x4B\x08\x0D\0", 4}, {"\x13\x4B\x08\x0D\0", 5}},
            {{"\x4B\x09\x0D\0", 4},
             "\x09"
             "c"},
            {"\x4B\x07\x0D", "\x15\x4B\x07\x0D"},
            {"\x80", "\x15\x80"},
        };
        for (const auto& [request, response] : cases) EXPECT_EQ(answer(request), response);

        diagpkt_tbl_reg(&kPrimaryLater);
        EXPECT_EQ(answer("\x0D"),
                  "\x09"
                  "b");
        EXPECT_EQ(answer("\x0F"),
                  "\x09"
                  "c");
    });
}

TEST(Diagpkt, Holds128Tables) {
    run([] {
        for (int i = 0; i < 128; ++i) diagpkt_tbl_reg(&kSubsystem);
        diagpkt_tbl_reg(&kPrimary);
        EXPECT_EQ(answer("\x0A"), "\x13\x0A");
    });
}

TEST(Diagpkt, ALockDropsRequestsWithoutAnAnswer) {
    run([] {
        diagpkt_tbl_reg(&kPrimary);
        diagpkt_set_filter([](const void* request, std::size_t) {
            return *static_cast<const char*>(request) == 10;
        });
        EXPECT_EQ(answer("\x0A"),
                  "\x09"
                  "a");
        EXPECT_EQ(answer("\x0B"), "");
        EXPECT_EQ(answer("\x0F"), "");
    });
}

TEST(Diagpkt, ResponsesOfOtherThreadsAndLengths) {
    run([] {
        diagpkt_commit(diagpkt_alloc(1, 0));
        auto* response = static_cast<char*>(diagpkt_subsys_alloc(7, 0x102, 8));
        diagpkt_shorten(response, 5);
        EXPECT_EQ(diagpkt_subsys_get_id(response), 7);
        EXPECT_EQ(diagpkt_subsys_get_cmd_code(response), 0x102);
        testing_kernel::spawn("other", 20, [=] { diagpkt_commit(response); });
        EXPECT_TRUE(diagpkt_rsp_q_drain());
        EXPECT_EQ(sent_text(), std::string("\x7E\x05\0\x4B\x07\x02\x01\0\x7E", 9));
        EXPECT_EQ(diagpkt_alloc(1, 8163), nullptr);
        void* longest = diagpkt_alloc(1, 8162);
        EXPECT_NE(longest, nullptr);
        diagpkt_free(longest);
    });
}

TEST(Diagpkt, ACompletionGetsTheResponseInsteadOfTheHost) {
    run([] {
        static std::string got;
        diagpkt_tbl_reg(&kPrimary);
        const auto completion = [](const void* response, std::size_t length,
                                   std::uint32_t parameter) {
            got += std::to_string(parameter) +
                   (response == nullptr
                        ? "-"
                        : std::string(static_cast<const char*>(response) + 1, length - 1));
        };
        diagpkt_process("\x0A", 1, completion, 1);
        diagpkt_process("\x0E", 1, completion, 2);
        diagpkt_set_filter([](const void*, std::size_t) { return false; });
        diagpkt_process("\x0A", 1, completion, 3);
        diagpkt_rsp_q_drain();
        EXPECT_EQ(got, "3-1a2\x0E");
        EXPECT_EQ(sent_text(), "");
    });
}

// The host asks on and reads nothing: the task waits for it, but not for one that has gone.
TEST(Diagpkt, WithoutMemoryTheTaskWaitsForTheHost) {
    run([] {
        diagpkt_tbl_reg(&kPrimary);
        port.room = 0;
        std::size_t answers = 0;
        while (void* response = diag_rsp_malloc(1000)) {
            diag_rsp_free(response);
            diagpkt_commit(diagpkt_alloc(1, 1000));
            ++answers;
        }
        port.is_connected = false;
        EXPECT_EQ(diagpkt_alloc(1, 1000), nullptr);
        port.is_connected = true;
        port.room = 1000;
        EXPECT_NE(diagpkt_alloc(1, 1000), nullptr);
        EXPECT_EQ(port.sent.size(), answers * 1004);
    });
}

TEST(Diagpkt, AfterItsAnswerTheFramingChanges) {
    run([] {
        diagbuf_set_framing(diagbuf_framing::kHdlc);
        diagpkt_commit(diagpkt_subsys_alloc(18, 536, 4));
        diagpkt_commit(diagpkt_alloc(1, 1));
        diagpkt_rsp_q_drain();
        EXPECT_EQ(sent_text(), std::string("\x4B\x12\x18\x02\x12\x62\x7E"
                                           "\x7E\x01\x01\0\x01\x7E",
                                           13));
    });
}

TEST(Diagpkt, AnOverrunIsFatal) {
    EXPECT_FATAL(run([] {
                     auto* response = static_cast<char*>(diagpkt_alloc(1, 4));
                     response[4] = 0;
                     diagpkt_commit(response);
                 }),
                 "diag:");
}

}  // namespace
