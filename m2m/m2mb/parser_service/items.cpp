// Items of secure storage, to and from the files that the modem's commands name.
#include <algorithm>
#include <string_view>

#include "m2m/m2mb/crypto/secret.h"
#include "m2m/m2mb/fs/file.h"
#include "m2m/m2mb/parser_service/commands.h"
#include "m2m/m2mb/secure_ms/owned.h"

namespace {

using crypto::Secret;
using m2mb::kDone;

// Named from the modem's side: `read_item` fills this file from storage, and the write commands
// take their bytes from `kWriteFile`.
constexpr char kReadFile[] = "./secr_data";
constexpr char kWriteFile[] = "./secw_data";

// The answer has one byte for the length: 255 is given as it is, 256 and more become 0.
std::uint8_t as_count(std::uint32_t length) { return length <= UINT8_MAX ? length : 0; }

bool save(std::span<const std::uint8_t> bytes) {
    constexpr std::size_t kPiece = 32768;
    m2mb::File file(kReadFile, M2MB_O_WRONLY | M2MB_O_CREAT | M2MB_O_TRUNC, 0660);
    // 70,000 bytes go out as 32,768, 32,768 and 4,464. With no bytes at all the loop is skipped
    // and an empty file remains.
    for (std::size_t done = 0; done < bytes.size(); done += kPiece) {
        if (!file.write(bytes.subspan(done, std::min(kPiece, bytes.size() - done)))) return false;
    }
    return file.close();
}

std::uint16_t flags_of(std::string_view letters) {
    constexpr std::pair<char, std::uint16_t> kLetters[] = {
        {'W', M2MB_SECURE_MS_WRITE},      {'A', M2MB_SECURE_MS_GUARDED},
        {'R', M2MB_SECURE_MS_WRITE_ONCE}, {'T', M2MB_SECURE_MS_UNREADABLE},
        {'C', M2MB_SECURE_MS_COMPARABLE}, {'N', M2MB_SECURE_MS_CREATE},
    };
    // Without the letter N the item is opened for writing even if W is not given; with N, W has to
    // be there as well. So "A" gives write and guarded, "NA" create and guarded. Letters not in
    // the table are ignored.
    std::uint16_t flags = letters.find('N') == letters.npos ? M2MB_SECURE_MS_WRITE : 0;
    for (const auto& [letter, flag] : kLetters) {
        if (letters.find(letter) != letters.npos) flags |= flag;
    }
    return flags;
}

// The plain bytes never leave the secure world.
bool write_deciphered(M2MB_SECURE_MS_T* item, std::span<const std::uint8_t> bytes) {
    const std::uint32_t size = bytes.size();
    const m2mb::CryptoBuffer owner = m2mb::make_crypto_buffer(size);
    // The bytes are put into the buffer still enciphered, deciphered in place and written to the
    // item from there. Each step runs only if the one before it succeeded.
    M2MB_SECURE_MS_BUFFER_T* buffer = owner.get();
    return buffer != nullptr && m2mb_secure_ms_crypto_put(buffer, 0, bytes.data(), size) == kDone &&
           m2mb_secure_ms_crypto_decrypt(at_parser::agreed_key(), buffer, 0, size, buffer, 0,
                                         nullptr) == kDone &&
           m2mb_secure_ms_crypto_write(buffer, 0, size, item) == kDone;
}

bool pcx_at_parser_secw_write(const char* path, std::int32_t file, std::uint16_t id,
                              std::uint32_t size, std::uint16_t flags, bool decrypt) {
    const Secret data(size);
    // The file is read before the item is opened, so a missing file leaves the item alone.
    if (!data || !m2mb::File(path, M2MB_O_RDONLY).read(data.bytes())) return false;
    // An item that arrived enciphered is also marked unreadable, whatever the letters say.
    m2mb::Item item = m2mb::open_item(file, id, flags | (decrypt ? M2MB_SECURE_MS_UNREADABLE : 0));
    if (item == nullptr) return false;
    const bool is_written =
        decrypt ? write_deciphered(item.get(), data.bytes())
                : m2mb_secure_ms_write(item.get(), data.bytes().data(), size) == kDone;
    // The item is committed only after a complete write.
    return is_written && m2mb::commit(std::move(item));
}

bool write(const pcx_at_parser_req& in, pcx_at_parser_resp& out, std::uint16_t flags,
           bool decrypt) {
    if (!pcx_at_parser_secw_write(kWriteFile, in.param, in.param2, in.size, flags, decrypt)) {
        return false;
    }
    out.data[0] = as_count(in.size);
    return true;
}

}  // namespace

namespace at_parser {

bool read_item(const pcx_at_parser_req& in, pcx_at_parser_resp& out) {
    const m2mb::Item item = m2mb::open_item(in.param, in.param2, M2MB_SECURE_MS_GUARDED);
    std::uint32_t length = 0;
    // Asks with no room first, just to learn the length.
    if (item == nullptr || m2mb_secure_ms_read(item.get(), nullptr, 0, &length) != kDone)
        return false;
    // The second read needs room for the padded length, but only the item's real length goes to
    // the file.
    const Secret data(m2mb_secure_ms_padded(length));
    const auto room = data.bytes();
    if (!data || m2mb_secure_ms_read(item.get(), room.data(), room.size(), &length) != kDone ||
        !save(room.first(length))) {
        return false;
    }
    out.data[0] = as_count(length);
    return true;
}

bool write_item(const pcx_at_parser_req& in, pcx_at_parser_resp& out) {
    const std::string_view letters = in.text;
    // The letter E is handled here and not in `flags_of`: without it the item is stored plain.
    const std::uint16_t plain = letters.find('E') == letters.npos ? M2MB_SECURE_MS_PLAIN : 0;
    return write(in, out, flags_of(letters) | plain, false);
}

bool write_deciphered_item(const pcx_at_parser_req& in, pcx_at_parser_resp& out) {
    // There is nothing to decipher with before a key has been agreed on. The write flag is added
    // even when the letters have N without W.
    return agreed_key() != nullptr &&
           write(in, out, flags_of(in.text) | M2MB_SECURE_MS_WRITE, true);
}

bool delete_item(const pcx_at_parser_req& in, pcx_at_parser_resp&) {
    m2mb::Item item =
        m2mb::open_item(in.param, in.param2, M2MB_SECURE_MS_WRITE | M2MB_SECURE_MS_GUARDED);
    // An item that doesn't exist counts as deleted, so the command can be repeated; any other
    // reason for not opening is a failure.
    if (item == nullptr) return m2mb_secure_ms_errno(nullptr) == M2MB_SECURE_MS_NOT_FOUND;
    return m2mb_secure_ms_delete(item.get()) == kDone && m2mb::commit(std::move(item));
}

}  // namespace at_parser
