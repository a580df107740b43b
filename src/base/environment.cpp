/*
 * Reads a fixed table of environment variables into an Environment, strips one pair of quotes from
 * each value and traces the outcome.
 */
#include "base/environment.h"

#include "base/trace/trace.h"
#include "platform/system_info.h"

namespace zar {
namespace {

// Ties a variable's name to the member that receives it, so a further variable needs only a member
// and a row in the table.
struct Variable {
    const char16_t* name;
    std::optional<std::u16string> Environment::*value;
};

constexpr Variable variables[] = {
    {u"ZAR_LOG", &Environment::zarLog},         {u"ZAR_DIR", &Environment::zarDir},
    {u"ZAR_CONFIG", &Environment::zarConfig},   {u"LANG", &Environment::lang},
    {u"ZARI_LOG", &Environment::zariLog},       {u"ZARI_DIR", &Environment::zariDir},
    {u"ZARI_CONFIG", &Environment::zariConfig}, {u"ZARODBC_CONFIG", &Environment::zarOdbcConfig},
    {u"ZARODBC_DIR", &Environment::zarOdbcDir}, {u"ZARODBC_LOG", &Environment::zarOdbcLog},
    {u"ZARG_DIR", &Environment::zargDir},       {u"ZAR_CDP", &Environment::zarCdp},
};

}  // namespace

Environment envLoadVars() {
    Environment environment;
    for (const Variable& variable : variables) {
        auto value = environmentVariable(variable.name);
        // At least two characters are required, so that a lone quote is not taken for a pair. A
        // value of just two quotes becomes an empty string, which still counts as set.
        const bool quoted = value && value->size() >= 2 && value->front() == value->back() &&
                            (value->front() == u'"' || value->front() == u'\'');
        if (quoted) value = value->substr(1, value->size() - 2);
        ZAR_TRACE(TR_GENERAL, "%s: \"%s\"", variable.name, value ? value->c_str() : u"NULL");
        environment.*variable.value = std::move(value);
    }
    return environment;
}

}  // namespace zar
