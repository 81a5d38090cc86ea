// Every request comes from the test application, through the secure world.
#include "core/securemsm/listeners/listeners.h"

#include <gtest/gtest.h>

#include "core/securemsm/listeners/testing.h"
#include "core/securemsm/objects/testing.h"
#include "core/storage/efs/testing.h"
#include "platform/bytes/bytes.h"

namespace {

using namespace std::string_literals;
using testing_efs::content;

const testing_secure::Probe* g_probe;

void run(const std::function<void()>& body) {
    testing_secure::run({"probe.mbn"}, [&] {
        const testing_secure::Probe probe;
        g_probe = &probe;
        body();
    });
}

std::string word(std::uint32_t value) { return {reinterpret_cast<char*>(&value), 4}; }

std::string field(std::string text, std::size_t size = 256) {
    text.resize(size);
    return text;
}

const std::string kEndless(256, 'x');

struct Response {
    int at(std::size_t offset) const { return ByteReader(bytes.data() + offset, 4).le32(); }
    std::string bytes;
};

Response ask(std::uint32_t listener, std::uint32_t command, const std::string& arguments) {
    const std::string request = word(command) + arguments;
    std::vector<std::uint8_t> response(listener == 10 ? 8040 : 12288);
    const std::span sent(reinterpret_cast<const std::uint8_t*>(request.data()), request.size());
    EXPECT_EQ(g_probe->ask({listener, 0}, sent, response), 0);
    EXPECT_EQ(ByteReader(response).le32(), command);
    return {{response.begin(), response.end()}};
}

int fs(std::uint32_t command, const std::string& arguments = "") {
    return ask(10, command, arguments).at(4);
}

void put(const char* path, const std::string& text) {
    efs_put(path, text.data(), text.size(), kEfsCreate | kEfsDirectories, 0640);
}

efs_stat_buf status_of(const char* path) {
    efs_stat_buf status{};
    efs_stat(path, &status);
    return status;
}

TEST(FileListener, OpensWritesSeeksAndReads) {
    run([] {
        const int file = fs(514, field("/a/b/c/x") + word(0x42));
        ASSERT_GT(file, 0);
        EXPECT_EQ(status_of("/a/b").mode, 0x4000 | 0177);
        EXPECT_EQ(status_of("/a/b/c/x").mode, 0x8000 | 0700);

        const std::string data = std::string(7999, 'd') + 'e';
        EXPECT_EQ(fs(520, word(file) + data + word(9000)), 8000);
        EXPECT_EQ(fs(520, word(file) + data + word(5)), 5);
        EXPECT_EQ(fs(522, word(file) + word(-6) + word(2)), 7999);
        const Response tail = ask(10, 519, word(file) + word(100));
        EXPECT_EQ(tail.bytes.substr(4, 7), "eddddd\0"s);
        EXPECT_EQ(tail.at(8004), 6);
        EXPECT_EQ(fs(522, word(file) + word(0) + word(0)), 0);
        EXPECT_EQ(ask(10, 519, word(file) + word(10000)).at(8004), 8000);

        EXPECT_EQ(fs(522, word(file) + word(0) + word(3)), 5);
        EXPECT_EQ(fs(521, word(file)), 0);
        EXPECT_EQ(fs(540), 5);
        EXPECT_EQ(fs(521, word(file)), 9);
        EXPECT_EQ(ask(10, 519, word(file) + word(1)).at(8004), -1);

        EXPECT_EQ(fs(514, field("/a/b/c/x") + word(0xC1)), -1);
        EXPECT_EQ(fs(540), 17);
        EXPECT_EQ(fs(514, field("/none/x") + word(0)), -1);
        EXPECT_EQ(fs(540), 2);
        EXPECT_GT(fs(518, field("/a/b/c/x") + word(0)), 0);
        EXPECT_EQ(content("/a/b/c/x"), "");
        EXPECT_GT(fs(518, field("/new") + word(0641)), 0);
        EXPECT_EQ(status_of("/new").mode, 0x8000 | 0641);
    });
}

TEST(FileListener, TellsOfAFileAndOfFreeSpace) {
    run([] {
        put("/f", "12345");
        efs_chown("/f", 7, 8);
        const efs_stat_buf s = status_of("/f");
        const std::string expected = word(s.device) + field("", 12) + word(0x81A0) + word(1) +
                                     word(7) + word(8) + field("", 12) + word(5) + word(0) +
                                     word(s.block_size) + word(1) + field("", 28) + word(s.inode) +
                                     word(0) + word(0);
        EXPECT_EQ(ask(10, 527, field("/f")).bytes.substr(4, 100), expected);
        EXPECT_EQ(ask(10, 526, word(fs(514, field("/f")))).bytes.substr(4, 100), expected);
        EXPECT_EQ(ask(10, 527, field("/none")).at(100), -1);

        efs_statfs_buf space;
        efs_statfs("/", &space);
        EXPECT_EQ(ask(10, 536, field("firmware")).bytes.substr(4, 12),
                  word(space.block_size * space.free_blocks) + field("", 8));
    });
}

TEST(FileListener, MakesListsRenamesAndRemovesTrees) {
    run([] {
        EXPECT_EQ(fs(528, field("/t/u/v/")), 0);
        put("/t/u/f", "1");
        put("/t/g", "2");
        EXPECT_EQ(fs(529, field("/t/u/v", 128)), 0);
        EXPECT_EQ(fs(529, field("/t/g", 128)), -1);
        EXPECT_EQ(fs(528, field("/t/g/h")), -1);
        EXPECT_EQ(fs(535, field("/t/g") + field("/t/h")), 0);

        const int handle = fs(537, field("/t"));
        std::string names;
        for (Response entry; (entry = ask(10, 538, word(handle))).at(4) == 1;) {
            names += entry.bytes.c_str() + 23 + " "s + char('0' + entry.bytes[22]) + ',';
        }
        EXPECT_TRUE(names.ends_with("h 1,u 2,")) << names;
        EXPECT_EQ(fs(539, word(handle)), 0);
        for (const int wrong : {0, handle, 1000}) {
            EXPECT_EQ(fs(539, word(wrong)), -2);
            EXPECT_EQ(ask(10, 538, word(wrong)).at(279), -2);
        }
        EXPECT_EQ(ask(10, 537, field("/none")).at(8), -3);
        EXPECT_EQ(ask(10, 537, kEndless).at(8), -4);

        EXPECT_EQ(fs(531, field("/t/h")), 0);
        EXPECT_EQ(fs(531, field("/t/h")), -1);
        EXPECT_EQ(fs(531, field("/t/u")), 0);
        put("/t/w/x", "3");
        EXPECT_EQ(fs(525, field("/t/")), 0);
        EXPECT_EQ(status_of("/t").mode, 0);
    });
}

TEST(FileListener, ChangesOwnerAndModeDownToALevel) {
    run([] {
        put("/p/q/r/s", "");
        const auto change = [](std::initializer_list<std::string> texts, std::uint32_t level) {
            std::string request;
            for (const std::string& text : texts) request += field(text) + word(text.size());
            return fs(532, request + word(level));
        };
        EXPECT_EQ(change({"/p/q/r/s", "q", "5:6", "750"}, 1), 0);
        for (const char* path : {"/p", "/p/q", "/p/q/r", "/p/q/r/s"}) {
            const efs_stat_buf s = status_of(path);
            const bool changed = s.owner == 5 && s.group == 6 && (s.mode & 0777) == 0750;
            EXPECT_EQ(changed, path == "/p/q"s || path == "/p/q/r"s) << path;
        }
        EXPECT_EQ(change({"/p/q", "q", "9", "700"}, 0), 0);
        EXPECT_EQ(status_of("/p/q").group, 6);

        EXPECT_EQ(change({"/p/q", "z", "5", "750"}, 0), -1);
        EXPECT_EQ(change({"/p/q", "", "5", "750"}, 0), -1);
        EXPECT_EQ(change({"/p/q", "q", "5; ls", "750"}, 0), -1);
        EXPECT_EQ(change({"/p/q", "q", "5", "758"}, 0), -1);
        EXPECT_EQ(change({"/p/q", "q", "5", "750"}, 65), -1);
        EXPECT_EQ(change({"/none", "one", "5", "750"}, 0), -1);
        EXPECT_EQ(status_of("/p/q").owner, 9);
    });
}

TEST(FileListener, RefusesWhatItCannotDoAndGoesOnUntilItIsEnded) {
    run([] {
        for (const int command : {515, 516, 517, 523, 524, 530, 533, 534, 0, 542}) {
            EXPECT_EQ(fs(command, field("/firmware")), -1) << command;
        }
        for (const int command : {514, 518, 525, 528, 529, 531, 532, 535}) {
            EXPECT_EQ(fs(command, kEndless + word(0x42)), -1) << command;
        }
        const std::uint32_t threads = kernel::thread_count();
        EXPECT_EQ(fs(541), 0);
        testing_kernel::sleep_ms(100);
        EXPECT_EQ(kernel::thread_count(), threads - 1);
        std::uint8_t bytes[4] = {};
        EXPECT_EQ(g_probe->ask({10, 0}, bytes, bytes), -124);
        vaultcom_listeners_stop();
    });
}

TEST(GpListener, WritesWithABackupAndReads) {
    run([] {
        const auto transfer = [](int command, const std::string& path, int offset, int count,
                                 int backup = 0, const std::string& data = "") {
            return ask(0x7000, command,
                       field(path) + word(offset) + word(count) + word(backup) + data);
        };
        const std::string old(8192, 'o');
        EXPECT_EQ(transfer(1, "/g", 0, 9000, 1, old).bytes.substr(4, 8), word(0) + word(8192));
        EXPECT_EQ(content("/g.bak"), "(none)");
        EXPECT_EQ(transfer(1, "/g", 8191, 3, 1, "new").at(8), 3);
        EXPECT_EQ(content("/g.bak"), old);
        EXPECT_EQ(transfer(0, "/g", 8190, 100).bytes.substr(4, 13), word(0) + word(4) + "onew\0"s);
        EXPECT_EQ(transfer(0, "/g", 0, -1).at(8), 8192);

        EXPECT_EQ(transfer(0, "/none", 0, 1).at(4), 2);
        EXPECT_EQ(transfer(1, "/g", -1, 1).at(4), -1);
        EXPECT_EQ(ask(0x7000, 3, field("/g") + field("/h")).at(4), 0);
        EXPECT_EQ(ask(0x7000, 2, field("/g")).at(4), 2);
        EXPECT_EQ(ask(0x7000, 2, field("/h")).at(4), 0);
        for (int command = 0; command <= 4; ++command)
            EXPECT_EQ(transfer(command, kEndless, 0, 1).at(4), -1);
    });
}

TEST(Listeners, StopAndStartAgain) {
    run([] {
        const int before = testing_objects::entries();
        vaultcom_listeners_stop();
        EXPECT_EQ(testing_objects::entries(), before - 4);
        std::uint8_t bytes[4] = {};
        EXPECT_EQ(g_probe->ask({10, 0}, bytes, bytes), -124);
        EXPECT_EQ(vaultcom_listeners_start(), 0);
        EXPECT_EQ(fs(533), -1);
    });
}

}  // namespace
