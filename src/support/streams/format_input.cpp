/* Formatted input, like scanf (format.h). */
#include <charconv>
#include <cstring>

#include "support/numbers.h"
#include "support/streams/format.h"
#include "support/strings.h"

namespace tovk {
namespace {

constexpr int32_t longestText = 30000;
constexpr int longestNumber = 63;

bool isBlank(int c) { return c == ' ' || c == '\t' || c == '\n'; }

void skipBlanks(BXStmRec& stream) {
  int c;
  do c = stream.GetByte();
  while (isBlank(c));
  if (c >= 0) stream.Unget();
}

struct ScanDirective {
  int32_t width = longestText;
  enum Size { shortSize, usualSize, longSize } size = usualSize; /* `longSize` makes a real a double */
  char conversion = 0;
  bool stops[256] = {}; /* the bytes that end a %[ or %s */
};

/* Parses the character set of a "%[...]" directive, and marks in `stops` the bytes that end the field. */
void BuildScanSet(const char*& format, bool (&stops)[256]) {
  bool negated = *format == '^';
  if (negated) ++format;
  std::memset(stops, !negated, sizeof stops);
  while (*format && *format != ']') stops[static_cast<uint8_t>(*format++)] = negated;
  if (*format) ++format;
}

ScanDirective readDirective(const char*& format) {
  ScanDirective directive;
  int32_t width = 0;
  while (BXisdigit(*format)) width = std::min(width * 10 + (*format++ - '0'), longestText);
  if (width > 0) directive.width = width;
  if (*format == 'l' || *format == 'h')
    directive.size = *format++ == 'l' ? ScanDirective::longSize : ScanDirective::shortSize;
  directive.conversion = *format;
  if (!directive.conversion) return directive;
  ++format;
  if (isUpper(directive.conversion)) {
    directive.conversion = static_cast<char>(BXtolower(directive.conversion));
    directive.size = ScanDirective::longSize;
  }
  if (directive.conversion == '[') BuildScanSet(format, directive.stops);
  if (directive.conversion == 's')
    for (int blank : {' ', '\t', '\n'}) directive.stops[blank] = true;
  return directive;
}

/* This and ScanField return whether a value was stored, and set `ended` when the input ran out. */
bool ScanStringField(BXStmRec& stream, const ScanDirective& directive, char* destination, bool& ended) {
  int32_t width = directive.conversion == 'c' && directive.width == longestText ? 1 : directive.width;
  if (directive.conversion == 's') skipBlanks(stream);
  int32_t count = 0;
  while (count < width) {
    int c = stream.GetByte();
    if (c < 0) {
      ended = true;
      break;
    }
    if (directive.stops[c]) {
      stream.Unget();
      break;
    }
    if (destination) destination[count] = static_cast<char>(c);
    ++count;
  }
  if (!destination || count == 0) return false;
  if (directive.conversion != 'c') destination[count] = 0;
  return true;
}

/* The characters of a number that were read, without its sign. */
struct NumberText {
  char text[longestNumber + 2];
  int length = 0;
  bool negative = false;
};

NumberText readNumber(BXStmRec& stream, int32_t width, int base, bool real, bool& ended) {
  NumberText number;
  bool exponent = false;
  int c = stream.GetByte();
  if ((c == '-' || c == '+') && width-- > 0) {
    number.negative = c == '-';
    c = stream.GetByte();
  }
  for (; c >= 0 && width > 0 && number.length < longestNumber; c = stream.GetByte(), --width) {
    bool digit = BXisdigit(c) || (base == 16 && hexValue(c) >= 0) || (real && c == '.');
    if (!digit && real && BXtolower(c) == 'e' && !exponent && number.length > 0) {
      int next = stream.GetByte();
      if (next == '+' || next == '-' || BXisdigit(next)) {
        exponent = true;
        number.text[number.length++] = 'e';
        if (next != '+') number.text[number.length++] = static_cast<char>(next);
        --width;
        continue;
      }
      if (next >= 0) stream.Unget();
    }
    if (!digit) break;
    number.text[number.length++] = static_cast<char>(c);
  }
  if (c >= 0)
    stream.Unget();
  else
    ended = true;
  return number;
}

bool ScanField(BXStmRec& stream, const ScanDirective& directive, void* destination, bool& ended) {
  bool real = directive.conversion == 'e' || directive.conversion == 'f';
  uint32_t base = directive.conversion == 'o' ? 8 : directive.conversion == 'x' ? 16 : 10;
  skipBlanks(stream);
  NumberText number = readNumber(stream, directive.width, static_cast<int>(base), real, ended);
  if (!destination || number.length == 0) return false;
  if (real) {
    double value = BXatofChecked({number.text, static_cast<size_t>(number.length)});
    if (number.negative) value = -value;
    if (directive.size == ScanDirective::longSize)
      *static_cast<double*>(destination) = value;
    else
      *static_cast<float*>(destination) = static_cast<float>(value);
    return true;
  }
  uint32_t value = 0;
  for (int i = 0; i < number.length; ++i)
    value = value * base + static_cast<uint32_t>(hexValue(number.text[i]));
  if (number.negative) value = 0 - value;
  if (directive.size == ScanDirective::shortSize)
    *static_cast<uint16_t*>(destination) = static_cast<uint16_t>(value);
  else
    *static_cast<uint32_t*>(destination) = value;
  return true;
}

}  // namespace

int32_t PDScanEngine(BXStmRec& stream, const char* format, va_list given) {
  va_list arguments;
  va_copy(arguments, given);
  int32_t stored = 0;
  bool ended = false;
  while (*format && !ended) {
    char c = *format++;
    if (isBlank(c)) {
      skipBlanks(stream);
    } else if (c == '%' && *format != '%') {
      bool suppress = *format == '*';
      if (suppress) ++format;
      ScanDirective directive = readDirective(format);
      if (!directive.conversion) break;
      void* destination = suppress ? nullptr : va_arg(arguments, void*);
      bool text = directive.conversion == 's' || directive.conversion == 'c' || directive.conversion == '[';
      stored += text ? ScanStringField(stream, directive, static_cast<char*>(destination), ended)
                     : ScanField(stream, directive, destination, ended);
    } else {
      if (c == '%') ++format;
      int found = stream.GetByte();
      if (found == static_cast<uint8_t>(c)) continue;
      if (found >= 0) stream.Unget();
      break;
    }
  }
  va_end(arguments);
  return stored;
}

int32_t StmScanf(BXStmRec& stream, const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  int32_t stored = PDScanEngine(stream, format, arguments);
  va_end(arguments);
  return stored;
}

}  // namespace tovk
