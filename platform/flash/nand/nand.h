// Raw flash: partitions of pages that are programmed one by one and erased in blocks.
//
//     nand::Partition* apps = nand::open("0:APPS");
//     apps->erase(3);
//     apps->program(3 * nand::kBlockPages, 1, page);
//
// Each partition is one file, DIR/nand/NAME below the flash folder: the pages from byte 0 on, then
// one `BlockRecord` a block. DIR/nand/layout.txt may change the sizes, a line for each partition:
//
//     scrub 512
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace nand {

// The board's.
inline constexpr std::uint32_t kPageSize = 2048;
inline constexpr std::uint32_t kBlockPages = 64;
inline constexpr std::uint32_t kBlockSize = kPageSize * kBlockPages;

// A test may choose another, before it opens the first partition.
struct Geometry {
    std::uint32_t page_size = kPageSize;      // whole kilobytes, up to `kLargestPage`
    std::uint32_t block_pages = kBlockPages;  // 1 to 64

    std::uint32_t block_size() const { return page_size * block_pages; }
};
inline constexpr std::uint32_t kLargestPage = 8192;
inline Geometry geometry;

struct BlockRecord {
    std::uint64_t programmed;  // a bit for each page; the others read as 0xFF
    std::uint64_t bad;         // 0: good, 1: bad
};
static_assert(sizeof(BlockRecord) == 16);

enum class [[nodiscard]] Result{
    kDone,
    kCorrected,   // read, with bit errors that could be corrected
    kFailed,      // the flash refused: the block is worn out, or the page was torn
    kDiskFailed,  // the host's disk failed; the block is as good as before
};

// Blocks and pages are numbered from 0 and must lie inside the partition. What an operation has
// done is on the host's disk when it returns.
class Partition {
  public:
    // The file has its full size on the disk; its records are mapped. `torn_list` names a file
    // that only a test's power cut makes: the numbers of the pages that cannot be read.
    Partition(int file, BlockRecord* records, std::uint32_t blocks, std::string torn_list);

    std::uint32_t blocks() const { return blocks_; }
    std::uint32_t pages() const { return blocks_ * geometry.block_pages; }

    bool good(std::uint32_t block) const { return records_[block].bad == 0; }
    Result set_good(std::uint32_t block, bool good);

    Result erase(std::uint32_t block);
    // A page that was not erased reads as old AND new afterwards, which is no failure.
    Result program(std::uint32_t first_page, std::uint32_t count, const void* data);
    Result read(std::uint32_t first_page, std::uint32_t count, void* data) const;

  private:
    bool programmed(std::uint32_t page) const;
    bool load(std::uint32_t first_page, std::uint32_t count, std::uint8_t* data) const;
    bool put(std::uint32_t page, const std::uint8_t* data, std::uint32_t size);
    bool clear(std::uint32_t block, std::uint32_t page_count);
    Result save(Result result) const;
    [[noreturn]] void tear(std::uint32_t first_page, std::uint32_t count);
    void save_torn_list() const;

    int file_;
    BlockRecord* records_;
    std::uint32_t blocks_;
    std::string torn_list_;
    std::vector<std::uint32_t> torn_;
};

// The partition with that name, compared without case and without "0:" in front. It stays open
// until the process ends. Null when there is none or its file cannot be used, which is logged.
Partition* open(std::string_view name);
// Whether its file is there: it has been opened before, in this run or an earlier one.
bool exists(std::string_view name);

}  // namespace nand
