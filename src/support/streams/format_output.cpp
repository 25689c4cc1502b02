/* Formatted output, like printf (format.h). */
#include <algorithm>
#include <cmath>
#include <cstring>

#include "support/streams/digits.h"
#include "support/streams/format.h"
#include "support/strings.h"

namespace tovk {
namespace {

constexpr int mostPlaces = 60; /* decimal places; beyond them only zeros are added */

struct Directive {
  bool space = false, alternate = false, plus = false, left = false, zero = false, trim = false;
  int width = 0;
  int precision = -1;
  char conversion = 0;
};

/* The output of one directive, in the order: prefix, leading zeros, body, trailing zeros, suffix. */
struct Field {
  char prefix[3] = "";
  int leadingZeros = 0;
  const char* body = buffer;
  int length = 0;
  int trailingZeros = 0;
  char suffix[8] = "";
  char buffer[400]; /* for any double: 309 digits, the point and 60 places */

  void put(char c) { buffer[length++] = c; }
  int width() const {
    return static_cast<int>(std::strlen(prefix) + std::strlen(suffix)) + leadingZeros + length +
           trailingZeros;
  }
  void setSign(const Directive& directive, bool negative) {
    prefix[0] = negative ? '-' : directive.plus ? '+' : directive.space ? ' ' : '\0';
  }
};

int readNumber(const char*& format) {
  int value = 0;
  while (BXisdigit(*format)) value = std::min(value * 10 + (*format++ - '0'), 1 << 20);
  return value;
}

Directive readDirective(const char*& format, va_list& arguments) {
  Directive directive;
  for (;; ++format) {
    if (*format == ' ')
      directive.space = true;
    else if (*format == '#')
      directive.alternate = true;
    else if (*format == '+')
      directive.plus = true;
    else if (*format == '-')
      directive.left = true;
    else if (*format == '0')
      directive.zero = true;
    else if (*format == '^')
      directive.trim = true;
    else
      break;
  }
  if (*format == '*') {
    ++format;
    int width = va_arg(arguments, int);
    directive.left |= width < 0;
    directive.width = std::min(std::abs(std::max(width, -(1 << 20))), 1 << 20);
  } else {
    directive.width = readNumber(format);
  }
  if (*format == '.') {
    ++format;
    if (*format == '*') {
      ++format;
      directive.precision = std::clamp(va_arg(arguments, int), -1, 1 << 20);
    } else {
      directive.precision = readNumber(format);
    }
  }
  if (*format == 'h' || *format == 'l') ++format;
  directive.conversion = *format;
  if (*format) ++format;
  return directive;
}

void formatInteger(Field& field, const Directive& directive, uint32_t value, uint32_t base) {
  bool isSigned = BXtolower(directive.conversion) == 'd';
  bool negative = isSigned && static_cast<int32_t>(value) < 0;
  if (negative) value = 0 - value;
  if (isSigned) field.setSign(directive, negative);
  int precision = directive.precision < 0 ? 1 : directive.precision;
  if (directive.zero)
    precision = std::max(precision, directive.width - static_cast<int>(std::strlen(field.prefix)));

  const char* digits = directive.conversion == 'X' ? "0123456789ABCDEF" : "0123456789abcdef";
  char* first = field.buffer + 32;
  char* end = first;
  for (; value; value /= base) *--first = digits[value % base];
  field.body = first;
  field.length = static_cast<int>(end - first);
  field.leadingZeros = std::max(precision - field.length, 0);
  if (directive.alternate && field.length > 0) {
    if (base == 16) std::memcpy(field.prefix, directive.conversion == 'X' ? "0X" : "0x", 3);
    if (directive.conversion == 'o') field.leadingZeros = std::max(field.leadingZeros, 1);
  }
}

void exponentForm(Field& field, const Directive& directive, const Digits& digits, int precision, bool upper) {
  field.setSign(directive, digits.negative);
  field.put(digits.at(0));
  if (precision > 0 || directive.alternate) field.put('.');
  int places = std::min(precision, Digits::most - 1);
  for (int i = 1; i <= places; ++i) field.put(digits.at(i));
  field.trailingZeros = precision - places;
  int exponent = digits.count ? digits.point - 1 : 0;
  char* out = field.suffix;
  *out++ = upper ? 'E' : 'e';
  *out++ = exponent < 0 ? '-' : '+';
  exponent = std::abs(exponent);
  if (exponent >= 100) *out++ = static_cast<char>('0' + exponent / 100);
  *out++ = static_cast<char>('0' + exponent / 10 % 10);
  *out++ = static_cast<char>('0' + exponent % 10);
}

void fixedForm(Field& field, const Directive& directive, const Digits& digits, int precision) {
  field.setSign(directive, digits.negative && digits.count > 0);
  if (digits.point <= 0) field.put('0');
  for (int i = 0; i < digits.point; ++i) field.put(digits.at(i));
  if (precision > 0 || directive.alternate) field.put('.');
  int places = std::min(precision, mostPlaces);
  for (int i = 0; i < places; ++i) field.put(digits.at(digits.point + i));
  if (!directive.trim) {
    field.trailingZeros = precision - places;
  } else if (precision > 0 || directive.alternate) {
    while (field.buffer[field.length - 1] == '0') --field.length;
    if (field.buffer[field.length - 1] == '.') --field.length;
  }
}

void formatReal(Field& field, const Directive& directive, double value) {
  if (!std::isfinite(value)) {
    field.body = std::isnan(value) ? "NaN" : "Infinity";
    field.length = static_cast<int>(std::strlen(field.body));
    return;
  }
  int precision = directive.precision < 0 ? 6 : directive.precision;
  bool upper = isUpper(directive.conversion);
  char conversion = static_cast<char>(BXtolower(directive.conversion));
  if (conversion == 'f') {
    fixedForm(field, directive, BXfcvt(value, std::min(precision, mostPlaces)), precision);
  } else if (conversion == 'e') {
    exponentForm(field, directive, FormatDoubleDigits(value, std::min(precision + 1, Digits::most)),
                 precision, upper);
  } else {
    precision = std::max(precision, 1);
    Digits digits = FormatDoubleDigits(value, std::min(precision, Digits::most));
    if (digits.count == 0) digits.point = 1;
    digits.dropZeros();
    int significant = directive.alternate ? precision : digits.count;
    if (digits.point < -3 || digits.point > precision) {
      exponentForm(field, directive, digits, significant - 1, upper);
    } else {
      fixedForm(field, directive, digits, std::max(significant - digits.point, 0));
    }
  }
}

void formatText(Field& field, const Directive& directive, const char* text) {
  field.body = text ? text : "(null)";
  field.length = static_cast<int>(strnlen(field.body, directive.precision < 0 ? 32767 : directive.precision));
}

void repeat(BXStmRec& stream, char byte, int count) {
  while (count-- > 0) stream.PutByte(static_cast<uint8_t>(byte));
}

int32_t writeField(BXStmRec& stream, const Field& field, const Directive& directive) {
  int padding = std::max(directive.width - field.width(), 0);
  if (!directive.left) repeat(stream, ' ', padding);
  stream.Write(field.prefix, std::strlen(field.prefix));
  repeat(stream, '0', field.leadingZeros);
  stream.Write(field.body, static_cast<size_t>(field.length));
  repeat(stream, '0', field.trailingZeros);
  stream.Write(field.suffix, std::strlen(field.suffix));
  if (directive.left) repeat(stream, ' ', padding);
  return padding + field.width();
}

}  // namespace

int32_t PDFormatEngine(BXStmRec& stream, const char* format, va_list given) {
  va_list arguments;
  va_copy(arguments, given);
  int32_t written = 0;
  while (*format) {
    if (*format != '%') {
      size_t run = std::strcspn(format, "%");
      stream.Write(format, run);
      format += run;
      written += static_cast<int32_t>(run);
      continue;
    }
    ++format;
    Directive directive = readDirective(format, arguments);
    if (!directive.conversion) break;
    Field field;
    switch (directive.conversion) {
      case 'd':
      case 'D':
      case 'u':
      case 'U': formatInteger(field, directive, va_arg(arguments, uint32_t), 10); break;
      case 'o':
      case 'O': formatInteger(field, directive, va_arg(arguments, uint32_t), 8); break;
      case 'x':
      case 'X': formatInteger(field, directive, va_arg(arguments, uint32_t), 16); break;
      case 'c': field.put(static_cast<char>(va_arg(arguments, int))); break;
      case 's': formatText(field, directive, va_arg(arguments, const char*)); break;
      case 'e':
      case 'E':
      case 'f':
      case 'g':
      case 'G': formatReal(field, directive, va_arg(arguments, double)); break;
      default: field.put(directive.conversion);
    }
    written += writeField(stream, field, directive);
  }
  va_end(arguments);
  return written;
}

int32_t FormatEngineStmPrintf(BXStm stream, const char* format, ...) {
  if (!stream || !format) return -1;
  va_list arguments;
  va_start(arguments, format);
  int32_t written = 0;
  if (attempt([&] { written = PDFormatEngine(*stream, format, arguments); })) stream->broken = true;
  va_end(arguments);
  return stream->broken ? -1 : written;
}

}  // namespace tovk
