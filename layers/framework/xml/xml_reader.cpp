#include "framework/xml/xml_reader.h"

#include "framework/text/utf8.h"
#include "platform/answer.h"

namespace vorn {

// Turns the parser's events into a sequence that is read on demand. It holds the events of one chunk.
class XmlEventQueue final : private XmlEvents {
 public:
  enum class Kind { Start, Text, End };
  struct Event {
    Kind kind;
    XmlElement element;
    size_t first = 0, size = 0;  // a range of text_ for a text, or of attributes_ for a start tag
  };
  struct Attribute {
    const char* name;
    std::string value;
  };

  explicit XmlEventQueue(IStream* stream) : stream_(stream) {}

  // The event, its text and its attributes are valid until the next call. The root must not have ended.
  const Event& next() {
    while (next_ == events_.size()) {
      events_.clear();
      attributes_.clear();
      text_.clear();
      next_ = 0;
      if (!parser_.parseMore(*stream_)) throw Failure(E_UNEXPECTED, u"The document has ended.");
    }
    return events_[next_++];
  }
  std::string_view text(const Event& event) const { return std::string_view(text_).substr(event.first, event.size); }
  std::span<const Attribute> attributes(const Event& event) const {
    return std::span(attributes_).subspan(event.first, event.size);
  }
  void throwIfStopped() const { parser_.throwIfStopped(); }
  // Checks the input that follows the root element.
  void finish() {
    while (parser_.parseMore(*stream_)) continue;
  }

 private:
  void startElement(const XmlElement& element, XmlAttributeViews attributes) override {
    const size_t first = attributes_.size();
    for (size_t i = 0; i < attributes.size(); ++i)
      attributes_.push_back({attributes.name(i), std::string(attributes.rawValue(i))});
    events_.push_back({Kind::Start, element, first, attributes.size()});
  }
  void characters(std::string_view text) override {
    text_ += text;
    events_.push_back({Kind::Text, {}, text_.size() - text.size(), text.size()});
  }
  void endElement() override { events_.push_back({Kind::End, {}}); }

  const Ref<IStream> stream_;
  XmlParser parser_{*this};
  std::vector<Event> events_;
  std::vector<Attribute> attributes_;
  std::string text_;
  size_t next_ = 0;
};

// The position of a reader in its document. All methods throw on failure.
class XmlCursor {
 public:
  struct Tag {
    XmlElement element;
    std::vector<XmlEventQueue::Attribute> attributes;
  };

  explicit XmlCursor(IStream* stream) : queue_(stream) { moveToNextTag(); }

  bool hasElement() const {
    throwIfFailed();
    return state_ != State::AfterLastChild;
  }
  const Tag& current() const {
    if (!hasElement()) throw Failure(E_UNEXPECTED, u"The reader is not on an element.");
    return current_;
  }

  std::string_view readText() {
    if (state_ == State::TextRead) return text_;
    text_.clear();
    consume([&](const Event& event) {
      if (event.kind == Kind::Text) text_ += queue_.text(event);
    });
    state_ = State::TextRead;
    return text_;
  }
  const XmlElements& readTree() {
    tree_.clear();
    tree_.startElement(current().element, {});
    consume([&](const Event& event) {
      if (event.kind == Kind::Start)
        tree_.startElement(event.element, {});
      else if (event.kind == Kind::Text)
        tree_.characters(queue_.text(event));
      else
        tree_.endElement();
    });
    return tree_;
  }

  bool next() {
    if (state_ == State::Unread) consume([](const Event&) {});
    throwIfFailed();
    if (entered_.empty())
      state_ = State::AfterLastChild;
    else if (hasElement())
      moveToNextTag();
    return hasElement();
  }
  void enter() {
    requireUnread();
    entered_.push_back(std::move(current_));
    moveToNextTag();
  }
  void leave() {
    if (entered_.empty()) throw Failure(E_UNEXPECTED, u"The reader has not entered an element.");
    while (next()) continue;
    current_ = std::move(entered_.back());
    entered_.pop_back();
    endCurrent();
  }

 private:
  using Event = XmlEventQueue::Event;
  using Kind = XmlEventQueue::Kind;
  enum class State {
    Unread,          // after the start tag of the current element
    TextRead,        // after its end tag, and text_ holds its text
    Read,            // after its end tag
    AfterLastChild,  // after the end tag of the entered element, or after the root
    Failed,          // a move threw, so the position is unknown
  };

  void requireUnread() const {
    throwIfFailed();
    if (state_ != State::Unread) throw Failure(E_UNEXPECTED, u"The reader is not at the start of an element.");
  }
  // The parser repeats its error. If it has none, the move failed because memory ran out.
  void throwIfFailed() const {
    if (state_ != State::Failed) return;
    queue_.throwIfStopped();
    throw std::bad_alloc();
  }

  void moveToNextTag() {
    state_ = State::Failed;
    const Event* event = &queue_.next();
    while (event->kind == Kind::Text) event = &queue_.next();
    if (event->kind == Kind::Start) {
      const auto attributes = queue_.attributes(*event);
      current_.element = event->element;
      current_.attributes.assign(attributes.begin(), attributes.end());
    }
    state_ = event->kind == Kind::Start ? State::Unread : State::AfterLastChild;
  }
  // Passes each event of the current element's content to `visit`, and then its end tag.
  template <class Visit>
  void consume(Visit&& visit) {
    requireUnread();
    state_ = State::Failed;
    for (size_t depth = 1; depth > 0;) {
      const Event& event = queue_.next();
      if (event.kind == Kind::Start) ++depth;
      if (event.kind == Kind::End) --depth;
      visit(event);
    }
    endCurrent();
  }
  void endCurrent() {
    state_ = State::Failed;
    if (entered_.empty()) queue_.finish();
    state_ = State::Read;
  }

  XmlEventQueue queue_;
  State state_ = State::Failed;
  Tag current_;
  std::vector<Tag> entered_;
  std::string text_;
  XmlElements tree_;
};

XMLReader::XMLReader() = default;
XMLReader::~XMLReader() = default;

HRESULT XMLReader::SetStream(IStream* stream) noexcept {
  if (!stream) return E_POINTER;
  cursor_.reset();
  return attempt<IXMLReader>([&] { cursor_ = std::make_unique<XmlCursor>(stream); });
}

HRESULT XMLReader::get_LocalName(BSTR* name) noexcept {
  return produce<IXMLReader>(name, [&] { return std::string_view(currentElement().name); });
}

HRESULT XMLReader::get_Text(BSTR* text) noexcept {
  RETURN_IF_FAILED(clearOut(text));
  return attempt<IXMLReader>([&] { check(readXmlString(currentElement(), cursor().readText(), text)); });
}

HRESULT XMLReader::get_Value(VARIANT* value) noexcept {
  RETURN_IF_FAILED(clearOut(value));
  return attempt<IXMLReader>([&] { check(readXmlValue(currentElement(), cursor().readText(), *value)); });
}

HRESULT XMLReader::get_AttributeCount(int32_t* count) noexcept {
  return produce<IXMLReader>(count, [&] { return cursor().current().attributes.size(); });
}

HRESULT XMLReader::GetAttribute(int32_t index, BSTR* localName, BSTR* value) noexcept {
  RETURN_IF_FAILED(clearOut(localName, value));
  return attempt<IXMLReader>([&] {
    const auto& attributes = cursor().current().attributes;
    if (index < 0 || static_cast<size_t>(index) >= attributes.size()) throw Failure(E_INVALIDARG);
    constexpr std::string_view kAmpersand = "&#38;";
    const std::string_view raw = attributes[index].value;
    std::string text;
    for (size_t at = 0; at < raw.size(); at += raw.substr(at).starts_with(kAmpersand) ? kAmpersand.size() : 1)
      text += raw[at];
    BString name;
    check(answer(name.out(), std::string_view(attributes[index].name)));
    check(answer(value, std::string_view(text)));
    *localName = name.detach();
  });
}

HRESULT XMLReader::get_HasElement(VARIANT_BOOL* hasElement) noexcept {
  return produce<IXMLReader>(hasElement, [&] { return cursor().hasElement(); });
}

HRESULT XMLReader::NextElement() noexcept {
  return attempt<IXMLReader>([&] { return cursor().next() ? S_OK : S_FALSE; });
}

HRESULT XMLReader::EnterElement() noexcept {
  return attempt<IXMLReader>([&] { cursor().enter(); });
}

HRESULT XMLReader::LeaveElement() noexcept {
  return attempt<IXMLReader>([&] { cursor().leave(); });
}

const XmlElement& XMLReader::currentElement() const { return cursor().current().element; }

const XmlElements& XMLReader::readTree() { return cursor().readTree(); }

XmlCursor& XMLReader::cursor() const {
  if (!cursor_) throw Failure(E_UNEXPECTED, u"The reader has no stream.");
  return *cursor_;
}

}  // namespace vorn
