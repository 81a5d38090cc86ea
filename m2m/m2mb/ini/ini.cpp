#include "m2m/m2mb/ini/ini.h"

#include <algorithm>
#include <cstring>

#include "m2m/m2mb/fs/fs.h"

namespace {

constexpr std::size_t kPlainLine = 149;
constexpr std::size_t kExtendedLine = 200;
constexpr std::string_view kByteOrderMark = "\xEF\xBB\xBF";
constexpr std::string_view kBlanks = " \t\r\n\v\f";

std::string_view trimmed(std::string_view text) {
    const std::size_t start = std::min(text.find_first_not_of(kBlanks), text.size());
    return text.substr(start, text.find_last_not_of(kBlanks) + 1 - start);
}

// A ";" behind white space ends it.
std::string_view without_remark(std::string_view value) {
    for (std::size_t i = 1; i < value.size(); ++i) {
        if (value[i] == ';' && kBlanks.find(value[i - 1]) != kBlanks.npos)
            return value.substr(0, i);
    }
    return value;
}

template <std::size_t Size>
void copy(std::string_view text, char (&out)[Size]) {
    out[text.copy(out, Size - 1)] = '\0';
}

class Parser {
  public:
    Parser(M2MB_INI_CALLBACK callback, void* user_data, M2MB_INI_DIALECT dialect)
        : callback_(callback), user_data_(user_data), is_extended_(dialect == M2MB_INI_EXTENDED) {}

    std::size_t line_length() const { return is_extended_ ? kExtendedLine : kPlainLine; }
    void take(std::string_view line) {
        if (++number_ == 1 && is_extended_ && line.starts_with(kByteOrderMark)) {
            line.remove_prefix(kByteOrderMark.size());
        }
        const bool is_indented = line.find_first_of(kBlanks) == 0;
        if (!understands(trimmed(line), is_indented) && first_bad_ == 0) first_bad_ = number_;
    }
    int first_bad() const { return first_bad_; }

  private:
    bool understands(std::string_view line, bool is_indented) {
        if (line.empty() || line[0] == '#' || line[0] == ';') return true;
        if (is_extended_ && is_indented && key_[0] != '\0') return continue_value(line);
        if (line[0] == '[') {
            const std::size_t end = line.find(']');
            if (end == line.npos) return false;
            copy(line.substr(1, end - 1), section_);
            key_[0] = '\0';
            return true;
        }
        const std::size_t middle = line.find_first_of("=:");
        if (middle == line.npos) return false;
        copy(trimmed(line.substr(0, middle)), key_);
        value_[0] = '\0';
        return continue_value(line.substr(middle + 1));
    }
    bool continue_value(std::string_view text) {
        const std::size_t length = std::strlen(value_);
        const std::string_view more = trimmed(without_remark(text));
        value_[length + more.copy(value_ + length, kExtendedLine - length)] = '\0';
        return callback_(user_data_, section_, key_, value_);
    }

    M2MB_INI_CALLBACK callback_;
    void* user_data_;
    bool is_extended_;
    char section_[20] = "";
    char key_[40] = "";
    char value_[kExtendedLine + 1] = "";
    int number_ = 0;
    int first_bad_ = 0;
};

}  // namespace

int m2mb_ini_parse_path(const char* path, M2MB_INI_CALLBACK callback, void* user_data,
                        M2MB_INI_DIALECT dialect) {
    M2MB_FS_FILE_T* file = m2mb_fs_fopen(path, "r");
    if (file == nullptr) return -1;
    Parser parser(callback, user_data, dialect);
    char line[kExtendedLine + 1];
    while (m2mb_fs_fgets(line, parser.line_length() + 1, file) != nullptr) parser.take(line);
    m2mb_fs_fclose(file);
    return parser.first_bad();
}

int m2mb_ini_parse_fd(std::string_view text, M2MB_INI_CALLBACK callback, void* user_data,
                      M2MB_INI_DIALECT dialect) {
    Parser parser(callback, user_data, dialect);
    while (!text.empty()) {
        const std::string_view most = text.substr(0, parser.line_length());
        const std::size_t end = most.find('\n');
        const std::string_view line = end != most.npos ? most.substr(0, end + 1) : most;
        parser.take(line);
        text.remove_prefix(line.size());
    }
    return parser.first_bad();
}
