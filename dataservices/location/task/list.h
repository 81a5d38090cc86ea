// A growing array of plain records. How long it gets is up to modules and to the modem, so running
// out of memory is an answer here and not the end.
#pragma once

#include <algorithm>
#include <cstddef>
#include <span>
#include <type_traits>
#include <utility>

#include "dataservices/location/task/memutils.h"

namespace loc {

template <typename T>
class List {
    static_assert(std::is_trivially_copyable_v<T>);

  public:
    List() = default;
    List(List&& other) { swap(other); }
    List& operator=(List other) {
        swap(other);
        return *this;
    }
    ~List() { loc_free(items_); }

    // False: no memory, and nothing has changed. Adding may move all records.
    [[nodiscard]] bool reserve(std::size_t count) {
        if (count <= room_) return true;
        if (count > SIZE_MAX / 4 / sizeof(T)) return false;
        const std::size_t room = std::max(count, 2 * room_);
        T* items = static_cast<T*>(loc_malloc(room * sizeof(T)));
        if (items == nullptr) return false;
        std::copy_n(items_, size_, items);
        room_ = room;
        loc_free(std::exchange(items_, items));
        return true;
    }
    [[nodiscard]] bool append(std::span<const T> more) {
        if (!reserve(size_ + more.size())) return false;
        std::ranges::copy(more, end());
        size_ += more.size();
        return true;
    }
    [[nodiscard]] bool add(const T& item) { return append({&item, 1}); }
    [[nodiscard]] bool resize(std::size_t count) {  // new records are zero
        if (!reserve(count)) return false;
        if (count > size_) std::fill(end(), begin() + count, T{});
        size_ = count;
        return true;
    }
    void add_reserved(const T& item) { items_[size_++] = item; }

    // Later records move up.
    void erase(T* item) {
        std::copy(item + 1, end(), item);
        --size_;
    }
    template <typename Matches>
    void erase_if(Matches matches) {
        size_ = std::remove_if(begin(), end(), matches) - begin();
    }

    template <typename Matches>
    T* find(Matches matches) const {  // the first, or null
        T* found = std::find_if(begin(), end(), matches);
        return found != end() ? found : nullptr;
    }
    template <typename Matches>
    std::size_t count(Matches matches) const {
        return std::count_if(begin(), end(), matches);
    }

    T* begin() const { return items_; }
    T* end() const { return items_ + size_; }
    T& operator[](std::size_t index) const { return items_[index]; }
    std::size_t size() const { return size_; }
    bool empty() const { return size_ == 0; }

  private:
    void swap(List& other) {
        std::swap(items_, other.items_);
        std::swap(size_, other.size_);
        std::swap(room_, other.room_);
    }

    T* items_ = nullptr;
    std::size_t size_ = 0, room_ = 0;
};

}  // namespace loc
