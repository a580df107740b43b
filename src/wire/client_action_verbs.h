// Actions that the agent of another client is asked for, files that travel among them.
#pragma once

#include <cstddef>
#include <cstdint>

#include "wire/fields.h"

namespace zar::verb {

struct IcPerformAction : Verb<0x1BA00, 44> {
    static constexpr std::uint8_t files = 1;                     // an application type
    static constexpr std::uint8_t sendFile = 10, takeFile = 11;  // what the agent is to do with them

    std::uint16_t verbVersion = 1;
    std::uint8_t appType = 0, actionType = 0;
    SecretBytes actionTypeData;  // may hold a password
    Text<VF_WIDE> fileName;
    std::uint32_t fileChkSum = 0;

    void fields(auto&& field) {
        ZAR_EACH(field, verbVersion, appType, actionType);
        field.later("actionTypeData", actionTypeData);
        ZAR_EACH(field, fileName, fileChkSum);
    }
};

struct IcPerformActionResp : Verb<0x1BB00, 44> {
    std::uint16_t verbVersion = 1;
    Text<VF_WIDE> fileName;
    std::uint32_t fileChkSum = 0;
    std::uint16_t agentRC = 0;
    Text<VF_WIDE> agentErrMsg;

    void fields(auto&& field) { ZAR_EACH(field, verbVersion, fileName, fileChkSum, agentRC, agentErrMsg); }
};

struct IcPerformActionRelvexResp : Verb<0x1BC00, 54> {
    std::uint16_t verbVersion = 1;
    Text<VF_WIDE> fileName;
    std::uint32_t fileChkSum = 0;
    std::uint16_t agentRC = 0, agentReason = 0;
    std::uint32_t sqlCode = 0;
    Text<VF_WIDE> sqlState, sqlMessage;

    void fields(auto&& field) {
        ZAR_EACH(field, verbVersion, fileName, fileChkSum, agentRC, agentReason, sqlCode, sqlState,
                 sqlMessage);
    }
};

struct IcPerformActionLunResp : Verb<0x1BD00, 42> {
    std::uint16_t verbVersion = 1;
    ByteView srcLunList;
    Text<VF_WIDE> fileName;
    std::uint32_t fileChkSum = 0;

    void fields(auto&& field) {
        field("verbVersion", verbVersion);
        field.later("srcLunList", srcLunList);
        ZAR_EACH(field, fileName, fileChkSum);
    }
};

struct IcPerformActionInitSnapResp : Verb<0x1BE00, 48> {
    std::uint16_t verbVersion = 1;
    Text<VF_WIDE> fileName;
    std::uint32_t fileChkSum = 0, snapHandle = 0;
    std::uint16_t agentRC = 0;
    Text<VF_WIDE> agentErrMsg;

    void fields(auto&& field) {
        ZAR_EACH(field, verbVersion, fileName, fileChkSum, snapHandle, agentRC, agentErrMsg);
    }
};

struct IcPerformActionHwResp : Verb<0x1BF00, 48> {
    std::uint16_t verbVersion = 1;
    Text<VF_WIDE> fileName;
    std::uint32_t fileChkSum = 0;
    std::uint16_t hwType = 0, agentRC = 0, agentReason = 0;
    Text<VF_WIDE> hwMessage;

    void fields(auto&& field) {
        ZAR_EACH(field, verbVersion, fileName, fileChkSum, hwType, agentRC, agentReason, hwMessage);
    }
};

struct IcPerformActionVmResp : Verb<0x1C000, 54> {
    std::uint16_t verbVersion = 1;
    Text<VF_WIDE> fileName;
    std::uint32_t fileChkSum = 0;
    std::uint16_t agentRC = 0, agentReason = 0;
    std::uint32_t lvChgList = 0, pvChgList = 0, dbLogList = 0;
    Text<VF_WIDE> vmMessage;
    ByteView chgLvNames, chgPvNames, dbLogPath;

    void fields(auto&& field) {
        ZAR_EACH(field, verbVersion, fileName, fileChkSum, agentRC, agentReason, lvChgList, pvChgList,
                 dbLogList, vmMessage, chgLvNames, chgPvNames, dbLogPath);
    }
};

}  // namespace zar::verb
