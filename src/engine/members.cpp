// Everything that the engine starts and stops. A room that keeps something for the
// process adds a line: Holds<T> for an object, Holds<T, Interface> for an answer to a
// lower room's interface, Joins<T> for kinds of backup and restore below those of files, or a
// member of its own where starting can fail.
#include <algorithm>
#include <optional>

#include "admin/hardware_scan.h"
#include "archive/archive_kinds.h"
#include "backup/backup_kind.h"
#include "backup/sealed_notes.h"
#include "backup/staging.h"
#include "base/codes.h"
#include "base/environment.h"
#include "base/files/file_replacement.h"
#include "base/files/files.h"
#include "base/machine_guid.h"
#include "base/memory_pool.h"
#include "base/messages/global_rc.h"
#include "base/messages/message_repository.h"
#include "base/text/format.h"
#include "base/text/national_formats.h"
#include "base/text/strings.h"
#include "base/threads/shutdown.h"
#include "base/threads/thread_manager.h"
#include "base/trace/instrumentation.h"
#include "base/trace/trace.h"
#include "base/trace/trace_console.h"
#include "base/trace/trace_flags.h"
#include "base/win32_rc.h"
#include "c2c/offload_clients.h"
#include "cluster/failover_cluster.h"
#include "cluster/snapshot_restore.h"
#include "disks/vhdx/virtual_disk_api.h"
#include "engine/engine.h"
#include "engine/log_members.h"
#include "engine/member.h"
#include "engine/refreshed_options.h"
#include "engine/start_options.h"
#include "engine/trace_listener.h"
#include "filedata/fs_types.h"
#include "filespace/known_names.h"
#include "filespace/replicas_behind.h"
#include "image/image_kinds.h"
#include "journal/journal_step.h"
#include "options/codes.h"
#include "options/files/default_names.h"
#include "options/files/options_files.h"
#include "options/table/option_defaults.h"
#include "options/table/option_messages.h"
#include "options/table/option_processing.h"
#include "platform/errors.h"
#include "platform/files/files.h"
#include "platform/files/home.h"
#include "platform/files/links.h"
#include "platform/machine.h"
#include "platform/processes/memory_limit.h"
#include "platform/registry/registry_hives.h"
#include "platform/this_computer.h"
#include "reduction/digest.h"
#include "reduction/key_ring.h"
#include "reduction/subfile/delta_object.h"
#include "restore/restore_kind.h"
#include "restore/writing/content_comparison.h"
#include "session/session.h"
#include "session/sign_on/password_file.h"
#include "session/transport/in_process.h"
#include "session/transport/stuck_lines.h"
#include "settings/client_options.h"
#include "settings/codes.h"
#include "settings/current_options.h"
#include "snapshot/difference_step.h"
#include "snapshot/local_restore.h"
#include "snapshot/offloaded_backup.h"
#include "snapshot/snapshot_step.h"
#include "sysstate/databases/database_objects.h"
#include "sysstate/directory/directory_restore.h"
#include "sysstate/system_object_restore.h"
#include "system/codes.h"
#include "system/machine/cluster.h"
#include "system/machine/cluster_attributes.h"
#include "system/machine/directory_overrides.h"
#include "system/machine/file_subsystem.h"
#include "system/machine/sys_info.h"
#include "system/plugins/plugins.h"
#include "system/plugins/space_manager.h"
#include "versions/policy_manager.h"
#include "vm/backup/machine_kind.h"
#include "vm/chains/last_backup_check.h"
#include "vm/described/folder_host.h"
#include "vm/described/folder_list.h"
#include "vm/described/wmi_util.h"
#include "vm/exported/exported_backup.h"
#include "vm/exported/exported_restore.h"
#include "vm/files_back/machine_files.h"
#include "vm/groups/group_restore.h"
#include "vm/guest/acm.h"
#include "vm/guest/machine_scan.h"
#include "vm/machine/machine_hosts.h"
#include "vm/model/host_functions.h"
#include "vm/mount/directory_repair.h"
#include "vm/mover/api_library.h"
#include "vm/mover/client_api.h"
#include "vserver/virtual_server.h"
#include "vss/drive_images.h"
#include "vss/set_writers.h"

namespace zar {
namespace {

// TraceMember hands this to the trace at rank messages, before the thread manager starts at rank
// threads. A negative index gives an empty TraceThread. The test must precede the cast, which
// would turn -1 into 4294967295.
TraceThread describeThread() {
    const std::int32_t index = thrdmgrGetThreadIndex();
    return index < 0 ? TraceThread{} : TraceThread{thrdmgrGetThreadName(), static_cast<unsigned>(index)};
}

bool tracesQuietly(ProgramType program) {
    return program == ProgramType::acceptor || program == ProgramType::webClient ||
           program == ProgramType::javaGui;
}

// The directory that the settings, the environment or the system name.
std::string engineHome(const EngineSettings& settings) {
    // An empty setting leaves the choice to homeDirectory(). The machine's folder and the default
    // configuration and log directories all follow from this one answer.
    return settings.home.empty() ? homeDirectory() : settings.home;
}

// --- What everything else stands on ---

// Makes the machine in the home directory, unless one is in place already, and does what
// was left for the next start.
class MachineMember : public EngineMember {
public:
    // Makes a Machine if current<Machine>() finds none, and settles it when the settings name no
    // home of their own. A machine that was in place already is neither replaced nor renamed.
    Rc start(StartUp& startUp) override {
        if (!current<Machine>()) {
            const std::string directory = engineHome(startUp.settings) + "/machine";
            std::string name;
            // Looked at before the Machine is made, so that nothing the Machine does in the
            // directory can change the answer. Any read error other than a missing file counts as
            // a home that was there before. The text read into name is not used.
            const bool begins = readWholeFile(directory + "/computer-name", name) == ERROR_FILE_NOT_FOUND;
            machine_.emplace(directory);
            // A machine with an error is returned before it is made present, so current<Machine>()
            // doesn't lead to it through this member.
            if (machine_->error()) return TransWin32Err(machine_->error());
            present_.emplace(*machine_);
            // A server keeps its name wherever its folder goes.
            if (startUp.settings.home.empty()) settleIn(computers_.emplace(directory, begins));
        }
        // These two stand outside the branch, so they also run for a machine that was in place
        // already.
        applyPendingRenames();  // what fails is tried again at the next start
        replaceRegistryKeys();
        return {};
    }

private:
    // By its number and name backups tell whose they are.
    void settleIn(ComputersOfHome& computers) {
        // The list of computers is made present first, then asked whether the home has come to
        // another computer or is a copy. A new number is given in both cases; a new name needs
        // more, as the conditions below show.
        computersPresent_.emplace(computers);
        // The two files that wasElsewhere reads are touched only when the list is of the earlier
        // version; otherwise the list itself can tell.
        const bool isCopy = computers.isOfEarlierVersion() && wasElsewhere();
        if (isCopy) computers.noteCopy();
        // A failure to write the new number is passed over and the start goes on.
        if (computers.cameHere() || isCopy) (void)utGuidWrite(utGuidCreate());
        // A home that has been used keeps its name even on a new computer. Being recognised as a
        // copy by the digests gives a new number but does not lead to a new name by itself.
        if (computers.cameHere() && computers.isUnused()) {
            // The name is read back from the machine and compared with what it held before, not
            // with hostName(), so both sides have the form that the machine keeps. If a home named
            // WEB1 lands on a host also called WEB1, nothing has changed and the name among copies
            // is taken.
            const std::u16string before = machine_->computerName();
            machine_->setComputerName(hostName());
            // All copies of a template have its host's name, until somebody gives them others.
            if (machine_->computerName() == before) machine_->setComputerName(hostNameAmongCopies());
        }
        // Saved last and on every path, after the number and the name have been dealt with.
        computers.save();
    }

    // Earlier versions have noted the computers of a home by digests.
    bool wasElsewhere() const {
        // True when both files can be read, neither is empty, and the digest of this computer's id
        // is not among those noted. When a file is missing or empty the answer is false, so in
        // doubt the home keeps its number. The digest is written with 16 digits, so 0x1f is
        // searched as 000000000000001f. The id is digested just as it was read, including any line
        // end.
        std::string before, id;
        return readWholeFile(machine_->file("computers"), before) == 0 && !before.empty() &&
               readWholeFile("/etc/machine-id", id) == 0 && !id.empty() &&
               before.find(formatNarrow("%016llx", shortDigestOf(id))) == before.npos;
    }

    // The order of these fields matters: they are destroyed from last to first, so each Present
    // ends before the object it refers to.
    std::optional<Machine> machine_;
    std::optional<Present<Machine>> present_;
    std::optional<ComputersOfHome> computers_;
    std::optional<Present<ComputersOfHome>> computersPresent_;
};

// Configuration and logs lie in the home directory unless the environment names others.
class EnvironmentMember : public Holds<Environment> {
public:
    // Loads the variables, then fills in both directories. From here on zarDir and zarLog have
    // values, which PasswordMember and others can build paths on.
    Rc start(StartUp& startUp) override {
        object_ = envLoadVars();
        const std::u16string home = windowsPathOf(engineHome(startUp.settings));
        // A variable that is set but empty is treated like one that is not set: both get the home
        // directory.
        for (auto* directory : {&object_.zarDir, &object_.zarLog}) {
            // A walk meets the directory by its real name.
            const std::u16string named = directory->value_or(u"");
            *directory = followLinks(named.empty() ? home : named);
            if ((*directory)->size() > 3 && (*directory)->ends_with(u'\\')) (*directory)->pop_back();
        }
        return {};
    }
};

class MessagesMember : public Holds<nlsObj> {
public:
    // Outputs are set before the repository is opened, so that a message about a failed opening
    // already goes where the settings want it. A severity without an output of its own keeps the
    // one it has. The repository is opened with default settings here; PrescanMember chooses the
    // language later.
    Rc start(StartUp& startUp) override {
        for (std::size_t i = 0; i < severityCount; ++i)
            if (startUp.settings.outputs[i])
                object_.setOutput(static_cast<Severity>(i), startUp.settings.outputs[i]);
        RepositoryReport report;
        const Rc rc = object_.open({}, report);
        startUp.report.messageGiven = rc.failed();
        return rc;
    }
};

// Keeps the trace in an optional because it needs the program's type, which is known in start.
// Holds would make its object without arguments as soon as the member is made.
class TraceMember : public EngineMember {
public:
    // The trace is made and present before the calls that set its manner and its output.
    Rc start(StartUp& startUp) override {
        trace_.emplace(startUp.settings.program, describeThread);
        present_.emplace(*trace_);
        if (tracesQuietly(startUp.settings.program)) trSetQuiet();
        trSetOutputCallback(ruVodioleTraceCallback());
        return {};
    }

private:
    // The trace comes first so that it is destroyed last, after present_ has stopped leading to
    // it.
    std::optional<Trace> trace_;
    std::optional<Present<Trace>> present_;
};

class FileSubsystemMember : public Holds<FileSubsystem> {
public:
    // Passes on what init returns. The subsystem also keeps a startupError, which LogsMember tells
    // later, when the error log is open.
    Rc start(StartUp&) override { return object_.init(); }
};

class SystemInfoMember : public Holds<SystemInfo> {
public:
    // The facts are gathered and the arguments stored before psSysInfoInit runs for the program.
    // The arguments go through shownArguments first; the raw ones are not handed over.
    Rc start(StartUp& startUp) override {
        object_.gather();
        psSysInfoSetArgs(shownArguments(startUp.settings.arguments));
        const Rc rc = psSysInfoInit(startUp.settings.program);
        startUp.report.messageGiven = rc.failed();
        return rc;
    }
};

// --- The options' way into force: defaults and command line, then the file, then what follows from all ---

Rc reported(StartUp& startUp, Rc rc) {
    // Marks the failure as told and hands the code through unchanged, so a caller can do both in
    // its return statement.
    startUp.report.messageGiven = true;
    return rc;
}

// Puts the options in force for those who ask current<OptionSet>(). It happens in stages: after
// the command line, after the prescan, after settling, and again at a refresh. Changes made to
// startUp.options between these calls stay unseen by others.
void publish(const StartUp& startUp) {
    current<OptionSet>()->publish(startUp.options);
}

// Of the codes that settling gives, callers know these; the rest are invalid options to them.
Rc settlingCode(Rc rc) {
    constexpr Rc known[] = {rc::errorLogConflict, rc::schedLogConflict, rc::hsmLogConflict,
                            rc::optionsExclusive, rc::noStagingDirectory};
    // Goes by number, both ends included, so any code numbered between these two passes as a
    // cluster code. Whoever adds a cluster code must keep it in this range or name it in the list
    // above.
    const bool isOfCluster =
        rc.number() >= rc::clusterUnusable.number() && rc.number() <= rc::clusterNameUnreadable.number();
    // A code such as noStagingDirectory comes out as it went in; one that is neither listed nor in
    // the range becomes optionInvalid.
    return isOfCluster || std::ranges::find(known, rc) != std::end(known) ? rc : rc::optionInvalid;
}

// Reads the options file and the program's own options, and settles them.
Rc settleOptions(StartUp& startUp) {
    // Used by SettledOptionsMember at the start and by RefreshedOptions later, so it works on the
    // StartUp it is given and leaves publishing to them. The file is read first, then the
    // program's own arguments, then the whole is checked.
    OptionInput& input = startUp.input;
    // Prescan options are skipped here because PrescanMember has dealt with them through
    // optPrescanOptions.
    const Rc read = optProcessOptions(input, OptionFileKind::user, input.options.optFile, optionSource::file,
                                      PrescanOptions::skip);
    // A missing file is forgiven for the backup GUI alone. A file that exists but has a bad line
    // fails there too.
    const bool goesOn = read == rc::optionsFileMissing && startUp.settings.program == ProgramType::backupGui;
    if (read.failed() && !goesOn) {
        clcOptionErrorMessage(input.error);
        return reported(startUp, read);
    }
    // The parser is optional. Its failure is marked as told without a message from here, so a
    // parser must tell its own errors.
    if (startUp.settings.parseArguments)
        if (const Rc rc = startUp.settings.parseArguments(input); rc.failed()) return reported(startUp, rc);
    // Administrative programs have their own settling, from which no failure comes back; for the
    // others a failure ends the function before the system information is settled.
    if (startUp.settings.program == ProgramType::admin) {
        optPostProcessAdminOptions(input.options);
    } else if (const Rc rc = optPostProcessOptions(input); rc.failed()) {
        clcOptionErrorMessage(input.error);
        // The message above is made from input.error and keeps the exact reason; only the code
        // that callers see is narrowed.
        return reported(startUp, settlingCode(rc));
    }
    // Comes after the settling so that the system information works with final values. It runs
    // before the caller publishes them.
    psSysInfoSettle(input.options);
    return {};
}

// What the options room asks of the machine.
class MachineAnswers : public MachineOptions {
public:
    // Stands in the table under the interface MachineOptions, one rank entry before OptionsMember,
    // so the options code can reach the machine without depending on it.
    Rc useDirectoryOverrides(clientOptions& options) override { return psUseDirectoryOverrides(options); }
    void applyOptions(const clientOptions& options) override {
        psSetCaseSensitiveAware(options.caseSensitiveAware);
    }
};

class OptionsMember : public Holds<OptionSet> {
public:
    // Lays down the defaults, then the log names, then the command line, so that what was typed
    // replaces a default. The options file is not read yet.
    Rc start(StartUp& startUp) override {
        const ProgramType program = startUp.settings.program;
        // Returned without being marked as told, unlike a command line error below.
        if (const Rc rc = optInitOptions(startUp.options, program); rc.failed()) return rc;
        optSetDefaultLogNames(startUp.options);
        // The acceptor fails on an option that it doesn't know, where the other programs pass over
        // it.
        const auto unknown =
            program == ProgramType::acceptor ? UnknownOptions::refuse : UnknownOptions::ignore;
        const Rc rc = dsInitOptions(startUp.input, startUp.settings.arguments, unknown);
        // Published even when the command line has an error, so that whoever handles the failure
        // finds the options read so far.
        publish(startUp);
        return rc.ok() ? rc : reported(startUp, rc);
    }
};

// Reads what traces, logs and messages need, opens the trace, and speaks the user's
// language from then on. Lines that can't be read are reported once the logs are open.
class PrescanMember : public EngineMember {
public:
    // Runs after the command line and before LogsMember, which opens the logs with the names found
    // here. Most troubles with lines are left in startUp.input.savedErrors, and LogsMember tells
    // them and ends the start.
    Rc start(StartUp& startUp) override {
        clientOptions& options = startUp.options;
        const std::u16string usual = optUserFilePath(options);
        const std::optional<std::u16string>& named = current<Environment>()->zarConfig;
        // A name typed on the command line or a variable that isn't empty counts as named. Then no
        // first options file is written.
        const bool isNamed = !options.optFile.empty() || (named && !named->empty());
        // One that can't be looked at now is somebody's, and stays.
        const auto isMissing = [&] {
            // GetLastError is asked directly after the failed call, before another call can change
            // it. An error such as access denied is not in the list, so the file counts as
            // existing and is not overwritten.
            constexpr DWORD missing[] = {ERROR_FILE_NOT_FOUND, ERROR_PATH_NOT_FOUND, ERROR_NOT_READY};
            return GetFileAttributesW(usual.c_str()) == INVALID_FILE_ATTRIBUTES &&
                   std::ranges::find(missing, GetLastError()) != std::end(missing);
        };
        // The disk is asked last, when the first two conditions hold. A failure to write the file
        // ends the start without being marked as told.
        if (!isNamed && !startUp.settings.firstOptions.empty() && isMissing())
            if (Rc rc = replaceFile(usual, startUp.settings.firstOptions); rc.failed()) return rc;
        // Must be noted before the prescan, which can fill traceFile from the options file;
        // afterwards a typed name could not be told from one that was read.
        const bool isTraceTyped = !options.traceFile.empty();
        const Rc prescan = optPrescanOptions(startUp.input, options.optFile);
        startUp.report.optionsFile = options.optionsFilePath;
        // LogsMember fails on any saved error. If this one stayed, the backup GUI would stop there
        // and not reach settleOptions, which lets it go on without a file.
        if (prescan == rc::optionsFileMissing)
            startUp.input.savedErrors.clear();  // told when the file is read
        // Nobody wants to lose a night's backup for a line with TRACEFILE: that was told.
        if (prescan == rc::traceNotOpened && isTraceTyped) return reported(startUp, prescan);
        // The system information was gathered at rank facts, before a trace named in the options
        // could be open, so it is dumped here.
        if (traceOn(TR_GENERAL) && trIsActive()) psDumpSysInfo();

        RepositorySettings language;
        // A language may have been added in the configuration's directory.
        language.name = psFileExists(options.repositoryPath)
                            ? options.repositoryPath
                            : options.repositoryPath.substr(options.repositoryPath.rfind(u'\\') + 1);
        language.dateFormat = static_cast<std::uint32_t>(options.dateFormat);
        language.timeFormat = static_cast<std::uint32_t>(options.timeFormat);
        language.numberFormat = static_cast<std::uint32_t>(options.numberFormat);
        RepositoryReport found;
        const Rc rc = nlInit(language, &found);
        if (rc.failed()) return reported(startUp, rc);
        // A code that is already set is kept; otherwise it is taken from the file's name.
        if (options.languageCode.empty()) {  // "qveenu.txt"
            constexpr std::size_t before = 3, length = 3;
            // For C:\conf\qveenu.txt the last backslash is at 7, so file is 8. The path has 18
            // characters, at least the 14 needed, and the three from position 11 are enu, which
            // become ENU. A shorter name leaves the code empty.
            const std::size_t file = options.repositoryPath.rfind(u'\\') + 1;
            if (options.repositoryPath.size() >= file + before + length)
                options.languageCode = options.repositoryPath.substr(file + before, length);
            StrUpr(options.languageCode);
        }
        // The options take over the formats that nlInit reports, which may differ from those asked
        // for, so that later readers see what is in use.
        options.dateFormat = static_cast<std::int32_t>(found.dateFormat);
        options.timeFormat = static_cast<std::int32_t>(found.timeFormat);
        options.numberFormat = static_cast<std::int32_t>(found.numberFormat);
        publish(startUp);
        return {};
    }
};

class SettledOptionsMember : public Holds<RefreshedOptions> {
public:
    // The options get their final values here, after the rooms have started. The steps after
    // publish belong to the start alone: a later refresh repeats neither the stack size, nor the
    // case sensitivity, nor the file subsystem's refresh.
    Rc start(StartUp& startUp) override {
        // Must come before settleOptions: it copies the options as they are without the full
        // reading of the file, and each refresh begins from that copy.
        object_.begin(startUp);
        // On failure nothing is published, and the options from the prescan stay in force.
        if (const Rc rc = settleOptions(startUp); rc.failed()) return rc;
        publish(startUp);

        // Test flags have come with the options.
        if (const std::int32_t kilobytes = testFlagNumber(TEST_THREADSTACKSIZE); kilobytes > 0)
            setThreadStackSize(static_cast<std::size_t>(kilobytes) << 10);
        if (Machine* machine = current<Machine>()) machine->setCaseSensitive(testFlag(TEST_CASESENSITIVE));
        // The subsystem was started at rank facts with no options to go by, so it is refreshed now
        // that they are settled.
        current<FileSubsystem>()->refresh();
        return {};
    }
};

// --- Rooms whose start can fail, or says something ---

class PluginsMember : public Holds<PluginTable> {
public:
    Rc start(StartUp& startUp) override {
        // The table object is present for administrative programs as well, but is not filled.
        if (startUp.settings.program != ProgramType::admin) object_.piCreateTable();
        return {};
    }
};

// The password store. Its key and its lock lie in the installation's directory.
class PasswordMember : public EngineMember {
private:
    static std::u16string directory() {
        const Environment* environment = current<Environment>();
        std::u16string directory = environment ? environment->zarDir.value_or(u"") : u"";
        if (!directory.empty() && !directory.ends_with(u'\\')) directory += u'\\';
        return directory;
    }

    // The store is built with the member itself, not in start, so the environment must have been
    // started before this member is made; its rank sees to that. One object answers for both the
    // passwords and the keys, and it is declared first so that it outlives both ways to it.
    PasswordFile store_{directory()};
    Present<PasswordFile> present_{store_};
    Present<EncryptKeyStore> keysPresent_{store_};
};

// The hardware inventory: looked at when the engine starts, for the sign-ons that follow.
class InventoryMember : public Holds<HardwareInventoryScan, HardwareScan> {
public:
    Rc start(StartUp&) override {
        constexpr std::uint16_t refreshDays = 115;
        // The flag may come from the options file, which is why this member waits for rank ready.
        // Whatever refresh does, the start succeeds.
        if (!testFlag(TEST_DISABLEHBJPRESCAN)) object_.refresh(refreshDays);
        return {};
    }
};

// Measures where the run's time goes when the test flag INSTRUMENT wants it.
class InstrumentationMember : public Holds<instrObj> {
public:
    // A report that can't be written is told; the run goes on.
    Rc start(StartUp& startUp) override {
        if (!testFlag(TEST_INSTRUMENT)) return {};
        // The flag's number selects the classes to measure and is cut to its lower 16 bits: 65537
        // would arrive as 1.
        const auto classes = static_cast<std::uint16_t>(testFlagNumber(TEST_INSTRUMENT));
        // The three classes are started only when instrInit has succeeded.
        if (object_.instrInit(startUp.options.errorLogName, classes, testFlag(TEST_INSTRLOG)).ok())
            for (const InstrClass each : {instrDetail, instrApi, instrDbOps}) object_.instrStart(each);
        return {};
    }
};

// Gives the table a plain function for each type, so the rows can be constant while no member
// exists yet. The constructor runs when the engine calls make. That matters for Joins, whose
// constructor dereferences BackupKinds and RestoreKinds: their rows must stay above every Joins
// row.
template <class Member>
std::unique_ptr<EngineMember> make() {
    return std::make_unique<Member>();
}

// clang-format off
constexpr MemberRow rows[] = {
    {Rank::machine,  make<MachineMember>},
    {Rank::machine,  make<EnvironmentMember>},
    {Rank::messages, make<Holds<PoolTable>>},
    {Rank::messages, make<Holds<GlobalRC>>},
    {Rank::messages, make<Holds<NationalFormats>>},
    {Rank::messages, make<MessagesMember>},
    {Rank::messages, make<TraceMember>},
    {Rank::facts,    make<Holds<Cluster>>},
    {Rank::facts,    make<Holds<StateServices, SystemComponents>>},
    {Rank::facts,    make<Holds<FailoverCluster, ClusterServices>>},
    {Rank::facts,    make<Holds<VirtualDiskLibrary>>},
    {Rank::facts,    make<Holds<OwnManagement, ManagementServices>>},
    {Rank::facts,    make<Holds<ManagementCounts, ManagementQueries>>},
    {Rank::facts,    make<FileSubsystemMember>},
    {Rank::facts,    make<SystemInfoMember>},
    {Rank::options,  make<Holds<MachineAnswers, MachineOptions>>},
    {Rank::options,  make<Holds<MachineFileSystems, LocalFileSystems>>},
    {Rank::options,  make<OptionsMember>},
    {Rank::threads,  make<Holds<Shutdown>>},
    {Rank::threads,  make<Holds<thrdMgr>>},
    {Rank::logs,     make<PrescanMember>},
    {Rank::logs,     make<LogsMember>},
    {Rank::logs,     make<Holds<NoticesToPeople, PlatformNotices>>},
    {Rank::rooms,    make<Holds<FsTypes>>},
    {Rank::rooms,    make<Holds<ClusterAttributes>>},
    {Rank::rooms,    make<Holds<KeyRing>>},
    {Rank::rooms,    make<Holds<DeltaAnchor>>},
    {Rank::rooms,    make<PasswordMember>},
    {Rank::rooms,    make<Holds<SessionTable>>},
    {Rank::rooms,    make<Holds<StuckLines>>},
    {Rank::rooms,    make<Holds<InProcessListeners>>},
    {Rank::rooms,    make<Holds<VirtualServerHost>>},
    {Rank::rooms,    make<Holds<ReplicasBehind>>},
    {Rank::rooms,    make<Holds<BackupKinds>>},
    {Rank::rooms,    make<Holds<RestoreKinds>>},
    {Rank::rooms,    make<Holds<ContentComparison, StoredContents>>},
    {Rank::rooms,    make<PluginsMember>},
    {Rank::rooms,    make<Holds<SpaceManager>>},
    {Rank::rooms,    make<Holds<StagingCleanUps>>},
    {Rank::rooms,    make<Holds<AgentClients, OffloadClients>>},
    {Rank::rooms,    make<Joins<SealedNotes>>},
    {Rank::rooms,    make<Joins<OffloadStep>>},
    {Rank::rooms,    make<Joins<DifferenceStep>>},
    {Rank::rooms,    make<Joins<JournalStep>>},
    {Rank::rooms,    make<Holds<WatchedFileSystems, JournalWatch>>},
    {Rank::rooms,    make<Holds<CLocalPolicyManager, LocalSnapshots>>},
    {Rank::rooms,    make<Holds<SnapshotVolumeCheck, ShadowCopyCheck>>},
    {Rank::rooms,    make<Joins<SnapshotStep>>},
    {Rank::rooms,    make<Joins<LocalRestore>>},
    {Rank::rooms,    make<Joins<ArchiveKinds>>},
    {Rank::rooms,    make<Joins<ImageKinds>>},
    {Rank::rooms,    make<Joins<MachineBackups>>},
    {Rank::rooms,    make<Holds<LastBackups, LastBackupCheck>>},
    {Rank::rooms,    make<Holds<AcmProtection, ApplicationProtection>>},
    {Rank::rooms,    make<Joins<MachineScans>>},
    {Rank::rooms,    make<Joins<ExportedBackups>>},
    {Rank::rooms,    make<Joins<DriveBackup>>},
    {Rank::rooms,    make<Holds<ApiLibrary>>},
    {Rank::rooms,    make<Holds<LoadedClientApi>>},
    {Rank::rooms,    make<Holds<HostLibrary>>},
    {Rank::rooms,    make<Holds<MachineHosts>>},
    {Rank::rooms,    make<Holds<RepairOnDisks, DirectoryRepair>>},
    {Rank::rooms,    make<Joins<ExportedRestore>>},
    {Rank::rooms,    make<Joins<GroupRestores>>},
    {Rank::rooms,    make<Joins<MachineFiles>>},
    {Rank::rooms,    make<Joins<DirectoryRestore>>},
    {Rank::rooms,    make<Joins<SystemObjectRestore>>},
    {Rank::rooms,    make<Joins<SetWriterKinds>>},
    {Rank::rooms,    make<Holds<FolderHosts>>},
    {Rank::settled,  make<SettledOptionsMember>},
    {Rank::ready,    make<InstrumentationMember>},
    {Rank::ready,    make<InventoryMember>},
    {Rank::ready,    make<TraceListener>},
};
// clang-format on

}  // namespace

// Keeps a pointer to the settings but a copy of the options, so the settings must live as long as
// refreshes can come.
void RefreshedOptions::begin(const StartUp& startUp) {
    settings_ = &startUp.settings;
    beforeFile_ = startUp.options;
}

// Reads the options file again for a running engine. It needs begin to have been called, as both
// the settings and the kept options are dereferenced. The lock lets one refresh finish before the
// next begins.
Rc RefreshedOptions::refresh() {
    const std::lock_guard lock(mutex_);
    EngineReport report;
    // Starts from the options before the file, so a line that has since been removed from the file
    // loses its effect. The input of this StartUp refers to its own options, not to those of the
    // first start. The report is local and is dropped at the end.
    StartUp again{*settings_, report, *beforeFile_};
    const Rc rc = settleOptions(again);
    // A file with an error changes nothing in the published options; the caller gets the code.
    if (rc.ok()) publish(again);
    return rc;
}

// The rows have static storage, so the span stays valid. They are listed by rising rank, and a new
// row belongs among those of its rank.
std::span<const MemberRow> engineMembers() {
    return rows;
}

}  // namespace zar
