// How objects are invoked, in the firmware and in the secure world alike.
//
//     trix_arg args[] = {trix_in(&class_id, sizeof class_id), {}};
//     const int result = trix_invoke(opener, 0, args, trix_counts_pack(1, 0, 0, 1));
//     const trix::Ref service(args[1].o);
//
// An input object is lent for the call: who keeps it retains it. An output object comes with one
// reference, which is the caller's; it counts only when the result is 0.
#pragma once

#include <cstddef>
#include <cstdint>
#include <utility>

// Four bits each, from the lowest: buffers in, buffers out, objects in, objects out. The arguments
// stand in that order.
using trix_counts = std::uint32_t;

union trix_arg;
using trix_invoke_fn = std::int32_t (*)(void* context, std::uint32_t op, trix_arg* args,
                                        trix_counts counts);

struct trix_object {
    trix_invoke_fn invoke;  // null: the null object
    void* context;
};

struct trix_buffer {
    void* addr;
    std::size_t size;  // of an output buffer: its capacity, rewritten with the length produced
};

union trix_arg {
    trix_buffer b;
    trix_object o;
};
static_assert(sizeof(trix_arg) == 8);

inline constexpr std::uint32_t kTrixOpMask = 0xFFFF;
inline constexpr std::uint32_t kTrixRetain = 0xFFFE;
inline constexpr std::uint32_t kTrixRelease = 0xFFFF;

// Results that mean the same for every object.
inline constexpr int kTrixOk = 0;
inline constexpr int kTrixError = 1;
inline constexpr int kTrixInvalid = 2;   // no such operation, or other counts or sizes
inline constexpr int kTrixDefunct = -1;  // the object's application has ended
inline constexpr int kTrixBadObject = -92;
inline constexpr int kTrixNoSlots = -93;
inline constexpr int kTrixNoMemory = -97;
inline constexpr int kTrixReserved = -98;  // a reserved operation that nobody defines

constexpr trix_counts trix_counts_pack(unsigned buffers_in, unsigned buffers_out,
                                       unsigned objects_in, unsigned objects_out) {
    return buffers_in | buffers_out << 4 | objects_in << 8 | objects_out << 12;
}

inline trix_arg trix_in(const void* data, std::size_t size) {
    return {.b = {const_cast<void*>(data), size}};
}
inline trix_arg trix_out(void* buffer, std::size_t capacity) { return {.b = {buffer, capacity}}; }

inline bool trix_is_null(trix_object object) { return object.invoke == nullptr; }

inline std::int32_t trix_invoke(trix_object object, std::uint32_t op, trix_arg* args,
                                trix_counts counts) {
    return trix_is_null(object) ? kTrixBadObject : object.invoke(object.context, op, args, counts);
}
// Both ignore the null object.
inline void trix_retain(trix_object object) { trix_invoke(object, kTrixRetain, nullptr, 0); }
inline void trix_release(trix_object object) { trix_invoke(object, kTrixRelease, nullptr, 0); }

// Stores a reference of its own to `object`, and drops the one that the slot held.
inline void trix_object_assign(trix_object& slot, trix_object object) {
    trix_retain(object);  // first: it may be the same object
    trix_release(std::exchange(slot, object));
}

namespace trix {

// Where each kind of argument begins in the array.
struct Positions {
    constexpr explicit Positions(trix_counts counts)
        : buffers_out(counts & 15),
          objects_in(buffers_out + (counts >> 4 & 15)),
          objects_out(objects_in + (counts >> 8 & 15)),
          end(objects_out + (counts >> 12 & 15)) {}

    std::uint32_t buffers_out, objects_in, objects_out, end;
};
inline constexpr std::uint32_t kMostArguments = 60;

// Owns one reference.
class Ref {
  public:
    Ref() = default;
    explicit Ref(trix_object object) : object_(object) {}  // takes the caller's reference over
    Ref(Ref&& other) noexcept : object_(other.release()) {}
    Ref& operator=(Ref&& other) noexcept {
        trix_release(std::exchange(object_, other.release()));
        return *this;
    }
    ~Ref() { trix_release(object_); }

    static Ref retained(trix_object object) {
        trix_retain(object);
        return Ref(object);
    }

    explicit operator bool() const { return !trix_is_null(object_); }
    trix_object get() const { return object_; }
    trix_object release() { return std::exchange(object_, {}); }  // the reference is the caller's

    std::int32_t invoke(std::uint32_t op, trix_arg* args, trix_counts counts) const {
        return trix_invoke(object_, op, args, counts);
    }

  private:
    trix_object object_{};
};

}  // namespace trix
