#include "platform/snapshots/texts.h"

#include <algorithm>
#include <filesystem>
#include <set>

#include "platform/machine.h"

namespace zar {
namespace {

constexpr std::string_view blanks = " \t";

constexpr std::string_view builtIn[] = {
    R"text(provider  LVM
type      software
needs     /dev/mapper/control
list      lvs --noheadings -o lv_path --select 'lv_attr!~^[sVt]' | while read lv; do echo "disk $lv"; done
take      lvcreate --quiet --snapshot --extents 20%ORIGIN --name "zar-$ID" "$DISK"
place     [ "$TYPE" = xfs ] && more=,nouuid
          mount -o "ro$more" "$(dirname "$DISK")/zar-$ID" "$AT"
back      lvconvert --merge "$(dirname "$DISK")/zar-$ID"
remove    [ ! -e "$(dirname "$DISK")/zar-$ID" ] || lvremove --quiet --force "$(dirname "$DISK")/zar-$ID"
device    echo "$(dirname "$DISK")/zar-$ID"
)text",
    // A cluster runs in its own folder and says there how it is reached.
    R"text(writer    PostgreSQL
runs      postgres postmaster
list      for process in $PROCESSES; do
          folder=$(readlink "/proc/$process/cwd") || continue
          { read -r id; read -r its; read -r since; read -r port; read -r socket; } 2>/dev/null \
              <"$folder/postmaster.pid" || continue
          [ "$id" = "$process" ] || continue
          version=$(cat "$folder/PG_VERSION")
          printf 'component %s/%s\nas %s\nport %s\nsocket %s\ncaption %s\nfiles %s\n' "$version" \
              "$(basename "$folder")" "$(stat -c %U "$folder")" "$port" "$socket" \
              "PostgreSQL $version, port $port" "$folder"
          find "$folder/pg_tblspc" -type l -printf 'files %l\n'
          done
moment    enough
copy      IFS=$(printf '\n_'); IFS=${IFS%_}; set -f --
          number=0 here=${TO%/*}
          for place in $FILES; do
              [ $number = 0 ] || set -- "$@" -T "$place=$here/$number"
              number=$((number + 1))
          done
          pg_basebackup -w -h "$SOCKET" -p "$PORT" -D "$TO" --checkpoint=fast --no-sync "$@" || exit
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
    R"text(writer    ASR Writer
usage     system
component Disks/Layout
copy      mkdir "$TO" && cd "$TO" && lsblk -J -b -O >disks.json && cp /proc/self/mountinfo mounts &&
          for disk in $(lsblk -dnro NAME,TYPE | sed -n 's/ disk$//p'); do
              sfdisk --dump "/dev/$disk" >"$disk.partitions" 2>/dev/null || rm "$disk.partitions"
          done
caption   partition tables and file systems, as text
)text",
};

std::string_view firstLine(std::string_view text) {
    return text.substr(0, text.find('\n'));
}

// "provider Array" of "provider   Array".
std::string titleOf(std::string_view text) {
    const std::vector<TextPart> parts = readText(firstLine(text), {});
    const std::vector<NamedText>& values = parts.front().values();
    return values.empty() ? std::string() : values.front().word + " " + values.front().value;
}

}  // namespace

std::string_view TextPart::get(std::string_view word) const {
    const auto found = std::ranges::find(values_, word, &NamedText::word);
    return found == values_.end() ? std::string_view() : std::string_view(found->value);
}

std::vector<std::string> TextPart::all(std::string_view word) const {
    std::vector<std::string> found;
    for (const NamedText& one : values_)
        if (one.word == word) found.push_back(one.value);
    return found;
}

void TextPart::set(std::string_view word, std::string_view value) {
    values_.push_back({std::string(word), std::string(value)});
}

std::string TextPart::text() const {
    std::string out;
    for (const NamedText& one : values_) {
        (out += one.word) += ' ';
        for (const char c : one.value) {
            out += c;
            if (c == '\n') out += ' ';
        }
        out += '\n';
    }
    return out;
}

std::vector<TextPart> readText(std::string_view text, std::initializer_list<std::string_view> partWords) {
    std::vector<TextPart> parts(1);
    std::string word, value;
    const auto finish = [&] {
        if (word.empty()) return;
        if (std::ranges::find(partWords, word) != partWords.end()) parts.emplace_back();
        parts.back().set(word, value);
        word.clear();
    };
    while (!text.empty()) {
        const std::size_t end = std::min(text.find('\n'), text.size());
        const std::string_view line = text.substr(0, end);
        text.remove_prefix(std::min(end + 1, text.size()));
        if (line.starts_with(' ') || line.starts_with('\t')) {
            (value += '\n') += line.substr(1);
            continue;
        }
        finish();
        if (line.starts_with('#')) continue;
        word = line.substr(0, line.find_first_of(blanks));
        const std::size_t start = line.find_first_not_of(blanks, word.size());
        value = start == line.npos ? "" : line.substr(start);
    }
    finish();
    for (std::size_t i = 1; i < parts.size(); ++i)
        for (const NamedText& shared : parts.front().values()) parts[i].set(shared.word, shared.value);
    return parts;
}

std::vector<std::string> textsOf(std::string_view kind) {
    std::vector<std::string> texts;
    const auto take = [&](std::string text) {
        const std::string title = titleOf(text);
        if (!title.starts_with(std::string(kind) + " ")) return;
        std::erase_if(texts, [&](const std::string& other) { return titleOf(other) == title; });
        texts.push_back(std::move(text));
    };
    for (const std::string_view text : builtIn) take(std::string(text));
    const Machine* machine = current<Machine>();
    if (!machine) return texts;
    std::error_code missing;
    std::set<std::string> files;  // in the same order each time
    for (const auto& file : std::filesystem::directory_iterator(machine->file("outside"), missing))
        files.insert(file.path());
    for (const std::string& file : files) {
        std::string text;
        if (readWholeFile(file, text) == 0) take(std::move(text));
    }
    return texts;
}

}  // namespace zar
