#!/usr/bin/env python3
"""Writes xml_names.inc: the characters that XML 1.0 allows in names (its Appendix B, as the system's parser knows
it), as pairs of first and last. Run it here after a change."""
from xml.parsers.expat import ExpatError, ParserCreate


def accepted(name):
    try:
        ParserCreate("UTF-8").Parse(f"<{name}/>".encode("utf-8"), True)
        return True
    except (ExpatError, UnicodeEncodeError):
        return False


def ranges(test):
    found = []
    for unit in range(0x10000):
        if 0xD800 <= unit < 0xE000 or unit == ord(":") or not test(chr(unit)):
            continue
        if found and found[-1][1] == unit - 1:
            found[-1][1] = unit
        else:
            found.append([unit, unit])
    return found


with open("xml_names.inc", "w", encoding="ascii") as out:
    for macro, test in (("NAME_START", accepted), ("NAME_PART", lambda c: not c.isspace() and accepted("a" + c))):
        line = ""
        for first, last in ranges(test):
            item = f"{macro}(0x{first:04X}, 0x{last:04X}) "
            if len(line) + len(item) > 110:
                out.write(line.rstrip() + "\n")
                line = ""
            line += item
        out.write(line.rstrip() + "\n")
