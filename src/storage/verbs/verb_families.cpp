#include "storage/verbs/verb_families.h"

#include <unordered_map>

namespace zar {

extern const VerbFamily transactionVerbs, serverVerbs, nodeVerbs, fileSpaceVerbs, queryVerbs, retrievalVerbs,
    restoreVerbs, backupVerbs, archiveVerbs, accessVerbs, adminVerbs, dedupVerbs, setVerbs, partVerbs,
    platformVerbs, keptSetVerbs;

ServedVerb findServedVerb(std::uint32_t code) {
    static const auto served = [] {
        std::unordered_map<std::uint32_t, ServedVerb> all;
        for (const VerbFamily* const family :
             {&transactionVerbs, &serverVerbs, &nodeVerbs, &fileSpaceVerbs, &queryVerbs, &retrievalVerbs,
              &restoreVerbs, &backupVerbs, &archiveVerbs, &accessVerbs, &adminVerbs, &dedupVerbs, &setVerbs,
              &partVerbs, &platformVerbs, &keptSetVerbs}) {
            for (const AnswerRow& row : family->answers) all[row.code].answer = &row;
            for (const ChangeRow& row : family->changes) all[row.code].change = &row;
        }
        return all;
    }();
    const auto found = served.find(code);
    return found == served.end() ? ServedVerb() : found->second;
}

}  // namespace zar
