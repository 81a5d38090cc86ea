// The registered names. Only the daemon adds and removes entries.
#include <algorithm>
#include <array>
#include <cctype>

#include "core/memory/heap.h"
#include "dataservices/netmgr/atfwd/internal.h"
#include "dataservices/netmgr/util/ds_dll.h"

namespace atfwd {
namespace {

constexpr std::size_t kMostOfModule = 100;

struct Entry {
    ds_dll_el node;
    char name[kLongestName + 1];
    Handler handler;
    std::uint32_t key;  // for `insist_on`
    bool is_extended;
    bool is_orphan;  // its module has ended, and the modem is not told yet
};
ds_dll_el head;
bool has_had_entries;
bool modem_has_gone;  // and the names are not registered again yet
std::uint32_t last_key = kBuiltInNames;

template <typename Test>
Entry* find_if(Test test) {
    for (ds_dll_el* node = head.next; node != nullptr; node = node->next) {
        auto* entry = static_cast<Entry*>(node->data);
        if (test(*entry)) return entry;
    }
    return nullptr;
}

template <typename Visit>
void for_each(Visit visit) {
    find_if([&](Entry& entry) { return visit(entry), false; });
}

Entry* find(std::string_view name) {
    return find_if([=](const Entry& entry) { return same_name(entry.name, name); });
}

void remove(Entry* entry) {
    forget_names(entry->key);
    const Lock lock(mutex);
    ds_dll_delete_node(&head, nullptr, &entry->node);
    heap::free(entry);
}

// The names of one call. Nothing between two ";", or behind the last, is no name.
class NameList {
  public:
    Outcome split(std::string_view text) {
        while (!text.empty()) {
            const std::string_view name = text.substr(0, text.find(';'));
            text.remove_prefix(std::min(name.size() + 1, text.size()));
            if (name.empty()) continue;
            if (count_ == kMostNames) return kTooManyNames;
            if (name.size() > kLongestName) return kBadName;
            names_[count_++] = name;
        }
        return count_ != 0 ? kDone : kMissingArgument;
    }
    Names names() const { return std::span(names_).first(count_); }

  private:
    std::array<std::string_view, kMostNames> names_;
    std::size_t count_ = 0;
};

void ask_until_agreed(const Entry& entry) {
    const std::string_view name = entry.name;
    insist_on({&name, 1}, entry.is_extended, entry.key);
}

Outcome check_free(Names names, std::uint32_t module) {
    std::size_t held = 0;
    for_each([&](const Entry& entry) { held += entry.handler.module == module; });
    for (const std::string_view name : names) {
        const Entry* entry = find(name);
        if (same_name(name, kReset) || same_name(name, kPowerDown)) return kBadName;
        if (entry != nullptr && entry->handler.module != module) return kBadName;
        held += entry == nullptr;
    }
    return module != 0 && held > kMostOfModule ? kListFull : kDone;
}

// The memory comes first: the modem must know no name that has no entry.
Outcome add(Names names, const atfwd_cmd& command) {
    std::array<heap::Ptr<Entry>, kMostNames> made;
    for (std::size_t i = 0; i < names.size(); ++i) {
        made[i].reset(static_cast<Entry*>(heap::calloc(1, sizeof(Entry))));
        if (made[i] == nullptr) return kListFull;
        names[i].copy(made[i]->name, kLongestName);
    }
    const bool is_extended = takes_extended(command.module);
    const Outcome outcome = ask_to_register(names, is_extended);
    // A module is told, and may try again. The firmware registers once.
    const bool is_asked_again = outcome == kNotNow && command.module == 0;
    if (outcome != kDone && !is_asked_again) return outcome;

    const Lock lock(mutex);
    for (std::size_t i = 0; i < names.size(); ++i) {
        if (Entry* earlier = find(names[i])) remove(earlier);
        Entry* entry = made[i].release();
        entry->handler = {command.handler, command.module};
        entry->key = ++last_key;
        entry->is_extended = is_extended;
        entry->is_orphan = command.is_orphan;
        ds_dll_enq(&head, &entry->node, entry);
        if (is_asked_again) ask_until_agreed(*entry);
    }
    has_had_entries = true;
    return kDone;
}

}  // namespace

bool same_name(std::string_view a, std::string_view b) {
    const auto upper = [](unsigned char c) { return std::toupper(c); };
    return std::ranges::equal(a, b, {}, upper, upper);
}

bool has_ever_registered() { return has_had_entries; }

bool find_handler(std::string_view name, Handler* out, char* spelling) {
    const Lock lock(mutex);
    const Entry* entry = find(name);
    if (entry == nullptr || entry->is_orphan) return false;
    *out = entry->handler;
    if (spelling != nullptr) std::ranges::copy(entry->name, spelling);
    return true;
}

void orphan_names_of(std::uint32_t module) {
    const Lock lock(mutex);
    for_each([=](Entry& entry) { entry.is_orphan |= entry.handler.module == module; });
}

Outcome register_names(const atfwd_cmd& command, std::uint32_t at_handle) {
    deregister_orphans();
    if (command.is_orphan) return kBadInput;
    NameList list;
    Outcome outcome = list.split(command.name);
    if (outcome == kDone) outcome = check_free(list.names(), command.module);
    if (outcome == kDone) outcome = add(list.names(), command);
    if (command.is_orphan) return outcome;

    const Handler handler{command.handler, command.module};
    if (outcome != kDone) {
        call(handler, kAtfwdNotice, command.name, {}, kAtfwdRefused, at_handle);
    } else {
        call(handler, kAtfwdCommand, find(list.names().back())->name, {}, kAtfwdNoOperation,
             list.names().size());
    }
    return outcome;
}

Outcome deregister_names(const atfwd_cmd& command) {
    if (head.next == nullptr) return kEmptyList;
    NameList list;
    if (const Outcome outcome = list.split(command.name)) return outcome;
    for (const std::string_view name : list.names()) {
        const Entry* entry = find(name);
        if (entry != nullptr && entry->handler.module == command.module) continue;
        char text[kLongestName + 1] = "";
        name.copy(text, kLongestName);
        MSG_TEXT(kMsgError, "Cmd %s not reged, can't dereg it\n", text);
        return kBadName;
    }
    ask_to_deregister(list.names());  // a modem that has missed it is told when it hands one over
    for (const std::string_view name : list.names()) {
        Entry* entry = find(name);
        if (entry == nullptr) continue;  // it was named twice
        const Entry gone = *entry;
        remove(entry);
        if (!gone.is_orphan) call(gone.handler, kAtfwdNotice, gone.name, {}, kAtfwdNoOperation, 0);
    }
    return kDone;
}

void note_modem_gone() {
    const Lock lock(mutex);
    modem_has_gone = true;
}

void register_all_again() {
    const Lock lock(mutex);
    for_each([](const Entry& entry) { ask_until_agreed(entry); });
    modem_has_gone = false;
}

void deregister_orphans() {
    while (Entry* entry = find_if([](const Entry& each) { return each.is_orphan; })) {
        const std::string_view name = entry->name;
        ask_to_deregister({&name, 1});
        remove(entry);
    }
}

}  // namespace atfwd

bool atfwd_is_handed_over(const char* name) {
    if (!atfwd::has_ever_registered()) return false;
    const Lock lock(atfwd::mutex);
    const atfwd::Entry* entry = atfwd::find(name);
    return entry != nullptr && !atfwd::modem_has_gone && !atfwd::is_insisted_on(entry->key);
}
