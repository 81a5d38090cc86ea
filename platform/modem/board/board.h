// The steps of the script that act on the board around the chip:
//
//     pin N high|low|open          holds a pin from outside, or lets go of it
//     wire FROM TO                 an input follows an output
//     watch N                      each change is a line in the log: "pin N: high"
//     adc NAME VALUE               microvolts for VBATT, else the physical value
//     temperature SENSOR DEGREES
//     charger none                 takes the charger off its bus
//     charger REGISTER VALUE
#pragma once

namespace modem {

void add_board_steps();

}  // namespace modem
