// Inside `xml`: cuts a text into tags and what stands between them. It copies nothing.
#pragma once

#include <cstdint>
#include <string_view>

enum xml_tag_kind : std::uint8_t {
    TAG_NONE = 0,
    TAG_OPEN = 2,
    TAG_SELF_CLOSED = 3,
    TAG_INSTR = 4,
    TAG_XML_COMMENT = 5,
    TAG_CDATA_SECTION = 6,
    TAG_DOCTYPE_DECL = 7,
    TAG_CLOSE = 8,
    TAG_TEXT_NODE = 9,
};

namespace xml {

enum Error : int {
    kNoError = 0,
    kMemory = -1,  // also a comment or the like that never ends, and a file that cannot be read
    kUnexpectedTagEnd = -2,
    kSyntax = -3,
    kUnexpectedEndOfFile = -4,
    kTextOutsideNode = -5,
    kUnexpectedNodeEnd = -6,
};
const char* error_name(int error);

inline constexpr std::string_view kCdataStart = "<![CDATA[";
inline constexpr std::string_view kCdataEnd = "]]>";

inline constexpr struct Entity {
    std::string_view name;
    char character;
} kEntities[] = {{"&lt;", '<'}, {"&gt;", '>'}, {"&quot;", '"'}, {"&apos;", '\''}, {"&amp;", '&'}};

// Writes at most as much as it reads, and no terminator. Answers the end of what it wrote.
char* decode_entities(std::string_view text, char* out);
bool is_white_space(std::string_view text);

struct Tag {
    xml_tag_kind kind = TAG_NONE;
    // Of an instruction, a comment or a CDATA section all of it; of a DOCTYPE what follows the
    // word.
    std::string_view name;
    std::string_view attributes;  // for `take_attribute`; they are well formed
    int attribute_count = 0;
};

struct Attribute {
    std::string_view name, value;  // with its entities
};
// Takes the first attribute from the rest of a tag, which ends in ">". False: there is none, and
// `*rest` begins with what stands there instead.
bool take_attribute(std::string_view* rest, Attribute* out);

// An error ends the scan. A tag that is neither `TAG_OPEN` nor `TAG_CLOSE` starts, and ends at
// once.
class Events {
  public:
    virtual Error start(const Tag& tag) = 0;
    virtual Error end(const Tag& tag) = 0;
    virtual Error text(std::string_view text) = 0;

  protected:
    ~Events() = default;
};

class Scanner {
  public:
    explicit Scanner(std::string_view text) : text_(text) {}

    Error scan(Events& events);
    int line() const;  // of the end of the tag that was read last

  private:
    Error take_tag(std::size_t start, Tag* tag);
    Error take_until(std::size_t from, std::string_view marker);
    Error report(const Tag& tag, Events& events);

    std::string_view text_;
    std::size_t at_ = 0;
    int depth_ = 0;
};

}  // namespace xml
