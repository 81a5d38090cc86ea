// Gives up a block that has failed. It and every block behind it move up by one, the last first,
// and only then is it marked bad.
//
// Before anything moves, a journal goes into the partition's last good block, which lies in the
// reserve: the failing block, and a checksum of each block to move. Nothing else records how far
// the move has come. A block whose new place has its checksum has arrived; for any other, a block
// with that checksum lies somewhere before its new place. So the next attach can finish the move
// after a power cut, and a new place that fails as well only makes the move begin again.
#include <algorithm>
#include <optional>

#include "m2m/fota/base.h"
#include "m2m/fota/package/sha256.h"
#include "m2m/fota/partition.h"
#include "platform/bytes/bytes.h"

namespace fota {

// Results are `fota_flash_result`; blocks are physical.
class Move {
  public:
    explicit Move(fota_flash_partition& partition) : flash_(partition) {}

    int begin(std::uint32_t failing, FlashRange lost);
    int resume();

  private:
    using Sum = std::uint64_t;

    // The journal: the magic, a checksum of all behind it, the failing block, its lost pages, the
    // number of blocks to move, and their checksums.
    static constexpr std::uint32_t kMagic = 0x45564F4D;  // "MOVE"
    static constexpr std::uint32_t kSummedFrom = 12, kHeadSize = 28;
    static constexpr int kBlockFailed = 1;  // a result beside the others: it is marked bad now

    struct Content {
        Sum sum;
        bool is_readable;
    };

    static Sum shorten(const Digest& digest) { return ByteReader(digest).le64(); }

    std::uint32_t journal_size() const { return kHeadSize + count_ * sizeof(Sum); }
    std::uint32_t journal_pages() const { return (journal_size() - 1) / flash_.page_size + 1; }
    Sum journal_sum() const {
        return shorten(sha256(journal_.get() + kSummedFrom, journal_size() - kSummedFrom));
    }
    Sum sum_at(std::uint32_t index) const {
        return ByteReader(journal_.get() + kHeadSize + index * sizeof(Sum), sizeof(Sum)).le64();
    }

    std::uint32_t good_before(std::uint32_t end) const;
    std::uint32_t spare_blocks() const {
        return std::max(good_before(flash_.blocks), flash_.info.usable_blocks) -
               flash_.info.usable_blocks;
    }
    std::uint32_t last_good() const;
    std::optional<std::uint32_t> new_place(std::uint32_t index) const;
    int judge(int device_result, std::uint32_t block);

    int take_memory();
    int load_page(std::uint32_t block, std::uint32_t page);
    std::optional<Content> look_at(std::uint32_t block);
    int describe();
    int write_journal();
    int copy(std::uint32_t from, std::uint32_t to);
    int bring(std::uint32_t index);
    int finish();

    fota_flash_partition& flash_;
    std::uint32_t failing_ = 0;
    FlashRange lost_{};
    std::uint32_t count_ = 0;  // the failing block and the usable ones behind it
    std::uint32_t journal_block_ = 0;
    heap::Ptr<std::uint8_t> journal_;
    TransferBuffer page_;
};

std::uint32_t Move::good_before(std::uint32_t end) const {
    std::uint32_t count = 0;
    for (std::uint32_t block = 0; block < end; ++block) count += !flash_.is_bad(block);
    return count;
}

std::uint32_t Move::last_good() const {
    std::uint32_t block = flash_.blocks - 1;
    while (block != 0 && flash_.is_bad(block)) --block;
    return block;
}

std::optional<std::uint32_t> Move::new_place(std::uint32_t index) const {
    for (std::uint32_t block = failing_ + 1; block < flash_.blocks; ++block) {
        if (!flash_.is_bad(block) && index-- == 0) return block;
    }
    return {};
}

// For a write or erase of a block that holds nothing of worth.
int Move::judge(int device_result, std::uint32_t block) {
    if (device_result == kDalOk) return kFotaFlashOk;
    if (device_result != kFlashFailure) return kFotaFlashFailure;
    flash_.fota_flash_mark_bad(block);
    return kBlockFailed;
}

int Move::take_memory() {
    if (journal_pages() > flash_.block_pages) return kFotaFlashNoBlock;
    journal_.reset(static_cast<std::uint8_t*>(heap::calloc(journal_pages(), flash_.page_size)));
    page_ = transfer_buffer(flash_.page_size);
    return journal_ != nullptr && page_ != nullptr ? kFotaFlashOk : kFotaFlashNoMemory;
}

// The device's result. A page that is lost or cannot be read comes as an erased one.
int Move::load_page(std::uint32_t block, std::uint32_t page) {
    const bool is_lost = block == failing_ && page - lost_.first < lost_.count;
    const int result =
        is_lost ? kDalOk : flash_.read_device(block * flash_.block_pages + page, 1, page_.get());
    if (is_lost || result != kDalOk) std::fill_n(page_.get(), flash_.page_size, kErased);
    return result;
}

// None: the device does not answer.
std::optional<Move::Content> Move::look_at(std::uint32_t block) {
    Sha256 hash;
    bool is_readable = true;
    for (std::uint32_t page = 0; page < flash_.block_pages; ++page) {
        const int result = load_page(block, page);
        if (result == kFlashRefused) return {};
        is_readable &= result == kDalOk;
        if (is_erased(page_.get(), flash_.page_size)) continue;
        hash.add(&page, sizeof page);
        hash.add(page_.get(), flash_.page_size);
    }
    return Content{shorten(hash.finish()), is_readable};
}

int Move::describe() {
    ByteWriter out(journal_.get() + kSummedFrom, journal_size() - kSummedFrom);
    for (const std::uint32_t word : {failing_, lost_.first, lost_.count, count_}) out.le32(word);
    for (std::uint32_t block = failing_; out.left() != 0; ++block) {
        if (flash_.is_bad(block)) continue;
        const auto content = look_at(block);
        if (!content) return kFotaFlashFailure;
        out.le64(content->sum);
    }
    ByteWriter head(journal_.get(), kSummedFrom);
    head.le32(kMagic);
    head.le64(journal_sum());
    return kFotaFlashOk;
}

int Move::write_journal() {
    int result = kBlockFailed;
    while (result == kBlockFailed) {
        if (spare_blocks() < 2) return kFotaFlashNoBlock;
        journal_block_ = last_good();
        result = judge(flash_.erase_device(journal_block_), journal_block_);
        if (result != kFotaFlashOk) continue;
        const std::uint32_t first = journal_block_ * flash_.block_pages;
        result = judge(flash_.write_device(first, journal_pages(), journal_.get()), journal_block_);
    }
    return result;
}

int Move::copy(std::uint32_t from, std::uint32_t to) {
    if (const int failed = judge(flash_.erase_device(to), to)) return failed;
    for (std::uint32_t page = 0; page < flash_.block_pages; ++page) {
        if (load_page(from, page) == kFlashRefused) return kFotaFlashFailure;
        if (is_erased(page_.get(), flash_.page_size)) continue;
        const int written = flash_.write_device(to * flash_.block_pages + page, 1, page_.get());
        if (const int failed = judge(written, to)) return failed;
    }
    return kFotaFlashOk;
}

// Brings one block to its new place. Those behind it are at theirs.
int Move::bring(std::uint32_t index) {
    const auto place = new_place(index);
    if (!place) return kFotaFlashNoBlock;
    const Sum sum = sum_at(index);
    const auto there = look_at(*place);
    if (!there) return kFotaFlashFailure;
    if (there->sum == sum && there->is_readable) return kFotaFlashOk;
    if (sum == shorten(Sha256().finish())) return judge(flash_.erase_device(*place), *place);
    for (std::uint32_t block = *place; block-- != failing_;) {
        if (flash_.is_bad(block)) continue;
        const auto content = look_at(block);
        if (!content) return kFotaFlashFailure;
        if (content->sum == sum) return copy(block, *place);
    }
    return kFotaFlashFailure;
}

int Move::finish() {
    flash_.is_moving = true;
    for (std::uint32_t left = count_; left != 0;) {
        const int result = bring(left - 1);
        if (result != kFotaFlashOk && result != kBlockFailed) return result;
        left = result == kBlockFailed ? count_ : left - 1;
    }
    flash_.fota_flash_mark_bad(failing_);
    flash_.is_moving = false;
    // When more blocks have failed meanwhile, the journal's may have become the last new place.
    if (spare_blocks() != 0) judge(flash_.erase_device(journal_block_), journal_block_);
    return kFotaFlashOk;
}

int Move::begin(std::uint32_t failing, FlashRange lost) {
    failing_ = failing;
    lost_ = lost;
    count_ = flash_.info.usable_blocks - good_before(failing);
    if (spare_blocks() < 2) return kFotaFlashNoBlock;
    if (const int failed = take_memory()) return failed;
    if (const int failed = describe()) return failed;
    if (const int failed = write_journal()) return failed;
    return finish();
}

// A journal that is torn was written before anything moved; one whose block is bad, after all had.
int Move::resume() {
    if (spare_blocks() == 0) return kFotaFlashOk;
    journal_block_ = last_good();
    const std::uint32_t first = journal_block_ * flash_.block_pages;
    if (flash_.read_device(first, 1, flash_.page.get()) != kDalOk) return kFotaFlashOk;
    ByteReader in(flash_.page.get(), flash_.page_size);
    if (in.le32() != kMagic) return kFotaFlashOk;
    const Sum sum = in.le64();
    failing_ = in.le32();
    lost_ = {in.le32(), in.le32()};
    count_ = in.le32();
    const bool is_open = failing_ < journal_block_ && !flash_.is_bad(failing_) &&
                         good_before(failing_) < flash_.info.usable_blocks &&
                         count_ == flash_.info.usable_blocks - good_before(failing_);
    if (!is_open) return kFotaFlashOk;
    if (const int failed = take_memory()) return failed;
    const bool is_whole = flash_.read_device(first, journal_pages(), journal_.get()) == kDalOk &&
                          journal_sum() == sum;
    return is_whole ? finish() : kFotaFlashOk;
}

}  // namespace fota

int fota_flash_partition::fota_flash_relocate_block(std::uint32_t block, FlashRange lost) {
    return fota::Move(*this).begin(block, lost);
}

int fota_flash_partition::finish_move() { return fota::Move(*this).resume(); }
