#include "platform/modules/object.h"

#include <elf.h>

#include <algorithm>
#include <cstring>

#include "platform/bytes/bytes.h"

namespace modules {
namespace {

constexpr std::uint32_t kLargest = 12 << 20;  // leaves room for the stacks

std::uint32_t whole_pages(std::uint32_t size) {
    return (size + Window::kPageSize - 1) / Window::kPageSize * Window::kPageSize;
}

struct Table {
    std::uint32_t address = 0;
    std::uint32_t size = 0;
};

struct Dynamic {
    Table relocations;
    Table initialisers;
    std::uint32_t relocation_size = sizeof(Elf32_Rel);
};

const Segment* segment_at(const Object& object, std::uint32_t address, std::uint32_t size) {
    for (const Segment& segment : object.segments) {
        const std::uint32_t offset = address - segment.address;
        if (offset < segment.size && size <= segment.size - offset) return &segment;
    }
    return nullptr;
}

bool has_magic(ByteReader& in) {
    const auto ident = in.bytes(EI_NIDENT);
    return in.ok() && std::memcmp(ident.data(), ELFMAG, SELFMAG) == 0 &&
           ident[EI_CLASS] == ELFCLASS32 && ident[EI_DATA] == ELFDATA2LSB;
}

bool add_segment(Object& object, const Elf32_Phdr& header, std::span<const std::uint8_t> file) {
    if (header.p_memsz == 0) return true;
    const bool fits = header.p_offset <= file.size() &&
                      header.p_filesz <= file.size() - header.p_offset &&
                      header.p_filesz <= header.p_memsz && header.p_vaddr <= kLargest &&
                      header.p_memsz <= kLargest - header.p_vaddr;
    const std::uint32_t page = header.p_vaddr / Window::kPageSize * Window::kPageSize;
    if (!fits || page < object.size) return false;

    const bool writable = (header.p_flags & PF_W) != 0;
    const bool executable = (header.p_flags & PF_X) != 0;
    if (executable && (writable || header.p_filesz != header.p_memsz)) return false;
    object.segments.push_back({header.p_vaddr, header.p_memsz,
                               file.subspan(header.p_offset, header.p_filesz),
                               writable     ? Page::kData
                               : executable ? Page::kCode
                                            : Page::kConstant});
    object.size = whole_pages(header.p_vaddr + header.p_memsz);
    return true;
}

// False for whatever would need another object, or changes code.
bool read_dynamic(std::span<const std::uint8_t> entries, Dynamic& out) {
    ByteReader in(entries);
    while (in.left() >= sizeof(Elf32_Dyn)) {
        const std::uint32_t tag = in.le32();
        const std::uint32_t value = in.le32();
        switch (tag) {
            case DT_NULL:
                return true;
            case DT_REL:
                out.relocations.address = value;
                break;
            case DT_RELSZ:
                out.relocations.size = value;
                break;
            case DT_RELENT:
                out.relocation_size = value;
                break;
            case DT_INIT_ARRAY:
                out.initialisers.address = value;
                break;
            case DT_INIT_ARRAYSZ:
                out.initialisers.size = value;
                break;
            case DT_NEEDED:
            case DT_TEXTREL:
            case DT_JMPREL:
            case DT_RELA:
            case DT_INIT:
                return false;
            case DT_FLAGS:
                if ((value & DF_TEXTREL) != 0) return false;
                break;
            default:
                break;
        }
    }
    return false;
}

bool read_relocations(Object& object, const Dynamic& dynamic) {
    const auto [address, size] = dynamic.relocations;
    if (size == 0) return true;
    const Segment* table = segment_at(object, address, size);
    if (table == nullptr || dynamic.relocation_size != sizeof(Elf32_Rel)) return false;
    const std::uint32_t offset = address - table->address;
    if (offset > table->bytes.size() || size > table->bytes.size() - offset) return false;

    ByteReader in(table->bytes.subspan(offset, size));
    while (in.left() != 0) {
        const std::uint32_t place = in.le32();
        const std::uint32_t info = in.le32();
        const Segment* target = segment_at(object, place, sizeof(std::uint32_t));
        if (!in.ok() || info != R_386_RELATIVE || target == nullptr ||
            target->kind != Page::kData) {
            return false;
        }
        object.relocations.push_back(place);
    }
    return true;
}

bool read_initialisers(Object& object, const Table& table) {
    if (table.size == 0) return true;
    if (table.size % sizeof(std::uint32_t) != 0) return false;
    object.initialisers = table.address;
    object.initialiser_count = table.size / sizeof(std::uint32_t);
    return segment_at(object, table.address, table.size) != nullptr;
}

}  // namespace

std::optional<Object> read_object(std::span<const std::uint8_t> file) {
    ByteReader in(file);
    Elf32_Ehdr header;
    if (!has_magic(in) || !ByteReader(file).copy(&header, sizeof header)) return std::nullopt;
    if (header.e_type != ET_DYN || header.e_machine != EM_386 ||
        header.e_phentsize != sizeof(Elf32_Phdr) || header.e_phoff > file.size()) {
        return std::nullopt;
    }

    Object object;
    Dynamic dynamic;
    bool found_dynamic = false;
    ByteReader headers(file.subspan(header.e_phoff));
    for (unsigned i = 0; i < header.e_phnum; ++i) {
        Elf32_Phdr segment;
        if (!headers.copy(&segment, sizeof segment)) return std::nullopt;
        switch (segment.p_type) {
            case PT_LOAD:
                if (!add_segment(object, segment, file)) return std::nullopt;
                break;
            case PT_DYNAMIC:
                if (segment.p_offset > file.size() ||
                    segment.p_filesz > file.size() - segment.p_offset ||
                    !read_dynamic(file.subspan(segment.p_offset, segment.p_filesz), dynamic)) {
                    return std::nullopt;
                }
                found_dynamic = true;
                break;
            case PT_INTERP:
            case PT_TLS:
                return std::nullopt;
            default:
                break;
        }
    }
    object.entry = header.e_entry;
    const Segment* code = segment_at(object, object.entry, 1);
    if (!found_dynamic || code == nullptr || code->kind != Page::kCode ||
        !read_relocations(object, dynamic) || !read_initialisers(object, dynamic.initialisers)) {
        return std::nullopt;
    }
    return object;
}

void lay_out(const Object& object, Window& window, std::uint32_t base) {
    window.protect(base, object.size, Page::kData);
    const auto at = [=](std::uint32_t address) {
        return reinterpret_cast<std::uint8_t*>(base + address);
    };
    std::memset(at(0), 0, object.size);
    for (const Segment& segment : object.segments) {
        std::ranges::copy(segment.bytes, at(segment.address));
    }
    for (const std::uint32_t place : object.relocations) {
        std::uint32_t value;
        std::memcpy(&value, at(place), sizeof value);
        value += base;
        std::memcpy(at(place), &value, sizeof value);
    }

    window.protect(base, object.size, Page::kConstant);
    for (const Segment& segment : object.segments) {
        const std::uint32_t start = segment.address / Window::kPageSize * Window::kPageSize;
        window.protect(base + start, whole_pages(segment.address + segment.size) - start,
                       segment.kind);
    }
}

}  // namespace modules
