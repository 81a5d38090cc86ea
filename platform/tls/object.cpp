#include <algorithm>

#include "platform/bytes/bytes.h"
#include "platform/tls/library.h"

namespace tls {
namespace {

// The library lacks 0xCC13 to 0xCC15: a list may name them, but they are never offered.
constexpr std::uint16_t kSuites[] = {
    0x00A9, 0x00AF, 0x008D, 0x00A8, 0x00AE, 0x008C, 0xC0A8, 0xC02C, 0xC024, 0xC02B, 0xC023,
    0xC00A, 0xC009, 0xC02E, 0xC026, 0xC02D, 0xC025, 0xC005, 0xC004, 0xC030, 0xC028, 0xC02F,
    0xC027, 0xC014, 0xC013, 0xC032, 0xC02A, 0xC031, 0xC029, 0xC00F, 0xC00E, 0x009F, 0xC09F,
    0xC0A3, 0x006B, 0x0039, 0x009E, 0xC09E, 0xC0A2, 0x0067, 0x0033, 0x009D, 0xC09D, 0xC0A1,
    0x003D, 0x0035, 0x009C, 0xC09C, 0xC0A0, 0x003C, 0x002F, 0xCC14, 0xCC13, 0xCC15, 0xC0AE,
};
static_assert(std::size(kSuites) == 55);

constexpr std::size_t kLongestPsk = 256;

// Empty when the table is not whole.
std::vector<Psk> read_psk_table(Bytes table) {
    ByteReader in(table);
    if (in.u8() != kPskTableMark) return {};
    in.skip(1);
    std::vector<Psk> entries;
    for (unsigned count = in.be16(); count != 0; --count) {
        const Bytes identity = in.bytes(in.be16());
        const Bytes key = in.bytes(in.be16());
        if (identity.empty() || key.empty() || key.size() > kLongestPsk) return {};
        entries.push_back({identity, key});
    }
    return entries;
}

}  // namespace

std::span<const std::uint16_t> known_suites() { return kSuites; }

bool is_known_suite(std::uint16_t id) { return std::ranges::count(kSuites, id) != 0; }

const Psk* Object::Credentials::find_psk(Bytes identity) const {
    const auto found = std::ranges::find_if(
        psks, [&](const Psk& psk) { return std::ranges::equal(psk.identity, identity); });
    return found != psks.end() ? &*found : nullptr;
}

Object::Object(Role role) : role_(role), credentials_(std::make_unique<Credentials>()) {}

Object::~Object() = default;

bool Object::add_certificate(Bytes converted, std::size_t place) {
    ByteReader in(converted);
    const std::uint32_t chain_length = in.be32();
    const std::uint32_t key_length = in.be32();
    const Bytes chain = in.bytes(chain_length);
    const Bytes key = in.bytes(key_length);
    if (connections_ != 0 || chain.empty() || key.empty()) return false;

    std::list<Credentials::Own> added(1);
    Credentials::Own& one = added.front();
    if (parse_list(chain, one.chain) != 0 ||
        mbedtls_pk_parse_key(&one.key, key.data(), key.size(), nullptr, 0) != 0) {
        return false;
    }
    auto& own = credentials_->own;
    const auto earlier = std::next(own.begin(), std::min(place, own.size()));
    own.splice(earlier, added);
    if (earlier != own.end()) own.erase(earlier);
    return true;
}

bool Object::take_ca_list(Bytes list) {
    if (connections_ != 0) return false;
    Chain& authorities = credentials_->authorities.emplace();
    parse_list(list, authorities);
    if (authorities.raw.p == nullptr) drop_ca_list();
    return credentials_->authorities.has_value();
}

bool Object::take_psk_table(Bytes table) {
    if (connections_ != 0) return false;
    credentials_->psks = read_psk_table(table);
    return !credentials_->psks.empty();
}

void Object::drop_ca_list() {
    if (connections_ == 0) credentials_->authorities.reset();
}

void Object::drop_psk_table() {
    if (connections_ == 0) credentials_->psks.clear();
}

const Session* Object::find_session(Bytes id) const {
    return session_ && std::ranges::equal(session_->id, id) ? &*session_ : nullptr;
}

bool Object::add_session(const Session& session) {
    if (session_) return false;
    session_ = session;
    return true;
}

}  // namespace tls
