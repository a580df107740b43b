/*
 * Holds management objects and the links between them in memory and answers queries about them. A
 * namespace is filled by add, connect and addMethod; query then splits its text with Words and
 * hands it to select, which goes through the objects, or to follow, which goes along the links of
 * one path. Paths are folded before they are stored or looked up, so their case does not matter.
 * Answers hold copies, so a caller who changes one leaves the namespace as it is. Callers reach a
 * namespace by name through connectManagement and the openers that ManagementServices keeps.
 */
#include "platform/management/management.h"

#include <unistd.h>

#include <algorithm>

#include "platform/current.h"
#include "platform/system_info.h"
#include "platform/text/letters.h"
#include "platform/text/parts.h"
#include "platform/text/text.h"

namespace zar {
namespace {

// Lets a number be compared with the text of a query: 4096 becomes "4096".
std::u16string decimal(std::uint64_t number) {
    return toUtf16(std::to_string(number));
}

// "%" any letters, "_" one, "[x]" just x. Both are in upper case.
bool isLike(std::u16string_view text, std::u16string_view pattern) {
    // `at` and `next` walk through text and pattern; the retry pair remembers the last "%" and
    // where its match ends. For "ABAC" and "%AC", A fits, B does not fit C, so the "%" takes one
    // letter more, twice, until "AC" fits at 2.
    std::size_t at = 0, next = 0, retryText = 0, retryPattern = std::u16string_view::npos;
    while (at < text.size()) {
        // A set is just three units long: "[%]" stands for a percent sign itself, while in "[AB]"
        // the bracket is an ordinary letter.
        const bool isSet = next + 2 < pattern.size() && pattern[next] == u'[' && pattern[next + 2] == u']';
        if (next < pattern.size() && pattern[next] == u'%') {
            retryPattern = ++next;
            retryText = at;
        } else if (isSet ? pattern[next + 1] == text[at]
                         : next < pattern.size() && (pattern[next] == u'_' || pattern[next] == text[at])) {
            next += isSet ? 3 : 1;
            ++at;
        } else if (retryPattern != std::u16string_view::npos) {
            // Going back to the last "%" is enough: whatever an earlier one could take besides,
            // this one can take as well.
            next = retryPattern;
            at = ++retryText;
        } else {
            return false;
        }
    }
    // The text is used up, so what is left of the pattern must be able to stand for nothing.
    return std::ranges::all_of(pattern.substr(next), [](char16_t unit) { return unit == u'%'; });
}

}  // namespace

const ManagementValue* ManagementObject::find(std::u16string_view property) const {
    const auto found = properties.find(property);
    return found == properties.end() ? nullptr : &found->second;
}

// The words of a query: names, signs, and texts in quotes or braces.
class ManagementNamespace::Words {
public:
    // Reads the first word at once, so there is a current one to ask about. The text is only
    // viewed and must outlive this object.
    explicit Words(std::u16string_view text) : text_(text) { next(); }

    bool atEnd() const { return kind_ == Kind::end; }
    bool broken() const { return broken_; }
    // Quoted text is no keyword: 'from' in quotes does not count as from.
    bool is(std::u16string_view word) const { return kind_ == Kind::word && folded(word_) == folded(word); }
    bool take(std::u16string_view word) {
        const bool found = is(word);
        if (found) next();
        return found;
    }
    // Without `inBraces` both a quoted text and a bare word will do, so a value may be written as
    // '5' or 5. `text` is overwritten even when the answer is false.
    bool takeText(std::u16string& text, bool inBraces = false) {
        const bool found =
            kind_ == (inBraces ? Kind::braces : Kind::quoted) || (!inBraces && kind_ == Kind::word);
        text = word_;
        if (found) next();
        return found;
    }

private:
    enum class Kind { word, quoted, braces, end };

    void next() {
        while (!text_.empty() && text_.front() == u' ') text_.remove_prefix(1);
        word_.clear();
        kind_ = text_.empty() ? Kind::end : Kind::word;
        if (text_.empty()) return;
        const char16_t first = text_.front();
        if (first == u'\'' || first == u'"') {
            kind_ = Kind::quoted;
            std::size_t i = 1;
            for (; i < text_.size() && text_[i] != first; ++i) {
                // A backslash takes the next character as it is, so 'it\'s' gives it's, and a
                // backslash in a path has to be doubled.
                if (text_[i] == u'\\' && i + 1 < text_.size()) ++i;
                word_ += text_[i];
            }
            // Once set it stays set; reading goes on to the end, and query() then refuses the
            // whole text.
            broken_ = broken_ || i >= text_.size();
            text_.remove_prefix(std::min(i + 1, text_.size()));
        } else if (first == u'{') {
            // Paths hold braces themselves: the one before a blank, or the last one, ends it.
            kind_ = Kind::braces;
            // In "{a{1}b} where" the first brace before a blank is at 6, so the word is "a{1}b"
            // and " where" remains.
            std::size_t end = text_.find(u"} ");
            if (end == std::u16string_view::npos)
                end = text_.ends_with(u'}') ? text_.size() - 1 : text_.size();
            broken_ = broken_ || end == text_.size();
            word_ = text_.substr(1, end - 1);
            text_.remove_prefix(std::min(end + 1, text_.size()));
        } else if (first == u'=') {
            word_ = u"=";
            text_.remove_prefix(1);
        } else {
            // Signs and quotes end a word too, so Name='x' needs no blanks. The first character is
            // none of these, so at least one is taken and reading moves on. Tabs and line breaks
            // do not part words.
            const std::size_t end = std::min(text_.find_first_of(u" ='\"{"), text_.size());
            word_ = text_.substr(0, end);
            text_.remove_prefix(end);
        }
    }

    std::u16string_view text_;
    std::u16string word_;
    Kind kind_ = Kind::end;
    bool broken_ = false;
};

ManagementObject& ManagementNamespace::add(std::u16string_view className, std::u16string_view path) {
    // Each object is allocated by itself, so that the pointer in byPath_ and the returned
    // reference stay valid while objects_ grows.
    objects_.push_back(std::make_unique<ManagementObject>(
        ManagementObject{std::u16string(className), std::u16string(path)}));
    // For a path added twice, the later object is the one found by path; select still goes through
    // both.
    byPath_[folded(path)] = objects_.back().get();
    return *objects_.back();
}

ManagementObject& ManagementNamespace::connect(std::u16string_view one, std::u16string_view association,
                                               std::u16string_view other) {
    // The ends are kept as paths, not pointers, so a link may be made before its objects are
    // added.
    links_.push_back(
        std::make_unique<Link>(Link{folded(one), folded(other), {std::u16string(association), {}}}));
    Link& link = *links_.back();
    linksOf_[link.one].push_back(&link);
    // A link from an object to itself is entered once, or follow would find it twice.
    if (link.other != link.one) linksOf_[link.other].push_back(&link);
    return link.object;
}

void ManagementNamespace::addMethod(std::u16string_view name, Method method) {
    methods_.insert_or_assign(std::u16string(name), std::move(method));
}

HRESULT ManagementNamespace::get(std::u16string_view path, ManagementRef& object) {
    const auto found = byPath_.find(folded(path));
    if (found == byPath_.end()) return WBEM_E_NOT_FOUND;
    // `object` is set only on success.
    object = std::make_shared<ManagementObject>(*found->second);
    return S_OK;
}

HRESULT ManagementNamespace::call(std::u16string_view path, std::u16string_view method,
                                  const ManagementObject& in, ManagementObject& out) {
    const auto found = methods_.find(method);
    if (found == methods_.end()) return WBEM_E_INVALID_METHOD;
    // Methods belong to the namespace, not to one object, so the path is checked here. The method
    // gets it as the caller wrote it, not folded.
    return byPath_.contains(folded(path)) ? found->second(path, in, out) : WBEM_E_NOT_FOUND;
}

HRESULT ManagementNamespace::query(std::u16string_view text, std::vector<ManagementRef>& found) {
    Words words(text);
    // Collected apart, so that a query that fails late adds nothing to `found`.
    std::vector<ManagementRef> all;
    HRESULT hr = WBEM_E_INVALID_QUERY;
    if (words.take(u"select"))
        hr = select(words, all);
    else if (const bool references = words.is(u"references");
             words.take(u"references") || words.take(u"associators"))
        hr = follow(words, references, all);
    // Comes after the search because only now is it known whether words are left over. "select *
    // from X or" found its objects but is refused all the same, and this error replaces any other.
    if (words.broken() || !words.atEnd()) hr = WBEM_E_INVALID_QUERY;
    if (hr >= 0) found.insert(found.end(), all.begin(), all.end());
    return hr;
}

HRESULT ManagementNamespace::select(Words& words, std::vector<ManagementRef>& found) const {
    struct Condition {
        std::u16string property, value;
        bool like;
    };
    std::u16string className;
    std::vector<Condition> conditions;
    if (!words.take(u"*") || !words.take(u"from") || !words.takeText(className)) return WBEM_E_INVALID_QUERY;
    // Conditions are joined by "and" alone; at any other word the loop ends, and query() refuses
    // what remains.
    for (bool more = words.take(u"where"); more; more = words.take(u"and")) {
        Condition next;
        if (!words.takeText(next.property)) return WBEM_E_INVALID_QUERY;
        next.like = words.take(u"like");
        if ((!next.like && !words.take(u"=")) || !words.takeText(next.value)) return WBEM_E_INVALID_QUERY;
        // Folded once here, as holds folds the object's side for each comparison.
        next.value = folded(next.value);
        conditions.push_back(std::move(next));
    }
    const auto holds = [](const ManagementObject& object, const Condition& condition) {
        const ManagementValue* const value = object.find(condition.property);
        if (!value) return false;
        const auto* const text = std::get_if<std::u16string>(value);
        const auto* const number = std::get_if<std::uint64_t>(value);
        // Other kinds of value fit no condition, and neither does a property that the object
        // lacks.
        if (!text && !number) return false;
        const std::u16string its = text ? folded(*text) : decimal(*number);
        return condition.like ? isLike(its, condition.value) : its == condition.value;
    };
    for (const auto& object : objects_)
        if (object->className == className &&
            std::ranges::all_of(conditions, [&](const Condition& each) { return holds(*object, each); }))
            found.push_back(std::make_shared<ManagementObject>(*object));
    return S_OK;
}

// For `references` the link objects themselves are the answer, otherwise the objects at their
// other ends. ResultClass applies to whichever of the two is returned.
HRESULT ManagementNamespace::follow(Words& words, bool references, std::vector<ManagementRef>& found) const {
    std::u16string path, association, result;
    if (!words.take(u"of") || !words.takeText(path, true)) return WBEM_E_INVALID_QUERY;
    if (words.take(u"where"))
        while (!words.atEnd()) {
            // The two conditions follow each other without "and", in either order; if one is given
            // twice, the last counts.
            const bool isAssociation = words.take(u"AssocClass");
            if ((!isAssociation && !words.take(u"ResultClass")) || !words.take(u"=") ||
                !words.takeText(isAssociation ? association : result))
                return WBEM_E_INVALID_QUERY;
        }
    path = folded(path);
    // An unknown path is an error, while a known object without links gives success and an empty
    // list.
    if (!byPath_.contains(path)) return WBEM_E_NOT_FOUND;
    const auto links = linksOf_.find(path);
    if (links == linksOf_.end()) return S_OK;
    for (const Link* const link : links->second) {
        if (!association.empty() && link->object.className != association) continue;
        // The path asked for may be either end of the link. If nothing was added under the other
        // path, associators skip the link, while references still return it.
        const auto other = byPath_.find(link->one == path ? link->other : link->one);
        const ManagementObject* const object = references               ? &link->object
                                               : other == byPath_.end() ? nullptr
                                                                        : other->second;
        if (object && (result.empty() || object->className == result))
            found.push_back(std::make_shared<ManagementObject>(*object));
    }
    return S_OK;
}

void ManagementServices::offer(std::u16string name, Open open) {
    const std::lock_guard lock(mutex_);
    // Offering a name again replaces its opener.
    offered_[folded(name)] = std::move(open);
}

HRESULT ManagementServices::connect(std::u16string_view name,
                                    std::shared_ptr<ManagementNamespace>& opened) const {
    Open open;
    {
        const std::lock_guard lock(mutex_);
        const auto found = offered_.find(folded(name));
        if (found == offered_.end()) return WBEM_E_INVALID_NAMESPACE;
        // The opener is copied and called after the lock is released, so it may take its time or
        // use these services itself without waiting for its own lock.
        open = found->second;
    }
    return open(opened);
}

HRESULT connectManagement(std::u16string_view path, std::shared_ptr<ManagementNamespace>& opened) {
    if (path.starts_with(u"\\\\")) {
        path.remove_prefix(2);
        // The server may be "." or this computer's name in any case; "\\.\root\x" goes on as
        // "root\x".
        const std::u16string server = folded(takePart(path, u'\\'));
        if (server != u"." && server != folded(computerName())) return RPC_S_SERVER_UNAVAILABLE;
    }
    const ManagementServices* const services = current<ManagementServices>();
    return services ? services->connect(path, opened) : WBEM_E_INVALID_NAMESPACE;
}

std::uint64_t physicalMemory() {
    // Widened before multiplying, so the product has 64 bits: 1048576 pages of 4096 bytes give
    // 4294967296.
    return static_cast<std::uint64_t>(sysconf(_SC_PHYS_PAGES)) *
           static_cast<std::uint64_t>(sysconf(_SC_PAGESIZE));
}

}  // namespace zar
