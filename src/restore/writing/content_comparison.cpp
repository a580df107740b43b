#include "restore/writing/content_comparison.h"

#include <algorithm>
#include <cstring>
#include <map>
#include <optional>
#include <vector>

#include "base/codes.h"
#include "base/files/long_path.h"
#include "base/trace/trace.h"
#include "base/win32_rc.h"
#include "filedata/attributes/change_mark.h"
#include "object/file_names.h"
#include "platform/files/files.h"
#include "restore/receiving/batches.h"
#include "restore/receiving/decryption_key.h"
#include "restore/receiving/reading.h"
#include "restore/restore_object.h"
#include "session/session.h"
#include "session/session_check.h"
#include "system/paths/path_parsing.h"
#include "system/paths/reparse_points.h"
#include "verbs/backup_answers.h"
#include "verbs/backup_queries.h"

namespace zar {
namespace {

// Compares the data that arrive with those of a file here. Nothing of them is kept.
class ComparedData final : public FileDataMaker {
public:
    ComparedData(const FileHandle& file, bool& isSame) : file_(file), isSame_(isSame) {}

    Rc write(ByteView bytes, const Put&) override {
        while (isSame_ && !bytes.empty()) {
            const std::size_t count = std::min(bytes.size(), room_.size());
            isSame_ = read(count) == count && std::memcmp(room_.data(), bytes.data(), count) == 0;
            bytes = bytes.subspan(count);
        }
        return {};
    }
    Rc end(const Put&) override {
        isSame_ = isSame_ && read(1) == 0;
        return {};
    }

private:
    std::size_t read(std::size_t wanted) {
        std::size_t count = 0;
        for (DWORD done = 1; count < wanted && done > 0; count += done)
            if (!ReadFile(file_.get(), room_.data() + count, static_cast<DWORD>(wanted - count), &done,
                          nullptr))
                return SIZE_MAX;
        return count;
    }

    const FileHandle& file_;
    bool& isSame_;
    std::vector<std::uint8_t> room_ = std::vector<std::uint8_t>(64 << 10);
};

class ComparingPlace final : public ReadPlace {
public:
    explicit ComparingPlace(StoredContents::File& file) : ReadPlace(nullptr), file_(file) {}

    Rc open(const restListEntry& entry, OpenMode mode) override {
        isLink_ = entry.attrib.dep.dwFileAttributes & FILE_ATTRIBUTE_REPARSE_POINT;
        place_ = fmGetFullName(getDestFileSpec(entry));
        isSame_ = true;
        DWORD error = 0;
        if (!isLink_) {
            local_ = FileHandle(
                uc_CreateFile(name(), GENERIC_READ, FILE_SHARE_READ | FILE_SHARE_WRITE | FILE_SHARE_DELETE,
                              OPEN_EXISTING, FILE_FLAG_BACKUP_SEMANTICS | FILE_FLAG_SEQUENTIAL_SCAN, error));
            taker_ = std::make_unique<ComparedData>(local_, isSame_);
        }
        return error ? TransWin32Err(error) : ReadPlace::open(entry, mode);
    }

    Rc close(bool& stands) override {
        const Rc rc = isLink_ ? fioClose(stream_) : ReadPlace::close(stands);
        const bool isMeant = isLink_ || file_.mark == 0 || fioHasMark(local_.get(), file_.mark);
        file_.isSame = rc.ok() && isSame_ && isMeant && (!isLink_ || leadsToTheSame());
        stands = true;
        return {};
    }

private:
    std::u16string name() const { return fmGetFullName(fmResolved(*file_.spec)); }
    bool leadsToTheSame() const {
        ReparsePoint here, there;
        const bool known = GetReparsePoint(name(), here).ok() && GetReparsePoint(place_, there).ok();
        DWORD ignored = 0;
        uc_DeleteFile(place_, ignored);
        return known && here.data == there.data;
    }

    StoredContents::File& file_;
    FileHandle local_;
    std::u16string place_;
    bool isLink_ = false, isSame_ = false;
};

// A backup passes over holes, which a comparison reads: anybody's file may have some of terabytes.
bool isSentSooner(const fileSpec_t& spec) {
    constexpr LONGLONG many = 1 << 30;
    DWORD error = 0;
    FILE_STANDARD_INFO facts;
    const FileHandle file(uc_CreateFile(fmGetFullName(fmResolved(spec)), FILE_READ_ATTRIBUTES,
                                        FILE_SHARE_READ | FILE_SHARE_WRITE | FILE_SHARE_DELETE, OPEN_EXISTING,
                                        FILE_FLAG_BACKUP_SEMANTICS | FILE_FLAG_OPEN_REPARSE_POINT, error));
    return GetFileInformationByHandleEx(file.get(), FileStandardInfo, &facts, sizeof facts) &&
           facts.EndOfFile.QuadPart - facts.AllocationSize.QuadPart > many;
}

Rc findActive(SessionObject& session, const fileSpec_t& spec, std::optional<BackupObject>& active) {
    if (const Rc rc = cuBackQryEnh(session, {.spec = spec, .objType = ObjType::file}); rc.failed()) return rc;
    return forEachAnswer(BackupAnswers(session), [&](const BackupObject& object) { active = object; });
}

}  // namespace

Rc ContentComparison::compare(const std::shared_ptr<SessionObject>& session, std::span<File> files) {
    if (files.empty()) return {};
    std::map<std::uint64_t, File*> fileOf;  // by version
    ReadRequest reading(*session, *files.front().spec, [&](const restListEntry& entry) {
        return std::make_unique<ComparingPlace>(*fileOf.at(entry.versId));
    });
    restoreObj restObj(session, RestoreMode::restore, {}, {.keyRing = newKeyRing(*session, MayPrompt::no)});
    for (File& file : files) {
        if (isSentSooner(*file.spec)) continue;
        std::optional<BackupObject> active;
        if (const Rc rc = findActive(*session, *file.spec, active); rc.failed()) return rc;
        if (!active || active->record.isDelta()) continue;  // a difference alone tells nothing
        fileOf[active->record.objId] = &file;
        if (const Rc rc = restObj.list.rpAdd(reading.entryOf(*active)); rc.failed()) return rc;
    }
    const Rc rc = rpProcessRestList(restObj, reading.spec);
    ZAR_TRACE(TR_INCR, "ContentComparison: %u files, rc = %d\n", files.size(), rc);
    return isCommFailure(rc) ? rc : rc::success;
}

}  // namespace zar
