/*
 * Rebuilds one region of an image from its old contents and a coded body. `rebuild_region` reads
 * one or two descriptors, places them in the image, and lets `ControlBlock` run the control
 * stream: each entry inserts new bytes, moves the position in the source, and copies runs from
 * there, some with differences added. Output gathers in the caller's buffer and goes to the target
 * whenever that is full. The inserted bytes are read straight from the body, so it has to stand
 * right behind the two loaded streams when the entries are run. Without a file the same path
 * merely checks the body.
 */
#include "m2m/fota/installer/control.h"

#include <algorithm>
#include <utility>

#include "m2m/fota/installer/arena.h"
#include "m2m/fota/installer/fixup.h"

namespace installer {
namespace {

// The offset counts from the region's beginning. A plain object has no sizes of its own.
bool read_descriptor(Stream& in, Descriptor* object) {
    const std::uint8_t type = in.u8();
    if (type == TypeWord::kStored) return ok();
    object->chunk_size = in.le32();
    object->type = {in.le16()};
    object->offset = in.le32();
    object->stored_size = in.le32();
    object->plain_size = in.le32();
    // The type stands in the body twice and has to agree. A chunk size of 0 would be a division by
    // zero in `pieces`.
    if (object->type.type() != type || object->chunk_size == 0) return fail(kBadFormat);
    std::span<std::uint32_t> ends;
    // One end for each chunk: 1000 plain bytes in chunks of 300 need four.
    if (object->is_chunked() && !allocate(&ends, pieces(object->plain_size, object->chunk_size))) {
        return false;
    }
    for (std::uint32_t& end : ends) end = in.le32();
    object->chunk_ends = ends;
    return ok();
}

bool place(Descriptor* object, std::uint64_t start, std::uint32_t length) {
    // A plain object spans its region, so its sizes have to be filled in before the bounds are
    // tested.
    if (object->is_plain()) object->stored_size = object->plain_size = length;
    if (object->offset + object->stored_size > length) return fail(kBadFormat);
    object->offset += start;
    return true;
}

class ControlBlock {
  public:
    ControlBlock(Stream& body, Bytes buffer) : body_(body), buffer_(buffer) {}

    bool load() {
        if (body_.le32() != 0 && !fixups_.kv_fixup_tables_load(body_)) return false;
        // Both sizes stand in front of the bytes of either stream.
        const std::uint32_t control_size = body_.le32(), diff_size = body_.le32();
        return load_into(control_, control_size) && load_into(diffs_, diff_size);
    }

    // Without the two streams it only checks that it fits the objects.
    bool kv_diff_apply(const Descriptor& from, ObjectReader* source, const Descriptor& to,
                       ObjectWriter* target) {
        source_ = source;
        target_ = target;
        for (std::int64_t position = 0; ok() && control_.left() != 0;) {
            const std::uint32_t inserted = control_.u();
            const std::int64_t seek = control_.u();
            // The lowest bit is the sign: 6 moves forward by 3, 7 back by 3. The position also
            // follows the inserted bytes, so 10 inserted with a seek of 7 advance it by 7.
            position += inserted + (seek % 2 == 0 ? seek / 2 : -(seek / 2));
            const std::uint64_t copied = sum_of_runs();
            // An entry that copies nothing may leave the position outside the source, even below
            // 0, for a later one to bring it back. Once this has passed, the position and counts
            // fit the 32 bits that `copy` takes.
            if (made_ + inserted + copied > to.plain_size ||
                (copied != 0 && (position < 0 || position + copied > from.plain_size))) {
                return fail(kBadFormat);
            }
            if (!insert(inserted) || !copy(position, copied)) return false;
            position += copied;
        }
        return ok() && (made_ == to.plain_size || fail(kBadFormat)) && flush();
    }

  private:
    bool load_into(Stream& stream, std::uint32_t size) {
        Bytes bytes;
        if (!ok() || size > body_.left()) return fail(kBadFormat);
        if (!allocate(&bytes, size) || !body_.read(bytes)) return false;
        stream.open(bytes);
        return true;
    }

    // A zero byte ends the runs of an entry; an empty run has a longer form.
    bool next_run(std::uint32_t* length) {
        if (control_.u8() == 0) return false;
        // Steps back, because the byte that was looked at is the first of the run's length.
        control_.seek(control_.position() - 1);
        *length = control_.u();
        return ok();
    }

    // Reads the runs ahead to learn their total, notes where they end, and goes back so that
    // `copy` can read them again.
    std::uint64_t sum_of_runs() {
        const std::uint32_t first = control_.position();
        std::uint64_t sum = 0;
        for (std::uint32_t length; next_run(&length);) sum += length;
        runs_end_ = control_.position();
        control_.seek(first);
        return sum;
    }

    bool flush() {
        const Bytes full = buffer_.first(std::exchange(used_, 0));
        return target_ == nullptr || target_->write(full);
    }

    // The next bytes of the output. Empty after a failure.
    Bytes room(std::uint32_t most) {
        if (used_ == buffer_.size() && !flush()) return {};
        // May give less than was asked for, up to the end of the buffer, so the callers loop.
        const Bytes piece = buffer_.subspan(used_, std::min(most, buffer_.size() - used_));
        used_ += piece.size();
        made_ += piece.size();
        return piece;
    }

    bool insert(std::uint32_t count) {
        while (count != 0) {
            const Bytes piece = room(count);
            if (piece.empty() || !body_.read(piece)) return false;
            count -= piece.size();
        }
        return true;
    }

    bool copy(std::uint32_t position, std::uint32_t count) {
        std::uint32_t run_left = 0;
        bool is_diff = true;
        while (count != 0) {
            // Has to be taken before `room`, which already counts the new piece in `made_`.
            const std::uint32_t moved = made_ - position;
            Bytes piece = room(count);
            if (piece.empty()) return false;
            if (source_ != nullptr) {
                if (!source_->read(position, piece)) return false;
                // The differences are added after the fixup, so they apply to the adjusted bytes.
                fixups_.kv_branch_fixup(piece, position, moved);
            }
            position += piece.size();
            count -= piece.size();
            while (!piece.empty()) {
                // The flag turns after each run that is read, so the first run is copied as it is
                // and the second gets differences: runs of 5 and 2 give five plain bytes and two
                // changed ones. An empty first run lets the differences begin at once.
                for (; run_left == 0; is_diff = !is_diff) {
                    if (!next_run(&run_left)) return fail(kBadFormat);
                }
                const std::uint32_t size = std::min(run_left, piece.size());
                if (is_diff && !diffs_.add_to(piece.first(size))) return false;
                piece = piece.subspan(size);
                run_left -= size;
            }
        }
        // Steps over the zero byte that ends the runs, which the loop does not read once `count`
        // is 0.
        control_.seek(runs_end_);
        return true;
    }

    Stream& body_;
    const Bytes buffer_;
    Stream control_, diffs_;
    Fixups fixups_;
    ObjectReader* source_ = nullptr;
    ObjectWriter* target_ = nullptr;
    std::uint32_t runs_end_ = 0, used_ = 0;
    std::uint64_t made_ = 0;
};

}  // namespace

bool rebuild_region(Stream& body, const Region& region, FileAccess* file, Bytes buffer) {
    const ArenaScope scope;
    Descriptor to, from;
    const bool has_two = body.u8() != 0;
    if (!read_descriptor(body, &to) || (has_two && !read_descriptor(body, &from))) return false;
    // Copied before `place`, which makes the offset absolute and would otherwise add the target's
    // start to the source.
    if (!has_two) from = to;
    // The new object has to fill its whole region, while the old one may be just a part of its
    // own.
    if (!place(&to, region.target, region.length) ||
        !place(&from, region.source, region.source_length) || to.stored_size != region.length) {
        return fail(kBadFormat);
    }
    ControlBlock control(body, buffer);
    ObjectReader source;
    ObjectWriter target;
    if (!control.load()) return false;
    if (file == nullptr) return control.kv_diff_apply(from, nullptr, to, nullptr);
    // Both streams are opened before the first entry runs, and a failure in closing the target
    // fails the region too.
    return target.data_stream_open(*file, to) && source.data_stream_open(*file, from) &&
           control.kv_diff_apply(from, &source, to, &target) && target.stream_close();
}

}  // namespace installer
