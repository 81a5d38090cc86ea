// The options of the command line.
#pragma once

// Applies them; `--help` lists them and ends the process. False, after a short usage text on
// standard error, when one is unknown or wrong.
bool options_apply(int argc, char** argv);
