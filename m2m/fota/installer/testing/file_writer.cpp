/*
 * Builds the delta that turns one file into another, for tests of updates of whole trees. The two
 * contents are compared and split into regions that insert, copy or rebuild a part of the new
 * file; a deflated file becomes a single region, compared in its inflated form. The regions are
 * then counted in both directions to find the order that needs fewer slots, and the body is laid
 * out in that order. Last come the compression, the list of exceptions and the header, whose
 * flags, slots and sizes must agree with the choices made before.
 */
#include <zlib.h>

#include <algorithm>
#include <bit>
#include <cstdlib>

#include "m2m/fota/installer/testing/tree_writer.h"
#include "m2m/fota/make_package/delta_bytes.h"
#include "m2m/fota/make_package/delta_copies.h"
#include "m2m/fota/package/delta_header.h"

namespace testing_delta {
namespace {

using namespace fota::delta;

// Longer copies are split at this many chunks, which bounds what one region has to read and write.
constexpr std::uint32_t kChunksPerRegion = 2;

struct Region {
    // `body_of` puts the kind into the top two bits of the length word, so the order of these
    // names is part of the format, and a length must stay below 2^30.
    enum Kind : std::uint32_t { kInsert, kCopy, kRebuild } kind;
    std::uint32_t to, length, from = 0, source_length = 0;
    std::string data = {};
};

// Describes `target` as inserted bytes and copies from `source`. For each copy the control stream
// has the number of bytes inserted before it, a seek in the source, and the lengths of alternately
// equal and differing runs, closed by a 0. The copies must be in the order of their targets and
// must not overlap.
std::string control_block(std::string_view source, std::string_view target,
                          const std::vector<Copy>& copies) {
    Output control;
    std::string diffs, inserts;
    std::int64_t from = 0, to = 0;
    const auto insert_up_to = [&](std::uint32_t end) {
        control.u(end - to);
        inserts += target.substr(to, end - to);
        // Inserted bytes move the source position too, so a copy that goes on at the same distance
        // between old and new needs a seek of 0.
        from += end - to;
    };
    for (const Copy& copy : copies) {
        insert_up_to(copy.to);
        // The lowest bit holds the direction: 5 forwards is written as 10, 5 backwards as 11.
        control.u(copy.from >= from ? 2 * (copy.from - from) : 2 * (from - copy.from) + 1);
        for (std::uint32_t at = 0, is_diff = 0; at < copy.length; is_diff ^= 1) {
            const std::uint32_t begin = at;
            // The first run is of equal bytes. If the third byte alone differs in a copy of 5, the
            // runs are 2, 1, 2 and the closing 0. For differing bytes the difference modulo 256 is
            // kept, to be added to the source.
            for (; at < copy.length && (source[copy.from + at] != target[copy.to + at]) == is_diff;
                 ++at) {
                if (is_diff)
                    diffs += static_cast<char>(target[copy.to + at] - source[copy.from + at]);
            }
            // Just the first run can be empty, when the very first byte differs. It gets a longer
            // form, because a plain 0 would end the list of runs.
            at == begin ? void(control.bytes.append("\xFF\0\0", 3)) : control.u(at - begin);
        }
        control.u(0);
        from = copy.from + copy.length;
        to = copy.to + copy.length;
    }
    insert_up_to(target.size());
    control.le16(0);  // no seek, and no runs

    Output head;
    // The lengths of the control stream and the differences stand in the head; that of the inserts
    // does not, as they fill the rest.
    for (const std::uint32_t word : {0u, control.bytes.size(), diffs.size()}) head.le32(word);
    return head.bytes + control.bytes + diffs + inserts;
}

// What stays where it is needs no region.
std::vector<Region> plain_regions(std::string_view before, std::string_view after,
                                  std::uint32_t most) {
    std::vector<Region> regions;
    std::uint32_t done = 0;
    const auto insert_up_to = [&](std::uint32_t end) {
        if (done < end) {
            regions.push_back({Region::kInsert, done, end - done, 0, 0,
                               std::string(after.substr(done, end - done))});
        }
    };
    for (const Copy& copy : find_copies(before, after)) {
        insert_up_to(copy.to);
        // With chunks of 4096 bytes and thus `most` of 8192, a copy of 20000 becomes pieces of
        // 8192, 8192 and 3616.
        for (std::uint32_t at = 0; at < copy.length; at += most) {
            const std::uint32_t length = std::min(most, copy.length - at);
            const auto source = before.substr(copy.from + at, length),
                       target = after.substr(copy.to + at, length);
            Region region{Region::kCopy, copy.to + at, length, copy.from + at, length};
            if (source != target) {
                region.kind = Region::kRebuild;
                region.data =
                    std::string(2, '\0') + control_block(source, target, {{0, 0, length}});
            }
            // A piece that is equal and in its place is left out, but `done` still passes it
            // below, so it does not turn into an insertion.
            if (source != target || copy.from != copy.to) regions.push_back(region);
        }
        done = copy.to + copy.length;
    }
    insert_up_to(after.size());
    return regions;
}

std::string inflated(std::string_view stored) {
    // The output must fit into 20 times the stored size. If it does not, `inflate` cannot reach
    // the end of the stream in its single call, and the program aborts.
    std::string plain(20 * stored.size(), '\0');
    z_stream stream{};
    // Negative window bits mean raw deflate data, without a zlib header or checksum.
    inflateInit2(&stream, -MAX_WBITS);
    stream.next_in = reinterpret_cast<Bytef*>(const_cast<char*>(stored.data()));
    stream.avail_in = stored.size();
    stream.next_out = reinterpret_cast<Bytef*>(plain.data());
    stream.avail_out = plain.size();
    if (inflate(&stream, Z_FINISH) != Z_STREAM_END) std::abort();
    plain.resize(stream.total_out);
    inflateEnd(&stream);
    return plain;
}

// One region covers the whole file, from 0 to 0. Its lengths are those of the stored files, while
// the control block works on the inflated contents.
Region deflated_region(std::string_view before, std::string_view after) {
    const std::string source = inflated(before), target = inflated(after);
    Output out{"\1"};
    // The new file is described first, then the old one, each with its stored length before its
    // inflated one.
    for (const auto& [stored, plain] :
         {std::pair(after.size(), target.size()), {before.size(), source.size()}}) {
        out.bytes += '\6';
        out.le32(0x7FFFFFFF);
        out.le16(0x606);
        for (const std::uint32_t word : {0u, stored, plain}) out.le32(word);
    }
    return {
        Region::kRebuild, 0,
        after.size(),     0,
        before.size(),    out.bytes + control_block(source, target, find_copies(source, target))};
}

// A chunk takes a slot from the region that first overwrites it, until one behind its last reader.
std::uint32_t slots_for(const std::vector<Region>& order, std::uint32_t chunk_size) {
    std::map<std::uint32_t, std::uint32_t> last_reader;
    const auto each_chunk = [&](std::uint32_t start, std::uint32_t length, const auto& visit) {
        for (auto chunk = start / chunk_size; length != 0 && chunk * chunk_size < start + length;
             ++chunk)
            visit(chunk);
    };
    for (std::uint32_t i = 0; i < order.size(); ++i) {
        // Later regions overwrite the entry, so the last reader of each chunk remains.
        each_chunk(order[i].from, order[i].source_length,
                   [&](auto chunk) { last_reader[chunk] = i; });
    }
    std::multiset<std::uint32_t> held_until;
    std::uint32_t most = 0;
    for (std::uint32_t i = 0; i < order.size(); ++i) {
        // Drops the slots whose time is over. A chunk that region 1 overwrites and region 3 reads
        // last is entered as 4: it counts for the regions 1 to 4 and is gone at 5.
        held_until.erase(held_until.begin(), held_until.lower_bound(i));
        each_chunk(order[i].to, order[i].length, [&](auto chunk) {
            // `extract` removes the entry, so a chunk takes a slot at its first overwriting and no
            // second one later. If its last reader has already run, nothing is kept.
            const auto reader = last_reader.extract(chunk);
            if (chunk != 0 && reader && reader.mapped() >= i)
                held_until.insert(reader.mapped() + 1);
        });
        most = std::max(most, held_until.size());
    }
    return 3 + most;
}

// The table lists the regions by target, whatever the order of installation, which follows it as a
// list of indices. Targets and sources are written as distances from the end of the one before; an
// insertion has no source and leaves that position alone.
std::string body_of(const std::vector<Region>& regions, bool is_backwards) {
    Output out;
    std::int64_t to = 0, from = 0;
    for (const Region& region : regions) {
        out.z64(region.to - to);
        // A copy of 4096 bytes gives 0x40001000.
        out.le32(region.kind << 30 | region.length);
        to = region.to + region.length;
        if (region.kind == Region::kInsert) continue;
        if (region.kind == Region::kRebuild) out.le32(region.source_length);
        out.z64(region.from - from);
        from = region.from + region.source_length;
    }
    const auto place = [&](std::size_t i) { return is_backwards ? regions.size() - 1 - i : i; };
    for (std::size_t i = 0; i < regions.size(); ++i) {
        // An index below 0xFFFF takes two bytes. A larger one is announced by 0xFFFF and follows
        // in four: 70000 is 0xFFFF and then 70000.
        out.le16(std::min(place(i), 0xFFFFu));
        if (place(i) >= 0xFFFF) out.le32(place(i));
    }
    out.le32(0);
    // The data goes in the order of installation, not that of the table, so it can be read front
    // to back.
    for (std::size_t i = 0; i < regions.size(); ++i) out.bytes += regions[place(i)].data;
    return out.bytes;
}

}  // namespace

std::string write_file_delta(std::string_view before, std::string_view after,
                             const TreeOptions& options, const std::string& name) {
    const bool is_deflated = options.deflated.contains(name);
    const std::vector<Region> regions =
        is_deflated ? std::vector{deflated_region(before, after)}
                    : plain_regions(before, after, kChunksPerRegion * options.chunk_size);
    const std::uint32_t forwards = slots_for(regions, options.chunk_size);
    const std::uint32_t backwards =
        slots_for({regions.rbegin(), regions.rend()}, options.chunk_size);
    // Backwards must be strictly better; a tie goes forwards. The header's number of buffers below
    // is the smaller count and so fits the order chosen here.
    std::string body = body_of(regions, backwards < forwards);
    // This has to come before the compression, as it counts the body in its unpacked size.
    const std::uint32_t ram = 64 * regions.size() + 8 * (before.size() / options.chunk_size) +
                              2 * options.chunk_size + 2 * body.size() + 48 * 1024 +
                              (is_deflated ? 400 * 1024 + 20 * before.size() : 0);
    // Bodies of up to 19 bytes stay uncoded, which is the limit `StreamPlace::kLongestUncoded`
    // sets for the reader.
    const bool is_stored = options.stores_bodies || body.size() < 20;
    // Of the 13 bytes of an LZMA header the 5 property bytes stay and the 8 of the size go, which
    // is the form `kOpenLzma` describes.
    if (!is_stored) body = coded(body, fota::DeltaOptions::kLzma).erase(5, 8);

    Output exceptions;
    if (options.unsigned_head.contains(name)) {
        exceptions.z64(0);
        exceptions.z64(options.unsigned_head.at(name) * 4 + 3);
    }
    // The largest number closes the list and is there even when the list is empty.
    exceptions.z64(0x0FFFFFFF'FFFFFFFF);

    kv_delta_header header{};
    // The two bytes written before the header are not counted in this.
    header.delta_size = sizeof header + exceptions.bytes.size() + body.size();
    header.ver = 0x106101;
    header.scout_ver = 0x104000;
    header.flags = 0x80000000 | options.run_flags;
    header.runtype_flags = (is_stored ? 0x4000 : 0) | (options.uses_castagnoli ? 0x8000 : 0);
    header.numBuffers = std::min(forwards, backwards);
    header.sector_size = options.chunk_size;
    header.dwNumOfDeltas = regions.size();
    header.oldSize = before.size();
    header.newSize = after.size();
    Output out;
    out.le16(ram >> 16);
    for (const std::uint32_t word : std::bit_cast<kv_delta_header::Words>(header)) out.le32(word);
    return out.bytes + exceptions.bytes + body;
}

}  // namespace testing_delta
