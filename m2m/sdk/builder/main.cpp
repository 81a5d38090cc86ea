// Makes a module's image from its object:
//
//     module_image OBJECT IMAGE [debug] [start_priority=240] [start_stack=8192] ...
#include <charconv>
#include <cstdio>
#include <fstream>
#include <iterator>
#include <string_view>
#include <vector>

#include "platform/modules/image.h"

namespace {

struct Setting {
    std::string_view name;
    std::uint32_t& (*value)(modules::ImageSettings& settings);
};
constexpr Setting kSettings[] = {
    {"flags", [](modules::ImageSettings& s) -> std::uint32_t& { return s.flags; }},
    {"start_priority",
     [](modules::ImageSettings& s) -> std::uint32_t& { return s.start.priority; }},
    {"start_stack", [](modules::ImageSettings& s) -> std::uint32_t& { return s.start.stack_size; }},
    {"callback_priority",
     [](modules::ImageSettings& s) -> std::uint32_t& { return s.callbacks.priority; }},
    {"callback_stack",
     [](modules::ImageSettings& s) -> std::uint32_t& { return s.callbacks.stack_size; }},
};

bool apply(std::string_view text, modules::ImageSettings& settings) {
    if (text == "debug") {
        settings.flags |= modules::kStopsAtEntry;
        return true;
    }
    const auto equals = text.find('=');
    if (equals == text.npos) return false;
    const std::string_view value = text.substr(equals + 1);
    for (const Setting& setting : kSettings) {
        if (setting.name != text.substr(0, equals)) continue;
        const char* end = value.data() + value.size();
        const auto read = std::from_chars(value.data(), end, setting.value(settings));
        return read.ec == std::errc() && read.ptr == end;
    }
    return false;
}

int fail(const char* name, const char* why) {
    std::fprintf(stderr, "module_image: %s: %s\n", name, why);
    return 1;
}

}  // namespace

int main(int argc, char** argv) {
    if (argc < 3) {
        std::fputs("usage: module_image OBJECT IMAGE [SETTING=NUMBER ...]\n", stderr);
        return 2;
    }
    modules::ImageSettings settings;
    for (int i = 3; i < argc; ++i) {
        if (!apply(argv[i], settings)) return fail(argv[i], "not a setting");
    }
    std::ifstream in(argv[1], std::ios::binary);
    const std::vector<std::uint8_t> object{std::istreambuf_iterator<char>(in), {}};
    if (object.empty()) return fail(argv[1], "cannot be read");

    const std::vector<std::uint8_t> image = modules::make_image(settings, object);
    if (!modules::check_image(image)) return fail(argv[2], "a setting is out of range");
    std::ofstream out(argv[2], std::ios::binary);
    out.write(reinterpret_cast<const char*>(image.data()), static_cast<long>(image.size()));
    out.close();
    return out ? 0 : fail(argv[2], "cannot be written");
}
