// Host Device Info and Portfolio: two views of the same texts.
#include <algorithm>

#include "m2m/lwm2m/objects/identity/identity.h"
#include "m2m/lwm2m/services/device.h"

namespace lwm2m::objects {
namespace {

constexpr int kUniqueId = -1;  // a text beside the `HostSection`s

int read_text(Call& call, int text) {
    char* out = call.scratch.text;
    return call.serve_text_or_empty(
        text == kUniqueId ? brant_lwm2m_utils_nv_read_item(out, call.instance)
                          : brant_lwm2m_utils_nv_read_section(out, call.instance, text));
}

// ---- Host Device Info

constexpr int kMostHosts = 10;

constexpr Resource kHostResources[] = {
    {5905, "Host Device Manufacturer", kString, 1, 1, kRead},
    {5906, "Host Device Model Number", kString, 1, 1, kRead},
    {5907, "Host Device Unique ID", kString, 1, 1, kRead},
    {5908, "Host Device Software Version", kString, 1, 1, kRead},
};
constexpr Resource kVzwHostResources[] = {
    {0, "Host Dev Manufacturer", kString, 1, 1, kRead},
    {1, "Host Device Model", kString, 1, 1, kRead},
    {2, "Host Device ID", kString, 1, 1, kRead},
};
// In the order of both.
constexpr int kHostTexts[] = {kHostManufacturer, kHostModel, kUniqueId, kHostSoftwareVersion};

template <const auto& kResources>
int read_host(Call& call) {
    const auto* found = std::ranges::find(kResources, call.resource, &Resource::id);
    if (found == std::end(kResources)) return kInternalError;
    return read_text(call, kHostTexts[found - kResources]);
}

template <const auto& kResources>
constexpr Object host_object(int id, int minimum) {
    return {
        .id = id,
        .name = "HostDevInfo",
        .minimum = minimum,
        .maximum = kMostHosts,
        .resources = kResources,
        .handler = Brant_HostDevInfoObject_Handler,
        .trace_source = "brant_host_device_info_object",
        .delete_trace = "HostDevInfo Delete Instance %d Required.",
        .read = read_host<kResources>,
    };
}
constexpr Object kHost = host_object<kHostResources>(10241, 2);
constexpr Object kVzwHost = host_object<kVzwHostResources>(10255, 0);

// ---- Portfolio

constexpr int kIdentity = 0;
// By the instance of that resource.
constexpr int kIdentityTexts[] = {kUniqueId, kHostManufacturer, kHostModel, kHostSoftwareVersion};

bool has_identity() { return is_for<kForAtt>() || brant_lwm2m_appconfig_get_acl_test_active(); }

constexpr Resource kPortfolioResources[] = {
    {kIdentity, "Identity", kString, 1, std::ssize(kIdentityTexts), kReadWrite, has_identity},
};

bool is_identity_text(const Call& call) {
    return call.resource == kIdentity && call.resource_instance >= 0 &&
           call.resource_instance < std::ssize(kIdentityTexts);
}

int read_portfolio(Call& call) {
    if (!is_identity_text(call)) return kInternalError;
    return read_text(call, kIdentityTexts[call.resource_instance]);
}

int write_portfolio(Call& call) {
    if (!is_for<kForAtt>() || !is_identity_text(call)) return kInternalError;
    const int text = kIdentityTexts[call.resource_instance];
    const int result = text == kUniqueId
                           ? brant_lwm2m_utils_nv_write_item(call.text(), call.instance)
                           : brant_lwm2m_utils_nv_write_section(call.text(), call.instance, text);
    return changed_if(result == 0);
}

constexpr Object kPortfolio{
    .id = 16,
    .name = "Portfolio",
    .minimum = 0,
    .maximum = 4,
    .resources = kPortfolioResources,
    .handler = Brant_PortfolioObject_Handler,
    .trace_source = "brant_portfolio_object",
    .delete_trace = "Portfolio Delete Instance %d Required.",
    .read = read_portfolio,
    .write = write_portfolio,
    .execute = fails,
};

}  // namespace
}  // namespace lwm2m::objects

using namespace lwm2m;
using namespace lwm2m::objects;

void Brant_HostDevInfoObject_Define(TarnStaticClient* client) {
    is_for<kForVzw>() ? define<kVzwHost>(client) : define<kHost>(client);
}

void Brant_HostDevInfoObject_Start(TarnStaticClient* client) {
    if (is_for<kForVzw>()) return make_instance(client, kVzwHost, 0);
    make_instance(client, kHost, 0);
    make_instance(client, kHost, 1);
}

LWM2M_OBJECT_HANDLER(Brant_HostDevInfoObject_Handler, is_for<kForVzw>() ? kVzwHost : kHost)

void Brant_PortfolioObject_Define(TarnStaticClient* client) { define<kPortfolio>(client); }

void Brant_PortfolioObject_Start(TarnStaticClient* client) {
    if (has_identity() || is_for<kForTestfest>()) make_instance(client, kPortfolio, 0);
    if (has_identity()) make_instance(client, kPortfolio, 1);
}

LWM2M_OBJECT_HANDLER(Brant_PortfolioObject_Handler, kPortfolio)
