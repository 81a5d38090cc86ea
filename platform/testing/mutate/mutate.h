// Hostile input for the parsers of outside bytes: good samples, damaged at random.
//
//     testing_mutate::run({"GET / HTTP/1.1\r\n"}, [](std::string_view input) { parse(input); });
//
// The sanitisers are the judge. `./test` tries `count` inputs, always the same ones; for more, and
// others:
//
//     MUTATE_COUNT=1000000 MUTATE_SEED=7 ctest --test-dir build/tests -R Mutated --timeout 3600
//
// The input that ends the process is printed in hexadecimal, to be kept as a row of a table.
#pragma once

#include <functional>
#include <string>
#include <string_view>
#include <vector>

namespace testing_mutate {

// The samples themselves come first. An input ends where its block of memory does. It stops at the
// first failure of the test, and says for which input.
void run(const std::vector<std::string>& samples,
         const std::function<void(std::string_view input)>& parse, unsigned count = 2000);

// Where one packet prepares the next, an input is a row of them.
std::string row(std::initializer_list<std::string> packets);
std::vector<std::string_view> packets_of(std::string_view input);  // the first 12 with any bytes

}  // namespace testing_mutate
