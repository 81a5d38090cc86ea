#include "m2m/m2mb/rm/family.h"

#include <algorithm>

#include "m2m/m2mb/rm/clients.h"

namespace rm {
namespace {

const Operation* row_of(const Family& family, std::uint32_t subfunction) {
    const auto row = std::ranges::find(family.operations, subfunction, &Operation::subfunction);
    return row != family.operations.end() ? &*row : nullptr;
}

void store(M2MB_RESPONSE_T& response, Result how, std::uint32_t result) {
    if (how == Result::kByte) {
        response.byte = static_cast<std::int8_t>(result);
    } else if (how == Result::kByteAt2) {
        response.early_byte = static_cast<std::int8_t>(result);
    } else {
        response.word = result;
    }
}

}  // namespace

bool Call::may_read(const void* address, std::uint32_t size) const {
    return address != nullptr && may_use(client->module, address, size, false);
}

bool Call::may_write(const void* address, std::uint32_t size) const {
    return address != nullptr && may_use(client->module, address, size, true);
}

M2MB_RM_SIZES_T Family::sizes(std::uint32_t subfunction) const {
    const Operation* row = row_of(*this, subfunction);
    if (row == nullptr) return {0, 0};
    return {row->request_size, row->response_size != 0 ? row->response_size : response_size};
}

std::int32_t Family::dispatch(std::uint32_t subfunction, void* request, void* response,
                              M2MB_RM_CLIENT_T* client) const {
    const Operation* row = row_of(*this, subfunction);
    if (row == nullptr || row->run == nullptr) return M2MB_REQIND_NOT_SERVED;
    if (response == nullptr && without_response != nullptr) without_response();
    if (request == nullptr || response == nullptr) return M2MB_REQIND_ERROR_INVALID_PARAMETER;

    Call call{client, *static_cast<M2MB_RESPONSE_T*>(response)};
    const std::uint32_t value = row->run(call, request);
    if (row->has_result && !call.is_refused) {
        store(call.response, row->result != Result::kAsFamily ? row->result : result, value);
    }
    return call.outcome;
}

}  // namespace rm
