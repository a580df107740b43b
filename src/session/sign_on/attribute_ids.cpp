#include "session/sign_on/attribute_ids.h"

#include <algorithm>
#include <iterator>
#include <limits>

#include "base/trace/trace.h"
#include "platform/text/text.h"
#include "session/session.h"
#include "session/transport/comm_object.h"

namespace zar {
namespace {

using A = SessionAttributes;
using N = SessionNames;
using S = SessionObject;

// --- Numbers ---

enum class Family : std::uint8_t { flag, u8, u16, u32, u64 };

struct Number {
    int id;
    Family family;
    std::uint64_t (*get)(const S&);
    void (*set)(S&, std::uint64_t);  // none: read only
};

template <class T>
struct MemberOf;
template <class Class, class Value>
struct MemberOf<Value Class::*> {
    using type = Value;
};

template <auto member>
using ValueOf = typename MemberOf<decltype(member)>::type;

template <class T>
constexpr Family familyOf() {
    if constexpr (std::is_same_v<T, bool>)
        return Family::flag;
    else
        return sizeof(T) == 1   ? Family::u8
               : sizeof(T) == 2 ? Family::u16
               : sizeof(T) == 4 ? Family::u32
                                : Family::u64;
}

template <auto member>
constexpr Number number(int id, Family family = familyOf<ValueOf<member>>()) {
    return {id, family, [](const S& s) { return static_cast<std::uint64_t>(s.attr.*member); },
            [](S& s, std::uint64_t value) { s.attr.*member = static_cast<ValueOf<member>>(value); }};
}

template <auto tier, auto member>
constexpr Number tierNumber(int id) {
    return {id, familyOf<ValueOf<member>>(),
            [](const S& s) { return static_cast<std::uint64_t>(s.attr.*tier.*member); },
            [](S& s, std::uint64_t value) { s.attr.*tier.*member = static_cast<ValueOf<member>>(value); }};
}

template <auto member>
constexpr Number ofNames(int id) {
    return {id, Family::flag, [](const S& s) { return std::uint64_t{s.attr.names.*member}; },
            [](S& s, std::uint64_t value) { s.attr.names.*member = value != 0; }};
}

constexpr Number readOnly(int id, Family family, std::uint64_t (*get)(const S&)) {
    return {id, family, get, nullptr};
}

// clang-format off
constexpr Number numbers[] = {
    number<&A::start>(4),
    number<&A::serverCharSet>(10),
    number<&A::encryption>(11),
    number<&A::matchMethod>(12),
    number<&A::archiveDelete>(13),
    number<&A::backupDelete>(14),
    number<&A::disasterBackupDelete>(15),
    number<&A::authenticationRequired>(16),
    number<&A::passwordFromStore>(17),
    number<&A::serverIdentVersion>(18),
    number<&A::sessionType>(19),
    number<&A::compression>(20),
    number<&A::registration>(21),
    number<&A::idType>(22),
    number<&A::sessionKeyEstablished>(23, Family::u8),
    readOnly(24, Family::flag, [](const S& s) { return std::uint64_t{s.attr.noPasswordStore}; }),
    number<&A::txnGroupLimit>(25),
    number<&A::commMethod>(26, Family::u16),
    {31, Family::u8, [](const S& s) { return std::uint64_t{s.commError()}; }, [](S& s, std::uint64_t v) { s.setCommError(v != 0); }},
    readOnly(32, Family::u8, [](const S& s) { return static_cast<std::uint64_t>(s.state()); }),
    readOnly(36, Family::flag, [](const S& s) { return std::uint64_t{s.waitingSince() != 0}; }),
    readOnly(36, Family::u32, [](const S& s) { return static_cast<std::uint64_t>(s.waitingSince()); }),
    number<&A::kept37>(37),
    number<&A::largeVerbs>(40),
    number<&A::commTimeout>(42),
    number<&A::restoring>(43),
    number<&A::kept44>(44),
    number<&A::toldToReconnect>(45),
    number<&A::reopenCount>(46),
    number<&A::adminAuthority>(49),
    number<&A::noWaitTiming>(50),
    number<&A::kept51>(51),
    number<&A::noPasswordRetry>(52),
    number<&A::userIdKind>(53),
    number<&A::authentication>(54),
    number<&A::signOnWithUserId>(55),
    number<&A::authenticationState>(56),
    number<&A::child>(58),
    number<&A::serverAffinityId>(59),
    {60, Family::u8, [](const S& s) { return std::uint64_t{testFlag(TEST_DELTACOMPRESS) ? std::uint8_t{2} : s.attr.subfileBackup}; },
         [](S& s, std::uint64_t v) { s.attr.subfileBackup = static_cast<std::uint8_t>(v); }},
    number<&A::mode>(61),
    number<&A::autoFsRename>(62),
    number<&A::crcProtocol>(64),
    number<&A::maxMountPoints>(65),
    readOnly(66, Family::flag, [](const S& s) { return std::uint64_t{s.connection().inProcess()}; }),
    number<&A::authenticationWasOff>(67),
    number<&A::noNotice>(69),
    number<&A::interactive>(70),
    number<&A::extraBuffers>(72),
    ofNames<&N::asNodePending>(73),
    ofNames<&N::proxy>(74),
    number<&A::remotePort>(78),
    number<&A::cipherType>(79),
    number<&A::aesNotUsed>(80),
    number<&A::agentCharSet>(81),
    number<&A::agentIdentVersion>(83),
    number<&A::functionSupport>(86),
    number<&A::proxyOperation>(87),
    number<&A::lanFreeFailureReported>(88),
    number<&A::initialiseOnly>(90),
    number<&A::expressLifted>(91),
    number<&A::expressClient>(92),
    number<&A::takeParentAffinity>(94),
    number<&A::parentAffinityId>(95),
    number<&A::dedupAllowed>(96),
    number<&A::dedupParameter>(97),
    tierNumber<&A::dedupTier1, &DedupTier::rabinMask>(98),
    number<&A::dedupMinFileSize>(99),
    tierNumber<&A::dedupTier1, &DedupTier::minChunkSize>(100),
    tierNumber<&A::dedupTier1, &DedupTier::maxChunkSize>(101),
    number<&A::dedupMaxTxnSize>(102),
    tierNumber<&A::dedupTier2, &DedupTier::rabinMask>(103),
    number<&A::dedupTier2FileSize>(104),
    tierNumber<&A::dedupTier2, &DedupTier::minChunkSize>(105),
    tierNumber<&A::dedupTier2, &DedupTier::maxChunkSize>(106),
    tierNumber<&A::dedupTier3, &DedupTier::rabinMask>(107),
    number<&A::dedupTier3FileSize>(108),
    tierNumber<&A::dedupTier3, &DedupTier::minChunkSize>(109),
    tierNumber<&A::dedupTier3, &DedupTier::maxChunkSize>(110),
    number<&A::sendParentAffinity>(114),
    number<&A::hardwareScanDays>(115),
    number<&A::userIdExpiryDays>(116),
    number<&A::nodeExpiryDays>(117),
    number<&A::expiryWarning>(118),
    number<&A::promptAllowed>(119),
    number<&A::temporaryPassword>(122),
    number<&A::onFailoverServer>(123),
    number<&A::ssl>(126),
    number<&A::failoverAllowed>(127),
    number<&A::kept131>(131),
};

// --- Texts ---

struct TextRow {
    int id;
    std::size_t longest;
    std::u16string (*get)(const S&);
    void (*set)(S&, std::u16string_view);  // none: read only
};

constexpr std::size_t anyLength = std::numeric_limits<std::size_t>::max();

template <auto member>
constexpr TextRow text(int id, std::size_t longest) {
    return {id, longest, [](const S& s) { return s.attr.*member; },
            [](S& s, std::u16string_view value) { s.attr.*member = value; }};
}
template <auto getter, auto setter>
constexpr TextRow name(int id, std::size_t longest) {
    return {id, longest, [](const S& s) { return (s.attr.names.*getter)(); },
            [](S& s, std::u16string_view value) { (s.attr.names.*setter)(value); }};
}
template <auto member>
constexpr TextRow map(int id) {
    return {id, 0, [](const S& s) { return std::u16string((s.attr.*member).bytes.begin(), (s.attr.*member).bytes.end()); }, nullptr};
}

constexpr TextRow texts[] = {
    name<&N::node, &N::setNode>(5, anyLength),
    text<&A::language>(6, anyLength),
    text<&A::platform>(7, anyLength),
    name<&N::owner, &N::setOwner>(8, 64),
    text<&A::serverAddress>(9, anyLength),
    text<&A::serverType>(33, 32),
    text<&A::serverName>(34, 64),
    text<&A::storedPlatform>(35, 16),
    name<&N::fromNode, &N::setFromNode>(38, 64),
    name<&N::queryOwner, &N::setQueryOwner>(39, 64),
    map<&A::clientFunctions>(41),
    map<&A::serverFunctions>(48),
    text<&A::userId>(57, 64),
    text<&A::offeredNode>(63, 64),
    name<&N::asNode, &N::setAsNode>(75, 64),
    {76, 0, [](const S& s) { return s.attr.names.authorizingNode(); }, nullptr},
    text<&A::remoteHost>(77, 64),
    text<&A::agentName>(84, 64),
    text<&A::agentType>(85, 32),
    text<&A::label>(89, 30),
    {93, 64, [](const S& s) { return toUtf16(s.attr.generatedKeyPassword.reveal()); },
             [](S& s, std::u16string_view v) { s.attr.generatedKeyPassword = Secret(toUtf8(v)); }},
    text<&A::kept111>(111, 64),
    text<&A::kept112>(112, 64),
    text<&A::kept113>(113, 64),
    text<&A::serverSslInfo>(120, 100),
    text<&A::agentSslInfo>(121, 100),
    {124, 64, [](const S& s) { return s.attr.primaryServerName.empty() ? s.attr.serverName : s.attr.primaryServerName; },
              [](S& s, std::u16string_view v) { s.attr.primaryServerName = v; }},
    text<&A::failoverServerName>(125, 64),
    text<&A::kept128>(128, 255),
    text<&A::kept129>(129, 255),
    text<&A::firstPlatform>(130, anyLength),
};

struct DateRow {
    int id;
    dsDate A::*date;
};
constexpr DateRow dates[] = {{27, &A::serverDate}, {30, &A::lastAccess}, {82, &A::agentDate}};
// clang-format on

// Asking for an attribute that there is not is a mistake of the caller's code.
template <class Rows, class Wanted>
auto find(const Rows& rows, int id, Wanted wanted) {
    const auto row = std::find_if(std::begin(rows), std::end(rows),
                                  [&](const auto& each) { return each.id == id && wanted(each); });
    if (row != std::end(rows)) return row;
    ZAR_TRACE(TR_ERROR, "The session has no such attribute: %d\n", id);
    return static_cast<decltype(row)>(nullptr);
}

template <class T>
T get(const S& session, int id, Family family, T none) {
    const Number* row = find(numbers, id, [&](const Number& each) { return each.family == family; });
    return row ? static_cast<T>(row->get(session)) : none;
}

void set(S& session, int id, Family family, std::uint64_t value) {
    const Number* row =
        find(numbers, id, [&](const Number& each) { return each.family == family && each.set; });
    if (row) row->set(session, value);
}

constexpr auto any = [](const auto&) { return true; };

}  // namespace

std::u16string sessGetString(const SessionObject& session, int id) {
    const TextRow* row = find(texts, id, any);
    return row ? row->get(session) : std::u16string();
}
std::uint32_t sessGetBool(const SessionObject& session, int id) {
    return get<std::uint32_t>(session, id, Family::flag, 0);
}
std::uint8_t sessGetUint8(const SessionObject& session, int id) {
    return get<std::uint8_t>(session, id, Family::u8, 0xFF);
}
std::uint16_t sessGetUint16(const SessionObject& session, int id) {
    return get<std::uint16_t>(session, id, Family::u16, 0xFFFF);
}
std::uint32_t sessGetUint32(const SessionObject& session, int id) {
    return get<std::uint32_t>(session, id, Family::u32, 0xFFFFFFFF);
}
std::uint64_t sessGetUint64(const SessionObject& session, int id) {
    return get<std::uint64_t>(session, id, Family::u64, std::numeric_limits<std::uint64_t>::max());
}
dsDate sessGetDate(const SessionObject& session, int id) {
    const DateRow* row = find(dates, id, any);
    return row ? session.attr.*row->date : dsDate();
}

void sessSetString(SessionObject& session, int id, std::u16string_view value) {
    const TextRow* row = find(texts, id, [](const TextRow& each) { return each.set != nullptr; });
    if (row && value.size() <= row->longest) row->set(session, value);
}
void sessSetBool(SessionObject& session, int id, std::uint32_t value) {
    set(session, id, Family::flag, value);
}
void sessSetUint8(SessionObject& session, int id, std::uint8_t value) {
    set(session, id, Family::u8, value);
}
void sessSetUint16(SessionObject& session, int id, std::uint16_t value) {
    set(session, id, Family::u16, value);
}
void sessSetUint32(SessionObject& session, int id, std::uint32_t value) {
    set(session, id, Family::u32, value);
}
void sessSetUint64(SessionObject& session, int id, std::uint64_t value) {
    set(session, id, Family::u64, value);
}
void sessSetDate(SessionObject& session, int id, const dsDate& value) {
    if (const DateRow* row = find(dates, id, any)) session.attr.*row->date = value;
}

}  // namespace zar
