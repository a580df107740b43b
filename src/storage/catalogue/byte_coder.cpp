#include "storage/catalogue/byte_coder.h"

namespace zar {

ByteModels::Model& ByteModels::modelOf(std::size_t place) {
    std::unique_ptr<Model>& model = models_[place];
    if (!model) {
        model = std::make_unique<Model>();
        model->fill(1 << 15);
    }
    return *model;
}

void ByteModels::narrow(std::uint16_t& chance, bool bit, std::uint32_t middle) {
    constexpr unsigned pace = 4;  // slower ones learn less from the few objects of a transaction
    if (bit) {
        high_ = middle;
        chance = static_cast<std::uint16_t>(chance + ((0xFFFF - chance) >> pace));
    } else {
        low_ = middle + 1;
        chance = static_cast<std::uint16_t>(chance - (chance >> pace));
    }
}

void ByteEncoder::put(std::uint8_t byte, std::size_t place) {
    Model& model = modelOf(place);
    std::size_t before = 1;
    for (int i = 7; i >= 0; --i) {
        const bool bit = byte >> i & 1;
        narrow(model[before], bit, middleFor(model[before]));
        before = before << 1 | static_cast<std::size_t>(bit);
        for (; isSettled(); shift()) bytes_.push_back(static_cast<std::uint8_t>(high_ >> 24));
    }
}

ByteDecoder::ByteDecoder(std::size_t places, ByteView bytes) : ByteModels(places), bytes_(bytes) {
    for (int i = 0; i < 4; ++i) fetch();
}

void ByteDecoder::fetch() {
    code_ = code_ << 8 | (bytes_.empty() ? 0U : bytes_.front());
    if (!bytes_.empty()) bytes_ = bytes_.subspan(1);
}

std::uint8_t ByteDecoder::take(std::size_t place) {
    Model& model = modelOf(place);
    std::size_t before = 1;
    while (before < 0x100) {
        const std::uint32_t middle = middleFor(model[before]);
        const bool bit = code_ <= middle;
        narrow(model[before], bit, middle);
        before = before << 1 | static_cast<std::size_t>(bit);
        for (; isSettled(); shift()) fetch();
    }
    return static_cast<std::uint8_t>(before);
}

}  // namespace zar
