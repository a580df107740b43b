#include "vm/files_back/guest_way.h"

#include <archive.h>

#include <string_view>

#include "base/codes.h"

namespace zar {
namespace {

// A shorter run of zeros costs less room than another piece costs time.
constexpr std::int64_t shortestRun = 1 << 20;

bool isZeros(std::string_view data) {
    return data.empty() || (data.front() == 0 && data.substr(1) == data.substr(0, data.size() - 1));
}

}  // namespace

Rc GuestWay::eachPiece(archive* source, std::size_t enough,
                       const std::function<Rc(std::uint64_t at, const std::string& piece)>& send) const {
    std::string piece;
    std::int64_t start = 0;
    const auto flush = [&]() -> Rc {
        if (!piece.empty())
            if (const Rc rc = send(static_cast<std::uint64_t>(start), piece); rc.failed()) return rc;
        const std::size_t gone = piece.size();
        piece.clear();
        return goesOn(gone) ? rc::success : rc::abortedByUser;
    };
    std::int64_t zeros = 0;  // read behind the piece: not every file system tells of its holes
    const void* data = nullptr;
    std::size_t length = 0;
    std::int64_t offset = 0;
    int answer = ARCHIVE_OK;
    while ((answer = archive_read_data_block(source, &data, &length, &offset)) == ARCHIVE_OK) {
        const std::string_view read(static_cast<const char*>(data), length);
        if (isZeros(read)) {
            zeros += static_cast<std::int64_t>(length);
            if (zeros % shortestRun == 0 && !goesOn(0)) return rc::abortedByUser;
            continue;
        }
        const std::int64_t gap = offset - start - static_cast<std::int64_t>(piece.size());
        if (gap != zeros || zeros >= shortestRun || piece.size() >= enough) {
            if (const Rc rc = flush(); rc.failed()) return rc;
        } else {
            piece.append(static_cast<std::size_t>(zeros), '\0');
        }
        zeros = 0;
        if (piece.empty()) start = offset;
        piece.append(read);
    }
    return answer == ARCHIVE_EOF ? flush() : rc::readFailed;
}

}  // namespace zar
