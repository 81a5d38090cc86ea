/*
 * Tests the file store through its public calls and compares with what lies in the host folder,
 * which the helpers read and write past the store. Where it matters what outlasts the firmware,
 * folder.start() runs a piece of it as one start, and the test looks at or changes the folder in
 * between. Errors are compared as plain numbers: 1002 is a missing file, 1028 no space, 1036 a
 * name too long. The tests about space count in blocks of 2048 bytes.
 */
#include "platform/flash/files.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/resource.h>
#include <sys/stat.h>

#include <filesystem>
#include <fstream>
#include <iterator>

#include "platform/flash/power_cut.h"
#include "platform/flash/testing.h"
#include "platform/hw/clock.h"
#include "platform/log/log.h"

namespace {

using flash::Path;
using testing_flash::Folder;

// A file that is missing reads as empty.
std::string host_file(const std::string& path) {
    std::ifstream file(path, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}

void put_host_file(const std::string& path, const std::string& content) {
    std::ofstream(path, std::ios::binary) << content;
}

int put(const char* path, const std::string& content) {
    // Makes missing directories too, so tests can start from an empty folder. The permissions 0640
    // differ from the 0666 that a file without noted attributes shows.
    const flash::Create create{.missing = true, .directories = true, .permissions = 0640};
    return flash::replace(Path(path), content.data(), content.size(), create);
}

std::string content(flash::File& file) {
    // Enough for the short texts here; anything longer would be cut.
    std::string text(10'000, '\0');
    std::uint32_t done;
    EXPECT_EQ(flash::read(file, 0, text.data(), text.size(), &done), 0);
    return text.substr(0, done);
}

std::string content(const char* path) {
    flash::FilePtr file;
    const int error = flash::open(Path(path), {}, &file);
    // The error comes as text, so that one comparison checks either outcome.
    return error == 0 ? content(*file) : "error " + std::to_string(error);
}

TEST(Path, IsCleanedAndChecked) {
    const std::string name(255, 'n'), long_path(1021, 'p');
    // Lengths are checked on the text as given, before it is cleaned: 1021 slashes and "ab" make
    // 1023 characters and pass, one slash more is refused although "/ab" would be left. Likewise a
    // name of 256 characters fails even where ".." takes it away again.
    const struct {
        std::string text, clean;
        int error;
    } kCases[] = {
        {"x", "/x", 0},
        {"./x", "/x", 0},
        {"//x///y/", "/x/y", 0},
        {"/", "/", 0},
        {"..", "/", 0},
        {"a/../../../b/./c/..", "/b", 0},
        {"a..b/...", "/a..b/...", 0},
        {name, "/" + name, 0},
        {name + "n", "", 1036},
        {name + "n/..", "", 1036},
        {std::string(1021, '/') + "ab", "/ab", 0},
        {std::string(1022, '/') + "ab", "", 1036},
        {"", "", 1002},
    };
    for (const auto& c : kCases) {
        Path path;
        EXPECT_EQ(Path::parse(c.text.c_str(), &path), c.error) << c.text;
        EXPECT_EQ(c.error == 0 ? path.text() : "", c.clean);
    }
    Path path;
    EXPECT_EQ(Path::parse(nullptr, &path), 5);
    EXPECT_TRUE(flash::is_below("/a/b", "/a"));
    EXPECT_TRUE(flash::is_below("/a", "/a"));
    // Whole names count, not just equal beginnings.
    EXPECT_FALSE(flash::is_below("/ab", "/a"));
}

TEST(Files, FilesPutByHandAreUsed) {
    const Folder folder;
    std::filesystem::create_directories(folder.path() + "/files/nv");
    put_host_file(folder.path() + "/files/nv/by_hand", "value");
    EXPECT_EQ(content("nv/by_hand"), "value");
    flash::Status status;
    EXPECT_EQ(flash::status(Path("nv/by_hand"), &status), 0);
    // Nobody has told the store about attributes of these, so it reports its defaults for a file
    // and for a directory.
    EXPECT_EQ(status.attributes.mode, 0x8000 | 0666);
    EXPECT_EQ(flash::status(Path("nv"), &status), 0);
    EXPECT_EQ(status.attributes.mode, 0x4000 | 0777);
}

// Someone stops the module, changes a file that it wrote, and starts it again.
TEST(Files, ChangesByHandBetweenTwoStartsHold) {
    const Folder folder;
    const std::string file = folder.path() + "/files/setting";
    EXPECT_EQ(folder.start([] { EXPECT_EQ(put("setting", "1"), 0); }), 0);
    put_host_file(file, "by hand");
    EXPECT_EQ(folder.start([] { EXPECT_EQ(content("setting"), "by hand"); }), 0);
}

TEST(Files, ChangesByHandHoldAfterAForcedEndToo) {
    const Folder folder;
    const std::string file = folder.path() + "/files/setting";
    folder.start([] {
        flash::settle_when_idle();
        for (const char* value : {"1", "2"}) {
            put("setting", value);
            // A second is longer than the half second after which the log is emptied. The second
            // value shows that this happens again after later changes.
            hw::busy_wait(hw::kCountsPerSecond);
        }
        ::raise(SIGKILL);
    });
    // Makes sure that the kill came after the second value, or the rest would prove nothing.
    ASSERT_EQ(host_file(file), "2");
    put_host_file(file, "by hand");
    EXPECT_EQ(folder.start([] { EXPECT_EQ(content("setting"), "by hand"); }), 0);
}

TEST(Files, HostLinksLeadNowhere) {
    const Folder folder;
    const std::string tree = folder.path() + "/files";
    const std::string outside = folder.path() + "/outside";
    std::filesystem::create_directories(outside);
    std::filesystem::create_directories(tree);
    put_host_file(outside + "/secret", "secret");
    std::filesystem::create_symlink(outside, tree + "/directory");
    std::filesystem::create_symlink(outside + "/secret", tree + "/file");
    ASSERT_EQ(::mkfifo((tree + "/pipe").c_str(), 0666), 0);

    // A link or pipe as the last name gives 1013, a link on the way there 1020.
    EXPECT_EQ(content("file"), "error 1013");
    EXPECT_EQ(content("pipe"), "error 1013");
    EXPECT_EQ(content("directory/secret"), "error 1020");
    EXPECT_EQ(put("file", "x"), 1013);
    EXPECT_EQ(put("directory/new", "x"), 1020);
    EXPECT_EQ(flash::remove_file(Path("directory/secret")), 1020);
    std::vector<flash::Entry> entries;
    EXPECT_EQ(flash::list(Path(), &entries), 0);
    EXPECT_TRUE(entries.empty());
    // Neither writing nor removing through the links has reached the file outside.
    EXPECT_EQ(host_file(outside + "/secret"), "secret");
}

TEST(Files, OpenFilesFollowTheirName) {
    const Folder folder;
    flash::FilePtr moved, replaced, removed;
    EXPECT_EQ(put("d/a", "moved"), 0);
    EXPECT_EQ(put("e", "replaced"), 0);
    EXPECT_EQ(put("r", "removed"), 0);
    EXPECT_EQ(flash::open(Path("d/a"), {}, &moved), 0);
    EXPECT_EQ(flash::open(Path("e"), {}, &replaced), 0);
    EXPECT_EQ(flash::open(Path("r"), {}, &removed), 0);
    // The open file goes along from "d/a" to "d2/a", and with the next rename to "e". That one
    // pushes the old "e" out, which lives on in `replaced`.
    EXPECT_EQ(flash::rename(Path("d"), Path("d2")), 0);
    EXPECT_EQ(flash::rename(Path("d2/a"), Path("e")), 0);
    EXPECT_EQ(flash::remove_file(Path("r")), 0);
    // A new file under the old name: the write through `removed` below must not end up here.
    EXPECT_EQ(put("r", "new"), 0);
    for (const auto& file : {&moved, &replaced, &removed}) {
        EXPECT_EQ(flash::write(**file, 0, "XY", 2), 0);
    }
    EXPECT_EQ(content("e"), "XYved");
    EXPECT_EQ(content(*replaced), "XYplaced");
    EXPECT_EQ(content(*removed), "XYmoved");
    EXPECT_EQ(content("r"), "new");
    // Replaced in one step, the file stays the same one.
    EXPECT_EQ(put("e", "short"), 0);
    // The new content is written into the existing file, so a handle opened long before sees it.
    EXPECT_EQ(content(*moved), "short");
}

TEST(Files, NothingMovesWhereNobodyCanNameIt) {
    const Folder folder;
    std::string deep = "/d";
    // Each level adds 200 characters, a slash and 199 letters: 2 + 5 * 200 = 1002 in all, 1000 of
    // them behind "/d".
    for (int depth = 0; depth < 5; ++depth) deep += '/' + std::string(199, 'd');
    EXPECT_EQ(put(deep.c_str(), "x"), 0);
    EXPECT_EQ(flash::make_directory(Path("top"), 0777), 0);
    // This has 5 + 18 = 23 characters. With the 1000 below, that makes 1023, which still fits; one
    // letter more makes 1024.
    const std::string longer = "/top/" + std::string(18, 'n');
    EXPECT_EQ(flash::rename(Path("d"), Path(longer + 'n')), 1036);
    EXPECT_EQ(flash::rename(Path("d"), Path(longer)), 0);
    EXPECT_EQ(content((longer + deep.substr(2)).c_str()), "x");
}

TEST(Files, TheLastSpaceIsTheFirmwares) {
    const Folder folder;
    // Static, because the lambda below has to turn into a plain function pointer and so cannot
    // capture.
    static std::uint32_t module = 1;
    // Leaves a module two blocks outside the reserve.
    flash::file_capacity(flash::kFileReserve + 2 * flash::kFileBlock);
    flash::keep_file_reserve([] { return module; });
    const std::string block(flash::kFileBlock, 'x');
    EXPECT_EQ(put("a", block + block), 0);
    EXPECT_EQ(flash::usage().free_blocks, 0) << "a module that makes room in time has to know";
    EXPECT_EQ(put("b", "x"), 1028);
    {
        const flash::FileReserve reserve;
        // Passes although nothing is free for the module, and only while `reserve` lives.
        EXPECT_EQ(put("b", "x"), 0);
    }
    EXPECT_EQ(put("c", "x"), 1028);
    flash::FilePtr note;
    EXPECT_EQ(flash::open(Path("b"), {}, &note), 0);
    EXPECT_EQ(flash::write(*note, 0, "y", 1), 0) << "what is overwritten needs no room";
    EXPECT_EQ(put("a", block), 0);
    module = 0;
    // With module 0 the caller is the firmware: "b" takes 1024 blocks and "a" one, out of 1026.
    EXPECT_EQ(put("b", std::string(flash::kFileReserve, 'x')), 0);
}

TEST(Files, AModuleWritesItsFileAnewAlsoWhereOthersHaveGrown) {
    const Folder folder;
    static std::uint32_t module = 1;
    flash::file_capacity(2 * flash::kFileReserve);
    flash::keep_file_reserve([] { return module; });
    const std::string settings(3 * flash::kFileBlock, 'x');
    const auto fill = [](const char* name, std::uint32_t size) {
        return put(name, std::string(size, 'x'));
    };
    EXPECT_EQ(put("settings", settings), 0);
    module = 2;
    // 3 blocks of settings and 1021 of log fill the 1024 that modules may use, so the firmware's
    // next file already lies in the reserve.
    EXPECT_EQ(fill("log", flash::kFileReserve - settings.size()), 0);
    module = 0;
    EXPECT_EQ(put("firmware's", "x"), 0);

    module = 1;
    EXPECT_EQ(put("settings", ""), 0);
    module = 2;
    // Takes one of the three blocks that module 1 has just given back.
    EXPECT_EQ(put("more", "x"), 0);
    module = 1;
    // All three are still there for module 1, though others have grown meanwhile. One byte more
    // than before would need a fourth block and is refused.
    EXPECT_EQ(flash::usage().free_blocks, 3);
    EXPECT_EQ(put("settings", settings), 0);
    EXPECT_EQ(put("settings", settings + 'x'), 1028);

    // One that gives much back leaves the firmware its reserve.
    module = 2;
    EXPECT_EQ(put("log", ""), 0);
    module = 0;
    EXPECT_EQ(fill("firmware's", flash::kFileReserve), 0);
    module = 2;
    // The log gave back 1021 blocks, but what may be taken again ends at a sixteenth of the
    // reserve, 1024 / 16 = 64 blocks. Half the reserve is too much, a sixteenth fits exactly.
    EXPECT_EQ(fill("log", flash::kFileReserve / 2), 1028);
    EXPECT_EQ(fill("log", flash::kFileReserve / 16), 0);
}

TEST(Files, AFileOfItsFullLengthKeepsItsRoomWhereOthersGrow) {
    const Folder folder;
    static std::uint32_t module = 1;
    flash::file_capacity(flash::kFileReserve + 4 * flash::kFileBlock);
    flash::keep_file_reserve([] { return module; });
    EXPECT_EQ(put("ring", ""), 0);
    // Nothing is written yet, but the length counts: 3 blocks here and 1 for the log use up the 4.
    EXPECT_EQ(flash::truncate(Path("ring"), 3 * flash::kFileBlock), 0);
    module = 2;
    EXPECT_EQ(put("log", "x"), 0);
    EXPECT_EQ(put("more", "x"), 1028);

    module = 1;
    // So that no memory of what the module gave back can help it below.
    flash::forget_module(module);
    flash::FilePtr ring;
    EXPECT_EQ(flash::open(Path("ring"), {}, &ring), 0);
    // The record ends at 4096 + 6 bytes, inside the 6144 that the file already has, so it needs no
    // room.
    EXPECT_EQ(flash::write(*ring, 2 * flash::kFileBlock, "record", 6), 0);
}

// As of one that notes each event in a file of its own, for months.
TEST(Files, AModuleMakesAsManyAsItHasBlocksAlsoEmptyOnes) {
    const Folder folder;
    static std::uint32_t module = 1;
    flash::file_capacity(flash::kFileReserve + 3 * flash::kFileBlock);
    flash::keep_file_reserve([] { return module; });
    for (const char* event : {"1", "2", "3"}) EXPECT_EQ(put(event, ""), 0);
    EXPECT_EQ(put("4", ""), 1028);
    // A directory counts as a file here.
    EXPECT_EQ(flash::make_directory(Path("4"), 0777), 1028);
    EXPECT_EQ(flash::remove_file(Path("1")), 0);
    // The files are now "2", "3" and "4", which is three again, and "4" holds all three blocks.
    EXPECT_EQ(put("4", std::string(3 * flash::kFileBlock, 'x')), 0);

    EXPECT_EQ(flash::remove_file(Path("2")), 0);
    EXPECT_EQ(put("5", ""), 0) << "a log's next file, before the oldest is deleted";
    EXPECT_EQ(put("5", "x"), 1028);
    module = 0;
    EXPECT_EQ(put("6", "the firmware's"), 0);
    module = 1;
    EXPECT_EQ(flash::remove_file(Path("4")), 0);
    EXPECT_EQ(put("7", "instead"), 0);
}

TEST(Files, CapacityEnds) {
    const Folder folder;
    flash::file_capacity(10 * flash::kFileBlock);
    const std::string block(flash::kFileBlock, 'x');
    EXPECT_EQ(put("a", block + block), 0);
    // One byte over 8 blocks takes 9, and with the 2 of "a" that makes 11 of 10.
    EXPECT_EQ(put("b", std::string(8 * flash::kFileBlock + 1, 'x')), 1028);
    // Making and writing are one change, so no empty file is left behind.
    EXPECT_EQ(content("b"), "error 1002");
    flash::FilePtr file;
    EXPECT_EQ(flash::open(Path("a"), {}, &file), 0);
    EXPECT_EQ(flash::write(*file, 10 * flash::kFileBlock, "x", 1), 1028);
    // Ends one byte into the tenth block. The gap before it counts as if it were written.
    EXPECT_EQ(flash::write(*file, 9 * flash::kFileBlock, "x", 1), 0);
    EXPECT_EQ(flash::usage().free_blocks, 0u);
    EXPECT_EQ(put("b", "x"), 1028);
    EXPECT_EQ(put("b", ""), 0);
    EXPECT_EQ(put("a", "smaller"), 0);
    EXPECT_EQ(flash::usage().free_blocks, 9u);
    // A removed file takes space until it is closed.
    EXPECT_EQ(flash::remove_file(Path("a")), 0);
    // "a" has no name any more but still holds 10 blocks; this would be an eleventh, while the
    // write below stays within the ten.
    EXPECT_EQ(flash::write(*file, 10 * flash::kFileBlock, "x", 1), 1028);
    EXPECT_EQ(flash::truncate(*file, 11 * flash::kFileBlock), 1028);
    EXPECT_EQ(flash::write(*file, 9 * flash::kFileBlock, "x", 1), 0);
    file.reset();
    // What somebody removed by hand is free.
    EXPECT_EQ(put("a", std::string(10 * flash::kFileBlock, 'x')), 0);
    std::filesystem::remove(folder.path() + "/files/a");
    // The store still had the lost file in its count, so it has to look at the folder again before
    // it refuses.
    EXPECT_EQ(put("b", "x"), 0);
}

TEST(Files, AModuleThatGoesOnTryingOrAskingHasThemCountedOnceASecond) {
    const Folder folder;
    flash::file_capacity(flash::kFileReserve + flash::kFileBlock);
    flash::keep_file_reserve([] { return 1u; });
    EXPECT_EQ(put("a", "x"), 0);
    EXPECT_EQ(put("b", "x"), 1028);
    std::filesystem::remove(folder.path() + "/files/a");
    // The block is free on the disk, but the last count is less than a second old and still holds.
    EXPECT_EQ(put("b", "x"), 1028);
    EXPECT_EQ(flash::usage().free_blocks, 0u);
    hw::busy_wait(hw::kCountsPerSecond);
    EXPECT_EQ(flash::usage().free_blocks, 1u);
    EXPECT_EQ(put("b", "x"), 0);
}

TEST(Files, AFullHostDiskLeavesFilesAsTheyWere) {
    const Folder folder;
    const std::string long_text(1'600'000, 'x');
    // In a start of its own, as the limit on file size holds for the whole process that sets it.
    EXPECT_EQ(folder.start([&] {
        EXPECT_EQ(put("a", "old"), 0);
        flash::FilePtr file;
        EXPECT_EQ(flash::open(Path("a"), {}, &file), 0);
        ::signal(SIGXFSZ, SIG_IGN);
        // With the signal ignored above, a write past the limit fails with an error instead of
        // ending the process. The limit lies below both the 1'600'000 bytes of text and the
        // position 2'000'000.
        const rlimit limit{1'500'000, RLIM_INFINITY};  // for each file, which tells the same
        ASSERT_EQ(::setrlimit(RLIMIT_FSIZE, &limit), 0);
        EXPECT_EQ(flash::write(*file, 2'000'000, "x", 1), 1028);
        EXPECT_EQ(flash::truncate(*file, 2'000'000), 1028);
        EXPECT_EQ(put("a", long_text), 1028);
        EXPECT_EQ(put("new/file", long_text), 1028);
        EXPECT_EQ(content("a"), "old");
        EXPECT_EQ(put("b", "2"), 0);
        // Skipped after a failure, so that the status differs from the expected one and the
        // failure shows outside.
        if (!testing::Test::HasFailure()) flash::power_lost();
    }),
              hw::kResetStatus);
    EXPECT_EQ(folder.start([] {
        EXPECT_EQ(content("a"), "old");
        EXPECT_EQ(content("b"), "2");
        // The directory was part of the change that failed, so it is missing as well.
        EXPECT_EQ(content("new"), "error 1002");
    }),
              0);
}

TEST(Files, DamageIsReportedAndTheRestStaysUsable) {
    const Folder folder;
    const std::string index = folder.path() + "/files.index";
    const std::string log = folder.path() + "/files.log";
    EXPECT_EQ(folder.start([] { EXPECT_EQ(put("a", "1"), 0); }), 0);
    std::string bytes = host_file(index);
    ASSERT_GT(bytes.size(), 20u);
    // One flipped bit in the middle; the length stays right, so only a look at the content can
    // tell.
    bytes[bytes.size() / 2] ^= 1;
    put_host_file(index, bytes);
    put_host_file(log, "no log at all, but long enough for a header");
    EXPECT_EQ(folder.start([] {
        std::string said;
        log_capture(&said);
        flash::Status status;
        EXPECT_EQ(flash::status(Path("a"), &status), 0);
        // The 0640 from put() was lost with the index, while the content, which lies in the file
        // itself, is still there.
        EXPECT_EQ(status.attributes.mode, 0x8000 | 0666);
        EXPECT_EQ(content("a"), "1");
        EXPECT_EQ(put("b", "2"), 0);
        // Ends the capture while `said` still exists.
        log_capture(nullptr);
        EXPECT_EQ(std::count(said.begin(), said.end(), '\n'), 2) << said;
    }),
              0);
    EXPECT_EQ(folder.start([] { EXPECT_EQ(content("b"), "2"); }), 0);
}

// Two images on one folder would destroy each other's log.
TEST(Files, BelongToOneImage) {
    const Folder folder;
    const int log = ::open((folder.path() + "/files.log").c_str(), O_RDWR | O_CREAT, 0666);
    // Holds the log as another image would. The lock belongs to this process and ends when the
    // file is closed.
    ASSERT_EQ(::lockf(log, F_LOCK, 0), 0);
    EXPECT_EQ(folder.start([] { EXPECT_EQ(put("a", "1"), 1005); }), 0);
    ::close(log);
    EXPECT_EQ(folder.start([] { EXPECT_EQ(put("a", "1"), 0); }), 0);
}

TEST(Files, RecordsHaveTheirLayout) {
    const Folder folder;
    EXPECT_EQ(folder.start([] {
        EXPECT_EQ(put("ab", "12"), 0);
        // Ends like a power cut, so that the change is still in the log to be looked at.
        if (!testing::Test::HasFailure()) flash::power_lost();
    }),
              hw::kResetStatus);
    // Behind pass, length and check sum.
    const std::string log = host_file(folder.path() + "/files.log");
    // 0x30 = 48 is the length of what follows the 12 bytes of header, low byte first.
    EXPECT_EQ(log.substr(4, 4), std::string("\x30\0\0\0", 4));
    // Two steps of 23 bytes, the second with 2 bytes of data: 23 + 23 + 2 = 48. A0 81 is the mode
    // 0x81A0, a file with 0640. The lengths are given because the text contains zeros, and "12" is
    // a literal of its own because digits right behind \0 would be read as part of that escape.
    EXPECT_EQ(log.substr(12, 48), std::string("\1\xA0\x81\0\0\0\0\0\0\0\0\3\0/ab\1\0/\0\0\0\0"
                                              "\3\0\0\0\0\0\0\0\0\0\0\3\0/ab\1\0/\2\0\0\0"
                                              "12",
                                              48));
}

}  // namespace
