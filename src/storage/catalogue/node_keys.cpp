/*
 * Derives what signing on needs from the vault's marks: the salt, a node's ticket, the salted key
 * and the server's number. The code here stores only the number, as the same vault gives the same
 * marks again.
 */
#include "storage/catalogue/node_keys.h"

#include "platform/text/text.h"
#include "reduction/cipher.h"
#include "reduction/digest.h"
#include "session/sign_on/salted_key.h"

namespace zar {
namespace {

// Marks of no container.
constexpr std::uint32_t saltMark = 0xFFFF'FFFF, ticketMark = 0xFFFF'FFFE, nameMark = 0xFFFF'FFFD;

}  // namespace

Rc saltOf(const KeyVault& vault, verb::KeySalt& salt) {
    return vault.mark(saltMark, salt);
}

Secret ticketFor(const KeyVault& vault, std::string_view node) {
    std::array<std::uint8_t, 16> mark;
    if (vault.mark(ticketMark, mark).failed()) return {};
    std::vector<std::uint8_t> whole(mark.begin(), mark.end());
    whole.insert(whole.end(), node.begin(), node.end());
    Sha256Value ticket;
    if (digestOf(DigestType::sha256, whole, ticket).failed()) return {};
    // The first 16 bytes of a digest over the mark and the node's name.
    return Secret(std::span<const std::uint8_t>(ticket).first(mark.size()));
}

bool isSalted(const Secret& keys) {
    // Told apart by length alone: the record of makeNodeKeys holds a key of this size and another
    // one before it.
    return keys.size() == cryptoKeySize(cipher::aes128);
}

bool isOwnKey(const Secret& keys) {
    return !OwnKey::fromRecord(keys).key.empty();
}

Rc saltedNodeKey(const KeyVault& vault, std::string_view node, const Secret& keys, Secret& key) {
    if (isSalted(keys)) {
        key = keys;
        return {};
    }
    verb::KeySalt salt;
    SaltedKey made;
    Rc rc = saltOf(vault, salt);
    // Made of the AES key in the record, so the password itself isn't needed.
    if (rc.ok()) rc = makeSaltedKey(nodeKey(keys, cipher::aes128), salt, toUtf16(node), made);
    key = made.key;
    return rc;
}

Rc nameServer(const KeyVault& vault, SqlDatabase& sql) {
    std::array<std::uint8_t, 16> mark;
    if (const Rc rc = vault.mark(nameMark, mark); rc.failed()) return rc;
    std::int64_t number = 0;
    // The first byte is the highest; 30 bits are kept below, and a number that is there already
    // stays.
    for (const std::uint8_t byte : std::span(mark).first(4)) number = number << 8 | byte;
    return sql.run("INSERT OR IGNORE INTO facts VALUES('server', ?)", number & 0x3FFFFFFF);
}

bool isPasswordOf(const KeyVault& vault, std::string_view node, const Secret& keys, const Secret& password) {
    Secret wanted;
    Rc rc = makeNodeKeys(password, wanted);
    // `wanted` is read and replaced in one call: saltedNodeKey sets `key` only when it has done
    // with `keys`.
    if (rc.ok() && isSalted(keys)) rc = saltedNodeKey(vault, node, wanted, wanted);
    return rc.ok() && wanted == keys;
}

}  // namespace zar
