// An object of the world: counts its references, and goes with the last one.
#pragma once

#include "platform/secure/objects/objects.h"

namespace world {

class Object {
  public:
    virtual ~Object() = default;

    template <typename T, typename... Arguments>
    static trix_object make(Arguments&&... arguments) {
        Object* object = new T(std::forward<Arguments>(arguments)...);
        return {dispatch, object};
    }

    // Null when it is something else.
    template <typename T>
    static T* as(trix_object object) {
        if (object.invoke != dispatch) return nullptr;
        return dynamic_cast<T*>(static_cast<Object*>(object.context));
    }

  protected:
    // The operation is neither retain nor release, and has 16 bits.
    virtual std::int32_t invoke(std::uint32_t, trix_arg*, trix_counts) { return kTrixInvalid; }

  private:
    static std::int32_t dispatch(void* context, std::uint32_t op, trix_arg* args,
                                 trix_counts counts) {
        auto* object = static_cast<Object*>(context);
        switch (op & kTrixOpMask) {
            case kTrixRetain:
                ++object->references_;
                return kTrixOk;
            case kTrixRelease:
                if (--object->references_ == 0) delete object;
                return kTrixOk;
            default:
                return object->invoke(op & kTrixOpMask, args, counts);
        }
    }

    std::uint32_t references_ = 1;
};

trix_object root_object();

}  // namespace world
