// Reading, writing and deleting by path.
#include <list>
#include <random>

#include "core/metadata/sync_writer.h"
#include "metadata_documents/documents.h"
#include "platform/system/locale.h"
#include "support/failing_memory.h"

namespace vorn::documents {
namespace {

// A plain tree that follows the documented rules. An element holds text, followed by elements.
struct Element {
  std::string name, text;
  bool isMarked = false;
  // A list, because the functions below hold pointers to elements while others are appended or
  // removed. A vector would move its elements and leave those pointers dangling.
  std::list<Element> children;

  std::string xml() const {
    std::string content = text;
    for (const Element& child : children) content += child.xml();
    // The text is written without escaping, so the model may only be given text that needs none.
    // The random test uses the letter t followed by digits.
    return '<' + name + (isMarked ? " Sync='TRUE'" : "") + (content.empty() ? "/>" : '>' + content + "</" + name + '>');
  }
};

// One part of a path, such as b[1], whose position counts from zero.
struct Step {
  std::string name;
  int position;  // -1: every element of this name
};
using Steps = std::span<const Step>;
using Elements = std::vector<Element*>;

// Follows the steps one level at a time and returns the matches in document order. No steps left
// means that the element itself is the match. All results of one call lie at the same depth, so
// none contains another.
Elements matchesOf(Element& parent, Steps steps) {
  if (steps.empty()) return {&parent};
  Elements found;
  // Counts only the children with the right name, separately for each parent. For b[1] over b, a,
  // b the first b compares 0 and raises it to 1, a is skipped, and the last b compares 1 and
  // matches.
  int position = 0;
  for (Element& child : parent.children)
    if (child.name == steps[0].name && (steps[0].position < 0 || position++ == steps[0].position))
      std::ranges::copy(matchesOf(child, steps.subspan(1)), std::back_inserter(found));
  return found;
}

// Walks the steps, reusing elements that match and creating those that are missing, and collects
// the elements at the end of the path. With addNew the last step creates an element even if some
// exist.
void createIn(Element& parent, Steps steps, bool addNew, Elements& leaves) {
  if (steps.empty()) return leaves.push_back(&parent);
  Elements next = matchesOf(parent, steps.first(1));
  // The new element takes its name from the step but ignores the position, as it can only be
  // appended. The caller has to check whether it landed where the path asked.
  if (next.empty() || (addNew && steps.size() == 1)) next = {&parent.children.emplace_back(Element{steps[0].name})};
  for (Element* each : next) createIn(*each, steps.subspan(1), addNew, leaves);
}

// Applies one write to the model. Mode 1 writes only where nothing matches, mode 2 only where
// something does, mode 3 adds another element, and mode 0 replaces or adds.
HRESULT writeIn(Element& root, Steps steps, const std::string& text, int mode, bool markSync, bool syncFlag) {
  // Kept for undoing, since createIn may have added several levels before the write turns out to
  // be impossible.
  const Element before = root;
  Elements targets = matchesOf(root, steps);
  // With no match mode 2 has nothing to replace, and with a match mode 1 has nothing to add.
  // Neither counts as an error.
  if (mode == (targets.empty() ? 2 : 1)) return S_FALSE;
  if (targets.empty() || mode == 3) {
    Elements leaves;
    createIn(root, steps, mode == 3, leaves);
    // Selects again, because a created element may not satisfy its own path. Writing a[2] beside a
    // single a appends one at position 1, so nothing matches and the tree is restored. Beside two
    // it lands at 2 and the write goes on.
    targets = matchesOf(root, steps);
    // Keeps only the elements just created, so that mode 3 does not overwrite older ones with the
    // same name.
    std::erase_if(targets, [&](Element* each) { return std::ranges::count(leaves, each) == 0; });
    if (targets.empty()) return root = before, E_FAIL;
    // Gives new elements the mark that the loop below looks for, so a marked write reaches them
    // even without syncFlag.
    for (Element* each : targets) each->isMarked = markSync;
  }
  // A marked write passes over unmarked elements unless syncFlag is set, and still reports S_OK.
  // Elements that are written lose their children and take over the mark of this write.
  for (Element* each : targets)
    if (!markSync || syncFlag || each->isMarked) *each = {each->name, text, markSync};
  return S_OK;
}

// Needs at least one step, because the parents are found by dropping the last one.
HRESULT deleteIn(Element& root, Steps steps) {
  // All targets are chosen before anything is removed. Deleting while selecting would shift the
  // positions, and a[0] could then take more than the first a.
  const Elements targets = matchesOf(root, steps);
  for (Element* parent : matchesOf(root, steps.first(steps.size() - 1)))
    parent->children.remove_if([&](Element& child) { return std::ranges::count(targets, &child) > 0; });
  return targets.empty() ? S_FALSE : S_OK;
}

TEST(MetadataPathsTest, RandomWritesAndDeletesAgreeWithAPlainTree) {
  std::map<HRESULT, int> results;
  for (unsigned seed = 0; seed < 40; ++seed) {
    // The generator's sequence is fixed by the standard, so a seed named in a failure replays the
    // same events.
    std::mt19937 random(seed);
    const auto below = [&](int limit) { return static_cast<int>(random() % limit); };
    const Document document = documentOf("<m/>");
    Element model{"m"};
    for (int event = 0; event < 150; ++event) {
      std::vector<Step> steps(1 + below(3));
      std::string path;
      for (Step& step : steps) {
        // One step in four gets a position from 0 to 2. The braces evaluate from left to right,
        // which keeps the order of the draws fixed as well.
        step = {std::string(1, "abc"[below(3)]), below(4) ? -1 : below(3)};
        path += (path.empty() ? "" : "/") + step.name +
                (step.position < 0 ? "" : '[' + std::to_string(step.position) + ']');
      }
      // The event number makes the non-empty texts differ within a seed, so a write that lands in
      // the wrong place shows.
      const std::string text = below(8) ? 't' + std::to_string(event) : "";
      // Modes 0 to 3 write, and 4 stands for a deletion.
      const int mode = below(5);
      const bool markSync = below(2), syncFlag = below(5) == 0;
      check(document->put_SyncFlag(flag(syncFlag)));
      SCOPED_TRACE("seed " + std::to_string(seed) + ", mode " + std::to_string(mode) + ", " + path);
      if (mode == 4) {
        ASSERT_EQ(document->DeletePropertyX(bstr(path)), deleteIn(model, steps));
      } else if (markSync && mode < 2 && path.find('[') == path.npos && below(2)) {
        // SyncWriter takes the place of some marked writes in modes 0 and 1 whose paths have no
        // positions. Its outcome is not compared with the model's result, only through the XML
        // below.
        const SyncWriter writer(*document);
        writer.write(writer.root(), path, toUtf16(text), vornXmlWriteMode{mode});
        writeIn(model, steps, text, mode, true, syncFlag);
      } else {
        const HRESULT expected = writeIn(model, steps, text, mode, markSync, syncFlag);
        ASSERT_EQ(set(document, path, bstr(text), vornXmlText, mode, markSync), expected);
        ++results[expected];
      }
      // Compared after each event and fatal, so the trace names the first event at which the two
      // trees part.
      ASSERT_EQ(rootXml(document), model.xml());
    }
  }
  // Guards the test itself: if one of the outcomes hardly ever came up, the agreement above would
  // say little about it. Only writes made through set are counted.
  for (const HRESULT result : {S_OK, S_FALSE, E_FAIL}) EXPECT_GT(results[result], 100);
}

TEST(MetadataPathsTest, ReadsWhatAPathSelects) {
  // The elements are in a default namespace, yet the paths below find them by their plain names.
  const Document document = documentOf(R"(<m xmlns="urn:m" xmlns:g="urn:g" xml:lang="de">
      <x k="[0]">first</x>
      <x k="a/b">second</x>
      <group><p>1</p><q/></group>
      <mixed>a<!--b--><![CDATA[<c>]]><d/>e</mixed>
      <g:title g:id="7">R&amp;D</g:title>
    </m>)");
  const struct {
    // Positions count from zero and apply after the conditions before them: both x pass the or,
    // and [1] then picks the second. Brackets and slashes inside quotes belong to the value and
    // not to the path.
    const char* path;
    // An element that holds only elements yields their names, so group gives p and q.
    Strings values;
    // Not the number of values: group has two values but counts as 1, and mixed has five but
    // counts as 4.
    int32_t count;
  } cases[] = {
      {"x", {"first", "second"}, 2},
      {"x[0]", {"first"}, 1},
      {"x[ 1 ]", {"second"}, 1},
      {"x[2]", {}, 0},
      {"x[@k='[0]']", {"first"}, 1},
      {"x[@k = \"a/b\" or . = 'first'][1]", {"second"}, 1},
      {"group", {"p", "q"}, 1},
      {"group[p = 1 and not(r)]/q", {""}, 1},
      {"//p", {"1"}, 1},
      {"/p", {}, 0},
      {"/m[@xml:lang='de']/*[0]", {"first"}, 1},
      {"mixed", {"a", "b", "<c>", "d", "e"}, 4},
      {"g:title[@g:id='7'][0]", {"R&D"}, 1},
  };
  for (const auto& [path, values, count] : cases) {
    SCOPED_TRACE(path);
    EXPECT_EQ(strings(document, path), values);
    // Starts at -1 to show that the call stores a count even when it finds nothing, as for x[2].
    int32_t counted = -1;
    // Built outside the lambda, so that the call under test is all that runs while memory fails.
    const BString name = bstr(path);
    const auto countMatches = [&] { return document->CountX(name, &counted); };
    EXPECT_EQ(withFailingMemory(countMatches), count ? S_OK : S_FALSE);
    EXPECT_EQ(counted, count);
    BString first;
    EXPECT_EQ(document->SimpleGetProperty(bstr(path), first.out()), count ? S_OK : S_FALSE);
    EXPECT_EQ(toUtf8(first.view()), count ? values[0] : "");
  }
  // Reading an attribute through this interface is an error, not merely a path without a match.
  EXPECT_EQ(query<IPropertySet>(document)->GetProperty(bstr("x/@k"), Variant().out()), E_FAIL);
  Variant values;
  // A union is accepted here. The group element has no k, and its entry reads (1) instead of being
  // left out.
  EXPECT_EQ(document->GetAttributeValues(bstr("*[0] | //group"), bstr("k"), values.out()), S_OK);
  EXPECT_EQ(stringsOf(values), (Strings{"[0]", "(1)"}));
}

TEST(MetadataPathsTest, AnInvalidPathFindsNothingAndChangesNothing) {
  const Document document = documentOf("<m><a>1</a></m>");
  // The last path is given its length, because otherwise the string would stop at the null
  // character and become the valid path a. The path a = 1 is proper XPath but yields a truth
  // value, not nodes.
  for (const std::string& path : Strings{"", "a[", "a['", "a[nothing()]", "a = 1", std::string("a\0b", 3)}) {
    SCOPED_TRACE(path);
    int32_t count = 0;
    // The answer depends on the method: these two treat a broken path as one without matches,
    // whereas the three after them fail.
    EXPECT_EQ(query<IPropertySet>(document)->GetProperty(bstr(path), Variant().out()), S_FALSE);
    EXPECT_EQ(query<IXmlPropertySetImpl>(document)->CountNodes(nullptr, bstr(path), &count), S_FALSE);
    EXPECT_EQ(document->CountX(bstr(path), &count), E_FAIL);
    EXPECT_EQ(set(document, path, u"x"), E_FAIL);
    EXPECT_EQ(document->DeletePropertyX(bstr(path)), E_FAIL);
  }
  EXPECT_EQ(strings(document, "a"), Strings{"1"});
}

TEST(MetadataPathsTest, Writes) {
  const struct {
    // The path /a reaches deeper levels too, as the a inside b shows, and writing the outer a
    // discards the one inside it. Missing elements are created from names only, so neither
    // x[@k='v'] nor * can be made up.
    const char *before, *path;
    // A control character or half of a surrogate pair cannot be stored in XML. Such a value is
    // refused before the old text is lost.
    Variant value;
    // Mode 7 lies outside the range 0 to 3 that the random test uses, and still creates the
    // element.
    int32_t mode;
    HRESULT result;
    const char* after;
  } cases[] = {
      {"<m/>", "a", u"R&D; <é>", 0, S_OK, "<m><a>R&amp;D; &lt;é&gt;</a></m>"},
      {"<m/>", "a", int32_t{42}, 7, S_OK, "<m><a>42</a></m>"},
      {"<m><a><a/></a><b><a/></b></m>", "/a", u"v", 0, S_OK, "<m><a>v</a><b><a>v</a></b></m>"},
      {"<m/>", "x[@k='v']/y", u"v", 0, E_FAIL, "<m/>"},
      {"<m><x k='a/b'/></m>", "x[@k='a/b']/y", u"v", 0, S_OK, "<m><x k='a/b'><y>v</y></x></m>"},
      {"<m><a>__NEW__</a></m>", "a", u"v", 3, S_OK, "<m><a>__NEW__</a><a>v</a></m>"},
      {"<g:m xmlns:g='u'/>", "g:a", u"v", 0, S_OK, "<g:m xmlns:g='u'><g:a>v</g:a></g:m>"},
      {"<m/>", "*", u"v", 0, E_INVALIDARG, "<m/>"},
      {"<m><a>old</a></m>", "a", u"\x01", 0, E_INVALIDARG, "<m><a>old</a></m>"},
      {"<m/>", "a", u"\xD800", 0, E_INVALIDARG, "<m/>"},
  };
  for (const auto& [before, path, value, mode, result, after] : cases) {
    const Document document = documentOf(before);
    EXPECT_EQ(set(document, path, value, vornXmlText, mode), result) << path;
    EXPECT_EQ(rootXml(document), after);
  }
}

// Lets each edit run out of memory at one point after another, and checks that it either succeeds
// or leaves the document as it was.
TEST(MetadataPathsTest, AnEditThatFailsLeavesNoElementBehind) {
  const std::string xml = "<m><a>1</a><b/></m>";
  const BString path = u"c/d", attribute = u"k", repeated = u"a";
  const Variant value = u"text";
  const auto nodesOf = [](const Document& document) { return query<IXmlPropertySetImpl>(document); };
  // The root is passed to all edits, but only the last two need it.
  const std::function<HRESULT(const Document&, IUnknown*)> edits[] = {
      [&](const Document& document, IUnknown*) {
        return document->SetPropertyX(path, &value, vornXmlText, vornXmlAddOrReplace, VARIANT_TRUE);
      },
      [&](const Document& document, IUnknown*) {
        return document->SetPropertyX(repeated, &value, vornXmlText, vornXmlAddDuplicate, VARIANT_FALSE);
      },
      [&](const Document& document, IUnknown*) {
        return document->SetAttribute(path, attribute, &value, vornXmlAddOrReplace);
      },
      [&](const Document& document, IUnknown* root) {
        return nodesOf(document)->CreateChild(root, attribute, 1, Ref<IUnknown>().out());
      },
      [&](const Document& document, IUnknown* root) {
        return nodesOf(document)->MoveChild(root, 0, 1, Ref<IUnknown>().out());
      },
  };
  for (const Resource resource : {Resource::Memory, Resource::XmlMemory}) {
    for (const auto& edit : edits) {
      // libxml2 may crash if it evaluates a path without memory, which the first three edits do.
      if (resource == Resource::XmlMemory && &edit - edits < 3) continue;
      // Allows one more call each round, so that the failure moves through the edit step by step.
      // The first round without a refusal ends the loop, since the edit has then run to its end.
      for (int32_t allowed = 0;; ++allowed) {
        const Document document = documentOf(xml);
        // Fetched before memory is restricted, so that a refusal can only hit the edit itself.
        const Ref<IUnknown> root = ask(*nodesOf(document), &IXmlPropertySetImpl::GetRootNode);
        HRESULT result = S_OK;
        bool hasFailed = false;
        {
          // Limited to this block, because the comparisons below need memory of their own.
          const FailingCalls memory(resource, allowed);
          result = edit(document, root.get());
          hasFailed = memory.refused();
        }
        // Also catches an edit that meets a refusal and reports success all the same.
        ASSERT_EQ(result, hasFailed ? E_OUTOFMEMORY : S_OK);
        if (!hasFailed) break;
        ASSERT_EQ(rootXml(document), xml) << &edit - edits << " after " << allowed;
      }
    }
  }
}

TEST(MetadataPathsTest, SetAttributeFollowsTheModesAndIgnoresTheSyncRule) {
  const Document document = documentOf("<m><a>kept</a></m>");
  const auto setAttribute = [&](const char* path, const char* name, const Variant& value, int32_t mode) {
    return document->SetAttribute(bstr(path), bstr(name), &value, mode);
  };
  EXPECT_EQ(setAttribute("a", "k", u"R&D; é", vornXmlAddOrReplace), S_OK);
  // The attribute is what counts for the mode: k was set by the call above, so there is nothing to
  // add.
  EXPECT_EQ(setAttribute("a", "k", u"no", vornXmlAddIfAbsent), S_FALSE);
  // Without an element b there is nothing to replace, and b is not created either.
  EXPECT_EQ(setAttribute("b", "k", u"no", vornXmlReplaceIfPresent), S_FALSE);
  // Duplicates the element and not the attribute, which XML allows only once per element. The new
  // a carries nothing but k.
  EXPECT_EQ(setAttribute("a", "k", int32_t{2}, vornXmlAddDuplicate), S_OK);
  // The name would smuggle in a second attribute. It is refused before c is created, as the final
  // XML shows.
  EXPECT_EQ(setAttribute("c", "k='' j", u"no", vornXmlAddOrReplace), E_INVALIDARG);
  EXPECT_EQ(rootXml(document), "<m><a k='R&amp;D; é'>kept</a><a k='2'/></m>");
}

TEST(MetadataPathsTest, FindsAndDeletesByAttribute) {
  // The k in q holds quotes and an or, so it would change the meaning of a path if it were pasted
  // into one.
  constexpr char kXml[] = R"(<m><p><a k="1"><b k="2">x</b></a></p><q><a k='" or "a" = "a'/><a/></q></m>)";
  Variant names, values;
  ASSERT_EQ(documentOf(kXml)->GetXAttr(bstr("k"), nullptr, VARIANT_FALSE, names.out(), values.out()), S_OK);
  // The paths start below the root. The last a has no k and is missing from the list.
  EXPECT_EQ(stringsOf(names), (Strings{"p/a", "p/a/b", "q/a"}));
  EXPECT_EQ(stringsOf(values), (Strings{"b", "x", ""}));

  const struct {
    const char *path, *attribute, *value;
    // Removes the parent of each match along with it. Only b has k='2', so its parent a goes and p
    // is left without children.
    bool removeParent;
    HRESULT result;
    Strings left;  // the children of p and q
  } cases[] = {
      {nullptr, "k", "", false, S_OK, {"", "a"}},
      {nullptr, "k", "", true, S_OK, {}},
      {nullptr, "k", "2", true, S_OK, {"", "a", "a"}},
      {nullptr, "k", R"(" or "a" = "a)", false, S_OK, {"a", "a"}},
      {nullptr, "k", R"(" or "b" = "b)", false, S_FALSE, {"a", "a", "a"}},
      {nullptr, "k or 1", "", false, E_INVALIDARG, {"a", "a", "a"}},
      {"q/a", "k", "", false, S_OK, {"a", "a"}},
      {"q/a", "k", "1", false, S_FALSE, {"a", "a", "a"}},
      {"p/a", "k", "1", true, S_OK, {"a", "a"}},
  };
  for (const auto& [path, attribute, value, removeParent, result, left] : cases) {
    SCOPED_TRACE(std::string(attribute) + " = " + value);
    // Loaded anew for each case, since a deletion would change what the next one finds.
    const Document document = documentOf(kXml);
    // Without a path the whole document is searched. With q/a and the value 1 nothing matches,
    // because the only k='1' is in p.
    EXPECT_EQ(path ? document->DeleteAttributeMatch(bstr(path), bstr(attribute), bstr(value), flag(removeParent))
                   : document->DeletePropertyXAttr(bstr(attribute), bstr(value), flag(removeParent)),
              result);
    EXPECT_EQ(strings(document, "*"), left);
  }
}

TEST(MetadataPathsTest, WritesValuesIndependentlyOfTheUsersLanguage) {
  setUserLocale("de_DE");
  const Document document = documentOf("<m/>");
  // German writes a comma in 52.524, but the document must hold a point. The date counts days from
  // 30 December 1899: 45443 is 31 May 2024, and .75 of a day is 18:00.
  const Variant north(52.524), drawn = Variant::ofDate(45443.75);
  EXPECT_EQ(set(document, "north", north), S_OK);
  EXPECT_EQ(set(document, "drawn", drawn), S_OK);
  EXPECT_EQ(document->SetAttribute(bstr("north"), bstr("limit"), &north, vornXmlAddOrReplace), S_OK);
  setUserLocale("");
  EXPECT_EQ(rootXml(document), "<m><north limit='52.524'>52.524</north><drawn>2024-05-31 18:00:00</drawn></m>");
}

TEST(MetadataPathsTest, DeletesAttributes) {
  const Document document = documentOf("<m><a n='1' k='2'/><a n='3'/></m>");
  EXPECT_EQ(document->DeletePropertyX(bstr("a/@n")), S_OK);
  // The first call removed n from both elements and kept the elements, so nothing is left to
  // match.
  EXPECT_EQ(document->DeletePropertyX(bstr("a/@n")), S_FALSE);
  EXPECT_EQ(rootXml(document), "<m><a k='2'/><a/></m>");
}

TEST(MetadataPathsTest, ActsAsAPropertySet) {
  // The inner m has the same name as the root. The element b lies at a/m/b, but is listed below as
  // a/b.
  const Document document = documentOf("<m><a><m><b>1</b></m></a><gone/></m>");
  const auto properties = query<IPropertySet>(document);
  const Variant names = makeArray(VT_BSTR, 2), given = makeArray(VT_VARIANT, 2), tooFew = makeArray(VT_VARIANT, 1);
  for (int32_t i = 0; i < 2; ++i) {
    // Detaching hands the string over to the array, which then owns it. The value detached on the
    // next line works the same way.
    elementsOf<BSTR>(names)[i] = bstr(i ? "gone" : "c/d").detach();
    elementsOf<VARIANT>(given)[i] = Variant(i + 5).detach();
  }
  // Two names with one value are refused as a whole.
  EXPECT_EQ(properties->SetProperties(&names, &tooFew), E_INVALIDARG);
  EXPECT_EQ(properties->SetProperties(&names, &given), S_OK);
  EXPECT_EQ(properties->RemoveProperty(bstr("gone")), S_OK);

  Variant paths, values;
  // This array holds numbers in variants where the names are expected as strings.
  EXPECT_EQ(properties->GetProperties(&given, values.out()), E_INVALIDARG);
  ASSERT_EQ(properties->GetProperties(&names, values.out()), S_OK);
  EXPECT_EQ(stringsOf(elementsOf<VARIANT>(values)[0]), Strings{"5"});
  // The removed property does not make the call fail. Its place stays empty, so the values still
  // line up with the names.
  EXPECT_EQ(elementsOf<VARIANT>(values)[1].vt, VT_EMPTY);
  ASSERT_EQ(properties->GetAllProperties(paths.out(), values.out()), S_OK);
  EXPECT_EQ(stringsOf(paths), (Strings{"a/b", "c/d"}));
  EXPECT_EQ(stringsOf(values), (Strings{"1", "5"}));
}

}  // namespace
}  // namespace vorn::documents
