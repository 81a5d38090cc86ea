// gsm0710muxd at the module's first serial port, with a system bus of its own.
#pragma once

#include <optional>
#include <sstream>

#include "image/testing/module.h"

namespace testing_image {

// Starts a private message bus in the given folder and the multiplexer on it, then gets channels
// by asking the multiplexer over that bus. The constructor waits for the bus's path to exist
// before it starts the daemon, and for a successful power call before it returns, so
// open_channel() can count on a daemon that has answered once.
class MultiplexerDaemon {
  public:
    explicit MultiplexerDaemon(const Folder& folder)
        : folder_(folder.path), bus_({"dbus-daemon", "--session", "--address=" + address()}) {
        await("the bus", [&] { return exists(folder_ / "bus"); });
        ::setenv("DBUS_SYSTEM_BUS_ADDRESS", address().c_str(), 1);
        daemon_.emplace(std::vector<std::string>{"gsm0710muxd", "-m", "basic", "-f", "127", "-s",
                                                 folder_ / "port"});
        await("the daemon", [&] { return !call("SetPower", {"boolean:true"}).empty(); });
    }

    Line open_channel() const {
        std::filesystem::path terminal;
        await("a channel", [&] {
            constexpr std::string_view kScheme = "file://";  // alone until it multiplexes
            std::string url;
            // Reading one word drops the blanks around the reply. After a failed call url is
            // empty, so terminal stays empty, which is not absolute, and the wait goes on.
            std::istringstream(call("GetDevice", {})) >> url;
            if (url.starts_with(kScheme)) terminal = url.substr(kScheme.size());
            return terminal.is_absolute();
        });
        return Line(terminal);
    }

  private:
    static void await(const std::string& what, const std::function<bool()>& is_there) {
        if (!testing_host::eventually(is_there)) testing_host::give_up(what + " has not come");
    }
    std::string address() const { return "unix:path=" + (folder_ / "bus").string(); }

    // The reply; empty for a failure.
    std::string call(const std::string& method, std::vector<std::string> words) const {
        const std::filesystem::path reply = folder_ / "reply";
        std::filesystem::remove(reply);
        words.insert(words.begin(),
                     {"dbus-send", "--system", "--print-reply=literal", "--dest=org.pyneo.mux",
                      "/org/pyneo/Muxer", "org.pyneo.Powered." + method, "string:test"});
        const bool is_done = Program(words, {.log = reply}).end() == 0;
        // The added space tells a successful call with an empty reply from a failure.
        return is_done ? testing_host::read_file(reply) + " " : "";
    }

    const std::filesystem::path folder_;
    const Program bus_;
    // Empty until the bus is there, and declared after bus_ so that it is destroyed first.
    std::optional<Program> daemon_;
};

}  // namespace testing_image
