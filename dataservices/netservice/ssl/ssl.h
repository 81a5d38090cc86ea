// The words of the TLS layer: handles, results and the records that its callers fill. Firmware
// clients and customers' modules find the calls in requests/dxi_ssl.h.
//
// The way through these folders: `requests` checks what a module asks; `layer` keeps objects and
// connections, drives handshakes and sits between a socket and the kit (platform/tls); `verify`
// judges the server's certificate; `store` keeps credentials and sessions in enciphered files.
#pragma once

#include <cstdint>

// Random, and never 0.
using ssl_obj_hndl = std::uint32_t;
using ssl_con_hndl = std::uint32_t;

namespace ssl {

enum Role : std::uint32_t { kServer = 1, kClient = 2 };
enum Protocol : std::uint8_t { kTls = 1, kDtls = 2 };
enum Version : std::uint8_t {
    kTls10 = 0x31,
    kTls11 = 0x32,
    kTls12 = 0x33,
    kDtls10 = 0xEF,
    kDtls12 = 0xED,
};
enum StoreType : std::uint8_t { kCertificate = 1, kCaList = 2, kPskTable = 3, kDeviceIdentity = 4 };

// The value is a 32-bit word unless the line says otherwise.
enum Option : std::uint8_t {
    kSessionName = 0,       // a text of at most 255 characters
    kSessionLifetime = 1,   // 0 to 86400 s; with 0 a session is neither resumed nor kept
    kHandshakeTimeout = 2,  // 1 to 60 s
    kNoCloseNotify = 3,     // 0 or 1
};

enum Result : int {
    kOk = 0,
    kFailed = -1,
    kBadArgument = -2,  // or an unknown handle
    kNoMemory = -3,
    kUnavailable = -4,  // a file that cannot be read; an object that has connections
    kNotSupported = -8,
    kTimedOut = -9,
    kCertificateError = -20001,
    kInternalFailure = -20002,
    kHandshakeNotComplete = -20003,
    kWarningReceived = -20004,
    kClosing = -20005,  // a fatal alert went either way, or a close_notify came
    kInProgress = -20006,
    kAccepted = -20007,  // the success of a handshake
    kBadValidity = -20008,
    kBadName = -20009,
    kNotTrusted = -20010,  // or no certificate, or name and validity have both failed
    kOutOfBuffers = -20011,
    kSocketClosed = -20012,  // or a record was sent short
};

// Checks a certificate's time, but as long as nobody has set the clock, it may be too young, and
// must not have expired before this firmware was built.
inline constexpr std::uint8_t kTimeMayBeUnset = 0x81;

inline constexpr unsigned kMostObjects = 16;
inline constexpr unsigned kMostConnections = 16;
// Of each. Modules together get the others, and the last of these only who has none yet.
inline constexpr unsigned kKeptForFirmware = 4;
inline constexpr unsigned kMostOfModule = 6;  // one that closes none leaves as many
inline constexpr unsigned kLongestName = 63;  // of a credential
inline constexpr unsigned kMostCaInputs = 10;

// Flags of the stack's buffers. Without `kPacketBuffer` it is a block of the heap.
inline constexpr std::uint32_t kPacketBuffer = 1;
inline constexpr std::uint32_t kSharedBuffer = 2;  // of a packet: not supported

}  // namespace ssl

// What a client checks, beside the chain's trust when its object holds a CA list.
struct ssl_verify_policy {
    std::uint8_t checks_name;  // not 0
    std::uint8_t checks_time;  // 1, or `kTimeMayBeUnset`
    std::uint8_t sends_alert;  // 1
    char match_name[64];
};
static_assert(sizeof(ssl_verify_policy) == 67);

// All zeros keeps every default.
struct ssl_config {
    std::uint16_t version;     // `ssl::Version`
    std::uint16_t ciphers[8];  // IANA numbers; 0: unused
    ssl_verify_policy verify;
    std::uint16_t max_fragment;
    std::uint16_t no_fragment_negotiation;  // counts only with `max_fragment`
    std::uint16_t server_name_length;
    const char* server_name;
};
static_assert(sizeof(ssl_config) == 96);

// ---- What is converted and stored. Certificates and keys are PEM or DER.

struct ssl_certificate_input {
    const void* certificate;  // with its chain behind it
    std::uint32_t certificate_length;
    const void* key;
    std::uint32_t key_length;  // of both lengths the low 16 bits count
    const char* pass_phrase;   // may be null
};

struct ssl_ca_input {
    const void* data;
    std::uint32_t length;
};
struct ssl_ca_list_input {
    std::uint32_t count;
    const ssl_ca_input* entries[ssl::kMostCaInputs];
};

// A device-identity certificate, or a PSK table as lines of "identity:hexadecimal key".
struct ssl_bytes_input {
    std::uint32_t length;
    const void* data;
};

struct ssl_store_request {
    std::uint8_t type;  // `ssl::StoreType`
    const void* input;  // that type's record
};
static_assert(sizeof(ssl_store_request) == 8);

struct ssl_name_list {
    char names[10][ssl::kLongestName + 1];
};
static_assert(sizeof(ssl_name_list) == 640);

// Whom a device-identity certificate names. Several names follow each other, each with its zero.
struct ssl_identifier {
    enum Kind : std::uint8_t { kCommonName = 1, kDnsNames = 2, kUris = 4 };

    std::uint8_t kind;
    char value[64];  // cut to fit, and then without a zero at its end
};
static_assert(sizeof(ssl_identifier) == 65);

// ---- Buffers of the IP stack: a block of its heap, or with `ssl::kPacketBuffer` a packet with
// room for headers, for a send with `sock::kPacketChain`. A module holds at most four of each kind,
// of up to 4096 bytes, and reaches their content only by the last call.

void* ssl_buf_alloc(std::uint32_t length, std::uint32_t flags);  // null on failure
void ssl_buf_free(void* buffer, std::uint32_t flags);
// The bytes that it took, or -1. The firmware itself sees to it that they fit into a block.
int ssl_buf_copy_in(void* buffer, std::uint32_t offset, const void* data, std::uint32_t length,
                    std::uint32_t flags);
