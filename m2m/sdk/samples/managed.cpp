// An application that drives the LwM2M agent. A command answers OK when its request is on its way;
// each event is a line "#AGENT: EVENT,FIRST_BYTE,...". A value is shown in hexadecimal.
//
//     AT#AGENTON=ACK_MODE                                    #AGENT: 0,0,STATE
//     AT#AGENTOFF                                            #AGENT: 1,0,STATE
//     AT#AGENTACK                                            #AGENT: 2,0,STATE
//     AT#AGENTREAD=OBJECT,INSTANCE,RESOURCE                  #AGENT: 3,0,TYPE,"VALUE"
//     AT#AGENTWRITE=OBJECT,INSTANCE,RESOURCE,"VALUE"         #AGENT: 4,0,"VALUE"
//     AT#AGENTEXEC=OBJECT,INSTANCE,RESOURCE                  #AGENT: 5,0
//     AT#AGENTSET=OBJECT,INSTANCE,RESOURCE,"VALUE"           #AGENT: 6,0,"VALUE"
//     AT#AGENTGET=OBJECT,INSTANCE,RESOURCE                   #AGENT: 7,0,"VALUE"
//     AT#AGENTSTAT                                           #AGENT: 8,0,STATE,CLIENT_STATE
//     AT#AGENTSERVER="URL",IS_BOOTSTRAP_SERVER               #AGENT: 9,0
//     AT#AGENTWATCH=OBJECT, AT#AGENTLIST                     #AGENT: 10,0[,OBJECT...]
//     AT#AGENTNEW=OBJECT,INSTANCE                            #AGENT: 11,0
//
// Unasked come 60 (ring), 61 (end of a session), 62 (information), "#AGENT: 63,STATE,SERVER" and,
// for a watched object, "#AGENT: 64,4,OBJECT,INSTANCE,RESOURCE".
#include "m2m/lwm2m/api/api.h"
#include "m2m/m2mb/trace/trace.h"
#include "m2m/sdk/library/module.h"
#include "m2m/sdk/samples/commands.h"

// Turns AT commands into requests to the LwM2M agent and the agent's events into lines for the
// host. The shared dispatcher finds the row in the table, checks the number of parameters and
// calls its handler, which parses them and passes the request on. OK thus means only that the
// agent has taken it; the result comes later through `on_event`, which prints the event, the first
// byte of its record and what `describe` adds. The agent must be initialized before the commands
// are offered.
TRACE_SOURCE("managed", TC_M2M_USER);

namespace {

using sample::Line;

// Filled by `module_main`; the handlers pass it with each request.
m2mb_lwm2m_handle* agent;
// Shared by the read and the get command. Its 256 bytes are the most that either can ask for, and
// take 512 digits in a line of 700.
std::uint8_t buffer[256];  // the agent writes into it after the call has returned

// Nothing checks the type: the event number alone tells which record it is, so the wrong pairing
// would read other memory as fields.
template <typename Record>
const Record& as(const void* record) {
    return *static_cast<const Record*>(record);
}

// The bytes 0A and 1F become `,"0A1F"`, and a length of 0 gives `,""`.
void add_value(Line& line, const void* value, std::uint32_t length) {
    line.add_hex(static_cast<const std::uint8_t*>(value), length);
}

void describe(std::uint32_t event, const void* record, Line& line) {
    // Covers the events 0 to 2, whose records are all read as a state. An event without a branch
    // here, such as 5, adds nothing to the line.
    if (event <= M2MB_LWM2M_ACK_RES) {
        line.add(",%u", as<M2MB_LWM2M_STATE_RES_T>(record).state);
    } else if (event == M2MB_LWM2M_READ_RES) {
        const auto& read = as<M2MB_LWM2M_READ_RES_T>(record);
        add_value(line.add(",%u", read.type), read.buffer, read.length);
    } else if (event == M2MB_LWM2M_WRITE_RES) {
        const auto& written = as<M2MB_LWM2M_WRITE_RES_T>(record);
        add_value(line, written.data, written.length);
    } else if (event == M2MB_LWM2M_SET_RES) {
        const auto& set = as<M2MB_LWM2M_SET_RES_T>(record);
        add_value(line, set.data, set.length);
    } else if (event == M2MB_LWM2M_GET_RES) {
        const auto& got = as<M2MB_LWM2M_GET_RES_T>(record);
        add_value(line, got.buffer, got.length);
    } else if (event == M2MB_LWM2M_GET_STAT_RES) {
        const auto& now = as<M2MB_LWM2M_GET_STAT_RES_T>(record);
        line.add(",%u,%u", now.state, now.client_state);
    } else if (event == M2MB_LWM2M_MON_RES) {
        const m2mb_lwm2m_uri* entry = as<M2MB_LWM2M_MON_RES_T>(record).list;
        // The list has no count: an entry with object 0 ends it, and a null list gives no objects.
        for (; entry != nullptr && entry->object != 0; ++entry) line.add(",%u", entry->object);
    } else if (event == M2MB_LWM2M_SRV_INFO_IND) {
        line.add(",%u", as<M2MB_LWM2M_SRV_INFO_IND_T>(record).short_server_id);
    } else if (event == M2MB_LWM2M_MON_INFO_IND) {
        const auto& uri = as<m2mb_lwm2m_uri>(record);
        line.add(",%u,%u,%u", uri.object, uri.instance, uri.resource);
    }
}

// Each event makes one line, put together completely before it is broadcast. The first byte is
// read from every record, whatever its type.
void on_event(m2mb_lwm2m_handle*, std::uint32_t event, std::uint16_t, const void* record, void*) {
    Line line;
    line.add("#AGENT: %u,%u", event, as<std::uint8_t>(record));
    describe(event, record, line);
    sample::announce(line);
}

// From so many parameters, which is also its level.
bool read_uri(char** parameters, std::uint8_t count, m2mb_lwm2m_uri& uri) {
    // Ids that are not given stay 0. "3", "0", "9" with a count of 3 give {3, 3, 0, 9, 0}. With a
    // count of 0 `parameters` is not touched. The count must not pass 3, the size of `ids`.
    std::uint32_t ids[3] = {};
    for (int index = 0; index < count; ++index) {
        if (!sample::read_number(parameters[index], ids[index]) || ids[index] > UINT16_MAX) {
            return false;
        }
    }
    uri = {count, std::uint16_t(ids[0]), std::uint16_t(ids[1]), std::uint16_t(ids[2]), 0};
    return true;
}

bool enable(char** parameters, Line&) {
    std::uint32_t ack_mode;
    if (!sample::read_number(parameters[0], ack_mode)) return false;
    // Any number but 0 switches the mode on, so 7 does the same as 1.
    const M2MB_LWM2M_ENABLE_REQ_T request{{ack_mode != 0, 1, 5, 5}, M2MB_LWM2M_ENABLE};
    return m2mb_lwm2m_enable(agent, &request) == m2mb::kDone;
}

bool acknowledge(char**, Line&) {
    const M2MB_LWM2M_ACK_REQ_T request{M2MB_LWM2M_ACKNOWLEDGE};
    return m2mb_lwm2m_ack(agent, &request) == m2mb::kDone;
}

// The agent's function is a template argument, so each instance has the plain signature that
// `Command::run` needs, and one body serves several commands.
template <auto kCall>
bool with_nothing(char**, Line&) {
    return kCall(agent) == m2mb::kDone;
}

template <auto kCall>
bool with_buffer(char** parameters, Line&) {
    m2mb_lwm2m_uri uri;
    // The static buffer, because a local one would be gone when the agent writes the value. `uri`
    // is used only if all three ids could be read.
    return read_uri(parameters, 3, uri) && kCall(agent, &uri, buffer, sizeof buffer) == m2mb::kDone;
}

template <auto kCall>
bool with_value(char** parameters, Line&) {
    m2mb_lwm2m_uri uri;
    // Up to 128 bytes, thus 256 digits; `read_hex` refuses more, and then the agent is not called.
    std::uint8_t value[128];
    std::uint16_t length;
    return read_uri(parameters, 3, uri) && sample::read_hex(parameters[3], value, length) &&
           kCall(agent, &uri, value, length) == m2mb::kDone;
}

bool execute(char** parameters, Line&) {
    m2mb_lwm2m_uri uri;
    return read_uri(parameters, 3, uri) && m2mb_lwm2m_exec(agent, &uri) == m2mb::kDone;
}

bool switch_server(char** parameters, Line&) {
    // Room for a URL of 127 characters.
    char url[128];
    std::uint32_t flag;
    if (!sample::read_text(parameters[0], url) || !sample::read_number(parameters[1], flag)) {
        return false;
    }
    const M2MB_LWM2M_STS_REQ_T request{M2MB_LWM2M_STS_URL_AND_FLAG, url, std::strlen(url),
                                       flag != 0, 0};
    return m2mb_lwm2m_sts(agent, &request) == m2mb::kDone;
}

template <M2MB_LWM2M_MON_MODE kMode>
bool monitor(char** parameters, Line&) {
    const M2MB_LWM2M_MON_REQ_T request{kMode, 1};
    m2mb_lwm2m_uri uri;
    // One id to watch an object, none to list the watched ones. These counts must agree with the
    // rows in `kCommands`, as the dispatcher has checked only those.
    return read_uri(parameters, kMode == M2MB_LWM2M_MON_SET ? 1 : 0, uri) &&
           m2mb_lwm2m_mon(agent, &uri, &request) == m2mb::kDone;
}

bool new_instance(char** parameters, Line&) {
    const std::uint16_t own_agent = 0;
    m2mb_lwm2m_uri uri;
    // Two ids name the object and the new instance; the resource stays 0.
    return read_uri(parameters, 2, uri) &&
           m2mb_lwm2m_newinst(agent, &uri, &own_agent) == m2mb::kDone;
}

// The second column must cover each parameter that the handler indexes. The table has static
// storage, which the registration relies on, since it keeps pointers to the rows.
constexpr sample::Command kCommands[] = {
    {"#AGENTON", 1, enable},
    {"#AGENTOFF", 0, with_nothing<m2mb_lwm2m_disable>},
    {"#AGENTACK", 0, acknowledge},
    {"#AGENTSTAT", 0, with_nothing<m2mb_lwm2m_get_stat>},
    {"#AGENTREAD", 3, with_buffer<m2mb_lwm2m_read>},
    {"#AGENTWRITE", 4, with_value<m2mb_lwm2m_write>},
    {"#AGENTEXEC", 3, execute},
    {"#AGENTSET", 4, with_value<m2mb_lwm2m_set>},
    {"#AGENTGET", 3, with_buffer<m2mb_lwm2m_get>},
    {"#AGENTSERVER", 2, switch_server},
    {"#AGENTWATCH", 1, monitor<M2MB_LWM2M_MON_SET>},
    {"#AGENTLIST", 0, monitor<M2MB_LWM2M_MON_LIST>},
    {"#AGENTNEW", 2, new_instance},
};

}  // namespace

void module_main() {
    // If the agent cannot be initialized, no command is offered, so no handler runs without
    // `agent`.
    if (m2mb_lwm2m_init(&agent, on_event, nullptr) != m2mb::kDone || !sample::offer(kCommands)) {
        TRACE(ERROR, "no LwM2M agent");
    }
}
