// Records of words in a ring; a new one pushes out the oldest.
#pragma once

#include <cstdint>
#include <span>

class WordRing {
  public:
    void use(std::span<std::uint32_t> buffer) { buffer_ = buffer; }
    bool has_buffer() const { return !buffer_.empty(); }

    // A record's first word is its length. False when it is longer than the ring.
    bool append(std::span<const std::uint32_t> record) {
        if (record.size() > buffer_.size()) return false;
        while (used_ + record.size() > buffer_.size()) drop_oldest();
        for (const std::uint32_t word : record) at(used_++) = word;
        return true;
    }

    // Copies the record at `position` and moves on; one that is gone by now stands for the oldest
    // that is left. Positions count words since the first record. False at the end.
    bool read(std::uint32_t& position, std::span<std::uint32_t> record) {
        if (position - dropped_ > used_) position = dropped_;
        const std::uint32_t offset = position - dropped_;
        if (offset == used_) return false;
        const std::uint32_t length = at(offset);
        for (std::uint32_t i = 0; i < length; ++i) record[i] = at(offset + i);
        position += length;
        return true;
    }

  private:
    std::uint32_t& at(std::uint32_t offset) {
        const std::size_t index = begin_ + offset;
        return buffer_[index < buffer_.size() ? index : index - buffer_.size()];
    }
    void drop_oldest() {
        const std::uint32_t length = at(0);
        begin_ = static_cast<std::uint32_t>((begin_ + length) % buffer_.size());
        used_ -= length;
        dropped_ += length;
    }

    std::span<std::uint32_t> buffer_;
    std::uint32_t begin_ = 0;
    std::uint32_t used_ = 0;
    std::uint32_t dropped_ = 0;
};
