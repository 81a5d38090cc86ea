#include "m2m/m2mb/fs/fs.h"

#include <initializer_list>

#include "m2m/m2mb/fs/family/records.h"
#include "m2m/m2mb/os/os.h"
#include "m2m/sdk/library/client.h"

// Their addresses are the handles by which the firmware knows them.
struct M2MB_FS_FILE_T {
    std::uint32_t unused;
};
struct M2MB_FS_DIR_T {
    M2MB_FS_DIRENT_T entry;
};

namespace {

struct Word {
    Word(const void* address) : value(reinterpret_cast<std::uint32_t>(address)) {}
    Word(std::uint32_t number) : value(number) {}
    Word(std::int32_t number) : value(static_cast<std::uint32_t>(number)) {}
    std::uint32_t value;
};

std::uint32_t call(std::uint32_t subfunction, const void* object, std::int32_t if_refused,
                   std::initializer_list<Word> words = {}) {
    const M2MB_FS_CALL_T& layout = M2MB_FS_CALLS[subfunction];
    M2MB_FS_REQUEST_T request{};
    request.stream = reinterpret_cast<std::uint32_t>(object);
    const std::uint8_t* place = layout.places;
    for (const Word& word : words) request.words[*place++] = word.value;
    return module::ask(M2MB_FAMILY_FS, subfunction, request, static_cast<std::uint32_t>(if_refused),
                       layout.size)
        .word;
}

int number(std::uint32_t subfunction, const void* object, std::initializer_list<Word> words = {}) {
    return static_cast<int>(call(subfunction, object, -1, words));
}

template <typename T>
T* open(std::uint32_t subfunction, std::initializer_list<Word> words) {
    auto* made = static_cast<T*>(m2mb_os_calloc(sizeof(T)));
    if (made == nullptr || call(subfunction, made, 0, words) != 0) return made;
    m2mb_os_free(made);
    return nullptr;
}

}  // namespace

int m2mb_fs_open(const char* path, std::uint32_t flags, std::uint32_t mode) {
    return number(M2MB_FS_OPEN, nullptr, {path, flags, mode});
}
int m2mb_fs_read(int descriptor, void* buffer, std::uint32_t size) {
    return number(M2MB_FS_READ, nullptr, {descriptor, buffer, size});
}
int m2mb_fs_write(int descriptor, const void* data, std::uint32_t size) {
    return number(M2MB_FS_WRITE, nullptr, {descriptor, data, size});
}
int m2mb_fs_close(int descriptor) { return number(M2MB_FS_CLOSE, nullptr, {descriptor}); }
int m2mb_fs_lseek(int descriptor, std::int32_t offset, std::uint32_t origin) {
    return number(M2MB_FS_LSEEK, nullptr, {descriptor, offset, origin});
}
int m2mb_fs_fstat(int descriptor, M2MB_FS_STAT_T* out) {
    return number(M2MB_FS_FSTAT, nullptr, {descriptor, out});
}

int m2mb_fs_stat(const char* path, M2MB_FS_STAT_T* out) {
    return number(M2MB_FS_STAT, nullptr, {path, out});
}
int m2mb_fs_truncate(const char* path, std::int32_t length) {
    return number(M2MB_FS_TRUNCATE, nullptr, {path, length});
}
int m2mb_fs_unlink(const char* path) { return number(M2MB_FS_UNLINK, nullptr, {path}); }
int m2mb_fs_remove(const char* path) { return number(M2MB_FS_REMOVE, nullptr, {path}); }
int m2mb_fs_rename(const char* from, const char* to) {
    return number(M2MB_FS_RENAME, nullptr, {from, to});
}
int m2mb_fs_mkdir(const char* path, std::uint32_t mode) {
    return number(M2MB_FS_MKDIR, nullptr, {path, mode});
}
int m2mb_fs_rmdir(const char* path) { return number(M2MB_FS_RMDIR, nullptr, {path}); }
int m2mb_fs_statvfs(const char* path, M2MB_FS_STATVFS_T* out) {
    return number(M2MB_FS_STATVFS, nullptr, {path, out});
}

M2MB_FS_FILE_T* m2mb_fs_fopen(const char* path, const char* mode) {
    return open<M2MB_FS_FILE_T>(M2MB_FS_FOPEN, {path, mode});
}
std::uint32_t m2mb_fs_fread(void* buffer, std::uint32_t size, std::uint32_t count,
                            M2MB_FS_FILE_T* stream) {
    return call(M2MB_FS_FREAD, stream, 0, {buffer, size, count});
}
std::uint32_t m2mb_fs_fwrite(const void* data, std::uint32_t size, std::uint32_t count,
                             M2MB_FS_FILE_T* stream) {
    return call(M2MB_FS_FWRITE, stream, 0, {data, size, count});
}
int m2mb_fs_fclose(M2MB_FS_FILE_T* stream) {
    constexpr std::uint32_t kNotOpen = 9;
    const int result = number(M2MB_FS_FCLOSE, stream);
    // One that is closed again may be somebody else's memory by now.
    if (result == 0 || m2mb_fs_get_errno_value() != kNotOpen) m2mb_os_free(stream);
    return result;
}
int m2mb_fs_fseek(M2MB_FS_FILE_T* stream, std::int32_t offset, std::uint32_t origin) {
    return number(M2MB_FS_FSEEK, stream, {offset, origin});
}
int m2mb_fs_ftell(M2MB_FS_FILE_T* stream) { return number(M2MB_FS_FTELL, stream); }
int m2mb_fs_fflush(M2MB_FS_FILE_T* stream) { return number(M2MB_FS_FFLUSH, stream); }
int m2mb_fs_fileno(M2MB_FS_FILE_T* stream) { return number(M2MB_FS_FILENO, stream); }
int m2mb_fs_fgetc(M2MB_FS_FILE_T* stream) { return number(M2MB_FS_FGETC, stream); }
char* m2mb_fs_fgets(char* buffer, std::int32_t size, M2MB_FS_FILE_T* stream) {
    return reinterpret_cast<char*>(call(M2MB_FS_FGETS, stream, 0, {buffer, size}));
}
int m2mb_fs_fputc(int character, M2MB_FS_FILE_T* stream) {
    return number(M2MB_FS_FPUTC, stream, {character});
}
int m2mb_fs_fputs(const char* text, M2MB_FS_FILE_T* stream) {
    return number(M2MB_FS_FPUTS, stream, {text});
}

M2MB_FS_DIR_T* m2mb_fs_opendir(const char* path) {
    return open<M2MB_FS_DIR_T>(M2MB_FS_OPENDIR, {path});
}
const M2MB_FS_DIRENT_T* m2mb_fs_readdir(M2MB_FS_DIR_T* directory) {
    if (directory == nullptr) return nullptr;
    M2MB_REQUEST_T request = module::about(directory);
    request.size = sizeof request;
    M2MB_RESPONSE_T response{};
    response.word = reinterpret_cast<std::uint32_t>(&directory->entry);
    const auto result = module::request(M2MB_FAMILY_FS, M2MB_FS_READDIR, &request, response);
    return result == M2MB_RESULT_SUCCESS && response.word != 0 ? &directory->entry : nullptr;
}
int m2mb_fs_closedir(M2MB_FS_DIR_T* directory) {
    const int result = number(M2MB_FS_CLOSEDIR, directory);
    if (result == 0) m2mb_os_free(directory);
    return result;
}

std::uint32_t m2mb_fs_get_errno_value() { return call(M2MB_FS_GET_ERRNO, nullptr, 0); }
