// A row checks the addresses whose lengths are in the request. The others depend on a context or on
// a length in the module's memory, which is read once; those are checked here.
#include "m2m/m2mb/crypto/family/family.h"

#include "m2m/m2mb/crypto/family/handles.h"
#include "m2m/m2mb/crypto/family/records.h"

M2MB_CRYPTO_CTX_T* crypto::find_context(const rm::Call& call, std::uint32_t handle) {
    const std::initializer_list<M2MB_CRYPTO_CTX_T*> kinds = {
        Digests::find(call, handle), Hmacs::find(call, handle),   Cmacs::find(call, handle),
        AesKeys::find(call, handle), DesKeys::find(call, handle), RsaKeys::find(call, handle),
        EccKeys::find(call, handle)};
    for (M2MB_CRYPTO_CTX_T* context : kinds) {
        if (context != nullptr) return context;
    }
    return nullptr;
}

namespace {

using namespace crypto;
using rm::Call;
using rm::operation;
using rm::reads;
using rm::writes;

using Value = M2MB_CRYPTO_VALUE_T;
using Values = M2MB_CRYPTO_VALUES_T;
using Input = M2MB_CRYPTO_INPUT_T;
using Output = M2MB_CRYPTO_OUTPUT_T;
using Export = M2MB_CRYPTO_EXPORT_T;
using Random = M2MB_CRYPTO_RANDOM_T;
using Digest = M2MB_CRYPTO_DIGEST_T;
using Mac = M2MB_CRYPTO_MAC_T;
using HmacSetup = M2MB_CRYPTO_HMAC_SETUP_T;
using Ecb = M2MB_CRYPTO_ECB_T;
using Cbc = M2MB_CRYPTO_CBC_T;
using RsaPublicExport = M2MB_CRYPTO_RSA_PUBLIC_EXPORT_T;
using RsaPublicImport = M2MB_CRYPTO_RSA_PUBLIC_IMPORT_T;
using RsaKey = M2MB_CRYPTO_RSA_KEY_T;
using RsaEncrypt = M2MB_CRYPTO_RSA_ENCRYPT_T;
using RsaDecrypt = M2MB_CRYPTO_RSA_DECRYPT_T;
using RsaSign = M2MB_CRYPTO_RSA_SIGN_T;
using RsaVerify = M2MB_CRYPTO_RSA_VERIFY_T;
using Domain = M2MB_CRYPTO_ECC_DOMAIN_T;
using Group = M2MB_CRYPTO_ECC_GROUP_T;
using EcdsaSign = M2MB_CRYPTO_ECDSA_SIGN_T;
using EcdsaVerify = M2MB_CRYPTO_ECDSA_VERIFY_T;
using Ecdh = M2MB_CRYPTO_ECDH_T;
using EccPublic = M2MB_CRYPTO_ECC_PUBLIC_T;
using EccPrivate = M2MB_CRYPTO_ECC_PRIVATE_T;

// Null is left to the operation.
bool is_input(const Call& call, const void* address, std::uint32_t size) {
    return address == nullptr || size == 0 || call.may_read(address, size);
}
bool is_output(const Call& call, void* address, std::uint32_t size) {
    return address == nullptr || size == 0 || call.may_write(address, size);
}

// A capacity in the module's memory that the operation replaces by a length.
template <typename Length>
class Capacity {
  public:
    explicit Capacity(void* place)
        : place_(static_cast<Length*>(place)), copy_(place != nullptr ? *place_ : 0) {}
    ~Capacity() {
        if (place_ != nullptr) *place_ = copy_;
    }
    Capacity(const Capacity&) = delete;

    bool covers(const Call& call, void* buffer) const { return is_output(call, buffer, copy_); }
    Length* get() { return place_ != nullptr ? &copy_ : nullptr; }

  private:
    Length* const place_;
    Length copy_;
};

// ---- For several kinds of context

// For calls that take the context and then these fields of the request.
template <typename Kind, auto kCall, typename Request, auto... kFields>
int pass(Call& call, const Request& request) {
    return kCall(Kind::find(call, request.head.handle), request.*kFields...);
}

template <typename Kind, auto kCall>
int alone(Call& call, const M2MB_REQUEST_T& request) {
    return kCall(Kind::find(call, request.handle));
}

template <typename Kind, auto kInit>
int init(Call& call, const M2MB_REQUEST_T& request) {
    return Kind::create(call, request.handle, kInit);
}

template <typename Kind, auto kInit, typename Request, auto... kFields>
int init_with(Call& call, const Request& request) {
    return Kind::create(call, request.head.handle,
                        [&](auto** out) { return kInit(out, request.*kFields...); });
}

template <typename Kind, auto kFinal>
int finish(Call& call, const Output& request) {
    auto* context = Kind::find(call, request.head.handle);
    const std::uint32_t length = context != nullptr ? m2mb_crypto_final_length(*context) : 0;
    return is_output(call, request.output, length) ? kFinal(context, request.output)
                                                   : call.refuse();
}

template <typename Kind, auto kExport, typename Length>
int export_blob(Call& call, const Export& request) {
    Capacity<Length> capacity(request.length);
    if (!capacity.covers(call, request.blob)) return call.refuse();
    return kExport(Kind::find(call, request.head.handle), request.blob, capacity.get());
}

std::uint32_t get_algo(Call& call, const M2MB_REQUEST_T& request) {
    return m2mb_crypto_get_algo(find_context(call, request.handle));
}

int serialize(Call& call, const Output& request) {
    return m2mb_crypto_ctx_serialize(find_context(call, request.head.handle), request.output);
}

// ---- Without a context

std::uint32_t random_data(Call&, const Random& request) {
    return m2mb_crypto_prng_get_data(request.buffer, request.length);
}

std::uint32_t digest(Call& call, const Digest& r) {
    if (!is_output(call, r.output, m2mb_crypto_md_digest_length(r.type))) return call.refuse();
    return rm::to_word(m2mb_crypto_md(r.type, r.data, r.length, r.output));
}

std::uint32_t hmac(Call& call, const Mac& r) {
    if (!is_output(call, r.output, m2mb_crypto_md_digest_length(r.type))) return call.refuse();
    return rm::to_word(m2mb_crypto_hmac(r.type, r.key, r.key_length, r.input, r.length, r.output));
}

std::uint8_t* cmac(Call&, const Mac& r) {
    return m2mb_crypto_cmac(r.type, r.key, r.key_length, r.input, r.length, r.output);
}

// ---- RSA

struct Rsa {
    Rsa(const Call& call, const M2MB_REQUEST_T& head)
        : key(RsaKeys::find(call, head.handle)), size(key != nullptr ? key->key_size : 0) {}

    M2MB_CRYPTO_RSA_T* key;
    std::uint32_t size;
};

int rsa_public(Call& call, const M2MB_CRYPTO_RSA_PUBLIC_T& r) {
    const auto [key, size] = Rsa(call, r.head);
    const std::uint32_t length = size != 0 ? m2mb_crypto_rsa_input_length(key->padding, size) : 0;
    if (!is_input(call, r.input, length) || !is_output(call, r.output, size)) return call.refuse();
    return m2mb_crypto_rsa_public(key, r.input, r.output);
}

int rsa_private(Call& call, const M2MB_CRYPTO_RSA_PRIVATE_T& r) {
    const auto [key, size] = Rsa(call, r.head);
    if (!is_input(call, r.input, size) || !is_output(call, r.output, size)) return call.refuse();
    return m2mb_crypto_rsa_private(key, r.output, r.input);
}

int rsa_export_public(Call& call, const RsaPublicExport& r) {
    Capacity<std::uint32_t> modulus(r.modulus_length), exponent(r.exponent_length);
    if (!modulus.covers(call, r.modulus) || !exponent.covers(call, r.exponent))
        return call.refuse();
    return m2mb_crypto_rsa_public_key_export(RsaKeys::find(call, r.head.handle), r.modulus,
                                             modulus.get(), r.exponent, exponent.get());
}

int rsa_import_public(Call& call, const RsaPublicImport& r) {
    return m2mb_crypto_rsa_public_key_import(RsaKeys::find(call, r.head.handle), r.modulus,
                                             r.modulus_length, r.exponent, r.exponent_length);
}

int rsa_import_key(Call& call, const RsaKey& r) {
    return m2mb_crypto_rsa_externalkey_import(RsaKeys::find(call, r.head.handle), r.n, r.n_length,
                                              r.p, r.p_length, r.q, r.q_length, r.d, r.d_length,
                                              r.e, r.e_length, r.padding);
}

int rsa_encrypt(Call& call, const RsaEncrypt& r) {
    const auto [key, size] = Rsa(call, r.head);
    if (!is_output(call, r.output, size)) return call.refuse();
    return m2mb_crypto_rsa_encrypt(key, r.mode, r.length, r.input, r.output);
}

int rsa_decrypt(Call& call, const RsaDecrypt& r) {
    const auto [key, size] = Rsa(call, r.head);
    if (!is_input(call, r.input, size)) return call.refuse();
    return m2mb_crypto_rsa_decrypt(key, r.mode, r.length, r.output, r.capacity, r.input);
}

int rsa_sign(Call& call, const RsaSign& r) {
    const auto [key, size] = Rsa(call, r.head);
    if (!is_output(call, r.signature, size)) return call.refuse();
    return m2mb_crypto_rsa_sign(key, r.mode, r.type, r.length, r.hash, r.signature);
}

int rsa_verify(Call& call, const RsaVerify& r) {
    const auto [key, size] = Rsa(call, r.head);
    if (!is_input(call, r.signature, size)) return call.refuse();
    return m2mb_crypto_rsa_verify(key, r.prefix, r.prefix_length, r.type, r.hash_length, r.hash,
                                  r.signature);
}

// ---- Elliptic curves

int ecc_domain(Call& call, const Domain& r) {
    return m2mb_crypto_ecc_dp_init(EccKeys::find(call, r.head.handle), r.p, r.a, r.b, r.gx, r.gy,
                                   r.n, r.cofactor);
}

int ecc_group(Call& call, const Group& r) {
    return m2mb_crypto_ecc_dp_import(EccKeys::find(call, r.head.handle), r.group_id, r.length,
                                     r.data);
}

int ecdsa_sign(Call& call, const EcdsaSign& r) {
    return m2mb_crypto_ecdsa_sign(EccKeys::find(call, r.head.handle), r.hash, r.hash_length,
                                  r.signature, r.signature_length);
}

int ecdsa_verify(Call& call, const EcdsaVerify& r) {
    return m2mb_crypto_ecdsa_verify(EccKeys::find(call, r.head.handle), r.hash, r.hash_length,
                                    r.key, r.signature, r.signature_length);
}

int ecdh(Call& call, const Ecdh& r) {
    Capacity<std::uint16_t> capacity(r.length);
    if (!capacity.covers(call, r.output)) return call.refuse();
    return m2mb_crypto_ecdh_shared_key_derive(EccKeys::find(call, r.head.handle), r.output,
                                              capacity.get(), r.peer);
}

int ecc_import_private(Call& call, const EccPrivate& r) {
    return m2mb_crypto_ecc_private_key_import(EccKeys::find(call, r.head.handle), r.key, r.length);
}

// ---- Rows that several kinds have

template <typename Kind, auto kCall>
consteval rm::Operation with_value(std::uint16_t subfunction) {
    return operation<pass<Kind, kCall, Value, &Value::value>>(subfunction);
}

template <typename Kind, auto kCall>
consteval rm::Operation with_input(std::uint16_t subfunction) {
    return operation<pass<Kind, kCall, Input, &Input::data, &Input::length>>(
        subfunction, reads(&Input::data, &Input::length));
}

template <auto kCall>
consteval rm::Operation with_des_key(std::uint16_t subfunction, std::uint16_t size) {
    return operation<pass<DesKeys, kCall, Input, &Input::data>>(subfunction,
                                                                reads(&Input::data, size));
}

template <typename Kind, auto kCall, typename Length = std::uint32_t>
consteval rm::Operation exporting(std::uint16_t subfunction) {
    return operation<export_blob<Kind, kCall, Length>>(
        subfunction, writes(&Export::length, std::uint16_t{sizeof(Length)}));
}

template <typename Kind, auto kCall>
consteval rm::Operation ecb(std::uint16_t subfunction, std::uint16_t block) {
    return operation<pass<Kind, kCall, Ecb, &Ecb::mode, &Ecb::input, &Ecb::output>>(
        subfunction, reads(&Ecb::input, block), writes(&Ecb::output, block));
}

template <typename Kind, auto kCall>
consteval rm::Operation cbc(std::uint16_t subfunction) {
    return operation<
        pass<Kind, kCall, Cbc, &Cbc::mode, &Cbc::input, &Cbc::output, &Cbc::length, &Cbc::iv>>(
        subfunction, reads(&Cbc::input, &Cbc::length), writes(&Cbc::output, &Cbc::length),
        writes(&Cbc::iv, M2MB_CRYPTO_IV_SIZE));
}

constexpr rm::Result kWord = rm::Result::kWord;

constexpr rm::Operation kOperations[] = {
    operation<get_algo>(M2MB_CRYPTO_GET_ALGO).answering(kWord),
    operation<serialize>(M2MB_CRYPTO_CTX_SERIALIZE, writes(&Output::output, 4)).answering(kWord),
    rm::unserved(2, 8),
    rm::unserved(3, 20),
    operation<random_data>(M2MB_CRYPTO_PRNG_GET_DATA, writes(&Random::buffer, &Random::length))
        .answering(kWord),

    operation<init<Digests, m2mb_crypto_md_init>>(M2MB_CRYPTO_MD_INIT),
    with_value<Digests, m2mb_crypto_md_setup>(M2MB_CRYPTO_MD_SETUP).responding(12),
    with_input<Digests, m2mb_crypto_md_update>(M2MB_CRYPTO_MD_UPDATE),
    operation<finish<Digests, m2mb_crypto_md_final>>(M2MB_CRYPTO_MD_FINAL),
    operation<Digests::end>(M2MB_CRYPTO_MD_DEINIT),
    operation<digest>(M2MB_CRYPTO_MD, reads(&Digest::data, &Digest::length)).answering(kWord),

    operation<init<Hmacs, m2mb_crypto_hmac_init>>(M2MB_CRYPTO_HMAC_INIT),
    operation<pass<Hmacs, m2mb_crypto_hmac_setup, HmacSetup, &HmacSetup::type, &HmacSetup::key,
                   &HmacSetup::key_length>>(M2MB_CRYPTO_HMAC_SETUP,
                                            reads(&HmacSetup::key, &HmacSetup::key_length)),
    with_input<Hmacs, m2mb_crypto_hmac_update>(M2MB_CRYPTO_HMAC_UPDATE),
    operation<finish<Hmacs, m2mb_crypto_hmac_final>>(M2MB_CRYPTO_HMAC_FINAL),
    operation<alone<Hmacs, m2mb_crypto_hmac_reset>>(M2MB_CRYPTO_HMAC_RESET),
    operation<Hmacs::end>(M2MB_CRYPTO_HMAC_DEINIT),
    operation<hmac>(M2MB_CRYPTO_HMAC, reads(&Mac::key, &Mac::key_length),
                    reads(&Mac::input, &Mac::length))
        .answering(kWord),

    operation<init<Cmacs, m2mb_crypto_cmac_init>>(M2MB_CRYPTO_CMAC_INIT),
    with_input<Cmacs, m2mb_crypto_cmac_setup>(M2MB_CRYPTO_CMAC_SETUP),
    with_input<Cmacs, m2mb_crypto_cmac_update>(M2MB_CRYPTO_CMAC_UPDATE),
    operation<finish<Cmacs, m2mb_crypto_cmac_final>>(M2MB_CRYPTO_CMAC_FINAL),
    operation<alone<Cmacs, m2mb_crypto_cmac_reset>>(M2MB_CRYPTO_CMAC_RESET),
    operation<Cmacs::end>(M2MB_CRYPTO_CMAC_DEINIT),
    operation<cmac>(M2MB_CRYPTO_CMAC, reads(&Mac::key, &Mac::key_length),
                    reads(&Mac::input, &Mac::length), writes(&Mac::output, M2MB_CRYPTO_CMAC_SIZE))
        .answering(kWord),

    operation<init<AesKeys, m2mb_crypto_aes_init>>(M2MB_CRYPTO_AES_INIT),
    operation<AesKeys::end>(M2MB_CRYPTO_AES_DEINIT),
    with_value<AesKeys, m2mb_crypto_aes_generate_key>(M2MB_CRYPTO_AES_GENERATE_KEY),
    with_input<AesKeys, m2mb_crypto_aes_keyblob_import>(M2MB_CRYPTO_AES_KEYBLOB_IMPORT),
    exporting<AesKeys, m2mb_crypto_aes_keyblob_export>(M2MB_CRYPTO_AES_KEYBLOB_EXPORT),
    with_input<AesKeys, m2mb_crypto_aes_externalkey_import>(M2MB_CRYPTO_AES_KEY_IMPORT),
    ecb<AesKeys, m2mb_crypto_aes_ecb_encdec>(M2MB_CRYPTO_AES_ECB, M2MB_CRYPTO_AES_BLOCK),
    cbc<AesKeys, m2mb_crypto_aes_cbc_encdec>(M2MB_CRYPTO_AES_CBC),

    operation<init_with<DesKeys, m2mb_crypto_des_init, Value, &Value::value>>(M2MB_CRYPTO_DES_INIT),
    operation<DesKeys::end>(M2MB_CRYPTO_DES_DEINIT),
    with_value<DesKeys, m2mb_crypto_des_generate_key>(M2MB_CRYPTO_DES_GENERATE_KEY),
    with_des_key<m2mb_crypto_des_externalkey_import>(M2MB_CRYPTO_DES_KEY_IMPORT, 8),
    with_des_key<m2mb_crypto_3des_2externalkey_import>(M2MB_CRYPTO_DES_TWO_KEYS_IMPORT, 16),
    with_des_key<m2mb_crypto_3des_3externalkey_import>(M2MB_CRYPTO_DES_THREE_KEYS_IMPORT, 24),
    with_input<DesKeys, m2mb_crypto_des_keyblob_import>(M2MB_CRYPTO_DES_KEYBLOB_IMPORT),
    exporting<DesKeys, m2mb_crypto_des_keyblob_export>(M2MB_CRYPTO_DES_KEYBLOB_EXPORT),
    ecb<DesKeys, m2mb_crypto_des_ecb_encdec>(M2MB_CRYPTO_DES_ECB, M2MB_CRYPTO_DES_BLOCK),
    cbc<DesKeys, m2mb_crypto_des_cbc_encdec>(M2MB_CRYPTO_DES_CBC),

    operation<init_with<RsaKeys, m2mb_crypto_rsa_init, Values, &Values::first, &Values::second>>(
        M2MB_CRYPTO_RSA_INIT),
    operation<RsaKeys::end>(M2MB_CRYPTO_RSA_DEINIT),
    operation<rsa_public>(M2MB_CRYPTO_RSA_PUBLIC_OPERATION),
    operation<rsa_private>(M2MB_CRYPTO_RSA_PRIVATE_OPERATION),
    operation<pass<RsaKeys, m2mb_crypto_rsa_generate_key, Values, &Values::first, &Values::second>>(
        M2MB_CRYPTO_RSA_GENERATE_KEY),
    exporting<RsaKeys, m2mb_crypto_rsa_keyblob_export>(M2MB_CRYPTO_RSA_KEYBLOB_EXPORT),
    with_input<RsaKeys, m2mb_crypto_rsa_keyblob_import>(M2MB_CRYPTO_RSA_KEYBLOB_IMPORT),
    operation<rsa_export_public>(M2MB_CRYPTO_RSA_PUBLIC_KEY_EXPORT,
                                 writes(&RsaPublicExport::modulus_length),
                                 writes(&RsaPublicExport::exponent_length)),
    operation<rsa_import_public>(
        M2MB_CRYPTO_RSA_PUBLIC_KEY_IMPORT,
        reads(&RsaPublicImport::modulus, &RsaPublicImport::modulus_length),
        reads(&RsaPublicImport::exponent, &RsaPublicImport::exponent_length)),
    operation<rsa_import_key>(
        M2MB_CRYPTO_RSA_KEY_IMPORT, reads(&RsaKey::n, &RsaKey::n_length),
        reads(&RsaKey::p, &RsaKey::p_length), reads(&RsaKey::q, &RsaKey::q_length),
        reads(&RsaKey::d, &RsaKey::d_length), reads(&RsaKey::e, &RsaKey::e_length)),
    operation<rsa_encrypt>(M2MB_CRYPTO_RSA_ENCRYPT, reads(&RsaEncrypt::input, &RsaEncrypt::length)),
    operation<rsa_decrypt>(M2MB_CRYPTO_RSA_DECRYPT, writes(&RsaDecrypt::length),
                           writes(&RsaDecrypt::output, &RsaDecrypt::capacity)),
    operation<rsa_sign>(M2MB_CRYPTO_RSA_SIGN, reads(&RsaSign::hash, &RsaSign::length)),
    operation<rsa_verify>(M2MB_CRYPTO_RSA_VERIFY,
                          reads(&RsaVerify::prefix, &RsaVerify::prefix_length),
                          reads(&RsaVerify::hash, &RsaVerify::hash_length)),

    operation<init_with<EccKeys, m2mb_crypto_ecc_init, Value, &Value::value>>(M2MB_CRYPTO_ECC_INIT),
    operation<ecc_domain>(M2MB_CRYPTO_ECC_DP_INIT, rm::text(&Domain::p), rm::text(&Domain::a),
                          rm::text(&Domain::b), rm::text(&Domain::gx), rm::text(&Domain::gy),
                          rm::text(&Domain::n), reads(&Domain::cofactor)),
    operation<ecc_group>(M2MB_CRYPTO_ECC_DP_IMPORT, reads(&Group::data, &Group::length)),
    operation<ecdsa_sign>(M2MB_CRYPTO_ECDSA_SIGN, reads(&EcdsaSign::hash, &EcdsaSign::hash_length),
                          writes(&EcdsaSign::signature, &EcdsaSign::signature_length)),
    operation<ecdsa_verify>(
        M2MB_CRYPTO_ECDSA_VERIFY, reads(&EcdsaVerify::hash, &EcdsaVerify::hash_length),
        reads(&EcdsaVerify::key), reads(&EcdsaVerify::signature, &EcdsaVerify::signature_length)),
    operation<ecdh>(M2MB_CRYPTO_ECDH_DERIVE, writes(&Ecdh::length), reads(&Ecdh::peer)),
    operation<alone<EccKeys, m2mb_crypto_ecc_keypair_generate>>(M2MB_CRYPTO_ECC_KEYPAIR_GENERATE),
    exporting<EccKeys, m2mb_crypto_ecc_keyblob_export, std::uint16_t>(
        M2MB_CRYPTO_ECC_KEYBLOB_EXPORT),
    with_input<EccKeys, m2mb_crypto_ecc_keyblob_import>(M2MB_CRYPTO_ECC_KEYBLOB_IMPORT),
    operation<pass<EccKeys, m2mb_crypto_ecc_public_key_export, EccPublic, &EccPublic::key>>(
        M2MB_CRYPTO_ECC_PUBLIC_KEY_EXPORT, writes(&EccPublic::key)),
    operation<pass<EccKeys, m2mb_crypto_ecc_public_key_import, EccPublic, &EccPublic::key>>(
        M2MB_CRYPTO_ECC_PUBLIC_KEY_IMPORT, reads(&EccPublic::key)),
    rm::unserved(68, 16),
    operation<ecc_import_private>(M2MB_CRYPTO_ECC_PRIVATE_KEY_IMPORT,
                                  reads(&EccPrivate::key, &EccPrivate::length)),
    operation<EccKeys::end>(M2MB_CRYPTO_ECC_DEINIT),
};
constexpr rm::Family m2mb_crypto_dispatcher_req_priv = {.id = M2MB_FAMILY_CRYPTO,
                                                        .operations = kOperations,
                                                        .result = rm::Result::kByte,
                                                        .runs = rm::Runs::kOnWorker};

}  // namespace

void m2mb_crypto_register() { rm::serve<m2mb_crypto_dispatcher_req_priv>(); }
