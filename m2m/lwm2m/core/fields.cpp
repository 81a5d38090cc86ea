#include "m2m/lwm2m/core/fields.h"

#include <algorithm>
#include <cstring>

#include "m2m/lwm2m/base/base.h"
#include "m2m/lwm2m/core/scan.h"

TRACE_SOURCE("lwm2m_fields", TC_LWM2M);

namespace lwm2m {

std::optional<double> float_of(Bytes value) {
    const auto as = [&](auto number) {
        std::memcpy(&number, value.data(), sizeof number);
        return number;
    };
    if (value.size() == sizeof(float)) return as(0.0f);
    if (value.size() == sizeof(double)) return as(0.0);
    return std::nullopt;
}

bool is_true(Bytes value) {
    return std::ranges::any_of(value, [](std::uint8_t byte) { return byte != 0; });
}

std::string hex_of(Bytes bytes) {
    std::string text(2 * bytes.size(), '\0');
    brant_lwm2m_utils_bin2hex(text.data(), bytes.data(), bytes.size());
    return text;
}

std::optional<std::int64_t> number_of(Bytes value) {
    constexpr int kWidth = sizeof(std::int32_t);
    if (value.size() < kWidth) {
        AGENT_TRACE(WARNING, "Source size is insufficient in Write (expect %d, got %d)\n", kWidth,
                    static_cast<int>(value.size()));
    }
    std::int64_t number = 0;
    if (brant_lwm2m_utils_widen(&number, value.data(), value.size()) != 0) return std::nullopt;
    return number;
}

int set_word(std::int32_t* field, Bytes value) {
    const auto number = number_of(value);
    if (!number) return kFailed;
    *field = static_cast<std::int32_t>(*number);
    return sizeof *field;
}

int set_byte(std::uint8_t* field, Bytes value) {
    if (value.empty()) return kFailed;
    *field = value.front();
    return sizeof *field;
}

void forget_path(Lwm2mCoreContext* context, const Path& path) {
    const auto [object, instance, resource] = path;
    if (resource < 0) {
        for (int id = -1; (id = Lwm2mCore_NextResourceId(context, object, instance, id)) >= 0;) {
            Lwm2mCore_RemoveEndpoint(context, text_of("/%d/%d/%d", object, instance, id).c_str());
        }
    }
    Lwm2mCore_RemoveEndpoint(context,
                             text_of("/%s", Lwm2m_PathToText(object, instance, resource)).c_str());
    object_tree_delete(context->tree, object, instance, resource, -1);
    if (object_store_exists(context->store, object, instance, resource)) {
        object_store_delete(context->store, object, instance, resource, -1);
    }
}

}  // namespace lwm2m
