#include "m2m/ftpc/ftpc.h"

#include <algorithm>
#include <charconv>
#include <cstdarg>
#include <cstring>
#include <utility>

#include "core/power/npa/npa.h"
#include "dataservices/netservice/dns/dxi_dns.h"
#include "m2m/ftpc/connection.h"
#include "m2m/m2mb/list/handles.h"
#include "m2m/m2mb/os/owned.h"
#include "m2m/m2mb/pdp/pdp.h"

TRACE_SOURCE("m2mb_ftpc", TC_FTPC);

using namespace ftpc;
using m2mb::kDone, m2mb::kFailed, m2mb::kInvalid;

struct m2mb_ftpc_handle {
    m2mb_ftpc_callback callback;
    void* context;
    ftpc_conn* nControl = nullptr;  // while it is connected
    std::uint8_t cid = 1;
    std::uint8_t pdp_type = 0;
    void* pdp_handle = nullptr;
    std::uint16_t port = 21;
    std::uint8_t mode = M2MB_FTPC_PASSIVE;
    std::uint32_t FTPTO = 10000;
    bool PIPIgno = false;
    M2MB_SSL_CONFIG_T* ssl_config = nullptr;
    M2MB_SSL_CTXT_T* ssl_context = nullptr;
};

namespace {

using Handle = m2mb_ftpc_handle;

constexpr int kMostHandles = 2;
constexpr std::uint32_t kLatencyVote = 1;
constexpr std::uint32_t kHighestCid = 127, kHighestPdpType = 2;
constexpr std::uint32_t kShortestTimeoutMs = 10000, kLongestTimeoutMs = 500000;
constexpr std::size_t kLongestLogin = 57;
constexpr std::size_t kLongestPath = 1018, kLongestNamedPath = 1017;
constexpr std::size_t kCodePrefix = 4;  // "213 "
constexpr std::size_t kVerboseBytes = 200;
constexpr std::uint32_t kProgressStep = 4096;

m2mb::HandleList<Handle> g_handles;
npa_client* g_latency;  // under the list's mutex

int fail(const char* why, int result = kFailed) {
    FTPC_ERROR(why);
    return result;
}

bool is_live(const Handle* handle) {
    const Lock lock(g_handles.mutex);
    return g_handles.has(handle);
}

// The checks that the operations share, in their order: handle, arguments, connection.
class Checks {
  public:
    explicit Checks(const Handle* handle) : handle_(handle) {
        require(is_live(handle), "Wrong handle");
    }

    Checks& require(bool holds, const char* otherwise = "NULL pointer") {
        if (result_ == kDone && !holds) result_ = fail(otherwise, kInvalid);
        return *this;
    }
    Checks& path(const char* text, std::size_t longest) {
        require(text != nullptr);
        return require(result_ != kDone || std::strlen(text) <= longest, "Path too long");
    }

    template <typename Operation>
    int then(Operation operation) const {
        if (result_ != kDone) return result_;
        if (handle_->nControl == nullptr) return fail("Socket not connected");
        return operation(*handle_->nControl);
    }

  private:
    const Handle* handle_;
    int result_ = kDone;
};

// ---- Options

template <typename Field, typename Value>
int store_if(bool is_valid, Field& field, Value value, const char* otherwise) {
    if (!is_valid) return otherwise != nullptr ? fail(otherwise) : kFailed;
    field = value;
    return kDone;
}

int set_tls(Handle& handle, M2MB_SSL_CONFIG_T* config, M2MB_SSL_CTXT_T* context) {
    if (config == nullptr) return fail("Wrong SSL Config handle (NULL)");
    if (context == nullptr) FTPC_ERROR("Wrong SSL Context handle (NULL)");
    handle.ssl_config = config;
    handle.ssl_context = context;
    return kDone;
}

int set_mode(Handle& handle, std::uint32_t mode) {
    const std::uint32_t side = mode & (M2MB_FTPC_PASSIVE | M2MB_FTPC_ACTIVE);
    const int result = store_if(side == M2MB_FTPC_PASSIVE || side == M2MB_FTPC_ACTIVE, handle.mode,
                                side | (mode & M2MB_FTPC_EXTENDED), "Wrong Mode value");
    TRACE(DEBUG, "[m2mb_ftpc_conf] FTP mode set to: %d", handle.mode);
    return result;
}

int set_timeout(Handle& handle, std::uint32_t ms) {
    const int result = store_if(ms >= kShortestTimeoutMs && ms <= kLongestTimeoutMs, handle.FTPTO,
                                ms, "Wrong FTPTO value");
    if (handle.nControl != nullptr) handle.nControl->RCVTO = handle.FTPTO;
    return result;
}

int set_number(Handle& handle, int option, std::uint32_t value) {
    switch (option) {
        case M2MB_FTPC_CONF_CID:
            return store_if(!handle.nControl && value <= kHighestCid, handle.cid, value, nullptr);
        case M2MB_FTPC_CONF_MODE:
            return set_mode(handle, value);
        case M2MB_FTPC_CONF_FTPTO:
            return set_timeout(handle, value);
        case M2MB_FTPC_CONF_PIPIGNO:
            return store_if(value <= 1, handle.PIPIgno, value, "Wrong PIPIgno value");
        case M2MB_FTPC_CONF_PORT:
            return store_if(value != 0 && value <= UINT16_MAX, handle.port, value,
                            "Wrong FTPPort value");
        default:
            return store_if(value <= kHighestPdpType, handle.pdp_type, value,
                            "Wrong PDP TYPE value");
    }
}

int configure(Handle& handle, int option, std::va_list values) {
    if (option > M2MB_FTPC_CONF_PDP_HANDLE) return kFailed;
    if (option == M2MB_FTPC_CONF_CID_GET) {
        auto* out = va_arg(values, std::uint8_t*);
        return out != nullptr ? store_if(true, *out, handle.cid, nullptr) : kFailed;
    }
    if (option == M2MB_FTPC_CONF_SSL) {
        auto* config = va_arg(values, M2MB_SSL_CONFIG_T*);
        return set_tls(handle, config, va_arg(values, M2MB_SSL_CTXT_T*));
    }
    if (option == M2MB_FTPC_CONF_PDP_HANDLE) {
        void* pdp = va_arg(values, void*);
        return store_if(pdp != nullptr, handle.pdp_handle, pdp, "Wrong PDP Handle value");
    }
    return set_number(handle, option, va_arg(values, std::uint32_t));
}

// ---- Connecting

using Host = decltype(ftpc_conn::host);

bool split_server(std::string_view text, Host& host, std::uint16_t& port) {
    const std::string_view name = text.substr(0, text.find(':'));
    if (name.size() >= sizeof host) return false;
    host[name.copy(host, name.size())] = '\0';
    text.remove_prefix(std::min(name.size() + 1, text.size()));
    return std::from_chars(text.begin(), text.end(), port).ec != std::errc::result_out_of_range;
}

const char* text_of_lookup(int error) {
    constexpr const char* kTexts[] = {"no error", "Unknown host", "Hostname lookup failure",
                                      "Unknown server error", "No address associated with name"};
    if (error == M2MB_SOCKET_HOST_NOT_FOUND) return kTexts[1];
    return error >= 0 && error < std::ssize(kTexts) ? kTexts[error] : "unknown error";
}

bool resolve(const char* host, std::uint8_t cid, Address& address) {
    dxi_ip_address found{};
    if (const int error = m2mb_socket_find_host(host, cid, found)) {
        FTPC_ERROR("Get Host By Name");
        return fail(text_of_lookup(error < 0 ? +M2MB_SOCKET_HOST_NOT_FOUND : error));
    }
    if (found.family == sock::kInet6) {
        address.six = {};
        std::ranges::copy(found.address, address.six.address);
    } else {
        std::memcpy(&address.four.address, found.address, sizeof address.four.address);
    }
    char text[48];
    FTPC_DEBUG("Retrieved address:");
    FTPC_DEBUG(m2mb_socket_bsd_inet_ntop(address.four.family, found.address, text, sizeof text));
    return true;
}

bool connect_socket(int s, const Handle& handle, const Address& server) {
    const std::uint32_t on = 1;
    if (m2mb_socket_set_cid(s, handle.cid) != 0 || !set_timeouts(s, handle.FTPTO) ||
        m2mb_socket_bsd_set_sock_opt(s, M2MB_SOCKET_SOL_SOCKET, M2MB_SOCKET_SO_REUSEADDR, &on,
                                     sizeof on) != 0) {
        return fail("Socket Error - m2mb_socket_bsd_set_sock_opt");
    }
    return m2mb_socket_bsd_connect(s, &server, server.size()) == 0 ||
           fail("Socket Error - m2mb_socket_bsd_connect");
}

bool protect(ftpc_conn& control) {
    return send(control, kComplete, "AUTH TLS") && start_tls(control, control) &&
           send(control, kComplete, "PBSZ 0") && send(control, kComplete, "PROT P");
}

void close_session(Handle& handle) {
    if (handle.nControl != nullptr) ftpc_close(std::exchange(handle.nControl, nullptr));
}

// ---- Commands and transfers

int judged(int accepted) { return accepted ? kDone : fail("bad answer"); }

int on_path(Handle* handle, const char* format, const char* path) {
    return Checks(handle).path(path, kLongestPath).then([=](ftpc_conn& control) {
        return judged(send(control, kComplete, format, path));
    });
}

std::string_view text_behind_code(const ftpc_conn& control) {
    const std::string_view reply(control.reply);
    return reply.substr(std::min(reply.size(), kCodePrefix));
}

// A download ends with its data context, whose address will not come back.
int ftpc_idle_cb(ftpc_conn* data, std::uint32_t bytes, void*) {
    TRACE(DEBUG, "Ftpc_Debug: %s%u", "ftpc_idle_cb transfered: ", bytes);
    std::uint8_t is_up = 0;
    return m2mb_pdp_get_status(nullptr, data->cid, &is_up) == kDone && is_up;
}

void watch_downloads(ftpc_conn& control) {
    control.idle_callback = ftpc_idle_cb;
    control.idle_sec = 1;
    control.progress_step = kProgressStep;
}

int transfer(Handle& handle, decltype(ftpc_xfer_file)& move, const ftpc_xfer_info* local,
             const char* path, int type, char mode, std::uint32_t offset = 0) {
    const ftpc_xfer_par par{&handle, handle.nControl, handle.callback, handle.context, type,
                            mode,    offset};
    if (!move(local, path, &par)) return fail("bad answer");
    FTPC_LOG(handle.nControl->reply);
    return kDone;
}

}  // namespace

int m2mb_ftpc_init(Handle** out, m2mb_ftpc_callback callback, void* context) {
    if (out == nullptr || *out != nullptr) {
        FTPC_FATAL("Bad argument");
        return kInvalid;
    }
    auto handle = m2mb::make<Handle>();
    if (handle == nullptr) {
        FTPC_FATAL("m2mb_ftpc_init Malloc error");
        return kFailed;
    }
    handle->callback = callback;
    handle->context = context;

    const Lock lock(g_handles.mutex);
    const bool is_first = g_handles.is_empty();
    const bool is_full = !is_first && g_handles.count() == kMostHandles;
    if (is_full || !g_handles.add(handle.get())) {
        FTPC_FATAL(is_full ? "Too many handles in list" : "PARAM not added in list");
        FTPC_ERROR("Impossible to add handle to the list");
        return fail("Free handle");
    }
    *out = handle.release();
    FTPC_DEBUG("SUCCESS - new handle added in list");
    if (!is_first) return kDone;
    g_latency =
        npa_create_sync_client("/core/cpu/latency", "FTPC_client", NPA_CLIENT_REQUIRED, 0, nullptr);
    if (g_latency != nullptr) npa_issue_scalar_request(g_latency, kLatencyVote);
    return kDone;
}

int m2mb_ftpc_deinit(Handle* handle) {
    if (handle == nullptr) return fail("Deinit handle FAILURE handle is NULL");
    const Lock lock(g_handles.mutex);
    if (g_handles.remove(handle)) {
        close_session(*handle);
        m2mb_os_free(handle);
    }
    FTPC_DEBUG(g_handles.is_empty() ? "FREE NPA CLIENT" : "ERROR FREE NPA CLIENT");
    if (g_handles.is_empty() && g_latency != nullptr) {
        npa_complete_request(g_latency);
        npa_destroy_client(std::exchange(g_latency, nullptr));
    }
    return kDone;
}

int m2mb_ftpc_conf(Handle* handle, int, int option, ...) {
    if (!is_live(handle)) return fail("Wrong handle", kInvalid);
    std::va_list values;
    va_start(values, option);
    const int result = configure(*handle, option & 0xFF, values);
    va_end(values);
    return result;
}

int m2mb_ftpc_connect(Handle* handle, const char* server) {
    if (!is_live(handle)) return fail("Wrong handle", kInvalid);
    Host host;
    std::uint16_t port = handle->port;
    if (server == nullptr || !split_server(server, host, port)) {
        return fail("Wrong host address", kInvalid);
    }
    close_session(*handle);  // one whose QUIT has failed
    Address address;
    if (!resolve(host, handle->cid, address)) return fail("CID association fail");
    address.four.port = m2mb_socket_bsd_htons(port);
    const int s = m2mb_socket_bsd_socket(address.four.family, M2MB_SOCKET_STREAM, sock::kTcp);
    if (!connect_socket(s, *handle, address)) {
        m2mb_socket_bsd_close(s);
        return fail("CANNOT connect");
    }
    if (!ftpc_socket_control_set(&handle->nControl, s)) return fail("CANNOT setup control socket");

    ftpc_conn& control = *handle->nControl;
    control.cid = handle->cid;
    const bool is_ipv6 = address.four.family == M2MB_SOCKET_INET6;
    control.conn_mode = handle->mode | (is_ipv6 ? M2MB_FTPC_EXTENDED : 0);  // the others are IPv4's
    control.PIPIgno = handle->PIPIgno;
    control.RCVTO = handle->FTPTO;
    control.ps_ss_family = address.four.family;
    control.server = address;
    control.ssl_config = handle->ssl_config;
    control.ssl_context = handle->ssl_context;
    std::strcpy(control.host, host);
    if (control.ssl_config == nullptr || protect(control)) return kDone;
    close_session(*handle);
    return fail("CANNOT secure control socket");
}

int m2mb_ftpc_login(Handle* handle, const char* user, const char* password) {
    const bool has_both = user != nullptr && password != nullptr;
    return Checks(handle)
        .require(has_both, "user or password null pointer")
        .require(has_both && std::max(std::strlen(user), std::strlen(password)) <= kLongestLogin,
                 "User or Password - Too long")
        .then([=](ftpc_conn& control) {
            if (has_line_end(user) || has_line_end(password)) return kFailed;
            control.reply[0] = '\0';  // else silence would leave the greeting's 2 there
            if (send(control, kNeedsMore, "USER %s", user)) {
                if (!send(control, kComplete, "PASS %s", password)) return fail("Wrong password");
                FTPC_LOG("LOGIN SUCCESS");
                return kDone;
            }
            if (control.reply[0] != kComplete) return fail("User unknown or not allowed");
            FTPC_LOG("User doesn't need password");
            return kDone;
        });
}

int m2mb_ftpc_quit(Handle* handle) {
    return Checks(handle).then([=](ftpc_conn& control) {
        if (!send(control, kComplete, "QUIT")) return fail(control.reply);
        if (control.has_tls()) {
            FTPC_DEBUG("m2mb_ftpc_quit TLSShutDown");
            const int failed = m2mb_ssl_shutdown(std::exchange(control.sslConnHndl, 0));
            FTPC_DEBUG(failed ? "m2mb_ftpc_quit TLSShutDown ERROR"
                              : "m2mb_ftpc_quit TLSShutDown Completed");
        }
        close_session(*handle);
        return kDone;
    });
}

int m2mb_ftpc_abort(Handle* handle) {
    if (!is_live(handle)) return fail("[m2mb_ftpc_abort] ERROR wrong or NULL handle!", kInvalid);
    if (handle->nControl == nullptr) return fail("[m2mb_ftpc_abort] ERROR socket not connected");
    if (!send(*handle->nControl, kCompleteOrAborted, "ABOR")) {
        TRACE(ERROR, "[m2mb_ftpc_abort] ERROR, response: %s", handle->nControl->reply);
        return kFailed;
    }
    TRACE(DEBUG, "[m2mb_ftpc_abort] received response: %s", handle->nControl->reply);
    return kDone;
}

const char* m2mb_ftpc_last_response(Handle* handle) {
    return is_live(handle) && handle->nControl != nullptr ? handle->nControl->reply : nullptr;
}

int m2mb_ftpc_chdir(Handle* handle, const char* path) { return on_path(handle, "CWD %s", path); }

int m2mb_ftpc_mkdir(Handle* handle, const char* path) {
    if (is_live(handle) && path == nullptr) return fail("path is null pointer", kInvalid);
    return on_path(handle, "MKD %s", path);
}

int m2mb_ftpc_rmdir(Handle* handle, const char* path) { return on_path(handle, "RMD %s", path); }

int m2mb_ftpc_dele(Handle* handle, const char* path) { return on_path(handle, "DELE %s", path); }

int m2mb_ftpc_cdup(Handle* handle) {
    return Checks(handle).then(
        [](ftpc_conn& control) { return judged(send(control, kComplete, "CDUP")); });
}

int m2mb_ftpc_rename(Handle* handle, const char* from, const char* to) {
    return Checks(handle)
        .path(from, kLongestNamedPath)
        .path(to, kLongestNamedPath)
        .then([=](ftpc_conn& control) {
            if (has_line_end(to)) return kFailed;
            if (!send(control, kNeedsMore, "RNFR %s", from)) return fail("bad answer - RNFR");
            return send(control, kComplete, "RNTO %s", to) ? kDone : fail("bad answer - RNTO");
        });
}

int m2mb_ftpc_size(Handle* handle, const char* path, std::uint32_t* size, char mode) {
    return Checks(handle).require(size).path(path, kLongestNamedPath).then([=](ftpc_conn& control) {
        if (has_line_end(path)) return kFailed;
        if (!send(control, kComplete, "TYPE %c", mode)) return fail("cannot change type");
        if (!send(control, kComplete, "SIZE %s", path)) return fail("cannot read size");
        std::string_view text = text_behind_code(control);
        while (text.starts_with(' ')) text.remove_prefix(1);
        return judged(std::from_chars(text.begin(), text.end(), *size).ec == std::errc());
    });
}

int m2mb_ftpc_mod_date(Handle* handle, const char* path, char* out, std::uint32_t count) {
    return Checks(handle).require(out).path(path, kLongestNamedPath).then([=](ftpc_conn& control) {
        if (!send(control, kComplete, "MDTM %s", path)) return fail("bad answer");
        text_behind_code(control).copy(out, count);
        return kDone;
    });
}

int m2mb_ftpc_pwd(Handle* handle, char* out, std::uint32_t capacity) {
    return Checks(handle).require(out != nullptr && capacity != 0).then([=](ftpc_conn& control) {
        if (!send(control, kComplete, "PWD")) return fail("bad answer");
        const char* quote = std::strchr(control.reply, '"');
        if (quote == nullptr) return fail("bad pointer");
        const std::string_view rest(quote + 1);
        out[rest.substr(0, rest.find('"')).copy(out, capacity - 1)] = '\0';
        return kDone;
    });
}

int m2mb_ftpc_pwd_verbose(Handle* handle, char* out) {
    return Checks(handle).require(out).then([=](ftpc_conn& control) {
        if (!send(control, kComplete, "PWD")) return fail("bad answer");
        std::memcpy(out, control.reply, kVerboseBytes);
        return kDone;
    });
}

int m2mb_ftpc_get(Handle* handle, ftpc_xfer_info* local, const char* path, char mode) {
    return Checks(handle).require(local && path).then([=](ftpc_conn& control) {
        watch_downloads(control);
        if (local->kind > M2MB_FTPC_BUFFER) return fail("bad xfer type", kInvalid);
        return transfer(*handle, local->kind == M2MB_FTPC_FILE ? ftpc_xfer_file : ftpc_xfer_buffer,
                        local, path, FTPC_LIB_FILE_READ, mode);
    });
}

int m2mb_ftpc_put(Handle* handle, ftpc_xfer_info* local, const char* path, char mode) {
    return Checks(handle).require(local && path).then([=](ftpc_conn&) {
        return transfer(*handle, ftpc_xfer_file, local, path, FTPC_LIB_FILE_WRITE, mode);
    });
}

int m2mb_ftpc_nlst(Handle* handle, ftpc_xfer_info* local, const char* path) {
    return Checks(handle).require(local).then([=](ftpc_conn&) {
        return transfer(*handle, ftpc_xfer_file, local, path, FTPC_LIB_DIR, M2MB_FTPC_ASCII);
    });
}

int m2mb_ftpc_put_or_append(Handle* handle, ftpc_xfer_info* local, const char* path, char mode,
                            int type, std::uint32_t offset) {
    return Checks(handle).require(local && path).then([=](ftpc_conn&) {
        if (type < FTPC_LIB_FILE_WRITE) return fail("type error");
        return transfer(*handle, ftpc_xfer_buffer, local, path, type, mode, offset);
    });
}

int m2mb_ftpc_get_or_list(Handle* handle, ftpc_xfer_info* local, const char* path, char mode,
                          int type, std::uint32_t offset) {
    return Checks(handle)
        .require(path, "NULL path pointer")
        .require(local && local->buffer, "NULL buffer pointer")
        .then([=](ftpc_conn& control) {
            if (type > FTPC_LIB_FILE_READ) return fail("type error");
            watch_downloads(control);
            const bool is_file = type == FTPC_LIB_FILE_READ;
            return transfer(*handle, ftpc_xfer_buffer, local, path, type,
                            is_file ? mode : M2MB_FTPC_ASCII, is_file ? offset : 0);
        });
}
