#!/usr/bin/env python3
"""Writes characters.inc: upper-case pairs, mirror pairs and decompositions of characters.

They follow the Unicode Character Database as Python (version 3.2) and Perl (ages and mirror partners) carry it.
Where text extraction and PDF text strings want something plainer than the database says, the tables below say
so: Greek tonos as a vertical line, katakana as hiragana, Arabic and Hangul forms as their simple letters."""
import pathlib
import re
import subprocess
import unicodedata

ucd = unicodedata.ucd_3_2_0


def perl_property(name):
    """A property of Perl's database as a dictionary of the characters that have it."""
    program = f'''my ($starts, $values, undef, $default) = prop_invmap("{name}");
                  for my $i (0..$#$starts - 1) {{
                    next if $values->[$i] eq $default;
                    my $step = $values->[$i] =~ /^\\d+$/;
                    for ($starts->[$i]..$starts->[$i + 1] - 1) {{
                      last if $_ > 0xFFFF;
                      print $_, " ", $step ? $values->[$i] + $_ - $starts->[$i] : $values->[$i], "\\n";
                    }}
                  }}'''
    lines = subprocess.run(["perl", "-MUnicode::UCD=prop_invmap", "-e", program], check=True,
                           capture_output=True, text=True).stdout.splitlines()
    return {int(line.split()[0]): line.split()[1] for line in lines}


ages = perl_property("Age")
early = {c for c, age in ages.items() if age in ("1.1", "2.0", "2.1")}

# ---- Upper case ----

upper = {}
for lower, capital in perl_property("Simple_Uppercase_Mapping").items():
    if 0xFF <= lower <= 0x24E9 and ages[lower] == ages[int(capital)] == "1.1":
        upper[lower] = int(capital)
for c in (0x1DD, 0x345, 0x3C2, 0x1FBE):  # turned e, final sigma, marks that are no letters of their own
    upper.pop(c, None)
upper[0x258] = 0x18E

# ---- Mirror partners ----

mirror = {a: int(b) for a, b in perl_property("Bidi_Mirroring_Glyph").items()
          if ucd.mirrored(chr(a)) and ucd.mirrored(chr(int(b)))}

# ---- Decompositions ----

# Letters that stay whole although the database came to take them apart.
whole = {*range(0x622, 0x627), 0x6C0, 0x6C2, 0x6D3, *range(0x3D0, 0x3D3), 0x3D5, 0x3D6, *range(0x3F0, 0x3F3)}
# Characters younger than the rest that are taken apart all the same.
also = set(range(0x218, 0x21C)) | set(range(0x21E, 0x220)) | set(range(0x226, 0x234))

own = {"Æ": "AE", "æ": "ae", "Œ": "OE", "œ": "oe", "Ӕ": "AE", "ӕ": "ae", "ß": "β", "ı": "i", "\u0310": "\u0306\u0307",
       "Ҥ": "НГ", "ҥ": "нг", "Ҵ": "ТЦ", "ҵ": "тц", "Ә": "Ə", "ә": "ə", "Ӡ": "Ʒ", "ӡ": "ʒ", "Ө": "Ɵ", "ө": "ɵ",
       "\u05F0": "\u05D5\u05D5", "\u05F1": "\u05D5\u05D9", "\u05F2": "\u05D9\u05D9",
       "\u066A": "%", "\u066B": ".", "\u066C": ",", "\u066D": "*", "\u06C1": "\u06D5",
       "\u06D6": "\u0635\u0644\u0649", "\u06D7": "\u0642\u0644\u0649",
       "\u09B0": "\u09AC\u09BC", "\u0A5C": "\u0A21\u0A3C", "\u0B5F": "\u0B2F\u0B3C",
       "‘": "'", "’": "'", "“": '"', "”": '"', "℘": "P", "∆": "Δ", "∏": "Π", "∑": "Σ", "−": "-", "∕": "/",
       "∖": "\\", "∗": "*", "∣": "|", "∶": ":", "∼": "~"}
own.update((chr(0x660 + digit), str(digit)) for digit in range(10))

# Conjoining jamo: the name of a compound one lists its parts.
vowels = {"AE": "A I", "YAE": "YA I", "E": "EO I", "YE": "YEO I", "WA": "O A", "WAE": "O A I", "OE": "O I",
          "WEO": "U EO", "WE": "U EO I", "WI": "U I", "YI": "EU I"}
jamo = {unicodedata.name(chr(c)): chr(c) for c in range(0x1100, 0x1200) if c in early and ucd.category(chr(c)) != "Cn"}


def simple_jamo(name):
    parts = []
    for part in name.split("-"):
        light = part.startswith("KAPYEOUN")  # the consonant and a ring below it
        part = part.removeprefix("KAPYEOUN")
        double = re.fullmatch(r"(|CHITUEUM|CEONGCHIEUM)SSANG(.+)", part)
        parts += [double[1] + double[2]] * 2 if double else vowels.get(part, part).split()
        parts += ["IEUNG"] * light
    return parts


for name, character in jamo.items():
    row, _, compound = name.removeprefix("HANGUL ").partition(" ")
    parts = [jamo.get(f"HANGUL {row} {part}") for part in simple_jamo(compound)]
    if len(parts) > 1 and all(parts):
        own[character] = "".join(parts)

kana = {c: c + 1 for c in (0x3041, 0x3043, 0x3045, 0x3047, 0x3049, 0x3063, 0x3083, 0x3085, 0x3087, 0x308E)}


def hiragana(c):
    """The full-size hiragana of a hiragana or katakana letter."""
    c = c - 0x60 if 0x30A1 <= c <= 0x30F3 else c
    return kana.get(c, c)


def mapping(c):
    """One step of taking a character apart, or nothing."""
    if c in own:
        return own[c]
    code = ord(c)
    if code in whole or not (code in early or code in also):
        return ""
    return "".join(chr(int(part, 16)) for part in ucd.decomposition(c).split() if part[0] != "<")


def expand(text):
    return "".join(expand(mapping(c)) if mapping(c) else c for c in text)


def decompose(code):
    c = chr(code)
    if code in kana or 0x30A1 <= code <= 0x30F3 and not mapping(c):
        return chr(hiragana(code))
    result = expand(mapping(c))
    if code == 0x344 or 0x370 <= code <= 0x3FF:
        result = result.replace("\u0301", "\u030D")
    if "VULGAR FRACTION" in unicodedata.name(c, "") or code == 0x215F:
        result = result.replace("\u2044", "/")
    if code in also:
        result = mapping(c)
    if code in (0x1EAC, 0x1EAD, 0x1EB6, 0x1EB7, 0x1EC6, 0x1EC7, 0x1ED8, 0x1ED9):
        result = result[0] + result[:0:-1]
    if code in (0xF75, 0xF77, 0xF79, 0xF81):
        result = result.replace("\u0F71", "") + "\u0F71"
    if code == 0x1FBE:
        result = "\u0399"
    if code == 0xFDF2:
        result = "\u0644\u0644\u0647"
    if 0xFB50 <= code <= 0xFEFE and re.fullmatch("[ \u0640][\u064B-\u0652]+", result):
        result = "".join(sorted(result[1:], key=lambda mark: mark != "\u0651"))
    if 0x30AC <= code <= 0x30FA or 0xFF66 <= code <= 0xFF9D:
        result = "".join(chr(hiragana(ord(part))) for part in result)
    if code in (0xFF9E, 0xFF9F):
        result = " " + "\u3099\u309A"[code - 0xFF9E]
    return result


decomposed = {code: decompose(code) for code in [*range(0xA0, 0x33FF), *range(0xFB00, 0xFFEF)]}

# ---- The file ----


def rows(items, per_line):
    items = list(items)
    return "".join(" ".join(items[i:i + per_line]) + "\n" for i in range(0, len(items), per_line))


with open(pathlib.Path(__file__).parent / "characters.inc", "w") as out:
    out.write("/* Written by generate-characters.py. */\n\n")
    out.write("/* lower case, upper case */\nconstexpr CharacterPair upperCasePairs[] = {\n")
    out.write(rows((f"{{0x{a:X}, 0x{b:X}}}," for a, b in sorted(upper.items())), 6))
    out.write("};\n\n/* character, mirror partner */\nconstexpr CharacterPair mirrorPairs[] = {\n")
    out.write(rows((f"{{0x{a:X}, 0x{b:X}}}," for a, b in sorted(mirror.items())), 6))
    out.write("};\n\n/* character, decomposition, 0 */\nconstexpr char16_t decompositions[] = {\n")
    out.write(rows(("".join(f"0x{ord(unit):X}," for unit in chr(code) + parts) + "0,"
                    for code, parts in decomposed.items() if parts), 4))
    out.write("};\n")

if __name__ == "__main__":
    print(len(upper), "upper-case pairs,", len(mirror), "mirror pairs,",
          sum(1 for parts in decomposed.values() if parts), "decompositions")
