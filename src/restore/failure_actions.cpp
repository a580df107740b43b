/*
 * Maps a return code and the situation in which it was met to what the restore does next.
 * verdictOn() looks for the code in a constant table with a column for each situation, and applies
 * general rules when the code has no row or its row has no verdict there. Those rules let a
 * failure of a place pass, and end the restore for others unless a test flag is set. Nothing here
 * keeps state, so the order of calls doesn't matter.
 */
#include "restore/failure_actions.h"

#include <algorithm>

#include "base/answer.h"
#include "base/codes.h"
#include "base/trace/trace.h"
#include "filedata/codes.h"
#include "localdb/codes.h"
#include "options/codes.h"
#include "reduction/codes.h"
#include "restore/codes.h"
#include "session/codes.h"
#include "session/transport/comm_object.h"
#include "system/codes.h"
#include "verbs/codes.h"
#include "wire/codes.h"

namespace zar {
namespace {

// The verdicts are found by the numeric value of MetAt, so their order must follow that
// enumeration: place, batch, alone, stream. A new situation needs a new column in each row.
struct Row {
    Rc code;
    Verdict verdicts[4];  // by MetAt
};

constexpr Verdict goOn = Verdict::goOn, again = Verdict::again, alone = Verdict::alone, stop = Verdict::stop;
// 255 is none of the enumerators, but the enumeration has a fixed underlying type that can hold
// it. verdictOn() never returns it from a row: it stands for the general rules below the table.
constexpr Verdict none{255};  // of its own

// clang-format off
constexpr Row rows[] = {
    // What the server says of an object
    //                              place  batch  alone  stream
    {Rc(abortReason::noMatch),     {none,  alone, goOn,  goOn}},
    {rc::versionGone,              {none,  alone, stop,  none}},
    {rc::dataMissing,              {none,  alone, goOn,  goOn}},
    {rc::mountNeeded,              {none,  alone, again, none}},
    {rc::tooLargeForServer,        {none,  alone, stop,  none}},
    {rc::dataUnavailable,          {none,  alone, goOn,  goOn}},
    {rc::serverWasBusy,            {none,  alone, stop,  none}},
    {rc::machineDataSkipped,       {none,  none,  none,  goOn}},

    // Answers
    {rc::abortedByUser,            {stop,  stop,  stop,  stop}},
    {answer::retry,                {alone, alone, again, none}},
    {answer::skip,                 {none,  goOn,  goOn,  goOn}},
    {answer::skipped,              {none,  goOn,  goOn,  goOn}},

    // Places
    {rc::spelledOtherwise,         {none,  alone, goOn,  goOn}},
    {rc::notFound,                 {none,  none,  stop,  goOn}},
    {rc::pathNotFound,             {none,  alone, goOn,  goOn}},
    {rc::accessDenied,             {none,  alone, goOn,  goOn}},
    {rc::tooManyOpen,              {none,  alone, goOn,  goOn}},
    {rc::alreadyExists,            {alone, alone, goOn,  goOn}},
    {rc::invalidParameter,         {none,  alone, goOn,  goOn}},
    {rc::notOpened,                {none,  alone, goOn,  goOn}},
    {rc::diskFull,                 {none,  alone, stop,  none}},
    {rc::nameTooLong,              {none,  alone, goOn,  goOn}},
    {rc::notDirectory,             {none,  stop,  stop,  none}},
    {rc::pathTooLong,              {none,  alone, goOn,  goOn}},
    {rc::authenticationFailure,    {none,  alone, goOn,  goOn}},
    {rc::ioFailure,                {none,  alone, goOn,  goOn}},
    {rc::writeFailed,              {alone, alone, goOn,  goOn}},
    {rc::fileTooLarge,             {none,  alone, goOn,  goOn}},
    {rc::directoryNotMade,         {none,  goOn,  goOn,  goOn}},
    {rc::folderExchanged,          {none,  goOn,  goOn,  goOn}},
    {rc::nullSymlink,              {none,  none,  goOn,  none}},
    {rc::objectExcluded,           {none,  goOn,  goOn,  goOn}},
    {rc::encryptionMissing,        {none,  goOn,  goOn,  goOn}},
    {rc::streamNotCreated,         {none,  goOn,  goOn,  goOn}},
    {rc::fileInUse,                {none,  none,  none,  goOn}},
    {rc::nameInvalid,              {none,  goOn,  goOn,  goOn}},

    // Data
    {rc::noMemory,                 {stop,  none,  none,  none}},
    {rc::attributesUnreadable,     {alone, alone, goOn,  goOn}},
    {rc::notCompressed,            {alone, alone, goOn,  goOn}},
    {rc::compressedTooWide,        {alone, alone, goOn,  goOn}},
    {rc::compressedDamaged,        {alone, alone, goOn,  goOn}},
    {rc::streamUnknown,            {alone, alone, goOn,  goOn}},
    {rc::streamDamaged,            {none,  goOn,  goOn,  goOn}},
    {rc::crcMismatch,              {none,  goOn,  goOn,  goOn}},
    {rc::attributesUndecodable,    {none,  none,  none,  goOn}},
    {rc::deltaNotRebuilt,          {none,  alone, stop,  none}},
    {rc::encryptionKeyWrong,       {none,  goOn,  goOn,  goOn}},
    {rc::encryptionKeyMissing,     {none,  goOn,  goOn,  goOn}},
    {rc::encryptionKeyUnproven,    {none,  goOn,  goOn,  goOn}},
    {rc::cipherUnknown,            {none,  goOn,  goOn,  goOn}},
    {rc::sealBroken,               {none,  goOn,  goOn,  goOn}},
    {rc::sealedElsewhere,          {none,  goOn,  goOn,  goOn}},
    {rc::cryptoFailed,             {none,  goOn,  stop,  none}},
    {rc::cryptoMissing,            {none,  goOn,  stop,  none}},
    {rc::decryptFailed,            {none,  goOn,  stop,  none}},
    {rc::moreThanAnnounced,        {none,  stop,  stop,  stop}},
    {rc::digestMismatch,           {none,  goOn,  goOn,  goOn}},
};
// clang-format on

// What the server refuses otherwise, it refuses to every object.
bool isServersReason(Rc rc) {
    // The numbers 1 to 15 count; 0 and 16 don't. It is asked only after the table, so a code with
    // a verdict of its own is not affected, whatever its number.
    return rc.number() > 0 && rc.number() < 16;
}

}  // namespace

// A code without a verdict ends the restore, but for those of a place: there are as many as the
// machine has errors, and the other objects have places of their own.
Verdict verdictOn(Rc rc, MetAt where) {
    // The first row with the code wins, so a second row for the same code would have no effect.
    const Row* const row = std::ranges::find(rows, rc, &Row::code);
    if (row != std::end(rows)) {
        const Verdict verdict = row->verdicts[static_cast<std::size_t>(where)];
        // A verdict from the table goes before the general rules: noMemory stops the restore even
        // when met at a place, where other codes would let it go on.
        if (verdict != none) return verdict;
    }
    // So diskFull, whose row has nothing for a place, costs only this object there, while the same
    // code for an object asked for alone ends the restore.
    if (where == MetAt::place) return Verdict::goOn;
    // Without the test flag, any code that gets here stops the restore, such as diskFull met in a
    // stream. With it, failures of the connection and the server's own refusals still do, as no
    // later object would fare better.
    if (!testFlag(TEST_CONTINUERESTORE) || isCommFailure(rc) || isServersReason(rc)) return Verdict::stop;
    // A batch doesn't show here which of its objects failed, so they are asked for one by one;
    // otherwise only the one object is lost.
    return where == MetAt::batch ? Verdict::alone : Verdict::goOn;
}

}  // namespace zar
