/*
 * Walks once through a text from "<" to "<" and reports to an `Events` what it finds, in the order
 * of the text. For each tag `scan` first hands over the text before it, then `take_tag` settles
 * where the tag ends and what kind it is, and `report` turns it into a start, an end or both. The
 * position `at_` is shared by these steps, and `take_tag` may push it further. Only the depth of
 * open tags is kept here; whether a closing tag has the right name is left to the `Events`.
 */
#include "m2m/lwm2m/xml/scanner.h"

#include <algorithm>
#include <iterator>

#include "m2m/m2mb/trace/trace.h"

TRACE_SOURCE("m2mb_lwm2m_xml", TC_LWM2M);

namespace xml {
namespace {

// Not in the table below, since its end depends on whether it has a part in brackets.
constexpr std::string_view kDoctype = "<!DOCTYPE";
constexpr struct {
    std::string_view start, end;
    xml_tag_kind kind;
} kSpecialTags[] = {
    {"<?", "?>", TAG_INSTR},
    {"<!--", "-->", TAG_XML_COMMENT},
    {kCdataStart, kCdataEnd, TAG_CDATA_SECTION},
};

bool is_space(char one) { return one == ' ' || (one >= '\t' && one <= '\r'); }
bool ends_word(char one) { return is_space(one) || one == '/' || one == '>'; }

// Takes everything if no character passes the test.
template <typename Test>
std::string_view take_up_to(std::string_view* rest, Test is_end) {
    const std::string_view taken(rest->begin(), std::ranges::find_if(*rest, is_end));
    rest->remove_prefix(taken.size());
    return taken;
}

void skip_space(std::string_view* rest) {
    take_up_to(rest, [](char one) { return !is_space(one); });
}

bool skip(std::string_view* rest, char wanted) {
    if (!rest->starts_with(wanted)) return false;
    rest->remove_prefix(1);
    return true;
}

// `whole` goes from "<" to the first ">".
Error recognise_element(std::string_view whole, Tag* tag) {
    std::string_view rest = whole.substr(1);
    const bool closes = skip(&rest, '/');
    // For a closing tag, what stands between the name and ">" is ignored.
    tag->name = take_up_to(&rest, ends_word);
    if (closes) {
        tag->kind = TAG_CLOSE;
        return kNoError;
    }
    tag->attributes = rest;
    // Counts on a copy, so `tag->attributes` still begins at the first one and can be gone through
    // again. In `<a b=1/>` one attribute is taken and "/>" is left, which makes it
    // `TAG_SELF_CLOSED`. Any other remainder means that something was no attribute.
    for (Attribute attribute; take_attribute(&rest, &attribute);) ++tag->attribute_count;
    if (rest != ">" && rest != "/>") {
        TRACE(ERROR, "WE SHOULD NOT BE HERE! - [%.*s]", int(std::min(whole.size(), 200u)),
              whole.data());
        return kSyntax;
    }
    tag->kind = rest == ">" ? TAG_OPEN : TAG_SELF_CLOSED;
    return kNoError;
}

}  // namespace

const char* error_name(int error) {
    constexpr const char* kNames[] = {"MEMORY",
                                      "UNEXPECTED_TAG_END",
                                      "SYNTAX",
                                      "UNEXPECTED_END_OF_FILE",
                                      "TEXT_OUTSIDE_NODE",
                                      "UNEXPECTED_NODE_END"};
    // The names stand in the order of the values, from -1 down: `kSyntax`, -3, gives index 2.
    // `kNoError` is outside the range and so "UNKNOWN".
    return error <= kMemory && error >= kUnexpectedNodeEnd ? kNames[kMemory - error] : "UNKNOWN";
}

// Each round copies up to the next "&" and then one entity. "a&lt;b" becomes "a<b". An unknown
// entity keeps its "&" and goes on as plain text. What was decoded is not looked at again, so
// "&amp;lt;" ends as "&lt;".
char* decode_entities(std::string_view text, char* out) {
    for (;;) {
        const std::size_t plain = text.copy(out, text.find('&'));
        out += plain;
        text.remove_prefix(plain);
        if (text.empty()) return out;
        const Entity* entity = std::ranges::find_if(
            kEntities, [&](const Entity& one) { return text.starts_with(one.name); });
        const bool is_known = entity != std::end(kEntities);
        *out++ = is_known ? entity->character : '&';
        text.remove_prefix(is_known ? entity->name.size() : 1);
    }
}

bool is_white_space(std::string_view text) { return std::ranges::all_of(text, is_space); }

bool take_attribute(std::string_view* rest, Attribute* out) {
    skip_space(rest);
    // Works on a copy, so a failure leaves `*rest` at the first character that is not a space,
    // where the caller looks for ">" or "/>".
    std::string_view text = *rest;
    out->name = take_up_to(&text, [](char one) { return one == '=' || is_space(one); });
    skip_space(&text);
    if (!skip(&text, '=')) return false;
    skip_space(&text);
    // There is a character to look at, because the ">" that ends the tag is still to come.
    const char quote = text.front();
    if (skip(&text, '"') || skip(&text, '\'')) {
        out->value = take_up_to(&text, [&](char one) { return one == quote; });
        if (!skip(&text, quote)) return false;
    } else {
        out->value = take_up_to(&text, ends_word);
    }
    *rest = text;
    return true;
}

Error Scanner::scan(Events& events) {
    for (std::size_t start; (start = text_.find('<', at_)) != text_.npos;) {
        const std::string_view before = text_.substr(at_, start - at_);
        // Without a ">" this becomes the end of the text, and `take_tag` then answers `kSyntax`.
        at_ = std::min(text_.find('>', start), text_.size() - 1) + 1;
        Error error = before.empty() ? kNoError : events.text(before);
        Tag tag;
        if (error == kNoError) error = take_tag(start, &tag);
        if (error == kNoError) error = report(tag, events);
        if (error != kNoError) return error;
    }
    // Text after the last tag is not reported: it must be white space, and every tag that was
    // opened must have been closed.
    const bool is_whole = depth_ == 0 && is_white_space(text_.substr(at_));
    at_ = text_.size();
    return is_whole ? kNoError : kUnexpectedEndOfFile;
}

int Scanner::line() const { return 1 + std::ranges::count(text_.substr(0, at_), '\n'); }

// What has been read ends at the tag's first ">", or with the text.
Error Scanner::take_tag(std::size_t start, Tag* tag) {
    // Evaluated anew at each call, since `take_until` moves `at_`.
    const auto whole = [&] { return text_.substr(start, at_ - start); };
    if (!whole().ends_with('>')) return kSyntax;
    for (const auto& special : kSpecialTags) {
        if (!whole().starts_with(special.start)) continue;
        // The search starts behind the opening mark, so "<!-->" does not end itself. In "<!-- a >
        // b -->" the first ">" is inside, and this moves on to the real end.
        const Error error = take_until(start + special.start.size(), special.end);
        tag->kind = special.kind;
        tag->name = whole();
        return error;
    }
    if (!whole().starts_with(kDoctype)) return recognise_element(whole(), tag);

    // A "[" before the first ">" opens a part with tags of its own, so only "]>" ends it:
    // `<!DOCTYPE a [<!ENTITY b "c">]>` is one tag.
    const std::string_view marker = whole().find('[') != text_.npos ? "]>" : ">";
    if (const Error error = take_until(start, marker)) return error;
    tag->kind = TAG_DOCTYPE_DECL;
    tag->name = whole().substr(kDoctype.size());
    tag->name.remove_suffix(marker.size());
    return kNoError;
}

Error Scanner::take_until(std::size_t from, std::string_view marker) {
    const std::size_t found = text_.find(marker, from);
    at_ = found != text_.npos ? found + marker.size() : text_.size();
    return found != text_.npos ? kNoError : kMemory;
}

Error Scanner::report(const Tag& tag, Events& events) {
    if (tag.kind == TAG_CLOSE) {
        --depth_;
        return events.end(tag);
    }
    if (const Error error = events.start(tag)) return error;
    if (tag.kind != TAG_OPEN) return events.end(tag);
    // Only after a start that succeeded. The other kinds have had their end by now and leave the
    // depth as it is.
    ++depth_;
    return kNoError;
}

}  // namespace xml
