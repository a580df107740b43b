/*
 * Writes a snapshot set down as a text, and builds from such a text a tree in which the snapshot
 * can be read. lendSnapshot and lendDevice write the parts, which the constructor of LentSnapshot
 * sorts into Contents. Parsing and mounting are separate steps: disks() can be asked first, and
 * open() has the pieces judged by isSound() before build() places them. The finished tree gets a
 * device name in the path map until the object goes. GivenSnapshot needs no text, as its copy
 * already has a path here.
 */
#include "platform/snapshots/lent_snapshot.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <cstdio>
#include <filesystem>
#include <optional>

#include "platform/current.h"
#include "platform/errors.h"
#include "platform/files/object_ref.h"
#include "platform/machine.h"
#include "platform/names/path_map.h"
#include "platform/security/people.h"
#include "platform/snapshots/snapshot_set.h"
#include "platform/snapshots/snapshot_view.h"
#include "platform/snapshots/texts.h"
#include "platform/text/text.h"
#include "platform/volumes/places_of_disks.h"

namespace zar {
namespace {

// Two dots in a row are refused even within a name, as in "a..b". A zero byte is refused because C
// calls would end the path there and use a shorter one than was checked.
bool staysInside(std::string_view path) {
    return path.find("..") == path.npos && path.find('\0') == path.npos;
}

std::string withoutEnd(std::string_view path) {
    return std::string(path.substr(0, path.find_last_not_of('/') + 1));
}

}  // namespace

// The text holds the directories above from the outermost inwards, then the pieces, then the
// people; build() works through directories and pieces in that order. It is complete only when 0
// is returned.
DWORD lendSnapshot(const std::string& setId, const std::string& folder, std::string& text) {
    const std::optional<SetRecord> record = SnapshotSet::find(setId);
    if (!record) return ERROR_FILE_NOT_FOUND;
    std::vector<SnapshotPiece> pieces;
    std::size_t root = 0;  // the other machine names what lies in the drive
    for (const VolumeRecord& volume : record->volumes) {
        const auto isMeant = [&](const std::string& path) { return isBelow(path, folder); };
        if (std::ranges::any_of(volume.copies, isMeant, &Copied::at)) return ERROR_NOT_SUPPORTED;
        for (const SnapshotPiece& piece : volume.pieces) {
            // For the folder "/srv/data" and pieces at "/srv", "/srv/data" and "/srv/data/db", the
            // second clears the first and the third is added. What is left begins with the piece
            // that holds the folder itself, as long as outer pieces are recorded before inner
            // ones.
            if (isBelow(folder, piece.at)) pieces.clear();  // this one covers what came before
            if (isBelow(folder, piece.at) || isMeant(piece.at)) pieces.push_back(piece);
            root = volume.directory.size();
        }
    }
    // A piece without a maker is a live directory, and one with a part would be turned away by
    // isSound() on the other machine.
    const auto canLeave = [](const SnapshotPiece& piece) {
        return !piece.maker.empty() && piece.part.empty();
    };
    if (pieces.empty() || !std::ranges::all_of(pieces, canLeave)) return ERROR_NOT_SUPPORTED;

    text.clear();
    const std::string top = pieces.front().at;
    // With root 0 and top "/srv/data" the search starts behind the first slash and finds the one
    // at 4, so "/srv" is described. The top itself is not, since a piece is placed there.
    for (std::size_t end = top.find('/', root + 1); end != top.npos; end = top.find('/', end + 1)) {
        struct stat facts;
        if (lstat(top.substr(0, end).c_str(), &facts) != 0) return errorFromErrno(errno);
        char line[128];
        // At most 69 characters: 4 for the mode, 10 for each id, 20 for each time, and a newline
        // and four spaces.
        std::snprintf(line, sizeof line, "\n%u %u %u %lld %lld", facts.st_mode & 07777u, facts.st_uid,
                      facts.st_gid, static_cast<long long>(facts.st_mtim.tv_sec),
                      static_cast<long long>(facts.st_mtim.tv_nsec));
        TextPart part;
        part.set("above", top.substr(root, end - root) + line);
        text += part.text();
    }
    for (SnapshotPiece& piece : pieces) {
        piece.at.erase(0, root);
        text += textOf(piece);
    }
    // Whoever reads it would take their numbers for his own people's. Very many go without names.
    constexpr std::size_t most = 12000;
    TextPart people;
    people.set("people", People().text());
    // A list that is too long is left out whole, never cut.
    if (people.text().size() <= most) text += people.text();
    return 0;
}

DWORD lendDevice(const std::string& setId, const std::string& device, std::string& text) {
    const std::optional<SetRecord> record = SnapshotSet::find(setId);
    if (!record) return ERROR_FILE_NOT_FOUND;
    for (SnapshotPiece piece : record->pieces()) {
        if (piece.device != device || piece.maker.empty()) continue;
        // Without a place the piece stands for the whole device: build() then makes no directories
        // above it and places it at the spot itself. The loop works on a copy, so the record keeps
        // its values.
        piece.part.clear();
        piece.at.clear();
        text = textOf(piece);
        return 0;
    }
    return ERROR_NOT_SUPPORTED;
}

// What the text said, unchecked until isSound() has passed. build() relies on that check: it takes
// the first piece and uses each maker without asking whether it is there.
struct LentSnapshot::Contents {
    struct Above {
        std::string directory;
        std::uint32_t mode = 0, owner = 0, group = 0;
        std::int64_t seconds = 0, nanoseconds = 0;  // when it was changed
    };
    std::vector<Above> above;  // outer ones first
    std::vector<SnapshotPiece> pieces;
    std::string people;
    std::optional<OtherPeople> theirs;
    SnapshotMakers makers = snapshotMakers();
    FrozenTree tree;

    bool isSound() const;
    DWORD build(const std::string& spot) const;
};

// Reports no errors: a text that makes no sense leaves the lists empty or the numbers at 0, and
// open() refuses it later. Of several parts with people the last one counts.
LentSnapshot::LentSnapshot(std::string_view text) : contents_(std::make_unique<Contents>()) {
    for (const TextPart& part : readText(text, {"above", "piece", "people"})) {
        if (const std::string both(part.get("above")); !both.empty()) {
            Contents::Above& above = contents_->above.emplace_back();
            // The last newline divides, so a directory may have newlines in its name. "/srv\n493 0
            // 0 5 0" gives "/srv" and mode 493, which is 0755. Without a newline the whole is the
            // directory and sscanf finds no numbers.
            const std::size_t end = std::min(both.rfind('\n'), both.size());
            above.directory = both.substr(0, end);
            // %lld needs a long long, which std::int64_t need not be, hence the detour.
            long long seconds = 0, nanoseconds = 0;
            std::sscanf(both.c_str() + end, "%u %u %u %lld %lld", &above.mode, &above.owner, &above.group,
                        &seconds, &nanoseconds);
            above.seconds = seconds;
            above.nanoseconds = nanoseconds;
        } else if (!part.get("copy").empty()) {
            contents_->pieces.push_back(pieceOf(part));
        } else {
            contents_->people = part.get("people");
        }
    }
}

// Runs before contents_ is destroyed, so the path map stops naming the tree while that still
// exists.
LentSnapshot::~LentSnapshot() {
    if (Machine* const machine = current<Machine>(); machine && !device_.empty())
        machine->paths().mapVolume(device_, {});
}

// Works on the text as it was parsed, sound or not. Pieces whose maker is unknown are passed over,
// so there can be fewer disks than pieces.
std::vector<std::string> LentSnapshot::disks() const {
    std::vector<std::string> found;
    for (const SnapshotPiece& piece : contents_->pieces)
        if (SnapshotMaker* const maker = makerOf(contents_->makers, piece))
            found.push_back(maker->diskOf(piece));
    return found;
}

// isSound() comes first because it guarantees a first piece and a maker for it.
std::string LentSnapshot::copyOfDevice() const {
    if (!contents_->isSound()) return {};
    const SnapshotPiece& piece = contents_->pieces.front();
    return makerOf(contents_->makers, piece)->deviceOf(piece);
}

// All pieces must lie at or below the first, because build() makes directories only down to that
// one's place. The directories above are not judged here; build() checks each of them before it
// uses it.
bool LentSnapshot::Contents::isSound() const {
    return !pieces.empty() && std::ranges::all_of(pieces, [&](const SnapshotPiece& piece) {
        const SnapshotMaker* const maker = makerOf(makers, piece);
        return maker && maker->mayBeCopy(piece.copy) && staysInside(piece.copy) && piece.part.empty() &&
               staysInside(piece.at) && isBelow(piece.at, pieces.front().at);
    });
}

DWORD LentSnapshot::Contents::build(const std::string& spot) const {
    const std::string& top = pieces.front().at;
    if (!top.empty()) {
        if (const DWORD error = mountNew({"tmpfs", "snapshot", {}, false}, spot)) return error;
        std::error_code error;
        // All levels are made before any time is set, since making a directory changes the time of
        // the one that holds it.
        std::filesystem::create_directories(spot + top, error);
        if (error) return errorFromErrno(error.value());
        for (const Above& one : above) {
            // UTIME_OMIT leaves the time of last access alone; only that of the last change is
            // restored.
            const timespec times[] = {{0, UTIME_OMIT}, {one.seconds, one.nanoseconds}};
            if (!staysInside(one.directory)) return ERROR_INVALID_PARAMETER;
            const std::string directory = spot + one.directory;
            // One descriptor serves all three changes, so they reach the same directory.
            // O_NOFOLLOW and O_DIRECTORY refuse a link in the last place, and a directory that was
            // not made above fails here too.
            const Descriptor held(::open(directory.c_str(), O_PATH | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
            const ObjectRef folder(held.number(), true);
            if (!held.open() || folder.setOwner(one.owner, one.group) != 0 ||
                folder.setMode(one.mode & 07777u) != 0 || folder.setTimes(times) != 0)
                return ERROR_INVALID_PARAMETER;
        }
    }
    // In the order of the text, so that an outer piece stands before an inner one is placed in it.
    for (const SnapshotPiece& piece : pieces) {
        if (const DWORD error = makerOf(makers, piece)->place(piece, spot + piece.at)) return error;
        showsLive(spot + piece.at, piece.at);
    }
    return 0;
}

// Needs the name that open() maps. The folder is turned into a path through it, which must begin
// with the tree's directory; what remains, without slashes at its end, is followed from there and
// must be reached without links.
bool LentSnapshot::holds(std::u16string_view folder) const {
    const LinuxPath path(device_ + std::u16string(folder));
    const std::string top = contents_->tree.directory();
    if (path.error() || !path.view().starts_with(top)) return false;
    std::string below(path.view().substr(top.size()));
    while (below.ends_with('/')) below.pop_back();
    return isReachedDirectly(Descriptor(::open(top.c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC)), below);
}

DWORD LentSnapshot::open() {
    static std::atomic<unsigned> number{0};
    Machine* const machine = current<Machine>();
    if (!machine || !contents_->isSound()) return ERROR_NOT_SUPPORTED;
    // Each tree has a mount table of its own, so all of them can stand in one place.
    const std::string spot = machine->file("lent");
    std::error_code error;
    std::filesystem::create_directories(spot, error);
    // build() runs inside make(). If either fails, device_ stays empty and the destructor has
    // nothing to unmap.
    if (const DWORD failed = contents_->tree.make(spot, [&] { return contents_->build(spot); }))
        return failed;
    contents_->theirs.emplace(contents_->tree.directory(), People(contents_->people));
    // The counter is shared by all objects and atomic, so no two of them in this process get the
    // same name.
    device_ = u"\\\\?\\GLOBALROOT\\Device\\HarddiskVolumeShadowCopyLent" + toUtf16(std::to_string(++number));
    machine->paths().mapVolume(device_, contents_->tree.directory());
    return 0;
}

// An empty name means that open() failed before it mapped anything.
GivenSnapshot::~GivenSnapshot() {
    if (Machine* const machine = current<Machine>(); machine && !device_.empty())
        machine->paths().mapVolume(device_, {});
}

DWORD GivenSnapshot::open(const std::u16string& folder, const std::u16string& copy) {
    static std::atomic<unsigned> number{0};
    Machine* const machine = current<Machine>();
    const LinuxPath live(folder), given(copy);
    if (live.error() || given.error()) return live.error() ? live.error() : given.error();
    if (!machine || !live.volume() || live.isShortened() || given.isShortened()) return ERROR_NOT_SUPPORTED;
    const std::string path = withoutEnd(live.view()), drive = live.volume()->directory,
                      source = withoutEnd(given.view());
    device_ = u"\\\\?\\GLOBALROOT\\Device\\HarddiskVolumeShadowCopyGiven" + toUtf16(std::to_string(++number));
    // The folder lies in the volume, so a path no longer than the volume's directory is that
    // directory: the copy then stands for the whole volume and no view is needed.
    if (path.size() <= drive.size()) {
        machine->paths().mapVolume(device_, source);
        return 0;
    }
    const auto view = std::make_shared<SnapshotView>(drive);
    view->replace(path.substr(drive.size()), source);
    // A volume at the root has an empty directory here, while the map needs a path.
    machine->paths().mapVolume(device_, drive.empty() ? "/" : drive, view);
    return 0;
}

}  // namespace zar
