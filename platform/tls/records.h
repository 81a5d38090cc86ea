// Records on their way to and from the library, which gets one whole record at a time.
//
// It refuses a TLS handshake message that spans records, so plain ones are joined here; it does not
// cut its own to a negotiated length, so that is done here too. Bytes behind a datagram's last
// record would end the connection; here they are dropped.
#pragma once

#include "platform/tls/tls.h"

namespace tls {

enum ContentType : std::uint8_t {
    kChangeCipher = 20,
    kAlertRecord = 21,
    kHandshakeRecord = 22,
    kDataRecord = 23,
};

constexpr std::uint32_t header_bytes(Transport transport) {
    return transport == Transport::kStream ? 5 : 13;
}

class Input {
  public:
    struct Next {
        Bytes record;  // good until the next call; empty: none is whole yet
        std::optional<Alert::Description> fault = {};
    };

    explicit Input(Transport transport) : transport_(transport) {}

    void limit_fragments(std::uint32_t length) { longest_body_ = length + kMostExpansion; }
    std::uint32_t buffered() const { return bytes_.size() - taken_; }
    std::uint32_t free_space() const;
    bool append(Bytes bytes);
    void shrink(std::uint32_t size);

    // While the peer's records are plain, each handshake message comes in one of its own.
    Next next(bool is_plain);

  private:
    Next next_record();
    Next next_message();
    void forget_taken();

    const Transport transport_;
    std::uint32_t longest_body_ = kLongestFragment + kMostExpansion;
    Buffer bytes_;
    std::uint32_t taken_ = 0;
    Buffer messages_;  // the bodies of plain handshake records
    std::uint16_t messages_version_ = 0;
    Buffer joined_;
};

// Appends a plain TLS record as records of at most `fragment` bytes each.
void append_cut(Buffer& out, Bytes record, std::uint32_t fragment);

}  // namespace tls
