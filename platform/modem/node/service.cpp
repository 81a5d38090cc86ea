#include "platform/modem/node/service.h"

#include <algorithm>
#include <cstdlib>
#include <optional>
#include <utility>

#include "platform/log/log.h"

namespace modem {
namespace {

constexpr std::uint64_t kTick = hw::kCountsPerSecond / 100;

std::vector<Service*>& services() {
    static std::vector<Service*>& all = *new std::vector<Service*>;
    return all;
}

std::uint32_t last_client;

// A message's structure in memory, clear; 64-bit fields lie on their boundary.
class Structure {
  public:
    explicit Structure(std::size_t size) : words_(size / sizeof(std::uint64_t) + 1) {}
    void* get() const { return words_.data(); }

  private:
    mutable std::vector<std::uint64_t> words_;
};

}  // namespace

void Client::want(std::uint16_t indication, bool wanted) {
    if (wanted) {
        wanted_.insert(indication);
    } else {
        wanted_.erase(indication);
    }
}

// ---- Clients at the message router

class Service::Entrance : public Port {
  public:
    explicit Entrance(Service& service) : service_(service) {}

    void forget_all() {
        while (!callers_.empty()) forget(callers_.begin()->second);
    }

  protected:
    void received(ipc::Address from, std::span<const std::uint8_t> message) override {
        if (!server()) return;
        auto& caller = callers_[{from.node, from.port}];
        if (caller == nullptr) {
            caller = std::make_unique<Caller>(*this, from);
            service_.attach(*caller);
        }
        service_.request(*caller, message);
    }
    void closed(ipc::Address address) override {
        const auto caller = callers_.find({address.node, address.port});
        if (caller != callers_.end()) forget(caller->second);
    }

  private:
    struct Caller : Client {
        Caller(Port& from, ipc::Address to) : port(from), address(to) {}
        void deliver(std::span<const std::uint8_t> message) override {
            port.send(address, message);
        }

        Port& port;
        const ipc::Address address;
    };

    void forget(const std::unique_ptr<Caller>& caller) {
        service_.detach(*caller);
        callers_.erase({caller->address.node, caller->address.port});
    }

    Service& service_;
    std::map<std::pair<std::uint32_t, std::uint32_t>, std::unique_ptr<Caller>> callers_;
};

// ---- The service

std::vector<Service::Outgoing>* Service::caused_ = nullptr;

Service::Service(pcx_service_object object, std::uint32_t instance)
    : object_(object),
      server_{pcx_idl_service_id(object), instance},
      gap_([this] { send_due(); }),
      departure_([this] { send_due(); }),
      entrance_(std::make_unique<Entrance>(*this)) {
    gap_.end_at_idle();
    services().push_back(this);
}

Service::~Service() { std::erase(services(), this); }

void Service::up() {
    if (!is_up()) entrance_->announce(server_);
}

void Service::down() {
    entrance_->withdraw();
    entrance_->forget_all();
    outgoing_.clear();
}

bool Service::is_up() const { return entrance_->server().has_value(); }

void Service::attach(Client& client) {
    client.number_ = ++last_client;
    clients_[client.number_] = &client;
}

void Service::detach(Client& client) {
    if (clients_.erase(client.number_) != 0) client_gone(client);
}

void Service::request(Client& client, std::span<const std::uint8_t> message) {
    ByteReader in(message);
    pcx_header header;
    const bool whole = header.read(in);
    if (message.size() < pcx_header::kSize || header.kind != kPcxRequest) {
        return log_line("modem: service %u: a message of %zu bytes dropped",
                        static_cast<unsigned>(id()), message.size());
    }

    Outgoing response{this, client.number_, {}, hw::clock_now(), {}};
    std::optional<Mishap> mishap;
    if (const auto found = mishaps_.extract(header.message)) mishap = found.mapped();
    if (mishap && mishap->kind == Mishap::kRefused) {
        response.message = refusal(header, mishap->value);
    } else {
        const auto outer = std::exchange(caused_, &response.caused);
        response.message = answer(client, header, whole, in);
        caused_ = outer;
    }
    if (mishap && mishap->kind == Mishap::kLost) response.message.clear();
    if (mishap && mishap->kind == Mishap::kLate) {
        response.due += std::uint64_t{mishap->value} * Timer::kCountsPerMs;
    }
    queue(std::move(response));
}

Bytes Service::answer(Client& client, const pcx_header& header, bool whole, ByteReader& elements) {
    const pcx_idl::Message* request = object_->find(kPcxRequest, header.message);
    const pcx_idl::Message* response = object_->find(kPcxResponse, header.message);
    const auto handler = answers_.find(header.message);
    if (request == nullptr || response == nullptr || handler == answers_.end()) {
        return refusal(header, kPcxErrorNotSupported);
    }

    const Structure in(request->size);
    const auto bytes = elements.rest();
    if (!whole || pcx_idl_message_decode(object_, kPcxRequest, header.message, bytes.data(),
                                         bytes.size(), in.get(), request->size) != kPcxOk) {
        return refusal(header, kPcxErrorMalformed);
    }
    const Structure out(response->size);
    const pcx_service_error error = handler->second(client, in.get(), out.get());
    const bool has_result =
        !response->fields.empty() && response->fields[0].presence == pcx_idl::Presence::kResult;
    if (error != kPcxErrorNone) {
        if (!has_result) return refusal(header, error);
        const std::uint32_t failure[] = {1, error};
        std::memcpy(out.get(), failure, sizeof failure);
    }
    return encode(
        {.kind = kPcxResponse, .transaction = header.transaction, .message = header.message},
        out.get());
}

Bytes Service::refusal(const pcx_header& request, std::uint32_t error) {
    const auto bytes = pcx_refusal(request, error);
    return Bytes(bytes.begin(), bytes.end());
}

Bytes Service::encode(pcx_header header, const void* structure) const {
    const pcx_idl::Message& message = *object_->find(header.kind, header.message);
    Bytes bytes(pcx_header::kSize + pcx_idl_message_most(object_, header.kind, header.message));
    std::uint32_t length = 0;
    if (pcx_idl_message_encode(object_, header.kind, header.message, structure, message.size,
                               bytes.data() + pcx_header::kSize, bytes.size() - pcx_header::kSize,
                               &length) != kPcxOk) {
        log_line("modem: service %u: message %u cannot be coded", static_cast<unsigned>(id()),
                 header.message);
        return {};
    }
    header.length = static_cast<std::uint16_t>(length);
    ByteWriter out(bytes);
    header.write(out);
    bytes.resize(pcx_header::kSize + length);
    return bytes;
}

void Service::indicate_raw(std::uint16_t message, std::span<const std::uint8_t> elements) {
    Bytes bytes(pcx_header::kSize + elements.size());
    ByteWriter out(bytes);
    pcx_header{kPcxIndication, 0, message, static_cast<std::uint16_t>(elements.size())}.write(out);
    out.bytes(elements);
    for (const auto& [number, client] : clients_) post(number, bytes);
}

void Service::check(pcx_message_kind kind, std::uint16_t message,
                    std::span<const pcx_idl::Field> fields) const {
    const pcx_idl::Message* described = object_->find(kind, message);
    if (described != nullptr && described->fields.data() == fields.data()) return;
    log_line("modem: service %u: message %u of kind %u has another structure",
             static_cast<unsigned>(id()), message, kind);
    std::abort();
}

// ---- What leaves

void Service::post(std::uint32_t client, Bytes message) {
    Outgoing outgoing{this, client, std::move(message), 0, {}};
    if (caused_ != nullptr) {
        caused_->push_back(std::move(outgoing));
    } else {
        queue(std::move(outgoing));
    }
}

void Service::queue(Outgoing outgoing) {
    if (outgoing_.empty()) overflows_ = false;
    if (outgoing_.size() < kMostWaiting || make_room()) outgoing_.push_back(std::move(outgoing));
    send_due();
}

bool Service::make_room() {
    if (!std::exchange(overflows_, true)) {
        log_line("modem: service %u: too many messages wait, some are lost",
                 static_cast<unsigned>(id()));
    }
    const auto oldest = std::ranges::find_if(outgoing_, [](const Outgoing& waiting) {
        return ByteReader(waiting.message).u8() == kPcxIndication;
    });
    if (oldest == outgoing_.end()) return false;
    outgoing_.erase(oldest);
    return true;
}

std::optional<Bytes> Service::take_back(const Client& client, std::uint16_t message,
                                        std::uint16_t transaction) {
    const auto answer = std::ranges::find_if(outgoing_, [&](const Outgoing& waiting) {
        ByteReader in(waiting.message);
        pcx_header header;
        return waiting.client == client.number() && header.read(in) &&
               header.kind == kPcxResponse && header.message == message &&
               header.transaction == transaction;
    });
    if (answer == outgoing_.end()) return std::nullopt;
    Bytes taken = std::move(answer->message);
    outgoing_.erase(answer);
    return taken;
}

void Service::send_due() {
    while (!outgoing_.empty() && !gap_.running()) {
        const auto next = std::ranges::min_element(
            outgoing_, {}, [now = hw::clock_now()](const Outgoing& waiting) {
                return std::max(waiting.due, now);
            });
        if (next->due > hw::clock_now()) return departure_.start_at(next->due);

        Outgoing leaving = std::move(*next);
        outgoing_.erase(next);
        const auto client = clients_.find(leaving.client);
        if (client != clients_.end() && !leaving.message.empty()) {
            gap_.start_at(hw::clock_now() + kTick);
            client->second->deliver(leaving.message);
        }
        for (Outgoing& caused : leaving.caused) {
            if (std::ranges::count(services(), caused.service) == 0) continue;
            caused.service->queue(std::move(caused));
        }
    }
}

Service* find_service(std::uint32_t id, std::uint32_t instance) {
    const auto found = std::ranges::find_if(services(), [&](const Service* service) {
        return service->id() == id && service->instance() == instance;
    });
    return found == services().end() ? nullptr : *found;
}

}  // namespace modem
