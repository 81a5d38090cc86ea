// Setting and reading options by their kind. What `value` points to depends on that kind, so a
// module's is checked here.
#include <cstring>

#include "dataservices/iot_app/coap/calls.h"
#include "dataservices/iot_app/coap/options.h"

IOTAPP_LOG_SOURCE("dxi_coap");

using namespace coap;

namespace {

class Setting {
  public:
    Setting(coap_message& message, const Memory& memory, const void* value, std::uint32_t length)
        : message_(message), memory_(memory), value_(value), length_(length) {}

    Result apply(Header kind) const {
        // clang-format off
        switch (kind) {
            case Header::kUriPath: return list(coap_set_uri_path, message_.uri_path, '/');
            case Header::kUriQuery: return list(coap_set_uri_query, message_.uri_query, '&');
            case Header::kLocationPath: return list(coap_set_location_path, message_.location_path, '/');
            case Header::kContentFormat: return number(coap_set_content_format);
            case Header::kObserve: return number(coap_set_observe);
            case Header::kCode: return number(coap_set_code);
            case Header::kMaxAge: return number(coap_set_max_age);
            case Header::kAccept: return number(coap_set_accept);
            case Header::kSize1: return number(coap_set_size1);
            case Header::kSize2: return number(coap_set_size2);
            case Header::kToken: return tag(coap_set_token);
            case Header::kEtag: return tag(coap_set_etag);
            case Header::kBlock1: return block(coap_set_block1);
            case Header::kBlock2: return block(coap_set_block2);
            case Header::kLocationQuery: return text(coap_set_location_query);
            case Header::kUriHost: return text(coap_set_uri_host);
            default: return kOk;
        }
        // clang-format on
    }

  private:
    template <typename Number>
    Result number(int (*set)(coap_message*, Number)) const {
        const auto given = memory_.read(static_cast<const Number*>(value_));
        if (given) set(&message_, *given);
        return given ? kOk : invalid_parameters();
    }

    Result tag(int (*set)(coap_message*, const void*, std::size_t)) const {
        if (!memory_.holds(value_, std::min(length_, kLongestToken))) return invalid_parameters();
        set(&message_, value_, length_);
        return kOk;
    }

    Result block(int (*set)(coap_message*, std::uint32_t, bool, std::uint16_t)) const {
        constexpr std::size_t kGiven = offsetof(coap_block, offset);
        if (!memory_.holds(value_, kGiven)) return invalid_parameters();
        coap_block given{};
        std::memcpy(&given, value_, kGiven);
        set(&message_, given.number, given.more != 0, given.size);
        return kOk;
    }

    Result text(int (*set)(coap_message*, std::string_view)) const {
        const auto given = memory_.text(value_, kLongestDatagram);
        if (given) set(&message_, *given);
        return given ? kOk : invalid_parameters();
    }

    Result list(int (*set)(coap_message*, std::string_view, const Memory&),
                const coap_option_node* old, char separator) const {
        const auto given = memory_.text(value_, kLongestDatagram);
        if (!given || !coap_list_is_sound(old, memory_)) return invalid_parameters();
        char room[kLongestDatagram];
        const std::string_view copy(room, given->copy(room, sizeof room));
        if (!parts_fit(copy, separator)) return invalid_parameters();
        return set(&message_, copy, memory_) != 0 || copy.empty() ? kOk : kNoMemory;
    }

    coap_message& message_;
    const Memory& memory_;
    const void* const value_;
    const std::uint32_t length_;
};

// No kernel call comes between the check of the record and `apply`, so it reads the record itself:
// what it hands out points there.
class Reading {
  public:
    Reading(const coap_message* message, const Memory& memory, void* value, std::uint32_t& length)
        : message_(message), memory_(memory), value_(value), length_(length) {}

    int apply(Header kind) const {
        // clang-format off
        switch (kind) {
            case Header::kContentFormat: return coap_get_content_format(message_);
            case Header::kObserve: return record(coap_get_observe);
            case Header::kSize1: return record(coap_get_size1);
            case Header::kSize2: return record(coap_get_size2);
            case Header::kBlock1: return record(coap_get_block1);
            case Header::kBlock2: return record(coap_get_block2);
            case Header::kToken: return bytes(coap_get_token);
            case Header::kEtag: return bytes(coap_get_etag);
            case Header::kLocationQuery: return bytes(coap_get_location_query);
            case Header::kUriHost: return bytes(coap_get_uri_host);
            case Header::kMaxAge: return max_age();
            case Header::kAccept: return accept();
            case Header::kUriPathText: return path();
            default: return kOk;
        }
        // clang-format on
    }

  private:
    template <typename Value>
    Result give(const Value& value, std::uint32_t length) const {
        length_ = length;
        return put(memory_, value_, value);
    }

    template <typename Record>
    Result record(int (*get)(const coap_message*, Record*)) const {
        Record found;
        return get(message_, &found) != 0 ? give(found, sizeof found) : kOk;
    }

    template <typename Byte>
    Result bytes(int (*get)(const coap_message*, const Byte**)) const {
        const Byte* found = nullptr;
        const std::uint32_t length = get(message_, &found);
        return give(found, length);
    }

    Result max_age() const {
        std::uint32_t seconds;
        coap_get_max_age(message_, &seconds);
        return give(seconds, sizeof seconds);
    }

    int accept() const {
        const std::uint16_t* formats = nullptr;
        const int count = coap_get_accept(message_, &formats);
        return give(formats, count != 0 ? sizeof *formats : 0) == kOk ? count : kInvalid;
    }

    Result path() const {
        if (!coap_list_is_sound(message_->uri_path, memory_)) return invalid_parameters();
        const heap::Ptr<char> text(coap_path_text(message_->uri_path, memory_));
        if (!text) return kNoMemory;
        const std::uint32_t length = std::strlen(text.get());
        const void* const copy = memory_.allocate(length + 1, text.get());
        if (copy == nullptr) return kNoMemory;
        const Result result = give(copy, length);
        if (result != kOk) memory_.release(copy);
        return result;
    }

    const coap_message* const message_;
    const Memory& memory_;
    void* const value_;
    std::uint32_t& length_;
};

}  // namespace

int dxi_Coap_Set_Header(coap_session_id id, coap_message* message, Header kind, const void* value,
                        std::uint32_t length) {
    if (message == nullptr || value == nullptr) return invalid_parameters();
    const auto set = [&](coap_message& copy, const Memory& memory) {
        IOTAPP_LOG(HIGH, "COAP: dxi_Coap_Set_Header for Message MID %d and Header Type %d\n",
                   copy.id, static_cast<int>(kind));
        const Result result = Setting(copy, memory, value, length).apply(kind);
        return result == kOk ? put(memory, message, copy) : result;
    };
    return with_session(id, [&](Session& session) { return with_message(session, message, set); });
}

int dxi_Coap_Get_Header(coap_session_id id, coap_message* message, Header kind, void* value,
                        std::uint32_t* length) {
    if (message == nullptr) return invalid_parameters();
    std::uint32_t found = 0;
    const auto get = [&](const coap_message& copy, const Memory& memory) {
        const int result = Reading(message, memory, value, found).apply(kind);
        IOTAPP_LOG(HIGH, "COAP: dxi_Coap_Get_Header Message ID %d and Header Type\n", copy.id);
        if (length != nullptr) *length = found;
        return result;
    };
    return with_session(id, [&](Session& session) { return with_message(session, message, get); });
}
