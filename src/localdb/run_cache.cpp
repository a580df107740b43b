/*
 * Gives one run a database file of its own and takes it away again. begin() deletes left files
 * that nobody has in use, creates the directory and the file, and sets deleteOnClose_. From then
 * on end(), or else the destructor, closes the database and tries to remove the directory.
 */
#include "localdb/run_cache.h"

#include "base/files/private_files.h"
#include "base/text/format.h"
#include "base/threads/threads.h"
#include "base/trace/trace_diagnostics.h"
#include "platform/files/directory_reader.h"
#include "platform/files/files.h"
#include "platform/processes/process.h"

namespace zar {

using namespace std::chrono_literals;

namespace {
constexpr std::size_t usualKeyLength = 100;
}

RunCache::~RunCache() {
    if (deleteOnClose_) static_cast<void>(end(true).ok());
}

Rc RunCache::begin(std::u16string_view fsName, std::u16string_view cacheDirLoc) {
    if (fsName.empty() && cacheDirLoc.empty()) return rc::cacheFailed;
    directory_ = cacheDirLoc.empty() ? fsName : cacheDirLoc;
    if (directory_.back() != u'\\') directory_ += u'\\';
    directory_ += u".KrvCacheDir";
    removeAbandoned();

    const std::u16string file =
        formatText(u"%s\\%s__%04d%04d.krvDB", directory_, name_, GetCurrentProcessId(), psThreadSelf());
    Rc rc;
    // The caches name every object of a file space, also those in private directories.
    // Another run may take away the empty directory, or a file that nobody has locked yet.
    int triesLeft = 5000;
    // At most 5000 tries, 1 ms apart. The directory is made again on each of them, as the end() of
    // another run may have removed it; a full disk or a directory that can't be made ends the loop
    // at once.
    do {
        rc = psCreatePrivateDir(directory_);
        if (rc.failed()) break;
        rc = dbOpen(file, {.createNew = true});
    } while (rc.failed() && rc != rc::diskFull && --triesLeft > 0 && psThreadDelay(1ms).ok());
    if (rc.failed()) {
        traceErrorMsg(TR_BACACHE, "%sInit(): '%s' can't be created, rc=%d.\n", name_, file, rc);
        return mapDBResult(rc);
    }
    deleteOnClose_ = true;

    // 16 zero bytes, the name in two-byte units and 8 more zero bytes: a name of 7 units takes 2 *
    // (7 + 12) = 38.
    std::vector<std::uint8_t> data(2 * (fsName.size() + 12));
    ByteWriter out(data, ByteOrder::little);
    out.zeros(16);
    for (const char16_t unit : fsName) out.u16(unit);
    return mapDBResult(dbSetUserCtrlData(data));
}

Rc RunCache::end(bool remove) {
    // Cleared first, so that the destructor doesn't end the database a second time.
    deleteOnClose_ = false;
    const Rc rc = remove ? dbDelete() : dbClose();
    // This fails while another run has a file in the directory; it is traced and leaves the result
    // alone.
    if (!RemoveDirectoryW(directory_.c_str()))
        ZAR_TRACE(TR_BACACHE, "%sClose(): '%s' stays, error %u\n", name_, directory_, GetLastError());
    return mapDBResult(rc);
}

// Open files can be removed here, so who still has one open is asked.
void RunCache::removeAbandoned() const {
    DirectoryReader reader;
    if (reader.open(directory_) != 0) return;
    // The names are collected first, so that nothing is deleted while the directory is being read.
    std::vector<std::u16string> abandoned;
    for (DirectoryEntry entry; reader.next(entry);)
        if (entry.name.starts_with(name_ + u"__") && entry.name.find(u".krvDB") != std::u16string::npos)
            abandoned.push_back(directory_ + u'\\' + entry.name);
    for (const std::u16string& file : abandoned)
        if (!dbIsInUse(file)) DeleteFileW(file.c_str());
}

RunCache::SizeEstimate RunCache::estimateSize(std::uint64_t entries) const {
    if (entries == 0) return {};
    const auto size = static_cast<std::uint16_t>(dbformat::entrySize(usualKeyLength, dataSize_));
    return {size, entries * size, 2 * entries * size};
}

}  // namespace zar
