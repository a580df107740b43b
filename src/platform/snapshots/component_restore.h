// What a writer's component needs around its files when they come back: who works with them stops, what is
// there goes aside, and afterwards all goes on. Without success everything is as it was before.
//
//     ComponentRestore restore(std::move(writer), {{"/srv/db", "/srv/db"}});
//     DWORD error = restore.begin();
//     … the files come
//     error = restore.end(succeeded);
//
// What goes aside lies beside or in the folder that it belongs to, under a name of its own; a restore that
// was killed finds it there when it is begun again.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "platform/snapshots/writer.h"
#include "platform/types.h"

namespace zar {

class ComponentRestore {
public:
    struct Place {
        std::string from, to;  // where it was, and where it goes: the same path, or another
        bool isFolder = true;
    };
    // Without a writer nobody works with the files.
    ComponentRestore(std::unique_ptr<Writer> writer, std::vector<Place> places);
    ~ComponentRestore();
    ComponentRestore(const ComponentRestore&) = delete;
    ComponentRestore& operator=(const ComponentRestore&) = delete;

    // 170 when programs work with the files that nobody can stop.
    DWORD begin();
    DWORD end(bool succeeded);

private:
    DWORD stopUsers();
    bool isMoved() const;

    const std::unique_ptr<Writer> writer_;
    std::vector<Place> places_;
    std::vector<Component> stopped_;
    std::size_t aside_ = 0;  // so many places were cleared
};

}  // namespace zar
