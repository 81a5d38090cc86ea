#include "m2m/fota/installer/storage.h"

#include "m2m/fota/installer/arena.h"
#include "m2m/fota/installer/files.h"
#include "m2m/fota/installer/signature.h"
#include "platform/bytes/bytes.h"

namespace installer {
namespace {

const Services& services() { return *vcmG.device.services; }
void* user() { return vcmG.device.user; }
Services::Write image_writer() {
    return vcmG.operation == kPlanOnly ? services().preview : services().write_block;
}

// A place in the space of all buffers, on the device.
struct BackupAddress {
    enum { kBackupArea, kImage, kFile } home;
    std::uint32_t address;

    BackupAddress(const Section& section, std::uint32_t position) {
        const std::uint32_t buffer = position / vcmG.sector_size;
        if (vcmG.backup_file != kNoFile) {
            home = kFile;
            address = position;
        } else if (buffer < section.numBuffers) {
            home = kBackupArea;
            address = vcmG.backup_table[position / vcmG.block_size] + position % vcmG.block_size;
        } else {
            const std::uint32_t sector = section.internal_buffers[buffer - section.numBuffers];
            home = kImage;
            address =
                (section.start_sector + sector) * vcmG.sector_size + position % vcmG.sector_size;
        }
    }

    Result read(Bytes out) const {
        if (home == kFile) return KV_ReadFile(vcmG.backup_file, address, out);
        const auto service = home == kImage ? services().read_image : services().read_backup;
        return service(user(), address, out.data(), out.size());
    }
    Result write(Bytes block) const {
        if (home == kFile) return KV_WriteFileSync(vcmG.backup_file, address, block);
        const auto service = home == kImage ? image_writer() : services().write_backup;
        return service(user(), address, block.data(), block.size());
    }
};

void trace_transfer(RunFlag flag, const char* way, const char* what, std::uint32_t address,
                    Bytes bytes) {
    if (!is_set(flag)) return;
    trace("Kivra: %s %s - address 0x%08x%08x, size 0x%x, sig 0x%x\n", way, what, 0, address,
          bytes.size(), kv_crc(bytes));
}

std::uint32_t address_of(const Section& section, std::uint32_t position) {
    return section.start_sector * vcmG.sector_size + position;
}

bool read_image(Services::Read service, const char* name, const char* name_with_spare,
                std::uint32_t address, Bytes out) {
    if (out.empty()) return true;
    if (service(user(), address, out.data(), out.size()) != kOk) return false;
    trace_transfer(kTraceSourceReads, "Read from", name, address, out);
    trace_transfer(kTraceSourceReads, "Read from", name_with_spare, address,
                   {out.data(), out.size() + kSpareBytes});
    return true;
}

bool verify_written(const BackupAddress& place, Bytes block) {
    const bool is_backup = place.home != place.kImage;
    const std::uint32_t before = kv_crc(block);
    trace_if(kVerbose,
             "Kivra: Post-write to target check: address 0x%x, backup=%s, pre-signature 0x%x\n",
             place.address, is_backup ? "true" : "false", before);
    if (const Result failed = place.read(block)) {
        return fail(failed,
                    is_backup ? "Kivra: Could not read from backup at address 0x%x\n"
                              : "Kivra: Could not read from image at address 0x%x\n",
                    place.address);
    }
    const std::uint32_t after = kv_crc(block);
    return after == before ||
           fail(kCorruptImage,
                "Kivra: Post-write to target error - post-calculated sig 0x%x, pre-calculated sig "
                "0x%x, address 0x%x\n",
                after, before, place.address);
}

Bytes blank_block(Bytes scratch) {
    const Bytes block = scratch.first(vcmG.block_size);
    std::ranges::fill(block, kBlank);
    return block;
}

}  // namespace

bool read_source(const Section& section, std::uint32_t position, Bytes out) {
    return read_image(services().read_image, "source", "source (check memory corruption)",
                      address_of(section, position), out);
}

bool read_target(const Section& section, std::uint32_t position, Bytes out) {
    if (services().read_target == nullptr) return read_source(section, position, out);
    return read_image(services().read_target, "target", "target (check memory corruption)",
                      address_of(section, position), out);
}

bool read_backup(const Section& section, std::uint32_t buffer, std::uint32_t offset, Bytes out) {
    if (!vcmG.uses_backups) return true;
    std::uint32_t position = buffer * vcmG.sector_size + offset;
    while (!out.empty()) {
        const BackupAddress place(section, position);
        const Bytes piece =
            out.first(std::min(out.size(), vcmG.block_size - position % vcmG.block_size));
        if (place.read(piece) != kOk) return false;
        trace_transfer(kTraceBackupReads, "Read from", "backup", place.address, piece);
        position += piece.size();
        out = out.subspan(piece.size());
    }
    return true;
}

bool write_sector(const Section& section, std::uint32_t sector, Bytes data) {
    const Range bytes = section.new_bytes_of(sector);
    const std::uint32_t address = address_of(section, bytes.begin);
    for (std::uint32_t at = 0; at < bytes.size(); at += vcmG.block_size) {
        if (!check(image_writer()(user(), address + at, &data[at], vcmG.block_size))) {
            return false;
        }
    }
    trace_transfer(kTraceTargetWrites, "Write to", "target", address, data);
    return true;
}

bool write_backup(const Section& section, std::uint32_t buffer, Bytes data) {
    if (is_set(kMarks) && buffer + 1 == section.total_buffers()) {
        ByteWriter mark(data.last(kMarkSize));
        mark.bytes(kMarkTag);
        mark.le16(vcmG.current_section);
    }
    if (is_set(kSkipBackupWrites) || !vcmG.uses_backups) return true;
    const std::uint32_t start = buffer * vcmG.sector_size;
    for (std::uint32_t at = 0; at < data.size(); at += vcmG.block_size) {
        const BackupAddress place(section, start + at);
        const Bytes block = data.subspan(at, vcmG.block_size);
        if (!check(place.write(block))) return false;
        if (is_set(kVerifyBackups) && !verify_written(place, block)) return false;
    }
    trace_transfer(kTraceBackupWrites, "Write to", "backup", BackupAddress(section, start).address,
                   data);
    return true;
}

bool blank_backup_blocks(Bytes scratch, std::uint32_t buffers) {
    const Bytes block = blank_block(scratch);
    for (std::uint32_t i = 0; vcmG.backup_file != kNoFile && i < buffers; ++i) {
        if (!check(KV_WriteFileSync(vcmG.backup_file, i * block.size(), block))) return false;
    }
    return std::ranges::all_of(vcmG.backup_table, [&](std::uint32_t address) {
        return check(services().write_backup(user(), address, block.data(), block.size()));
    });
}

bool blank_internal_buffers(const Section& section, Bytes scratch) {
    const Bytes block = blank_block(scratch);
    const std::uint32_t end = section.total_buffers() * vcmG.sector_size;
    for (std::uint32_t at = section.numBuffers * vcmG.sector_size; at < end; at += block.size()) {
        if (!check(BackupAddress(section, at).write(block))) return false;
    }
    return true;
}

}  // namespace installer
