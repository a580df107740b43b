// Applications that the agent of another client looks after.
#pragma once

#include <cstddef>
#include <cstdint>

#include "wire/fields.h"

namespace zar::verb {

struct IcInitApp : Verb<0x1B000, 67> {
    std::uint16_t verbVersion = 1;
    std::uint8_t appType = 0;
    ByteView instName;
    SecretBytes instPwd;
    Text<VF_WIDE> instHome, appName, appAlias, appHome, installDir, trcFile, trcFlags;

    void fields(auto&& field) {
        field("verbVersion", verbVersion);
        field("appType", appType);
        field("instName", instName);
        field("instPwd", instPwd);
        field("instHome", instHome);
        field("appName", appName);
        field("appAlias", appAlias);
        field("appHome", appHome);
        field("installDir", installDir);
        field("trcFile", trcFile);
        field("trcFlags", trcFlags);
    }
};

struct IcInitAppResp : Verb<0x1B100, 36> {
    std::uint16_t verbVersion = 1;
    Text<VF_WIDE> osVersion;
    std::uint16_t agentRC = 0;

    void fields(auto&& field) {
        field("verbVersion", verbVersion);
        field("osVersion", osVersion);
        field("agentRC", agentRC);
    }
};

struct IcTermApp : Verb<0x1B200, 31> {
    std::uint16_t verbVersion = 1;
    std::uint8_t appType = 0;

    void fields(auto&& field) {
        field("verbVersion", verbVersion);
        field("appType", appType);
    }
};

struct IcTermAppResp : Verb<0x1B300, 30> {
    std::uint16_t verbVersion = 1;

    void fields(auto&& field) { field("verbVersion", verbVersion); }
};

struct IcQryApp : Verb<0x1B400, 36> {
    static constexpr std::uint8_t database = 1, backupClient = 2, writers = 3;  // types of applications
    static constexpr std::uint8_t databases = 1;  // a type of questions to writers

    std::uint16_t verbVersion = 1;
    std::uint8_t appType = 0, queryType = 0;
    std::uint32_t queryObjectId = 0;

    void fields(auto&& field) {
        field("verbVersion", verbVersion);
        field("appType", appType);
        field("queryType", queryType);
        field("queryObjectId", queryObjectId);
    }
};

struct IcQryAppResp : Verb<0x1B500, 59> {
    std::uint16_t verbVersion = 1;
    Text<VF_WIDE> instName, instHome, appName, appAlias, appHome, appSrvVersion;
    std::uint8_t isAppSrvAvailable = 0;
    std::uint16_t agentRC = 0, agentReason = 0;

    void fields(auto&& field) {
        field("verbVersion", verbVersion);
        field("instName", instName);
        field("instHome", instHome);
        field("appName", appName);
        field("appAlias", appAlias);
        field("appHome", appHome);
        field("appSrvVersion", appSrvVersion);
        field("isAppSrvAvailable", isAppSrvAvailable);
        field("agentRC", agentRC);
        field("agentReason", agentReason);
    }
};

struct IcQryRelvexResp : Verb<0x1B600, 66> {
    std::uint16_t verbVersion = 1;
    std::uint8_t isMultiPartition = 0, isCatPartition = 0;
    std::uint32_t totalDbPartitions = 0;
    ByteView dbPartitionList;
    std::uint32_t totalDbHosts = 0, totalHostPartitions = 0;
    std::uint8_t isLogModeSet = 0, isDbExitEnabled = 0;
    std::uint16_t agentRC = 0, agentReason = 0;
    std::uint32_t sqlCode = 0;
    Text<VF_WIDE> sqlState, sqlMessage;

    void fields(auto&& field) {
        field("verbVersion", verbVersion);
        field("isMultiPartition", isMultiPartition);
        field("isCatPartition", isCatPartition);
        field("totalDbPartitions", totalDbPartitions);
        field.later("dbPartitionList", dbPartitionList);
        field("totalDbHosts", totalDbHosts);
        field("totalHostPartitions", totalHostPartitions);
        field("isLogModeSet", isLogModeSet);
        field("isDbExitEnabled", isDbExitEnabled);
        field("agentRC", agentRC);
        field("agentReason", agentReason);
        field("sqlCode", sqlCode);
        field("sqlState", sqlState);
        field("sqlMessage", sqlMessage);
    }
};

}  // namespace zar::verb
