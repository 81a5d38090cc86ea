// The agent's circular list. An entry derives from `ListHead`; a head is one without payload.
//
//     struct Server : ListHead { int id; };
//     for (Server& server : lwm2m::entries<Server>(servers)) ...
#pragma once

struct ListHead {
    ListHead() = default;
    ListHead(const ListHead&) = delete;
    ListHead& operator=(const ListHead&) = delete;

    bool empty() const { return next == this; }

    ListHead* previous = this;
    ListHead* next = this;
};

inline void ListHead_Init(ListHead* head) { head->previous = head->next = head; }

inline void ListHead_InsertAfter(ListHead* entry, ListHead* after) {
    entry->previous = after;
    entry->next = after->next;
    after->next->previous = entry;
    after->next = entry;
}

inline void ListHead_AddTail(ListHead* entry, ListHead* head) {
    ListHead_InsertAfter(entry, head->previous);
}

// The entry is an empty list afterwards.
inline void ListHead_Remove(ListHead* entry) {
    entry->previous->next = entry->next;
    entry->next->previous = entry->previous;
    ListHead_Init(entry);
}

inline int ListHead_Count(const ListHead* head) {
    int count = 0;
    for (const ListHead* entry = head->next; entry != head; entry = entry->next) ++count;
    return count;
}

namespace lwm2m {

template <typename Entry>
class Entries {
  public:
    class Iterator {
      public:
        explicit Iterator(ListHead* at) : at_(at), next_(at->next) {}
        Entry& operator*() const { return *static_cast<Entry*>(at_); }
        Iterator& operator++() { return *this = Iterator(next_); }
        bool operator==(const Iterator& other) const { return at_ == other.at_; }

      private:
        ListHead* at_;
        ListHead* next_;
    };

    explicit Entries(const ListHead& head) : head_(const_cast<ListHead*>(&head)) {}
    Iterator begin() const { return Iterator(head_->next); }
    Iterator end() const { return Iterator(head_); }

  private:
    ListHead* head_;
};

// For a loop, whose body may remove and free the entry that it was given, but no other.
template <typename Entry>
Entries<Entry> entries(const ListHead& head) {
    return Entries<Entry>(head);
}

// The first entry that `is_it` takes, or null.
template <typename Entry, typename Test>
Entry* find_entry(const ListHead& head, Test is_it) {
    for (Entry& entry : entries<Entry>(head)) {
        if (is_it(entry)) return &entry;
    }
    return nullptr;
}

}  // namespace lwm2m
