#include "options/statements/statement_words.h"

#include <algorithm>

#include "base/codes.h"
#include "base/text/strings.h"
#include "base/text/words.h"
#include "base/trace/trace.h"
#include "options/files/option_lines.h"
#include "options/statements/image_options.h"
#include "settings/client_options.h"
#include "settings/codes.h"
#include "settings/option_ids.h"

namespace zar {
namespace {

using enum OptionId;

constexpr OptionId imageWords[] = {
    dynamicImage,      imageGapSize,       snapshotProviderImage, preSnapshotCmd,        postSnapshotCmd,
    snapshotCacheSize, snapshotFsIdleWait, snapshotFsIdleRetries, snapshotCacheLocation,
};
constexpr OptionId fsWords[] = {
    method,
    snapshotProviderFs,
    preSnapshotCmd,
    postSnapshotCmd,
    snapshotCacheSize,
    snapshotFsIdleWait,
    snapshotFsIdleRetries,
    snapshotCacheLocation,
    snapshotPolicy,
    memoryEfficientBackup,
    diskCacheLocation,
};
constexpr OptionId nasWords[] = {toc};
constexpr OptionId dedupWords[] = {ieObjType};
constexpr OptionId sizeWords[] = {size};
constexpr OptionId krvVssWords[] = {options};
constexpr OptionId retryWords[] = {numVssRetry, numNonVssRetry};

std::span<const OptionId> wordsOf(const ieEntry& entry) {
    const bool includes = entry.mode == IeMode::include;
    switch (entry.kind) {
        case IeKind::dedup:
            return dedupWords;
        case IeKind::image:
            return includes ? std::span<const OptionId>(imageWords) : std::span<const OptionId>();
        case IeKind::fs:
            return includes ? std::span<const OptionId>(fsWords) : std::span<const OptionId>();
        case IeKind::nas:
            return includes ? std::span<const OptionId>(nasWords) : std::span<const OptionId>();
        case IeKind::size:
            return sizeWords;
        case IeKind::krvVss:
            return krvVssWords;
        case IeKind::snapshotRetry:
            return retryWords;
        default:
            return {};
    }
}

constexpr OptionKeyword providers[] = {
    {u"RURU", 4, static_cast<int>(SnapshotProvider::vss)},  // no longer there; VSS does its work
    {u"VSS", 3, static_cast<int>(SnapshotProvider::vss)},
    {u"JFS2", 4, static_cast<int>(SnapshotProvider::jfs2)},
    {u"NONE", 4, static_cast<int>(SnapshotProvider::none)},
    {u"LINUX_LVM", 5, static_cast<int>(SnapshotProvider::linuxLvm)},  // of images only
};
constexpr OptionKeyword tocWords[] = {{u"PREFERRED", 3, 2}, {u"YES", 1, 1}, {u"NO", 1, 0}};
constexpr OptionKeyword objTypeWords[] = {{u"FILE", 1, static_cast<int>(IeObjType::file)},
                                          {u"IMAGE", 1, static_cast<int>(IeObjType::image)},
                                          {u"SYSTEMSTATE", 7, static_cast<int>(IeObjType::systemState)},
                                          {u"SYSTEMOBJECT", 7, static_cast<int>(IeObjType::systemObject)},
                                          {u"ASR", 1, static_cast<int>(IeObjType::asr)}};
constexpr OptionKeyword krvVssOptions[] = {{u"KEEPSQLLOG", 5, 1}};

Rc setImageOption(StatementWords& words, OptionId id, std::u16string_view name, std::u16string_view value,
                  std::u16string_view quoted) {
    std::shared_ptr<ieImageOptions>& image = words.entry.editDetails().imageOptions;
    if (!image) {
        image = std::make_shared<ieImageOptions>();
        image->values.snapshotFsIdleWait.minimumGiven = false;
        image->values.srvPrePostSnapDisabled = words.input.options.srvPrePostSnapDisabled;
    }
    clientOptions& own = image->values;
    if (id == snapshotProviderFs || id == snapshotProviderImage) {
        std::u16string word(value);
        StrUpr(word);
        const std::size_t known = std::size(providers) - (id == snapshotProviderFs);
        const auto provider = optKeywordValue(std::span(providers).first(known), word);
        if (!provider) return rc::optionInvalid;
        (id == snapshotProviderFs ? own.snapshotProviderFs : own.snapshotProviderImage) =
            static_cast<SnapshotProvider>(*provider);
    } else if (id == dynamicImage) {
        std::u16string word(value);
        StrUpr(word);
        if (!StrAbbrevMatch(word, u"NO", 2)) return rc::optionInvalid;
    } else {
        OptionInput input(own);
        input.anyProgram = true;
        return optSetOptionAnySource(input, name, quoted, words.entry.sourceBits);
    }
    own.setBy[static_cast<std::size_t>(id)] |= words.entry.sourceBits;
    return rc::success;
}

Rc setRetries(ieDetails& details, OptionId id, std::u16string_view value) {
    constexpr std::uint32_t most = 10;
    std::size_t end = 0;
    const std::uint32_t retries = value.empty() || !CharIsDigit(value[0]) ? 0 : StrToUL(value, &end);
    if (end == 0 || end != value.size() || retries > most) return rc::optionInvalid;
    if (id == numVssRetry) {
        details.vssRetries = retries;
    } else {
        if (retries == 0 && details.vssRetries == 0) return rc::optionInvalid;
        details.nonVssRetries = retries;
    }
    return rc::success;
}

}  // namespace

bool mxOptionValueAllowed(const ieEntry& entry) {
    if (entry.mode == IeMode::exclude)
        return entry.kind == IeKind::dedup || entry.kind == IeKind::vmSystemService;
    return entry.kind != IeKind::snapshotRetry && !wordsOf(entry).empty();
}

Rc mxSetOptionValue(StatementWords& words, std::u16string_view name, std::u16string_view value) {
    ieEntry& entry = words.entry;
    const OptionRow* option = optGetOptionName(name);
    if (!option || !std::ranges::count(wordsOf(entry), option->id)) return rc::optionInvalid;
    const std::u16string_view quoted = value;
    if (value.starts_with(u'"') || value.starts_with(u'\'')) {
        const char16_t quote = value.front();
        value.remove_prefix(1);
        if (value.ends_with(quote)) value.remove_suffix(1);
    }

    std::u16string word(value);
    StrUpr(word);
    std::optional<std::int64_t> found;
    switch (option->id) {
        case toc:
            found = optKeywordValue(tocWords, word);
            if (found) entry.editDetails().toc = static_cast<IeToc>(*found);
            break;
        case ieObjType:
            found = optKeywordValue(objTypeWords, word);
            if (found) entry.editDetails().objType = static_cast<IeObjType>(*found);
            break;
        case options:
            found = optKeywordValue(krvVssOptions, word);
            if (found) entry.editDetails().keepSqlLog = true;
            break;
        case size:
            return entry.mode == IeMode::include ? utParseSizeWithUnit(value, entry.editDetails().size)
                                                 : rc::optionInvalid;
        case numVssRetry:
        case numNonVssRetry:
            return setRetries(entry.editDetails(), option->id, value);
        default:
            return setImageOption(words, option->id, option->name, value, quoted);
    }
    return found ? rc::success : rc::optionInvalid;
}

Rc mxSetOptionWord(StatementWords& words, std::u16string_view word) {
    const std::size_t equals = word.find(u'=');
    return equals == npos ? rc::optionInvalid
                          : mxSetOptionValue(words, word.substr(0, equals), word.substr(equals + 1));
}

Rc mxVerifyFileInclExclEntry(const ieEntry& entry) {
    if (entry.kind != IeKind::size) return rc::success;
    const ieDetails& details = entry.details();
    if (!details.mgmtClass.empty() && details.size != 0) return rc::success;
    ZAR_TRACE(TR_INCLEXCL, "%s(): No %s specified for INCLUDE.SIZE", "mxVerifyFileInclExclEntry",
              details.mgmtClass.empty() ? "management class" : "size");
    return rc::optionInvalid;
}

}  // namespace zar
