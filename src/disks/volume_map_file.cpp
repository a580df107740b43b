#include "disks/volume_map_file.h"

#include <algorithm>

#include "base/codes.h"
#include "base/files/files.h"
#include "base/files/whole_file.h"
#include "base/text/strings.h"
#include "base/trace/trace_diagnostics.h"
#include "localdb/codes.h"
#include "platform/files/files.h"
#include "platform/text/parts.h"
#include "platform/text/text.h"
#include "system/codes.h"

namespace zar {
namespace {

constexpr std::u16string_view header = u"#===  Volume mapping for Windows system  ===#\n";
constexpr std::u16string_view begins = u"VOLUME_INFO_BEGIN:", volumes = u"vol_source_target_pair:",
                              luns = u"lun_source_target_pair:", ends = u"VOLUME_INFO_END:";

bool travels(std::u16string_view name, std::u16string_view separators) {
    return !name.empty() && name.find_first_of(separators) == name.npos;
}

std::vector<std::u16string> wordsOf(std::u16string_view text, std::u16string_view separators) {
    std::vector<std::u16string> words;
    while (true) {
        const std::size_t start = text.find_first_not_of(separators);
        if (start == text.npos) return words;
        text.remove_prefix(start);
        const std::size_t end = std::min(text.find_first_of(separators), text.size());
        words.emplace_back(text.substr(0, end));
        text.remove_prefix(end);
    }
}

}  // namespace

const volMapEntry* WinMDCtlFile::find(std::u16string_view source, std::u16string_view target) const {
    for (const volMapEntry& entry : map)
        if (entry.sourceVolume == source && entry.targetVolume == target) return &entry;
    return nullptr;
}

Rc WinMDCtlFile::ctlWriteConfigToFile(std::u16string_view file) const {
    std::u16string text(header);
    for (const volMapEntry& entry : map) {
        if (!travels(entry.sourceVolume, u";\t\n") || !travels(entry.targetVolume, u";\t\n"))
            return rc::invalidParameter;
        text.append(begins).append(u" ").append(entry.sourceVolume) += u'\n';
        text.append(volumes)
            .append(u" ")
            .append(entry.sourceVolume)
            .append(u";")
            .append(entry.targetVolume) += u'\n';
        if (!entry.luns.empty()) text.append(luns) += u' ';
        for (const volMapEntry::Luns& pair : entry.luns) {
            if (!travels(pair.source, u" ;\t\n") || !travels(pair.target, u" ;\t\n"))
                return rc::invalidParameter;
            text.append(pair.source).append(u";").append(pair.target) += u' ';
        }
        text.append(u"\n").append(ends).append(u" ").append(entry.sourceVolume) += u'\n';
    }
    const std::string bytes = toUtf8(text);
    FileHandle out;
    if (psFileOpen(out, file, FILE_APPEND_DATA, FILE_SHARE_READ, OPEN_ALWAYS).failed()) return rc::notFound;
    DWORD written = 0;
    const bool good = WriteFile(out.get(), bytes.data(), static_cast<DWORD>(bytes.size()), &written, nullptr);
    return good && written == bytes.size() ? Rc() : rc::systemError;
}

Rc WinMDCtlFile::ctlReadConfigFromFile(std::u16string_view file) {
    map.clear();
    std::string bytes;
    if (const Rc rc = psReadWholeFile(file, bytes); rc.failed())
        return rc == rc::notFound || rc == rc::pathNotFound ? rc::notFound : rc::notUsable;
    const std::u16string all = toUtf16(bytes);
    volMapEntry* current = nullptr;
    for (std::u16string_view rest = all; !rest.empty();) {
        std::u16string_view line = takePart(rest, u'\n');
        const std::vector<std::u16string> first = wordsOf(line, u" \t");
        if (first.empty()) continue;
        line.remove_prefix(line.find(first[0]) + first[0].size());
        const auto is = [&](std::u16string_view keyword) { return StriCmp(first[0], keyword) == 0; };
        const bool pairs = is(luns);
        if (!pairs && !is(begins) && !is(volumes) && !is(ends)) continue;
        if (line.starts_with(u' ')) line.remove_prefix(1);
        const std::vector<std::u16string> values = wordsOf(line, pairs         ? u" ;\t"
                                                                 : is(volumes) ? u";\t"
                                                                               : u"\t");
        const bool whole =
            !values.empty() && (is(begins) || (current && (is(ends) || values.size() % 2 == 0)));
        if (!whole) {
            map.clear();
            return failedStep(TR_DISKMAP, "ctlReadConfigFromFile",
                              values.empty() ? u"Invalid format for volume map file: No values found"
                                             : u"Invalid format for volume map file",
                              rc::notUsable);
        }
        if (is(begins)) {
            current = &map.emplace_back();
        } else if (is(volumes)) {
            current->sourceVolume = values[0];
            current->targetVolume = values[1];
        } else if (pairs) {
            for (std::size_t i = 0; i < values.size(); i += 2)
                current->luns.push_back({values[i], values[i + 1]});
        } else {
            current = nullptr;
        }
    }
    return {};
}

}  // namespace zar
