#include <algorithm>

#include "platform/tls/engine.h"

namespace tls {
namespace {

// The cheapest first: a server takes the first that both know.
constexpr mbedtls_ecp_group_id kCurves[] = {
    MBEDTLS_ECP_DP_SECP256R1, MBEDTLS_ECP_DP_SECP384R1, MBEDTLS_ECP_DP_CURVE25519,
    MBEDTLS_ECP_DP_SECP521R1, MBEDTLS_ECP_DP_BP256R1,   MBEDTLS_ECP_DP_BP384R1,
    MBEDTLS_ECP_DP_BP512R1,   MBEDTLS_ECP_DP_NONE,
};

struct Version {
    std::uint16_t on_wire;
    Transport transport;
    int minor;
};
constexpr Version kVersions[] = {
    {kTls10, Transport::kStream, MBEDTLS_SSL_MINOR_VERSION_1},
    {kTls11, Transport::kStream, MBEDTLS_SSL_MINOR_VERSION_2},
    {kTls12, Transport::kStream, MBEDTLS_SSL_MINOR_VERSION_3},
    {kDtls10, Transport::kDatagrams, MBEDTLS_SSL_MINOR_VERSION_2},
    {kDtls12, Transport::kDatagrams, MBEDTLS_SSL_MINOR_VERSION_3},
};

const Version* find_version(std::uint16_t on_wire, Transport transport) {
    const Version* found = std::ranges::find(kVersions, on_wire, &Version::on_wire);
    return found != std::end(kVersions) && found->transport == transport ? found : nullptr;
}

Engine& engine_of(void* user) { return *static_cast<Engine*>(user); }

}  // namespace

std::unique_ptr<Connection> Connection::create(Object& object, Transport transport, Random random) {
    std::unique_ptr<Engine> engine(new (std::nothrow) Engine(object, transport, random));
    return engine != nullptr && engine->set_up() ? std::move(engine) : nullptr;
}

Engine::Engine(Object& object, Transport transport, Random random)
    : object_(object), transport_(transport), random_(random), input_(transport) {
    ++object_.connections_;
}

bool Engine::set_up() {
    const int role = is_client() ? MBEDTLS_SSL_IS_CLIENT : MBEDTLS_SSL_IS_SERVER;
    const int transport =
        is_stream() ? MBEDTLS_SSL_TRANSPORT_STREAM : MBEDTLS_SSL_TRANSPORT_DATAGRAM;
    if (mbedtls_ssl_config_defaults(&config_, role, transport, MBEDTLS_SSL_PRESET_DEFAULT) != 0) {
        return false;
    }
    mbedtls_ssl_conf_curves(&config_, kCurves);
    mbedtls_ssl_conf_session_tickets(&config_, MBEDTLS_SSL_SESSION_TICKETS_DISABLED);
    // A server has its one peer before the handshake begins. A user who wants its address proved
    // has exchanged a cookie by then, and has checked it.
    const auto any_cookie = [](void*, const std::uint8_t*, std::size_t, const std::uint8_t*,
                               std::size_t) { return 0; };
    mbedtls_ssl_conf_dtls_cookies(&config_, nullptr, any_cookie, nullptr);
    mbedtls_ssl_conf_rng(
        &config_,
        [](void* user, std::uint8_t* out, std::size_t size) {
            return engine_of(user).draw({out, size});
        },
        this);
    if (mbedtls_ssl_setup(&ssl_, &config_) != 0) return false;

    mbedtls_ssl_set_bio(
        &ssl_, this,
        [](void* user, const std::uint8_t* bytes, std::size_t size) {
            return engine_of(user).send({bytes, size});
        },
        [](void* user, std::uint8_t* out, std::size_t size) {
            return engine_of(user).receive({out, size});
        },
        nullptr);
    // The library's timer never runs out: the time for `retransmit` is the user's to keep.
    mbedtls_ssl_set_timer_cb(
        &ssl_, nullptr, [](void*, std::uint32_t, std::uint32_t) {}, [](void*) { return 0; });
    return true;
}

bool Engine::set_version(std::uint16_t on_wire) {
    const Version* only = find_version(on_wire, transport_);
    if (has_started_ || only == nullptr) return false;
    only_version_ = on_wire;
    mbedtls_ssl_conf_min_version(&config_, MBEDTLS_SSL_MAJOR_VERSION_3, only->minor);
    mbedtls_ssl_conf_max_version(&config_, MBEDTLS_SSL_MAJOR_VERSION_3, only->minor);
    return true;
}

bool Engine::add_suite(std::uint16_t id) {
    if (has_started_ || !is_known_suite(id) || own_suites_.size() == kMostOwnSuites) return false;
    own_suites_.push_back(id);
    return true;
}

bool Engine::set_server_name(const char* name) {
    return !has_started_ && is_client() && mbedtls_ssl_set_hostname(&ssl_, name) == 0;
}

bool Engine::negotiate_fragment(std::uint32_t length) {
    for (unsigned code = MBEDTLS_SSL_MAX_FRAG_LEN_512; code <= MBEDTLS_SSL_MAX_FRAG_LEN_4096;
         ++code) {
        if (has_started_ || length != fragment_of_code(code)) continue;
        wanted_fragment_ = length;
        return !is_client() || mbedtls_ssl_conf_max_frag_len(&config_, code) == 0;
    }
    return false;
}

bool Engine::allows_suite(std::uint16_t id) const {
    return own_suites_.empty() ? is_known_suite(id) : std::ranges::count(own_suites_, id) != 0;
}

bool Engine::resume(const Session& session) {
    const bool has_version = find_version(session.version, transport_) != nullptr &&
                             (only_version_ == 0 || only_version_ == session.version);
    if (has_started_ || !has_version || std::ranges::count(suites_to_offer(), session.suite) == 0) {
        return false;
    }
    to_resume_ = session;
    return true;
}

// With a PSK table nobody checks a certificate, so no suite that rests on one may be offered.
std::vector<int> Engine::suites_to_offer() const {
    std::vector<int> suites;
    for (const std::uint16_t id : own_suites_.empty() ? known_suites() : own_suites_) {
        const mbedtls_ssl_ciphersuite_t* suite = mbedtls_ssl_ciphersuite_from_id(id);
        if (suite == nullptr) continue;
        const bool uses_psk = mbedtls_ssl_ciphersuite_uses_psk(suite) != 0;
        if (uses_psk != credentials().psks.empty()) suites.push_back(id);
    }
    return suites;
}

int Engine::start() {
    has_started_ = true;
    offered_suites_ = suites_to_offer();
    offered_suites_.push_back(0);
    mbedtls_ssl_conf_ciphersuites(&config_, offered_suites_.data());
    if (const int error = use_certificates()) return error;
    if (const int error = use_psk_table()) return error;
    return use_session();
}

// The library only notes what it finds about the peer's chain; the user decides.
int Engine::use_certificates() {
    auto& authorities = credentials().authorities;
    const bool looks_at_peer = is_client() ? authorities.has_value() : peer_check_ != nullptr;
    mbedtls_ssl_conf_authmode(
        &config_, looks_at_peer ? MBEDTLS_SSL_VERIFY_OPTIONAL : MBEDTLS_SSL_VERIFY_NONE);
    if (authorities) mbedtls_ssl_conf_ca_chain(&config_, &*authorities, nullptr);
    mbedtls_ssl_conf_verify(
        &config_,
        [](void* user, mbedtls_x509_crt* certificate, int, std::uint32_t*) {
            engine_of(user).way_.push_back(certificate);
            return 0;
        },
        this);
    for (auto& own : credentials().own) {
        if (const int error = mbedtls_ssl_conf_own_cert(&config_, &own.chain, &own.key))
            return error;
    }
    return 0;
}

int Engine::use_psk_table() {
    if (credentials().psks.empty()) return 0;
    if (is_client()) {
        // The hello needs some key; the right one is known when the server has given its hint.
        constexpr std::uint8_t kAny[] = {1};
        psk_ = &credentials().psks.front();
        return use_psk({kAny, kAny});
    }
    const auto choose = [](void* user, mbedtls_ssl_context* ssl, const std::uint8_t* identity,
                           std::size_t length) {
        const Psk* psk = engine_of(user).credentials().find_psk({identity, length});
        return psk != nullptr ? mbedtls_ssl_set_hs_psk(ssl, psk->key.data(), psk->key.size()) : -1;
    };
    mbedtls_ssl_conf_psk_cb(&config_, choose, this);
    return 0;
}

int Engine::use_psk(const Psk& psk) {
    return mbedtls_ssl_conf_psk(&config_, psk.key.data(), psk.key.size(), psk.identity.data(),
                                psk.identity.size());
}

int Engine::use_session() {
    if (!to_resume_) return 0;
    if (!is_client()) {
        const auto find = [](void* user, mbedtls_ssl_session* wanted) {
            return engine_of(user).find_session(*wanted);
        };
        mbedtls_ssl_conf_session_cache(&config_, this, find, nullptr);
        return 0;
    }
    Owned<mbedtls_ssl_session, mbedtls_ssl_session_init, mbedtls_ssl_session_free> offer;
    offer.ciphersuite = to_resume_->suite;
    offer.id_len = to_resume_->id.size();
    std::ranges::copy(to_resume_->id, offer.id);
    std::ranges::copy(to_resume_->master_secret, offer.master);
    return mbedtls_ssl_set_session(&ssl_, &offer);
}

int Engine::find_session(mbedtls_ssl_session& wanted) const {
    const mbedtls_ssl_session& agreed = *ssl_.session_negotiate;  // `wanted` takes its place
    if (agreed.ciphersuite != to_resume_->suite || version_ != to_resume_->version ||
        !std::ranges::equal(to_resume_->id, Bytes(wanted.id, wanted.id_len))) {
        return 1;
    }
    wanted.ciphersuite = agreed.ciphersuite;
    wanted.encrypt_then_mac = agreed.encrypt_then_mac;
    wanted.mfl_code = agreed.mfl_code;
    std::ranges::copy(to_resume_->master_secret, wanted.master);
    return 0;
}

}  // namespace tls
