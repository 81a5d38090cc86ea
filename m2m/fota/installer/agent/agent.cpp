#include "m2m/fota/installer/agent/agent.h"

#include <algorithm>
#include <optional>

#include "m2m/fota/api/breaks.h"
#include "m2m/fota/api/fota.h"
#include "m2m/fota/api/payload.h"
#include "m2m/fota/api/report.h"
#include "m2m/fota/base.h"
#include "m2m/fota/installer/installer.h"
#include "platform/bytes/bytes.h"

namespace {

using installer::Result;

constexpr std::uint32_t kRecordSize = 12;
constexpr std::uint32_t kMostBackupBlocks = 10;
constexpr std::uint32_t kLeastRamToVerify = 0x20000;

enum Failure : int {
    kNoRecord = -1,
    kTooManyBlocks = -2,
    kNoBackupArea = -3,
    kOtherBlockSize = -4,
    kNoWindow = -5,
    kRefused = -6,
};

// Of a partition's first `length` bytes, as an update would leave them.
class Forecast {
  public:
    Forecast(fota::FuturePartition& content, std::uint32_t length)
        : content_(content), length_(length) {}

    Result add(std::uint32_t offset, const void* data, std::uint32_t size) {
        if (offset < done_) {  // an internal buffer
            is_known_ = is_known_ && offset >= length_;
            return installer::kOk;
        }
        if (!stay_up_to(offset)) return installer::kFailure;
        const std::uint32_t end = std::min(offset + size, length_);
        if (done_ < end) hash_.add(data, end - done_);
        done_ = std::max(done_, offset + size);
        return installer::kOk;
    }
    bool finish(std::optional<fota::Digest>* digest) {
        if (!stay_up_to(length_)) return false;
        digest->reset();
        if (is_known_) *digest = hash_.finish();
        return true;
    }

  private:
    bool stay_up_to(std::uint32_t end) {
        std::uint8_t piece[2048];
        for (end = std::min(end, length_); done_ < end;) {
            const std::uint32_t size = std::min<std::uint32_t>(sizeof piece, end - done_);
            if (!content_.read(done_, piece, size)) return false;
            hash_.add(piece, size);
            done_ += size;
        }
        return true;
    }

    fota::FuturePartition& content_;
    const std::uint32_t length_;
    fota::Sha256 hash_;
    std::uint32_t done_ = 0;
    bool is_known_ = true;
};

// What the services get as their user. The partitions stay open for the run.
struct Port {
    const upd_pkg_image_header& image;
    fota::FuturePartition& content;
    Forecast* const forecast;
    const fota::Partition target{image.partition};
    const fota::Partition backups{fota::kAgentBackup};
    std::uint32_t backup_base = 0;
    fota::Breaks breaks{};
    bool has_noted_write = false;
};

Port& port(void* user) { return *static_cast<Port*>(user); }
Result answer(int done) { return done == m2mb::kDone ? installer::kOk : installer::kFailure; }

void trace_access(const char* what, std::uint32_t id, std::uint32_t offset, std::uint32_t size) {
    m2mb_fota_trace(fota::kFlashAccess, 0, "%-3s [0x%02X] Offset: 0x%08X, Size: 0x%08X", what, id,
                    offset, size);
}

Result read(const char* what, std::uint32_t id, std::uint32_t offset, void* buffer,
            std::uint32_t size) {
    trace_access(what, id, offset, size);
    return answer(m2mb_fota_base_partition_data_read(id, offset, buffer, size));
}

Result write(const char* what, std::uint32_t id, std::uint32_t offset, const void* block,
             std::uint32_t size) {
    trace_access(what, id, offset, size);
    return answer(m2mb_fota_base_partition_block_write(id, offset, block));
}

Result kv_port_read_backup(void* user, std::uint32_t offset, void* buffer, std::uint32_t size) {
    return read("Rbb", fota::kAgentBackup, port(user).backup_base + offset, buffer, size);
}

Result kv_port_write_backup(void* user, std::uint32_t offset, const void* block,
                            std::uint32_t size) {
    return write("Wbb", fota::kAgentBackup, port(user).backup_base + offset, block, size);
}

Result kv_port_write_block(void* user, std::uint32_t offset, const void* block,
                           std::uint32_t size) {
    Port& own = port(user);
    if (!own.has_noted_write && !m2mb_fota_note_write()) return installer::kFailure;
    own.has_noted_write = true;
    return write("Wr", own.image.partition, offset, block, size);
}

Result kv_port_read_image(void* user, std::uint32_t offset, void* buffer, std::uint32_t size) {
    Port& own = port(user);
    trace_access("Rb", own.image.partition, offset, size);
    return own.breaks.go_on(size) && own.content.read(offset, buffer, size) ? installer::kOk
                                                                            : installer::kFailure;
}

Result kv_port_block_size(void* user, std::uint32_t* size) {
    *size = port(user).target.block_size();
    return installer::kOk;
}

Result partition_size(void* user, std::uint32_t* size) {
    *size = port(user).target.size();
    return installer::kOk;
}

Result kv_port_read_delta(void* user, std::uint64_t offset, void* buffer, std::uint32_t size) {
    const std::uint64_t start = std::uint64_t{port(user).image.payload_offset} + kRecordSize;
    if (offset > UINT32_MAX || start + offset > UINT32_MAX) return installer::kFailure;
    if (!port(user).breaks.go_on(size)) return installer::kFailure;
    return read("Rdd", fota::kPackageArea, start + offset, buffer, size);
}

Result kv_port_progress(void*, std::uint32_t percent) {
    m2mb_fota_progress(0, percent);
    return installer::kOk;
}

Result kv_port_watchdog(void* user) {
    m2mb_fota_base_led_blink();
    return port(user).breaks.go_on(0) ? installer::kOk : installer::kFailure;
}

[[gnu::format(printf, 2, 0)]] Result kv_port_trace(void*, const char* format, std::va_list values) {
    return answer(m2mb_fota_progress_urc(fota::kSteps, 0, format, values));
}

Result preview(void* user, std::uint32_t offset, const void* data, std::uint32_t size) {
    Forecast* const forecast = port(user).forecast;
    return forecast == nullptr ? installer::kOk : forecast->add(offset, data, size);
}

constexpr installer::Services kServices = {
    .read_backup = kv_port_read_backup,
    .write_backup = kv_port_write_backup,
    .write_block = kv_port_write_block,
    .read_image = kv_port_read_image,
    .read_target = kv_port_read_image,
    .block_size = kv_port_block_size,
    .partition_size = partition_size,
    .read_delta = kv_port_read_delta,
    .progress = kv_port_progress,
    .watchdog = kv_port_watchdog,
    .trace = kv_port_trace,
    .preview = preview,
};

int run(const upd_pkg_image_header& image, installer::Operation operation,
        fota::FuturePartition& content, Forecast* forecast = nullptr) {
    if (fota::is_protected(image.partition)) return kNoRecord;
    Port own{image, content, forecast};
    std::uint8_t record[kRecordSize];
    if (!m2mb_fota_base_partition_data_read(fota::kPackageArea, image.payload_offset, record,
                                            sizeof record)) {
        return kNoRecord;
    }
    ByteReader in(record, sizeof record);
    std::uint32_t ram_size = in.le32();
    const std::uint32_t block_size = in.le32(), backup_count = in.le32();
    if (operation == installer::kVerifyOld) ram_size = std::max(ram_size, kLeastRamToVerify);
    if (backup_count > kMostBackupBlocks) return kTooManyBlocks;
    const std::uint32_t backup_size = backup_count * own.backups.block_size();
    if (!own.backups.holds(0, backup_size)) return kNoBackupArea;
    own.backup_base = own.backups.size() - backup_size;
    if (!own.target.ok() || own.target.block_size() != block_size) return kOtherBlockSize;

    std::uint32_t backup_blocks[kMostBackupBlocks];
    for (std::uint32_t i = 0; i < backup_count; ++i) backup_blocks[i] = i * block_size;
    const kv_partition_data partition{.name = own.target.name()};
    kv_device_data data{
        .operation = operation,
        .ram_size = ram_size,
        .backup_count = backup_count,
        .backup_blocks = backup_blocks,
        .partition_count = 1,
        .partitions = &partition,
        .device = {&kServices, &own},
    };
    kron_mem_region_t window;
    if (fota_pool_create(&window, ram_size, &data.ram) != 0) return kNoWindow;
    const Result result = kv_installer_start(&data);
    fota_pool_delete(window);
    return result == installer::kOk ? 0 : kRefused;
}

}  // namespace

int fota_agent_start_rb(const upd_pkg_image_header* image) {
    if (image == nullptr) return kNoRecord;
    m2mb_fota_trace(fota::kSteps, 0, "Starting agent rb");
    fota::FuturePartition content(image->partition);
    const int result = run(*image, installer::kUpdate, content);
    if (result == 0) m2mb_fota_trace(fota::kSteps, 0, "Done");
    return result;
}

void fota_agent_rb_register() {
    fota::register_delta_check([](const upd_pkg_image_header& image, fota::FuturePartition& content,
                                  std::uint32_t length, std::optional<fota::Digest>* target) {
        // The source's digest may cover less than the old image.
        if (run(image, installer::kVerifyOld, content) != 0) return false;
        Forecast forecast(content, length);
        return run(image, installer::kPlanOnly, content, &forecast) == 0 && forecast.finish(target);
    });
}

int fota_pool_create(kron_mem_region_t* region, std::uint32_t size, std::uint8_t** address) {
    if (size == 0) return -1;
    if (region == nullptr || address == nullptr) return -2;
    kron_mem_pool_t pool;
    if (kron_mem_pool_attach("FOTA_POOL", &pool) != 0) return -3;
    kron_mem_region_attr_t attributes;
    kron_mem_region_attr_init(&attributes);
    attributes.cache = kCacheUncached;
    attributes.permissions = kPermitAll;
    if (kron_mem_region_create(region, size, pool, &attributes) != 0) return -4;
    if (kron_mem_region_attr_get(*region, &attributes) != 0) {
        fota_pool_delete(*region);
        return -5;
    }
    *address = reinterpret_cast<std::uint8_t*>(attributes.virtual_address);
    return 0;
}

int fota_pool_delete(kron_mem_region_t region) { return kron_mem_region_delete(region); }
