// The short messages that the module holds and sends, for the message service and the AT parser.
#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "platform/modem/idl/wms.h"

namespace modem {

inline constexpr std::uint32_t kMessagePlaces = 20;  // in each storage

struct StoredMessage {
    std::uint8_t tag = kWmsNotRead;
    std::uint8_t format = kWmsFormat3gpp;
    std::vector<std::uint8_t> data;  // begins with the service-centre address
};

// One storage. Every change is kept in the flash folder.
class MessageStore {
  public:
    explicit MessageStore(const char* file);

    const StoredMessage* find(std::uint32_t index) const;       // null: an empty place
    std::optional<std::uint32_t> write(StoredMessage message);  // nothing: all places are taken
    bool set_tag(std::uint32_t index, std::uint8_t tag);
    bool remove(std::uint32_t index);
    void remove_all(std::optional<std::uint8_t> tag);
    std::uint32_t free_places() const;

  private:
    using Place = std::optional<StoredMessage>;

    void save() const;

    const char* const file_;
    std::array<Place, kMessagePlaces> places_;
};

// Null: there is no such storage.
MessageStore* message_store(std::uint32_t storage);

// Gives the message reference; nothing without service.
std::optional<std::uint16_t> send_message(std::span<const std::uint8_t> data);

std::string message_centre();  // "+15550009999", or empty
void set_message_centre(std::string_view number);

// Where incoming messages go.
std::uint32_t arrival_storage();
void set_arrival_storage(std::uint32_t storage);

// Called for each incoming message that was stored.
extern std::function<void(std::uint32_t storage, std::uint32_t index)> message_stored;

}  // namespace modem
