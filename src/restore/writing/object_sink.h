// One object on its way from the server to its place, whatever verbs bring it.
//
//     ObjectSink sink(restObj);
//     sink.begin(entry);
//     rc = sink.data(bytes);          in pieces of any size
//     rc = sink.partBegins();         where the sender has put a marker
//     rc = sink.complete();           all of it has come and is what was sent
//     rc = sink.put(stands);          it is at its place
//
// It is opened with its first bytes, or a small file when it is complete. The user is asked about
// who is in the way, and about a full disk; other failures are for whoever asked for the object. Every
// failure ends the object: abandon() it, and nothing of it remains. See object_place.h for what takes the
// bytes.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>

#include "base/rc.h"
#include "base/secret.h"
#include "base/text/bytes.h"
#include "reduction/dedup/chunking.h"
#include "reduction/digest.h"
#include "restore/receiving/data_transformer.h"
#include "restore/receiving/digest_behind.h"
#include "restore/restore_object.h"
#include "restore/writing/object_place.h"
#include "restore/writing/write_behind.h"
#include "wire/dedup_verbs.h"

namespace zar {

class ObjectSink {
public:
    explicit ObjectSink(restoreObj& restObj);

    // With Keep::inMemory, for one of several, the object is not opened before it is complete. One that is
    // too large for that comes again by itself, unless it comes only once.
    enum class Keep : bool { no, inMemory };
    enum class Comes : bool { again, once };
    void begin(const restListEntry& entry, Secret ownKey = {}, Keep keep = Keep::no,
               Comes comes = Comes::again);

    Rc data(ByteView bytes) { return transformer_.put(bytes); }
    Rc fileData(ByteView bytes);  // a piece of the file without anything in front
    Rc partBegins();

    // From the first chunk on the data has a digest, which the server sends at its end.
    Rc chunkBegins(const verb::DistDedupChunk& chunk);
    Rc setServerDigest(ByteView md5);

    Rc complete();
    // The server has no data for it: right for an empty file or a plain directory.
    Rc completeWithoutData();
    Rc put(bool& stands);  // `stands` as from ObjectPlace::close
    void abandon();

    // --- After a failure, until it is abandoned ---
    bool failedAtPlace() const { return failedAtPlace_; }
    bool userDecided() const { return userDecided_; }

    // A complete object that was not opened may be written by somebody else. One that could not
    // be written there comes back, and is put here.
    bool isInMemory() const { return keeps_; }
    KeptStream release();
    void resume(const restListEntry& entry, KeptStream stream);

    // The object at hand goes to a place like any other file.
    bool isFile() const { return !place_; }
    bool isCompressed() const { return transformer_.isCompressed(); }

private:
    Rc write(ByteView bytes);
    Rc keep(ByteView bytes);
    Rc open();
    Rc atPlace(Rc rc);
    Rc checkDigest();
    void tellIfReadable();
    Rc endChunk();

    restoreObj& restObj_;
    DataTransformer transformer_;
    const restListEntry* entry_ = nullptr;
    std::unique_ptr<ObjectPlace> place_;  // null: a file, which is not opened yet
    bool open_ = false;
    bool keeps_ = false, comesOnce_ = false;
    KeptStream stream_;  // what came before it was opened
    bool failedAtPlace_ = false, userDecided_ = false;

    bool inChunk_ = false;
    bool hasDigest_ = false;
    DigestBehind md5_;                     // of all chunks
    std::optional<ChunkDigest> expected_;  // for the trace: of the chunk at hand
    ChunkHash hash_;
    Md5Value serverMd5_{};
};

}  // namespace zar
