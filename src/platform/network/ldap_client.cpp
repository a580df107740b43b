/*
 * Talks to an LDAP server through a libldap that is looked up at run time, so the types and
 * constants it needs are declared here by hand. LdapClient::functions loads the table of function
 * pointers once, and connect reports noLibrary when that fails. connect makes the session that the
 * other operations use; without one they answer serverDown. search does the real work, page by
 * page, and turns the library's messages into LdapEntry copies, while read is a search for one
 * object. Changes pass through Modifications, which lends the caller's strings to the library, so
 * those must stay unchanged until the call returns. Methods that talk to the server hold a
 * NoPipeSignal meanwhile.
 */
#include "platform/network/ldap_client.h"

#include <dlfcn.h>
#include <strings.h>

#include <algorithm>
#include <memory>
#include <utility>

#include "platform/network/no_pipe_signal.h"

namespace zar {
namespace {

// --- What the library expects, in its own names ---

using LDAP = void;
using LDAPMessage = void;
using BerElement = void;

// Bytes with a count, not ended by a zero. This and the next two structs cross into the library as
// they are, so the order and width of their fields must match its own.
struct berval {
    unsigned long bv_len;
    char* bv_val;
};
struct LDAPControl {
    char* ldctl_oid;
    berval ldctl_value;
    char ldctl_iscritical;
};
struct LDAPMod {
    int mod_op;
    char* mod_type;
    berval** mod_bvalues;
};

// The library's own numbers. No header of it is included, so the compiler can't notice a wrong
// one.
constexpr int optionVersion = 0x11, optionReferrals = 0x08, optionDiagnosis = 0x32, optionResult = 0x31,
              optionTimeLimit = 0x5002;
// Added to the kind of a change, it tells the library to read counted bytes, so that values may
// hold zeros. A replace goes out as 2 | 0x80 = 0x82.
constexpr int binaryValues = 0x80;
constexpr const char* showDeletedControl = "1.2.840.113556.1.4.417";
constexpr const char* pagesControl = "1.2.840.113556.1.4.319";
constexpr int endOfSearch = 0x65;  // a kind of message
// Holds for each wait, not for a whole search: one of many pages may take longer in all.
constexpr long longestWait = 120;  // seconds for an answer

// Borrows the bytes: the result is good only while their owner lives and doesn't change. The cast
// is there because the library's struct has no const, though it only reads what is passed this
// way.
berval view(std::string_view bytes) {
    return {static_cast<unsigned long>(bytes.size()), const_cast<char*>(bytes.data())};
}

// The lists of pointers that the library wants, over attributes that stay where they are.
class Modifications {
public:
    // Keeps pointers to `name` and to the bytes of `values`, so both must outlive this object's
    // use; temporaries won't do.
    void add(int kind, const std::string& name, const std::vector<std::string>& values) {
        Row& row = *rows_.emplace_back(std::make_unique<Row>());
        for (const std::string& value : values) row.values.push_back(view(value));
        // A second loop, because the first may move the array while it grows, which would leave
        // earlier pointers dangling.
        for (berval& value : row.values) row.pointers.push_back(&value);
        row.pointers.push_back(nullptr);
        // Without values the list is null rather than empty, which for a removal means the whole
        // attribute.
        row.modification = {kind | binaryValues, const_cast<char*>(name.c_str()),
                            values.empty() ? nullptr : row.pointers.data()};
    }
    // Builds the list anew, ended by null as the library expects. The pointer belongs to this
    // object and is good until the next get.
    LDAPMod** get() {
        pointers_.clear();
        for (const std::unique_ptr<Row>& row : rows_) pointers_.push_back(&row->modification);
        pointers_.push_back(nullptr);
        return pointers_.data();
    }

private:
    // One change with all that it points to: `modification` refers to `pointers`, and these to
    // `values`, so neither vector may change once add is done.
    struct Row {
        LDAPMod modification;
        std::vector<berval> values;
        std::vector<berval*> pointers;
    };
    std::vector<std::unique_ptr<Row>> rows_;
    std::vector<LDAPMod*> pointers_;
};

}  // namespace

// The signatures must agree with the library's: dlsym gives bare addresses, so a wrong parameter
// shows up only when the call goes astray. A new function needs a field here and a line in load.
struct LdapClient::Functions {
    int (*initialize)(LDAP** session, const char* url);
    int (*set_option)(LDAP* session, int option, const void* value);
    int (*get_option)(LDAP* session, int option, void* value);
    int (*start_tls_s)(LDAP* session, LDAPControl** ofServer, LDAPControl** ofClient);
    int (*sasl_bind_s)(LDAP* session, const char* dn, const char* mechanism, berval* credentials,
                       LDAPControl**, LDAPControl**, berval** answer);
    int (*unbind_ext_s)(LDAP* session, LDAPControl**, LDAPControl**);
    int (*search_ext)(LDAP* session, const char* base, int scope, const char* filter, char** attributes,
                      int typesOnly, LDAPControl** ofServer, LDAPControl** ofClient, timeval* longest,
                      int sizeLimit, int* asked);
    int (*result)(LDAP* session, int asked, int all, timeval* longest, LDAPMessage** answer);
    int (*abandon_ext)(LDAP* session, int asked, LDAPControl**, LDAPControl**);
    int (*modify_ext_s)(LDAP* session, const char* dn, LDAPMod** changes, LDAPControl**, LDAPControl**);
    int (*add_ext_s)(LDAP* session, const char* dn, LDAPMod** attributes, LDAPControl**, LDAPControl**);
    int (*delete_ext_s)(LDAP* session, const char* dn, LDAPControl**, LDAPControl**);
    int (*rename_s)(LDAP* session, const char* dn, const char* name, const char* parent, int deleteOld,
                    LDAPControl**, LDAPControl**);
    LDAPMessage* (*first_entry)(LDAP* session, LDAPMessage* answer);
    LDAPMessage* (*next_entry)(LDAP* session, LDAPMessage* entry);
    char* (*get_dn)(LDAP* session, LDAPMessage* entry);
    char* (*first_attribute)(LDAP* session, LDAPMessage* entry, BerElement** place);
    char* (*next_attribute)(LDAP* session, LDAPMessage* entry, BerElement* place);
    berval** (*get_values_len)(LDAP* session, LDAPMessage* entry, const char* attribute);
    void (*value_free_len)(berval** values);
    int (*msgfree)(LDAPMessage* answer);
    void (*memfree)(void* memory);
    int (*parse_result)(LDAP* session, LDAPMessage* answer, int* result, char** dn, char** text,
                        char*** referrals, LDAPControl*** controls, int freeIt);
    int (*create_page_control)(LDAP* session, int size, berval* cookie, int critical, LDAPControl** control);
    LDAPControl* (*control_find)(const char* oid, LDAPControl** controls, LDAPControl*** next);
    int (*parse_pageresponse_control)(LDAP* session, LDAPControl* control, int* count, berval* cookie);
    void (*control_free)(LDAPControl* control);
    void (*controls_free)(LDAPControl** controls);
    char* (*err2string)(int result);
    void (*berFree)(BerElement* element, int freeBuffer);

    bool load() {
        void* library = nullptr;
        // The first name that opens wins, and the rest are passed over. The library is never
        // closed, since the pointers taken from it serve until the process ends.
        for (const char* const name : {"libldap-2.5.so.0", "libldap.so.2", "libldap-2.4.so.2"})
            if (!library) library = dlopen(name, RTLD_NOW | RTLD_LOCAL);
        if (!library) return false;
        // The type to cast to comes from the field itself, so it is written down only once.
        const auto take = [library](auto& function, const char* name) {
            function = reinterpret_cast<std::remove_reference_t<decltype(function)>>(dlsym(library, name));
            return function != nullptr;
        };
        // All or nothing: one missing name makes load fail, so that callers need not test single
        // pointers.
        return take(initialize, "ldap_initialize") && take(set_option, "ldap_set_option") &&
               take(get_option, "ldap_get_option") && take(start_tls_s, "ldap_start_tls_s") &&
               take(sasl_bind_s, "ldap_sasl_bind_s") && take(unbind_ext_s, "ldap_unbind_ext_s") &&
               take(search_ext, "ldap_search_ext") && take(result, "ldap_result") &&
               take(abandon_ext, "ldap_abandon_ext") && take(modify_ext_s, "ldap_modify_ext_s") &&
               take(add_ext_s, "ldap_add_ext_s") && take(delete_ext_s, "ldap_delete_ext_s") &&
               take(rename_s, "ldap_rename_s") && take(first_entry, "ldap_first_entry") &&
               take(next_entry, "ldap_next_entry") && take(get_dn, "ldap_get_dn") &&
               take(first_attribute, "ldap_first_attribute") && take(next_attribute, "ldap_next_attribute") &&
               take(get_values_len, "ldap_get_values_len") && take(value_free_len, "ldap_value_free_len") &&
               take(msgfree, "ldap_msgfree") && take(memfree, "ldap_memfree") &&
               take(parse_result, "ldap_parse_result") &&
               take(create_page_control, "ldap_create_page_control") &&
               take(control_find, "ldap_control_find") &&
               take(parse_pageresponse_control, "ldap_parse_pageresponse_control") &&
               take(control_free, "ldap_control_free") && take(controls_free, "ldap_controls_free") &&
               take(err2string, "ldap_err2string") && take(berFree, "ber_free");
    }

    // Copies everything out of the message, so the entry stays good after msgfree.
    LdapEntry entryOf(LDAP* session, LDAPMessage* message) const {
        LdapEntry entry;
        if (char* const dn = get_dn(session, message)) {
            entry.dn = dn;
            memfree(dn);
        }
        // The library's place in the list of attributes. Going on needs this and not the last
        // name, which is why each name can be freed at the end of its round.
        BerElement* place = nullptr;
        for (char* name = first_attribute(session, message, &place); name;
             name = next_attribute(session, message, place)) {
            LdapAttribute& attribute = entry.attributes.emplace_back();
            attribute.name = name;
            if (berval** const values = get_values_len(session, message, name)) {
                for (berval** value = values; *value; ++value)
                    attribute.values.emplace_back((*value)->bv_val, (*value)->bv_len);
                value_free_len(values);
            }
            memfree(name);
        }
        // The 0 leaves the buffer alone: it belongs to the message, which msgfree releases later.
        if (place) berFree(place, 0);
        return entry;
    }

    // What the server says of a search, and where its next page begins: empty after the last one.
    int endPage(LDAP* session, LDAPMessage* answer, std::string& cookie) const {
        // Cleared first, so that on a failure, or when the server sends no page control, the
        // cookie is empty and search asks for no further page.
        cookie.clear();
        int answered = 0;
        LDAPControl** given = nullptr;
        // The last 0 keeps the message, since search still reads its entries afterwards.
        const int read = parse_result(session, answer, &answered, nullptr, nullptr, nullptr, &given, 0);
        // Two kinds of failure share the return value: `read` when the answer couldn't be parsed,
        // else the code the server gave.
        if (read != 0 || !given) return read != 0 ? read : answered;
        LDAPControl* const paged = control_find(pagesControl, given, nullptr);
        berval next{0, nullptr};
        if (paged && parse_pageresponse_control(session, paged, nullptr, &next) == 0 && next.bv_val) {
            cookie.assign(next.bv_val, next.bv_len);
            memfree(next.bv_val);
        }
        controls_free(given);
        return answered;
    }

    int lastResult(LDAP* session) const {
        int code = 0;
        get_option(session, optionResult, &code);
        // The caller already knows that something failed, so a stored 0 must not pass for success.
        return code != 0 ? code : ldapResult::serverDown;
    }
};

const LdapClient::Functions* LdapClient::functions() {
    // Loaded on the first call, once even if several threads come together. A failure is kept too:
    // a library installed later is found only after a restart.
    static const struct Loaded {
        Loaded() : isThere(functions.load()) {}
        // Must stand before `isThere`: members are set up in this order, and load, which runs for
        // `isThere`, fills the table. The other way round, the braces would clear it again.
        Functions functions{};
        bool isThere;
    } loaded;
    return loaded.isThere ? &loaded.functions : nullptr;
}

const LdapAttribute* LdapEntry::find(std::string_view name) const {
    const auto same = [name](const LdapAttribute& attribute) {
        // Lengths are compared first, as strncasecmp alone would take "cn" for the start of "cnx".
        return attribute.name.size() == name.size() &&
               strncasecmp(attribute.name.data(), name.data(), name.size()) == 0;
    };
    const auto found = std::ranges::find_if(attributes, same);
    return found == attributes.end() ? nullptr : &*found;
}

// A missing attribute and an empty first value look the same here; find tells them apart. The view
// points into the entry and must not outlive it.
std::string_view LdapEntry::value(std::string_view name) const {
    const LdapAttribute* const attribute = find(name);
    return attribute && !attribute->values.empty() ? std::string_view(attribute->values.front())
                                                   : std::string_view();
}

LdapClient::~LdapClient() {
    const NoPipeSignal none;
    // A session exists only if connect found the library, so functions() isn't null here.
    if (session_) functions()->unbind_ext_s(session_, nullptr, nullptr);
}

int LdapClient::connect(const std::string& url, const std::string& user, std::string_view password) {
    const Functions* const library = functions();
    if (!library) return ldapResult::noLibrary;
    const NoPipeSignal none;
    // The member is emptied along with the old session, so a failure further on can't leave it
    // pointing at one that has ended.
    if (session_) library->unbind_ext_s(std::exchange(session_, nullptr), nullptr, nullptr);
    // Only prepares the session; the connection is opened by the first operation. Without a user,
    // 0 from connect therefore doesn't show that the server can be reached.
    if (const int result = library->initialize(&session_, url.c_str())) return result;
    constexpr int version = 3;
    constexpr timeval limit{longestWait, 0};
    library->set_option(session_, optionVersion, &version);
    library->set_option(session_, optionReferrals, nullptr);  // "off": other servers are not asked
    library->set_option(session_, optionTimeLimit, &limit);
    if (user.empty()) return 0;
    // "ldaps:" and "ldapi:" don't match, as their fifth letter isn't a colon. When TLS can't be
    // started, the return comes before the password is sent.
    if (url.starts_with("ldap:"))
        if (const int result = library->start_tls_s(session_, nullptr, nullptr)) return result;
    berval credentials = view(password);
    return library->sasl_bind_s(session_, user.c_str(), nullptr, &credentials, nullptr, nullptr, nullptr);
}

int LdapClient::search(const LdapQuestion& question, const std::function<bool(LdapEntry&)>& take) {
    if (!session_) return ldapResult::serverDown;
    const NoPipeSignal none;
    const Functions& library = *functions();
    // The 1 marks it critical: a server that doesn't know the control must refuse the search
    // instead of silently leaving deleted objects out.
    LDAPControl showDeleted{const_cast<char*>(showDeletedControl), {0, nullptr}, 1};
    std::vector<char*> attributes;
    for (const std::string& name : question.attributes) attributes.push_back(const_cast<char*>(name.c_str()));
    attributes.push_back(nullptr);
    std::string cookie;
    // One round for each page. With 2500 matches and a page size of 1000, a server that fills its
    // pages gives 1000, 1000 and 500, and the cookie after the third is empty.
    do {
        berval place = view(cookie);
        LDAPControl* page = nullptr;
        // The 0 makes paging optional: a server without it may ignore the control and send
        // everything at once, and the missing cookie then ends the loop.
        if (const int result = library.create_page_control(session_, question.pageSize,
                                                           cookie.empty() ? nullptr : &place, 0, &page))
            return result;
        LDAPControl* controls[] = {page, question.deletedToo ? &showDeleted : nullptr, nullptr};
        int asked = 0;
        int result = library.search_ext(session_, question.base.c_str(), static_cast<int>(question.scope),
                                        question.filter.c_str(),
                                        question.attributes.empty() ? nullptr : attributes.data(), 0,
                                        controls, nullptr, nullptr, question.most, &asked);
        // The request has been encoded by now, so the control can go, whether or not the search
        // was sent.
        library.control_free(page);
        for (bool isLast = false; result == 0 && !isLast;) {
            timeval longest{longestWait, 0};
            LDAPMessage* answer = nullptr;
            // Either waits for the whole page, or takes one message at a time when `oneByOne` is
            // set.
            const int kind = library.result(session_, asked, !question.oneByOne, &longest, &answer);
            // 0 means that time ran out, less than 0 an error. The search is abandoned, so that
            // late answers don't pile up in a session that is used further.
            if (kind <= 0) {
                result = kind == 0 ? ldapResult::timeout : library.lastResult(session_);
                library.abandon_ext(session_, asked, nullptr, nullptr);
                break;
            }
            isLast = !question.oneByOne || kind == endOfSearch;
            if (isLast) result = library.endPage(session_, answer, cookie);
            bool goesOn = result == 0;
            // A page that ends in a failure gives none of its entries to `take`; with `oneByOne`,
            // those that came before have been given already. Messages without an entry just pass
            // through.
            for (LDAPMessage* entry = goesOn ? library.first_entry(session_, answer) : nullptr;
                 entry && goesOn; entry = library.next_entry(session_, entry)) {
                LdapEntry found = library.entryOf(session_, entry);
                goesOn = take(found);
            }
            // Only after the loop, because the entries are parts of this message.
            library.msgfree(answer);
            if (goesOn || result != 0) continue;
            // `take` has enough. The server may still be sending unless this was the last message,
            // so it is told to stop; to the caller this is success.
            if (!isLast) library.abandon_ext(session_, asked, nullptr, nullptr);
            return 0;
        }
        if (result != 0) return result;
    } while (!cookie.empty());
    return 0;
}

int LdapClient::read(const std::string& dn, LdapEntry& entry, bool deletedToo) {
    bool isThere = false;
    // `entry` stays as it was unless an object is found. A search can succeed without finding any,
    // which becomes noSuchObject below.
    const int result =
        search({.base = dn, .scope = LdapScope::object, .deletedToo = deletedToo}, [&](LdapEntry& found) {
            entry = std::move(found);
            return isThere = true;
        });
    return result != 0 || isThere ? result : ldapResult::noSuchObject;
}

// All changes go in one request, which the server carries out as a whole or not at all, in the
// order given.
int LdapClient::modify(const std::string& dn, const std::vector<LdapChange>& changes, bool deletedToo) {
    if (!session_) return ldapResult::serverDown;
    const NoPipeSignal none;
    Modifications modifications;
    for (const LdapChange& change : changes)
        modifications.add(static_cast<int>(change.kind), change.attribute, change.values);
    LDAPControl showDeleted{const_cast<char*>(showDeletedControl), {0, nullptr}, 1};
    LDAPControl* controls[] = {deletedToo ? &showDeleted : nullptr, nullptr};
    return functions()->modify_ext_s(session_, dn.c_str(), modifications.get(), controls, nullptr);
}

int LdapClient::add(const LdapEntry& entry) {
    if (!session_) return ldapResult::serverDown;
    const NoPipeSignal none;
    Modifications modifications;
    // The kind 0 has no meaning of its own when an object is added; what counts is the flag for
    // counted bytes that goes with it.
    for (const LdapAttribute& attribute : entry.attributes)
        modifications.add(0, attribute.name, attribute.values);
    return functions()->add_ext_s(session_, entry.dn.c_str(), modifications.get(), nullptr, nullptr);
}

// Takes away a single object, not a tree: the protocol allows this only for one with nothing below
// it.
int LdapClient::remove(const std::string& dn) {
    if (!session_) return ldapResult::serverDown;
    const NoPipeSignal none;
    return functions()->delete_ext_s(session_, dn.c_str(), nullptr, nullptr);
}

int LdapClient::rename(const std::string& dn, const std::string& relativeName, const std::string& parent) {
    if (!session_) return ldapResult::serverDown;
    const NoPipeSignal none;
    // The 1 drops the old name's value from the object: after "cn=anna" becomes "cn=eva", "anna"
    // is no longer among its cn values.
    return functions()->rename_s(session_, dn.c_str(), relativeName.c_str(), parent.c_str(), 1, nullptr,
                                 nullptr);
}

// The server's own words belong to the session's latest operation, not to `result`, so ask before
// doing anything else with the client.
std::string LdapClient::problem(int result) const {
    const Functions* const library = functions();
    if (!library) return "no LDAP library is installed";
    std::string text = library->err2string(result);
    char* more = nullptr;
    if (session_ && library->get_option(session_, optionDiagnosis, &more) == 0 && more) {
        if (*more) (text += ": ") += more;
        // This text is a copy that we own; the one from err2string belongs to the library and is
        // not freed.
        library->memfree(more);
    }
    return text;
}

}  // namespace zar
