// Compares files with their active versions.
#pragma once

#include "filespace/stored_contents.h"

namespace zar {

class ContentComparison final : public StoredContents {
public:
    Rc compare(const std::shared_ptr<SessionObject>& session, std::span<File> files) override;
};

}  // namespace zar
