#include "m2m/m2mb/appmng/ini.h"

#include <algorithm>
#include <cstring>

#include "m2m/m2mb/fs/fs.h"

namespace {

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
    Parser(M2MB_INI_CALLBACK callback, void* user_data)
        : callback_(callback), user_data_(user_data) {}

    void take(std::string_view line) {
        ++number_;
        if (!understands(trimmed(line)) && first_bad_ == 0) first_bad_ = number_;
    }
    int first_bad() const { return first_bad_; }

  private:
    bool understands(std::string_view line) {
        if (line.empty() || line[0] == '#' || line[0] == ';') return true;
        if (line[0] == '[') {
            const std::size_t end = line.find(']');
            if (end == line.npos) return false;
            copy(line.substr(1, end - 1), section_);
            return true;
        }
        const std::size_t middle = line.find_first_of("=:");
        if (middle == line.npos) return false;
        char key[40], value[M2MB_INI_LINE + 1];
        copy(trimmed(line.substr(0, middle)), key);
        copy(trimmed(without_remark(line.substr(middle + 1))), value);
        return callback_(user_data_, section_, key, value);
    }

    M2MB_INI_CALLBACK callback_;
    void* user_data_;
    char section_[20] = "";
    int number_ = 0;
    int first_bad_ = 0;
};

}  // namespace

int m2mb_ini_parse_path(const char* path, M2MB_INI_CALLBACK callback, void* user_data) {
    M2MB_FS_FILE_T* file = m2mb_fs_fopen(path, "r");
    if (file == nullptr) return -1;
    Parser parser(callback, user_data);
    char line[M2MB_INI_LINE + 1];
    while (m2mb_fs_fgets(line, sizeof line, file) != nullptr) parser.take(line);
    m2mb_fs_fclose(file);
    return parser.first_bad();
}

int m2mb_ini_parse_fd(std::string_view text, M2MB_INI_CALLBACK callback, void* user_data) {
    Parser parser(callback, user_data);
    while (!text.empty()) {
        const std::string_view most = text.substr(0, M2MB_INI_LINE);
        const std::size_t end = most.find('\n');
        const std::string_view line = end != most.npos ? most.substr(0, end + 1) : most;
        parser.take(line);
        text.remove_prefix(line.size());
    }
    return parser.first_bad();
}
