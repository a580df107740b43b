#include "engine/option_members.h"

#include <algorithm>

#include "base/codes.h"
#include "base/files/file_replacement.h"
#include "base/files/files.h"
#include "base/text/strings.h"
#include "base/trace/trace.h"
#include "engine/engine.h"
#include "engine/start_options.h"
#include "options/codes.h"
#include "options/files/default_names.h"
#include "options/files/options_files.h"
#include "options/table/option_defaults.h"
#include "options/table/option_messages.h"
#include "platform/errors.h"
#include "platform/files/files.h"
#include "platform/machine.h"
#include "platform/processes/memory_limit.h"
#include "settings/client_options.h"
#include "settings/codes.h"
#include "system/codes.h"
#include "system/machine/directory_overrides.h"
#include "system/machine/file_subsystem.h"
#include "system/machine/sys_info.h"

namespace zar {
namespace {

Rc reported(StartUp& startUp, Rc rc) {
    startUp.report.messageGiven = true;
    return rc;
}

void publish(const StartUp& startUp) {
    current<OptionSet>()->publish(startUp.options);
}

bool startsWithoutFile(ProgramType program) {
    return program == ProgramType::backupGui;
}

// Of the codes that settling gives, callers know these; the rest are invalid options to them.
Rc settlingCode(Rc rc) {
    constexpr Rc known[] = {rc::errorLogConflict, rc::schedLogConflict, rc::hsmLogConflict,
                            rc::optionsExclusive, rc::noStagingDirectory};
    const bool isOfCluster =
        rc.number() >= rc::clusterUnusable.number() && rc.number() <= rc::clusterNameUnreadable.number();
    return isOfCluster || std::ranges::find(known, rc) != std::end(known) ? rc : rc::optionInvalid;
}

// Reads the options file and the program's own options, and settles them.
Rc settleOptions(StartUp& startUp) {
    OptionInput& input = startUp.input;
    const Rc read = optProcessOptions(input, OptionFileKind::user, input.options.optFile, optionSource::file,
                                      PrescanOptions::skip);
    const bool goesOn = read == rc::optionsFileMissing && startsWithoutFile(startUp.settings.program);
    if (read.failed() && !goesOn) {
        if (read == rc::optionsFileMissing) input.error.file = startUp.report.optionsFile;
        clcOptionErrorMessage(input.error);
        return reported(startUp, read);
    }
    if (startUp.settings.parseArguments)
        if (const Rc rc = startUp.settings.parseArguments(input); rc.failed()) return reported(startUp, rc);
    if (startUp.settings.program == ProgramType::admin) {
        optPostProcessAdminOptions(input.options);
    } else if (const Rc rc = optPostProcessOptions(input); rc.failed()) {
        clcOptionErrorMessage(input.error);
        return reported(startUp, settlingCode(rc));
    }
    psSysInfoSettle(input.options);
    return {};
}

}  // namespace

Rc MachineAnswers::useDirectoryOverrides(clientOptions& options) {
    return psUseDirectoryOverrides(options);
}

void MachineAnswers::applyOptions(const clientOptions& options) {
    psSetCaseSensitiveAware(options.caseSensitiveAware);
}

Rc OptionsMember::start(StartUp& startUp) {
    const ProgramType program = startUp.settings.program;
    if (const Rc rc = optInitOptions(startUp.options, program); rc.failed()) return rc;
    optSetDefaultLogNames(startUp.options);
    const auto unknown = program == ProgramType::acceptor ? UnknownOptions::refuse : UnknownOptions::ignore;
    const Rc rc = dsInitOptions(startUp.input, startUp.settings.arguments, unknown);
    publish(startUp);
    return rc.ok() ? rc : reported(startUp, rc);
}

Rc PrescanMember::start(StartUp& startUp) {
    clientOptions& options = startUp.options;
    const std::u16string usual = optUserFilePath(options);
    // One that can't be looked at now is somebody's, and stays.
    const auto isMissing = [&] {
        constexpr DWORD missing[] = {ERROR_FILE_NOT_FOUND, ERROR_PATH_NOT_FOUND, ERROR_NOT_READY};
        return GetFileAttributesW(usual.c_str()) == INVALID_FILE_ATTRIBUTES &&
               std::ranges::find(missing, GetLastError()) != std::end(missing);
    };
    if (options.optFile.empty() && !startUp.settings.firstOptions.empty() && isMissing())
        if (Rc rc = replaceFile(usual, startUp.settings.firstOptions); rc.failed()) return rc;
    const Rc prescan = optPrescanOptions(startUp.input, options.optFile);
    startUp.report.optionsFile = options.optionsFilePath;
    if (prescan == rc::optionsFileMissing) startUp.input.savedErrors.clear();  // told when the file is read
    if (prescan == rc::traceNotOpened) return reported(startUp, prescan);
    if (traceOn(TR_GENERAL) && trIsActive()) psDumpSysInfo();

    RepositorySettings language;
    // A language may have been added in the configuration's directory.
    language.name = psFileExists(options.repositoryPath)
                        ? options.repositoryPath
                        : options.repositoryPath.substr(options.repositoryPath.rfind(u'\\') + 1);
    // 12/03/2026 is another day in London than in New York.
    constexpr std::int32_t international = 3;
    language.dateFormat =
        static_cast<std::uint32_t>(options.dateFormat != 0 ? options.dateFormat : international);
    language.timeFormat = static_cast<std::uint32_t>(options.timeFormat);
    language.numberFormat = static_cast<std::uint32_t>(options.numberFormat);
    RepositoryReport found;
    const Rc rc = nlInit(language, &found);
    if (rc.failed()) return reported(startUp, rc);
    if (options.languageCode.empty()) {  // "qveenu.txt"
        constexpr std::size_t before = 3, length = 3;
        const std::size_t file = options.repositoryPath.rfind(u'\\') + 1;
        if (options.repositoryPath.size() >= file + before + length)
            options.languageCode = options.repositoryPath.substr(file + before, length);
        StrUpr(options.languageCode);
    }
    options.dateFormat = static_cast<std::int32_t>(found.dateFormat);
    options.timeFormat = static_cast<std::int32_t>(found.timeFormat);
    options.numberFormat = static_cast<std::int32_t>(found.numberFormat);
    publish(startUp);
    return {};
}

void RefreshedOptions::begin(const StartUp& startUp) {
    settings_ = &startUp.settings;
    beforeFile_ = startUp.options;
}

Rc RefreshedOptions::refresh() {
    const std::lock_guard lock(mutex_);
    EngineReport report;
    StartUp again{*settings_, report, *beforeFile_};
    const Rc rc = settleOptions(again);
    if (rc.ok()) publish(again);
    return rc;
}

Rc SettledOptionsMember::start(StartUp& startUp) {
    object_.begin(startUp);
    if (const Rc rc = settleOptions(startUp); rc.failed()) return rc;
    publish(startUp);

    // Test flags have come with the options.
    if (const std::int32_t kilobytes = testFlagNumber(TEST_THREADSTACKSIZE); kilobytes > 0)
        setThreadStackSize(static_cast<std::size_t>(kilobytes) << 10);
    if (Machine* machine = current<Machine>()) machine->setCaseSensitive(testFlag(TEST_CASESENSITIVE));
    current<FileSubsystem>()->refresh();
    return {};
}

}  // namespace zar
