/*
 * Downloads a file over HTTP from one of several servers, within daily limits. download() builds
 * the URLs, shuffles them and walks through them until a status ends the walk; each try follows
 * redirects, and each GET has its own connection and Response. Attempts are counted in the stored
 * items, so the time should be valid before the walk begins. A mark in the same items is set while
 * a body is being read and taken back afterwards, so it outlasts only a read that was cut off.
 */
#include "dataservices/location/orbd/download.h"

#include <charconv>

#include "dataservices/location/net/product.h"
#include "dataservices/location/orbd/connection.h"
#include "dataservices/location/orbd/user_agent.h"
#include "dataservices/location/store/store.h"
#include "dataservices/location/task/log.h"

IOTAPP_LOG_SOURCE("OrbdDataRequest");

namespace geon_orbd {
namespace {

using enum ORBD_DOWNLOAD_STATUS;

constexpr std::size_t kNone = std::string_view::npos;
// The upper limit is 2 MiB. It holds for what is received in search of the header's end, and for
// header and announced body together.
constexpr std::size_t kPieceBytes = 128, kMostBytes = 0x200000;
constexpr std::uint32_t kAttemptsOfAServer = 2, kAttemptsOfAll = 6;  // a day
// Power cuts may break off three files in a row, and then one each three hours. A weak battery
// breaks off each one: a cold night must leave the warmer hours theirs, whenever in the UTC day it
// falls.
constexpr std::uint32_t kMostBrokenFiles = 3;
// The first URL and up to five redirects.
constexpr int kMostGets = 6;
constexpr std::string_view kHeaderEnd = "\r\n\r\n";

// Both ends of a range belong to it. 404 lies in 402 to 406 and is a client error, which ends the
// walk; a code in no range, such as 416, becomes kFailed, and the next server gets its turn.
constexpr struct {
    int first, last;
    Status status;
} kAnswers[] = {
    {200, 200, kSuccess},     {301, 304, kRedirect},    {307, 308, kRedirect},
    {400, 400, kClientError}, {402, 406, kClientError}, {408, 411, kClientError},
    {413, 415, kClientError}, {417, 417, kClientError}, {426, 426, kClientError},
    {500, 505, kServerError},
};

// Reads one answer. readHeader() comes first, because it may already receive the start of the
// body, which readBody() takes from received_.
class Response {
  public:
    explicit Response(const PalNetIf& connection) : connection_(connection) {}

    // What the status line means.
    Status readHeader() {
        char piece[kPieceBytes];
        while (end_ == kNone) {
            const std::size_t count = connection_.receive(piece), known = received_.size();
            // If the server ends before the empty line, end_ stays kNone and header() is all that
            // came. The status line can still be judged, but readBody() will refuse.
            if (count == 0) break;
            if (known + count > kMostBytes) return kFailed;
            if (!received_.append({piece, count})) return kNoMemory;
            // Starts four bytes before the new piece, since the header's end may be split between
            // two. With 128 bytes known, the search begins at 124.
            end_ =
                loc::view(received_).find(kHeaderEnd, known - std::min(known, kHeaderEnd.size()));
        }
        constexpr std::size_t kVersionLength = 8;
        // This also makes sure that there are eight characters to skip below; substr() throws if
        // it starts beyond the end.
        if (!header().starts_with("HTTP/1.1") && !header().starts_with("HTTP/1.0")) return kFailed;
        code_ = loc_util_string_to_int(header().substr(kVersionLength));
        for (const auto& row : kAnswers) {
            if (code_ >= row.first && code_ <= row.last) return row.status;
        }
        return kFailed;
    }

    Status readBody(loc::List<char>* out) const {
        const auto field = loc_util_http_header_value("Content-Length:", header());
        std::size_t length = 0;
        // The body needs a Content-Length that can be read. end_ is tested first, so the
        // subtraction cannot wrap, and the length is limited before it is used to reserve memory.
        if (end_ == kNone || !field ||
            std::from_chars(field->begin(), field->end(), length).ec != std::errc{} ||
            length > kMostBytes - end_) {
            return kFailed;
        }
        loc::List<char> body;
        // The last piece may reach past the length by up to 127 bytes; the extra room covers that.
        if (!body.reserve(length + kPieceBytes) ||
            !body.append(loc::view(received_).substr(end_ + kHeaderEnd.size()))) {
            return kNoMemory;
        }
        char piece[kPieceBytes];
        while (body.size() < length) {
            const std::size_t count = connection_.receive(piece);
            if (count == 0) break;
            if (!body.append({piece, count})) return kNoMemory;
        }
        // Neither a short nor a long body passes: with a length of 1000, both 990 and 1010 bytes
        // fail. `out` is untouched until here.
        if (body.size() != length) return kFailed;
        *out = std::move(body);
        return kSuccess;
    }

    Status readLocation(const Address& from, Text* location) const {
        const auto field = loc_util_http_header_value("Location:", header());
        if (!field || field->empty()) return kFailed;
        // A path alone, such as "/a", gets the scheme, host and port of the address that sent it.
        // "//host/a" names a host and is not completed this way.
        const std::string_view scheme = from.isSecure ? kHttps : kHttp;
        if (field->starts_with('/') && !field->starts_with("//"))  // a path alone
            *location << scheme << from.host.view() << ":" << from.port;
        if (!(*location << *field).ok()) return kNoMemory;
        LOC_LOG(HIGH, "HTTP redirect %d, new location: %s", code_, location->c_str());
        // Tests the field as it was sent, so a completed path counts as staying with its scheme.
        if (!field->starts_with(from.isSecure ? kHttp : kHttps)) return kRedirect;
        LOC_LOG(ERROR,
                "cross redirection between http and https not allowed. HTTP new location: %s",
                location->c_str());
        return kCrossRedirect;
    }

  private:
    // While end_ is kNone, this is everything received so far.
    std::string_view header() const { return loc::view(received_).substr(0, end_); }

    const PalNetIf& connection_;
    loc::List<char> received_;
    std::size_t end_ = kNone;  // of the header
    int code_ = 0;
};

Text make_request(const Address& address, const OrbdUserAgent& agent) {
    Text request;
    request << "GET " << address.path.view() << " HTTP/1.1\r\n"
            << "Host: " << address.host.view() << " \r\n"
            << "Accept: */*, application/vnd.wap.mms-message, application/vnd.wap.sic\r\n"
            << "x-wap-profile: http://" << loc::product::kProfileSchemaHost
            << "/tech/profiles/UAPROF/ccppschema-20021212#\r\n"
            << "User-Agent: " << agent.text.view() << kHeaderEnd;
    return request;
}

// The integrity file lies beside the assistance file, whose name tells the region.
void write_integrity_url(Text& out, const char* server, const OrbdConfig& config, Region* region) {
    const std::string_view url = server;
    const std::size_t slash = url.rfind('/');
    if (slash == kNone) {
        LOC_LOG(ERROR, "invalid url %s", server);
        out << url;
        return;
    }
    // The first name that tells a region settles it for the servers after it.
    if (*region == Region::kUnknown) *region = regionOf(url.substr(slash + 1), config);
    out << url.substr(0, slash + 1) << "orbd3int.bin";
}

// Attempts are counted by the day, and the network may tell the time a moment after it gives a
// call.
void await_time() {
    constexpr int kMostSeconds = 5;
    // Waits five seconds at most, and then goes on even without a valid time.
    for (int s = 0; s < kMostSeconds && !LocOSIface::isTimeValid(); ++s) loc_sleep_ms(1000);
}

bool ends_walk(Status status) {
    // With any other failure, such as a bad handshake or a host without an address, the next
    // server is tried.
    return status == kSuccess || status == kNoMemory || status == kClientError ||
           status == kServerError || status == kNoConnection;
}

}  // namespace

OrbdDataRequest::OrbdDataRequest(const OrbdConfig& config, OrbdNvItems& items, LocNetIface& net)
    : config_(config), items_(items), net_(net) {}

Status OrbdDataRequest::download(DownloadType type, const ServerNames& servers,
                                 loc::List<char>* body) {
    await_time();
    const bool is_integrity = type == DownloadType::kIntegrity;
    Text urls[sizeof servers.names / sizeof servers.names[0]];
    std::size_t count = 0;
    Region region = Region::kUnknown;
    for (const char* server : servers.names) {
        // Empty entries are skipped, so count may be smaller than the array, and only the first
        // count URLs are used.
        if (*server == '\0') continue;
        Text& url = urls[count++];
        is_integrity ? write_integrity_url(url, server, config_, &region) : void(url << server);
        if (!url.ok()) return kNoMemory;
    }
    // Swaps the last open place with a random one up to and including itself, then closes it. With
    // three URLs, left is 3 and then 2.
    for (std::size_t left = count; left > 1; --left)
        std::swap(urls[left - 1], urls[jitter_.below(left)]);

    const char* const all = is_integrity ? kIntegrityRequestRetry : kRequestRetry;
    // Chosen before the check below, which reads the mark through broken_. Each file type has its
    // own.
    broken_ = kBrokenFiles[is_integrity];
    // Three broken files add up to three spans, which is over two, so nothing is tried. When one
    // span has passed, a single try is possible again.
    if (secondsForBrokenFiles() > (kMostBrokenFiles - 1) * kSecondsForABrokenFile) {
        return kTooManyBroken;
    }
    // Remains the result if no server has an attempt left, or if none is named.
    Status status = kOverLimits;
    for (const Text& url : std::span(urls, count)) {
        LOC_LOG(HIGH, "request type: %d, trying server %s...", int(type), url.c_str());
        if (!isWithinLimit(url.c_str(), kAttemptsOfAServer, type) ||
            !isWithinLimit(all, kAttemptsOfAll, type)) {
            LOC_LOG(HIGH, "no attempt is left today for %s", url.c_str());
            continue;
        }
        status = downloadWithRedirects(url.c_str(), type, region, body);
        // A try that found no address or no connection costs nothing. Any other costs one attempt,
        // however many redirects it followed.
        if (status != kNoConnection && status != kNoAddress) {
            countOne(url.c_str());
            countOne(all);
        }
        if (ends_walk(status)) break;
    }
    return status;
}

void OrbdDataRequest::countOne(const char* counter) {
    if (config_.throttle) items_.incrementToday(counter);
}

bool OrbdDataRequest::isWithinLimit(const char* counter, std::uint32_t limit,
                                    DownloadType type) const {
    if (!config_.throttle) return true;
    const std::uint32_t count = items_.countToday(counter);
    LOC_LOG(MEDIUM, "ORBD retry throttle Server:%s retryLimit:%d CurCnt:%d limitAllow:%d type:%d",
            counter, int(limit), int(count), count < limit, int(type));
    // With a limit of 2, counts of 0 and 1 pass.
    return count < limit;
}

Status OrbdDataRequest::downloadWithRedirects(const char* url, DownloadType type, Region region,
                                              loc::List<char>* body) {
    Text location;
    for (int attempt = 0; attempt < kMostGets; ++attempt) {
        Address address;
        Status status = address.read(attempt == 0 ? url : location.view(), type, region, config_);
        // Cleared only after the address was read from it, because readLocation() appends the next
        // one.
        location = {};
        if (status == kSuccess) status = get(address, body, &location);
        if (status != kRedirect) {
            LOC_LOG(HIGH, "ORBD download %s", status == kSuccess ? "success" : "fail");
            return status;
        }
        LOC_LOG(HIGH, "ORBD download redirect to %s", location.c_str());
    }
    // The sixth GET was redirected as well.
    return kFailed;
}

Status OrbdDataRequest::get(const Address& address, loc::List<char>* body, Text* location) {
    PalNetIf connection(net_);
    Status status = connection.connect(address, config_.caPath);
    if (status != kSuccess) return status;
    // Taken once, after the first connection, and kept over redirects and further servers until
    // takeAwake() hands it over.
    if (awake_ == kNotAwake) awake_ = stay_awake();
    const OrbdUserAgent agent(config_, items_);
    const Text request = make_request(address, agent);
    // The texts are written without checks, so a lack of memory shows here, before anything is
    // sent.
    if (!agent.text.ok() || !request.ok()) return kNoMemory;
    if ((status = connection.send(request.view())) != kSuccess) return status;

    Response response(connection);
    status = response.readHeader();
    if (status == kRedirect) return response.readLocation(address, location);
    if (status == kSuccess) {
        // Until it has ended, a file counts as broken.
        const std::uint64_t before = items_.readNumber(broken_, 0);
        // Adds one span to what is still left, counted from now. If power fails during the read,
        // this stays stored; if the read returns, with or without success, the old value comes
        // back.
        items_.saveNumber(
            broken_, OrbdNvItems::seconds() + secondsForBrokenFiles() + kSecondsForABrokenFile);
        status = response.readBody(body);
        items_.saveNumber(broken_, before);
    }
    // The version is noted only when a request that carried it has brought a whole file; otherwise
    // the next request can still report it.
    if (status == kSuccess && agent.carriesVersion)
        items_.saveItem(kImageVersion, loc::product::kSoftwareVersion);
    return status;
}

// Until none of them counts. What is longer than possible comes from a clock that was set since.
std::uint32_t OrbdDataRequest::secondsForBrokenFiles() const {
    // A mark that has passed wraps to a huge number: 1000 - 1500 gives 4,294,966,796, which is
    // over the maximum and counts as 0.
    const std::uint32_t left = items_.readNumber(broken_, 0) - OrbdNvItems::seconds();
    return config_.throttle && left <= kMostBrokenFiles * kSecondsForABrokenFile ? left : 0;
}

}  // namespace geon_orbd
