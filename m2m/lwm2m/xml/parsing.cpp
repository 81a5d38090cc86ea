// From a file to its tree.
#include <cstring>

#include "m2m/lwm2m/base/files.h"
#include "m2m/lwm2m/xml/dom.h"
#include "m2m/m2mb/fs/fs.h"
#include "m2m/m2mb/os/owned.h"
#include "m2m/m2mb/trace/trace.h"

TRACE_SOURCE("m2mb_lwm2m_xml", TC_LWM2M);

namespace xml {
namespace {

constexpr std::string_view kByteOrderMark = "\xEF\xBB\xBF";

class TreeBuilder final : public Events {
  public:
    TreeBuilder(xml_doc& doc, const Scanner& scanner, bool text_as_nodes)
        : doc_(doc), scanner_(scanner), text_as_nodes_(text_as_nodes) {}

    Error start(const Tag& tag) override {
        if (tag.kind == TAG_CDATA_SECTION) return add_cdata(tag.name);
        if (tag.kind == TAG_INSTR && doc_.node_count != 0) {
            TRACE(ERROR,
                  "%s:%d: TAG_INSTR (e.g. xml declaration) is only allowed at the beginning of the "
                  "document",
                  doc_.file_name, scanner_.line());
            return kSyntax;
        }
        xml_node* node = add_node(tag.kind);
        if (node == nullptr || !fill(*node, tag)) return kMemory;
        const bool is_element = tag.kind == TAG_OPEN || tag.kind == TAG_SELF_CLOSED;
        if (is_element && doc_.root_index == -1) doc_.root_index = doc_.node_count - 1;
        current_ = node;
        return kNoError;
    }

    Error end(const Tag& tag) override {
        if (tag.kind == TAG_CDATA_SECTION) return kNoError;  // it never became the current node
        if (current_ == nullptr || (tag.kind == TAG_CLOSE && tag.name != current_->tag)) {
            return kUnexpectedNodeEnd;
        }
        current_ = current_->parent;
        return kNoError;
    }

    Error text(std::string_view text) override {
        if (current_ == nullptr) return is_white_space(text) ? kNoError : kTextOutsideNode;
        return text_as_nodes_ ? add_text_node(TAG_TEXT_NODE, decoded_copy(text))
                              : append_text(text);
    }

  private:
    xml_node* add_node(xml_tag_kind kind) {
        xml_node* node = current_ != nullptr
                             ? append_node(current_->children, current_->child_count, current_)
                             : append_node(doc_.nodes, doc_.node_count, nullptr);
        if (node != nullptr) node->kind = kind;
        return node;
    }

    static bool fill(xml_node& node, const Tag& tag) {
        node.tag = copy_text(tag.name);
        if (node.tag == nullptr || !reserve_attributes(node, tag.attribute_count)) return false;
        std::string_view rest = tag.attributes;
        for (Attribute one; take_attribute(&rest, &one);) {
            if (!add_attribute(node, copy_text(one.name), decoded_copy(one.value))) return false;
        }
        return true;
    }

    Error add_cdata(std::string_view section) {
        if (!text_as_nodes_) return current_ != nullptr ? append_text(section) : kSyntax;
        if (current_ == nullptr) {
            TRACE(ERROR, "CData can not stay outside the root node");
            return kTextOutsideNode;
        }
        section.remove_prefix(kCdataStart.size());
        section.remove_suffix(kCdataEnd.size());
        return add_text_node(TAG_CDATA_SECTION, copy_text(section));
    }

    Error add_text_node(xml_tag_kind kind, char* copy) {
        m2mb::Ptr<char[]> text(copy);
        if (text == nullptr) TRACE(ERROR, "Error memory allocation of cstr_text");
        xml_node* node = text != nullptr ? add_node(kind) : nullptr;
        if (node == nullptr) return kMemory;
        node->text = text.release();
        return kNoError;
    }

    Error append_text(std::string_view more) {
        const std::size_t length = current_->text != nullptr ? std::strlen(current_->text) : 0;
        auto* text = static_cast<char*>(m2mb_os_realloc(current_->text, length + more.size() + 1));
        if (text == nullptr) return kMemory;
        text[length + more.copy(text + length, more.size())] = '\0';
        current_->text = text;
        return kNoError;
    }

    xml_doc& doc_;
    const Scanner& scanner_;
    bool text_as_nodes_;
    xml_node* current_ = nullptr;  // the element that is open
};

lwm2m::FileContent read_file(int file, const char* path) {
    M2MB_FS_STAT_T status;
    if (m2mb_fs_fstat(file, &status) != 0) {
        TRACE(ERROR, "fstat fail");
        return {};
    }
    m2mb::Ptr<char[]> data(reinterpret_cast<char*>(lwm2m::copy_bytes(nullptr, status.size)));
    if (data == nullptr) {
        TRACE(ERROR, "Could not allocate %d bytes to parse %s", status.size, path);
        return {};
    }
    if (!lwm2m::read_all(file, data.get(), status.size)) return {};
    return {std::move(data), status.size};
}

}  // namespace
}  // namespace xml

int XMLDoc_parse_file_DOM_text_as_nodes(const char* path, xml_doc* doc, bool text_as_nodes) {
    if (path == nullptr) return xml::kMemory;
    TRACE(DEBUG, "XMLDoc_parse_file_DOM_text_as_nodes %s", path);
    if (path[0] == '\0' || doc == nullptr || doc->marker != xml::kInitialised) return xml::kMemory;
    const int file = m2mb_fs_open(path, M2MB_O_RDONLY);
    if (file < 0) {
        TRACE(ERROR, "open fail");
        return xml::kMemory;
    }
    TRACE(LOG, "open ok");
    doc->file_name[std::string_view(path).copy(doc->file_name, sizeof doc->file_name - 1)] = '\0';
    const lwm2m::FileContent content = xml::read_file(file, path);
    if (m2mb_fs_close(file) != 0) TRACE(ERROR, "close fail");
    return content ? xml_doc_parse(content.text(), doc, text_as_nodes) : xml::kMemory;
}

int xml_doc_parse(std::string_view text, xml_doc* doc, bool text_as_nodes) {
    if (xml_doc_free(doc) != m2mb::kDone) return xml::kMemory;
    if (text.starts_with(xml::kByteOrderMark)) text.remove_prefix(xml::kByteOrderMark.size());
    xml::Scanner scanner(text);
    xml::TreeBuilder builder(*doc, scanner, text_as_nodes);
    const xml::Error error = scanner.scan(builder);
    if (error == xml::kNoError) return 0;
    if (doc->file_name[0] != '\0') {
        TRACE(ERROR, "%s:%d: An error was found (%s(%d)), loading aborted...", doc->file_name,
              scanner.line(), xml::error_name(error), error);
    } else {
        TRACE(ERROR, "line %d: An error was found (%s(%d)), loading aborted...", scanner.line(),
              xml::error_name(error), error);
    }
    xml_doc_free(doc);
    return error;
}
