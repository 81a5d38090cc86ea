// Lets the processor's clock follow its load. Who needs a least speed votes on "/core/cpu", in
// MIPS; required votes add up. Until the row `dcvs` has run, the clock is at its highest level.
//
// node.cpp has the resource, whose plugin asks the algorithm that parameters.cpp names; classic.cpp
// is the one that measures. monitor.cpp only logs the load.
#pragma once

void core_cpu_init();  // start-up row `core_cpu`: defines "/core/cpu" once the clock is there
void dcvs_init();      // start-up row `dcvs`: reads the parameter files and starts the algorithm
