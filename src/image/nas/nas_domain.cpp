/*
 * Goes through the file systems that a file server's domain names. StartNasDomainIterator() must
 * come first: it resets both positions and takes a given name, the first braced operand or an
 * entry of the plug-in's list, in that order. GetNextnasDomain() then moves on through the
 * operands by `index_` or through the list by `left_`. Names from the list pass through
 * getNasFSName(), which drops those of other nodes.
 */
#include "image/nas/nas_domain.h"

#include <algorithm>

#include "base/codes.h"
#include "base/text/strings.h"
#include "base/trace/trace.h"
#include "filedata/codes.h"

namespace zar {
namespace {

std::u16string nameOf(const nasQueryResp& answer, NasName by) {
    return by == NasName::qualified ? textIn(answer.qualifiedName) : textIn(answer.fsName);
}

// "{abc}" is "abc".
std::optional<std::u16string_view> utScanBracedText(std::u16string_view text) {
    if (!text.starts_with(u'{') || !text.ends_with(u'}')) return std::nullopt;
    // Ends at the first closing brace: "{a}b}" gives "a". "{}" counts as no operand.
    const std::u16string_view inside = text.substr(1, text.find(u'}') - 1);
    return inside.empty() ? std::nullopt : std::optional(inside);
}

}  // namespace

Rc nasDomainIterator::takeOperand(const std::u16string& operand) {
    const std::optional<std::u16string_view> inside = utScanBracedText(operand);
    // The name is kept even if the braces are missing, so that the caller can show it along with
    // the error.
    fsName_ = inside.value_or(operand);
    return inside ? rc::success : rc::nameInvalid;
}

// From its end, past what belongs to other nodes.
bool nasDomainIterator::takeFromList() {
    // `left_` is lowered before use: three entries are read as 2, 1, 0.
    while (left_ > 0)
        if (auto name = getNasFSName(nameOf(domain_.list[--left_], domain_.name), domain_.nasNode)) {
            fsName_ = std::move(*name);
            return true;
        }
    return false;
}

Rc nasDomainIterator::StartNasDomainIterator() {
    index_ = 0;
    left_ = domain_.list.size();
    if (!domain_.fsName.empty() && domain_.operation != NasDomain::Operation::eachOperand) {
        fsName_ = domain_.fsName;
        return {};
    }
    if (!domain_.operands.empty()) return takeOperand(domain_.operands.front());
    // A name together with eachOperand, but without operands, is a contradiction and does not fall
    // back to the list.
    if (!domain_.fsName.empty()) return rc::nameInvalid;
    if (takeFromList()) return {};
    ZAR_TRACE(TR_NAS, "StartNasDomainIterator(): nothing is named.");
    return rc::refused;
}

Rc nasDomainIterator::GetNextnasDomain() {
    if (!domain_.operands.empty() && domain_.operation == NasDomain::Operation::eachOperand) {
        // Raised first, as the start has already taken operand 0.
        if (++index_ >= domain_.operands.size()) return rc::finished;
        return takeOperand(domain_.operands[index_]);
    }
    return takeFromList() ? rc::success : rc::finished;
}

std::optional<std::u16string> getNasFSName(std::u16string_view value, std::u16string_view nasNode) {
    if (value.starts_with(u'/')) return std::u16string(value);
    const std::size_t slash = value.find(u'/');
    // "NODE/vol/vol0" for "node" is cut at 4 and gives "/vol/vol0". An empty node matches nothing.
    if (slash != value.npos && !nasNode.empty() && StriCmp(value.substr(0, slash), nasNode) == 0)
        return std::u16string(value.substr(slash));
    ZAR_TRACE(TR_NAS, "Cannot get filespace name.");
    return std::nullopt;
}

bool SearchFSInList(const std::vector<nasQueryResp>& list, std::u16string_view name, bool ignoreCase,
                    NasName by) {
    return !name.empty() && std::ranges::any_of(list, [&](const nasQueryResp& one) {
        const std::u16string known = nameOf(one, by);
        return ignoreCase ? StriCmp(known, name) == 0 : known == name;
    });
}

}  // namespace zar
