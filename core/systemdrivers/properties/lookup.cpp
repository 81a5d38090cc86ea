#include "core/systemdrivers/properties/lookup.h"

#include <cstdarg>
#include <cstdio>
#include <cstring>

#include "core/systemdrivers/properties/format.h"
#include "platform/bytes/bytes.h"

void (*dal_property_debug)(const char* reason);

namespace {

using namespace property_blob;

// Word offsets of the blob's header.
constexpr std::uint32_t kNames = 4;
constexpr std::uint32_t kTexts = 8;
constexpr std::uint32_t kByteSequences = 12;
constexpr std::uint32_t kWordSequences = 16;
constexpr std::uint32_t kDeviceCount = 20;
constexpr std::uint32_t kDevices = 24;

std::uint32_t word(const std::uint8_t* blob, std::uint32_t offset) {
    return ByteReader(blob + offset, 4).le32();
}

// One property: the tag and where its value stands.
class Record {
  public:
    Record(const DALPROP_PropsInfo& info, std::uint32_t offset)
        : info_(info), blob_(info.blob), value_(offset + 4), tag_(word(blob_, offset)) {}

    bool ends_block() const { return tag_ == kEndOfBlock; }
    std::uint32_t type() const { return tag_ >> 24; }

    bool is(const char* name, std::uint32_t id) const {
        const std::uint32_t key = tag_ & 0x7FFFFF;
        return name == nullptr ? key == id : std::strcmp(text(kNames, key), name) == 0;
    }

    // Offset of the next record, 0 when this one's length is not known.
    std::uint32_t next() const {
        switch (type()) {
            case kNumber:
            case kText:
            case kStructure:
            case kWords:
            case kBytes:
                return value_ + 4;
            case kInlineBytes:
                return value_ + ((blob_[value_] + 2 + 3) & ~3u);
        }
        return 0;
    }

    bool read(DalPropVar* out) const {
        const std::uint32_t content = word(blob_, value_);
        switch (type()) {
            case kNumber:
                out->type = DalPropType::kNumber;
                out->size = 4;
                out->number = content;
                return true;
            case kInlineBytes:
                return bytes(blob_ + value_, out);
            case kText:
                out->type = DalPropType::kText;
                out->text = text(kTexts, content);
                out->size = static_cast<std::uint32_t>(std::strlen(out->text));
                return true;
            case kStructure:
                out->type = DalPropType::kWordsOrStructure;
                out->size = info_.structures[content].size;
                out->structure = info_.structures[content].data;
                return true;
            case kWords: {
                const std::uint8_t* sequence = blob_ + word(blob_, kWordSequences) + content;
                out->type = DalPropType::kWordsOrStructure;
                out->size = word(sequence, 0) + 1;
                out->words = reinterpret_cast<const std::uint32_t*>(sequence + 4);
                return true;
            }
            case kBytes:
                return bytes(blob_ + word(blob_, kByteSequences) + content, out);
        }
        return false;
    }

  private:
    const char* text(std::uint32_t section, std::uint32_t offset) const {
        return reinterpret_cast<const char*>(blob_ + word(blob_, section) + offset);
    }

    static bool bytes(const std::uint8_t* counted, DalPropVar* out) {
        out->type = DalPropType::kBytes;
        out->size = counted[0] + 1u;
        out->bytes = counted + 1;
        return true;
    }

    const DALPROP_PropsInfo& info_;
    const std::uint8_t* blob_;
    std::uint32_t value_;
    std::uint32_t tag_;
};

// The block that holds for this version of the chip: a variant's, else the device's own.
std::uint32_t block_for(const DalPropHandle& handle, std::uint32_t chip_version) {
    const Record first(*handle.info, handle.block);
    if (first.ends_block() || first.type() != kWords || !first.is(kVariants, 0))
        return handle.block;

    DalPropVar variants;
    first.read(&variants);
    const auto* entries = reinterpret_cast<const std::uint8_t*>(variants.words);
    for (std::uint32_t i = 0; i + 1 < variants.size; ++i) {
        const std::uint32_t entry = word(entries, 4 * i);
        if (entry >> 16 == chip_version) return handle.block + (entry & 0xFFFF);
    }
    return handle.block;
}

enum class Search { kFound, kAbsent, kUnreadable, kUnskippable };

unsigned address(const DALPROP_PropsInfo& info, std::uint32_t offset) {
    return static_cast<unsigned>(reinterpret_cast<std::uintptr_t>(info.blob) + offset);
}

Search search(const DALPROP_PropsInfo& info, std::uint32_t block, const char* name,
              std::uint32_t id, DalPropVar* value) {
    for (std::uint32_t offset = block;;) {
        const Record record(info, offset);
        if (record.ends_block()) return Search::kAbsent;
        value->type = static_cast<DalPropType>(record.type());
        if (record.is(name, id)) {
            if (record.read(value)) return Search::kFound;
            dal_property_failed("Unknown type- pPropVar:0x%x", address(info, offset));
            return Search::kUnreadable;
        }
        const std::uint32_t next = record.next();
        if (next == 0) {
            dal_property_failed("Unknown prop value- pPropVar:0x%x", address(info, offset));
            return Search::kUnskippable;
        }
        offset = next;
    }
}

}  // namespace

void dal_property_failed(const char* format, ...) {
    if (dal_property_debug == nullptr) return;
    char reason[160];
    std::va_list arguments;
    va_start(arguments, format);
    std::vsnprintf(reason, sizeof reason, format, arguments);
    va_end(arguments);
    dal_property_debug(reason);
}

const DALPROP_PropsInfo* dal_props_of(const DalPropChip* chips, std::uint32_t chip_id) {
    const DALPROP_PropsInfo* info = nullptr;
    for (; chips->info != nullptr; ++chips) {
        if (chips->chip_id == chip_id) info = chips->info;
    }
    return info;
}

std::uint32_t dal_property_block(const DALPROP_PropsInfo& info, std::uint32_t device) {
    const std::uint32_t count = word(info.blob, kDeviceCount);
    for (std::uint32_t i = 0; i < count; ++i) {
        const std::uint32_t entry = kDevices + 8 * i;
        if (word(info.blob, entry) == device) return word(info.blob, entry + 4);
    }
    return 0;
}

int dal_property_value(const DalPropHandle& handle, std::uint32_t chip_version, const char* name,
                       std::uint32_t id, DalPropVar* value) {
    const char* shown = name != nullptr ? name : "";
    if (handle.info == nullptr) {
        dal_property_failed("DALPROP_PropsInfo is NULL- pszName:%s", shown);
        return kDalFailure;
    }
    const auto failed = [&](const char* format) {
        dal_property_failed(format, shown, address(*handle.info, 0),
                            address(*handle.info, handle.block));
        return kDalFailure;
    };
    if (handle.info->blob == nullptr || handle.block == 0) {
        return failed(
            "pDALPropsDir or pbDevicePropsPos is NULL- pszName:%s pDALPropsDir:0x%x "
            "pbDevicePropsPos:0x%x");
    }

    const std::uint32_t block = block_for(handle, chip_version);
    Search result = search(*handle.info, block, name, id, value);
    if (result == Search::kAbsent && block != handle.block) {
        result = search(*handle.info, handle.block, name, id, value);
    }
    switch (result) {
        case Search::kFound:
            return kDalOk;
        case Search::kUnreadable:
            return kDalFailure;
        case Search::kAbsent:
            return failed("Property not found- pszName:%s pDALPropsDir:0x%x pbDevicePropsPos:0x%x");
        case Search::kUnskippable:
            return failed("SkipProp error- pszName:%s pDALPropsDir:0x%x pbDevicePropsPos:0x%x");
    }
    return kDalFailure;
}
