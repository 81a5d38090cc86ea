/*
 * Brings up the modem's parts in a fixed order, then runs the script if a path was set before
 * `start`; only the script can make `start` return false.
 */
#include "platform/modem/modem.h"

#include <cerrno>
#include <cstring>
#include <fstream>
#include <iterator>

#include "platform/log/log.h"
#include "platform/modem/at/at.h"
#include "platform/modem/board/board.h"
#include "platform/modem/diag/diag.h"
#include "platform/modem/services/service.h"
#include "platform/modem/smem/words.h"

namespace modem {
namespace {

std::string script;

bool run_script_file() {
    errno = 0;
    std::ifstream file(script);
    const std::string text(std::istreambuf_iterator<char>(file), {});
    std::string fault;
    // Reading through buffer iterators does not touch the stream's state, so reaching the end is
    // no failure here, while a file that did not open is.
    if (!file.good()) {
        fault = std::strerror(errno);
    } else if (run_script(text, &fault)) {
        return true;
    }
    log_line("%s: %s", script.c_str(), fault.c_str());
    return false;
}

}  // namespace

void script_file(const char* path) { script = path; }

bool start() {
    claim_interrupt();
    services_start();
    at_start();
    diag_start();
    add_board_steps();
    return script.empty() || run_script_file();
}

}  // namespace modem
