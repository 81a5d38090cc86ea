// Answers the location engine's requests for the positions of cells: the cells that it sees go to a
// server by HTTPS, and the answer is injected. Every request gets one result.
//
//     terra.cpp   the adapter, and the session from the request to the result
//     exchange.h  the POST
//     protocol.h  the messages: request.cpp writes, response.cpp reads, bits.h packs their fields
#pragma once

namespace geon_terrawwan {

// Before the first location client exists. Requests are served from the first client that takes
// single shots until the last client goes.
void install();

}  // namespace geon_terrawwan
