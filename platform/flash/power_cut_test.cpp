// A program that changes files in every way is cut at each of its writes. The next start must find
// what the last finished call left, or what the interrupted one would have left; nothing between.
#include "platform/flash/power_cut.h"

#include <gtest/gtest.h>
#include <sys/mman.h>
#include <sys/stat.h>

#include <filesystem>
#include <fstream>
#include <functional>
#include <iterator>

#include "platform/flash/files.h"
#include "platform/flash/testing.h"

namespace {

using flash::Path;

// Lets a call create a/b/item without making the directories a and a/b first.
constexpr flash::Create kCreate{.missing = true, .directories = true, .permissions = 0640};

int put(const char* path, const std::string& content) {
    return flash::replace(Path(path), content.data(), content.size(), kCreate);
}

// Opens without kCreate and passes on the first error, so a wrong step in the program shows as a
// failed call.
int write(const char* path, std::uint32_t position, const std::string& data) {
    flash::FilePtr file;
    const int error = flash::open(Path(path), {}, &file);
    return error != 0 ? error : flash::write(*file, position, data.data(), data.size());
}

int make(const char* path) {
    flash::FilePtr file;
    return flash::open(Path(path), kCreate, &file);
}

int rename(const char* from, const char* to) { return flash::rename(Path(from), Path(to)); }

// Later calls use names again, so that a step done twice in the wrong order shows.
const std::function<int()> kProgram[] = {
    // Each rename clears the log. The last record is as long as the one that was in its place, so
    // that the old one about "h" follows it.
    [] { return put("f", "1"); },
    [] { return rename("f", "g"); },
    [] { return put("g", "2"); },
    [] { return make("h"); },
    [] { return rename("h", "i"); },
    [] { return put("g", "3"); },
    [] { return put("a/b/item", "first"); },
    [] { return put("a/b/item", "2nd"); },
    [] { return write("a/b/item", 1, "longer than before"); },
    [] { return flash::make_directory(Path("d"), 0770); },
    [] { return make("d/marker"); },
    [] { return flash::change_mode(Path("d/marker"), 0400); },
    [] { return rename("d", "a/d"); },
    [] { return make("d"); },
    [] { return write("d", 5, "behind a hole"); },
    [] { return rename("a/b/item", "d"); },
    [] { return put("a/b/item", "another"); },
    [] { return flash::truncate(Path("d"), 2); },
    [] { return flash::truncate(Path("d"), 4); },
    [] { return flash::change_owner(Path("a/d"), 7, 8); },
    [] { return flash::remove_file(Path("a/d/marker")); },
    [] { return flash::remove_directory(Path("a/d")); },
    [] { return put("a/d", std::string(100'000, 'x')); },
    [] { return flash::remove_file(Path("a/d")); },
    [] { return put("long", std::string(1'100'000, 'y')); },
    [] { return put("long", "no longer"); },
};

// Appends a line for each entry, going down into directories. Two trees are compared as this text,
// so whatever is to be noticed has to be in it.
void describe(const Path& directory, std::string* out) {
    std::vector<flash::Entry> entries;
    EXPECT_EQ(flash::list(directory, &entries), 0);
    for (const flash::Entry& entry : entries) {
        const Path path = directory / entry.name;
        const flash::Attributes& attributes = entry.status.attributes;
        char text[80];
        std::snprintf(text, sizeof text, " %x %u %u %u ", attributes.mode, attributes.owner,
                      attributes.group, entry.status.size);
        *out += path.c_str();
        *out += text;
        if (entry.status.is_directory()) {
            *out += '\n';
            describe(path, out);
            continue;
        }
        flash::FilePtr file;
        // The first 50 bytes are enough to tell the contents used here apart, together with the
        // size above; the long file has over a million.
        std::string content(std::min(entry.status.size, 50u), '\0');
        std::uint32_t done;
        EXPECT_EQ(flash::open(path, {}, &file), 0);
        EXPECT_EQ(flash::read(*file, 0, content.data(), content.size(), &done), 0);
        *out += content + '\n';
    }
}

std::string tree() {
    std::string text;
    describe(Path(), &text);
    return text;
}

// The disk as it is when all that was not flushed is lost: what each file held, and which names
// each directory had, at their last flush.
class Platter {
  public:
    explicit Platter(const std::string& folder) : folder_(folder) {
        std::filesystem::create_directory(folder_);
    }
    ~Platter() { std::filesystem::remove_all(folder_); }

    // Replaces the earlier copy of this file or directory. Copies are named by inode and not by
    // path, so that a rename which was not flushed changes nothing here.
    void keep(int file) const {
        struct stat status;
        ASSERT_EQ(::fstat(file, &status), 0);
        // This path leads to the open file whatever its name is by now.
        const std::string from = "/proc/self/fd/" + std::to_string(file);
        const std::string to = place(status.st_ino);
        // Has to go first, because copy_file refuses a target that exists.
        std::filesystem::remove_all(to);
        if (!S_ISDIR(status.st_mode)) {
            std::filesystem::copy_file(from, to);
            return;
        }
        std::filesystem::create_directory(to);
        for (const auto& entry : std::filesystem::directory_iterator(from)) {
            ASSERT_EQ(::stat(entry.path().c_str(), &status), 0);
            // A directory keeps just names, each with an inode and whether it is a directory. The
            // content of those files counts only if they were flushed themselves.
            std::ofstream(to + '/' + entry.path().filename().string())
                << status.st_ino << ' ' << S_ISDIR(status.st_mode);
        }
    }

    // Rebuilds the tree from the top directory's inode downwards. An inode without a copy was
    // never flushed: its name is there, but the file or directory is empty.
    void restore(const std::string& to, unsigned long long inode, bool is_directory = true) const {
        const std::string from = place(inode);
        if (!is_directory) {
            std::ofstream(to).flush();
            if (std::filesystem::exists(from)) {
                // The line above has already made the file, hence the overwriting.
                std::filesystem::copy_file(from, to,
                                           std::filesystem::copy_options::overwrite_existing);
            }
            return;
        }
        std::filesystem::create_directory(to);
        if (!std::filesystem::exists(from)) return;
        for (const auto& entry : std::filesystem::directory_iterator(from)) {
            unsigned long long below;
            bool below_is_directory;
            std::ifstream(entry.path()) >> below >> below_is_directory;
            restore(to + '/' + entry.path().filename().string(), below, below_is_directory);
        }
    }

  private:
    std::string place(unsigned long long inode) const {
        return folder_ + '/' + std::to_string(inode);
    }
    const std::string folder_;
};

// The flush watcher is a plain function pointer, which a lambda with captures cannot become, so
// the platter is reached through a global.
const Platter* g_platter;

class PowerCut : public testing::TestWithParam<bool> {};

TEST_P(PowerCut, LeavesEachChangeWholeOrUndone) {
    const bool loses_unflushed = GetParam();
    // states[n] is the tree after n calls, found by running the program once without cuts. The
    // empty text stands for the new folder.
    std::vector<std::string> states = {""};
    {
        const testing_flash::Folder folder;
        for (const auto& call : kProgram) {
            ASSERT_EQ(call(), 0) << states.size();
            states.push_back(tree());
        }
    }

    const testing_flash::Folder folder;
    const Platter platter(folder.path() + ".platter");
    struct stat top;
    // The platter knows directories by inode, so restoring needs the one of the top.
    ASSERT_EQ(::stat(folder.path().c_str(), &top), 0);
    if (loses_unflushed) g_platter = &platter;
    unsigned cuts = 0;
    // Shared memory, because a plain variable changed in a child process would keep its old value
    // in the parent.
    auto* const calls_done = static_cast<unsigned*>(::mmap(
        nullptr, sizeof(unsigned), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0));
    const auto program = [&] {
        if (loses_unflushed) flash::watch_flushes([](int file) { g_platter->keep(file); });
        for (const auto& call : kProgram) {
            EXPECT_EQ(call(), 0) << *calls_done;
            // Counted after the call returns, so an interrupted call is not among those done.
            ++*calls_done;
        }
    };
    const auto next_life = [&] {
        // The disk is rebuilt in a folder of its own, so that looking at it leaves the one under
        // test alone.
        const testing_flash::Folder after;
        if (loses_unflushed) {
            platter.restore(after.path(), top.st_ino);
        } else {
            std::filesystem::copy(folder.path(), after.path(),
                                  std::filesystem::copy_options::recursive);
        }
        const unsigned done = *calls_done;
        const std::string found = tree();
        // When the third call, which puts "2" into g, is cut, done is 2: g must hold "1" as in
        // states[2] or "2" as in states[3]. After the last call there is no next state, so the
        // bound is tested first.
        const bool is_next = done < std::size(kProgram) && found == states[done + 1];
        ASSERT_TRUE(found == states[done] || is_next)
            << "cut at write " << cuts << " after " << done << " calls:\n"
            << found << "instead of\n"
            << states[done];
        ++cuts;
    };
    EXPECT_EQ(folder.start_with_cuts(program, next_life), 0);
    // One more look after the last call, whose result must be there even if all that was not
    // flushed is lost.
    next_life();
    // Guards against passing without having cut anything. The look above counts as one, so the run
    // itself must have given at least as many as there are calls.
    EXPECT_GT(cuts, std::size(kProgram));
}

// Gives the two runs readable names in place of the numbers 0 and 1.
INSTANTIATE_TEST_SUITE_P(, PowerCut, testing::Bool(), [](const auto& loses_unflushed) {
    return std::string(loses_unflushed.param ? "loses_unflushed_writes" : "keeps_all_writes");
});

}  // namespace
