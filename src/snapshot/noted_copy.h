// A restore that copies files of a version is written down until it has come to its end. Should it be killed,
// some files are as they were then, and others as they were before: the next command tells so, and somebody
// can go on with it. What people have written there since stays.
//
//     request.extras.get<std::shared_ptr<NotedCopy>>() = std::make_shared<NotedCopy>(text);
//
//     payNotedCopies([](const std::string& text, const std::string& notes) { …; return true; });
#pragma once

#include <functional>
#include <span>
#include <string>
#include <string_view>

#include "base/rc.h"
#include "platform/files/debts.h"

namespace zar {

struct restoreSpec;

class NotedCopy {
public:
    // `text` says what it takes to go on with it. `notes` are those of the one that is gone on with.
    explicit NotedCopy(std::string text, std::string notes = {});

    // Before the first file changes. rc::onOtherDisk when the earlier one has begun on another disk there.
    Rc begin(std::span<restoreSpec* const> requests);
    void end();  // nothing is left to do

    bool goesOn() const { return goesOn_; }
    bool isLeft() const { return isLeft_; }  // it has begun, or an earlier one, and not come to its end

private:
    const std::string text_, notes_;
    const bool goesOn_;
    bool isLeft_;
    Debt debt_;
};

// Those of processes that have ended. `pay` answers whether nothing is left to do.
// Others are noted there, too, behind an empty line: they have no notes.
inline constexpr std::string_view notedCopies = "copies";
void payNotedCopies(const std::function<bool(const std::string& text, const std::string& notes)>& pay);

}  // namespace zar
