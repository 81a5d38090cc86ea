// The tagged command of secure storage: records, and buffers that stay in this world.
#include <algorithm>
#include <functional>
#include <optional>

#include "platform/secure/cryptoapp/contexts.h"
#include "platform/secure/tabase/tabase.h"

namespace cryptoapp {
namespace {

using icrypto::kRecordHeader;
using icrypto::kSignatureSize;
using icrypto::Tag;

constexpr std::string_view kLabel = "crypto application: record signatures";
constexpr std::size_t kBlock = 16;

// There are 256 places, so an id fits one byte. Place 0 stays empty because `allocate` starts at
// 1, and an empty place is a free one.
constinit Room g_buffers[1 + icrypto::kMostBuffers] = {};  // by id
constinit std::size_t g_buffer_bytes = 0;

// The items of one command. What is asked for and is not sound is null or empty, and the first such
// thing decides `fault()`.
class Items {
  public:
    explicit Items(ByteReader& in) {
        while (in.ok() && in.left() != 0) {
            const std::uint16_t tag = in.le16();
            const Bytes value = in.bytes(in.le16());
            // Unsigned arithmetic gives the padding: a size of 5 leaves -5 % 4 = 3 bytes to skip,
            // a size of 8 none.
            in.skip(-value.size() % 4);
            if (!in.ok() || tag >= icrypto::kTags || values_[tag]) {
                refuse(Outcome::kMalformed);
                return;
            }
            values_[tag] = value;
        }
    }

    std::optional<Outcome> fault() const { return fault_; }
    void refuse(Outcome why) { fault_ = fault_.value_or(why); }

    bool has(Tag tag) const { return values_[static_cast<int>(tag)].has_value(); }
    Bytes bytes(Tag tag) {
        if (!has(tag)) refuse(Outcome::kMalformed);
        return values_[static_cast<int>(tag)].value_or(Bytes{});
    }
    // The item's own length decides the width: 1, 2 or 4 bytes. Callers get a number even after a
    // refusal, so they must ask `fault()` before relying on it.
    std::uint32_t number(Tag tag) {
        ByteReader in(bytes(tag));
        const std::size_t size = in.left();
        if (size != 1 && size != 2 && size != 4) refuse(Outcome::kMalformed);
        return size == 1 ? in.u8() : size == 2 ? in.le16() : in.le32();
    }
    std::uint32_t offset(Tag tag) { return has(tag) ? number(tag) : 0; }

    Context* context(Tag tag) { return known(find_context(number(tag))); }
    const Aes* transport_key() { return known(find<Aes>(number(Tag::kFirstKey))); }

    Room buffer(Tag tag) {
        const std::uint32_t id = number(tag);
        // Ids may arrive as 4-byte numbers, so the bound is tested; an id past the table and an
        // empty place both give null, which `known` refuses.
        const Room found = id < std::size(g_buffers) ? g_buffers[id] : Room{};
        known(found.data());
        return found;
    }
    // From the offset to the buffer's end, or as much as is asked for.
    Room range(Tag id, Tag from, std::optional<std::size_t> length) {
        const Room all = buffer(id);
        const std::size_t begin = offset(from);
        // The length is compared with what is left behind the offset, so no sum can wrap: in a
        // buffer of 100 bytes, offset 90 and length 20 fail because 20 > 10. The test of `begin`
        // must come first to keep that difference from going below zero.
        if (begin > all.size() || length.value_or(0) > all.size() - begin) {
            refuse(Outcome::kMalformed);
            return {};
        }
        return all.subspan(begin, length.value_or(all.size() - begin));
    }
    Room source(std::optional<std::size_t> length = {}) {
        return range(Tag::kSource, Tag::kSourceOffset, length);
    }
    Room destination(std::optional<std::size_t> length = {}) {
        return range(Tag::kDestination, Tag::kDestinationOffset, length);
    }

  private:
    template <typename T>
    T* known(T* found) {
        if (found == nullptr) refuse(Outcome::kUnknownContext);
        return found;
    }

    std::optional<Bytes> values_[icrypto::kTags];
    std::optional<Outcome> fault_;
};

// ---- Records

struct Record {
    Record(Items& items, Tag tag) : all(items.bytes(tag)) {
        ByteReader in(all);
        // Skips the signature and 4 bytes more: the attributes are at 36, the length at 38 and the
        // data at 40.
        in.skip(kSignatureSize + 4);
        is_enciphered = (in.le16() & icrypto::kEnciphered) != 0;
        length = in.le16();
        data = in.rest();
        // The size must match the padded length exactly: length 20 takes 40 + 32 = 72 bytes. The
        // functions below rely on `data` being whole blocks of at least `length` bytes.
        if (!in.ok() || all.size() != icrypto::record_size(length)) {
            items.refuse(Outcome::kMalformed);
        }
    }

    Bytes all;
    Bytes data;  // with its padding
    std::uint16_t length;
    bool is_enciphered;
};

// HMAC-SHA256 under a key derived for this purpose. As the signature's own place is not covered,
// `signature` may lie in the record itself, as it does in `seal`.
bool sign(Bytes record, Room signature) {
    const Bytes covered = record.subspan(kSignatureSize);
    DeviceKey key;
    return derive(kLabel, key) &&
           mbedtls_md_hmac(digest_of_type(MBEDTLS_MD_SHA256), key.data(), key.size(),
                           covered.data(), covered.size(), signature.data()) == 0;
}

// Answers a record with the header of `model`, and with that text.
bool seal(const Record& model, Bytes text, const Aes* key, ByteWriter& out) {
    const Room record = reserve(out, model.all.size());
    if (!out.ok()) return false;
    const Room data = record.subspan(kRecordHeader);
    std::ranges::copy(model.all.first(kRecordHeader), record.begin());
    std::ranges::copy(text, data.begin());
    Cipher::Vector zeros{};
    // Enciphers in place first and signs after, so the signature covers the stored form and
    // `unseal` can check it before deciphering. It also overwrites the model's signature, copied
    // with the header. `key` may be null when the record is not enciphered.
    return (!model.is_enciphered || key->chain(true, zeros, data, data)) && sign(record, record);
}

// Fills `text`, which has the record's length.
bool unseal(const Record& record, const Aes& key, Room text) {
    Secret<kSignatureSize> signature;
    // The signature is compared before `text` is written; `mbedtls_ct_memcmp` takes the same time
    // wherever the two differ.
    if (!sign(record.all, signature) ||
        mbedtls_ct_memcmp(signature.data(), record.all.data(), signature.size()) != 0) {
        return false;
    }
    if (!record.is_enciphered) {
        std::ranges::copy(record.data.first(text.size()), text.begin());
        return true;
    }
    // `text` has no room for the padding, so a partial last block goes through `last`: with length
    // 20, 16 bytes are deciphered into `text`, then 16 into `last`, of which 4 are copied. Both
    // calls share `vector`, so that the second goes on from where the first stopped.
    const std::size_t whole = text.size() / kBlock * kBlock;
    const Bytes rest = record.data.subspan(whole);
    Cipher::Vector vector{};
    Secret<kBlock> last;
    if (!key.chain(false, vector, record.data.first(whole), text.first(whole)) ||
        !key.chain(false, vector, rest, Room(last).first(rest.size()))) {
        return false;
    }
    std::copy_n(last.begin(), text.size() - whole, text.begin() + whole);
    return true;
}

// Each of the following takes all its items first, and does nothing when one is not sound.

bool sign_record(Items& items, ByteWriter& out) {
    const Record record(items, Tag::kSignRecord);
    const Room signature = reserve(out, kSignatureSize);
    return !items.fault() && out.ok() && sign(record.all, signature);
}

bool seal_record(Items& items, ByteWriter& out) {
    const Record record(items, Tag::kSealRecord);
    const Aes* key = record.is_enciphered ? items.transport_key() : nullptr;
    return !items.fault() && seal(record, record.data.first(record.length), key, out);
}

// The given record is a model: its header sets attributes and length, while its data is replaced
// by the source's bytes, yet must still have the padded size.
bool write_record(Items& items, ByteWriter& out) {
    const Record record(items, Tag::kWriteRecord);
    const Aes* key = items.transport_key();
    const Room text = items.source(record.length);
    return !items.fault() && seal(record, text, key, out);
}

bool put_record(Items& items, ByteWriter&) {
    const Record record(items, Tag::kPutRecord);
    const Aes* key = items.transport_key();
    const Room text = items.destination(record.length);
    return !items.fault() && unseal(record, *key, text);
}

bool import_key(Items& items, ByteWriter&) {
    const Record record(items, Tag::kVectorOrRecord);
    const Aes* key = items.transport_key();
    Context* target = items.context(Tag::kSecondKey);
    Secret<6 * Rsa::kLargest> room;  // for the largest blob
    if (items.fault() || record.length > room.size()) return false;
    const Room text = Room(room).first(record.length);
    // The target's kind decides what the text is: a plain key is tried first where the kind can
    // take one, then a blob. Kinds with neither fail. It runs only after `unseal` has succeeded,
    // so a bad signature leaves the target untouched.
    const auto take = [&](auto& kind) {
        if constexpr (requires { kind.take_key(text); }) {
            if (kind.take_key(text)) return true;
        }
        if constexpr (requires { kind.take_blob(text); }) return kind.take_blob(text);
        return false;
    };
    return unseal(record, *key, text) && std::visit(take, *target);
}

// ---- Buffers

void free_buffer(Room& buffer) {
    if (buffer.empty()) return;
    mbedtls_platform_zeroize(buffer.data(), buffer.size());
    vault_free(buffer.data());
    g_buffer_bytes -= buffer.size();
    buffer = {};
}

bool allocate(Items& items, ByteWriter& out) {
    const std::uint32_t size = items.number(Tag::kAllocate);
    // Room for the id is checked before anything is allocated: otherwise a buffer could stay taken
    // without its caller learning the id.
    if (size == 0 || size > icrypto::kLargestBuffer || out.left() == 0) {
        items.refuse(Outcome::kMalformed);
    }
    if (items.fault()) return false;
    Room* place = std::find_if(g_buffers + 1, std::end(g_buffers), std::mem_fn(&Room::empty));
    // The rest of the heap is for the contexts.
    const bool fits =
        place != std::end(g_buffers) && g_buffer_bytes + size <= icrypto::kBufferBytes;
    auto* memory = static_cast<std::uint8_t*>(fits ? vault_malloc(size) : nullptr);
    if (memory == nullptr) {
        items.refuse(Outcome::kNoMemory);
        return false;
    }
    *place = {memory, size};
    std::ranges::fill(*place, 0);
    g_buffer_bytes += size;
    out.u8(place - g_buffers);
    return true;
}

bool release(Items& items, ByteWriter&) {
    items.buffer(Tag::kFree);
    if (items.fault()) return false;
    // `buffer` returns a copy of the span, so the place itself is looked up again to be cleared;
    // by now its id is known to be in range.
    free_buffer(g_buffers[items.number(Tag::kFree)]);
    return true;
}

template <Tag kTag>
bool put(Items& items, ByteWriter&) {
    const Bytes data = items.bytes(kTag);
    const Room to = items.destination(data.size());
    if (items.fault()) return false;
    std::ranges::copy(data, to.begin());
    return true;
}

bool read(Items& items, ByteWriter& out) {
    // All the room left is asked for, so a buffer with fewer bytes behind the offset is refused.
    // The fault then decides the outcome, whatever is returned here.
    out.bytes(items.range(Tag::kRead, Tag::kSourceOffset, out.left()));
    return true;
}

bool digest(Items& items, ByteWriter&) {
    const mbedtls_md_info_t* type = digest_of_type(items.number(Tag::kDigest));
    const Room from = items.source(items.number(Tag::kLength));
    const Room to = items.destination(mbedtls_md_get_size(type));
    return !items.fault() && mbedtls_md(type, from.data(), from.size(), to.data()) == 0;
}

bool finish(Items& items, ByteWriter&) {
    Context* context = items.context(Tag::kFirstKey);
    ByteReader nothing(Bytes{});
    ByteWriter to(items.destination());
    const auto finishes = [&](auto& kind) {
        if constexpr (requires { kind.finish(nothing, to); }) {
            return kind.finish(nothing, to) == Outcome::kDone;
        }
        return false;
    };
    return !items.fault() && std::visit(finishes, *context);
}

bool run_block_cipher(const Cipher& cipher, bool encrypts, Bytes from, Items& items) {
    const Room to = items.destination(from.size());
    Cipher::Vector vector{};
    if (items.has(Tag::kVectorOrRecord)) {
        const Bytes given = items.bytes(Tag::kVectorOrRecord);
        // The vector must fill a block, 8 bytes for DES and 16 for AES; without the item it is
        // zeros. A wrong size counts as a failure, not as kMalformed.
        if (given.size() != cipher.block_size()) return false;
        std::ranges::copy(given, vector.begin());
    }
    return !items.fault() && cipher.chain(encrypts, vector, from, to);
}

bool run_rsa(Rsa& rsa, bool encrypts, Bytes from, Items& items) {
    ByteWriter to(items.destination());
    // The result is made apart from the destination, which may overlap the source, and is copied
    // only when complete, so a failed RSA operation leaves the destination unchanged.
    Secret<Rsa::kLargest> room;
    ByteWriter result(room);
    if (items.fault() || !(encrypts ? rsa.encipher(MBEDTLS_RSA_PUBLIC, from, result)
                                    : rsa.decipher(MBEDTLS_RSA_PRIVATE, from, result))) {
        return false;
    }
    to.bytes(result.written());
    return to.ok();
}

bool cipher(Items& items, ByteWriter&) {
    Context* key = items.context(Tag::kFirstKey);
    const std::uint32_t direction = items.number(Tag::kCipher);
    const Room from = items.source(items.number(Tag::kLength));
    if (items.fault() || direction > 1) return false;
    const bool encrypts = direction == 1;
    if (auto* aes = std::get_if<Aes>(key)) return run_block_cipher(*aes, encrypts, from, items);
    if (auto* des = std::get_if<Des>(key)) return run_block_cipher(*des, encrypts, from, items);
    auto* rsa = std::get_if<Rsa>(key);
    return rsa != nullptr && run_rsa(*rsa, encrypts, from, items);
}

// Where the two overlap, each byte of the source is read before it is changed.
bool exclusive_or(Items& items, ByteWriter&) {
    const std::uint32_t length = items.number(Tag::kXor);
    const Room from = items.source(length);
    const Room to = items.destination(length);
    if (items.fault()) return false;
    // With the source at 0, the destination at 1 and length 3, byte 3 changes first, then 2, then
    // 1; going forwards, byte 1 would change before it is read as source. `std::less` also orders
    // pointers into different buffers, where `<` promises nothing.
    const bool backwards = std::less()(from.data(), to.data());
    for (std::uint32_t i = 0; i < length; ++i) {
        const std::uint32_t at = backwards ? length - 1 - i : i;
        to[at] ^= from[at];
    }
    return true;
}

bool rotate(Items& items, ByteWriter&) {
    const Room all = items.buffer(Tag::kDestination);
    const std::uint32_t amount = items.number(Tag::kRotate);
    if (items.fault()) return false;
    // Whole bytes move first, then the remaining bits: in hexadecimal, 12 34 56 by 12 bits becomes
    // 34 56 12 and then 45 61 23. The buffer is not empty, as `allocate` refuses size 0, so the
    // remainder is defined.
    std::ranges::rotate(all, all.begin() + amount / 8 % all.size());
    const unsigned bits = amount % 8;
    // Kept because the loop changes the first byte before the last one needs its upper bits. With
    // `bits` at 0 the shift by 8 acts on an int and gives 0, so the bytes stay as they are.
    const std::uint8_t first = all.front();
    for (std::size_t i = 0; i < all.size(); ++i) {
        const std::uint8_t next = i + 1 < all.size() ? all[i + 1] : first;
        all[i] = all[i] << bits | next >> (8 - bits);
    }
    return true;
}

bool find_text(Items& items, ByteWriter& out) {
    const Room from = items.source();
    const Bytes text = items.bytes(Tag::kFind);
    if (text.empty() || text.back() != '\0') items.refuse(Outcome::kMalformed);
    if (items.fault()) return false;
    const auto found = std::ranges::search(from, text.first(text.size() - 1));
    // The position counts from the buffer's start: offset 10 and a match 5 bytes on answer 15.
    // When nothing is found, `search` gives an empty range at the end, so the sizes below differ;
    // a text of just a NUL matches at the offset.
    out.le32(items.offset(Tag::kSourceOffset) + (found.begin() - from.begin()));
    return found.size() == text.size() - 1;
}

struct Action {
    Tag tag;
    bool (*run)(Items& items, ByteWriter& out);
};
constexpr Action kActions[] = {
    {Tag::kSignRecord, sign_record},
    {Tag::kSealRecord, seal_record},
    {Tag::kAllocate, allocate},
    {Tag::kPut, put<Tag::kPut>},
    {Tag::kPutExtended, put<Tag::kPutExtended>},
    {Tag::kPutRecord, put_record},
    {Tag::kDigest, digest},
    {Tag::kFinish, finish},
    {Tag::kCipher, cipher},
    {Tag::kXor, exclusive_or},
    {Tag::kRotate, rotate},
    {Tag::kWriteRecord, write_record},
    {Tag::kRead, read},
    {Tag::kFree, release},
    {Tag::kImport, import_key},
    {Tag::kFind, find_text},
};

}  // namespace

Outcome tagged(ByteReader& in, ByteWriter& out) {
    Items items(in);
    const auto is_asked = [&](const Action& action) { return items.has(action.tag); };
    // Exactly one action may be asked for, which also makes sure that `find_if` below finds one.
    if (items.fault() || std::ranges::count_if(kActions, is_asked) != 1) return Outcome::kMalformed;
    const bool is_done = std::ranges::find_if(kActions, is_asked)->run(items, out);
    // A fault noted while the action ran outranks what it returned; without one, false becomes a
    // plain failure.
    return items.fault().value_or(done_if(is_done));
}

void free_buffers() { std::ranges::for_each(g_buffers, free_buffer); }

}  // namespace cryptoapp
