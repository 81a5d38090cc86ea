// Values on their way into and out of a handler.
#include <cstring>

#include "m2m/lwm2m/objects/framework/framework.h"

namespace lwm2m::objects {
namespace {

template <typename Field, typename Value>
int serve_in(Call& call, Field& field, const Value& value) {
    static_assert(sizeof field == sizeof value);
    std::memcpy(&field, &value, sizeof field);
    call.answer = &field;
    call.answer_length = sizeof field;
    return kContent;
}

}  // namespace

std::optional<std::int64_t> Call::number() const {
    std::int64_t wide = 0;
    if (brant_lwm2m_utils_widen(&wide, value.data(), value.size()) != 0) return std::nullopt;
    return wide;
}

std::optional<std::int32_t> Call::word() const {
    const auto wide = number();
    return wide ? std::optional(static_cast<std::int32_t>(*wide)) : std::nullopt;
}

const char* Call::text() {
    scratch.text[value.copy(scratch.text, sizeof scratch.text - 1)] = '\0';
    return scratch.text;
}

int Call::serve(bool flag) { return serve_in(*this, scratch.flag, flag); }
int Call::serve(std::int32_t number) { return serve_in(*this, scratch.number, number); }
int Call::serve(std::int64_t number) { return serve_in(*this, scratch.wide_number, number); }
int Call::serve(double number) { return serve_in(*this, scratch.wide_number, number); }
int Call::serve(ObjectLink link) { return serve_in(*this, scratch.number, link); }

int Call::serve(const char* text) {
    answer_length = strnlen(text, sizeof scratch.text - 1);
    std::memmove(scratch.text, text, answer_length);
    scratch.text[answer_length] = '\0';
    answer = scratch.text;
    return kContent;
}

int Call::serve_bytes(const void* data, std::size_t length) {
    if (length == 0) return serve("");
    if (brant_lwm2m_utils_set_generic_data(&scratch.buffer, data, length, false) != 0) {
        return kInternalError;
    }
    answer = scratch.buffer.data;
    answer_length = length;
    return kContent;
}

}  // namespace lwm2m::objects
