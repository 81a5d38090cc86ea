/*
 * Moves the logging of one named resource, or of all whose names begin with a given path, to
 * another log. The argument is checked first; then the list of names is walked and each match is
 * redirected together with its clients.
 */
#include <cstring>
#include <utility>

#include "core/power/npa/names.h"

using namespace npa;

namespace {

constexpr char kRest[] = "...";

// The length of the name, or of the part before the "..."; 0 for a bad argument.
std::size_t part_to_compare(const char* name, bool* begins) {
    // "/a/..." gives 3, the length of "/a/". The test against `name` comes first because
    // `rest[-1]` would otherwise read before the string.
    const char* rest = std::strstr(name, kRest);
    *begins = rest != nullptr;
    if (rest == nullptr) return std::strlen(name);
    const bool after_slash = rest != name && (rest[-1] == '/' || rest[-1] == '\\');
    return after_slash && std::strcmp(rest, kRest) == 0 ? rest - name : 0;
}

void redirect(npa_resource& resource, ULogHandle to) {
    CoreLock lock(resource.node_lock);
    const ULogHandle from = std::exchange(resource.log, to);
    for (npa_client* each = resource.clients; each != nullptr; each = each->following) {
        // A client that was given a log of its own keeps it.
        if (each->log == from) each->log = to;
    }
}

}  // namespace

int npa_log_by_handle(ULogHandle to, const char* name) {
    if (to == nullptr || name == nullptr) return -1;
    bool begins;
    const std::size_t length = part_to_compare(name, &begins);
    if (length == 0) return -1;
    for (npa_link* link = first_name(); link != nullptr; link = link->next) {
        const bool same =
            begins ? std::strncmp(link->name, name, length) == 0 : same_name(link->name, name);
        // Markers share two records that have neither a log nor a lock.
        if (!same || state_of(link) != NameState::kCreated || is_marker(link->resource)) continue;
        redirect(*link->resource, to);
        if (!begins) break;
    }
    // Also 0 when no name matched.
    return 0;
}
