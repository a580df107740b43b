/*
 * Decides from client options, server attributes, management class and include-exclude statements
 * how an object is sent: compressed, deduplicated, enciphered or without its holes. Most functions
 * only answer a question and change nothing. FulfillKeyPasswordNeeds is the exception: it obtains
 * the key, asking the user if need be, and stores the outcome in the item. Encryption takes
 * precedence over deduplication, which is refused for whatever isToBeEnciphered() accepts.
 */
#include "backup/sending/send_decisions.h"

#include <algorithm>
#include <vector>

#include "backup/codes.h"
#include "backup/object_news.h"
#include "base/current.h"
#include "base/secret.h"
#include "base/trace/trace.h"
#include "filedata/holes.h"
#include "object/file_names.h"
#include "object/stubs.h"
#include "options/statements/include_exclude.h"
#include "options/statements/statement_matching.h"
#include "reduction/cipher.h"
#include "reduction/key_ring.h"
#include "session/session.h"
#include "session/session_functions.h"
#include "settings/client_options.h"
#include "settings/data_sealing.h"
#include "system/paths/unc_names.h"

namespace zar {
namespace {

// An object of 1024 bytes is left as it is; one of 1025 may be compressed.
constexpr std::uint64_t smallestToCompress = 1025;

// Without a list there is no mode. Callers that test for "not exclude" then allow, and those that
// test for "include" refuse.
std::optional<IeMode> statementFor(const clientOptions& options, const fileSpec_t& fileSpec, IeKind kind,
                                   IeSubType subType = 0) {
    if (!options.inclExcl) return std::nullopt;
    return mxMatchOptionList(*options.inclExcl, fmGetRealFullName(fileSpec), kind, matchCase(), subType);
}

// IEOBJTYPE of deduplication statements.
IeSubType dedupTypeOf(const fileSpec_t& fileSpec, const attrib_t& attrib) {
    // The first match wins, so a raw volume counts as an image whatever its objType says. The asr
    // value is compared whole, while the system kinds are tested by their bits.
    if (attrib.fs == FsCode::raw) return static_cast<IeSubType>(IeObjType::image);
    constexpr std::uint32_t asr = 2048, systemState = 0x4000000 | 0x8000000;
    if (fileSpec.objType == asr) return static_cast<IeSubType>(IeObjType::asr);
    if ((fileSpec.objType & systemObjectBits) != 0) return static_cast<IeSubType>(IeObjType::systemObject);
    if ((fileSpec.objType & systemState) != 0) return static_cast<IeSubType>(IeObjType::systemState);
    return static_cast<IeSubType>(IeObjType::file);
}

EncrAlg algorithmOf(EncryptionType wanted) {
    const std::uint32_t supported = cryptoSupportedTypes();
    const auto has = [supported](EncrAlg algorithm) {
        return (supported & static_cast<std::uint32_t>(algorithm)) != 0;
    };
    if (wanted == EncryptionType::aes128 && has(EncrAlg::aes128)) return EncrAlg::aes128;
    if (wanted == EncryptionType::aes256 && has(EncrAlg::aes256)) return EncrAlg::aes256;
    // Also reached when the wanted type isn't supported: aes256 without support gives des56, not
    // aes128.
    return EncrAlg::des56;
}

// True only if a key can really be read from the store for this node; the options alone don't
// suffice. Without a current store the answer is no.
bool keepsKey(const clientOptions& options) {
    if (options.encryptKey != EncryptKey::save || options.passwordAccess != PasswordAccess::generate)
        return false;
    EncryptKeyStore* const store = current<EncryptKeyStore>();
    std::vector<Secret> keys;
    return store && store->readEncryptKeys({options.nodeName, {}}, false, keys).ok() && !keys.empty();
}

}  // namespace

// The result points into the management class of the attributes and must not be kept longer than
// that. Null when there is no class, no such group in it, or the kind of object has none.
const CopyGroup* copyGroupOf(const attrib_t& attrib, AddCodeRow::Group group) {
    if (!attrib.mgmtClass || group == AddCodeRow::Group::none) return nullptr;
    const auto& found =
        group == AddCodeRow::Group::archive ? attrib.mgmtClass->archive : attrib.mgmtClass->backup;
    return found ? &*found : nullptr;
}

bool copiesAlways(const CopyGroup& group) {
    constexpr std::uint8_t absoluteMode = 2;
    return group.copyMode == absoluteMode;
}

// A view of the group's own string, empty when no group applies.
std::u16string_view storagePoolOf(const TxnItem& item) {
    const CopyGroup* const group = copyGroupOf(item.attrib, rowOf(item.kind).copyGroup);
    return group ? std::u16string_view(group->destination) : std::u16string_view();
}

// The server can only lower the usual 2048: 1000 gives 1000, while 4096 or 0 gives 2048. The test
// flag can only raise the result: 100 makes it 102400.
std::uint64_t largeObjectSize(const SessionObject& session) {
    constexpr std::uint64_t usual = 2048;
    const std::uint64_t ofServer = session.attr.dedupMinFileSize;  // it may want to know smaller ones
    const std::uint64_t least = ofServer != 0 ? std::min(ofServer, usual) : usual;
    const std::int32_t kilobytes = testFlag(TEST_DEDUPMINSIZE) ? testFlagNumber(TEST_DEDUPMINSIZE) : 0;
    // A negative flag value becomes 0 before the cast, which would otherwise turn it into an
    // enormous size.
    return std::max(least, static_cast<std::uint64_t>(std::max(kilobytes, 0)) * 1024);
}

bool wantsCompression(std::uint8_t serverSays, bool optionsSay) {
    constexpr std::uint8_t always = 1, never = 2;
    // The server's 1 and 2 overrule the client; with any other value the option decides.
    return serverSays == always || (serverSays != never && optionsSay);
}

bool mayCompress(const clientOptions& options, const TxnItem& item, std::uint64_t size) {
    if (!rowOf(item.kind).compressible || size < smallestToCompress) return false;
    if ((item.attrib.flags & attribFlag::compressed) != 0) return false;  // by its file system
    // Only an exclude statement forbids it; no statement at all means yes. The matching by name
    // comes after the cheaper tests.
    return statementFor(options, item.fileSpec, IeKind::compression) != IeMode::exclude;
}

Serialization serializationOf(const TxnItem& item) {
    const CopyGroup* group = copyGroupOf(item.attrib, rowOf(item.kind).copyGroup);
    if (!group) return Serialization::none;
    // Larger values are cut to 4 before the cast, so a group that says 9 is treated like 4.
    const auto serialization = static_cast<Serialization>(std::min<std::uint8_t>(group->serialization, 4));
    // A directory changes all the time.
    return item.kind == AddCode::backupDirectory && serialization == Serialization::sharedStatic
               ? Serialization::sharedDynamic
               : serialization;
}

// The first rule that applies decides: a raw volume that may hold secrets, then a statement for
// the object's own name, then one for the drive behind a UNC name.
bool isToBeEnciphered(const clientOptions& options, const fileSpec_t& fileSpec, const attrib_t& attrib) {
    // One statement that enciphers anything, or a saved key, is enough for a raw volume, even if a
    // statement excludes the volume itself. With generated keys this rule is passed over.
    const bool mayHoldKey = attrib.fs == FsCode::raw && options.encryptKey != EncryptKey::generate;
    if (mayHoldKey && ((options.inclExcl && mxEnciphersSome(*options.inclExcl)) || keepsKey(options)))
        return true;
    // An exclude statement ends the search here as well, so the drive form below can't overrule
    // it.
    if (const auto mode = statementFor(options, fileSpec, IeKind::encryption)) return mode == IeMode::include;
    // What "/home" keeps secret stays so in files of a virtual machine, which have a file space of their own.
    const std::u16string name = fmGetRealFullName(fileSpec);
    const auto parts = splitUncName(name);
    const char16_t drive = parts ? driveOfShare(parts->share) : u'\0';
    if (!options.inclExcl || !drive) return false;
    // If the share stands for drive d and the rest is "/a/b", the name matched is "d:/a/b". Here
    // only an include counts.
    return mxMatchOptionList(*options.inclExcl, std::u16string{drive, u':'}.append(parts->rest),
                             IeKind::encryption, matchCase()) == IeMode::include;
}

bool IsIncludedDistDedup(const SessionObject& session, const clientOptions& options,
                         const fileSpec_t& fileSpec, const attrib_t& attrib, const CopyGroup* copyGroup,
                         std::uint64_t size) {
    if (!options.deduplication || session.attr.dedupAllowed == 0) return false;
    if (!session.attr.serverFunctions.has(ServerFunction::version6_2)) return false;
    if (!copyGroup || !copyGroup->deduplicate || fioAttribIsEncrypted(attrib) || psIsParvexStubFile(attrib))
        return false;
    // Both bounds are exclusive: with the usual 2048, an object of 2048 bytes goes whole and one
    // of 2049 may be split, as long as it stays below the server's transaction limit.
    if (size <= largeObjectSize(session) || size >= session.attr.dedupMaxTxnSize) return false;
    return statementFor(options, fileSpec, IeKind::dedup, dedupTypeOf(fileSpec, attrib)) != IeMode::exclude &&
           !isToBeEnciphered(options, fileSpec, attrib);
}

bool goesWithoutHoles(const fileSpec_t& fileSpec, const attrib_t& attrib) {
    constexpr std::uint64_t worthIt = 1 << 30, times = 256;
    // Exactly 1 GiB isn't enough. For a file of 2 GiB, isMostlyHoles() is given 8 MiB, a 256th of
    // the size. It comes last, so that it is called only for files that pass the other tests.
    return attrib.flags & attribFlag::sparseRanges && attrib.fileSize > worthIt &&
           !psIsParvexStubFile(attrib) && isMostlyHoles(fileSpec, attrib.fileSize / times);
}

// Success with empty encryption means that the object goes unenciphered. A failure after the reset
// leaves it empty too, so the caller must look at the Rc before it sends the item.
Rc FulfillKeyPasswordNeeds(SessionObject& session, const clientOptions& options, QzcTaskletStatus& tasklet,
                           TxnItem& item) {
    item.encryption = {};
    if (!isToBeEnciphered(options, item.fileSpec, item.attrib)) return {};
    if (fioAttribIsEncrypted(item.attrib)) return {};  // by its file system

    // Sealing needs AES-256; where that is unsupported, the older way with the configured type is
    // taken instead.
    const bool sealed = sealsData(options) && cryptoSupportedTypes() & cipher::aes256;
    const EncrAlg algorithm = sealed ? EncrAlg::aes256 : algorithmOf(options.encryptionType);
    if (options.encryptKey == EncryptKey::generate) {
        if (!sessTestFuncMap(session, ServerFunction::version5_5)) return rc::serverKeysMissing;
        // The generated password travels with the names, and the item's own key stays empty. The
        // transparent flag makes SealedPacker take the key from its rules.
        item.fileSpec.extras.edit().encrKeyPassword = session.attr.generatedKeyPassword;
        item.encryption = {algorithm, true, {}, sealed};
        return {};
    }

    // Refused before the key ring is made, so nobody is asked for a key in this case.
    if (options.encryptKey == EncryptKey::none && !options.asNodeName.empty()) return rc::keyElsewhere;

    const bool saved = options.encryptKey == EncryptKey::save;
    if (saved && options.passwordAccess != PasswordAccess::generate) return rc::savedKeyNeedsGenerate;
    // A client that runs as a service has nobody to ask, so its ring may not prompt.
    keyRingObj ring({session.attr.names.authorizingNode(), session.attr.serverName},
                    saved ? KeysSaved::yes : KeysSaved::no,
                    options.runAsService ? MayPrompt::no : MayPrompt::yes);
    Secret key = ring.keyGetKeyFromRing();
    // Asked only when the ring has no key. The answer comes back through enteredKey, a pointer
    // that is good only during the callback.
    if (key.empty()) {
        const auto ask = [&](Secret& entered) {
            BackupEvent question = eventOf(item, nullptr);
            question.enteredKey = &entered;
            return tasklet.ccBackStatusCallbackRoutine(BackupNews::keyWanted, question);
        };
        if (const Rc rc = ring.keyAskForKey(ask, key); rc.failed()) return rc;
    }
    item.encryption = {algorithm, false, std::move(key), sealed};
    return {};
}

}  // namespace zar
