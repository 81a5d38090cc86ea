#include "m2m/m2mb/appmng/image_check.h"

#include <array>
#include <cstdio>

#include "m2m/m2mb/appmng/app_ini.h"
#include "m2m/m2mb/appmng/appmng.h"
#include "m2m/m2mb/fs/fs.h"
#include "m2m/m2mb/power/power.h"
#include "m2m/m2mb/trace/trace.h"
#include "platform/bytes/bytes.h"
#include "platform/log/log.h"
#include "platform/modules/image.h"

TRACE_SOURCE("m2mb_appMng", TC_GENERIC);

namespace {

constexpr std::uint32_t kPieceSize = 1024;

class File {
  public:
    explicit File(const char* path) : descriptor_(m2mb_fs_open(path, M2MB_O_RDONLY)) {}
    ~File() {
        if (is_open()) m2mb_fs_close(descriptor_);
    }
    File(const File&) = delete;
    File& operator=(const File&) = delete;

    bool is_open() const { return descriptor_ >= 0; }
    int read(std::span<std::uint8_t> out) const {
        return m2mb_fs_read(descriptor_, out.data(), out.size());
    }

  private:
    int descriptor_;
};

using Header = std::array<std::uint8_t, modules::kHeaderSize>;

std::uint32_t word_at(const Header& header, std::size_t offset) {
    return ByteReader(std::span(header).subspan(offset)).le32();
}

std::uint32_t check_header(const Header& header) {
    const std::uint32_t crc = modules::header_crc(header);
    const std::uint32_t given = word_at(header, modules::kHeaderCrcOffset);
    if (crc == given) return M2MB_APPMNG_SUCCESS;
    TRACE(ERROR, "calculated bin header crc: 0x%X read hcrc from header: 0x%X", unsigned(crc),
          unsigned(given));
    return M2MB_APPMNG_BAD_HEADER;
}

std::uint32_t check_body(const File& file, std::uint32_t given, std::uint32_t* size) {
    std::uint32_t crc = modules::body_crc_start();
    std::uint8_t piece[kPieceSize];
    int count;
    while ((count = file.read(piece)) > 0) {
        crc = modules::body_crc_step(crc, std::span(piece, count));
        *size += count;
    }
    if (count == 0 && crc == given) return M2MB_APPMNG_SUCCESS;
    TRACE(ERROR, "calculated crc: 0x%X crc from h: 0x%X", unsigned(crc), unsigned(given));
    return M2MB_APPMNG_BAD_BODY;
}

// Open for a scope, when copies are kept.
class Backup {
  public:
    Backup(const char* function, int index) {
        if (index != 0) {
            TRACE(DEBUG, "%s -- idx: %d not supported", function, index);
            return;
        }
        std::uint8_t is_allowed = 0;
        if (m2mb_backup_init(&handle_, nullptr, this) != m2mb::kDone) {
            TRACE(ERROR, "%s -- Impossible to start BACKUP", function);
        } else if (m2mb_backup_get(handle_, &is_allowed) != m2mb::kDone || is_allowed == 0) {
            TRACE(LOG, "%s -- Backup not allowed", function);
        } else {
            is_usable_ = true;
        }
    }
    ~Backup() {
        if (handle_ != nullptr) m2mb_backup_deinit(handle_);
    }
    Backup(const Backup&) = delete;
    Backup& operator=(const Backup&) = delete;

    bool is_usable() const { return is_usable_; }
    M2MB_BACKUP_T* handle() const { return handle_; }

  private:
    M2MB_BACKUP_T* handle_ = nullptr;
    bool is_usable_ = false;
};

}  // namespace

std::uint32_t check_crc_single_app(const char* name, AppImage* out) {
    TRACE(DEBUG, "check_crc_single_app start");
    *out = {};
    if (!ini_app_is_name(name)) {
        TRACE(ERROR, "check_crc_single_app M2MB_APP_NO_NAME");
        return M2MB_APP_NO_NAME;
    }
    std::snprintf(out->path, sizeof out->path, "%s%s", kAppFolder, name);
    TRACE(DEBUG, "Check app name: %s", name);
    const File file(out->path);
    if (!file.is_open()) {
        TRACE(ERROR, "app %s DO NOT EXIST", name);
        return M2MB_APPMNG_NO_IMAGE;
    }
    Header header;
    if (file.read(header) != static_cast<int>(header.size())) {
        TRACE(ERROR, "app error reading header");
        return M2MB_APPMNG_NULL_ARGUMENT;
    }
    out->size = header.size();
    out->crc = {word_at(header, modules::kHeaderCrcOffset),
                word_at(header, modules::kBodyCrcOffset)};
    if (const std::uint32_t wrong = check_header(header)) return wrong;
    if (const std::uint32_t wrong = check_body(file, out->crc.code, &out->size)) return wrong;
    TRACE(LOG, "CRC OK, file size: %d", int(out->size));
    return M2MB_APPMNG_SUCCESS;
}

void verifyAndStoreBackupApp(const AppImage& image, int index) {
    const Backup backup("verifyAndStoreBackupApp", index);
    if (!backup.is_usable()) return;
    std::uint8_t is_same = 0;
    m2mb_backup_verify(backup.handle(), image.size, &image.crc, &is_same);
    if (is_same != 0) {
        TRACE(LOG, "verifyAndStoreBackupApp -- Valid backup");
        return;
    }
    TRACE(LOG, "verifyAndStoreBackupApp -- BACKUP must be done");
    if (m2mb_backup_store(backup.handle(), image.path, &image.crc, image.size) != m2mb::kDone) {
        TRACE(ERROR, "verifyAndStoreBackupApp -- BACKUP FAIL");
    }
}

void verifyAndRestoreBackupApp(const AppImage& image, int index) {
    const Backup backup("verifyAndRestoreBackupApp", index);
    if (!backup.is_usable()) return;
    if (m2mb_backup_verify(backup.handle(), image.size, &image.crc, nullptr) != m2mb::kDone) {
        TRACE(WARNING, "verifyAndRestoreBackupApp -- BACKUP not available");
        return;
    }
    TRACE(LOG, "verifyAndRestoreBackupApp -- BACKUP can be restored");
    if (m2mb_backup_restore(backup.handle(), image.path) != m2mb::kDone) {
        TRACE(ERROR, "verifyAndRestoreBackupApp -- Impossible to restore the BACKUP");
        return;
    }
    TRACE(LOG, "verifyAndRestoreBackupApp -- BACKUP restored");
    log_line("module file %s: replaced by the safety copy", image.path);
    TRACE(LOG, "verifyAndRestoreBackupApp -- Rebooting...");
    m2mb_os_taskSleep(m2mb_os_ms2ticks(1000));
    m2mb_power_reboot(nullptr);
}
