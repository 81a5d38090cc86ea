/*
 * Runs small scripts whose steps write down what they read, and compares that list with the
 * expected one. The fixture adds the steps: their words are read while the script loads, and their
 * actions append to `said` when they run. `fault` loads a text and gives the message, or an empty
 * string when it was accepted. Timed steps and lines from a pipe run while a test is in
 * hw::busy_wait, so the tests wait before they look at the list.
 */
#include "platform/modem/script/script.h"

#include <gtest/gtest.h>

#include <fstream>

#include "platform/hw/clock.h"
#include "platform/testing/host.h"

namespace {

using modem::Action;
using modem::Words;

struct Script : testing::Test {
    Script() {
        modem::add_step("say", [this](Words& words) -> Action {
            return [this, text = words.rest()] { said.push_back(text); };
        });
        modem::add_step("number", [this](Words& words) -> Action {
            // The number is read in the capture, so while the script loads: 33 is above 0x20 and
            // makes the line wrong before any action exists.
            return
                [this, number = words.number(-5, 0x20)] { said.push_back(std::to_string(number)); };
        });
        modem::add_step("hex", [this](Words& words) -> Action {
            return [this, bytes = words.hex()] { said.emplace_back(bytes.begin(), bytes.end()); };
        });
        modem::add_setting("word", [this](Words& words) -> Action {
            // Giving nothing is the second way to call a line wrong, here for any value but "yes".
            if (!words.is("yes")) return nullptr;
            return [this] { said.push_back("yes"); };
        });
    }

    std::string fault(std::string_view text) {
        std::string fault;
        return modem::run_script(text, &fault) ? "" : fault;
    }

    std::vector<std::string> said;
};
using Said = std::vector<std::string>;

TEST_F(Script, StepsRunInOrderAndInTime) {
    EXPECT_EQ("", fault("at 1.5 say late \r\n# remark\n\n  say  two words\nnumber -5\nnumber 0x1F\n"
                        "hex 4142\nset word yes"));
    EXPECT_EQ((Said{"two words", "-5", "31", "AB", "yes"}), said);
    said.clear();
    // 1.49 seconds are just short of the 1.5 in the script; the hundredth of a second that follows
    // reaches it.
    hw::busy_wait(hw::kCountsPerSecond * 149 / 100);
    EXPECT_EQ(Said{}, said);
    hw::busy_wait(hw::kCountsPerSecond / 100);
    EXPECT_EQ(Said{"late"}, said);
}

TEST_F(Script, AWrongLineIsNamedAndNothingRuns) {
    const std::pair<const char*, const char*> kCases[] = {
        {"say a\n\nshout b", "line 3: no such step: shout"},
        {"say", "line 1: wrong or missing words: say"},
        {"number 33", "line 1: wrong or missing words: number"},
        {"number 1x", "line 1: wrong or missing words: number"},
        {"number 1 2", "line 1: wrong or missing words: number"},
        {"number --1", "line 1: wrong or missing words: number"},
        {"hex 414", "line 1: wrong or missing words: hex"},
        {"hex 4G", "line 1: wrong or missing words: hex"},
        {"set word no", "line 1: wrong or missing words: set"},
        {"set other yes", "line 1: wrong or missing words: set"},
        {"at soon say a", "line 1: no time in seconds behind \"at\""},
        {"at -1 say a", "line 1: no time in seconds behind \"at\""},
    };
    for (const auto& [text, expected] : kCases) EXPECT_EQ(expected, fault(text));
    EXPECT_EQ(Said{}, said);
}

TEST_F(Script, LinesOfAPipeRunAsTheyCome) {
    const testing_host::Folder folder;
    const std::string pipe = folder.path / "pipe";
    EXPECT_EQ("", fault("follow " + pipe));
    const auto write = [&](const char* text) { std::ofstream(pipe) << text; };
    // The last "say" has no line end, so it waits for " two" from the second write. "shout" is
    // wrong but does not stop the lines after it.
    write("say one\nshout\nsay");
    hw::busy_wait(hw::kCountsPerSecond);
    EXPECT_EQ(Said{"one"}, said);
    write(" two\n");
    hw::busy_wait(hw::kCountsPerSecond);
    EXPECT_EQ((Said{"one", "two"}), said);
}

}  // namespace
