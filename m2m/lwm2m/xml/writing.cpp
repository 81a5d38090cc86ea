// From a description to its file.
#include <algorithm>
#include <cstdio>
#include <span>

#include "m2m/lwm2m/base/files.h"
#include "m2m/lwm2m/xml/description.h"
#include "m2m/m2mb/trace/trace.h"

TRACE_SOURCE("m2mb_lwm2m_xml", TC_LWM2M);

namespace xml {
namespace {

// Leaves "LWM2M" and "Object" open; `kTail` closes both, after "Resources", which `put_object`
// opens itself.
constexpr std::string_view kHeader =
    "<?xml version=\"1.0\" encoding=\"UTF-8\"?>\r\n"
    "\r\n"
    "<!-- An LwM2M object definition, written by the module's agent. -->\r\n"
    "\r\n"
    "<LWM2M xmlns:xsi=\"http://www.w3.org/2001/XMLSchema-instance\" "
    "xsi:noNamespaceSchemaLocation=\"LWM2M.xsd\">\r\n"
    "\t<Object ObjectType=\"MODefinition\">\r\n";
// "Description2" is written empty because `read_object` refuses a file without it.
constexpr std::string_view kTail =
    "\t\t</Resources>\r\n  \t\t<Description2></Description2>\r\n  \t</Object>\n  </LWM2M>\r\n";

// Without a buffer it only measures.
class Output {
  public:
    explicit Output(char* buffer = nullptr) : buffer_(buffer) {}
    std::size_t size() const { return size_; }

    void plain(std::string_view text) {
        // There is room only for what was measured before, and no terminator is added.
        if (buffer_ != nullptr) text.copy(buffer_ + size_, text.size());
        size_ += text.size();
    }

    template <typename... Numbers>
    void numbers(const char* format, Numbers... values) {
        // Longer lines would be cut. The longest one in use, "ObjectVersion" with 255.255, takes
        // 42 characters.
        char line[64];
        std::snprintf(line, sizeof line, format, values...);
        plain(line);
    }

    // The text, which may be null, takes the place of "%s".
    void text(std::string_view format, const char* text) {
        // The format must contain "%s"; it is cut in two there and never goes through printf, so a
        // "%" in the text does no harm.
        const std::size_t place = format.find("%s");
        plain(format.substr(0, place));
        for (; text != nullptr && *text != '\0'; ++text) {
            // The reverse of `decode_entities`: "a<b" is written as "a&lt;b", and the quotes and
            // "&" are replaced as well. Other characters go out one by one as they are.
            const Entity* entity = std::ranges::find(kEntities, *text, &Entity::character);
            plain(entity != std::end(kEntities) ? entity->name : std::string_view(text, 1));
        }
        plain(format.substr(place + 2));
    }

    void choice(std::string_view format, std::span<const char* const> texts, std::size_t value) {
        // A value beyond the table is written as its last text: with three texts, 7 gives the
        // third.
        text(format, texts[std::min(value, texts.size() - 1)]);
    }

  private:
    char* buffer_;
    std::size_t size_ = 0;
};

// Writes each element that `read_item` demands, even for a null text, which gives an empty element
// that can be read again.
void put_resource(Output& out, const Resource& resource) {
    out.numbers("\t\t\t<Item ID=\"%d\">\r\n", resource.id);
    out.text("\t\t\t\t<Name>%s</Name>\r\n", resource.name);
    out.choice("\t\t\t\t<Operations>%s</Operations>\r\n", kOperationsTexts, resource.operations);
    out.choice("\t\t\t\t<MultipleInstances>%s</MultipleInstances>\r\n", kSingleInstanceTexts,
               resource.single_instance);
    out.choice("\t\t\t\t<Mandatory>%s</Mandatory>\r\n", kMandatoryTexts, resource.mandatory);
    out.choice("\t\t\t\t<Type>%s</Type>\r\n", kTypeTexts, resource.type);
    out.text("\t\t\t\t<RangeEnumeration>%s</RangeEnumeration>\r\n", resource.range);
    out.text("\t\t\t\t<Units>%s</Units>\r\n", resource.units);
    out.text("\t\t\t\t<Description>%s</Description>\r\n", resource.description);
    out.plain("\t\t\t</Item>\r\n");
}

// Takes the output by value, so each call starts from what it was given, and answers the length.
// It runs once to measure and once to write, and must produce the same both times.
std::size_t put_object(Output out, const Object& object) {
    out.plain(kHeader);
    out.text("\t\t<Name>%s</Name>\r\n", object.name);
    out.text("\t\t<Description1>%s</Description1>\r\n", object.description);
    out.numbers("\t\t<ObjectID>%d</ObjectID>\r\n", object.id);
    out.text("\t\t<ObjectURN>%s</ObjectURN>\r\n", object.urn);
    out.numbers("\t\t<LWM2MVersion>%d.%d</LWM2MVersion>\r\n", object.lwm2m_version.major,
                object.lwm2m_version.minor);
    out.numbers("\t\t<ObjectVersion>%d.%d</ObjectVersion>\r\n", object.object_version.major,
                object.object_version.minor);
    out.choice("\t\t<MultipleInstances>%s</MultipleInstances>\r\n", kSingleInstanceTexts,
               object.single_instance);
    out.choice("\t\t<Mandatory>%s</Mandatory>\r\n", kMandatoryTexts, object.mandatory);
    out.plain("\t\t<Resources>\r\n");
    for_each_resource(object, [&](const Resource& resource) { put_resource(out, resource); });
    out.plain(kTail);
    return out.size();
}

}  // namespace

bool write_object(const Object& object, const char* file) {
    // The first run, without a buffer, gives the exact size. The second fills the buffer, and its
    // answer is the length of the file. The object must not change between the two.
    const m2mb::Ptr<char[]> text(static_cast<char*>(m2mb_os_malloc(put_object(Output(), object))));
    if (text == nullptr ||
        !lwm2m::replace_file(file, text.get(), put_object(Output(text.get()), object), kMode)) {
        TRACE(ERROR, "write fail");
        return false;
    }
    TRACE(LOG, "write ok");
    return true;
}

}  // namespace xml
