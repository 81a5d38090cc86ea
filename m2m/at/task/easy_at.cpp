#include "m2m/at/task/easy_at.h"

#include <cstdarg>
#include <cstdio>
#include <iterator>
#include <span>
#include <string_view>

#include "m2m/at/task/group.h"
#include "m2m/m2mb/os/owned.h"
#include "m2m/m2mb/trace/trace.h"

namespace {

constexpr std::uint32_t kMessages = 100;
constexpr std::uint16_t kNoInstance = 0xFFFF;

// The task and its context live on, whatever fails afterwards.
const atptask_ctx* _atptask_init(const easy_at_ctx* group) {
    atptask_ctx* task = nullptr;
    const char* const failed =
        at_group::create({.name = group->name, .messages = kMessages}, &task);
    if (failed != nullptr) {
        easy_at_log(group, "easy_at_utils", __LINE__, M2MB_TRACE_ERROR,
                    "ATPTASK : %s failed; error %d\r\n", failed, M2MB_OS_NO_MEMORY);
    }
    return task;
}

int _easy_at_registerAllCommands(easy_at_ctx* group, const easy_at_cmd* rows, std::uint32_t count,
                                 const atptask_ctx& task) {
    for (const easy_at_cmd& row : std::span(rows, count)) {
        if (row.quiet == 0) {
            easy_at_log(group, "easy_at_utils", __LINE__, M2MB_TRACE_DEBUG, "register AT%s \r\n",
                        row.name);
        }
        const int result =
            at_group::add(group->parser, row.flags,
                          {row.name, task, row.command, nullptr, row.delegation, group});
        if (result != 1) {
            easy_at_log(group, "easy_at_utils", __LINE__, M2MB_TRACE_ERROR,
                        "Cannot register! error: %d\r\n", result);
            return result;
        }
        easy_at_log(group, "easy_at_utils", __LINE__, M2MB_TRACE_DEBUG, "Command Registered!\r\n");
    }
    return 1;
}

bool open_parser(easy_at_ctx* group) {
    if (m2mb_atp_init(&group->parser, nullptr, nullptr) != m2mb::kDone) {
        easy_at_log(group, "easy_at_utils", __LINE__, M2MB_TRACE_ERROR,
                    "m2m_atp_init failed! Aborting.\r\n");
        return false;
    }
    if (group->parser == nullptr) {
        easy_at_log(group, "easy_at_utils", __LINE__, M2MB_TRACE_ERROR,
                    "atpHandle is NULL! Aborting.\r\n");
        return false;
    }
    easy_at_log(group, "easy_at_utils", __LINE__, M2MB_TRACE_DEBUG, "m2mb_atp_init succeeded\r\n");
    return true;
}

int ask_parser(const easy_at_command* command, const char* question, std::int32_t* out) {
    if (command == nullptr || out == nullptr) return -1;
    const int result =
        m2mb_atp_at_command_conf(command->parser, command->instance, question, 1, out);
    if (result != 1) *out = 0;
    return result;
}

}  // namespace

easy_at_ctx* easy_at_init(const char* name, const easy_at_cmd* rows, std::uint32_t count) {
    m2mb_trace_enable(TC_M2M_USER);
    auto group = m2mb::make<easy_at_ctx>();
    if (group == nullptr) return nullptr;
    std::string_view(name).copy(group->name, sizeof group->name - 1);
    easy_at_log(group.get(), "easy_at_utils", __LINE__, M2MB_TRACE_DEBUG, "easy_at_init start\r\n");
    if (!open_parser(group.get())) return nullptr;

    const atptask_ctx* task = _atptask_init(group.get());
    if (task == nullptr) {
        easy_at_log(group.get(), "easy_at_utils", __LINE__, M2MB_TRACE_ERROR,
                    "aptask_init failed! Aborting.\r\n");
        return nullptr;
    }
    easy_at_log(group.get(), "easy_at_utils", __LINE__, M2MB_TRACE_DEBUG,
                "_atptask_init succeeded\r\n");

    // From here on the task and the registered names use the group.
    easy_at_ctx* made = group.release();
    made->instance = kNoInstance;
    if (_easy_at_registerAllCommands(made, rows, count, *task) == 1) return made;
    easy_at_log(made, "easy_at_utils", __LINE__, M2MB_TRACE_ERROR,
                "_easy_at_registerAllCommands failed! Aborting.\r\n");
    return nullptr;
}

void easy_at_log(const easy_at_ctx* group, const char* file, std::uint32_t line,
                 std::uint32_t level, const char* format, ...) {
    if (group == nullptr) return;
    char text[512];
    std::va_list arguments;
    va_start(arguments, format);
    std::vsnprintf(text, sizeof text, format, arguments);
    va_end(arguments);
    m2mb_trace_printf(file, line, TC_M2M_USER, level, " %s - %s", group->name, text);
}

int easy_at_send_urc(const easy_at_ctx* group, const char* text) {
    if (group == nullptr || text == nullptr) return -1;
    easy_at_log(group, "easy_at_utils", __LINE__, M2MB_TRACE_DEBUG, "Sending AT URC <%s>\r\n",
                text);
    constexpr std::uint32_t kAlsoOnline = 0;
    if (group->instance == kNoInstance) {
        return m2mb_atp_unsolicited_broadcast(group->parser, text, kAlsoOnline);
    }
    return m2mb_atp_unsolicited_instance(group->parser, group->instance, text, kAlsoOnline);
}

int easy_at_release_cme(const easy_at_ctx* group, const easy_at_command* command, std::int32_t code,
                        const char* format, ...) {
    if (command == nullptr) return -1;
    if (format == nullptr) {
        return m2mb_atp_release(command->parser, command->instance, M2MB_ATP_CME_ERROR, code);
    }
    char text[200];
    std::va_list arguments;
    va_start(arguments, format);
    std::vsnprintf(text, sizeof text, format, arguments);
    va_end(arguments);
    easy_at_log(group, "easy_at_utils", __LINE__, M2MB_TRACE_DEBUG, "CMEE message: <%s>\r\n", text);
    return m2mb_atp_release(command->parser, command->instance, M2MB_ATP_CME_ERROR, code, text);
}

int easy_at_get_echo(const easy_at_command* command, std::int32_t* out) {
    return ask_parser(command, "E?", out);
}

int easy_at_get_cmee(const easy_at_command* command, std::int32_t* out) {
    return ask_parser(command, "+CMEE?", out);
}

const char* easy_at_type_name(std::uint32_t type) {
    constexpr const char* kNames[] = {"SET", "READ", "TEST", "EXEC", "NOPAR"};
    return type < std::size(kNames) ? kNames[type] : nullptr;
}
