/*
 * Splits the typed path into names once, in the constructor, and derives from them where the first
 * pattern stands and how many leading names a destination loses. All answers rest on these values:
 * the question methods say what to ask a store, partOf() sorts what comes back, and kept() cuts
 * the path for the destination. The questions may be wider than the words, so an object has to
 * pass partOf() before it is used.
 */
#include "restore/choosing/selection.h"

#include <algorithm>

#include "base/text/name_tests.h"
#include "base/text/strings.h"
#include "filedata/object_names.h"

namespace zar {
namespace {

using View = std::u16string_view;
constexpr View everything = u"\\*";

// The next name of a path, which loses it. Empty at its end.
View takeName(View& path, char16_t delimiter) {
    while (path.starts_with(delimiter)) path.remove_prefix(1);
    // Repeated delimiters were skipped above, so they make no empty names. Without a further
    // delimiter find() gives npos, and substr() takes the whole rest.
    const View name = path.substr(0, path.find(delimiter));
    path.remove_prefix(name.size());
    return name;
}

}  // namespace

Selection::Selection(const Words& words)
    : delimiter_(words.named.space->dirDelimiter),
      ignoreCase_(!NameOrder(words.named).isCaseSensitive()),
      contents_(words.contents),
      isFolder_(words.isFolder),
      inSubfolders_(words.inSubfolders) {
    const std::u16string path = words.named.hl.str().append(words.named.ll);
    for (View rest = path, name; !(name = takeName(rest, delimiter_)).empty();) names_.emplace_back(name);
    // Without names there is no last name to look for in subfolders. partOf() relies on this: it
    // keeps fits() from indexing an empty list.
    inSubfolders_ &= !names_.empty();
    firstPattern_ = static_cast<std::size_t>(std::ranges::find_if(names_, clmHasWildcards) - names_.begin());

    const std::size_t above = names_.empty() ? 0 : names_.size() - 1;
    // "t/*" and all "*.jpg" below t are counted from t, as a folder is from itself.
    const bool isBelow = !names_.empty() && (inSubfolders_ || names_.back() == u"*");
    const std::size_t folder = isBelow ? above : names_.size();
    // Without a wish, "\t\*\c" loses one name (the pattern is at 1) and "\t\d" loses one (all but
    // the last). With subtree, "\a\b" counts two names and loses one, so "\b" stays; noBase loses
    // both. Complete matches no later branch and keeps the initial 0.
    if (!words.preserve)
        keptFrom_ = std::min(firstPattern_, above);
    else if (*words.preserve == PreservePath::none || (contents_ == Contents::none && !inSubfolders_))
        keptFrom_ = *words.preserve == PreservePath::complete ? 0 : all;
    else if (*words.preserve == PreservePath::subtree)
        keptFrom_ = folder == 0 ? 0 : folder - 1;
    else if (*words.preserve == PreservePath::noBase)
        keptFrom_ = folder;
}

Selection Selection::ofRequest(const restoreSpec& request) {
    Words words{.named = request.srcFileSpec,
                .contents = Contents::none,
                .inSubfolders = request.subdir,
                .preserve = request.preservePath};
    // Only this form turns into a folder with all its contents. With subfolders and "\*.jpg" the
    // pattern stays the last name and is looked for at each depth.
    if (request.subdir && request.srcFileSpec.ll == everything) {
        words.named.ll = {};
        words.contents = Contents::all;
        words.inSubfolders = false;
        words.isFolder = true;
    }
    return Selection(words);
}

std::u16string Selection::pathOf(std::size_t names) const {
    std::u16string path;
    for (std::size_t i = 0; i < names; ++i) (path += delimiter_) += names_[i];
    return path;
}

std::vector<Selection::Question> Selection::questions() const {
    const std::u16string anything{delimiter_, u'*'}, path = pathOf(names_.size());
    // The root has no path to build on, so its direct objects and those in folders are asked for
    // separately.
    if (names_.empty()) return {{{}, anything}, {anything, anything}};
    const std::u16string folder = pathOf(names_.size() - 1), name = path.substr(folder.size());
    std::vector<Question> questions{{folder, name}};
    if (inSubfolders_) questions.push_back({folder + anything, name});
    if (contents_ == Contents::none) return questions;
    std::vector<std::u16string> folders{path};
    // A last name that begins with "*" already reaches deeper folders, as "\t\*.j" covers
    // "\t\a\b.j". For "\t\x" the second form "\t\*\x" is needed.
    if (inSubfolders_ && !name.starts_with(anything)) folders.push_back(folder + anything + name);
    for (const std::u16string& one : folders) {
        questions.push_back({one, anything});
        if (contents_ == Contents::all && !one.ends_with(u'*'))
            questions.push_back({one + anything, anything});
    }
    return questions;
}

std::vector<Selection::Question> Selection::plainQuestions() const {
    std::vector<Question> all = questions();
    if (all.size() == 1 && !hasPatterns()) return all;
    if (hasPatterns() || names_.empty()) all.clear();
    // For "\t\d" with contents this leaves "\t", "\d" and adds "\t\d\*", "\*". With a pattern, as
    // in "\t\*\c", only the wide question below "\t" remains.
    all.resize(std::min<std::size_t>(all.size(), 1));
    const std::u16string anything{delimiter_, u'*'};
    all.push_back({top() + anything, anything});
    return all;
}

bool Selection::fits(View name, std::size_t level) const {
    const View wanted = names_[level];
    // Names before the first pattern hold no wildcards, so a plain comparison does when case
    // counts.
    if (level < firstPattern_ && !ignoreCase_) return name == wanted;
    return StrWildMatch(name, wanted, u'*', u'?', ignoreCase_);
}

Selection::Part Selection::partOf(View hl, View ll) const {
    const std::size_t last = names_.empty() ? 0 : names_.size() - 1;
    // level counts the names passed, below those since the last match. Looking for "\t\x" in
    // subfolders, "\t\x\a\x" matches at x, has below 1 at a, and returns to 0 at the second x:
    // itself. Ending in y instead leaves below at 2: none.
    std::size_t level = 0, below = 0;  // a folder that is named
    bool isNamed = names_.empty();
    for (View path : {hl, ll})
        for (View name; !(name = takeName(path, delimiter_)).empty();) {
            if (isNamed && contents_ == Contents::all) return Part::inside;
            const bool isBehind = level > last || names_.empty();
            if ((!isBehind || inSubfolders_) && fits(name, std::min(level, last))) {
                isNamed = level >= last;
                below = 0;
            } else if (isNamed) {
                ++below;
            } else if (level < last || !inSubfolders_) {
                return Part::none;
            }
            ++level;
        }
    if (!isNamed) return Part::above;
    if (below == 0) return Part::itself;
    return below == 1 && contents_ == Contents::files ? Part::inside : Part::none;
}

std::optional<View> Selection::kept(View hl) const {
    View rest = hl;
    // Even when nothing is kept, the folders above the last name are counted off, so that an
    // object lying too high still gives none. Names are counted here, not compared. The result is
    // a view into hl and lives no longer than it.
    const std::size_t above = keptFrom_ == all ? names_.size() - !names_.empty() : keptFrom_;
    for (std::size_t i = 0; i < above; ++i)
        if (takeName(rest, delimiter_).empty()) return std::nullopt;
    return keptFrom_ == all || rest == View(&delimiter_, 1) ? View() : rest;
}

bool Selection::placesMayMeet() const {
    // Places can meet once a pattern is among the names cut off: "\a\*\c" losing all three sends
    // "\a\x\c\f" and "\a\y\c\f" to one "\f".
    if (keptFrom_ != all) return keptFrom_ > firstPattern_;
    return contents_ != Contents::none || inSubfolders_ || firstPattern_ + 1 < names_.size();
}

void settleSelection(restoreSpec& request) {
    // A selection that is present stays, so later changes to the names or options of the request
    // do not reach it.
    if (!request.selection)
        request.selection = std::make_shared<const Selection>(Selection::ofRequest(request));
}

}  // namespace zar
