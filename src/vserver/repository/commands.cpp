#include "vserver/repository/commands.h"

#include <algorithm>
#include <cstdio>
#include <vector>

#include "base/codes.h"
#include "base/files/files.h"
#include "base/text/format.h"
#include "base/text/strings.h"
#include "base/text/words.h"
#include "base/trace/trace.h"
#include "localdb/codes.h"
#include "platform/files/files.h"
#include "platform/names/path_map.h"
#include "platform/text/text.h"
#include "vserver/repository/record_text.h"
#include "wire/names.h"

namespace zar {
namespace {

constexpr std::uint16_t done = 0, noCommand = 2, badArguments = 3, failed = 4, isThere = 10, isNotThere = 11;
constexpr std::u16string_view line = u"--------------------------------------\n";

constexpr std::u16string_view help[] = {
    u"\n************** INTERNAL USE ONLY ! **************\n\n",
    u"   DEFINE DOMAIN domain\n",
    u"   DEFINE POLICYSET domain policyset\n",
    u"   DEFINE MGMTCLASS domain policyset mgmtclass\n",
    u"   DEFINE COPYGROUP domain policyset mgmtclass copygroup\n",
    u"                       [VERE=n] [VERD=n] [RETE=n] [RETO=n]\n",
    u"   \n",
    u"   DELETE FILESPACE nodename filespace\n",
    u"   DELETE FILESPACE nodename *\n",
    u"   DELETE DOMAIN domain\n",
    u"   DELETE POLICYSET domain policyset\n",
    u"   DELETE MGMTCLASS domain policyset mgmtclass\n",
    u"   DELETE COPYGROUP domain policyset mgmtclass copygroup\n",
    u"   \n",
    u"   DUMP [file-name]\n",
    u"   \n",
    u"   HELP\n",
    u"   \n",
    u"   QUERY NODE\n",
    u"   QUERY PROXY\n",
    u"   QUERY FILESPACE\n",
    u"   QUERY DOMAIN domain\n",
    u"   QUERY POLICYSET domain policyset\n",
    u"   QUERY MGMTCLASS domain policyset mgmtclass \n",
    u"   QUERY COPYGROUP domain policyset mgmtclass copygroup\n",
    u"   \n",
    u"   REGISTER NODE nodename\n",
    u"   \n",
    u"   REMOVE NODE nodename\n",
    u"   \n",
    u"   SHOW VERSION nodename\n",
    u"   \n",
    u"   UPDATE DOMAIN domain\n",
    u"   UPDATE POLICYSET domain policyset\n",
    u"   UPDATE MGMTCLASS domain policyset mgmtclass\n",
    u"   UPDATE COPYGROUP domain policyset mgmtclass copygroup\n",
    u"                       [VERE=n] [VERD=n] [RETE=n] [RETO=n]\n",
    u"\n************** INTERNAL USE ONLY ! **************\n",
};

std::u16string whyFailed(std::uint16_t result) {
    switch (result) {
        case noCommand:
            return u"There is no such command: HELP lists them.";
        case badArguments:
            return u"The command lacks something, or has a name that can't be one: HELP tells what belongs "
                   u"to it.";
        case isThere:
            return u"It is there already: UPDATE changes it.";
        case isNotThere:
            return u"There is none of this name: DEFINE makes it.";
        default:
            return u"It could not be done: there is none of this name, it is needed, or its database can't "
                   u"be "
                   u"opened.";
    }
}

struct Keyword {
    std::u16string_view word;
    std::size_t least;
};
struct PolicyWord {
    Keyword keyword;
    LqEntry kind;
    std::u16string_view heading;
};
constexpr PolicyWord policyWords[] = {
    {{u"DOMAIN", 2}, LqEntry::domain, u"\nDOMAINS\n"},
    {{u"POLICYSET", 2}, LqEntry::policySet, u"\nPOLICYSETS\n"},
    {{u"MGMTCLASS", 2}, LqEntry::mgmtClass, u"\nMGMTCLASS\n"},
    {{u"COPYGROUP", 3}, LqEntry::copyGroup, u"\nCOPYGROUPS\n"},
};

class Commands {
public:
    Commands(vsLqContext& context, const std::function<void(std::u16string_view)>& say)
        : context_(context), say_(say) {}

    std::uint16_t run(std::u16string_view text) {
        while (true) {
            const std::u16string_view word = StrGetToken(text);
            if (word.empty()) break;
            typed_.emplace_back(word);
            words_.emplace_back(word);
            cuUpperNameW(words_.back());
        }
        if (!words_.empty() && words_[0] == u"*JQT*") {
            words_.erase(words_.begin());
            typed_.erase(typed_.begin());
        } else if (!testFlag(TEST_ENABLEVS)) {
            return noCommand;
        }
        if (words_.empty()) return noCommand;
        const struct {
            Keyword keyword;
            std::uint16_t (Commands::*run)();
        } rows[] = {{{u"DEFINE", 3}, &Commands::define},
                    {{u"DELETE", 3}, &Commands::remove},
                    {{u"DUMP", 2}, &Commands::dump},
                    {{u"HELP", 1}, &Commands::tellHelp},
                    {{u"QUERY", 1}, &Commands::query},
                    {{u"RECLAIMSPACE", 9}, &Commands::reclaim},
                    {{u"REGISTER", 3}, &Commands::registerNode},
                    {{u"REMOVE", 3}, &Commands::removeNode},
                    {{u"ROLLBACK", 4}, &Commands::rollBack},
                    {{u"COMMIT", 6}, &Commands::commit},
                    {{u"SHOW", 2}, &Commands::show},
                    {{u"UPDATE", 3}, &Commands::define}};
        for (const auto& row : rows)
            if (is(0, row.keyword)) return (this->*row.run)();
        return noCommand;
    }

    bool endsOthers() const { return is(0, {u"ROLLBACK", 4}) || is(0, {u"COMMIT", 6}); }

private:
    bool is(std::size_t index, const Keyword& keyword) const {
        return index < words_.size() && StrAbbrevMatch(words_[index], keyword.word, keyword.least);
    }
    std::u16string word(std::size_t index) const { return index < words_.size() ? words_[index] : u""; }
    const PolicyWord* policyWord() const {
        const auto found =
            std::ranges::find_if(policyWords, [&](const PolicyWord& each) { return is(1, each.keyword); });
        return found == std::end(policyWords) ? nullptr : &*found;
    }
    PolicyNames names() const { return {word(2), word(3), word(4), word(5)}; }
    static std::size_t namesOf(LqEntry kind) {
        return static_cast<std::size_t>(kind) - static_cast<std::size_t>(LqEntry::domain) + 1;
    }

    Rc withPolicy(auto work) {
        return context_.withPolicy([&](lqDbNodeProxyDatabase& policy) -> Rc { return work(policy); });
    }
    std::vector<std::u16string> nodes() {
        std::vector<std::u16string> all;
        (void)withPolicy([&](lqDbNodeProxyDatabase& policy) { return policy.listNodes(all); });
        return all;
    }

    // Of a macro, what it has defined, changed and removed of the policy and of nodes.
    std::uint16_t rollBack() { return context_.endPolicyChanges(false).ok() ? done : failed; }
    std::uint16_t commit() { return context_.endPolicyChanges(true).ok() ? done : failed; }
    std::uint16_t show() {
        if (words_.size() < 3) return badArguments;
        return is(1, {u"VERSION", 4}) ? done : noCommand;
    }
    std::uint16_t tellHelp() {
        for (const std::u16string_view text : help) say_(text);
        return done;
    }

    std::uint16_t define() {
        const bool isNew = is(0, {u"DEFINE", 3});
        const PolicyWord* const what = policyWord();
        if (words_.size() < 2) return badArguments;
        if (!what) return noCommand;
        if (words_.size() < 2 + namesOf(what->kind)) return badArguments;
        for (std::size_t i = 2; i < std::min<std::size_t>(6, words_.size()); ++i)
            if (words_[i].find(u'=') != std::u16string::npos) return badArguments;
        if (what->kind == LqEntry::mgmtClass && word(4) == u"DEFAULT") return badArguments;
        PolicyValues values;
        values.backRetDays = what->kind == LqEntry::domain ? 30 : 0;
        values.active = what->kind == LqEntry::policySet;
        if (what->kind == LqEntry::copyGroup) values = groupValues();
        const Rc rc = withPolicy([&](lqDbNodeProxyDatabase& policy) {
            using Define = lqDbNodeProxyDatabase::Define;
            return policy.definePolicy(what->kind, names(), values,
                                       isNew ? Define::newOne : Define::existing);
        });
        return rc.ok() ? done : rc == rc::alreadyExists ? isThere : rc == rc::notFound ? isNotThere : failed;
    }

    // What makes no sense is passed over.
    PolicyValues groupValues() const {
        PolicyValues values;
        const struct {
            Keyword keyword;
            std::uint16_t& value;
            std::uint16_t least;
        } options[] = {{{u"VEREXISTS", 4}, values.verDataExists = 2, 1},
                       {{u"VERDELETED", 4}, values.verDataDeleted = 1, 0},
                       {{u"RETEXTRA", 4}, values.verRetainExtra = 30, 0},
                       {{u"RETONLY", 4}, values.verRetainOnly = 60, 0}};
        for (std::size_t i = 6; i < words_.size(); ++i) {
            const std::size_t equals = words_[i].find(u'=');
            if (equals == std::u16string::npos) continue;
            const std::u16string_view name = std::u16string_view(words_[i]).substr(0, equals);
            const std::u16string_view value = std::u16string_view(words_[i]).substr(equals + 1);
            const bool isNumber =
                !value.empty() && value.size() < 6 && value.find_first_not_of(u"0123456789") == value.npos;
            std::uint32_t number = lqNoLimit;
            if (!StrAbbrevMatch(value, u"NOLIMIT", 3)) {
                if (!isNumber) continue;
                number = 0;
                for (const char16_t digit : value) number = number * 10 + (digit - u'0');
            }
            for (const auto& option : options)
                if (StrAbbrevMatch(name, option.keyword.word, option.keyword.least) &&
                    number >= option.least && number <= lqNoLimit)
                    option.value = static_cast<std::uint16_t>(number);
        }
        return values;
    }

    std::uint16_t remove() {
        if (words_.size() < 2) return badArguments;
        if (is(1, {u"FILESPACE", 2})) return words_.size() < 4 ? badArguments : removeFileSpaces();
        const PolicyWord* const what = policyWord();
        if (!what) return noCommand;
        if (words_.size() < 2 + namesOf(what->kind)) return badArguments;
        const Rc rc = withPolicy(
            [&](lqDbNodeProxyDatabase& policy) { return policy.deletePolicy(what->kind, names()); });
        return rc.ok() ? done : failed;
    }

    std::uint16_t removeFileSpaces() {
        bool isOpen = false;
        const Rc rc = context_.withNode(word(2), [&](vsLqContext::Node& node) -> Rc {
            isOpen = true;
            std::vector<LqFileSpace> all;
            if (const Rc listed = node.fileSpaces.list(all); listed.failed()) return listed;
            for (const LqFileSpace& fileSpace : all) {
                if (word(3) != u"*" && StriCmp(fileSpace.name, word(3)) != 0) continue;
                if (const Rc removed = node.objects.removeAllOf(fileSpace.name); removed.failed())
                    return removed;
                if (const Rc removed = node.fileSpaces.remove(fileSpace.name); removed.failed())
                    return removed;
            }
            return {};
        });
        return !isOpen || rc.number() < 0 ? failed : static_cast<std::uint16_t>(rc.number());
    }

    std::uint16_t registerNode() {
        if (words_.size() < 3) return badArguments;
        if (!is(1, {u"NODE", 1})) return noCommand;
        if (!vsLqContext::isNodeName(word(2))) return failed;
        const Rc rc = withPolicy([&](lqDbNodeProxyDatabase& policy) {
            LqNode node;
            Rc changed = policy.findNode(word(2), node);
            if (changed.ok() || changed == rc::notFound) changed = policy.saveNode(word(2), node);
            return changed.ok() ? policy.addProxyRulesFor(word(2)) : changed;
        });
        return rc.ok() ? done : failed;
    }

    std::uint16_t removeNode() {
        if (words_.size() < 3) return badArguments;
        if (!is(1, {u"NODE", 1})) return noCommand;
        return withPolicy([&](lqDbNodeProxyDatabase& policy) { return policy.deleteNode(word(2)); }).ok()
                   ? done
                   : failed;
    }

    std::uint16_t query() {
        if (words_.size() < 2) return badArguments;
        const std::vector<std::u16string> all = nodes();
        if (all.empty()) return failed;
        if (is(1, {u"NODE", 1})) {
            say_(u"\nNodes\n-----------------------------------------\n");
            for (const std::u16string& node : all) say_(node + u'\n');
            return done;
        }
        if (is(1, {u"PROXY", 4})) return queryProxies();
        if (is(1, {u"FILESPACE", 2})) {
            say_(u"\nFilespaces (NODENAME -- FILESPACE)\n" + std::u16string(line));
            for (const std::u16string& node : all) {
                std::vector<LqFileSpace> fileSpaces;
                if (!word(2).empty() && word(2) != node) continue;
                context_.withEach(node, [&](LqDatabase& database) {
                    if (auto* const its = dynamic_cast<lqDbFilespaceDatabase*>(&database))
                        (void)its->list(fileSpaces);
                });
                for (const LqFileSpace& fileSpace : fileSpaces) say_(node + u" -- " + fileSpace.name + u'\n');
            }
            return done;
        }
        const PolicyWord* const what = policyWord();
        return what ? queryPolicy(*what) : badArguments;
    }

    std::uint16_t queryProxies() {
        std::vector<lqDbNodeProxyDatabase::ProxyRule> rules;
        if (withPolicy([&](lqDbNodeProxyDatabase& policy) { return policy.listProxyRules(rules); }).failed())
            return failed;
        say_(u"\nProxy Relationships (Target -- Agent)\n" + std::u16string(line));
        for (const auto& [target, agent] : rules) say_(target + u" -- " + agent + u'\n');
        return done;
    }

    std::uint16_t queryPolicy(const PolicyWord& what) {
        std::vector<PolicyEntry> entries;
        if (withPolicy([&](lqDbNodeProxyDatabase& policy) { return policy.listPolicy(entries); }).failed())
            return failed;
        say_(std::u16string(what.heading) + std::u16string(line));
        for (const PolicyEntry& entry : entries) {
            if (entry.kind != what.kind) continue;
            const std::u16string* const its[] = {&entry.names.domain, &entry.names.policySet,
                                                 &entry.names.mgmtClass, &entry.names.copyGroup};
            const std::size_t filters = what.kind == LqEntry::copyGroup ? 4 : 1;
            std::u16string text;
            bool matches = true;
            for (std::size_t i = 0; i < namesOf(what.kind); ++i) {
                matches &= i >= filters || word(2 + i).empty() || word(2 + i) == *its[i];
                text += (i > 0 ? u":" : u"") + *its[i];
            }
            const PolicyValues& values = entry.values;
            if (what.kind == LqEntry::copyGroup)
                text += formatText(u"::VERE=%u,VERD=%u,RETE=%u,RETO=%u", values.verDataExists,
                                   values.verDataDeleted, values.verRetainExtra, values.verRetainOnly);
            if (matches) say_(text + u'\n');
        }
        return done;
    }

    std::uint16_t reclaim() {
        say_(u"\nReclaiming space in the VSDB files, please wait...\n");
        const std::vector<std::u16string> all = nodes();
        if (withPolicy([](lqDbNodeProxyDatabase& policy) { return policy.dbReclaimSpace(); }).failed())
            return failed;
        for (const std::u16string& name : all)
            context_.withEach(name, [](LqDatabase& database) { (void)database.dbReclaimSpace(); });
        return done;
    }

    // Into the repository's own directory, whatever the name: a command from elsewhere chooses no path.
    std::uint16_t dump() {
        const std::u16string name = typed_.size() > 1 ? typed_[1] : u"VSDBDUMP.TXT";
        if (name.find_first_of(u"\\/:") != std::u16string::npos || name.starts_with(u'.'))
            return badArguments;
        const std::u16string path = context_.root() + u'\\' + name;
        say_(u"\nDumping KRV Client Virtual Server databases to file '" + toUtf16(typedPathOf(path)) +
             u"'...\n");
        FileHandle file;
        if (psFileOpen(file, path, GENERIC_WRITE, FILE_SHARE_READ, OPEN_ALWAYS).failed() ||
            psFileSeekEx(file, 0, SeekFrom::end).failed())
            return failed;
        Rc rc;
        const auto write = [&](const std::u16string& text) {
            const std::string bytes = toUtf8(text);
            if (rc.ok())
                rc = psFileWrite(file, {reinterpret_cast<const std::uint8_t*>(bytes.data()), bytes.size()});
        };
        const auto entries = [&](cacheObject& database) {
            lqDbControlRecord control;
            if (!readRecord(database.dbGetUserCtrlData(), control)) return rc::dbCorrupt;
            write(textOfControl(control));
            return database.dbQuery([&](std::u16string_view key, ByteView record) -> Rc {
                write(textOfEntry(control.type, key, record));
                return rc;
            });
        };
        // One that can't be opened is passed over.
        const std::vector<std::u16string> all = nodes();
        const Rc read = withPolicy([&](lqDbNodeProxyDatabase& policy) { return entries(policy); });
        for (const std::u16string& name : all)
            context_.withEach(name, [&](LqDatabase& database) { (void)entries(database); });
        return rc.ok() && read.ok() ? done : failed;
    }

    vsLqContext& context_;
    const std::function<void(std::u16string_view)>& say_;
    std::vector<std::u16string> words_, typed_;
};

}  // namespace

std::uint16_t ProcessAdminCommand(vsLqContext& context, const Secret& command,
                                  const std::function<void(std::u16string_view)>& say) {
    Commands commands(context, say);
    const std::uint16_t result = commands.run(toUtf16(command.reveal()));
    // Programs end what has failed, or a macro, by themselves: nobody has typed that.
    if (commands.endsOthers() && result == done) return result;
    say(result == done ? u"\nCommand completed successfully.\n" : u'\n' + whyFailed(result) + u'\n');
    return result;
}

}  // namespace zar
