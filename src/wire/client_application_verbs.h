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
        ZAR_EACH(field, verbVersion, appType, instName, instPwd, instHome, appName, appAlias, appHome,
                 installDir, trcFile, trcFlags);
    }
};

struct IcInitAppResp : Verb<0x1B100, 36> {
    std::uint16_t verbVersion = 1;
    Text<VF_WIDE> osVersion;
    std::uint16_t agentRC = 0;

    void fields(auto&& field) { ZAR_EACH(field, verbVersion, osVersion, agentRC); }
};

struct IcTermApp : Verb<0x1B200, 31> {
    std::uint16_t verbVersion = 1;
    std::uint8_t appType = 0;

    void fields(auto&& field) { ZAR_EACH(field, verbVersion, appType); }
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

    void fields(auto&& field) { ZAR_EACH(field, verbVersion, appType, queryType, queryObjectId); }
};

struct IcQryAppResp : Verb<0x1B500, 59> {
    std::uint16_t verbVersion = 1;
    Text<VF_WIDE> instName, instHome, appName, appAlias, appHome, appSrvVersion;
    std::uint8_t isAppSrvAvailable = 0;
    std::uint16_t agentRC = 0, agentReason = 0;

    void fields(auto&& field) {
        ZAR_EACH(field, verbVersion, instName, instHome, appName, appAlias, appHome, appSrvVersion,
                 isAppSrvAvailable, agentRC, agentReason);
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
        ZAR_EACH(field, verbVersion, isMultiPartition, isCatPartition, totalDbPartitions);
        field.later("dbPartitionList", dbPartitionList);
        ZAR_EACH(field, totalDbHosts, totalHostPartitions, isLogModeSet, isDbExitEnabled, agentRC,
                 agentReason, sqlCode, sqlState, sqlMessage);
    }
};

}  // namespace zar::verb
