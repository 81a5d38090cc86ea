// Queries and responses as bytes (RFC 1035, RFC 6891), and dynamic updates (RFC 2136).
#include <algorithm>
#include <cctype>
#include <cstring>
#include <string_view>

#include "dataservices/netservice/dns/client.h"

namespace dns {
namespace {

using Message = std::span<const std::uint8_t>;
using Name = char[kNameSize];

constexpr std::uint16_t kIsResponse = 0x8000;
constexpr std::uint16_t kIsCut = 0x0200;
constexpr std::uint16_t kWantsRecursion = 0x0100;
constexpr unsigned kOpcodeShift = 11;
constexpr unsigned kUpdateOpcode = 5;
constexpr std::uint8_t kPointerBits = 0xC0;
constexpr std::uint16_t kLongAnswer = 1232;  // passes every network in one packet

// In an update the last two mark deletions; see `write_update`.
enum Class : std::uint16_t { kInternet = 1, kNoClass = 254, kAnyClass = 255 };

// Used by `take_answer`, so an answer with a time to live of zero is still kept for 300 seconds.
constexpr std::uint32_t kTtlInPlaceOfZero = 300;
// The starting value of the minimum in `Response`, so longer times are cut to it.
constexpr std::uint32_t kLongestTtl = 111'848;

void write_name(ByteWriter& out, std::string_view name) {
    while (!name.empty()) {
        const std::string_view label = name.substr(0, name.find('.'));
        out.u8(label.size());
        out.text(label);
        // The last label has no dot behind it; the minimum then removes just what is left, which
        // ends the loop.
        name.remove_prefix(std::min(name.size(), label.size() + 1));
    }
    out.u8(0);
}

// The time to live and the address choose one of three changes. A time other than 0 adds the
// record; 0 with an address deletes that one record; 0 with the unspecified address deletes all of
// the name's records of that family, and then the data must be empty.
void write_update(ByteWriter& out, const Update& update) {
    const bool deletes_all = update.ttl_s == 0 && update.address.any();
    const Message data = deletes_all ? Message() : update.address.used();
    write_name(out, update.name);
    out.be16(update.address.family == sock::kInet ? kA : kAaaa);
    out.be16(update.ttl_s != 0 ? kInternet : deletes_all ? kAnyClass : kNoClass);
    out.be32(update.ttl_s);
    out.be16(data.size());
    out.bytes(data);
}

// The OPT record reuses the usual fields: the class carries the largest packet accepted, and the
// zero in place of the time to live means version 0 without flags. The final zero says that no
// options follow.
void write_offer(ByteWriter& out) {
    write_name(out, "");
    out.be16(kOpt);
    out.be16(kLongAnswer);
    out.be32(0);
    out.be16(0);
}

// Leaves `in` behind the name as it stands there. A name has at most 127 labels, so more pointers
// than that are a loop.
bool read_name(Message message, ByteReader& in, Name& name) {
    // One byte is kept back for the closing zero.
    ByteWriter out(name, sizeof name - 1);
    ByteReader elsewhere(message);
    ByteReader* from = &in;
    unsigned pointers = 0;
    for (std::uint8_t length; (length = from->u8()) != 0;) {
        if ((length & kPointerBits) == kPointerBits) {
            // The offset has 14 bits, six of them from the first byte: 0xC0 0x0C gives 12, the
            // first byte behind the header.
            const unsigned offset = (length & ~kPointerBits) << 8 | from->u8();
            if (!from->ok() || ++pointers > kNameSize / 2) return false;
            // Offsets count from the start of the message, hence a fresh reader. From the first
            // pointer on `in` is no longer read, so it stays right behind that pointer, where the
            // next field begins.
            from = &(elsewhere = ByteReader(message));
            from->skip(offset);
            continue;
        }
        // Only 00 and 11 are in use as top bits; the two other patterns are refused.
        if ((length & kPointerBits) != 0) return false;
        if (out.size() != 0) out.u8('.');
        // Control characters become dots; a zero byte inside a label would otherwise end the
        // string early.
        for (const std::uint8_t character : from->bytes(length))
            out.u8(character < ' ' ? '.' : character);
    }
    name[out.size()] = '\0';
    return from->ok() && out.ok();
}

struct Header {
    std::uint16_t id, flags, questions, answers, authorities, additionals;

    // The braces guarantee that the six reads run from left to right, in the order of the fields
    // in the message. As arguments of a function call they could run in any order.
    static Header read(ByteReader& in) {
        return {in.be16(), in.be16(), in.be16(), in.be16(), in.be16(), in.be16()};
    }
    // The shift binds before the mask: flags of 0x2800 give 5, an update.
    unsigned opcode() const { return flags >> kOpcodeShift & 0xF; }
    std::uint8_t code() const { return flags & 0xF; }
    bool is_cut() const { return (flags & kIsCut) != 0; }
};

// An update names its zone in the place of the question, with the type SOA, so queries are written
// and responses compared that way.
Type type_asked(const dns_record& record) { return record.type == kUpdate ? kSoa : record.type; }

struct Resource {
    Name owner;
    std::uint16_t type, network;
    std::uint32_t ttl_s;
    // A view into the message, which therefore has to outlive the resource.
    Message data;

    bool read(Message message, ByteReader& in) {
        if (!read_name(message, in, owner)) return false;
        type = in.be16();
        network = in.be16();
        ttl_s = in.be32();
        data = in.bytes(in.be16());
        return in.ok();
    }
    bool is_address() const { return type == kA || type == kAaaa; }
    // For address types only, and after `check()`: the data is copied whole, and that test is what
    // limits it to 4 or 16 bytes.
    sock::Address address() const {
        sock::Address held{type == kA ? sock::kInet : sock::kInet6};
        std::ranges::copy(data, held.bytes.begin());
        return held;
    }
    Fault check() const {
        // An OPT record is exempt because its class field holds a packet size.
        if (network != kInternet && type != kOpt) return Fault::kWrongClass;
        const bool fits =
            !is_address() || data.size() == (type == kA ? sizeof(ip_addr) : sizeof(ip6_addr));
        return fits ? Fault::kNone : Fault::kBadAddressSize;
    }
};

// Walks the resource records of one response.
class Response {
  public:
    Response(Message message, dns_record& record) : message_(message), record_(record) {}

    // The sections are read in the order of the message, which `take_additional` relies on: the
    // name server it compares with comes from the authorities before it.
    Fault read(const Header& header, ByteReader in) {
        const std::pair<unsigned, bool (Response::*)(const Resource&)> sections[] = {
            {header.answers, &Response::take_answer},
            {header.authorities, &Response::take_authority},
            {header.additionals, &Response::take_additional},
        };
        for (const auto& [count, take] : sections) {
            for (unsigned i = 0; i < count; ++i) {
                Resource resource;
                if (!resource.read(message_, in)) {
                    // A response marked as cut may stop in the middle of a record; what was read
                    // up to there counts.
                    return header.is_cut() ? Fault::kNone : Fault::kMalformed;
                }
                if (resource.check() != Fault::kNone) return resource.check();
                if (!(this->*take)(resource)) return Fault::kMalformed;
            }
        }
        return Fault::kNone;
    }

    unsigned accepted() const { return accepted_; }
    bool heeds_offer() const { return heeds_offer_; }
    const Texts& texts() const { return texts_; }

  private:
    // A sixth address of a family, or a type not handled here, falls through to the last branch
    // and is skipped without touching the expiry or the count. False means that data could not be
    // read.
    bool take_answer(const Resource& answer) {
        if (answer.type == kA && record_.count4 < kMostAddresses) {
            record_.addresses4[record_.count4++] = answer.address().four();
        } else if (answer.type == kAaaa && record_.count6 < kMostAddresses) {
            record_.addresses6[record_.count6++] = answer.address().six();
        } else if (answer.type == kPtr) {
            if (!read_name_in(answer, record_.canonical)) return false;
        } else if (answer.type == kTxt) {
            if (!take_texts(ByteReader(answer.data))) return false;
        } else if (answer.type != kCname) {
            return true;
        }
        // An address holds no longer than the aliases that lead to it.
        ttl_s_ = std::min(ttl_s_, answer.ttl_s != 0 ? answer.ttl_s : kTtlInPlaceOfZero);
        // Written anew for each answer from the smallest time so far: an alias with 60 seconds
        // followed by an address with 3600 gives 60.
        record_.expiry = net::long_ticks() + ttl_s_ * net::kTicksPerSecond;
        if (answer.type == kCname) return true;
        // Aliases have returned above, so this takes the owner of the first real answer, the name
        // at the end of the chain. A PTR answer has already put its own name there.
        if (record_.canonical[0] == '\0') std::strcpy(record_.canonical, answer.owner);
        ++accepted_;
        return true;
    }

    // What does not fit the table is left out.
    bool take_texts(ByteReader in) {
        while (in.ok() && in.left() != 0) {
            const Message text = in.bytes(in.u8());
            // Writes behind the texts kept so far. The size grows only if the whole text fits, so
            // the next one overwrites a partial copy, and a shorter one may still find room.
            ByteWriter out(std::span(texts_.bytes).subspan(texts_.size));
            out.u8(text.size());
            out.bytes(text);
            if (!out.ok()) continue;
            texts_.size += out.size();
            ++texts_.count;
        }
        return in.ok();
    }

    // Only the first name server is kept; its name is what `take_additional` looks for.
    bool take_authority(const Resource& resource) {
        return resource.type != kNs || name_server_[0] != '\0' ||
               read_name_in(resource, name_server_);
    }

    bool take_additional(const Resource& resource) {
        // An OPT record in the response shows that the server has understood the offer;
        // `read_response` needs this for cut responses.
        heeds_offer_ |= resource.type == kOpt;
        // The first address that belongs to the name server wins, as `any()` is false afterwards.
        if (resource.is_address() && record_.authority.any() &&
            same_name(resource.owner, name_server_)) {
            record_.authority = resource.address();
        }
        return true;
    }

    // The name is read against the whole message, because it may hold pointers to places outside
    // its own data.
    bool read_name_in(const Resource& resource, Name& name) const {
        ByteReader in(resource.data);
        return read_name(message_, in, name);
    }

    const Message message_;
    dns_record& record_;
    Name name_server_ = "";
    Texts texts_ = {};
    std::uint32_t ttl_s_ = kLongestTtl;
    unsigned accepted_ = 0;
    bool heeds_offer_ = false;
};

Fault check(const Header& header, const dns_record& record) {
    if ((header.flags & kIsResponse) == 0) return Fault::kNotAResponse;
    if (header.opcode() != (record.type == kUpdate ? kUpdateOpcode : 0)) return Fault::kWrongOpcode;
    if (header.code() != 0) return Fault::kServerError;
    // A response to an update carries no answers of its own, and a cut one may have lost them.
    const bool may_be_empty = record.type == kUpdate || header.is_cut();
    return header.answers == 0 && !may_be_empty ? Fault::kNoAnswer : Fault::kNone;
}

// An answer is empty, too, if it has only an alias of a name without such an address.
bool is_empty(const Header& header, const dns_record& record) {
    if (record.type == kA) return record.count4 == 0;
    if (record.type == kAaaa) return record.count6 == 0;
    // For other types the number of answers decides, whatever their types are.
    return record.type != kUpdate && header.answers == 0;
}

// Reads past the question.
bool is_question(Message message, ByteReader& in, const dns_record& record) {
    // Stops at the first difference, so `in` stands behind the question only when the result is
    // true.
    Name name;
    return read_name(message, in, name) && same_name(name, record.name) &&
           in.be16() == type_asked(record) && in.be16() == kInternet;
}

}  // namespace

// Upper and lower case are the same in DNS names. A final dot does count, so "a.com." and "a.com"
// differ here.
bool same_name(const char* a, const char* b) {
    const auto lower = [](unsigned char character) { return std::tolower(character); };
    return std::ranges::equal(std::string_view(a), std::string_view(b), {}, lower, lower);
}

bool write_query(ByteWriter& out, const dns_record& record, const Update* update) {
    out.be16(record.id);
    out.be16(update != nullptr ? kUpdateOpcode << kOpcodeShift : kWantsRecursion);
    // The counts of question, answers, authorities and additionals, in this order. An update
    // travels in the authority section and the offer in the additional one, so the writes below
    // must keep the same order.
    for (const int count : {1, 0, int{update != nullptr}, int{record.wants_more}}) out.be16(count);
    write_name(out, record.name);
    out.be16(type_asked(record));
    out.be16(kInternet);
    if (update != nullptr) write_update(out, *update);
    if (record.wants_more) write_offer(out);
    return out.ok();
}

std::uint16_t id_of(Message message) { return ByteReader(message).be16(); }

bool is_response_to(Message message, const dns_record& record) {
    ByteReader in(message);
    const Header header = Header::read(in);
    if (header.questions == 0) return header.code() != 0;  // some refuse without repeating it
    return header.questions == 1 && is_question(message, in, record);
}

// Expects a message that has passed `is_response_to`. On a fault nothing in `record` changes but,
// in some cases, its status, and `texts` stays as it is.
Fault read_response(Message message, dns_record& record, Texts& texts) {
    ByteReader in(message);
    const Header header = Header::read(in);
    const Fault refusal = check(header, record);
    // Keeps the server's own code, such as 3 for a name that does not exist.
    if (refusal == Fault::kServerError) record.status = header.code();
    if (refusal == Fault::kNoAnswer) record.status = kNoData;
    if (refusal != Fault::kNone) return refusal;
    // Called only to move `in` to the first answer. A response without a question carries an error
    // code and has been returned above.
    is_question(message, in, record);

    // Answers collect in a copy, so a response that proves malformed halfway leaves no stray
    // addresses in the record.
    dns_record filled = record;
    filled.expiry = net::long_ticks();  // unless an answer says how long it holds
    Response response(message, filled);
    // The response to an update only repeats it, with its classes for deleting.
    const Fault fault = record.type != kUpdate ? response.read(header, in) : Fault::kNone;
    if (fault != Fault::kNone) return fault;
    if (is_empty(header, filled)) {
        // An answer without the offer is that to the short question; the other may yet come.
        if (header.is_cut() && !response.heeds_offer()) return Fault::kCut;
        // Where a cut response has no usable record, the missing part might have held one, so this
        // is not noted as an absence of data.
        record.status = header.is_cut() ? kServerFailure : kNoData;
        return Fault::kNoAnswer;
    }
    record = filled;
    // Has to follow the assignment, which brings the old status along.
    record.status = kAnswered;
    // Other types must leave the table alone, as it may hold the texts of an earlier answer.
    if (record.type == kTxt) texts = response.texts();
    stats.answers += response.accepted();
    return Fault::kNone;
}

}  // namespace dns
