// The modem's stored configurations. One that was selected is used after the next restart.
#include "platform/modem/idl/pdc.h"

#include <algorithm>
#include <string_view>

#include "platform/modem/services/service.h"
#include "platform/modem/services/store.h"

namespace modem {
namespace {

struct Configuration {
    std::string_view id;
    std::uint32_t version;
    std::string_view description;
};

constexpr Configuration kStored[] = {
    {"generic", 0x02010100, "Generic"},
    {"test-network", 0x02010200, "Test network"},
    {"laboratory", 0x02010000, "Laboratory"},
};
constexpr std::uint8_t kNone = std::size(kStored);
constexpr std::uint8_t kUsualCount = 2;  // a script may change it, until the next restart

std::string_view text(const pdc_configuration& configuration) {
    return {reinterpret_cast<const char*>(configuration.id), configuration.id_count};
}

template <std::size_t Size>
void put_id(std::uint32_t& count, std::uint8_t (&to)[Size], std::uint8_t index) {
    count = static_cast<std::uint32_t>(kStored[index].id.size());
    std::ranges::copy(kStored[index].id, to);
}

pdc_configuration named(std::uint8_t index) {
    pdc_configuration found{};
    found.type = kPdcSoftware;
    put_id(found.id_count, found.id, index);
    return found;
}

class Pdc : public NamedService {
  public:
    Pdc() : NamedService("pdc", kPdcService) {
        load();
        on(kPdcReset, [](Client& client) { client.want(kPdcChanged, false); });
        on(kPdcGetSupportedMessages, [](pdc_supported_messages_resp& out) {
            out.bits_present = 1;
            for (const pcx_idl::Message& message : kPdcMessages) {
                if (message.kind != kPcxRequest) continue;
                out.bits[message.id / 8] |= static_cast<std::uint8_t>(1 << message.id % 8);
                out.bits_count = message.id / 8 + 1u;
            }
        });
        on(kPdcRegisterIndications, [](Client& client, const pdc_indication_register_req& in) {
            if (in.changes_present) client.want(kPdcChanged, in.changes != 0);
        });
        on(kPdcGetSelected, [this](Client& client, const pdc_type_req& in) {
            indicate(client, kPdcGetSelected, selected(in));
        });
        on(kPdcSelect, [this](Client& client, const pdc_configuration_req& in) {
            const std::uint8_t index = find(in.configuration);
            const auto error = index != kNone ? change(active_, index) : kPcxErrorBadArgument;
            indicate(client, kPdcSelect, pdc_done_ind{static_cast<std::uint16_t>(error)});
            if (error == kPcxErrorNone) tell_change(index);
        });
        on(kPdcList, [this](Client& client, const pdc_type_req& in) {
            pdc_list_ind out{};
            out.configurations_present = 1;
            for (std::uint8_t i = 0; in.type == kPdcSoftware && i < count_; ++i) {
                out.configurations[out.configurations_count++] = named(i);
            }
            indicate(client, kPdcList, out);
        });
        on(kPdcGetInformation, [this](Client& client, const pdc_configuration_req& in) {
            indicate(client, kPdcGetInformation, information(find(in.configuration)));
        });
        on(kPdcGetDefault, [this](Client& client, const pdc_type_req& in) {
            indicate(client, kPdcGetDefault, information(in.type == kPdcSoftware ? 0 : kNone));
        });
        on(kPdcDeactivate, [this](Client& client, const pdc_type_req& in) {
            const bool any = in.type == kPdcSoftware && (active_ != kNone || pending_ != kNone);
            const std::uint8_t concerned = active_ != kNone ? active_ : pending_;
            const auto error = any ? change(kNone, kNone) : kPcxErrorNotProvisioned;
            indicate(client, kPdcDeactivate, pdc_done_ind{static_cast<std::uint16_t>(error)});
            if (error == kPcxErrorNone) tell_change(concerned);
        });
        setting("packages", [this](Words& words) -> Action {
            const auto count = static_cast<std::uint8_t>(words.number(0, std::size(kStored)));
            return [this, count] { count_ = count; };
        });
    }

  private:
    static std::uint16_t error_unless(bool good, pcx_service_error error) {
        return static_cast<std::uint16_t>(good ? kPcxErrorNone : error);
    }

    std::uint8_t find(const pdc_configuration& wanted) const {
        const auto index = std::ranges::find(kStored, text(wanted), &Configuration::id) - kStored;
        return wanted.type == kPdcSoftware && index < count_ ? index : kNone;
    }

    pdc_selected_ind selected(const pdc_type_req& in) const {
        pdc_selected_ind out{};
        const bool any = in.type == kPdcSoftware && (active_ != kNone || pending_ != kNone);
        out.error = error_unless(any, kPcxErrorNotProvisioned);
        if (!any) return out;
        out.active_present = active_ != kNone;
        if (out.active_present) put_id(out.active_count, out.active, active_);
        out.pending_present = pending_ != kNone;
        if (out.pending_present) put_id(out.pending_count, out.pending, pending_);
        return out;
    }

    static pdc_information_ind information(std::uint8_t index) {
        pdc_information_ind out{};
        out.error = error_unless(index != kNone, kPcxErrorBadArgument);
        if (index == kNone) return out;
        out.version_present = out.description_present = 1;
        out.version = kStored[index].version;
        put_text(out.description, kStored[index].description);
        return out;
    }

    pcx_service_error change(std::uint8_t active, std::uint8_t pending) {
        if (!save(active, pending)) return kPcxErrorRefused;
        active_ = active;
        pending_ = pending;
        return kPcxErrorNone;
    }

    void tell_change(std::uint8_t concerned) {
        indicate(kPdcChanged, pdc_changed_ind{named(concerned)});
    }

    void load() {
        const auto bytes = kept("pdc");
        if (!bytes) return;
        ByteReader in{std::span(*bytes)};
        const std::uint8_t active = in.u8();
        const std::uint8_t pending = in.u8();
        if (!in.ok()) return;
        active_ = pending < count_ ? pending : active < count_ ? active : kNone;
        if (pending < count_) save(active_, pending_);
    }
    static bool save(std::uint8_t active, std::uint8_t pending) {
        const std::uint8_t bytes[] = {active, pending};
        return keep("pdc", bytes);
    }

    std::uint8_t count_ = kUsualCount;
    std::uint8_t active_ = 0;  // places in `kStored`
    std::uint8_t pending_ = kNone;
};

}  // namespace

NamedService& pdc_service() {
    static Pdc& service = *new Pdc;
    return service;
}

}  // namespace modem
