#include "m2m/fota/installer/recipe.h"

#include "m2m/fota/installer/arena.h"

namespace installer {
namespace {

constexpr std::uint32_t kRawRun = 0x80000000;

// From the end of one segment to the beginning of the next.
void step(Stream& plan, std::int64_t* from, std::int64_t* to) {
    if (const std::int64_t lead = plan.z(); lead != 0) {
        const std::int64_t common = plan.u();
        *from += common + std::max<std::int64_t>(-lead, 0);
        *to += common + std::max<std::int64_t>(lead, 0);
    } else {
        *from += plan.z();
        *to += plan.u();
    }
}

}  // namespace

bool Recipe::load(Stream& plan, std::uint32_t segment_count, std::uint32_t old_size,
                  std::uint32_t new_size, Excluded excluded, Place* start) {
    excluded_ = excluded;
    if (segment_count > plan.left()) return fail(kBadFormat);
    if (!allocate(&segments_, segment_count + 1ull) || !read_segments(plan, old_size, new_size) ||
        !fixups_.kv_fixup_tables_load(diffs)) {
        return false;
    }
    *start = {.insert = inserts.position(), .diff = diffs.position()};
    return true;
}

bool Recipe::read_segments(Stream& plan, std::uint32_t old_size, std::uint32_t new_size) {
    std::int64_t from = 0, to = 0;
    for (Segment& segment : segments_.first(segments_.size() - 1)) {
        const std::uint32_t pairs = plan.u();
        if (pairs > commands.left() / 2) return fail(kBadFormat);
        segment.first_command = commands.position();
        std::int64_t length = 0;
        for (std::uint32_t run = 0; run < 2 * pairs; ++run) {
            length += commands.u() & ~kRawRun;
            kick_watchdog_if(kKickWhilePlanning);
        }
        if (!ok() || from < 0 || from + length > old_size || to + length > new_size) {
            return fail(kBadFormat);
        }
        segment.from = from;
        segment.to = to;
        segment.length = length;
        from += length;
        to += length;
        if (to < new_size) step(plan, &from, &to);
    }
    segments_.back().to = UINT32_MAX;
    return ok();
}

// Calls `visit(run, bytes)` for all that takes bytes from a stream.
template <typename Visit>
bool Recipe::advance(Place* place, std::uint32_t end, const Visit& visit) {
    const auto pass = [&](Run run, std::uint32_t most) {
        const Range whole{place->position, place->position + std::min(most, end - place->position)};
        place->position = whole.end;
        return run == Run::kUnchanged || excluded_.each_outside(whole, [&](Range bytes) {
            (run == Run::kDiff ? place->diff : place->insert) += bytes.size();
            return visit(run, bytes);
        });
    };
    while (place->position < end) {
        const Segment& segment = segments_[place->segment];
        if (place->position < segment.to) {
            if (!pass(Run::kInsert, segment.to - place->position)) return false;
        } else if (place->position >= segment.end()) {
            ++place->segment;
            place->command = 0;
            place->is_diff_next = false;
        } else if (place->run_left == 0) {
            commands.seek(segment.first_command + place->command);
            const std::uint32_t word = commands.u();
            place->command = commands.position() - segment.first_command;
            place->run_left = word & ~kRawRun;
            place->run = place->is_diff_next ? Run::kDiff : Run::kUnchanged;
            if ((word & kRawRun) != 0) place->run = Run::kInsert;
            place->is_diff_next = !place->is_diff_next;
        } else {
            const std::uint32_t before = place->position;
            if (!pass(place->run, place->run_left)) return false;
            place->run_left -= place->position - before;
        }
    }
    return true;
}

void Recipe::kv_skip_streams(Place* place, std::uint32_t end) {
    advance(place, end, [](Run, Range) { return true; });
}

bool Recipe::kv_apply_streams(const Place& from, Bytes out) {
    const std::uint32_t end = from.position + out.size();
    each_copy(from, end, [&](Range source, Range to) {
        fixups_.kv_branch_fixup(slice(out, from.position, to), source.begin,
                                to.begin - source.begin);
        return true;
    });
    inserts.seek(from.insert);
    diffs.seek(from.diff);
    Place place = from;
    const bool is_done = advance(&place, end, [&](Run run, Range bytes) {
        const Bytes part = slice(out, from.position, bytes);
        return run == Run::kDiff ? diffs.add_to(part) : inserts.read(part);
    });
    trace_if(kVerbose, "Kivra: %s", "finish apply\n");
    return is_done;
}

}  // namespace installer
