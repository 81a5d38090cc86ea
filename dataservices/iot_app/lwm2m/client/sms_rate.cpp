// How often a short message may reset the client or make it update: an entry for each in a file.
#include "core/storage/efs/efs.h"
#include "dataservices/iot_app/lwm2m/client/sms.h"
#include "dataservices/iot_app/lwm2m/engine/servers.h"

IOTAPP_LOG_SOURCE("lwm2mclient");

using namespace lwm2m_client;

namespace {

constexpr std::size_t kEntrySize = 12;
constexpr std::uint32_t kWindowSeconds = 3600;

struct Entry {
    // An end that is further away stems from a clock that has been set back since.
    bool lasts(std::uint32_t now) const { return now < end && end - now <= kWindowSeconds; }

    std::uint16_t left;
    std::uint32_t end;
};

std::optional<Entry> read_entry(unsigned index) {
    File file(kSmsRateFile, kEfsRead);
    if (!file.is_open())
        return LWM2M_LOG(HIGH, "No SMS rate limit File. Creating one \n"), std::nullopt;
    std::uint8_t bytes[kEntrySize];
    bool is_there = true;
    for (unsigned i = 0; is_there && i <= index; ++i)
        is_there = file.read(bytes) == File::Read::kWhole;

    ByteReader in(bytes, is_there ? sizeof bytes : 0);
    const std::uint16_t left = in.le16();
    in.skip(2);
    const Entry entry{left, in.le32()};
    LWM2M_LOG(HIGH, "Count remaining %d \n", left);
    if (in.u8() == 1) return entry;
    LWM2M_LOG(HIGH, "Entry not present in the persistence, create one\n");
    return {};
}

bool write_entry(unsigned index, const Entry& entry) {
    std::uint8_t bytes[kEntrySize] = {};
    ByteWriter out(bytes);
    out.le16(entry.left);
    out.fill(0, 2);
    out.le32(entry.end);
    out.u8(1);
    File file(kSmsRateFile, kEfsWrite | kEfsCreate);
    if (file.is_open() && file.write_record(index, bytes)) return true;
    LWM2M_LOG(ERROR, "Failed to store SMS info\n");
    return false;
}

}  // namespace

bool lwm2m_sms_rate_store(SmsOperation operation) {
    const auto index = static_cast<unsigned>(operation);
    LWM2M_LOG(HIGH, "SMS operation : %d\n", index);
    const std::uint16_t limit = operation == SmsOperation::kFactoryReset
                                    ? cfg_info.max_no_of_factory_reset_per_hour_by_sms
                                    : cfg_info.max_no_of_reg_update_per_hour_by_sms;
    if (limit == 0) return false;

    const std::uint32_t now = lwm2m_gettime();
    const std::optional<Entry> stored = read_entry(index);
    Entry entry = stored && stored->lasts(now) ? *stored : Entry{limit, later(now, kWindowSeconds)};
    if (entry.left == 0) return false;
    --entry.left;
    // The very first is allowed even if it cannot be counted.
    return write_entry(index, entry) || !stored;
}
