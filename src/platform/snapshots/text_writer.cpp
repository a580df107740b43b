#include "platform/snapshots/text_writer.h"

#include <fcntl.h>
#include <fnmatch.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <filesystem>
#include <limits>
#include <thread>

#include "platform/errors.h"
#include "platform/files/data_copy.h"
#include "platform/files/descriptor.h"
#include "platform/files/names_in.h"
#include "platform/files/object_ref.h"
#include "platform/files/tree_copy.h"
#include "platform/machine.h"
#include "platform/names/path_map.h"
#include "platform/processes/handles.h"
#include "platform/processes/process.h"
#include "platform/processes/side_by_side.h"
#include "platform/security/accounts.h"
#include "platform/snapshots/commands.h"
#include "platform/snapshots/owner.h"
#include "platform/snapshots/their_files.h"
#include "platform/text/letters.h"
#include "platform/text/text.h"
#include "platform/volumes/mount_table.h"

namespace zar {
namespace {

using namespace std::chrono_literals;

constexpr auto longestList = 30s;  // unless the text says "within"
constexpr std::size_t askedAtOnce = 8;
// What somebody's programs can tell of: each part that they name takes much more here.
constexpr std::size_t mostListed = 256 << 10, mostPartsOfOthers = 1000;
constexpr std::string_view itsOwner = "its owner";
constexpr auto longestStop = 600s;
// Of a component whose program runs in a container: its number, and what it calls the files.
constexpr std::string_view container = "in container", namesThere = "names there";
constexpr auto betweenLooks = 1ms;
// Of files that are held, by somebody who is not to have more rights than he has.
constexpr std::string_view plainCopy = R"(IFS=$(printf '\n_'); IFS=${IFS%_}; set -f
number=0
for file in $FILES; do
    cp -a --reflink=auto -- "$file" "${TO%/*}/$number" || exit
    number=$((number + 1))
done
)";
constexpr std::uintmax_t slowDisk = 10 << 20;  // bytes a second
constexpr std::chrono::seconds longestDump = 3h;

// A program that holds a component still until its input ends.
class HeldByProgram : public Writer::Hold {
public:
    // One that never got so far may hang for ever.
    ~HeldByProgram() override {
        const std::chrono::milliseconds longest = isStill_ ? longestStop : 10s;
        CloseHandle(input_);
        if (program_) WaitForSingleObject(program_, static_cast<DWORD>(longest.count()));
        CloseHandle(program_);
    }

    bool begin(const TextCommand& command, Writer::Deadline until) {
        const Descriptor said(memfd_create("said", MFD_CLOEXEC));
        Program program = programOf(command);
        // Opened here, for another user could not.
        program.arguments.insert(program.arguments.begin(),
                                 {u"sh", u"-c", u"exec \"$@\" >>\"$0\"", toUtf16(pathForPrograms(said))});
        program_ = startReader(program, &input_);
        std::uint64_t size = 0;
        while (program_ && said.size(size) && size == 0) {
            if (WaitForSingleObject(program_, 0) == WAIT_OBJECT_0 ||
                std::chrono::steady_clock::now() >= until)
                return false;
            std::this_thread::sleep_for(betweenLooks);
        }
        return isStill_ = program_ && size > 0 && isStill();
    }
    bool isStill() override { return WaitForSingleObject(program_, 0) != WAIT_OBJECT_0; }

private:
    HANDLE input_ = nullptr;
    HANDLE program_ = nullptr;
    bool isStill_ = false;
};

bool isSameFile(const Descriptor& one, const Descriptor& other, Writer::Deadline until) {
    constexpr int how = O_RDONLY | O_CLOEXEC | O_NONBLOCK;
    const Descriptor a(::open(one.path().c_str(), how)), b(::open(other.path().c_str(), how));
    std::vector<BYTE> ofA(1 << 16), ofB(ofA.size());  // for many small files, too
    DWORD countA = 1, countB = 1;
    for (std::uint64_t at = 0; countA > 0; at += countA) {
        if (!a.open() || !b.open() || std::chrono::steady_clock::now() >= until) return false;
        at = std::min(nextData(a, at), nextData(b, at));
        if (at == std::numeric_limits<std::uint64_t>::max()) break;
        if (!a.read(ofA, countA, &at) || !b.read(ofB, countB, &at) || countA != countB ||
            !std::equal(ofA.begin(), ofA.begin() + countA, ofB.begin()))
            return false;
    }
    return true;
}

// A copy is new, what is in it need not be: files that did not change look as they did before, so that
// they are not backed up again. Who owns them may make that take as long as he likes.
void keepTimes(const Descriptor& live, const Descriptor& copy, Writer::Deadline until) {
    struct stat facts, copied;
    if (!live.open() || !copy.open() || fstat(live.number(), &facts) != 0 ||
        fstat(copy.number(), &copied) != 0)
        return;
    const mode_t type = copied.st_mode & S_IFMT;
    if ((facts.st_mode & S_IFMT) != type) return;
    if (type == S_IFREG && (facts.st_size != copied.st_size || !isSameFile(live, copy, until))) return;
    std::error_code error;
    if (type == S_IFDIR)
        for (const std::string& name : namesIn(copy.path(), error))
            keepTimes(lookFor(name, &live), lookFor(name, &copy), until);
    const timespec times[2] = {facts.st_atim, facts.st_mtim};
    utimensat(copy.number(), "", times, AT_EMPTY_PATH);
}

// The same by whoever runs this process, and may be root: who works there may exchange names meanwhile.
DWORD copyPlainly(const std::vector<std::string>& files, const Descriptor& to, const Writer::Deadline& until,
                  const std::stop_token& stop) {
    TreeCopy copy(to, TreeCopy::Mounts::comeAlong,
                  [&] { return !stop.stop_requested() && std::chrono::steady_clock::now() < until; });
    int failed = 0;
    for (std::size_t i = 0; i < files.size() && !failed; ++i) {
        const Descriptor file = lookFor(files[i]);
        failed = file.open() ? copy.add(file, std::to_string(i)) : errno;
    }
    return failed == ECANCELED ? ERROR_SEM_TIMEOUT : errorFromErrno(failed);
}

// Whether a process has anything in what will be read. The places are links below its folder in /proc;
// without any, only the writer's own list can tell: it has a time limit.
bool mayMatter(const std::string& process, const std::vector<std::string>& places, const Wanted& wanted) {
    return places.empty() || wanted.isEverything() ||
           std::ranges::any_of(places, [&](const std::string& place) {
               std::vector<std::string> paths;
               return !linksOf(*wanted.programs, process, place, paths) ||
                      std::ranges::any_of(paths,
                                          [&](const std::string& path) { return wanted.includes(path); });
           });
}

// The processes of programs with these names, between blanks.
std::vector<std::string> processesOf(std::string_view names, const std::vector<std::string>& places,
                                     const Wanted& wanted) {
    const std::string all = ' ' + std::string(names) + ' ';
    std::vector<std::string> found;
    for (const auto& [process, name] : wanted.programs->all())
        if (!name.empty() && all.find(' ' + name + ' ') != all.npos && mayMatter(process, places, wanted))
            found.push_back(process);
    return found;
}

std::vector<NamedText> variablesOf(const Component& component) {
    std::vector<NamedText> variables;
    for (const NamedText& one : component.text.values()) {
        if (one.word.find(' ') != one.word.npos) continue;  // a note of ours
        const std::string name = asciiUpper(one.word);
        // The component's own stands before that of all.
        const auto known = std::ranges::find(variables, name, &NamedText::word);
        if (known == variables.end())
            variables.push_back({name, one.value});
        else if (name == "FILES")
            known->value += "\n" + one.value;
    }
    return variables;
}

// No folder, for others may have something in there, and nothing of theirs.
bool isFileOrNothing(const std::string& path, uid_t user) {
    const Descriptor found = lookFor(path);
    struct stat facts;
    if (!found.open()) return errno == ENOENT;
    return fstat(found.number(), &facts) == 0 && !S_ISDIR(facts.st_mode) && facts.st_uid == user;
}

// What a line of a text names: itself, or what is there now of a pattern in its folder.
std::vector<std::string> namedBy(const std::string& line) {
    const std::size_t last = line.rfind('/') + 1;
    if (last == 0 || line.find_first_of("*?", last) == line.npos || lookFor(line).open()) return {line};
    std::string pattern;
    for (const char c : line.substr(last)) pattern += std::string(c == '[' || c == '\\' ? "\\" : "") + c;
    std::vector<std::string> found;
    std::error_code error;
    for (const std::string& name : namesIn(line.substr(0, last), error))
        if (fnmatch(pattern.c_str(), name.c_str(), 0) == 0) found.push_back(line.substr(0, last) + name);
    std::ranges::sort(found);
    return found;
}

// Where a link leads to what a writer names. Of somebody else's only the link itself is meant: what he can't
// read would come back as his.
std::string behindLink(const std::string& path) {
    std::error_code error;
    if (!std::filesystem::is_symlink(path, error)) return path;
    const LinuxPath real(path, Folder::Links::trusted);
    const std::string folder = real.isHeld() ? ObjectRef(real.folder(), true).currentPath() : std::string();
    return folder.empty() ? path : (std::filesystem::path(folder) / real.name()).string();
}

std::string linesOf(const std::vector<std::string>& texts) {
    std::string lines;
    for (const std::string& text : texts) lines += (lines.empty() ? "" : "\n") + text;
    return lines;
}

}  // namespace

uid_t TextWriter::userOfAsked(const Asked& asked) {
    return Owner::fromText(asked.user).value_or(Owner{}).user;
}

TextWriter::TextWriter(std::string_view text) : text_(text), parts_(readText(text, {"component"})) {}

WriterUsage TextWriter::usage() const {
    const std::string_view usage = head().get("usage");
    return usage == "system"    ? WriterUsage::bootableSystemState
           : usage == "service" ? WriterUsage::systemService
           : usage == "other"   ? WriterUsage::other
                                : WriterUsage::userData;
}

bool TextWriter::helpsSnapshots() const {
    constexpr std::string_view words[] = {"hold", "copy", "check", "without"};
    return std::ranges::any_of(parts_, [&](const TextPart& part) {
        return std::ranges::any_of(words, [&](std::string_view word) { return !part.get(word).empty(); });
    });
}

std::string_view TextWriter::wordOf(const Component& component, std::string_view word) const {
    const std::string_view name = component.text.get("component");
    const auto its = std::find_if(parts_.begin() + 1, parts_.end(),
                                  [&](const TextPart& part) { return part.get("component") == name; });
    return its == parts_.end() ? head().get(word) : its->get(word);
}

bool TextWriter::isOfOwners() const {
    return head().get("as") == itsOwner;
}

std::string TextWriter::userOf(const Component& component) const {
    return std::string(isOfOwners() ? component.text.get("as") : wordOf(component, "as"));
}

Component TextWriter::componentOf(const TextPart& part) const {
    Component component;
    component.name = part.get("component");
    if (const std::size_t slash = component.name.rfind('/'); slash != std::string::npos) {
        component.path = component.name.substr(0, slash);
        component.name.erase(0, slash + 1);
    }
    if (isOfOwners()) {
        component.files = part.all("files");
        std::erase_if(component.files, [](const std::string& file) { return !lookFor(file).open(); });
        component.text = part;
    } else {
        takeFiles(part, component);
    }
    component.momentIsEnough = part.get("moment") == "enough";
    component.isCopied = !wordOf(component, "copy").empty() || !wordOf(component, "hold").empty();
    component.caption = part.get("caption");
    return component;
}

// Commands get the files as they lie here. Those that are missing stay in the text.
void TextWriter::takeFiles(const TextPart& part, Component& component) const {
    const bool isOfSystem = usage() == WriterUsage::bootableSystemState;  // its links are what it consists of
    for (const NamedText& one : part.values()) {
        const bool isFiles = one.word == "files";
        if (!isFiles && one.word != "without") {
            component.text.set(one.word, one.value);
            continue;
        }
        const std::vector<std::string> all = namedBy(one.value);
        if (!isFiles && std::ranges::find(all, one.value) == all.end())
            component.text.set(one.word, one.value);  // for what comes until the files are read
        for (const std::string& name : all) {
            const std::string path = isFiles && !isOfSystem ? behindLink(name) : name;
            component.text.set(one.word, path);
            if (!isFiles || access(path.c_str(), F_OK) != 0) continue;
            component.files.push_back(path);
            component.names.push_back(name);
        }
    }
}

std::vector<TextWriter::Asked> TextWriter::whoToAsk(const Wanted& wanted) const {
    const std::string_view runs = head().get("runs");
    std::vector<std::string> processes;
    if (!runs.empty() && (processes = processesOf(runs, head().all("lies"), wanted)).empty()) return {};
    if (!isOfOwners()) return {{head().get("as"), std::move(processes)}};
    std::vector<Asked> owners;
    for (std::string& process : processes) {
        const std::optional<Owner> owner = Owner::ofProcess(process);
        if (!owner) continue;
        auto its = std::ranges::find(owners, owner->text(), &Asked::user);
        if (its == owners.end()) its = owners.insert(its, {owner->text(), {}});
        its->processes.push_back(std::move(process));
    }
    std::ranges::sort(owners, {}, userOfAsked);
    return owners;
}

// Nobody's programs cost others their time, whatever groups they have. Users without an account, of which
// each person may have thousands, come after people and have it together, and so they have the room.
std::vector<DWORD> TextWriter::listAll(ProgramsNow& programs, const std::vector<Asked>& asked,
                                       std::vector<std::vector<TextPart>>& lists) const {
    using Clock = std::chrono::steady_clock;
    std::vector<DWORD> errors(asked.size());
    const auto ask = [&](std::size_t i, Clock::time_point until) {
        const auto rest = std::chrono::ceil<std::chrono::seconds>(until - Clock::now());
        errors[i] = rest > 0s ? list(programs, asked[i], rest, lists[i]) : ERROR_BUSY;
        return rest > 0s;
    };
    std::vector<std::size_t> people, others;  // the first of each person's; all others
    for (std::size_t i = 0; i < asked.size(); ++i) {
        if (isOfOwners() && !accountBySid(sidOfUser(userOfAsked(asked[i]))))
            others.push_back(i);
        else if (i == 0 || !isOfOwners() || userOfAsked(asked[i - 1]) != userOfAsked(asked[i]))
            people.push_back(i);
    }
    forEachIndex(people.size(), askedAtOnce, [&](std::size_t person) {
        const std::size_t first = people[person];
        const auto until = Clock::now() + timeToList();
        for (std::size_t i = first; i < asked.size(); ++i) {
            if (i > first && userOfAsked(asked[i]) != userOfAsked(asked[first])) break;
            ask(i, until);
        }
    });
    std::atomic<std::size_t> left = 0, told = 0;
    const auto until = Clock::now() + timeToList();
    forEachIndex(others.size(), askedAtOnce, [&](std::size_t i) {
        left += !ask(others[i], told < mostPartsOfOthers ? until : Clock::time_point());
        told += lists[others[i]].size();
    });
    if (left > 0)
        noticeOnce(std::string(name()) + " of " + std::to_string(left) +
                   " users was not asked: others took too long to answer, or had too much to tell.");
    return errors;
}

// Of its owner only what is theirs. Values that no command asks for are left out: a shell, or what it starts,
// may take them for more than that.
bool TextWriter::takeListed(ProgramsNow& programs, const TextPart& listed, const Asked& asked,
                            TextPart& part) const {
    constexpr std::string_view known[] = {"component", "files", "without", "touched", "caption", "moment"};
    const std::optional<Owner> owner = isOfOwners() ? Owner::fromText(asked.user) : std::nullopt;
    const std::string& process = listed.get("process");
    const bool isTheirs = std::ranges::count(asked.processes, process) > 0;
    if (owner) {
        part.set("as", asked.user);
        part.set("unit", isTheirs ? serviceOf(process, head().get("service")) : "");
        if (isTheirs && isInContainer(process)) part.set(container, process);
    }
    std::vector<std::string> files;
    for (NamedText one : listed.values()) {
        const std::string there = one.value;
        constexpr std::string_view paths[] = {"files", "without", "touched"};
        if (owner && isTheirs && std::ranges::count(paths, one.word) > 0) {
            const std::vector<std::string> here = programs.placesHere(process, there, true);
            if (here.empty()) continue;
            one.value = here.front();
        }
        const std::string name = asciiUpper(one.word);
        const bool isNamed = text_.find('$' + name) != text_.npos || text_.find("${" + name) != text_.npos;
        if (std::ranges::count(known, one.word) == 0 && !isNamed) continue;
        if (owner && one.word == "component") continue;
        if (owner && one.word == "files") {
            if (owner->has(one.value)) {
                files.push_back(one.value);
                part.set(namesThere, there);
            } else if (files.empty()) {
                return false;
            } else {
                continue;
            }
        }
        const auto holds = [&](const std::string& file) { return isBelow(one.value, file); };
        if (owner && one.word == "without" &&
            (std::ranges::none_of(files, holds) || !isFileOrNothing(one.value, owner->user)))
            continue;
        part.set(one.word, one.value);
    }
    const std::string_view name = listed.get("component");
    if (!owner) return !name.empty();
    // With the folder that it has, so that nobody's database is saved under the name of somebody else's.
    if (files.empty()) return false;
    part.set("component", std::string(name.substr(0, name.find('/'))) + files.front());
    return true;
}

std::chrono::seconds TextWriter::timeToList() const {
    const long within = std::strtol(head().get("within").c_str(), nullptr, 10);
    return within > 0 ? std::chrono::seconds(within) : longestList;
}

DWORD TextWriter::list(ProgramsNow& programs, const Asked& asked, std::chrono::seconds longest,
                       std::vector<TextPart>& found) const {
    std::string processes;
    for (const std::string& process : asked.processes) processes += process + ' ';
    const TextCommand command{.line = head().get("list"),
                              .variables = {{"PROCESSES", processes}},
                              .user = asked.user,
                              .longest = longest,
                              .isList = true,
                              .most = isOfOwners() ? mostListed : TextCommand().most};
    const std::string whose = isOfOwners() ? "of user " + asked.user.substr(0, asked.user.find(':')) : "";
    const ProgramsNow::Listed answer = programs.listed(text_ + '\0' + asked.user + '\0' + processes, [&] {
        std::string output;
        const DWORD error = run("list", whose, command, output);
        return ProgramsNow::Listed{error, std::move(output)};
    });
    if (answer.error) return answer.error;
    if (answer.output.size() == command.most) {
        noticeOnce(std::string(name()) + ' ' + whose + " tells of more than can be true, and is not heard.");
        return ERROR_BUSY;
    }
    for (const TextPart& listed : readList(answer.output, "component")) {
        TextPart part;
        for (const std::string_view command : {"hold", "copy", "check", "stop", "start"})
            if (!isOfOwners() && !listed.get(command).empty())
                noticeOnce(std::string(name()) + ": what its \"list\" prints is no command, not even as \"" +
                           std::string(command) + "\". Commands stand in the text itself.");
        if (!takeListed(programs, listed, asked, part)) continue;
        for (const NamedText& shared : head().values()) part.set(shared.word, shared.value);
        found.push_back(std::move(part));
    }
    return 0;
}

std::vector<Component> TextWriter::components(const Wanted& wanted) {
    error_ = 0;
    const std::string& needs = head().get("needs");
    if (!needs.empty() && access(needs.c_str(), F_OK) != 0) return {};
    const std::vector<Asked> asked = whoToAsk(wanted);
    if (asked.empty()) return {};
    std::vector<TextPart> parts(parts_.begin() + 1, parts_.end());
    if (!head().get("list").empty()) {
        std::vector<std::vector<TextPart>> lists(asked.size());
        const std::vector<DWORD> errors = listAll(*wanted.programs, asked, lists);
        for (std::vector<TextPart>& list : lists) std::ranges::move(list, std::back_inserter(parts));
        // Whose program does not answer spoils nothing for others.
        if (std::ranges::count(errors, 0u) == 0) error_ = errors.front();
    }
    std::vector<Component> found;
    for (const TextPart& part : parts) {
        Component component = componentOf(part);
        const auto isWanted = [&](const std::string& file) { return wanted.includes(file); };
        if (wanted.isEverything() || std::ranges::any_of(component.files, isWanted))
            found.push_back(std::move(component));
    }
    return found;
}

std::unique_ptr<Writer::Hold> TextWriter::hold(const Component& component, Deadline until) {
    const std::string_view line = wordOf(component, "hold");
    if (line.empty()) return nullptr;
    auto held = std::make_unique<HeldByProgram>();
    if (!held->begin({.line = line, .variables = variablesOf(component), .user = userOf(component)}, until))
        return nullptr;
    return held;
}

// Its folder in /proc, which no other process gets: somebody else's may have its number since it was listed.
static Descriptor openProcess(const std::string& number, const std::string& owner) {
    Descriptor process(::open(("/proc/" + number).c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC));
    const std::optional<Owner> now = Owner::whoRuns(number);
    const bool isSame = now && now->text() == owner && faccessat(process.number(), "status", F_OK, 0) == 0;
    return isSame ? std::move(process) : Descriptor();
}

// A folder is the one that was copied, and a file, which programs replace, has the same owner.
static bool isStill(const Descriptor& before, const struct stat& now) {
    struct stat then {};
    return fstat(before.number(), &then) == 0 && then.st_uid == now.st_uid &&
           S_ISDIR(then.st_mode) == S_ISDIR(now.st_mode) &&
           (!S_ISDIR(now.st_mode) || (then.st_dev == now.st_dev && then.st_ino == now.st_ino));
}

DWORD TextWriter::copy(const Component& component, const std::string& directory, Deadline until,
                       std::vector<Copied>& copies, const std::stop_token& stop) {
    std::unique_ptr<Hold> held;
    std::string_view command = wordOf(component, "copy");
    if (command.empty()) {
        held = hold(component, until);
        if (!held) return std::chrono::steady_clock::now() >= until ? ERROR_BUSY : ERROR_GEN_FAILURE;
        command = plainCopy;
    }
    const Descriptor folder(::open(directory.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    // The command is its owner's, who may give the name to somebody else's folder meanwhile.
    std::vector<Descriptor> before;
    for (const std::string& file : component.files) before.push_back(lookFor(file));
    std::vector<NamedText> variables = variablesOf(component);
    const std::string user = userOf(component), inside = held ? "" : component.text.get(container);
    const Descriptor process = inside.empty() ? Descriptor() : openProcess(inside, user);
    if (!inside.empty() && !process.open()) return ERROR_NOT_SUPPORTED;
    // From this one no way leads up into others: who is in a container stays there. Nor does anything come
    // into it by another name, which would go with the copy.
    const Descriptor alone = user.empty() ? Descriptor() : withoutMounts(folder.number());
    if (!inside.empty() && !alone.open()) return errorFromErrno(errno);
    // Some programs want a whole path, and their user can't reach the folder by its own.
    const std::string line = std::string(alone.open() ? "TO=/proc/$$/fd/9/0" : "TO=/proc/$$/cwd/0") +
                             "\nexport TO\n" + std::string(command);
    if (!inside.empty())
        for (NamedText& one : variables)
            if (one.word == "FILES") one.value = linesOf(component.text.all(namesThere));
    // Who makes the copy owns the folder.
    const bool isOwn = held && user.empty();
    struct stat facts;
    if (component.files.empty() || stat(component.files.front().c_str(), &facts) != 0 ||
        (!isOwn && facts.st_uid != geteuid() && fchown(folder.number(), facts.st_uid, facts.st_gid) != 0))
        return errorFromErrno(errno);
    const auto left =
        std::chrono::duration_cast<std::chrono::seconds>(until - std::chrono::steady_clock::now());
    const auto size = static_cast<std::int64_t>(sizeOfFiles(component, Size::taken) / slowDisk);
    // An empty file stands for a dump, whose size nobody knows before, and which holds nobody up.
    const bool isDump = !held && !isOfOwners() && S_ISREG(facts.st_mode) && facts.st_size == 0;
    const std::chrono::seconds longest =
        isDump ? longestDump : std::max(left, 1s) + std::chrono::seconds(size);
    std::string output;
    const DWORD error =
        isOwn ? copyPlainly(component.files, folder, std::chrono::steady_clock::now() + longest, stop)
              : run("copy", component.text.get("component"),
                    {.line = line,
                     .variables = std::move(variables),
                     .user = user,
                     .directory = alone.open() ? pathForPrograms(alone) : directory,
                     .longest = longest,
                     .hasOpenDirectory = alone.open(),
                     .container = process.open() ? pathForPrograms(process) : "",
                     .endsWithUs = true},
                    output, stop);
    if (error) return inside.empty() ? error : ERROR_NOT_SUPPORTED;
    if (held && !held->isStill()) return ERROR_GEN_FAILURE;
    // Nobody puts anything else there any more, but what is in a copy may still change.
    if (fchown(folder.number(), geteuid(), getegid()) != 0) return errorFromErrno(errno);
    const auto compared = std::chrono::steady_clock::now() + longest;
    for (std::size_t i = 0; i < component.files.size(); ++i) {
        const std::string &file = component.files[i], name = std::to_string(i);
        struct stat live, copied;
        if (fstatat(folder.number(), name.c_str(), &copied, AT_SYMLINK_NOFOLLOW) != 0 ||
            lstat(file.c_str(), &live) != 0 || (S_ISLNK(copied.st_mode) && !S_ISLNK(live.st_mode)) ||
            (isOfOwners() && !isStill(before[i], live)))
            return ERROR_FILE_NOT_FOUND;
        const std::string copy = directory + '/' + name;
        const Descriptor its = isOfOwners() && S_ISDIR(live.st_mode) ? std::move(before[i]) : lookFor(file);
        keepTimes(its, lookFor(name, &folder), compared);
        copies.push_back({file, copy});
        std::vector<OthersFile> others;
        if (isOfOwners())
            if (const DWORD error = findOthersFiles(its, copy, others)) return error;
        for (const OthersFile& other : others) {
            const std::string at = file + '/' + other.path;
            struct stat around {};
            if (fstat(other.around->number(), &around) != 0) return errorFromErrno(errno);
            copies.push_back({at, at, around.st_ino, other.around});
        }
    }
    return 0;
}

DWORD TextWriter::check(const Component& component, const std::vector<std::string>& files) {
    const std::string_view line = wordOf(component, "check");
    if (line.empty()) return 0;
    std::vector<NamedText> variables = variablesOf(component);
    for (NamedText& one : variables)
        if (one.word == "FILES") one.value = linesOf(files);
    std::string output;
    return run("check", component.text.get("component"),
               {.line = line,
                .variables = std::move(variables),
                .user = isOfOwners() ? userOf(component) : "",
                .directory = "/",
                .longest = longestStop},
               output);
}

// As whoever restores, unless the text leaves it to owners: services belong to root.
DWORD TextWriter::runFor(const Component& component, std::string_view word,
                         const std::stop_token& stop) const {
    if (const std::string& text = component.text.get(ofText); !text.empty() && text != id()) {
        noticeOnce(std::string(name()) + ' ' + component.text.get("component") +
                   ": its text has changed or is gone since, so its \"" + std::string(word) +
                   "\" was not run.");
        return ERROR_FILE_NOT_FOUND;
    }
    const std::string unit = isOfOwners() ? component.text.get("unit") : "";
    const std::string service = "exec systemctl " + std::string(word) + " \"$UNIT\"";
    std::string output;
    if (!unit.empty())
        return run(word, component.text.get("component"),
                   {.line = service,
                    .variables = {{"UNIT", unit}},
                    .directory = "/",
                    .longest = longestStop,
                    .lock = component.text.get(programLock)},
                   output, stop);
    const std::string_view line = wordOf(component, word);
    if (line.empty()) return 0;
    if (!component.text.get(container).empty()) {
        noticeOnce(component.files.front() + " is in use in a container: stop that first.");
        return ERROR_BUSY;
    }
    return run(word, component.text.get("component"),
               {.line = line,
                .variables = variablesOf(component),
                .user = isOfOwners() ? userOf(component) : "",
                .directory = "/",
                .longest = longestStop,
                .lock = component.text.get(programLock)},
               output, stop);
}

DWORD TextWriter::run(std::string_view word, std::string_view of, const TextCommand& command,
                      std::string& output, const std::stop_token& stop) const {
    const DWORD error = runCommand(command, output, stop);
    if (error == 0 || stop.stop_requested()) return error;
    constexpr std::size_t most = 2000;  // the end says why
    std::string said = output.substr(output.size() - std::min(output.size(), most));
    while (said.ends_with('\n')) said.pop_back();
    std::string text(name());
    if (!of.empty()) (text += ' ') += of;
    ((text += ": its command \"") += word) += '"';
    text += error == ERROR_SEM_TIMEOUT
                ? " took longer than " + std::to_string(command.longest.count()) + " seconds"
                : " failed";
    noticeOnce(said.empty() ? text + "." : text + ": " + said);
    return error;
}

DWORD TextWriter::runHead(std::string_view word, std::vector<NamedText> variables, const std::string& user,
                          const std::string& directory) const {
    std::string output;
    const auto part =
        std::ranges::find_if(parts_, [&](const TextPart& one) { return !one.get(word).empty(); });
    if (part == parts_.end()) return 0;
    return run(word, {},
               {.line = part->get(word),
                .variables = std::move(variables),
                .user = user,
                .directory = directory,
                .longest = longestStop},
               output);
}

DWORD TextWriter::moved(const std::vector<std::string>& from, const std::vector<std::string>& to) {
    if (isOfOwners()) {
        // Its owner may put a link in its place, and would have a program in a folder that is closed to him.
        const Descriptor folder = LinuxPath(to.empty() ? "" : to.front(), Folder::Links::refuse).openFolder();
        const std::optional<Owner> owner = Owner::ofFolder(folder);
        if (!owner) return ERROR_ACCESS_DENIED;
        // Who can look into a process sees the folders around where it works, too: from this one no way leads
        // up.
        const Descriptor alone = withoutMounts(folder.number());
        return runHead("moved", {{"FILES", linesOf(from)}, {"PLACES", linesOf(to)}}, owner->text(),
                       pathForPrograms(alone.open() ? alone : folder));
    }
    return runHead("moved", {{"FILES", linesOf(from)}, {"PLACES", linesOf(to)}});
}

DWORD TextWriter::saved(const std::vector<std::string>& components) {
    return runHead("saved", {{"PARTS", linesOf(components)}});
}

}  // namespace zar
