// A connection as the library has it. settings.cpp is what comes before the handshake, engine.cpp
// the rest.
#pragma once

#include <mbedtls/ssl.h>

#include <list>

#include "platform/tls/library.h"
#include "platform/tls/records.h"

namespace tls {

class Engine final : public Connection {
  public:
    Engine(Object& object, Transport transport, Random random);
    ~Engine() override { --object_.connections_; }
    bool set_up();

    bool set_version(std::uint16_t version) override;
    bool add_suite(std::uint16_t id) override;
    bool set_server_name(const char* name) override;
    bool negotiate_fragment(std::uint32_t length) override;
    void set_datagram_size(std::uint32_t bytes) override { mbedtls_ssl_set_mtu(&ssl_, bytes); }
    void set_peer_check(PeerCheck check) override { peer_check_ = std::move(check); }
    bool allows_suite(std::uint16_t id) const override;
    bool resume(const Session& session) override;

    std::uint32_t free_space() const override { return input_.free_space(); }
    std::uint32_t buffered() const override { return input_.buffered(); }
    bool feed(Bytes bytes) override { return input_.append(bytes); }
    void shrink_input(std::uint32_t size) override { input_.shrink(size); }
    Result process() override;
    std::uint32_t plaintext_left() const override { return mbedtls_ssl_get_bytes_avail(&ssl_); }
    std::uint32_t take_plaintext(std::span<std::uint8_t> out) override;

    Buffer take_output() override;
    Result encrypt(Bytes fragment) override;
    Result encode_alert(Alert alert) override;
    Buffer make_farewell() override;
    void retransmit() override;
    std::uint32_t retransmission_interval_s() const override { return interval_s_; }

    bool has_started() const override { return has_started_; }
    std::uint32_t handshake_steps() const override { return steps_; }
    bool is_handshake_complete() const override { return ssl_.state == MBEDTLS_SSL_HANDSHAKE_OVER; }
    bool is_closed() const override { return is_closed_; }
    bool is_resumed() const override { return is_resumed_; }
    Alert last_alert() const override { return last_alert_; }
    std::uint16_t version() const override { return version_; }
    std::uint32_t expansion() const override;
    std::uint32_t longest_write() const override;
    std::optional<std::uint32_t> negotiated_fragment() const override { return fragment_; }

    std::vector<Certificate> peer_chain() const override;
    bool is_peer_trusted() const override;
    std::optional<Session> session() const override;

  private:
    static constexpr std::uint32_t kFirstIntervalS = 1;
    static constexpr std::uint32_t kLongestIntervalS = 60;

    bool is_client() const { return object_.role() == Role::kClient; }
    bool is_stream() const { return transport_ == Transport::kStream; }
    Object::Credentials& credentials() const { return *object_.credentials_; }

    // These give 0 or the library's error.
    int start();
    int use_certificates();
    int use_psk_table();
    int use_psk(const Psk& psk);
    int use_session();
    int step_handshake();
    int after_step(int state);
    int read_record();
    int refuse(Alert::Description why);

    std::vector<int> suites_to_offer() const;
    void note_client_hello();
    void note_server_hello();
    void note_psk_hint();
    int check_peer();
    Bytes message_body() const;
    bool would_end_server(Bytes record) const;
    Result fail(int error);

    // The library's callbacks.
    int draw(std::span<std::uint8_t> out);
    int receive(std::span<std::uint8_t> out);
    int send(Bytes bytes);
    int find_session(mbedtls_ssl_session& wanted) const;

    Object& object_;
    const Transport transport_;
    const Random random_;
    std::vector<std::uint16_t> own_suites_;
    std::vector<int> offered_suites_;
    std::uint16_t only_version_ = 0;
    std::optional<std::uint32_t> wanted_fragment_;
    std::optional<Session> to_resume_;
    PeerCheck peer_check_;
    std::vector<const mbedtls_x509_crt*> way_;  // from an authority to the peer
    const Psk* psk_ = nullptr;

    Owned<mbedtls_ssl_config, mbedtls_ssl_config_init, mbedtls_ssl_config_free> config_;
    Owned<mbedtls_ssl_context, mbedtls_ssl_init, mbedtls_ssl_free> ssl_;

    Input input_;
    Bytes record_;  // what the library has not read of its current one
    std::list<Buffer> output_;
    bool has_new_output_ = false;

    bool has_started_ = false;
    bool has_failed_ = false;
    bool is_closed_ = false;
    bool is_resumed_ = false;
    bool random_failed_ = false;
    std::uint32_t steps_ = 0;
    std::uint32_t interval_s_ = kFirstIntervalS;
    std::uint16_t version_ = 0;
    std::optional<std::uint32_t> fragment_;
    Alert last_alert_{};
};

// Codes 1 to 4 of the maximum fragment length extension; 0 is none.
constexpr std::uint32_t fragment_of_code(unsigned code) { return 256u << code; }

}  // namespace tls
