// The library as seen by whoever runs applications: the secure world, or a test.
#pragma once

#include <cstddef>
#include <cstdint>

// What the library cannot do by itself. Any member may be null.
struct tabase_host {
    // The folder of what is kept over a restart. Without one the device's secret is drawn anew.
    const char* store;
    std::uint64_t (*uptime_ms)();   // without it the time is 0
    void (*log)(const char* line);  // the line ends with a line feed
    void (*end_application)();      // does not return; without it the process aborts
    bool (*ask_listener)(std::uint32_t listener, const void* request, std::uint32_t request_length,
                         void* response, std::uint32_t response_length);
};

extern "C" {

// Copies the record. The device's secret is read again at its next use.
void tabase_attach(const tabase_host* host);

// Says which application runs from now on; it is 0 at first.
void tabase_select(std::uint32_t application);

std::size_t tabase_heap_used();  // bytes in the blocks of that application

}  // extern "C"
