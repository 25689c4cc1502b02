/* An XML parser whose events go to chains of procedures. The procedure added last is called first, and one
 * that returns true ends the chain. XMLParserNewKelImporter makes a parser with the procedures that read
 * an XML dump of PDF objects (importer.cpp); a plug-in can add its own to override them. The functions
 * have C linkage because plug-ins call them through a function table. */
#pragma once

#include "tovk/kel.h"

namespace tovk {

struct XMLParserRec;

/* A parser without procedures. */
XMLParserRec* XMLParserNew();

extern "C" {

/* `attributes` alternates names and values, and ends in null. */
typedef BXBool (*XMLStartElementProc)(const char16_t* name, const char16_t* const* attributes,
                                      void* clientData);
/* Receives the text of the innermost element, in pieces; `size` is in bytes. In the last call for an
 * element `isEnd` is true, and `text` is null if no text remains. */
typedef BXBool (*XMLTextProc)(const char16_t* element, const char16_t* text, uint32_t size, BXBool isEnd,
                              void* clientData);
typedef BXBool (*XMLBeginIntoObjectProc)(BXStm stream, KelObj target, void* clientData);
typedef BXBool (*XMLBeginProc)(BXStm stream, void* argument, void* clientData);
/* Called when the parser is destroyed. Every such procedure is called, whatever it returns. */
typedef BXBool (*XMLDestroyProc)(void* clientData);

XMLParserRec* XMLParserNewKelImporter();
void XMLParserDestroy(XMLParserRec* parser);

/* The next two functions raise what the stream or a procedure raises, and badParameter for XML that is not
 * well-formed. What was built until then stays. */
/* Parses `stream`. For a parser from XMLParserNewKelImporter, `argument` is the KelDoc; the entries of the
 * dumped catalog and Info dictionary are put into that document's own. */
void XMLParserParse(XMLParserRec* parser, BXStm stream, void* argument);
/* The importer adds the top-level values to `target`, an array or a dictionary. */
void XMLParserParseIntoObject(XMLParserRec* parser, BXStm stream, KelObj target);

void XMLParserAddStartElementProc(XMLParserRec* parser, XMLStartElementProc procedure, void* clientData);
void XMLParserAddTextProc(XMLParserRec* parser, XMLTextProc procedure, void* clientData);
void XMLParserAddBeginIntoObjectProc(XMLParserRec* parser, XMLBeginIntoObjectProc procedure,
                                     void* clientData);
void XMLParserAddBeginProc(XMLParserRec* parser, XMLBeginProc procedure, void* clientData);
void XMLParserAddDestroyProc(XMLParserRec* parser, XMLDestroyProc procedure, void* clientData);

/* Two stacks: the names of the open elements, and objects that the procedures share. Index 0 is the bottom,
 * the top of an empty stack is -1, and an index outside raises badParameter. */
int32_t XMLParserGetElementTop(XMLParserRec* parser);
BXText XMLParserGetElement(XMLParserRec* parser, int32_t index); /* the parser owns the result */
int32_t XMLParserGetObjectTop(XMLParserRec* parser);
int32_t XMLParserGetObjectKind(XMLParserRec* parser, int32_t index);
KelObj XMLParserGetObject(XMLParserRec* parser, int32_t index);
void XMLParserPushObject(XMLParserRec* parser, KelObj object, int32_t kind);
/* Pops the top object, and returns the number of objects before the pop. */
int32_t XMLParserPopObject(XMLParserRec* parser);

}  // extern "C"
}  // namespace tovk
