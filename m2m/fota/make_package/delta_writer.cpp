#include "m2m/fota/make_package/delta_writer.h"

#include <algorithm>
#include <bit>
#include <numeric>
#include <optional>
#include <utility>

#include "m2m/fota/make_package/delta_blocks.h"
#include "m2m/fota/make_package/delta_bytes.h"
#include "m2m/fota/make_package/delta_copies.h"
#include "m2m/fota/make_package/delta_schedule.h"
#include "m2m/fota/package/delta_header.h"

namespace fota {
namespace {

using namespace delta;

constexpr std::uint32_t kLeastRam = 0x20000;
constexpr std::uint32_t kHeadSize = sizeof(kv_delta_header) + 16;
constexpr std::uint32_t kSeveralSections = 0x40, kDeflatedBlocks = 6;
constexpr std::uint32_t kRawRun = 0x80000000, kShortestRawRun = 8;

std::uint32_t sectors_of(std::string_view image, std::uint32_t sector_size) {
    return (image.size() + sector_size - 1) / sector_size;
}

std::string_view part(std::string_view image, std::size_t offset, std::size_t size) {
    return image.substr(std::min(offset, image.size()), size);
}

kv_delta_header common_header(std::uint32_t sector_size, std::uint32_t buffers,
                              const DeltaOptions& options) {
    kv_delta_header header{};
    header.ver = 0x106101;
    header.scout_ver = 0x104000;
    header.flags = 0x80000000 | options.run_flags | (options.marks ? 0x80 : 0) |
                   (options.streams_front_to_back ? 0x8000000 : 0) |
                   (options.verify_unchanged ? 0x10000000 : 0) |
                   (options.fail_safe ? 0x20000000 : 0);
    if (!options.old_blocks.empty() || !options.new_blocks.empty()) header.flags |= kDeflatedBlocks;
    header.runtype_flags = options.delta_flags;
    header.numBuffers = buffers;
    header.numInternalBuffers = options.internal_buffers;
    header.sector_size = sector_size;
    header.dwNumOfDeltas = 1;
    return header;
}

std::string assemble(kv_delta_header header, std::uint32_t old_sig, std::uint32_t new_sig,
                     const std::string& rest) {
    header.delta_size = kHeadSize + rest.size();
    Output out;
    for (const std::uint32_t word : std::bit_cast<kv_delta_header::Words>(header)) out.le32(word);
    for (const std::uint32_t word : {header.oldSize, header.newSize, old_sig, new_sig}) {
        out.le32(word);
    }
    out.bytes += rest;
    sign_delta(out.bytes);
    return out.bytes;
}

std::string fixup_tables(const std::vector<FixupRegion>& regions) {
    Output out;
    for (const FixupRegion& region : regions) out.bytes += static_cast<char>(region.kind << 4 | 1);
    out.bytes += '\0';
    for (const FixupRegion& region : regions) {
        out.le32(0);
        out.le16(region.shifts.size());
        out.le32(12 * region.shifts.size());
        out.le16(0);  // no index
        for (const auto& record : region.shifts) out.le32(record.shift);
        for (const auto& record : region.shifts) out.le32(record.start);
        for (const auto& record : region.shifts) out.le32(record.end);
    }
    for (const FixupRegion& region : regions) {
        for (const auto word : {region.end, region.start, region.end - region.start})
            out.le32(word);
    }
    return out.bytes;
}

class SectionWriter {
  public:
    // `header` has all that the sections have in common, and this one's offset.
    SectionWriter(std::string_view old_image, std::string_view new_image, kv_delta_header header,
                  const DeltaOptions& options)
        : old_(old_image), new_(new_image), header_(header), options_(options) {
        for (const auto& [start, length] : options.excluded) {
            const std::uint32_t begin = std::max(start, header.oldOffset);
            const std::uint32_t end =
                std::min(start + length, header.oldOffset + std::max(count(old_), count(new_)) *
                                                                header.sector_size);
            if (begin < end) excluded_.push_back({begin - header.oldOffset, end - begin});
        }
    }

    std::string write(std::uint32_t first_internal_sector) {
        const std::vector<Copy> pieces = cut(find_copies(old_open_.bytes, new_open_.bytes));
        choose_order(pieces);
        join_possible(pieces);
        write_order();
        write_signatures();
        write_segments();
        return finish(first_internal_sector);
    }
    std::uint32_t ram_size() const { return header_.ram_size; }

  private:
    std::uint32_t count(std::string_view image) const { return sectors_of(image, size_); }
    bool has_blocks() const { return (header_.flags & 0x1F) != 0; }
    std::uint32_t buffers() const { return header_.numBuffers + header_.numInternalBuffers; }

    // How many bytes from `at` on are all excluded, or all not.
    std::pair<bool, std::uint32_t> stretch(std::uint32_t at) const {
        for (const auto& [start, length] : excluded_) {
            if (at < start) return {false, start - at};
            if (at < start + length) return {true, start + length - at};
        }
        return {false, UINT32_MAX - at};
    }

    std::string included(std::string_view image, std::uint32_t begin, std::uint32_t end) const {
        std::string bytes;
        for (end = std::min(end, image.size()); begin < end;) {
            const auto [is_excluded, length] = stretch(begin);
            if (!is_excluded) bytes += image.substr(begin, std::min(length, end - begin));
            begin += length;
        }
        return bytes;
    }
    std::string sector_of(std::string_view image, std::uint32_t sector) const {
        return included(image, sector * size_, (sector + 1) * size_);
    }

    // Into pieces without an excluded byte, that lie in one block or sector of each image.
    std::vector<Copy> cut(const std::vector<Copy>& copies) const {
        std::vector<Copy> pieces;
        for (Copy rest : copies) {
            while (rest.length != 0) {
                const auto source = stretch(rest.from), target = stretch(rest.to);
                const std::uint32_t length = std::min(
                    {rest.length, old_open_.unit_at(rest.from, size_).left,
                     new_open_.unit_at(rest.to, size_).left, source.second, target.second});
                if (!source.first && !target.first) pieces.push_back({rest.from, rest.to, length});
                rest = {rest.from + length, rest.to + length, rest.length - length};
            }
        }
        return pieces;
    }

    // Calls `visit(source, sector)` for each old sector that a new one needs for this piece.
    template <typename Visit>
    void each_need(const Copy& piece, const Visit& visit) const {
        const auto from = old_open_.unit_at(piece.from, size_),
                   to = new_open_.unit_at(piece.to, size_);
        for (std::uint32_t sector = to.first_sector; sector <= to.last_sector; ++sector) {
            for (auto source = from.first_sector; source <= from.last_sector; ++source)
                visit(source, sector);
        }
    }

    void choose_order(const std::vector<Copy>& pieces) {
        Wishes wishes(count(new_));
        for (const Copy& piece : pieces) {
            each_need(piece,
                      [&](auto source, auto sector) { wishes[sector][source] += piece.length; });
        }
        std::vector<std::uint32_t> changed;
        std::set<std::uint32_t> must_save;
        for (std::uint32_t sector = 0; sector < count(new_); ++sector) {
            if (buffers() != 0 && sector_of(old_, sector).starts_with(sector_of(new_, sector))) {
                continue;
            }
            changed.push_back(sector);
            const auto [is_excluded, length] = stretch(sector * size_);
            if (is_excluded || length < size_) must_save.insert(sector);
        }
        if (buffers() == 0) {
            schedule_.emplace(changed, wishes, Schedule::kNoBuffers, 0, must_save);
            return;
        }
        const auto layout = options_.fail_safe ? Schedule::kFailSafe : Schedule::kBuffers;
        const std::uint32_t for_sectors = buffers() - options_.marks;
        const Schedule forwards(changed, wishes, layout, for_sectors, must_save);
        const Schedule backwards({changed.rbegin(), changed.rend()}, wishes, layout, for_sectors,
                                 must_save);
        schedule_ = forwards.copied > backwards.copied ? forwards : backwards;
        if (options_.marks) {
            auto& everywhere = schedule_->fills.emplace_back(changed.size());
            std::iota(everywhere.begin(), everywhere.end(), 0);
        }
    }

    // The first segment begins where both images do, even if it is empty.
    void join_possible(const std::vector<Copy>& pieces) {
        segments_ = {{0, 0, 0}};
        for (const Copy& piece : pieces) {
            bool is_possible = true;
            each_need(piece, [&](auto source, auto sector) {
                is_possible &= schedule_->can_copy(source, sector);
            });
            if (!is_possible) continue;
            Copy& last = segments_.back();
            if (last.from + last.length == piece.from && last.to + last.length == piece.to) {
                last.length += piece.length;
            } else {
                segments_.push_back(piece);
            }
        }
    }

    void write_order() {
        const std::vector<std::uint32_t>& order = schedule_->order;
        if (buffers() != 0) {
            std::int32_t last = -1;
            for (const std::int32_t sector : order) plan_.z(sector - std::exchange(last, sector));
            plan_.z(0);
        }
        records_ = options_.fail_safe ? 1 : 0;
        if (options_.fail_safe) return;
        for (std::vector<std::uint32_t> fill : schedule_->fills) {
            records_ += fill.size();
            fill.push_back(order.size());
            plan_.u(fill[0]);
            for (std::size_t i = 1; i < fill.size(); ++i) {
                plan_.u(fill[i] - fill[i - 1]);
                if (fill[i] - fill[i - 1] == 1) continue;
                for (const std::uint32_t word : {size_, 0u, 0u}) plan_.u(word);  // all of its own
            }
        }
        plan_.u(records_);
    }

    void write_signatures() {
        for (const std::string_view image : {old_, new_}) {
            if (buffers() == 0 || count(image) < 2) continue;
            for (std::uint32_t sector = 0; sector < count(image); ++sector) {
                plan_.le32(crc(sector_of(image, sector)));
            }
        }
    }

    void insert(std::uint32_t begin, std::uint32_t end) {
        while (begin < end) {
            const std::uint32_t sector = begin / size_, stop = std::min(end, (sector + 1) * size_);
            inserts_[sector] += included(new_open_.bytes, begin, stop);
            begin = stop;
        }
    }

    void write_runs(const Copy& segment) {
        std::string have;  // the installer copies and fixes up sector by sector
        while (have.size() < segment.length) {
            const std::uint32_t done = have.size(), to = segment.to + done;
            const std::uint32_t length = std::min(segment.length - done, size_ - to % size_);
            have +=
                copied_bytes(old_open_.bytes, {segment.from + done, to, length}, options_.fixups);
        }
        const std::string_view want =
            std::string_view(new_open_.bytes).substr(segment.to, segment.length);
        std::uint32_t pairs = 0;
        for (std::uint32_t at = 0; at < want.size(); ++pairs) {
            std::uint32_t begin = at;
            while (at < want.size() && have[at] == want[at]) ++at;
            commands_.u(at - begin);
            begin = at;
            while (at < want.size() && have[at] != want[at]) ++at;
            const bool is_raw = at - begin >= kShortestRawRun;
            commands_.u((at - begin) | (is_raw ? kRawRun : 0));
            if (is_raw) insert(segment.to + begin, segment.to + at);
            for (std::uint32_t i = begin; !is_raw && i < at; ++i) {
                diffs_[(segment.to + i) / size_] += static_cast<char>(want[i] - have[i]);
            }
        }
        plan_.u(pairs);
    }

    void write_step(std::int32_t old_step, std::int32_t new_step) {
        if (old_step >= 0 && old_step != new_step) {
            plan_.z(new_step - old_step);
            plan_.u(std::min(old_step, new_step));
        } else {
            plan_.z(0);
            plan_.z(old_step);
            plan_.u(new_step);
        }
    }

    void write_segments() {
        commands_.le32(segments_.size());
        commands_.le16(records_);
        for (std::size_t i = 0; i < segments_.size(); ++i) {
            const Copy& segment = segments_[i];
            const std::uint32_t from = segment.from + segment.length;
            const std::uint32_t to = segment.to + segment.length;
            const Copy next =
                i + 1 < segments_.size() ? segments_[i + 1] : Copy{from, new_open_.bytes.size(), 0};
            write_runs(segment);
            if (to < new_open_.bytes.size()) write_step(next.from - from, next.to - to);
            insert(to, next.to);
        }
    }

    std::string in_stream_order(std::map<std::uint32_t, std::string>& by_sector) const {
        std::string stream;
        if (options_.streams_front_to_back) {
            for (const auto& [sector, bytes] : by_sector) stream += bytes;
        } else {
            for (const std::uint32_t sector : schedule_->order) stream += by_sector[sector];
        }
        return stream;
    }

    // A little more than the installer takes, with a copy of every buffer in RAM.
    std::uint32_t estimate_ram(const std::string (&streams)[4]) const {
        constexpr std::uint32_t kPerCodedStream = 32 * 1024, kPerEntry = 64;
        std::uint32_t ram = (2 + buffers()) * size_ + 48 * 1024 + commands_.bytes.size() +
                            16 * segments_.size() + fixup_tables(options_.fixups).size() * 2 +
                            kPerEntry * (count(old_) + count(new_) + records_ + buffers() +
                                         excluded_.size() + options_.section_starts.size());
        for (const std::string& stream : streams) {
            if (options_.coding == options_.kStored) break;
            ram += kPerCodedStream + std::min(stream.size(), kLargestDictionary);
        }
        if (has_blocks()) ram += 336 * 1024 + old_open_.ram() + new_open_.ram();
        return std::max(ram, kLeastRam);
    }

    std::string finish(std::uint32_t first_internal_sector) {
        const std::string tables =
            has_blocks() ? new_open_.table() + old_open_.table() + "\xFF\xFF\xFF\xFF" : "";
        const std::string streams[4] = {tables + in_stream_order(inserts_),
                                        fixup_tables(options_.fixups) + in_stream_order(diffs_),
                                        commands_.bytes, plan_.bytes};
        header_.oldSize = old_.size();
        header_.newSize = new_.size();
        header_.dwNumOfExcludes = excluded_.size();
        header_.ram_size = estimate_ram(streams);

        Output tail;
        for (const auto& [start, length] : excluded_) {
            for (const std::uint32_t word : {start, start, length}) tail.le32(word);
        }
        for (std::uint32_t i = 0; i < header_.numInternalBuffers; ++i) {
            tail.le16(first_internal_sector + i - header_.oldOffset / size_);
        }
        tail.bytes += static_cast<char>(options_.coding);
        std::string bodies;
        for (int i = 0; i < 4; ++i) {
            const bool has_no_index = options_.coding == options_.kIndexed && i >= 2;
            const std::string body =
                coded(streams[i], has_no_index ? options_.kLzma : options_.coding);
            tail.le32(body.size());
            bodies += body;
        }
        return assemble(header_, crc(included(old_, 0, old_.size())),
                        crc(included(new_, 0, new_.size())), tail.bytes + bodies);
    }

    const std::string_view old_, new_;
    kv_delta_header header_;
    const DeltaOptions& options_;
    const std::uint32_t size_ = header_.sector_size;
    const OpenImage old_open_{old_, options_.old_blocks}, new_open_{new_, options_.new_blocks};
    std::vector<DeltaOptions::Range> excluded_;  // from the section's start

    std::optional<Schedule> schedule_;
    std::vector<Copy> segments_;
    std::uint32_t records_ = 0;
    std::map<std::uint32_t, std::string> inserts_, diffs_;  // by sector
    Output commands_, plan_;
};

}  // namespace

std::string write_delta(std::string_view old_image, std::string_view new_image,
                        std::uint32_t sector_size, std::uint32_t buffers, DeltaOptions options) {
    if (!options.old_blocks.empty() || !options.new_blocks.empty()) {
        options.streams_front_to_back = true;
        if (options.coding == options.kLzma) options.coding = options.kIndexed;
    }
    const std::uint32_t sectors =
        std::max(sectors_of(old_image, sector_size), sectors_of(new_image, sector_size));
    const kv_delta_header common = common_header(sector_size, buffers, options);
    if (options.section_starts.empty()) {
        return SectionWriter(old_image, new_image, common, options).write(sectors);
    }

    kv_delta_header main = common;
    main.flags |= kSeveralSections;
    main.dwNumOfDeltas = options.section_starts.size() + 1;
    main.oldSize = old_image.size();
    main.newSize = new_image.size();
    std::vector<std::uint32_t> ends = options.section_starts;
    ends.push_back(sectors);
    std::string sections;
    kv_delta_header own = common;
    for (const std::uint32_t end : ends) {
        const std::uint32_t size = end * sector_size - own.oldOffset;
        SectionWriter writer(part(old_image, own.oldOffset, size),
                             part(new_image, own.oldOffset, size), own, options);
        sections.resize((sections.size() + 3) / 4 * 4);
        sections += writer.write(sectors);
        main.ram_size = std::max(main.ram_size, writer.ram_size());
        own.newOffset = own.oldOffset += size;
    }
    return assemble(main, 0, 0, sections);
}

void sign_delta(std::string& delta) {
    Output signature;
    signature.le32(crc(std::string_view(delta).substr(4)));
    delta.replace(0, 4, signature.bytes);
}

}  // namespace fota
