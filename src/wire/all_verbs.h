// Every verb that has a description, family by family. Dumps, tests and fuzzers
// go through this list: a new verb is added here.
#pragma once

#include "wire/access_verbs.h"
#include "wire/archive_verbs.h"
#include "wire/authentication_verbs.h"
#include "wire/backup_verbs.h"
#include "wire/client_action_verbs.h"
#include "wire/client_application_verbs.h"
#include "wire/client_backup_verbs.h"
#include "wire/client_contact_verbs.h"
#include "wire/client_query_verbs.h"
#include "wire/data_verbs.h"
#include "wire/dedup_verbs.h"
#include "wire/filespace_verbs.h"
#include "wire/object_set_verbs.h"
#include "wire/platform_verbs.h"
#include "wire/policy_verbs.h"
#include "wire/proxy_verbs.h"
#include "wire/query_verbs.h"
#include "wire/remote_op_verbs.h"
#include "wire/restore_verbs.h"
#include "wire/server_verbs.h"
#include "wire/sign_on_verbs.h"
#include "wire/transaction_verbs.h"
#include "wire/vm_file_verbs.h"
#include "wire/vm_query_verbs.h"

namespace zar {

template <class... Verbs>
struct VerbList {
    static void forEach(auto&& use) { (use.template operator()<Verbs>(), ...); }
};

}  // namespace zar

namespace zar::verb {

// clang-format off
using All = VerbList<
    // transaction_verbs.h
    BeginTxn, BeginTxnEnhanced, Confirm, ConfirmResp, ConfirmRespNum, MediaMount, MediaMountResp,
    EndTxn, EndTxnEnhanced, EndTxnResp,
    // sign_on_verbs.h
    Identify, IdentifyResp, SAIdentifyResp, SignOn, SignOnEnhanced, SignOnEnhanced2, SignOnResp,
    SignOnEResp, SignOff, SignOffEnhanced, NewClientSession, GetClientInfo, GetClientInfoResp,
    // authentication_verbs.h
    SignOnAuth, SignOnAuthEx, AuthResult, AuthResultEx, SignOnSimpleAuth, SignOnAsAdmin,
    SignOnAsAdminResp, VerUpd, OpenReg,
    // server_verbs.h
    Ping, TimeQry, TimeQryResp, GetStats, GetStatsResp, CSSchedPing, CSQryPending, QryNodes,
    QryNodesResp, OptQry, OptQryResp, EventLog, CRC, AdmCmd, AdmCmdResp,
    // policy_verbs.h
    PSQry, PSQryEnhanced, PSQryResp, QueryConfig, QueryConfigResp, VsTxnMcSetting,
    // backup_verbs.h
    BackIns, BackInsEnhanced, BackInsNorm, BackInsNormEnhanced, BackDel, BackUpd, BackRebind,
    BackRename, BackRenameEnhanced, ObjectDel, GroupHandler,
    // archive_verbs.h
    ArchIns, ArchInsNorm, ArchDel, ArchUpd, ArchRename, ObjectSignal, MigrIns, MigrInsNorm, ArchQry,
    ArchDescQry, ArchDescQryResp, ArchQryResp, ArchQryRespEnhanced2,
    // query_verbs.h
    BackActiveQry, BackQry, BackQryEnhanced3, BackQryGroups, PITReconQry, PITReconQryResp,
    PITReconQryRespEnh, BackActiveQryResp, BackQryResp, BackQryRespEnhanced2, BackQryRespEnhanced3,
    // restore_verbs.h
    ObjRtrv, ObjRtrvEnhanced, ObjectRtrvPartial, NoQueryRestore, NoQueryRestoreEnh, EndNoQueryRestore,
    RestoreObjectInfo, ObjectNoQueryRestore, EndObjectNoQueryRestore, RestoreQry, RestoreQryResp,
    RestoreQryEnhResp, CancelRestore,
    // data_verbs.h
    Data, ExtData, PackedVerbs, PartialObjData, PartialObjDataEnh, FramedData, EndFramedData, BeginObjData,
    BeginObjDataEnhanced, EndObjData, MigrBeginData, MigrEndData, StreamMarker, EndDataStream,
    // dedup_verbs.h
    DedupParmsQry, DedupParmsQryResp, DedupChunkQry, DedupChunkQryResp, DistDedupChunk,
    // filespace_verbs.h
    FSAdd, FSDel, FSQry, FSQryEnhanced, FSUpd, FSUpdEx, FSUpdEnhanced, FSQryResp, FSQryRespEnhanced,
    FSQryRespEnhanced2,
    // platform_verbs.h
    AddPlatformRelationship,
    // proxy_verbs.h
    ProxyNodeBegin, ProxyNodeOpResp, ProxyNodeEnd, ProxyNodeQry, ProxyNodeQryResp, RegisterCad,
    RegisterCadResp,
    // access_verbs.h
    AuthDef, AuthDefEnhanced, AuthDel, AuthQry, AuthQryResp, AuthQryRespEnhanced,
    // object_set_verbs.h
    ObjectDescQry, ObjectDescQryResp, ObjectSetQuery, ObjectSetContentsQuery, FSObjectSetQry,
    ObjectSetforFSQuery, LoadToc, LoadTocResp, ImageObjRtrv, GetVolumeInfo, GetVolumeInfoResp,
    ObjectSetInsNorm, ObjectInsNorm, ObjectSetTOC, ObjectSetTOCIndex, ObjectSetMTOC,
    ObjectSetMTOCIndex,
    // remote_op_verbs.h
    QryAuthNodes, QryAuthNodesResp, QryRemoteFS, QryRemoteFSResp, RemoteOpInit, RemoteOpInitResp,
    RemoteOpEndDef, RemoteOpEndDefResp, RemoteOpProgress, RemoteOpProgressResp, RemoteOpQry,
    RemoteOpQryResp, RemoteRefNDMPBck, RemoteRefNDMPRst, RemoteDataRef, RemoteOpCancel,
    // client_contact_verbs.h
    DiRequestConnection, DiPing, DiBeginTxn, DiDisconnect, DiConfirm, DiRequestConnectionResp,
    DiIdentify, DiIdentifyResp, DiSignOn, DiSignOnResp, DiSignOnAuthEx, DiAuthResultEx, DiEndTxn,
    DiResponse, DiKillProcess,
    // client_application_verbs.h
    IcInitApp, IcInitAppResp, IcTermApp, IcTermAppResp, IcQryApp, IcQryAppResp, IcQryRelvexResp,
    // client_backup_verbs.h
    DiBackup, DiBackupResp, DiStatsNew, DiBeginRestore, DiBeginRestoreResp, DiRestore,
    DiRestoreResp,
    // client_query_verbs.h
    IcQryCfg, IcQryCfgFSResp, IcQryCfgHWResp, DiBackQry, DiBackQryResp, DiVSSQryComponents,
    DiVSSQryComponentsResp, DiVSSQryManagedCapacity, DiVSSQryManagedCapacityResp,
    // client_action_verbs.h
    IcPerformAction, IcPerformActionResp, IcPerformActionRelvexResp, IcPerformActionLunResp,
    IcPerformActionInitSnapResp, IcPerformActionHwResp, IcPerformActionVmResp,
    // vm_query_verbs.h
    DiQueryVMInfo, DiQueryVMInfoResp, DiQueryVappInfo, DiQueryVappInfoResp, DiQueryVMInstantInfo,
    DiQueryVMInstantInfoResp, DiQueryFileLevelRestore, DiQueryFileLevelRestoreResp,
    DiQueryFLRMountPointResp, DiQueryGuestInfo, DiQueryGuestInfoResp,
    // vm_file_verbs.h
    IcVMFileLevelRestore, IcVMFileLevelRestoreResp, DiFLRGetDirEntries, DiFLRGetDirEntriesResp,
    DiFLRRestoreFile, DiFLRRestoreFileResp>;
// clang-format on

}  // namespace zar::verb
