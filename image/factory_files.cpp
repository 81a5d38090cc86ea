#include "image/factory_files.h"

#include <string>

#include "platform/bytes/bytes.h"
#include "platform/flash/files.h"
#include "platform/flash/nand/nand.h"
#include "platform/hw/entropy.h"
#include "platform/log/log.h"

namespace {

// ---- Where things go

struct Place {
    bool (*has)(const char* name);
    bool (*write)(const char* name, std::string content);
};

bool has_file(const char* path) {
    flash::Status status;
    return flash::status(flash::Path(path), &status) == fs_error::kNone;
}

bool write_file(const char* path, std::string content) {
    constexpr flash::Create kNew{
        .missing = true, .exclusive = true, .directories = true, .permissions = 0660};
    return flash::replace(flash::Path(path), content.data(), content.size(), kNew) ==
           fs_error::kNone;
}

bool write_partition(const char* name, std::string content) {
    const std::uint32_t pages = (content.size() + nand::kPageSize - 1) / nand::kPageSize;
    content.resize(pages * nand::kPageSize, '\xFF');
    nand::Partition* partition = nand::open(name);
    return partition != nullptr && pages <= partition->pages() &&
           partition->program(0, pages, content.data()) == nand::Result::kDone;
}

[[maybe_unused]] constexpr Place kFile{has_file, write_file};
// Only one that was never used: an erased one may be in the middle of an update.
constexpr Place kPartition{[](const char* name) { return nand::exists(name); }, write_partition};

// ---- What they hold

// The items are those of m2m/m2mb/info/ico.h.
std::string factory_record() {
    constexpr std::size_t kSize = 992, kIdentifierAt = 7, kVariantAt = 37;
    constexpr std::uint8_t kVersion = 2, kVariant = 1;
    std::string record(kSize, '\0');
    ByteWriter out(record.data(), record.size());
    out.le16(0xFEDC);
    out.u8(kVersion);
    out.fill(0, kIdentifierAt - out.size());
    out.text(hw::random_bytes(8));
    out.fill(0, kVariantAt - out.size());
    out.u8(kVariant);
    return record;
}

// ---- The table. A file's row is {kFile, "/datatx/name.ini", content}.

struct Row {
    Place place;
    const char* name;
    std::string (*content)();  // asked only when it is written, so it may draw at random
};
constexpr Row kFactoryFiles[] = {
    {kPartition, "ico", factory_record},
};

}  // namespace

void factory_files_provision() {
    for (const Row& row : kFactoryFiles) {
        if (row.place.has(row.name) || row.place.write(row.name, row.content())) continue;
        log_line("factory data %s cannot be written", row.name);
    }
}
