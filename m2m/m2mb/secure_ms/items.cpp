// Handles. What one writes is sealed at once, and reaches the file when it is closed.
#include <algorithm>

#include "m2m/m2mb/secure_ms/storage.h"

namespace secure_ms {
namespace {

// Misses in a row, after which even the right content is refused.
constexpr std::uint8_t kMostFailedCompares = 4;

bool writes(std::uint16_t flags) {
    return (flags & (M2MB_SECURE_MS_WRITE | M2MB_SECURE_MS_CREATE)) != 0;
}

// Items of generations older than the active one are never changed in place. User folders have
// higher numbers than any generation.
bool is_locked(const Item& item) { return item.folder < state().generation; }

// In the system file also in the older generations.
Item* look_up(Folder folder, std::uint16_t id) {
    // The newest one wins: in generation 2 the search goes through folders 2, 1 and 0. A user
    // folder is searched alone.
    Item* item = find_item(folder, id);
    while (item == nullptr && folder < kGenerations && folder > 0) item = find_item(--folder, id);
    return item;
}

bool is_callers_item(std::int32_t file, std::uint16_t id) {
    // The ids up to kDigestItem in the system file are not for callers.
    if (file == M2MB_SECURE_MS_SYSTEM_FILE) return id > kDigestItem;
    return file >= 0 && file < M2MB_SECURE_MS_USER_FILES && id != 0;
}

Error check_access(const Item* item, std::uint16_t flags) {
    const bool creates = (flags & M2MB_SECURE_MS_CREATE) != 0;
    if (item == nullptr) return creates ? kNoError : M2MB_SECURE_MS_NOT_FOUND;
    if (item->is_deleted) return M2MB_SECURE_MS_REFUSED;
    if (creates) return M2MB_SECURE_MS_EXISTS;
    // There is either one writer or any number of readers. An item that can be written once can
    // still be opened for reading.
    const bool is_refused = (item->record.has(kGuarded) && (flags & M2MB_SECURE_MS_GUARDED) == 0) ||
                            item->has_writer ||
                            (writes(flags) && (item->readers != 0 || item->record.has(kWriteOnce)));
    return is_refused ? M2MB_SECURE_MS_REFUSED : kNoError;
}

void free_handle(Handle* handle) {
    // The key may be there although its import failed, so open uses this for a half-made handle as
    // well.
    if (handle->transport_key != nullptr) m2mb_crypto_aes_deinit(handle->transport_key);
    handle->~Handle();
    m2mb_os_free(handle);
}

bool import_transport_key(Handle& handle) {
    const crypto::Secret& blob = state().transport_key;
    return m2mb_crypto_aes_init(&handle.transport_key) == m2mb::kDone &&
           m2mb_crypto_aes_keyblob_import(handle.transport_key, blob.data(), blob.size()) ==
               m2mb::kDone;
}

// Creating gives a handle without an item, and the item appears with the first write. The item's
// counters are touched only after everything that can fail, so an early return has nothing to undo
// but the handle.
Error open(Handle** out, std::int32_t file, std::uint16_t id, std::uint16_t flags) {
    if (out == nullptr || !is_callers_item(file, id)) return M2MB_SECURE_MS_ILLEGAL_PARAMETER;
    *out = nullptr;
    // The result is not looked at here; a missing transport key below tells that the start did not
    // succeed.
    m2mb_secure_ms_init();
    const m2mb::Lock lock(record_mutex());
    if (!state().transport_key) return M2MB_SECURE_MS_NOT_INITIALISED;
    const Folder folder =
        file == M2MB_SECURE_MS_SYSTEM_FILE ? state().generation : kGenerations + file;
    Item* item = look_up(folder, id);
    if (const Error error = check_access(item, flags)) return error;

    Handle* handle = m2mb::make<Handle>().release();
    if (handle == nullptr) return M2MB_SECURE_MS_NO_MEMORY;
    if (!import_transport_key(*handle)) {
        free_handle(handle);
        return M2MB_SECURE_MS_CRYPTO_FAILURE;
    }
    handle->item = item;
    handle->folder = folder;
    handle->id = id;
    handle->flags = flags;
    // This mark or the count below is what check_access looks at for later handles, and close
    // takes it back.
    if (item != nullptr && writes(flags)) item->has_writer = true;
    if (item != nullptr && !writes(flags)) ++item->readers;
    ++state().open_handles;
    *out = handle;
    return kNoError;
}

// Without a buffer only the length is given, so a caller can ask for it first.
Error read(Handle& handle, void* buffer, std::uint32_t capacity, std::uint32_t* length) {
    if (const Error error = check_data(handle)) return error;
    const Record& record = handle.item->record;
    if (record.has(kUnreadable)) return M2MB_SECURE_MS_REFUSED;
    if (buffer != nullptr) {
        const Bytes data = record.padded_data();
        // The padded data is copied or deciphered whole, so the buffer must hold the padding too,
        // although `length` reports the size without it.
        if (capacity < data.size()) return M2MB_SECURE_MS_ILLEGAL_PARAMETER;
        if (!record.has(kEnciphered)) {
            std::memcpy(buffer, data.data(), data.size());
        } else if (m2mb_crypto_aes_cbc_encdec(handle.transport_key, M2MB_CRYPTO_DECRYPT,
                                              data.data(), buffer, data.size(),
                                              nullptr) != m2mb::kDone) {
            return M2MB_SECURE_MS_CRYPTO_FAILURE;
        }
    }
    if (length != nullptr) *length = record.length();
    return kNoError;
}

Error write(Handle& handle, const void* data, std::uint32_t length) {
    if (data == nullptr) return M2MB_SECURE_MS_ILLEGAL_PARAMETER;
    Record record;
    if (const Error error = begin_write(handle, length, &record)) return error;
    std::memcpy(record.data().data(), data, length);
    if (const Error error = record.seal(handle.transport_key)) return error;
    return end_write(handle, std::move(record));
}

// Compares in the stored form: the offered data is enciphered instead of the item being
// deciphered. That needs seal to turn equal data into equal bytes, so padding and cipher mode must
// agree with it. With another length `is_equal` is left alone, so the caller sets it to false
// beforehand.
Error is_content(const Handle& handle, const void* data, std::uint32_t length, bool* is_equal) {
    const Record& record = handle.item->record;
    if (length != record.length()) return kNoError;
    const crypto::Secret padded(record.padded_data().size());
    if (!padded) return M2MB_SECURE_MS_NO_SPACE;
    std::memcpy(padded.data(), data, length);
    if (record.has(kEnciphered) &&
        m2mb_crypto_aes_cbc_encdec(handle.transport_key, M2MB_CRYPTO_ENCRYPT, padded.data(),
                                   padded.data(), padded.size(), nullptr) != m2mb::kDone) {
        return M2MB_SECURE_MS_CRYPTO_FAILURE;
    }
    *is_equal = is_same(padded.bytes(), record.padded_data());
    return kNoError;
}

Error compare(Handle& handle, const void* data, std::uint32_t length, bool* is_equal) {
    if (data == nullptr) return M2MB_SECURE_MS_ILLEGAL_PARAMETER;
    if (const Error error = check_data(handle)) return error;
    Item& item = *handle.item;
    if (!item.record.has(kComparable) || item.failed_compares >= kMostFailedCompares) {
        return M2MB_SECURE_MS_REFUSED;
    }
    if (const Error error = is_content(handle, data, length, is_equal)) return error;
    // A wrong length counts as a miss too, while an error above leaves the count as it is. The
    // count belongs to the item, so a new handle does not start afresh.
    item.failed_compares = *is_equal ? 0 : item.failed_compares + 1;
    handle.error = kNoError;  // so that a caller can tell "not equal" from a refusal
    return kNoError;
}

Error mark_deleted(Handle& handle) {
    if (handle.item == nullptr) return kNoError;
    if (is_locked(*handle.item)) return M2MB_SECURE_MS_LOCKED;
    // A reading handle is itself among the readers, so only a writing one gets past this. The file
    // is removed when that handle closes.
    if (handle.item->readers != 0) return M2MB_SECURE_MS_REFUSED;
    handle.item->is_deleted = true;
    return kNoError;
}

// Afterwards the list has what the file has, whether that could be changed or not.
Error write_back(Handle& handle) {
    Item* item = handle.item;
    item->has_writer = false;
    if (item->folder == kVolatileFolder) {
        drop_item(item);
        return kNoError;
    }
    // Taking the mark back here makes the item usable again if its file cannot be removed.
    const bool deletes = std::exchange(item->is_deleted, false);
    if (!deletes && !handle.is_modified) return kNoError;
    const Error error =
        deletes ? remove_record(item->folder, handle.id) : write_record(item->folder, item->record);

    // Nothing is stored for an item that this handle added, be it a new one or the copy of a
    // locked one. If its file cannot be written the item is dropped, and an older generation shows
    // again; a changed item gets its former record back.
    const bool is_new = handle.is_modified && !handle.stored;
    if (error == kNoError ? deletes : is_new) {
        drop_item(item);
    } else if (error != kNoError && handle.is_modified) {
        item->record = std::move(handle.stored);
    }
    return error;
}

// The handle is gone afterwards even when writing back fails, so the caller cannot try again with
// it.
Error close(Handle* handle) {
    if (handle == nullptr) return M2MB_SECURE_MS_NULL_HANDLE;
    const m2mb::Lock lock(record_mutex());
    Error error = kNoError;
    // A handle that was to create an item but never wrote has none, and leaves nothing to do.
    if (handle->item != nullptr && writes(handle->flags)) {
        error = write_back(*handle);
    } else if (handle->item != nullptr) {
        --handle->item->readers;
    }
    free_handle(handle);
    --state().open_handles;
    return error;
}

// Runs the call under the record mutex and files its error with the handle. Without a handle the
// error goes to the common place.
template <typename... Arguments>
int with_handle(Error (*call)(Handle&, Arguments...), Handle* handle, Arguments... arguments) {
    if (handle == nullptr) return result_of(M2MB_SECURE_MS_NULL_HANDLE, last_error());
    const m2mb::Lock lock(record_mutex());
    return result_of(call(*handle, arguments...), handle->error);
}

}  // namespace

Error check_data(const Handle& handle) {
    if (handle.item == nullptr) return M2MB_SECURE_MS_NOT_FOUND;
    return handle.item->is_deleted ? M2MB_SECURE_MS_REFUSED : kNoError;
}

// Makes all checks before anything changes and hands out an empty record for the caller to fill
// and seal. Nothing is listed until end_write.
Error begin_write(const Handle& handle, std::uint32_t length, Record* blank) {
    const Item* item = handle.item;
    if (!writes(handle.flags)) return M2MB_SECURE_MS_REFUSED;
    if (item != nullptr && (item->is_deleted || item->record.has(kWriteOnce))) {
        return M2MB_SECURE_MS_REFUSED;
    }
    // Several handles may have been opened to create the same id. The first to write gets it, the
    // others end here.
    if (item == nullptr && look_up(handle.folder, handle.id) != nullptr) {
        return M2MB_SECURE_MS_EXISTS;
    }
    if (length == 0) return M2MB_SECURE_MS_ILLEGAL_PARAMETER;
    // An existing item may change its length only as far as the record size stays the same, which
    // also keeps the byte count of its folder right.
    if (length > M2MB_SECURE_MS_LONGEST_ITEM ||
        (item != nullptr && icrypto::record_size(length) != item->record.size())) {
        return M2MB_SECURE_MS_NO_SPACE;
    }
    // The flags decide the attributes only for a new item; later writes keep what it has.
    const std::uint16_t attributes =
        item != nullptr ? item->record.attributes() : attributes_of(handle.flags);
    *blank = Record(handle.id, attributes, length);
    return *blank ? kNoError : M2MB_SECURE_MS_NO_SPACE;
}

// A change to a locked generation would unlock it, so its item gets a copy in the active one.
Error end_write(Handle& handle, Record sealed) {
    if (handle.item != nullptr && !is_locked(*handle.item)) {
        Record before = std::exchange(handle.item->record, std::move(sealed));
        // Only the first write keeps the former record. After three writes, a failed close still
        // goes back to what the file holds.
        if (!handle.is_modified) handle.stored = std::move(before);
    } else {
        // Only an added item needs room in the share, as a replaced record has the same size.
        if (!has_share_for(handle.folder, sealed)) return M2MB_SECURE_MS_NO_SPACE;
        Item* added = add_item(handle.folder, std::move(sealed));
        if (added == nullptr) return M2MB_SECURE_MS_NO_SPACE;
        // The writer moves from the locked item to its copy, and close then releases only the
        // copy.
        if (handle.item != nullptr) handle.item->has_writer = false;
        added->has_writer = true;
        handle.item = added;
    }
    handle.is_modified = true;
    return kNoError;
}

}  // namespace secure_ms

int m2mb_secure_ms_open(M2MB_SECURE_MS_T** out, std::int32_t file, std::uint16_t item,
                        std::uint16_t flags) {
    return secure_ms::result_of(secure_ms::open(out, file, item, flags), secure_ms::last_error());
}

int m2mb_secure_ms_read(M2MB_SECURE_MS_T* handle, void* buffer, std::uint32_t capacity,
                        std::uint32_t* length) {
    return secure_ms::with_handle(secure_ms::read, handle, buffer, capacity, length);
}

int m2mb_secure_ms_write(M2MB_SECURE_MS_T* handle, const void* data, std::uint32_t length) {
    return secure_ms::with_handle(secure_ms::write, handle, data, length);
}

int m2mb_secure_ms_compare(M2MB_SECURE_MS_T* handle, const void* data, std::uint32_t length) {
    bool is_equal = false;
    // The result is dropped because only equality counts as success. The handle's error tells a
    // miss from a refusal.
    secure_ms::with_handle(secure_ms::compare, handle, data, length, &is_equal);
    return m2mb::done_if(is_equal);
}

int m2mb_secure_ms_delete(M2MB_SECURE_MS_T* handle) {
    return secure_ms::with_handle(secure_ms::mark_deleted, handle);
}

// The handle no longer exists when the result is known, so its error goes to the common place.
int m2mb_secure_ms_close(M2MB_SECURE_MS_T* handle) {
    return secure_ms::result_of(secure_ms::close(handle), secure_ms::last_error());
}

M2MB_SECURE_MS_ERROR_E m2mb_secure_ms_errno(M2MB_SECURE_MS_T* handle) {
    if (handle != nullptr) return handle->error;
    // Reading the common error clears it, while the error of a handle stays.
    return std::exchange(secure_ms::last_error(), M2MB_SECURE_MS_NO_ERROR);
}

void m2mb_secure_ms_set_errno(M2MB_SECURE_MS_ERROR_E error) { secure_ms::last_error() = error; }
