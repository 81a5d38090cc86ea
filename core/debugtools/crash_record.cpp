#include "core/debugtools/crash_record.h"

#include "platform/hw/reset.h"

namespace {

HW_KEPT err_crash_record_type kept;

err_crash_record_type last;
bool taken_over = false;

// What is kept belongs to the earlier image until this one first asks for a record.
void take_over() {
    if (taken_over) return;
    taken_over = true;
    last = kept;
    kept = {};
}

}  // namespace

err_crash_record_type& err_crash_record() {
    take_over();
    return kept;
}

const err_crash_record_type* err_last_crash() {
    take_over();
    return last.site == nullptr ? nullptr : &last;
}
