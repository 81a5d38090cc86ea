// The host of a CoAP URI, as certificates name one.
#pragma once

// Works on a copy of the first 63 characters in `buffer`, and points to the host in there: what
// stands in brackets, else all up to the first colon. Null unless it begins with "coap://" or
// "coaps://".
const char* connection_parse_uri(const char* identifier, char (&buffer)[64]);
