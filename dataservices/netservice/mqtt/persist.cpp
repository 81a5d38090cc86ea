// The file of subscriptions: one record of a fixed size for each client id and broker. A broker may
// have a new address each time, so without its own record a client gets the newest of its id. One
// without groups is free for everybody, and in a full file the oldest gives way.
//
//     record   id (128 bytes), number of groups, its broker and its order by the last use
//              (little-endian, 4, 2 and 2 bytes; older files have 0), ten places of 2000 bytes
//     group    0, its length, number of entries, packet id, the entries      (big-endian words)
//     entry    filter's length, filter with 1 to 4 zeros, requested QoS, granted QoS, number of
//              subscribers, and for each its id, 0 and its standing
#include <algorithm>
#include <cstring>

#include "core/storage/efs/efs.h"
#include "dataservices/netservice/mqtt/engine.h"
#include "platform/bytes/crc.h"
#include "platform/flash/files.h"

using namespace mqtt;

namespace {

constexpr const char* kDirectories[] = {"/datatx/", "/datatx/mqtt/"};
constexpr char kPath[] = "/datatx/mqtt/mqtt_restore_persist";

constexpr std::uint32_t kIdBytes = 128;
constexpr std::uint32_t kOrderOffset = kIdBytes + 6;
constexpr std::uint32_t kHeadBytes = kOrderOffset + 2;
constexpr std::uint32_t kGroupBytes = 2000;
constexpr std::uint32_t kMostGroups = 10;
constexpr unsigned kMostOfAnId = 4;
constexpr std::int32_t kRecordBytes = kHeadBytes + kMostGroups * kGroupBytes;
static_assert(kRecordBytes == 20136);
constexpr std::int32_t kLargestFile = 100 * kRecordBytes;  // some applications draw their ids
// What it has of the flash's reserve, where modules have filled the rest.
constexpr std::int32_t kReservedFile = 10 * kRecordBytes;

std::uint32_t padding_of(std::uint32_t length) { return 4 - length % 4; }

// The broker in a few bits; never 0. One that has a name keeps its record at each address. Older
// files also tell the module, whose number can change with a restart.
std::uint16_t number_of(const Config& config, std::uint32_t module = 0) {
    constexpr std::uint32_t kLongestName = 255;
    std::uint8_t bytes[kLongestName + 8];
    ByteWriter out(bytes, sizeof bytes);
    if (const std::string_view name = config.tls.server_name(); !name.empty()) {
        out.text(name.substr(0, kLongestName));
    } else {
        out.bytes(config.remote.address.used());
    }
    out.be16(config.remote.port);
    out.be32(module);
    return ReflectedCrc<std::uint16_t, 0x8408>::run(0, bytes, out.size()) | 1;
}

class File {
  public:
    explicit File(std::uint32_t flags) : descriptor_(efs_open(kPath, flags, 0644)) {}
    File(const File&) = delete;
    ~File() {
        if (descriptor_ >= 0) efs_close(descriptor_);
    }

    int size() const { return efs_lseek(descriptor_, 0, 2); }
    bool read(std::int32_t offset, void* out, int size) const {
        return seek(offset) && efs_read(descriptor_, out, size) == size;
    }
    bool write(std::int32_t offset, const void* data, int size) const {
        return seek(offset) && efs_write(descriptor_, data, size) == size;
    }

  private:
    bool seek(std::int32_t offset) const { return efs_lseek(descriptor_, offset, 0) == offset; }

    const int descriptor_;
};

struct Place {
    std::int32_t offset;
    std::uint16_t order;

    bool is_newer_than(const Place& other) const {
        return static_cast<std::int16_t>(order - other.order) > 0;
    }
};

// The oldest and the newest of some records.
struct Range {
    std::optional<Place> oldest, newest;

    void add(const Place& place) {
        if (!oldest || oldest->is_newer_than(place)) oldest = place;
        if (!newest || place.is_newer_than(*newest)) newest = place;
    }
};

// The records that a client may use.
struct Places {
    std::optional<Place> own;
    Range all, of_id;    // the latter with groups
    unsigned count = 0;  // of those
    std::int32_t free = -1, end = 0;

    // As the newest of all.
    Place renewed(const Place& place) const {
        const bool is_newest = place.order == all.newest->order;
        return {place.offset, std::uint16_t(all.newest->order + !is_newest)};
    }
    Place to_write() const {
        if (own) return renewed(*own);
        const std::uint16_t order = all.newest ? all.newest->order + 1 : 1;
        if (count >= kMostOfAnId) return {of_id.oldest->offset, order};
        if (free >= 0) return {free, order};
        return {end < kLargestFile ? end : all.oldest->offset, order};
    }
};

Places find_places(const File& file, const Config& config) {
    const std::uint16_t number = number_of(config), older = number_of(config, config.owner);
    const int size = file.size();
    Places found;
    for (std::int32_t& at = found.end; at + kRecordBytes <= size; at += kRecordBytes) {
        char head[kHeadBytes];
        if (!file.read(at, head, sizeof head)) continue;
        ByteReader in(head + kIdBytes, sizeof head - kIdBytes);
        const bool is_free = in.le32() == 0;
        const std::uint16_t whose = in.le16();
        const Place place{at, in.le16()};
        found.all.add(place);
        if (is_free) found.free = at;
        if (config.client_id.text() != std::string_view(head, ::strnlen(head, kIdBytes))) continue;
        const bool is_old = whose == 0 || whose == older;
        if (whose == number || (is_old && !found.own)) found.own = place;
        if (is_free) continue;
        ++found.count;
        found.of_id.add(place);
    }
    return found;
}

// ---- Writing

// A group that does not fit leaves its place empty.
void write_group(std::span<std::uint8_t> place, std::span<const Subscription> group) {
    ByteWriter out(place.first(kGroupBytes - 1));
    out.fill(0, 8);
    out.be32(group.size());
    out.be32(group.front().group.packet_id);
    for (const Subscription& entry : group) {
        out.be32(entry.filter.size());
        out.text(entry.filter.text());
        out.fill(0, padding_of(entry.filter.size()));
        out.be32(entry.requested);
        out.be32(entry.granted);
        out.be32(entry.count);
        for (const Subscriber& one : entry.subscribers()) {
            out.be32(one.id);
            out.be32(0);
            out.be32(one.standing);
        }
    }
    ByteWriter(place.subspan(4)).be32(out.size());
    if (!out.ok()) std::ranges::fill(place, 0);
}

void write_record(std::span<std::uint8_t> record, const Connection& conn, std::uint16_t order) {
    std::uint32_t groups = 0;
    const Subscription* const end = conn.subscriptions.end();
    for (const Subscription* first = conn.subscriptions.begin(); first != end; ++groups) {
        const Subscription* behind = std::find_if(first, end, [=](const Subscription& one) {
            return one.group.packet_id != first->group.packet_id;
        });
        write_group(record.subspan(kHeadBytes + groups * kGroupBytes, kGroupBytes),
                    {first, behind});
        first = behind;
    }
    ByteWriter(record).text(conn.config.client_id.text());
    ByteWriter head(record.subspan(kIdBytes));
    head.le32(groups);
    head.le16(number_of(conn.config));
    head.le16(order);
}

File made_file() {
    const flash::FileReserve reserve;
    for (const char* directory : kDirectories) efs_mkdir(directory, 0777);
    return File(kEfsReadWrite | kEfsCreate);
}

bool save(const Connection& conn) {
    const File file = made_file();
    const Places found = find_places(file, conn.config);
    const Place place = found.to_write();
    // Where modules have filled the memory, there is none for it. The list's mutex guards it.
    static std::array<std::uint8_t, kRecordBytes> record;
    record.fill(0);
    write_record(record, conn, place.order);
    const auto write = [&](std::int32_t offset) {
        return file.write(offset, record.data(), kRecordBytes);
    };
    if (write(place.offset)) return true;
    const flash::FileReserve reserve;
    if (write(place.offset < kReservedFile ? place.offset : found.all.oldest->offset)) return true;
    MQTT_LOG(kMsgError, "%s: the subscriptions of conn %p are not kept\n", &conn);
    return false;
}

bool has_record(const Config& config) {
    return find_places(File(kEfsRead), config).own.has_value();
}

// ---- Reading

bool is_qos(int qos) {
    return (qos >= kQosNotRestored && qos <= mqttpacket::kHighestQos) || qos == kQosRefused;
}

bool read_entry(ByteReader& in, MessageCallback callback, Subscription& entry) {
    const auto filter = in.bytes(in.be32());
    in.skip(padding_of(filter.size()));
    entry.requested = in.be32();
    entry.granted = in.be32();
    entry.count = in.be32();
    if (entry.count == 0 || entry.count > entry.places.size()) return false;
    for (Subscriber& one : entry.subscribers()) {
        one.id = in.be32();
        in.be32();
        const Subscriber::Standing standing{in.be32()};
        const bool gets_messages =
            standing == Subscriber::kWaiting || standing == Subscriber::kGranted;
        one = {one.id, callback, gets_messages ? standing : Subscriber::kRefused, true};
    }
    return in.ok() && !filter.empty() && is_qos(entry.requested) && is_qos(entry.granted) &&
           entry.filter.assign(filter.data(), filter.size()) == client::Copied::kYes;
}

void read_group(ByteReader in, MessageCallback callback, Subscriptions& entries) {
    in.skip(8);
    const std::uint32_t count = in.be32();
    const std::uint16_t packet_id = in.be32();
    for (std::uint32_t i = 0; i < count && entries.size() < kMostSubscriptions; ++i) {
        Subscription entry;
        entry.group.packet_id = packet_id;
        if (!read_entry(in, callback, entry) || entries.find(entry.filter.text()) != nullptr)
            return;
        entries.insert(entries.size(), std::move(entry));
    }
}

}  // namespace

// Under the list's mutex, as the next ones: two clients must not append at one place.
bool mqtt_persist_save(const Connection& conn) {
    const Locked lock(g_engine.list_mutex);
    // No record says as much as an empty one, and ids that are used once would fill the flash.
    return (conn.subscriptions.size() == 0 && !has_record(conn.config)) || save(conn);
}

bool mqtt_persist_reserve(const Connection& conn) {
    const Locked lock(g_engine.list_mutex);
    return has_record(conn.config) || save(conn);
}

std::optional<Subscriptions> mqtt_persist_load(const Config& config) {
    const Locked lock(g_engine.list_mutex);
    const File file(kEfsReadWrite);
    const Places found = find_places(file, config);
    const std::optional<Place>& place = found.own ? found.own : found.of_id.newest;
    // Where modules have filled the memory, there is none for a whole record.
    Buffer group;
    std::uint8_t count[4];
    if (!place || !group.allocate(kGroupBytes) ||
        !file.read(place->offset + kIdBytes, count, sizeof count)) {
        return std::nullopt;
    }
    // A client whose broker keeps the session may never save again.
    if (const std::uint16_t order = found.renewed(*place).order; order != place->order) {
        const std::uint8_t bytes[] = {std::uint8_t(order), std::uint8_t(order >> 8)};
        file.write(place->offset + kOrderOffset, bytes, sizeof bytes);
    }
    const std::uint32_t groups = std::min(ByteReader(count).le32(), kMostGroups);
    Subscriptions entries;
    for (std::uint32_t i = 0; i < groups; ++i) {
        const std::int32_t offset = place->offset + kHeadBytes + i * kGroupBytes;
        if (!file.read(offset, group.data(), kGroupBytes)) return std::nullopt;
        read_group(ByteReader(group.bytes()), config.on_message, entries);
    }
    return entries;
}
