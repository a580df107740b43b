/*
 * Keeps the built-in texts, parses the word-and-value format that they and outside files are
 * written in, and picks the texts that count for a kind. readText cuts a text into a head and
 * parts and copies the head's values into each part; readList does the like for what a command
 * printed, and falls back on readText when that holds no zero bytes. textsOf takes the built-in
 * texts first and then the files of the machine's `outside` directory, comparing titles to decide
 * what replaces what. It returns whole texts, so whoever gets one has to parse it with readText.
 * Nothing is kept between calls: each call reads the directory anew.
 */
#include "platform/snapshots/texts.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>

#include "platform/files/descriptor.h"
#include "platform/files/names_in.h"
#include "platform/machine.h"
#include "platform/snapshots/disk_texts.h"
#include "platform/text/letters.h"
#include "platform/text/parts.h"
#include "platform/text/text.h"

namespace zar {
namespace {

// What may stand between a word and its value, in any number. The same two characters at the start
// of a line make it go on with the value before.
constexpr std::string_view blanks = " \t";

// Each text must begin right after the opening parenthesis with its kind and name, for titleOf
// looks at the first line alone. Lines of a script have to stay indented: one that begins in the
// first column would end the value and be read as a new word. Because they are indented, the #
// lines within scripts remain part of the value, as comments of the shell. In these raw strings \0
// and \n are two characters each, which printf, tr or sed turn into the byte, so no text holds a
// real zero byte. textsOf keeps the order of this array.
constexpr std::string_view builtIn[] = {
    // It has no `back`: LVM merges a copy that is in use only at the machine's next start, and what was
    // written until then would be lost, too.
    R"text(provider  LVM
type      software
needs     dm
list      lvs --noheadings -o lv_path --select 'lv_attr!~^[st]' | while read lv; do echo "disk $lv"; done
take      export LVM_SUPPRESS_FD_WARNINGS=1
          case $(lvs --noheadings -o lv_attr "$DISK") in
              *V*) set -- --setactivationskip n ;;  # a thin one shares its room
              *) set -- --extents 20%ORIGIN ;; esac
          said=$(lvcreate --quiet --snapshot "$@" --name "zar-$ID" "$DISK" 2>&1) && exit
          echo "$said"
          case $said in *nsufficient*) echo "It needs free room in the volume group: a fifth of the volume." ;; esac
          exit 1
place     case $TYPE in xfs) more=,nouuid ;; ext*) more=,errors=continue ;; esac
          mount -o "ro$more" "$(dirname "$DISK")/zar-$ID" "$AT"
remove    [ ! -e "$(dirname "$DISK")/zar-$ID" ] || lvremove --quiet --force "$(dirname "$DISK")/zar-$ID"
device    echo "$(dirname "$DISK")/zar-$ID"
)text",
    // A cluster runs in its own folder and says there how it is reached. Whoever runs a program of this name
    // is asked, so nothing that is said here may be more than a value.
    R"text(writer    PostgreSQL
runs      postgres postmaster
as        its owner
service   postgresql
lies      cwd
lies      cwd/pg_tblspc/*
list      for process in $PROCESSES; do
          its=/proc/$process
          said=$its/cwd/postmaster.pid
          [ -f "$said" ] || continue
          { read -r id; read -r there; read -r since; read -r port; read -r socket; } <"$said" || continue
          # In a container it has another number, and other names for its files.
          while read -r word numbers; do [ "$word" != NSpid: ] || break; done <"$its/status"
          [ "$id" = "${numbers##*[!0-9]}" ] && root=$(readlink "$its/root") &&
              folder=$(readlink "$its/cwd") && folder=${folder#"${root%/}"} &&
              [ "$its/root$folder/postmaster.pid" -ef "$said" ] &&
              [ -f "$its/cwd/PG_VERSION" ] && read -r version <"$its/cwd/PG_VERSION" || continue
          printf 'component %s%s\0process %s\0port %s\0socket %s\0caption %s\0files %s\0' "$version" \
              "$folder" "$process" "$port" "$socket" "$folder, PostgreSQL $version" "$folder"
          find "$its/cwd/pg_tblspc" -type l -printf 'files %l\0'
          # So do images call their first user.
          [ "$id" = "$process" ] ||
              printf 'login %s\0' "$(tr '\0' '\n' <"$its/environ" | sed -n 's/^POSTGRES_USER=//p')"
          # No snapshot of the folder has a log that lies elsewhere; the copy has.
          [ ! -L "$its/cwd/pg_wal" ] || printf 'moment never\0'
          printf 'without %s\0without %s\0' "$folder/postmaster.pid" "$folder/postmaster.opts"
          printf 'touched %s\0' "$folder/global/pg_control" "$folder/pg_wal" "$folder/log" "$folder/current_logfiles"
          log=$(readlink "/proc/$process/fd/2")
          [ -f "$log" ] || log=/dev/null
          command=
          [ ! -f "$its/cwd/postmaster.opts" ] || read -r command <"$its/cwd/postmaster.opts"
          program=$(readlink "$its/exe")
          printf 'programs %s\0log %s\0command %s\0' "${program%/*}" "$log" "$command"
          done
moment    enough
stop      "$PROGRAMS/pg_ctl" -s -w -t 580 -m fast -D "$(printf '%s\n' "$FILES" | head -n 1)" stop
start     folder=$(printf '%s\n' "$FILES" | head -n 1)
          printf '%s\n' "$COMMAND" >"$folder/postmaster.opts" &&
              "$PROGRAMS/pg_ctl" -s -w -t 580 -l "$LOG" -D "$folder" restart >/dev/null 2>&1
moved     IFS=$(printf '\n_'); IFS=${IFS%_}; set -f; set -- $PLACES
          for place in $FILES; do
              find pg_tblspc -lname "$place" -exec ln -sfn "$1" {} ';'
              shift
          done
copy      IFS=$(printf '\n_'); IFS=${IFS%_}; set -f --
          number=0 here=${TO%/*}
          for place in $FILES; do
              [ $number = 0 ] || set -- "$@" -T "$place=$here/$number"
              number=$((number + 1))
          done
          export PGCONNECT_TIMEOUT=30 PGHOST="$SOCKET" PGPORT="$PORT" PATH="$PROGRAMS:$PATH"
          for login in "$LOGIN" "$(id -un)" postgres; do
              psql -w -U "$login" -d template1 -c "" && export PGUSER="$login" && break
          done >/dev/null 2>&1
          pg_basebackup -w -D "$TO" --checkpoint=fast --no-sync "$@" || exit
          number=0
          for place in $FILES; do
              find "$TO/pg_tblspc" -lname "$here/$number" -exec ln -sfn "$place" {} ';'
              number=$((number + 1))
          done
)text",
    R"text(writer    System Writer
usage     system
component System Files
files     /etc
files     /boot
files     /var/lib/dpkg
files     /var/lib/rpm
files     /var/spool/cron
files     /usr/local
moment    enough
caption   packages, accounts, services and configuration
)text",
    R"text(writer    Registry Writer
usage     system
list      printf 'component Registry\nfiles %s/registry\n' "$MACHINE"
moment    enough
caption   the registry that this machine has for the engine
)text",
    disksText,
    // What the state of a machine consists of, see platform/machine_state.h, in the order in which it
    // returns.
    R"text(object    ACCOUNTS
title     users and groups
files     /etc/passwd
files     /etc/shadow
files     /etc/group
files     /etc/gshadow
files     /etc/subuid
files     /etc/subgid
returns   accounts
)text",
    R"text(object    PACKAGES
title     installed packages
needs     /usr/bin/dpkg-query
files     /var/lib/dpkg
files     /etc/apt
export    native=$(here dpkg --print-architecture)
          here dpkg-query -W -f '${db:Status-Abbrev} ${Package} ${Architecture}\n' | awk -v native="$native" \
              '$1 ~ /^.i$/ { print $3 == native || $3 == "all" ? $2 : $2 ":" $3 }' | sort >"$TO/installed"
          awk '$1 == "Package:" { name = $2 } $1 == "Auto-Installed:" && $2 { print name }' \
              "$ROOT/var/lib/apt/extended_states" 2>/dev/null | sort -u >"$TO/automatic"
          here dpkg-query -W -f '${db:Status-Abbrev} ${Package}\n' | awk '$1 == "hi" { print $2 }' | sort >"$TO/held"
activate  # Whoever may write there chooses what is installed, and so does who has a link there.
          find "$ROOT/etc/apt" -type d -exec chown 0 {} + -exec chmod go-w {} + 2>/dev/null
          find "$ROOT/etc/apt" -type l ! -user 0 -delete 2>/dev/null
          cp -a --no-clobber "$FROM/etc/apt/." "$ROOT/etc/apt/" 2>/dev/null
          cd "$ROOT/etc/apt" && find . ! -type l | while read -r name; do
              then=$FROM/etc/apt/$name
              if [ -e "$then" ]; then chown --reference="$then" "$name" && chmod --reference="$then" "$name"
              else chown 0 "$name"; chmod go-w "$name"; fi
          done
          cd "$SAID" || exit
          # Somebody may have changed a file on purpose, so none is replaced. Documents are often left out.
          name_doubtful() {
              here dpkg --verify 2>/dev/null | sed -n 's|^[^ ]* *\(/.*\)|\1|p' |
                  grep -Ev '^/usr/share/(doc|man|locale|info|lintian|groff)/' >doubtful
              set -- $(tr '\n' '\0' <doubtful | LC_ALL=C here xargs -0r dpkg -S 2>/dev/null | sed '/^local diversion /d; /^diversion by /d; s/: .*//; s/, /\n/g' | sort -u)
              [ $# = 0 ] || echo "These packages lack files, or have others than they came with. Unless that is" \
                  "on purpose: apt-get install --reinstall $*"
          }
          name_upgraded() {
              awk '/^Package: / { name = $2 } /^Status: / { is = $4 == "installed" }
                  /^Version: / && is { if (NR == FNR) was[name] = $2; else if (name in was && was[name] != $2) print name }' \
                  "$FROM/var/lib/dpkg/status" "$ROOT/var/lib/dpkg/status" 2>/dev/null >upgraded
              [ ! -s upgraded ] || echo "The state undoes no upgrade. Packages with another version than then," \
                  "$(wc -l <upgraded) in all:" $(head -n 30 upgraded)". 'zarc restore / -pitdate=DAY -replace=all' and a restart bring back all files of that day."
          }
          trap 'name_doubtful; name_upgraded' EXIT
          here dpkg-query -W -f '${db:Status-Abbrev} ${Package} ${Architecture}\n' | awk \
              -v native="$(here dpkg --print-architecture)" \
              '$1 ~ /^.i$/ { print $3 == native || $3 == "all" ? $2 : $2 ":" $3 }' | sort >present
          comm -23 installed present >missing
          : >wanted
          hold() {
              [ -e held ] || return 0  # in older backups
              set -- $(sort -u present wanted | comm -12 - held)
              [ $# = 0 ] || here apt-mark -qq hold "$@" >log
          }
          [ -s missing ] || { hold; exit; }
          DEBIAN_FRONTEND=noninteractive
          export DEBIAN_FRONTEND
          LC_ALL=C here apt-get -qq update 2>update || { cat update; exit 1; }
          here apt-cache pkgnames | sort >known
          comm -12 missing known >wanted
          LC_ALL=C here apt-get -qq -y --no-install-recommends -o Dpkg::Options::=--force-confold install \
              $(cat wanted) </dev/null >log 2>&1 || { tail log; exit 1; }
          sed -n 's/^Removing \([^ ]*\) .*/\1/p' log >went
          [ ! -s went ] || echo "These packages did not go with the others, and were removed:" $(cat went)
          comm -12 wanted automatic >marks
          [ ! -s marks ] || here apt-mark -qq auto $(cat marks) >log
          hold
          comm -23 missing known >gone
          [ -s gone ] || exit 0
          if grep -q "Failed to fetch" update; then
              echo "Not all package sources can be reached. Once they can, restore this again. Missing:" $(cat gone)
          else
              echo "No source has these any more:" $(cat gone)
          fi
          exit 1
)text",
    R"text(object    SYSFILES
title     configuration and own programs
writer    System Writer
returns   all
)text",
    R"text(object    SERVICES
title     services that start by themselves
needs     /usr/bin/systemctl
export    here systemctl --root=/ list-unit-files --no-legend --no-pager --type=service,socket,timer |
              awk '$2 ~ /^(enabled|disabled|masked)$/ { print $2, $1 }' | sort >"$TO/units"
activate  here systemctl --root=/ list-unit-files --no-legend --no-pager --type=service,socket,timer |
              awk '{ print $2, $1 }' | sort >"$SAID/present"
          comm -23 "$SAID/units" "$SAID/present" | while read -r state unit; do
              grep -q " $unit\$" "$SAID/present" || continue
              case $state in
                  enabled) here systemctl --root=/ -q unmask "$unit"; here systemctl --root=/ -q enable "$unit";;
                  disabled) here systemctl --root=/ -q unmask "$unit"; here systemctl --root=/ -q disable "$unit";;
                  masked) here systemctl --root=/ -q mask "$unit";;
              esac
          done
          [ -n "$ROOT" ] || [ ! -d /run/systemd/system ] || systemctl daemon-reload
)text",
    // Kernels belong to packages: only what is missing returns. A table of file systems that are not on
    // this machine would keep it from starting.
    R"text(object    BOOT
title     boot configuration
files     /boot
files     /etc/fstab
files     /etc/crypttab
files     /etc/default/grub
files     /etc/initramfs-tools
files     /etc/modules
activate  [ ! -d "$FROM/boot" ] || cp -a --no-clobber "$FROM/boot/." "$ROOT/boot/" 2>/dev/null
          for name in default/grub initramfs-tools modules; do
              [ ! -e "$FROM/etc/$name" ] || cp -a -T "$FROM/etc/$name" "$ROOT/etc/$name" || exit
          done
          foreign=
          for table in fstab crypttab; do
              [ -e "$FROM/etc/$table" ] || continue
              case $table in fstab) field=1;; *) field=2;; esac
              for device in $(awk -v f=$field '!/^#/ && $f ~ /^(UUID=|LABEL=|PARTUUID=|PARTLABEL=|\/dev\/)/ { print $f }' \
                  "$FROM/etc/$table"); do
                  findfs "$device" >/dev/null 2>&1 || [ -e "$device" ] || foreign="$foreign $device"
              done
          done
          if [ -n "$foreign" ]; then
              echo "fstab and crypttab stay as they are, for the machine has no$foreign"
          else
              for table in fstab crypttab; do
                  [ ! -e "$FROM/etc/$table" ] || cp -a "$FROM/etc/$table" "$ROOT/etc/$table" || exit
              done
          fi
          for program in update-initramfs update-grub; do
              [ -x "$ROOT/usr/sbin/$program" ] || continue
              case $program in update-initramfs) set -- -u;; *) set --;; esac
              here "$program" "$@" >/dev/null || exit
          done
)text",
    // A domain controller can't be put back under a domain that went on without it.
    R"text(object    ACTIVEDIRECTORY
title     the domain that this machine controls
needs     /var/lib/samba/private/sam.ldb
export    here samba-tool domain backup offline --targetdir="$TO" >"$TO/log" 2>&1 || { tail "$TO/log"; exit 1; }
          rm "$TO/log"
          mv "$TO"/samba-backup-*.tar.bz2 "$TO/domain.tar.bz2"
activate  mkdir -p "$ROOT/var/lib/samba/backup" && cp "$SAID/domain.tar.bz2" "$ROOT/var/lib/samba/backup/" &&
          echo "'zarc restore adobjects' brings single objects back. A new domain controller is made of" \
              "/var/lib/samba/backup/domain.tar.bz2 by 'samba-tool domain backup restore'."
)text",
    R"text(object    REGISTRY
title     the registry that this machine has for the engine
writer    Registry Writer
)text",
    // The logs of now go on; what came back lies beside them.
    R"text(object    EVENTLOG
title     event logs
files     /var/log/journal
files     /var/log/wtmp
files     /var/log/btmp
files     /var/log/lastlog
files     /var/log/syslog
files     /var/log/messages
files     /var/log/auth.log
files     /var/log/secure
files     /var/log/kern.log
export    [ ! -d /run/systemd/journal ] || [ -n "$ROOT" ] || journalctl --sync || true
activate  cd "$FROM/var/log" || exit
          find . ! -type d | while read -r file; do
              place=$ROOT/var/log/$file
              [ -e "$place" ] && { cmp -s "$file" "$place" && continue; place=$place.restored; }
              mkdir -p "$(dirname "$place")" && cp -a "$file" "$place" || exit
          done
)text",
    diskObjectText,
};

// Without a new line, find gives npos and substr returns the whole text.
std::string_view firstLine(std::string_view text) {
    return text.substr(0, text.find('\n'));
}

// "provider Array" of "provider   Array".
std::string titleOf(std::string_view text) {
    // Going through readText evens out the blanks, so that titles can be compared as strings
    // however a text is aligned. No part words are given, so whatever is found lands in the head,
    // and front() exists even for an empty line.
    const std::vector<TextPart> parts = readText(firstLine(text), {});
    const std::vector<NamedText>& values = parts.front().values();
    // There are no values when the first line is empty, begins with a blank or is a # comment. The
    // title is then empty, matches no kind, and textsOf leaves the text out.
    return values.empty() ? std::string() : values.front().word + " " + values.front().value;
}

}  // namespace

// Returns the first value of that word. readText puts a part's own values before those of the
// head, so the part's own wins. The reference points into values_ and must not be used after a
// later set(), which may move the elements.
const std::string& TextPart::get(std::string_view word) const {
    // Static, so that the reference returned for a word that is not there stays valid after the
    // call.
    static const std::string nothing;
    const auto found = std::ranges::find(values_, word, &NamedText::word);
    return found == values_.end() ? nothing : found->value;
}

// Gives copies in the order in which they were set, a part's own before those of the head. With
// "files /a" in the head and "files /b" in the part, the part gives /b, /a: the head's values add
// to its own here, while get() sees /b alone.
std::vector<std::string> TextPart::all(std::string_view word) const {
    std::vector<std::string> found;
    for (const NamedText& one : values_)
        if (one.word == word) found.push_back(one.value);
    return found;
}

// Appends and replaces nothing. After a second set() of the same word, get() still returns the
// first value, and all() returns both.
void TextPart::set(std::string_view word, std::string_view value) {
    values_.push_back({std::string(word), std::string(value)});
}

// Writes the values in their order, one blank after the word however many there were. Comments are
// not kept, since readText drops them.
std::string TextPart::text() const {
    std::string out;
    for (const NamedText& one : values_) {
        (out += one.word) += ' ';
        for (const char c : one.value) {
            out += c;
            // The blank marks the next line as one that goes on, and readText takes exactly this
            // one off again. Without it the second line of a script would come back as a word of
            // its own.
            if (c == '\n') out += ' ';
        }
        out += '\n';
    }
    return out;
}

// Collects a word and its value until the next line that doesn't begin with a blank, and only then
// files them with finish(). Once a part has begun, nothing goes to the head any more: in the
// System Writer text with "component" as part word, writer and usage form the head, and everything
// from component down to caption is the one part, which then gets writer and usage as well.
std::vector<TextPart> readText(std::string_view text, std::initializer_list<std::string_view> partWords) {
    // The head is there from the start, so the result is never empty, and parts.front() and
    // parts.back() may be used without a check.
    std::vector<TextPart> parts(1);
    std::string word, value;
    const auto finish = [&] {
        // Empty at the start, after a comment and after an empty line. Lines that go on from there
        // have gathered in value, but are dropped, since there is no word to file them under.
        if (word.empty()) return;
        // The new part is added before set(), so that the word that begins it becomes its own
        // first value.
        if (std::ranges::find(partWords, word) != partWords.end()) parts.emplace_back();
        parts.back().set(word, value);
        word.clear();
    };
    while (!text.empty()) {
        const std::string_view line = takePart(text, '\n');
        if (line.starts_with(' ') || line.starts_with('\t')) {
            (value += '\n') += line.substr(1);
            // Only the first blank was taken off, the rest is kept, so the indentation of a script
            // survives: a line with ten blanks in front arrives with nine.
            continue;
        }
        // Has to come before the test for a comment: a # in the first column thus ends the value
        // before it, and indented lines after the comment no longer belong to that value.
        finish();
        if (line.starts_with('#')) continue;
        // An empty line gives an empty word, so it ends the value before it and adds nothing
        // itself.
        word = line.substr(0, line.find_first_of(blanks));
        // Searches from the end of the word on. In "type      software" the word is 4 long and the
        // value starts at 10; a word that stands alone gives npos and so an empty value.
        const std::size_t start = line.find_first_not_of(blanks, word.size());
        value = start == line.npos ? "" : line.substr(start);
    }
    // No further line comes to close the last word, so it is filed here.
    finish();
    // Done last, so that the head's values stand behind all of a part's own and get() finds the
    // own ones first. Starts at 1, since the head must not be added to itself.
    for (std::size_t i = 1; i < parts.size(); ++i)
        for (const NamedText& shared : parts.front().values()) parts[i].set(shared.word, shared.value);
    return parts;
}

// Both forms give only parts, never a head. In a text, the head's values are already copied into
// the parts when it is removed; between zero bytes nothing is shared, and what comes before the
// first partWord is lost.
std::vector<TextPart> readList(std::string_view printed, std::string_view partWord) {
    // One zero byte anywhere decides for the whole output. The PostgreSQL text prints with them,
    // the Registry Writer's prints lines. Empty output takes this way too and gives an empty list.
    if (printed.find('\0') == printed.npos) {
        std::vector<TextPart> parts = readText(printed, {partWord});
        // readText always returns a head, so there is a first element to erase, even if nothing
        // was printed.
        parts.erase(parts.begin());
        return parts;
    }
    std::vector<TextPart> parts;
    // Tells whether the last part is free of new lines so far. It can become false only once there
    // is a part, which is why pop_back() never meets an empty list.
    bool isGood = true;
    // Each turn takes one entry up to its zero byte and cuts both off. What follows the last zero
    // byte is not looked at, so an entry that was cut off in the middle doesn't count.
    for (std::size_t end; (end = printed.find('\0')) != printed.npos; printed.remove_prefix(end + 1)) {
        const std::string_view one = printed.substr(0, end);
        const std::string_view word = one.substr(0, one.find(' '));
        if (word == partWord) {
            // Whether a part is good is known only when the next one begins, so the one before is
            // judged here and the last one after the loop.
            if (!isGood) parts.pop_back();
            parts.emplace_back();
            isGood = true;
        }
        if (parts.empty()) continue;
        // Skips the word and the one blank behind it: "port 5432" gives 5432 from position 5. For
        // an entry without a blank, such as "port", that would be 5 in a string of 4, where substr
        // throws; std::min makes it 4 and the value empty.
        parts.back().set(word, one.substr(std::min(word.size() + 1, one.size())));
        // Once false, it stays so until the next part begins: a single entry with a new line drops
        // the whole part, whatever else it holds.
        isGood = isGood && one.find('\n') == one.npos;
    }
    // The last part has no successor that would have judged it.
    if (!isGood) parts.pop_back();
    return parts;
}

// Texts name commands, which run with the rights of whoever works here. Where everybody has a group of his
// own, its members may change his files, too: only root's are for root alone.
static bool isTrusted(const Descriptor& text) {
    struct stat facts;
    const uid_t self = geteuid();
    // Asks the open descriptor and not the path, so the answer is about the file that was opened,
    // even if the name has since come to mean another. A failing fstat counts as no. A file of
    // mode 664 has the bit 020: it is refused for root, whose mask is 022, and passes for another
    // user, whose mask is 002, if he or root owns it.
    return fstat(text.number(), &facts) == 0 && (facts.st_uid == 0 || facts.st_uid == self) &&
           (facts.st_mode & (self == 0 ? 022 : 002)) == 0;
}

// Only tellUnknownWords reads this, and only for writers from outside; words of the other kinds,
// such as title or returns, are not in it. A new word for writers has to be added here, or texts
// that use it are reported, unless they name it as a variable.
constexpr std::string_view wordsOfWriters[] = {
    "writer", "usage",   "needs",   "runs",  "lies",   "as",      "service", "component",
    "files",  "without", "touched", "list",  "within", "moment",  "hold",    "copy",
    "check",  "saved",   "stop",    "start", "moved",  "caption", "since",   "differs"};

// What nobody reads was meant to be something else, and a database would be without it each night.
static void tellUnknownWords(Machine& machine, const std::string& path, const std::string& text) {
    for (const TextPart& part : readText(text, {"component"}))
        for (const auto& [word, value] : part.values()) {
            // Commands name a value by its word in capitals, so a word of the text's own counts as
            // used if, say, "folder" appears as $FOLDER or ${FOLDER anywhere in the text. It is a
            // plain search: $FOLDERS would count for "folder", too.
            const std::string name = asciiUpper(word);
            const bool isUsed = text.find('$' + name) != text.npos || text.find("${" + name) != text.npos;
            if (!word.empty() && !isUsed &&
                std::ranges::find(wordsOfWriters, word) == std::end(wordsOfWriters))
                machine.noticeOnce(toUtf16(path + ": the word \"" + word +
                                           "\" means nothing there, and no command of the text uses it. What "
                                           "it says is passed over."));
        }
}

// What is left of the built-in texts comes first, in the order of the array, then those from
// outside in the order of their file names. A text that replaces another is added at the end and
// does not take the former's place.
std::vector<std::string> textsOf(std::string_view kind) {
    std::vector<std::string> texts;
    // The number of built-in texts still at the front of the list. It stays 0 while they are being
    // added, so built-in writers don't replace one another.
    std::size_t ours = 0;  // which make room for others of their names
    // Adds a text if it is of the wanted kind, and returns whether it did. It gets a copy, so the
    // caller can still use its own text afterwards.
    const auto take = [&](std::string text) {
        const std::string title = titleOf(text);
        // The blank behind the kind keeps a kind from matching a longer word that begins with it.
        if (!title.starts_with(std::string(kind) + " ")) return false;
        // Writers are asked, all that there are; of anything else one text says what counts.
        const auto last = kind == "writer" ? texts.begin() + static_cast<std::ptrdiff_t>(ours) : texts.end();
        // Looks for a text with the same title before `last`, which is worked out anew on each
        // call, since erase and push_back make older iterators invalid.
        const auto former =
            std::find_if(texts.begin(), last, [&](const std::string& one) { return titleOf(one) == title; });
        if (former != last) {
            // Takes 1 off if the text that goes is a built-in one. With 3 built-in writers and a
            // match at index 0, 0 < 3 leaves 2. A second outside writer of that name is then
            // compared with those 2 only, finds nothing and is added beside the first. Must be
            // worked out before erase, while former is still valid.
            ours -= static_cast<std::size_t>(former - texts.begin()) < ours;
            texts.erase(former);
        }
        texts.push_back(std::move(text));
        return true;
    };
    for (const std::string_view text : builtIn) take(std::string(text));
    // From here on, writers are compared with these texts only, and no longer with those added
    // later.
    ours = texts.size();
    Machine* const machine = current<Machine>();
    // Without a machine there is no `outside` directory to look in, and the built-in texts are all
    // there is.
    if (!machine) return texts;
    // Not looked at afterwards: that the directory can't be listed is not reported.
    std::error_code missing;
    const std::string outside = machine->file("outside");
    std::vector<std::string> files = namesIn(outside, missing);
    // The order also decides between two files with one title: for all kinds but writers, the one
    // whose name sorts last stays.
    std::ranges::sort(files);  // the same each time
    for (const std::string& file : files) {
        // O_NONBLOCK keeps the open from waiting for a writer if the name is a named pipe.
        // O_CLOEXEC keeps the descriptor from programs that are started meanwhile.
        const Descriptor opened(::open((outside + '/' + file).c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK));
        std::string text;
        if (!opened.open()) continue;
        // Comes before the reading, so nothing of a refused file gets into the list. The others
        // are still gone through.
        if (!isTrusted(opened)) {
            machine->noticeOnce(
                toUtf16(outside + '/' + file + " does not count, for others could change it."));
            continue;
        }
        // The order matters: the words are checked only if the file could be read and its text was
        // taken. A text of another kind is passed over without a notice, for it may be wanted in a
        // call for that kind.
        if (readWholeFile(opened.path(), text) == 0 && take(text) && kind == "writer")
            tellUnknownWords(*machine, outside + '/' + file, text);
    }
    return texts;
}

}  // namespace zar
