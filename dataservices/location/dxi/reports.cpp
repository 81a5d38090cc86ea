// The engine's reports on their way to a client: by value to the firmware, through the mailbox to a
// module.
#include "core/kernel/dxi/words.h"
#include "dataservices/location/dxi/clients.h"
#include "dataservices/location/dxi/dxi.h"
#include "dataservices/location/task/log.h"

IOTAPP_LOG_SOURCE("dxi_location");

namespace dxi_loc {
namespace {

using Table = dxi_loc_firmware_callbacks;

constexpr std::uint32_t kLeastNmeaBuffer = 224;

std::uint32_t g_reported_client;

dxi_loc_error translate(LocationError error) {
    constexpr std::uint32_t kLastKept = 6, kLast = 12;
    const auto code = static_cast<std::uint32_t>(error);
    if (code > kLast) return DXI_LOCATION_ERROR_GENERAL_FAILURE;
    return dxi_loc_error{code <= kLastKept ? code : code + 1};
}

template <typename Record>
std::span<const std::byte> bytes_of(const Record& record) {
    return std::as_bytes(std::span(&record, 1));
}

// A client's callback, as it was when the report came.
template <typename Function>
struct Target {
    Function of_firmware = nullptr;
    std::uint32_t of_module = 0;
};

template <typename Function>
Target<Function> target(const LocationAPI* api, Function Table::*callback) {
    const kernel::InterruptLock masked;
    const dxi_loc_client* client =
        find_client([=](const dxi_loc_client& one) { return one.api == api; });
    if (client == nullptr) return {};
    if (client->module != 0) return {.of_module = dxi::to_word(client->callbacks.*callback)};
    g_reported_client = client->id;
    return {.of_firmware = client->callbacks.*callback};
}

// For the callbacks that get one record, and perhaps an error.
template <bool kComesAgain = false, typename Function, typename Record, typename... Error>
void report(const LocationAPI* api, Function Table::*callback, const Record& record,
            Error... error) {
    const auto [of_firmware, of_module] = target(api, callback);
    if (of_firmware != nullptr) return of_firmware(record, error...);
    if (of_module == 0) return;
    Mailbox::send(api,
                  {.function = of_module,
                   .arguments = {in_buffer(0), {error}...},
                   .least_buffer = sizeof record,
                   .comes_again = kComesAgain},
                  {bytes_of(record)});
}

void log_fix(const char* what, const Location& fix) {
    LOC_LOG(LOW, "%s: lat %.7f lon %.7f alt %.2f accuracy %.2f vertical %.2f", what, fix.latitude,
            fix.longitude, fix.altitude, fix.accuracy, fix.vertical_accuracy);
}

void on_capabilities(LocationAPI* api, std::uint32_t mask) {
    LOC_LOG(MEDIUM, "capabilities 0x%x", mask);
    const auto [of_firmware, of_module] = target(api, &Table::capabilities);
    if (of_firmware != nullptr) return of_firmware(mask);
    if (of_module != 0) Mailbox::send(api, {of_module, {{mask}}});
}

void on_response(LocationAPI* api, LocationError error, std::uint32_t id) {
    LOC_LOG(MEDIUM, "response %u for id %u", translate(error), id);
    const auto [of_firmware, of_module] = target(api, &Table::response);
    if (of_firmware != nullptr) return of_firmware(translate(error), id);
    if (of_module != 0) Mailbox::send(api, {of_module, {{translate(error)}, {id}}});
}

void on_collective_response(LocationAPI* api, std::span<const LocationError> errors,
                            std::span<const std::uint32_t> ids) {
    const std::uint32_t count = ids.size();
    LOC_LOG(MEDIUM, "collective response for %u ids", count);
    std::uint8_t codes[kLocMostGeofences];
    std::ranges::transform(errors, codes, translate);
    const auto [of_firmware, of_module] = target(api, &Table::collective_response);
    if (of_firmware != nullptr) return of_firmware(count, codes, ids.data());
    if (of_module == 0) return;
    Mailbox::send(api,
                  {of_module, {{count}, in_buffer(0), in_buffer(count)}, count + ids.size_bytes()},
                  {std::as_bytes(std::span(codes, count)), std::as_bytes(ids)});
}

void on_tracking(LocationAPI* api, const Location& fix) {
    log_fix("tracking", fix);
    report<true>(api, &Table::tracking, fix);
}

void on_batching(LocationAPI* api, std::span<const Location> fixes) {
    for (const Location& fix : fixes) log_fix("batched", fix);
    const auto [of_firmware, of_module] = target(api, &Table::batching);
    if (of_firmware != nullptr) return of_firmware(fixes.size(), fixes.data());
    if (of_module == 0) return;
    Mailbox::send(api, {of_module, {{fixes.size()}, in_buffer(0)}, fixes.size_bytes()},
                  {std::as_bytes(fixes)});
}

void on_breach(LocationAPI* api, const dxi_loc_breach& breach) {
    log_fix("breach", breach.fix);
    const auto [of_firmware, of_module] = target(api, &Table::geofence_breach);
    if (of_firmware != nullptr) return of_firmware(breach);
    if (of_module == 0) return;
    const auto ids = std::as_bytes(std::span(breach.ids, breach.count));
    Mailbox::send(api,
                  {of_module,
                   {in_buffer(0)},
                   sizeof breach + ids.size(),
                   offsetof(dxi_loc_breach, ids),
                   sizeof breach},
                  {bytes_of(breach), ids});
}

void on_single_shot(LocationAPI* api, const Location& fix, LocationError error) {
    log_fix("single shot", fix);
    report(api, &Table::single_shot, fix, translate(error));
}

void on_gnss_data(LocationAPI* api, const dxi_loc_gnss_data& data) {
    LOC_LOG(LOW, "gnss data %u %u %u %u", data.words[1], data.words[3], data.words[5],
            data.words[6]);
    report<true>(api, &Table::gnss_data, data);
}

void on_meta_data(LocationAPI* api, const LocationMetaData& data) {
    LOC_LOG(MEDIUM, "meta data: backoff %u ms", data.backoffMs);
    report(api, &Table::meta_data, dxi_loc_meta_data{.backoff_ms = data.backoffMs});
}

void on_nmea(LocationAPI* api, const dxi_loc_nmea& sentence) {
    LOC_LOG(LOW, "nmea %s", sentence.text);
    const auto [of_firmware, of_module] = target(api, &Table::nmea);
    if (of_firmware != nullptr) return of_firmware(sentence);
    if (of_module == 0) return;
    Mailbox::send(
        api,
        {of_module,
         {in_buffer(0)},
         kLeastNmeaBuffer,
         offsetof(dxi_loc_nmea, text),
         sizeof sentence,
         true,
         true},
        {bytes_of(sentence), std::as_bytes(std::span(sentence.text, sentence.length + 1))});
}

}  // namespace

LocationCallbacks engine_callbacks(const Table& wanted) {
    return {
        .capabilities = on_capabilities,
        .response = on_response,
        .collectiveResponse = on_collective_response,
        .tracking = wanted.tracking ? on_tracking : nullptr,
        .batching = wanted.batching ? on_batching : nullptr,
        .geofenceBreach = wanted.geofence_breach ? on_breach : nullptr,
        .singleShot = wanted.single_shot ? on_single_shot : nullptr,
        .gnssData = wanted.gnss_data ? on_gnss_data : nullptr,
        .metaData = wanted.meta_data ? on_meta_data : nullptr,
        .nmea = wanted.nmea ? on_nmea : nullptr,
    };
}

}  // namespace dxi_loc

std::uint32_t dxi_loc_reported_client() { return dxi_loc::g_reported_client; }
