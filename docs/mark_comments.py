"""Prints a header with its ordinary comments marked for Doxygen, so that the headers themselves need no markup.

The first comment describes the file, `---- Title ----` begins a section, a comment behind code describes that code,
and any other comment describes what follows it.
"""
import re
import sys

SECTION = re.compile(r" ---- (.*?) ----(.*)", re.S)
CODE = re.compile(r"(`[^`]*`|^ \*     .*$)", re.M)  # in backticks, or indented


def escaped(text):
    """Keeps Doxygen from reading prose as commands, tags or links."""
    pieces = CODE.split(text)
    pieces[::2] = [re.sub(r"[\\@<>#%&]", r"\\\g<0>", prose) for prose in pieces[::2]]
    return "".join(pieces)


def marked(header):
    in_section = False

    def mark(comment):
        nonlocal in_section
        text = escaped(comment[1])
        code_before = header[header.rfind("\n", 0, comment.start()) + 1 : comment.start()].strip()
        if comment.start() == 0:
            return f"/** @file\n *{text}*/"
        if section := SECTION.match(text):
            end_of_last = "/**@}*/ " if in_section else ""
            in_section = True
            return f"{end_of_last}/** @name {section[1]}\n *{section[2]}*/ /**@{{*/"
        if code_before.endswith("{"):
            return comment[0]
        return f"/**<{text}*/" if code_before else f"/**{text}*/"

    result = re.sub(r"/\*(?!\*)(.*?)\*/", mark, header, flags=re.S)
    return result + ("/**@}*/\n" if in_section else "")


with open(sys.argv[1], encoding="utf-8") as source:
    sys.stdout.write(marked(source.read()))
