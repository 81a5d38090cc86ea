/*
 * Turns LwM2M values into the lines of text that the host reads, built in a heap buffer. A
 * multiple resource is walked by recursion with a longer path for each instance, strings and
 * opaque data are cut into pieces, and other plain values take one line. A line goes to the
 * callback as soon as it is ready and is gone after the call, so an error can follow lines that
 * were already given. A failed allocation sticks to the text and turns later additions into
 * nothing, so a chain of them needs one check at its end.
 */
#include "m2m/at/lwm2m_client/lines.h"

#include <algorithm>
#include <cstdarg>
#include <cstdio>
#include <span>

#include "dataservices/iot_app/lwm2m/values/utils.h"
#include "m2m/at/forwarded/forwarded.h"
#include "m2m/at/lwm2m_client/parameters.h"
#include "m2m/at/param/param.h"

namespace lwm2m_at {
namespace {

// Spare room at each growth, so that short additions do not each allocate: the first 5 characters
// make a buffer of 133 bytes.
constexpr std::size_t kGrowth = 128;
// So that a piece can be typed back as it is.
constexpr std::size_t kCharactersInLine = kLongestParameter - 2,
                      kBytesInLine = kCharactersInLine / 2 - 1;

void add_plain(Text& line, const lwm2m_value& value) {
    switch (value.type) {
        case LWM2M_TYPE_INTEGER:
            line.add("%lld", static_cast<long long>(value.value.integer));
            break;
        case LWM2M_TYPE_FLOAT:
            line.add_float(value.value.number);
            break;
        case LWM2M_TYPE_BOOLEAN:
            line.add("%d", value.value.boolean != 0);
            break;
        case LWM2M_TYPE_OBJECT_LINK:
            // The object is in the upper 16 bits and its instance in the lower: 0x00030000 becomes
            // [3:0].
            line.add("[%d:%d]", value.value.link >> 16, value.value.link & 0xFFFF);
            break;
        default:  // an execute has no value
            break;
    }
}

int buffer_lines(const lwm2m_uri& path, const lwm2m_value& value,
                 const std::function<void(const char*)>& take) {
    std::span<const std::uint8_t> left(value.value.buffer.bytes, value.value.buffer.length);
    // Decided over the whole value, so that its pieces all have one type. A single byte that may
    // not be quoted sends a string out as hexadecimal opaque data.
    const bool is_text =
        value.type == LWM2M_TYPE_STRING && std::ranges::all_of(left, at_may_be_quoted);
    const std::size_t most = is_text ? kCharactersInLine : kBytesInLine;
    // The body runs at least once, so an empty value still gets its line.
    do {
        const auto piece = left.first(std::min(left.size(), most));
        left = left.subspan(piece.size());
        Text line;
        line.add_path(path).add(",%d,\"%s", is_text ? LWM2M_TYPE_STRING : LWM2M_TYPE_OPAQUE,
                                is_text ? "" : "0x");
        for (const std::uint8_t byte : piece) line.add(is_text ? "%c" : "%02x", byte);
        line.add("\"");
        // The number of pieces still to come, rounded up. If 98 characters fit, a text of 200 goes
        // out as 98, 98 and 4, followed by 2, 1 and no number.
        if (!left.empty()) line.add(",%u", (left.size() + most - 1) / most);
        if (!line.add("\n").ok()) return kNoMemory;
        take(line.c_str());
    } while (!left.empty());
    return 0;
}

}  // namespace

Text& Text::add(const char* format, ...) {
    while (ok_) {
        // When the text does not fit, the first pass only measures it and the next one writes it.
        // Each pass needs a fresh list, since formatting uses it up.
        std::va_list arguments;
        va_start(arguments, format);
        const std::size_t added =
            std::vsnprintf(bytes_.get() + length_, size_ - length_, format, arguments);
        va_end(arguments);
        if (length_ + added < size_) return length_ += added, *this;

        const std::size_t size = length_ + added + kGrowth;
        heap::Ptr<char> larger(static_cast<char*>(heap::malloc(size)));
        ok_ = larger != nullptr;
        if (!ok_) break;
        std::copy_n(bytes_.get(), length_, larger.get());
        bytes_ = std::move(larger);
        size_ = size;
    }
    return *this;
}

Text& Text::add_path(const lwm2m_uri& path) {
    add("\"/%u", path.object_id);
    if (path.has(LWM2M_URI_INSTANCE)) add("/%u", path.instance_id);
    if (path.has(LWM2M_URI_RESOURCE)) add("/%u", path.resource_id);
    if (path.has(LWM2M_URI_RESOURCE_INSTANCE)) add("/%u", path.resource_instance_id);
    return add("\"");
}

Text& Text::add_float(double number) {
    char digits[32];
    const int length = utils_formatFloat(digits, sizeof digits, number);
    return length != 0 ? add("%.*s", length, digits) : add("%g", number);
}

int value_lines(const lwm2m_uri& path, const lwm2m_value& value,
                const std::function<void(const char*)>& take) {
    if (value.has_buffer()) return buffer_lines(path, value, take);
    if (!value.is_container()) {
        Text line;
        add_plain(line.add_path(path).add(",%d,", value.type), value);
        if (!line.add("\n").ok()) return kNoMemory;
        return take(line.c_str()), 0;
    }
    if (value.type != LWM2M_TYPE_MULTIPLE_RESOURCE) return kNested;
    for (const lwm2m_value& child :
         std::span(value.value.children.array, value.value.children.count)) {
        lwm2m_uri below = path;
        below.flags |= LWM2M_URI_RESOURCE_INSTANCE;
        below.resource_instance_id = child.id;
        if (const int error = value_lines(below, child, take)) return error;
    }
    return 0;
}

int answer(const char* name, const Text& text) {
    return text.ok() ? at_handler_ok(name, text.c_str()) : kNoMemory;
}

}  // namespace lwm2m_at
