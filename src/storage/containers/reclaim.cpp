// Room that removed versions have left. Large pieces of it go back to the disk where they are,
// which needs no room itself; between many small ones, and where files can't have holes, what still
// counts moves to another container. Nobody waits for more than one step, and a step needs the same
// memory in a store of any size.
//
// What a person has deleted leaves its container at once, also in small pieces: somebody may have learned its
// key. The disk's free blocks hold it until something else is written there.
#include <algorithm>
#include <set>
#include <utility>

#include "base/codes.h"
#include "base/threads/threads.h"
#include "base/zeros.h"
#include "session/codes.h"
#include "storage/containers/container_file.h"
#include "storage/containers/description.h"
#include "storage/containers/retelling.h"
#include "storage/containers/stored_places.h"
#include "storage/containers/take_in.h"
#include "storage/maintenance.h"

namespace zar {
namespace {

constexpr std::uint64_t stepBytes = 64 << 20;
constexpr std::size_t stepFacts = 10'000;
constexpr std::size_t copySize = 256 * 1024;
constexpr std::uint64_t worthFreeing = 64 * 1024;
constexpr std::uint64_t forCatalogue = 256 * 1024;

// --- In its place ---

enum class Free : bool { whatIsWorthIt, everything };

// The parts of a container that hold nothing any more.
class Gaps {
public:
    Gaps(const FileHandle& file, Free what)
        : file_(file), least_(what == Free::everything ? 1 : worthFreeing) {}

    // In the order in which they lie.
    void used(std::uint64_t start, std::uint64_t end) {
        if (start > end_ && start - end_ >= least_) free(end_, start);
        end_ = std::max(end_, end);
    }
    std::uint64_t freed() const { return freed_; }
    Rc result() const { return rc_; }

private:
    void free(std::uint64_t start, std::uint64_t end) {
        if (freePart(file_, start, end))
            freed_ += end - start >= worthFreeing ? end - start : 0;
        else if (least_ != 1 || !overwrite(start, end))
            rc_ = rc::ioFailure;
    }
    // Where files can't have holes.
    bool overwrite(std::uint64_t start, std::uint64_t end) const {
        for (ByteView some; start < end; start += some.size()) {
            some = knownZeros(end - start);
            if (writeAt(file_, start, some).failed()) return false;
        }
        return true;
    }

    const FileHandle& file_;
    const std::uint64_t least_;
    std::uint64_t end_ = 0, freed_ = 0;
    Rc rc_;
};

// Only what is behind the known end changes in a container, so others may write to it meanwhile.
Rc freeGaps(ObjectStore& store, ObjectCatalogue& catalogue, std::uint32_t container, std::uint64_t size,
            Free what = Free::whatIsWorthIt) {
    FileHandle file;
    ContainerMark mark;
    if (const Rc rc = store.containers.openToRead(container, file, mark); rc.failed()) return rc;
    std::vector<DescriptionPlace> told;
    DescriptionWalk walk(file, mark, size);
    while (walk.next()) told.push_back(walk.place());
    if (walk.result().failed()) return walk.result();
    // Behind the last one others store more while this goes on, and describe what they have just committed.
    const std::uint64_t end = told.empty() ? 0 : told.front().end;
    if (const Rc rc = store.containers.openToChange(container, file); rc.failed()) return rc;

    Gaps gaps(file, what);
    const auto passDescriptions = [&](std::uint64_t until) {
        for (; !told.empty() && told.back().factsStart <= until; told.pop_back())
            gaps.used(told.back().factsStart, told.back().end);
    };
    const Rc rc = forPlacedStreams(catalogue, container, [&](const std::vector<PlacedStream>& versions) {
        for (const PlacedStream& version : versions) {
            if (version.stream.start >= end) break;
            passDescriptions(version.stream.start);
            gaps.used(version.stream.start, version.stream.start + version.stream.length);
        }
        return Rc();
    });
    if (rc.failed()) return rc;
    passDescriptions(end);
    if (gaps.result().failed()) return gaps.result();
    return catalogue.sql().run("UPDATE containers SET freed = ? WHERE id = ?", gaps.freed(), container);
}

// ObjectChanges has noted where that lies. A container that can't be written to now has its turn later.
Rc overwriteDeleted(ObjectStore& store, ObjectCatalogue& catalogue) {
    std::vector<std::pair<std::uint32_t, std::uint64_t>> containers;
    {
        SqlRows rows = catalogue.sql().query(
            "SELECT c.id, c.size FROM facts f JOIN containers c ON c.id = f.value WHERE f.name GLOB "
            "'deletedIn *'");
        while (rows.next())
            containers.emplace_back(rows.number<std::uint32_t>(0), rows.number<std::uint64_t>(1));
        if (rows.result().failed()) return rows.result();
    }
    for (const auto& [id, size] : containers) {
        // Noted anew by who deletes more meanwhile.
        Rc rc = catalogue.sql().run("DELETE FROM facts WHERE name = 'deletedIn ' || ?", id);
        if (rc.failed()) return rc;
        rc = freeGaps(store, catalogue, id, size, Free::everything);
        if (rc.failed()) (void)noteDeletedIn(catalogue.sql(), id);
        if (rc == rc::abortedByUser || rc == rc::dbCannotOpen) return rc;
    }
    return {};
}

// --- By moving what counts ---

class Mover {
public:
    Mover(ObjectStore& store, ObjectCatalogue& catalogue, const PolicySet& policy)
        : store_(store), catalogue_(catalogue), policy_(policy) {}

    // 933 while a client writes to the container. One with damaged data stays, with nothing else.
    Rc empty(std::uint32_t container) {
        room_.resize(copySize);  // most runs need none
        std::unique_ptr<ContainerStore::Container> held;
        if (const Rc rc = store_.containers.take(catalogue_, container, held); rc.failed()) return rc;
        if (const Rc rc = empty(*held); rc.failed()) return rc;
        return store_.containers.remove(std::move(held));
    }

private:
    Rc empty(const ContainerStore::Container& container) {
        bool damaged = false;
        const Rc rc = forPlacedStreams(catalogue_, container.id, [&](std::vector<PlacedStream>& versions) {
            return move(versions, damaged);
        });
        if (rc.ok() && damaged) return rc::crcMismatch;
        return rc.ok() ? retell(container) : rc;
    }

    // As many of them as a step takes.
    Rc move(std::vector<PlacedStream>& versions, bool& damaged) {
        ContainerStore::Writer writer;
        writer.useReserve();
        if (const Rc rc = store_.containers.borrow(catalogue_, writer); rc.failed()) return rc;
        std::vector<std::pair<PlacedStream, StoredStream>> moved;
        std::uint64_t bytes = 0;
        std::size_t taken = 0;
        for (; taken < versions.size() && bytes <= stepBytes; ++taken) {
            const PlacedStream& version = versions[taken];
            StoredStream to = writer.place();
            if (version.stream.length != 0)
                if (const Rc rc = copy(version, writer, to); rc.failed()) {
                    if (rc != rc::crcMismatch && rc != rc::ioFailure) return rc;
                    damaged = true;  // it stays where the check can name it
                    const Rc noted = version.isPiece ? notePieceDamage(catalogue_.sql(), version.id, true)
                                                     : catalogue_.noteDamage(version.id);
                    if (noted.failed()) return noted;
                    continue;
                }
            moved.emplace_back(version, to);
            bytes += to.length;
        }
        versions.resize(taken);
        if (moved.empty()) return {};
        if (const Rc rc = writer.sync(); rc.failed()) return rc;
        return changeObjects(catalogue_, policy_, &writer, [&](ObjectChanges& changes) {
            FirstFailure failure;
            for (const auto& [version, to] : moved) failure.note(moveStream(changes, version, to));
            return failure.result();
        });
    }

    Rc copy(const PlacedStream& from, ContainerStore::Writer& writer, StoredStream& to) {
        StoredPiece piece;
        const bool hasDigest = from.stream.hasDigest;
        Rc rc = hasDigest ? findPiece(catalogue_.sql(), from.id, piece) : rc::success;
        if (rc == rc::notFound) return {};  // removed meanwhile
        if (rc.ok() && hasDigest) rc = proof_.begin(piece.chunk, false);
        StoredStream asItLies = from.stream;
        asItLies.plain = 0;
        if (rc.ok()) rc = reader_.open(store_.containers, asItLies);
        if (rc.failed()) return rc;
        writer.begin();
        rc = reader_.readAll(room_, [&](ByteView bytes) {
            const Rc known = hasDigest ? proof_.add(bytes) : rc::success;
            return known.ok() ? writer.append(bytes) : known;
        });
        to = writer.end();
        return rc.ok() && hasDigest ? proof_.end() : rc;
    }

    // What the container has told of others goes on being told, as it is now.
    Rc retell(const ContainerStore::Container& container) {
        Retelling retelling(container.id);
        DescriptionWalk walk(container.file, container.mark, container.kept);
        while (walk.next()) {
            if (threadStopRequested()) return rc::abortedByUser;
            if (const Rc rc = retelling.add(walk.facts()); rc.failed()) return rc;
            if (retelling.size() < stepFacts) continue;
            if (const Rc rc = tell(retelling); rc.failed()) return rc;
        }
        if (walk.result().failed()) return walk.result();
        return tell(retelling, container.id);
    }

    Rc tell(Retelling& retelling, std::uint32_t gone = 0) {
        ContainerStore::Writer writer;
        if (const Rc rc = store_.containers.borrow(catalogue_, writer); rc.failed()) return rc;
        return changeObjects(catalogue_, policy_, &writer, [&](ObjectChanges& changes) {
            const Rc rc = retelling.tell(catalogue_, changes);
            if (rc.failed() || gone == 0) return rc;
            changes.description.rows(Told::containers, gone);
            return catalogue_.sql().run("DELETE FROM containers WHERE id = ?", gone);
        });
    }

    ObjectStore& store_;
    ObjectCatalogue& catalogue_;
    const PolicySet& policy_;
    ContainerStore::Reader reader_;
    ChunkProof proof_;
    std::vector<std::uint8_t> room_;
};

// --- Which one ---

struct Worst {
    std::uint32_t container = 0;
    std::uint64_t size = 0;
    std::uint64_t needs = 0;  // room, to move
    bool empty = false;
};

// The container with the largest share of dead bytes; none when there is little to win. Of those that
// were freed in their place only one that fits into the room: half moved it would take room, and give none.
Rc findWorst(ObjectCatalogue& catalogue, const std::set<std::uint32_t>& passed,
             const std::set<std::uint32_t>& freed, std::uint64_t room, Worst& worst) {
    worst = {};
    std::uint64_t all = 0, dead = 0;
    double worstShare = 0;
    SqlRows rows = catalogue.sql().query(
        "SELECT id, size, live, freed, told, toldOf, versions FROM containers WHERE size > 0");
    while (rows.next()) {
        const auto size = rows.number<std::uint64_t>(1), toldOf = rows.number<std::uint64_t>(5),
                   versions = rows.number<std::uint64_t>(6);
        const double told =
            rows.number<double>(4) *
            (versions >= toldOf ? 1.0 : static_cast<double>(versions) / static_cast<double>(toldOf));
        const std::uint64_t counts = rows.number<std::uint64_t>(2) + static_cast<std::uint64_t>(told);
        const std::uint64_t its = size - std::min(size, counts + rows.number<std::uint64_t>(3));
        all += size - std::min(size, rows.number<std::uint64_t>(3));
        dead += its;
        const double share = static_cast<double>(its) / static_cast<double>(size);
        const auto id = rows.number<std::uint32_t>(0);
        if (share <= worstShare || its < worthFreeing || passed.contains(id)) continue;
        const std::uint64_t needs = counts + counts / 8 + forCatalogue;
        if (freed.contains(id) && needs > room) continue;
        worstShare = share;
        worst = {id, size, needs, versions == 0};
    }
    if (dead * 20 <= all) worst = {};
    return rows.result();
}

Rc giveRoomBack(ObjectStore& store, ObjectCatalogue& catalogue, const PolicySet& policy) {
    Mover mover(store, catalogue, policy);
    std::set<std::uint32_t> freed, passed;  // passed: in use, or damaged
    while (!threadStopRequested()) {
        if (catalogue.sql().isGone()) return rc::dbCannotOpen;
        Worst worst;
        const std::uint64_t room = store.containers.room().left;
        std::uint64_t copy = 0;
        (void)psFileGetFileSize(store.path(u"catalogue.copy"), copy);
        Rc rc = findWorst(catalogue, passed, freed, room + copy, worst);
        if (rc.failed() || worst.container == 0) return rc;
        const bool inPlace = !worst.empty && freed.insert(worst.container).second;
        if (!inPlace && worst.needs > room) (void)store.giveUpCatalogueCopy();
        rc = inPlace ? freeGaps(store, catalogue, worst.container, worst.size) : mover.empty(worst.container);
        // What is damaged has stayed, and the rest has left room around it.
        if (rc == rc::crcMismatch) {
            passed.insert(worst.container);
            rc = freeGaps(store, catalogue, worst.container, worst.size);
        }
        if (rc == rc::diskFull || rc == rc::abortedByUser) return rc;
        if (rc.failed() && !inPlace) passed.insert(worst.container);
    }
    return rc::abortedByUser;
}

}  // namespace

Rc reclaimSpace(ObjectStore& store, const PolicySet& policy) {
    CataloguePool::Lease catalogue;
    if (const Rc rc = store.catalogues.borrow(catalogue); rc.failed()) return rc;
    bool isUnread = false;
    if (const Rc rc = hasUnread(catalogue->sql(), isUnread); rc.failed() || isUnread) return rc;
    const Rc rc = giveRoomBack(store, *catalogue, policy);
    return rc.ok() ? overwriteDeleted(store, *catalogue) : rc;
}

}  // namespace zar
