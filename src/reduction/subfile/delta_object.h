// Subfile backup: of a file that the server has in an earlier version only the changes travel.
// The cache keeps what is needed to find them (client_cache.h, base_content.h).
//
//     std::shared_ptr<dcObj> deltas;
//     rc = anchor.dc_NewDcObj(settings, deltas);           all consumers of a process share one
//
//     SentSubfilePtr sent = prepareSubfile(deltas, file, why);  null: the file goes whole
//     if (sent->isDelta()) …                             send sent->deltaFile() in its place
//     else sent->dataSent(bytes);                        it goes whole, and is a base from then on
//     sent->committed();                                 without this it never was
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string>

#include "base/rc.h"
#include "base/text/bytes.h"
#include "reduction/subfile/base_content.h"
#include "reduction/subfile/client_cache.h"

namespace zar {

class dcObj;

struct SubfileCandidate {
    std::u16string name;  // by which the cache knows the file
    std::u16string path;  // where it is read: maybe in a snapshot
    std::uint64_t size = 0;
    std::uint32_t fsID = 0;
};

// A file on its way to the server, from the decision to the server's vote.
class SentSubfile {
public:
    ~SentSubfile();
    SentSubfile(const SentSubfile&) = delete;
    SentSubfile& operator=(const SentSubfile&) = delete;

    bool isDelta() const { return isDelta_; }
    const std::u16string& deltaFile() const { return deltaFile_; }
    std::uint64_t deltaSize() const { return deltaSize_; }
    // By this the server knows the base again.
    const HashValue& token() const { return token_; }

    // The file may have changed since the base was made of it. What the server got decides.
    void dataSent(ByteView bytes);

    void committed();
    // The server does not know the base: it goes.
    void refused() { baseGoes_ = true; }

private:
    friend std::shared_ptr<SentSubfile> prepareSubfile(const std::shared_ptr<dcObj>&, const SubfileCandidate&,
                                                       Rc&);
    friend class dcObj;
    SentSubfile(std::shared_ptr<dcObj> owner, std::uint32_t key, bool isDelta)
        : owner_(std::move(owner)), key_(key), isDelta_(isDelta), baseGoes_(!isDelta) {}

    const std::shared_ptr<dcObj> owner_;
    const std::uint32_t key_;
    const bool isDelta_;
    bool baseGoes_;
    HashValue token_{};
    std::u16string deltaFile_;
    std::uint64_t deltaSize_ = 0, fileSize_ = 0;
    std::optional<BaseContent> sentContent_;
};
using SentSubfilePtr = std::shared_ptr<SentSubfile>;

// Null, with the reason, for a file that goes whole and is no base afterwards.
SentSubfilePtr prepareSubfile(const std::shared_ptr<dcObj>& deltas, const SubfileCandidate& file, Rc& why);

// Any thread may use it.
class dcObj {
public:
    ~dcObj();  // the cache's list is written

private:
    friend SentSubfilePtr prepareSubfile(const std::shared_ptr<dcObj>&, const SubfileCandidate&, Rc&);
    friend class SentSubfile;
    friend class DeltaAnchor;

    enum class Way : std::uint8_t { whole = 0, delta = 1, newBase = 2 };
    Way ccShouldDeltaEncode(const SubfileCandidate& file, std::uint32_t& key, HashValue& token, Rc& why);
    Rc judge(const SubfileCandidate& file, const CachedBase& base, HashValue& token) const;
    Rc ccAddFile(const SubfileCandidate& file, SentSubfile& sent);
    Rc makeDelta(const SubfileCandidate& file, SentSubfile& sent);

    std::mutex mutex_;
    ClientCache cache_;
};

struct SubfileSettings {
    std::u16string directory;
    std::uint64_t size = 0;
    // Tells the file spaces that the server has. Bases of files in others are of no use.
    std::function<Rc(std::vector<std::uint32_t>& fsIDs)> askFileSpaces = {};
};

// The one object of the process, as long as somebody has it.
class DeltaAnchor {
public:
    Rc dc_NewDcObj(const SubfileSettings& settings, std::shared_ptr<dcObj>& object);

private:
    void dc_DeleteDcObj();

    std::mutex mutex_;
    std::unique_ptr<dcObj> object_;
    unsigned holders_ = 0;
};

// What the cache in a directory holds, as lines for people. rc::subfileCacheInUse while a backup uses it.
Rc dcQueryCache(const SubfileSettings& settings, const ClientCache::Print& print);

// SUBFILECACHEPATH, else "cache" where the client is installed or, without that, in the directory
// that holds its other caches.
std::u16string psGetDeltaCacheDir(std::u16string_view option, std::u16string_view otherCaches);

}  // namespace zar
