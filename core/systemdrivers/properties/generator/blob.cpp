/*
 * Packs the devices' properties into one blob and prints it as C++ source. build passes each
 * device to Builder::add, which fills separate sections for names, texts, bytes, words and blocks,
 * with offsets that count within a section. The sections' sizes are known only in finish, which
 * joins them behind a header of their offsets and turns block offsets into places in the blob.
 * source_of then writes out the blob, the structures kept beside it and the table of named
 * devices.
 */
#include "core/systemdrivers/properties/generator/blob.h"

#include <cstdio>
#include <map>
#include <set>

#include "core/systemdrivers/dal/dal.h"
#include "core/systemdrivers/properties/format.h"

namespace devices {
namespace {

using namespace property_blob;

// Lowest byte first, whatever machine runs the build: 0x12345678 becomes 78 56 34 12.
void put_word(Bytes& out, std::uint32_t value) {
    for (int shift = 0; shift < 32; shift += 8)
        out.push_back(static_cast<std::uint8_t>(value >> shift));
}

// Pads with zeros to a multiple of 4: a size of 5 becomes 8, and 8 stays.
void align(Bytes& out) { out.resize((out.size() + 3) & ~std::size_t{3}); }

// NUL-terminated texts, each kept once.
class Texts {
  public:
    std::uint32_t offset(const std::string& text) {
        // The current end is only a candidate: for a known text try_emplace keeps the first
        // offset. The texts "ab", "c", "ab" give 0, 3, 0.
        const auto [known, is_new] = offsets_.try_emplace(text, bytes.size());
        if (is_new) bytes.insert(bytes.end(), text.c_str(), text.c_str() + text.size() + 1);
        return known->second;
    }
    Bytes bytes;

  private:
    std::map<std::string, std::uint32_t> offsets_;
};

// The devices are added first, then finish runs once. Sections only grow at their end, so offsets
// already given out stay valid.
class Builder {
  public:
    // Returns the block's offset from the first block.
    std::uint32_t add(const Device& device) {
        const auto start = static_cast<std::uint32_t>(blocks_.size());
        std::size_t variants = 0;
        if (!device.variants.empty()) {
            put_tag(kWords, kVariants);
            put_word(blocks_, static_cast<std::uint32_t>(words_.size()));
            put_word(words_, static_cast<std::uint32_t>(device.variants.size()));
            variants = words_.size();
            // Room is taken now because put_block may add lists of its own to words_, and a
            // variant's offset is known only when its block is reached. An index marks the place,
            // as growth may move the bytes.
            words_.resize(words_.size() + 4 * device.variants.size());
        }
        put_block(device.properties);
        for (const Variant& variant : device.variants) {
            // Version in the upper half, offset from the device's start in the lower. If the main
            // block holds one number, the variants record, the number and the end mark take 8 + 8
            // + 4 bytes, so a first variant of version 2 gives 0x00020014.
            const std::uint32_t entry =
                variant.version << 16 | static_cast<std::uint32_t>(blocks_.size() - start);
            for (int shift = 0; shift < 32; shift += 8) {
                words_[variants++] = static_cast<std::uint8_t>(entry >> shift);
            }
            put_block(variant.properties);
        }
        return start;
    }

    Directory finish(const std::vector<Device>& devices, const std::vector<std::uint32_t>& starts) {
        std::uint32_t numbered = 0;
        for (const Device& device : devices) numbered += device.name.empty();

        // These three sections can end on an odd byte; words_ and blocks_ grow by whole words and
        // need no padding.
        align(names_.bytes);
        align(texts_.bytes);
        align(bytes_);
        // Six header words, then an id and a block for each device without a name. With one such
        // device and 10 bytes of names, padded to 12, names start at 32 and texts at 44.
        const std::uint32_t names = 24 + 8 * numbered;
        const auto texts = static_cast<std::uint32_t>(names + names_.bytes.size());
        const auto bytes = static_cast<std::uint32_t>(texts + texts_.bytes.size());
        const auto words = static_cast<std::uint32_t>(bytes + bytes_.size());
        const auto blocks = static_cast<std::uint32_t>(words + words_.size());
        const auto size = static_cast<std::uint32_t>(blocks + blocks_.size());

        Directory result{{}, {}, structures_};
        for (const std::uint32_t word : {size, names, texts, bytes, words, numbered}) {
            put_word(result.blob, word);
        }
        for (std::size_t i = 0; i < devices.size(); ++i) {
            const std::uint32_t block = blocks + starts[i];
            if (devices[i].name.empty()) {
                put_word(result.blob, devices[i].id);
                put_word(result.blob, block);
            } else {
                result.named.push_back({devices[i].name, block});
            }
        }
        // The order has to match the offsets computed above.
        for (const Bytes* section : {&names_.bytes, &texts_.bytes, &bytes_, &words_, &blocks_}) {
            result.blob.insert(result.blob.end(), section->begin(), section->end());
        }
        return result;
    }

  private:
    void put_tag(std::uint32_t type, const std::string& name) {
        // Type in the top byte, name offset in the lower 24 bits: a number whose name is at 0x30
        // gets 0x02000030.
        put_word(blocks_, type << 24 | names_.offset(name));
    }

    void put_block(const std::vector<Property>& properties) {
        for (const Property& property : properties) {
            std::visit([&](const auto& value) { put(property.name, value); }, property.value);
        }
        put_word(blocks_, kEndOfBlock);
    }

    void put(const std::string& name, std::uint32_t value) {
        put_tag(kNumber, name);
        put_word(blocks_, value);
    }
    void put(const std::string& name, const std::string& value) {
        put_tag(kText, name);
        put_word(blocks_, texts_.offset(value));
    }
    void put(const std::string& name, const Words& value) {
        put_tag(kWords, name);
        put_word(blocks_, static_cast<std::uint32_t>(words_.size()));
        // The count comes first, in words and not bytes: {5, 6} is stored as the words 2, 5, 6.
        put_word(words_, static_cast<std::uint32_t>(value.size()));
        for (const std::uint32_t word : value) put_word(words_, word);
    }
    void put(const std::string& name, const Bytes& value) {
        put_tag(kBytes, name);
        put_word(blocks_, static_cast<std::uint32_t>(bytes_.size()));
        // Here the length is a single byte: {7, 8} is stored as 02 07 08.
        bytes_.push_back(static_cast<std::uint8_t>(value.size()));
        bytes_.insert(bytes_.end(), value.begin(), value.end());
    }
    void put(const std::string& name, const Structure& value) {
        put_tag(kStructure, name);
        // Structures stay outside the blob. The record holds an index, which stays right because
        // source_of prints them in this order.
        put_word(blocks_, static_cast<std::uint32_t>(structures_.size()));
        structures_.push_back(value);
    }

    Texts names_;
    Texts texts_;
    Bytes bytes_;
    Bytes words_;
    Bytes blocks_;
    std::vector<Structure> structures_;
};

template <typename... Arguments>
std::string print(const char* format, Arguments... arguments) {
    char line[400];
    std::snprintf(line, sizeof line, format, arguments...);
    return line;
}

// Devices whose names share a hash point to one list of their positions in kNamed, so the entries
// must keep the order of `named`. If 1 and 4 collide, both get the count 2 and the list {1, 4}; a
// device alone with its hash gets 0 and nullptr.
std::string named_devices(const std::vector<NamedDevice>& named) {
    std::map<std::uint32_t, std::vector<std::size_t>> by_hash;
    for (std::size_t i = 0; i < named.size(); ++i) {
        by_hash[dal_name_hash(named[i].name.c_str())].push_back(i);
    }

    std::string lists;
    std::string entries;
    for (const auto& [hash, indexes] : by_hash) {
        if (indexes.size() == 1) continue;
        lists += print("constexpr std::uint32_t kSame_%08x[] = {", hash);
        for (const std::size_t index : indexes) lists += std::to_string(index) + ", ";
        lists += "};\n";
    }
    for (const NamedDevice& device : named) {
        const std::uint32_t hash = dal_name_hash(device.name.c_str());
        const std::size_t same = by_hash[hash].size();
        entries +=
            print("    {\"%s\", 0x%08x, 0x%x, nullptr, ", device.name.c_str(), hash, device.block);
        entries += same == 1 ? "0, nullptr},\n" : print("%zu, kSame_%08x},\n", same, hash);
    }
    return lists + "constexpr DalStringDevice kNamed[] = {\n" + entries + "    {}};\n";
}

}  // namespace

Directory build(const std::vector<Device>& devices) {
    Builder builder;
    std::vector<std::uint32_t> starts;
    for (const Device& device : devices) starts.push_back(builder.add(device));
    return builder.finish(devices, starts);
}

std::string source_of(const Directory& directory) {
    // A set, so that a header shared by several structures is included once.
    std::set<std::string> headers = {"core/systemdrivers/properties/chips.h"};
    std::string structures;
    for (const Structure& structure : directory.structures) {
        headers.insert(structure.header);
        structures += "    {sizeof " + structure.object + ", &" + structure.object + "},\n";
    }

    std::string out = "// Made from the .device files.\n";
    for (const std::string& header : headers) out += "#include \"" + header + "\"\n";
    out += "\nnamespace {\n\nalignas(4) constexpr std::uint8_t kBlob[] = {";
    for (std::size_t i = 0; i < directory.blob.size(); ++i) {
        out += print(i % 16 == 0 ? "\n    %u," : "%u,", directory.blob[i]);
    }
    // The empty last entry keeps the array valid when there are no structures, since C++ has no
    // arrays of size 0.
    out += "};\n\nconstexpr DalPropStruct kStructures[] = {\n" + structures + "    {}};\n\n";
    out += named_devices(directory.named);
    // The count leaves out the empty entry that ends kNamed.
    out += print("\nconstexpr DALPROP_PropsInfo kInfo = {kBlob, kStructures, %zu, kNamed};\n\n",
                 directory.named.size());
    out +=
        "}  // namespace\n\nconst DalPropChip dal_property_chips[] = {{0x2013, &kInfo, {}}, {}};\n";
    return out;
}

}  // namespace devices
