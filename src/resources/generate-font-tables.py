#!/usr/bin/env python3
"""Writes encodings.inc and standard_widths.inc: the glyph names of the encodings that PDF defines, and the
widths of the 14 standard fonts.

The widths and the fonts' own encodings come from the AFM files of fonts-urw-base35, the code pages from Python's
codecs, and the expert encoding from cff_tables.inc."""
import pathlib
import re
import textwrap

HERE = pathlib.Path(__file__).parent
AFM = pathlib.Path("/usr/share/fonts/type1/urw-base35")

# As in a Differences array: a code, then the names of it and the following ones.
MAC_EXPERT = """32 space exclamsmall Hungarumlautsmall centoldstyle dollaroldstyle dollarsuperior ampersandsmall
Acutesmall parenleftsuperior parenrightsuperior twodotenleader onedotenleader comma hyphen period fraction
zerooldstyle oneoldstyle twooldstyle threeoldstyle fouroldstyle fiveoldstyle sixoldstyle sevenoldstyle
eightoldstyle nineoldstyle colon semicolon 61 threequartersemdash 63 questionsmall 68 Ethsmall 71 onequarter
onehalf threequarters oneeighth threeeighths fiveeighths seveneighths onethird twothirds 86 ff fi fl ffi ffl
parenleftinferior 93 parenrightinferior Circumflexsmall hypheninferior Gravesmall Asmall Bsmall Csmall Dsmall
Esmall Fsmall Gsmall Hsmall Ismall Jsmall Ksmall Lsmall Msmall Nsmall Osmall Psmall Qsmall Rsmall Ssmall Tsmall
Usmall Vsmall Wsmall Xsmall Ysmall Zsmall colonmonetary onefitted rupiah Tildesmall 129 asuperior centsuperior
135 Aacutesmall Agravesmall Acircumflexsmall Adieresissmall Atildesmall Aringsmall Ccedillasmall Eacutesmall
Egravesmall Ecircumflexsmall Edieresissmall Iacutesmall Igravesmall Icircumflexsmall Idieresissmall Ntildesmall
Oacutesmall Ogravesmall Ocircumflexsmall Odieresissmall Otildesmall Uacutesmall Ugravesmall Ucircumflexsmall
Udieresissmall 161 eightsuperior fourinferior threeinferior sixinferior eightinferior seveninferior Scaronsmall
169 centinferior twoinferior 172 Dieresissmall 174 Caronsmall osuperior fiveinferior 178 commainferior
periodinferior Yacutesmall 182 dollarinferior 185 Thornsmall 187 nineinferior zeroinferior Zcaronsmall AEsmall
Oslashsmall questiondownsmall oneinferior Lslashsmall 201 Cedillasmall 207 OEsmall figuredash hyphensuperior
214 exclamdownsmall 216 Ydieresissmall 218 onesuperior twosuperior threesuperior foursuperior fivesuperior
sixsuperior sevensuperior ninesuperior zerosuperior 228 esuperior rsuperior tsuperior 233 isuperior ssuperior
dsuperior 241 lsuperior Ogoneksmall Brevesmall Macronsmall bsuperior nsuperior msuperior commasuperior
periodsuperior Dotaccentsmall Ringsmall"""
PDF_DOC_OVER_LATIN1 = """24 breve caron circumflex dotaccent hungarumlaut ogonek ring tilde 128 bullet dagger
daggerdbl ellipsis emdash endash florin fraction guilsinglleft guilsinglright minus perthousand quotedblbase
quotedblleft quotedblright quoteleft quoteright quotesinglbase trademark fi fl Lslash OE Scaron Ydieresis Zcaron
dotlessi lslash oe scaron zcaron 160 Euro"""
# The mathematical signs of the Macintosh are no part of MacRomanEncoding, but files use them with it.
MAC_ROMAN_OVER_CODEC = """173 notequal 176 infinity 178 lessequal greaterequal 182 partialdiff summation product
pi integral 189 Omega 195 radical 197 approxequal Delta 215 lozenge 219 currency 240 apple"""

WIDTHS = {"times": "NimbusRoman-Regular", "timesBold": "NimbusRoman-Bold", "timesItalic": "NimbusRoman-Italic",
          "timesBoldItalic": "NimbusRoman-BoldItalic", "helvetica": "NimbusSans-Regular",
          "helveticaBold": "NimbusSans-Bold", "symbol": "StandardSymbolsPS", "zapfDingbats": "D050000L"}


def differences(text):
    names, code = {}, 0
    for word in text.split():
        if word.isdigit():
            code = int(word)
        else:
            names[code] = word
            code += 1
    return names


def metrics(font):
    rows = re.findall(r"^C (-?\d+) ; WX (\d+) ; N (\S+) ;", (AFM / f"{font}.afm").read_text(), re.M)
    return [(int(code), int(width), name) for code, width, name in rows]


def own_encoding(font):
    return {code: name for code, _, name in metrics(font) if code >= 0}


cff = (HERE / "cff_tables.inc").read_text()
cff_strings = re.findall(r'"([^"]*)"', cff.split("standardStrings[]")[1].split("};")[0])
characters = {name: int(number, 16)
              for name, number in re.findall(r'\{"(\w+)", (0x\w+)\}', (HERE / "glyph_names.inc").read_text())}
latin_names = {characters[name]: name for name in cff_strings[1:229] + ["Euro"]}
latin_names.update({0xA0: "space", 0xAD: "hyphen", 0xB5: "mu", 0xB7: "periodcentered", 0xAF: "macron"})


def from_codec(codec):
    decoded = {code: bytes([code]).decode(codec, "replace") for code in range(256)}
    return {code: latin_names[ord(c)] for code, c in decoded.items() if ord(c) in latin_names}


def expert_encoding():
    runs = re.findall(r"\{(\d+), (\d+), (\d+)\}", cff.split("expertEncoding[]")[1].split("};")[0])
    return {int(code) + i: cff_strings[int(string) + i] for code, string, count in runs for i in range(int(count))}


def without(names, code):
    return {key: name for key, name in names.items() if key != code}


encodings = {
    "MacRomanEncoding": from_codec("mac_roman") | differences(MAC_ROMAN_OVER_CODEC),
    "MacExpertEncoding": differences(MAC_EXPERT),
    "WinAnsiEncoding": dict.fromkeys(range(127, 160), "bullet") | from_codec("cp1252"),
    "StandardEncoding": own_encoding("NimbusSans-Regular"),
    "PDFDocEncoding": without(from_codec("latin_1"), 173) | differences(PDF_DOC_OVER_LATIN1),
    "Latin-1": from_codec("latin_1"),
    "ExpertEncoding": expert_encoding(),
    "Symbol": without(own_encoding("StandardSymbolsPS"), 128),
    "ZapfDingbats": own_encoding("D050000L"),
}


def wrapped(items):
    lines = textwrap.wrap(" ".join(item.replace(" ", "\0") + "," for item in items), 116, initial_indent="    ",
                          subsequent_indent="    ")
    return "\n".join(lines).replace("\0", " ")


with open(HERE / "encodings.inc", "w") as out:
    print("/* Glyph names by code, in the order of NamedEncoding. Made by generate-font-tables.py. */", file=out)
    for title, names in encodings.items():
        items = [f'"{names[code]}"' if code in names else "{}" for code in range(256)]
        print(f"/* {title} */\n{{{{\n{wrapped(items)}\n}}}},", file=out)

# The standard fonts have the Latin alphabets; the fonts that stand in for them have many more.
encoded = {name for names in encodings.values() for name in names.values()}
with open(HERE / "standard_widths.inc", "w") as out:
    print("/* The glyph widths of the standard fonts, sorted by name. Made by generate-font-tables.py. */", file=out)
    for title, font in WIDTHS.items():
        rows = sorted((name, width) for _, width, name in metrics(font)
                      if name in encoded or characters.get(name, 0xFFFF) < 0x220)
        items = [f'{{"{name}", {width}}}' for name, width in rows]
        print(f"constexpr GlyphWidth {title}Widths[] = {{\n{wrapped(items)}\n}};", file=out)
