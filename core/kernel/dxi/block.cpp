#include "core/kernel/dxi/block.h"

#include <algorithm>
#include <cstring>

#include "core/memory/heap.h"
#include "core/memory/reserve.h"

namespace dxi {
namespace {

using enum Argument::Kind;

void* pointer(std::uint32_t word) { return reinterpret_cast<void*>(word); }

bool is_buffer(const Argument& argument) {
    return argument.kind == kReads || argument.kind == kWrites;
}

bool is_written(const Argument& argument) {
    return argument.kind == kOut || argument.kind == kOpens || argument.kind == kWrites;
}

// Of at most four bytes.
std::uint32_t number_at(const void* address, std::uint32_t size) {
    std::uint32_t number = 0;
    std::memcpy(&number, address, std::min<std::uint32_t>(size, sizeof number));
    return number;
}

// Room for the copies of one request: on the stack as far as that goes.
class Scratch {
  public:
    Scratch() = default;
    Scratch(const Scratch&) = delete;
    ~Scratch() {
        if (!is_listed_) return;
        Scratch** link = &g_newest;
        while (*link != this) link = &(*link)->older_;
        *link = older_;
    }

    void* take(std::uint32_t size) {
        if (size <= sizeof near_ - used_) {
            return near_ + std::exchange(used_, used_ + (size + 7) / 8 * 8);
        }
        if (!is_listed_) {
            is_listed_ = true;
            module_ = dxi_calling_module();
            older_ = std::exchange(g_newest, this);
        }
        if (!leaves_room(size)) return nullptr;
        far_bytes_ += size;
        heap::Ptr<void>& block = far_[far_count_++];
        block.reset(heap::malloc_data(size));
        return block.get();
    }

  private:
    // A module whose requests wait with so much gets no more, so that those of others find room.
    bool leaves_room(std::uint32_t size) const {
        constexpr std::uint64_t kMostOfModule = 2 << 20;
        std::uint64_t held = 0;
        for (const Scratch* one = g_newest; one != nullptr; one = one->older_) {
            if (one->module_ == module_) held += one->far_bytes_;
        }
        return module_ == 0 || held == 0 || held + size <= kMostOfModule;
    }

    static inline Scratch* g_newest;  // of those that have blocks of the heap

    bool is_listed_ = false;
    std::uint32_t module_ = 0;
    std::uint32_t far_bytes_ = 0;
    Scratch* older_ = nullptr;
    alignas(8) std::uint8_t near_[2048];
    std::uint32_t used_ = 0;
    heap::Ptr<void> far_[Row::kMostArguments];
    std::uint32_t far_count_ = 0;
};

// One request on its way through its row.
class Call {
  public:
    Call(const Block& block, const Row& row, const Words& given)
        : block_(block), row_(row), given_(given), words_(given) {}

    std::int32_t run() {
        if (const auto refusal = admit_all()) return *refusal;
        const std::int32_t result = row_.call(words_);
        if (!settle_handles(result)) return answer(Refusal::kHeapFull, row_.refused);
        if (!copy_back(result) && result >= 0) return answer(Refusal::kPointer, row_.refused);
        return result;
    }

  private:
    using Verdict = std::optional<Refusal>;  // nothing: it has passed

    std::int32_t answer(Refusal why, std::optional<std::int32_t> special) const {
        if (special) return *special;
        return block_.answer != nullptr ? block_.answer(why) : block_.refused;
    }

    // The answer when the request is refused. Buffers come last: their lengths must be known.
    std::optional<std::int32_t> admit_all() {
        for (const bool buffers : {false, true}) {
            for (std::size_t i = 0; i < row_.count; ++i) {
                const Argument& argument = row_.arguments[i];
                if (is_buffer(argument) != buffers) continue;
                if (const Verdict why = admit(i)) {
                    return answer(*why, argument.refused ? argument.refused : row_.refused);
                }
                if (argument.check == nullptr) continue;
                if (const std::int32_t refusal = argument.check(word(argument))) return refusal;
            }
        }
        if (row_.result_kind != nullptr && !row_.result_kind->has_room()) return row_.refused;
        return std::nullopt;
    }

    // What the function gets.
    std::uint32_t word(const Argument& argument) const {
        return number_at(&words_[argument.word], argument.width);
    }

    Verdict admit(std::size_t i) {
        const Argument& argument = row_.arguments[i];
        if (argument.may_be_null && word(argument) == 0) return std::nullopt;
        switch (argument.kind) {
            case kValue:
            case kOpaque:
                return std::nullopt;
            case kOwn:
                return unless(argument.owned->is_own(word(argument)), Refusal::kHandle);
            case kCloses:
                return unless(closing_[i].begin(*argument.owned, word(argument)), Refusal::kHandle);
            case kCallback:
                return unless(make_callable(argument), Refusal::kCallback);
            case kText:
                return admit_text(i);
            case kOpens:
                if (!argument.owned->has_room()) return Refusal::kTooMany;
                [[fallthrough]];
            case kIn:
            case kOut:
                return copy_in(i, argument.size, argument.size);
            case kReads:
            case kWrites:
                break;
        }
        return admit_buffer(i);
    }

    static Verdict unless(bool passes, Refusal why) { return passes ? Verdict() : why; }

    bool make_callable(const Argument& argument) {
        std::uint32_t& function = words_[argument.word];
        if (function == 0) return false;
        if (argument.callback_id == 0) return dxi_module_callable(&function);
        return dxi_module_callable(&function, argument.callback_id, given_[row_.words]);
    }

    Verdict admit_text(std::size_t i) {
        const Argument& argument = row_.arguments[i];
        const auto* text = static_cast<const char*>(pointer(word(argument)));
        const auto length = dxi_module_text_length(text, argument.size + 1);
        if (!length) return Refusal::kPointer;
        if (*length > argument.size) return Refusal::kTooLong;
        return copy_in(i, *length, *length + 1);
    }

    std::uint32_t length_of(const Argument& buffer) const {
        const Argument& length = row_.arguments[buffer.length_in];
        if (length.kind == kValue || word(length) == 0) return word(length);
        return number_at(pointer(word(length)), length.size);
    }

    Verdict admit_buffer(std::size_t i) {
        const Argument& argument = row_.arguments[i];
        std::uint32_t size;
        if (__builtin_mul_overflow(length_of(argument), argument.unit, &size) ||
            !dxi_module_may_use(word(argument), size, is_written(argument))) {
            return Refusal::kPointer;
        }
        if (!argument.is_copied || word(argument) == 0) return std::nullopt;
        // Room for a whole record, also where the module says that it has less.
        return copy_in(i, size, std::max(size, argument.size));
    }

    // Puts a copy of `size` bytes in the argument's place, with zeros behind it up to `room`.
    Verdict copy_in(std::size_t i, std::uint32_t size, std::uint32_t room) {
        const Argument& argument = row_.arguments[i];
        auto* copy = static_cast<std::uint8_t*>(scratch_.take(room));
        if (copy == nullptr) return Refusal::kHeapFull;
        // Only now: the heap may have made this thread wait.
        if (!dxi_module_may_use(word(argument), size, is_written(argument))) {
            return Refusal::kPointer;
        }
        if (!argument.is_counted) std::memcpy(copy, pointer(word(argument)), size);
        std::memset(copy + size, 0, room - size);
        words_[argument.word] = to_word(copy);
        if (is_written(argument)) goes_back_[i] = size;
        return std::nullopt;
    }

    // A caller that is to end would not hear of it.
    static bool adopt(const Owned& kind, std::uint32_t handle) {
        if (!dxi_caller_is_ending() && kind.adopt(handle)) return true;
        kind.release(handle);
        return false;
    }

    // False when a new handle could not be noted; it has been released then.
    bool settle_handles(std::int32_t result) {
        bool noted = true;
        for (std::size_t i = 0; i < row_.count; ++i) {
            const Argument& argument = row_.arguments[i];
            if (argument.kind == kCloses && (result >= 0 || argument.always_closes)) {
                closing_[i].closed();
            } else if (argument.kind == kOpens && result >= 0 && word(argument) != 0) {
                noted &= adopt(*argument.owned, number_at(pointer(word(argument)), argument.size));
            }
        }
        if (row_.result_kind != nullptr && result != row_.no_handle) {
            noted &= adopt(*row_.result_kind, result);
        }
        return noted;
    }

    // False when the module has given up some of that memory during the call.
    bool copy_back(std::int32_t result) const {
        bool whole = true;
        for (std::size_t i = 0; i < row_.count; ++i) {
            const Argument& argument = row_.arguments[i];
            std::uint32_t size = goes_back_[i];
            if (argument.is_counted) size = std::min<std::uint32_t>(size, std::max(result, 0));
            if (size == 0) continue;
            const std::uint32_t target = given_[argument.word];
            if (dxi_module_may_use(target, size, true)) {
                std::memcpy(pointer(target), pointer(word(argument)), size);
            } else {
                whole = false;
            }
        }
        return whole;
    }

    const Block& block_;
    const Row& row_;
    const Words& given_;
    Words words_;
    std::uint32_t goes_back_[Row::kMostArguments] = {};  // bytes
    Closing closing_[Row::kMostArguments];
    Scratch scratch_;
};

}  // namespace

std::int32_t fails_on_foreign_memory(Refusal why) {
    if (why == Refusal::kPointer || why == Refusal::kCallback) return kFailed;
    return why == Refusal::kTooMany || why == Refusal::kHeapFull ? kNoMemory : kBadParameter;
}

std::int32_t Block::operator()(const Request& request) const {
    const auto row = std::ranges::find(rows, request.id, &Row::id);
    return row != rows.end() ? Call(*this, *row, request.words).run() : unknown;
}

}  // namespace dxi
