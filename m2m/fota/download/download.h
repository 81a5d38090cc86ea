// The downloads behind `m2mb_fota_get_delta`. Each runs in a task of its own and streams the
// package into the package area.
//
//     http.cpp              one GET a visit; the client's callback posts the pieces to the task
//     https.cpp             its TLS settings, and the root certificate file
//     root_certificate.cpp  what that file holds at first
//     ftp.cpp               one RETR a visit
//     reception.cpp         what has come of the package, and the data context
#pragma once

void m2mb_fota_downloads_register();  // once, at start

// A download leaves the HTTP client running. This stops it, with everybody's sessions.
void m2mb_fota_http_stop();
