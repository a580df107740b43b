/*
 * Keeps the proxy lines of the settings as facts in the catalogue, each with the highest node
 * number of the time when it was entered. enactProxies() compares the lines with the stored facts
 * and writes only what came or went. actingNodes() turns the facts back into pairs of nodes and
 * leaves out those with a node that is newer than its line. mayActFor() looks for one pair among
 * them.
 */
#include "storage/catalogue/proxy_rights.h"

#include <algorithm>
#include <set>

#include "base/codes.h"
#include "platform/text/text.h"

namespace zar {
namespace {

// A line is the fact "proxy", agent, target and its number among equal ones, with tabs between them. Its
// value is the last node that there was then: later ones have higher numbers.
constexpr std::string_view prefix = "proxy\t";

// Equal lines get the numbers 1, 2 and so on: A for B written twice gives two names that end in 1
// and 2. The second is a new fact with a later last node, and so a repeated line counts anew.
std::set<std::string> factsFor(std::span<const ProxyRight> lines) {
    std::set<std::string> names;
    for (const ProxyRight& line : lines) {
        const std::string pair = std::string(prefix) + toUtf8(line.agent) + '\t' + toUtf8(line.target) + '\t';
        int number = 1;
        while (!names.insert(pair + std::to_string(number)).second) ++number;
    }
    return names;
}

struct Line {
    std::string name;
    std::int64_t lastNode = 0;
};

Rc readLines(SqlDatabase& sql, std::vector<Line>& lines) {
    // The line feed is the character right after the tab, so the range holds just the names that
    // begin with the prefix and have something behind it.
    SqlRows rows = sql.query("SELECT name, value FROM facts WHERE name > 'proxy\t' AND name < 'proxy\n'");
    while (rows.next()) lines.push_back({std::string(rows.text(0)), rows.number(1)});
    return rows.result();
}

}  // namespace

Rc actingNodes(ObjectCatalogue& catalogue, std::vector<ActingNode>& acting) {
    std::vector<Line> lines;
    if (const Rc rc = readLines(catalogue.sql(), lines); rc.failed()) return rc;
    for (const Line& line : lines) {
        // In "proxy\tA\tB\t1" the prefix takes 6 characters, middle is 7 and end is 9: the agent
        // is "A", the target the one character from 8 on.
        const std::size_t middle = line.name.find('\t', prefix.size()), end = line.name.rfind('\t');
        StoredNode agent, target;
        Rc rc = catalogue.findNode(line.name.substr(prefix.size(), middle - prefix.size()), agent);
        if (rc.ok()) rc = catalogue.findNode(line.name.substr(middle + 1, end - middle - 1), target);
        // A line may name a node that does not exist. It gives nothing for now, and the other
        // lines still count.
        if (rc == rc::notFound) continue;
        if (rc.failed()) return rc;
        const auto isIt = [&](const ActingNode& one) {
            return one.agent == agent.id && one.target == target.id;
        };
        // With lastNode 5, nodes 3 and 4 make a pair, 3 and 7 do not: 7 came after the line. Equal
        // lines can give the same pair, which is entered once.
        if (std::max(agent.id, target.id) <= line.lastNode && std::ranges::none_of(acting, isIt))
            acting.push_back({agent.id, target.id, agent.name});
    }
    return {};
}

bool mayActFor(ObjectCatalogue& catalogue, std::int64_t agent, std::int64_t target) {
    std::vector<ActingNode> acting;
    return actingNodes(catalogue, acting).ok() && std::ranges::any_of(acting, [&](const ActingNode& one) {
               return one.agent == agent && one.target == target;
           });
}

Rc enactProxies(ObjectCatalogue& catalogue, std::span<const ProxyRight> lines) {
    SqlDatabase& sql = catalogue.sql();
    std::vector<Line> known;
    if (const Rc rc = readLines(sql, known); rc.failed()) return rc;
    std::set<std::string> isNew = factsFor(lines);
    // Afterwards known holds the facts whose lines are gone, and isNew the lines without a fact.
    // What is in both stays untouched and keeps its old last node.
    std::erase_if(known, [&](const Line& line) { return isNew.erase(line.name) != 0; });
    if (known.empty() && isNew.empty()) return {};
    SqlTransaction transaction(sql);
    if (transaction.begun().failed()) return transaction.begun();
    for (const Line& gone : known) {
        // Of equal lines the one that stays gives what all of them gave.
        const std::string first = gone.name.substr(0, gone.name.rfind('\t') + 1) + '1';
        // If number 2 with the value 9 goes and number 1 has 5, number 1 gets 9. This must come
        // before the DELETE. If number 1 goes as well, the raised value goes with it.
        Rc rc = sql.run("UPDATE facts SET value = max(value, ?) WHERE name = ?", gone.lastNode, first);
        if (rc.ok()) rc = sql.run("DELETE FROM facts WHERE name = ?", gone.name);
        if (rc.failed()) return rc;
    }
    for (const std::string& name : isNew) {
        // The last node is the greater of the highest id in the table and the fact 'lastNode';
        // what is absent counts as 0.
        const Rc rc = sql.run(
            "INSERT OR IGNORE INTO facts SELECT ?, max(ifnull((SELECT max(id) FROM nodes), 0), "
            "ifnull((SELECT value FROM facts WHERE name = 'lastNode'), 0))",
            name);
        if (rc.failed()) return rc;
    }
    return transaction.commit();
}

}  // namespace zar
