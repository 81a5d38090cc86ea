// What the parser holds for customer modules: their commands, and the input that they look at.
#pragma once

#include "m2m/m2mb/atp/atp.h"
#include "m2m/m2mb/rm/rm.h"

namespace atp_family {

struct Command;
struct Client;

// From now on a command ends with ERROR when its handler crashes. When that was a task of the
// module's own, so does every later one, until the name is registered anew.
void start();

// Null: it has not called init, or there is no memory.
Client* find(const M2MB_RM_CLIENT_T* client);
Client* make(M2MB_RM_CLIENT_T* client, std::uint32_t handle);
// Its callbacks are told the handle of `make`, or of the first `open` after its `close`.
void open(Client& client, std::uint32_t handle);
void close(Client& client, std::uint32_t handle);
void end(Client& client);  // with its commands; those that run fail

// As `m2mb_atp_register` and `m2mb_atp_deregister` answer.
int add(Client& client, const char* name, std::uint32_t flags, std::uint32_t function,
        std::uint32_t user_data);
int remove(Client& client, const char* name);

// What the calling task has at an instance.
enum class Held {
    kNothing,
    kCommand,  // one of its module's, which runs there
    kUnheard,  // an earlier one, whose host has gone: it ends with `end_unheard`
};
Held held(const Client& client, std::uint32_t instance);
// The same for a task that takes text or data from the host, and so hears that it has gone.
Held held_to_read(const Client& client, std::uint32_t instance);
void end_unheard(std::uint32_t instance);
// As `m2mb_atp_release`, for the command that runs on the instance, whoever's it is.
int release(std::uint32_t instance, std::int32_t result, std::int32_t code, const char* text);
// As `m2mb_atp_forward_parser`, for that command too: its end is the modem's now.
int forward(std::uint32_t instance, const char* text);

// A copy that the module can read and give back as an argument, good until its next one for the
// instance. Its texts are empty once the command has ended. Null: the caller has none of the
// client's commands there, or no memory.
M2MB_ATP_PARAM_T* copy_input(Client& client, std::uint32_t instance);

}  // namespace atp_family
