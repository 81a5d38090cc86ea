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

// One storage. Every change is kept in the flash folder; one that cannot be is refused.
class MessageStore {
  public:
    explicit MessageStore(const char* file);

    const StoredMessage* find(std::uint32_t index) const;       // null: an empty place
    std::optional<std::uint32_t> write(StoredMessage message);  // nothing: no room
    bool set_tag(std::uint32_t index, std::uint8_t tag);
    bool remove(std::uint32_t index);
    bool remove_all(std::optional<std::uint8_t> tag);
    std::uint32_t free_places() const;

  private:
    using Place = std::optional<StoredMessage>;
    using Places = std::array<Place, kMessagePlaces>;

    bool change_to(const Places& wanted);
    bool change(std::uint32_t index, Place place);

    const char* const file_;
    Places places_;
};

// Null: there is no such storage.
MessageStore* message_store(std::uint32_t storage);

// Gives the message reference; nothing without service.
std::optional<std::uint16_t> send_message(std::span<const std::uint8_t> data);

std::string message_centre();                      // "+15550009999", or empty
bool set_message_centre(std::string_view number);  // false: it cannot be stored

// Where incoming messages go.
std::uint32_t arrival_storage();
bool set_arrival_storage(std::uint32_t storage);  // likewise

// Called for each incoming message that was stored.
extern std::function<void(std::uint32_t storage, std::uint32_t index)> message_stored;

}  // namespace modem
