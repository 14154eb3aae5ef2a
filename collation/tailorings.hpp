#pragma once
// How languages order their letters, as changes to the default order. tailoring_parser.hpp explains the notation.

namespace collation::tailorings {

// clang-format off

inline constexpr char icelandic[] =
    R"(& A < \u00E1 <<< \u00C1 & D < \u00F0 <<< \u00D0 & E < \u00E9 <<< \u00C9 & I < \u00ED <<< \u00CD )"
    R"(& O < \u00F3 <<< \u00D3 & U < \u00FA <<< \u00DA & Y < \u00FD <<< \u00DD & Z < \u00FE <<< \u00DE < \u00E6 )"
    R"(<<< \u00C6 << \u00E4 <<< \u00C4 < \u00F6 <<< \u00D6 << \u00F8 <<< \u00D8 < \u00E5 <<< \u00C5 )";

// y becomes a letter of its own, one step behind i on the first level. The rules for 9.0.0 further
// down let it differ from i like an accent instead.
inline constexpr char latvian[] =
    R"(& C < \u010D <<< \u010C & G < \u0123 <<< \u0122 & I < \u0079 <<< \u0059 & K < \u0137 <<< \u0136 )"
    R"(& L < \u013C <<< \u013B & N < \u0146 <<< \u0145 & R < \u0157 <<< \u0156 & S < \u0161 <<< \u0160 )"
    R"(& Z < \u017E <<< \u017D )";

// The letters with a comma below come first and those with a cedilla follow as accent variants.
// Counted from S, U+0219 has {1,0,0,0}, U+0218 {1,0,1,0}, U+015F {1,1,0,0} and U+015E {1,1,1,0},
// so the two spellings are alike on the first level.
inline constexpr char romanian[] =
    R"(& A < \u0103 <<< \u0102 < \u00E2 <<< \u00C2 & I < \u00EE <<< \u00CE & S < \u0219 <<< \u0218 << \u015F <<< )"
    R"(\u015E & T < \u021B <<< \u021A << \u0163 <<< \u0162 )";

inline constexpr char slovenian[] =
    R"(& C < \u010D <<< \u010C & S < \u0161 <<< \u0160 & Z < \u017E <<< \u017D )";

inline constexpr char polish[] =
    R"(& A < \u0105 <<< \u0104 & C < \u0107 <<< \u0106 & E < \u0119 <<< \u0118 & L < \u0142 <<< \u0141 )"
    R"(& N < \u0144 <<< \u0143 & O < \u00F3 <<< \u00D3 & S < \u015B <<< \u015A & Z < \u017A <<< \u0179 < \u017C )"
    R"(<<< \u017B)";

// z is itself a target here: it leaves its default place and stands between š and ž, ahead of t.
inline constexpr char estonian[] =
    R"(& S < \u0161 <<< \u0160  < \u007A <<< \u005A  < \u017E <<< \u017D & W < \u00F5 <<< \u00D5 < \u00E4 <<< )"
    R"(\u00C4 < \u00F6 <<< \u00D6 < \u00FC <<< \u00DC )";

inline constexpr char spanish[] =
    R"(& N < \u00F1 <<< \u00D1 )";

// å, ä and ö are one, two and three steps behind z. ü counts as an accented y, and æ and ø as
// accented forms of ä and ö.
inline constexpr char swedish[] =
    R"(& Y <<\u00FC <<< \u00DC & Z < \u00E5 <<< \u00C5 < \u00E4 <<< \u00C4 << \u00E6 <<< \u00C6 < \u00F6 <<< )"
    R"(\u00D6 << \u00F8 <<< \u00D8 )";

// U+0049 is the plain capital I. It becomes the capital of the dotless U+0131 and no longer that
// of i; being placed behind H, both come before i.
inline constexpr char turkish[] =
    R"(& C < \u00E7 <<< \u00C7 & G < \u011F <<< \u011E & H < \u0131 <<< \u0049 & O < \u00F6 <<< \u00D6 )"
    R"(& S < \u015F <<< \u015E & U < \u00FC <<< \u00DC )";

// ch is a letter behind h. The three listed spellings count as a unit, while "cH" has no rule here
// and remains c and H.
inline constexpr char czech[] =
    R"(& C < \u010D <<< \u010C & H <      ch <<<      Ch <<< CH& R < \u0159 <<< \u0158& S < \u0161 <<< \u0160& Z )"
    R"(< \u017E <<< \u017D)";

// aa is an accent variant of å. Counted from Z, å has {3,0,0,0}, Å {3,0,1,0}, aa {3,1,0,0}, Aa
// {3,1,1,0} and AA {3,1,2,0}.
inline constexpr char danish[] =
    R"(& Y << \u00FC <<< \u00DC << \u0171 <<< \u0170& Z  < \u00E6 <<< \u00C6 << \u00E4 <<< \u00C4 < \u00F8 <<< )"
    R"(\u00D8 << \u00F6 <<< \u00D6 << \u0151 <<< \u0150 < \u00E5 <<< \u00C5 << aa <<<  Aa <<< AA)";

// ch stays with c, and y with i, on the first level; they differ as accents do. č, š and ž are
// letters of their own.
inline constexpr char lithuanian[] =
    R"(& C << ch <<< Ch <<< CH< \u010D <<< \u010C& E << \u0119 <<< \u0118 << \u0117 <<< \u0116& I << y <<< Y& S  )"
    R"(< \u0161 <<< \u0160& Z  < \u017E <<< \u017D)";

inline constexpr char slovak[] =
    R"(& A < \u00E4 <<< \u00C4& C < \u010D <<< \u010C& H < ch <<< Ch <<< CH& O < \u00F4 <<< \u00D4& S < \u0161 )"
    R"(<<< \u0160& Z < \u017E <<< \u017D)";

// With ch as a letter behind c, "cz" comes before "ch" and "ch" before "d".
inline constexpr char spanish2[] =
    R"(&C <  ch <<< Ch <<< CH&L <  ll <<< Ll <<< LL&N < \u00F1 <<< \u00D1)";

// j falls together with i, and u with v, wherever the first level alone counts.
inline constexpr char roman[] =
    R"(& I << j <<< J & V << u <<< U )";

// The steps are on the first level throughout, so even the presentation forms (from U+FB50 and
// U+FE70 on) are told apart from their neighbours where accents and case don't count.
inline constexpr char persian[] =
    R"(& \u066D < \u064E < \uFE76 < \uFE77 < \u0650 < \uFE7A < \uFE7B < \u064F < \uFE78 < \uFE79 < \u064B < )"
    R"(\uFE70 < \uFE71 < \u064D < \uFE74 < \u064C < \uFE72& \uFE7F < \u0653 < \u0654 < \u0655 < \u0670& \u0669 < )"
    R"(\u0622 < \u0627 < \u0671 < \u0621 < \u0623 < \u0625 < \u0624 < \u0626& \u0642 < \u06A9 < \u0643& \u0648 < )"
    R"(\u0647 < \u0629 < \u06C0 < \u06CC < \u0649 < \u064A& \uFE80 < \uFE81 < \uFE82 < \uFE8D < \uFE8E < \uFB50 < )"
    R"(\uFB51 < \uFE80  & \uFE80 < \uFE83 < \uFE84 < \uFE87 < \uFE88 < \uFE85 < \uFE86 < \u0689 < \u068A& \uFEAE )"
    R"(< \uFDFC& \uFED8 < \uFB8E < \uFB8F < \uFB90 < \uFB91 < \uFED9 < \uFEDA < \uFEDB < \uFEDC& \uFEEE < \uFEE9 )"
    R"(< \uFEEA < \uFEEB < \uFEEC < \uFE93 < \uFE94 < \uFBA4 < \uFBA5 < \uFBFC < \uFBFD < \uFBFE < \uFBFF < )"
    R"(\uFEEF < \uFEF0 < \uFEF1 < \uFEF2 < \uFEF3 < \uFEF4 < \uFEF5 < \uFEF6 < \uFEF7 < \uFEF8 < \uFEF9 < \uFEFA )"
    R"(< \uFEFB < \uFEFC)";

inline constexpr char esperanto[] =
    R"(& C < \u0109 <<< \u0108& G < \u011D <<< \u011C& H < \u0125 <<< \u0124& J < \u0135 <<< \u0134& S < \u015d )"
    R"(<<< \u015c& U < \u016d <<< \u016c)";

inline constexpr char hungarian[] =
    R"(&O < \u00F6 <<< \u00D6 << \u0151 <<< \u0150&U < \u00FC <<< \u00DC << \u0171 <<< \u0170)";

// A single group counted from one reset: U+0D82 is one step behind U+0D96, U+0D83 two, U+0D9A
// three, and so on to the end. The order of the list is the order of the alphabet.
inline constexpr char sinhala[] =
    R"(& \u0D96 < \u0D82 < \u0D83 < \u0D9A < \u0D9B < \u0D9C < \u0D9D< \u0D9E < \u0D9F < \u0DA0 < \u0DA1 < \u0DA2 )"
    R"(< \u0DA3< \u0DA5 < \u0DA4 < \u0DA6< \u0DA7 < \u0DA8 < \u0DA9 < \u0DAA < \u0DAB < \u0DAC< \u0DAD < \u0DAE < )"
    R"(\u0DAF < \u0DB0 < \u0DB1< \u0DB3 < \u0DB4 < \u0DB5 < \u0DB6 < \u0DB7 < \u0DB8< \u0DB9 < \u0DBA < \u0DBB < )"
    R"(\u0DBD < \u0DC0 < \u0DC1< \u0DC2 < \u0DC3 < \u0DC4 < \u0DC5 < \u0DC6< \u0DCF< \u0DD0 < \u0DD1 < \u0DD2 < )"
    R"(\u0DD3 < \u0DD4 < \u0DD6< \u0DD8 < \u0DF2 < \u0DDF < \u0DF3 < \u0DD9 < \u0DDA< \u0DDB < \u0DDC < \u0DDD < )"
    R"(\u0DDE < \u0DCA)";

// The reset is a sequence of two letters, so ä weighs like A followed by E. The shifts are
// {0,1,0,0} for æ and {0,2,0,0} for ä, with nothing on the first level, which makes "ä" equal to
// "AE" where accents don't count.
inline constexpr char german2[] =
    R"(&AE << \u00E6 <<< \u00C6 << \u00E4 <<< \u00C4 &OE << \u0153 <<< \u0152 << \u00F6 <<< \u00D6 )"
    R"(&UE << \u00FC <<< \u00DC )";

// A pair of letters and the single character for it are joined by "=". Counted from D, dž and
// U+01C6 have {1,0,0,0}, dŽ {1,0,1,0}, Dž and U+01C5 {1,0,2,0}, DŽ and U+01C4 {1,0,3,0}, and đ
// {2,0,0,0}.
inline constexpr char croatian[] =
    R"(&C < \u010D <<< \u010C < \u0107 <<< \u0106&D < d\u017E = \u01C6 <<< d\u017D <<< D\u017E = \u01C5 <<< )"
    R"(D\u017D = \u01C4   < \u0111 <<< \u0110&L < lj = \u01C9  <<< lJ <<< Lj = \u01C8 <<< LJ = \u01C7&N < nj = )"
    R"(\u01CC  <<< nJ <<< Nj = \u01CB <<< NJ = \u01CA&S < \u0161 <<< \u0160&Z < \u017E <<< \u017D)";

// The letters with tones are listed one by one, in the order grave, hook above, tilde, acute, dot
// below. Letters like ă start a new step on the first level and then have tones of their own:
// counted from A, à has {0,1,0,0}, ạ {0,5,0,0}, ă {1,0,0,0} and ằ {1,1,0,0}.
inline constexpr char vietnamese[] =
    R"( &A << \u00E0 <<< \u00C0 << \u1EA3 <<< \u1EA2 << \u00E3 <<< \u00C3 << \u00E1 <<< \u00C1 << \u1EA1 <<< )"
    R"(\u1EA0  < \u0103 <<< \u0102 << \u1EB1 <<< \u1EB0 << \u1EB3 <<< \u1EB2 << \u1EB5 <<< \u1EB4 << \u1EAF <<< )"
    R"(\u1EAE << \u1EB7 <<< \u1EB6  < \u00E2 <<< \u00C2 << \u1EA7 <<< \u1EA6 << \u1EA9 <<< \u1EA8 << \u1EAB <<< )"
    R"(\u1EAA << \u1EA5 <<< \u1EA4 << \u1EAD <<< \u1EAC &D  < \u0111 <<< \u0110 &E << \u00E8 <<< \u00C8 << \u1EBB )"
    R"(<<< \u1EBA << \u1EBD <<< \u1EBC << \u00E9 <<< \u00C9 << \u1EB9 <<< \u1EB8  < \u00EA <<< \u00CA << \u1EC1 )"
    R"(<<< \u1EC0 << \u1EC3 <<< \u1EC2 << \u1EC5 <<< \u1EC4 << \u1EBF <<< \u1EBE << \u1EC7 <<< \u1EC6 )"
    R"(&I << \u00EC <<< \u00CC << \u1EC9 <<< \u1EC8 << \u0129 <<< \u0128 << \u00ED <<< \u00CD << \u1ECB <<< )"
    R"(\u1ECA &O << \u00F2 <<< \u00D2 << \u1ECF <<< \u1ECE << \u00F5 <<< \u00D5 << \u00F3 <<< \u00D3 << \u1ECD )"
    R"(<<< \u1ECC  < \u00F4 <<< \u00D4 << \u1ED3 <<< \u1ED2 << \u1ED5 <<< \u1ED4 << \u1ED7 <<< \u1ED6 << \u1ED1 )"
    R"(<<< \u1ED0 << \u1ED9 <<< \u1ED8  < \u01A1 <<< \u01A0 << \u1EDD <<< \u1EDC << \u1EDF <<< \u1EDE << \u1EE1 )"
    R"(<<< \u1EE0 << \u1EDB <<< \u1EDA << \u1EE3 <<< \u1EE2 &U << \u00F9 <<< \u00D9 << \u1EE7 <<< \u1EE6 << )"
    R"(\u0169 <<< \u0168 << \u00FA <<< \u00DA << \u1EE5 <<< \u1EE4  < \u01B0 <<< \u01AF << \u1EEB <<< \u1EEA << )"
    R"(\u1EED <<< \u1EEC << \u1EEF <<< \u1EEE << \u1EE9 <<< \u1EE8 << \u1EF1 <<< \u1EF0 )"
    R"(&Y << \u1EF3 <<< \u1EF2 << \u1EF7 <<< \u1EF6 << \u1EF9 <<< \u1EF8 << \u00FD <<< \u00DD << \u1EF5 <<< \u1EF4)";

// For the weights of 9.0.0.

inline constexpr char de_pb_cldr_30[] =
    R"(&AE << \u00E4 <<< \u00C4 &OE << \u00F6 <<< \u00D6 &UE << \u00FC <<< \u00DC )";

// á, é, í, ó, ú and ý are placed right before the next plain letter, which keeps them behind the
// other forms of their own letter. The last letters of the alphabet go before U+01C0 for the same
// reason, so they needn't know what follows z.
inline constexpr char is_cldr_30[] =
    R"(&[before 1]b       <  \u00E1 <<< \u00C1 &          d       << \u0111 <<< \u0110 < \u00F0 <<< \u00D0 )"
    R"(&[before 1]f       <  \u00E9 <<< \u00C9 &[before 1]j       <  \u00ED <<< \u00CD )"
    R"(&[before 1]p       <  \u00F3 <<< \u00D3 &[before 1]v       <  \u00FA <<< \u00DA )"
    R"(&[before 1]z       <  \u00FD <<< \u00DD &[before 1]\u01C0 <  \u00E6 <<< \u00C6 << \u00E4 <<< \u00C4 <  )"
    R"(\u00F6 <<< \u00D6 << \u00F8 <<< \u00D8 <  \u00E5 <<< \u00C5)";

// y differs from i like an accent here, unlike in `latvian`.
inline constexpr char lv_cldr_30[] =
    R"(&[before 1]D       <  \u010D <<< \u010C &[before 1]H       <  \u0123 <<< \u0122 )"
    R"(&          I       << y       <<< Y &[before 1]L       <  \u0137 <<< \u0136 )"
    R"(&[before 1]M       <  \u013C <<< \u013B &[before 1]O       <  \u0146 <<< \u0145 )"
    R"(&[before 1]S       <  \u0157 <<< \u0156 &[before 1]T       <  \u0161 <<< \u0160 )"
    R"(&[before 1]\u01B7 <  \u017E <<< \u017D)";

// "=" gives both spellings the same shifts, {1,0,0,0} for U+015F and U+0219 and {1,0,1,0} for
// their capitals. They are equal even where accents and case count, unlike in `romanian`.
inline constexpr char ro_cldr_30[] =
    R"(&A < \u0103 <<< \u0102 <   \u00E2 <<< \u00C2 &I < \u00EE <<< \u00CE &S < \u015F =   \u0219 <<< \u015E =   )"
    R"(\u0218 &T < \u0163 =   \u021B <<< \u0162 =   \u021A)";

inline constexpr char sl_cldr_30[] =
    R"(&C < \u010D <<< \u010C < \u0107 <<< \u0106 &D < \u0111 <<< \u0110 &S < \u0161 <<< \u0160 )"
    R"(&Z < \u017E <<< \u017D)";

inline constexpr char pl_cldr_30[] =
    R"(&A < \u0105 <<< \u0104 &C < \u0107 <<< \u0106 &E < \u0119 <<< \u0118 &L < \u0142 <<< \u0141 )"
    R"(&N < \u0144 <<< \u0143 &O < \u00F3 <<< \u00D3 &S < \u015B <<< \u015A &Z < \u017A <<< \u0179 < \u017C <<< )"
    R"(\u017B)";

inline constexpr char et_cldr_30[] =
    R"(&[before 1]T <   \u0161 <<< \u0160 < z         <<< Z <   \u017E <<< \u017D &[before 1]X <   \u00F5 <<< )"
    R"(\u00D5 <   \u00E4 <<< \u00C4 <   \u00F6 <<< \u00D6 <   \u00FC <<< \u00DC)";

// þ weighs like t followed by h: the expansion makes the reset {t, h}, and the shift {0,0,1,0}
// leaves a difference on the third level. The capital needs a group of its own because it starts
// from T and expands with H.
inline constexpr char sv_cldr_30[] =
    R"(&          D       <<  \u0111   <<< \u0110 <<  \u00F0 <<< \u00D0 &          t       <<< \u00FE/h )"
    R"(&          T       <<< \u00DE/H &          Y       <<  \u00FC   <<< \u00DC <<  \u0171 <<< \u0170 )"
    R"(&[before 1]\u01C0 <   \u00E5   <<< \u00C5 <   \u00E4 <<< \u00C4 << \u00E6   <<< \u00C6 <<  \u0119 <<< )"
    R"(\u0118 <  \u00F6   <<< \u00D6 <<  \u00F8 <<< \u00D8 << \u0151   <<< \u0150 <<  \u0153 <<< \u0152 << )"
    R"(\u00F4   <<< \u00D4)";

inline constexpr char tr_cldr_30[] =
    R"(&          C <   \u00E7 <<< \u00C7 &          G <   \u011F <<< \u011E &[before 1]i <   \u0131 <<< I )"
    R"(&          i <<< \u0130 &          O <   \u00F6 <<< \u00D6 &          S <   \u015F <<< \u015E )"
    R"(&          U <   \u00FC <<< \u00DC )";

// Lists "cH" as well, so four spellings count as the letter; on the third level they rank ch, cH,
// Ch, CH.
inline constexpr char cs_cldr_30[] =
    R"(&C < \u010D <<< \u010C &H < ch      <<< cH       <<< Ch <<< CH &R < \u0159 <<< \u0158&S < \u0161 <<< )"
    R"(\u0160&Z < \u017E <<< \u017D)";

// aa continues the third level of å, where `danish` uses the second: å has {3,0,0,0}, Å {3,0,1,0},
// aa {3,0,2,0}, Aa {3,0,3,0} and AA {3,0,4,0}.
inline constexpr char da_cldr_30[] =
    R"(&          D       <<  \u0111   <<< \u0110 <<  \u00F0 <<< \u00D0 &          t       <<< \u00FE/h )"
    R"(&          T       <<< \u00DE/H &          Y       <<  \u00FC   <<< \u00DC <<  \u0171 <<< \u0170 )"
    R"(&[before 1]\u01C0 <   \u00E6   <<< \u00C6 <<  \u00E4 <<< \u00C4 <   \u00F8   <<< \u00D8 <<  \u00F6 <<< )"
    R"(\u00D6 <<  \u0151   <<< \u0150 <<  \u0153 <<< \u0152 <   \u00E5   <<< \u00C5 <<< aa      <<< Aa <<< AA)";

// The first three rules have a pair of marks as their target, without a letter, and "=" leaves
// their shifts at {0,0,0,0}.
inline constexpr char lt_cldr_30[] =
    R"(&\u0300 = \u0307\u0300 &\u0301 = \u0307\u0301 &\u0303 = \u0307\u0303 &A << \u0105 <<< \u0104 )"
    R"(&C <  \u010D <<< \u010C &E << \u0119 <<< \u0118 << \u0117 <<< \u0116&I << \u012F <<< \u012E << y       <<< )"
    R"(Y &S <  \u0161 <<< \u0160 &U << \u0173 <<< \u0172 << \u016B <<< \u016A &Z <  \u017E <<< \u017D)";

inline constexpr char sk_cldr_30[] =
    R"(&A < \u00E4 <<< \u00C4 &C < \u010D <<< \u010C &H < ch      <<< cH      <<< Ch <<< CH )"
    R"(&O < \u00F4 <<< \u00D4 &R < \u0159 <<< \u0158 &S < \u0161 <<< \u0160 &Z < \u017E <<< \u017D)";

inline constexpr char es_trad_cldr_30[] =
    R"(&N <  \u00F1 <<< \u00D1 &C <  ch      <<< Ch      <<< CH &l <  ll      <<< Ll      <<< LL)";

// dzs begins with dz, another sequence of this list, so the longer one must be tried first. For
// the doubled forms, "&cs <<< ccs/cs" makes the reset {c, s, c, s} with the shift {0,0,1,0}: "ccs"
// equals "cscs" until case counts. "Ccs" expands with small letters, "CCS" with capitals.
inline constexpr char hu_cldr_30[] =
    R"(&C  <   cs      <<< Cs      <<< CS &D  <   dz      <<< Dz      <<< DZ &DZ <   dzs     <<< Dzs     <<< DZS )"
    R"(&G  <   gy      <<< Gy      <<< GY &L  <   ly      <<< Ly      <<< LY &N  <   ny      <<< Ny      <<< NY )"
    R"(&S  <   sz      <<< Sz      <<< SZ &T  <   ty      <<< Ty      <<< TY &Z  <   zs      <<< Zs      <<< ZS )"
    R"(&O  <   \u00F6 <<< \u00D6 <<  \u0151 <<< \u0150 &U  <   \u00FC <<< \u00DC <<  \u0171 <<< \u0170 )"
    R"(&cs <<< ccs/cs &Cs <<< Ccs/cs &CS <<< CCS/CS &dz <<< ddz/dz &Dz <<< Ddz/dz &DZ <<< DDZ/DZ )"
    R"(&dzs<<< ddzs/dzs &Dzs<<< Ddzs/dzs &DZS<<< DDZS/DZS &gy <<< ggy/gy &Gy <<< Ggy/gy )"
    R"(&GY <<< GGY/GY &ly <<< lly/ly &Ly <<< Lly/ly &LY <<< LLY/LY &ny <<< nny/ny &Ny <<< Nny/ny )"
    R"(&NY <<< NNY/NY &sz <<< ssz/sz &Sz <<< Ssz/sz &SZ <<< SSZ/SZ &ty <<< tty/ty &Ty <<< Tty/ty )"
    R"(&TY <<< TTY/TY &zs <<< zzs/zs &Zs <<< Zzs/zs &ZS <<< ZZS/ZS)";

// The single characters follow their pairs with "<<<", not "=" as in `croatian`: dž has {1,0,0,0},
// U+01C6 {1,0,1,0}, Dž {1,0,2,0} and U+01C5 {1,0,3,0}. They are equal where case doesn't count.
inline constexpr char hr_cldr_30[] =
    R"(&C <   \u010D  <<< \u010C <   \u0107  <<< \u0106 &D <   d\u017E <<< \u01C6 <<< D\u017E <<< \u01C5 <<< )"
    R"(D\u017D <<< \u01C4  <   \u0111 <<< \u0110 &L <   lj       <<< \u01C9 <<< Lj       <<< \u01C8 <<< LJ <<< )"
    R"(\u01C7 &N <   nj       <<< \u01CC <<< Nj       <<< \u01CB <<< NJ <<< \u01CA )"
    R"(&S <   \u0161  <<< \u0160 &Z <   \u017E  <<< \u017D )";

// Orders the five tone marks themselves, in the same order as `vietnamese` does letter by letter,
// so the letters with tones need no rules here.
inline constexpr char vi_cldr_30[] =
    R"(&\u0300 << \u0309 <<  \u0303 << \u0301 <<  \u0323 &a       < \u0103 <<< \u0102 <  \u00E2 <<< \u00C2 )"
    R"(&d       < \u0111 <<< \u0110 &e       < \u00EA <<< \u00CA &o       < \u00F4 <<< \u00D4 <  \u01A1 <<< )"
    R"(\u01A0 &u       < \u01B0 <<< \u01AF)";

// clang-format on

}  // namespace collation::tailorings
