// The texts of result codes and messages, and how arguments are put into them.
#include "KvRxSystemServices.h"

#include <algorithm>
#include <charconv>
#include <cwchar>
#include <functional>

namespace {

struct Message {
  KvUInt32 number;
  const KvChar* text;
};

constexpr Message kMessages[] = {
#define KV_RESULT(number, name, message) {number, message},
#include "KvResults.def"
#undef KV_RESULT
#define KV_MESSAGE(number, name, message) {number, message},
#include "KvMessages.def"
#undef KV_MESSAGE
};
static_assert(std::ranges::adjacent_find(kMessages, std::greater_equal{}, &Message::number) == std::end(kMessages),
              "numbers must ascend");

const KvChar* messageText(KvUInt32 number) {
  const Message* message = std::ranges::lower_bound(kMessages, number, {}, &Message::number);
  return message != std::end(kMessages) && message->number == number ? message->text : nullptr;
}

// Every argument is formatted by its own type, whatever the message expects.
struct ArgumentText {
  KvString operator()(const KvString& text) const { return text; }
  KvString operator()(KvInt64 value) const { return number(value); }
  KvString operator()(double value) const { return number(value, std::chars_format::general, 6); }

private:
  template<class... A> static KvString number(A... value) { // like printf, but with a decimal point in every locale
    char digits[32];
    return KvString::fromUtf8({digits, std::to_chars(digits, std::end(digits), value...).ptr});
  }
};

} // namespace

KvString KvRxStdServices::formatMessageArgs(KvUInt32 number, const KvMsgArgs& args) {
  const KvChar* text = messageText(number);
  if (!text) return KvString().format(L"Message <%u>", number);
  KvString result;
  auto arg = args.begin();
  while (const KvChar* place = std::wcschr(text, L'%')) {
    result += KvString(text, static_cast<int>(place - text));
    if (arg != args.end()) result += std::visit(ArgumentText(), *arg++);
    text = place + (place[1] == L'l' ? 3 : 2); // %d, %g or %ls
  }
  return result += text;
}
