// Makes a message repository from a catalogue: make_messages english.txt qveenu.txt
#include <fstream>
#include <iostream>
#include <sstream>

#include "base/messages/catalogue.h"

int main(int argc, char** argv) {
    if (argc != 3) {
        std::cerr << "usage: make_messages CATALOGUE REPOSITORY\n";
        return 2;
    }
    std::ifstream in(argv[1]);
    std::stringstream text;
    text << in.rdbuf();
    if (!in) {
        std::cerr << argv[1] << " cannot be read\n";
        return 1;
    }
    zar::Catalogue catalogue = zar::readCatalogue(text.str());
    const std::vector<std::uint8_t> bytes = zar::buildRepository(catalogue);
    for (const std::string& error : catalogue.errors) std::cerr << argv[1] << ", " << error << "\n";
    if (!catalogue.errors.empty()) return 1;

    std::ofstream out(argv[2], std::ios::binary | std::ios::trunc);
    out.write(reinterpret_cast<const char*>(bytes.data()), static_cast<std::streamsize>(bytes.size()));
    if (!out.flush()) {
        std::cerr << argv[2] << " cannot be written\n";
        return 1;
    }
}
