// The correlation tables as lower rooms ask for them.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "filespace/client_corr_table.h"
#include "filespace/server_corr_table.h"
#include "options/statements/domain_names.h"
#include "system/paths/known_file_spaces.h"

namespace zar {

// The file spaces of a node, for the names that people give to a restore.
class ServerFileSpaces final : public KnownFileSpaces {
public:
    ServerFileSpaces(ServerCorrTable& table, SessionObject& session) : table_(table), session_(session) {}

    Rc load() override;  // asks the server once
    std::optional<std::u16string> localForm(std::u16string_view fsName) override;
    std::optional<Known> find(std::u16string_view fsName) override;

private:
    ServerCorrTable& table_;
    SessionObject& session_;
    bool loaded_ = false;
};

// What DOMAIN ALL-LOCAL stands for.
class MachineFileSystems final : public LocalFileSystems {
public:
    std::vector<LocalFileSystem> list() override;
};

}  // namespace zar
