#include "base/digest.h"

#include <numeric>

#include <gtest/gtest.h>

#include "base/signature.h"

using namespace qv;

TEST(Digest, ShaAndMd5) {
    EXPECT_EQ(hex(sha1("")), "da39a3ee5e6b4b0d3255bfef95601890afd80709");
    EXPECT_EQ(hex(sha1("abc")), "a9993e364706816aba3e25717850c26c9cd0d89d");
    EXPECT_EQ(hex(sha256("")), "e3b0c44298fc1c149afbf4c8996fb92427ae41e4649b934ca495991b7852b855");
    EXPECT_EQ(hex(sha256("abc")), "ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad");

    EXPECT_EQ(hex(md5("abc")), "900150983cd24fb0d6963f7d28e17f72");

    Sha1 pieces;
    for (int i = 0; i < 1000; ++i) pieces.update(std::string(1000, 'a'));
    EXPECT_EQ(hex(pieces.finish()), "34aa973cd4c4daa4f61eeb2bdbad27316534016f");
    EXPECT_EQ(pieces.update("abc").finish(), sha1("abc"));
}

TEST(Digest, SipHash) {
    Bytes bytes(15);
    std::iota(bytes.begin(), bytes.end(), std::uint8_t{0});
    const std::uint64_t key0 = 0x0706050403020100, key1 = 0x0f0e0d0c0b0a0908;
    EXPECT_EQ(SipHash24(key0, key1).update(bytes).finish(), 0xa129ca6149be45e5);
    EXPECT_EQ(SipHash24(key0, key1).finish(), 0x726fdb47dd0e0e31);

    EXPECT_EQ(SipHash13().update("hello world!").finish(), 839851713330019024u);

    // How the bytes arrive makes no difference.
    SipHash13 pieces;
    for (std::size_t begin = 0, length = 0; begin < bytes.size(); begin += length, ++length)
        pieces.update(ByteView(bytes).subspan(begin, std::min(length, bytes.size() - begin)));
    EXPECT_EQ(pieces.finish(), SipHash13().update(bytes).finish());
    EXPECT_EQ(
        SipHash13().update_integer(std::uint32_t{0x03020100}).update_integer(std::int16_t{0x0504}).finish(),
        SipHash13().update(ByteView(bytes).first(6)).finish());
}

TEST(Digest, Fnv) {
    EXPECT_EQ(fnv1a_32("foobar"), 0xbf9cf968);
    EXPECT_EQ(fnv1a_64("foobar"), 0x85944171f73967e8);
    EXPECT_EQ(fnv1a_64("bar", fnv1a_64("foo")), fnv1a_64("foobar"));
}

TEST(Digest, HexAndBase64) {
    const Bytes bytes{0x00, 0x9f, 0xff};
    EXPECT_EQ(hex(bytes), "009fff");
    EXPECT_EQ(parse_hex("009FfF"), bytes);
    EXPECT_EQ(parse_hex<3>("009fff"), (std::array<std::uint8_t, 3>{0x00, 0x9f, 0xff}));
    EXPECT_EQ(parse_hex<2>("009fff"), std::nullopt);
    for (std::string_view text : {"0", "0g", " 00", "0x00"}) EXPECT_EQ(parse_hex(text), std::nullopt) << text;

    const std::pair<std::string_view, std::string_view> cases[] = {
        {"", ""}, {"f", "Zg=="}, {"fo", "Zm8="}, {"foo", "Zm9v"}, {"foob", "Zm9vYg=="}, {"\xfb\xff", "+/8="}};
    for (const auto& [data, text] : cases) {
        EXPECT_EQ(base64(data), text);
        EXPECT_EQ(parse_base64(text), Bytes(data.begin(), data.end())) << text;
    }
    for (std::string_view text :
         {"Zg", "Zg=", "Zg===", "Zh==", "Zm9=", "Z===", "====", "Zg==Zg==", "Zm 9", "Zm9v\n", "-_8=", "=Zm9"})
        EXPECT_EQ(parse_base64(text), std::nullopt) << text;
}

// The keys and signatures of RFC 8032, section 7.1.
TEST(Signature, Ed25519) {
    struct Case {
        std::string_view key, message, signature;
    };
    const Case cases[] = {
        {"d75a980182b10ab7d54bfed3c964073a0ee172f3daa62325af021a68f707511a", "",
         "e5564300c360ac729086e2cc806e828a84877f1eb8e5d974d873e065224901555fb8821590a33bacc61e39701cf9b46bd25"
         "bf5f0595"
         "bbe24655141438e7a100b"},
        {"fc51cd8e6218a1a38da47ed00230f0580816ed13ba3303ac5deb911548908025", "af82",
         "6291d657deec24024827e69c3abe01a30ce548a284743a445e3680d7db5ac3ac18ff9b538d16f290ae67f760984dc6594a7"
         "c15e9716"
         "ed28dc027beceea1ec40a"},
    };
    for (const auto& text : cases) {
        const Bytes key = parse_hex(text.key).value();
        const Bytes message = parse_hex(text.message).value();
        Bytes signature = parse_hex(text.signature).value();
        EXPECT_TRUE(verify_ed25519(key, message, signature));
        EXPECT_FALSE(verify_ed25519(key, "other", signature));
        EXPECT_FALSE(verify_ed25519(ByteView(key).first(31), message, signature));
        EXPECT_FALSE(verify_ed25519(Bytes(32, 0xff), message, signature));
        EXPECT_FALSE(verify_ed25519(key, message, ByteView(signature).first(63)));
        signature[40] ^= 1;
        EXPECT_FALSE(verify_ed25519(key, message, signature));
    }
}
