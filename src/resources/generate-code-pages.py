#!/usr/bin/env python3
"""Writes code_pages.inc: what the bytes of each code page stand for.

The characters come from Python's codecs. Added are the user-defined areas of the East Asian code pages, which
stand for private-use characters, and the control characters at bytes that a code page leaves free."""
import pathlib

UNDEFINED = "\uFFFD"
single_byte = [1250, 1251, 1252, 1253, 1254, 1255, 1256, 1257, 1258, 874]

# Single bytes of the two-byte code pages that Python's codecs leave out.
extra_bytes = {932: {}, 936: {0x80: "\u20AC", 0xFF: "\uF8F5"}, 949: {0x80: "\x80", 0xFF: "\uF8F7"},
               950: {0x80: "\x80", 0xFF: "\uF8F8"}}

# Areas for users' own characters: first and last lead byte, first and last trail byte, first character.
LOW = (0x40, 0xFE)
user_areas = {932: [],
              936: [(0xAA, 0xAF, 0xA1, 0xFE, 0xE000), (0xF8, 0xFE, 0xA1, 0xFE, 0xE234), (0xA1, 0xA7, 0x40, 0xA0, 0xE4C6)],
              949: [(0xC9, 0xC9, 0xA1, 0xFE, 0xE000), (0xFE, 0xFE, 0xA1, 0xFE, 0xE05E)],
              950: [(0xFA, 0xFE, *LOW, 0xE000), (0x8E, 0xA0, *LOW, 0xE311), (0x81, 0x8D, *LOW, 0xEEB8)]}


def decode(page, *code):
    """The character of a code, or UNDEFINED."""
    text = bytes(code).decode(f"cp{page}", "replace")
    return text if len(text) == 1 else UNDEFINED


def double_byte_table(page):
    table = {(lead, trail): decode(page, lead, trail) for lead in range(0x81, 0xFF) for trail in range(0x40, 0xFF)}
    for first_lead, last_lead, first_trail, last_trail, code in user_areas[page]:
        for lead in range(first_lead, last_lead + 1):
            for trail in range(first_trail, last_trail + 1):
                unused = 0x7F <= trail <= 0xA0 if page == 950 else trail == 0x7F
                if unused:
                    continue
                assert table[lead, trail] == UNDEFINED
                table[lead, trail] = chr(code)
                code += 1
    return table


def literal(text):
    escaped = (f"\\u{ord(c):04X}" if c < "\xA1" or "\u2000" <= c < "\u2010" or "\uD800" <= c < "\uF900" else c
               for c in text)
    return 'u"' + "".join(escaped) + '"'


with open(pathlib.Path(__file__).parent / "code_pages.inc", "w", encoding="utf-8") as out:
    out.write("/* Written by generate-code-pages.py. U+FFFD stands for codes without a character. */\n")
    for page in single_byte:
        text = "".join(decode(page, byte) for byte in range(0x80, 0x100))
        text = "".join(chr(0x80 + i) if i < 0x20 and c == UNDEFINED else c for i, c in enumerate(text))
        out.write(f"\nconstexpr UpperHalf bytes{page} = {literal(text)};\n")
    for page, extra in extra_bytes.items():
        text = "".join(extra.get(byte, decode(page, byte)) for byte in range(0x80, 0x100))
        out.write(f"\nconstexpr UpperHalf bytes{page} = {literal(text)};\n")
        out.write(f"constexpr DoubleBytes doubleBytes{page} = {{ /* a row for each lead byte from 0x81 */\n")
        table = double_byte_table(page)
        for lead in range(0x81, 0xFF):
            row = "".join(table[lead, trail] for trail in range(0x40, 0xFF))
            out.write(literal(row.rstrip(UNDEFINED)) + ",\n")
        out.write("};\n")
