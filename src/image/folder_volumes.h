// Which volume lay in a folder when backups ran, for folders of which there is an image. The server knows
// files by where they are: what backups found there belongs to the image's volume only as long as that was
// the one. The server gets the book as a file once another volume came, so that a new computer has it, too.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "backup/backup_kind.h"
#include "restore/image_record.h"

namespace zar {

class FolderVolumes {
public:
    // As this machine knows it of that server, or from the content of such a file.
    static Rc find(const std::string& folder, SessionObject& session, FolderVolumes& book);
    explicit FolderVolumes(std::string_view content = {});
    static std::string filesOf(const std::string& folder);  // a pattern for their names

    // The volume of an image was the one, up to this moment: the last one at which it was, up to `to`. None:
    // it still was, or nobody knows. Of `to` the number counts, unless it is 0: clocks go back.
    std::optional<ImageMoment> endFor(const ImageMoment& image, const std::optional<dsDate>& to,
                                      std::uint64_t toNumber) const;

    enum class Since : std::uint8_t { alone, withOthers, gone };  // gone: another one lies there now
    Since since(const ImageMoment& image) const;

private:
    friend class FolderVolumesStep;
    struct Stay {
        std::uint64_t volume = 0, firstLater = 0;
        std::int64_t began = 0;  // by the server's clock
    };
    const Stay* at(const ImageMoment& image) const;

    std::string folder_;
    std::vector<Stay> stays_;
};

// Looks before each backup what lies in those folders.
class FolderVolumesStep final : public RequestStep {
public:
    Rc queued(baSpec& spec, SessionObject& session) override;

private:
    static Rc note(FolderVolumes book, baSpec& spec, SessionObject& session);
};

}  // namespace zar
