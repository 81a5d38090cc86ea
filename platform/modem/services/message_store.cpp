#include <algorithm>

#include "platform/bytes/bytes.h"
#include "platform/modem/services/messages.h"
#include "platform/modem/services/store.h"

namespace modem {

// In the file: place, tag, format and length, a byte each, then the data.
MessageStore::MessageStore(const char* file) : file_(file) {
    const auto content = kept(file_).value_or(std::vector<std::uint8_t>{});
    ByteReader in{std::span(content)};
    while (in.left() != 0) {
        const std::uint8_t index = in.u8();
        StoredMessage message{in.u8(), in.u8(), {}};
        const auto data = in.bytes(in.u8());
        if (!in.ok() || index >= kMessagePlaces) break;
        if (message.tag > kWmsNotSent) continue;
        message.data.assign(data.begin(), data.end());
        places_[index] = std::move(message);
    }
}

bool MessageStore::change_to(const Places& wanted) {
    std::vector<std::uint8_t> content(kMessagePlaces * (4 + 255));
    ByteWriter out{std::span(content)};
    for (std::uint8_t index = 0; index < kMessagePlaces; ++index) {
        if (!wanted[index]) continue;
        out.u8(index);
        out.u8(wanted[index]->tag);
        out.u8(wanted[index]->format);
        out.u8(static_cast<std::uint8_t>(wanted[index]->data.size()));
        out.bytes(wanted[index]->data);
    }
    if (!keep(file_, out.written())) return false;
    places_ = wanted;
    return true;
}

bool MessageStore::change(std::uint32_t index, Place place) {
    Places wanted = places_;
    wanted[index] = std::move(place);
    return change_to(wanted);
}

const StoredMessage* MessageStore::find(std::uint32_t index) const {
    return index < kMessagePlaces && places_[index] ? &*places_[index] : nullptr;
}

std::optional<std::uint32_t> MessageStore::write(StoredMessage message) {
    const auto place = std::ranges::find(places_, false, &Place::has_value);
    const auto index = static_cast<std::uint32_t>(place - places_.begin());
    if (place == places_.end() || !change(index, std::move(message))) return std::nullopt;
    return index;
}

bool MessageStore::set_tag(std::uint32_t index, std::uint8_t tag) {
    const StoredMessage* message = find(index);
    return message != nullptr && change(index, StoredMessage{tag, message->format, message->data});
}

bool MessageStore::remove(std::uint32_t index) {
    return find(index) != nullptr && change(index, std::nullopt);
}

bool MessageStore::remove_all(std::optional<std::uint8_t> tag) {
    Places wanted = places_;
    for (auto& place : wanted) {
        if (place && (!tag || place->tag == *tag)) place.reset();
    }
    return change_to(wanted);
}

std::uint32_t MessageStore::free_places() const {
    return static_cast<std::uint32_t>(std::ranges::count(places_, false, &Place::has_value));
}

}  // namespace modem
