#include <cstring>

#include "core/storage/efs/stdio.h"
#include "m2m/m2mb/fs/fs.h"

namespace {

efs_stream* own(M2MB_FS_FILE_T* stream) { return reinterpret_cast<efs_stream*>(stream); }

}  // namespace

M2MB_FS_FILE_T* m2mb_fs_fopen(const char* path, const char* mode) {
    return reinterpret_cast<M2MB_FS_FILE_T*>(efs_stdio_open(path, mode));
}

std::uint32_t m2mb_fs_fread(void* buffer, std::uint32_t size, std::uint32_t count,
                            M2MB_FS_FILE_T* stream) {
    return efs_stdio_read(buffer, size, count, own(stream));
}

std::uint32_t m2mb_fs_fwrite(const void* data, std::uint32_t size, std::uint32_t count,
                             M2MB_FS_FILE_T* stream) {
    return efs_stdio_write(data, size, count, own(stream));
}

int m2mb_fs_fclose(M2MB_FS_FILE_T* stream) { return efs_stdio_close(own(stream)); }

int m2mb_fs_fseek(M2MB_FS_FILE_T* stream, std::int32_t offset, std::uint32_t origin) {
    return efs_stdio_seek(own(stream), offset, static_cast<int>(origin));
}

int m2mb_fs_ftell(M2MB_FS_FILE_T* stream) { return efs_stdio_tell(own(stream)); }

int m2mb_fs_fflush(M2MB_FS_FILE_T* stream) { return efs_stdio_flush(own(stream)); }

int m2mb_fs_fileno(M2MB_FS_FILE_T* stream) { return efs_stdio_fileno(own(stream)); }

int m2mb_fs_fgetc(M2MB_FS_FILE_T* stream) {
    std::uint8_t character;
    return m2mb_fs_fread(&character, 1, 1, stream) == 1 ? character : -1;
}

char* m2mb_fs_fgets(char* buffer, std::int32_t size, M2MB_FS_FILE_T* stream) {
    if (buffer == nullptr || size < 1) return nullptr;
    std::int32_t length = 0;
    while (length < size - 1) {
        const int character = m2mb_fs_fgetc(stream);
        if (character < 0) break;
        buffer[length++] = static_cast<char>(character);
        if (character == '\n') break;
    }
    if (length == 0 && size > 1) return nullptr;
    buffer[length] = '\0';
    return buffer;
}

int m2mb_fs_fputc(int character, M2MB_FS_FILE_T* stream) {
    const auto byte = static_cast<std::uint8_t>(character);
    return m2mb_fs_fwrite(&byte, 1, 1, stream) == 1 ? byte : -1;
}

int m2mb_fs_fputs(const char* text, M2MB_FS_FILE_T* stream) {
    if (text == nullptr) return -1;
    const std::uint32_t length = std::strlen(text);
    return m2mb_fs_fwrite(text, 1, length, stream) == length ? 0 : -1;
}
