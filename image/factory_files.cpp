#include "image/factory_files.h"

#include <cctype>
#include <optional>
#include <set>
#include <string>
#include <string_view>

#include "core/debugtrace/agent/agent.h"
#include "m2m/lwm2m/base/factory.h"
#include "m2m/m2mb/ini/ini.h"
#include "platform/bytes/bytes.h"
#include "platform/flash/files.h"
#include "platform/flash/nand/nand.h"
#include "platform/hw/entropy.h"
#include "platform/log/log.h"

namespace {

// ---- Where things go

struct Place {
    bool (*has)(const char* name);
    bool (*write)(const char* name, std::string content);
};

// A file that cannot be looked at just now counts as there: nothing may take its place.
bool has_file(const char* path) {
    flash::Status status;
    return flash::status(flash::Path(path), &status) != fs_error::kNotFound;
}

std::optional<std::string> read_file(const char* path) {
    flash::Status status;
    flash::FilePtr file;
    if (flash::status(flash::Path(path), &status) != fs_error::kNone ||
        flash::open(flash::Path(path), {}, &file) != fs_error::kNone) {
        return std::nullopt;
    }
    std::string content(status.size, '\0');
    std::uint32_t done = 0;
    if (flash::read(*file, 0, content.data(), content.size(), &done) != fs_error::kNone ||
        done != content.size()) {
        return std::nullopt;
    }
    return content;
}

bool write_file(const char* path, std::string content) {
    constexpr flash::Create kNew{.missing = true, .directories = true, .permissions = 0660};
    return flash::replace(flash::Path(path), content.data(), content.size(), kNew) ==
           fs_error::kNone;
}

// The first page comes last.
bool write_partition(const char* name, std::string content) {
    const std::uint32_t pages = (content.size() + nand::kPageSize - 1) / nand::kPageSize;
    content.resize(pages * nand::kPageSize, '\xFF');
    const bool was_begun = nand::exists(name);
    nand::Partition* partition = nand::open(name);
    if (partition == nullptr || pages > partition->pages()) return false;
    for (std::uint32_t page = 0; was_begun && page < pages; page += nand::kBlockPages) {
        if (partition->erase(page / nand::kBlockPages) != nand::Result::kDone) return false;
    }

    const std::string blank(nand::kPageSize, '\xFF');
    for (std::uint32_t page = pages; page-- != 0;) {
        const char* data = content.data() + page * nand::kPageSize;
        if (std::string_view(data, nand::kPageSize) != blank &&
            partition->program(page, 1, data) != nand::Result::kDone)
            return false;
    }
    return true;
}

constexpr Place kFile{has_file, write_file};
constexpr Place kPartition{[](const char* name) { return nand::exists(name); }, write_partition};

// ---- What they hold

constexpr std::uint16_t kRecordMark = 0xFEDC;

// The items are those of m2m/m2mb/info/ico.h. Far behind them is the list of an operator's files,
// which may not be empty: its one entry has no type.
std::string factory_record() {
    constexpr std::size_t kSize = 992, kIdentifierAt = 7, kVariantAt = 37;
    constexpr std::size_t kOperatorItemsAt = 0x100000;
    constexpr std::uint32_t kOperatorItems = 0xA5A5BEEF;
    constexpr std::uint8_t kVersion = 2, kVariant = 1;
    std::string record(kSize, '\0');
    ByteWriter out(record.data(), record.size());
    out.le16(kRecordMark);
    out.u8(kVersion);
    out.fill(0, kIdentifierAt - out.size());
    out.text(hw::random_bytes(8));
    out.fill(0, kVariantAt - out.size());
    out.u8(kVariant);

    record.resize(kOperatorItemsAt, '\xFF');
    char list[nand::kPageSize] = {};
    ByteWriter entries(list, sizeof list);
    entries.le32(kOperatorItems);
    entries.le32(1);
    return record.append(list, sizeof list);
}

// False when the very first start was cut short: then there are no other files yet either. With
// them, an update may be rewriting the partition.
bool has_factory_record() {
    if (has_file(kDebugAgentScript)) return true;
    std::uint8_t page[nand::kPageSize] = {};
    const nand::Partition* const partition = nand::open("ico");
    return partition == nullptr || (partition->read(0, 1, page) <= nand::Result::kCorrected &&
                                    ByteReader(page, sizeof page).le16() == kRecordMark);
}

// Letters and digits.
std::string random_text(std::size_t length) {
    std::string text;
    while (text.size() < length) {
        for (const unsigned char byte : hw::random_bytes(4 * length)) {
            if (byte < 0x80 && std::isalnum(byte)) text += static_cast<char>(byte);
        }
    }
    return text.substr(0, length);
}

std::string random_digits(std::string_view digits, std::size_t length) {
    std::string text;
    for (const unsigned char byte : hw::random_bytes(length)) text += digits[byte % digits.size()];
    return text;
}

std::string random_hex(std::size_t bytes) { return random_digits("0123456789abcdef", 2 * bytes); }
std::string random_att_text() { return random_digits("0123456789ABCDEF", 16); }
std::string secure_server() { return "coaps://10.0.2.2:5684"; }

// The LwM2M agents' secrets. A file from an older build gets those that it lacks.
struct Secret {
    const char* key;
    std::string (*value)();
};
constexpr Secret kAgentSecrets[] = {
    {"STORAGE_CIPHER", [] { return random_text(35); }},
    {"PSK_CONSTANT", [] { return random_hex(3); }},
    {"SMS_CONSTANT", [] { return random_hex(5); }},
    {"DEFAULT_PSK", [] { return random_hex(17).substr(1); }},
    {"ATT_IDENTITY_0", random_att_text},
    {"ATT_PSK_0", random_att_text},
    {"ATT_IDENTITY_1", random_att_text},
    {"ATT_PSK_1", random_att_text},
    {"ATT_IDENTITY_2", random_att_text},
    {"ATT_PSK_2", random_att_text},
    {"VZW_PSK_PREFIX", [] { return random_text(5); }},
    {"VZW_BOOTSTRAP_TEXT", [] { return random_text(10) + ".net"; }},
    {"VZW_DIAG_SUFFIX", [] { return random_digits("0123456789", 3); }},
    {"STS_SERVER_0", secure_server},
    {"STS_SERVER_10", secure_server},
    {"STS_SERVER_11", secure_server},
    {"STS_SERVER_12", [] { return std::string("coap://10.0.2.2:5683"); }},
    {"STS_SERVER_20", secure_server},
};

std::string missing_agent_secrets(std::string_view text) {
    std::set<std::string> keys;
    const auto note = [](void* found, const char*, const char* key, const char*) {
        static_cast<std::set<std::string>*>(found)->insert(key);
        return true;
    };
    m2mb_ini_parse_fd(text, note, &keys, M2MB_INI_EXTENDED);
    std::string lines;
    for (const auto& [key, value] : kAgentSecrets) {
        if (!keys.contains(key)) lines += key + ('=' + value()) + '\n';
    }
    return lines;
}

std::string agent_secrets() {
    std::string text = read_file(lwm2m::kFactoryFile).value_or("[LWM2M]");
    if (!text.ends_with('\n')) text += '\n';
    return text + missing_agent_secrets(text);
}

// A file that cannot be read is left alone: stored keys may depend on it.
bool has_agent_secrets() {
    const std::optional<std::string> text = read_file(lwm2m::kFactoryFile);
    return !text || missing_agent_secrets(*text).empty();
}

// The platform's LwM2M client, for somebody who tries it by hand: it registers with this computer
// at every start, tries again soon, and never falls asleep.
std::string client_accounts() {
    return R"({"bn":"/0/0/","e":[{"n":"0","sv":"coap://10.0.2.2:5683"},{"n":"1","bv":false},)"
           R"({"n":"2","v":3},{"n":"10","v":101}]})"
           "\n"
           R"({"bn":"/1/0/","e":[{"n":"0","v":101},{"n":"1","v":200},{"n":"6","bv":true},)"
           R"({"n":"7","sv":"UQ"}]})"
           "\n";
}

std::string client_settings() {
    return "{ACK_TIMEOUT=300;PER_REGSTATUS_FEAT=0;WAIT_TIME_TO_TRIGGER_NEXT_REG_CYCLE=30;"
           "APN_SECRET=" +
           random_text(8) + ";}\n";
}

// ---- The table. A file's row is {kFile, "/datatx/name.ini", content}.

struct Row {
    Place place;
    const char* name;
    std::string (*content)();  // asked only when it is written, so it may draw at random
    bool (*is_complete)() = [] { return true; };  // what is there already
};
constexpr Row kFactoryFiles[] = {
    {kPartition, "ico", factory_record, has_factory_record},
    {kFile, kDebugAgentScript, [] { return std::string("# What to trace from the start on\n"); }},
    {kFile, lwm2m::kFactoryFile, agent_secrets, has_agent_secrets},
    {kFile, "/datatx/bootstrap.ini", client_accounts},
    {kFile, "/datatx/lwm2m_cfg", client_settings},
};

}  // namespace

void factory_files_provision() {
    for (const Row& row : kFactoryFiles) {
        if (row.place.has(row.name) && row.is_complete()) continue;
        if (row.place.write(row.name, row.content())) continue;
        log_line("factory data %s cannot be written", row.name);
    }
}
