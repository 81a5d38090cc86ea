// Threads in a row: those ready at one level, or those that wait for one object. A thread is in one
// list at a time, so the links lie in the thread.
#pragma once

#include <cstdint>

namespace kernel {

struct ThreadRecord;

class ThreadList {
  public:
    bool empty() const { return first_ == nullptr; }
    ThreadRecord* first() const { return first_; }
    std::uint32_t size() const;

    void push_back(ThreadRecord& thread);
    void push_front(ThreadRecord& thread);
    void remove(ThreadRecord& thread);

    ThreadRecord* most_urgent() const;  // the first of them; null when empty
    void prioritise();                  // the most urgent comes first, the others keep their order

  private:
    ThreadRecord* first_ = nullptr;
    ThreadRecord* last_ = nullptr;
};

}  // namespace kernel
