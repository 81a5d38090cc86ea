// Signs with a key that the module itself never sees. The key is made at every start; an
// application that wants to keep it writes the blob to a file.
//
//     AT#SIGN=hello
//     #KEY: 3059...   the public key, DER
//     #SIGN: 5C1F...  r and s of ECDSA with SHA-256
//     OK
#include "m2m/m2mb/atp/atp.h"
#include "m2m/sdk/library/format.h"
#include "m2m/sdk/library/module.h"
#include "m2m/sdk/library/secure_objects.h"
#include "platform/secure/ikeyrix/ikeyrix.h"

namespace {

// clang-format off
constexpr std::uint8_t kKey[] = {  // a CBOR map of four pairs
    0xA4,
    0x18, km::kLabelAlgorithm, km::kEc,
    0x18, km::kLabelCurve,     km::kP256,
    0x18, km::kLabelPurpose,   km::kSign,
    0x18, km::kLabelDigest,    km::kSha256,
};
// clang-format on
constexpr std::uint8_t kUse[] = {0xA1, 0x18, km::kLabelDigest, km::kSha256};
constexpr std::uint8_t kEmptyMap[] = {0xA0};

trix_object g_keymaster;
std::uint8_t g_blob_room[1024];
km::MutableBytes g_blob = g_blob_room;

int sign(const char* text, km::MutableBytes* signature) {
    trix::Ref operation;
    if (const int error = IKeyrix_begin(g_keymaster, km::kSign, g_blob, kUse, &operation))
        return error;
    const km::Bytes message(reinterpret_cast<const std::uint8_t*>(text), __builtin_strlen(text));
    return ICipherOperation_finish(operation.get(), message, kEmptyMap, signature);
}

void answer(M2MB_ATP_T* parser, std::uint32_t instance, const char* name, km::Bytes bytes) {
    char line[200];
    int length = module::print(line, sizeof line, "%s: ", name);
    for (const std::uint8_t byte : bytes) {
        length += module::print(line + length, sizeof line - length, "%02X", byte);
    }
    m2mb_atp_msgout(parser, instance, line);
}

void on_sign(M2MB_ATP_T* parser, std::uint32_t event, std::uint32_t, const void* data, void*) {
    if (event != M2MB_ATP_COMMAND) return;
    const std::uint32_t instance = *static_cast<const std::uint16_t*>(data);
    M2MB_ATP_PARAM_T* input = nullptr;
    std::uint8_t key_room[91], signature_room[64];
    km::MutableBytes key = key_room, signature = signature_room;
    const bool done = m2mb_atp_get_input_data(parser, instance, &input) == m2mb::kDone &&
                      input->type == M2MB_ATP_SET && input->count == 1 &&
                      IKeyrix_exportKey(g_keymaster, g_blob, km::kX509, &key) == km::kOk &&
                      sign(input->parameters[0], &signature) == km::kOk;
    if (done) {
        answer(parser, instance, "#KEY", key);
        answer(parser, instance, "#SIGN", signature);
    }
    m2mb_atp_release(parser, instance, done ? M2MB_ATP_OK : M2MB_ATP_ERROR, 0);
}

}  // namespace

void module_main() {
    g_keymaster = module::open_secure_service(km::kServiceId).release();
    M2MB_ATP_T* parser = nullptr;
    if (IKeyrix_generateKey(g_keymaster, kKey, &g_blob) == km::kOk &&
        m2mb_atp_init(&parser, nullptr, nullptr) == m2mb::kDone) {
        m2mb_atp_register(parser, "#SIGN", M2MB_ATP_WITHOUT_PIN | M2MB_ATP_WITHOUT_SIM, on_sign,
                          nullptr);
    }
}
