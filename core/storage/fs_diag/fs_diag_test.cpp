#include "core/storage/fs_diag/fs_diag.h"

#include <gtest/gtest.h>

#include <array>

#include "core/services/diag/task/diag.h"
#include "core/services/diag/task/testing.h"
#include "core/storage/efs/efs.h"
#include "core/storage/efs/protected_paths.h"
#include "platform/flash/testing.h"
#include "platform/testing/mutate/mutate.h"

namespace {

using testing_flash::Folder;
using namespace std::string_literals;

// Request and answer as they are on the wire, behind the header.
std::string ask(std::uint16_t code, const std::string& request) {
    for (const fs_diag_row& row : kFsDiagRows) {
        if (row.code != code) continue;
        std::array<std::uint8_t, kFsDiagLongestAnswer> answer;
        const auto* data = reinterpret_cast<const std::uint8_t*>(request.data());
        const std::size_t size = row.handler(fs_diag_request(data, request.size()), answer);
        return {reinterpret_cast<const char*>(answer.data()), size};
    }
    return "(no such row)";
}

const std::string kDone = "\0\0\0\0"s;
const std::string kRefused = "\xF5\x03\0\0"s;
const std::string kBadArgument = "\5\0\0\0"s;
const std::string kBadDescriptor = "\xF1\x03\0\0"s;

TEST(FsDiag, FilesGoThroughTheTool) {
    const Folder folder;
    EXPECT_EQ(ask(5, "/d\0"s), kDone);
    EXPECT_EQ(ask(5, "/d"), "\xEE\x03\0\0"s);
    EXPECT_EQ(ask(0, "\x42\0\0\0\xFF\1\0\0/d/f\0"s), kDone + "\1\0\0\0"s);
    EXPECT_EQ(ask(3, "\1\0\0\0\0\0\0\0text"s), kDone + "\4\0\0\0"s);
    EXPECT_EQ(ask(2, "\1\0\0\0\1\0\0\0\0\4\0\0"s), kDone + "ext");
    EXPECT_EQ(ask(2, "\1\0\0\0\1\0\0\0\1\4\0\0"s), kBadArgument);
    EXPECT_EQ(ask(1, "\1\0\0\0"s), kDone);
    EXPECT_EQ(ask(1, "\1\0\0\0"s), kBadDescriptor);
    EXPECT_EQ(ask(7, "d/f").substr(16, 4), "\4\0\0\0"s);
    EXPECT_EQ(ask(7, "d/f").size(), 4u + 44);
    EXPECT_EQ(ask(8, "d"), kDone + "\1\0\0\0"s);
    EXPECT_EQ(ask(9, "\1\0\0\0"s), kDone + "\2\0\0\0.\0"s);
    EXPECT_EQ(ask(9, "\1\0\0\0"s), kDone + "\2\0\0\0..\0"s);
    EXPECT_EQ(ask(9, "\1\0\0\0"s), kDone + "\1\0\0\0f\0"s);
    EXPECT_EQ(ask(9, "\1\0\0\0"s), kDone + "\0\0\0\0"s);
    EXPECT_EQ(ask(10, "\1\0\0\0"s), kDone);
    EXPECT_EQ(ask(10, "\1\0\0\0"s), kBadDescriptor);
    EXPECT_EQ(ask(4, "d/f"), kDone);
    EXPECT_EQ(ask(6, "d"), kDone);
    for (const std::uint16_t code : {0, 1, 2, 3, 9, 10}) {
        EXPECT_EQ(ask(code, "\1\0\0"s), kBadArgument) << code;
    }
}

TEST(FsDiag, IsServedByTheDiagnosticTask) {
    testing_diag::run([] {
        efs_rcinit_group_3_func();
        const std::string make = "\x4B\x3E\5\0/d"s;
        const std::string unknown = "\x4B\x3E\x0B\0"s;
        std::string answers;
        for (const std::string& request : {make, make, unknown}) {
            EXPECT_TRUE(diag_queue_request(
                request.data(), request.size(),
                [](const void* response, std::size_t length, std::uint32_t to) {
                    reinterpret_cast<std::string*>(to)->append(static_cast<const char*>(response),
                                                               length) += '|';
                },
                reinterpret_cast<std::uint32_t>(&answers)));
        }
        testing_kernel::sleep_ms(100);
        EXPECT_EQ(answers,
                  "\x4B\x3E\5\0\0\0\0\0|"
                  "\x4B\x3E\5\0\xEE\x03\0\0|"
                  "\x13\x4B\x3E\x0B\0|"s);
    });
}

// Tools that end without closing anything, while the cable stays in.
TEST(FsDiag, AHostLeavesDescriptorsToOthersAndTakesNoneAway) {
    testing_diag::run([] {
        efs_rcinit_group_3_func();
        const int free = efs_free_descriptors();
        std::string newest;
        for (int i = 0; i < 200; ++i) {
            newest = ask(0, "\x42\0\0\0\xFF\1\0\0/f"s);
            ASSERT_EQ(newest.substr(0, 4), kDone);
            ASSERT_EQ(ask(8, "/").substr(0, 4), kDone);
        }
        EXPECT_EQ(efs_free_descriptors(), free - 16);
        EXPECT_EQ(ask(2, newest.substr(4) + "\0\0\0\0\4\0\0\0"s), kDone);

        testing_diag::host.connect(false);
        testing_kernel::sleep_ms(100);
        EXPECT_EQ(efs_free_descriptors(), free);
        EXPECT_EQ(ask(8, "/"), kDone + "\1\0\0\0"s);
    });
}

int refuse(const char*, FsCaller) { return 0; }

TEST(FsDiag, RefusesWhatIsProtected) {
    const Folder folder;
    static const char* const kPaths[] = {"/datatx/private/"};
    ASSERT_EQ(efs_put("datatx/private/key", "secret", 6, 0x80042, 0777), 0);
    EXPECT_EQ(ask(0, "\0\0\0\0\0\0\0\0datatx/private/key"s), kDone + "\1\0\0\0"s);
    ASSERT_GT(efs_open("datatx/private/key", 0), 0);
    fs_protected_paths_register(kPaths, 1, refuse);
    for (const std::uint16_t code : {4, 5, 6, 7, 8}) {
        EXPECT_EQ(ask(code, "x/../datatx//private/key"), kRefused) << code;
    }
    EXPECT_EQ(ask(0, "\0\0\0\0\0\0\0\0datatx/private/key"s), kRefused);
    EXPECT_EQ(ask(2, "\1\0\0\0\0\0\0\0\4\0\0\0"s), kRefused);
    // What the firmware has open is not the tool's.
    EXPECT_EQ(ask(2, "\2\0\0\0\0\0\0\0\4\0\0\0"s), kBadDescriptor);
    EXPECT_EQ(ask(5, "other"), kDone);
    fs_diag_set_lock([] { return true; });
    EXPECT_EQ(ask(7, "other"), kRefused);
}

TEST(FsDiag, BringsAFileOfTheFirmwareBackButTakesNoneAway) {
    const Folder folder;
    fs_firmware_file_register("/own", [](const char* path) {
        efs_stat_buf status;
        return efs_stat(path, &status) == 0 && status.size == 5;
    });
    const std::string write = "\x41\0\0\0\xFF\1\0\0own"s, empty = "\0\2\0\0\0\0\0\0own"s;
    EXPECT_EQ(ask(0, write), kDone + "\1\0\0\0"s);
    EXPECT_EQ(ask(3, "\1\0\0\0\0\0\0\0wh"s), kDone + "\2\0\0\0"s);
    EXPECT_EQ(ask(1, "\1\0\0\0"s), kDone);
    EXPECT_EQ(ask(0, write), kDone + "\1\0\0\0"s) << "the tool was cut off";
    EXPECT_EQ(ask(3, "\1\0\0\0\0\0\0\0whole"s), kDone + "\5\0\0\0"s);
    EXPECT_EQ(ask(1, "\1\0\0\0"s), kDone);

    for (const std::string& change : {write, empty}) EXPECT_EQ(ask(0, change), kRefused);
    EXPECT_EQ(ask(4, "x/../own"), kRefused);
    EXPECT_EQ(ask(0, "\0\0\0\0\0\0\0\0own"s), kDone + "\1\0\0\0"s);
    EXPECT_EQ(ask(2, "\1\0\0\0\0\0\0\0\5\0\0\0"s), kDone + "whole");
}

TEST(FsDiag, MutatedRequestsAreAnsweredAndKeepNoDescriptor) {
    testing_diag::run([] {
        efs_rcinit_group_3_func();
        const int free = efs_free_descriptors();
        const auto request = [](char code, const std::string& rest) {
            return "\x4B\x3E"s + code + '\0' + rest;
        };
        const std::string file = "\1\0\0\0"s, start = "\0\0\0\0"s;
        const std::string open = request(0, "\x42\0\0\0\xFF\1\0\0/d/f\0"s);
        const auto parse = [&](std::string_view input) {
            for (const std::string_view packet : testing_mutate::packets_of(input)) {
                const std::string sent(packet.substr(0, 1000));
                EXPECT_NE(testing_diag::answer(testing_diag::framed(sent)), "");
            }
            testing_diag::host.connect(false);
            testing_kernel::sleep_ms(100);
            EXPECT_EQ(efs_free_descriptors(), free);
            testing_diag::host.connect(true);
        };
        testing_mutate::run(
            {testing_mutate::row({request(5, "/d"), open, request(3, file + start + "text"),
                                  request(2, file + start + "\4\0\0\0"s), request(1, file)}),
             testing_mutate::row({request(8, "/"), request(9, file), request(9, file),
                                  request(7, "/d/f"), request(10, file)}),
             testing_mutate::row(
                 {open, request(4, "/d/f"), request(3, file + start + "text"), request(6, "/d")})},
            parse, 500);
    });
}

}  // namespace
