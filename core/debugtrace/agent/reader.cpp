// The sources of lines, the log and the run.
#include <algorithm>
#include <cstdarg>
#include <cstdio>
#include <utility>

#include "core/debugtrace/agent/agent.h"
#include "core/debugtrace/agent/parser.h"
#include "core/kernel/threads.h"
#include "core/kernel/time_counts.h"
#include "core/services/msg/msg.h"
#include "core/storage/efs/efs.h"

namespace debug_agent {
namespace {

constexpr char kOtherScript[] = "/debugagent/agent_cfg1.txt";
constexpr char kLogFile[] = "/debugagent/agent_log.txt";
constexpr std::size_t kDeepest = 4;
constexpr std::size_t kLongestLine = 128;
constexpr std::size_t kLongestLog = 65'536;
// The run is part of the start, which the watchdog ends after 40 seconds.
constexpr std::uint32_t kAllDelaysMs = 10'000;

enum ReaderCode : std::uint8_t { kRead = 0, kBadSource = 2, kTooDeep = 4, kUnreadable = 5 };

// A tool may write a script between the two marks of a built image.
constinit auto built_in = [] {
    constexpr std::string_view kHead =
        "#DEBUG_AGENT_CONFIG_BUFFER_START\nstartup agent_cfg_def.txt\nend\n";
    constexpr std::string_view kTail = "#DEBUG_AGENT_CONFIG_BUFFER_END\n";
    std::array<char, 6174> text{};
    text.fill('#');
    std::ranges::copy(kHead, text.begin());
    for (std::size_t at = kHead.size() + 75; at < text.size(); at += 76) text[at] = '\n';
    std::ranges::copy(kTail, text.end() - kTail.size());
    return text;
}();

class Source {
  public:
    bool open(std::uint8_t kind) {
        *this = {};
        if (kind == kDebugAgentBuiltIn) {
            note(kInformation, "Using buffered cfg");
            unread_ = {built_in.data(), built_in.size()};
            return true;
        }
        file_ =
            efs_open(kind == kDebugAgentDefaultFile ? kDebugAgentScript : kOtherScript, kEfsRead);
        return file_ >= 0;
    }
    void close() {
        if (file_ >= 0) efs_close(file_);
    }

    // Nothing at its end.
    std::optional<std::string_view> next_line() {
        std::size_t length = 0;
        while (fill()) {
            const char next = unread_.front();
            unread_.remove_prefix(1);
            if (std::exchange(previous_, next) == '\r' && next == '\n') continue;
            if (next == '\r' || next == '\n') return count(length);
            if (length < line_.size()) line_[length++] = next;
        }
        if (length == 0 || has_failed_) return std::nullopt;
        return count(length);
    }
    std::uint16_t lines() const { return lines_; }
    bool has_failed() const { return has_failed_; }

  private:
    bool fill() {
        if (!unread_.empty() || file_ < 0) return !unread_.empty();
        const int count = efs_read(file_, piece_.data(), piece_.size());
        has_failed_ = count < 0;
        unread_ = {piece_.data(), static_cast<std::size_t>(std::max(count, 0))};
        return count > 0;
    }
    std::string_view count(std::size_t length) {
        ++lines_;
        return {line_.data(), length};
    }

    int file_ = -1;
    bool has_failed_ = false;
    char previous_ = 0;
    std::uint16_t lines_ = 0;
    std::string_view unread_;
    std::array<char, 256> piece_;
    std::array<char, kLongestLine> line_;
};

struct {
    std::array<Source, kDeepest> sources;
    std::size_t depth;
    ReaderCode fault;
    std::uint32_t delayed_ms;
    int log = -1;
    std::size_t logged;
} run;

void open_log() {
    efs_mkdir("/debugagent", 0770);
    run.logged = 0;
    run.log = efs_open(kLogFile, kEfsWrite | kEfsCreate | kEfsTruncate, 0660);
    if (run.log >= 0) return;
    note(kError, "Agent unable to open a log file.");
    note(kError, "No log generated, cannot open file.");
}

bool fail(ReaderCode code) {
    run.fault = code;
    return false;
}

Code run_line(std::string_view line) {
    Instruction instruction(line);
    if (instruction.is_empty()) return kDone;
    note(kInformation, "Instruction: %.*s", int(line.size()), line.data());
    const Code code = instruction.ok() ? execute(instruction) : instruction.code();
    instruction.tell_error(code);
    return code;
}

void run_sources(debug_agent_result& result) {
    while (run.depth != 0 && run.fault == kRead && result.parser == kDone) {
        Source& source = run.sources[run.depth - 1];
        const auto line = source.next_line();
        result.place = static_cast<std::uint16_t>(run.depth << 12 | (source.lines() & 0xFFF));
        if (line) {
            result.parser = run_line(*line);
        } else if (source.has_failed()) {
            note(kError, "Cfg buffer read error");
            fail(kUnreadable);
        } else {
            end_source();
        }
    }
    if (run.fault == kRead && result.parser == kDone) return note(kAlways, "Config done.");
    note(kError, "Agent aborted on err: reader %d, parser %d", run.fault, result.parser);
}

}  // namespace

void note(Level level, const char* format, ...) {
    char text[kLongestLine + 64];
    std::va_list arguments;
    va_start(arguments, format);
    const std::size_t length = std::min<std::size_t>(
        std::max(std::vsnprintf(text, sizeof text, format, arguments), 0), sizeof text - 1);
    va_end(arguments);

    if (level == kTrace) return MSG_TEXT(kMsgLow, "%s", text);
    level == kError ? MSG_TEXT(kMsgError, "%s", text) : MSG_TEXT(kMsgHigh, "%s", text);
    // A long script does not fill the file system; how it ended is always told.
    if (run.log < 0 || (run.logged > kLongestLog && level > kError)) return;
    text[length] = '\n';
    efs_write(run.log, text, length + 1);
    run.logged += length + 1;
}

bool include(std::uint8_t source) {
    if (source < kDebugAgentBuiltIn || source > kDebugAgentOtherFile) {
        note(kError, "No Cfg file specified.");
        return fail(kBadSource);
    }
    if (run.depth == kDeepest) {
        note(kError, "Cfg files supported exceeded (max is %d).", int{kDeepest});
        return fail(kTooDeep);
    }
    if (!run.sources[run.depth].open(source)) {
        note(kError, "Cfg buffer read error");
        return fail(kUnreadable);
    }
    ++run.depth;
    return true;
}

void end_source() { run.sources[--run.depth].close(); }

void delay(std::uint32_t ms) {
    ms = std::min(ms, kAllDelaysMs - run.delayed_ms);
    run.delayed_ms += ms;
    if (ms != 0) kron_thread_sleep_ticks(ms * kKronCountsPerMs);
}

}  // namespace debug_agent

int debug_agent_run(std::uint8_t source, debug_agent_result* result) {
    using namespace debug_agent;
    *result = {};
    run.fault = kRead;
    run.delayed_ms = 0;
    open_log();
    note(kAlways, "Agent starting config.");
    if (include(source)) {
        run_sources(*result);
    } else {
        note(kError, "Agent aborted reader error %d.", run.fault);
    }
    while (run.depth != 0) end_source();
    if (run.log >= 0) efs_close(std::exchange(run.log, -1));
    result->reader = run.fault;
    return result->reader != kRead ? result->reader : result->parser;
}

void debugagentconfiginit() {
    debug_agent_result result;
    debug_agent_run(kDebugAgentBuiltIn, &result);
}
