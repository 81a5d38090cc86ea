#include "dataservices/iot_app/lwm2m/objects/parts.h"

#include <algorithm>
#include <utility>

#include "core/storage/efs/efs.h"

IOTAPP_LOG_SOURCE("objects");

namespace lwm2m_client {
namespace {

std::uint8_t if_defined(const lwm2m_value& value) {
    return value.type != LWM2M_TYPE_UNDEFINED ? coap::kContent : coap::kInternalError;
}

// 0 for the firmware itself and for a bootstrap server.
std::uint16_t current_server_id() {
    const lwm2m_server* const server = context() != nullptr ? context()->current_server : nullptr;
    return server != nullptr ? server->id : 0;
}

std::uint8_t take_entries(Values children, lwm2m_resinst_u16** list, const ListRules& rules) {
    for (const lwm2m_value& child : children) {
        std::uint16_t number;
        if (take_int(child, number, 0, rules.highest_value) != coap::kChanged) {
            return coap::kBadRequest;
        }
        if (rules.log_entry != nullptr) rules.log_entry(number, &child - children.data());
        if (!set_entry(list, child.id, number, rules.most_entries)) return coap::kInternalError;
    }
    return coap::kChanged;
}

}  // namespace

lwm2m_object* new_object(std::uint16_t id) {
    auto* const object = static_cast<lwm2m_object*>(lwm2m_calloc(1, sizeof(lwm2m_object)));
    if (object != nullptr) object->id = id;
    return object;
}

std::uint8_t ask_for_all(Ids all, int* count, lwm2m_value** values) {
    if (count == nullptr || values == nullptr) return coap::kInternalError;
    if (*count != 0) return coap::kContent;
    *values = value_array_new(all.size());
    if (*values == nullptr) return coap::kInternalError;
    for (const std::uint16_t id : all) (*values)[(*count)++].id = id;
    return coap::kContent;
}

std::uint8_t give_int(std::int64_t number, lwm2m_value& value) {
    value_set_int(number, &value);
    return coap::kContent;
}

std::uint8_t give_bool(bool flag, lwm2m_value& value) {
    value_set_bool(flag, &value);
    return coap::kContent;
}

std::uint8_t give_link(std::uint32_t link, lwm2m_value& value) {
    value_set_objlink(link, &value);
    return coap::kContent;
}

std::uint8_t give_text(const char* text, lwm2m_value& value) {
    value_set_string(text != nullptr ? text : "", &value);
    return if_defined(value);
}

std::uint8_t give_bytes(const void* bytes, std::size_t length, lwm2m_value& value) {
    value_set_opaque(bytes != nullptr ? bytes : "", length, &value);
    return if_defined(value);
}

std::uint8_t give_dimension(std::size_t count, lwm2m_value& value) {
    value.type = LWM2M_TYPE_MULTIPLE_RESOURCE;
    value.value.children = {count, nullptr};
    return coap::kContent;
}

std::optional<std::uint16_t> first_other(Values values, Ids ids) {
    for (const lwm2m_value& value : values) {
        if (std::ranges::find(ids, value.id) == ids.end()) return value.id;
    }
    return std::nullopt;
}

std::optional<std::uint16_t> first_missing(Values values,
                                           std::initializer_list<std::uint16_t> ids) {
    for (const std::uint16_t id : ids) {
        if (std::ranges::find(values, id, &lwm2m_value::id) == values.end()) return id;
    }
    return std::nullopt;
}

bool are_writable(Values values, Ids writable) {
    const auto refused = first_other(values, writable);
    if (!refused) return true;
    LWM2M_LOG(ERROR, "failed for resource id %d", *refused);
    LWM2M_LOG(ERROR, "Write operation failed due to write on non-writable resource. ");
    return false;
}

bool has_mandatory(Values values, std::initializer_list<std::uint16_t> ids) {
    const auto missing = first_missing(values, ids);
    if (missing) LWM2M_LOG(ERROR, "failed for mandatory resource id %d ", *missing);
    return !missing;
}

bool begin_package_write(Values values, Ids writable, bool is_bootstrap) {
    if (!is_bootstrap) return are_writable(values, writable);
    lwm2m_client_data.is_last_block = values.empty() || !values[0].block1_more;
    return true;
}

std::uint8_t Transfer::check(const lwm2m_value& block) const {
    const std::uint32_t offset = block.block1_offset;
    const bool follows = offset == 0 || (offset == next_offset_ && server_ == current_server_id());
    return follows ? coap::kChanged : coap::kIncomplete;
}

void Transfer::note(const lwm2m_value& block) {
    server_ = current_server_id();
    next_offset_ = block.block1_more ? block.block1_offset + block.block1_size : 0;
}

lwm2m_value empty_value(std::uint16_t id) {
    lwm2m_value value{};
    value.id = id;
    return value;
}

std::uint8_t take_bool(const lwm2m_value& value, bool& to) {
    bool flag;
    if (!value_get_bool(&value, &flag)) return coap::kBadRequest;
    to = flag;
    return coap::kChanged;
}

std::optional<std::string_view> text_of(const lwm2m_value& value) {
    if (!value.has_buffer()) return std::nullopt;
    const std::string_view text(reinterpret_cast<const char*>(value.value.buffer.bytes),
                                value.value.buffer.length);
    return text.find('\0') == text.npos ? std::optional(text) : std::nullopt;
}

std::uint8_t take_text(const lwm2m_value& value, std::span<char> to, std::size_t least) {
    const auto text = text_of(value);
    if (!text || text->size() < least || text->size() >= to.size()) return coap::kBadRequest;
    std::ranges::fill(to.subspan(text->copy(to.data(), to.size())), '\0');
    return coap::kChanged;
}

std::uint8_t take_cut_text(const lwm2m_value& value, std::span<char> to) {
    if (!value.has_buffer()) return coap::kBadRequest;
    const std::string_view text(reinterpret_cast<const char*>(value.value.buffer.bytes),
                                value.value.buffer.length);
    std::ranges::fill(to, '\0');
    text.substr(0, text.find('\0')).copy(to.data(), to.size() - 1);
    return coap::kChanged;
}

std::uint8_t take_new_text(std::string_view text, char*& to) {
    auto* const copy = static_cast<char*>(lwm2m_calloc(text.size() + 1, 1));
    if (copy == nullptr) return coap::kInternalError;
    text.copy(copy, text.size());
    lwm2m_free(std::exchange(to, copy));
    return coap::kChanged;
}

std::uint8_t take_list(const lwm2m_value& value, lwm2m_resinst_u16*& list, bool replaces,
                       const ListRules& rules) {
    if (value.type != LWM2M_TYPE_MULTIPLE_RESOURCE) return coap::kBadRequest;
    lwm2m_resinst_u16* draft = nullptr;
    std::uint8_t result = coap::kChanged;
    for (const lwm2m_resinst_u16& kept : each(replaces ? nullptr : list)) {
        if (!lwm2m_resinst_list_set_u16(&draft, kept.id, kept.value)) result = coap::kInternalError;
    }
    if (result == coap::kChanged) {
        result =
            take_entries({value.value.children.array, value.value.children.count}, &draft, rules);
    }
    if (result == coap::kChanged) std::swap(list, draft);
    lwm2m_idlist_free(draft);
    return result;
}

std::uint8_t give_carrier_list(lwm2m_resinst_u16* list, std::uint16_t resource_instance,
                               lwm2m_value& value) {
    if (!is_carrier_mode()) return coap::kNotFound;
    if (list == nullptr && resource_instance == kWholeResource) return give_dimension(0, value);
    return give_list(list, resource_instance, value);
}

std::uint8_t take_carrier_list(const lwm2m_value& value, std::uint16_t resource_instance,
                               lwm2m_resinst_u16*& list, void (*log_entry)(std::uint16_t, int)) {
    if (!is_carrier_mode()) return coap::kNotFound;
    if (resource_instance == kWholeResource) {
        return take_list(value, list, true, {kMostCarrierEntries, UINT16_MAX, log_entry});
    }
    std::int64_t number = 0;  // also for what is no number
    value_get_int(&value, &number);
    if (number < 0 || number > UINT16_MAX) return coap::kBadRequest;
    return set_entry(&list, resource_instance, number, kMostCarrierEntries) ? coap::kChanged
                                                                            : coap::kInternalError;
}

Ids with_carrier_list(Ids all, const lwm2m_resinst_u16* list) {
    return is_carrier_mode() && list != nullptr ? all : all.first(all.size() - 1);
}

std::uint8_t delete_and_mark(lwm2m_object& object, std::uint16_t instance_id, const char* marker) {
    constexpr int kMarkerMode = 0744;
    if (object.find(instance_id) == nullptr) return coap::kNotFound;
    if (efs_put(marker, "", 0, kEfsCreate | kEfsDirectories, kMarkerMode) != 0)
        return coap::kInternalError;
    object.clean(&object);
    return coap::kDeleted;
}

void put_text(ByteWriter& out, const char* text, std::size_t size) {
    const auto kept = std::string_view(text != nullptr ? text : "").substr(0, size - 1);
    out.text(kept);
    out.fill(0, size - kept.size());
}

std::string_view get_text(ByteReader& in, std::size_t size) {
    const auto field = in.bytes(size);
    const std::string_view text(reinterpret_cast<const char*>(field.data()), field.size());
    return text.substr(0, std::min(text.find('\0'), size - 1));
}

void get_text(ByteReader& in, std::span<char> to) {
    std::ranges::fill(to.subspan(get_text(in, to.size()).copy(to.data(), to.size())), '\0');
}

void put_slots(ByteWriter& out, const lwm2m_resinst_u16* list, std::size_t count) {
    constexpr std::size_t kSlotSize = 6;
    for (; list != nullptr && count != 0; list = list->next, --count) {
        out.u8(1);
        out.u8(0);
        out.le16(list->id);
        out.le16(list->value);
    }
    out.fill(0, count * kSlotSize);
}

bool get_slots(ByteReader& in, lwm2m_resinst_u16** list, std::size_t count) {
    for (; count != 0; --count) {
        const bool is_used = in.u8() != 0;
        in.skip(1);
        const std::uint16_t id = in.le16();
        const std::uint16_t value = in.le16();
        if (is_used && !lwm2m_resinst_list_set_u16(list, id, value)) return false;
    }
    return true;
}

}  // namespace lwm2m_client
