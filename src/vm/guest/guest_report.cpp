#include "vm/guest/guest_report.h"

#include <algorithm>
#include <cctype>

#include "base/files/config_lines.h"
#include "base/trace/trace.h"
#include "platform/text/text.h"

namespace zar {
namespace {

constexpr std::size_t longestGuid = 47, longestText = 1023;

struct Version {
    std::string_view key, code;
    std::uint64_t bit;
    std::string_view entry;
};
constexpr Version versions[] = {
    {"SQL=", "10", guestApp::sql2008, "MS SQL:2008:Microsoft SQL Server 2008"},
    {"SQL=", "11", guestApp::sql2012, "MS SQL:2012:Microsoft SQL Server 2012"},
    {"SQL=", "12", guestApp::sql2014, "MS SQL:2014:Microsoft SQL Server 2014"},
    {"SQL=", "13", guestApp::sql2008R2, "MS SQL:2008 R2:Microsoft SQL Server 2008 R2"},
    {"EXCHANGE=", "12", guestApp::exchange2007, "MS Exchange:2007:Microsoft Exchange Server 2007"},
    {"EXCHANGE=", "14", guestApp::exchange2010, "MS Exchange:2010:Microsoft Exchange Server 2010"},
    {"EXCHANGE=", "15", guestApp::exchange2013, "MS Exchange:2013:Microsoft Exchange Server 2013"},
};
constexpr std::string_view keys[] = {
    "checkEnv:", "OSmajor=", "OSminor=", "Velmarguid=", "AD=", "SQL=", "EXCHANGE=", "DpExchPath="};

void add(GuestReport& report, std::uint64_t bit, std::string_view entry) {
    report.applications |= bit;
    if (entry.empty() || report.text.size() + entry.size() + 2 > longestText) return;
    if (!report.text.empty()) report.text += ", ";
    report.text += entry;
    ZAR_TRACE(TR_VMKRVVSS, "ACM::ParseOutputFile(): found %s\n", entry);
}

std::string_view directoryOf(std::string_view major, std::string_view minor) {
    if (major.find('6') == major.npos) return {};
    if (minor.find('0') != minor.npos)
        return "MS Active Directory:2008:Windows Server 2008 Active Directory Domain Controller";
    if (minor.find('1') != minor.npos)
        return "MS Active Directory:2008 R2:Windows Server 2008 R2 Active Directory Domain Controller";
    if (minor.find('2') != minor.npos)
        return "MS Active Directory:2012:Windows Server 2012 Active Directory Domain Controller";
    return {};
}

int levelIn(std::string_view line) {
    constexpr std::string_view key = "PTFLevel=";
    const std::size_t at = line.find(key);
    if (at == line.npos) return 0;
    int level = 0;
    for (const std::size_t place : {0, 2, 4}) {
        const std::size_t digit = at + key.size() + place;
        const bool isDigit = digit < line.size() && std::isdigit(static_cast<unsigned char>(line[digit]));
        level = level * 10 + (isDigit ? line[digit] - '0' : 0);
    }
    return level;
}

}  // namespace

Rc readGuestReport(std::u16string_view path, GuestReport& report) {
    ConfigFile file;
    if (file.open(path).failed()) return rc::notFound;
    report.text.clear();
    std::string major, minor;
    while (const auto wide = file.nextLine()) {
        const std::string line = toUtf8(*wide);
        ZAR_TRACE(TR_VMKRVVSS, "ACM::ParseOutputFile(): %s\n", line);
        const auto key = std::ranges::find_if(keys, [&](auto one) { return line.find(one) != line.npos; });
        if (key == std::end(keys)) continue;
        const std::string_view rest = std::string_view(line).substr(line.find(*key) + key->size());
        if (*key == "OSmajor=" && rest.find('6') != rest.npos) major += '6';
        if (*key == "OSminor=")
            if (const std::size_t at = rest.find_first_of("012"); at != rest.npos)
                minor += rest.find('0') != rest.npos ? '0' : rest.find('1') != rest.npos ? '1' : '2';
        if (*key == "Velmarguid=") report.guid = rest.substr(0, longestGuid);
        if (*key == "AD=") add(report, guestApp::directory, directoryOf(major, minor));
        for (const Version& version : versions)
            if (version.key == *key && rest.find(version.code) != rest.npos)
                add(report, version.bit, version.entry);
        if (*key == "DpExchPath=") {
            report.mailboxClient = rest;
            report.mailboxClientLevel = levelIn(line);
        }
    }
    return {};
}

std::u16string describeApplications(std::uint64_t found, std::uint64_t protectedOnes,
                                    std::u16string_view protectedText) {
    constexpr struct {
        std::uint64_t bit;
        std::u16string_view name;
    } names[] = {
        {guestApp::sql2008, u"MS SQL 2008"},           {guestApp::sql2008R2, u"MS SQL 2008 R2"},
        {guestApp::sql2012, u"MS SQL 2012"},           {guestApp::sql2014, u"MS SQL 2014"},
        {guestApp::exchange2007, u"MS Exchange 2007"}, {guestApp::exchange2010, u"MS Exchange 2010"},
        {guestApp::exchange2013, u"MS Exchange 2013"}, {guestApp::directory, u"MS Active Directory"}};
    if (found == guestApp::unknown) return u"unknown";
    constexpr std::uint64_t neverProtected = guestApp::exchange2007 | guestApp::directory;
    std::u16string text;
    for (const auto& one : names) {
        if (!(found & one.bit)) continue;
        if (!text.empty()) text += u", ";
        text += one.name;
        if (protectedOnes & one.bit & ~neverProtected) (text += u' ') += protectedText;
    }
    return text;
}

std::string versionsIn(std::string_view applications, std::string_view product) {
    std::string versions;
    const std::string key = std::string(product) + ':';
    for (std::size_t at = 0; (at = applications.find(key, at)) != applications.npos;) {
        at += key.size();
        if (!versions.empty()) versions += ", ";
        versions += applications.substr(at, applications.find(':', at) - at);
    }
    return versions;
}

}  // namespace zar
