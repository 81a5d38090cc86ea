#include "core/systemdrivers/properties/generator/source.h"

#include <algorithm>
#include <charconv>
#include <optional>

namespace devices {
namespace {

std::string trimmed(const std::string& text) {
    const auto first = text.find_first_not_of(" \t\r");
    if (first == std::string::npos) return "";
    return text.substr(first, text.find_last_not_of(" \t\r") - first + 1);
}

std::string without_comment(const std::string& line) {
    bool quoted = false;
    for (std::size_t i = 0; i < line.size(); ++i) {
        if (line[i] == '"') quoted = !quoted;
        if (line[i] == '#' && !quoted) return line.substr(0, i);
    }
    return line;
}

// Takes the word in front of the first blank; the rest stays.
std::string take_word(std::string& text) {
    const auto end = std::min(text.find_first_of(" \t"), text.size());
    const std::string word = text.substr(0, end);
    text = trimmed(text.substr(end));
    return word;
}

std::optional<std::uint32_t> number(const std::string& text) {
    const bool hex = text.starts_with("0x");
    const char* first = text.data() + (hex ? 2 : 0);
    const char* last = text.data() + text.size();
    std::uint32_t value = 0;
    const auto [end, error] = std::from_chars(first, last, value, hex ? 16 : 10);
    if (error != std::errc() || end != last) return {};
    return value;
}

std::optional<std::string> quoted(const std::string& text) {
    if (text.size() < 2 || text.front() != '"' || text.back() != '"') return {};
    const std::string inside = text.substr(1, text.size() - 2);
    if (inside.find('"') != std::string::npos) return {};
    return inside;
}

// Numbers up to `highest`, with commas between them.
template <typename Element>
std::optional<Value> sequence(const std::string& text, std::uint32_t highest) {
    std::vector<Element> elements;
    for (std::size_t start = 0; start <= text.size() && !text.empty();) {
        const auto comma = std::min(text.find(',', start), text.size());
        const auto element = number(trimmed(text.substr(start, comma - start)));
        if (!element || *element > highest) return {};
        elements.push_back(static_cast<Element>(*element));
        start = comma + 1;
    }
    return Value(elements);
}

std::optional<Value> value_of(std::string text) {
    if (const auto found = number(text)) return Value(*found);
    if (const auto found = quoted(text)) return Value(*found);

    const std::string kind = take_word(text);
    if (kind == "words") return sequence<std::uint32_t>(text, ~0u);
    if (kind == "bytes") {
        const auto bytes = sequence<std::uint8_t>(text, 0xFF);
        // The blob counts them in one byte.
        if (bytes && std::get<Bytes>(*bytes).size() > 0xFF) return {};
        return bytes;
    }
    if (kind == "struct") {
        const std::string header = take_word(text);
        if (header.ends_with(".h") && !text.empty()) return Value(Structure{header, text});
    }
    return {};
}

class Parser {
  public:
    // Returns what is wrong with the line, or nothing.
    const char* line(std::string text) {
        const auto equals = text.find('=');
        if (equals != std::string::npos) {
            return property(trimmed(text.substr(0, equals)), trimmed(text.substr(equals + 1)));
        }
        const std::string keyword = take_word(text);
        if (keyword == "device") return start(text);
        if (keyword == "version") return variant(text);
        return "neither a device, a version nor NAME = VALUE";
    }

    bool started() const { return started_; }
    Device device;

  private:
    const char* start(const std::string& which) {
        if (started_) return "a file describes one device";
        const auto id = number(which);
        const auto name = quoted(which);
        if (!id && (!name || name->empty())) return "a device has a number or a quoted name";
        started_ = true;
        device.id = id.value_or(0);
        device.name = name.value_or("");
        return nullptr;
    }

    const char* variant(const std::string& which) {
        const auto version = number(which);
        if (!started_ || !version || *version > 0xFFFF) return "a version is a 16-bit number";
        device.variants.push_back({*version, {}});
        return nullptr;
    }

    const char* property(const std::string& name, const std::string& text) {
        if (!started_) return "the device comes first";
        const auto value = value_of(text);
        if (name.empty() || !value) return "no such value";
        auto& list =
            device.variants.empty() ? device.properties : device.variants.back().properties;
        for (const Property& other : list) {
            if (other.name == name) return "the property is there twice";
        }
        list.push_back({name, *value});
        return nullptr;
    }

    bool started_ = false;
};

}  // namespace

Device parse(const std::string& text, std::string& fault) {
    Parser parser;
    int count = 0;
    for (std::size_t start = 0; start < text.size();) {
        const auto end = std::min(text.find('\n', start), text.size());
        const std::string line = trimmed(without_comment(text.substr(start, end - start)));
        start = end + 1;
        ++count;
        if (line.empty()) continue;
        if (const char* wrong = parser.line(line)) {
            fault = std::to_string(count) + ": " + wrong;
            return {};
        }
    }
    fault = parser.started() ? "" : "1: no device";
    return parser.device;
}

}  // namespace devices
