#include "m2m/at/forwarded/forwarded.h"

#include <cstdio>
#include <cstring>
#include <utility>

#include "core/memory/heap.h"
#include "m2m/m2mb/trace/trace.h"

TRACE_SOURCE("at_handler_main", TC_LWM2M);

std::span<const at_handler_cmd> at_handler_built_in;

namespace {

constexpr std::size_t kNamesInGroup = 20, kNamesSize = 1000;
constexpr std::size_t kParametersSize = 1500;  // of the daemon's buffer

// Only its path and type are traced: its value may be a key or a password.
constexpr std::string_view kCommandWithSecrets = "+M2MSET";

at_handler_cmd_list* tables;

// With two zeros behind it.
char* copy_of(std::string_view bytes) {
    auto* const copy = static_cast<char*>(heap::calloc(bytes.size() + 2, 1));
    if (copy != nullptr) bytes.copy(copy, bytes.size());
    return copy;
}

void at_handler_fail(const char* name, int code) {
    TRACE(ERROR, "Cmd %s failed with error code %d", name, code);
    atfwd_send_resp(name, nullptr, kAtfwdError);
}

// Without the zeros that fill the buffer. Empty also when a parameter is left out before another.
std::string_view used_part(const char* parameters) {
    if (parameters == nullptr || *parameters == '\0') return {};
    std::string_view all(parameters, kParametersSize);
    all = all.substr(0, all.find_last_not_of('\0') + 1);
    return all.find(std::string_view("\0\0", 2)) == all.npos ? all : std::string_view();
}

void at_handler_fwd_cb(std::uint32_t kind, const char* name, const char* parameters,
                       std::uint32_t operation, std::uint32_t last) {
    heap::Ptr<char> own_name(name != nullptr ? copy_of(name) : nullptr);
    heap::Ptr<char> list(copy_of(used_part(parameters)));
    const int result = list != nullptr && (own_name != nullptr || name == nullptr)
                           ? at_handler_post(kAtfwdDispatch, {kind, own_name.release(),
                                                              list.release(), operation, last})
                           : kAtHandlerNoMemory;
    if (result != 0 && parameters != nullptr && name != nullptr) at_handler_fail(name, result);
}

void cmdtbl_init() {
    static at_handler_cmd_list built_in;
    built_in = {nullptr, static_cast<std::uint16_t>(at_handler_built_in.size()),
                at_handler_built_in.data()};
    at_handler_cmd_list* node = &built_in;
    cmd_list_extend(&node);
}

void register_group(std::span<const at_handler_cmd> rows) {
    char names[kNamesSize];
    std::size_t length = 0;
    for (const at_handler_cmd& row : rows) {
        if (length < sizeof names)
            length += std::snprintf(names + length, sizeof names - length, "%s;", row.name);
    }
    const int result = atfwd_reg_cmd(names, at_handler_fwd_cb);
    TRACE(LOG, "atfwd_reg_cmd(%s) result %d", names, result);
}

void cmdtbl_reg() {
    for (const at_handler_cmd_list* node = tables; node != nullptr; node = node->next) {
        for (std::span left(node->rows, node->count); !left.empty();) {
            const std::size_t count = std::min(left.size(), kNamesInGroup);
            register_group(left.first(count));
            left = left.subspan(count);
        }
    }
}

int note_status(const atfwd_payload& status) {
    if (status.kind == kAtfwdCommand) {
        TRACE(LOG, "reg success, reg cmd count %d", status.last);
    } else {
        TRACE(LOG, status.operation != kAtfwdNoOperation ? "fail Reg" : "De-reg cmds");
    }
    return status.operation != kAtfwdNoOperation ? kAtHandlerFailed : 0;
}

bool split(const atfwd_payload& command, at_handler_params& out) {
    const char* text = command.parameters;
    for (; text != nullptr && *text != '\0'; text += std::strlen(text) + 1) {
        if (out.count == out.kMost) return TRACE(ERROR, "too much args"), false;
        const bool is_plain = out.count == 0 ? std::string_view(text).starts_with("\"/")
                                             : out.count == 1 && text[1] == '\0';
        TRACE(DEBUG, "prsd param%d(%s)", out.count,
              is_plain || command.name != kCommandWithSecrets ? text : "...");
        out.texts[out.count++] = text;
    }
    return out.count != 0;
}

at_handler at_handler_cmd::*form_of(std::uint32_t operation) {
    switch (operation) {
        case kAtfwdTest:
            return &at_handler_cmd::test;
        case kAtfwdSet:
            return &at_handler_cmd::set;
        case kAtfwdNameOnly:
            return &at_handler_cmd::execute;
        case kAtfwdRead:
            return &at_handler_cmd::read;
        default:
            return nullptr;
    }
}

int run(const atfwd_payload& command) {
    TRACE(LOG, "At name %s is reged, mask is %d", command.name, command.operation);
    const auto form = form_of(command.operation);
    if (form == nullptr) return kAtHandlerBadForm;
    at_handler_params parameters{};
    if (command.operation == kAtfwdSet && !split(command, parameters)) return kAtHandlerBadList;
    for (const at_handler_cmd_list* node = tables; node != nullptr; node = node->next) {
        for (const at_handler_cmd& row : std::span(node->rows, node->count)) {
            if (std::strcmp(row.name, command.name) == 0 && row.*form != nullptr)
                return (row.*form)(row.name, parameters);
        }
    }
    TRACE(WARNING, "Warning: cmd not in tbl or param err");
    return kAtHandlerUnknown;
}

}  // namespace

bool cmd_list_extend(at_handler_cmd_list** node) {
    const bool is_taken = node != nullptr && *node != nullptr && (*node)->count != 0;
    int rows = is_taken ? (*node)->count : 0;
    at_handler_cmd_list** end = &tables;
    for (; *end != nullptr; end = &(*end)->next) rows += (*end)->count;
    if (is_taken) (*end = std::exchange(*node, nullptr))->next = nullptr;
    TRACE(LOG, "cmd_list_extend() out, bool res %d, total tbl_size %d", is_taken, rows);
    return is_taken;
}

void at_handler_start() {
    TRACE(LOG, "start()");
    cmdtbl_init();
    cmdtbl_reg();
}

int at_handler_dispatch(const atfwd_payload& command) {
    if (command.kind != kAtfwdCommand || command.operation == kAtfwdNoOperation)
        return note_status(command);
    if (command.name == nullptr) return kAtHandlerNoName;
    const int result = run(command);
    if (result == 0 || result == 1) {
        TRACE(LOG, "%s success", command.name);
    } else {
        at_handler_fail(command.name, result);
    }
    return result;
}

int at_handler_post(atfwd_cmd_type event, const atfwd_payload& record) {
    auto* const command = static_cast<atfwd_cmd*>(heap::calloc(1, sizeof(atfwd_cmd)));
    auto* const payload = static_cast<atfwd_payload*>(heap::malloc(sizeof record));
    if (command == nullptr || payload == nullptr) {
        for (void* block :
             std::initializer_list<void*>{command, payload, record.name, record.parameters})
            heap::free(block);
        return kAtHandlerNoMemory;
    }
    *payload = record;
    command->type = event;
    command->payload = payload;
    atfwd_cmdq_put_cmd(command);
    atfwd_signal_daemon();
    TRACE(DEBUG, "Switch to ATHDL");
    return 0;
}

int at_handler_ok(const char* name, const char* text) {
    return atfwd_send_resp(name, text, kAtfwdSuccess) == kAtfwdNoMemory ? kAtHandlerNoMemory : 0;
}
