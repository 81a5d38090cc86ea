// What the operator of a vending machine does with its trays, at the server of one of the LwM2M
// clients: observes all, and reads, writes, executes, creates and deletes some, many of them at
// once. When all is calm, the server holds the machine's values, and the machine has heard each
// order once.
#pragma once

#include <array>
#include <map>
#include <random>
#include <set>
#include <sstream>

#include "image/testing/module.h"
#include "image/testing/scripted.h"
#include "image/testing/trays.h"
#include "platform/coap/tlv.h"

namespace testing_image {

// Plays the operator at the server and keeps accounts to compare with the machine's files. Calls
// to work and move_trays send orders through the manager, and the answers arrive later in
// callbacks that update one row for each known tray. Whatever lacks an answer is counted as unsure
// and widens what differences accepts. The accounts pass from one process to the next through
// books and take_over. Files of trays have kMostTrays slots of raw bytes, with kNoTray where there
// is none.
inline void write_trays(const std::filesystem::path& path, const std::map<int, Tray>& trays) {
    std::vector<Tray> all(kMostTrays, kNoTray);
    for (const auto& [tray, content] : trays) all.at(tray) = content;
    testing_host::write_file(
        path, {reinterpret_cast<const char*>(all.data()), sizeof(Tray) * all.size()});
}
inline std::map<int, Tray> read_trays(const std::filesystem::path& path) {
    const std::string file = testing_host::read_file(path);
    std::map<int, Tray> trays;
    // The position gives the tray's number: if a slot had 32 bytes, the one at 96 would be tray 3.
    // The file has to consist of whole slots.
    for (std::size_t at = 0; at < file.size(); at += sizeof(Tray))
        std::memcpy(&trays[at / sizeof(Tray)], &file[at], sizeof(Tray));
    std::erase_if(trays, [](const auto& one) { return !one.second.is_there(); });
    return trays;
}
// What the customer module has kept.
inline std::map<int, Tray> trays_in(const Folder& folder, const char* name) {
    return read_trays(folder.path / "flash/files/mod" / name);
}

// Callbacks hold a pointer to the object, so it must stay in place for as long as the server may
// still deliver answers.
class Vendor {
  public:
    Vendor(scripted::Manager& server, int object, unsigned seed = 1)
        : server_(server), object_(std::to_string(object)), random_(seed) {
        for (int tray = 0; tray < kTrays; ++tray) add(tray);
    }

    // Once a second, with so many orders at once.
    void work(int orders, bool executes = true) {
        if (!server_.is_registered()) return;
        int places = 4;
        for (auto& [tray, row] : rows_) {
            if (row->is_doomed && !row->is_busy) remove(tray);
            // The item leaves the set before its answer is known, so it isn't ordered twice; a
            // refusal puts it back.
            for (; places > 0 && !row->unobserved.empty(); --places)
                observe(tray, row->unobserved.extract(row->unobserved.begin()).value());
        }
        for (; orders > 0; --orders) {
            const auto row = std::next(rows_.begin(), draw(rows_.size()));
            if (!row->second->is_busy) order_something(row->first, draw(executes ? 5 : 3));
        }
    }
    // Creates some, and deletes one that it has created.
    void move_trays() {
        // The map is sorted, so this is the highest number, and the trays below kTrays are spared.
        // The mark is all that happens here: work deletes the tray once it has no order under way.
        const auto last = std::prev(rows_.end());
        if (last->first >= kTrays) last->second->is_doomed = true;
        // One tray, or up to ten in about a third of the calls. As create raises unsure_ at once,
        // trays whose answer is still due count towards kMost too.
        for (int count = draw(3) == 0 ? 10 : 1; count > 0 && rows_.size() + unsure_ < kMost;
             --count)
            create();
    }

    static inline bool was_flash_full = false;  // some changes may be refused

    // What is wrong, with the machine's trays.
    std::string differences(const std::map<int, Tray>& truth) const {
        std::ostringstream all;
        for (const auto& [tray, its_row] : rows_) {
            const Row& row = *its_row;
            const auto found = truth.find(tray);
            if (found == truth.end()) {
                all << '\n' << path_of(tray) << " is not there";
                continue;
            }
            const auto& [values, dispensed] = found->second;
            for (int item = 0; item < kItems; ++item) {
                // Where the last write is unknown, the machine's own value stands in, so just the
                // observed value is put to the test.
                const int written = row.written[item].value_or(values[item]);
                if (row.held[item] == values[item] && written == values[item]) continue;
                all << '\n'
                    << path_of(tray, item) << " is " << values[item] << ", was written as "
                    << written << ", and the server has " << row.held[item];
            }
            // With 3 executed and 1 unsure, both 3 and 4 are accepted.
            if (dispensed < row.executed || dispensed > row.executed + row.unsure) {
                all << '\n'
                    << path_of(tray) << " was executed " << row.executed << " to "
                    << row.executed + row.unsure << " times, and has heard it " << dispensed
                    << " times";
            }
        }
        // Each create or delete without an answer may have left a tray that has no row, so that
        // many more are allowed.
        if (truth.size() > rows_.size() + unsure_) {
            all << '\n' << truth.size() << " trays, and the server knows of " << rows_.size();
        }
        return all.str();
    }

    // What the server keeps, for the device's next life, which has a process of its own.
    std::string books() const {
        std::string all(reinterpret_cast<const char*>(&unsure_), sizeof unsure_);
        for (const auto& [tray, row] : rows_) {
            const Entry entry{tray, *row};
            all.append(reinterpret_cast<const char*>(&entry), sizeof entry);
        }
        return all;
    }
    void take_over(const std::string& books) {
        random_.seed(random_());
        rows_.clear();
        std::memcpy(&unsure_, books.data(), sizeof unsure_);
        for (std::size_t at = sizeof unsure_; at < books.size(); at += sizeof(Entry)) {
            Entry entry;
            std::memcpy(&entry, &books[at], sizeof entry);
            // The cast replaces the account alone. The set that add has filled stays, so the next
            // life observes all trays anew.
            static_cast<Account&>(add(entry.tray)) = entry.account;
        }
    }

  private:
    using Message = coap_kit::Message;
    using Values = std::array<int, kItems>;
    // Copied byte by byte into another process, so it must not get members that point to memory of
    // their own.
    struct Account {
        Values held{};  // by observation
        // Empty before the first write, and again after a write whose outcome is unknown.
        std::array<std::optional<int>, kItems> written;
        // The server has no answer to the latter, or has ordered them of an earlier tray with that
        // number, of whose end a host or module of the agent may hear late.
        int executed = 0, unsure = 0;
    };
    struct Entry {
        int tray;
        Account account;
    };
    struct Row : Account {
        std::set<int> unobserved;
        bool is_busy = false, is_doomed = false;
    };
    static constexpr std::uint16_t kText = 0, kTlv = 11542;
    static constexpr int kAll = -1;                   // in the place of an item
    static constexpr std::size_t kMost = kTrays + 9;  // the agent lets servers create 20 in all

    int draw(int end) { return random_() % end; }
    // Of different lengths.
    int draw_value() { return draw(2) == 0 ? draw(100) : draw(1'000'000'000); }
    std::string path_of(int tray, int item = kAll) const {
        const std::string path = object_ + '/' + std::to_string(tray);
        return item == kAll ? path : path + '/' + std::to_string(item);
    }

    // Writes the value in four bytes, highest first, whatever its size: tlv(3, 256) gives C4 03 00
    // 00 01 00.
    static std::string tlv(int id, int value) {
        std::string all = {'\xC4', char(id)};
        for (int shift = 24; shift >= 0; shift -= 8) all += char(value >> shift);
        return all;
    }
    // Takes values of any length that the entries state, highest byte first. An id outside the
    // array makes at throw, and a number of entries other than kItems fails the test.
    static Values values_of(std::string_view tlv) {
        Values values{};
        int count = 0;
        ByteReader in(tlv);
        for (; in.left() > 0 && in.ok(); ++count) {
            const tlv_kit::Head head = tlv_kit::Head::read(in);
            int& value = values.at(head.id);
            for (const std::uint8_t byte : in.bytes(head.length)) value = value << 8 | byte;
        }
        EXPECT_TRUE(in.ok() && count == kItems) << count;
        return values;
    }
    static std::string_view text_of(const Message& answer) {
        return {reinterpret_cast<const char*>(answer.payload.data()), answer.payload.size()};
    }

    // May put a new row in the place of an old one, which lives on for as long as a callback holds
    // it. Executions of earlier trays with that number start out as unsure.
    Row& add(int tray) {
        Row& row = *(rows_[tray] = std::make_shared<Row>());
        row.unsure = former_[tray];
        // Trays 0, 4, 8 and so on are observed item by item, with kItems observations; the others
        // need one for the whole tray.
        if (tray % 4 != 0) {
            row.unobserved = {kAll};
        } else {
            for (int item = 0; item < kItems; ++item) row.unobserved.insert(item);
        }
        return row;
    }
    // The counts add up over successive trays: after 2 executions the next tray with the number
    // begins with 2 unsure, and if it is executed once, it leaves 3. The row must exist.
    void forget(int tray) {
        const auto row = rows_.extract(tray).mapped();
        former_[tray] = row->executed + row->unsure;
    }
    // The callback serves the first answer and later notifications alike. It holds the row and not
    // just the number, so late news of a deleted tray can't end up in the row of its successor.
    void observe(int tray, int item) {
        server_.order({.code = coap_kit::kGet,
                       .uri_path = path_of(tray, item),
                       .observe = 0,
                       .accept = item == kAll ? kTlv : kText},
                      [item, row = rows_.at(tray)](const Message& answer) {
                          if (answer.code != coap_kit::kContent) {
                              row->unobserved.insert(item);
                          } else if (item == kAll) {
                              row->held = values_of(text_of(answer));
                          } else {
                              row->held[item] = std::stoi(std::string(text_of(answer)));
                          }
                      });
    }

    // ---- Orders, one at a time for each tray

    // Whether there is one.
    static bool is_answer(const Message& answer, std::uint8_t wanted) {
        // An empty code stands for a missing answer, which leaves the outcome open and is no
        // failure of the test. Other unexpected codes do fail it, apart from internal errors once
        // was_flash_full is set.
        if (answer.code == coap_kit::kEmpty) return false;
        if (was_flash_full && answer.code == coap_kit::kInternalError) return false;
        EXPECT_EQ(wanted, answer.code);
        return answer.code == wanted;
    }
    void order(int tray, const Message& request,
               std::function<void(Row&, const Message& answer)> done) {
        const std::shared_ptr<Row> row = rows_.at(tray);
        row->is_busy = true;
        server_.order(request, [row, done = std::move(done)](const Message& answer) {
            // Cleared before done is called, because done may order again for the same tray, as
            // read does for its next block. Clearing it afterwards would wipe out the mark of that
            // new order.
            row->is_busy = false;
            done(*row, answer);
        });
    }
    void order_something(int tray, int which) {
        switch (which) {
            case 0:
                return read(tray, "", 0);
            case 1:
                return write(tray, {kFirstOrdered + draw(kItems - kFirstOrdered)});
            case 2:
                return write(tray, {3, 4});
            default:
                return execute(tray);
        }
    }
    // In small blocks.
    void read(int tray, const std::string& begin, std::uint32_t number) {
        order(tray,
              {.code = coap_kit::kGet,
               .uri_path = path_of(tray),
               .accept = kTlv,
               .block2 = coap_kit::Block{number, false, 16}},
              [=, this](Row&, const Message& answer) {
                  if (!is_answer(answer, coap_kit::kContent)) return;
                  const std::string all = begin + std::string(text_of(answer));
                  answer.block2&& answer.block2->has_more ? read(tray, all, number + 1)
                                                          : void(values_of(all));
              });
    }
    // One item as text, or some in TLV.
    void write(int tray, const std::vector<int>& items) {
        const bool is_single = items.size() == 1;
        std::map<int, int> values;
        std::string payload;
        for (const int item : items) {
            const int value = values[item] = draw_value();
            payload += is_single ? std::to_string(value) : tlv(item, value);
        }
        order(tray,
              {.code = is_single ? coap_kit::kPut : coap_kit::kPost,
               .uri_path = path_of(tray, is_single ? items[0] : kAll),
               .content_format = is_single ? kText : kTlv,
               .payload = scripted::bytes(payload)},
              [=](Row& row, const Message& answer) {
                  const bool is_known = is_answer(answer, coap_kit::kChanged);
                  for (const auto& [item, value] : values)
                      row.written[item] = is_known ? std::optional(value) : std::nullopt;
              });
    }
    // The number kItems follows that of the last value, and the machine counts orders for it.
    // Without an answer it may have heard the order or not, so unsure goes up instead of executed.
    void execute(int tray) {
        order(tray, {.code = coap_kit::kPost, .uri_path = path_of(tray, kItems)},
              [](Row& row, const Message& answer) {
                  ++(is_answer(answer, coap_kit::kChanged) ? row.executed : row.unsure);
              });
    }
    void create() {
        const int third = draw_value(), fourth = draw_value();
        // Stays counted if no answer comes, since the machine may have made the tray all the same.
        ++unsure_;
        server_.order({.code = coap_kit::kPost,
                       .uri_path = object_,
                       .content_format = kTlv,
                       .payload = scripted::bytes(tlv(3, third) + tlv(4, fourth))},
                      [=, this](const Message& answer) {
                          if (!is_answer(answer, coap_kit::kCreated)) return;
                          --unsure_;
                          // With 7 as the object, the path 7/12 loses two characters and gives
                          // tray 12.
                          const int tray = std::stoi(
                              std::string(answer.location_path.substr(object_.size() + 1)));
                          if (const auto old = rows_.find(tray); old != rows_.end()) {
                              // The tray that had this number is deleted, and the answer to that is
                              // late.
                              EXPECT_TRUE(old->second->is_doomed) << tray;
                              forget(tray);
                          }
                          Row& row = add(tray);
                          row.written[3] = third;
                          row.written[4] = fourth;
                      });
    }
    void remove(int tray) {
        order(tray, {.code = coap_kit::kDelete, .uri_path = path_of(tray)},
              [=, this](Row& row, const Message& answer) {
                  // The row goes in either case, so a tray that may still be there has to be
                  // covered by unsure_.
                  if (!is_answer(answer, coap_kit::kDeleted)) ++unsure_;
                  // The answer to a create may have come first and given the number to a new tray;
                  // create has then forgotten the old row itself. Comparing addresses keeps the
                  // new row from being removed in its place.
                  if (const auto found = rows_.find(tray);
                      found != rows_.end() && found->second.get() == &row)
                      forget(tray);
              });
    }

    scripted::Manager& server_;
    const std::string object_;
    std::minstd_rand random_;
    std::map<int, std::shared_ptr<Row>> rows_;  // an order may outlast its tray
    std::map<int, int> former_;  // how often earlier trays with that number were executed
    int unsure_ = 0;             // creates and deletes without an answer
};

}  // namespace testing_image
