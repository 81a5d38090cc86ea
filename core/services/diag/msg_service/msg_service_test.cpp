#include "core/services/diag/msg_service/msg_service.h"

#include <gtest/gtest.h>

#include <string>

#include "core/kernel/testing.h"
#include "core/services/diag/diagbuf/testing.h"
#include "core/services/diag/diagpkt/dispatch.h"
#include "core/services/diag/heaps/diag_heaps.h"
#include "core/services/msg/msg.h"
#include "platform/bytes/bytes.h"

namespace {

using testing_diagbuf::hex;
using testing_diagbuf::sent_text;

// The body is the diagnostic task.
void run(std::function<void()> body) {
    testing_kernel::run([&] {
        testing_diagbuf::start();
        diag_heaps_init();
        msg_init();
        body();
    });
}

std::string answer(void* (*handler)(const void*, std::uint16_t), std::string request) {
    diagpkt_commit(handler(request.data(), static_cast<std::uint16_t>(request.size())));
    diagpkt_rsp_q_drain();
    const std::string frame = sent_text();
    return frame.size() < 4 ? frame : frame.substr(3, frame.size() - 4);
}

template <std::size_t kSize>
std::string text(const char (&literal)[kSize]) {
    return {literal, kSize - 1};
}

void allow(std::uint16_t id, std::uint32_t mask) {
    char request[12];
    ByteWriter out(request, sizeof request);
    out.u8(125);
    out.u8(4);
    out.le16(id);
    out.le16(id);
    out.le16(0);
    out.le32(mask);
    answer(msg_config_command, {request, sizeof request});
}

std::string drained() {
    diagbuf_drain(0);
    return sent_text();
}

constexpr msg_const_rec kSite{0x102, 65, kMsgError, "a %d b %d", "x.c"};
constexpr msg_hash_rec kHashSite{0x102, 65, kMsgError, {.hash = 0x11223345}};
alignas(4) constexpr char kText[] = "x.c:n:%d";
constexpr msg_hash_rec kTextSite{0x102, 65, kMsgError, {.address = kText}};

TEST(MsgService, MessagesInTheHostsForm) {
    run([] {
        allow(65, kMsgError);
        const std::uint32_t parameter = 0xA1A2A3A4;
        const std::uint64_t time = 0x0807060504030201;

        msg_send_2(&kSite, 1, 2);
        msg_hash_send_1(&kHashSite, 7);
        msg_hash_send_1(&kTextSite, 7);
        msg_send_1_ext(&kSite, 1, 1, &parameter);
        msg_send_1_ext(&kSite, 1, 1, nullptr);
        msg_send_ts(&kSite, time);
        msg_sprintf(&kSite, 10, -20);
        EXPECT_EQ(drained(),
                  text("\x7E\x2A\0"
                       "\x79\0\2\0\0\0\0\0\0\0\0\0\2\1\x41\0\x08\0\0\0\1\0\0\0\2\0\0\0"
                       "a %d b %d\0x.c\0\x7E") +
                      text("\x7E\x1C\0"
                           "\x92\0\1\0\0\0\0\0\0\0\0\0\2\1\x41\0\x08\0\0\0\x45\x33\x22\x11\7\0\0\0"
                           "\x7E") +
                      text("\x7E\x21\0"
                           "\x79\0\1\0\0\0\0\0\0\0\0\0\2\1\x41\0\x08\0\0\0\7\0\0\0"
                           "n:%d\0x.c\0\x7E") +
                      text("\x7E\x2E\0"
                           "\x98\1\1\0\xA4\xA3\xA2\xA1"
                           "\x79\0\1\0\0\0\0\0\0\0\0\0\2\1\x41\0\x08\0\0\0\1\0\0\0"
                           "a %d b %d\0x.c\0\x7E") +
                      text("\x7E\x22\0"
                           "\x79\0\0\0\1\2\3\4\5\6\7\x08\2\1\x41\0\x08\0\0\0"
                           "a %d b %d\0x.c\0\x7E") +
                      text("\x7E\x23\0"
                           "\x79\0\0\0\0\0\0\0\0\0\0\0\2\1\x41\0\x08\0\0\0"
                           "a 10 b -20\0x.c\0\x7E"));
    });
}

TEST(MsgService, LimitsOfTextsAndArguments) {
    run([] {
        allow(65, kMsgError);
        const std::string long_text(600, 'f');
        const msg_const_rec long_site{1, 65, kMsgError, long_text.c_str(), "x.c"};
        msg_send(&long_site);
        EXPECT_EQ(drained().size(), 4u + 20 + 513 + 4);
        msg_sprintf(&long_site);
        EXPECT_EQ(drained().size(), 4u + 20 + 513 + 4);

        msg_send_var(&kSite, 12, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12);
        EXPECT_EQ(drained().substr(3 + 2, 1), "\x09");

        // A text made here has the same limit, and its file follows whole.
        const msg_const_rec print{1, 65, kMsgError, "%s", "x.c"};
        msg_sprintf(&print, long_text.c_str());
        const std::string cut = drained();
        EXPECT_EQ(cut.size(), 4u + 20 + 513 + 4);
        EXPECT_EQ(cut.substr(cut.size() - 7), text("f\0x.c\0\x7E"));
    });
}

TEST(MsgService, OnlyWantedMessagesReachTheRingAndAllTheTrace) {
    run([] {
        static std::string traced;
        msg::outlets.trace = [](const void* site, const std::uint32_t*, std::uint32_t,
                                const std::uint64_t*, std::uint32_t kind) {
            traced += std::to_string(static_cast<const msg_hash_rec*>(site)->ss_id) + ' ' +
                      std::to_string(kind) + ' ';
        };
        constexpr msg_const_rec low{1, 65, kMsgLow, "", ""};
        constexpr msg_const_rec other{1, 66, kMsgError, "", ""};
        constexpr msg_const_rec unknown{1, 400, kMsgError, "", ""};
        msg_send(&kSite);
        allow(65, kMsgError);
        for (const auto* site : {&low, &other, &unknown}) msg_send(site);
        EXPECT_EQ(drained(), "");
        msg_hash_send(&kHashSite);
        msg_trace_only_3(&kSite, 1, 2, 3);
        EXPECT_EQ(traced, "65 0 65 0 66 0 400 0 65 1 65 0 ");
        EXPECT_NE(drained(), "");
    });
}

TEST(MsgService, LostMessagesAreCounted) {
    run([] {
        allow(65, kMsgError);
        while (diagbuf_counts().msg_failures < 300) msg_send(&kSite);
        drained();
        msg_send(&kSite);
        EXPECT_EQ(drained()[3 + 3], '\xFF');
        msg_send(&kSite);
        EXPECT_EQ(drained()[3 + 3], '\0');
    });
}

TEST(MsgService, MaskCommands) {
    run([] {
        const struct {
            std::string request;
            std::string response;
        } cases[] = {
            // Set, with an id behind the range that it may still take in.
            {text("\x7D\4\x81\0\x82\0\0\0\1\0\0\0\2\0\0\0"),
             text("\x7D\4\x81\0\x82\0\1\0\1\0\0\0\2\0\0\0")},
            {text("\x7D\3\x80\0\x83\0"),
             text("\x7D\3\x80\0\x83\0\0\0\0\0\0\0\1\0\0\0\2\0\0\0\0\0\0\0")},
            {text("\x7D\2\x81\0\x81\0"), text("\x7D\2\x81\0\x81\0\1\0\x1F\0\0\0")},
            // An id that no range can hold.
            {text("\x7D\4\xC8\0\xC8\0\0\0\1\0\0\0"), text("\x7D\4\xC8\0\xC8\0\0\0\1\0\0\0")},
            {text("\x7D\4\xFF\xFF\xFF\xFF\0\0\1\0\0\0"),
             text("\x7D\4\xFF\xFF\xFF\xFF\0\0\1\0\0\0")},
            {text("\x7D\5\0\0\x04\0\0\0"), text("\x7D\5\1\0\x04\0\0\0")},
            {text("\x7D\3\x81\0\x81\0"), text("\x7D\3\x81\0\x81\0\1\0\x04\0\0\0")},
            // More ids than masks; a reply that would not fit; no sense.
            {text("\x7D\4\0\0\3\0\0\0\1\0\0\0"), text("\x15\x7D\4\0\0\3\0\0\0\1\0\0\0")},
            {text("\x7D\3\0\0\xFF\xFF"), text("\x14\x7D\3\0\0\xFF\xFF")},
            {text("\x7D\3\2\0\1\0"), text("\x14\x7D\3\2\0\1\0")},
            {text("\x7D\3\2"), text("\x15\x7D\3\2")},
            {text("\x7D\6"), text("\x14\x7D\6")},
            {text("\x7D"), text("\x14\x7D")},
        };
        for (const auto& [request, response] : cases) {
            EXPECT_EQ(hex(answer(msg_config_command, request)), hex(response));
        }
        EXPECT_EQ(answer(msg_config_command, text("\x7D\2\5\0\xC8\0"))[6], '\0');

        // What could not be confirmed is not set either.
        const std::string many = text("\x7D\4\0\0\xFF\x0F\0\0") + std::string(16384, '\1');
        EXPECT_EQ(answer(msg_config_command, many)[0], '\x14');
        EXPECT_EQ(answer(msg_config_command, text("\x7D\3\x81\0\x81\0")),
                  text("\x7D\3\x81\0\x81\0\1\0\x04\0\0\0"));
    });
}

TEST(MsgService, MaskCommandsOfAStream) {
    run([] {
        const struct {
            std::string request;
            std::string response;
        } cases[] = {
            {text("\x4B\x12\x61\0\1\4\1\0\2\0\3\0\5\0\0\0\6\0\0\0"),
             text("\x4B\x12\x61\0\1\4\1\1\2\0\3\0\5\0\0\0\6\0\0\0")},
            {text("\x4B\x12\x61\0\2\3\1\0\2\0\3\0"),
             text("\x4B\x12\x61\0\2\3\1\0\2\0\1\0\5\0\0\0\6\0\0\0")},
            {text("\x4B\x12\x61\0\1\5\1\0\0\0\0\0\7\0\0\0"),
             text("\x4B\x12\x61\0\1\5\1\1\0\0\0\0\7\0\0\0")},
            {text("\x4B\x12\x61\0\1\3\2\0\2\0\3\0"), text("\x14\x4B\x12\x61\0\1\3\2\0\2\0\3\0")},
            {text("\x4B\x12\x61\0\1"), text("\x15\x4B\x12\x61\0\1")},
        };
        for (const auto& [request, response] : cases) {
            EXPECT_EQ(hex(answer(msg_stream_config_command, request)), hex(response));
        }
        EXPECT_EQ(hex(answer(msg_built_masks_command, text("\x4B\x12\x08\2\1\0\2\0\1"))),
                  "4B 12 08 02 01 00 02 00 01 01 00 00 1F 00 00 00 1F 00 00 00");
        EXPECT_EQ(answer(msg_ranges_command, text("\x4B\x12\x0A\2")).substr(0, 12),
                  text("\x4B\x12\x0A\2\x19\0\0\0\0\0\x82\0").replace(10, 1, "\x81"));
    });
}

}  // namespace
