// For tests of the installer: a device in memory, and updates of every layout.
#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <random>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "m2m/fota/installer/installer.h"
#include "m2m/fota/make_package/delta_bytes.h"
#include "m2m/fota/make_package/delta_writer.h"
#include "platform/testing/mutate/mutate.h"

namespace testing_delta {

using installer::Result;

// The low eight bits of each generator number make a byte, and the standard fixes what `mt19937`
// yields, so the same size and seed give the same bytes in every run.
inline std::string random_bytes(std::size_t size, unsigned seed) {
    std::mt19937 random(seed);
    std::string bytes(size, '\0');
    for (char& byte : bytes) byte = static_cast<char>(random());
    return bytes;
}

// The copy by `memcpy` allows an offset that is not a multiple of 4. The four bytes must lie
// within the string, as nothing here checks that.
inline std::uint32_t word_at(const std::string& bytes, std::size_t offset) {
    std::uint32_t word;
    std::memcpy(&word, &bytes[offset], sizeof word);
    return word;
}

// `number` counts words of 4 bytes, so 3 means the bytes 12 to 15. The delta comes by value, which
// leaves the caller's own as it was, and it is signed again because its content has changed.
inline std::string with_word(std::string delta, int number, std::uint32_t value) {
    std::memcpy(&delta[4 * number], &value, sizeof value);
    fota::sign_delta(delta);
    return delta;
}

// It can be compressed to about a third.
inline std::string random_text(std::size_t size, unsigned seed) {
    std::mt19937 random(seed);
    std::string text;
    while (text.size() < size) text += "word" + std::to_string(random() % 700) + ' ';
    // The loop stops at or behind `size`, in the middle of no word, so the surplus is cut off here
    // to give exactly `size` characters.
    return text.substr(0, size);
}

// An image of plain code and deflated blocks.
struct BlockImage {
    void add(const std::string& stored) {
        // The filler is seeded with the number of the block. Two images that are built block by
        // block therefore have the same plain code before blocks of the same number, and differ
        // there in position alone.
        bytes += random_bytes(150, blocks.size());
        // The range is noted before the block is appended, while the image's length is still the
        // block's offset.
        blocks.push_back({bytes.size(), stored.size()});
        bytes += stored;
    }

    std::string bytes;
    std::vector<fota::DeltaOptions::Range> blocks;
};

// Flash with pages of 1 KB. After a power cut every service fails.
class MemoryDevice {
  public:
    static constexpr std::uint32_t kPage = 1024;
    struct Flash {
        std::string bytes;
        std::set<std::uint32_t> unreadable = {};  // pages
        // A block counts as written as soon as its write begins, even if the power fails during
        // it.
        std::uint32_t blocks_written = 0, bytes_read = 0;
    };

    // The image is filled up with 0xFF to `blocks * block_size` bytes, 98304 by default; longer
    // content would be cut there. The backup area gets its size here too, so a `backup_count`
    // raised later needs `backups.bytes` to be enlarged as well.
    MemoryDevice(std::string content, std::string a_delta, std::uint32_t a_block_size = 4096,
                 std::uint32_t blocks = 24)
        : image{std::move(content)}, delta(std::move(a_delta)), block_size(a_block_size) {
        image.bytes.resize(blocks * block_size, '\xFF');
        backups.bytes.assign(backup_count * block_size, '\x55');
    }

    // The result points into this device, to its table and partition, and into the shared memory.
    // It holds until the next call, and the device must stay where it is meanwhile.
    kv_device_data data(std::uint32_t operation) {
        table_.clear();
        for (std::uint32_t i = 0; i < backup_count; ++i) table_.push_back(i * block_size);
        // One for all: thousands of large blocks are more than the sanitiser can bear here.
        static std::vector<std::uint8_t> ram;
        // The memory grows but is not cleared between runs, so an installer finds in it what an
        // earlier run, even of another device, has left.
        if (ram.size() < ram_size) ram = std::vector<std::uint8_t>(ram_size);
        // The installer gets the last `ram_size` bytes of the memory, not the first. If 1 MB is
        // there from an earlier run and 64 KB are wanted, they start at 960 KB; a step behind
        // their end then leaves the vector, where the address sanitiser can see it.
        return {.operation = operation,
                .ram = ram.data() + ram.size() - ram_size,
                .ram_size = ram_size,
                .backup_count = backup_count,
                .backup_blocks = table_.data(),
                .partition_count = 1,
                .partitions = &partition,
                .temporary_path = temporary_path,
                .device = {&kServices, this, files}};
    }
    Result run(std::uint32_t operation = installer::kUpdate) {
        kv_device_data all = data(operation);
        return kv_installer_start(&all);
    }
    // Whether the cut at that erase or page write has come. If not, the run must have succeeded.
    bool run_until(unsigned cut_at, bool tears_unreadably) {
        // The count covers this run alone: it is set back to 0 afterwards, and the power returns
        // with the result. The flash keeps its state, so the next run goes on from what the cut
        // has left.
        until_cut_ = cut_at;
        tears_unreadably_ = tears_unreadably;
        const Result result = run();
        until_cut_ = 0;
        EXPECT_TRUE(is_off_ || result == installer::kOk) << std::hex << result << '\n' << traced;
        return std::exchange(is_off_, false);
    }

    // The set is ordered, so its first page decides. With 1500 bytes of content an unreadable page
    // 1, from 1024 on, spoils it, while page 2, from 2048 on, does not.
    bool holds(const std::string& content) const {
        return image.bytes.starts_with(content) &&
               (image.unreadable.empty() || *image.unreadable.begin() * kPage >= content.size());
    }
    std::uint32_t writes() const { return image.blocks_written + backups.blocks_written; }

    Flash image, backups;
    std::string delta;
    std::uint32_t block_size, backup_count = 10;
    // This reads `delta`, which must therefore be declared before it. It is not read again when a
    // test replaces the delta later: the new one runs with the memory of the first.
    std::uint32_t ram_size = word_at(delta, offsetof(kv_delta_header, ram_size));
    kv_partition_data partition{.name = "apps"};
    const char* temporary_path = nullptr;
    installer::FileDevice* files = nullptr;

    std::string traced;
    std::vector<std::uint32_t> percentages;
    unsigned kicks = 0;

  private:
    static MemoryDevice& of(void* user) { return *static_cast<MemoryDevice*>(user); }

    Result read(Flash& flash, std::uint64_t at, void* out, std::uint32_t size) {
        // This finds the first unreadable page from the one with `at` onwards; the read fails if
        // that page begins before the read's end. For 100 bytes at 1000 the search starts at page
        // 0, and a bad page 1 counts, since 1024 is less than 1100.
        const auto bad = flash.unreadable.lower_bound(at / kPage);
        if (is_off_ || at + size > flash.bytes.size() ||
            (bad != flash.unreadable.end() && *bad * kPage < at + size)) {
            return installer::kFailure;
        }
        std::memcpy(out, &flash.bytes[at], size);
        flash.bytes_read += size;
        return installer::kOk;
    }

    // An erase, or the programming of a page.
    void change(Flash& flash, std::uint32_t at, const char* data, std::uint32_t size) {
        if (is_off_) return;
        // With `until_cut_` at 0 no cut is due and nothing is counted. Otherwise each change takes
        // one off, and the one that reaches 0 is itself the interrupted one.
        is_off_ = until_cut_ != 0 && --until_cut_ == 0;
        // An interrupted change gets its first half done: an erase of 4096 bytes blanks 2048 and
        // leaves the old content in the rest.
        std::memcpy(&flash.bytes[at], data, is_off_ ? size / 2 : size);
        // A complete change makes its pages readable again. A cut may make all pages of the change
        // unreadable, which is four for the erase of a 4 KB block and one for a programmed page.
        for (std::uint32_t page = at / kPage; page < (at + size) / kPage; ++page) {
            if (!is_off_) flash.unreadable.erase(page);
            if (is_off_ && tears_unreadably_) flash.unreadable.insert(page);
        }
    }

    // A block is erased and then programmed page by page, so one of 4 KB is five changes: a cut at
    // 1 hits the erase, and cuts at 2 to 5 hit the pages. After a cut the remaining calls of
    // `change` do nothing, and the write reports failure.
    Result write(Flash& flash, std::uint32_t at, const void* block, std::uint32_t size) {
        EXPECT_TRUE(size == block_size && at % size == 0 && at < flash.bytes.size()) << at;
        if (at >= flash.bytes.size()) return installer::kFailure;
        ++flash.blocks_written;
        change(flash, at, blank_.data(), size);
        for (std::uint32_t done = 0; done < size; done += kPage) {
            change(flash, at + done, static_cast<const char*>(block) + done, kPage);
        }
        return is_off_ ? installer::kFailure : installer::kOk;
    }

    using U32 = std::uint32_t;
    // The lambdas capture nothing, so they convert to plain function pointers; `of` gets the
    // device back from `user`, which `data` has set to `this`.
    static constexpr installer::Services kServices = {
        .read_backup = [](void* user, U32 at, void* out,
                          U32 size) { return of(user).read(of(user).backups, at, out, size); },
        .write_backup = [](void* user, U32 at, const void* data,
                           U32 size) { return of(user).write(of(user).backups, at, data, size); },
        .write_block = [](void* user, U32 at, const void* data,
                          U32 size) { return of(user).write(of(user).image, at, data, size); },
        .read_image = [](void* user, U32 at, void* out,
                         U32 size) { return of(user).read(of(user).image, at, out, size); },
        .read_target = nullptr,
        .block_size = [](void* user, U32* size) { return *size = of(user).block_size, 0u; },
        .partition_size = [](void* user,
                             U32* size) { return *size = of(user).image.bytes.size(), 0u; },
        .read_delta =
            [](void* user, std::uint64_t at, void* out, U32 size) {
                // A read that goes beyond the delta's end fails as a whole, without handing out
                // the part that is there.
                if (at + size > of(user).delta.size()) return installer::kFailure;
                std::memcpy(out, &of(user).delta[at], size);
                return installer::kOk;
            },
        .progress = [](void* user,
                       U32 percent) { return of(user).percentages.push_back(percent), 0u; },
        .watchdog = [](void* user) { return ++of(user).kicks, 0u; },
        .trace =
            [](void* user, const char* format, std::va_list values) {
                // A message is cut after 399 characters, since `vsnprintf` keeps one byte for the
                // closing zero.
                char line[400];
                std::vsnprintf(line, sizeof line, format, values);
                of(user).traced += line;
                return installer::kOk;
            },
    };

    // This is the data of an erase and takes its length from `block_size`, which is declared
    // earlier. A block size that is changed after construction would not fit it.
    std::string blank_ = std::string(block_size, '\xFF');
    std::vector<std::uint32_t> table_;
    unsigned until_cut_ = 0;
    bool tears_unreadably_ = false, is_off_ = false;
};

// The device is a copy, so each delta meets the same untouched flash. Any outcome will do that is
// success or a code with its highest bit set, but `kBadFormat` must come before the first block is
// written: a malformed delta has to be found out while the old image is still whole.
inline void come_to_an_end(MemoryDevice device, const std::string& delta) {
    device.delta = delta;
    const Result result = device.run();
    EXPECT_TRUE(result == installer::kOk || result >> 31 != 0) << std::hex << result;
    EXPECT_TRUE(result != installer::kBadFormat || device.writes() == 0);
}

// Changes a byte at a time, under a right signature.
inline void change_each_byte(const MemoryDevice& prepared, std::size_t stride) {
    for (std::size_t at = 4; at < prepared.delta.size(); at += stride) {
        // These flip the lowest bit, the highest bit and all eight: 0x41 becomes 0x40, 0xC1 and
        // 0xBE. Each starts from a fresh copy of the delta, so changes do not add up.
        for (const int bits : {0x01, 0x80, 0xFF}) {
            std::string delta = prepared.delta;
            delta[at] ^= bits;
            fota::sign_delta(delta);
            come_to_an_end(prepared, delta);
        }
    }
}

// Under a right signature: with the length that its header now tells, and with the right one.
inline void each_signed(std::string_view input, const std::function<void(std::string)>& use) {
    // An input shorter than the header is dropped, because setting the length word needs the
    // header to be there.
    std::string delta(input);
    if (delta.size() < sizeof(kv_delta_header)) return;
    fota::sign_delta(delta);
    use(delta);
    // `with_word` wants the number of a word, hence the offset divided by 4.
    use(with_word(delta, offsetof(kv_delta_header, delta_size) / 4, delta.size()));
}

inline void mutate_delta(const MemoryDevice& prepared, unsigned count = 500) {
    // The one input to start from is the prepared delta, and each mutated input is run twice, as
    // `each_signed` calls back twice.
    testing_mutate::run(
        {prepared.delta},
        [&](std::string_view input) {
            each_signed(input, [&](std::string delta) { come_to_an_end(prepared, delta); });
        },
        count);
}

// ---- Updates, for blocks of 4 KB

struct Case {
    // `cases` fills these fields by position, so a new field belongs at the end, or all rows there
    // must change.
    const char* name;
    std::uint32_t buffers = 2;
    int growth = 0;  // bytes
    fota::DeltaOptions options = {};
    std::uint32_t sectors = 8, sector_size = 4096;
    bool finds_old_marks = false, has_blocks = false;
};
// GoogleTest finds this by its name and the type's namespace, and shows the case's name in place
// of its raw bytes.
inline void PrintTo(const Case& each, std::ostream* out) { *out << each.name; }

inline std::vector<Case> cases() {
    using Options = fota::DeltaOptions;
    // Each is a start and a length. The first, 4796 to 6796, lies inside the second block; the
    // other, 16084 to 16684, crosses the border between two blocks at 16384.
    const std::vector<Options::Range> kExcluded = {{4096 + 700, 2000}, {4 * 4096 - 300, 600}};
    return {
        {"as_long"},
        {"shorter", 2, -6000},
        {"longer", 2, 9000, {.coding = Options::kStored}},
        {"one_buffer", 1, 700, {.coding = Options::kStored}},
        {"four_buffers_of_two_blocks", 4, 100, {}, 8, 8192},
        {"internal_buffer", 1, 0, {.internal_buffers = 1}},
        {"marks", 3, 300, {.marks = true}},
        {"three_sections", 3, 5000, {.marks = true, .section_starts = {4, 9}}, 12},
        {"sections_without_marks", 2, 9000, {.section_starts = {3, 8}}},
        {"indexed", 2, 9000, {.coding = Options::kIndexed, .streams_front_to_back = true}},
        {"excluded", 2, 0, {.excluded = kExcluded}},
        {"fail_safe", 1, 2000, {.fail_safe = true}},
        {"fail_safe_marks_excluded",
         2,
         0,
         {.marks = true, .fail_safe = true, .excluded = kExcluded}},
        {"old_marks", 4, 0, {.marks = true, .section_starts = {3, 6}}, 9, 4096, true},
        {"deflated_blocks", 4, 0, {}, 8, 4096, false, true},
    };
}

struct Update {
    explicit Update(const Case& of) { of.has_blocks ? make_with_blocks(of) : make_plain(of); }

    // The first block's contents change, and all behind it moves.
    void make_with_blocks(const Case& of) {
        BlockImage old_image, new_image;
        // The old image's length ends the loop, and the new one gets the same number of blocks
        // whatever its own length is. The compression level runs from 9 down to 1 and then begins
        // again.
        for (int block = 0; old_image.bytes.size() < (of.sectors - 1) * of.sector_size; ++block) {
            std::string text = random_text(block == 0 ? 24000 : 9000, block);
            old_image.add(fota::delta::deflated(text, 9 - block % 9));
            // The text grows after the old block has been added, so the insertion is in the new
            // image alone. The later blocks have equal contents in both.
            if (block == 0) text.insert(100, random_bytes(40, 1));
            new_image.add(fota::delta::deflated(text, 9 - block % 9));
        }
        before = old_image.bytes;
        after = new_image.bytes;
        delta = fota::write_delta(before, after, of.sector_size, of.buffers,
                                  {.old_blocks = old_image.blocks, .new_blocks = new_image.blocks});
    }

    // Bytes are inserted, removed, changed and fetched from far away.
    void make_plain(const Case& of) {
        const std::uint32_t size = of.sector_size;
        before = random_bytes(of.sectors * size - 1500, 1);
        after = before;
        after.insert(size / 2, random_bytes(333, 2));
        after.replace(size + 100, 900, before, before.size() - 1000, 900);
        // This takes out as many bytes as the first insertion put in, so what follows is back at
        // its old place and `after` is as long as `before` again.
        after.erase(of.sectors / 2 * size - 400, 333);
        // One byte in 1777 is raised by 1, which leaves long stretches that are nearly, but not
        // quite, equal.
        for (std::size_t at = (of.sectors / 2 + 1) * size; at < after.size(); at += 1777)
            ++after[at];
        after.replace(after.size() - 1200, 500, before, 100, 500);
        after.replace(300, 20, random_bytes(20, 3));
        // The tail is long enough for every case and is then cut to the wanted length. A growth of
        // 9000 adds the 5000 random bytes and the first 4000 of `before`; one of -6000 shortens
        // the image.
        after = (after + random_bytes(5000, 4) + before).substr(0, before.size() + of.growth);
        delta = fota::write_delta(before, after, size, of.buffers, of.options);

        for (const auto& [start, length] : of.options.excluded) {  // the writer has not seen these
            for (auto* image : {&before, &after}) {
                // The seed is the range's start, so both images get the same bytes: an installer
                // that leaves the range alone ends with `after`.
                image->replace(start, length, random_bytes(length, start));
            }
        }
        for (int block = 0; of.finds_old_marks && block < 4; ++block) {
            // The length 6 is given because the mark contains a zero byte, at which a plain
            // literal would end. Each piece fills one block, with the mark in its last six bytes.
            old_backups += random_bytes(size - 6, block) + std::string("KVLT\2\0", 6);
        }
    }

    // The old backups replace the start of the 0x55 filling and the area keeps its length. Every
    // call gives a fresh device.
    MemoryDevice device() const {
        MemoryDevice made(before, delta);
        made.backups.bytes.replace(0, old_backups.size(), old_backups);
        return made;
    }

    std::string before, after, delta, old_backups;
};

}  // namespace testing_delta
