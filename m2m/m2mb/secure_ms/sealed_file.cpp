/*
 * Reads an enciphered file into memory and hands out its payload once the digest has matched. The
 * key goes from a stored item into an AES context, the file is deciphered in place, and the
 * plaintext is checked last. The first step that fails ends the path and becomes the error of the
 * result.
 */
#include "m2m/m2mb/secure_ms/sealed_file.h"

#include <algorithm>

#include "m2m/m2mb/fs/file.h"
#include "m2m/m2mb/secure_ms/owned.h"

namespace m2mb {
namespace {

using Error = SealedFile::Error;

// A multiple of the 16-byte AES block, so a file of whole blocks is cut into pieces of whole
// blocks.
constexpr std::size_t kPiece = 1024;
constexpr std::size_t kDigest = m2mb_crypto_md_digest_length(M2MB_CRYPTO_MD_SHA256);

template <typename Use>
bool in_pieces(std::span<std::uint8_t> bytes, Use use) {
    for (std::size_t done = 0; done < bytes.size(); done += kPiece) {
        if (use(bytes.data() + done, std::min(kPiece, bytes.size() - done)) != kDone) return false;
    }
    return true;
}

Error import_key(std::uint16_t id, M2MB_CRYPTO_AES_T* key) {
    const Item item = open_item(M2MB_SECURE_MS_SYSTEM_FILE, id, M2MB_SECURE_MS_GUARDED);
    if (item == nullptr) return SealedFile::kNoKey;
    return m2mb_secure_ms_crypto_import(item.get(), key, 0) == kDone ? SealedFile::kSound
                                                                     : SealedFile::kNoMeans;
}

Error decipher(const char* path, std::uint32_t most, M2MB_CRYPTO_AES_T* key,
               crypto::Secret& plain) {
    File file(path, M2MB_O_RDONLY);
    M2MB_FS_STAT_T about{};
    if (m2mb_fs_fstat(file.descriptor(), &about) != 0) return SealedFile::kNoFile;
    // The cut must fall on a block, too: a `most` of 100 with a longer file ends as
    // kNotDeciphered.
    const std::uint32_t size = std::min(about.size, most);
    if (size % M2MB_CRYPTO_AES_BLOCK != 0) return SealedFile::kNotDeciphered;
    // An empty file stops here, because the check reads the last byte.
    if (size == 0) return SealedFile::kWrongDigest;
    plain = crypto::Secret(size);
    if (!plain) return SealedFile::kNoMeans;
    if (!file.read(plain.bytes())) return SealedFile::kNoFile;
    std::uint8_t iv[M2MB_CRYPTO_IV_SIZE] = {};
    const bool is_done = in_pieces(plain.bytes(), [&](std::uint8_t* piece, std::size_t count) {
        return m2mb_crypto_aes_cbc_encdec(key, M2MB_CRYPTO_DECRYPT, piece, piece, count, iv);
    });
    return is_done ? SealedFile::kSound : SealedFile::kNotDeciphered;
}

Error check(std::span<std::uint8_t> plain, std::span<std::uint8_t>& payload) {
    // Keeps the subtraction below from wrapping. With 48 bytes and a last byte of 6 the payload
    // has 48 - 6 - 32 = 10.
    if (plain.size() < plain.back() + kDigest) return SealedFile::kWrongDigest;
    payload = plain.first(plain.size() - plain.back() - kDigest);
    const Digest context = make_digest(M2MB_CRYPTO_MD_SHA256);
    const auto add = [&](const std::uint8_t* piece, std::size_t count) {
        return m2mb_crypto_md_update(context.get(), piece, count);
    };
    std::uint8_t digest[kDigest];
    if (context == nullptr || !in_pieces(payload, add) ||
        m2mb_crypto_md_final(context.get(), digest) != kDone) {
        return SealedFile::kNoMeans;
    }
    const auto stated = plain.subspan(payload.size(), kDigest);
    if (!std::ranges::equal(digest, stated)) return SealedFile::kWrongDigest;
    // This is the zero behind the payload. It overwrites the digest, so it has to follow the
    // comparison.
    stated.front() = 0;
    return SealedFile::kSound;
}

}  // namespace

SealedFile read_sealed_file(const char* path, std::uint16_t key_item, std::uint32_t most) {
    const Aes key = make_aes();
    SealedFile file{key != nullptr ? import_key(key_item, key.get()) : SealedFile::kNoMeans};
    if (file.error == SealedFile::kSound) file.error = decipher(path, most, key.get(), file.plain);
    if (file.error == SealedFile::kSound) file.error = check(file.plain.bytes(), file.payload);
    // A failure returns a new, empty result, so that no plaintext gets out that failed the check.
    return file.error == SealedFile::kSound ? std::move(file) : SealedFile{file.error};
}

}  // namespace m2mb
