// properties OUT.cpp FILE.device ...
#include <cstdio>
#include <set>

#include "core/systemdrivers/properties/generator/blob.h"

namespace {

std::string read(const char* path) {
    std::string text;
    if (std::FILE* file = std::fopen(path, "r")) {
        for (int byte; (byte = std::fgetc(file)) != EOF;) text += static_cast<char>(byte);
        std::fclose(file);
    }
    return text;
}

}  // namespace

int main(int count, char** arguments) {
    std::vector<devices::Device> all;
    std::set<std::pair<std::string, std::uint32_t>> known;
    for (int i = 2; i < count; ++i) {
        std::string fault;
        all.push_back(devices::parse(read(arguments[i]), fault));
        const devices::Device& device = all.back();
        if (fault.empty() && !known.emplace(device.name, device.id).second) {
            fault = "1: another file describes this device";
        }
        if (!fault.empty()) {
            std::fprintf(stderr, "%s:%s\n", arguments[i], fault.c_str());
            return 1;
        }
    }

    const std::string source = devices::source_of(devices::build(all));
    std::FILE* out = std::fopen(arguments[1], "w");
    if (out == nullptr) return 1;
    const bool written = std::fwrite(source.data(), 1, source.size(), out) == source.size();
    return std::fclose(out) == 0 && written ? 0 : 1;
}
