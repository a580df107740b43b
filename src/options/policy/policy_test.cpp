/*
 * Tests policy sets, the binding of names to classes and the options that a server sends. The
 * fixture publishes options into a shared OptionSet and gives a received set to a psqHandle; its
 * helpers then bind a name by the current rules and turn the result into a short text to compare.
 * Sets pass through the writer and the reader on their way, so most tests exercise the wire form
 * too. The derived fixture also applies server options, either to a clientOptions of its own or to
 * the shared set, where the next binding picks them up. The last test does this while eight
 * threads bind.
 */
#include <gtest/gtest.h>

#include <atomic>
#include <thread>

#include "base/codes.h"
#include "base/ebcdic.h"
#include "base/messages/test_messages.h"
#include "base/trace/trace_flags.h"
#include "options/codes.h"
#include "options/files/option_lines.h"
#include "options/policy/policy_binding.h"
#include "options/server_options.h"
#include "options/table/option_defaults.h"
#include "platform/test_machine.h"
#include "settings/client_options.h"
#include "settings/codes.h"
#include "settings/option_ids.h"

namespace zar {
namespace {

// Both retention fields get the same days, so that one helper serves backup and archive groups.
CopyGroup group(std::uint32_t number, std::uint16_t days) {
    CopyGroup group;
    group.name = u"STANDARD";
    group.number = number;
    group.retainOnly = group.retainVersion = days;
    return group;
}

// Four classes that differ in their groups, so that each way of choosing gives another answer.
// LONG keeps backups the longest, ARCHONLY keeps archives the longest but has no backup group, and
// LONG has no archive group. The default class itself is left unset; the reader supplies it from
// its name.
PolicySet standardSet() {
    PolicySet set;
    set.domainName = u"STANDARD";
    set.name = u"ACTIVE";
    set.defaultClassName = u"STD";
    set.defaultClassNumber = 1;
    set.graceClassNumber = 99;
    set.activation = dsDate(2020, 2, 29, 1, 2, 3);
    struct {
        const char16_t* name;
        std::uint16_t backupDays, archiveDays;  // 0: no copy group
    } const classes[] = {{u"STD", 30, 365}, {u"LONG", 60, 0}, {u"BIG", 10, 20}, {u"ARCHONLY", 0, 900}};
    for (std::uint32_t number = 1; const auto& c : classes) {
        MgmtClass one;
        one.name = c.name;
        one.number = number;
        // Group numbers tell class and kind apart: class n has backup group 10n and archive group
        // 10n + 1. BIG is class 3, so an outcome ending in 30 is its backup group and 31 its
        // archive group.
        if (c.backupDays) one.backup = group(number * 10, c.backupDays);
        if (c.archiveDays) one.archive = group(number * 10 + 1, c.archiveDays);
        set.classes.push_back(one);
        ++number;
    }
    return set;
}

// Sends the set through the writer and back through the reader, since finishing is what supplies
// the default class. If finishing fails, the test goes on with a null result.
PolicySetPtr received(const PolicySet& set) {
    PolicySetReader reader(CS_ASCII);
    PolicySetPtr result;
    EXPECT_EQ(reader.add(psqWritePolicyData(set)), rc::success);
    EXPECT_EQ(reader.finish(result), rc::success);
    return result;
}

class Policy : public testing::Test {
protected:
    // Test flags outlive a test object, so one that a test sets would change the tests after it.
    ~Policy() override { clearTestFlags(); }

    // Options with these lines, the newest last, and maybe one that the client adds by itself.
    void setOptions(std::initializer_list<const char16_t*> lines, const char16_t* own = nullptr) {
        // Begins with fresh options, so nothing from an earlier call in the same test is left
        // over.
        clientOptions options;
        OptionInput input(options);
        for (const char16_t* line : lines)
            EXPECT_EQ(optSetOptionById(input, line, optionSource::file), rc::success) << toUtf8(line);
        // Set after the file lines, so that only `own` counts as generated by the client.
        input.origin = StatementOrigin::generated;
        if (own) {
            EXPECT_EQ(optSetOptionById(input, own, optionSource::application), rc::success);
        }
        // The policy object shares this OptionSet and notices the new options at the next call of
        // rules().
        options_->publish(std::move(options));
    }
    // "included STD 10": decision, class and copy group.
    std::string bind(std::u16string_view name, OperationKind kind = OperationKind::incremental,
                     std::uint32_t systemObject = 0, Excludes excludes = Excludes::obey) {
        // attrib_ is both input and output: size and type must be set before, and they stay for
        // the next call unless the test resets it.
        pbFileBind(*policy_.rules(), name, attrib_, kind, systemObject, excludes);
        return outcome();
    }
    std::string bindDirectory(std::u16string_view name, OperationKind kind = OperationKind::incremental) {
        pbDirEntryBind(*policy_.rules(), name, attrib_, kind);
        return outcome();
    }
    std::string outcome() const {
        constexpr const char* decisions[] = {"excluded", "included", "default", "directory", "spm"};
        // The decision bits of the flags serve as index, so the texts above must keep the order of
        // the decisions. A missing class reads "none".
        return std::string(decisions[attrib_.flags & attribFlag::decision]) + ' ' +
               (attrib_.mgmtClass ? toUtf8(attrib_.mgmtClass->name) : "none") + ' ' +
               std::to_string(attrib_.cgNum);
    }

    TestMachine machine_;
    TestMessages messages_;
    // Must stand before policy_, which is initialized from it; members are built in the order of
    // their declaration.
    std::shared_ptr<OptionSet> options_ = std::make_shared<OptionSet>();
    psqHandle policy_{options_};
    attrib_t attrib_;
};

TEST_F(Policy, comesAsTheServerSentIt) {
    const PolicySetPtr set = received(standardSet());
    EXPECT_EQ(set->activation, dsDate(2020, 2, 29, 1, 2, 3));
    EXPECT_EQ(set->classes.size(), 4u);
    EXPECT_EQ(set->defaultClass->backup->retainOnly, 30);
    // The empty name leads to the copy, whose name is "DEFAULT" although its number is that of
    // STD.
    EXPECT_EQ(psqGetMCByName(set.get(), u"")->name, u"DEFAULT");
    EXPECT_EQ(psqGetMCByName(set.get(), u"DEFAULT")->number, 1u);
    EXPECT_EQ(psqGetMCByName(set.get(), u"default"), nullptr);
    EXPECT_EQ(psqGetMCByName(nullptr, u"STD"), nullptr);
    // 99 is the grace number and 55 belongs to no class, so both names come from outside the list.
    EXPECT_EQ(psqGetMCName(set.get(), 99), u"<Grace Period>");
    EXPECT_EQ(psqGetMCName(set.get(), 55), u"<Unknown>");
    EXPECT_EQ(psqGetMCByNumber(set.get(), 3)->name, u"BIG");
    EXPECT_EQ(psqGetSortedMCNames(set.get()),
              (std::vector<std::u16string>{u"ARCHONLY", u"BIG", u"LONG", u"STD"}));

    PolicySet other = standardSet();
    other.defaultClassName = u"GONE";
    PolicySetReader reader(CS_ASCII);
    // Starts with a good set, so that the last check proves that a failed finish clears it.
    PolicySetPtr result = set;
    EXPECT_EQ(reader.add(psqWritePolicyData(other)), rc::success);
    EXPECT_EQ(reader.finish(result), rc::noDefaultClass);
    EXPECT_FALSE(result);
}

TEST_F(Policy, dataThatIsDamagedEndsCleanly) {
    struct {
        std::vector<std::uint8_t> data;
        Rc rc;
    } const cases[] = {
        {{0, 0, 0x07, 0xDA}, rc::outOfSequence},                    // no length
        {{0, 3, 0x07, 0xDA}, rc::outOfSequence},                    // less than its header
        {{0, 9, 0x07, 0xDA, 'a'}, rc::outOfSequence},               // beyond the end
        {{0, 5, 0x0B, 0xB8}, rc::outOfSequence},                    // cut short
        {{0, 8, 0x0B, 0xB8, 0, 9, 0x0B, 0xC2}, rc::outOfSequence},  // a part beyond its class
        {{0, 4, 0x12, 0x34}, rc::outOfSequence},                    // unknown
        {{0, 8, 0x0B, 0xB8, 0, 4, 0x12, 0x34}, rc::success},        // unknown in a class
        {{0, 7, 0x08, 0x16, 1, 2, 3}, rc::outOfSequence},           // a number that does not fit
        {{0, 12, 0x0B, 0xB8, 0, 4, 0x0F, 0xA0, 0, 4, 0x0F, 0xA0}, rc::twoBackupGroups},
        {{0, 12, 0x0B, 0xB8, 0, 4, 0x0F, 0xA1, 0, 4, 0x0F, 0xA1}, rc::twoArchiveGroups},
        {{}, rc::success},
    };
    for (const auto& c : cases) {
        // A new reader for each case, so that a group counted in one case can't make the next one
        // fail as a second group.
        PolicySetReader reader(CS_ASCII);
        EXPECT_EQ(reader.add(c.data), c.rc) << testing::PrintToString(c.data);
    }
    // Every beginning of a good answer, and every byte of it spoiled.
    std::vector<std::uint8_t> data = psqWritePolicyData(standardSet());
    // No codes are compared, because some damage still leaves readable data: for i = 0 the
    // beginning is empty, which counts as success. What is tested is that the reader gets through
    // with no crash.
    for (std::size_t i = 0; i < data.size(); ++i) {
        PolicySetReader reader(CS_ASCII);
        (void)reader.add(ByteView(data).first(i));
        data[i] ^= 0xFF;
        PolicySetReader spoiled(CS_ASCII);
        (void)spoiled.add(data);
        // Inverting the byte a second time restores it, so exactly one byte is wrong in each
        // round; otherwise the damage would pile up.
        data[i] ^= 0xFF;
    }
}

TEST_F(Policy, optionsChooseClasses) {
    struct {
        std::initializer_list<const char16_t*> options;
        Rc rc;
        // What a file and a directory are bound to, first for backup and then for archive. With no
        // options a directory goes to LONG, with 60 days against 30 and 10, and in an archive to
        // ARCHONLY, with 900 against 365 and 20.
        const char *file, *directory, *archive, *archivedDirectory;
    } const cases[] = {
        {{},
         rc::success,
         "default DEFAULT 10",
         "directory LONG 20",
         "default DEFAULT 11",
         "default ARCHONLY 41"},
        {{u"BACKMC big"},
         rc::success,
         "default BIG 30",
         "directory BIG 30",
         "default DEFAULT 11",
         "default ARCHONLY 41"},
        {{u"DIRMC big"},
         rc::success,
         "default DEFAULT 10",
         "directory BIG 30",
         "default DEFAULT 11",
         "default ARCHONLY 41"},
        {{u"ARCHMC big"},
         rc::success,
         "default DEFAULT 10",
         "directory LONG 20",
         "default BIG 31",
         "default BIG 31"},
        {{u"DIRMC archonly"},
         rc::dirClassWithoutGroup,
         "default DEFAULT 10",
         "directory LONG 20",
         "default DEFAULT 11",
         "default ARCHONLY 41"},
        {{u"DIRMC none"},
         rc::dirClassUnknown,
         "default DEFAULT 10",
         "directory LONG 20",
         "default DEFAULT 11",
         "default ARCHONLY 41"},
        {{u"ARCHMC none"},
         rc::classUnknown,
         "default DEFAULT 10",
         "directory LONG 20",
         "default DEFAULT 11",
         "default ARCHONLY 41"},
    };
    for (const auto& c : cases) {
        // The options must be in force before setActive, as its code judges the class options of
        // that moment. A row with a failure also shows the fallback: "DIRMC archonly" names a
        // class without a backup group, so directories go to LONG as if nothing had been set.
        setOptions(c.options);
        EXPECT_EQ(policy_.setActive(received(standardSet()), {}), c.rc);
        EXPECT_EQ(bind(u"C:\\f"), c.file);
        EXPECT_EQ(bindDirectory(u"C:\\d"), c.directory);
        EXPECT_EQ(bind(u"C:\\f", OperationKind::archive), c.archive);
        EXPECT_EQ(bindDirectory(u"C:\\d", OperationKind::archive), c.archivedDirectory);
    }
}

TEST_F(Policy, statementsDecide) {
    // The newest statement that matches decides. C:\a\f.tmp meets "EXCLUDE *.tmp" before the older
    // include of the whole drive, while C:\keep\f.tmp meets its own, newer include first.
    setOptions(
        {
            u"INCLUDE C:\\...\\* LONG",
            u"EXCLUDE *.tmp",
            u"EXCLUDE.ARCHIVE *.arc",
            u"INCLUDE C:\\keep\\*.tmp nosuchclass",
            u"EXCLUDE.DIR C:\\...\\cache",
            u"INCLUDE.SIZE C:\\...\\* ARCHONLY SIZE=1000000",
            u"INCLUDE.SIZE C:\\big\\* BIG SIZE=1000000",
            u"EXCLUDE.ATTRIBUTE.SYMLINK C:\\links\\*",
            u"EXCLUDE.FILE C:\\keep\\no",
            u"EXCLUDE.COMPRESSION C:\\...\\*",
            u"INCLUDE.SYSTEMSTATE ALL",
        },
        u"EXCLUDE *\\...\\own.key");
    // An unknown class in a statement brings a message, not a failing code, and the statement goes
    // on with the default class.
    EXPECT_EQ(policy_.setActive(received(standardSet()), {}), rc::success);
    EXPECT_TRUE(messages_.shows("NOSUCHCLASS")) << messages_.shown();
    using enum OperationKind;
    struct {
        const char16_t* name;
        OperationKind kind;
        // The size limit includes its own value: in C:\big 1000000 bytes go to BIG, while 999999
        // fall back to LONG from the plain include. ARCHONLY can't serve C:\other in a backup, so
        // the size statement has no effect there.
        std::uint64_t size;
        std::uint16_t type;
        // Number 0 means that the class has no group for this kind, as for LONG in an archive, or
        // that the expected outcome carries no group, as for C:\keep\no. For `group` neither the
        // drive's include nor EXCLUDE.FILE counts, but the exclude that the client generated does.
        const char* outcome;
    } const cases[] = {
        {u"C:\\a\\f", incremental, 0, objectType::file, "included LONG 20"},
        {u"D:\\a\\f", incremental, 0, objectType::file, "default DEFAULT 10"},
        {u"C:\\a\\f.tmp", incremental, 0, objectType::file, "excluded DEFAULT 10"},
        {u"C:\\a\\f.tmp", archive, 0, objectType::file, "included LONG 0"},
        {u"C:\\a\\f.arc", archive, 0, objectType::file, "excluded DEFAULT 11"},
        {u"C:\\a\\f.arc", selective, 0, objectType::file, "included LONG 20"},
        {u"C:\\keep\\f.tmp", incremental, 0, objectType::file, "included DEFAULT 10"},
        {u"C:\\keep\\no", selective, 0, objectType::file, "excluded DEFAULT 0"},
        {u"C:\\keep\\no", group, 0, objectType::file, "default DEFAULT 10"},
        {u"C:\\keep\\own.key", group, 0, objectType::file, "excluded DEFAULT 0"},
        {u"C:\\big\\f", incremental, 1000000, objectType::file, "included BIG 30"},
        {u"C:\\big\\f", incremental, 999999, objectType::file, "included LONG 20"},
        {u"C:\\other\\f", incremental, 1000000, objectType::file, "included LONG 20"},  // no copy group
        {u"C:\\links\\l", incremental, 0, 0x251, "excluded DEFAULT 10"},
    };
    for (const auto& c : cases) {
        // Clears what the previous row left, before the size and type of this one are set.
        attrib_ = {};
        attrib_.fileSize = c.size;
        attrib_.type = c.type;
        EXPECT_EQ(bind(c.name, c.kind), c.outcome) << toUtf8(c.name) << " for " << static_cast<int>(c.kind);
    }
    attrib_ = {};
    // EXCLUDE.DIR matches the whole name, so cache2 stays in, and an archive does not heed it. The
    // class LONG is the fallback for directories and not the work of the include.
    EXPECT_EQ(bindDirectory(u"C:\\a\\cache"), "excluded LONG 20");
    EXPECT_EQ(bindDirectory(u"C:\\a\\cache2"), "directory LONG 20");
    EXPECT_EQ(bindDirectory(u"C:\\a\\cache", archive), "default ARCHONLY 41");
    EXPECT_EQ(fioCheckDirEclude(*policy_.rules(), u"C:\\a\\cache", 0x200), std::nullopt);
    EXPECT_EQ(bind(u"state", group, 0x4000000), "included DEFAULT 10");
    EXPECT_EQ(pbGetIEFilePattern(*policy_.rules(), u"C:\\keep\\no", incremental, 0)->text,
              u"EXCLUDE.FILE \"C:\\keep\\no\"");
    EXPECT_EQ(pbGetIEDirPattern(*policy_.rules(), u"C:\\a\\cache")->text, u"EXCLUDE.DIR \"C:\\...\\cache\"");

    // With the value 10 the limit lies at 10 << 20 = 10485760 bytes. A file of just that size is
    // still included, and one more byte excludes it, whatever the include says.
    setTestFlag(TEST_EXCLUDESIZE, true, 10);
    attrib_ = {};
    attrib_.fileSize = 10 << 20;
    EXPECT_EQ(bind(u"C:\\a\\f"), "included LONG 20");
    ++attrib_.fileSize;
    EXPECT_EQ(bind(u"C:\\a\\f"), "excluded DEFAULT 10");
}

TEST_F(Policy, isExcludedWithoutAPolicySet) {
    // Before the first setActive there are rules without a class. A file then counts as not
    // excluded, whereas a directory does.
    EXPECT_EQ(bind(u"C:\\f"), "default none 0");
    EXPECT_FALSE(pbIsObjExcluded(attrib_, OperationKind::incremental));
    EXPECT_EQ(bindDirectory(u"C:\\d"), "excluded none 0");
    EXPECT_EQ(policy_.setActive(nullptr, {}), rc::noDefaultClass);

    PolicySet set = standardSet();
    // Now there is a default class, but it lacks a backup group: the decision stays "default" with
    // number 0, and the object counts as excluded from backup but not from archive.
    set.defaultClassName = u"ARCHONLY";
    EXPECT_EQ(policy_.setActive(received(set), {}), rc::success);
    EXPECT_EQ(bind(u"C:\\f"), "default DEFAULT 0");
    EXPECT_TRUE(pbIsObjExcluded(attrib_, OperationKind::incremental));
    EXPECT_FALSE(pbIsObjExcluded(attrib_, OperationKind::archive));
}

TEST_F(Policy, ofAnotherNodeStandsBesideTheOwn) {
    EXPECT_EQ(policy_.setActive(received(standardSet()), {}), rc::success);
    PolicySet other;
    other.domainName = u"OTHER";
    // This part has no classes and no default, yet it succeeds, because a set that comes in pieces
    // is stored as far as it has come.
    EXPECT_EQ(policy_.psqSetObjectFromVerbPsDataBuf(CS_ASCII, psqWritePolicyData(other), false), rc::success);
    PolicySet more = standardSet();
    more.domainName = u"OTHER";
    // Extending adds the four classes to the stored set; the session's own set keeps its domain
    // and is not touched.
    EXPECT_EQ(policy_.psqSetObjectFromVerbPsDataBuf(CS_ASCII, psqWritePolicyData(more), true), rc::success);
    EXPECT_EQ(policy_.psqGetPolicySet(psqHandle::Which::alternate)->classes.size(), 4u);
    EXPECT_EQ(policy_.psqGetPolicySet(psqHandle::Which::alternate)->domainName, u"OTHER");
    EXPECT_EQ(policy_.psqGetPolicySet()->domainName, u"STANDARD");
    EXPECT_EQ(policy_.setActive(received(standardSet()), {}), rc::success);
    // setActive has dropped the other set, so asking for the alternate one now falls back to the
    // active one.
    EXPECT_EQ(policy_.psqGetPolicySet(psqHandle::Which::alternate)->domainName, u"STANDARD");
}

// --- The server's options ---

class ServerOptions : public Policy {
protected:
    // Works on own_ and not on the shared options, so the tests that use it see the code and the
    // changed field without any binding.
    Rc apply(OptionId id, std::u16string_view value, bool force = false,
             ServerCommands commands = ServerCommands::taken) {
        OptionInput input(own_);
        input.origin = StatementOrigin::server;
        return optApplyServerOption(input, {id, force, std::u16string(value)}, commands);
    }
    clientOptions own_;
};

TEST_F(ServerOptions, respectWhatThisMachineHasSet) {
    OptionInput input(own_);
    // COMPRESSION is set locally, so the server's value needs force to replace it. CHANGINGRETRIES
    // was not set here, and its value is taken without force.
    EXPECT_EQ(optSetOptionText(input, u"COMPRESSION no", optionSource::file), rc::success);
    EXPECT_EQ(apply(OptionId::compression, u"yes"), rc::localValueWins);
    EXPECT_FALSE(own_.compression);
    EXPECT_EQ(apply(OptionId::compression, u"yes", true), rc::success);
    EXPECT_TRUE(own_.compression);
    EXPECT_EQ(apply(OptionId::changingRetries, u"2"), rc::success);
    // A value that can't be read is refused with a message, and the 2 from before stays.
    EXPECT_EQ(apply(OptionId::changingRetries, u"x"), rc::optionInvalid);
    EXPECT_NE(messages_.shown().find("CHANGINGRETRIES x. It stands in 'server.opt'"), std::string::npos);
    EXPECT_EQ(own_.changingRetries, 2);
    // Force does not help for the node name and the password: the server may not set these at all.
    EXPECT_EQ(apply(OptionId::nodeName, u"OTHER", true), rc::serverOptionRefused);
    EXPECT_EQ(apply(OptionId::password, u"geheim", true), rc::serverOptionRefused);
    EXPECT_EQ(apply(OptionId{998}, u"x"), rc::optionInvalid);
    // The refused password must not turn up in a message, although the message for a bad
    // CHANGINGRETRIES quotes its value.
    EXPECT_EQ(messages_.shown().find("geheim"), std::string::npos);

    // This switch makes even a forced encryption option fail, and the key setting keeps its value.
    own_.srvOptSetEncryptionDisabled = true;
    EXPECT_EQ(apply(OptionId::encryptKey, u"GENERATE", true), rc::serverOptionRefused);
    EXPECT_EQ(own_.encryptKey, EncryptKey::save);
    EXPECT_EQ(apply(OptionId::includeEncryption, u"C:\\*"), rc::serverOptionRefused);

    // 4 << 30 is 4294967296 and would not fit an int, hence the cast; the limit brings it down to
    // 2147483648, half of it.
    own_.txnByteLimit = std::uint64_t{4} << 30;
    optLimitTxnBytes(own_);
    EXPECT_EQ(own_.txnByteLimit, 2147483648u);
}

// Whoever has prepared a disk could have a machine of his run here, or take the place of another one, or
// have more in the backups than their owner wants.
TEST_F(ServerOptions, ofStrangersNeitherActNorChoose) {
    own_.commMethod = CommMethod::tsMem;
    struct {
        OptionId id;
        const char16_t* value;
    } const cases[] = {{OptionId::vmAutoStartVm, u"yes"},
                       {OptionId::vmRestoreType, u"instantrestore"},
                       {OptionId::vmName, u"mail"},
                       {OptionId::vmList, u"none"},
                       {OptionId::vmEnableTemplateBackups, u"yes"},
                       {OptionId::includeVmDisk, u"mail \"Hard disk 1\""},
                       {OptionId::archSymlinkAsFile, u"yes"},
                       {OptionId::includeAttributeSymlink, u"C:\\*"}};
    for (const auto& c : cases) {
        // The same forced option is tried twice, so the difference in the code comes from
        // `commands` alone. The refused try goes first, while this row's value is not yet set.
        EXPECT_EQ(apply(c.id, c.value, true, ServerCommands::refused), rc::serverOptionRefused)
            << toUtf8(c.value);
        EXPECT_EQ(apply(c.id, c.value, true), rc::success) << toUtf8(c.value);
    }
}

TEST_F(ServerOptions, ofStrangersBringNothingThatIsLeftOut) {
    setOptions({u"EXCLUDE C:\\a\\*", u"INCLUDE C:\\a\\but"});
    EXPECT_EQ(policy_.setActive(received(standardSet()), {}), rc::success);
    const std::vector<ServerOption> items{{OptionId::inclExcl, true, u"INCLUDE C:\\...\\* BIG"}};
    // With `refused` the server's include may change the class of what is included anyway, but it
    // can't bring back what a local statement leaves out: C:\a\id stays excluded until the second
    // round. C:\a\but and C:\b\c get BIG in both rounds.
    for (const ServerCommands commands : {ServerCommands::refused, ServerCommands::taken}) {
        EXPECT_EQ(options_->change([&](clientOptions& options) {
            optApplyServerOptions(options, items, commands);
            return rc::success;
        }),
                  rc::success);
        const bool isProven = commands == ServerCommands::taken;
        EXPECT_EQ(bind(u"C:\\a\\id"), isProven ? "included BIG 30" : "excluded DEFAULT 10");
        EXPECT_EQ(bind(u"C:\\a\\but"), "included BIG 30");
        EXPECT_EQ(bind(u"C:\\b\\c"), "included BIG 30");
    }
}

TEST_F(ServerOptions, replaceTheSetBefore) {
    std::vector<std::uint8_t> bytes(1000);
    ByteWriter out(bytes);
    EXPECT_TRUE(optPutSenItem(out, {OptionId::inclExcl, false, u"EXCLUDE.DIR c:\\temp"}));
    EXPECT_TRUE(optPutSenItem(out, {OptionId::inclExcl, true, u"exclude *.tmp"}));
    EXPECT_TRUE(optPutSenItem(out, {OptionId::inclExcl, false, u"DOMAIN c:"}));
    EXPECT_TRUE(optPutSenItem(out, {OptionId::includeSize, false, u"C:\\* BIG SIZE=1M"}));
    std::vector<ServerOption> items;
    EXPECT_EQ(optGetSenItems(CS_ASCII, out.written(), items), rc::success);
    ASSERT_EQ(items.size(), 4u);

    setOptions({u"EXCLUDE *.o"});
    // Keeps the options from before the server's statements; the reset below returns to them.
    const Options before = ouCloneOptions(*options_);
    // Signing on three times must leave one copy of the server's statements, because applying them
    // replaces those of the time before.
    for (int signOn = 0; signOn < 3; ++signOn)
        EXPECT_EQ(options_->change([&](clientOptions& options) {
            optApplyServerOptions(options, items);
            return rc::success;
        }),
                  rc::success);
    const auto lists = statementsOf(*options_->read());
    // The local "EXCLUDE *.o" and the server's "exclude *.tmp"; the other two statements went to
    // the lists for directories and sizes. DOMAIN arrived as an item but is no include or exclude,
    // so the domain stays empty.
    EXPECT_EQ(lists->fileList.size(), 2u);
    EXPECT_EQ(lists->dirList.size(), 1u);
    EXPECT_EQ(lists->sizeList.size(), 1u);
    EXPECT_EQ(lists->fileList.begin()->sourceId, 1u);
    EXPECT_TRUE(options_->read()->domain.names.empty());
    // The snapshot still has its single statement: changes go into new options and leave those
    // already handed out alone.
    EXPECT_EQ(statementsOf(*before)->fileList.size(), 1u);

    // A proxy session ends: everything is as it was.
    EXPECT_EQ(policy_.setActive(received(standardSet()), {}), rc::success);
    EXPECT_EQ(bind(u"C:\\a.tmp"), "excluded DEFAULT 10");
    // The server's exclude is gone with the reset, and the local one for *.o holds again. The
    // policy set stays, so the class is still the default.
    ouResetOptions(*options_, before);
    EXPECT_EQ(bind(u"C:\\a.tmp"), "default DEFAULT 10");
    EXPECT_EQ(bind(u"C:\\a.o"), "excluded DEFAULT 10");
    // Resetting to null leaves the options in force, as the unchanged result shows.
    ouResetOptions(*options_, nullptr);
    EXPECT_EQ(bind(u"C:\\a.o"), "excluded DEFAULT 10");
}

TEST_F(ServerOptions, thatAreDamagedEndTheList) {
    const std::vector<std::uint8_t> cases[] = {
        {0, 0, 0, 5, 0}, {0, 3, 0, 5, 0}, {0, 4, 0, 5, 0}, {0, 9, 0, 5, 0, 'a'}, {0}, {0, 5, 0, 5}};
    for (const auto& data : cases) {
        std::vector<ServerOption> items;
        EXPECT_EQ(optGetSenItems(CS_ASCII, data, items), rc::outOfSequence) << testing::PrintToString(data);
        // A damaged list gives no items at all, so a caller can't apply a part of it by mistake.
        EXPECT_TRUE(items.empty());
    }
    std::vector<std::uint8_t> data(9000, 'x');
    // The length goes in two bytes, the high one first: 9000 is 35 * 256 + 40. It covers the whole
    // buffer, so the next item starts where the resize ends.
    data[0] = 9000 >> 8;
    data[1] = 9000 & 0xFF;
    // A short item behind the long one shows that the reader steps over the long one by its length
    // and goes on, rather than ending the list.
    data.insert(data.end(), {0, 6, 0, 5, 1, 'y'});
    std::vector<ServerOption> items;
    EXPECT_EQ(optGetSenItems(CS_ASCII, data, items), rc::success);  // the long one is left out
    ASSERT_EQ(items.size(), 1u);
    EXPECT_EQ(items[0].value, u"y");
}

// Eight threads bind while sessions sign on and off.
TEST_F(ServerOptions, mayChangeWhileNamesAreBound) {
    // The names and the server's statements are chosen so that they don't meet: nothing below
    // matches C:\a\x, C:\b\x.tmp or C:\b, so the decisions stay the same whichever options a
    // thread sees.
    setOptions({u"EXCLUDE *.tmp", u"INCLUDE C:\\a\\* LONG", u"INCLUDE.SIZE C:\\b\\* BIG SIZE=1"});
    EXPECT_EQ(policy_.setActive(received(standardSet()), {}), rc::success);
    std::atomic<bool> stop{false};
    std::vector<std::thread> threads;
    for (int i = 0; i < 8; ++i)
        threads.emplace_back([&] {
            while (!stop) {
                // Taken once for 200 names, as the header asks. The rules keep their statements
                // and their policy set alive, although the main thread replaces both in the
                // meantime.
                const BindRulesPtr rules = policy_.rules();
                attrib_t attrib;
                attrib.fileSize = 5;
                for (int name = 0; name < 200; ++name) {
                    pbFileBind(*rules, name % 2 ? u"C:\\b\\x.tmp" : u"C:\\a\\x", attrib,
                               OperationKind::incremental);
                    EXPECT_EQ(pbDecision(attrib), name % 2 ? Decision::excluded : Decision::included);
                    // Holds from the first round on, because setActive ran before the threads
                    // started and each later set has a default class too.
                    EXPECT_TRUE(attrib.mgmtClass);
                    pbDirEntryBind(*rules, u"C:\\b", attrib, OperationKind::incremental);
                }
            }
        });
    const std::vector<ServerOption> items{{OptionId::inclExcl, true, u"EXCLUDE.DIR C:\\x"},
                                          {OptionId::inclExcl, true, u"INCLUDE C:\\y\\* BIG"}};
    for (int signOn = 0; signOn < 300; ++signOn) {
        EXPECT_TRUE(options_
                        ->change([&](clientOptions& options) {
                            optApplyServerOptions(options, items);
                            return rc::success;
                        })
                        .ok());
        // Replaces the policy set as well, so that a thread may still be binding by the old set
        // while the new one takes its place.
        EXPECT_EQ(policy_.setActive(received(standardSet()), {}), rc::success);
    }
    // Must come before the joins, since the threads loop until they see it.
    stop = true;
    for (std::thread& thread : threads) thread.join();
    // Two local file statements and the server's include: 300 sign-ons have added it once.
    // EXCLUDE.DIR and INCLUDE.SIZE stand in lists of their own.
    EXPECT_EQ(statementsOf(*options_->read())->fileList.size(), 3u);
}

}  // namespace
}  // namespace zar
