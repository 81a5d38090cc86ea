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

constexpr flash::Create kCreate{.missing = true, .directories = true, .permissions = 0640};

int put(const char* path, const std::string& content) {
    return flash::replace(Path(path), content.data(), content.size(), kCreate);
}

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
        std::string content(std::min(entry.status.size, 50u), '\0');
        std::uint32_t done;
        EXPECT_EQ(flash::open(path, {}, &file), 0);
        EXPECT_EQ(flash::read(*file, 0, content.data(), content.size(), &done), 0);
        *out += content + '\n';
    }
}

// What a life tells the test.
struct Shared {
    unsigned calls_done;
    char tree[2000];

    void tell() {
        std::string text;
        describe(Path(), &text);
        ASSERT_LT(text.size(), sizeof tree);
        std::copy_n(text.c_str(), text.size() + 1, tree);
    }
};

// The disk as it is when all that was not flushed is lost: what each file held, and which names
// each directory had, at their last flush.
class Platter {
  public:
    explicit Platter(const std::string& folder) : folder_(folder) {
        std::filesystem::create_directory(folder_);
    }
    ~Platter() { std::filesystem::remove_all(folder_); }

    void keep(int file) const {
        struct stat status;
        ASSERT_EQ(::fstat(file, &status), 0);
        const std::string from = "/proc/self/fd/" + std::to_string(file);
        const std::string to = place(status.st_ino);
        std::filesystem::remove_all(to);
        if (!S_ISDIR(status.st_mode)) {
            std::filesystem::copy_file(from, to);
            return;
        }
        std::filesystem::create_directory(to);
        for (const auto& entry : std::filesystem::directory_iterator(from)) {
            ASSERT_EQ(::stat(entry.path().c_str(), &status), 0);
            std::ofstream(to + '/' + entry.path().filename().string())
                << status.st_ino << ' ' << S_ISDIR(status.st_mode);
        }
    }

    void restore(const std::string& to, unsigned long long inode, bool is_directory = true) const {
        const std::string from = place(inode);
        if (!is_directory) {
            std::ofstream(to).flush();
            if (std::filesystem::exists(from)) {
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

const Platter* g_platter;

struct Cut {
    const char* name;
    flash::TornWrite torn;
    bool loses_unflushed;
};
void PrintTo(const Cut& cut, std::ostream* out) { *out << cut.name; }

class PowerCut : public testing::TestWithParam<Cut> {
  protected:
    // Runs the program in a new folder, cut at that write. Gives how many calls were finished.
    int run(unsigned write, Shared* shared) {
        const testing_flash::Folder folder;
        const std::string disk = folder.path() + ".disk";
        struct stat top;
        EXPECT_EQ(::stat(folder.path().c_str(), &top), 0);
        std::unique_ptr<Platter> platter;
        if (GetParam().loses_unflushed)
            platter = std::make_unique<Platter>(folder.path() + ".platter");
        g_platter = platter.get();

        shared->calls_done = 0;
        const int result = folder.start([&] {
            if (g_platter != nullptr) flash::watch_flushes([](int file) { g_platter->keep(file); });
            flash::cut_power_at(write, GetParam().torn);
            for (const auto& call : kProgram) {
                EXPECT_EQ(call(), 0) << shared->calls_done;
                ++shared->calls_done;
            }
        });
        if (platter != nullptr) {
            std::filesystem::remove_all(folder.path());
            platter->restore(folder.path(), top.st_ino);
        }
        EXPECT_EQ(folder.start([&] { shared->tell(); }), 0);
        return result;
    }
};

TEST_P(PowerCut, LeavesEachChangeWholeOrUndone) {
    auto* shared = static_cast<Shared*>(
        ::mmap(nullptr, sizeof(Shared), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0));
    std::vector<std::string> states;
    {
        const testing_flash::Folder folder;
        states.push_back("");
        for (const auto& call : kProgram) {
            ASSERT_EQ(folder.start([&] {
                EXPECT_EQ(call(), 0) << states.size();
                shared->tell();
            }),
                      0);
            states.push_back(shared->tree);
        }
    }

    for (unsigned write = 1;; ++write) {
        const int result = run(write, shared);
        const unsigned done = shared->calls_done;
        const bool is_next = done < std::size(kProgram) && shared->tree == states[done + 1];
        ASSERT_TRUE(shared->tree == states[done] || is_next)
            << "cut at write " << write << " after " << done << " calls:\n"
            << shared->tree << "instead of\n"
            << states[done];
        if (result == 0) break;
        ASSERT_EQ(result, hw::kResetStatus);
    }
}

INSTANTIATE_TEST_SUITE_P(, PowerCut,
                         testing::Values(Cut{"keeps_all_writes", flash::TornWrite::kHalf, false},
                                         Cut{"loses_unflushed_writes", flash::TornWrite::kNothing,
                                             true}),
                         [](const auto& one) { return std::string(one.param.name); });

}  // namespace
