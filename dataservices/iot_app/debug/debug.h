// The debug server: a debugger that speaks gdb's remote protocol stops, steps and inspects customer
// modules.
//
//     debug.cpp         the link, the pipe of packets and the two threads
//     packets.cpp       what each packet does and answers
//     queries.cpp       the packets "q" and "Q", and the description of the processor
//     breakpoints.cpp   their list, and the modules' memory as it is without them
#pragma once

int lldb_driver();  // start-up row; 0: the server runs
