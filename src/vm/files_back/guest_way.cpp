#include "vm/files_back/guest_way.h"

#include <archive.h>

#include "base/codes.h"

namespace zar {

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
    const void* data = nullptr;
    std::size_t length = 0;
    std::int64_t offset = 0;
    int answer = ARCHIVE_OK;
    while ((answer = archive_read_data_block(source, &data, &length, &offset)) == ARCHIVE_OK) {
        if (offset != start + static_cast<std::int64_t>(piece.size()) || piece.size() >= enough)
            if (const Rc rc = flush(); rc.failed()) return rc;
        if (piece.empty()) start = offset;
        piece.append(static_cast<const char*>(data), length);
    }
    return answer == ARCHIVE_EOF ? flush() : rc::readFailed;
}

}  // namespace zar
