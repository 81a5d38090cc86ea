// The terminals: what comes on a channel, and what goes out.
#include <algorithm>
#include <array>
#include <memory>
#include <utility>

#include "platform/hw/clock.h"
#include "platform/modem/at/at.h"
#include "platform/modem/at/command.h"
#include "platform/modem/at/line.h"
#include "platform/modem/channels/channels.h"
#include "platform/modem/services/at_settings.h"
#include "platform/modem/services/forwarding.h"
#include "platform/modem/services/m2m.h"
#include "platform/modem/services/messages.h"
#include "platform/modem/services/service.h"

namespace modem {
namespace {

constexpr std::size_t kLongestLine = 2048;
constexpr char kEnter = '\r', kSend = '\x1A', kGiveUp = '\x1B';
constexpr std::string_view kEscape = "+++";
constexpr std::uint32_t kHoldPlusMs = 1000;
// How long the firmware may need to learn of a state. It gets that time again while it is busy.
constexpr std::uint32_t kTellMs = 25, kMostTimes = 20;

std::string framed(std::string_view line) { return "\r\n" + std::string(line) + "\r\n"; }

std::string final_text(Result result) {
    switch (result.kind) {
        case Result::kOk:
            return "OK";
        case Result::kCms:
            return "+CMS ERROR: " + std::to_string(result.code);
        case Result::kCme:
            if (at_setting("+CMEE") == 1) return "+CME ERROR: " + std::to_string(result.code);
            if (at_setting("+CMEE") == 2)
                return "+CME ERROR: " + std::string(cme_text(result.code));
            return "ERROR";
        default:
            return "ERROR";
    }
}

class ChannelTerminal : public Terminal {
  public:
    ChannelTerminal(std::uint16_t channel_port, std::uint32_t port, std::uint32_t device)
        : channel_port_(channel_port),
          port_(port),
          device_(device),
          end_(channel(channel_port).modem) {
        end_.attach([](void* self) { static_cast<ChannelTerminal*>(self)->work(); }, this);
        end_.drive(kDtr, true);
    }

    std::uint16_t channel_port() const { return channel_port_; }
    std::uint32_t port() const { return port_; }

    // Not into a command's answer or into data. When nobody reads for long, what is new is lost.
    void unsolicited(std::string_view text) {
        constexpr std::size_t kMostWaiting = 16384;
        if (!end_.other_attached() || unsolicited_.size() + text.size() > kMostWaiting) return;
        unsolicited_ += text;
        work();
    }

    // ---- The firmware answers a forwarded command

    void forwarded_text(std::string_view text) {
        if (!forwarded_) return;
        write(text);
        work();
    }
    void forwarded_done(bool success) {
        if (!std::exchange(forwarded_, false)) return;
        go_on(success ? kOk : kError);
        work();
    }

    // ---- For commands

    void prompt(std::function<Result(Terminal&, std::string text)> take) override {
        take_text_ = std::move(take);
        text_.clear();
        state_ = State::kPrompt;
        write("\r\n> ");
        tell_parser_state(port_, kM2mPromptOpen);
    }
    void connect() override {
        text_.clear();
        state_ = State::kOnline;
        write(framed("CONNECT"));
        end_.drive(kCd, true);
        tell_parser_state(port_, kM2mOnline);
    }
    void end(Result result) override {
        if (state_ != State::kRunning || forwarded_) return;  // the channel was closed meanwhile
        go_on(result);
        work();
    }
    void say(std::string_view line) override {
        if (!std::exchange(has_said_, true)) write("\r\n");
        write(std::string(line) + "\r\n");
    }
    std::uint32_t device() const override { return device_; }

  private:
    enum class State {
        kIdle,      // a line is typed
        kRunning,   // somebody will give a command's result
        kPrompt,    // a text is typed
        kOnline,    // data
        kLeaving,   // text or data has ended, and more of it may be on its way
        kFinished,  // the firmware has not read all of the answer
    };

    // Whatever has changed at the channel.
    void work() {
        watch_dtr();
        if (!end_.other_attached()) return close();
        do {
            flush();
        } while (advance());
    }

    void close() {
        line_.clear();
        text_.clear();
        output_.clear();
        unsolicited_.clear();
        if (std::exchange(forwarded_, false)) withdraw_forwarded(port_);
        held_back_.stop();
        told_.stop();
        state_ = State::kIdle;
        end_.drive(kCd, false);
        while (!input().empty()) end_.drop(input().size());
    }

    void watch_dtr() {
        const bool dtr = (end_.lines() & kDtr) != 0;
        if (dtr == std::exchange(dtr_, dtr)) return;
        if (device_ == 0) tell_dtr(dtr);
        // Also when DTR rises: the program that asked for data or a prompt had left before it
        // began.
        if (state_ == State::kOnline) leave_data_mode();
        if (state_ == State::kPrompt) leave_prompt(false);
    }

    void write(std::string_view text) { output_ += text; }
    void flush() {
        const std::size_t taken =
            end_.write({reinterpret_cast<const std::uint8_t*>(output_.data()), output_.size()});
        output_.erase(0, taken);
    }

    // False when there is nothing to do until something changes.
    bool advance() {
        switch (state_) {
            case State::kIdle:
                return take_line() || show_unsolicited();
            case State::kPrompt:
                return take_text();
            case State::kOnline:
                return return_data();
            case State::kLeaving:
                return drop_input();
            case State::kFinished:
                if (!output_.empty() || end_.unread() != 0) return false;
                state_ = State::kIdle;
                tell_parser_state(port_, kM2mIdle, failed_ ? 1 : 0);
                return true;
            case State::kRunning:
                return false;
        }
        return false;
    }

    std::string_view input() {
        const std::size_t count = end_.peek(input_);
        return {reinterpret_cast<const char*>(input_.data()), count};
    }

    bool show_unsolicited() {
        if (unsolicited_.empty() || !output_.empty()) return false;
        write(std::exchange(unsolicited_, {}));
        return true;
    }

    // ---- Lines

    bool take_line() {
        const std::string_view typed = input();
        if (typed.empty()) return false;
        const std::size_t length = std::min(typed.find(kEnter), typed.size());
        const bool ended = length < typed.size();
        // One character more than allowed tells that there were too many.
        line_ += typed.substr(0, std::min(length, kLongestLine + 1 - line_.size()));
        end_.drop(length + ended);
        if (ended) run_line(std::exchange(line_, {}));
        return true;
    }

    // What stands before AT counts for nothing, and neither does a line without it.
    void run_line(std::string line) {
        std::size_t begin = line.find("AT");
        begin = std::min(begin, line.find("at"));
        if (begin == std::string::npos && line.size() <= kLongestLine) return;
        tell_parser_state(port_, kM2mRunning);
        state_ = State::kRunning;
        if (line.size() > kLongestLine) return finish(kError);
        running_ = line.substr(begin + 2);
        rest_ = running_;
        go_on(kOk);
    }

    // The result of one command, then the next.
    void go_on(Result result) {
        state_ = State::kRunning;
        while (result.kind == Result::kOk) {
            rest_.remove_prefix(std::min(rest_.find_first_not_of(" ;\n"), rest_.size()));
            if (rest_.empty()) break;
            result = run_command();
        }
        if (result.kind != Result::kLater) finish(result);
    }

    Result run_command() {
        ParsedCommand parsed;
        has_said_ = false;
        if (!take_command(rest_, parsed)) return kError;
        if (is_forwarded(parsed.name) && !keeps(parsed)) {
            forwarded_ = true;
            forward({port_, parsed.operation, parsed.name, std::move(parsed.parameters)});
            return kLater;
        }
        const RunCommand run = find_command(parsed.name);
        if (run == nullptr) return kError;
        return run({*this, parsed.operation, parsed.name, std::move(parsed.parameters)});
    }

    // The firmware answers every +CFUN with a reset, so it gets only the form that asks for one.
    static bool keeps(const ParsedCommand& command) {
        if (command.name != "+CFUN") return false;
        const auto& parameters = command.parameters;
        return command.operation != kAtSet || parameters.size() < 2 || parameters[1] != "1";
    }

    void finish(Result result) {
        write(framed(final_text(result)));
        failed_ = result.kind != Result::kOk;
        state_ = State::kFinished;
    }

    // ---- Text and data

    bool take_text() {
        const std::string_view typed = input();
        if (typed.empty()) return false;
        const std::size_t length =
            std::min(typed.find_first_of(std::string{kSend, kGiveUp}), typed.size());
        const bool ended = length < typed.size();
        const bool sent = ended && typed[length] == kSend;
        text_ += typed.substr(0, std::min(length, kLongestLine + 1 - text_.size()));
        end_.drop(length + ended);
        if (!ended) return true;
        leave_prompt(sent);
        return true;
    }
    void leave_prompt(bool sent) {
        answer_after_telling(kM2mPromptClosed, [this, sent] { use_text(sent); });
    }

    // A host that has read the answer types a command. Until the firmware knows that text or data
    // has ended, it takes that for more of it. What comes meanwhile is dropped, until all queues on
    // the way are empty: it would be run as commands.
    void answer_after_telling(m2m_parser_state now, std::function<void()> answer) {
        tell_parser_state(port_, now);
        state_ = State::kLeaving;
        answer_ = std::move(answer);
        wait_for_silence();
    }

    void wait_for_silence() {
        waits_before_ = hw::clock_waits();
        times_left_ = kMostTimes;
        told_.start(kTellMs);
    }

    bool drop_input() {
        const std::size_t count = input().size();
        if (count == 0) return false;
        end_.drop(count);
        wait_for_silence();
        return true;
    }

    void use_text(bool is_sent) {
        const auto take = std::exchange(take_text_, nullptr);
        std::string text = std::exchange(text_, {});
        if (text.starts_with('\n')) text.erase(0, 1);  // of a host that ends its lines with both
        go_on(is_sent ? take(*this, std::move(text)) : kOk);
    }

    // Every byte comes back, up to three plus signs in a row. `text_` holds those that have come,
    // for a second at most.
    bool return_data() {
        if (!output_.empty()) return false;
        const std::string_view data = input();
        if (data.empty()) return false;
        std::size_t used = 0;
        while (used < data.size() && text_ != kEscape) {
            if (data[used] == '+') {
                text_ += data[used++];
                continue;
            }
            const std::size_t end = std::min(data.find('+', used), data.size());
            held_back_.stop();
            write(std::exchange(text_, {}));
            write(data.substr(used, end - used));
            used = end;
        }
        end_.drop(used);
        if (text_ == kEscape) {
            leave_data_mode();
        } else if (!text_.empty()) {
            held_back_.start(kHoldPlusMs);
        }
        return true;
    }

    void leave_data_mode() {
        held_back_.stop();
        text_.clear();
        end_.drive(kCd, false);
        answer_after_telling(kM2mCommand, [this] { finish(kOk); });
    }

    const std::uint16_t channel_port_;
    const std::uint32_t port_;
    const std::uint32_t device_;
    ChannelEnd& end_;
    std::array<std::uint8_t, 4096> input_;

    State state_ = State::kIdle;
    std::string line_;       // being typed
    std::string running_;    // the line that runs
    std::string_view rest_;  // of it
    std::string text_;       // behind a prompt, or plus signs in data mode
    Timer held_back_{[this] {
        write(std::exchange(text_, {}));
        work();
    }};
    std::function<Result(Terminal&, std::string text)> take_text_;
    std::function<void()> answer_;
    std::uint32_t waits_before_ = 0;
    std::uint32_t times_left_ = 0;
    Timer told_{[this] {
        const bool is_busy = hw::clock_waits() == waits_before_;
        if (is_busy && --times_left_ != 0) return told_.start(kTellMs);
        answer_();
        work();
    }};
    std::string output_;  // not yet in the channel
    std::string unsolicited_;
    bool has_said_ = false;
    bool forwarded_ = false;
    bool failed_ = false;
    bool dtr_ = false;
};

std::vector<std::unique_ptr<ChannelTerminal>>& terminals() {
    static auto& all = *new std::vector<std::unique_ptr<ChannelTerminal>>;
    return all;
}

ChannelTerminal* find(std::uint32_t port) {
    for (const auto& terminal : terminals()) {
        if (terminal->port() == port || terminal->channel_port() == port) return terminal.get();
    }
    return nullptr;
}

Action read_text_step(Words& words) {
    ChannelTerminal* terminal = find(static_cast<std::uint32_t>(words.number(0, 0xFFFF)));
    if (terminal == nullptr) return nullptr;
    return [terminal, line = framed(words.rest())] { terminal->unsolicited(line); };
}

}  // namespace

void broadcast(std::string_view line) {
    for (const auto& terminal : terminals()) terminal->unsolicited(framed(line));
}

void at_start() {
    // By device.
    constexpr std::pair<std::uint16_t, std::uint32_t> kPorts[] = {
        {1025, 6}, {1045, 11}, {1035, 7}, {1036, 8}, {1037, 9}};
    std::uint32_t device = 0;
    for (const auto& [channel_port, port] : kPorts) {
        terminals().push_back(std::make_unique<ChannelTerminal>(channel_port, port, device++));
    }

    listen_to_forwarding({
        .text =
            [](std::uint32_t port, std::string_view text) {
                if (auto* terminal = find(port)) terminal->forwarded_text(text);
            },
        .done =
            [](std::uint32_t port, bool success) {
                if (auto* terminal = find(port)) terminal->forwarded_done(success);
            },
        .unsolicited =
            [](std::string_view text) {
                for (const auto& terminal : terminals()) terminal->unsolicited(text);
            },
    });
    listen([](Change change) {
        if (change == Change::kNetwork) network_changed();
    });
    message_stored = [](std::uint32_t storage, std::uint32_t index) {
        if (at_setting("+CNMI") == 0) return;
        broadcast("+CMTI: \"" + std::string(storage == kWmsSim ? "SM" : "ME") + "\"," +
                  std::to_string(index));
    };
    add_step("text", read_text_step);
}

}  // namespace modem
