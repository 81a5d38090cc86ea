// gdb on a customer module of the running image.
#include <gtest/gtest.h>

#include "image/testing/module.h"

namespace {

// Starts the module with its gdb port open and takes from the log where the customer module was
// loaded. Each session() is a separate gdb that attaches to the same running module, so changes
// made in one are still there in the next.
class Debugged {
  public:
    Debugged() : port_(std::to_string(testing_host::free_port())), module_(start()) {
        constexpr std::string_view kLine = "counter.bin: started, add-symbol-file with ";
        EXPECT_TRUE(module_.logs("counter.bin: its instance record is at"));
        // These 13 characters are put behind the file name of add-symbol-file as they are, so they
        // must be the whole argument that places the symbols.
        offset_ = module_.log().substr(module_.log().find(kLine) + kLine.size(), 13);
    }

    // Runs gdb to its end, and expects these texts in this order.
    void session(const std::string& commands, const std::vector<std::string>& texts,
                 const std::string& before = "") {
        const auto symbols = std::filesystem::path(COUNTER_IMAGE).replace_extension(".elf");
        // An object from the compiler's cache names the build folder of whoever made it.
        const auto build = symbols.parent_path() / "../../..";
        // The symbols and the caller's early settings come before the connection, so gdb already
        // knows the module's functions when it attaches.
        testing_host::write_file(folder_.path / "commands",
                                 "directory " + build.string() + "\nadd-symbol-file " +
                                     symbols.string() + " " + offset_ + "\n" + before +
                                     "set remotetimeout 60\ntarget remote 127.0.0.1:" + port_ +
                                     "\n" + commands);
        // -nx keeps the user's own gdb settings out and -batch ends gdb after the script. The exit
        // status is dropped, as the session is judged by its output alone.
        const std::string said =
            testing_host::shell("timeout 100 gdb-multiarch -nx -batch -x " +
                                (folder_.path / "commands").string() + " 2>&1 || true");
        std::size_t place = 0;
        for (const std::string& text : texts) {
            place = said.find(text, place);
            // Leaves at the first missing text, since no later search could start from npos.
            ASSERT_NE(place, said.npos) << text << " is missing in:\n" << said;
        }
    }

    testing_image::Module& module() { return module_; }

  private:
    testing_image::Module start() {
        testing_image::install(folder_, {COUNTER_IMAGE});
        return testing_image::Module(folder_, {.options = {"--gdb", "tcp:" + port_}});
    }

    // Members are initialized in this order, and start() uses the folder and the port, so both
    // must stay above module_.
    const testing_image::Folder folder_;
    const std::string port_;
    testing_image::Module module_;
    std::string offset_;
};

TEST(Debugger, GdbStepsInspectsCallsAndComesBack) {
    Debugged counter;
    EXPECT_TRUE(counter.module().ask("AT").ends_with("OK\r\n"));
    // add(0, 0) returns 0, which finish stores as $1 and sum repeats as $2. print add(2,3) runs
    // the function on the module itself and gives $3 = 5. The detach lets the module run on for
    // the second session.
    counter.session(
        "tbreak add\ncontinue\nbt\nstepi\nnext\nfinish\nprint sum\nset var limit = 2\nx/2i $pc\n"
        "next\nnext\nprint add(2,3)\ndetach\n",
        {"module_start (", "Temporary breakpoint 1, add (a=0, b=0) at", "#1 ", "module_main", "#2 ",
         "module_start", "return both;", "Value returned is $1 = 0", "$2 = 0", "=> 0x",
         "m2mb_os_taskSleep", "for (int i", "$3 = 5", "detached"});
    // A new gdb counts its values from $1 again. It finds limit still 2, as the first session set
    // it. The early setting lets gdb read code from the symbol file instead of asking the module.
    counter.session("break add if b == 1\ncontinue\ncontinue\ncontinue\nprint limit\ndetach\n",
                    {"Breakpoint 1, add (a=0, b=1)", "Breakpoint 1, add (a=0, b=1)",
                     "Breakpoint 1, add (a=0, b=1)", "$1 = 2", "detached"},
                    "set trust-readonly-sections on\n");
}

}  // namespace
