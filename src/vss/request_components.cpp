// From what a request names to the components of this machine's writers.
#include <algorithm>

#include "base/codes.h"
#include "base/messages/messages.h"
#include "base/text/format.h"
#include "base/text/strings.h"
#include "base/trace/event_log.h"
#include "base/trace/trace.h"
#include "vss/codes.h"
#include "vss/requestor.h"
#include "vss/vss_texts.h"

namespace zar {
namespace {

std::vector<VssFiledesc> filesOf(const VSS_COMPONENTINFO& info) {
    std::vector<VssFiledesc> all;
    for (const auto* const files : {&info.files, &info.databaseFiles, &info.logFiles})
        for (const VssFiledesc& file : *files)
            if (!testFlag(TEST_ENABLEVSSDUPFILTER) ||
                std::ranges::find(all, file.fullName(), &VssFiledesc::fullName) == all.end())
                all.push_back(file);
    return all;
}

VSS_USAGE_TYPE usageOf(const IVssExamineWriterMetadata& writer) {
    return writer.writerName == writerName::msde ? VSS_UT_USERDATA : writer.usage;
}

// Who asks for the bootable state means the system's services, too.
bool isOfUsage(const IVssExamineWriterMetadata& writer, VSS_USAGE_TYPE wanted) {
    const VSS_USAGE_TYPE usage = usageOf(writer);
    return wanted == VSS_UT_UNDEFINED || usage == wanted ||
           (usage == VSS_UT_SYSTEMSERVICE && wanted == VSS_UT_BOOTABLESYSTEMSTATE);
}

vssCompInfo componentOf(const IVssExamineWriterMetadata& writer, const VSS_COMPONENTINFO& info) {
    vssCompInfo component;
    component.writerName = changeKRVTestWriterName(writer.writerName);
    component.writerId = writerGuidToText(writer.writerId);
    component.writerInstanceId = writerGuidToText(writer.instanceId);
    component.usage = usageOf(writer);
    component.componentName = info.componentName;
    component.componentLogicalPath = info.logicalPath;
    component.componentFullPath =
        info.logicalPath + (info.logicalPath.empty() ? u"" : u"\\") + info.componentName;
    component.componentCaption = info.caption;
    component.componentType = info.type;
    component.selectableForRestore = info.selectableForRestore;
    component.selected = true;
    component.fileSrvName = getCompServerName(writer.writerName, info.logicalPath);
    component.fileList = filesOf(info);
    component.excludeFileList = writer.excludeFiles;
    if (testFlag(TEST_NUMBEROFSYSFILES) && writer.writerName != writerName::system)
        component.fileList.resize(std::min<std::size_t>(
            component.fileList.size(), static_cast<std::uint32_t>(testFlagNumber(TEST_NUMBEROFSYSFILES))));
    return component;
}

}  // namespace

Rc VssRequestor::getRequestInfo(const ComponentRequest& request, std::vector<vssCompInfo>& components) {
    if (request.writer.empty()) return rc::invalidParameter;
    std::vector<WriterMetadataPtr> writers;
    // Snapshots that were taken elsewhere are those of writers there: what they said came along.
    if (const Rc rc = isImport_ ? readWriter(request.writer, writers.emplace_back()) : gatherWriters(writers);
        rc.failed())
        return rc;
    for (const WriterMetadataPtr& writer : writers) {
        WriterQuestion question{.pass = WriterPass::gathering,
                                .writer = writer->writerName,
                                .usage = writer->usage,
                                .backupType = backupType_,
                                .ignoreExcludeOptions = true};
        if (writer->components.empty() || !isOfUsage(*writer, request.usage) || bSkipVssWriter(question))
            continue;
        for (const VSS_COMPONENTINFO& info : writer->components) {
            question.component = &info;
            if (bSkipVssWriter(question) ||
                bSkipVssWritersComponent(question.pass, backupType_, writer->writerName, info))
                continue;
            vssCompInfo component = componentOf(*writer, info);
            component.backupType = backupType_;
            component.backupDest = backupDest_;
            component.backupTime = backupTime_;
            component.vssTag = request.tag;
            // A request without a component means all of the writer.
            const bool isMeant = request.component.empty()
                                     ? StriCmp(request.writer, component.writerName) == 0
                                     : KRVVSSRequestMatch(request, component);
            if (isMeant) components.push_back(std::move(component));
        }
    }
    vssSetAncestry(components);
    return {};
}

Rc VssRequestor::getRequestInfo(std::u16string_view request, std::vector<vssCompInfo>& components) {
    ComponentRequest wanted;
    if (const Rc rc = wanted.read(request); rc.failed()) return rc;
    return getRequestInfo(wanted, components);
}

Rc VssRequestor::addComponent(const vssCompInfo& component) {
    if (isImport_) return {};
    GUID writer, instance;
    if (const Rc rc = writerTextToGuid(component.writerId, writer); rc.failed()) return rc;
    if (const Rc rc = writerTextToGuid(component.writerInstanceId, instance); rc.failed()) return rc;
    const HRESULT hr = backupComponents_->AddComponent(
        instance, writer, component.componentType, component.componentLogicalPath, component.componentName);
    // Two databases may have one name.
    if (hr == S_OK || hr == VSS_E_OBJECT_ALREADY_EXISTS)
        return RegisterWriter(writer, instance, component.writerName, true);
    return vssFailed("VssRequestor::addComponent",
                     formatText(u"AddComponent() for logical path '%s' component '%s' returned %s",
                                component.componentLogicalPath, component.componentName, vssHrName(hr)),
                     rc::refused);
}

Rc VssRequestor::readWriter(std::u16string_view name, WriterMetadataPtr& writer) {
    std::u16string document;
    const std::u16string path = getWriterDocPath(name);
    if (const Rc rc = LoadXmlDocument(path, document); rc.failed()) return rc;
    std::shared_ptr<IVssExamineWriterMetadata> read;
    if (CreateVssExamineWriterMetadata(document, &read) < 0)
        return vssFailed("VssRequestor::readWriter",
                         formatText(u"Unable to load document from path '%s'", path), rc::invalidParameter);
    writer = std::move(read);
    return {};
}

Rc VssRequestor::readComponent(vssCompInfo& component) {
    WriterMetadataPtr writer;
    if (const Rc rc = readWriter(component.writerName, writer); rc.failed()) return rc;
    component.writerId = writerGuidToText(writer->writerId);
    component.excludeFileList = writer->excludeFiles;
    for (const VSS_COMPONENTINFO& info : writer->components) {
        if (info.componentName != component.componentName ||
            info.logicalPath != component.componentLogicalPath || info.caption != component.componentCaption)
            continue;
        component.componentType = info.type;
        component.fileList = filesOf(info);
    }
    return component.fileList.empty() ? rc::notFound : Rc();
}

// --- The end of a backup ---

// Each component as the document of the backup has it.
Rc VssRequestor::markComponents() {
    for (const std::unique_ptr<VssRequest>& request : requests_)
        for (const vssCompInfo& component : request->components) {
            GUID writer, instance;
            if (writerTextToGuid(component.writerId, writer).failed() ||
                writerTextToGuid(component.writerInstanceId, instance).failed())
                continue;
            const HRESULT hr = backupComponents_->SetBackupSucceeded(
                instance, writer, component.componentType, component.componentLogicalPath,
                component.componentName, request->succeeded);
            if (hr != S_OK)
                return vssFailed(
                    "VssRequestor::VssBackupComplete",
                    formatText(u"SetBackupSucceed() for logical path '%s' component '%s' returned %s",
                               component.componentLogicalPath, component.componentName, vssHrName(hr)),
                    rc::documentsNotSaved);
        }
    return {};
}

Rc VssRequestor::VssBackupComplete() {
    constexpr std::string_view own = "VssRequestor::VssBackupComplete";
    if (isImport_ || state_ == RequestorState::backupComplete || !backupComponents_) return {};
    const bool hasAny =
        std::ranges::any_of(requests_, [](const auto& request) { return request->succeeded; });
    Rc saved = markComponents();
    if (saved.ok() && hasAny) saved = saveBackupDocument();  // with the marks
    if (saved.failed() || !hasAny) {
        ZAR_TRACE(TR_VSS, "VSS[AbortBackup] state '%d'\n", static_cast<int>(state_));
        static_cast<void>(backupComponents_->AbortBackup());
        return saved;
    }
    constexpr auto longestEnd = std::chrono::minutes(10);  // of a program that clears up its logs
    setLongestWait(longestEnd);
    VssAsyncPtr async;
    psReportEventText(nlMsgTextW(16357), EventSeverity::information, EventSource::vssPlugin);
    if (const HRESULT hr = backupComponents_->BackupComplete(async); hr != S_OK)
        return vssFailed(own, formatText(u"BackupComplete() returned %s", vssHrName(hr)),
                         rc::documentsNotSaved);
    const bool ended = QueryStatus(async, own).ok();
    state_ = RequestorState::backupComplete;
    if (ended) return {};
    static_cast<void>(checkWriterStatus());
    nlPrintf(5274);
    return rc::documentsNotSaved;
}

}  // namespace zar
