// The functions of "ad_dll.dll", which asks a domain's directory service for backup
// servers and their nodes. No domain is here, so no session starts. Code that wants them
// loads the library and takes each by name with the type declared here.
#pragma once

#include <string>
#include <vector>

using AdSession = void*;

// All answer 0 or a code of the library.
int krvAdSessionStart(int mode, int reserved, AdSession* session, int flags);
int krvAdSessionEnd(AdSession session);
int krvAdGetKRVServerlistA(AdSession session, std::vector<std::string>& servers);
int krvAdGetKRVNodeInfolistA(AdSession session, const std::string& server, std::vector<std::string>& nodes);
int krvAdgetServerAddInfoAEx(AdSession session, const std::string& server, std::string& information);
int krvAdgetTcpInfoA(AdSession session, const std::string& server, std::string& address, std::string& port);
int krvAdgetNamedPipeInfoA(AdSession session, const std::string& server, std::string& pipe);
int krvAdgetIpxspxInfoA(AdSession session, const std::string& server, std::string& address);
int krvAdgetNetbiosInfoA(AdSession session, const std::string& server, std::string& name);
