#include "m2m/m2mb/fs/family/family.h"

#include <gtest/gtest.h>

#include <cstring>
#include <functional>
#include <initializer_list>

#include "core/kernel/testing.h"
#include "m2m/m2mb/fs/family/records.h"
#include "m2m/m2mb/fs/fs.h"
#include "m2m/m2mb/rm/testing.h"
#include "m2m/m2mb/testing/testing.h"
#include "platform/flash/files.h"

namespace {

using testing_rm::Client;

struct Word {
    Word(const void* address) : value(reinterpret_cast<std::uint32_t>(address)) {}
    Word(std::uint32_t number) : value(number) {}
    std::uint32_t value;
};

// The words of the record behind its size: the handle first.
int ask(Client& client, std::uint32_t subfunction, std::uint16_t size,
        std::initializer_list<Word> words) {
    std::uint32_t request[7] = {size};
    std::uint32_t* place = request;
    for (const Word& word : words) *++place = word.value;
    M2MB_RESPONSE_T response{};
    response.size = sizeof response;
    EXPECT_EQ(client.send(M2MB_FAMILY_FS, subfunction, request, &response), 0) << subfunction;
    return response.result;
}

void run(const std::function<void()>& body) {
    testing_m2mb::run({.starts = {m2mb_fs_register}}, body);
}

constexpr std::uint32_t kStream = 1;

TEST(FilesOfModules, ReadTheirRecordsAsModulesWriteThem) {
    run([] {
        Client client = testing_rm::new_client();
        char text[8] = "";
        M2MB_FS_STAT_T of_descriptor{}, of_path{};
        const struct {
            std::uint32_t subfunction;
            std::uint16_t size;
            std::initializer_list<Word> words;
            int result;
        } cases[] = {
            {M2MB_FS_MKDIR, 18, {0u, 0u, "/a", 0660u}, 0},
            {M2MB_FS_OPEN, 22, {0u, 0u, "/a/b", M2MB_O_CREAT | M2MB_O_RDWR, 0660u}, 1},
            {M2MB_FS_WRITE, 20, {0u, 1u, 5u, "hello"}, 5},
            {M2MB_FS_LSEEK, 20, {0u, 1u, 3u, M2MB_SEEK_SET}, 3},
            {M2MB_FS_READ, 20, {0u, 1u, 5u, text}, 2},
            {M2MB_FS_FSTAT, 28, {0u, 0u, 0u, 1u, 0u, &of_descriptor}, 0},
            {M2MB_FS_CLOSE, 12, {0u, 1u}, 0},
            {M2MB_FS_TRUNCATE, 20, {0u, 0u, "/a/b", 4u}, 0},
            {M2MB_FS_RENAME, 24, {0u, 0u, "/a/b", 0u, "/a/c"}, 0},
            {M2MB_FS_STAT, 28, {0u, 0u, "/a/c", 0u, 0u, &of_path}, 0},
            {M2MB_FS_RMDIR, 16, {0u, 0u, "/a"}, -1},
            {M2MB_FS_UNLINK, 16, {0u, 0u, "/a/c"}, 0},
            {M2MB_FS_RMDIR, 16, {0u, 0u, "/a"}, 0},
        };
        for (const auto& c : cases) {
            EXPECT_EQ(ask(client, c.subfunction, c.size, c.words), c.result) << c.subfunction;
        }
        EXPECT_STREQ(text, "lo");
        EXPECT_EQ(of_descriptor.size, 5u);
        EXPECT_EQ(of_path.size, 4u);
    });
}

TEST(FilesOfModules, ShareAStreamsDescriptor) {
    run([] {
        Client client = testing_rm::new_client();
        Client other = testing_rm::new_client();
        M2MB_FS_STAT_T status{};
        EXPECT_NE(ask(client, M2MB_FS_FOPEN, 24, {kStream, 0u, "/a", 0u, "w"}), 0);
        const std::uint32_t descriptor = ask(client, M2MB_FS_FILENO, 8, {kStream});
        const auto look = [&](Client& by) {
            return ask(by, M2MB_FS_FSTAT, 28, {0u, 0u, 0u, descriptor, 0u, &status});
        };
        EXPECT_EQ(look(client), 0);
        EXPECT_EQ(look(other), -1);
        EXPECT_EQ(ask(client, M2MB_FS_CLOSE, 12, {0u, descriptor}), -1) << "the stream needs it";
        EXPECT_EQ(ask(client, M2MB_FS_FCLOSE, 8, {kStream}), 0);
        EXPECT_EQ(ask(client, M2MB_FS_FFLUSH, 8, {kStream}), -1) << "not everybody's";
        EXPECT_EQ(ask(client, M2MB_FS_FFLUSH, 8, {0u}), 0);
        // The number may be somebody else's now.
        EXPECT_EQ(m2mb_fs_open("/b", M2MB_O_CREAT), static_cast<int>(descriptor));
        EXPECT_EQ(look(client), -1);
    });
}

TEST(FilesOfModules, LeaveSomeOfEachToOthersAndToTheFirmware) {
    run([] {
        Client client = testing_rm::new_client();
        std::uint32_t handle = 0;
        while (ask(client, M2MB_FS_OPENDIR, 16, {++handle, 0u, "/"}) != 0) continue;
        EXPECT_EQ(handle, 1u + 10) << "one for each level of a tree";
        EXPECT_EQ(ask(client, M2MB_FS_GET_ERRNO, 8, {0u}), 24);
        while (ask(client, M2MB_FS_FOPEN, 24, {++handle, 0u, "/a", 0u, "w"}) != 0) continue;
        EXPECT_EQ(ask(client, M2MB_FS_GET_ERRNO, 8, {0u}), 24);
        while (ask(client, M2MB_FS_OPEN, 22, {0u, 0u, "/a", 0u, 0u}) > 0) continue;
        EXPECT_EQ(ask(client, M2MB_FS_GET_ERRNO, 8, {0u}), 24);

        Client other = testing_rm::new_client();
        EXPECT_NE(ask(other, M2MB_FS_OPENDIR, 16, {1u, 0u, "/"}), 0);
        for (const std::uint32_t stream : {2u, 3u, 4u}) {
            EXPECT_NE(ask(other, M2MB_FS_FOPEN, 24, {stream, 0u, "/a", 0u, "w"}), 0);
            EXPECT_GT(ask(other, M2MB_FS_OPEN, 22, {0u, 0u, "/a", 0u, 0u}), 0);
        }

        EXPECT_NE(m2mb_fs_opendir("/"), nullptr);
        EXPECT_NE(m2mb_fs_fopen("/a", "r"), nullptr);
        EXPECT_GT(m2mb_fs_open("/a", M2MB_O_RDONLY), 0);
    });
}

// As of two applications whose tasks each keep a log.
TEST(FilesOfModules, AreEnoughForTwoWithTenStreamsEach) {
    run([] {
        for (Client client : {testing_rm::new_client(), testing_rm::new_client()}) {
            for (std::uint32_t stream = 1; stream <= 10; ++stream) {
                EXPECT_NE(ask(client, M2MB_FS_FOPEN, 24, {stream, 0u, "/a", 0u, "a"}), 0);
            }
        }
    });
}

// As of an application that logs, and looks at no result.
TEST(FilesOfModules, CloseAlsoWhenTheirDataHasNoRoom) {
    flash::file_capacity(64 * flash::kFileBlock);
    run([] {
        Client client = testing_rm::new_client();
        const auto log = [&] {
            EXPECT_NE(ask(client, M2MB_FS_FOPEN, 24, {kStream, 0u, "/a", 0u, "a"}), 0);
            EXPECT_EQ(ask(client, M2MB_FS_FPUTS, 16, {kStream, 0u, "text"}), 0);
            return ask(client, M2MB_FS_FCLOSE, 8, {kStream});
        };
        m2mb_fs_close(m2mb_fs_open("/a", M2MB_O_CREAT | M2MB_O_WRONLY));
        const int filler = m2mb_fs_open("/filler", M2MB_O_CREAT | M2MB_O_WRONLY);
        static char block[flash::kFileBlock];
        while (m2mb_fs_write(filler, block, sizeof block) > 0) {
        }
        for (int line = 0; line < 30; ++line) {
            EXPECT_EQ(log(), -1);
            EXPECT_EQ(ask(client, M2MB_FS_GET_ERRNO, 8, {0u}), 28);
        }
        m2mb_fs_unlink("/filler");
        m2mb_fs_close(filler);
        EXPECT_EQ(log(), 0);
        M2MB_FS_STAT_T status{};
        m2mb_fs_stat("/a", &status);
        EXPECT_EQ(status.size, 4u);
    });
}

}  // namespace
