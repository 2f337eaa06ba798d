// One header field (RFC 5322).
#pragma once

#include <exception>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "mime_parser/headers/header_param.h"

namespace mime {

class NotFoundException : public std::exception {
 public:
  const char* what() const noexcept override { return text_.c_str(); }

 protected:
  NotFoundException(std::string kind, std::string_view name)
      : text_(std::move(kind.append(" '").append(name).append("' not found"))) {}

 private:
  std::string text_;
};

struct HeaderFieldNotFound : NotFoundException {
  explicit HeaderFieldNotFound(std::string_view name) : NotFoundException("Header field", name) {}
};

struct HeaderParamNotFound : NotFoundException {
  explicit HeaderParamNotFound(std::string_view name)
      : NotFoundException("Header parameter", name) {}
};

// A change leaves all other parameters as they are written, also those that can't be read. Names of
// parameters are compared without regard to case.
class HeaderField {
 public:
  // Its lines, with their line breaks.
  explicit HeaderField(std::string rawData);

  // A continuation line. Raises std::runtime_error once the field is changed.
  void addChunk(std::string_view line);

  // Empty when none could be read.
  const std::string& name() const { return name_; }
  // Of a structured field: without comments, folding and parameters.
  const std::string& value() const { return value_; }
  // The value as it is meant for people: of a field without parameters with its folds and all that
  // follows a semicolon.
  std::string text() const;
  std::string_view rawValue() const { return std::string_view(rawData_).substr(valueStart_); }
  // They are read anew each time. With `only`, just those of that name.
  std::vector<HeaderParam> params(std::optional<std::string_view> only = std::nullopt) const;

  bool hasParam(std::string_view name) const { return !params(name).empty(); }
  // Raises HeaderParamNotFound.
  std::string readParam(std::string_view name) const;

  // The parameters stay in the two fields that have some.
  void setValue(std::string_view value);
  // Takes the place of all parameters of that name. Quotes around `value` are no part of it; one
  // that is no token is written in quotes too. REQUIRES: no line break in it, and no other quote or
  // backslash that is not escaped.
  void setParam(std::string_view name, std::string_view value);

  // With its line break.
  const std::string& toString() const { return rawData_; }

 private:
  void parse();
  // The name stands before the first, the main value. The others may lie in the field itself.
  void rewrite(const std::vector<std::string_view>& items);
  // After the example of its own.
  std::string lineBreak() const;

  std::string rawData_;
  std::string name_;
  std::size_t valueStart_ = 0;
  std::string value_;
  bool structured_ = false;
  bool modified_ = false;
};

// Whether a line of data, without its line break, looks like one of the well-known fields.
bool isHeaderLine(std::string_view line);

}  // namespace mime
