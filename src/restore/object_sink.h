// One object on its way from the server to its place, whatever verbs bring it.
//
//     ObjectSink sink(restObj);
//     sink.begin({getDestFileSpec(entry), entry.attrib, run});
//     rc = sink.data(bytes);          in pieces of any size
//     rc = sink.partBegins();         where the sender has put a marker
//     rc = sink.end();                it stands at its place, and the user knows
//
// It is opened with its first bytes; whoever is in the way is asked about then. Every failure
// ends the object: abandon() it, and nothing of it remains. See fio.h for what happens to the
// one that was there before.
#pragma once

#include <cstdint>
#include <optional>

#include "base/bytes.h"
#include "base/rc.h"
#include "base/secret.h"
#include "filedata/fio.h"
#include "object/attributes.h"
#include "object/file_spec.h"
#include "reduction/digest.h"
#include "restore/data_transformer.h"
#include "restore/restore_object.h"
#include "wire/dedup_verbs.h"

namespace zar {

class ObjectSink {
public:
    struct Target {
        fileSpec_t place;
        const attrib_t& attrib;  // lives as long as the object is under way
        RestoreRun* run = nullptr;
    };

    explicit ObjectSink(restoreObj& restObj);

    void begin(Target target, Secret ownKey = {});
    bool active() const { return target_.has_value(); }
    // After a failure: it was reported, or is what the user wants.
    bool told() const { return told_; }

    Rc data(ByteView bytes);
    Rc fileData(ByteView bytes);  // a piece of the file without anything in front
    Rc partBegins();

    // From the first chunk on the data has a digest, which the server sends at its end.
    Rc chunkBegins(const verb::DistDedupChunk& chunk);
    Rc setServerDigest(ByteView md5);

    Rc end();
    // The server has no data for it: right for an empty file or a plain directory.
    Rc endWithoutData();
    void abandon();

    bool isCompressed() const { return transformer_.isCompressed(); }

private:
    Rc write(ByteView bytes);
    Rc open();
    Rc settleOpening(Rc why);
    Rc settleWriting(Rc why);
    Rc reported(Rc why);
    Rc checkDigest();
    Rc endChunk();

    restoreObj& restObj_;
    DataTransformer transformer_;
    std::optional<Target> target_;
    fioHandlePtr file_;
    bool told_ = false;

    std::optional<Digest> md5_;              // of all bytes since the first chunk
    std::optional<Sha1Value> sha1Expected_;  // for the trace: of the chunk at hand
    std::optional<Digest> sha1_;
    Md5Value serverMd5_{};
};

}  // namespace zar
