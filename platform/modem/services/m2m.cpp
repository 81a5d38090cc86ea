// The module maker's service: internal commands, NV items, and what the AT parser does.
#include "platform/modem/services/m2m.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <map>
#include <utility>

#include "platform/log/log.h"
#include "platform/modem/services/selection.h"
#include "platform/modem/services/service.h"
#include "platform/modem/services/store.h"
#include "platform/modem/sms/pdu.h"

namespace modem {
namespace {

enum Code : std::uint32_t {
    kI2cWrite = 1,
    kI2cRead = 2,
    kMultiplexerClosed = 20,
    kWs46 = 21,
    kLteMode = 22,
    kSwitchFirmware = 23,
};

constexpr std::uint32_t kTimeZone = 2843;

constexpr struct {
    std::uint32_t id;
    std::uint16_t size;
} kNvItems[] = {
    {kTimeZone, 2},                // of the clock
    {50044, 45},                   // alarm
    {50107, 4},                    // the operator's agent; empty: none
    {50108, 1},                    // daylight saving
    {50155, 195},   {50200, 585},  // three texts for each of three sections
};

// A device on the modem's own bus, with one byte at each of its registers.
class I2cMemory {
  public:
    // SDA pin, SCL pin, address, register, count and, when writing, the data in hexadecimal digits.
    bool read(std::string_view line, std::string* answer) const {
        Place place;
        if (!place.read(line) || !line.empty()) return false;
        *answer = hexadecimal(std::span(bytes_).subspan(place.at, place.count));
        return true;
    }
    bool write(std::string_view line) {
        Place place;
        if (!place.read(line)) return false;
        Words data(line);
        const Bytes bytes = data.hex();
        if (!data.ok() || !data.at_end() || bytes.size() != place.count) return false;
        std::ranges::copy(bytes, bytes_.begin() + place.at);
        return true;
    }

  private:
    struct Place {
        unsigned at = 0, count = 0;

        bool read(std::string_view& line) {
            constexpr unsigned kAddress = 0x50;
            unsigned ignored, address;
            return number(line, ignored, 10) && number(line, ignored, 10) &&
                   number(line, address, 16) && number(line, at, 16) && number(line, count, 10) &&
                   address == kAddress && at <= 256 && count <= 256 - at;
        }
        static bool number(std::string_view& line, unsigned& value, int base) {
            const std::string_view digits = line.substr(0, line.find(','));
            line.remove_prefix(std::min(digits.size() + 1, line.size()));
            const char* end = digits.data() + digits.size();
            const auto read = std::from_chars(digits.data(), end, value, base);
            return read.ec == std::errc{} && read.ptr == end;
        }
    };

    std::array<std::uint8_t, 256> bytes_{};
};

class M2m : public NamedService {
  public:
    M2m() : NamedService("m2m", kM2mService) {
        on(kM2mRegister, [this](Client& client, const m2m_register_req&, m2m_register_resp&) {
            client.want(kM2mParserState);
            client.want(kM2mLevel);
            for (const auto& [what, change] : untold_) indicate(client, kM2mParserState, change);
            untold_.clear();
        });
        on(kM2mInternalCommand, [this](const m2m_command_req& in, m2m_command_resp& out) {
            std::string answer;
            out.answer.result = run(in.command.code, in.command.line, &answer) ? 0 : 1;
            put_text(out.answer.line, answer);
        });
        on(kM2mPortMode, [this](const m2m_port_mode_req& in, m2m_port_mode_resp& out) {
            constexpr std::uint32_t kSet = 1;
            const std::uint32_t index = in.operation.port - kFirstAtPort;
            if (index >= port_modes_.size()) return;  // the caller sees that its port is not named
            if (in.operation.operation == kSet) port_modes_[index] = 1;
            out.mode = {in.operation.port, port_modes_[index]};
        });
        on(kM2mLevel, [this](const m2m_level_req& in, m2m_level_resp& out) {
            out.answer = {in.marker, state().level, dtr_};
        });
        on(kM2mPortNotice, [](const m2m_notice_req& in, m2m_notice_resp& out) {
            out.answer.value = in.notice.value;
        });
        answer_nv();
        step("answer", [this](Words& words) -> Action {
            const auto code = static_cast<std::uint32_t>(words.number(0, kSwitchFirmware));
            return [this, code, text = words.rest()] { answers_[code] = text; };
        });
    }

    void tell_parser_state(std::uint32_t port, m2m_parser_state now, std::uint32_t value) {
        const m2m_parser_state_ind change{{port, now, value}};
        const bool has_listener = std::ranges::any_of(
            clients(), [](const auto& client) { return client.second->wants(kM2mParserState); });
        if (has_listener) return indicate(kM2mParserState, change);
        // States come in pairs that undo each other: the latest of each pair counts. That of
        // running commands is told last.
        untold_[{port, -static_cast<int>(now / 2)}] = change;
    }

    int zone() { return static_cast<std::int16_t>(ByteReader(std::span(nv_[kTimeZone])).le16()); }
    bool set_zone(int quarters) {
        Bytes content(2);
        ByteWriter(std::span(content)).le16(static_cast<std::uint16_t>(quarters));
        return write_item(nv_.find(kTimeZone), std::move(content));
    }

    void tell_dtr(bool on) {
        if (dtr_ == on) return;
        dtr_ = on;
        constexpr std::int32_t kOnlyDtr = -1;
        indicate(kM2mLevel, m2m_level_ind{{kOnlyDtr, dtr_}});
    }

  private:
    void changed(Change change) override {
        if (change == Change::kMode) indicate(kM2mLevel, m2m_level_ind{{state().level, dtr_}});
    }

    bool run(std::uint32_t code, std::string_view line, std::string* answer) {
        if (const auto scripted = answers_.find(code); scripted != answers_.end()) {
            *answer = scripted->second;
            return true;
        }
        switch (code) {
            case kI2cWrite:
                return i2c_.write(line);
            case kI2cRead:
                return i2c_.read(line, answer);
            case kMultiplexerClosed:
                return true;
            case kWs46:
                if (line == "?") *answer = "+WS46: " + std::to_string(ws46());
                return !answer->empty();
            case kLteMode:
                if (line == "?") *answer = "#WS46: " + std::to_string(lte_mode());
                return !answer->empty();
            case kSwitchFirmware:
                log_line("modem: automatic firmware switch %.8s", std::string(line).c_str());
                *answer = "OK";
                return true;
            default:
                return false;
        }
    }

    void answer_nv() {
        for (const auto& item : kNvItems) {
            Bytes content = kept(file_of(item.id)).value_or(Bytes{});
            content.resize(item.size);
            nv_[item.id] = std::move(content);
        }
        on(kM2mReadNv, [this](const m2m_nv_read_req& in, m2m_nv_read_resp& out) {
            const auto item = find(in.piece.present, in.piece.item);
            if (item == nv_.end()) {
                out.piece.error = kPcxErrorBadArgument;
                return;
            }
            const Bytes& content = item->second;
            out.piece.length = std::min<std::uint32_t>(in.piece.length, content.size());
            std::copy_n(content.begin(), out.piece.length, out.piece.data);
        });
        on(kM2mWriteNv, [this](const m2m_nv_write_req& in, m2m_nv_write_resp& out) {
            const auto item = find(in.piece.present, in.piece.item);
            if (item == nv_.end() || in.piece.data_count > item->second.size()) {
                out.piece.error = kPcxErrorBadArgument;
                return;
            }
            Bytes content = item->second;
            std::copy_n(in.piece.data, in.piece.data_count, content.begin());
            if (!write_item(item, std::move(content))) {
                out.piece.error = kPcxErrorRefused;
                return;
            }
            out.piece.length = in.piece.data_count;
        });
        setting("nv", [this](Words& words) -> Action {
            const auto item = nv_.find(static_cast<std::uint32_t>(words.number(0, 0xFFFF)));
            Bytes content = words.hex();
            if (item == nv_.end() || content.size() > item->second.size()) return nullptr;
            content.resize(item->second.size());
            return [item, content] {
                item->second = content;
                keep(file_of(item->first), content);
            };
        });
        on(kM2mGetNvSize, [this](const m2m_nv_size_req& in, m2m_nv_size_resp& out) {
            const auto item = find(true, in.item);
            if (item == nv_.end()) {
                out.answer.error = kPcxErrorBadArgument;
            } else {
                out.answer.size = item->second.size();
            }
        });
    }

    using Items = std::map<std::uint32_t, Bytes>;
    Items::iterator find(bool present, std::uint32_t id) {
        return present ? nv_.find(id) : nv_.end();
    }
    static bool write_item(Items::iterator item, Bytes content) {
        if (!keep(file_of(item->first), content)) return false;
        item->second = std::move(content);
        return true;
    }
    static std::string file_of(std::uint32_t id) { return "nv_" + std::to_string(id); }

    Items nv_;
    I2cMemory i2c_;
    std::array<std::uint32_t, 6> port_modes_{};
    std::map<std::uint32_t, std::string> answers_;  // of scripts
    std::uint32_t dtr_ = 0;
    // Each port's latest changes while nobody listened.
    std::map<std::pair<std::uint32_t, int>, m2m_parser_state_ind> untold_;
};

M2m& m2m() {
    static M2m& service = *new M2m;
    return service;
}

}  // namespace

NamedService& m2m_service() { return m2m(); }

void tell_parser_state(std::uint32_t port, m2m_parser_state state, std::uint32_t value) {
    m2m().tell_parser_state(port, state, value);
}

void tell_dtr(bool on) { m2m().tell_dtr(on); }

int module_zone() { return m2m().zone(); }
bool set_module_zone(int quarters) { return m2m().set_zone(quarters); }

}  // namespace modem
