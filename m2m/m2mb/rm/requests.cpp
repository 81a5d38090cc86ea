// The road of a request: from the kernel call to its family, and back.
#include <optional>

#include "core/kernel/module/module.h"
#include "dataservices/iot_app/iot_app.h"
#include "m2m/m2mb/os/owned.h"
#include "m2m/m2mb/rm/clients.h"
#include "m2m/m2mb/rm/pointers.h"
#include "m2m/m2mb/rm/record.h"
#include "m2m/m2mb/rm/support.h"
#include "m2m/m2mb/trace/trace.h"
#include "platform/modules/modules.h"

TRACE_SOURCE("m2mb_rm", TC_GENERIC);

namespace {

using Client = M2MB_RM_CLIENT_T;
using rm::Record;

constexpr std::uint32_t kReadyBit = 1u << 1;  // of service 2, this one
constexpr std::int32_t kWidened = 10;         // a record of an older module library

std::uint32_t g_ready;

// Keeps the calling module's client while its request runs, and never another module's: that one's
// end would wait for this module.
class Caller {
  public:
    explicit Caller(std::uint32_t context) {
        auto* client = reinterpret_cast<Client*>(context);
        const m2mb::Lock lock(rm::clients_mutex);
        if (!rm::is_live(client) || client->module != modules::current()) return;
        client_ = client;
        ++client_->requests;
    }
    // Whoever ends the module clears up after its last request: this thread's waits are short now.
    ~Caller() {
        if (client_ == nullptr) return;
        const m2mb::Lock lock(rm::clients_mutex);
        --client_->requests;
    }
    Caller(const Caller&) = delete;
    Caller& operator=(const Caller&) = delete;

    // Null for an unknown client, and for another module's.
    Client* get() const { return client_; }

  private:
    Client* client_ = nullptr;
};

bool registers(const m2mb_data& record) {
    return record.family == M2MB_FAMILY_RM && record.subfunction == M2MB_RM_REGISTER;
}

// ---- Family rm

constexpr std::uint16_t kSizes[] = {2, 4};

std::int32_t serve_rm(const m2mb_data& record, const void* request, void* response,
                      Client* client) {
    auto* answer = static_cast<M2MB_RESPONSE_T*>(response);
    if (record.subfunction > M2MB_RM_PROVIDE) return M2MB_REQIND_NOT_SERVED;
    if (answer == nullptr) return M2MB_REQIND_ERROR_INVALID_PARAMETER;
    if (record.subfunction == M2MB_RM_REGISTER) {
        answer->word =
            reinterpret_cast<std::uint32_t>(_m2mb_rm_clientRegister(record.client, record.target));
        return M2MB_RESULT_SUCCESS;
    }
    const std::uint32_t family = static_cast<const M2MB_RM_PROVIDE_T*>(request)->family;
    answer->word = family < M2MB_FAMILIES && _m2mb_rm_familyProviderAdd(family, client) != 0;
    return M2MB_RESULT_SUCCESS;
}

// ---- All families

// 0, or kWidened, or M2MB_REQIND_LARGER.
std::int32_t compare(std::uint32_t given, std::uint32_t own, std::int32_t before) {
    if (given < own) return kWidened;
    return given > own ? std::int32_t{M2MB_REQIND_LARGER} : before;
}

void trace_mismatch(const m2mb_data& record, std::int32_t outcome, const Record& request,
                    const Record& response, M2MB_RM_SIZES_T sizes) {
    TRACE(LOG,
          "pub-priv mismatch %s: fam %d subf %d Req{ pub %d <-> priv %d } "
          "Resp{ %d <-> %d } ",
          outcome == kWidened ? "o-n" : "n-o", record.family, record.subfunction,
          int(request.given_size()), sizes.request, int(response.given_size()), sizes.response);
}

std::int32_t dispatch(const M2MB_RM_FAMILY_T* row, const m2mb_data& record, Record& request,
                      Record& response, Client* client) {
    if (record.family == M2MB_FAMILY_RM) {
        return serve_rm(record, request.get(), response.get(), client);
    }
    rm::Pointers pointers;
    if (request.get() != nullptr && !pointers.check(*row, record.subfunction, request)) {
        return M2MB_REQIND_ERROR_INVALID_PARAMETER;
    }
    if (row->on_worker) {
        M2MB_RM_WORK_T work{client, record.subfunction, request.get(), response.get(),
                            0,      row->dispatch};
        return m2mb_worker_call(&work);
    }
    std::optional<m2mb::Lock> turn;
    if (row->one_by_one) turn.emplace(rm::requests_mutex);
    return row->dispatch(record.subfunction, request.get(), response.get(), client);
}

bool take(Record& request, Record& response, const m2mb_data& record, std::uint32_t request_size,
          std::uint32_t response_size) {
    return request.take(record.request, request_size) &&
           response.take(record.response, response_size) &&
           kron_module_may_write(reinterpret_cast<std::uint32_t>(record.response),
                                 response.given_size());
}

std::int32_t serve(const m2mb_data& record, Client* client) {
    const M2MB_RM_FAMILY_T* row = rm::row(record.family);
    if (row == nullptr && record.family != M2MB_FAMILY_RM) return M2MB_REQIND_NOT_SERVED;

    M2MB_RM_SIZES_T sizes{0, 0};
    const bool has_records = record.request != nullptr || record.response != nullptr;
    if (has_records) {
        sizes = row != nullptr ? row->sizes(record.subfunction)
                               : m2mb_rm_sizes<kSizes, 16>(record.subfunction);
    }
    Record request;
    Record response;
    if (!take(request, response, record, sizes.request, sizes.response)) {
        return M2MB_REQIND_ERROR_INVALID_PARAMETER;
    }
    std::int32_t outcome = compare(request.given_size(), sizes.request, M2MB_RESULT_SUCCESS);
    outcome = compare(response.given_size(), sizes.response, outcome);
    if (outcome != M2MB_RESULT_SUCCESS) trace_mismatch(record, outcome, request, response, sizes);

    const std::int32_t result = dispatch(row, record, request, response, client);
    request.give_back();
    response.give_back();
    // What has not run at all was not hindered by its size.
    const bool ran = result == M2MB_RESULT_SUCCESS;
    return ran && outcome == M2MB_REQIND_LARGER ? outcome : result;
}

std::int32_t serve_provided(const m2mb_data& record, Client* client, Client* provider) {
    Record request;
    Record response;
    if (!take(request, response, record, Record::kAsGiven, Record::kAsGiven)) {
        return M2MB_REQIND_ERROR_INVALID_PARAMETER;
    }
    m2mb_data forwarded = record;
    forwarded.request = request.get();
    forwarded.response = response.get();
    const std::int32_t result = rm::forward(forwarded, client, provider);
    request.give_back();
    response.give_back();
    return result;
}

// The checks come first. `client` is null for a foreign or unknown one.
std::int32_t run(const m2mb_data& record, Client* client) {
    if (client == nullptr && !registers(record)) return M2MB_REQIND_NO_CLIENT;
    if (record.family >= M2MB_FAMILIES) return M2MB_REQIND_NO_FAMILY;
    Client* provider = _m2mb_rm_familyProvider(record.family);
    return provider != nullptr && client != nullptr ? serve_provided(record, client, provider)
                                                    : serve(record, client);
}

// ---- Kinds of the kernel call

std::int32_t _m2mb_rm_request(std::uint32_t receiver, const void* of_module) {
    if (of_module == nullptr) return m2mb_rm_dispatcher_req_priv(nullptr);
    m2mb_data record;
    if (kron_copy_from_user(&record, sizeof record, of_module, sizeof record) != 0) {
        return M2MB_REQIND_ERROR_INVALID_PARAMETER;
    }
    modules::note_request(record.family << 16 | record.subfunction);
    const Caller caller(record.client);
    if (caller.get() != nullptr && record.family < M2MB_FAMILIES) {
        caller.get()->families[record.family].receiver = receiver;
    }
    return run(record, caller.get());
}

std::int32_t _m2mb_rm_query(const void* of_module) {
    M2MB_QUERY_T query;
    if (kron_copy_from_user(&query, sizeof query, of_module, sizeof query) != 0) {
        return M2MB_REQIND_ERROR_INVALID_PARAMETER;
    }
    if (query.selector > 1) return M2MB_REQIND_BAD_SELECTOR;
    const std::uint32_t value = query.selector == 0 ? g_ready : 0;
    if (query.result == nullptr ||
        kron_copy_to_user(&query.result->value, sizeof value, &value, sizeof value) != 0) {
        return M2MB_REQIND_ERROR_INVALID_PARAMETER;
    }
    return query.selector == 0 ? M2MB_RESULT_SUCCESS : M2MB_REQIND_BAD_SELECTOR;
}

}  // namespace

int m2mb_rm_start() {
    if (rm::start_clients() && rm::start_waiting() && rm::start_support() && rm::start_worker()) {
        m2mb_rm_markReady();
    }
    dxi_set_module_api(m2mb_rm_entry);
    return 1;
}

void m2mb_rm_markReady() { g_ready |= kReadyBit; }

std::int32_t m2mb_rm_entry(std::uint32_t kind, std::uint32_t receiver, std::uint32_t record) {
    const auto* of_module = reinterpret_cast<const void*>(record);
    switch (kind) {
        case M2MB_REQUEST:
            return _m2mb_rm_request(receiver, of_module);
        case M2MB_REQUEST_NOTHING:
            return M2MB_RESULT_SUCCESS;
        case M2MB_REQUEST_QUERY:
            return _m2mb_rm_query(of_module);
        default:
            return M2MB_REQIND_BAD_KIND;
    }
}

std::int32_t m2mb_rm_dispatcher_req_priv(const m2mb_data* record) {
    if (record == nullptr) {
        TRACE(ERROR,
              "m2mb_rm_dispatcher_req_priv - m2mb_data == NULL - "
              "M2MB_REQIND_ERROR_INVALID_PARAMETER");
        return M2MB_REQIND_ERROR_INVALID_PARAMETER;
    }
    return run(*record, Caller(record->client).get());
}
