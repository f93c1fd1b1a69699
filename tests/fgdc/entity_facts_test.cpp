/*
 * Checks how the synchronizer describes tables, fields, subtypes and relationship classes in the
 * document, and how repeated updates merge with what is already there. A test changes the table or
 * edits the document by hand, sends the Entity or Relationship fact again and compares the
 * elements. Facts that no longer hold have to disappear, while additions made by a person stay
 * with the field or subtype they describe. One test plays through random changes against a small
 * model, which covers orders of events that the others do not.
 */
#include <random>

#include <vorn/relationship_rule.h>

#include "fgdc/synchronizing.h"

namespace vorn::documents {
namespace {

using namespace stored;
using testing::IsSupersetOf;

class EntityFactsTest : public Synchronizing {
 protected:
  // The table name is fixed, so a test calls this once. The fields are integers in the given
  // order, which is also the order expected of the attributes.
  Ref<ITable> tableWith(std::initializer_list<const char16_t*> names) const {
    const auto fields = create<IFieldsEdit>(CLSID_Fields);
    for (const char16_t* name : names) check(fields->AddField(newField(name, vornFieldTypeInteger).get()));
    return newTable(workspace, u"Things", fields);
  }
  // The codes 4 and 7 are neither consecutive nor equal to positions, so a mix-up of code and
  // index shows in the results.
  static Ref<IClassSubtypes> addSubtypes(IUnknown* table, const char16_t* field) {
    const auto subtypes = query<IClassSubtypes>(table);
    check(subtypes->put_SubtypeFieldName(BString(field)));
    check(subtypes->AddSubtype(4, BString(u"Old")));
    check(subtypes->AddSubtype(7, BString(u"New")));
    return subtypes;
  }
  static void setDefault(const Ref<IClassSubtypes>& subtypes, int32_t code, const char16_t* field,
                         const Variant& value) {
    check(subtypes->put_DefaultValue(code, BString(field), &value));
  }
};

TEST_F(EntityFactsTest, DescribesAClassAndItsFields) {
  const auto name = newField(u"Name", vornFieldTypeString, 40);
  check(name->put_AliasName(BString(u"Common name")));
  const auto trees = newFeatureClass(
      workspace, u"Trees",
      newFields({newField(u"FID", vornFieldTypeOID), newShapeField(u"shape", vornGeometryPoint), name,
                 newField(u"Planted", vornFieldTypeDateOnly), newField(u"SHAPE_AREA", vornFieldTypeDouble)}));
  insert(query<ITable>(trees), {{}, point(1, 2)});
  update("Entity", trees);
  // Index 1 continues the list begun by the plain Entity fact, which counts as index 0.
  update("Entity[1]", tableWith({u"A"}));

  EXPECT_EQ(text("eainfo/detailed/@Name"), "Trees,Things");
  // The third value of each group is the number of rows: one tree was inserted, and the other
  // table is empty.
  EXPECT_EQ(text("eainfo/detailed/enttyp/*"), "Trees,Feature Class,1,Things,Table,0");
  // The empty entry belongs to the date-only field, whose type has no name in this vocabulary.
  EXPECT_EQ(text("eainfo/detailed[0]/attr/attrtype"), "OID,Geometry,String,,Double");
  EXPECT_EQ(leaves("eainfo/detailed[0]/attr[2]"), (Strings{"attrlabl=Name", "attalias=Common name", "attrtype=String",
                                                           "attwidth=40", "atprecis=0", "attscale=0"}));
  EXPECT_EQ(text("//attr/attrdef"),
            "Internal feature number.,Feature geometry.,Area of feature in internal units squared.");
  EXPECT_THAT(leaves("eainfo/detailed[0]/attr[1]"),
              IsSupersetOf({"attrdefs=Vorn", "attrdomv/udom=Coordinates defining the features."}));
}

TEST_F(EntityFactsTest, AnAliasThatXmlCannotHoldDoesNotHideTheOtherFields) {
  const auto odd = newField(u"A", vornFieldTypeInteger);
  // XML 1.0 allows neither the control character 1 nor a lone surrogate. The alias is the problem
  // of field A alone, and B must still be described.
  check(odd->put_AliasName(BString(u"\x01 and \xD800")));
  update("Entity", newTable(workspace, u"Odd", newFields({odd, newField(u"B", vornFieldTypeInteger)})));
  EXPECT_EQ(text("//attr/attrlabl"), "A,B");
}

TEST_F(EntityFactsTest, ExistingAttributesAreUpdatedOnlyInSomeModes) {
  const auto table = tableWith({u"A", u"B", u"C"});
  for (int32_t mode = 0; mode <= 6; ++mode) {
    // Labels are matched without regard to case or surrounding space, so a stands for A and the
    // padded label for B. X has no field and is removed, and C has no attribute yet and is added,
    // whatever the mode.
    load(
        "<eainfo><detailed><attr><attrlabl Sync='TRUE'>a</attrlabl><attrtype Sync='TRUE'>Old</attrtype>"
        "<atnumdec>2</atnumdec></attr><attr><attrlabl>X</attrlabl></attr>"
        "<attr><attrlabl>\n B\n</attrlabl><attrtype>Mine</attrtype></attr></detailed></eainfo>");
    setMode(mode);
    update("Entity[0]", table);
    // In these modes an attribute that exists is left as it is, so even its marked type stays Old.
    // In the others the marked type is renewed. Mine has no mark and is kept either way.
    const bool skips = mode == 2 || mode == 3 || mode == 6;
    EXPECT_EQ(text("//attr/attrlabl"), "a,\n B\n,C");
    EXPECT_EQ(text("//attr/attrtype"), skips ? "Old,Mine,Integer" : "Integer,Mine,Integer") << mode;
    EXPECT_EQ(text("//atnumdec"), "");
  }
}

TEST_F(EntityFactsTest, OtherElementsDoNotMisplaceAttributes) {
  // A mixed start: an attribute without a label, a comment, labels out of order, a second
  // attribute for B and a subtype that must remain behind the attributes.
  load(
      "<eainfo><detailed><attr><attrdef>unlabelled</attrdef></attr><!-- note --><attr><attrlabl>D</attrlabl></attr>"
      "<attr><attrlabl>B</attrlabl></attr><attr><attrlabl>b</attrlabl><attrdef>again</attrdef></attr>"
      "<subtype><stname>mine</stname></subtype></detailed></eainfo>");
  setMode(vornSyncAlways);
  update("Entity", tableWith({u"A", u"B", u"C", u"D", u"E"}));
  // Present attributes keep their order, D before B, and the new ones are fitted in around them. E
  // goes behind the last attribute but before the subtype.
  EXPECT_EQ(text("//attr/attrlabl | //attrdef | //stname"), "unlabelled,A,D,C,B,b,again,E,mine");
  EXPECT_EQ(text("//attr/attalias"), "A,D,C,B,E");
  // The unlabelled attribute and the repeated b are the two with a definition. Neither was taken
  // for a field, so neither received an alias.
  EXPECT_EQ(text("//attr[attrdef]/attalias"), "");
}

TEST_F(EntityFactsTest, RandomFieldChangesAndHandEditsLeaveOneAttributeForEachField) {
  // What the document should say about one field. The vector holds these in table order, without
  // the leading Kind.
  struct Expected {
    std::string name, width, alias, definition;
  };
  const auto table = tableWith({u"Kind"});
  // The subtypes give the document elements that must stay behind the attributes, as the last
  // check of the loop demands.
  addSubtypes(table.get(), u"Kind");
  setMode(vornSyncAlways);
  // A fixed seed makes the sequence repeatable, so a step number in a failure message leads to the
  // same state again.
  std::mt19937 random(17);
  std::vector<Expected> model;
  std::string notes;
  for (int step = 1; step <= 150; ++step) {
    const std::string number = std::to_string(step);
    // Repeats the update that ended the previous step. It must change nothing, since the model is
    // not adjusted for it.
    update("Entity", table);
    // With an empty model this is the end iterator. It is not dereferenced then, because the path
    // stays empty and the switch goes to the case that adds a field.
    const auto chosen = model.begin() + (model.empty() ? 0 : random() % model.size());
    const std::string path = model.empty() ? "" : "eainfo/detailed/attr[attrlabl = '" + chosen->name + "']";
    switch (model.empty() ? 0 : random() % 8) {
      case 0:
      case 1:
      case 2:
        // Adding to the vector invalidates chosen, so this case must not use it afterwards. The
        // step number serves as width and alias, which makes the fields distinguishable. Three of
        // eight draws add and one deletes, so the list tends to grow.
        model.push_back({"F" + number, number, "F" + number, ""});
        check(table->AddField(newField(toUtf16("F" + number).c_str(), vornFieldTypeString, step).get()));
        break;
      case 3:
        check(table->DeleteField(fieldOf(table, toUtf16(chosen->name).c_str()).get()));
        model.erase(chosen);
        break;
      case 4:
        // The edited alias must outlast the later updates, although the field itself still has its
        // original one.
        check(set(document, path + "/attalias", bstr(chosen->alias = "alias " + number)));
        break;
      case 5:
        check(set(document, path + "/attrdef", bstr(chosen->definition = "text " + number)));
        break;
      case 6:  // the attribute is lost, and must come back at its place
        check(document->DeletePropertyX(bstr(path)));
        *chosen = {chosen->name, chosen->width, chosen->name, ""};
        break;
      default:  // an attribute without a label
        // The nameless attribute goes directly before the chosen one, where it could upset the
        // placing of its neighbours. It belongs to no field, so it has to survive until the end,
        // and notes counts one n for each.
        const XmlNode before = selectFrom(root(), path).at(0);
        before.parent().addElement("attr", before).addElement("note").setText("n");
        notes += notes.empty() ? "n" : ",n";
    }
    update("Entity", table);

    std::string labels = "Kind";
    for (const Expected& field : model) {
      labels += ',' + field.name;
      const std::string own = "eainfo/detailed/attr[attrlabl = '" + field.name + "']/";
      // The separators keep the three values apart, so that an empty definition cannot be confused
      // with a missing alias.
      ASSERT_EQ(text(own + "attwidth") + '|' + text(own + "attalias") + '|' + text(own + "attrdef"),
                field.width + '|' + field.alias + '|' + field.definition)
          << step;
    }
    ASSERT_EQ(text("//attr/attrlabl"), labels) << step;
    ASSERT_EQ(text("//attr[note]/*"), notes) << step;
    // No attribute may follow a subtype, which would happen if new fields were simply appended to
    // the entity.
    ASSERT_EQ(text("//subtype/following-sibling::attr"), "") << step;
  }
}

TEST_F(EntityFactsTest, SubtypesListTheirDefaultsAndDomainsAndLoseWhatWasRemoved) {
  const auto table = tableWith({u"Kind", u"A", u"Plain", u"B"});
  const auto subtypes = addSubtypes(table.get(), u"Kind");
  const auto domain = newRange(u"Small", 1, 9);
  check(domain->put_Description(BString(u"One digit")));
  check(domain->put_MergePolicy(vornMergePolicy(1)));
  check(domain->put_SplitPolicy(vornSplitPolicy(2)));
  // The domain is added to the workspace before the subtypes refer to it.
  addDomain(workspace, domain);
  setDefault(subtypes, 4, u"A", 5);
  setDefault(subtypes, 7, u"B", 6);
  for (const int32_t code : {4, 7}) check(subtypes->putref_Domain(code, BString(u"B"), domain.get()));
  update("Entity", table);
  // Fields appear under a subtype if they have a default or a domain there, so Plain is missing.
  // For code 4, A has the default 5 and B just the domain; for code 7, B has both.
  EXPECT_EQ(text("//subtype/*[not(*)] | //stfield/*[not(*)] | //domname"), "Old,4,A,5,B,Small,New,7,B,6,Small");
  // Positions in these paths count from 0, so this is the second subtype. The policies 1 and 2 set
  // above come out as Sum values and Duplicate.
  EXPECT_EQ(leaves("//subtype[1]/stfield/stflddd"),
            (Strings{"domname=Small", "domdesc=One digit", "domtype=Range", "mrgtype=Sum values", "splttype=Duplicate",
                     "domowner=", "domfldtp=Integer"}));

  // A null default withdraws the entry of A, which has nothing else to show under code 4. B
  // remains there because of its domain.
  setDefault(subtypes, 4, u"A", Variant::null());
  check(subtypes->DeleteSubtype(7));
  update("Entity", table);
  EXPECT_EQ(text("//subtype/*[not(*)] | //stfield/*[not(*)] | //domname"), "Old,4,B,Small");
}

TEST_F(EntityFactsTest, HandEditsStayWithTheirSubtypeAndField) {
  const auto table = tableWith({u"Kind", u"A", u"B"});
  const auto subtypes = addSubtypes(table.get(), u"Kind");
  const auto describe = [&] {
    update("Entity", table);
    return text("//subtype//*[not(*)]");
  };
  setDefault(subtypes, 7, u"B", 6);
  EXPECT_EQ(describe(), "Old,4,New,7,B,6");
  // Subtype 1, counted from 0, is the one with code 7. From now on its name and the default of B
  // are the words of a person.
  check(set(document, "eainfo/detailed/subtype[1]/stname", u"Recent"));
  check(set(document, "eainfo/detailed/subtype[1]/stfield/stflddv", u"six"));

  check(subtypes->DeleteSubtype(4));
  setDefault(subtypes, 7, u"A", 5);
  // The entry has moved to the front and A now precedes B, yet both edits stay with code 7 and
  // field B. Matching by position would have lost them.
  EXPECT_EQ(describe(), "Recent,7,A,5,B,six");
  check(subtypes->AddSubtype(9, BString(u"Other")));
  check(subtypes->DeleteSubtype(7));
  // The subtype is gone from the table, but its entry stays for the sake of the edits. The default
  // of A came from the synchronizer and is withdrawn, while the code remains to say what the edits
  // refer to.
  EXPECT_EQ(describe(), "Other,9,Recent,7,B,six");
}

TEST_F(EntityFactsTest, WithdrawingFactsKeepsEverythingThatAPersonAdded) {
  // The table has no subtypes, so the update tries to withdraw the whole entry in each case.
  const auto table = tableWith({u"A"});
  const std::string key = "<stcode Sync=\"TRUE\">4</stcode>";
  // The first member is loaded behind the code, and the second is what must be left of it. White
  // space alone does not save an entry, but text, a child element, a comment or a foreign
  // attribute does, and then the marked text Old is still removed.
  const std::pair<std::string, std::string> cases[] = {
      {"<stname Sync='TRUE'>Old</stname>\n", ""},
      {"<stname Sync='TRUE'>Old</stname>mine", "mine"},
      {"<stname Sync='TRUE'>Old<note>mine</note></stname>", "<stname Sync=\"TRUE\"><note>mine</note></stname>"},
      {"<stname Sync='TRUE'>Old<!--mine--></stname>", "<stname Sync=\"TRUE\"><!--mine--></stname>"},
      {"<stname Sync='TRUE' by='me'>Old</stname>", "<stname Sync=\"TRUE\" by=\"me\"/>"},
      {"<stfield by='me'><stflddv Sync='TRUE'>1</stflddv></stfield>", "<stfield by=\"me\"/>"},
  };
  for (const auto& [content, kept] : cases) {
    load("<eainfo><detailed><subtype>" + key + content + "</subtype></detailed></eainfo>");
    update("Entity", table);
    const auto entries = selectFrom(root(), "//subtype");
    // If nothing of a person's is left, the subtype has to vanish together with its code;
    // otherwise the code stays as well.
    EXPECT_EQ(entries.empty() ? "" : entries[0].xml(), kept.empty() ? "" : "<subtype>" + key + kept + "</subtype>");
  }
}

TEST_F(EntityFactsTest, DescribesARelationshipClassAndItsRules) {
  const Roads roads(workspace);
  // Gives the origin class named subtypes, so that code 7 in the rule can be written as New.
  addSubtypes(roads.streets.get(), u"ParentID");
  const auto rule = create<IRelationshipRule>(CLSID_RelationshipRule);
  check(rule->put_Category(3));
  check(rule->put_HelpString(BString(u"Ends")));
  check(rule->put_OriginClassID(ask(*roads.streets, &IObjectClass::get_ObjectClassID)));
  check(rule->put_DestinationClassID(ask(*roads.junctions, &IObjectClass::get_ObjectClassID)));
  check(rule->put_OriginSubtypeCode(7));
  // The junctions have no subtypes, and the rule then shows the name of the class in place of a
  // subtype name.
  check(rule->put_DestinationSubtypeCode(0));
  // The four limits 0, 1, 2 and 5 all differ, so a swap of origin and destination or of minimum
  // and maximum would be noticed.
  check(rule->put_OriginMinimumCardinality(0));
  check(rule->put_OriginMaximumCardinality(1));
  check(rule->put_DestinationMinimumCardinality(2));
  check(rule->put_DestinationMaximumCardinality(5));
  check(roads.relationshipClass->AddRule(rule.get()));
  update("Relationship", roads.relationshipClass);

  // Unlike a table, a relationship class has no row count behind its type.
  EXPECT_EQ(text("eainfo/detailed/@Name | eainfo/detailed/enttyp/*"), "StreetJunctions,StreetJunctions,Relationship");
  EXPECT_EQ(leaves("eainfo/detailed/relinfo"), (Strings{"otfcname=Streets",
                                                        "dtfcname=Junctions",
                                                        "otfcpkey=OBJECTID",
                                                        "dtfcpkey=",
                                                        "otfcfkey=ParentID",
                                                        "dtfcfkey=",
                                                        "relflab=has",
                                                        "relblab=belongs to",
                                                        "relcard=One to Many",
                                                        "relnodir=Forward",
                                                        "relattr=FALSE",
                                                        "relcomp=TRUE",
                                                        "relrule/rulecat=3",
                                                        "relrule/rulehelp=Ends",
                                                        "relrule/ruletype=Relationship",
                                                        "relrule/ruledcid=Junctions",
                                                        "relrule/ruleocid=Streets",
                                                        "relrule/ruledstp=Junctions",
                                                        "relrule/ruleostp=New",
                                                        "relrule/ruledmnc=2",
                                                        "relrule/ruleomnc=0",
                                                        "relrule/ruledmxc=5",
                                                        "relrule/ruleomxc=1"}));

  check(roads.relationshipClass->DeleteRule(rule.get()));
  // The rule had been written into the document by the first update, and the second has to take it
  // out again.
  update("Relationship", roads.relationshipClass);
  EXPECT_TRUE(selectFrom(root(), "//relrule").empty());
}

TEST_F(EntityFactsTest, BriefsShareOneSequence) {
  const Roads roads(workspace);
  const auto table = tableWith({u"A"});
  update("EntityBrief[0]", roads.streets);
  update("EntityBrief[1]", roads.junctions);
  // Entities and relationships share their indexes, so this replaces the junctions written as item
  // 1. Their row count must go as well, since a relationship has none.
  update("RelationshipBrief[1]", roads.relationshipClass);
  update("EntityBrief[2]", table);
  EXPECT_EQ(leaves("Vorn/DataProperties/itemProps/relatedItems/item"),
            (Strings{"itemName=Streets", "itemType=Feature Class", "objCount=1", "itemName=StreetJunctions",
                     "itemType=Relationship", "itemName=Things", "itemType=Table", "objCount=0"}));
}

TEST_F(EntityFactsTest, AFailureOfTheClassIsReturned) {
  const auto table = tableWith({u"A"});
  // The object outlives its table, so the failure comes up while the synchronizer reads from it.
  // The error has to reach the caller unchanged, and no half-written entity may remain.
  check(query<IDataset>(table)->Delete());
  EXPECT_EQ(tryUpdate("Entity", table), error::TableNotFound);
  EXPECT_EQ(text("//enttypc | //attr"), "");
}

}  // namespace
}  // namespace vorn::documents
