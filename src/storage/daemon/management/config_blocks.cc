// Follows the configuration's text only as far as needed to see where a resource ends and what its name is: quotes,
// comments, braces, and items that end with their line or a semicolon.
#include "storage/daemon/management/config_blocks.h"

#include <algorithm>
#include <cctype>

namespace {

// The way the configuration's own reader takes keywords: letters of any case, blanks don't count.
std::string keyword(std::string_view text) {
    std::string word;
    for (unsigned char c : text) {
        if (!isspace(c)) word += static_cast<char>(tolower(c));
    }
    return word;
}

std::string value(std::string_view text) {
    const size_t first = text.find_first_not_of(" \t");
    if (first == text.npos) return "";
    text = text.substr(first, text.find_last_not_of(" \t\r") - first + 1);
    if (text[0] != '"') return std::string(text);
    std::string plain;
    for (size_t i = 1; i < text.size() && text[i] != '"'; i++) {
        if (text[i] == '\\' && i + 1 < text.size()) i++;
        plain += text[i];
    }
    return plain;
}

class Scanner {
public:
    Scanner(std::string_view config, std::vector<ConfigBlock>& blocks) : config_(config), blocks_(blocks) {}

    bool scan() {
        for (; at_ < config_.size(); at_++) {
            switch (config_[at_]) {
            case '#': at_ = std::min(config_.find('\n', at_), config_.size()) - 1; continue;
            case '@':
                if (depth_ > 0 || !keyword(statement_).empty()) break;
                at_ = std::min(config_.find('\n', at_), config_.size() - 1);
                end_block({}, at_ + 1);
                continue;
            case '"': skip_quoted(); continue;
            case '{': open(); continue;
            case '}': close(); continue;
            case '\n':
            case ';':
                if (depth_ > 0) end_item();
                break;
            default: break;
            }
            statement_ += config_[at_];
        }
        if (depth_ > 0) return false;
        if (begin_ < config_.size()) end_block({}, config_.size());
        return true;
    }

private:
    void skip_quoted() {
        const size_t from = at_++;
        while (at_ < config_.size() && config_[at_] != '"') at_ += config_[at_] == '\\' ? 2 : 1;
        statement_ += config_.substr(from, at_ + 1 - from);
    }
    void open() {
        if (depth_++ == 0) {
            block_.kind = keyword(statement_);
            block_.name.clear();
        }
        statement_.clear();
    }
    void end_item() {
        const size_t equals = statement_.find('=');
        if (depth_ == 1 && equals != statement_.npos && keyword(statement_.substr(0, equals)) == "name") {
            block_.name = value(std::string_view(statement_).substr(equals + 1));
        }
        statement_.clear();
    }
    void close() {
        end_item();
        if (depth_ == 0 || --depth_ > 0) return;
        end_block(block_, config_.substr(at_ + 1, 1) == "\n" ? at_ + 2 : at_ + 1);
    }
    void end_block(ConfigBlock block, size_t end) {
        block.text = config_.substr(begin_, end - begin_);
        blocks_.push_back(std::move(block));
        begin_ = end;
    }

    std::string_view config_;
    std::vector<ConfigBlock>& blocks_;
    ConfigBlock block_;
    std::string statement_; // since the last brace or the last item's end
    size_t at_ = 0, begin_ = 0;
    int depth_ = 0;
};

} // namespace

bool split_config(std::string_view config, std::vector<ConfigBlock>& blocks) {
    return Scanner(config, blocks).scan();
}
