#include "session/conversation/verb_party.h"

#include "base/files/log_file.h"
#include "base/text/format.h"
#include "options/codes.h"
#include "session/conversation/refusals.h"
#include "wire/catalogue.h"

namespace zar {

Rc refuseVerb(VerbParty& party, const ReceivedVerb& verb, std::uint32_t wanted) {
    if (isNewRefusal("Out of sequence verb received\n"))
        (void)errorLogWrite(formatNarrow("Out of sequence verb received: verb: %X (%s); %s wanted\n",
                                         verb.code(), trVerbName(verb.code()), trVerbName(wanted)));
    party.breakOff();
    return rc::outOfSequence;
}

}  // namespace zar
