// Makes a key and signs with it, tries a key of the firmware, and leaves all operations open.
#include "core/securemsm/ssl_km/testing/key_owner.h"

#include "m2m/sdk/library/module.h"
#include "m2m/sdk/library/secure_objects.h"
#include "platform/secure/ikeyrix/ikeyrix.h"

using namespace key_owner;

void module_main() {
    // Static, so it starts zeroed: the test takes a `foreign_length` of 0 as not yet filled in,
    // and `open_operations` counts up from 0.
    static Memory m;
    const trix::Ref service = module::open_secure_service(km::kServiceId);
    km::MutableBytes blob = m.blob;
    IKeyrix_generateKey(service.get(), kEcKey, &blob);
    m.blob_length = blob.size();

    trix::Ref operation;
    std::uint8_t room[64];
    km::MutableBytes signature = room;
    IKeyrix_begin(service.get(), km::kSign, blob, kSha256, &operation);
    ICipherOperation_finish(operation.get(), kEcKey, kSha256, &signature);
    IKeyrix_begin(service.get(), km::kVerify, blob, kSha256, &operation);
    ICipherOperation_finishVerify(operation.get(), kEcKey, kSha256, signature, &m.verified);
    // The test writes its blob into `m` before this returns, so the next call already has the
    // foreign key.
    module::request(kHandOver, reinterpret_cast<std::uint32_t>(&m), 0);

    m.foreign_result = IKeyrix_begin(service.get(), km::kSign, {m.foreign_blob, m.foreign_length},
                                     kSha256, &operation);
    while (IKeyrix_begin(service.get(), km::kSign, blob, kSha256, &operation) == km::kOk) {
        // Gives up the reference without closing the operation; otherwise the next begin would
        // reuse the place and the loop would not reach the limit.
        operation.release();
        ++m.open_operations;
    }
    module::request(kHandOver, reinterpret_cast<std::uint32_t>(&m), 0);
}
