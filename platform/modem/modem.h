// The modem processor: it starts with the module, answers the firmware's messages and AT commands,
// and follows a script that tells what happens to it. A script has one step a line:
//
//     at 5 net none                  five seconds later; any step
//     follow PIPE                    the lines that are written into this named pipe, as they come
//     # remark
//
//     set NAME VALUE                 imei svn model, imsi iccid msisdn, mcc mnc domain tac cell pci
//                                    earfcn zone, rssi rsrq rsrp snr, psm psm_version
//                                    psm_threshold psm_window psm_boot, centre, sms (both, stored,
//                                    passed)
//     set nv ITEM HEX
//     net home|roaming|limited|denied|none
//     rat gsm|wcdma|lte|m1|nb1
//     sim in|out|pin                 the PIN is 1234
//     sms NUMBER TEXT                a message arrives
//     push NUMBER HEX                the same with 8-bit data for the push port
//     pdu HEX                        the same as AT commands show it: service-centre address first
//     apdu HEX                       a command for the program that acts as the SIM
//     fix LATITUDE LONGITUDE ALTITUDE, fix none
//     call drop LINK CODE            the network ends the calls of link 0 to 3
//     call refuse CODE               ... refuses the next one
//     call only ipv4|ipv6, call any  ... gives calls of one IP family, or of both again
//     call names                     ... tells the next one's name servers before its address
//     forward tcp|udp HOST MODULE    a port of this computer leads to one of the module, on link 0
//     set dns PORT, set nonip PORT   name queries, and data without IP, go to this port of the
//                                    computer's loopback
//     set port tcp|udp PORT HOSTPORT that port of the gateway leads to another of the loopback
//     set assistance URL ...         up to three servers that the location engine names
//     set timeservers NAME ...       likewise
//     ask assistance|time|cells      the engine asks for it once, as soon as a client listens
//     set nmea on|off                sentences with each position
//     psm entered|out|limited        power saving: what the modem reports
//     psm rejected REASON, psm ready SECONDS, psm auto SECONDS
//     text CHANNEL LINE              an unsolicited line on the AT channel 1025, 1045, 1035 ...
//     debug TEXT                     a diagnostic message of subsystem 65 and level 8
//     answer CODE TEXT               to the firmware's internal command of that number
//
//     down SERVICE, up SERVICE       dms, nas, wms ...: gone, and there again
//     lose SERVICE MESSAGE           the next answer to it does not come
//     late SERVICE MESSAGE MS        ... comes late
//     fail SERVICE MESSAGE ERROR     ... refuses the request
//     send SERVICE MESSAGE [HEX]     an indication with these elements, to every client
//     request SERVICE MESSAGE [HEX]  a request to a service of the firmware: at_parser, rtc, fs;
//                                    its answer and later indications go to the log
#pragma once

namespace modem {

// The file of the script that `start` runs; none unless it is set.
void script_file(const char* path);

// Once, when the flash folder and the clock's mode are known. False, with one line in the log, when
// something is wrong with the script.
[[nodiscard]] bool start();

}  // namespace modem
