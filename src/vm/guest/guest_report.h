// What the program "CheckEnv.exe" tells of a Windows guest: which databases and directories it has. A line
// has one key, and what stands behind it:
//
//     OSmajor=6        OSminor=1       AD=1       SQL=10,12       EXCHANGE=14       Velmarguid=…
//     PTFLevel=7.1.3 DpExchPath=C:\Programs\Exch
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "base/rc.h"

namespace zar {

namespace guestApp {  // bits
inline constexpr std::uint64_t sql2008 = 0x1, sql2012 = 0x2, exchange2007 = 0x4, exchange2010 = 0x8,
                               exchange2013 = 0x10, sql2014 = 0x20, unknown = 0x40, directory = 0x80,
                               sql2008R2 = 0x100;
inline constexpr std::uint64_t anySql = sql2008 | sql2008R2 | sql2012 | sql2014;
}  // namespace guestApp

struct GuestReport {
    std::uint64_t applications = 0;
    std::string text = {};           // "MS SQL:2008:Microsoft SQL Server 2008, …"
    std::string guid = {};           // of the guest's installation
    std::string mailboxClient = {};  // the folder of the client that keeps a history of mailboxes
    int mailboxClientLevel = 0;      // 713 is 7.1.3
};
// rc::notFound when it can't be opened. Unknown lines are passed over.
Rc readGuestReport(std::u16string_view path, GuestReport& report);

// "MS SQL 2008 database-level protection, MS Exchange 2010": `protectedText` stands behind those whose
// databases can come back by themselves.
std::u16string describeApplications(std::uint64_t found, std::uint64_t protectedOnes,
                                    std::u16string_view protectedText);

// Of "MS SQL" or "MS Exchange" in GuestReport::text: "2008, 2012".
std::string versionsIn(std::string_view applications, std::string_view product);

}  // namespace zar
