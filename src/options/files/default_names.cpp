#include "options/files/default_names.h"

#include "base/current.h"
#include "base/environment.h"
#include "base/files/files.h"
#include "base/messages/languages.h"
#include "base/messages/messages.h"
#include "base/trace/trace.h"
#include "options/table/option_row.h"
#include "options/table/option_text.h"
#include "platform/names/path_map.h"
#include "settings/client_options.h"
#include "settings/option_ids.h"

namespace zar {
namespace {

std::u16string currentDirectory() {
    return windowsPathOf(".");
}

// A directory from the environment, without a backslash at its end. The first
// variable that is set counts.
std::u16string directoryFrom(std::initializer_list<const std::optional<std::u16string>*> variables) {
    for (const auto* variable : variables) {
        if (!*variable || (*variable)->empty()) continue;
        std::u16string path = **variable;
        if (path.size() > 3 && path.ends_with(u'\\')) path.pop_back();
        return path;
    }
    return {};
}

void nameMigrationLog(clientOptions& options, std::u16string_view path) {
    optGetOptionRow(OptionId::hsmLogName)->field->setText(options, path);
}

}  // namespace

void optSetDefaultLogNames(clientOptions& options) {
    const Environment* read = current<Environment>();
    const Environment variables = read ? *read : envLoadVars();
    const bool api = options.appType == ProgramType::api;

    std::u16string configDir, logDir;
    if (options.appType == ProgramType::odbcDriver) {
        configDir = directoryFrom({&variables.zarOdbcDir, &variables.zargDir});
    } else if (api) {
        configDir = options.configDir.empty() ? directoryFrom({&variables.zariDir}) : options.configDir;
        logDir = options.logDir.empty() ? directoryFrom({&variables.zariLog}) : options.logDir;
        if (options.optionsFilePath.empty()) options.optionsFilePath = directoryFrom({&variables.zariConfig});
    } else {
        configDir = directoryFrom({&variables.zarDir});
        logDir = directoryFrom({&variables.zarLog});
    }
    if (!configDir.empty()) options.configDir = configDir;
    if (!logDir.empty()) options.logDir = logDir;
    ZAR_TRACE(TR_CONFIG, "%s\n%s\n%s\n", nlMsgText(21312), nlMsgText(21314, options.configDir),
              nlMsgText(21315, options.logDir));
    optSetRepositoryPath(options);

    if (api) {
        if (options.errorLogName.empty())
            options.errorLogName = optJoinPath(options.logDir, u"zaierror.log");
        else if (options.errorLogName.find(u'\\') == std::u16string::npos)
            options.errorLogName = optJoinPath(options.logDir, options.errorLogName);
        return;
    }
    const std::u16string base = options.logDir.empty() ? currentDirectory() : options.logDir;
    options.errorLogName = optJoinPath(base, u"zarerror.log");
    options.schedLogName = optJoinPath(base, u"zarsched.log");
    options.auditLogName = optJoinPath(base, u"zaraudit.log");
    nameMigrationLog(options, optJoinPath(base, u"zarhsm.log"));
}

void optSetRepositoryPath(clientOptions& options) {
    options.repositoryPath = optJoinPath(options.configDir, psGetRepositoryName(false, options.configDir));
}

void optSetLogsBesideErrorLog(clientOptions& options) {
    const std::size_t end = options.errorLogName.rfind(u'\\');
    const std::u16string directory =
        end == std::u16string::npos ? std::u16string() : options.errorLogName.substr(0, end + 1);
    if (!options.marked.schedLogName) options.schedLogName = directory + u"zarsched.log";
    if (!options.marked.auditLogName) options.auditLogName = directory + u"zaraudit.log";
    if (options.setBy[static_cast<std::size_t>(OptionId::hsmLogName)] == 0)
        nameMigrationLog(options, directory + u"zarhsm.log");
}

std::u16string optGetConfigDir(const clientOptions& options) {
    return options.configDir.empty() ? currentDirectory() : options.configDir;
}

bool optCheckLogDir(std::u16string_view path, PathNames what) {
    const std::size_t end = path.rfind(u'\\');
    if (end == std::u16string_view::npos) return false;
    const bool whole = what == PathNames::directory && end + 1 < path.size();
    return psFileCreateDir(whole ? path : path.substr(0, end)).ok();
}

}  // namespace zar
