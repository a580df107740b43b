// What the server's log says of files that went back into a machine: one message when it begins, and one when
// it ends, with what was restored and what failed. A server that can't be told changes nothing of that.
//
//     FLRExtendedSummary summary(u"web", *session);
//     summary.FLRStartExtendedSummaryTable();
//     summary.FLRFinishExtendedSummaryTable(result, rc);
#pragma once

#include <chrono>
#include <string>
#include <string_view>

#include "vm/files_back/files_back.h"

namespace zar {

class SessionObject;

class FLRExtendedSummary {
public:
    FLRExtendedSummary(std::u16string_view machine, SessionObject& session);

    void FLRStartExtendedSummaryTable();
    void FLRFinishExtendedSummaryTable(const FilesBackResult& result, Rc rc);

private:
    SessionObject& session_;
    const std::u16string machine_;
    std::u16string node_, asNode_;
    const std::chrono::steady_clock::time_point begin_ = std::chrono::steady_clock::now();
};

// 0, 8 when some objects failed, 12 when all did.
int FLRRCToCompletionCode(Rc rc, std::size_t failed);

}  // namespace zar
