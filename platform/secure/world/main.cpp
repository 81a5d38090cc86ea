// Started by the monitor, with its socket and the store's folder.
#include <signal.h>
#include <sys/prctl.h>

#include <cstdlib>

#include "platform/secure/world/world.h"

int main(int argc, char** argv) {
    // While it computes, the world does not see that its socket has ended.
    ::prctl(PR_SET_PDEATHSIG, SIGKILL);
    if (argc > 1) world::state().store = argv[1];

    secure::Link link(secure::kWorldSocket);
    secure::Request request;
    while (link.receive(&request) && link.send(world::serve(request))) continue;
    std::_Exit(EXIT_SUCCESS);  // like a loss of power: no application is shut down
}
