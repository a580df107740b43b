/*
 * Merges the account files of a backup into those of a folder in use, and tells which users and
 * groups have other numbers there. Each file is read into lines of fields, the merge changes the
 * lines of the current side in memory, and files are written when all merging is done. Groups are
 * merged first, because they fill the map from old to present group numbers that users and the
 * saving of files read. One lock covers reading, merging and writing, so programs that honour it
 * can't change a file in between.
 */
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <cstdlib>
#include <map>
#include <set>
#include <thread>

#include "platform/errors.h"
#include "platform/files/descriptor.h"
#include "platform/files/files_back.h"
#include "platform/files/object_ref.h"
#include "platform/machine.h"
#include "platform/names/fences.h"
#include "platform/names/path_map.h"
#include "platform/text/parts.h"

namespace zar {
namespace {

using Line = std::vector<std::string>;
using Number = unsigned long;

// A person has a number from 1000 to 65533; 65534 itself is no person's. The lower bound also
// decides in which direction Numbers looks for a free number.
constexpr Number firstPerson = 1000, nobody = 65534;

// One of the files, whose lines are fields between colons.
class AccountFile {
public:
    // Lines with fewer fields are none of ours, and stay.
    AccountFile(const std::string& folder, std::string_view name, std::size_t fields)
        : path_(folder + "/" + std::string(name)) {
        std::string text;
        error_ = readWholeFile(path_, text);
        // Without facts the file counts as owned by group 0 with mode 0.
        if (stat(path_.c_str(), &facts_) != 0) facts_ = {};
        for (std::string_view rest = text; !rest.empty();) {
            const std::string whole(takePart(rest, '\n'));
            // It starts with one empty field, so that back() is there for the first character.
            // Each colon opens another: "a::b" becomes three fields, the middle one empty.
            Line line(1);
            for (const char c : whole) c == ':' ? void(line.emplace_back()) : line.back().push_back(c);
            // One single field marks a line that is no entry. The rest of the code tests for more
            // than one field before it uses fields 1 to 3, and joined() writes such a line as it
            // was.
            if (line.size() < fields || line[0].empty()) line = {whole};
            lines.push_back(std::move(line));
        }
        // Kept in joined form and not as read, so that a missing last newline alone doesn't count
        // as a change in save().
        text_ = joined();
    }

    DWORD error() const { return error_; }
    bool isThere() const { return error_ == 0; }
    // The pointer goes into `lines` and holds only until a line is added there. Lines that are no
    // entries are never found.
    Line* find(std::string_view name) {
        const auto found =
            std::ranges::find_if(lines, [&](const Line& line) { return line.size() > 1 && line[0] == name; });
        return found == lines.end() ? nullptr : &*found;
    }

    std::uint32_t group() const { return facts_.st_gid; }
    std::uint32_t mode() const { return facts_.st_mode & 07777; }

    // It is root's alone to change, and this group's to read.
    DWORD save(std::uint32_t group, std::uint32_t mode) const {
        const std::string text = joined();
        // The right text isn't enough: a file with another owner, group or mode is written again
        // too.
        const bool isAsWanted = facts_.st_uid == 0 && this->group() == group && this->mode() == mode;
        if (isThere() && text == text_ && isAsWanted) return 0;
        // Nothing for the group until it is the right one. Everybody needs `passwd` all the time.
        if (const DWORD error = replaceFile(path_, text, mode & 0707)) return error;
        // O_PATH needs no right to read the file, and O_NOFOLLOW keeps a link in its place from
        // leading to another file.
        const Descriptor written(::open(path_.c_str(), O_PATH | O_NOFOLLOW | O_CLOEXEC));
        const ObjectRef file(written.number(), true);
        // The group comes before the full mode. With 0640 the file is first written as 0600, then
        // gets its group, and only then the group's right to read. With 0644 it starts as 0604, so
        // others can read it throughout. Who isn't root can't give files away, and goes on without
        // that step.
        const bool isGiven = written.open() && (geteuid() != 0 || file.setOwner(0, group) == 0);
        return isGiven && file.setMode(mode) == 0 ? 0 : errorFromErrno(errno);
    }

    std::vector<Line> lines;

private:
    // The reverse of the constructor's parsing. Every line ends with a newline, the last one too.
    std::string joined() const {
        std::string text;
        for (const Line& line : lines) {
            for (std::size_t i = 0; i < line.size(); ++i) (text += i ? ":" : "") += line[i];
            text += '\n';
        }
        return text;
    }

    const std::string path_;
    DWORD error_ = 0;
    std::string text_;
    struct stat facts_ = {};
};

// The caller must know that the field is there. Text that doesn't begin with a number gives 0.
Number numberIn(const Line& line, std::size_t field) {
    return std::strtoul(line[field].c_str(), nullptr, 10);
}

// Root counts by name, whatever the number.
bool isPerson(std::string_view name, Number number) {
    return name == "root" || (number >= firstPerson && number < nobody);
}

// The names between commas of both, each once.
std::string together(const std::string& one, std::string_view other) {
    // The names of `one` keep their order and new ones follow: "amy,bob" and "bob,eve" give
    // "amy,bob,eve". Commas around both sides of the search make it compare whole names, so "bob"
    // isn't found in "bobby".
    std::string all = one;
    while (!other.empty()) {
        const std::string name(takePart(other, ','));
        if (!name.empty() && ("," + all + ",").find("," + name + ",") == std::string::npos)
            (all += all.empty() ? "" : ",") += name;
    }
    return all;
}

// Which numbers are taken.
class Numbers {
public:
    void take(Number number) { taken_.insert(number); }
    // Its own where that is free, else the next one of its kind.
    Number give(Number wanted) {
        Number number = wanted;
        // System numbers are sought from 999 downwards and people's upwards, so that neither kind
        // grows into the other at 1000. If 33 is taken, 999 is tried next, then 998; if 1000 and
        // 1001 are taken, 1002 is given.
        if (taken_.contains(wanted) && wanted < firstPerson) number = firstPerson - 1;
        while (taken_.contains(number)) wanted < firstPerson ? --number : ++number;
        // Taken at once, or the next call could give the same number again.
        take(number);
        return number;
    }

private:
    std::set<Number> taken_;
};

// The six files of one folder. The number with each is how many fields a line must have to be an
// entry; it guarantees the fields that Merge reads by index.
struct Accounts {
    explicit Accounts(const std::string& folder)
        : users(folder, "passwd", 7),
          passwords(folder, "shadow", 9),
          groups(folder, "group", 4),
          groupPasswords(folder, "gshadow", 4),
          userRanges(folder, "subuid", 3),
          groupRanges(folder, "subgid", 3) {}

    AccountFile users, passwords, groups, groupPasswords, userRanges, groupRanges;
};

// Brings the entries of `old` into `now`. The lines of `old` are only read; those of `now` are
// changed in place and saved at the end of run().
class Merge {
public:
    Merge(Accounts& old, Accounts& now, std::string& said) : old_(old), now_(now), said_(said) {}

    DWORD run() {
        // This must come before mergeUsers() and save(), which look up groups in gids_.
        mergeGroups();
        mergeUsers();
        // Who has a range here keeps it; only names without one get that of the backup.
        addMissing(old_.userRanges, now_.userRanges);
        addMissing(old_.groupRanges, now_.groupRanges);
        // Who is named must be there: groups before users, passwords last.
        const std::pair<const AccountFile*, const AccountFile*> files[] = {
            {&old_.groups, &now_.groups},         {&old_.groupPasswords, &now_.groupPasswords},
            {&old_.users, &now_.users},           {&old_.passwords, &now_.passwords},
            {&old_.userRanges, &now_.userRanges}, {&old_.groupRanges, &now_.groupRanges}};
        // The first error ends it, and the files before it stay written.
        for (const auto& [then, now] : files)
            if (const DWORD error = save(*then, *now)) return error;
        return 0;
    }

private:
    // As it was in the backup. On another system its own rights count as well.
    DWORD save(const AccountFile& then, const AccountFile& now) const {
        // What the backup didn't have stays as it is here.
        if (!then.isThere()) return 0;
        // The file's group is translated like any other: if the group was 42 then and is 15 here,
        // the file gets 15. A group the backup doesn't list becomes root's.
        const auto group = gids_.find(then.group());
        // On another system only rights that both files give remain: 0640 then and 0600 now make
        // 0600.
        const std::uint32_t mode = isSame_ || !now.isThere() ? then.mode() : then.mode() & now.mode();
        return now.save(group == gids_.end() ? 0 : static_cast<std::uint32_t>(group->second), mode);
    }

    // Nobody has another number than then, and no number another name. A system that was set up anew has
    // such.
    static bool fit(AccountFile& old, AccountFile& now) {
        // If several names share a number, the first one is kept; all that counts below is whether
        // the number is in use.
        std::map<Number, std::string_view> names;
        for (const Line& line : now.lines)
            if (line.size() > 1) names.emplace(numberIn(line, 2), line[0]);
        return std::ranges::all_of(old.lines, [&](const Line& line) {
            if (line.size() < 2) return true;
            // A name that is here must have its old number, and one that isn't must find its
            // number free. With bob as 1001 in the backup, both a bob with 1002 and an amy with
            // 1001 speak against the same system. Accounts that are only here don't.
            const Line* const here = now.find(line[0]);
            return here ? numberIn(*here, 2) == numberIn(line, 2) : !names.contains(numberIn(line, 2));
        });
    }

    // Those of the backup, and whose accounts were made since.
    std::string membersOf(const std::string& then, const std::string& now) {
        // On another system nobody loses a membership: those of here stay, and those of the backup
        // are added.
        if (!isSame_) return together(now, then);
        std::string members = then;
        for (std::string_view rest = now; !rest.empty();) {
            const std::string_view name = takePart(rest, ',');
            // Whoever the backup knows is a member only if he was one then. With "amy" then and
            // "amy,bob,eve" now, where only eve's account is newer than the backup, the result is
            // "amy,eve".
            if (!old_.users.find(name)) members = together(members, name);
        }
        return members;
    }

    void tellNumber(const char* what, const Line& line, Number was, Number is) {
        if (was != is)
            said_ += std::string(what) + " " + line[0] + " has the number " + std::to_string(is) + ", not " +
                     std::to_string(was) + " as before\n";
    }

    void mergeGroups() {
        // All present numbers are taken before the first is given, so that an added group can't
        // get that of a group further down.
        Numbers numbers;
        for (const Line& line : now_.groups.lines)
            if (line.size() > 1) numbers.take(numberIn(line, 2));
        for (const Line& line : old_.groups.lines) {
            if (line.size() < 2) continue;
            const Number was = numberIn(line, 2);
            if (Line* const here = now_.groups.find(line[0])) {
                // A group that is here keeps its present number, and the map leads from the old
                // one to it.
                gids_[was] = numberIn(*here, 2);
                (*here)[3] = membersOf(line[3], (*here)[3]);
            } else {
                Line added = line;
                // If 50 is taken here and 999 is free, group 50 of the backup becomes 999, and
                // files and users of 50 follow through the map.
                gids_[was] = numbers.give(was);
                added[2] = std::to_string(gids_[was]);
                now_.groups.lines.push_back(added);
            }
            tellNumber("group", line, was, gids_[was]);
        }
        for (const Line& line : old_.groupPasswords.lines) {
            Line* const here = line.size() > 1 ? now_.groupPasswords.find(line[0]) : nullptr;
            // On another system the group's password stays the one it has here.
            if (here && isSame_) (*here)[1] = line[1];
            if (here) (*here)[3] = membersOf(line[3], (*here)[3]);
        }
        addMissing(old_.groupPasswords, now_.groupPasswords);
    }

    void mergeUsers() {
        Numbers numbers;
        for (const Line& line : now_.users.lines)
            if (line.size() > 1) numbers.take(numberIn(line, 2));
        for (Line line : old_.users.lines) {
            if (line.size() < 2) continue;
            const Number was = numberIn(line, 2);
            Line* const here = now_.users.find(line[0]);
            if (here && !isSame_ && !isPerson(line[0], was)) continue;  // programs go on as they are
            // A user that is here keeps the present number, also when the rest of the line comes
            // from the backup.
            const Number is = here ? numberIn(*here, 2) : numbers.give(was);
            line[2] = std::to_string(is);
            // The primary group follows its group's new number. One that the backup's groups don't
            // list stays as it was.
            if (const auto group = gids_.find(numberIn(line, 3)); group != gids_.end())
                line[3] = std::to_string(group->second);
            tellNumber("user", line, was, is);
            const Line* const password = old_.passwords.find(line[0]);
            Line* const passwordHere = now_.passwords.find(line[0]);
            // Only where both have a line; addMissing() below brings the others.
            if (password && passwordHere) *passwordHere = *password;
            here ? void(*here = line) : now_.users.lines.push_back(line);
        }
        addMissing(old_.passwords, now_.passwords);
        // These are only reported, and stay in the file.
        for (const Line& line : now_.users.lines)
            if (line.size() > 1 && numberIn(line, 2) == 0 && !old_.users.find(line[0]))
                said_ += "user " + line[0] + " was made since the backup, and may do what root may\n";
    }

    static void addMissing(AccountFile& old, AccountFile& now) {
        for (const Line& line : old.lines)
            if (line.size() > 1 && !now.find(line[0])) now.lines.push_back(line);
    }

    Accounts &old_, &now_;
    std::string& said_;
    // Found out before run() changes any line, since added entries would alter the answer. It
    // reads old_ and now_, so they must be declared above it.
    const bool isSame_ = fit(old_.users, now_.users) && fit(old_.groups, now_.groups);  // the same system
    std::map<Number, Number> gids_;                                                     // by what they were
};

// The lock of whoever changes these files, such as passwd and useradd.
DWORD lockAccounts(const std::string& folder, Descriptor& lock) {
    constexpr auto pause = std::chrono::milliseconds(100);
    // 150 rounds of 100 milliseconds make about 15 seconds. The first try comes without a pause.
    constexpr int rounds = 150;
    // The descriptor belongs to the caller, because closing it would give up the lock.
    lock = Descriptor(
        ::open((folder + "/.pwd.lock").c_str(), O_CREAT | O_WRONLY | O_CLOEXEC | O_NOFOLLOW, 0600));
    if (!lock.open()) return errorFromErrno(errno);
    for (int i = 0; i < rounds; ++i, std::this_thread::sleep_for(pause))
        if (lockBytes(lock.number(), F_WRLCK, 0, 0)) return 0;
    return ERROR_LOCK_VIOLATION;
}

}  // namespace

// Only names that are on both sides with different numbers get an entry, from the number in `from`
// to that in `to`.
ChangedNumbers changedNumbers(const std::string& from, const std::string& to) {
    ChangedNumbers changed;
    const auto compare = [&](std::string_view file, std::size_t fields, auto& numbers) {
        const AccountFile then(from, file, fields);
        AccountFile now(to, file, fields);
        for (const Line& line : then.lines) {
            const Line* const here = line.size() > 1 ? now.find(line[0]) : nullptr;
            if (here && numberIn(*here, 2) != numberIn(line, 2))
                numbers[static_cast<std::uint32_t>(numberIn(line, 2))] =
                    static_cast<std::uint32_t>(numberIn(*here, 2));
        }
    };
    compare("passwd", 7, changed.users);
    compare("group", 4, changed.groups);
    return changed;
}

DWORD bringAccountsBack(std::u16string_view from, std::u16string_view to, std::string& said) {
    const std::string here(LinuxPath(to).view());
    std::string made;
    Descriptor lock;
    // The lock file lies in this folder, so the folder must be there first.
    if (const DWORD error = makeFolders(here, made)) return error;
    // Locked before the present files are read: what another program wrote between reading and
    // saving would be lost.
    if (const DWORD error = lockAccounts(here, lock)) return error;
    Accounts old(std::string(LinuxPath(from).view())), now(here);
    // Without users and groups of the backup there is nothing to merge by, so here even a missing
    // file is an error.
    for (const AccountFile* file : {&old.users, &old.groups})
        if (file->error()) return file->error();
    // Any may be lost here, and not every machine has all. One that is there and can't be read has the
    // passwords.
    for (const Accounts* accounts : {&old, &now})
        for (const AccountFile* file :
             {&accounts->users, &accounts->groups, &accounts->passwords, &accounts->groupPasswords,
              &accounts->userRanges, &accounts->groupRanges})
            if (file->error() && file->error() != ERROR_FILE_NOT_FOUND) return file->error();
    said += closeToEverybody(here);
    return Merge(old, now, said).run();
}

}  // namespace zar
