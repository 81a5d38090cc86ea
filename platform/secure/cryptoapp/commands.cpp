/*
 * Decodes a command, runs it and writes the answer behind a fixed header. carry_out reads the id,
 * run finds the handler in a table, and the handler reads its arguments from one stream and writes
 * results to the other. Most handlers are templates that look up a context by id and kind and call
 * one of its methods. An init command creates the context whose id the later ones name, until the
 * matching free command. Failures leave a line in a log that is shared by all commands and emptied
 * by fetching it.
 */
#include "platform/secure/cryptoapp/commands.h"

#include <algorithm>
#include <cstdio>

#include "platform/secure/cryptoapp/contexts.h"
#include "platform/secure/tabase/tabase.h"

namespace cryptoapp {
namespace {

using namespace icrypto;

// The length leaves out the terminating zero and stays below kLogSize, so there is room for at
// least that zero.
constinit struct {
    char text[kLogSize];
    std::size_t length;
} g_log{};

// ---- What is the same for each kind of context

template <typename Kind>
Outcome init(ByteReader& in, ByteWriter& out) {
    // The variant of DES and the field of ECC decide nothing: the key and the curve do.
    if (std::is_same_v<Kind, Des> || std::is_same_v<Kind, Ecc>) in.le32();
    // Room for the id is checked before a context is made; otherwise one could exist whose id the
    // caller never learns.
    if (!in.ok() || out.left() < sizeof(std::uint32_t)) return Outcome::kMalformed;
    std::uint32_t id;
    Context* context = new_context(&id);
    if (context == nullptr) return Outcome::kNoMemory;
    [[maybe_unused]] Kind& made = context->emplace<Kind>();
    Outcome outcome = Outcome::kDone;
    if constexpr (std::is_same_v<Kind, Rsa>) outcome = made.init(in);
    // The id is still written below, but carry_out clears the payload of a failed command.
    if (outcome != Outcome::kDone) free_context(id);
    out.le32(id);
    return outcome;
}

template <typename Kind>
Outcome end(ByteReader& in, ByteWriter&) {
    const std::uint32_t id = in.le32();
    // The lookup is by kind as well, so the command that frees one kind cannot free a context of
    // another.
    if (find<Kind>(id) == nullptr) return Outcome::kUnknownContext;
    free_context(id);
    return Outcome::kDone;
}

template <typename Kind, auto kCommand>
Outcome with(ByteReader& in, ByteWriter& out) {
    // Binds a method at compile time, which gives it the plain signature that a table row needs.
    // The id is consumed here, so the method starts at its own first argument.
    Kind* context = find<Kind>(in.le32());
    return context != nullptr ? (context->*kCommand)(in, out) : Outcome::kUnknownContext;
}

template <typename Kind>
Outcome import_blob(ByteReader& in, ByteWriter&) {
    Kind* context = find<Kind>(in.le32());
    // Read before the context is checked, so a command that is cut short counts as malformed even
    // if its context is unknown too.
    const Bytes blob = in.bytes(in.le32());
    if (context == nullptr) return Outcome::kUnknownContext;
    return done_if(context->take_blob(blob));
}

// ---- Commands of no kind

Outcome get_algorithm(ByteReader& in, ByteWriter& out) {
    const Context* context = find_context(in.le32());
    if (context == nullptr) return Outcome::kUnknownContext;
    // Asks whichever kind the context holds, so this works without naming one.
    out.le32(std::visit([](const auto& kind) { return kind.algorithm(); }, *context));
    return Outcome::kDone;
}

Outcome random_data(ByteReader& in, ByteWriter& out) {
    const std::uint32_t length = in.le32();
    out.le32(length);
    const Room data = reserve(out, length);
    // The length comes from the caller. If the answer has no room for it, nothing is drawn and run
    // reports the command as malformed.
    return done_if(out.ok() && draw(nullptr, data.data(), length) == 0);
}

Outcome fetch_log(ByteReader&, ByteWriter& out) {
    out.bytes(g_log.text, g_log.length);
    // Padding to kLogSize keeps the length that follows at a fixed place.
    out.fill(0, kLogSize - g_log.length);
    out.le32(g_log.length);
    // The log is emptied only if it fitted into the answer, so a response that is too short loses
    // nothing.
    if (out.ok()) g_log.length = 0;
    return Outcome::kDone;
}

struct Row {
    Command id;
    Outcome (*run)(ByteReader& in, ByteWriter& out);
};
// An id may appear once, since the search stops at the first match. The three DES key imports
// share a method because the length sent with the key tells them apart.
constexpr Row kCommands[] = {
    {kMdInit, init<Digest>},
    {kMdUpdate, with<Digest, &Digest::update>},
    {kMdFinal, with<Digest, &Digest::finish>},
    {kMdOneShot, Digest::one_shot},
    {kMdSetup, with<Digest, &Digest::setup>},
    {kMdFree, end<Digest>},
    {kHmacInit, init<Hmac>},
    {kHmacSetup, with<Hmac, &Hmac::setup>},
    {kHmacUpdate, with<Hmac, &Hmac::update>},
    {kHmacFinal, with<Hmac, &Hmac::finish>},
    {kHmacOneShot, Hmac::one_shot},
    {kHmacFree, end<Hmac>},
    {kCmacInit, init<Cmac>},
    {kCmacSetup, with<Cmac, &Cmac::setup>},
    {kCmacUpdate, with<Cmac, &Cmac::update>},
    {kCmacFinal, with<Cmac, &Cmac::finish>},
    {kCmacOneShot, Cmac::one_shot},
    {kCmacReset, with<Cmac, &Cmac::reset>},
    {kCmacFree, end<Cmac>},
    {kRsaInit, init<Rsa>},
    {kRsaGenerate, with<Rsa, &Rsa::generate>},
    {kRsaEncrypt, with<Rsa, &Rsa::encrypt>},
    {kRsaDecrypt, with<Rsa, &Rsa::decrypt>},
    {kRsaSign, with<Rsa, &Rsa::sign>},
    {kRsaVerify, with<Rsa, &Rsa::verify>},
    {kRsaImportKey, with<Rsa, &Rsa::import_key>},
    {kRsaImportPublic, with<Rsa, &Rsa::import_public>},
    {kRsaExportPublic, with<Rsa, &Rsa::export_public>},
    {kRsaExportBlob, with<Rsa, &Rsa::export_blob>},
    {kRsaImportBlob, import_blob<Rsa>},
    {kRsaFree, end<Rsa>},
    {kEccInit, init<Ecc>},
    {kEccDomain, with<Ecc, &Ecc::domain>},
    {kEccGenerate, with<Ecc, &Ecc::generate>},
    {kEcdh, with<Ecc, &Ecc::agree>},
    {kEcdsaSign, with<Ecc, &Ecc::sign>},
    {kEcdsaVerify, with<Ecc, &Ecc::verify>},
    {kEccImportPublic, with<Ecc, &Ecc::import_public>},
    {kEccImportPrivate, with<Ecc, &Ecc::import_private>},
    {kEccExportPublic, with<Ecc, &Ecc::export_public>},
    {kEccImportBlob, import_blob<Ecc>},
    {kEccExportBlob, with<Ecc, &Ecc::export_blob>},
    {kEccFree, end<Ecc>},
    {kAesInit, init<Aes>},
    {kAesGenerate, with<Aes, &Cipher::generate>},
    {kAesCbc, with<Aes, &Cipher::cbc>},
    {kAesEcb, with<Aes, &Cipher::ecb>},
    {kAesImportKey, with<Aes, &Cipher::import_key>},
    {kAesImportBlob, import_blob<Aes>},
    {kAesExportBlob, with<Aes, &Cipher::export_blob>},
    {kAesFree, end<Aes>},
    {kDesInit, init<Des>},
    {kDesGenerate, with<Des, &Cipher::generate>},
    {kDesCbc, with<Des, &Cipher::cbc>},
    {kDesEcb, with<Des, &Cipher::ecb>},
    {kDesImportTwoKeys, with<Des, &Cipher::import_key>},
    {kDesImportThreeKeys, with<Des, &Cipher::import_key>},
    {kDesImportKey, with<Des, &Cipher::import_key>},
    {kDesImportBlob, import_blob<Des>},
    {kDesExportBlob, with<Des, &Cipher::export_blob>},
    {kDesFree, end<Des>},
    {kRandom, random_data},
    {kGetAlgorithm, get_algorithm},
    {kEccDomainByGroup, with<Ecc, &Ecc::domain_by_group>},
    {kFetchLog, fetch_log},
    {kTagged, tagged},
};

Outcome run(std::uint32_t id, ByteReader& in, ByteWriter& out) {
    const Row* row = std::ranges::find(kCommands, id, &Row::id);
    if (row == std::end(kCommands)) return Outcome::kMalformed;
    const Outcome outcome = row->run(in, out);
    // Handlers need not check every read and write: a stream that ran out overrides whatever
    // outcome they gave.
    return in.ok() && out.ok() ? outcome : Outcome::kMalformed;
}

struct Answer {
    Result result;
    const char* text;
};
// The order must follow the values of Outcome, which index this array. A command that ran but
// failed still counts as carried out; the flag in the header tells it from success. The first text
// is null because success is not logged.
constexpr Answer kAnswers[] = {  // by `Outcome`
    {kCarriedOut, nullptr},
    {kCarriedOut, "failed"},
    {kMalformed, "is malformed"},
    {kUnknownContext, "names an unknown context"},
    {kNoMemory, "finds no memory"}};

// A line that does not fit is dropped.
void log_failure(std::uint32_t id, const char* text) {
    const std::size_t left = sizeof g_log.text - g_log.length;
    const std::size_t length =
        std::snprintf(g_log.text + g_log.length, left, "command %u %s\n", unsigned(id), text);
    // snprintf returns the length it wanted, without the zero. "command 5 failed" and its line
    // break are 17 characters: with 18 left they stay, with 17 the length does not move and the
    // next line overwrites the cut one.
    if (length < left) g_log.length += length;
}

}  // namespace

// The response must be at least kResponseHeader long. The header is written last, when the outcome
// is known.
void carry_out(Bytes command, Room response) {
    const Room payload = response.subspan(kResponseHeader);
    ByteReader in(command);
    ByteWriter out(payload);
    const std::uint32_t id = in.le32();
    const Outcome outcome = run(id, in, out);
    const bool is_done = outcome == Outcome::kDone;
    // After success this clears what the handler did not fill; after a failure it clears
    // everything, so no partial result goes out.
    std::ranges::fill(payload.subspan(is_done ? out.size() : 0), 0);

    const Answer& answer = kAnswers[static_cast<int>(outcome)];
    if (!is_done) log_failure(id, answer.text);
    ByteWriter header(response);
    header.le32(id);
    header.le32(answer.result);
    header.le32(is_done);
}

// Has the shape Mbed TLS expects of a random source, hence the unused first argument. Fewer bytes
// than asked for count as failure.
int draw(void*, unsigned char* out, std::size_t length) {
    return vault_prng_getdata(out, length) == length ? 0 : MBEDTLS_ERR_RSA_RNG_FAILED;
}

}  // namespace cryptoapp
