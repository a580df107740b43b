#include "system/machine/writer_names.h"

#include "base/text/strings.h"

namespace zar {
namespace {

constexpr auto system = WriterGroup::system;
constexpr auto service = WriterGroup::service;

// clang-format off
constexpr SystemWriter writers[] = {
    {u"System Writer",             u"SYSFILES",  u"System Files",              system,  24951},
    {u"Registry Writer",           u"REGISTRY",  u"Registry",                  system,  15061},
    {u"FRS Writer",                u"SYSVOL",    u"c129e9f1-8ef2-41ff-b1c92726e232fe40", system, 15092},
    {u"Certificate Authority",     u"CERTSERV",  u"Certificate Authority",     system,  15099},
    {u"COM+ REGDB Writer",         u"COMPDB",    u"COM+ REGDB",                system,  13011},
    {u"NTDS",                      u"NTDS",      u"ntds",                      system,  15066},
    {u"ASR Writer",                u"ASR",       u"",                          system,  13043},
    {u"Bootable",                  u"BOOTABLE",  u"Bootable",                  {},      0},
    {u"DHCP Jet Writer",           u"DHCP",      u"DHCP Jet Writer",           service, 13046},
    {u"Event Log Writer",          u"EVENTLOG",  u"Event Logs",                service, 15062},
    {u"Removable Storage Manager", u"RSM",       u"Removable Storage Manager", service, 13009},
    {u"Remote Storage",            u"RSS",       u"Remote Storage",            service, 13047},
    {u"TermServLicensing",         u"TLS",       u"TLSLic",                    service, 13048},
    {u"WMI Writer",                u"WMI",       u"WMI",                       service, 13014},
    {u"IIS Metabase Writer",       u"IIS",       u"IISMETABASE",               service, 13049},
    {u"Cluster Database",          u"CLUSTERDB", u"Cluster Database",          {},      0},  // before Vista
    {u"Cluster Service Writer",    u"CLUSTERDB", u"Cluster Service Writer",    service, 15068},
    {u"WINS Jet Writer",           u"WINSDB",    u"WINS Jet Writer",           service, 13050},
    {u"BITS Writer",               u"BITS",      u"BITS Writer",               service, 13045},
    {u"FSRM Writer",               u"FSRM",      u"FSRM Writer",               {},      0},
    {u"DFS Replication service writer", u"DFSR", u"DFS Replication service writer", {}, 0},
};
// clang-format on

const SystemWriter* find(auto fits) {
    for (const SystemWriter& writer : writers)
        if (fits(writer)) return &writer;
    return nullptr;
}

}  // namespace

const SystemWriter* clmWriterByName(std::u16string_view name) {
    return find([&](const SystemWriter& writer) { return StriCmp(writer.name, name) == 0; });
}
const SystemWriter* clmWriterByName(std::u16string_view name, WriterGroup group) {
    return find(
        [&](const SystemWriter& writer) { return writer.group == group && StriCmp(writer.name, name) == 0; });
}

const SystemWriter* clmWriterByKeyword(std::u16string_view keyword) {
    return find([&](const SystemWriter& writer) { return StriCmp(writer.keyword, keyword) == 0; });
}
const SystemWriter* clmWriterByKeyword(std::u16string_view keyword, WriterGroup group) {
    return find([&](const SystemWriter& writer) {
        return writer.group == group && StriCmp(writer.keyword, keyword) == 0;
    });
}

const SystemWriter* clmWriterByTitle(MessageNumber title, WriterGroup group) {
    return find(
        [&](const SystemWriter& writer) { return writer.group == group && writer.title == title.number(); });
}

}  // namespace zar
