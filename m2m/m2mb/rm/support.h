// The way of an event to a module: it waits for a place, and a support task brings it. Three of
// these tasks are always there, and more are made on demand.
#pragma once

#include <cstdint>

#include "m2m/m2mb/rm/clients.h"
#include "m2m/m2mb/rm/places.h"

struct M2MB_RM_SUPP_CTX_T {
    M2MB_RM_CLIENT_T* client;
    M2MB_RM_SUPP_MESSAGE_T message;
    M2MB_RM_SUPP_CTX_T* next;  // whose event came later
    rm::Place* place;
    M2MB_OS_Q_T* queue;
    M2MB_OS_TASK_T* task;
    char task_name[12];
    char queue_name[12];
    std::uint8_t index;
    bool in_use;
    bool on_demand;
};

namespace rm {

bool start_support();
bool start_waiting();
bool start_worker();
std::uint32_t most_on_demand();  // tasks at a time, since the start

// ---- Events that wait. Nobody waits for a module: those that find no place stay in a list of
// their owner, in their order, and follow when a place comes free.

// False: the event is dropped, since its client has gone, or too many of them wait.
bool send(m2mb::Ptr<Event> event);
void send_waiting();
void drop_waiting(const M2MB_RM_CLIENT_T& client);  // which has ended

// ---- Support tasks

enum class Start : std::uint8_t { kDone, kNoClient, kNoMemory };
// Runs the message's function on one. Takes the place over. One caller at a time. No event
// overtakes another one of its module and lane: it begins when that one goes to the module.
Start start(const M2MB_RM_SUPP_MESSAGE_T& message, Place& place);
// There, when the event goes to the module, however long its callback takes. Elsewhere it does
// nothing.
void let_next_begin();

// There: brings an event to the module.
void indicate(std::uint32_t family, std::uint32_t internal, std::uint32_t event, std::uint32_t size,
              void* data, M2MB_RM_CLIENT_T* client, std::uint16_t run);

}  // namespace rm
