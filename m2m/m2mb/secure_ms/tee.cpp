/*
 * Builds a tagged command for the crypto application, sends it and turns what comes back into one
 * error. A caller lists its items, with key() for a context that may be null; command_of lays out
 * those marked as sent, and tee_send judges the transport, the result and the status in turn. The
 * buffers for command and response last for one call.
 */
#include "m2m/m2mb/secure_ms/tee.h"

#include "m2m/m2mb/crypto/channel.h"
#include "m2m/m2mb/trace/trace.h"
#include "platform/bytes/bytes.h"

TRACE_SOURCE("m2mb_secure_ms", TC_GENERIC);

namespace secure_ms {
namespace {

constexpr std::uint32_t kItemHeader = 4;

// Fills an item to a multiple of four bytes: size 5 gets 3 more, size 8 none. The size field does
// not count them.
std::uint32_t padding_of(const TaggedItem& item) { return (4 - item.size % 4) % 4; }

crypto::Secret command_of(std::initializer_list<TaggedItem> items) {
    std::uint32_t size = sizeof icrypto::kTagged;
    for (const TaggedItem& item : items) {
        if (item.is_sent) size += kItemHeader + item.size + padding_of(item);
    }
    crypto::Secret command(size);
    ByteWriter out(command.bytes());
    out.le32(icrypto::kTagged);
    for (const TaggedItem& item : items) {
        if (!item.is_sent) continue;
        out.le16(static_cast<std::uint16_t>(item.tag));
        out.le16(item.size);
        // A number goes out from its own memory; its first `size` bytes are the low ones on a
        // little-endian processor.
        out.bytes(item.data != nullptr ? item.data : &item.number, item.size);
        out.fill(0, padding_of(item));
    }
    return command;
}

}  // namespace

TaggedItem key(Tag tag, const M2MB_CRYPTO_CTX_T* context) {
    std::uint32_t serialised = 0;
    if (context != nullptr) m2mb_crypto_ctx_serialize(context, &serialised);
    return TaggedItem(tag, serialised).only_if(context != nullptr);
}

Error tee_send(const char* name, std::initializer_list<TaggedItem> items,
               std::span<std::uint8_t> answer, Error declined) {
    const crypto::Secret command = command_of(items);
    const crypto::Secret response(icrypto::kResponseHeader + answer.size());
    if (!command || !response) return M2MB_SECURE_MS_NO_SPACE;
    const int failed =
        send_cmd_to_tz(command.data(), command.size(), response.data(), response.size());

    ByteReader in(response.bytes());
    in.le32();
    const int result = in.le32();
    const int status = in.le32();
    if (failed == 0 && result == icrypto::kCarriedOut && status == m2mb::kDone) {
        in.copy(answer.data(), answer.size());
        return kNoError;
    }
    TRACE(ERROR, "Function: %s  [ FAIL ] Error m2mb [ %d ] tee_err %d \n", name, status,
          failed != 0 ? failed : result);
    // The command arrived and was carried out, and only the status refuses: here the caller's own
    // error applies.
    if (failed == 0 && result == icrypto::kCarriedOut) return declined;
    return result == icrypto::kNoMemory ? M2MB_SECURE_MS_NO_SPACE : M2MB_SECURE_MS_CRYPTO_FAILURE;
}

}  // namespace secure_ms
