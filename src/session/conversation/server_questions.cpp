#include "session/conversation/server_questions.h"

#include "base/codes.h"
#include "base/files/log_file.h"
#include "base/text/strings.h"
#include "base/trace/trace.h"
#include "options/codes.h"
#include "session/codes.h"
#include "session/session.h"
#include "session/session_functions.h"
#include "session/transport/comm_object.h"
#include "settings/client_options.h"
#include "settings/current_options.h"
#include "system/codes.h"
#include "system/machine/installation.h"
#include "wire/dedup_verbs.h"
#include "wire/lan_free_options.h"
#include "wire/policy_verbs.h"
#include "wire/server_verbs.h"
#include "wire/sign_on_verbs.h"

namespace zar {
namespace {

constexpr std::uint32_t noFileIsSoLarge = 1023998976;  // MiB
constexpr std::uint64_t testSizeUnit = 1024000;

bool canBeUsed(const DedupTier& tier) {
    return tier.rabinMask != 0 && tier.minChunkSize != 0 && tier.minChunkSize <= tier.maxChunkSize;
}

LanFreeOptions lanFreeOptions(const SessionObject& session) {
    const Options options = session.options();
    LanFreeOptions block;
    block.noPasswordStore = session.attr.noPasswordStore;
    block.passwordDir = options->passwordDir;
    block.clientDir = psGetZarDir().value_or(u"");
    block.serverName = options->serverName;
    block.language = options->languageCode;
    block.errorLogName = options->errorLogName;
    block.applType = static_cast<std::uint32_t>(options->appType);
    block.tcpPort = static_cast<std::uint32_t>(options->tcpPort);
    block.tcpClientPort = static_cast<std::uint32_t>(options->tcpClientPort);
    block.tcpWindowSize = static_cast<std::uint32_t>(options->tcpWindowSize);
    block.tcpSendBuffSize = static_cast<std::uint32_t>(options->tcpSendBuffSize);
    block.tcpDebug = options->tcpDebug;
    block.tcpNodelay = options->tcpNoDelay;
    block.tcpBuffSize = options->tcpBuffSize;
    block.icsSName = options->icssName;
    block.tcpServerAddress = options->tcpServerAddress;
    block.tcpClientAddress = options->tcpClientAddress;
    block.commMethod = static_cast<std::uint32_t>(options->commMethod);
    block.lanFreeSsl = options->lanFreeSsl;
    block.enableLanFree = options->enableLanFree;
    block.lanFreeCommMethod = static_cast<std::uint32_t>(options->lanFreeCommMethod);
    block.lanFreeTcpPort = static_cast<std::uint32_t>(options->lanFreeTcpPort);
    block.lanFreeTcpServerAddress = options->lanFreeTcpServerAddress;
    block.lanFreeShmPort = static_cast<std::uint32_t>(options->lanFreeShmPort);
    return block;
}

}  // namespace

Rc cuAskPing(VerbParty& party) {
    return send(party, verb::Ping());
}

Rc cuPing(VerbParty& party) {
    Received<verb::Ping> answer;
    return ask(party, verb::Ping(), answer);
}

Rc cuGetServerTime(VerbParty& party, ServerTime& time) {
    Received<verb::TimeQryResp> answer;
    if (Rc rc = ask(party, verb::TimeQry(), answer); rc.failed()) return rc;
    time = {answer->serverDate, answer->gmtDate};
    return {};
}

Rc cuGetStats(VerbParty& party, AgentTraffic& traffic) {
    Received<verb::GetStatsResp> answer;
    if (Rc rc = ask(party, verb::GetStats(), answer); rc.failed()) return rc;
    traffic = {answer->VsAgntBytesSent, answer->VsAgntBytesRecv, answer->VsAgntDataBytesSent,
               answer->VsAgntDataBytesRecv};
    return {};
}

Rc cuAskDedupParms(SessionObject& session) {
    if (!sessTestFuncMap(session, ServerFunction::version6_2)) return rc::commEnded;
    verb::DedupParmsQry query;
    query.version = sessTestFuncMap(session, ServerFunction::tieredChunks) ? 2 : 1;
    return send(session, query);
}

Rc cuGetDedupParms(SessionObject& session) {
    Received<verb::DedupParmsQryResp> received;
    if (Rc rc = cuAskDedupParms(session); rc.failed()) return rc;
    if (Rc rc = receive(session, received); rc.failed()) return rc;
    const verb::DedupParmsQryResp& answer = *received;

    DedupTier tier1{answer.rabinMask, answer.minChunkSize, answer.maxChunkSize}, tier2 = tier1, tier3 = tier1;
    std::uint32_t tier2Size = noFileIsSoLarge, tier3Size = noFileIsSoLarge;
    if (answer.version >= 2) {
        tier2 = {answer.rabinMaskT2, answer.minChunkSizeT2, answer.maxChunkSizeT2};
        tier3 = {answer.rabinMaskT3, answer.minChunkSizeT3, answer.maxChunkSizeT3};
        tier2Size = answer.tier2FileSizeMB;
        tier3Size = answer.tier3FileSizeMB;
    }
    if (answer.distDedup && !(canBeUsed(tier1) && canBeUsed(tier2) && canBeUsed(tier3))) {
        (void)errorLogWrite("The server's deduplication parameters cannot be used.\n");
        return rc::outOfSequence;
    }
    SessionAttributes& attr = session.attr;
    attr.dedupAllowed = answer.distDedup;
    attr.dedupParameter = answer.HashAlgorithms;
    attr.dedupTier1 = tier1;
    attr.dedupTier2 = tier2;
    attr.dedupTier3 = tier3;
    attr.dedupMinFileSize = answer.minFileSize;
    attr.dedupTier2FileSize = tier2Size;
    attr.dedupTier3FileSize = tier3Size;
    attr.dedupMaxTxnSize = answer.maxDedupTxnSize;
    if (const std::int32_t size = testFlagNumber(TEST_MAXCLIENTDEDUPOBJSIZE);
        testFlag(TEST_MAXCLIENTDEDUPOBJSIZE) && size > 0)
        attr.dedupMaxTxnSize = static_cast<std::uint64_t>(size) * testSizeUnit;
    return {};
}

// --- Nodes ---

Rc cuSendQryNodes(VerbParty& party, std::u16string_view name, std::uint8_t type) {
    const std::u16string upper = upperNode(name);
    verb::QryNodes query;
    query.nodeName = upper;
    query.nodeType = type;
    return send(party, query);
}

Rc cuGetQryNodesResp(AnswerLoop& answers, NodeDescription& node) {
    verb::QryNodesResp answer;
    if (Rc rc = answers.next(answer); rc.failed()) return rc == rc::outOfSequence ? rc::unexpected : rc;
    if (answer.verbVersion != 1) return rc::unexpected;
    const TextRules rules = answers.textRules();
    FirstFailure failure;
    failure.note(answer.nodeName.read(node.name, rules, 64));
    failure.note(answer.platform.read(node.platform, rules, 16));
    failure.note(answer.policyDomain.read(node.policyDomain, rules, 30));
    node.type = answer.nodeType;
    node.daysSinceAccess = answer.daysSinceLastAccess;
    node.daysSincePasswordSet = answer.daysSincePasswordSet;
    node.locked = answer.locked == 1;
    return failure.result();
}

// --- What agents and schedulers want ---

Rc cuSendVsTxnMcSetting(VerbParty& party, std::uint32_t mgmtClass, std::uint32_t copyGroup, bool archive) {
    verb::VsTxnMcSetting setting;
    setting.mgmtClass = mgmtClass;
    setting.copyGroup = copyGroup;
    setting.txnType = archive;
    return send(party, setting);
}

Rc cuProcessSchedPing(const SessionObject& session, ByteView ping) {
    const std::optional<VerbView> view = VerbView::of(ping);
    verb::CSSchedPing call;
    std::u16string name;
    if (!view || readVerb(*view, call).failed() ||
        call.nodeName.read(name, session.textRules(), SessionNames::longest).failed())
        return rc::otherNodeWanted;
    const SessionNames& names = session.attr.names;
    return name == (names.asNodePending ? names.asNode() : names.node()) ? rc::success : rc::otherNodeWanted;
}

Rc cuProcessGetClientInfo(SessionObject& session) {
    if (!session.connection().inProcess()) {
        (void)errorLogWrite("The other end asked for the node's password. The session is closed.\n");
        session.breakOff();
        return rc::outOfSequence;
    }
    LanFreeOptions::Block block;
    if (Rc rc = lanFreeOptions(session).write(block); rc.failed()) return rc;
    verb::GetClientInfoResp answer;
    answer.verifier = session.attr.password;
    answer.lanFreeOptionsStruct = block;
    return send(session, answer);
}

}  // namespace zar
