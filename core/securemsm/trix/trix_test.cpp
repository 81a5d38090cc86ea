/*
 * Drives trix calls from the caller's side against a simulated secure world and a small probe
 * application, and checks what comes back. A call packs its operation, argument counts and buffers
 * into one message, which passes the monitor on its way to the probe. Some tests script the
 * monitor to read or change that message; others watch the probe's own object count, the driver's
 * table of entries, the heap or the memory pool. A monitor script or capture must be reset before
 * the locals it refers to go.
 */
#include "core/securemsm/trix/trix.h"

#include <gtest/gtest.h>

#include <numeric>

#include "core/memory/heap.h"
#include "core/securemsm/listeners/testing.h"
#include "core/securemsm/log/log.h"
#include "core/securemsm/objects/testing.h"
#include "core/securemsm/trix/internal.h"
#include "core/services/msg/testing.h"
#include "core/services/timer/testing.h"
#include "core/storage/efs/testing.h"
#include "platform/hw/clock.h"
#include "platform/log/log.h"
#include "platform/secure/monitor/testing.h"

namespace {

using Bytes = std::vector<std::uint8_t>;
using testing_objects::entries;
using testing_secure::Probe;

constexpr char kProbe[] = "/firmware/image/probe.mbn";

// An ASSERT that fails inside the body leaves only that lambda, so clean-up written after this
// call still runs.
void run(const std::function<void()>& body) { testing_secure::run({"probe.mbn"}, body); }

// A view of the message in place, not a copy: args[0] is its address and args[1] its length, so
// writing through the view changes what the probe gets.
std::span<std::uint8_t> message_of(const secure::Call& call) {
    return {reinterpret_cast<std::uint8_t*>(call.args[0]), call.args[1]};
}

TEST(Trix, BuffersAndResultsComeBack) {
    run([] {
        const Probe probe;
        Bytes sent(5000), received(6000);
        std::iota(sent.begin(), sent.end(), 0);
        trix_arg args[] = {trix_in(sent.data(), 5000), trix_out(received.data(), 6000)};
        // The counts are four hex digits, lowest first: buffers in, buffers out, objects in,
        // objects out. 0x11 is thus one buffer each way, and the arguments must stand in that same
        // order.
        ASSERT_EQ(probe.invoke(probe::kEcho, args, 0x11), 0);
        // The call replaces the size of an output buffer with the length written: 6000 are offered
        // and 5000 come back.
        received.resize(args[1].b.size);
        EXPECT_EQ(received, sent);
        EXPECT_EQ(probe.invoke_with(probe::kAnswer, -33), -33);
        EXPECT_EQ(probe.invoke(0x8001), -98);
        EXPECT_EQ(testing_clock_vote::clocks_enabled(), 0);
    });
}

TEST(Trix, AnInvocationIsOneBufferUnderAClockVote) {
    run([] {
        const Probe probe;
        Bytes sent;
        secure::script_monitor([&](const secure::Call& call) {
            EXPECT_EQ(call.id, 0x32000600u);
            EXPECT_EQ(call.arginfo, 0x224u);
            EXPECT_EQ(call.args[3], 4096u);
            EXPECT_EQ(testing_clock_vote::clocks_enabled(), 3);
            // The first four bytes are left out, so index 44 in `sent` is position 48 in the
            // message.
            sent.assign(message_of(call).begin() + 4, message_of(call).end());
            return secure::Scripted{0};
        });
        char out[9];
        trix_arg args[] = {trix_in("abc", 3), trix_out(out, 9), {}, {}};
        EXPECT_EQ(probe.invoke(7, args, 0x1111), -92) << "success, but no object";
        // Positions count from the start of the message. The table ends at 12 + 4 * 8 = 44, so the
        // first buffer starts at the next multiple of 8, 48; its 3 bytes end at 51, so the second
        // starts at 56.
        Bytes expected{7,  0, 0, 0, 0x11, 0x11, 0,  0,  // operation and counts
                       48, 0, 0, 0, 3,    0,    0,  0,  // buffer in
                       56, 0, 0, 0, 9,    0,    0,  0,  // buffer out
                       1,  0, 0, 0, 0,    0,    0,  0,  // the null object
                       0,  0, 0, 0, 0,    0,    0,  0,  // object out
                       0,  0, 0, 0, 'a',  'b',  'c'};
        expected.resize(124);
        EXPECT_EQ(sent, expected);
        // The script refers to `sent` and must not outlive it.
        secure::script_monitor(nullptr);
    });
}

TEST(Trix, TheWorldChecksTheTableThatItGets) {
    run([] {
        const Probe probe;
        const struct {
            std::size_t at;
            std::uint32_t word;
            // By the layout above, 8 holds the counts, 12 the first entry's position and 16 its
            // size. Position 65 is no multiple of 8, 4 lies within the header, and a size of ~0u
            // reaches past any message.
            int result;
        } cases[] = {{0, 999, -92}, {8, 0xFFFF, 2}, {12, 65, 2}, {12, 4, 2}, {16, ~0u, 2}};
        for (const auto& c : cases) {
            secure::script_monitor([&](const secure::Call& call) {
                ByteWriter(message_of(call).subspan(c.at)).le32(c.word);
                return std::nullopt;
            });
            EXPECT_EQ(probe.invoke_with(probe::kAnswer, 0), c.result) << c.at;
        }
        secure::script_monitor(nullptr);
    });
}

TEST(Trix, ObjectsTravelBothWaysAndGoWithTheirLastReference) {
    run([] {
        const Probe probe;
        const int before = entries();
        trix_arg arg{};
        ASSERT_EQ(probe.invoke(probe::kCopy, &arg, 0x1000), 0);
        trix_object held{};
        trix_object_assign(held, arg.o);
        trix_release(arg.o);
        // `held` has its own reference, so releasing `arg.o` leaves the copy alive: it and the
        // probe's first object make 2.
        EXPECT_EQ(probe.invoke(probe::kCount), 2);

        const trix_object local{[](auto...) { return 0; }, nullptr};
        const std::pair<trix_object, int> cases[] = {
            {held, 0}, {{}, 1}, {probe.opener.get(), 2}, {local, -92}};
        for (const auto& [object, result] : cases) {
            // A plain assignment takes no reference, so nothing is released after the call.
            arg.o = object;
            EXPECT_EQ(probe.invoke(probe::kIsOwn, &arg, 0x100), result);
        }
        trix_release(held);
        EXPECT_EQ(probe.invoke(probe::kCount), 1);
        EXPECT_EQ(entries(), before);
    });
}

TEST(Trix, WhatDoesNotFitIsRefusedAndLeavesNoObjectBehind) {
    run([] {
        const Probe probe;
        char text[] = "old";
        trix_arg args[16] = {trix_out(text, 3)};
        EXPECT_EQ(probe.invoke(probe::kOverflow, args, 0x1010), 47);
        EXPECT_STREQ(text, "old");
        // The call failed after an object was made for it; a count of 1 shows that this object
        // went again.
        EXPECT_EQ(probe.invoke(probe::kCount), 1);

        // With one argument the data starts at 24, since 12 + 8 = 20 is rounded up. 0xFFFFFFE9 is
        // 2^32 - 23, so the total is 2^32 + 1 and would wrap to 1 in 32 bits.
        for (const trix_arg wrong : {trix_in(nullptr, 1), trix_in(text, 0xFFFFFFE9)}) {
            args[0] = wrong;
            EXPECT_EQ(probe.invoke(probe::kNothing, args, 0x01), 47);
        }
        std::ranges::fill(args, trix_arg{});
        // 0x10E is 14 buffers and one object, which puts the object at position 14, the last that
        // is accepted.
        EXPECT_EQ(probe.invoke(probe::kNothing, args, 0x10E), 0);
        EXPECT_EQ(probe.invoke(probe::kNothing, args, 0x10F), 47) << "an object at position 15";

        // Each Ref takes over the reference it is given, so the copies pile up until a call fails,
        // and `clear` releases them all.
        std::vector<trix::Ref> copies;
        while (probe.invoke(probe::kCopy, args, 0x1000) == 0) copies.emplace_back(args[0].o);
        EXPECT_EQ(entries(), 64);
        EXPECT_EQ(probe.invoke(probe::kCopy, args, 0x1000), 43);
        copies.clear();
        EXPECT_EQ(probe.invoke(probe::kCount), 1);
    });
}

TEST(Trix, CredentialsAreAMapOfUidAndTime) {
    run([] {
        Bytes map(32, 0xEE);
        std::uint32_t length;
        ASSERT_EQ(smcInvokeCred_GetCredentials(20493, map.data(), 32, &length), 0);
        map.resize(length);
        EXPECT_EQ(map,
                  (Bytes{0xA2, 1, 0x19, 0x50, 0x0D, 6, 0x1B, 0, 0, 0, 0x49, 0x90, 0xF8, 0x3C, 0}));
        // The map takes 15 bytes, so 14 are one too few. The 14 come back zeroed, and the 15th was
        // 0 already, hence the comparison with 15 zeros.
        EXPECT_EQ(smcInvokeCred_GetCredentials(20493, map.data(), 14, &length), 10);
        EXPECT_EQ(map, Bytes(15));

        const Probe probe;
        trix_arg out = trix_out(map.data(), map.size());
        ASSERT_EQ(probe.invoke(probe::kWhoAsks, &out, 0x10), 0);
        map.resize(out.b.size);
        EXPECT_EQ(map, (Bytes{0xA1, 0, 0x44, 0, 0, 0, 0}));
    });
}

TEST(Trix, SecureTimeIsTheFirmwaresAndLogLinesReachDiagnostics) {
    run([] {
        const Probe probe;
        testing_kernel::sleep_ms(60'000);
        std::uint32_t ms = 0;
        trix_arg arg = trix_out(&ms, sizeof ms);
        ASSERT_EQ(probe.invoke(probe::kUptime, &arg, 0x10), 0);
        // Dividing by 19'200 turns clock ticks into milliseconds; the two readings are taken
        // apart, so they may differ by one.
        EXPECT_NEAR(ms, hw::clock_now() / 19'200, 1);

        const std::string text(250, 'x');
        arg = trix_in(text.data(), text.size());
        // Logged before the log driver starts, so the text has to wait in the log until the driver
        // picks it up.
        ASSERT_EQ(probe.invoke(probe::kLog, &arg, 0x01), 0);
        std::string messages;
        testing_msg::capture(&messages);
        testing_timer::start();
        ASSERT_EQ(trix_log_driver_init(), 0);
        testing_kernel::sleep_ms(200);
        testing_msg::capture(nullptr);
        // Lines are cut after 99 characters, so 250 arrive as 99 + 99 + 52. The newline in front
        // of the expected text makes sure that the first piece starts a line.
        const std::string full = text.substr(0, 99) + '\n';
        EXPECT_NE(messages.find('\n' + full + full + text.substr(0, 52) + '\n'), messages.npos);
    });
}

TEST(Trix, AnApplicationStaysWhileOneOfItsObjectsIsHeld) {
    run([] {
        const int before = entries();
        trix_object controller;
        trix::Ref application(ta_get_app_object(kProbe, &controller));
        ASSERT_TRUE(application);
        // Without the controller, `application` is what keeps it loaded.
        trix_release(controller);
        EXPECT_EQ(application.invoke(probe::kCount, nullptr, 0), 1);
        EXPECT_TRUE(trix_is_null(ta_load_from_file(kProbe))) << "it is loaded already";

        application = {};
        EXPECT_EQ(entries(), before);
        EXPECT_TRUE(
            trix_is_null(client_env_open(trix::Ref(client_env_get()).get(), probe::kService)));
        EXPECT_EQ(Probe().invoke(probe::kCount), 1);
    });
}

TEST(Trix, AFatalErrorEndsOnlyThatApplication) {
    run([] {
        {
            // The block ends this probe before the next one is made, because an image that is
            // still loaded cannot be loaded again.
            const Probe probe;
            EXPECT_EQ(probe.invoke(probe::kFail), -1);
            EXPECT_EQ(probe.invoke(probe::kNothing), -1);
        }
        EXPECT_EQ(Probe().invoke(probe::kNothing), 0);
    });
}

TEST(Trix, OnlyATrustedImageIsLoaded) {
    std::string log;
    log_capture(&log);
    run([] {
        const int before = entries();
        std::string image = testing_efs::content(kProbe);
        // One flipped bit must be enough for a refusal. The last path is a real image, but that of
        // the library, not of an application.
        image.back() ^= 1;
        efs_put(kProbe, image.data(), image.size(), kEfsCreate, 0644);
        efs_put("/empty", "", 0, kEfsCreate, 0644);
        for (const char* path : {kProbe, "/empty", "/missing", "/firmware/image/tabase.mbn"}) {
            EXPECT_TRUE(trix_is_null(ta_load_from_file(path))) << path;
        }
        EXPECT_EQ(entries(), before);
    });
    log_capture(nullptr);
    EXPECT_NE(log.find("Failed to load Key Master TA.  Another client may have opened it.\n"),
              log.npos);
}

TEST(Trix, WithoutTheLibraryNoApplicationLinks) {
    const testing_flash::Folder folder;
    testing_clock_vote::run([] {
        // Only the probe's image is put in place, so tabase.mbn cannot be read. Initialization
        // succeeds all the same, and the failure shows when an application is loaded.
        secure::renew_image("probe.mbn");
        EXPECT_EQ(vaultcom_init(), 0);
        EXPECT_TRUE(trix_is_null(ta_load_from_file(kProbe)));
    });
}

TEST(Trix, AThousandInvocationsLeaveHeapAndPoolAsTheyWere) {
    run([] {
        const Probe probe;
        // Measured once the probe is loaded, so that its own memory is not taken for a leak.
        const std::uint32_t heap = heap::record().used;
        const std::uint32_t pool = kron_mem_pool_free(DEFAULT_PHYSPOOL);
        for (int i = 0; i < 1000; ++i) ASSERT_EQ(probe.invoke_with(probe::kAnswer, i), i);
        EXPECT_EQ(heap::record().used, heap);
        EXPECT_EQ(kron_mem_pool_free(DEFAULT_PHYSPOOL), pool);
    });
}

}  // namespace
