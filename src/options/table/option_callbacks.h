// The readers that rows of the option table name. All have the form of
// OptionCallback: they check the value, store it when the mode says so, and
// answer rc::success or the code that refuses it.
#pragma once

#include "base/codes.h"
#include "options/table/option_engine.h"

namespace zar {

// --- Lists and names: domain_options.cpp, node_options.cpp, replication_options.cpp ---

Rc optDomainCallback(OptionValue& value);
Rc optImgDomainCallback(OptionValue& value);
Rc optNasDomainCallback(OptionValue& value);
Rc optSnapDomainCallback(OptionValue& value);
Rc optVmListCallback(OptionValue& value);
Rc optDomNodeCallback(OptionValue& value);

Rc optNodeNameCallback(OptionValue& value);
Rc optVirtualNodeNameCallback(OptionValue& value);
Rc optAsNodeNameCallback(OptionValue& value);

Rc optReplServerCallback(OptionValue& value);

// --- Single values: communication_options.cpp, value_options.cpp,
// command_options.cpp, diagnostic_options.cpp ---

Rc optCommMethodCallback(OptionValue& value);
Rc optWebPortsCallback(OptionValue& value);
Rc optMgmtClassCallback(OptionValue& value);
Rc optMemEfficientCallback(OptionValue& value);
Rc optVmcPasswordCallback(OptionValue& value);
Rc optVcdPasswordCallback(OptionValue& value);
Rc optWordsCallback(OptionValue& value);  // several of the row's keywords, whose values are added
Rc optSnapshotProviderCallback(OptionValue& value);
Rc optSnapshotFsIdleWaitCallback(OptionValue& value);

Rc optSnapshotCmdCallback(OptionValue& value);
Rc optScheduleCmdCallback(OptionValue& value);
Rc optSchedCmdExceptionCallback(OptionValue& value);

Rc optErrorLogNameCallback(OptionValue& value);
Rc optLogRetentionCallback(OptionValue& value);
Rc optTraceCallback(OptionValue& value);
Rc optFormatCallback(OptionValue& value);
Rc optLanguageCallback(OptionValue& value);

Rc optIgnoreCallback(OptionValue& value);

// "TCP/IP" and so on, for displays.
std::u16string_view optCommMethodName(CommMethod method);
// As it is written in an options file.
std::u16string_view optCommMethodWord(CommMethod method);

// --- Include and exclude statements: statement_reading.cpp ---
// The row's minimum is the statement's IeMode, its maximum the IeKind.

Rc mxIECallBack(OptionValue& value);
Rc mxInclExclFileCallBack(OptionValue& value);

}  // namespace zar
