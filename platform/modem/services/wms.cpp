// Short messages: sending, the stores, and what arrives.
#include "platform/modem/idl/wms.h"
#include "platform/log/log.h"

#include <algorithm>

#include "platform/modem/services/messages.h"
#include "platform/modem/services/service.h"
#include "platform/modem/services/store.h"
#include "platform/modem/sms/pdu.h"

namespace modem {
namespace {

constexpr std::uint8_t kClasses = 5;  // 0 to 3, and none
constexpr std::size_t kLongestMessage = sizeof wms_stored_message::data;

enum class Reports { kBoth, kStored, kPassed };

ServiceTime now() {
    return {std::chrono::floor<std::chrono::seconds>(network_time()), state().zone};
}

wms_route* find(std::vector<wms_route>& routes, const wms_route& wanted) {
    const auto found = std::ranges::find_if(routes, [&](const wms_route& route) {
        return route.type == wanted.type && route.message_class == wanted.message_class;
    });
    return found == routes.end() ? nullptr : &*found;
}

bool is_target(std::uint32_t storage) {
    return storage == kWmsNoStorage || message_store(storage) != nullptr;
}

class Wms : public NamedService {
  public:
    Wms() : NamedService("wms", kWmsService) {
        constexpr std::uint8_t kStoreAndNotify = 1;
        for (std::uint8_t each = 0; each < kClasses; ++each) {
            routes_.push_back({0, each, kWmsNonVolatile, kStoreAndNotify});
        }
        load_routes();
        if (const auto number = kept("message_centre")) {
            centre_.assign(number->begin(), number->end());
        }
        answer_reports();
        answer_sending();
        answer_stores();
        answer_routes();
        answer_centre();
        add_steps();
    }

    std::optional<std::uint16_t> send(std::span<const std::uint8_t> data) {
        if (!has_service() || data.empty()) return std::nullopt;
        const auto centre = read_centre(data);
        const auto message = centre ? read_message(data.subspan(centre->size)) : std::nullopt;
        if (!message) return std::nullopt;  // as the network would refuse it
        log_line("modem: message sent to %s, length %u", message->number.c_str(), message->length);
        ++state().messages_sent;
        return ++last_reference_;
    }

    const std::string& centre() const { return centre_; }
    bool set_centre(std::string_view number) {
        const std::span bytes(reinterpret_cast<const std::uint8_t*>(number.data()), number.size());
        if (!keep("message_centre", bytes)) return false;
        centre_ = number;
        return true;
    }

    std::uint32_t arrival_storage() const { return routes_.back().storage; }
    bool set_arrival_storage(std::uint32_t storage) {
        auto routes = routes_;
        for (wms_route& route : routes) {
            if (route.storage != kWmsNoStorage) route.storage = storage;
        }
        return change_routes(routes);
    }

  private:
    void answer_reports() {
        on(kWmsEventReport, [](Client& client, const wms_event_report_req& in) {
            if (in.incoming_present) client.want(kWmsEventReport, in.incoming != 0);
        });
        on(kWmsRegisterIndications, [](Client& client, const wms_indication_register_req& in) {
            if (in.first_present) client.want(kWmsMemoryFull, in.first != 0);
        });
        on(kWmsAcknowledge, [this](const wms_acknowledge_req& in, wms_acknowledge_resp&) {
            const std::uint32_t transaction = in.acknowledgement.transaction;
            const bool known = transaction != 0 && transaction <= last_transaction_;
            return known ? kPcxErrorNone : kPcxErrorBadArgument;
        });
    }

    void answer_sending() {
        on(kWmsRawSend, [this](const wms_raw_send_req& in, wms_raw_send_resp& out) {
            if (in.message.format != kWmsFormat3gpp) return kPcxErrorNotSupported;
            const auto reference = send({in.message.data, in.message.data_count});
            if (!reference) return kPcxErrorRefused;
            out.reference = *reference;
            return kPcxErrorNone;
        });
        on(kWmsSendStored, [this](const wms_send_stored_req& in, wms_send_stored_resp& out) {
            MessageStore* store = message_store(in.place.storage);
            if (store == nullptr) return kPcxErrorBadArgument;
            const StoredMessage* message = store->find(in.place.index);
            if (message == nullptr) return kPcxErrorNoSuchMessage;
            const auto reference = send(message->data);
            if (!reference) return kPcxErrorRefused;
            out.reference = *reference;
            if (message->tag == kWmsNotSent) store->set_tag(in.place.index, kWmsSent);
            return kPcxErrorNone;
        });
    }

    void answer_stores() {
        on(kWmsRawWrite, [](const wms_raw_write_req& in, wms_raw_write_resp& out) {
            MessageStore* store = message_store(in.message.storage);
            const std::uint8_t tag = in.tag_present ? in.tag : std::uint8_t{kWmsNotSent};
            if (store == nullptr || tag > kWmsNotSent) return kPcxErrorBadArgument;
            const auto* data = in.message.data;
            const auto index =
                store->write({tag, in.message.format, {data, data + in.message.data_count}});
            if (!index) return kPcxErrorRefused;
            out.index = *index;
            return kPcxErrorNone;
        });
        on(kWmsRawRead, [](const wms_raw_read_req& in, wms_raw_read_resp& out) {
            const MessageStore* store = message_store(in.place.storage);
            if (store == nullptr) return kPcxErrorBadArgument;
            const StoredMessage* message = store->find(in.place.index);
            if (message == nullptr) return kPcxErrorNoSuchMessage;
            out.message.tag = message->tag;
            out.message.format = message->format;
            out.message.data_count = message->data.size();
            std::ranges::copy(message->data, out.message.data);
            return kPcxErrorNone;
        });
        on(kWmsModifyTag, [](const wms_modify_tag_req& in) {
            MessageStore* store = message_store(in.place.storage);
            if (store == nullptr || in.place.tag > kWmsNotSent) return kPcxErrorBadArgument;
            if (store->find(in.place.index) == nullptr) return kPcxErrorNoSuchMessage;
            return answer_kept(store->set_tag(in.place.index, in.place.tag));
        });
        on(kWmsDelete, [](const wms_delete_req& in) {
            MessageStore* store = message_store(in.storage);
            if (store == nullptr) return kPcxErrorBadArgument;
            if (in.index_present) {
                if (store->find(in.index) == nullptr) return kPcxErrorNoSuchMessage;
                return answer_kept(store->remove(in.index));
            }
            return answer_kept(
                store->remove_all(in.tag_present ? std::optional(in.tag) : std::nullopt));
        });
        on(kWmsListMessages, [](const wms_list_messages_req& in, wms_list_messages_resp& out) {
            const MessageStore* store = message_store(in.storage);
            if (store == nullptr) return kPcxErrorBadArgument;
            for (std::uint32_t index = 0; index < kMessagePlaces; ++index) {
                const StoredMessage* message = store->find(index);
                if (message == nullptr || (in.tag_present && message->tag != in.tag)) continue;
                out.messages[out.messages_count++] = {index, message->tag};
            }
            return kPcxErrorNone;
        });
        on(kWmsGetStoreSize, [](const wms_store_size_req& in, wms_store_size_resp& out) {
            const MessageStore* store = message_store(in.storage);
            if (store == nullptr) return kPcxErrorBadArgument;
            out.places = kMessagePlaces;
            out.free_places_present = 1;
            out.free_places = store->free_places();
            return kPcxErrorNone;
        });
    }

    void answer_routes() {
        on(kWmsSetRoutes, [this](const wms_set_routes_req& in) {
            const std::span wanted(in.routes, in.routes_count);
            for (const wms_route& route : wanted) {
                if (!is_target(route.storage) || find(routes_, route) == nullptr) {
                    return kPcxErrorBadArgument;
                }
            }
            auto routes = routes_;
            for (const wms_route& route : wanted) *find(routes, route) = route;
            return answer_kept(change_routes(routes));
        });
        on(kWmsGetRoutes, [this](wms_get_routes_resp& out) {
            out.routes_count = routes_.size();
            std::ranges::copy(routes_, out.routes);
        });
    }

    void load_routes() {
        const auto bytes = kept("message_routes");
        if (!bytes) return;
        ByteReader in{std::span(*bytes)};
        auto routes = routes_;
        for (wms_route& route : routes) {
            route.storage = in.le32();
            route.action = in.u8();
        }
        const bool sound = std::ranges::all_of(routes, is_target, &wms_route::storage);
        if (in.ok() && sound) routes_ = routes;
    }
    bool change_routes(const std::vector<wms_route>& routes) {
        std::uint8_t bytes[kClasses * 5];
        ByteWriter out(bytes);
        for (const wms_route& route : routes) {
            out.le32(route.storage);
            out.u8(route.action);
        }
        if (!keep("message_routes", bytes)) return false;
        routes_ = routes;
        return true;
    }

    void answer_centre() {
        on(kWmsGetCentre, [this](const wms_get_centre_req&, wms_get_centre_resp& out) {
            const std::string_view type = centre_.starts_with('+') ? "145" : "129";
            type.copy(out.centre.type, type.size());
            put_text(out.centre.digits, centre_);
        });
        on(kWmsSetCentre, [this](const wms_set_centre_req& in) {
            std::string number = in.digits;
            const bool international =
                in.type_present && std::string_view(in.type, sizeof in.type) == "145";
            if (international && !number.starts_with('+')) number.insert(0, "+");
            if (centre_field(number).size() == 1) return kPcxErrorBadArgument;
            return answer_kept(set_centre(number));
        });
    }

    void add_steps() {
        step("sms", [this](Words& words) -> Action {
            const std::string number(words.word());
            return network_sends(deliver_text(number, words.rest(), now()));
        });
        step("push", [this](Words& words) -> Action {
            const std::string number(words.word());
            return network_sends(deliver_push(number, words.hex(), now()));
        });
        // As an AT command shows it: the service-centre address first.
        step("pdu", [this](Words& words) -> Action {
            const Bytes pdu = words.hex();
            const auto from = read_centre(pdu);
            if (pdu.size() > kLongestMessage || !from ||
                !read_message(std::span(pdu).subspan(from->size))) {
                return nullptr;
            }
            return [this, pdu, size = from->size] { arrive(pdu, std::span(pdu).subspan(size)); };
        });
        setting("sms", [this](Words& words) -> Action {
            const std::string_view word = words.word();
            for (const auto& [name, reports] : {std::pair{"both", Reports::kBoth},
                                                {"stored", Reports::kStored},
                                                {"passed", Reports::kPassed}}) {
                if (word == name) return [this, reports = reports] { reports_ = reports; };
            }
            return nullptr;
        });
        setting("centre", [this](Words& words) -> Action {
            const std::string number(words.word());
            if (centre_field(number).size() == 1) return nullptr;
            return [this, number] { set_centre(number); };
        });
    }

    Action network_sends(std::optional<Tpdu> tpdu) {
        if (!tpdu) return nullptr;
        return [this, tpdu = std::move(*tpdu)] {
            Bytes pdu = centre_field(centre_);
            pdu.insert(pdu.end(), tpdu.begin(), tpdu.end());
            arrive(pdu, tpdu);
        };
    }

    // `pdu` is the TPDU behind the service-centre address.
    void arrive(const Bytes& pdu, std::span<const std::uint8_t> tpdu) {
        const std::uint8_t each = message_class(read_message(tpdu)->coding);
        const std::uint32_t storage = routes_[each].storage;
        wms_event_report_ind report{};
        report.message_mode_present = 1;
        report.message_mode = kWmsMode3gpp;

        const bool passed = reports_ == Reports::kPassed || storage == kWmsNoStorage;
        if (!passed) {
            const auto index = message_store(storage)->write({kWmsNotRead, kWmsFormat3gpp, pdu});
            if (!index) {
                return indicate(kWmsMemoryFull, wms_memory_full_ind{storage, 1, kWmsMode3gpp});
            }
            report.stored_present = 1;
            report.stored = {storage, *index};
            if (message_stored) message_stored(storage, *index);
        }
        if (passed || reports_ == Reports::kBoth) {
            report.passed_present = 1;
            report.passed.acknowledge = !passed;  // 1: none is due
            report.passed.transaction = ++last_transaction_;
            report.passed.format = kWmsFormat3gpp;
            report.passed.data_count = tpdu.size();
            std::ranges::copy(tpdu, report.passed.data);
        }
        indicate(kWmsEventReport, report);
    }

    std::vector<wms_route> routes_;  // one a class
    std::string centre_ = "+15550009999";
    std::uint8_t last_reference_ = 0;  // one byte of each message
    std::uint32_t last_transaction_ = 0;
    Reports reports_ = Reports::kBoth;
};

Wms& wms() {
    static Wms& service = *new Wms;
    return service;
}

}  // namespace

NamedService& wms_service() { return wms(); }

std::function<void(std::uint32_t storage, std::uint32_t index)> message_stored;

MessageStore* message_store(std::uint32_t storage) {
    static MessageStore stores[] = {MessageStore("messages_sim"), MessageStore("messages")};
    return storage < std::size(stores) ? &stores[storage] : nullptr;
}

std::optional<std::uint16_t> send_message(std::span<const std::uint8_t> data) {
    return wms().send(data);
}

std::string message_centre() { return wms().centre(); }
bool set_message_centre(std::string_view number) { return wms().set_centre(number); }

std::uint32_t arrival_storage() { return wms().arrival_storage(); }
bool set_arrival_storage(std::uint32_t storage) { return wms().set_arrival_storage(storage); }

}  // namespace modem
