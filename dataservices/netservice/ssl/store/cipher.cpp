#include <algorithm>

#include "core/kernel/memory/memory.h"
#include "core/kernel/static_mutex.h"
#include "core/memory/heap.h"
#include "core/securemsm/random/random.h"
#include "core/securemsm/ssl_km/ssl_km.h"
#include "core/storage/efs/efs.h"
#include "dataservices/netservice/ssl/store/inner.h"
#include "platform/bytes/bytes.h"
#include "platform/tls/certificates.h"

using namespace ssl;
using ssl_km::kNonceBytes;
using tls::Bytes;

namespace {

constexpr char kBlobPath[] = "/datatx/private/ssl/keyblob/takey.blob";
constexpr char kNoncePath[] = "/datatx/private/ssl/keyblob/takey.nonce";
constexpr std::uint32_t kLongestUnaligned = 2048;
constexpr std::uint32_t kPageBytes = 4096;

Bytes g_blob;                    // in the heap, for good
constinit StaticMutex g_cipher;  // one operation at a time: the keymaster has few

// Bytes as the secure world takes them: many of them lie in whole pages.
class Aligned {
  public:
    explicit Aligned(Bytes input) : bytes_(input) {
        if (input.size() <= kLongestUnaligned) return;
        const std::uint32_t size = (input.size() + kPageBytes - 1) / kPageBytes * kPageBytes;
        MSG(kMsgLow, "Allocating 4KB aligned memory size%d, aligned size%d", input.size(), size);
        bytes_ = {};
        kron_mem_region_attr_t attributes;
        kron_mem_region_attr_init(&attributes);
        if (kron_mem_region_create(&region_, size, DEFAULT_PHYSPOOL, &attributes) != 0) {
            region_ = nullptr;
            return;
        }
        kron_mem_region_attr_get(region_, &attributes);
        auto* pages = reinterpret_cast<std::uint8_t*>(attributes.virtual_address);
        std::ranges::copy(input, pages);
        bytes_ = {pages, input.size()};
    }
    ~Aligned() { release(); }
    Aligned(const Aligned&) = delete;

    Bytes bytes() const { return bytes_; }  // empty without memory
    bool release() {
        if (region_ == nullptr) return true;
        tls::wipe(const_cast<std::uint8_t*>(bytes_.data()), bytes_.size());
        return kron_mem_region_delete(std::exchange(region_, nullptr)) == 0;
    }

  private:
    Bytes bytes_;
    kron_mem_region_t region_ = nullptr;
};

bool write_file(const char* path, Bytes content) {
    const std::uint32_t flags = kEfsWrite | kEfsCreate | kEfsTruncate;
    if (efs_put(path, content.data(), content.size(), flags, kFileMode) == 0) return true;
    MSG(kMsgError, "SSL_cert_store: Unable to store file into EFS. error_no%d ", *efs_errno_ptr());
    return false;
}

int read_file(const char* path, Secret& content) {
    efs_stat_buf status;
    if (efs_stat(path, &status) != 0 || status.size == 0) {
        return SSL_STORE_FAIL(kFailed, "SSL_cert_store: Reading EFS file failed");
    }
    content = Secret(status.size);
    if (!content) return SSL_STORE_FAIL(kNoMemory, "SSL_cert_store: DXI_ERR_NO_MEMORY ");
    if (efs_get(path, content.bytes().data(), status.size) != static_cast<int>(status.size)) {
        return SSL_STORE_FAIL(kFailed, "SSL_cert_store: Reading EFS file error ");
    }
    return kOk;
}

bool run_cipher(std::uint32_t operation, Bytes nonce, Bytes input, Secret& output) {
    const Lock lock(g_cipher);
    std::uint8_t* block;
    std::uint32_t length;
    if (ssl_km_ta_encrypt_decrypt(g_blob.data(), g_blob.size(), nonce.data(), input.data(),
                                  input.size(), &block, &length, operation) != 0) {
        return false;
    }
    output = Secret::adopt(block, length);
    return true;
}

bool generate_blob(Secret& blob) {
    std::uint8_t* block;
    std::uint32_t length;
    if (ssl_km_ta_generate_key(&block, &length) != 0) return false;
    blob = Secret::adopt(block, length);
    return true;
}

// The blob is written last: with it there, all before it was done. What an earlier key enciphered
// is lost, and goes first: its owners see that it is gone, and bring it anew.
int make_key(Secret& blob) {
    if (!generate_blob(blob))
        return SSL_STORE_FAIL(kFailed, "SSL_cert_store: Generating new Key blob");
    const Secret nonce(kNonceBytes);
    if (!nonce) return SSL_STORE_FAIL(kNoMemory, "Allocating memory for nonce buffer failed!");
    if (ssl_tz_prng_get(kNonceBytes, nonce.bytes().data()) != 0) {
        return SSL_STORE_FAIL(kFailed, "SSL_cert_store: Unable to generate TA nonce ");
    }
    if (!ssl_store_delete_all())
        return SSL_STORE_FAIL(kFailed,
                              "SSL_cert_store: What the old key enciphered is still there");
    if (!write_file(kNoncePath, nonce.bytes())) {
        return SSL_STORE_FAIL(kFailed, "SSL_cert_store: Unable to store nonce into EFS");
    }
    if (!write_file(kBlobPath, blob.bytes())) {
        return SSL_STORE_FAIL(kFailed, "SSL_cert_store: Unable to store Key blob into EFS");
    }
    return kOk;
}

// The nonce beside the blob enciphers nothing: one nonce for two files would give both away.
int read_key(Secret& blob) {
    efs_stat_buf status;
    const bool is_there = efs_stat(kBlobPath, &status) == 0;
    if (is_there ? status.size == 0 : *efs_errno_ptr() == fs_error::kNotFound)
        return make_key(blob);
    if (read_file(kBlobPath, blob) != kOk) {
        return SSL_STORE_FAIL(kFailed, "SSL_cert_store: Reading keyblob from EFS failed failed!");
    }
    if (!ssl_km_ta_refuses_key(blob.bytes().data(), blob.bytes().size())) return kOk;
    MSG(kMsgError, "SSL_cert_store: The key is damaged or another device's: making a new one");
    return make_key(blob);
}

int lacks_key() { return SSL_STORE_FAIL(kFailed, "SSL_cert_store: Key blob is not available !"); }

int is_empty(const char* path) {
    return SSL_STORE_FAIL(kFailed, "SSL_cert_store: %s Certificate decryption buffer is empty !",
                          path);
}

}  // namespace

Secret::Secret(std::uint32_t size) {
    if (void* block = heap::calloc(1, size)) bytes_ = {static_cast<std::uint8_t*>(block), size};
}

Secret::Secret(Bytes content) : Secret(content.size()) {
    if (*this) std::ranges::copy(content, bytes_.data());
}

Secret::~Secret() {
    tls::wipe(bytes_.data(), bytes_.size());
    heap::free(bytes_.data());
}

Secret Secret::adopt(std::uint8_t* block, std::uint32_t size) {
    Secret secret;
    secret.bytes_ = {block, size};
    return secret;
}

int ssl::fetch_key() {
    const Lock lock(g_cipher);
    if (!g_blob.empty()) return kOk;
    Secret blob;
    if (const int failed = read_key(blob)) return failed;
    g_blob = blob.release();
    MSG(kMsgHigh, "SSL_cert_store: Successfully genereated Keyblob");
    return kOk;
}

int ssl_store_write_encrypted(const char* path, const void* data, std::uint32_t length) {
    if (data == nullptr || length == 0) return is_empty(path);
    if (fetch_key() != kOk) return lacks_key();
    Aligned plain(bytes_at(data, length));
    if (plain.bytes().empty()) {
        return SSL_STORE_FAIL(kNoMemory, "SSL_cert_store: 4K aligned memory allocation failure!");
    }
    std::uint8_t nonce[kNonceBytes];
    Secret ciphertext;
    if (ssl_tz_prng_get(sizeof nonce, nonce) != 0 ||
        !run_cipher(ssl_km::kEncrypt, nonce, plain.bytes(), ciphertext)) {
        return SSL_STORE_FAIL(kFailed, "SSL_cert_store: Certificate encrypt error ");
    }
    if (!ciphertext) return lacks_key();

    const Secret file(sizeof nonce + ciphertext.bytes().size());
    if (!file) return kNoMemory;
    ByteWriter out(file.bytes());
    out.bytes(nonce);
    out.bytes(ciphertext.bytes());
    if (!write_file(path, file.bytes())) {
        return SSL_STORE_FAIL(kFailed,
                              "SSL_cert_store: storing Encrypted certificate in EFS failed!");
    }
    ssl_cache_forget(path);
    return plain.release() ? kOk : kFailed;
}

int ssl_store_read_decrypted(const char* path, Secret& plain) {
    if (fetch_key() != kOk) return lacks_key();
    Secret file;
    if (const int failed = read_file(path, file)) {
        return SSL_STORE_FAIL(failed, "SSL_cert_store: Reading from EFS failed failed!");
    }
    ByteReader in(file.bytes());
    const Bytes nonce = in.bytes(kNonceBytes);
    if (!in.ok() || in.left() == 0) return is_empty(path);
    const Aligned ciphertext(in.rest());
    if (ciphertext.bytes().empty()) {
        return SSL_STORE_FAIL(kNoMemory, "SSL_cert_store: 4K DXI_ERR_NO_MEMORY !");
    }
    if (!run_cipher(ssl_km::kDecrypt, nonce, ciphertext.bytes(), plain)) {
        return SSL_STORE_FAIL(kFailed, "SSL_cert_store: Certificate decryption error");
    }
    return plain ? kOk : is_empty(path);
}
