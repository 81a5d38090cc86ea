/*
 * Turns steps into the bytes of one record and back. encode sizes the record first, writes the
 * steps behind the header and sums last, as the sum covers both. decode believes the steps only
 * once the sum matches. add_step and take_step must keep the same fields in the same order.
 */
#include "platform/flash/record.h"

#include "platform/bytes/crc.h"

namespace flash {
namespace {

// Kind 1, attributes 3 * 2, number 4, path lengths 2 * 2, data length 4: 19 bytes. A field added
// to add_step must be counted here, since encode sizes its buffer by this.
constexpr std::size_t kStepSize = 19;  // without its paths and data

std::uint32_t check_sum(std::span<const std::uint8_t> pass_and_length,
                        std::span<const std::uint8_t> steps) {
    using Crc32 = ReflectedCrc<std::uint32_t, 0xEDB88320>;
    // From a start of all ones, eight zero bytes do not sum to zero, so the zeroed header by which
    // RedoLog drops records fails in decode.
    const std::uint32_t sum = Crc32::run(~0u, pass_and_length.data(), pass_and_length.size());
    return ~Crc32::run(sum, steps.data(), steps.size());
}

Path take_path(ByteReader& in) {
    const auto text = in.bytes(in.le16());
    return Path({reinterpret_cast<const char*>(text.data()), text.size()});
}

Step take_step(ByteReader& in) {
    Step step{.kind = static_cast<Step::Kind>(in.u8()), .path = {}};
    step.attributes.mode = in.le16();
    step.attributes.owner = in.le16();
    step.attributes.group = in.le16();
    step.number = in.le32();
    step.path = take_path(in);
    step.target = take_path(in);
    step.data = in.bytes(in.le32());
    return step;
}

void add_step(ByteWriter& out, const Step& step) {
    out.u8(step.kind);
    out.le16(step.attributes.mode);
    out.le16(step.attributes.owner);
    out.le16(step.attributes.group);
    out.le32(step.number);
    for (const Path* path : {&step.path, &step.target}) {
        out.le16(path->text().size());
        out.text(path->text());
    }
    out.le32(step.data.size());
    out.bytes(step.data);
}

}  // namespace

std::vector<std::uint8_t> encode(std::uint32_t pass, const Steps& steps) {
    std::size_t size = 0;
    for (const Step& step : steps) {
        size += kStepSize + step.path.text().size() + step.target.text().size() + step.data.size();
    }
    std::vector<std::uint8_t> record(kHeaderSize + size);
    const auto [header, body] =
        std::pair(std::span(record).first(kHeaderSize), std::span(record).subspan(kHeaderSize));
    ByteWriter out(body);
    for (const Step& step : steps) add_step(out, step);
    ByteWriter head(header);
    head.le32(pass);
    head.le32(size);
    head.le32(check_sum(header.first(8), body));
    return record;
}

bool decode(ByteReader& in, std::uint32_t* pass, Steps* steps) {
    // `in` moves only at the end, when all steps were read; `pass` is set even on failure, and
    // RedoLog::open looks at it then.
    ByteReader ahead = in;
    const auto pass_and_length = ahead.bytes(8);
    const std::uint32_t sum = ahead.le32();
    ByteReader head(pass_and_length);
    *pass = head.le32();
    const auto body = ahead.bytes(head.le32());
    if (!ahead.ok() || check_sum(pass_and_length, body) != sum) return false;
    steps->clear();
    ByteReader from(body);
    while (from.ok() && from.left() != 0) steps->push_back(take_step(from));
    if (from.ok()) in = ahead;
    return from.ok();
}

}  // namespace flash
