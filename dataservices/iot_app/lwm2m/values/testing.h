// For tests of what reads and writes values: records as text, and a heap that is left as it was.
#pragma once

#include <gtest/gtest.h>

#include <functional>
#include <sstream>
#include <string>

#include "core/kernel/testing.h"
#include "core/memory/heap.h"
#include "dataservices/iot_app/lwm2m/values/values.h"
#include "platform/bytes/testing.h"

namespace testing_values {

inline void run(const std::function<void()>& body) {
    testing_kernel::run([&] {
        const std::uint32_t before = heap::record().used;
        body();
        EXPECT_EQ(heap::record().used, before);
    });
}

// "3{0(1=7 2='text' 3=0x01 4=true 5=3:0 6=2.5f 7[0=1])}": braces for an object, parentheses for an
// instance, brackets for a multiple resource.
inline std::string show(int count, const lwm2m_value* records) {
    std::ostringstream out;
    for (int i = 0; i < count; ++i) {
        const lwm2m_value& record = records[i];
        const auto& value = record.value;
        out << (i == 0 ? "" : " ") << record.id;
        if (record.is_container()) {
            out << " {(["[record.type] << show(value.children.count, value.children.array)
                << " })]"[record.type];
        } else if (record.has_buffer()) {
            const std::string bytes(value.buffer.bytes, value.buffer.bytes + value.buffer.length);
            out << (record.type == LWM2M_TYPE_STRING ? "='" + bytes + "'"
                                                     : "=0x" + testing_bytes::to_hex(bytes));
        } else if (record.type == LWM2M_TYPE_INTEGER) {
            out << '=' << value.integer;
        } else if (record.type == LWM2M_TYPE_FLOAT) {
            out << '=' << value.number << 'f';
        } else if (record.type == LWM2M_TYPE_BOOLEAN) {
            out << (value.boolean != 0 ? "=true" : "=false");
        } else if (record.type == LWM2M_TYPE_OBJECT_LINK) {
            out << '=' << (value.link >> 16) << ':' << (value.link & 0xFFFF);
        }
    }
    return out.str();
}

}  // namespace testing_values
