// The loops between a data connection and a file or a caller's buffer.
#include <algorithm>
#include <cstring>
#include <memory>
#include <utility>

#include "m2m/ftpc/connection.h"
#include "m2m/m2mb/fs/fs.h"
#include "m2m/m2mb/os/owned.h"

TRACE_SOURCE("m2mb_ftpc_utility", TC_FTPC);

namespace {

constexpr int kFilePiece = 8192;
constexpr std::uint32_t kLongestEvent = UINT16_MAX;
constexpr unsigned kMostPasses = 5;
constexpr std::uint32_t kReceivedPauseMs = 200, kSentPauseMs = 500;
constexpr std::uint32_t kFinalReplyMs = 10'000;

int fail(const char* why) {
    FTPC_ERROR(why);
    return 0;
}

void pause(std::uint32_t ms) { m2mb_os_taskSleep(m2mb_os_ms2ticks(ms)); }

void tell(const ftpc_xfer_par& par, M2MB_FTPC_EVENT event, std::uint16_t length = 0,
          void* buffer = nullptr) {
    if (par.callback != nullptr) par.callback(par.handle, event, length, buffer, par.context);
}

// The control connection is silent while the bytes come, and many mobile networks forget such a
// one. So the final reply of a download is not waited for as long as its bytes.
int close_download(ftpc_conn* data, ftpc_conn& control) {
    ftpc::set_timeouts(control.handle, kFinalReplyMs);  // until the next command
    return ftpc_close(data);
}

// The last that has been heard is that the transfer begins.
bool lacks_final_reply(const ftpc_conn& control) { return control.reply[0] == ftpc::kBegun; }

// Reads until the file is there. `move` takes one piece from the connection, and answers its size,
// 0 at the stream's end, or -1 when the local side has failed. `data` is the last pass's
// connection afterwards, still open; null when the server has refused to go on.
template <typename Move>
bool download(ftpc_conn*& data, const char* path, const ftpc_xfer_par& par, std::uint32_t expected,
              Move move) {
    std::uint32_t received = 0;
    for (unsigned passes = 1;; ++passes) {
        int moved;
        while ((moved = move(data)) > 0) continue;
        if (moved < 0) return false;
        if (expected == 0) return !data->has_failed;
        received += data->wire_bytes;
        if (received >= expected) return true;
        // A listing would begin again at its first line.
        if (passes == kMostPasses || par.typ != FTPC_LIB_FILE_READ) return false;
        TRACE(LOG, "Ftpc_Log: %s %u", "Restart transfer from offset", received);
        close_download(std::exchange(data, nullptr), *par.nControl);
        if (lacks_final_reply(*par.nControl)) return fail("the server is silent");
        if (!ftpc_access(path, par.typ, par.mode, par.nControl, &data, par.offset + received)) {
            return fail("ftpc_access error");
        }
    }
}

// A download that has all the bytes it was to have needs no final reply; a refusal still counts.
bool conclude(ftpc_conn* data, const ftpc_xfer_par& par, std::uint32_t expected, bool is_whole) {
    const bool is_counted = expected != 0 && par.typ == FTPC_LIB_FILE_READ;
    const int is_confirmed = is_counted ? close_download(data, *par.nControl) : ftpc_close(data);
    return is_whole && (is_confirmed || (is_counted && lacks_final_reply(*par.nControl)));
}

// ---- Files

bool upload_file(M2MB_FS_FILE_T* file, char* piece, ftpc_conn* data) {
    while (const int count = m2mb_fs_fread(piece, 1, kFilePiece, file)) {
        if (ftpc_write(piece, count, data) != count) return false;
    }
    return true;
}

int store_piece(ftpc_conn* data, char* piece, M2MB_FS_FILE_T* file) {
    const std::uint32_t count = ftpc_read(piece, kFilePiece, data);
    if (count == 0 || file == nullptr || m2mb_fs_fwrite(piece, 1, count, file) == count)
        return count;
    FTPC_ERROR("info->path write");
    return -1;
}

M2MB_FS_FILE_T* open_local(const char* path, const ftpc_xfer_par& par) {
    const char mode[] = {par.typ == FTPC_LIB_FILE_WRITE ? 'r' : 'w',
                         par.mode == M2MB_FTPC_BINARY ? 'b' : '\0', '\0'};
    M2MB_FS_FILE_T* file = m2mb_fs_fopen(path, mode);
    if (file == nullptr)
        ftpc::set_reply(*par.nControl, "%s", std::strerror(m2mb_fs_get_errno_value()));
    return file;
}

bool close_local(M2MB_FS_FILE_T* file) {
    if (file == nullptr) return true;
    const bool is_flushed = m2mb_fs_fflush(file) == 0;
    return m2mb_fs_fclose(file) == 0 && is_flushed;
}

// ---- Buffers. The callback may change the caller's record.

bool upload_buffer(const ftpc_xfer_info& info, const ftpc_xfer_par& par, ftpc_conn* data) {
    tell(par, M2MB_FTPC_TX_START_EVT);
    do {
        char* next = static_cast<char*>(info.buffer);
        for (std::uint32_t left = info.length; left != 0;) {
            const int count = std::min(left, kLongestEvent);
            if (ftpc_write(next, count, data) != count) return fail("ftpc_write error");
            tell(par, M2MB_FTPC_TX_EVT, count, next);
            pause(kSentPauseMs);
            next += count;
            left -= count;
        }
    } while (info.length != 0 && par.callback != nullptr);
    tell(par, M2MB_FTPC_TX_END_EVT);
    return true;
}

bool download_buffer(const ftpc_xfer_info& info, const char* path, const ftpc_xfer_par& par,
                     ftpc_conn*& data) {
    tell(par, M2MB_FTPC_RX_START_EVT);
    const bool is_whole = download(data, path, par, info.expected, [&](ftpc_conn* from) {
        if (info.length == 0) return -1;
        const int count = ftpc_read(info.buffer, std::min(info.length, kLongestEvent), from);
        if (count == 0) return 0;
        tell(par, M2MB_FTPC_RX_EVT, count, info.buffer);
        pause(kReceivedPauseMs);
        return count;
    });
    if (data != nullptr) tell(par, M2MB_FTPC_RX_END_EVT);
    return is_whole;
}

}  // namespace

int ftpc_xfer_file(const ftpc_xfer_info* info, const char* path, const ftpc_xfer_par* par) {
    if (par == nullptr) return fail("par error");
    if (par->nControl == nullptr) return fail("ftpc_xfer_file par->nControl NULL");
    if (info == nullptr) return fail("info NULL");
    const bool uploads = par->typ == FTPC_LIB_FILE_WRITE;
    if (info->path == nullptr && uploads) return fail("stdin unsupported");
    if (info->path == nullptr) FTPC_LOG("using stdout");
    const m2mb::Ptr<char[]> piece(static_cast<char*>(m2mb_os_malloc(kFilePiece)));
    if (piece == nullptr) return fail("m2mb_os_malloc");
    M2MB_FS_FILE_T* file = info->path != nullptr ? open_local(info->path, *par) : nullptr;
    if (info->path != nullptr && file == nullptr) return fail("local == NULL");

    ftpc_conn* data;
    if (!ftpc_access(path, par->typ, par->mode, par->nControl, &data, 0)) {
        close_local(file);
        if (file != nullptr && par->typ == FTPC_LIB_FILE_READ) m2mb_fs_unlink(info->path);
        return 0;
    }
    const auto store = [&](ftpc_conn* from) { return store_piece(from, piece.get(), file); };
    const bool is_whole = uploads ? upload_file(file, piece.get(), data)
                                  : download(data, path, *par, info->expected, store);
    const bool is_kept = close_local(file);
    return conclude(data, *par, info->expected, is_whole) && is_kept;
}

int ftpc_xfer_buffer(const ftpc_xfer_info* info, const char* path, const ftpc_xfer_par* par) {
    if (par == nullptr) return fail("par error");
    if (info == nullptr || info->buffer == nullptr || path == nullptr) {
        return fail("error NULL pointer");
    }
    if (par->typ < FTPC_LIB_DIR_VERBOSE || par->typ > FTPC_LIB_FILE_APPEND)
        return fail("type error");
    if (par->mode != M2MB_FTPC_ASCII && par->mode != M2MB_FTPC_BINARY) return fail("mode error");
    ftpc_conn* data;
    if (!ftpc_access(path, par->typ, par->mode, par->nControl, &data, par->offset)) {
        return fail("ftpc_access error");
    }
    const bool is_whole = par->typ >= FTPC_LIB_FILE_WRITE
                              ? upload_buffer(*info, *par, data)
                              : download_buffer(*info, path, *par, data);
    return conclude(data, *par, info->expected, is_whole);
}
