// The tables of the catalogue, as a ladder. Each subject that keeps something of its own in
// the catalogue adds a step to it; a step that was once in use never changes.
//
// Steps add tables, and columns with defaults. None rewrites the rows of versions: there may
// be millions, and clients wait.
#pragma once

#include <cstdint>
#include <iterator>

#include "base/rc.h"
#include "reduction/digest.h"

namespace zar {

class SqlDatabase;

namespace schema {

constexpr std::int64_t applicationId = 0x5A415243;  // "ZARC"

inline constexpr const char* ladder[] = {
    // 1. Ids of versions are given out once: clients keep them between a query and a restore.
    // Directories have rows of their own because most objects share theirs.
    R"(
CREATE TABLE facts(name TEXT PRIMARY KEY, value INTEGER NOT NULL) WITHOUT ROWID;
INSERT INTO facts VALUES('nextVersion', 1);

CREATE TABLE nodes(
    id INTEGER PRIMARY KEY, name TEXT NOT NULL UNIQUE, keys BLOB NOT NULL, contact TEXT NOT NULL,
    platform TEXT NOT NULL, registered INTEGER NOT NULL, lastAccess INTEGER NOT NULL, keysSet INTEGER NOT NULL);

-- Those without a node are deleted; the clean-up removes what they hold.
CREATE TABLE fileSpaces(
    id INTEGER PRIMARY KEY AUTOINCREMENT, node INTEGER, name BLOB NOT NULL, type BLOB NOT NULL,
    info BLOB NOT NULL, delimiter INTEGER NOT NULL, codePage INTEGER NOT NULL, occupancy INTEGER NOT NULL,
    capacity INTEGER NOT NULL, backStart INTEGER NOT NULL, backComplete INTEGER NOT NULL,
    imageDate INTEGER NOT NULL, deletion INTEGER NOT NULL, lastBackup INTEGER NOT NULL,
    lastArchive INTEGER NOT NULL, lastMigration INTEGER NOT NULL, maxPathLength INTEGER NOT NULL,
    objectCount INTEGER NOT NULL, entityName BLOB NOT NULL, entityType BLOB NOT NULL,
    parentName BLOB NOT NULL, macAddress BLOB NOT NULL, entityInfo INTEGER NOT NULL,
    protectSize INTEGER NOT NULL, UNIQUE(node, name));

CREATE TABLE directories(
    id INTEGER PRIMARY KEY, fileSpace INTEGER NOT NULL, path BLOB NOT NULL, UNIQUE(fileSpace, path));

CREATE TABLE versions(
    id INTEGER PRIMARY KEY, directory INTEGER NOT NULL, name BLOB NOT NULL, type INTEGER NOT NULL,
    mgmtClass INTEGER NOT NULL, copyGroup INTEGER NOT NULL, inserted INTEGER NOT NULL, ended INTEGER,
    container INTEGER, start INTEGER NOT NULL, length INTEGER NOT NULL, crc INTEGER NOT NULL,
    flags INTEGER NOT NULL, owner BLOB NOT NULL, info BLOB NOT NULL);
CREATE INDEX versionsByName ON versions(directory, name);
CREATE INDEX versionsEnded ON versions(ended) WHERE ended IS NOT NULL;
CREATE INDEX versionsInContainer ON versions(container, start) WHERE container IS NOT NULL;

CREATE TABLE extras(
    version INTEGER PRIMARY KEY, token BLOB NOT NULL, header BLOB NOT NULL, encryptionKey BLOB NOT NULL);
CREATE TABLE members(
    leader INTEGER NOT NULL, member INTEGER NOT NULL, type INTEGER NOT NULL, PRIMARY KEY(leader, member))
    WITHOUT ROWID;
CREATE INDEX membersByMember ON members(member);

-- Ids are never used again: a reader may still look for the container that had one.
CREATE TABLE containers(
    id INTEGER PRIMARY KEY AUTOINCREMENT, size INTEGER NOT NULL, live INTEGER NOT NULL);

CREATE VIEW objects AS
    SELECT v.id AS id, d.fileSpace AS fileSpace, v.type AS type, d.path AS path, v.name AS name,
        v.mgmtClass AS mgmtClass, v.copyGroup AS copyGroup, v.owner AS owner, v.info AS info,
        v.inserted AS inserted, v.ended AS ended, v.container AS container, v.start AS start,
        v.length AS length, v.crc AS crc, v.flags AS flags, v.directory AS directory
    FROM versions v CROSS JOIN directories d ON d.id = v.directory;
)",

    // 2. Management classes: versions know theirs by number, and settings name them.
    "CREATE TABLE classes(number INTEGER PRIMARY KEY, name TEXT NOT NULL UNIQUE);",

    // 3. Archives lie in directories of their own, where nothing replaces or thins them: 11 is the
    // number of the repository of backups. An archive may go after its last day, none is for ever,
    // unless it is held or waits for an event first.
    R"(
DROP VIEW objects;
CREATE TABLE placed(
    id INTEGER PRIMARY KEY, fileSpace INTEGER NOT NULL, path BLOB NOT NULL,
    repository INTEGER NOT NULL DEFAULT 11, UNIQUE(fileSpace, repository, path));
INSERT INTO placed SELECT id, fileSpace, path, 11 FROM directories;
DROP TABLE directories;
ALTER TABLE placed RENAME TO directories;
CREATE VIEW objects AS
    SELECT v.id AS id, d.fileSpace AS fileSpace, v.type AS type, d.path AS path, v.name AS name,
        v.mgmtClass AS mgmtClass, v.copyGroup AS copyGroup, v.owner AS owner, v.info AS info,
        v.inserted AS inserted, v.ended AS ended, v.container AS container, v.start AS start,
        v.length AS length, v.crc AS crc, v.flags AS flags, d.repository AS repository,
        v.directory AS directory
    FROM versions v CROSS JOIN directories d ON d.id = v.directory;

CREATE TABLE archives(
    version INTEGER PRIMARY KEY, description BLOB NOT NULL, lastDay INTEGER, daysAfterEvent INTEGER,
    held INTEGER NOT NULL DEFAULT 0);
CREATE INDEX archivesByDescription ON archives(description);
CREATE INDEX archivesByDay ON archives(lastDay) WHERE lastDay IS NOT NULL;

-- What other nodes may read. File space 0: in all of them.
CREATE TABLE accessRules(
    number INTEGER PRIMARY KEY AUTOINCREMENT, node INTEGER NOT NULL, repository INTEGER NOT NULL,
    reader BLOB NOT NULL, owner BLOB NOT NULL, fileSpace INTEGER NOT NULL, path BLOB NOT NULL,
    name BLOB NOT NULL, codePage INTEGER NOT NULL);
CREATE INDEX accessRulesOfNode ON accessRules(node);
)",

    // 4. Containers tell what is in them: `told` bytes about `toldOf` versions, of which
    // `versions` are still there. A version without data lies where it is told. `freed` bytes
    // were given back to the disk.
    R"(
ALTER TABLE containers ADD COLUMN versions INTEGER NOT NULL DEFAULT 0;
ALTER TABLE containers ADD COLUMN told INTEGER NOT NULL DEFAULT 0;
ALTER TABLE containers ADD COLUMN toldOf INTEGER NOT NULL DEFAULT 0;
ALTER TABLE containers ADD COLUMN freed INTEGER NOT NULL DEFAULT 0;
UPDATE containers SET versions = (SELECT count(*) FROM versions WHERE container = containers.id);
CREATE INDEX versionsNowhere ON versions(id) WHERE container IS NULL;
)",

    // 5. What each session has committed last. With its sign-off the client has heard of it; when
    // none comes, it may send the same again.
    R"(
CREATE TABLE lastCommits(
    session INTEGER PRIMARY KEY, node INTEGER NOT NULL, mark BLOB NOT NULL, leader INTEGER NOT NULL,
    time INTEGER NOT NULL);
)",

    // 6. The same is meant only as long as nothing has followed: the versions of a commit, from
    // `first` to before `number`, are all still the active ones.
    R"(
DELETE FROM lastCommits;
ALTER TABLE lastCommits ADD COLUMN first INTEGER NOT NULL DEFAULT 0;
ALTER TABLE lastCommits ADD COLUMN number INTEGER NOT NULL DEFAULT 0;
ALTER TABLE lastCommits ADD COLUMN objects INTEGER NOT NULL DEFAULT 0;
)",

    // 7. What the server's owner decides about a node. The number of one that was removed is not
    // given to another: the fact "lastNode".
    R"(
ALTER TABLE nodes ADD COLUMN locked INTEGER NOT NULL DEFAULT 0;
ALTER TABLE nodes ADD COLUMN administrator INTEGER NOT NULL DEFAULT 0;
)",

    // 8. When files had versions that the rules have removed since (thinned_versions.h).
    R"(
CREATE TABLE thinned(
    directory INTEGER NOT NULL, name BLOB NOT NULL, inserted INTEGER NOT NULL, ended INTEGER NOT NULL,
    PRIMARY KEY(directory, name, inserted)) WITHOUT ROWID;
)",

    // 9. Restores that the server works through by itself, with what is still to be sent.
    R"(
CREATE TABLE restores(
    node INTEGER NOT NULL, started INTEGER NOT NULL, touched INTEGER NOT NULL, request BLOB NOT NULL,
    parts BLOB NOT NULL, PRIMARY KEY(node, started)) WITHOUT ROWID;
)",

    // 10. Data that versions of a node share: see pieces.h. Ids are those of versions, given out once.
    R"(
CREATE TABLE pieces(
    id INTEGER PRIMARY KEY, node INTEGER NOT NULL, digest BLOB NOT NULL, size INTEGER NOT NULL,
    compressed INTEGER NOT NULL, container INTEGER NOT NULL, start INTEGER NOT NULL, length INTEGER NOT NULL,
    crc INTEGER NOT NULL, uses INTEGER NOT NULL, damaged INTEGER NOT NULL DEFAULT 0);
CREATE INDEX piecesByDigest ON pieces(digest);
CREATE INDEX piecesInContainer ON pieces(container, start);
CREATE TABLE streams(version INTEGER PRIMARY KEY, pieces BLOB NOT NULL);
)",

    // 11. Attributes take fewer bytes: see packed_bytes.h.
    R"(
DROP VIEW objects;
CREATE VIEW objects AS
    SELECT v.id AS id, d.fileSpace AS fileSpace, v.type AS type, d.path AS path, v.name AS name,
        v.mgmtClass AS mgmtClass, v.copyGroup AS copyGroup, v.owner AS owner, unpacked(v.info) AS info,
        v.inserted AS inserted, v.ended AS ended, v.container AS container, v.start AS start,
        v.length AS length, v.crc AS crc, v.flags AS flags, d.repository AS repository,
        v.directory AS directory
    FROM versions v CROSS JOIN directories d ON d.id = v.directory;
)",

    // 12. Most files are a single piece of their own: their flag 512 says so, and they have no row in
    // `streams`. A few bytes of a digest find its piece.
    R"(
CREATE VIEW usedPieces AS
    SELECT version, pieces FROM streams UNION ALL
    SELECT id, x'00' FROM versions WHERE flags & 512;
DROP INDEX piecesByDigest;
CREATE INDEX piecesByDigest ON pieces(substr(digest, 1, 5));
)",

    // 13. Only the clean-up asks what lies in a container: the numbers of its versions and pieces lead
    // there, and take less room than an index. What containers tell is packed (facts.h).
    R"(
ALTER TABLE containers ADD COLUMN firstId INTEGER NOT NULL DEFAULT 0;
ALTER TABLE containers ADD COLUMN lastId INTEGER NOT NULL DEFAULT 9223372036854775807;
DROP INDEX versionsInContainer;
DROP INDEX piecesInContainer;
)",

    // 14. Nearly all names end in the marker of Unicode, and stand as texts without it. Older rows have
    // it still; the index has none.
    R"(
ALTER TABLE versions ADD COLUMN shortName AS (
    CASE WHEN typeof(name) = 'text' THEN CAST(name AS BLOB)
         WHEN substr(name, -8) = x'01FFFE11FFFFFFFE' THEN substr(name, 1, length(name) - 8)
         ELSE name END);
ALTER TABLE versions ADD COLUMN wholeName AS (
    CASE WHEN typeof(name) = 'text' THEN CAST(CAST(name AS BLOB) || x'01FFFE11FFFFFFFE' AS BLOB)
         ELSE name END);
DROP INDEX versionsByName;
CREATE INDEX versionsByName ON versions(directory, shortName);
DROP VIEW objects;
CREATE VIEW objects AS
    SELECT v.id AS id, d.fileSpace AS fileSpace, v.type AS type, d.path AS path, v.wholeName AS name,
        v.mgmtClass AS mgmtClass, v.copyGroup AS copyGroup, v.owner AS owner, unpacked(v.info) AS info,
        v.inserted AS inserted, v.ended AS ended, v.container AS container, v.start AS start,
        v.length AS length, v.crc AS crc, v.flags AS flags, d.repository AS repository,
        v.directory AS directory, v.shortName AS shortName
    FROM versions v CROSS JOIN directories d ON d.id = v.directory;
)",

    // 15. A piece that is not compressed takes as many bytes as it has, and its digest is its checksum.
    "ALTER TABLE pieces ADD COLUMN taken AS (CASE length WHEN 0 THEN size ELSE length END)",

    // 16. More streams are packed, and attributes in fewer bytes, which older programs can't read.
    "",

    // 17. What it takes to read parts of large objects: see part_sums.h.
    "CREATE TABLE checks(version INTEGER PRIMARY KEY, sums BLOB NOT NULL);",

    // 18. A restore brings what was there when it began: versions below that number, in its file space.
    R"(
ALTER TABLE restores ADD COLUMN fileSpace INTEGER NOT NULL DEFAULT 0;
ALTER TABLE restores ADD COLUMN firstLater INTEGER NOT NULL DEFAULT 0;
CREATE TABLE formerAttributes(
    version INTEGER NOT NULL, until INTEGER NOT NULL, owner BLOB NOT NULL, info BLOB NOT NULL,
    PRIMARY KEY(version, until)) WITHOUT ROWID;
)",

    // 19. Groups that somebody reads from: see groups_in_use.h.
    R"(
CREATE TABLE groupsInUse(
    leader INTEGER NOT NULL, reader INTEGER NOT NULL, until INTEGER NOT NULL,
    PRIMARY KEY(leader, reader)) WITHOUT ROWID;
)",

    // 20. What scans have found in virtual machines: the last one of each, by the node that told it.
    R"(
CREATE TABLE platforms(
    node INTEGER NOT NULL, relatedNode BLOB NOT NULL, center BLOB NOT NULL, datacenter BLOB NOT NULL,
    name BLOB NOT NULL, details BLOB NOT NULL, groupType INTEGER NOT NULL, machineGuid BLOB NOT NULL,
    applications BLOB NOT NULL, result INTEGER NOT NULL, message BLOB NOT NULL, scanned BLOB NOT NULL,
    PRIMARY KEY(node, center, datacenter, name)) WITHOUT ROWID;
)",

    // 21. What ended while restores went on, with the number that came next, and the names of what was
    // deleted meanwhile: see restore_moments.h. Until now only dates said so, which later ones had been
    // pushed behind.
    R"(
CREATE TABLE endedLater(version INTEGER PRIMARY KEY, number INTEGER NOT NULL);
INSERT INTO endedLater
    SELECT id, (SELECT max(firstLater) FROM restores WHERE started < versions.ended) FROM versions
    WHERE ended > (SELECT min(started) FROM restores WHERE firstLater <> 0);
CREATE TABLE removedLater(
    id INTEGER PRIMARY KEY, directory INTEGER NOT NULL, shortName BLOB NOT NULL, wholeName BLOB NOT NULL,
    type INTEGER NOT NULL, mgmtClass INTEGER NOT NULL, owner BLOB NOT NULL, info BLOB NOT NULL,
    inserted INTEGER NOT NULL);
CREATE INDEX removedLaterByName ON removedLater(directory, shortName);
CREATE VIEW objectsAndRemoved AS
    SELECT * FROM objects UNION ALL
    SELECT r.id, d.fileSpace, r.type, d.path, r.wholeName, r.mgmtClass, 0, r.owner, unpacked(r.info),
        r.inserted, r.inserted + 1, NULL, 0, 0, 0, 0, d.repository, r.directory, r.shortName
    FROM removedLater r CROSS JOIN directories d ON d.id = r.directory;
)",

    // 22. Objects with many versions whose newest one has got another class: the others follow, some at a
    // time.
    R"(
CREATE TABLE unsettled(
    directory INTEGER NOT NULL, name BLOB NOT NULL, type INTEGER NOT NULL, PRIMARY KEY(directory, name, type))
    WITHOUT ROWID;
)",

    // 23. By themselves, so that they can be merged with the others without sorting a whole directory.
    R"(
DROP VIEW objectsAndRemoved;
CREATE VIEW removedObjects AS
    SELECT r.id AS id, d.fileSpace AS fileSpace, r.type AS type, d.path AS path, r.wholeName AS name,
        r.mgmtClass AS mgmtClass, 0 AS copyGroup, r.owner AS owner, unpacked(r.info) AS info,
        r.inserted AS inserted, r.inserted + 1 AS ended, NULL AS container, 0 AS start, 0 AS length, 0 AS crc,
        0 AS flags, d.repository AS repository, r.directory AS directory, r.shortName AS shortName
    FROM removedLater r CROSS JOIN directories d ON d.id = r.directory;
)",

    // 24. What the server has packed: how many bytes it has expanded (StoredStream::plain). Pieces have their
    // size; of those `compressed` is 2.
    R"(
ALTER TABLE versions ADD COLUMN plain INTEGER NOT NULL DEFAULT 0;
DROP VIEW objects;
DROP VIEW removedObjects;
CREATE VIEW objects AS
    SELECT v.id AS id, d.fileSpace AS fileSpace, v.type AS type, d.path AS path, v.wholeName AS name,
        v.mgmtClass AS mgmtClass, v.copyGroup AS copyGroup, v.owner AS owner, unpacked(v.info) AS info,
        v.inserted AS inserted, v.ended AS ended, v.container AS container, v.start AS start,
        v.length AS length, v.crc AS crc, v.flags AS flags, d.repository AS repository,
        v.directory AS directory, v.shortName AS shortName, v.plain AS plain
    FROM versions v CROSS JOIN directories d ON d.id = v.directory;
CREATE VIEW removedObjects AS
    SELECT r.id AS id, d.fileSpace AS fileSpace, r.type AS type, d.path AS path, r.wholeName AS name,
        r.mgmtClass AS mgmtClass, 0 AS copyGroup, r.owner AS owner, unpacked(r.info) AS info,
        r.inserted AS inserted, r.inserted + 1 AS ended, NULL AS container, 0 AS start, 0 AS length, 0 AS crc,
        0 AS flags, d.repository AS repository, r.directory AS directory, r.shortName AS shortName,
        0 AS plain
    FROM removedLater r CROSS JOIN directories d ON d.id = r.directory;
)",

    // 25. When something happened is told by the number that the next version got, for dates may be wrong:
    // when a version ended (0 where only a date says it), when a backup found that it is still what is there,
    // and when an archive got its last day, if that was after it came. So is how the clock went: see
    // sound_time.h.
    R"(
ALTER TABLE versions ADD COLUMN endNumber INTEGER NOT NULL DEFAULT 0;
ALTER TABLE removedLater ADD COLUMN endNumber INTEGER NOT NULL DEFAULT 0;
UPDATE versions SET endNumber = (SELECT number FROM endedLater WHERE version = id)
    WHERE id IN (SELECT version FROM endedLater);
UPDATE removedLater SET endNumber = (SELECT number FROM endedLater WHERE version = id)
    WHERE id IN (SELECT version FROM endedLater);
CREATE TABLE emptiedLater(fileSpace INTEGER PRIMARY KEY, number INTEGER NOT NULL);
INSERT INTO emptiedLater SELECT -version, number FROM endedLater WHERE version < 0;
DROP TABLE endedLater;
CREATE TABLE clocks(
    number INTEGER PRIMARY KEY, before INTEGER NOT NULL, since INTEGER NOT NULL, ahead INTEGER NOT NULL);
ALTER TABLE archives ADD COLUMN dated INTEGER NOT NULL DEFAULT 0;
CREATE TABLE confirmed(
    version INTEGER NOT NULL, number INTEGER NOT NULL, time INTEGER NOT NULL, PRIMARY KEY(version, number))
    WITHOUT ROWID;
DROP VIEW objects;
DROP VIEW removedObjects;
CREATE VIEW objects AS
    SELECT v.id AS id, d.fileSpace AS fileSpace, v.type AS type, d.path AS path, v.wholeName AS name,
        v.mgmtClass AS mgmtClass, v.copyGroup AS copyGroup, v.owner AS owner, unpacked(v.info) AS info,
        v.inserted AS inserted, v.ended AS ended, v.container AS container, v.start AS start,
        v.length AS length, v.crc AS crc, v.flags AS flags, d.repository AS repository,
        v.directory AS directory, v.shortName AS shortName, v.plain AS plain, v.endNumber AS endNumber
    FROM versions v CROSS JOIN directories d ON d.id = v.directory;
CREATE VIEW removedObjects AS
    SELECT r.id AS id, d.fileSpace AS fileSpace, r.type AS type, d.path AS path, r.wholeName AS name,
        r.mgmtClass AS mgmtClass, 0 AS copyGroup, r.owner AS owner, unpacked(r.info) AS info,
        r.inserted AS inserted, r.inserted + 1 AS ended, NULL AS container, 0 AS start, 0 AS length, 0 AS crc,
        0 AS flags, d.repository AS repository, r.directory AS directory, r.shortName AS shortName,
        0 AS plain, r.endNumber AS endNumber
    FROM removedLater r CROSS JOIN directories d ON d.id = r.directory;
)",

    // 26. How the digests of pieces were made: a DigestType. Large ones with SHA-1 are found by their
    // size, too.
    R"(
ALTER TABLE pieces ADD COLUMN digestType INTEGER NOT NULL DEFAULT 2;
CREATE INDEX olderPieces ON pieces(size) WHERE digestType = 2 AND size >= 65536;
)",

    // 27. What it takes to read data that the server has packed; containers tell it as well, so that programs
    // without this table refuse them. 1: the common words (common_words.h).
    R"(
CREATE TABLE forms(number INTEGER PRIMARY KEY);
INSERT INTO forms VALUES(1);
)",

    // 28. Objects with a new class wait before it counts for their older versions: until `due`. When backups
    // of
    // a user began to change a file space, and when they had ended: see stored_runs.h.
    R"(
ALTER TABLE unsettled ADD COLUMN due INTEGER NOT NULL DEFAULT 0;
CREATE INDEX unsettledByDue ON unsettled(due);
CREATE TABLE runs(
    fileSpace INTEGER NOT NULL, user TEXT NOT NULL, began INTEGER NOT NULL, ended INTEGER,
    PRIMARY KEY(fileSpace, user, began)) WITHOUT ROWID;
)",

    // 29. The sum of what exists in file spaces with a sealed note. Each change carries it on, so that nobody
    // has to read all of it: see sealed_states.h.
    R"(
CREATE TABLE sums(fileSpace INTEGER PRIMARY KEY, sum BLOB NOT NULL);
CREATE TRIGGER versionCame AFTER INSERT ON versions WHEN NEW.ended IS NULL AND NEW.flags & 3 = 0 BEGIN
    UPDATE sums SET sum = summed(sum, 1, NEW.id, NEW.type, NEW.name, NEW.owner, NEW.info,
        (SELECT path FROM directories WHERE id = NEW.directory))
    WHERE fileSpace = (SELECT fileSpace FROM directories WHERE id = NEW.directory AND repository = 11);
END;
CREATE TRIGGER versionWent AFTER DELETE ON versions WHEN OLD.ended IS NULL AND OLD.flags & 3 = 0 BEGIN
    UPDATE sums SET sum = summed(sum, -1, OLD.id, OLD.type, OLD.name, OLD.owner, OLD.info,
        (SELECT path FROM directories WHERE id = OLD.directory))
    WHERE fileSpace = (SELECT fileSpace FROM directories WHERE id = OLD.directory AND repository = 11);
END;
CREATE TRIGGER versionWas AFTER UPDATE OF directory, name, type, ended, flags, owner, info ON versions WHEN OLD.ended IS NULL AND OLD.flags & 3 = 0 BEGIN
    UPDATE sums SET sum = summed(sum, -1, OLD.id, OLD.type, OLD.name, OLD.owner, OLD.info,
        (SELECT path FROM directories WHERE id = OLD.directory))
    WHERE fileSpace = (SELECT fileSpace FROM directories WHERE id = OLD.directory AND repository = 11);
END;
CREATE TRIGGER versionIs AFTER UPDATE OF directory, name, type, ended, flags, owner, info ON versions WHEN NEW.ended IS NULL AND NEW.flags & 3 = 0 BEGIN
    UPDATE sums SET sum = summed(sum, 1, NEW.id, NEW.type, NEW.name, NEW.owner, NEW.info,
        (SELECT path FROM directories WHERE id = NEW.directory))
    WHERE fileSpace = (SELECT fileSpace FROM directories WHERE id = NEW.directory AND repository = 11);
END;
CREATE TRIGGER fileSpaceEmptied AFTER UPDATE OF fileSpace ON directories BEGIN
    DELETE FROM sums WHERE fileSpace = OLD.fileSpace;
END;
CREATE TRIGGER fileSpaceWent AFTER DELETE ON fileSpaces BEGIN DELETE FROM sums WHERE fileSpace = OLD.id; END;
)",

    // 30. What nodes tell of their machine's processors.
    R"(
ALTER TABLE nodes ADD COLUMN hardware TEXT NOT NULL DEFAULT '';
)",

    // 31. Runs have names (verbs/run_history.h): a folder's own count for it. Those of before have none, and
    // count
    // for all; so does what was backed up before there were any.
    R"(
CREATE TABLE namedRuns(
    fileSpace INTEGER NOT NULL, user TEXT NOT NULL, name BLOB NOT NULL, began INTEGER NOT NULL, ended INTEGER,
    PRIMARY KEY(fileSpace, user, name, began)) WITHOUT ROWID;
INSERT INTO namedRuns SELECT fileSpace, user, x'', began, ended FROM runs;
INSERT INTO namedRuns SELECT id, '*', x'', 0, 1 FROM fileSpaces WHERE id NOT IN (SELECT fileSpace FROM runs);
DROP TABLE runs;
ALTER TABLE namedRuns RENAME TO runs;
)",
};
constexpr std::int64_t top = std::size(ladder);

// Runs the steps above the one that the catalogue stands on, up to `until`. The caller's
// transaction makes them one.
Rc climb(SqlDatabase& sql, std::int64_t from, std::int64_t until = top);

// rc::dbCorrupt unless its tables, indexes and views are those that the steps up to `version` make, and there
// is nothing else.
Rc check(SqlDatabase& sql, std::int64_t version);

// Stands for all of them, as SQLite keeps them.
Rc digestOfParts(SqlDatabase& sql, Sha256Value& digest);

// What that gives on the top step. Without it each command would run the ladder to compare: some 10 ms.
constexpr Sha256Value partsOnTop = {0x13, 0x0C, 0x80, 0xE5, 0x01, 0x5C, 0x2D, 0xE9, 0x65, 0xDA, 0xFB,
                                    0x51, 0x66, 0x73, 0x57, 0x3A, 0xB9, 0xD2, 0x11, 0xF5, 0x3C, 0x56,
                                    0xC1, 0x27, 0x91, 0x9A, 0x13, 0x19, 0x81, 0xF6, 0x98, 0x7D};

}  // namespace schema
}  // namespace zar
