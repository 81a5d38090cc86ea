/*
 * Gives a parser each sample unchanged, then damaged copies, until the test fails or the count is
 * reached. A damaged input is a sample with one to four random changes, drawn from a generator
 * that starts from the seed in each run, so equal seeds and samples give equal inputs. The input
 * being parsed is kept in `current`, which the death callbacks print.
 */
#include "platform/testing/mutate/mutate.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <memory>
#include <random>

#ifdef __SANITIZE_ADDRESS__
#include <sanitizer/common_interface_defs.h>
#endif

namespace testing_mutate {
namespace {

constexpr std::size_t kLongest = 20'000;
constexpr unsigned kMostChanges = 4;
constexpr std::string_view kMark = "<>";  // between the packets of a row
constexpr std::size_t kMostPackets = 12;

// What lengths, counts and separators are at their edges.
using namespace std::string_view_literals;
// Those with a zero byte need the suffix sv: without it the view would end at the first zero, and
// the first entry would be empty.
constexpr std::string_view kEdges[] = {
    "\0"sv,
    "\x01",
    "\x7F",
    "\x80",
    "\xFF",
    "\xFF\xFF",
    "\0\0"sv,
    "\r\n",
    "\"",
    ",",
    "/",
    "%s%n",
    "-1",
    "65536",
    "2147483648",
    "4294967296",
    "1e999",
    "99999999999999999999",
    "\xFF\xFF\xFF\xFF",
    "\x7F\xFF\xFF\xFF",
    "\xFF\xFF\xFF\x7F",
    "\0\0\0\x80"sv,
};

// An empty input still has a pointer, so it is told apart from no run at all.
std::string_view current;  // null between runs

void tell_current() {
    if (current.data() == nullptr) return;
    std::fputs("the mutated input was: ", stderr);
    // Unsigned, since a plain char of 0x80 may be negative and would print as ffffff80.
    for (const unsigned char byte : current) std::fprintf(stderr, "%02x", byte);
    std::fputs("\n", stderr);
}

// Text without digits counts as 0, not as the usual value.
unsigned setting(const char* name, unsigned usual) {
    const char* text = std::getenv(name);
    return text != nullptr ? std::strtoul(text, nullptr, 10) : usual;
}

class Mutator {
  public:
    Mutator(const std::vector<std::string>& samples, unsigned seed)
        : samples_(samples), random_(seed) {}

    std::string next() {
        std::string input = sample();
        for (unsigned left = 1 + below(kMostChanges); left != 0; --left) change(input);
        input.resize(std::min(input.size(), kLongest));
        return input;
    }

  private:
    // mt19937 gives the same numbers with every standard library, which the standard's
    // distributions do not promise. The limit must not be 0, so there has to be a sample.
    std::size_t below(std::size_t limit) { return random_() % limit; }
    const std::string& sample() { return samples_[below(samples_.size())]; }

    void change(std::string& input) {
        // May be the end of the input: a replacement there appends, and an erasure does nothing.
        const std::size_t at = below(input.size() + 1);
        const std::size_t length = 1 + below(below(2) == 0 ? 4 : 64);
        const std::string_view edge = kEdges[below(std::size(kEdges))];
        const char byte = at < input.size() ? input[at] : '\0';
        const std::string& other = sample();
        switch (below(10)) {
            case 0:
                input.replace(at, 1, 1, static_cast<char>(byte ^ 1 << below(8)));
                return;
            case 1:
                // Adds from -4 to 4 and wraps: 0x02 can become 0xFE.
                input.replace(at, 1, 1, static_cast<char>(byte + below(9) - 4));
                return;
            case 2:
                input.replace(at, 1, 1, static_cast<char>(random_()));
                return;
            case 3:
                input.replace(at, edge.size(), edge);
                return;
            case 4:
                input.insert(at, edge);
                return;
            case 5:
                input.erase(at, length);
                return;
            case 6:
                input.resize(at);
                return;
            case 7:
                input.insert(at, other.substr(below(other.size() + 1), length));
                return;
            case 8:
                input.replace(at, input.npos, other.substr(below(other.size() + 1)));
                return;
            default:
                repeat(input, at, length);
        }
    }

    // Makes long fields and deep nesting.
    void repeat(std::string& input, std::size_t at, std::size_t length) {
        const std::string piece = input.substr(at, length);
        std::string many;
        // From 1 to 256 copies: a piece of 64 bytes can add 16384.
        for (std::size_t left = std::size_t{1} << below(9); left != 0; --left) many += piece;
        input.insert(at, many);
    }

    const std::vector<std::string>& samples_;
    std::mt19937 random_;
};

}  // namespace

void run(const std::vector<std::string>& samples,
         const std::function<void(std::string_view input)>& parse, unsigned count) {
#ifdef __SANITIZE_ADDRESS__
    __sanitizer_set_death_callback(tell_current);
#endif
    std::at_quick_exit(tell_current);  // a fatal error
    Mutator mutator(samples, setting("MUTATE_SEED", 1));
    const std::size_t all = samples.size() + setting("MUTATE_COUNT", count);
    for (std::size_t i = 0; i < all && !testing::Test::HasFailure(); ++i) {
        const std::string input = i < samples.size() ? samples[i] : mutator.next();
        // A block of the exact size: a string has a zero after its last byte, and a read of that
        // would go unnoticed.
        const std::unique_ptr<char[]> block(new char[input.size()]);
        current = {block.get(), input.copy(block.get(), input.size())};
        parse(current);
        if (testing::Test::HasFailure()) tell_current();
        // Cleared before the block is freed, or a later death would print freed memory.
        current = {};
    }
}

std::string row(std::initializer_list<std::string> packets) {
    std::string all;
    for (const std::string& packet : packets) all.append(all.empty() ? "" : kMark).append(packet);
    return all;
}

std::vector<std::string_view> packets_of(std::string_view input) {
    std::vector<std::string_view> packets;
    while (!input.empty() && packets.size() < kMostPackets) {
        // Without a mark the rest is the last packet. "ab<><>c" gives "ab" and "c": the empty one
        // between the marks is dropped.
        const std::size_t end = std::min(input.find(kMark), input.size());
        if (end != 0) packets.push_back(input.substr(0, end));
        input.remove_prefix(std::min(end + kMark.size(), input.size()));
    }
    return packets;
}

}  // namespace testing_mutate
