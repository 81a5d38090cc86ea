// Bytes from outside are read, and bytes for outside written, through these two. Neither ever
// leaves its buffer: a read or write that does not fit marks the reader or writer, and every later
// one too.
//
//     ByteReader in(packet);
//     const auto type = in.u8();
//     const auto value = in.bytes(in.le16());
//     if (!in.ok()) return DIAG_BAD_LENGTH;
#pragma once

#include <cstdint>
#include <cstring>
#include <span>
#include <string_view>

class ByteReader {
  public:
    ByteReader(const void* data, std::size_t size)
        : data_(static_cast<const std::uint8_t*>(data)), left_(size) {}
    explicit ByteReader(std::span<const std::uint8_t> data)
        : ByteReader(data.data(), data.size()) {}
    explicit ByteReader(std::string_view text) : ByteReader(text.data(), text.size()) {}

    bool ok() const { return ok_; }
    std::size_t left() const { return left_; }

    // Zero, or an empty span, when it is not there.
    std::uint8_t u8() { return static_cast<std::uint8_t>(little(1)); }
    std::uint16_t le16() { return static_cast<std::uint16_t>(little(2)); }
    std::uint32_t le32() { return static_cast<std::uint32_t>(little(4)); }
    std::uint64_t le64() { return little(8); }
    std::uint16_t be16() { return static_cast<std::uint16_t>(big(2)); }
    std::uint32_t be32() { return static_cast<std::uint32_t>(big(4)); }
    std::uint64_t be64() { return big(8); }

    std::span<const std::uint8_t> bytes(std::size_t count) {
        if (!ok_ || count > left_) {
            ok_ = false;
            return {};
        }
        const std::span<const std::uint8_t> taken(data_, count);
        data_ += count;
        left_ -= count;
        return taken;
    }
    std::span<const std::uint8_t> rest() { return bytes(left_); }
    bool skip(std::size_t count) {
        bytes(count);
        return ok_;
    }
    // Fills `out` whole, or leaves it as it is.
    bool copy(void* out, std::size_t count) {
        const auto from = bytes(count);
        if (ok_ && count != 0) std::memcpy(out, from.data(), count);
        return ok_;
    }

  private:
    std::uint64_t little(std::size_t count) {
        std::uint64_t value = 0;
        unsigned shift = 0;
        for (const std::uint8_t byte : bytes(count)) {
            value |= std::uint64_t{byte} << shift;
            shift += 8;
        }
        return value;
    }
    std::uint64_t big(std::size_t count) {
        std::uint64_t value = 0;
        for (const std::uint8_t byte : bytes(count)) value = value << 8 | byte;
        return value;
    }

    const std::uint8_t* data_;
    std::size_t left_;
    bool ok_ = true;
};

class ByteWriter {
  public:
    ByteWriter(void* data, std::size_t size)
        : begin_(static_cast<std::uint8_t*>(data)), size_(size) {}
    explicit ByteWriter(std::span<std::uint8_t> data) : ByteWriter(data.data(), data.size()) {}

    bool ok() const { return ok_; }
    std::size_t size() const { return used_; }
    std::size_t left() const { return size_ - used_; }
    std::span<std::uint8_t> written() const { return {begin_, used_}; }

    void u8(std::uint8_t value) { little(value, 1); }
    void le16(std::uint16_t value) { little(value, 2); }
    void le32(std::uint32_t value) { little(value, 4); }
    void le64(std::uint64_t value) { little(value, 8); }
    void be16(std::uint16_t value) { big(value, 2); }
    void be32(std::uint32_t value) { big(value, 4); }
    void be64(std::uint64_t value) { big(value, 8); }

    void bytes(const void* data, std::size_t count) {
        std::uint8_t* to = take(count);
        if (to != nullptr && count != 0) std::memcpy(to, data, count);
    }
    void bytes(std::span<const std::uint8_t> data) { bytes(data.data(), data.size()); }
    void text(std::string_view text) { bytes(text.data(), text.size()); }
    void fill(std::uint8_t value, std::size_t count) {
        std::uint8_t* to = take(count);
        if (to != nullptr && count != 0) std::memset(to, value, count);
    }

  private:
    std::uint8_t* take(std::size_t count) {
        if (!ok_ || count > left()) {
            ok_ = false;
            return nullptr;
        }
        std::uint8_t* taken = begin_ + used_;
        used_ += count;
        return taken;
    }
    void little(std::uint64_t value, std::size_t count) {
        std::uint8_t* to = take(count);
        for (std::size_t i = 0; to != nullptr && i < count; ++i) to[i] = value >> (8 * i);
    }
    void big(std::uint64_t value, std::size_t count) {
        std::uint8_t* to = take(count);
        for (std::size_t i = 0; to != nullptr && i < count; ++i)
            to[i] = value >> (8 * (count - 1 - i));
    }

    std::uint8_t* begin_;
    std::size_t size_;
    std::size_t used_ = 0;
    bool ok_ = true;
};
