"""Shows the titles and page counts of PDF files: python3 shim.py SHIM.SO FILE..."""
import ctypes
import sys

shim = ctypes.CDLL(sys.argv[1])


def call(function, *arguments):
    if error := function(*arguments):
        text = ctypes.create_string_buffer(256)
        shim.shimExplain(error, text)
        raise RuntimeError(text.value.decode())


call(shim.shimStart)
for file in sys.argv[2:]:
    doc, pages, title = ctypes.c_void_p(), ctypes.c_int32(), ctypes.create_string_buffer(4096)
    try:
        call(shim.shimOpen, file.encode(), None, ctypes.byref(doc))
        call(shim.shimCountPages, doc, ctypes.byref(pages))
        call(shim.shimGetInfo, doc, b"Title", title, ctypes.c_size_t(len(title)))
        call(shim.shimClose, doc)
        print(f"{file}: {pages.value} pages, {title.value.decode()!r}")
    except RuntimeError as error:
        print(f"{file}: {error}")
shim.shimStop()
