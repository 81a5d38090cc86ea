// What the parts of the agent share.
#pragma once

#include <array>
#include <cstdint>
#include <initializer_list>
#include <optional>
#include <string_view>

namespace debug_agent {

// ---- The log

enum Level : std::uint8_t { kAlways, kError, kResult, kInformation, kTrace };
[[gnu::format(printf, 2, 3)]] void note(Level level, const char* format, ...);

// ---- Instructions

enum Code : std::uint8_t {
    kDone = 0,
    kBadFormat = 2,
    kMissing = 3,
    kNotSupported = 4,
    kFailed = 5
};

// A line's words, taken from left to right. Once one is missing or wrong, `code` says so.
class Instruction {
  public:
    explicit Instruction(std::string_view line);

    bool is_empty() const { return count_ == 0; }
    bool has_more() const { return next_ < count_; }
    bool ok() const { return code_ == kDone; }
    Code code() const { return code_; }

    const char* word();                                     // "" when there is none
    std::uint32_t number(std::uint32_t most = UINT32_MAX);  // 0x before a hexadecimal one
    std::size_t choice(std::initializer_list<std::string_view> keywords);
    void expect(std::string_view keyword) { choice({keyword}); }
    Code refuse();  // the word taken last

    void tell_error(Code code) const;

    std::uint32_t subsystem = 0;  // of those that name one

  private:
    void add(std::string_view& line);

    std::array<std::array<char, 80>, 12> words_{};
    std::size_t count_ = 0, next_ = 0;
    Code code_ = kDone;
};

struct Keyword {
    std::string_view text;
    Code (*handler)(Instruction& in);
};
// Calls the handler of the next word.
Code match(Instruction& in, std::initializer_list<Keyword> table);

Code execute(Instruction& in);

// ---- For the instructions that steer the run

bool include(std::uint8_t source);
void end_source();
void delay(std::uint32_t ms);

// ---- Subsystems. False, or nothing, when the setting cannot be made or read.

inline constexpr std::uint32_t kApps = 1, kRpm = 4, kAllSubsystems = 255;
std::optional<std::uint32_t> subsystem_named(std::string_view name);
const char* subsystem_text(std::uint32_t subsystem);

bool etm_set(std::uint32_t subsystem, bool on);
std::optional<std::uint32_t> etm_get(std::uint32_t subsystem);
bool etm_set_config(std::uint32_t subsystem, std::uint32_t config);
std::optional<std::uint32_t> etm_get_config(std::uint32_t subsystem);
bool swt_set(std::uint32_t subsystem, bool on);
std::optional<std::uint32_t> swt_get(std::uint32_t subsystem);
bool entity_set(std::uint32_t subsystem, std::uint8_t entity, bool on);
std::optional<std::uint32_t> entity_get(std::uint32_t subsystem, std::uint8_t entity);
bool swe_set(std::uint32_t subsystem, std::uint32_t event, std::uint32_t setting);
bool hwe_set(std::uint32_t subsystem, std::uint32_t operation, std::uint32_t address = 0,
             std::uint32_t value = 0);
std::optional<std::uint32_t> hwe_get(std::uint32_t subsystem);

}  // namespace debug_agent
