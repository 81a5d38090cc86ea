/*
 * Runs the module image with a usb directory and talks to it through the entries that appear
 * there: a text file describing the device and one port per function. Each test owns a Folder that
 * must outlive its Modules, since stored settings live there and carry over to a second Module on
 * the same Folder. Commands go out through Line objects opened on the ports.
 */
#include <gtest/gtest.h>

#include "image/testing/diag.h"
#include "image/testing/module.h"

namespace {

using testing_host::eventually;
using testing_host::read_file;
using testing_image::Folder;
using testing_image::Line;
using testing_image::Module;

constexpr char kComposition[] = "nv/item_files/hsusb/device_composition";
constexpr char kOk[] = "\r\nOK\r\n";

testing_image::Start with_usb(const Folder& folder) {
    return {.options = {"--usb", folder.path / "usb"}};
}

// The file may appear some time after the start, so this waits first. If it never comes, the
// expectation fails but the test goes on.
std::string device(const Folder& folder) {
    EXPECT_TRUE(eventually([&] { return std::filesystem::exists(folder.path / "usb/device"); }));
    return read_file(folder.path / "usb/device");
}

TEST(Usb, AppearsAndAnswersOnEveryPortWithItsOwnSettings) {
    const Folder folder;
    {
        Module module(folder, with_usb(folder));
        EXPECT_EQ(device(folder),
                  "vendor 0x2E7B\nproduct 0x110A\nmanufacturer Brant\nname Brant NX510\n"
                  "serial 1a2b3c4d\nmac 0250f3000000\nfunctions DIAG MDM CSVT NET1\n");
        Line mdm(folder.path / "usb/MDM"), csvt(folder.path / "usb/CSVT");
        const std::string signal = "AT+CSQ\r\r\n+CSQ: 24,99\r\n\r\nOK\r\n";
        for (Line* line : {&mdm, &csvt, &module.line()}) EXPECT_EQ(line->ask("AT+CSQ"), signal);

        // Half a command stays unfinished on MDM while CSVT takes a whole one. Its echo plus the
        // answer to "SQ" must still add up to the full signal answer, so input on one port mustn't
        // disturb the other.
        EXPECT_EQ(mdm.talk("AT+C", 4), "AT+C");
        EXPECT_EQ(csvt.ask("AT&K3"), "AT&K3\r\r\nOK\r\n");
        EXPECT_EQ("AT+C" + mdm.ask("SQ"), signal);
        EXPECT_EQ(mdm.ask("ATE0"), "ATE0\r\r\nOK\r\n");
        EXPECT_EQ(module.file(kComposition), "\x80");
        EXPECT_EQ(module.file("nv/item_files/conf/hsusb0.conf").size(), 995u);
        EXPECT_TRUE(module.logs("group 2: hs_usb_0 (")) << "started from its row";
    }
    EXPECT_TRUE(std::filesystem::is_empty(folder.path / "usb"));

    Module module(folder, with_usb(folder));
    Line mdm(folder.path / "usb/MDM"), csvt(folder.path / "usb/CSVT");
    // The settings survive the restart per port: MDM has kept ATE0 and doesn't echo, CSVT has kept
    // AT&K3 and shows 2,2, and the main line still has its echo and 0,0.
    EXPECT_EQ(mdm.ask("AT+IFC?"), "\r\n+IFC: 0,0\r\n\r\nOK\r\n");
    EXPECT_EQ(csvt.ask("AT+IFC?"), "AT+IFC?\r\r\n+IFC: 2,2\r\n\r\nOK\r\n");
    EXPECT_EQ(module.ask("AT+IFC?"), "AT+IFC?\r\r\n+IFC: 0,0\r\n\r\nOK\r\n");
}

TEST(Usb, ShowsTheStoredCompositionAndNothingOfAKilledOne) {
    const Folder folder;
    {
        testing_image::put(folder, kComposition, "\x1D");  // lists ACM3
        Module module(folder, with_usb(folder));
        EXPECT_TRUE(device(folder).ends_with("functions DIAG MDM CSVT NET1\n"));
        EXPECT_EQ(module.file(kComposition), "\x80");
        // SIGKILL leaves the program no chance to clean up. 0x23 has no CSVT, so a link of that
        // name after the next start would be a leftover.
        module.program().end(SIGKILL);
    }
    std::filesystem::remove_all(folder.path / "flash");
    testing_image::put(folder, kComposition, "\x23");
    Module module(folder, with_usb(folder));
    EXPECT_NE(device(folder).find("product 0x9055\n"), std::string::npos);
    EXPECT_TRUE(device(folder).ends_with("functions DIAG SER4 MDM NET1\n"));
    EXPECT_FALSE(std::filesystem::is_symlink(folder.path / "usb/CSVT"));
    EXPECT_EQ(Line(folder.path / "usb/MDM").ask("AT"), "AT\r\r\nOK\r\n");
}

TEST(Usb, ReturnsDataWholeToAProgramThatReadsSlowly) {
    const Folder folder;
    Module module(folder, with_usb(folder));
    Line mdm(folder.path / "usb/MDM");
    ASSERT_TRUE(mdm.ask("ATE0").ends_with(kOk));
    ASSERT_EQ(mdm.talk("ATD*99#\r", 11), "\r\nCONNECT\r\n");
    std::string data;
    // Counting numbers make a lost, doubled or swapped piece show up in the final comparison.
    for (unsigned n = 0; data.size() < 1'000'000; ++n) data += std::to_string(n) + ' ';

    // Writes until everything on the way is full, and only then reads some.
    const int file = ::open((folder.path / "usb/MDM").c_str(), O_RDWR | O_NOCTTY | O_NONBLOCK);
    std::string back;
    for (std::string_view rest = data; !rest.empty();) {
        for (pollfd room{file, POLLOUT, 0}; !rest.empty() && ::poll(&room, 1, 50) == 1;) {
            // A failed write returns -1, which max turns into 0, so the same bytes are offered
            // again.
            rest.remove_prefix(std::max<ssize_t>(::write(file, rest.data(), rest.size()), 0));
        }
        const std::string some = mdm.talk("", 10'000);
        // Ends the test if the port stalls; otherwise rest would stop shrinking and the loop would
        // never end.
        ASSERT_GE(some.size(), 10'000u);
        back += some;
    }
    ::close(file);
    back += mdm.talk("", data.size() - back.size());
    EXPECT_TRUE(back == data);
}

TEST(Usb, RunsNothingOfTheDataAfterAHangUp) {
    const Folder folder;
    Module module(folder, with_usb(folder));
    const auto link = folder.path / "usb/MDM";
    {
        Line mdm(link);
        ASSERT_TRUE(mdm.ask("ATE0").ends_with(kOk));
        ASSERT_EQ(mdm.talk("ATD*99#\r", 11), "\r\nCONNECT\r\n");
        std::string flood;
        while (flood.size() < 700) flood += "ATS0=9\r";
        const int file = ::open(link.c_str(), O_RDWR | O_NOCTTY | O_NONBLOCK);
        // Stops once the port has had no room for half a second, so data is still queued when the
        // descriptors close. Run as commands, the flood would set S0 to 9 instead of leaving 000.
        for (pollfd room{file, POLLOUT, 0}; ::poll(&room, 1, 500) == 1;) {
            std::ignore = ::write(file, flood.data(), flood.size());
        }
        ::close(file);
    }
    ::sleep(3);  // what comes on the heels of data counts as data
    EXPECT_EQ(Line(link).ask("ATS0?"), "\r\n000\r\n\r\nOK\r\n");
}

TEST(Usb, LendsItsPortToAModule) {
    const Folder folder;
    testing_image::install(folder, {BORROWER_IMAGE});
    Module module(folder, with_usb(folder));
    Line mdm(folder.path / "usb/MDM");
    ASSERT_TRUE(mdm.ask("ATE0").ends_with(kOk));
    ASSERT_TRUE(module.knows("AT#BORROW"));
    std::string answer;
    while (answer.size() < 3000) answer += "<x>";
    // One x brings 1000 times "<x>", 3000 bytes that must all arrive.
    EXPECT_EQ(mdm.talk("x", 3000), answer);
    EXPECT_TRUE(module.ask("AT#BORROW").ends_with("ERROR\r\n"));
    // The q ends the loan, and the AT behind it in the same write must already be answered as a
    // command.
    EXPECT_EQ(mdm.ask("qAT"), kOk);

    ASSERT_TRUE(module.ask("AT#BORROW").ends_with(kOk));
    ASSERT_TRUE(module.ask("AT#M2MRUN=3").ends_with(kOk));
    EXPECT_EQ(mdm.ask("AT"), kOk) << "a stopped module gives it back";
}

TEST(Usb, HasTheDiagnosticsFromTheFirstStart) {
    using namespace std::string_literals;
    const Folder folder;
    testing_image::put(folder, "datatx/x", "open");
    Module module(folder, with_usb(folder));
    Line diag(folder.path / "usb/DIAG");
    const std::string health = "\x4B\x4B\xD6\x08";
    EXPECT_TRUE(testing_image::ask_diag(diag, health).starts_with(health + "\0\0\0\0"s));
    // The s suffix keeps the zero bytes inside the literals; plain C strings would end at the
    // first one.
    const std::string open = "\x4B\x13\x02\0"s + std::string(8, 0) + "/datatx/x\0"s;
    EXPECT_EQ(testing_image::ask_diag(diag, open).substr(8, 4), std::string(4, 0));

    testing_image::ask_diag(diag, "\x7D\x05\0\0\xFF\xFF\xFF\xFF"s);
    const std::string help = testing_image::diag_frame("\x4B\x4B\xD5\x08\0"s);
    const auto has_messages = [](const std::string& text) {
        return std::ranges::count(text, '\x7E') >= 5;
    };
    EXPECT_TRUE(has_messages(diag.talk_until(help, has_messages)));
}

TEST(Usb, GivesItsChannelToAModuleAtEachStart) {
    const Folder folder;
    testing_image::put(folder, kComposition, "\x20");
    testing_image::install(folder, {SHOUTER_IMAGE});
    Module module(folder, with_usb(folder));
    Line channel(folder.path / "usb/SER3");
    ASSERT_EQ(channel.talk("", 6), "READY\n");
    EXPECT_EQ(channel.talk("one", 3), "ONE");
    EXPECT_EQ(channel.talk("two", 3), "TWO");
    ASSERT_TRUE(module.ask("AT#M2MRUN=3").ends_with(kOk));
    ASSERT_TRUE(module.ask("AT#M2MRUN=4").ends_with(kOk));
    // The Line stays open over the stop with 3 and the start with 4, and the new run greets on it
    // again.
    ASSERT_EQ(channel.talk("", 6), "READY\n");
    EXPECT_EQ(channel.talk("six", 3), "SIX");
}

}  // namespace
