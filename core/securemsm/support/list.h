// Lists that need no memory of their own.
#pragma once

namespace securemsm {

// Of records with a member `T* next`, the oldest first.
template <typename T>
class List {
  public:
    T* first() const { return first_; }

    template <typename Fits>
    T* find(const Fits& fits) const {
        T* record = first_;
        while (record != nullptr && !fits(*record)) record = record->next;
        return record;
    }
    void add(T* record) {
        record->next = nullptr;
        *link_to(nullptr) = record;
    }
    T* remove(T* record) {
        *link_to(record) = record->next;
        return record;
    }

  private:
    T** link_to(const T* record) {
        T** link = &first_;
        while (*link != record) link = &(*link)->next;
        return link;
    }

    T* first_ = nullptr;
};

}  // namespace securemsm
