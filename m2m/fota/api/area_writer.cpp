#include "m2m/fota/api/area_writer.h"

#include <algorithm>

#include "m2m/fota/api/context.h"

namespace fota {

AreaWriter::AreaWriter()
    : page_(area_.ok() ? erased_buffer(area_.page_size()) : nullptr),
      result_(ok() ? Result::kDone : Result::kNoBuffer) {}

AreaWriter::Result AreaWriter::write(std::span<const std::uint8_t> data) {
    while (result_ == Result::kDone && !data.empty()) {
        const std::size_t count = std::min<std::size_t>(data.size(), area_.page_size() - used_);
        std::copy_n(data.begin(), count, page_.get() + used_);
        used_ += count;
        data = data.subspan(count);
        if (used_ < area_.page_size()) continue;
        result_ = write_page();
        breaks_.go_on(area_.page_size());  // data may come as fast as it is stored
    }
    return result_;
}

void AreaWriter::begin_again() { offset_ = used_ = 0; }

AreaWriter::Result AreaWriter::finish() {
    if (result_ == Result::kDone && used_ != 0) result_ = write_page();
    if (result_ == Result::kDone && is_displaced()) result_ = Result::kNotWritten;
    return result_;
}

bool AreaWriter::is_displaced() const {
    const Lock lock(context.mutex);
    return writes_ != 0 && context.area_writes != writes_;
}

AreaWriter::Result AreaWriter::write_page() {
    const Lock lock(context.mutex);  // no check begins between the note and the write
    if (is_displaced() || !note_area_write()) return Result::kNotWritten;
    writes_ = context.area_writes;
    const std::uint32_t size = area_.page_size();
    std::fill(page_.get() + used_, page_.get() + size, kErased);
    if (offset_ % area_.block_size() == 0 &&
        !m2mb_fota_base_partition_block_unlock(kPackageArea, offset_)) {
        return Result::kNotErased;
    }
    if (!m2mb_fota_base_partition_data_write(kPackageArea, offset_, page_.get(), size)) {
        return Result::kNotWritten;
    }
    offset_ += size;
    used_ = 0;
    return Result::kDone;
}

}  // namespace fota
