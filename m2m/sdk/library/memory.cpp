// The functions of the C library that compilers and the OS layer expect.
#include <cstddef>
#include <cstring>

extern "C" {

void* memcpy(void* to, const void* from, std::size_t size) {
    void* const result = to;
    asm volatile("rep movsb" : "+D"(to), "+S"(from), "+c"(size) : : "memory");
    return result;
}

void* memmove(void* to, const void* from, std::size_t size) {
    auto* target = static_cast<char*>(to);
    const auto* source = static_cast<const char*>(from);
    if (target <= source || target >= source + size) return memcpy(to, from, size);
    while (size-- > 0) {
        target[size] = source[size];
        asm volatile("" : : : "memory");  // else the compiler sees a memmove here
    }
    return to;
}

void* memset(void* to, int value, std::size_t size) {
    void* const result = to;
    asm volatile("rep stosb" : "+D"(to), "+c"(size) : "a"(value) : "memory");
    return result;
}

int memcmp(const void* one, const void* other, std::size_t size) {
    const auto* a = static_cast<const unsigned char*>(one);
    const auto* b = static_cast<const unsigned char*>(other);
    for (std::size_t i = 0; i < size; ++i) {
        if (a[i] != b[i]) return a[i] - b[i];
    }
    return 0;
}

std::size_t strlen(const char* text) {
    const char* end = text;
    while (*end != '\0') {
        ++end;
        asm volatile("" : : : "memory");
    }
    return static_cast<std::size_t>(end - text);
}

int strncmp(const char* one, const char* other, std::size_t size) {
    for (; size > 0; --size, ++one, ++other) {
        if (*one != *other) {
            return static_cast<unsigned char>(*one) - static_cast<unsigned char>(*other);
        }
        if (*one == '\0') return 0;
    }
    return 0;
}

int strcmp(const char* one, const char* other) { return strncmp(one, other, ~std::size_t{0}); }

char* strncpy(char* to, const char* from, std::size_t size) {
    std::size_t i = 0;
    for (; i < size && from[i] != '\0'; ++i) to[i] = from[i];
    for (; i < size; ++i) to[i] = '\0';
    return to;
}

}  // extern "C"
