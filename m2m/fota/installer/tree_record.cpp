#include "m2m/fota/installer/tree_record.h"

#include <algorithm>

#include "m2m/fota/installer/arena.h"
#include "m2m/fota/installer/file_update.h"
#include "m2m/fota/installer/files.h"
#include "m2m/fota/installer/signature.h"
#include "platform/bytes/bytes.h"

namespace installer {
namespace {

constexpr char kName[] = "/backup";
constexpr std::uint32_t kHeadSize = 28;
constexpr Tree::List kListsWithOptions[] = {Tree::kUpdated, Tree::kInserted};

Bytes signature_in(Bytes record) { return record.subspan(4, 4); }

std::uint32_t sign(Bytes record) {
    std::ranges::fill(signature_in(record), 0);
    return kv_crc(record);
}

bool is_skipped(const Entry& entry) { return entry.is_optional && !entry.has_data; }

bool read_part(const File& file, const char* path, std::uint32_t offset, Bytes out) {
    const Result result = KV_ReadFile(file, offset, out);
    return result == kOk || fail(result, "Kivra: Error in reading backup file %s\n", path);
}

void trace_record(std::uint32_t delta_sig, const TreeRecord& record,
                  const std::uint32_t (&counts)[2]) {
    if (!is_set(kTraceFiles)) return;
    trace("Kivra: flags file:\n");
    trace("Kivra:  delta_sig 0x%x\n", delta_sig);
    trace("Kivra:  verify_source 0x%x\n", record.verify_source);
    trace("Kivra:  bgu_state 0x%x\n", record.bgu_state);
    trace("Kivra:  num_updated 0x%x\n", record.num_updated);
    trace("Kivra:  num_optional_diff 0x%x\n", counts[0]);
    trace("Kivra:  num_optional_insert 0x%x\n", counts[1]);
}

}  // namespace

bool read_tree_record(const char* folder, const Tree& tree, TreeRecord* record) {
    const ArenaScope scope;
    const Path path(folder, kName);
    File file;
    std::uint64_t size = 0;
    *record = {};
    if (const Result failed = file.open(path, Access::kRead)) {
        if (failed != kNoSuchFile) return fail(failed);
        trace_if(kTraceFiles, "Kivra: Backup file %s does not exist\n", path.text);
        return false;
    }
    if (!check(KV_GetFileSize(file, &size))) return false;
    if (size < kHeadSize) {
        trace("Kivra: Backup file %s too small\n", path.text);
        return false;
    }

    Bytes bytes;
    if (!allocate(&bytes, kHeadSize + 2 * (tree.info.num_diff + tree.info.num_insert)) ||
        !read_part(file, path, 0, bytes.first(kHeadSize))) {
        return false;
    }
    ByteReader in(bytes);
    const std::uint32_t delta_sig = in.le32(), sig = in.le32();
    const TreeRecord found{in.le32(), in.le32(), in.le32()};
    const std::uint32_t counts[2] = {in.le32(), in.le32()};
    if (delta_sig != tree.info.delta_sig) {
        trace("Kivra: Found a backup file %s with an unexpected delta signature\n", path.text);
        return false;
    }
    const std::uint64_t whole = kHeadSize + 2ull * counts[0] + 2ull * counts[1];
    if (whole != kHeadSize && (whole != size || whole > bytes.size())) return false;
    bytes = bytes.first(whole);
    if (!read_part(file, path, kHeadSize, bytes.subspan(kHeadSize)) || sign(bytes) != sig) {
        return false;
    }

    trace_record(delta_sig, found, counts);
    for (int i = 0; i < 2; ++i) {
        const std::span<Entry> list = tree.lists[kListsWithOptions[i]];
        for (std::uint32_t left = counts[i]; left != 0; --left) {
            if (const std::uint32_t index = in.le16(); index < list.size())
                list[index].has_data = false;
        }
    }
    *record = found;
    return true;
}

bool kv_backup_record_write(const char* folder, const Tree& tree, const TreeRecord& record) {
    const ArenaScope scope;
    Bytes bytes;
    if (!allocate(&bytes, kHeadSize + 2 * (tree.info.num_diff + tree.info.num_insert)))
        return false;
    ByteWriter out(bytes);
    for (const std::uint32_t word :
         {tree.info.delta_sig, 0u, record.verify_source, record.bgu_state, record.num_updated}) {
        out.le32(word);
    }
    for (const Tree::List list : kListsWithOptions) {
        out.le32(std::ranges::count_if(tree.lists[list], is_skipped));
    }
    for (const Tree::List list : kListsWithOptions) {
        for (const Entry& entry : tree.lists[list]) {
            if (is_skipped(entry)) out.le16(&entry - tree.lists[list].data());
        }
    }
    bytes = out.written();
    ByteWriter(signature_in(bytes)).le32(sign(bytes));

    // In one write, so that a cut leaves the old record or the new one.
    const Path path(folder, kName);
    File file;
    if (check(file.open(path, Access::kWrite)) && check(KV_WriteFile(file, 0, bytes)) &&
        check(KV_ResizeFile(file, bytes.size())) && check(file.close())) {
        return true;
    }
    trace("Kivra: Error in writing backup file %s\n", path.text);
    return false;
}

void remove_tree_record(const char* folder) { KV_DeleteFile(Path(folder, kName)); }

}  // namespace installer
