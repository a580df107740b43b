/*
 * Answers whether a backup may rely on what is known to have changed since an earlier one.
 * rulesDigest() writes the rules that concern a folder into one text and has shortDigest() reduce
 * it; rulesChangedSince() builds it anew and compares it with a recorded one. The other functions
 * judge how much of a folder a request takes in, and when the server's copy was last touched.
 */
#include "backup/walk/earlier_backups.h"

#include <algorithm>

#include "base/current.h"
#include "base/text/bytes.h"
#include "base/text/dates.h"
#include "base/text/format.h"
#include "filedata/attributes/attribute_record.h"
#include "filedata/directory_scan.h"
#include "object/file_names.h"
#include "options/policy/policy_object.h"
#include "options/statements/include_exclude.h"
#include "options/statements/patterns.h"
#include "platform/text/text.h"
#include "platform/text/text_bytes.h"
#include "reduction/digest.h"
#include "session/session.h"
#include "settings/client_options.h"

namespace zar {
namespace {

std::int64_t timeOf(const dsDate& date) {
    return date.year() ? dateToTime(date) : 0;
}

// Whether it may match something in the folder, or one that the folder lies in.
bool concerns(const mxCompiledPattern& pattern, std::u16string_view folder) {
    if (mxMatchPrefix(pattern, folder, matchCase())) return true;
    // Climbs from the folder towards the root, since a pattern that matches a folder above
    // concerns this one, too: for \a\b it tries \a\b and then \a, and stops at the leading
    // separator.
    for (std::size_t end = folder.size(); end != 0 && end != folder.npos; end = folder.rfind(u'\\', end - 1))
        if (mxMatch(pattern, folder.substr(0, end), matchCase())) return true;
    return false;
}

}  // namespace

bool coversTree(const baSpec& spec) {
    return spec.allNames && spec.subdirs && !spec.fileSpec.systemObject;
}

bool coversFolder(const baSpec& spec) {
    return coversTree(spec) && !spec.noFiles && !spec.noDirs;
}

std::u16string rulesDigest(const fileSpec_t& folder, const clientOptions& options, SessionObject& session) {
    // Separators at the end are cut off, so that concerns() begins with the folder itself and not
    // with an empty name below it.
    std::u16string rules, path = fmGetRealPathName(folder);
    while (path.ends_with(u'\\')) path.pop_back();
    const auto add = [&](const auto& list) {
        for (const auto& entry : list) {
            // Those come and go with programs that run anywhere on the machine.
            const bool isOfSystem = entry.sourceId == static_cast<std::uint32_t>(StatementOrigin::system);
            if (isOfSystem && !concerns(entry.pattern, path)) continue;
            // Entries without a mode add the code of their pattern alone. Lists and entries are
            // written in their order, so rules that only change places give another digest, too.
            if constexpr (requires { entry.mode; })
                rules += formatText(u"%u %u %u ", static_cast<unsigned>(entry.mode),
                                    static_cast<unsigned>(entry.kind), entry.systemObject) +
                         entry.details().mgmtClass + formatText(u" %llu ", entry.details().size);
            rules += entry.pattern.code + u'\n';
        }
    };
    if (const auto statements = statementsOf(options)) {
        add(statements->fileList);
        add(statements->sizeList);
        add(statements->dirList);
    }
    if (const PolicySetPtr policy = session.policy ? session.policy->psqGetPolicySet() : nullptr)
        rules += formatText(u"policy %lld ", dateToTime(policy->activation));
    if (ExcludeCache* const saved = current<ExcludeCache>()) rules += saved->allIn(path);
    const bool how[] = {options.skipNtPermissions, options.skipNtSecurityCrc, options.followSymbolic,
                        options.checkReparseContent, options.dfsBackupMntPnt};
    for (const bool option : how) rules += option ? u'1' : u'0';
    // The line break keeps the two class names apart: ab and c must not read like a and bc.
    const std::u16string digest = shortDigest(rules + options.dirMc + u'\n' + options.backMc);
    // Earlier versions recorded less of some objects, which a backup sends again once it looks at them.
    return digest.empty() ? digest : digest + formatText(u"-%u", unsigned{levelOfInodes});
}

bool rulesChangedSince(std::u16string_view digest, const fileSpec_t& folder, SessionObject& session) {
    return rulesDigest(folder, *session.options(), session) != digest;
}

// Keeps 8 of the 32 bytes of the SHA-256 value, padded with zeros on the left.
std::u16string shortDigest(std::u16string_view text) {
    Sha256Value value{};
    if (digestOf(DigestType::sha256, bytesOf(toUtf8(text)), value).failed()) return {};
    return formatText(u"%016llx", ByteReader(value).u64());
}

// The latest of the three dates; one without a year counts as 0, so a missing date can't hide one
// that is set.
std::int64_t lastUseOf(const FileSpaceRecord& atServer) {
    return std::max(
        {timeOf(atServer.lastBackOpDate), timeOf(atServer.backCompleteDate), timeOf(atServer.backStartDate)});
}

}  // namespace zar
