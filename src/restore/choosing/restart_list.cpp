/*
 * Turns the options of a restore into bytes that go with its request, and turns such bytes back
 * into a request when an interrupted restore is to go on. buildOptionsInfo and createRestartEntry
 * are the two halves of one layout, so a field added to one has to be added to the other at the
 * same place. Entries come from rpQueryRestartList, and restartSpec makes the chosen one into a
 * restoreSpec.
 */
#include "restore/choosing/restart_list.h"

#include <algorithm>
#include <utility>

#include "base/codes.h"
#include "base/text/bytes.h"
#include "base/text/dates.h"
#include "base/text/utf16_bytes.h"
#include "base/trace/trace.h"
#include "filespace/codes.h"
#include "object/file_names.h"
#include "options/codes.h"
#include "restore/writing/begun_restores.h"
#include "session/session.h"
#include "system/paths/operands.h"

namespace zar {
namespace {

// Its length in bytes, and UTF-16 with the low byte first up to the terminator.
std::u16string readText(ByteReader& reader) {
    // The loop takes bytes in pairs, so an odd last one is dropped: 41 00 42 gives the single unit
    // 0x41.
    const ByteView bytes = reader.take(reader.u16());
    std::u16string text;
    for (std::size_t at = 0; at + 1 < bytes.size(); at += 2) {
        const auto unit = static_cast<char16_t>(bytes[at] | bytes[at + 1] << 8);
        if (unit == 0) break;
        text += unit;
    }
    return text;
}

void writeText(ByteWriter& writer, std::u16string_view text) {
    // An empty text is a bare length of 0, without a terminator. Otherwise the length counts the
    // terminator too: u"ab" gives 2 * 2 + 2 = 6.
    if (text.empty()) return writer.u16(0);
    writer.u16(static_cast<std::uint16_t>(2 * text.size() + 2));
    putUtf16(writer, std::u16string(text) + u'\0');
}

}  // namespace

Rc buildOptionsInfo(const restoreSpec& spec, Replace replaceMode, std::vector<std::uint8_t>& options) {
    constexpr std::size_t mostBytes = 37034;
    constexpr std::uint8_t yes = 1, no = 2;
    // The writer fills a buffer of fixed size, so that names that don't fit show in writer.ok().
    // Only on success is the buffer cut to what was written.
    options.resize(mostBytes);
    ByteWriter writer(options);
    writer.u8(static_cast<std::uint8_t>(spec.preservePath));
    writer.u8(static_cast<std::uint8_t>(replaceMode));
    writer.u8(spec.subdir ? yes : no);
    const fileSpec_t& source = spec.srcFileSpec;
    writeText(writer, u"{\"" + spec.fsNameCopy + u"\"}" + source.hl.str() + u"\\");
    std::u16string destination;
    if (spec.destFileSpec) {
        destination = fmGetFullName(*spec.destFileSpec);
        // Without an ll the destination is a folder, and the closing backslash keeps its last part
        // from being read as an object's name.
        if (spec.destFileSpec->ll.empty() && !destination.ends_with(u'\\')) destination += u'\\';
    }
    writeText(writer, destination);
    writer.u8(spec.restoreIfNewer);
    writeText(writer, {});
    if (!writer.ok()) return rc::nameTooLong;
    options.resize(writer.position());
    return {};
}

Rc createRestartEntry(RestartableRestore restore, restartEntry& entry) {
    // The reader looks into restore.options, so restore is moved into the entry only after the
    // last read.
    ByteReader reader(restore.options);
    entry = {};
    const std::uint8_t preserve = reader.u8(), replace = reader.u8(), subdir = reader.u8();
    entry.source = readText(reader);
    entry.destination = readText(reader);
    entry.restoreIfNewer = reader.u8() == 1;
    if (reader.left() > 0) (void)readText(reader);  // a path for subfiles
    // Both bytes are checked before they are cast, so an entry never holds a value outside its
    // enums.
    const bool known = preserve <= static_cast<std::uint8_t>(PreservePath::noBase) &&
                       replace >= static_cast<std::uint8_t>(Replace::prompt) &&
                       replace <= static_cast<std::uint8_t>(Replace::all);
    if (!reader.ok() || !known) return rc::outOfSequence;
    entry.preservePath = static_cast<PreservePath>(preserve);
    entry.replaceMode = static_cast<Replace>(replace);
    entry.subdir = subdir == 1;
    entry.restore = std::move(restore);
    return {};
}

Rc rpQueryRestartList(SessionObject& session, std::u16string_view node, std::u16string_view owner,
                      std::vector<restartEntry>& entries) {
    entries.clear();
    if (const Rc rc = cuRestoreQry(session, node, owner); rc.failed()) return rc;
    AnswerLoop answers(session);
    RestartableRestore restore;
    Rc rc;
    // The loop ends with rc::finished when all went well. After any other code the entries read so
    // far stay in the list, but the code is returned.
    while ((rc = cuGetRestQryResp(answers, session, restore)).ok()) {
        restartEntry entry;
        if (createRestartEntry(std::move(restore), entry).ok())
            entries.push_back(std::move(entry));
        else
            ZAR_TRACE(TR_RESTORE, "createRestartEntry(): a restore with unreadable options\n");
        restore = {};
    }
    if (rc != rc::finished) return rc;
    return entries.empty() ? Rc(abortReason::noMatch) : rc::success;
}

std::vector<restartEntry> askedFor(SessionObject& session, const std::string& text) {
    const SessionLock lock(session);
    std::vector<restartEntry> entries;
    (void)rpQueryRestartList(session, session.attr.names.node(), session.attr.names.owner(), entries);
    std::erase_if(entries,
                  [&](const restartEntry& entry) { return !wasAskedFor(text, entry.restore.options); });
    std::ranges::sort(entries, {}, [](const restartEntry& entry) {
        return dateToTime(entry.restore.parameters.restStartTime);
    });
    return entries;
}

Rc restartSpec(const restartEntry& entry, KnownFileSpaces& server, QzcRestoreGlobalData& globalData,
               restoreSpec& spec) {
    spec.nodeName = entry.restore.node;
    spec.ownerName = entry.restore.owner;
    if (parseRestOperand(entry.source, server, spec.srcFileSpec).failed() || spec.srcFileSpec.fsID == 0)
        return rc::unknownFileSpace;
    spec.fsNameCopy = spec.srcFileSpec.fs.str();
    if (entry.destination.empty()) {
        spec.destFileSpec.reset();
    } else if (const Rc rc =
                   parseDestOperand(entry.destination, &spec.srcFileSpec, spec.destFileSpec.emplace());
               rc.failed()) {
        return rc;
    }
    // Without a date in the parameters, spec.pitDate stays as the caller had it.
    if (const dsDate& date = entry.restore.parameters.pitRestDate; !date.isZero()) spec.pitDate = date;
    spec.preservePath = entry.preservePath;
    spec.subdir = entry.subdir;
    spec.restoreIfNewer = entry.restoreIfNewer;
    spec.filesOnly = entry.preservePath == PreservePath::none;
    if (spec.filesOnly) spec.dirsOnly = false;
    spec.noQryRestore = true;
    // The spec gets its own copy of the parameters, so it may outlive the entry.
    spec.restart = std::make_shared<const RestoreParameters>(entry.restore.parameters);
    // The run's data change only here, after both operands were parsed: a failure above leaves
    // them as they were, though spec may be half filled.
    globalData.replaceMode = entry.replaceMode;
    globalData.tapePrompt = entry.restore.parameters.mountWait != 2;
    return {};
}

}  // namespace zar
