#include "m2m/m2mb/appmng/arguments.h"

#include <algorithm>
#include <cstdio>

std::uint32_t argument_count(std::string_view arguments) {
    if (arguments.empty()) return 0;
    return static_cast<std::uint32_t>(std::ranges::count(arguments, ',')) + 1;
}

std::string_view argument_at(std::string_view arguments, std::uint32_t index) {
    if (index == 0 || index > argument_count(arguments)) return {};
    while (--index != 0) arguments.remove_prefix(arguments.find(',') + 1);
    return arguments.substr(0, arguments.find(','));
}

bool set_argument(char (&arguments)[kAppArgumentsSize], std::uint32_t index,
                  std::string_view text) {
    if (index == 0) return false;
    const std::string_view old = arguments;
    const std::uint32_t count = argument_count(old);
    std::string_view before = old, after;
    if (index <= count) {
        const std::string_view replaced = argument_at(old, index);
        const std::size_t start = replaced.data() - old.data();
        before = old.substr(0, start);
        after = old.substr(start + replaced.size());
    }
    char changed[kAppArgumentsSize];
    const int size = std::snprintf(changed, sizeof changed, "%.*s%s%.*s%.*s", int(before.size()),
                                   before.data(), index > count && count != 0 ? "," : "",
                                   int(text.size()), text.data(), int(after.size()), after.data());
    if (size >= static_cast<int>(sizeof changed)) return false;
    std::copy_n(changed, size + 1, arguments);
    return true;
}
