/*
 * Turns a key's characteristics into a byte record of fixed size and back. One function lists the
 * fields in order, and three visitors walk that list to count, write and read, so the directions
 * cannot drift apart. Absent values and unused list slots still take their room, which keeps every
 * field at a constant offset. Moving, adding or resizing a field shifts all that follow and makes
 * stored blobs unreadable.
 */
#include "keymaster/blob/header.h"

namespace km {
namespace {

struct Reserved {};
constexpr std::size_t kReservedBytes = 9;

// The characteristics in the order of the blob, for writing, reading and counting alike.
void for_each_field(auto& key, auto&& visit) {
    // The comma fold calls the visitor strictly from left to right, so the argument order below is
    // the byte order.
    const auto each = [&](auto&&... fields) { (visit(fields), ...); };
    each(key.purposes, key.algorithm, key.key_bits, key.block_modes, key.digests, key.paddings,
         key.caller_nonce, key.min_mac_bits, key.curve, key.public_exponent, key.include_unique_id,
         key.blob_usage, key.min_seconds_between_ops, key.max_uses_per_boot, key.all_users,
         key.user_secure_ids, key.no_auth_required, key.user_auth_type, key.auth_timeout_ms,
         key.all_applications, key.exportable, key.origin, key.rollback_resistant,
         key.os_patchlevel, key.os_version, Reserved{}, key.active_ms, key.origination_expire_ms,
         key.usage_expire_ms, key.user_id, key.allow_while_on_body, key.creation_ms);
}

// Counts values, not fields: a list adds its number of items, a flag adds 1 only when true, and
// the reserved bytes add nothing.
struct Counter {
    void operator()(Reserved) {}
    void operator()(bool flag) { count += flag; }
    template <typename T>
    void operator()(const std::optional<T>& field) {
        count += field.has_value();
    }
    template <typename T, std::size_t kCapacity>
    void operator()(const List<T, kCapacity>& list) {
        count += list.count;
    }

    std::uint32_t count = 0;
};

struct Writer {
    void operator()(Reserved) { out.fill(0, kReservedBytes); }
    void operator()(bool flag) { out.u8(flag); }
    void operator()(std::uint32_t value) { out.le32(value); }
    void operator()(std::uint64_t value) { out.le64(value); }
    template <typename T>
    void operator()(const std::optional<T>& field) {
        // An absent 32-bit value becomes five zero bytes, a present 64 becomes 01 40 00 00 00.
        out.u8(field.has_value());
        (*this)(field.value_or(0));
    }
    template <typename T, std::size_t kCapacity>
    void operator()(const List<T, kCapacity>& list) {
        // Writes all slots and then the count, so a list of five words takes 24 bytes even when
        // empty.
        for (const T value : list.values) (*this)(value);
        out.le32(list.count);
    }

    ByteWriter& out;
};

struct Reader {
    void operator()(Reserved) { in.skip(kReservedBytes); }
    void operator()(bool& flag) { flag = in.u8() != 0; }
    void operator()(std::uint32_t& value) { value = in.le32(); }
    void operator()(std::uint64_t& value) { value = in.le64(); }
    template <typename T>
    void operator()(std::optional<T>& field) {
        // The value is read even when the flag says absent, because its bytes are there and the
        // next field starts behind them.
        const bool present = in.u8() != 0;
        (*this)(field.emplace());
        if (!present) field.reset();
    }
    template <typename T, std::size_t kCapacity>
    void operator()(List<T, kCapacity>& list) {
        for (T& value : list.values) (*this)(value);
        list.count = in.le32();
        // A larger count would let items() reach beyond the array. Reading goes on, and
        // read_header reports the failure at the end.
        if (list.count > kCapacity) sound = false;
    }

    ByteReader& in;
    bool sound = true;
};

}  // namespace

void write_header(ByteWriter& out, const KeyContext& context) {
    for (const std::uint32_t word : kFormat) out.le32(word);
    out.le64(context.key_id);
    Counter present;
    // Passed as a named object, so that the count is still there after the walk.
    for_each_field(context.key, present);
    out.le32(present.count);
    for_each_field(context.key, Writer{out});
}

// Returns the format without judging it; comparing it with kFormat is left to the caller. After
// false, the context may hold a list count beyond its capacity and must not be used.
bool read_header(ByteReader& in, Format& format, KeyContext& context) {
    for (std::uint32_t& word : format) word = in.le32();
    context.key_id = in.le64();
    in.le32();  // the number of characteristics
    Reader reader{in};
    for_each_field(context.key, reader);
    return reader.sound && in.ok();
}

}  // namespace km
