// The world's own objects.
#include <cstring>
#include <optional>

#include "platform/bytes/bytes.h"
#include "platform/secure/protocol/protocol.h"
#include "platform/secure/world/applications.h"
#include "platform/secure/world/object.h"
#include "platform/tcbor/tcbor.h"

namespace world {
namespace {

constexpr trix_counts kBufferToObject = trix_counts_pack(1, 0, 0, 1);

std::span<const std::uint8_t> bytes_of(const trix_arg& arg) {
    return {static_cast<const std::uint8_t*>(arg.b.addr), arg.b.size};
}

// Tells an application who has opened its service.
class Credentials final : public Object {
  public:
    explicit Credentials(std::uint32_t uid) : uid_(uid) {}

  private:
    static constexpr std::uint32_t kGetValue = 1;
    static constexpr std::string_view kCaller = "ccrd";
    static constexpr int kApplicationIdLabel = 0;

    std::int32_t invoke(std::uint32_t op, trix_arg* args, trix_counts counts) override {
        if (op != kGetValue || counts != trix_counts_pack(1, 1, 0, 0)) return kTrixInvalid;
        if (std::string_view(static_cast<char*>(args[0].b.addr), args[0].b.size) != kCaller) {
            return kNotFound;
        }
        std::uint8_t uid[4];
        ByteWriter(uid).le32(uid_);
        TCBOREncodeContext out;
        TCBOREncode_Init(&out, args[1].b.addr, args[1].b.size);
        TCBOREncode_OpenMap(&out);
        TCBOREncode_AddBytes(&out, {.number = kApplicationIdLabel}, uid, sizeof uid);
        TCBOREncode_Close(&out);
        std::span<const std::uint8_t> encoded;
        if (TCBOREncode_Finish(&out, &encoded) != tcbor::kOk) return kTrixError;
        args[1].b.size = encoded.size();
        return kTrixOk;
    }

    const std::uint32_t uid_;
};

int open_service(Application& application, std::uint32_t service, std::uint32_t uid,
                 trix_object* out) {
    const trix::Ref credentials(Object::make<Credentials>(uid));
    return application.open(service, credentials.get(), out);
}

class Controller final : public Object {
  public:
    Controller(Application::Ptr application, std::uint32_t uid)
        : application_(std::move(application)), uid_(uid) {}

  private:
    std::int32_t invoke(std::uint32_t op, trix_arg* args, trix_counts counts) override {
        if (op != secure::kControllerGetAppObject || counts != trix_counts_pack(0, 0, 0, 1)) {
            return kTrixInvalid;
        }
        return open_service(*application_, 0, uid_, &args[0].o);
    }

    const Application::Ptr application_;
    const std::uint32_t uid_;
};

class Loader final : public Object {
  public:
    explicit Loader(std::uint32_t uid) : uid_(uid) {}

  private:
    std::int32_t invoke(std::uint32_t op, trix_arg* args, trix_counts counts) override {
        if (op != secure::kLoaderLoadFromBuffer || counts != kBufferToObject) return kTrixInvalid;
        Application::Ptr application;
        const int result = Application::load(bytes_of(args[0]), &application);
        if (result == kTrixOk) args[1].o = make<Controller>(std::move(application), uid_);
        return result;
    }

    const std::uint32_t uid_;
};

class Opener final : public Object {
  public:
    explicit Opener(std::uint32_t uid) : uid_(uid) {}

  private:
    std::int32_t invoke(std::uint32_t op, trix_arg* args, trix_counts counts) override {
        if (op != secure::kOpenerOpen || counts != kBufferToObject ||
            args[0].b.size != sizeof(std::uint32_t)) {
            return kTrixInvalid;
        }
        const std::uint32_t class_id = ByteReader(bytes_of(args[0])).le32();
        if (class_id == secure::kAppLoaderClass) {
            args[1].o = make<Loader>(uid_);
            return kTrixOk;
        }
        const Application::Ptr application = Application::serving(class_id);
        return application ? open_service(*application, class_id, uid_, &args[1].o) : kNotFound;
    }

    const std::uint32_t uid_;
};

std::optional<std::uint32_t> uid_in(std::span<const std::uint8_t> credentials) {
    TCBORDecodeContext in;
    TCBORDecode_Init(&in, credentials.data(), credentials.size(), tcbor::Mode::kNormal);
    for (TCBORItem item; TCBORDecode_GetNext(&in, &item) == tcbor::kOk;) {
        if (item.nesting_level == 1 && item.label_type == tcbor::kInt64 &&
            item.label.int64 == secure::kCredentialUid && item.type == tcbor::kInt64 &&
            std::in_range<std::uint32_t>(item.value.int64)) {
            return item.value.int64;
        }
    }
    return std::nullopt;
}

class Root final : public Object {
    std::int32_t invoke(std::uint32_t op, trix_arg* args, trix_counts counts) override {
        if (op != secure::kRootGetOpener || counts != kBufferToObject) return kTrixInvalid;
        const auto uid = uid_in(bytes_of(args[0]));
        if (!uid) return kTrixError;
        args[1].o = make<Opener>(*uid);
        return kTrixOk;
    }
};

}  // namespace

trix_object root_object() {
    static const trix_object root = Object::make<Root>();
    return root;
}

}  // namespace world
