// Cuts a response into its header and the pieces of its body, however the reads divide it.
#pragma once

#include <optional>
#include <span>
#include <string_view>

#include "dataservices/netservice/httpc/dxi_httpc.h"

namespace httpc {

class Parser {
  public:
    struct Piece {
        State state;
        std::string_view data = {};  // a part of the input
    };

    Parser() = default;
    // The header is collected in `room`, with a zero behind it. `session` is for the log.
    Parser(int session, std::span<char> room, Command command)
        : session_(session), room_(room), command_(command) {}

    // Takes from the front of the input up to the next piece. Nothing when it has run out before.
    std::optional<Piece> next(std::string_view& input);

    bool ends_with_close() const { return phase_ == Phase::kUntilClose; }
    bool announces_close() const { return announces_close_; }
    bool has_header() const { return phase_ != Phase::kHeader; }
    bool is_chunked() const { return phase_ >= Phase::kChunkSize; }
    std::uint32_t status() const { return status_; }
    std::string_view take_header();  // once it is whole, and only once
    // What has come of a header that is not taken yet.
    std::uint32_t kept_header() const { return is_header_taken_ ? 0 : header_length_; }

  private:
    enum class Phase { kHeader, kCounted, kUntilClose, kChunkSize, kChunkData, kChunkEnd };

    std::optional<Piece> read_header(std::string_view& input);
    std::optional<Piece> begin_body(std::string_view& input);
    bool has_body() const;
    bool is_last_of_connection() const;
    std::optional<std::string_view> field(std::string_view name) const;
    Piece read_counted(std::string_view& input);
    std::optional<Piece> read_chunk_size(std::string_view& input);
    std::optional<Piece> begin_chunk();
    Piece read_chunk_data(std::string_view& input);
    std::optional<Piece> read_chunk_end(std::string_view& input);

    int session_ = 0;
    std::span<char> room_;
    Command command_ = kGet;

    Phase phase_ = Phase::kHeader;
    std::uint32_t header_length_ = 0;
    bool is_header_taken_ = false;
    bool announces_close_ = false;
    std::uint32_t status_ = 0;
    std::uint32_t remaining_ = 0;  // of the body, of a chunk, or of the line end behind it
    char size_line_[16] = {};
    std::uint32_t size_line_length_ = 0;
    std::uint32_t extension_length_ = 0;
};

}  // namespace httpc
