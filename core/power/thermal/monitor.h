// Runs the sections: turns what their sensors read into levels, and levels into requests.
#pragma once

namespace thermal {

// The managers, the rules and the thread "thermMon". Until that has looked at every section, the
// rails are held up as in the cold.
void start();
void stop();

}  // namespace thermal
