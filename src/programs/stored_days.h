// What days mean at a server, and whether its last backup has ended.
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/text/ds_date.h"
#include "object/file_spec.h"
#include "verbs/run_history.h"

namespace zar {

class SessionObject;

class StoredDays {
public:
    // A moment by the clock of this machine; none: now.
    StoredDays(SessionObject& session, std::u16string_view node, const std::optional<dsDate>& typed);

    // By the server's clock, as it was typed. Zero: now.
    const dsDate& typed() const { return typed_; }
    // What that means for a folder or file: what was there when its last backup had ended by then.
    RunHistory::Day of(const fileSpec_t& place);
    // For now, in one line, whether its last backup is on its way, or was cut off; empty when it has ended.
    std::string openRunText(const fileSpec_t& place, const std::string& folder);
    // For a folder of which an image of the volume may have more than its files here; else empty.
    std::string imageText(const fileSpec_t& place);

    // Those that have not ended: see RunHistory.
    std::vector<std::u16string> openArchives(std::u16string_view description, const fileSpec_t& place);

private:
    const RunHistory& historyOf(std::uint32_t fileSpace);

    SessionObject& session_;
    const std::u16string node_;
    dsDate typed_;
    std::map<std::uint32_t, RunHistory> histories_;
};

// Of an archive that was cut off, or is on its way.
std::string openArchiveText(std::u16string_view description);

// Of a folder whose first backup has not ended by then: who takes a part for all loses the rest.
std::string firstRunText(const fileSpec_t& place);

}  // namespace zar
