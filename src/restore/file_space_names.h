// The server's correlation table as the status of a run asks it for names.
#pragma once

#include <memory>
#include <string>
#include <utility>

#include "filespace/server_corr_table.h"
#include "status/task_status.h"

namespace zar {

class ServerFileSpaceNames final : public FileSpaceNames {
public:
    explicit ServerFileSpaceNames(std::shared_ptr<const ServerCorrTable> table) : table_(std::move(table)) {}

    std::u16string nameOf(std::uint32_t fsID) const override {
        const ServerCorrEntryPtr entry = table_->ctFindCorrItem(fsID);
        return entry ? entry->fsName : std::u16string();
    }

private:
    const std::shared_ptr<const ServerCorrTable> table_;
};

}  // namespace zar
