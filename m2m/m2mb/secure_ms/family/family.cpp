/*
 * Serves the requests of customer modules for stored items and for crypto buffers, as two families
 * that each have a table from subfunction to handler. A handler gets a record, turns its handles
 * into objects through Items, Buffers or find_context, and passes them to the storage library. The
 * result goes back as a byte, an error number as a word. The tables also tell which addresses in a
 * record are read or written. Buffers are counted in g_held over all modules, so allocate and
 * release_buffer must stay in step.
 */
#include "m2m/m2mb/secure_ms/family/family.h"

#include "m2m/m2mb/crypto/family/handles.h"
#include "m2m/m2mb/secure_ms/family/records.h"
#include "m2m/m2mb/secure_ms/secure_ms.h"

namespace {

using crypto::find_context;
using rm::Call;
using rm::operation;
using rm::reads;
using rm::writes;

int fail(M2MB_SECURE_MS_ERROR_E error) {
    m2mb_secure_ms_set_errno(error);
    return m2mb::kFailed;
}

// ---- Items. Each handle has a context for the transport key.

using Items = crypto::Counted<M2MB_FAMILY_SECURE_MS, M2MB_SECURE_MS_T, m2mb_secure_ms_close>;
using Read = M2MB_SECURE_MS_READ_T;
using Data = M2MB_SECURE_MS_DATA_T;

// `opened` keeps what the library said, because create can also fail for a reason of its own. If
// the two agree, the library's result and its error number stand. If they differ, the item did not
// get its handle or context, and the module is told NO_MEMORY.
int open(Call& call, const M2MB_SECURE_MS_OPEN_T& r) {
    int opened = m2mb::kDone;
    const int result = Items::create(call, r.head.handle, [&](M2MB_SECURE_MS_T** out) {
        return opened = m2mb_secure_ms_open(out, r.file, r.item, r.flags);
    });
    return result == opened ? result : fail(M2MB_SECURE_MS_NO_MEMORY);
}

int read(Call& call, const Read& r) {
    return m2mb_secure_ms_read(Items::find(call, r.head.handle), r.buffer, r.capacity, r.length);
}

// Write and compare take the same record and differ in the library call alone, so both are made
// from this.
template <auto kCall>
int with_data(Call& call, const Data& r) {
    return kCall(Items::find(call, r.head.handle), r.data, r.length);
}

int mark_deleted(Call& call, const M2MB_REQUEST_T& r) {
    return m2mb_secure_ms_delete(Items::find(call, r.handle));
}

std::uint32_t item_error(Call& call, const M2MB_REQUEST_T& r) {
    return m2mb_secure_ms_errno(Items::find(call, r.handle));
}

int manage(Call&, const M2MB_SECURE_MS_MANAGE_T& r) {
    return m2mb_secure_ms_manage(r.operation, r.generation);
}

int remove_file(Call&, const M2MB_SECURE_MS_FILE_T& r) {
    return m2mb_secure_ms_remove_file(r.file);
}

int init(Call&, const M2MB_REQUEST_T&) { return m2mb_secure_ms_init(); }

// A pointer is listed with the field that holds its length; `length` and `generation` stand alone,
// as each points to one value. A new record with an address needs such an entry or a check in its
// handler.
constexpr rm::Operation kItemOperations[] = {
    operation<open>(M2MB_SECURE_MS_DO_OPEN),
    operation<read>(M2MB_SECURE_MS_DO_READ, writes(&Read::buffer, &Read::capacity),
                    writes(&Read::length)),
    operation<with_data<m2mb_secure_ms_write>>(M2MB_SECURE_MS_DO_WRITE,
                                               reads(&Data::data, &Data::length)),
    operation<with_data<m2mb_secure_ms_compare>>(M2MB_SECURE_MS_DO_COMPARE,
                                                 reads(&Data::data, &Data::length)),
    operation<mark_deleted>(M2MB_SECURE_MS_DO_DELETE),
    operation<Items::end>(M2MB_SECURE_MS_DO_CLOSE),
    operation<item_error>(M2MB_SECURE_MS_DO_ERRNO).answering(rm::Result::kWord),
    operation<manage>(M2MB_SECURE_MS_DO_MANAGE, writes(&M2MB_SECURE_MS_MANAGE_T::generation)),
    operation<remove_file>(M2MB_SECURE_MS_DO_REMOVE_FILE),
    operation<init>(M2MB_SECURE_MS_DO_INIT),
};
// The byte is the default for the family; item_error overrides it with answering(), since an error
// number needs the word.
constexpr rm::Family m2mb_secure_ms_dispatcher_req_priv = {.id = M2MB_FAMILY_SECURE_MS,
                                                           .operations = kItemOperations,
                                                           .result = rm::Result::kByte,
                                                           .runs = rm::Runs::kOnWorker};

// ---- Crypto buffers

using Put = M2MB_SECURE_MS_PUT_T;
using ReadBuffer = M2MB_SECURE_MS_READ_BUFFER_T;
using Find = M2MB_SECURE_MS_FIND_T;

// Raised in allocate and lowered in release_buffer, by the same amounts, or the limits would drift
// with each buffer.
struct {
    std::uint32_t buffers, bytes;
} g_held;  // by all customer modules

// Also the release function of Buffers, so that the counts go down however a handle ends. The size
// has to be read before the buffer is freed. Null leaves the counts alone and is passed on, which
// lets the library choose the result.
int release_buffer(M2MB_SECURE_MS_BUFFER_T* buffer) {
    if (buffer != nullptr) {
        --g_held.buffers;
        g_held.bytes -= m2mb_secure_ms_crypto_size(*buffer);
    }
    return m2mb_secure_ms_crypto_free(buffer);
}

using Buffers = rm::Handles<M2MB_FAMILY_SECURE_MS_CRYPTO, M2MB_SECURE_MS_BUFFER_T*, release_buffer>;

// The record brings the handle that the new buffer is to have. With a limit of 10 buffers, a
// module whose 5 handles are the 5 buffers held is refused, since 5 >= 10 - 5, and 5 stay for
// others. At the limit the difference is 0 and everyone is refused, so the count cannot pass it
// and the subtraction does not wrap.
int allocate(Call& call, const M2MB_SECURE_MS_ALLOC_T& r) {
    // A module that gives none back leaves some to the others.
    if (rm::handles_of_module(call.client) >= icrypto::kModuleBuffers - g_held.buffers ||
        g_held.bytes + r.bytes > icrypto::kModuleBufferBytes) {
        return fail(M2MB_SECURE_MS_NO_SPACE);
    }
    M2MB_SECURE_MS_BUFFER_T* buffer = nullptr;
    if (m2mb_secure_ms_crypto_alloc(r.bytes, &buffer) != m2mb::kDone) return m2mb::kFailed;
    // Counted before adopt, because from there on the buffer can be released through
    // release_buffer, which takes the same amounts off again.
    ++g_held.buffers;
    g_held.bytes += r.bytes;
    return Buffers::adopt(call, r.handle, buffer) ? m2mb::kDone : fail(M2MB_SECURE_MS_NO_MEMORY);
}

template <auto kCall>
int put(Call& call, const Put& r) {
    return kCall(Buffers::find(call, r.head.handle), r.offset, r.data, r.length);
}

// Two handles of different families: the buffer is looked up in Buffers, the item in Items.
int put_item(Call& call, const M2MB_SECURE_MS_PUT_ITEM_T& r) {
    return m2mb_secure_ms_crypto_put_item(Buffers::find(call, r.head.handle), r.offset,
                                          Items::find(call, r.item));
}

int digest(Call& call, const M2MB_SECURE_MS_MD_T& r) {
    return m2mb_secure_ms_crypto_md(r.type, Buffers::find(call, r.source), r.source_offset,
                                    r.length, Buffers::find(call, r.destination),
                                    r.destination_offset);
}

// Here the head's handle is a crypto context, and the buffer is named by `destination`.
int finish(Call& call, const M2MB_SECURE_MS_FINAL_T& r) {
    return m2mb_secure_ms_crypto_final(find_context(call, r.head.handle),
                                       Buffers::find(call, r.destination), r.offset);
}

// The IV has no length in the record, because that follows from the key: 8 bytes for DES, 16 for
// AES. The table therefore cannot describe it, and it is checked here, before the library reads
// it. A key that is not found counts as AES for this check and goes on as null. A null IV needs no
// check.
template <auto kCall>
int cipher(Call& call, const M2MB_SECURE_MS_CIPHER_T& r) {
    M2MB_CRYPTO_CTX_T* key = find_context(call, r.key);
    const bool is_des = key != nullptr && key->algorithm == M2MB_CRYPTO_ALGO_DES;
    const std::uint32_t block = is_des ? M2MB_CRYPTO_DES_BLOCK : M2MB_CRYPTO_AES_BLOCK;
    if (r.iv != nullptr && !call.may_read(r.iv, block)) return call.refuse();
    return kCall(key, Buffers::find(call, r.head.handle), r.source_offset, r.length,
                 Buffers::find(call, r.destination), r.destination_offset, r.iv);
}

int exclusive_or(Call& call, const M2MB_SECURE_MS_XOR_T& r) {
    return m2mb_secure_ms_crypto_xor(Buffers::find(call, r.head.handle), r.source_offset, r.length,
                                     Buffers::find(call, r.destination), r.destination_offset);
}

int rotate(Call& call, const M2MB_SECURE_MS_ROTATE_T& r) {
    return m2mb_secure_ms_crypto_rotate(Buffers::find(call, r.head.handle), r.bits);
}

int write_item(Call& call, const M2MB_SECURE_MS_WRITE_ITEM_T& r) {
    return m2mb_secure_ms_crypto_write(Buffers::find(call, r.head.handle), r.offset, r.length,
                                       Items::find(call, r.item));
}

int read_buffer(Call& call, const ReadBuffer& r) {
    return m2mb_secure_ms_crypto_read(Buffers::find(call, r.head.handle), r.offset, r.length,
                                      r.data);
}

// Uses take and not find: the handle must stop naming the buffer, or it could be released a second
// time when the module's remaining handles are.
int free_buffer(Call& call, const M2MB_REQUEST_T& r) {
    return release_buffer(Buffers::take(call, r.handle));
}

int import_key(Call& call, const M2MB_SECURE_MS_IMPORT_T& r) {
    return m2mb_secure_ms_crypto_import(Items::find(call, r.head.handle), find_context(call, r.key),
                                        r.value);
}

std::uint32_t buffer_error(Call& call, const M2MB_REQUEST_T& r) {
    return m2mb_secure_ms_crypto_errno(Buffers::find(call, r.handle));
}

int find(Call& call, const Find& r) {
    return m2mb_secure_ms_crypto_find(Buffers::find(call, r.head.handle), r.text, r.position);
}

// Encrypt and decrypt list no address although their record has one, since cipher checks the IV
// itself. The text to find has no length field either and is listed as text.
constexpr rm::Operation kBufferOperations[] = {
    operation<allocate>(M2MB_SECURE_MS_CRYPTO_ALLOC),
    operation<put<m2mb_secure_ms_crypto_put>>(M2MB_SECURE_MS_CRYPTO_PUT,
                                              reads(&Put::data, &Put::length)),
    operation<put<m2mb_secure_ms_crypto_put_ext>>(M2MB_SECURE_MS_CRYPTO_PUT_EXT,
                                                  reads(&Put::data, &Put::length)),
    operation<put_item>(M2MB_SECURE_MS_CRYPTO_PUT_ITEM),
    operation<digest>(M2MB_SECURE_MS_CRYPTO_MD),
    operation<finish>(M2MB_SECURE_MS_CRYPTO_FINAL),
    operation<cipher<m2mb_secure_ms_crypto_encrypt>>(M2MB_SECURE_MS_CRYPTO_ENCRYPT),
    operation<cipher<m2mb_secure_ms_crypto_decrypt>>(M2MB_SECURE_MS_CRYPTO_DECRYPT),
    operation<exclusive_or>(M2MB_SECURE_MS_CRYPTO_XOR),
    operation<rotate>(M2MB_SECURE_MS_CRYPTO_ROTATE),
    operation<write_item>(M2MB_SECURE_MS_CRYPTO_WRITE),
    operation<read_buffer>(M2MB_SECURE_MS_CRYPTO_READ,
                           writes(&ReadBuffer::data, &ReadBuffer::length)),
    operation<free_buffer>(M2MB_SECURE_MS_CRYPTO_FREE),
    operation<import_key>(M2MB_SECURE_MS_CRYPTO_IMPORT),
    operation<buffer_error>(M2MB_SECURE_MS_CRYPTO_ERRNO).answering(rm::Result::kWord),
    operation<find>(M2MB_SECURE_MS_CRYPTO_FIND, rm::text(&Find::text), writes(&Find::position)),
};
constexpr rm::Family m2mb_secure_ms_crypto_dispatcher_req_priv = {
    .id = M2MB_FAMILY_SECURE_MS_CRYPTO,
    .operations = kBufferOperations,
    .result = rm::Result::kByte,
    .runs = rm::Runs::kOnWorker};

}  // namespace

void m2mb_secure_ms_register() { rm::serve<m2mb_secure_ms_dispatcher_req_priv>(); }
void m2mb_secure_ms_crypto_register() { rm::serve<m2mb_secure_ms_crypto_dispatcher_req_priv>(); }
