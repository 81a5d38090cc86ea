// The status of each server on flash: a count, and that many entries.
#include <cstring>

#include "core/memory/heap.h"
#include "core/storage/efs/efs.h"
#include "dataservices/iot_app/lwm2m/engine/files.h"
#include "dataservices/iot_app/lwm2m/engine/registration.h"
#include "dataservices/iot_app/lwm2m/engine/servers.h"

IOTAPP_LOG_SOURCE("lwm2m_carrier");

using namespace lwm2m_client;

namespace {

constexpr int kStatusFileMode = 0744;
constexpr std::size_t kCountSize = 4, kEntrySize = 160;
// In a registered entry, a copy of its first word. Older firmware keeps it as it was.
constexpr std::size_t kCopyWord = 2;
constexpr std::size_t kPauseWord = 5;  // there: 0 when the server has heard all
constexpr std::uint8_t kRegisteredCode = 1, kDisabledCode = 2, kNothingCode = 5, kLastCode = 12;

// What a status code stands for, and which field each of an entry's words holds.
using Field = std::uint32_t lwm2m_server::*;
using Words = std::array<Field, 7>;
struct Meaning {
    std::uint8_t code;
    lwm2m_server_status status;
    Words words = {};
};

constexpr Words kRegisteredWords{
    &lwm2m_server::registration_time, &lwm2m_server::lifetime,   nullptr, nullptr, nullptr,
    &lwm2m_server::update_pause_s,    &lwm2m_server::ipv6_failed};
constexpr Words kRetryWords{nullptr,
                            nullptr,
                            nullptr,
                            &lwm2m_server::next_cycle_time,
                            &lwm2m_server::retry_start,
                            &lwm2m_server::retry_timeout,
                            &lwm2m_server::ipv6_failed};
constexpr Words kFailedBootstrapWords{nullptr,
                                      nullptr,
                                      nullptr,
                                      &lwm2m_server::next_cycle_time,
                                      nullptr,
                                      &lwm2m_server::bootstrap_pause_s,
                                      &lwm2m_server::ipv6_failed};
constexpr Meaning kMeanings[] = {
    {kRegisteredCode, STATE_REGISTERED, kRegisteredWords},
    {kDisabledCode,
     STATE_DEREGISTERED,
     {&lwm2m_server::retry_start, nullptr, &lwm2m_server::disable_timeout}},
    {3, STATE_REG_RETRYING, kRetryWords},
    {4, STATE_REG_FAILED, kRetryWords},
    {kNothingCode, STATE_DEREGISTERED},
    {6, STATE_BS_HOLD_OFF, {&lwm2m_server::next_cycle_time, &lwm2m_server::lifetime}},
    {7, STATE_BS_INITIATED, {nullptr, nullptr, nullptr, nullptr, &lwm2m_server::retry_start}},
    {8,
     STATE_BS_PENDING,
     {nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, &lwm2m_server::acknowledgement_time}},
    {9, STATE_BS_FINISHED},
    {10, STATE_BS_FAILED, kFailedBootstrapWords},
    {11, STATE_BS_REG_RETRING, kRetryWords},
    {kLastCode, STATE_DEREGISTERED},
};

struct Entry {
    Entry() = default;
    explicit Entry(std::span<const std::uint8_t> bytes) {
        ByteReader in(bytes);
        in.copy(location, sizeof location);
        location[sizeof location - 1] = '\0';
        for (std::uint32_t& value : words) value = in.le32();
        short_id = in.le16();
        code = in.u8();
        is_bootstrapped = in.u8();
    }

    void write(std::span<std::uint8_t> bytes) const {
        ByteWriter out(bytes);
        out.bytes(location, sizeof location);
        for (const std::uint32_t value : words) out.le32(value);
        out.le16(short_id);
        out.u8(code);
        out.u8(is_bootstrapped);
    }

    char location[128] = "";
    std::array<std::uint32_t, 7> words{};
    std::uint16_t short_id = 0;
    std::uint8_t code = 0;
    std::uint8_t is_bootstrapped = 0;
};

std::string_view location_of(const lwm2m_server& server) {
    return server.location != nullptr ? server.location : "";
}

// Without the setting each start registers anew. An attempt that was in vain keeps its pause even
// so, or a module that sleeps between would ask for ever after the first, short one.
bool outlasts_sleep(lwm2m_server_status status) {
    return cfg_info.per_regstatus_feat || status == STATE_REG_RETRYING ||
           status == STATE_BS_REG_RETRING || status == STATE_BS_FAILED;
}

std::uint8_t code_of(const lwm2m_server& server) {
    if (!outlasts_sleep(server.status)) return kNothingCode;
    if (server.status == STATE_DEREGISTERED) {
        return (server.changes & kDisableRequested) != 0 ? kDisabledCode : kNothingCode;
    }
    // A location that is cut would lead elsewhere: after a restart the client registers anew.
    if (server.status == STATE_REGISTERED && location_of(server).size() >= sizeof Entry::location)
        return kNothingCode;
    const auto meaning = std::ranges::find(kMeanings, server.status, &Meaning::status);
    return meaning != std::end(kMeanings) ? meaning->code : kNothingCode;
}

void note(const lwm2m_server& server, Entry& entry) {
    entry.short_id = server.id;
    entry.code = code_of(server);
    entry.is_bootstrapped = server.is_bootstrapped;
    const Words& fields = kMeanings[entry.code - 1].words;
    for (std::size_t i = 0; i < fields.size(); ++i) {
        if (fields[i] != nullptr) entry.words[i] = server.*fields[i];
    }
    if (entry.code != kRegisteredCode) return;
    entry.words[kCopyWord] = entry.words[0];
    // The power may go before the update.
    if ((server.changes & kUpdateNeeded) != 0)
        entry.words[kPauseWord] = std::max(entry.words[kPauseWord], 1u);
    std::ranges::fill(entry.location, '\0');
    location_of(server).copy(entry.location, sizeof entry.location - 1);
}

// Times of before an empty battery, and those that older firmware took from the time of day, may
// lie far ahead: what waits for them has waited long enough.
void forget_times_ahead(lwm2m_server& server) {
    constexpr std::uint32_t kLongAgo = 1;  // 0 would be none
    const std::uint32_t now = lwm2m_gettime();
    const auto check = [](std::uint32_t& time, std::uint32_t latest) {
        if (time > latest) time = kLongAgo;
    };
    check(server.retry_start, now);
    check(server.acknowledgement_time, now);
    check(server.next_cycle_time, later(now, cfg_info.wait_time_to_trigger_next_reg_cycle));
    if (server.status == STATE_REGISTERED)
        server.registration_time = lwm2m_stored_time(server.registration_time);
}

// Unless the module has only slept, it may have another address now, at which no server finds it:
// an update tells that. Nobody knows any more what a lost one has told. Its repetition is due at
// once, unless the module has started for somebody else.
void owe_update(lwm2m_server& server) {
    if (!lwm2m_client_data.has_slept) server.changes |= kUpdateNeeded;
    if (!owes_update(server)) return;
    server.changes |= kUpdateNeeded | kUpdateWithObjects | kLifetimeChanged | kBindingChanged;
    server.update_due = lwm2m_client_data.next_turn;
}

// Older firmware has talked to the server meanwhile. It has not kept who observes applications'
// objects since.
bool is_of_older_firmware(const Entry& entry) {
    const std::uint32_t copy = entry.words[kCopyWord];
    return entry.code == kRegisteredCode && copy != 0 && copy != entry.words[0];
}

bool restore(const Entry& entry, lwm2m_server& server) {
    if (entry.code == 0 || entry.code > kLastCode) return false;
    const Meaning& meaning = kMeanings[entry.code - 1];
    if (!outlasts_sleep(meaning.status) || is_of_older_firmware(entry)) return true;
    server.is_bootstrapped = entry.is_bootstrapped == 1;
    server.status = meaning.status;
    for (std::size_t i = 0; i < meaning.words.size(); ++i) {
        if (meaning.words[i] != nullptr) server.*meaning.words[i] = entry.words[i];
    }
    forget_times_ahead(server);
    if (entry.code == kDisabledCode) server.changes |= kDisableRequested;
    if (entry.code == kRegisteredCode) {
        lwm2m_free(server.location);
        server.location = lwm2m_strdup(entry.location);
        owe_update(server);
    }
    if (!lwm2m_client_data.has_slept) retry_at_once(server);
    return true;
}

bool read_count(File& file, std::uint32_t* count) {
    std::uint8_t bytes[kCountSize];
    if (file.read(bytes) != File::Read::kWhole) return false;
    *count = ByteReader(bytes).le32();
    return true;
}

bool holds(const File& file, std::uint32_t count) {
    efs_stat_buf status;
    return count == 0 || (efs_fstat(file.descriptor(), &status) == 0 &&
                          count <= (status.size - kCountSize) / kEntrySize);
}

// The file's bytes, with room for one more entry.
struct Content {
    std::span<std::uint8_t> entry(std::uint32_t index) const {
        return {bytes.get() + kCountSize + index * kEntrySize, kEntrySize};
    }
    std::span<std::uint8_t> whole() const { return {bytes.get(), kCountSize + count * kEntrySize}; }

    heap::Ptr<std::uint8_t> bytes;  // null on failure
    std::uint32_t count = 0;
};

Content read_content() {
    File file(kStatusFile, kEfsRead);
    Content content;
    if (!file.is_open() && file_exists(kStatusFile)) {
        LWM2M_LOG(ERROR, "failed to open m2m_regstatus file \n");
        return {};
    }
    if (file.is_open()) read_count(file, &content.count);
    if (!holds(file, content.count)) {
        LWM2M_LOG(ERROR, "m2m_regstatus is damaged, and begins anew\n");
        content.count = 0;
    }
    content.bytes.reset(
        static_cast<std::uint8_t*>(heap::calloc(1, content.whole().size() + kEntrySize)));
    if (!content.bytes) {
        LWM2M_LOG(ERROR, "Failed to update regstatus\n");
        return {};
    }
    const auto entries = content.whole().subspan(kCountSize);
    if (entries.empty() || file.read(entries) == File::Read::kWhole) return content;
    LWM2M_LOG(ERROR, "Failed to read regstatus cfg while updating\n");
    return {};
}

}  // namespace

void lwm2m_carrier_update_regstatus(const lwm2m_server* server) {
    if (server == nullptr) return LWM2M_LOG(ERROR, "Passed null args\n");
    Content content = read_content();
    if (!content.bytes) return;

    std::uint32_t index = 0;
    while (index < content.count && Entry(content.entry(index)).short_id != server->id) ++index;
    if (index == content.count) ++content.count;
    Entry entry(content.entry(index));
    note(*server, entry);
    std::array<std::uint8_t, kEntrySize> bytes{};
    entry.write(bytes);
    if (std::ranges::equal(bytes, content.entry(index))) return;  // spares the flash
    std::ranges::copy(bytes, content.entry(index).begin());
    ByteWriter(content.whole()).le32(content.count);
    if (efs_put(kStatusFile, content.bytes.get(), content.whole().size(),
                kEfsCreate | kEfsDirectories, kStatusFileMode) != 0) {
        LWM2M_LOG(ERROR, "Failed to update regstatus\n");
    }
}

int lwm2m_carrier_read_regstatus(lwm2m_context* context) {
    if (context == nullptr) return LWM2M_LOG(ERROR, "Passed null args\n"), -1;
    File file(kStatusFile, kEfsRead);
    if (!file.is_open()) return LWM2M_LOG(ERROR, "failed to open m2m_regstatus file \n"), -1;
    std::uint32_t count = 0;
    if (!read_count(file, &count))
        return LWM2M_LOG(ERROR, "Unabled to read count from regstatus cfg\n"), -1;

    for (std::uint32_t index = 0; index < count; ++index) {
        std::uint8_t bytes[kEntrySize];
        if (file.read(bytes) != File::Read::kWhole)
            return LWM2M_LOG(ERROR, "Failed to read regstatus for %u", index), -1;
        const Entry entry(bytes);
        lwm2m_server* const server = find_record(context, entry.short_id);
        if (server == nullptr) {
            LWM2M_LOG(ERROR, "Server not found \n");
            continue;
        }
        if (!restore(entry, *server))
            return LWM2M_LOG(ERROR, "regstatus cfg file is tainted\n"), -1;
        vote(context, server);
    }
    return 0;
}
