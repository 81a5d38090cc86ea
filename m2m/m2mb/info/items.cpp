// The items that the modem knows.
#include "m2m/m2mb/info/items.h"

#include <algorithm>
#include <cstring>
#include <span>

#include "m2m/m2mb/os/owned.h"
#include "m2m/m2mb/trace/trace.h"
#include "platform/bytes/bytes.h"
#include "platform/modem/idl/dms.h"
#include "platform/modem/idl/uim.h"

TRACE_SOURCE("m2mb_info", TC_INFO);

namespace info {
namespace {

constexpr std::uint32_t kTimeoutMs = 2000;

// Whatever the modem has answered; empty when it has not. Some are too large for a stack.
template <typename Response, typename... Request>
m2mb::Ptr<Response> exchange(const char* name, m2mb::ModemClient& client, std::uint32_t message,
                             const Request&... request) {
    auto response = m2mb::make<Response>();
    if (response == nullptr || !client.is_open()) return nullptr;
    const std::int32_t result = client.ask(message, request..., response.get(), kTimeoutMs);
    TRACE(DEBUG, "%s [%d]", name, int{result});
    if (result != kPcxOk) return nullptr;
    TRACE(DEBUG, "%s result %d, error %X", name, int(response->result), unsigned(response->error));
    return response;
}

// Empty also when it has refused.
template <typename Response, typename... Arguments>
m2mb::Ptr<Response> ask(const char* name, m2mb::ModemClient& client,
                        const Arguments&... arguments) {
    auto response = exchange<Response>(name, client, arguments...);
    if (response != nullptr && !m2mb::is_success(*response)) response.reset();
    return response;
}

template <std::size_t Size>
std::string_view text_of(const char (&field)[Size]) {
    return {field, strnlen(field, Size)};
}

// ---- The SIM's files

struct SimFile {
    std::uint16_t id;
    std::span<const std::uint8_t> path;
};
constexpr std::uint8_t kMaster[] = {0x3F, 0x00};
constexpr std::uint8_t kApplication[] = {0x3F, 0x00, 0x7F, 0xFF};
constexpr SimFile kImsi{0x6F07, kApplication}, kSmsStatus{0x6F43, kApplication};
constexpr SimFile kIccid{0x2FE2, kMaster};

// `decode` gets the content.
template <typename Decode>
bool read_file(const char* name, Clients& clients, const SimFile& file, Decode decode) {
    uim_read_file_req request{};
    request.file.id = file.id;
    request.file.path_count = file.path.size();
    std::ranges::copy(file.path, request.file.path);
    const auto response = ask<uim_read_file_resp>(name, clients.sim, kUimReadFile, request);
    if (response == nullptr || response->content_present == 0) return false;
    return decode(ByteReader(response->content, response->content_count));
}

// The low half of each byte first, without the first `skipped` halves, and up to the filler.
void add_digits(std::span<const std::uint8_t> bytes, std::size_t skipped, Text& out) {
    constexpr unsigned kFiller = 0xF;
    for (std::size_t half = skipped; half < 2 * bytes.size(); ++half) {
        const unsigned digit = bytes[half / 2] >> (half % 2 * 4) & 0xF;
        if (digit == kFiller) return;
        out.add("0123456789ABCDE"[digit]);
    }
}

}  // namespace

bool getSerialNum(Clients& clients, Text& out) {
    const auto numbers =
        ask<dms_serial_numbers_resp>(__func__, clients.device, kDmsGetSerialNumbers);
    if (numbers == nullptr || numbers->imei_present == 0) return false;
    out.add(text_of(numbers->imei).substr(0, kImeiDigits));
    return true;
}

bool getFwVersion(Clients& clients, Text& out) {
    Text versions;
    if (!getSwVersion(clients, versions)) return false;
    const std::size_t line_feed = versions.view().find('\n');
    if (line_feed == std::string_view::npos) return false;
    const std::string_view rest = versions.view().substr(line_feed + 1);
    out.add(rest.substr(0, rest.find('\r')));
    return true;
}

bool getSwVersion(Clients& clients, Text& out) {
    const auto versions =
        ask<dms_software_versions_resp>(__func__, clients.device, kDmsGetSoftwareVersions);
    if (versions == nullptr) return false;
    out.add(text_of(versions->first));
    return true;
}

bool getManufacturer(Clients& clients, Text& out) {
    const auto response = ask<dms_manufacturer_resp>(__func__, clients.device, kDmsGetManufacturer);
    if (response == nullptr) return false;
    out.add(text_of(response->manufacturer));
    return true;
}

bool getModel(Clients& clients, Text& out) {
    const auto response = ask<dms_model_resp>(__func__, clients.device, kDmsGetModel);
    if (response == nullptr) return false;
    out.add(text_of(response->model));
    return true;
}

bool getHwRev(Clients& clients, Text& out) {
    const auto revision = ask<dms_revision_resp>(__func__, clients.device, kDmsGetRevision);
    if (revision == nullptr || revision->hardware_present == 0) return false;
    out.add(text_of(revision->hardware));
    return true;
}

bool getMSISDN(Clients& clients, Text& out) {
    const auto numbers =
        exchange<dms_subscriber_numbers_resp>(__func__, clients.device, kDmsGetSubscriberNumbers);
    if (numbers == nullptr) return false;
    if (numbers->result == 1 && numbers->error == kPcxErrorNotProvisioned) return true;
    out.add(text_of(numbers->msisdn));
    return m2mb::is_success(*numbers);
}

// The file holds a length, then a half that is no digit, then the digits.
bool getIMSI(Clients& clients, Text& out) {
    return read_file(__func__, clients, kImsi, [&](ByteReader in) {
        in.skip(1);
        add_digits(in.bytes(8), 1, out);
        return !out.view().empty();
    });
}

bool getSVN(Clients& clients, Text& out) {
    const auto numbers =
        ask<dms_serial_numbers_resp>(__func__, clients.device, kDmsGetSerialNumbers);
    if (numbers == nullptr || numbers->software_version_present == 0) return false;
    out.add(text_of(numbers->software_version));
    return true;
}

bool getVqlRev(Clients&, Text& out) {
    out.add("undefined");
    return true;
}

bool getSmsSent(Clients& clients, Text& out) {
    return read_file(__func__, clients, kSmsStatus, [&](ByteReader in) {
        out.add(static_cast<char>(in.u8()));
        return in.ok();
    });
}

bool getICCID(Clients& clients, Text& out) {
    constexpr std::size_t kShortest = 18, kLongest = 20;
    return read_file(__func__, clients, kIccid, [&](ByteReader in) {
        add_digits(in.rest(), 0, out);
        return out.view().size() >= kShortest && out.view().size() <= kLongest;
    });
}

}  // namespace info
