// The language in which tests and engineers tell the modem what happens: one step a line.
//
//     net home
//     at 5 net none      five seconds after the script was started
//     # a remark
//
// Every part of the modem adds its own steps. A step is read when the script is loaded, so a wrong
// line is found before anything runs.
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

namespace modem {

// What stands behind a step's name, read from left to right. What is missing or does not fit marks
// the reader.
class Words {
  public:
    explicit Words(std::string_view line) : left_(line) {}

    std::string_view word();
    std::int64_t number(std::int64_t least, std::int64_t most);  // 0x before a hexadecimal one
    double real(double least, double most);
    std::vector<std::uint8_t> hex();  // at least one byte
    std::string rest();               // all that is left, at least one character
    bool is(std::string_view text);   // takes the next word when it is this one

    void refuse() { ok_ = false; }
    bool ok() const { return ok_; }
    bool at_end() const;

  private:
    std::string_view left_;
    bool ok_ = true;
};

using Action = std::function<void()>;

// Gives what a step does. The line is wrong when it gives nothing, when a word did not fit or when
// words are left.
using ReadStep = std::function<Action(Words& words)>;

void add_step(std::string_view name, ReadStep read);
void add_setting(std::string_view name, ReadStep read);  // for `set NAME VALUE`

// Runs the script: steps without a time at once, the others later, in interrupt context. A wrong
// line: nothing runs, and `fault` says which line and why.
[[nodiscard]] bool run_script(std::string_view text, std::string* fault);

}  // namespace modem
