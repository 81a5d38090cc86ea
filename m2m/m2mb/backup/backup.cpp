#include "m2m/m2mb/backup/backup.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <string_view>

#include "core/storage/efs/efs.h"
#include "m2m/m2mb/backup/partition.h"
#include "m2m/m2mb/fs/fs.h"
#include "m2m/m2mb/list/list.h"
#include "m2m/m2mb/os/owned.h"
#include "m2m/m2mb/os/static_mutex.h"
#include "m2m/m2mb/trace/trace.h"
#include "platform/bytes/bytes.h"
#include "platform/modules/image.h"

TRACE_SOURCE("m2mb_backup", TC_BACKUP);

struct M2MB_BACKUP_T {
    M2MB_BACKUP_CALLBACK callback;
    void* user_data;
};

namespace {

using backup::Header;
using backup::Partition;
using backup::Writer;

constexpr char kFolder[] = "/m2m";
constexpr char kSwitchPath[] = "/m2m/backupen";
constexpr int kMode = 0660;
constexpr std::uint32_t kPieceSize = 1024;

struct {
    m2mb::StaticMutex mutex;  // of the other fields
    M2MB_LIST_T* handles;
    bool is_busy;
    bool is_loaded;
    std::uint8_t keeps_copies;
} g;

M2MB_LIST_OPS_T g_by_content = {
    .compare = [](const void* a,
                  const void* b) { return std::memcmp(a, b, sizeof(M2MB_BACKUP_T)); },
    .free = nullptr,
};

bool no_memory() {
    TRACE(ERROR, "####### NO MEMORY #######");
    return false;
}

bool erase_copy() {
    const Partition partition;
    return partition.size() != 0 && partition.erase_copy();
}

bool write_switch(char value) {
    if (efs_put(kSwitchPath, &value, 1, kEfsCreate, kMode) == 0) return true;
    TRACE(ERROR, "Impossible to write data on %s", kSwitchPath);
    return false;
}

void reset_switch() {
    m2mb_fs_mkdir(kFolder, kMode);
    write_switch('0');
    erase_copy();
    g.keeps_copies = 0;
}

void load_switch() {
    char value = 0;
    const int file = m2mb_fs_open(kSwitchPath, M2MB_O_RDONLY);
    if (file < 0) {
        TRACE(WARNING, "File %s doesn't exist", kSwitchPath);
        return reset_switch();
    }
    const bool is_read = m2mb_fs_read(file, &value, 1) == 1;
    m2mb_fs_close(file);
    if (!is_read || (value != '0' && value != '1')) {
        TRACE(ERROR, "Impossible to read %s or bad data", kSwitchPath);
        return reset_switch();
    }
    g.keeps_copies = value == '1';
}

// Runs an operation of the handle, unless another one is under way.
template <typename Operation>
int run(const M2MB_BACKUP_T* handle, Operation operation) {
    {
        const ::Lock lock(g.mutex);
        if (m2mb_getIndexHandleList(g.handles, handle) < 0) return m2mb::kInvalid;
        if (g.is_busy) {
            TRACE(ERROR, "Handle in use");
            return m2mb::kFailed;
        }
        g.is_busy = true;
    }
    const bool done = operation();
    g.is_busy = false;
    return m2mb::done_if(done);
}

using Preamble = std::array<std::uint8_t, modules::kHeaderSize>;

// A copy goes back only to where it came from.
std::uint32_t path_crc(std::string_view path) {
    return modules::body_crc({reinterpret_cast<const std::uint8_t*>(path.data()), path.size()});
}

std::uint32_t word_at(const Preamble& preamble, std::size_t offset) {
    return ByteReader(std::span(preamble).subspan(offset)).le32();
}

bool is_valid(const Partition& partition, const Header& header) {
    const std::uint32_t room = partition.size() - backup::kHeaderSize;
    if (header.size <= modules::kHeaderSize || header.size > room) return false;
    Preamble preamble;
    if (!partition.read(backup::kHeaderSize, preamble)) return false;
    if (word_at(preamble, modules::kBodyCrcOffset) != header.crc.code ||
        word_at(preamble, modules::kHeaderCrcOffset) != header.crc.header ||
        modules::header_crc(preamble) != header.crc.header) {
        return false;
    }
    std::uint32_t crc = modules::body_crc_start();
    std::uint8_t piece[kPieceSize];
    for (std::uint32_t at = modules::kHeaderSize; at < header.size;) {
        const std::span part(piece, std::min(header.size - at, kPieceSize));
        if (!partition.read(backup::kHeaderSize + at, part)) return false;
        crc = modules::body_crc_step(crc, part);
        at += part.size();
    }
    return crc == header.crc.code;
}

bool verify(std::uint32_t size, const M2MB_BACKUP_CRC_T& crc, std::uint8_t* matches) {
    if (matches != nullptr) *matches = 0;
    if (g.keeps_copies == 0) return false;
    const Partition partition;
    Header header;
    if (partition.size() == 0 || !partition.read_header(&header)) return false;
    if (!is_valid(partition, header)) return false;
    TRACE(LOG, "####### Valid File in NAND");
    if (matches != nullptr) {
        *matches =
            header.size == size && header.crc.header == crc.header && header.crc.code == crc.code;
    }
    return true;
}

bool write_header(Writer& writer, const Header& header) {
    std::uint8_t bytes[backup::kHeaderSize];
    ByteWriter out(bytes);
    out.le32(header.size);
    out.le32(header.crc.header);
    out.le32(header.crc.code);
    out.le32(header.path_crc);
    out.fill(0xFF, sizeof bytes - out.size());
    return writer.m2mb_backup_write_partition(bytes);
}

// The file must have exactly that size.
bool copy_file(int file, Writer& writer, std::uint32_t size) {
    std::uint8_t piece[kPieceSize];
    for (;;) {
        const int count = m2mb_fs_read(file, piece, sizeof piece);
        if (count <= 0) return count == 0 && size == 0;
        if (static_cast<std::uint32_t>(count) > size) return false;
        size -= count;
        if (!writer.m2mb_backup_write_partition(std::span(piece, count))) return false;
    }
}

bool store(const char* path, const Header& header) {
    const Partition partition;
    if (partition.size() == 0 || header.size > partition.size() - backup::kHeaderSize) return false;
    Writer writer(partition);
    if (!writer.ok()) return no_memory();
    const int file = m2mb_fs_open(path, M2MB_O_RDONLY);
    if (file < 0) {
        TRACE(ERROR, "Impossible to open %s file", path);
        return false;
    }
    const bool copied = write_header(writer, header) && copy_file(file, writer, header.size) &&
                        writer.m2mb_backup_write_last_block();
    m2mb_fs_close(file);
    return copied;
}

bool copy_back(const Partition& partition, std::uint32_t size, int file) {
    std::uint8_t piece[kPieceSize];
    for (std::uint32_t at = 0; at < size;) {
        const std::span part(piece, std::min(size - at, kPieceSize));
        if (!partition.read(backup::kHeaderSize + at, part)) return false;
        if (m2mb_fs_write(file, piece, part.size()) != static_cast<int>(part.size())) return false;
        at += part.size();
    }
    return true;
}

bool restore(const char* path) {
    const Partition partition;
    Header header;
    if (partition.size() == 0 || !partition.read_header(&header)) return false;
    if (header.size > partition.size() - backup::kHeaderSize) return false;  // there is no copy
    if (header.path_crc != ~0u && header.path_crc != path_crc(path)) return false;
    m2mb_fs_unlink(path);
    const int file = m2mb_fs_open(path, M2MB_O_CREAT | M2MB_O_WRONLY, kMode);
    if (file < 0) {
        TRACE(ERROR, "Impossible to create %s file", path);
        return false;
    }
    const bool copied = copy_back(partition, header.size, file);
    if (!copied) TRACE(ERROR, "Impossible to write data on %s", path);
    m2mb_fs_close(file);
    return copied;
}

}  // namespace

int m2mb_backup_init(M2MB_BACKUP_T** out, M2MB_BACKUP_CALLBACK callback, void* user_data) {
    if (out == nullptr) return m2mb::kFailed;
    auto handle = m2mb::make<M2MB_BACKUP_T>();
    if (handle == nullptr) return no_memory();
    *handle = {callback, user_data};
    const ::Lock lock(g.mutex);
    if (!g.is_loaded) {
        g.is_loaded = true;
        load_switch();
    }
    if (m2mb_AddHandleIntoList(&g.handles, &g_by_content, handle.get()) != 1) return m2mb::kFailed;
    *out = handle.release();
    return m2mb::kDone;
}

int m2mb_backup_deinit(M2MB_BACKUP_T* handle) {
    const ::Lock lock(g.mutex);
    const int index = m2mb_getIndexHandleList(g.handles, handle);
    return m2mb::done_if(index < 0 || m2mb_DeleteHandleFromList(g.handles, index) >= 0);
}

int m2mb_backup_get(M2MB_BACKUP_T* handle, std::uint8_t* out) {
    if (out == nullptr) return m2mb::kInvalid;
    return run(handle, [=] {
        *out = g.keeps_copies;
        return true;
    });
}

int m2mb_backup_set(M2MB_BACKUP_T* handle, std::uint8_t value) {
    return run(handle, [=] {
        if (value == 0) erase_copy();
        return write_switch(value != 0 ? '1' : '0');
    });
}

int m2mb_backup_verify(M2MB_BACKUP_T* handle, std::uint32_t size, const M2MB_BACKUP_CRC_T* crc,
                       std::uint8_t* matches) {
    if (crc == nullptr) return m2mb::kInvalid;
    return run(handle, [=] { return verify(size, *crc, matches); });
}

int m2mb_backup_store(M2MB_BACKUP_T* handle, const char* path, const M2MB_BACKUP_CRC_T* crc,
                      std::uint32_t size) {
    if (path == nullptr || crc == nullptr) return m2mb::kInvalid;
    return run(handle, [=] { return store(path, {size, *crc, path_crc(path)}); });
}

int m2mb_backup_restore(M2MB_BACKUP_T* handle, const char* path) {
    if (path == nullptr) return m2mb::kInvalid;
    return run(handle, [=] { return restore(path); });
}
