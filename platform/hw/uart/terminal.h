// The terminal in which this program runs, as a wire.
#pragma once

namespace hw {

// Every key reaches the program at once and as it is, but the one that ends it (Ctrl-C). However
// the program ends, by force too, the terminal is put back as it was.
void terminal_raw(int terminal);

// Another program of the same shell has it now.
bool terminal_is_taken(int terminal);

}  // namespace hw
