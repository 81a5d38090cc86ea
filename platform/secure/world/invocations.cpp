// The firmware knows objects by handles, and sends an invocation as one buffer.
#include <algorithm>
#include <map>

#include "platform/bytes/bytes.h"
#include "platform/secure/protocol/protocol.h"
#include "platform/secure/world/object.h"
#include "platform/secure/world/world.h"

namespace world {
namespace {

using secure::Bytes;

struct Handle {
    trix::Ref object;
    std::uint32_t references;
};

std::map<std::uint32_t, Handle> g_handles;

// Takes the reference over. Numbers are counted on, so that a stale one finds nothing.
std::uint32_t make_handle(trix_object object) {
    if (trix_is_null(object)) return secure::kNoHandle;
    static std::uint32_t last = secure::kRootHandle;
    do {
        ++last;
    } while (last <= secure::kRootHandle || g_handles.contains(last));
    g_handles.emplace(last, Handle{trix::Ref(object), 1});
    return last;
}

// A reference of its own: the handle may be released while the session waits.
trix::Ref object_of(std::uint32_t handle) {
    const auto found = g_handles.find(handle);
    return trix::Ref::retained(found != g_handles.end() ? found->second.object.get()
                                                        : trix_object{});
}

int count_reference(std::uint32_t handle, std::uint32_t op) {
    if (handle == secure::kRootHandle) return kTrixOk;
    const auto found = g_handles.find(handle);
    if (found == g_handles.end()) return kTrixBadObject;
    std::uint32_t& references = found->second.references;
    references += op == kTrixRetain ? 1 : -1;
    // Out of the table first: the release may have to wait.
    if (references == 0) g_handles.extract(found);
    return kTrixOk;
}

// The arguments as an object gets them: every buffer is a copy of its own.
class Arguments {
  public:
    Arguments(Bytes& message, trix_counts counts) : message_(message), at_(counts) {}
    ~Arguments() {
        for (Bytes& copy : copies_) ::explicit_bzero(copy.data(), copy.size());
    }

    trix_arg* array() { return args_.data(); }

    int unpack() {
        if (entry_offset(at_.end) > message_.size()) return kTrixInvalid;
        args_.resize(at_.end);
        for (std::uint32_t i = 0; i < at_.objects_in; ++i) {
            if (!unpack_buffer(i)) return kTrixInvalid;
        }
        for (std::uint32_t i = at_.objects_in; i < at_.objects_out; ++i) {
            const std::uint32_t handle = ByteReader(entry(i)).le32();
            args_[i].o = lent_.emplace_back(object_of(handle)).get();
            if (!lent_.back() && handle != secure::kRootHandle) return kTrixBadObject;
        }
        return kTrixOk;
    }

    // A size above the capacity goes back as it is, for the firmware to refuse.
    void pack(bool succeeded) {
        for (std::uint32_t i = at_.buffers_out; i < at_.objects_in; ++i) {
            ByteWriter table(entry(i));
            table.le32(places_[i].data() - message_.data());
            table.le32(args_[i].b.size);
            const std::size_t size = std::min(args_[i].b.size, places_[i].size());
            std::copy_n(copies_[i].begin(), size, places_[i].begin());
        }
        for (std::uint32_t i = at_.objects_out; i < at_.end; ++i) {
            ByteWriter(entry(i)).le32(succeeded ? make_handle(args_[i].o) : secure::kNoHandle);
        }
    }

  private:
    static std::size_t entry_offset(std::uint32_t position) {
        return secure::kInvocationHeaderSize + position * secure::kInvocationEntrySize;
    }
    std::span<std::uint8_t> entry(std::uint32_t position) {
        return std::span(message_).subspan(entry_offset(position), secure::kInvocationEntrySize);
    }

    bool unpack_buffer(std::uint32_t position) {
        ByteReader table(entry(position));
        const std::uint32_t offset = table.le32();
        const std::uint32_t size = table.le32();
        if (offset < entry_offset(at_.end) || offset > message_.size() ||
            size > message_.size() - offset) {
            return false;
        }
        const auto place = places_.emplace_back(std::span(message_).subspan(offset, size));
        Bytes& copy = copies_.emplace_back(std::max(size, 1u));  // an empty one has an address too
        if (position < at_.buffers_out) std::ranges::copy(place, copy.begin());
        args_[position].b = {copy.data(), size};
        return true;
    }

    Bytes& message_;
    const trix::Positions at_;
    std::vector<trix_arg> args_;
    std::vector<std::span<std::uint8_t>> places_;
    std::vector<Bytes> copies_;
    std::vector<trix::Ref> lent_;
};

int run(Bytes& message) {
    ByteReader header(message);
    const std::uint32_t handle = header.le32();
    const std::uint32_t op = header.le32() & kTrixOpMask;
    const trix_counts counts = header.le32() & trix_counts_pack(15, 15, 15, 15);
    if (!header.ok()) return kTrixInvalid;
    if (op == kTrixRetain || op == kTrixRelease) return count_reference(handle, op);

    const trix::Ref target =
        handle == secure::kRootHandle ? trix::Ref::retained(root_object()) : object_of(handle);
    Arguments arguments(message, counts);
    if (const int wrong = arguments.unpack()) return wrong;
    const int result = target.invoke(op, arguments.array(), counts);
    arguments.pack(result == kTrixOk);
    return result;
}

}  // namespace

secure::Results invoke(std::uint32_t address, Bytes buffer) {
    const int result = run(buffer);
    state().outputs.push_back({address, std::move(buffer)});
    return {secure::kSuccess, static_cast<std::uint32_t>(result), 0};
}

}  // namespace world
