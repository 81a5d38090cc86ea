// The start, and what concerns whole files.
//
// Each generation of the system file has its own list. An item hides those with its id in older
// generations, which so come back by themselves when it goes.
#include <algorithm>

#include "core/kernel/module/serving.h"
#include "core/securemsm/clock_vote/clock_vote.h"
#include "m2m/m2mb/fs/fs.h"
#include "m2m/m2mb/os/static_mutex.h"
#include "m2m/m2mb/secure_ms/owned.h"
#include "m2m/m2mb/secure_ms/storage.h"
#include "m2m/m2mb/trace/trace.h"

TRACE_SOURCE("m2mb_secure_ms", TC_GENERIC);

namespace secure_ms {
namespace {

constexpr std::uint32_t kTransportKeyBits = 256;
constexpr std::uint32_t kDigestType = M2MB_CRYPTO_MD_SHA256;
constexpr std::uint16_t kDigestSize = m2mb_crypto_md_digest_length(kDigestType);
// The key blob and the digest are both records that this file makes for itself, and they share
// these attributes.
constexpr std::uint16_t kOwnAttributes = kGuarded | kWriteOnce | kUnreadable;

// ---- The transport key

Error make_transport_key(M2MB_CRYPTO_AES_T* aes, Record* out) {
    std::uint32_t length = 0;
    // The export without a buffer tells only the blob's length, for which the record is then made.
    if (m2mb_crypto_aes_generate_key(aes, kTransportKeyBits) != m2mb::kDone ||
        m2mb_crypto_aes_keyblob_export(aes, nullptr, &length) != m2mb::kDone) {
        return M2MB_SECURE_MS_CRYPTO_FAILURE;
    }
    *out = Record(kKeyItem, kOwnAttributes, length);
    if (!*out) return M2MB_SECURE_MS_NO_SPACE;
    if (m2mb_crypto_aes_keyblob_export(aes, out->data().data(), &length) != m2mb::kDone) {
        return M2MB_SECURE_MS_CRYPTO_FAILURE;
    }
    if (const Error error = out->seal(aes)) return error;
    // The old items go before the new key is written. A start cut short in between finds no usable
    // key and comes here again; the other order could leave items that the stored key cannot open.
    for (Folder folder = 0; folder < kFolders; ++folder) {
        if (const Error error = remove_enciphered(folder)) return error;
    }
    return write_record(0, *out);
}

// Only a key that is gone or damaged is replaced, with the items that it enciphered. A secure world
// that fails for a while costs nothing, nor does a backup that cannot be restored yet.
Error get_transport_key(bool has_backup, crypto::Secret* blob) {
    const m2mb::Aes aes = m2mb::make_aes();
    if (aes == nullptr) return M2MB_SECURE_MS_CRYPTO_FAILURE;
    Record record;
    Error error = read_record(0, kKeyItem, &record);
    if (error == M2MB_SECURE_MS_BAD_RECORD) {
        TRACE(ERROR, "The transport key is damaged or another device's");
    }
    // With a backup, a missing or damaged key is an error that ends this start, and nothing is
    // replaced.
    if (!has_backup && (error == M2MB_SECURE_MS_NOT_FOUND || error == M2MB_SECURE_MS_BAD_RECORD)) {
        error = make_transport_key(aes.get(), &record);
    }
    if (error != kNoError) return error;

    const Bytes data = record.data();
    // The import is a trial: the context goes at the return, and only the blob is handed on.
    if (m2mb_crypto_aes_keyblob_import(aes.get(), data.data(), data.size()) != m2mb::kDone) {
        return M2MB_SECURE_MS_CRYPTO_FAILURE;
    }
    *blob = crypto::Secret(data.size());
    if (!*blob) return M2MB_SECURE_MS_NO_SPACE;
    std::ranges::copy(data, blob->data());
    return kNoError;
}

// ---- Generations

bool digest_generation(Folder generation, std::span<std::uint8_t> digest) {
    const m2mb::Digest md = m2mb::make_digest(kDigestType);
    if (md == nullptr) return false;
    // The digest follows the order of the list, so the same items in another order give another
    // value. The digest item is left out, which keeps the value the same before and after it is
    // added.
    for (const Item* item = first_item(generation); item != nullptr; item = item->next) {
        const Bytes bytes = item->record.bytes();
        if (item->record.id() != kDigestItem &&
            m2mb_crypto_md_update(md.get(), bytes.data(), bytes.size()) != m2mb::kDone) {
            return false;
        }
    }
    return m2mb_crypto_md_final(md.get(), digest.data()) == m2mb::kDone;
}

// Loads the active generation, and while that is locked goes on to the next. The result is a
// failure to tell; `rejected` gets the error of an item.
Error load_generations(Error& rejected) {
    // `active` refers to the state itself. With a matching digest in 0 and none in 1, both are
    // loaded and 1 stays active.
    for (Folder& active = state().generation;; ++active) {
        if (const Error error = load_folder(active, rejected)) return error;
        const Item* stored = find_item(active, kDigestItem);
        // The last generation ends the search even when it has a digest, so the number stays
        // within the generations.
        if (stored == nullptr || active == kGenerations - 1) return kNoError;
        std::uint8_t digest[kDigestSize];
        if (!digest_generation(active, digest)) return M2MB_SECURE_MS_CRYPTO_FAILURE;
        // A digest that does not match counts as no lock.
        if (!is_same(digest, stored->record.data())) return kNoError;
    }
}

Error lock_generation() {
    const Folder active = state().generation;
    Record record(kDigestItem, kOwnAttributes, kDigestSize);
    if (!record) return M2MB_SECURE_MS_NO_SPACE;
    if (!digest_generation(active, record.data())) return M2MB_SECURE_MS_CRYPTO_FAILURE;
    if (const Error error = record.seal(nullptr)) return error;

    drop_item(find_item(active, kDigestItem));  // one that no longer matched
    Item* item = add_item(active, std::move(record));
    if (item == nullptr) return M2MB_SECURE_MS_NO_SPACE;
    // The list has the item before the file does. When the write fails it is taken out again, so
    // that memory shows no lock that was not written.
    if (const Error error = write_record(active, item->record)) {
        drop_item(item);
        return error;
    }
    // The newer ones may have files: from before a change that had unlocked this one.
    ++state().generation;
    // The error of a single item is dropped here, since it says nothing about the lock.
    Error rejected = kNoError;
    return load_generations(rejected);
}

Error empty_generation() { return remove_folder(state().generation); }

// Each operation fits one active generation. LOCK_0 moves it from 0 to at least 1, so a second
// LOCK_0 is refused as an illegal parameter and does not lock the next one.
Error change_generations(std::uint16_t operation) {
    constexpr struct Change {
        std::uint16_t operation;
        Folder active;
        Error (*run)();
    } kChanges[] = {
        {M2MB_SECURE_MS_LOCK_0, 0, lock_generation},
        {M2MB_SECURE_MS_EMPTY_1, 1, empty_generation},
        {M2MB_SECURE_MS_LOCK_1, 1, lock_generation},
        {M2MB_SECURE_MS_EMPTY_2, 2, empty_generation},
    };
    const m2mb::Lock lock(record_mutex());
    const Change* change = std::ranges::find(kChanges, operation, &Change::operation);
    if (change == std::end(kChanges) || change->active != state().generation) {
        return M2MB_SECURE_MS_ILLEGAL_PARAMETER;
    }
    // Handles point into the item lists, and a change can take items out of them, so one open
    // handle is enough to refuse.
    return state().open_handles == 0 ? change->run() : M2MB_SECURE_MS_BUSY;
}

// ---- The start

bool tell_protection(bool* is_protected) {
    // Stays 0 when storage has not started, because the call then fails before it writes.
    std::uint8_t generation = 0;
    const int result = m2mb_secure_ms_manage(M2MB_SECURE_MS_GET_GENERATION, &generation);
    *is_protected = generation != 0;
    return result == m2mb::kDone;
}

Error start() {
    const securemsm::ClockVote vote;  // else the clocks would go up and down twice for each item
    last_error() = M2MB_SECURE_MS_NOT_INITIALISED;
    state().generation = 0;
    for (Folder folder = 0; folder < kFolders; ++folder) drop_items(folder);
    m2mb_fs_register_sda_query(tell_protection);
    make_folder(0);
    // Comes before the key is read, because it may put the key's backup back in place.
    const bool has_backup = check_operator_items();

    crypto::Secret blob;
    if (const Error error = get_transport_key(has_backup, &blob)) return error;
    Error rejected = kNoError;
    if (const Error error = load_generations(rejected)) return error;
    for (Folder folder = kVolatileFolder + 1; folder < kFolders; ++folder) {
        if (const Error error = load_folder(folder, rejected)) return error;
    }
    // Set last, as the other calls take the key for the sign that storage has started. After an
    // error above it is still empty, and the next init starts again. A rejected item does not
    // prevent it: this init reports the error, yet storage is usable and the next init returns
    // done.
    state().transport_key = std::move(blob);
    last_error() = kNoError;
    return rejected;
}

// User files lie behind the generations: file 0 is folder kGenerations. The range is checked
// first, since -1 would name the last generation.
Error remove_file(std::int32_t file) {
    if (file < 0 || file >= M2MB_SECURE_MS_USER_FILES) return M2MB_SECURE_MS_ILLEGAL_PARAMETER;
    const m2mb::Lock lock(record_mutex());
    if (!state().transport_key) return M2MB_SECURE_MS_NOT_INITIALISED;
    return state().open_handles == 0 ? remove_folder(kGenerations + file) : M2MB_SECURE_MS_BUSY;
}

}  // namespace

// Made at the first call and never destroyed, so it depends on no order of static objects.
State& state() {
    static auto& one = *new State;
    return one;
}

Error& last_error() {
    constexpr unsigned kModules = 16;  // that have failed last
    static struct {
        std::uint32_t module;
        Error error;
    } errors[1 + kModules];
    static unsigned newest;
    const std::uint32_t module = kron_served_module();
    if (module == 0) return errors[0].error;
    for (auto& one : errors) {
        if (one.module == module) return one.error;
    }
    // Runs from 1 to 16 and back to 1, past slot 0, which is module 0's. A seventeenth module
    // takes the slot of the first, whose error is lost.
    newest = newest % kModules + 1;
    errors[newest] = {module, kNoError};
    return errors[newest].error;
}

M2MB_OS_MTX_T* record_mutex() {
    static m2mb::StaticMutex making;
    static M2MB_OS_MTX_T* mutex;
    if (mutex != nullptr) return mutex;
    const ::Lock lock(making);
    // Looked at again under the lock, as another task may have made it during the wait. After a
    // failure it stays null, and the next call tries again.
    if (mutex == nullptr) mutex = m2mb::make_mutex("SecureMsRecordMtx");
    return mutex;
}

}  // namespace secure_ms

using namespace secure_ms;

int m2mb_secure_ms_init() {
    M2MB_OS_MTX_T* mutex = record_mutex();
    if (mutex == nullptr) return result_of(M2MB_SECURE_MS_NOT_INITIALISED, last_error());
    const m2mb::Lock lock(mutex);
    return state().transport_key ? m2mb::kDone : result_of(start(), last_error());
}

int m2mb_secure_ms_remove_file(std::int32_t file) {
    return result_of(remove_file(file), last_error());
}

// The generation is told after the change, and also when the change was refused. LOCK_0 gives 1,
// or a higher number where 1 is locked as well. Before the start nothing is written.
int m2mb_secure_ms_manage(std::uint16_t operation, std::uint8_t* generation) {
    if (!state().transport_key) return result_of(M2MB_SECURE_MS_NOT_INITIALISED, last_error());
    const Error error =
        operation == M2MB_SECURE_MS_GET_GENERATION ? kNoError : change_generations(operation);
    if (generation != nullptr) *generation = state().generation;
    return result_of(error, last_error());
}
