/*
 * Reads a settings file line by line into a StorageSettings, and builds the management classes
 * that its lines describe. readLine chooses a reader by the first word, and the readers for
 * classes end in setClass, which keeps the list and the default class in step. The order of lines
 * counts: ARCHIVE, BACKUP and LANFREE change a class that is already there, while CLASS makes it
 * anew. readStorageSettings works on a copy, so one bad line leaves the caller's settings
 * untouched. standardPolicy and servedFunctions give fixed values that need no file.
 */
#include "storage/settings/storage_settings.h"

#include <algorithm>
#include <utility>

#include "base/files/config_lines.h"
#include "base/text/format.h"
#include "base/text/strings.h"
#include "base/text/words.h"
#include "options/table/option_names.h"
#include "platform/text/digits.h"
#include "platform/text/text.h"
#include "settings/codes.h"
#include "storage/settings/sending_words.h"
#include "wire/header.h"

namespace zar {

// The four numbers come in the order of a CLASS line; the rest is what holds until an ARCHIVE,
// BACKUP or LANFREE line changes it. Both copy groups are made, and readArchive, readBackup and
// linesOf count on that when they dereference them.
MgmtClass classThatKeeps(std::u16string_view name, std::uint16_t exists, std::uint16_t deleted,
                         std::uint16_t extra, std::uint16_t only) {
    MgmtClass mgmtClass;
    mgmtClass.name = name;
    mgmtClass.spaceManagement = 3;
    CopyGroup& backup = mgmtClass.backup.emplace();
    backup.name = u"STANDARD";
    backup.number = 1;
    backup.versionsExists = exists;
    backup.versionsDeleted = deleted;
    backup.retainExtra = extra;
    backup.retainOnly = only;
    backup.serialization = 3;  // shared dynamic: the last try counts, also of a file in use
    backup.copyMode = 1;       // modified
    backup.destination = u"BACKUPPOOL";
    backup.deduplicate = true;

    CopyGroup& archive = mgmtClass.archive.emplace();
    archive.name = u"STANDARD";
    archive.number = 1;
    archive.retainVersion = 365;
    // SHRSTATIC, the second of the serializations. A BACKUP line doesn't change it, as it sets the
    // backup group alone.
    archive.serialization = 2;
    archive.destination = u"ARCHIVEPOOL";
    archive.deduplicate = true;
    return mgmtClass;
}

// True for just this combination. The class of standardPolicy has no limit on versions either, but
// 60 and 365 days, and gives false.
bool takesZeroForNoLimit(const CopyGroup& backup) {
    return backup.versionsExists == noLimit && backup.versionsDeleted == noLimit && backup.retainExtra == 0 &&
           backup.retainOnly == 0;
}

// The default class is a copy that goes by the name DEFAULT; defaultClassName keeps the real one.
// A copy doesn't follow its source, so setClass has to renew it.
static void makeDefault(PolicySet& policy, const MgmtClass& mgmtClass) {
    policy.defaultClassName = mgmtClass.name;
    policy.defaultClass = mgmtClass;
    policy.defaultClass->name = u"DEFAULT";
}

void setClass(PolicySet& policy, const MgmtClass& mgmtClass, bool isDefault) {
    // Names are compared exactly, so they have to come in capitals, as the readers below pass
    // them. A class that is there is replaced in its place, and no name is in the list twice.
    const auto same = std::ranges::find(policy.classes, mgmtClass.name, &MgmtClass::name);
    if (same != policy.classes.end())
        *same = mgmtClass;
    else
        policy.classes.push_back(mgmtClass);
    // Also when the class was the default before: if WEEK is, BACKUP WEEK 3 has to reach the copy,
    // too, or files bound to the default would keep the old frequency.
    if (isDefault || mgmtClass.name == policy.defaultClassName) makeDefault(policy, mgmtClass);
}

namespace {

// --- Settings file: one setting a line, words apart by blanks ---

std::vector<std::u16string> wordsOf(std::u16string_view line) {
    std::vector<std::u16string> words;
    // StrGetToken shortens the view, which is this function's own; the caller's line stays whole,
    // and readOption needs it so.
    for (std::u16string_view word = StrGetToken(line); !word.empty(); word = StrGetToken(line))
        words.emplace_back(word);
    return words;
}

std::u16string capitals(std::u16string text) {
    StrUprAscii(text);
    return text;
}

// Serves for numbers of versions as well as days: NOLIMIT, or a number up to 9999. After a false
// the number may have been changed already, so callers read into a copy that they then drop.
bool readDays(const std::u16string& word, std::uint16_t& number) {
    if (capitals(word) == u"NOLIMIT") {
        number = noLimit;
        return true;
    }
    return readNumber(toUtf8(word), number) && number < 10'000;
}

bool readSwitch(const std::u16string& word, bool& on) {
    const std::u16string text = capitals(word);
    // An unknown word also leaves `on` false; only the result tells it from NO.
    on = text == u"YES" || text == u"OPEN" || text == u"ON";
    return on || text == u"NO" || text == u"CLOSED" || text == u"OFF";
}

// CLASS name versions deletedVersions extraDays onlyDays [DEFAULT]
bool readClass(const std::vector<std::u16string>& words, PolicySet& policy, bool& hasDefault) {
    // Six words, or seven with DEFAULT at the end; the name has at most 30 characters.
    if (words.size() < 6 || words.size() > 7 || words[1].size() > 30) return false;
    std::uint16_t exists = 0, deleted = 0, extra = 0, only = 0;
    // Versions of 0 are refused for files that exist, but not for deleted ones.
    if (!readDays(words[2], exists) || !readDays(words[3], deleted) || !readDays(words[4], extra) ||
        !readDays(words[5], only) || exists == 0)
        return false;
    if (words.size() == 7 && capitals(words[6]) != u"DEFAULT") return false;
    // Lists of backups call the default class so, and nobody gives files to another one of that name. But a
    // line that ends so decides.
    const bool isNamedSo = capitals(words[1]) == u"DEFAULT" && !hasDefault;
    // Comes after isNamedSo, which asks about the lines above. With WEEK made the default by its
    // last word, a later CLASS DEFAULT doesn't take over; the other way round WEEK does. Of two
    // lines that end in DEFAULT the later one wins.
    hasDefault |= words.size() == 7;
    const bool isDefault = words.size() == 7 || isNamedSo;
    setClass(policy, classThatKeeps(capitals(words[1]), exists, deleted, extra, only), isDefault);
    return true;
}

// LANFREE class
bool readLanFree(const std::vector<std::u16string>& words, PolicySet& policy) {
    if (words.size() != 2) return false;
    const auto found = std::ranges::find(policy.classes, capitals(words[1]), &MgmtClass::name);
    if (found == policy.classes.end()) return false;
    // A copy is changed and given to setClass, since a change in the list alone would miss the
    // default class. readArchive and readBackup do the same, and so a line refused halfway leaves
    // the class as it was.
    MgmtClass mgmtClass = *found;
    const auto takeDirectWay = [](std::optional<CopyGroup>& group) {
        if (!group) return;
        group->lanFree = true;
        group->destination = u"LANFREE";  // a transaction has one
    };
    takeDirectWay(mgmtClass.backup);
    takeDirectWay(mgmtClass.archive);
    mgmtClass.migFlag = true;
    setClass(policy, mgmtClass, false);
    return true;
}

// ARCHIVE class days [EVENT least]
bool readArchive(const std::vector<std::u16string>& words, PolicySet& policy) {
    // Four words are refused: EVENT without its least number of days says too little.
    if (words.size() != 3 && words.size() != 5) return false;
    const auto found = std::ranges::find(policy.classes, capitals(words[1]), &MgmtClass::name);
    if (found == policy.classes.end()) return false;
    MgmtClass mgmtClass = *found;
    CopyGroup& archive = *mgmtClass.archive;
    // Set either way, so that a later line of three words ends the EVENT of an earlier one.
    // ARCHIVE WEEK 365 EVENT 30 sets retainVersion to 365 and retentionMinimum to 30.
    archive.retentionInit = words.size() == 5 ? retentionFromEvent : retentionFromCreation;
    if (!readDays(words[2], archive.retainVersion)) return false;
    if (words.size() == 5 &&
        (capitals(words[3]) != u"EVENT" || !readDays(words[4], archive.retentionMinimum)))
        return false;
    setClass(policy, mgmtClass, false);
    return true;
}

// BACKUP class days [mode [serialization]]
bool readBackup(const std::vector<std::u16string>& words, PolicySet& policy) {
    if (words.size() < 3 || words.size() > 5) return false;
    const auto found = std::ranges::find(policy.classes, capitals(words[1]), &MgmtClass::name);
    if (found == policy.classes.end()) return false;
    MgmtClass mgmtClass = *found;
    CopyGroup& backup = *mgmtClass.backup;
    // Read by readNumber, so NOLIMIT is no frequency. The sizes are asked first, as the last two
    // words may be absent, and what is absent keeps its value: BACKUP WEEK 0 ABSOLUTE sets
    // copyMode to 2 and leaves serialization alone.
    if (!readNumber(toUtf8(words[2]), backup.frequency) || backup.frequency >= 10'000 ||
        (words.size() > 3 && !readWord(copyModes, toUtf8(words[3]), backup.copyMode)) ||
        (words.size() > 4 && !readWord(serializations, toUtf8(words[4]), backup.serialization)))
        return false;
    setClass(policy, mgmtClass, false);
    return true;
}

// The class of such a line that no line above has made.
std::u16string missingClass(std::u16string_view line, const PolicySet& policy) {
    // Asked only after a line has failed, to explain why: ARCHIVE MONTH 30 above the line CLASS
    // MONTH gives MONTH. Empty when the mistake is another one.
    const std::vector<std::u16string> words = wordsOf(line);
    if (words.size() < 2) return {};
    const std::u16string name = capitals(words[0]), mgmtClass = capitals(words[1]);
    if (name != u"ARCHIVE" && name != u"BACKUP" && name != u"LANFREE") return {};
    const bool isThere = std::ranges::count(policy.classes, mgmtClass, &MgmtClass::name) != 0;
    return isThere ? std::u16string() : mgmtClass;
}

// OPTION name value, FORCEOPTION name value
bool readOption(std::u16string_view line, const std::vector<std::u16string>& words, bool force,
                std::vector<ServerOption>& options) {
    const OptionRow* const name = words.size() < 2 ? nullptr : optGetOptionName(words[1]);
    if (!name || name->kind == OptionRow::Kind::formerly) return false;
    // An option whose yes or no may be left out can do without a value; it is then stored with an
    // empty one.
    const bool standsAlone = words.size() == 2 && name->reading.form == OptionForm::optionalYesNo;
    if (words.size() < 3 && !standsAlone) return false;
    const bool isStatement = name->name.starts_with(u"INCLUDE") || name->name.starts_with(u"EXCLUDE");
    // Only options of the server's kind are taken, and besides them the INCLUDE and EXCLUDE
    // statements, whatever their kind.
    if (name->kind != OptionRow::Kind::server && !isStatement) return false;
    std::size_t at = line.size();
    // The value runs from here to the end of the raw line, with blanks and quotes that the split
    // words have lost. Each search starts behind the word before: in "OPTION ABC ABC" the name is
    // found at 7, and the value, looked for from 10, at 11.
    if (!standsAlone) at = line.find(words[2], line.find(words[1], words[0].size()) + words[1].size());
    if (!standsAlone && (line[at - 1] == u'"' || line[at - 1] == u'\'')) --at;  // which the word is without
    const ServerOption option{name->id, force, std::u16string(line.substr(at))};
    std::vector<std::uint8_t> room(longestField);
    // The item is written only to see whether it can be; the buffer is dropped. So an option that
    // makes no item is refused while the file is read.
    ByteWriter item(room);
    if (!optPutSenItem(item, option)) return false;
    options.push_back(option);
    return true;
}

// `hasDefault`: a class was made the default.
bool readLine(std::u16string_view line, StorageSettings& settings, bool& hasDefault) {
    const std::vector<std::u16string> words = wordsOf(line);
    // A blank line sets nothing and is no mistake.
    if (words.empty()) return true;
    const std::u16string name = capitals(words[0]);
    if (name == u"CLASS") return readClass(words, settings.policy, hasDefault);
    if (name == u"ARCHIVE") return readArchive(words, settings.policy);
    if (name == u"BACKUP") return readBackup(words, settings.policy);
    if (name == u"LANFREE") return readLanFree(words, settings.policy);
    if (name == u"OPTION") return readOption(line, words, false, settings.options);
    if (name == u"FORCEOPTION") return readOption(line, words, true, settings.options);
    if (name == u"PROXY") {
        if (words.size() != 3) return false;
        settings.proxies.push_back({capitals(words[1]), capitals(words[2])});
        return true;
    }
    // The settings below take exactly one value.
    if (words.size() != 2) return false;
    const std::u16string& value = words[1];
    if (name == u"SERVERNAME") {
        // Stored before its length is checked, which does no harm: on false readStorageSettings
        // drops the whole copy.
        settings.serverName = capitals(value);
        return value.size() <= 64;
    }
    if (name == u"REGISTRATION") return readSwitch(value, settings.openRegistration);
    if (name == u"AUTHENTICATION") return readSwitch(value, settings.authentication);
    if (name == u"BACKDELETE") return readSwitch(value, settings.backupDelete);
    if (name == u"ARCHDELETE") return readSwitch(value, settings.archiveDelete);
    // Zero is refused here and for COMMTIMEOUT, but RECLAIMINTERVAL has no such check.
    if (name == u"TXNGROUPMAX")
        return readNumber(toUtf8(value), settings.txnGroupLimit) && settings.txnGroupLimit > 0;
    if (name == u"COMMTIMEOUT")
        return readNumber(toUtf8(value), settings.commTimeout) && settings.commTimeout > 0;
    if (name == u"RECLAIMINTERVAL") return readNumber(toUtf8(value), settings.reclaimInterval);
    return false;
}

}  // namespace

ServerFunctions servedFunctions() {
    using enum ServerFunction;
    return {enhancedRestoreOrder,
            extendedData,
            version3,
            version3_2,
            partialRetrieve,
            archiveExpiration,
            version3_5,
            backupRename,
            objectGroups,
            dbServer,
            version3_7_4,
            utf8Names,
            version4_2,
            version5_1,
            forceRenameMerge,
            signOnEnhanced2,
            longLowLevel,
            upgradedFromExpress,
            version5_2,
            version5_2_2,
            version5_3,
            aes,
            version5_4,
            version5_5,
            streamMarkers,
            version6_1,
            version6_2,
            version6_3,
            version6_3_3,
            chunks,
            tieredChunks,
            version7_1,
            version7_1_1,
            macAddress};
}

PolicySet standardPolicy() {
    PolicySet policy;
    policy.domainName = policy.name = u"STANDARD";
    policy.activation = dsDate(2020, 1, 1);
    policy.graceBackupRetention = 30;
    policy.graceArchiveRetention = 365;
    // These two stay out of policy.classes, where ARCHIVE, BACKUP and LANFREE lines look for their
    // class, so such lines can't change them.
    policy.unknownClass.name = u"<Unknown>";
    policy.graceClass.name = u"<Grace Period>";
    // Has to be named the default here, as defaultClassName is not set yet.
    setClass(policy, classThatKeeps(u"STANDARD", noLimit, noLimit, 60, 365), true);
    return policy;
}

Rc readStorageSettings(std::u16string_view path, StorageSettings& settings, std::u16string& problem) {
    ConfigFile file;
    if (const Rc rc = file.open(path); rc.failed()) return rc;
    // Starts from what the caller has, so a setting without a line keeps that value. takeUp relies
    // on this for the fields it carries over.
    StorageSettings read = settings;
    bool hasDefault = false;
    while (const auto line = file.nextLine()) {
        if (readLine(*line, read, hasDefault)) continue;
        // The first bad line ends the reading, so the problem names that one alone.
        problem = formatText(u"line %d can't be understood: %s", file.lineNumber(), *line);
        // Four letters are enough, so that a misspelt CLASES gets the hint, too.
        if (capitals(std::u16string(*line)).starts_with(u"CLAS"))
            problem += u"\nA class has a name and four numbers: CLASS WEEK 7 1 NOLIMIT 365 DEFAULT";
        if (const std::u16string missing = missingClass(*line, read.policy); !missing.empty())
            problem += formatText(u"\nThe line that makes the class %s has to stand above it.", missing);
        return rc::optionInvalid;
    }
    // Reached only when every line was understood; until then the caller's settings are as before,
    // which lookAtProxies relies on.
    settings = std::move(read);
    return {};
}

}  // namespace zar
