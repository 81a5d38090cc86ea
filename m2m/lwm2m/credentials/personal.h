// The credentials that the factory has given a personalised module, in a sealed file.
#pragma once

struct Lwm2m_OeBrn_bs_T {
    // 32 characters each; the keys are hexadecimal.
    char dtls_identity[33];
    char dtls_psk[33];
    char sms_psk[33];
};

// 1; 0, and a record of zeros, when the file is missing, not sound or not complete.
int oe_credentials_get_lwm2m_bs(Lwm2m_OeBrn_bs_T* out);
