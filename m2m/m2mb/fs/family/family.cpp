#include "m2m/m2mb/fs/family/family.h"

#include <cstring>

#include "core/kernel/module/module.h"
#include "core/storage/efs/efs.h"
#include "core/storage/efs/stdio.h"
#include "m2m/m2mb/fs/family/records.h"
#include "m2m/m2mb/fs/fs.h"
#include "m2m/m2mb/rm/fields.h"

namespace {

// The system's own areas are refused.
constexpr std::uint32_t kNotTrusted = 0;

// What a client has open stands in its map: streams and directories by their addresses, and
// descriptors, which modules know by number, under these words themselves. The lowest bits tell
// them apart, so that nothing is taken for something else. A stream's own descriptor ends with the
// stream only.
enum Kind : std::uint32_t {
    kStream = 0,
    kDirectory = 1,
    kDescriptor = 2,
    kDescriptorOfStream = 3,
    kKinds = 3,
};

constexpr std::uint32_t descriptor_word(std::uint32_t descriptor) {
    return descriptor << 2 | kDescriptor;
}

using rm::to_word;

class Call {
  public:
    Call(std::uint32_t subfunction, const M2MB_FS_REQUEST_T& request, M2MB_RM_CLIENT_T* client)
        : client_(client), request_(request), places_(M2MB_FS_CALLS[subfunction].places) {}

    std::uint32_t word(unsigned index) const { return request_.words[places_[index]]; }
    template <typename T>
    T* address(unsigned index) const {
        return reinterpret_cast<T*>(word(index));
    }
    const char* text(unsigned index = 0) const { return address<const char>(index); }

    bool names_none() const { return request_.stream == 0; }
    // Null when the module has none under that handle.
    M2MB_FS_FILE_T* stream() const {
        return reinterpret_cast<M2MB_FS_FILE_T*>(find(request_.stream, kStream));
    }
    M2MB_FS_DIR_T* directory() const {
        return reinterpret_cast<M2MB_FS_DIR_T*>(find(request_.stream, kDirectory));
    }
    // The first argument; -1 when the module has no such descriptor.
    int descriptor() const {
        return has(kDescriptor) || has(kDescriptorOfStream) ? static_cast<int>(word(0)) : -1;
    }
    bool has(Kind kind) const { return get(descriptor_word(word(0))) == (word(0) << 2 | kind); }

    // Each module may have another while it has fewer than twice as many as are left: one that
    // closes none leaves a third to the others. What the firmware keeps is not free.
    bool finds_place(Kind kind, int free) const {
        if (m2mb_rm_handle_count(client_, M2MB_FAMILY_FS, kKinds, kind) < 2 * free) return true;
        *efs_errno_ptr() = fs_error::kTooManyOpen;
        return false;
    }
    bool keep(std::uint32_t internal, std::uint32_t user) const {
        return m2mb_rm_handle_add(client_, M2MB_FAMILY_FS, internal, user) == 1;
    }
    template <typename T, typename Close>
    std::uint32_t keep_object(T* opened, Kind kind, Close close) const {
        if (opened == nullptr || keep(to_word(opened) | kind, request_.stream)) {
            return to_word(opened);
        }
        close(opened);
        return 0;
    }
    void forget(std::uint32_t user) const {
        m2mb_rm_handle_remove(client_, M2MB_FAMILY_FS, M2MB_RM_BY_USER, user);
    }
    void forget_object() const { forget(request_.stream); }

  private:
    std::uint32_t get(std::uint32_t user) const {
        return m2mb_rm_handle_get(client_, M2MB_FAMILY_FS, M2MB_RM_TO_INTERNAL, user);
    }
    std::uint32_t find(std::uint32_t user, Kind kind) const {
        const std::uint32_t internal = get(user);
        return (internal & kKinds) == kind ? internal & ~std::uint32_t{kKinds} : 0;
    }

    M2MB_RM_CLIENT_T* client_;
    const M2MB_FS_REQUEST_T& request_;
    const std::uint8_t (&places_)[3];
};

// The stream ends also when its last data finds no room.
std::uint32_t fclose(const Call& call) {
    M2MB_FS_FILE_T* stream = call.stream();
    if (stream == nullptr) return to_word(m2mb_fs_fclose(stream));
    call.forget(descriptor_word(to_word(m2mb_fs_fileno(stream))));
    call.forget_object();
    return to_word(m2mb_fs_fclose(stream));
}

// A null stream flushes all.
std::uint32_t fflush(const Call& call) {
    M2MB_FS_FILE_T* stream = call.stream();
    if (stream != nullptr || call.names_none()) return to_word(m2mb_fs_fflush(stream));
    *efs_errno_ptr() = fs_error::kBadDescriptor;
    return to_word(-1);
}

std::uint32_t fileno(const Call& call) {
    const int descriptor = m2mb_fs_fileno(call.stream());
    const std::uint32_t key = descriptor_word(to_word(descriptor));
    if (descriptor >= 0) call.keep(key | kDescriptorOfStream, key);
    return to_word(descriptor);
}

std::uint32_t closedir(const Call& call) {
    M2MB_FS_DIR_T* directory = call.directory();
    if (directory != nullptr) call.forget_object();
    return to_word(m2mb_fs_closedir(directory));
}

bool finds_descriptor(const Call& call) {
    return call.finds_place(kDescriptor, efs_free_descriptors() - kEfsKeptDescriptors);
}

std::uint32_t fopen(const Call& call) {
    if (!finds_descriptor(call) || !call.finds_place(kStream, efs_stdio_free() - kEfsKeptStreams)) {
        return 0;
    }
    return call.keep_object(_m2mb_fs_fopen_checked(call.text(), call.text(1), kNotTrusted), kStream,
                            m2mb_fs_fclose);
}

std::uint32_t opendir(const Call& call) {
    if (!call.finds_place(kDirectory, efs_free_directories() - kEfsKeptDirectories)) return 0;
    return call.keep_object(_m2mb_fs_opendir_checked(call.text(), kNotTrusted), kDirectory,
                            m2mb_fs_closedir);
}

std::uint32_t open(const Call& call) {
    if (!finds_descriptor(call)) return to_word(-1);
    const std::uint32_t flags = call.word(1);
    const std::uint32_t mode = (flags & M2MB_O_CREAT) != 0 ? call.word(2) & 0xFFFF : 0;
    const int descriptor = _m2mb_fs_open_checked(call.text(), flags, mode, kNotTrusted);
    if (descriptor < 0) return to_word(descriptor);
    const std::uint32_t key = descriptor_word(to_word(descriptor));
    if (call.keep(key, key)) return to_word(descriptor);
    m2mb_fs_close(descriptor);
    return to_word(-1);
}

std::uint32_t close(const Call& call) {
    const int result = m2mb_fs_close(call.has(kDescriptor) ? call.descriptor() : -1);
    if (result == 0) call.forget(descriptor_word(call.word(0)));
    return to_word(result);
}

// In the order of the subfunctions, up to READDIR and beyond it.
constexpr std::uint32_t (*kCalls[])(const Call& call) = {
    fopen,
    [](const Call& call) {
        return m2mb_fs_fread(call.address<void>(0), call.word(1), call.word(2), call.stream());
    },
    [](const Call& call) {
        return m2mb_fs_fwrite(call.address<void>(0), call.word(1), call.word(2), call.stream());
    },
    fclose,
    [](const Call& call) {
        return to_word(m2mb_fs_fseek(call.stream(), static_cast<int>(call.word(0)), call.word(1)));
    },
    [](const Call& call) { return to_word(m2mb_fs_ftell(call.stream())); },
    fflush,
    fileno,
    [](const Call& call) { return to_word(m2mb_fs_fgetc(call.stream())); },
    [](const Call& call) {
        return to_word(
            m2mb_fs_fgets(call.address<char>(0), static_cast<int>(call.word(1)), call.stream()));
    },
    [](const Call& call) {
        return to_word(m2mb_fs_fputc(static_cast<int>(call.word(0)), call.stream()));
    },
    [](const Call& call) { return to_word(m2mb_fs_fputs(call.text(), call.stream())); },
    [](const Call& call) {
        return to_word(_m2mb_fs_rename_checked(call.text(), call.text(1), kNotTrusted));
    },
    [](const Call& call) { return to_word(_m2mb_fs_remove_checked(call.text(), kNotTrusted)); },
    open,
    [](const Call& call) {
        return to_word(m2mb_fs_read(call.descriptor(), call.address<void>(1), call.word(2)));
    },
    [](const Call& call) {
        return to_word(m2mb_fs_write(call.descriptor(), call.address<void>(1), call.word(2)));
    },
    close,
    [](const Call& call) {
        return to_word(
            m2mb_fs_lseek(call.descriptor(), static_cast<int>(call.word(1)), call.word(2)));
    },
    [](const Call& call) {
        return to_word(
            _m2mb_fs_stat_checked(call.text(), call.address<M2MB_FS_STAT_T>(1), kNotTrusted));
    },
    [](const Call& call) {
        return to_word(m2mb_fs_fstat(call.descriptor(), call.address<M2MB_FS_STAT_T>(1)));
    },
    [](const Call& call) { return to_word(_m2mb_fs_unlink_checked(call.text(), kNotTrusted)); },
    [](const Call& call) {
        return to_word(
            _m2mb_fs_truncate_checked(call.text(), static_cast<int>(call.word(1)), kNotTrusted));
    },
    [](const Call& call) {
        return to_word(_m2mb_fs_mkdir_checked(call.text(), call.word(1) & 0xFFFF, kNotTrusted));
    },
    [](const Call& call) { return to_word(_m2mb_fs_rmdir_checked(call.text(), kNotTrusted)); },
    opendir,
    nullptr,
    closedir,
    [](const Call& call) {
        return to_word(
            _m2mb_fs_statvfs_checked(call.text(), call.address<M2MB_FS_STATVFS_T>(1), kNotTrusted));
    },
    [](const Call&) { return m2mb_fs_get_errno_value(); },
};
static_assert(std::size(kCalls) == M2MB_FS_SUBFUNCTIONS);

std::int32_t readdir(const Call& call, M2MB_RESPONSE_T& response) {
    const std::uint32_t out = response.word;
    if (out == 0 || !kron_module_may_write(out, sizeof(M2MB_FS_DIRENT_T))) {
        return M2MB_REQIND_ERROR_INVALID_PARAMETER;
    }
    const M2MB_FS_DIRENT_T* entry = m2mb_fs_readdir(call.directory());
    if (entry != nullptr) {
        std::memcpy(reinterpret_cast<void*>(out), entry, sizeof *entry);
    } else {
        response.word = 0;
    }
    return M2MB_RESULT_SUCCESS;
}

std::int32_t m2mb_fs_dispatcher_req_priv(std::uint32_t subfunction, void* request, void* response,
                                         M2MB_RM_CLIENT_T* client) {
    if (subfunction >= M2MB_FS_SUBFUNCTIONS) return M2MB_REQIND_NOT_SERVED;
    if (request == nullptr || response == nullptr) return M2MB_REQIND_ERROR_INVALID_PARAMETER;
    const Call call(subfunction, *static_cast<const M2MB_FS_REQUEST_T*>(request), client);
    auto& answer = *static_cast<M2MB_RESPONSE_T*>(response);
    if (subfunction == M2MB_FS_READDIR) return readdir(call, answer);
    answer.word = kCalls[subfunction](call);
    return M2MB_RESULT_SUCCESS;
}

M2MB_RM_SIZES_T sizes(std::uint32_t subfunction) {
    if (subfunction >= M2MB_FS_SUBFUNCTIONS) return {0, 0};
    return {M2MB_FS_CALLS[subfunction].size, 16};
}

constexpr M2MB_RM_POINTER_T kPointers[] = {
    {M2MB_FS_FOPEN, 12, M2MB_RM_TEXT},
    {M2MB_FS_FOPEN, 20, M2MB_RM_TEXT},
    {M2MB_FS_FREAD, 12, M2MB_RM_WRITE, m2mb_rm_size_in(16, 4, 20)},
    {M2MB_FS_FWRITE, 12, M2MB_RM_READ, m2mb_rm_size_in(16, 4, 20)},
    {M2MB_FS_FGETS, 12, M2MB_RM_WRITE, m2mb_rm_size_in(8)},
    {M2MB_FS_FPUTS, 12, M2MB_RM_TEXT},
    {M2MB_FS_RENAME, 12, M2MB_RM_TEXT},
    {M2MB_FS_RENAME, 20, M2MB_RM_TEXT},
    {M2MB_FS_REMOVE, 12, M2MB_RM_TEXT},
    {M2MB_FS_OPEN, 12, M2MB_RM_TEXT},
    {M2MB_FS_READ, 16, M2MB_RM_WRITE, m2mb_rm_size_in(12)},
    {M2MB_FS_WRITE, 16, M2MB_RM_READ, m2mb_rm_size_in(12)},
    {M2MB_FS_STAT, 12, M2MB_RM_TEXT},
    {M2MB_FS_STAT, 24, M2MB_RM_WRITE, m2mb_rm_bytes(sizeof(M2MB_FS_STAT_T))},
    {M2MB_FS_FSTAT, 24, M2MB_RM_WRITE, m2mb_rm_bytes(sizeof(M2MB_FS_STAT_T))},
    {M2MB_FS_UNLINK, 12, M2MB_RM_TEXT},
    {M2MB_FS_TRUNCATE, 12, M2MB_RM_TEXT},
    {M2MB_FS_MKDIR, 12, M2MB_RM_TEXT},
    {M2MB_FS_RMDIR, 12, M2MB_RM_TEXT},
    {M2MB_FS_OPENDIR, 12, M2MB_RM_TEXT},
    {M2MB_FS_STATVFS, 12, M2MB_RM_TEXT},
    {M2MB_FS_STATVFS, 20, M2MB_RM_WRITE, m2mb_rm_bytes(sizeof(M2MB_FS_STATVFS_T))},
};

void release(std::uint32_t internal) {
    const std::uint32_t value = internal & ~std::uint32_t{kKinds};
    switch (internal & kKinds) {
        case kStream:
            m2mb_fs_fclose(reinterpret_cast<M2MB_FS_FILE_T*>(value));
            break;
        case kDirectory:
            m2mb_fs_closedir(reinterpret_cast<M2MB_FS_DIR_T*>(value));
            break;
        case kDescriptor:
            m2mb_fs_close(static_cast<int>(value >> 2));
            break;
        default:  // goes with its stream
            break;
    }
}

constexpr M2MB_RM_FAMILY_T kFamily = {
    .sizes = sizes,
    .pointers = kPointers,
    .dispatch = m2mb_fs_dispatcher_req_priv,
    .release = release,
    .one_by_one = true,
};

}  // namespace

void m2mb_fs_register() { m2mb_rm_register_family(M2MB_FAMILY_FS, kFamily); }
