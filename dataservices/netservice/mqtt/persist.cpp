// The file of subscriptions: one record of a fixed size for each client id.
//
//     record   id (128 bytes), number of groups (little-endian), 0, ten places of 2000 bytes
//     group    0, its length, number of entries, packet id, the entries      (big-endian words)
//     entry    filter's length, filter with 1 to 4 zeros, requested QoS, granted QoS, number of
//              subscribers, and for each its id, 0 and its standing
#include <algorithm>
#include <cstring>

#include "core/storage/efs/efs.h"
#include "dataservices/netservice/mqtt/engine.h"

using namespace mqtt;

namespace {

constexpr const char* kDirectories[] = {"/datatx/", "/datatx/mqtt/"};
constexpr char kPath[] = "/datatx/mqtt/mqtt_restore_persist";

constexpr std::uint32_t kIdBytes = 128;
constexpr std::uint32_t kHeadBytes = kIdBytes + 8;
constexpr std::uint32_t kGroupBytes = 2000;
constexpr std::uint32_t kMostGroups = 10;
constexpr std::int32_t kRecordBytes = kHeadBytes + kMostGroups * kGroupBytes;
static_assert(kRecordBytes == 20136);

std::uint32_t padding_of(std::uint32_t length) { return 4 - length % 4; }

class File {
  public:
    explicit File(std::uint32_t flags) : descriptor_(efs_open(kPath, flags, 0644)) {}
    File(const File&) = delete;
    ~File() {
        if (descriptor_ >= 0) efs_close(descriptor_);
    }

    // False when it has none for the id: then the place is behind the last whole record.
    bool find(std::string_view client_id) {
        const int size = efs_lseek(descriptor_, 0, 2);
        for (offset_ = 0; offset_ + kRecordBytes <= size; offset_ += kRecordBytes) {
            char id[kIdBytes];
            if (read(id, sizeof id) &&
                client_id == std::string_view(id, ::strnlen(id, sizeof id))) {
                return true;
            }
        }
        return false;
    }
    bool read(void* out, int size) const {
        return seek() && efs_read(descriptor_, out, size) == size;
    }
    bool write(const void* data, int size) const {
        return seek() && efs_write(descriptor_, data, size) == size;
    }

  private:
    bool seek() const { return efs_lseek(descriptor_, offset_, 0) == offset_; }

    const int descriptor_;
    std::int32_t offset_ = 0;
};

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

void write_record(std::span<std::uint8_t> record, const Connection& conn) {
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
    ByteWriter(record.subspan(kIdBytes)).le32(groups);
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
        const bool is_granted = in.be32() == Subscriber::kGranted;
        one = {one.id, callback, is_granted ? Subscriber::kGranted : Subscriber::kRefused, true};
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

// Under the list's mutex, as the next: two clients must not append at one place.
void mqtt_persist_save(const Connection& conn) {
    const Locked lock(g_engine.list_mutex);
    const std::string_view id = conn.config.client_id.text();
    // No record says as much as an empty one, and ids that are used once would fill the flash.
    if (conn.subscriptions.size() == 0 && !File(kEfsRead).find(id)) return;
    for (const char* directory : kDirectories) efs_mkdir(directory, 0777);
    File file(kEfsReadWrite | kEfsCreate);
    file.find(id);
    Buffer record;
    if (record.allocate(kRecordBytes)) write_record(record.bytes(), conn);
    if (!record || !file.write(record.data(), kRecordBytes)) {
        MQTT_LOG(kMsgError, "%s: the subscriptions of conn %p are not kept\n", &conn);
    }
}

std::optional<Subscriptions> mqtt_persist_load(std::string_view client_id,
                                               MessageCallback callback) {
    const Locked lock(g_engine.list_mutex);
    File file(kEfsRead);
    Buffer record;
    if (!file.find(client_id) || !record.allocate(kRecordBytes) ||
        !file.read(record.data(), kRecordBytes)) {
        return std::nullopt;
    }
    ByteReader in(record.bytes().subspan(kIdBytes));
    const std::uint32_t groups = std::min(in.le32(), kMostGroups);
    in.le32();
    Subscriptions entries;
    for (std::uint32_t i = 0; i < groups; ++i) {
        read_group(ByteReader(in.bytes(kGroupBytes)), callback, entries);
    }
    return entries;
}
