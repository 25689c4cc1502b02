/* CFF DICT data. A table for each kind of DICT maps operators to the fields of the records in description.h,
 * for both reading and writing. */
#pragma once

#include <functional>
#include <variant>

#include "fonts/cff/description.h"

namespace tovk {

/* A two-byte operator (the byte 12, then a second byte) has the value 0x0C00 plus its second byte. */
enum CffOperator : uint16_t {
  cffFontBBox = 5,
  cffCharset = 15,
  cffEncodingOp = 16,
  cffCharStrings = 17,
  cffPrivate = 18,
  cffSubrs = 19,
  cffDefaultWidthX = 20,
  cffNominalWidthX = 21,
  cffFirstEscaped = 0x0C00,
  cffCopyright = 0x0C00,
  cffPaintType = 0x0C05,
  cffCharstringType = 0x0C06,
  cffFontMatrix = 0x0C07,
  cffLenIV = 0x0C10,
  cffSyntheticBase = 0x0C14,
  cffPostScript = 0x0C15,
  cffMultipleMaster = 0x0C18,
  cffROS = 0x0C1E,
  cffCIDFontType = 0x0C21,
  cffFDArray = 0x0C24,
  cffFDSelect = 0x0C25,
  cffFontName = 0x0C26,
  cffChameleon = 0x0C27
};

/* The first bytes of operands that only DICT data has. */
inline constexpr uint8_t cffInt32Prefix = 29, cffRealPrefix = 30;

/* The half-bytes of a real number, besides the digits. */
enum CffNibble : uint8_t {
  nibblePoint = 10,
  nibbleExponent,
  nibbleNegativeExponent,
  nibbleReserved,
  nibbleMinus,
  nibbleEnd
};

/* Ties a DICT operator to the member of `Record` that holds its operands. */
template <class Record>
struct CffField {
  uint16_t op;
  std::variant<double Record::*, String Record::*, Vector<double> Record::*> place;
  uint8_t most = 1;     /* the largest number of operands */
  bool deltas = false;  /* each operand after the first is stored as a difference from the previous one */
  bool embedded = true; /* false: the entry is omitted when a font is written for embedding */
};

inline const CffField<FontTopDict> cffTopFields[] = {
    {0, &FontTopDict::version, 1, false, false},
    {1, &FontTopDict::Notice},
    /* writeTopDict writes the Copyright only if there is no Notice. */
    {cffCopyright, &FontTopDict::Copyright, 1, false, false},
    {2, &FontTopDict::FullName, 1, false, false},
    {3, &FontTopDict::FamilyName, 1, false, false},
    {4, &FontTopDict::Weight},
    {0x0C01, &FontTopDict::isFixedPitch, 1, false, false},
    {0x0C02, &FontTopDict::ItalicAngle},
    {0x0C03, &FontTopDict::UnderlinePosition, 1, false, false},
    {0x0C04, &FontTopDict::UnderlineThickness, 1, false, false},
    {cffPostScript, &FontTopDict::PostScript},
    {0x0C16, &FontTopDict::BaseFontName},
    {0x0C17, &FontTopDict::BaseFontBlend, 15, true},
    {13, &FontTopDict::UniqueID},
    {0x0C08, &FontTopDict::StrokeWidth},
    {0x0C1F, &FontTopDict::CIDFontVersion},
    {0x0C20, &FontTopDict::CIDFontRevision},
    {0x0C22, &FontTopDict::CIDCount},
    {0x0C23, &FontTopDict::UIDBase},
    {14, &FontTopDict::XUID, 16},
};

inline const CffField<FontPrivateDict> cffPrivateFields[] = {
    {6, &FontPrivateDict::BlueValues, 14, true},
    {7, &FontPrivateDict::OtherBlues, 10, true},
    {8, &FontPrivateDict::FamilyBlues, 14, true},
    {9, &FontPrivateDict::FamilyOtherBlues, 10, true},
    {0x0C09, &FontPrivateDict::BlueScale},
    {0x0C0A, &FontPrivateDict::BlueShift},
    {0x0C0B, &FontPrivateDict::BlueFuzz},
    {10, &FontPrivateDict::StdHW},
    {11, &FontPrivateDict::StdVW},
    {0x0C0C, &FontPrivateDict::StemSnapH, 12, true},
    {0x0C0D, &FontPrivateDict::StemSnapV, 12, true},
    {0x0C0E, &FontPrivateDict::ForceBold},
    {0x0C11, &FontPrivateDict::LanguageGroup},
    {0x0C12, &FontPrivateDict::ExpansionFactor},
    {0x0C13, &FontPrivateDict::initialRandomSeed},
};

/* Calls `entry(op, operands)` for each entry of a dictionary. */
void CffReadDict(ByteSpan dict,
                 const std::function<void(uint16_t op, const Vector<double>& operands)>& entry);

}  // namespace tovk
