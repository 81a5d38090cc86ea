// The file "trusted" in the secure world's store: a line for each image or bare module that may be
// loaded, as sha256sum prints it. Lines that are no digest mean nothing, and are kept.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace secure {

inline constexpr char kTrustedFile[] = "trusted";

std::string digest_of(std::span<const std::uint8_t> image);  // SHA-256, in 64 small digits

class TrustedList {
  public:
    explicit TrustedList(const std::string& store);  // empty when there is no file

    bool has(std::string_view digest) const;
    bool has(std::string_view digest, std::string_view name) const;

    void set(std::string_view digest, std::string_view name);  // in place of that name's lines
    bool remove(std::string_view name);                        // false when it has none
    std::string text() const;

  private:
    struct Line {
        std::string text;
        std::string digest{}, name{};  // empty in a line that is no digest
    };
    static Line parse(std::string text);

    std::vector<Line> lines_;
};

}  // namespace secure
