#include "vm/files_back/agent_way.h"

#include <archive.h>
#include <archive_entry.h>

#include <cstring>
#include <ctime>
#include <fstream>
#include <random>

#include "base/codes.h"
#include "base/files/files.h"
#include "base/text/format.h"
#include "platform/files/files.h"
#include "platform/names/path_map.h"

namespace zar {
namespace {

// So much travels at once: the machine needs room for it beside the files themselves.
constexpr std::int64_t parcelSize = 8 << 20;

// The folder in which files wait belongs to us, but it may lie in one of somebody else, who can put another
// in its place or a link on the way at any moment. So each step is taken to a folder, and then it is looked
// whether that lies where the last one did. What is carried passes through a folder in /tmp, which is safe:
// "in" tells there which folder ours is, and which one it lies in.
#define ZAR_STEP                                                                                            \
    "step() { h=$(stat -c %d:%i .) && cd -P \"./$1\" 2>/dev/null && [ \"$(stat -c %d:%i ..)\" = \"$h\" ]; " \
    "}\n"
#define ZAR_ENTER                                                                                            \
    "n=${1##*/} p=/tmp/${1##*/}p; cd -P \"$1\" && [ \"$(stat -c %d:%i . ..)\" = \"$(cat $p/in)\" ] || exit " \
    "5\n"
#define ZAR_IS_CLOSED "[ -O . ] && case $(stat -c %a .) in *700) ;; *) false;; esac"

// The exit status says which folder, and whether the machine's tar knows more than names and contents. What a
// killed copy has left there days ago goes: it is emptied from inside, for somebody may have given its name
// to another folder. Only where nobody else may write does it prove anything that a file is ours. Links lead
// there when root or this login has made them, in a folder of theirs; a system may belong to another number.
constexpr int firstFolder = 20, mayNotWrite = 5, hasNoRoom = 6;
constexpr std::string_view beginScript = ZAR_STEP R"(
reach() {
    trusted=" 0 $(id -u) $(stat -c %u /) " rest=$1/
    cd /
    while [ -n "$rest" ]; do
        c=${rest%%/*} rest=${rest#*/}
        if [ -L "$c" ]; then
            for u in $(stat -c %u . "$c"); do case $trusted in *" $u "*) ;; *) return 1;; esac; done
            cd -P "./$c" || return
        elif [ -n "$c" ]; then
            step "$c" || return
        fi
    done
}
n=$1; shift; i=20
case $(tar --help 2>&1) in *--xattrs-include*) i=21;; esac
for f; do
    if [ -d "$f" ]; then
        reach "$f" || exit 5
        find . /tmp -maxdepth 1 -type d -name '.zar-????????????????*' -mtime +1 -exec sh -c '
            for d; do
                o=own${d##*/}
                (cd -P "$d" && )" ZAR_IS_CLOSED R"( || exit
                if [ -O "$o" ]; then chmod -R u+rwx .; rm -rf new aside "$o"; fi
                case $d in /tmp/*p) rm -f parcel list in;; esac)
                rmdir "$d"
            done' sh {} + 2>/dev/null
        mkdir -m 700 "$n" || { [ ! -w . ] || exit 6; exit 5; }
        step "$n" && )" ZAR_IS_CLOSED R"( || exit 5
        mkdir new aside "own$n" && mkdir -m 700 "/tmp/${n}p" && {
            stat -c %d:%i . .. >"/tmp/${n}p/in" && exit $i
            rm -f "/tmp/${n}p/in"; rmdir "/tmp/${n}p"
        }
        rmdir new aside "own$n"; cd .. && rmdir "$n"
        exit 6
    fi
    i=$((i + 2))
done
exit 4)";

constexpr std::string_view unpackScript = ZAR_ENTER R"(
if [ "$2" = more ]; then tar --xattrs '--xattrs-include=*' --acls -xpf $p/parcel -C new; else tar -xpf $p/parcel -C new; fi
s=$?; rm -f $p/parcel; exit $s)";

// The first piece of a large file finds it empty.
constexpr std::string_view appendScript = ZAR_ENTER R"(
truncate -s "$3" "new/$2" && cat $p/parcel >>"new/$2"
s=$?; rm -f $p/parcel; exit $s)";
constexpr std::string_view completeScript = ZAR_ENTER R"(
cd new && truncate -s "$3" "$2" && chmod "$4" "$2" && { touch -d "@$5.$6" "$2" 2>/dev/null || touch -d "@$5" "$2"; })";

// What is there already goes aside, with all that it holds, and is listed: why, its name there, where it
// belongs. A link is never taken for the folder that it leads to. The folder where all belongs is open as 7,
// ours as 8, and what is put as 9.
#define ZAR_PUT                                                                              \
    ZAR_STEP                                                                                 \
    "there() { [ -e \"$1\" ] || [ -L \"$1\" ]; }\n"                                          \
    "reach() {\n"                                                                            \
    "    d=/${1%\"${1##*/}\"}; [ \"$d\" != \"$at\" ] || return 0\n"                          \
    "    at= rest=${d#/}; cd /proc/self/fd/7 || return\n"                                    \
    "    while [ -n \"$rest\" ]; do step \"${rest%%/*}\" || return; rest=${rest#*/}; done\n" \
    "    at=$d\n"                                                                            \
    "}\n"                                                                                    \
    "put() {\n"                                                                              \
    "    m=\n"                                                                               \
    "    if [ ! -d \"$1\" ] || [ -L \"$1\" ]; then ln -T \"$1\" \"$2\" && return; fi\n"      \
    "    ! there \"$2\" || return\n"                                                         \
    "    [ -w \"$1\" ] || [ -L \"$1\" ] || { m=$(stat -c %a \"$1\"); chmod u+w \"$1\"; }\n"  \
    "    mv -nT \"$1\" \"$2\" && ! there \"$1\" && { [ -z \"$m\" ] || chmod $m \"$2\"; }\n"  \
    "}\n"                                                                                    \
    "note() {\n"                                                                             \
    "    w=no; ! reach \"$2\" || ! there \"./${2##*/}\" || w=taken\n"                        \
    "    printf \"%s\\0\" $w \"$1\" \"$2\" >>$list\n"                                        \
    "}\n"
constexpr std::string_view settleScript = ZAR_ENTER R"(
export list=$p/list
exec 7<.. 8<. 9<new; cd new || exit 5
find . ! -name . -print0 | xargs -0 sh -c ')" ZAR_PUT R"(
i=0
for f; do
    f=${f#./}
    s=/proc/self/fd/9/$f t=./${f##*/}
    there "$s" || continue
    if reach "$f"; then
        if [ -d "$s" ] && [ ! -L "$s" ] && [ -d "$t" ] && [ ! -L "$t" ]; then continue; fi
        put "$s" "$t" && continue
    fi
    i=$((i + 1))
    mv "$s" "/proc/self/fd/8/aside/$$-$i" && note "$$-$i" "$f" || exit 255
done' sh 2>/dev/null)";
constexpr std::string_view settleAsScript = ZAR_ENTER R"(
export list=$p/list
exec 7<.. 9<aside
xargs -0 -n 20 sh -c ')" ZAR_PUT R"(
while [ $# -gt 1 ]; do
    reach "$2" && put "/proc/self/fd/9/$1" "./${2##*/}" || note "$1" "$2" || exit 255
    shift 2
done' sh <$p/parcel 2>/dev/null
s=$?; rm -f $p/parcel; exit $s)";
constexpr std::string_view findScript = ZAR_ENTER R"(
export list=$p/list
exec 7<..
xargs -0 sh -c ')" ZAR_PUT R"(
for f; do ! reach "$f" || ! there "./${f##*/}" || note - "$f" || exit 255; done' sh <$p/parcel 2>/dev/null
s=$?; rm -f $p/parcel; exit $s)";
constexpr std::string_view fetchScript =
    R"(cd "/tmp/${1##*/}p" && [ -e list ] || exit 0; mv list parcel; exit 3)";
constexpr std::string_view endScript = R"(
()" ZAR_ENTER R"(rm -rf new aside 2>/dev/null || { chmod -R u+rwx .; rm -rf new aside; }
rmdir "own$n")
rm -f "/tmp/${1##*/}p/parcel" "/tmp/${1##*/}p/list" "/tmp/${1##*/}p/in"
rmdir "/tmp/${1##*/}p" "$1")";
#undef ZAR_PUT
#undef ZAR_IS_CLOSED
#undef ZAR_ENTER
#undef ZAR_STEP

// Goes with the object.
class PassingFile {
public:
    PassingFile() {
        FileHandle file;
        rc = psCreateTempFile(file, path);
    }
    ~PassingFile() {
        if (rc.ok()) DeleteFileW(path.c_str());
    }
    PassingFile(const PassingFile&) = delete;
    PassingFile& operator=(const PassingFile&) = delete;

    std::string native() const { return typedPathOf(path); }

    std::u16string path;
    Rc rc;
};

}  // namespace

class AgentWay::Parcel {
public:
    explicit Parcel(bool knowsMore) : archive_(archive_write_new()) {
        // Where tar knows little, long names are all it needs to know of.
        if (knowsMore) {
            archive_write_set_format_pax_restricted(archive_);
            archive_write_set_options(archive_, "hdrcharset=BINARY");
        } else {
            archive_write_set_format_gnutar(archive_);
        }
        archive_write_set_bytes_in_last_block(archive_, 1);
        if (file.rc.ok() && archive_write_open_filename(archive_, file.native().c_str()) != ARCHIVE_OK)
            file.rc = rc::writeFailed;
    }
    ~Parcel() { archive_write_free(archive_); }
    Parcel(const Parcel&) = delete;
    Parcel& operator=(const Parcel&) = delete;

    Rc add(archive_entry* entry, archive* source) {
        archive_entry_sparse_clear(entry);
        if (archive_write_header(archive_, entry) < ARCHIVE_WARN) return refusal();
        constexpr std::int64_t aboutHeader = 1024;
        size += aboutHeader;
        if (!source || archive_entry_filetype(entry) != AE_IFREG || archive_entry_size(entry) == 0) return {};
        content += static_cast<std::uint64_t>(archive_entry_size(entry));
        size += archive_entry_size(entry);
        const void* data = nullptr;
        std::size_t length = 0;
        std::int64_t offset = 0, at = 0;
        int answer = ARCHIVE_OK;
        while ((answer = archive_read_data_block(source, &data, &length, &offset)) == ARCHIVE_OK) {
            static constexpr char zeros[4096] = {};
            while (at < offset) {
                const auto some = std::min<std::int64_t>(offset - at, sizeof zeros);
                if (archive_write_data(archive_, zeros, static_cast<std::size_t>(some)) < 0) return refusal();
                at += some;
            }
            if (length > 0 && archive_write_data(archive_, data, length) < 0) return refusal();
            at += static_cast<std::int64_t>(length);
        }
        return answer == ARCHIVE_EOF ? rc::success : rc::readFailed;
    }
    Rc close() { return archive_write_close(archive_) == ARCHIVE_OK ? rc::success : refusal(); }

    PassingFile file;
    std::int64_t size = 0;
    std::uint64_t content = 0;

private:
    Rc refusal() const { return archive_errno(archive_) == ENOSPC ? rc::diskFull : rc::writeFailed; }

    archive* const archive_;
};

AgentWay::AgentWay(GuestScripts& guest) : guest_(guest) {}
AgentWay::~AgentWay() {
    end();
}

Rc AgentWay::begin(std::span<const std::string> folders, std::size_t& found) {
    std::random_device random;
    const std::string name = formatNarrow(".zar-%08x%08x", random(), random());
    std::vector<std::string_view> words(folders.begin(), folders.end());
    words.insert(words.begin(), name);
    std::int32_t exitCode = 0;
    if (const Rc rc = guest_.runScript(beginScript, std::move(words), exitCode); rc.failed()) return rc;
    if (exitCode == hasNoRoom) return rc::diskFull;
    if (exitCode < firstFolder) return exitCode == mayNotWrite ? rc::accessDenied : rc::notFound;
    found = static_cast<std::size_t>(exitCode - firstFolder) / 2;
    if (found >= folders.size()) return rc::systemError;
    knowsMore_ = (exitCode - firstFolder) % 2 == 1;
    folder_ = (folders[found] == "/" ? "" : folders[found]) + '/' + name;
    return {};
}

Rc AgentWay::add(archive_entry* entry, archive* source) {
    constexpr unsigned short open = 0700;
    ++added_;
    if (!parcel_) parcel_ = std::make_unique<Parcel>(knowsMore_);
    if (parcel_->file.rc.failed()) return parcel_->file.rc;
    const auto mode = archive_entry_perm(entry);
    if (archive_entry_filetype(entry) == AE_IFDIR) {
        // Others come into it; what it is, it becomes at last.
        folders_.emplace_back(archive_entry_clone(entry), archive_entry_free);
        archive_entry_set_perm(entry, mode | open);
    } else if (archive_entry_hardlink(entry) == nullptr && archive_entry_size(entry) > parcelSize) {
        return sendLarge(entry, source);
    }
    if (const Rc rc = parcel_->add(entry, source); rc.failed()) return rc;
    return parcel_->size >= parcelSize ? send() : rc::success;
}

std::string AgentWay::parcelPlace() const {
    return "/tmp" + folder_.substr(folder_.rfind('/')) + "p/parcel";
}
Rc AgentWay::carry(const std::u16string& file) {
    return guest_.CopyFileTo(file, parcelPlace());
}

Rc AgentWay::send() {
    if (!parcel_) return {};
    const std::unique_ptr<Parcel> parcel = std::move(parcel_);
    if (const Rc rc = parcel->close(); rc.failed()) return rc;
    if (const Rc rc = carry(parcel->file.path); rc.failed()) return rc;
    std::int32_t exitCode = 0;
    if (const Rc rc = guest_.runScript(unpackScript, {folder_, knowsMore_ ? "more" : ""}, exitCode);
        rc.failed())
        return rc;
    if (exitCode != 0) return rc::writeFailed;
    return goesOn(parcel->content) ? rc::success : rc::abortedByUser;
}

// In pieces: the machine has no room for it twice.
Rc AgentWay::sendLarge(archive_entry* entry, archive* source) {
    const auto mode = archive_entry_perm(entry);
    const std::string name = archive_entry_pathname(entry), size = std::to_string(archive_entry_size(entry));
    constexpr unsigned short writable = 0600;
    archive_entry_set_perm(entry, mode | writable);
    archive_entry_set_size(entry, 0);
    if (const Rc rc = parcel_->add(entry, nullptr); rc.failed()) return rc;
    if (const Rc rc = send(); rc.failed()) return rc;

    std::int32_t exitCode = 0;
    const auto append = [&](std::uint64_t start, const std::string& piece) -> Rc {
        const PassingFile file;
        if (file.rc.failed()) return file.rc;
        std::ofstream out(file.native(), std::ios::binary);
        out.write(piece.data(), static_cast<std::streamsize>(piece.size()));
        out.close();
        if (!out) return rc::diskFull;
        if (const Rc rc = carry(file.path); rc.failed()) return rc;
        if (const Rc rc = guest_.runScript(appendScript, {folder_, name, std::to_string(start)}, exitCode);
            rc.failed())
            return rc;
        return exitCode == 0 ? rc::success : rc::writeFailed;
    };
    if (const Rc rc = eachPiece(source, parcelSize, append); rc.failed()) return rc;
    const Rc rc = guest_.runScript(completeScript,
                                   {folder_, name, size, formatNarrow("%04o", unsigned{mode}),
                                    std::to_string(archive_entry_mtime(entry)),
                                    formatNarrow("%09d", static_cast<int>(archive_entry_mtime_nsec(entry)))},
                                   exitCode);
    return rc.ok() && exitCode != 0 ? rc::writeFailed : rc;
}

Rc AgentWay::settle(std::vector<UnsettledFile>& unsettled) {
    // Of one parcel tar makes the links last, which would be the date of their folder.
    if (const Rc rc = send(); rc.failed()) return rc;
    if (!folders_.empty()) parcel_ = std::make_unique<Parcel>(knowsMore_);
    for (; !folders_.empty(); folders_.pop_back())  // the deepest first
        if (const Rc rc = parcel_->add(folders_.back().get(), nullptr); rc.failed()) return rc;
    if (const Rc rc = send(); rc.failed()) return rc;
    std::int32_t exitCode = 0;
    if (const Rc rc = guest_.runScript(settleScript, {folder_}, exitCode); rc.failed()) return rc;
    return exitCode == 0 ? fetchUnsettled(unsettled, added_) : rc::writeFailed;
}

// More words than fit into a command.
Rc AgentWay::runWith(std::span<const std::string> words, std::string_view script, std::int32_t& exitCode) {
    const PassingFile list;
    if (list.rc.failed()) return list.rc;
    std::ofstream out(list.native(), std::ios::binary);
    for (const std::string& word : words) out << word << '\0';
    out.close();
    if (!out) return rc::diskFull;
    const Rc rc = carry(list.path);
    return rc.ok() ? guest_.runScript(script, {folder_}, exitCode) : rc;
}

Rc AgentWay::settleAs(std::span<const UnsettledFile> files, std::vector<UnsettledFile>& unsettled) {
    std::vector<std::string> words;
    for (const UnsettledFile& file : files) words.insert(words.end(), {file.key, file.name});
    std::int32_t exitCode = 0;
    if (const Rc rc = runWith(words, settleAsScript, exitCode); rc.failed()) return rc;
    return exitCode == 0 ? fetchUnsettled(unsettled, files.size()) : rc::writeFailed;
}

Rc AgentWay::findTaken(std::span<const std::string> names, std::vector<std::string>& taken) {
    std::int32_t exitCode = 0;
    if (const Rc rc = runWith(names, findScript, exitCode); rc.failed()) return rc;
    std::vector<UnsettledFile> found;
    if (const Rc rc = exitCode == 0 ? fetchUnsettled(found, names.size()) : rc::readFailed; rc.failed())
        return rc;
    for (UnsettledFile& file : found) taken.push_back(std::move(file.name));
    return {};
}

// No more than there can be: the machine may write there what it likes.
Rc AgentWay::fetchUnsettled(std::vector<UnsettledFile>& unsettled, std::size_t most) {
    std::int32_t exitCode = 0;
    if (const Rc rc = guest_.runScript(fetchScript, {folder_}, exitCode); rc.failed() || exitCode == 0)
        return rc;
    const PassingFile list;
    if (list.rc.failed()) return list.rc;
    if (const Rc rc = guest_.CopyFileFrom(parcelPlace(), list.path); rc.failed()) return rc;
    std::ifstream in(list.native(), std::ios::binary);
    std::string why;
    for (UnsettledFile file;
         std::getline(in, why, '\0') && std::getline(in, file.key, '\0') && std::getline(in, file.name, '\0');
         unsettled.push_back(file)) {
        if (unsettled.size() == most) return rc::readFailed;
        file.taken = why == "taken";
    }
    return unsettled.empty() ? rc::readFailed : rc::success;
}

void AgentWay::end() {
    parcel_.reset();
    std::int32_t ignored = 0;
    if (!folder_.empty()) (void)guest_.runScript(endScript, {folder_}, ignored);
    folder_.clear();
}

}  // namespace zar
