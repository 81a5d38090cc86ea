// The secure world beside the running image.
#include <gtest/gtest.h>

#include <fstream>
#include <functional>
#include <optional>
#include <sstream>

#include "core/debugtools/err.h"
#include "core/debugtools/fatal_path.h"
#include "core/kernel/testing.h"
#include "core/securemsm/random/random.h"
#include "core/securemsm/scm/scm.h"
#include "image/fatal_notices.h"
#include "image/testing/module.h"
#include "platform/hw/board.h"
#include "platform/hw/clock.h"
#include "platform/hw/reset.h"
#include "platform/log/log.h"
#include "platform/secure/monitor/testing.h"

namespace {

namespace fs = std::filesystem;

using testing_host::eventually;
using testing_host::read_file;

// What nobody has waited for yet is gone, too.
bool is_gone(pid_t process) {
    const std::string status = read_file("/proc/" + std::to_string(process) + "/status");
    // A process that has been waited for has no status file left, and the missing file reads as
    // empty text. One that has ended without being waited for still has it, with "Z (zombie)" as
    // its state.
    return status.empty() || status.find("zombie") != status.npos;
}

// Each start() runs a Module over the same folder, so what one run leaves or a test puts there is
// what the next run finds. Tests reset the module before they change files, so that no running
// image sees half a change.
class SecureWorld : public testing::Test {
  protected:
    // A failed ASSERT here ends only this helper; the calling test goes on.
    void start() {
        module.emplace(folder);
        ASSERT_TRUE(answers());
    }
    // The echo is still on: three characters of "AT\r" and six of "\r\nOK\r\n" make the nine to
    // wait for.
    bool answers() { return module->talk("AT\r", 9) == "AT\r\r\nOK\r\n"; }

    // Counts places in the log, not whole lines. The text may span a line break, which also checks
    // that two lines follow each other directly.
    int lines(std::string_view text) const {
        const std::string log = module->log();
        int count = 0;
        for (auto at = log.find(text); at != log.npos; at = log.find(text, at + 1)) ++count;
        return count;
    }
    // The kernel lists the children of the main thread, separated by spaces, and atoi takes the
    // first. The result is 0 when there is none.
    pid_t world() const {
        const std::string id = std::to_string(module->id());
        return std::atoi(read_file("/proc/" + id + "/task/" + id + "/children").c_str());
    }

    void put(const std::string& path, const std::string& content) {
        testing_image::put(folder, path, content);
    }
    // Adds to the list and keeps what is there. The shell creates the file but not its directory,
    // so callers start the module once before. The probe is listed under its built name yet
    // installed as keyrix32.mbn: the digest has to count, not the name.
    void trust(const fs::path& file) {
        const std::string command =
            "sha256sum " + file.string() + " >>" + (flash / "secure/trusted").string();
        ASSERT_EQ(std::system(command.c_str()), 0);
    }

    // The test application takes the place of the one that the start-up loads.
    void start_computing(const char* action = "0", bool with_rebooter = false) {
        start();
        module.reset();
        const std::string probe = secure::built_folder() + "/probe.mbn";
        put("firmware/image/keyrix32.mbn", read_file(probe));
        trust(probe);
        put("nv/item_files/dnt/err/err_fatal_action", action);
        put("mod/computer.bin", read_file(SECURE_COMPUTER_IMAGE));
        put("mod/rebooter.bin", read_file(SECURE_REBOOTER_IMAGE));
        put("mod/appcfg.ini", std::string("[m2m]\nrun=1\n[exe]\nname=computer.bin\nrun=1\n") +
                                  (with_rebooter ? "[exe]\nname=rebooter.bin\nrun=1\n" : ""));
        start();
        if (with_rebooter) return;
        // The pause after the mark puts the caller in the middle of the work. The computation must
        // outlast it, or the check that mod/ended is absent fails.
        ASSERT_TRUE(eventually([&] { return fs::exists(files / "mod/began"); }));
        ::usleep(200'000);
    }

    // Declared first because the paths below are built from it, and so destroyed last, after the
    // module that uses it.
    const testing_image::Folder folder;
    const fs::path flash = folder.path / "flash";
    const fs::path files = flash / "files";
    std::optional<testing_image::Module> module;
};

TEST_F(SecureWorld, StartsOnANewFolderAndOnOneOfAnotherBuild) {
    start();
    EXPECT_EQ(lines("vaultcom.vault_version = 0x1401000\ntabase is loaded\n"), 1);
    module.reset();

    put("firmware/image/tabase.mbn", "of another build");
    // This replaces the whole list with a line that has no digest and one whose digest does not
    // match, so the start has to cope with both and install the image again.
    std::ofstream(flash / "secure/trusted") << "no digest\n"
                                            << std::string(64, '1') << "  tabase.mbn";
    start();
    EXPECT_EQ(lines("tabase.mbn is installed"), 1);
    EXPECT_EQ(lines("tabase is loaded"), 1);
    module.reset();

    // Now only the image changes and the list stays as the last start left it. The image is not
    // installed again, and its load fails.
    put("firmware/image/tabase.mbn", "damaged");
    start();
    EXPECT_GE(lines("failed to load tabase"), 1);  // secure storage tries again
}

TEST_F(SecureWorld, LoadsTheKeymasterUnlessItsImageIsChangedOrGone) {
    start();
    EXPECT_EQ(lines("Loaded TA (/firmware/image/keyrix32.mbn)\n"), 1);
    const char* failure = "Failed to load Key Master TA.  Another client may have opened it.\n";
    const fs::path image = files / "firmware/image/keyrix32.mbn";

    module.reset();
    std::string changed = read_file(image);
    // One flipped bit keeps the size, so only a look at the content can tell the difference.
    changed.at(changed.size() / 2) ^= 1;
    std::ofstream(image) << changed;
    start();
    EXPECT_EQ(lines(failure), 1);

    module.reset();
    fs::remove(image);
    start();
    EXPECT_EQ(lines(failure), 1);
}

TEST_F(SecureWorld, ABareModuleRunsOnlyWithItsDigestInTheList) {
    const fs::path built = fs::path(HELLO_IMAGE).replace_extension("elf");
    std::string hello = read_file(built);
    const auto starts = [&] {
        module.reset();
        put("datatx/hello.elf", hello);
        put("datatx/oem_app_path.ini", "hello.elf");
        start();
        return lines("module hello.elf: started");
    };
    EXPECT_EQ(starts(), 0);
    trust(built);
    EXPECT_EQ(starts(), 1);
    // The lambda holds `hello` by reference, so the next run installs the changed bytes while the
    // list still has the digest of the built file.
    hello.back() ^= 1;
    EXPECT_EQ(starts(), 0);
}

TEST_F(SecureWorld, CommandsAreAnsweredWhileItComputes) {
    start_computing();
    EXPECT_TRUE(answers());
    // Checked after the answer, which proves that the answer came before the computation ended.
    EXPECT_FALSE(fs::exists(files / "mod/ended"));
    EXPECT_TRUE(eventually([&] { return fs::exists(files / "mod/ended"); }));
    EXPECT_EQ(lines("reset"), 0);
}

TEST_F(SecureWorld, ItsEndCostsOneLine) {
    start();
    ::kill(world(), SIGKILL);
    EXPECT_TRUE(eventually([&] { return lines("secure world: it has ended") != 0; }));
    EXPECT_TRUE(answers());
    // Counted again after a further command, in case the loss is reported more than once.
    EXPECT_EQ(lines("secure world: it has ended"), 1);
}

TEST_F(SecureWorld, AnOrderlyResetClearsTheCookieAndReplacesIt) {
    start_computing("1", true);
    // Taken before the reset, since world() would later find the replacement.
    const pid_t old = world();
    EXPECT_TRUE(eventually([&] { return lines("tabase is loaded") == 2; }));
    EXPECT_FALSE(fs::exists(flash / "ram_dump"));
    EXPECT_TRUE(is_gone(old));
}

class SecureWorldAtSignal : public SecureWorld, public testing::WithParamInterface<int> {};

// SIGKILL leaves the image no chance to stop its secure world, so the world has to end without its
// help; SIGINT can be handled.
TEST_P(SecureWorldAtSignal, EndsWithTheImageInTheMiddleOfAComputation) {
    start_computing();
    const pid_t old = world();
    // With 0 the last check would pass without a world, as there is no /proc/0.
    ASSERT_NE(old, 0);
    ::kill(module->id(), GetParam());
    EXPECT_TRUE(eventually([&] { return is_gone(module->id()); }));
    EXPECT_TRUE(eventually([&] { return is_gone(old); }, std::chrono::seconds(2)));
}
INSTANTIATE_TEST_SUITE_P(Signals, SecureWorldAtSignal, testing::Values(SIGINT, SIGKILL));

// A fatal error with the image's notices, after `prepare`.
void crash(fatal_path::Action action, void (*prepare)()) {
    hw::clock_mode(hw::ClockMode::kHost);
    testing_kernel::run([=] {
        fatal_notices_install();
        err_notices.modem_is_ready = nullptr;
        fatal_path::setup.action = action;
        fatal_path::setup.ready = true;
        prepare();
        ERR_FATAL("test", 1, 0, 0, 0);
    });
}

void call_secure_world() {
    std::uint32_t drawn;
    (void)ssl_tz_prng_get(sizeof drawn, &drawn);
}

void hold_the_monitor() {
    tz_set_dload_mode(5);
    // This call is answered, so the world is up before it is stopped. The holder's call then gets
    // no answer and keeps the monitor busy when the crash comes.
    call_secure_world();
    ::kill(secure::world_process(), SIGSTOP);
    testing_kernel::spawn("holder", 50, call_secure_world);
    // Printed in hexadecimal as the process quits, so "cookie 10" means 16.
    std::at_quick_exit([] { log_line("cookie %x", hw::read32(hw::kDownloadCookie)); });
}

void hold_and_lose_the_world() {
    hold_the_monitor();
    ::kill(secure::world_process(), SIGKILL);
    testing_kernel::sleep_ms(100);
}

// The mode of 5 set beforehand shows what each action does: staying in download makes it 0x10, a
// restart clears it, and kAsItIs leaves it. Each crash has its own process, so nothing carries
// over.
TEST(SecureWorldAtACrash, TheCookieIsWrittenWhateverBecameOfIt) {
    const auto reset = testing::ExitedWithCode(hw::kResetStatus);
    EXPECT_EXIT(crash(fatal_path::kStayInDownload, hold_the_monitor), reset, "cookie 10\n");
    EXPECT_EXIT(crash(fatal_path::kRestart, hold_and_lose_the_world), reset, "cookie 0\n");
    EXPECT_EXIT(crash(fatal_path::kAsItIs, hold_the_monitor), reset, "cookie 5\n");
}

TEST(SecureWorldAtACrash, ALegacyMonitorIsTold) {
    testing_monitor::be_legacy([](auto& sent) { log_line("%u.%u", sent.service, sent.command); });
    EXPECT_EXIT(crash(fatal_path::kRestart, [] { scm_init(); }),
                testing::ExitedWithCode(hw::kResetStatus), "\n254.2\n");
}

}  // namespace
