// The packets "q", and the description of the processor.
#include <algorithm>
#include <cstdio>

#include "core/kernel/module/debug.h"
#include "dataservices/iot_app/debug/server.h"

namespace {

using std::string_view;

// The registers of `modules::Registers`, in their order. gdb insists on the others, which stay
// unavailable.
constexpr string_view kDescription = R"(<?xml version="1.0"?>
<target version="1.0">
<architecture>i386</architecture>
<feature name="org.gnu.gdb.i386.core">
<reg name="eax" bitsize="32" type="int32" regnum="0"/>
<reg name="ecx" bitsize="32" type="int32"/>
<reg name="edx" bitsize="32" type="int32"/>
<reg name="ebx" bitsize="32" type="int32"/>
<reg name="esi" bitsize="32" type="int32"/>
<reg name="edi" bitsize="32" type="int32"/>
<reg name="eflags" bitsize="32" type="int32"/>
<reg name="cs" bitsize="32" type="int32"/>
<reg name="ss" bitsize="32" type="int32"/>
<reg name="ds" bitsize="32" type="int32"/>
<reg name="es" bitsize="32" type="int32"/>
<reg name="ebp" bitsize="32" type="data_ptr"/>
<reg name="fs" bitsize="32" type="int32"/>
<reg name="esp" bitsize="32" type="data_ptr"/>
<reg name="gs" bitsize="32" type="int32"/>
<reg name="eip" bitsize="32" type="code_ptr"/>
<reg name="st0" bitsize="80" type="i387_ext"/>
<reg name="st1" bitsize="80" type="i387_ext"/>
<reg name="st2" bitsize="80" type="i387_ext"/>
<reg name="st3" bitsize="80" type="i387_ext"/>
<reg name="st4" bitsize="80" type="i387_ext"/>
<reg name="st5" bitsize="80" type="i387_ext"/>
<reg name="st6" bitsize="80" type="i387_ext"/>
<reg name="st7" bitsize="80" type="i387_ext"/>
<reg name="fctrl" bitsize="32" type="int" group="float"/>
<reg name="fstat" bitsize="32" type="int" group="float"/>
<reg name="ftag" bitsize="32" type="int" group="float"/>
<reg name="fiseg" bitsize="32" type="int" group="float"/>
<reg name="fioff" bitsize="32" type="int" group="float"/>
<reg name="foseg" bitsize="32" type="int" group="float"/>
<reg name="fooff" bitsize="32" type="int" group="float"/>
<reg name="fop" bitsize="32" type="int" group="float"/>
</feature>
</target>
)";

// "OFFSET,LENGTH". A piece begins with "m" when more follows, and with "l" when it is the last.
void send_description(string_view range) {
    char reply[900];
    const std::size_t comma = range.find(',');
    if (comma == range.npos) return lldb_put_reply("E00");
    const string_view rest =
        kDescription.substr(std::min(lldb_strtoul(range), kDescription.size()));
    const std::size_t count =
        rest.copy(reply + 1, std::min(lldb_strtoul(range.substr(comma + 1)), sizeof reply - 1));
    reply[0] = count < rest.size() ? 'm' : 'l';
    lldb_put_reply({reply, count + 1});
}

void send_thread(string_view) {
    char reply[12];
    std::snprintf(reply, sizeof reply, "QC%02x", lldb::server_thread_id());
    lldb_put_reply(reply);
}

// By the names of the target's processor.
void send_register(string_view digit) {
    constexpr const char* kNames[modules::kRegisterCount] = {"r0",  "r1", "r2", "r3", "r4",  "r5",
                                                             "r6",  "r7", "r8", "r9", "r10", "fp",
                                                             "r12", "sp", "lr", "pc"};
    constexpr const char* kArguments[] = {"arg1", "arg2", "arg3", "arg4", "arg5", "arg6"};
    const int number = digit.size() == 1 ? lldb::hex_digit(digit.front()) : -1;
    if (number < 0) return lldb_put_reply("E45");
    char reply[160];
    std::snprintf(reply, sizeof reply,
                  "name:%s;bitsize:%i;offset:%i;encoding:%s;format:%s;set:%s;ehframe::%i;dwarf:%i;"
                  "generic:%s;",
                  kNames[number], 32, 4 * number, "uint", "hex", "General Purpose Registers",
                  number, number, number < std::ssize(kArguments) ? kArguments[number] : "");
    lldb_put_reply(reply);
}

// With a fixed reply, or a function for what follows the beginning.
constexpr struct {
    string_view beginning;
    const char* reply;
    void (*run)(string_view rest) = nullptr;
} kQueries[] = {
    {"Supported", "QNonStop+;qXfer:features:read+;qXfer:osdata:read+"},
    {"C", nullptr, send_thread},
    {"RegisterInfo", nullptr, send_register},
    {"Attached", "0x1"},
    {"Offsets", "Text=0;Data=0;Bss=0"},
    {"Symbol", "OK"},
    {"Xfer:features:read:target.xml:", nullptr, send_description},
    {"Xfer:osdata:read", "l"},
};

}  // namespace

void lldb::serve_query(string_view query) {
    for (const auto& [beginning, reply, run] : kQueries) {
        if (!query.starts_with(beginning)) continue;
        return run != nullptr ? run(query.substr(beginning.size())) : lldb_put_reply(reply);
    }
    lldb_put_reply("");
}
