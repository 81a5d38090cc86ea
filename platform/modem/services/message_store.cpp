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

void MessageStore::save() const {
    std::vector<std::uint8_t> content(kMessagePlaces * (4 + 255));
    ByteWriter out{std::span(content)};
    for (std::uint8_t index = 0; index < kMessagePlaces; ++index) {
        if (!places_[index]) continue;
        out.u8(index);
        out.u8(places_[index]->tag);
        out.u8(places_[index]->format);
        out.u8(static_cast<std::uint8_t>(places_[index]->data.size()));
        out.bytes(places_[index]->data);
    }
    keep(file_, out.written());
}

const StoredMessage* MessageStore::find(std::uint32_t index) const {
    return index < kMessagePlaces && places_[index] ? &*places_[index] : nullptr;
}

std::optional<std::uint32_t> MessageStore::write(StoredMessage message) {
    const auto place = std::ranges::find(places_, false, &Place::has_value);
    if (place == places_.end()) return std::nullopt;
    *place = std::move(message);
    save();
    return static_cast<std::uint32_t>(place - places_.begin());
}

bool MessageStore::set_tag(std::uint32_t index, std::uint8_t tag) {
    if (find(index) == nullptr) return false;
    if (places_[index]->tag == tag) return true;
    places_[index]->tag = tag;
    save();
    return true;
}

bool MessageStore::remove(std::uint32_t index) {
    if (find(index) == nullptr) return false;
    places_[index].reset();
    save();
    return true;
}

void MessageStore::remove_all(std::optional<std::uint8_t> tag) {
    for (auto& place : places_) {
        if (place && (!tag || place->tag == *tag)) place.reset();
    }
    save();
}

std::uint32_t MessageStore::free_places() const {
    return static_cast<std::uint32_t>(std::ranges::count(places_, false, &Place::has_value));
}

}  // namespace modem
