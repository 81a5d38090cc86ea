// Keeps texts in secure storage, and signs with an RSA key that it never sees.
//
//     AT#KEEP=5,"my secret"   item 5 of user file 1
//     AT#RECALL=5
//     AT#RSAKEY=2048          answers at once; "#RSAKEY: 1" follows when the blob is in its file
//     AT#RSASIGN="hello"      leaves the modulus and the signature in files
#include "m2m/m2mb/crypto/crypto.h"
#include "m2m/m2mb/fs/fs.h"
#include "m2m/m2mb/os/making.h"
#include "m2m/m2mb/secure_ms/secure_ms.h"
#include "m2m/sdk/library/module.h"
#include "m2m/sdk/samples/commands.h"

namespace {

using m2mb::kDone;
using sample::Line;

// Keeps short texts as items of secure storage, and makes an RSA key whose exported blob lies in a
// file. Storing, recalling and signing finish within their command. Making a key does not: the
// command notes the size and puts a semaphore, and the loop in the main function generates,
// exports and announces. Signing imports the blob anew each time, so a key must have been made
// before, though not since the last start.
constexpr std::int32_t kFile = 1;
constexpr std::uint32_t kExponent = 65537;
constexpr char kBlobPath[] = "/mod/rsa.blob";

M2MB_OS_SEM_T* g_key_wanted;
// Written before the semaphore is put and read by the main loop after it has got it.
std::uint32_t g_key_bits;

// ---- Items

bool tell_error(M2MB_SECURE_MS_T* item, Line& answer) {
    answer.add("#SAFE: error %u", m2mb_secure_ms_errno(item));
    // Always false, so `call == kDone || tell_error(...)` both reports a failure and gives the
    // outcome.
    return false;
}

// All items have one length, so the new text replaces the old one in place: the close stores it
// whole, or leaves the item as it was. Who deletes first loses both when the power goes.
int open_to_write(M2MB_SECURE_MS_T** item, std::uint16_t id) {
    if (m2mb_secure_ms_open(item, kFile, id, M2MB_SECURE_MS_WRITE) == kDone) return kDone;
    return m2mb_secure_ms_open(item, kFile, id, M2MB_SECURE_MS_CREATE);
}

bool keep(char** parameters, Line& answer) {
    std::uint32_t id;
    char text[200] = "";
    // The id is passed on in 16 bits. Without this limit 65541 would be cut to 5 and replace that
    // item.
    if (!sample::read_number(parameters[0], id) || id > UINT16_MAX ||
        !sample::read_text(parameters[1], text)) {
        return false;
    }
    M2MB_SECURE_MS_T* item;
    if (open_to_write(&item, id) != kDone) return tell_error(nullptr, answer);
    // All 200 bytes are written, zeros included: "hello" takes 5 and 195 zeros follow, so nothing
    // of a longer old text remains.
    const bool is_written =
        m2mb_secure_ms_write(item, text, sizeof text) == kDone || tell_error(item, answer);
    // The close stands first so that it runs after a failed write too.
    return (m2mb_secure_ms_close(item) == kDone || tell_error(nullptr, answer)) && is_written;
}

bool recall(char** parameters, Line& answer) {
    std::uint32_t id;
    if (!sample::read_number(parameters[0], id) || id > UINT16_MAX) return false;
    M2MB_SECURE_MS_T* item;
    if (m2mb_secure_ms_open(&item, kFile, id, 0) != kDone) return tell_error(nullptr, answer);
    // The last byte is never read into and stays 0, which ends the text even when an item fills
    // all 256.
    char text[256 + 1] = "";
    const bool is_read = m2mb_secure_ms_read(item, text, sizeof text - 1, nullptr) == kDone ||
                         tell_error(item, answer);
    m2mb_secure_ms_close(item);
    if (is_read) answer.add("#RECALL: %s", text);
    return is_read;
}

// ---- The key

struct Key {
    Key() { m2mb_crypto_rsa_init(&rsa, M2MB_CRYPTO_RSA_PKCS_V15, M2MB_CRYPTO_MD_NONE); }
    // Frees the RSA object on each way out of the functions that hold a `Key`.
    ~Key() { m2mb_crypto_rsa_deinit(rsa); }

    M2MB_CRYPTO_RSA_T* rsa = nullptr;
    std::uint8_t blob[2048];
};

bool save(const char* path, const void* data, std::uint32_t size) {
    const int file = m2mb_fs_open(path, M2MB_O_CREAT | M2MB_O_TRUNC | M2MB_O_WRONLY, 0660);
    // A short write counts as a failure, and so does a failing close. The file is closed in either
    // case.
    const bool is_whole = m2mb_fs_write(file, data, size) == static_cast<int>(size);
    return m2mb_fs_close(file) == 0 && is_whole;
}

bool make_key() {
    Key key;
    // Goes in as the room in the buffer and comes back as the length of the blob.
    std::uint32_t size = sizeof key.blob;
    // The size is passed in bytes: 2048 bits become 256.
    return m2mb_crypto_rsa_generate_key(key.rsa, g_key_bits / 8, kExponent) == kDone &&
           m2mb_crypto_rsa_keyblob_export(key.rsa, key.blob, &size) == kDone &&
           save(kBlobPath, key.blob, size);
}

bool ask_for_key(char** parameters, Line&) {
    return sample::read_number(parameters[0], g_key_bits) &&
           m2mb_os_sem_put(g_key_wanted) == M2MB_OS_SUCCESS;
}

bool sign(char** parameters, Line&) {
    Key key;
    const int file = m2mb_fs_open(kBlobPath, M2MB_O_RDONLY);
    const int blob_size = m2mb_fs_read(file, key.blob, sizeof key.blob);
    m2mb_fs_close(file);

    char text[200];
    // 512 bytes hold the modulus and signature of a key of up to 4096 bits; the exponent 65537
    // needs three of its four bytes.
    std::uint8_t hash[32], modulus[512], exponent[4], signature[512];
    std::uint32_t size = sizeof modulus, exponent_size = sizeof exponent;
    // The order matters. The export sets `size` to the length of the modulus, and as an RSA
    // signature is as long as its modulus, the same size then serves for both files. What is
    // signed is the hash of the text, 32 bytes.
    return blob_size > 0 && sample::read_text(parameters[0], text) &&
           m2mb_crypto_rsa_keyblob_import(key.rsa, key.blob, blob_size) == kDone &&
           m2mb_crypto_md(M2MB_CRYPTO_MD_SHA256, text, std::strlen(text), hash) != nullptr &&
           m2mb_crypto_rsa_sign(key.rsa, M2MB_CRYPTO_RSA_PRIVATE, M2MB_CRYPTO_MD_SHA256,
                                sizeof hash, hash, signature) == kDone &&
           m2mb_crypto_rsa_public_key_export(key.rsa, modulus, &size, exponent, &exponent_size) ==
               kDone &&
           save("/mod/modulus", modulus, size) && save("/mod/signature", signature, size);
}

constexpr sample::Command kCommands[] = {
    {"#KEEP", 2, keep},
    {"#RSAKEY", 1, ask_for_key},
    {"#RSASIGN", 1, sign},
    {"#RECALL", 1, recall},
};

}  // namespace

void module_main() {
    // Made before the commands are offered, because `ask_for_key` puts it.
    g_key_wanted = m2mb::make_semaphore("key wanted");
    if (g_key_wanted == nullptr || !sample::offer(kCommands)) return;
    while (m2mb_os_sem_get(g_key_wanted, M2MB_OS_WAIT_FOREVER) == M2MB_OS_SUCCESS) {
        sample::announce(Line().add("#RSAKEY: %d", make_key()));
    }
}
