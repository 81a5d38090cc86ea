// The factory has stored four files for the operator, and a backup of them outside the file system.
// In the backup each is a head {type, size, CRC-32, path} of one unit, then its data in whole
// units.
#include <algorithm>
#include <array>
#include <optional>
#include <string_view>

#include "core/storage/efs/efs.h"
#include "m2m/fota/agents/xkcf.h"
#include "m2m/m2mb/secure_ms/storage.h"
#include "m2m/m2mb/trace/trace.h"
#include "platform/bytes/bytes.h"
#include "platform/bytes/crc.h"

TRACE_SOURCE("m2mb_secure_ms", TC_GENERIC);

namespace secure_ms {
namespace {

constexpr std::uint32_t kBackupSize = 0x20000;
constexpr std::uint32_t kUnit = 512;
constexpr std::uint32_t kStorageItem = 4;  // the type

constexpr const char* kPaths[] = {"/SDA/TSD/1", "/SDA/TSD/2", "/SDA/TSD/3",
                                  "/SDA/oe_perso_data.ini"};
using Contents = std::array<Bytes, std::size(kPaths)>;

std::uint32_t crc_of(Bytes data) {
    return ForwardCrc<32, 0x04C11DB7>::run(0, data.data(), data.size() * 8);
}

// The four belong together, so a backup that lacks one, or has a damaged one, is none.
std::optional<Contents> contents_of(Bytes backup, std::uint32_t count) {
    Contents contents;
    ByteReader in(backup.subspan(kUnit));
    for (; count != 0 && in.ok(); --count) {
        ByteReader head(in.bytes(kUnit));
        const std::uint32_t type = head.le32();
        const std::uint32_t size = head.le32();
        const std::uint32_t crc = head.le32();
        const Bytes field = head.rest();
        const Bytes data = in.bytes(size);
        in.skip(-size % kUnit);

        const std::string_view text(reinterpret_cast<const char*>(field.data()), field.size());
        const auto known = std::ranges::find(kPaths, text.substr(0, text.find('\0')));
        if (type == kStorageItem && known != std::end(kPaths) && crc_of(data) == crc) {
            contents[known - kPaths] = data;
        }
    }
    if (std::ranges::any_of(contents, &Bytes::empty)) return std::nullopt;
    return contents;
}

bool is_operators(const char* path) {
    return std::ranges::find(kPaths, std::string_view(path)) != std::end(kPaths);
}

bool holds(const char* path, Bytes content) {
    const crypto::Secret found(content.size());
    return found && efs_get(path, found.data(), found.size()) >= 0 &&
           crc_of(found.bytes()) == crc_of(content);
}

bool are_whole(const Contents& contents) { return std::ranges::equal(kPaths, contents, holds); }

void restore(const Contents& contents) {
    if (remove_files_except(0, is_operators) != kNoError || are_whole(contents)) return;
    for (std::size_t i = 0; i < contents.size(); ++i) {
        const Bytes content = contents[i];
        efs_put(kPaths[i], content.data(), content.size(), kEfsWrite | kEfsCreate, kFileMode);
    }
    if (are_whole(contents)) {
        TRACE(WARNING, "The operator's items are restored");
    } else {
        TRACE(ERROR, "The operator's items cannot be restored");
    }
}

}  // namespace

bool check_operator_items() {
    const crypto::Secret backup(kBackupSize);
    if (!backup) return true;
    std::uint32_t count = 0, unit = 0;
    if (XKCF_ico_oe_items_read(backup.data(), backup.size(), &count, &unit) != 0) return false;
    const std::optional<Contents> contents = contents_of(backup.bytes(), count);
    if (contents) restore(*contents);
    return contents.has_value();
}

}  // namespace secure_ms
