// One invocation of an object, as its callee sees it.
#pragma once

#include <cstdint>
#include <cstring>

#include "platform/secure/ikeyrix/ikeyrix.h"
#include "platform/secure/objects/objects.h"

namespace km {

struct Invocation {
    Invocation(std::uint32_t op_word, trix_arg* arguments, trix_counts counts_word)
        : op(op_word & kTrixOpMask), args(arguments), counts(counts_word) {}

    bool is(std::uint32_t wanted_op, trix_counts wanted_counts) const {
        return op == wanted_op && counts == wanted_counts;
    }
    // The answer of an object that lives as long as the application to what is none of its own.
    int otherwise() const {
        return op == kTrixRetain || op == kTrixRelease ? kTrixOk : kTrixInvalid;
    }

    MutableBytes buffer(int position) const {
        return {static_cast<std::uint8_t*>(args[position].b.addr), args[position].b.size};
    }
    bool is_empty(int position) const { return args[position].b.size == 0; }

    bool is_word(int position) const { return args[position].b.size == sizeof(std::uint32_t); }
    std::uint32_t word(int position) const {
        std::uint32_t value;
        std::memcpy(&value, args[position].b.addr, sizeof value);
        return value;
    }
    void set_word(int position, std::uint32_t value) const {
        std::memcpy(args[position].b.addr, &value, sizeof value);
    }

    std::uint32_t op;
    trix_arg* args;
    trix_counts counts;
};

}  // namespace km
