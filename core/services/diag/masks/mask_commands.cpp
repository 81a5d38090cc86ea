#include "core/services/diag/masks/mask_commands.h"

#include "core/services/diag/diagpkt/diagpkt.h"
#include "core/services/msg/msg.h"
#include "platform/bytes/bytes.h"

namespace {

struct Request {
    const void* data;
    std::size_t length;

    ByteReader from(std::size_t offset) const {
        ByteReader in(data, length);
        in.skip(offset);
        return in;
    }
    void* refuse(diagpkt_error error) const { return diagpkt_err_rsp(error, data, length); }
};

// Where an answer has its parts: it begins with so many bytes of the request.
struct Layout {
    std::size_t head;
    std::size_t status;
    std::size_t data;
};

// A response with its head and status; the writer stands at the data.
struct Answer {
    void* packet;
    ByteWriter out;

    Answer(const Request& request, const Layout& layout, std::size_t data_size, bool status)
        : packet(diagpkt_alloc(*static_cast<const std::uint8_t*>(request.data),
                               layout.data + data_size)),
          out(packet, packet == nullptr ? 0 : layout.data + data_size) {
        out.bytes(request.data, layout.head);
        out.fill(0, layout.status - layout.head);
        out.u8(status);
        out.fill(0, layout.data - layout.status - 1);
    }
};

struct Span {
    std::uint16_t first;
    std::uint16_t last;
    std::size_t count() const { return last - first + 1u; }
};

std::size_t ranges_size(const mask_set& masks) { return 4 + 4 * masks.range_count; }

void write_ranges(const mask_set& masks, ByteWriter& out) {
    out.le32(static_cast<std::uint32_t>(masks.range_count));
    for (std::size_t i = 0; i < masks.range_count; ++i) {
        const mask_range range = masks.range(i);
        out.le16(range.first);
        out.le16(range.last);
    }
}

using Get = bool (*)(std::uint16_t id, std::uint32_t* mask);

void* read_masks(const Request& request, const Layout& layout, Span span, Get get) {
    if (layout.data + 4 * span.count() > kDiagLongestResponse) {
        return request.refuse(kDiagBadParameters);
    }
    std::uint32_t mask;
    bool known = true;
    for (std::uint32_t id = span.first; id <= span.last; ++id) known &= get(id, &mask);
    Answer answer(request, layout, 4 * span.count(), known);
    for (std::uint32_t id = span.first; id <= span.last; ++id) {
        get(id, &mask);
        answer.out.le32(mask);
    }
    return answer.packet;
}

// The request comes back with the status in its place.
void* echo(const Request& request, std::size_t status_at, bool status) {
    void* packet = diagpkt_alloc(0, request.length);
    if (packet == nullptr) return request.refuse(kDiagBadParameters);
    ByteWriter out(packet, request.length);
    ByteReader in(request.data, request.length);
    out.bytes(in.bytes(status_at));
    out.u8(status);
    in.skip(1);
    out.bytes(in.rest());
    return packet;
}

bool write_masks(const mask_set& masks, Span span, ByteReader words) {
    bool known = true;
    for (std::uint32_t id = span.first; id <= span.last; ++id) known &= masks.set(id, words.le32());
    masks.changed();
    return known;
}

// The two forms of the command.
struct Form {
    std::size_t operation;
    std::size_t span;
    std::size_t masks;
    Layout ranges;
    Layout read;
    std::size_t set_status;
    Layout all;  // where the request has its mask, too
};
constexpr Form kPlain{1, 2, 8, {2, 2, 4}, {6, 6, 8}, 6, {2, 2, 4}};
constexpr Form kWithHead{5, 8, 12, {8, 10, 12}, {10, 10, 12}, 7, {7, 7, 12}};

void* serve(const mask_set& masks, const Request& request, const Form& form,
            std::uint8_t first_operation) {
    ByteReader at_operation = request.from(form.operation);
    const int operation = at_operation.u8() - first_operation + 1;
    if (!at_operation.ok()) return request.refuse(kDiagBadParameters);
    if (operation == 1) {
        Answer answer(request, form.ranges, ranges_size(masks), true);
        write_ranges(masks, answer.out);
        return answer.packet;
    }
    if (operation == 5) {
        ByteReader in = request.from(form.all.data);
        const std::uint32_t mask = in.le32();
        if (!in.ok()) return request.refuse(kDiagBadLength);
        masks.set_all(mask);
        masks.changed();
        Answer answer(request, form.all, 4, true);
        answer.out.le32(mask);
        return answer.packet;
    }
    if (operation < 2 || operation > 4) return request.refuse(kDiagBadParameters);

    ByteReader in = request.from(form.span);
    const Span span{in.le16(), in.le16()};
    if (!in.ok()) return request.refuse(kDiagBadLength);
    if (span.last < span.first) return request.refuse(kDiagBadParameters);
    if (operation == 2) return read_masks(request, form.read, span, masks.get_built);
    if (operation == 3) return read_masks(request, form.read, span, masks.get);

    const ByteReader words = request.from(form.masks);
    if (words.left() / 4 < span.count()) return request.refuse(kDiagBadLength);
    if (request.length > kDiagLongestResponse) return request.refuse(kDiagBadParameters);
    return echo(request, form.set_status, write_masks(masks, span, words));
}

}  // namespace

void* mask_command(const mask_set& masks, const void* request, std::uint16_t length,
                   std::uint8_t first_operation) {
    return serve(masks, {request, length}, kPlain, first_operation);
}

void* mask_stream_command(const mask_set& masks, const void* data, std::uint16_t length) {
    const Request request{data, length};
    ByteReader in = request.from(4);
    const std::uint8_t named = in.u8();
    in.skip(1);
    const std::uint8_t id = in.u8();
    if (!in.skip(1)) return request.refuse(kDiagBadLength);
    if ((named != 1 && named != 2) || id != 1) return request.refuse(kDiagBadParameters);
    return serve(masks, request, kWithHead, 1);
}

void* mask_ranges_command(const mask_set& masks, const void* request) {
    const std::size_t size = 4 + ranges_size(masks);
    void* packet = diagpkt_subsys_alloc(diagpkt_subsys_get_id(request),
                                        diagpkt_subsys_get_cmd_code(request), size);
    if (packet == nullptr) return nullptr;
    ByteWriter out(packet, size);
    out.bytes(request, 4);
    write_ranges(masks, out);
    return packet;
}

void* mask_built_command(const mask_set& masks, const void* data, std::uint16_t length) {
    const Request request{data, length};
    ByteReader in = request.from(4);
    const Span span{in.le16(), in.le16()};
    const std::uint8_t operation = in.u8();
    if (!in.ok()) return request.refuse(kDiagBadLength);
    if (operation != 1 || span.last < span.first) {
        MSG(kMsgHigh, "operation %u for the masks of ids %u to %u", operation, span.first,
            span.last);
        return request.refuse(kDiagBadParameters);
    }
    return read_masks(request, {9, 9, 12}, span, masks.get_built);
}
