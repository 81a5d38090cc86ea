#include <algorithm>
#include <charconv>
#include <cstring>
#include <optional>

#include "dataservices/netservice/ssl/store/inner.h"
#include "platform/bytes/bytes.h"
#include "platform/tls/tls.h"

using namespace ssl;

namespace {

constexpr std::uint32_t kCertificateAlignment = 8;
constexpr std::uint8_t kPadding = 0xFF;
constexpr std::uint32_t kLengthMask = 0xFFFF;
constexpr std::size_t kLongestIdentity = 65535;
constexpr std::size_t kLongestKey = 256;
constexpr unsigned kMostPskEntries = 65535;

int invalid() { return SSL_STORE_FAIL(kBadArgument, "Invalid input parameters!"); }

int store(const char* name, StoreType type, tls::Bytes content) {
    return SSL_cert_store(name, type, content.data(), content.size());
}

// ---- A certificate with its key

const char* text_of(tls::Conversion code) {
    constexpr const char* kTexts[] = {
        "Memory allocation",
        "Key parsing",
        "Wrong IV in key,",
        "Wrong key length",
        "Passphrase required,",
        "Unrecognized key format,",
        "Unsupported key format,",
        "Unsupported modulus length in key,",
        "Unsupported encryption type,",
        "Certificate and Key are not related,",
        "Unrecognized certificate format,",
        "Unsupported certificate format,",
        "Unsupported key version,",
    };
    const unsigned index = code - tls::kConversionNoMemory;
    return index < std::size(kTexts) ? kTexts[index] : "Internal";
}

int conversion_failed(tls::Conversion code) {
    if (code == tls::kKeyIsPublic) {
        return SSL_STORE_FAIL(code, "Converting client certificate failed - provide PRIVATE key\n");
    }
    if (code == tls::kKeyUnsupported) MSG(kMsgError, "wrong key type!\n");
    return SSL_STORE_FAIL(code, "Converting client certificate failed - %s\n", text_of(code));
}

int store_certificate(const ssl_certificate_input& input, const char* name) {
    const std::uint32_t chain_length = input.certificate_length & kLengthMask;
    const std::uint32_t key_length = input.key_length & kLengthMask;
    if (input.certificate == nullptr || chain_length == 0 || input.key == nullptr ||
        key_length == 0) {
        return invalid();
    }
    const Secret chain(bytes_at(input.certificate, chain_length));
    const Secret key(bytes_at(input.key, key_length));
    if (!chain || !key) {
        return SSL_STORE_FAIL(kNoMemory, "Allocating memory for certificate/key buffer failed!");
    }
    tls::Buffer converted;
    if (const auto code =
            tls::convert_certificate(chain.bytes(), key.bytes(), input.pass_phrase, converted)) {
        return conversion_failed(code);
    }
    while (converted.size() % kCertificateAlignment != 0) converted.push_back(kPadding);
    return store(name, kCertificate, converted);
}

// ---- A CA list

int store_ca_list(const ssl_ca_list_input& input, const char* name) {
    if (input.count == 0 || input.count > kMostCaInputs) return invalid();
    const std::span entries(input.entries, input.count);
    const auto is_given = [](const ssl_ca_input* entry) {
        return entry != nullptr && entry->data != nullptr && entry->length != 0;
    };
    if (!std::ranges::all_of(entries, is_given)) return invalid();

    tls::Buffer list;
    for (const ssl_ca_input* entry : entries) {
        const auto certificates = tls::read_certificates(bytes_at(entry->data, entry->length));
        if (certificates.empty()) {
            return SSL_STORE_FAIL(kFailed, "Converting to certificate authority list failed!\n");
        }
        for (const auto& one : certificates)
            list.insert(list.end(), one.der.begin(), one.der.end());
    }
    return store(name, kCaList, list);
}

// ---- A PSK table

// Takes the identity and its colon off the text.
std::optional<std::string_view> take_identity(std::string_view& text) {
    const bool is_quoted = text.starts_with('|');
    if (is_quoted) text.remove_prefix(1);
    const std::size_t length = text.find(is_quoted ? '|' : ':');
    if (length == 0 || length > kLongestIdentity) return std::nullopt;
    const std::string_view identity = text.substr(0, length);
    text.remove_prefix(is_quoted ? length + 1 : length);
    if (!text.starts_with(':')) return std::nullopt;
    text.remove_prefix(1);
    return identity;
}

// Takes the rest of the line off the text, and the line ends behind it.
std::string_view take_line(std::string_view& text) {
    const std::string_view line = text.substr(0, text.find_first_of("\r\n"));
    text.remove_prefix(std::min(text.find_first_not_of("\r\n", line.size()), text.size()));
    return line;
}

bool write_key(std::string_view digits, ByteWriter& out) {
    if (digits.empty() || digits.size() % 2 != 0 || digits.size() / 2 > kLongestKey) return false;
    out.be16(digits.size() / 2);
    for (; !digits.empty(); digits.remove_prefix(2)) {
        std::uint8_t byte = 0;
        const char* end = digits.data() + 2;
        if (std::from_chars(digits.data(), end, byte, 16).ptr != end) return false;
        out.u8(byte);
    }
    return true;
}

int store_psk_table(const ssl_bytes_input& input, const char* name) {
    constexpr std::uint32_t kHeaderBytes = 4;
    if (input.data == nullptr) return invalid();
    // The shortest line, "i:00", grows most: by half.
    const Secret table(kHeaderBytes + input.length + input.length / 2);
    if (!table) return kNoMemory;
    ByteWriter out(table.bytes());
    out.fill(0, kHeaderBytes);

    std::string_view text(static_cast<const char*>(input.data), input.length);
    unsigned count = 0;
    do {
        const auto identity = take_identity(text);
        if (!identity || ++count > kMostPskEntries) return kFailed;
        out.be16(identity->size());
        out.text(*identity);
        if (!write_key(take_line(text), out) || !out.ok()) return kFailed;
    } while (!text.empty());

    ByteWriter header(table.bytes());
    header.u8(tls::kPskTableMark);
    header.u8(0);
    header.be16(count);
    return store(name, kPskTable, out.written()) == kOk ? kOk : kFailed;
}

int store_identity(const ssl_bytes_input& input, const char* name) {
    if (input.data == nullptr || input.length == 0) return invalid();
    return store(name, kDeviceIdentity, bytes_at(input.data, input.length));
}

template <typename Input>
int with_input(int (*convert)(const Input&, const char*), const void* input, const char* name) {
    return input != nullptr ? convert(*static_cast<const Input*>(input), name) : invalid();
}

}  // namespace

int SSL_cert_convert_and_store(const ssl_store_request* request, const char* name) {
    if (request == nullptr || name == nullptr || !is_plain_name(name)) return invalid();
    switch (request->type) {
        case kCertificate:
            return with_input(store_certificate, request->input, name);
        case kCaList:
            return with_input(store_ca_list, request->input, name);
        case kPskTable:
            return with_input(store_psk_table, request->input, name);
        case kDeviceIdentity:
            return with_input(store_identity, request->input, name);
        default:
            return SSL_STORE_FAIL(kNotSupported, "Certificate type %d not supported\n",
                                  request->type);
    }
}
