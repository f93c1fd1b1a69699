// A workspace with a class of trees, and helpers that attach files to them.
#pragma once

#include <vorn/attachment_manager.h>
#include <vorn/collection_classes.h>
#include <vorn/long_long_array.h>

#include "attachment_records/records.h"
#include "relationships/relations.h"
#include "storage/listeners.h"

namespace vorn::stored::attached {

using records::randomBytes;
using records::textOf;
using Names = std::vector<std::string>;

// GlobalIds gives the trees a third field, Uid, while ObjectIds leaves them with ID and Kind.
// Tests that must hold for both can loop over kAllKeys.
enum class Keys { ObjectIds, GlobalIds };
inline constexpr Keys kAllKeys[] = {Keys::ObjectIds, Keys::GlobalIds};
// Counted from 0 after ID and Kind. The field exists only in trees made with Keys::GlobalIds.
inline constexpr int32_t kTreeGlobalId = 2;

// The trees have the ids 1, 2 and 3.
inline Ref<ITable> newTrees(const Ref<IWorkspace>& workspace, Keys keys, const char16_t* name = u"Trees") {
  const auto fields = newFields({newField(u"ID", vornFieldTypeOID), newField(u"Kind", vornFieldTypeString, 20)});
  if (keys == Keys::GlobalIds)
    check(query<IFieldsEdit>(fields)->AddField(newField(u"Uid", vornFieldTypeGlobalID).get()));
  const auto trees = newTable(workspace, name, fields);
  // The empty first value leaves the ID to the table, so the order of this list decides the ids:
  // oak is 1, elm 2 and ash 3.
  for (const char16_t* kind : {u"oak", u"elm", u"ash"}) insert(trees, {{}, kind});
  return trees;
}

// The file exists in memory alone until Manager::add hands it to a table. The default content is
// three bytes long.
inline Ref<IAttachment> newFile(std::u16string_view name, std::string_view bytes = "abc",
                                const char16_t* contentType = u"image/png") {
  const auto file = made<IAttachment>(CLSID_Attachment);
  check(file->put_Name(BString(name)));
  check(file->put_ContentType(BString(contentType)));
  check(file->putref_Data(streamOf(bytes).get()));
  return file;
}
// Changes the given file and returns the same object, not a copy, so that calls can be nested
// around newFile.
inline Ref<IAttachment> with(const Ref<IAttachment>& file, AttachmentFieldRole role, const Variant& value) {
  check(query<IAttachmentImpl>(file)->SetValue(role, &value));
  return file;
}

inline Ref<ILongLongArray> idArray(const Oids& ids) { return collectionOf<ILongLongArray>(CLSID_LongLongArray, ids); }
inline Ref<IStringArray> strings(const std::vector<BString>& texts) {
  return collectionOf<IStringArray>(CLSID_StringArray, texts);
}

// Expects ASCII text such as an id, because std::tolower is defined for the values of an unsigned
// char and EOF.
inline BString inLowerCase(const BString& id) {
  std::u16string text = id.str();
  for (char16_t& c : text) c = static_cast<char16_t>(std::tolower(c));
  return text;
}

// An id in braces has 38 characters: one brace, 36 characters of the id and the other brace. Empty
// text makes substr throw, as position 1 lies past its end.
inline BString withoutBraces(const BString& id) { return id.str().substr(1, 36); }

template <class Record>
Names namesOf(const std::vector<Ref<Record>>& files) {
  // Keeps the order of the files, so a test can compare the order of a result as well as its
  // content.
  Names names;
  for (const auto& file : files) names.push_back(textOf(file, vornAttachmentName));
  return names;
}

// The arguments of QueryAttachments.
struct Question {
  // With the defaults, each list and text is empty, and a test sets just the members that it is
  // about.
  std::vector<int64_t> parents{};
  std::vector<BString> parentGlobalIds{}, contentTypes{};
  BString parentWhere{}, where{}, sizes{}, keywords{}, globalIds{};
  int32_t offset = 0, count = 0, most = 1000;
};

// All interfaces of one manager.
struct Manager {
  Manager() = default;
  // The body runs after the members below are initialized, so admin is ready here. A manager made
  // by the default constructor has opened no storage.
  explicit Manager(const Ref<ITable>& owner) { EXPECT_EQ(admin->OpenAttachmentStorage(owner.get()), S_OK); }

  IAttachmentManager* operator->() const { return files.get(); }

  // A failure is recorded without ending the test. The returned id is then 0, unless the call
  // wrote another one.
  int64_t add(int64_t parent, const Ref<IAttachment>& file) const {
    int64_t id = 0;
    EXPECT_EQ(files->AddAttachment(parent, file.get(), &id), S_OK) << lastError();
    return id;
  }

  // Calls one of the GetAttachmentsBy methods.
  template <class Get, class IdList>
  std::vector<Ref<IAttachment>> list(Get get, const Ref<IdList>& ids, bool infoOnly = false) const {
    Ref<IEnumAttachment> each;
    // The unary * binds before .*, so this calls the chosen method on the manager that files
    // points to.
    EXPECT_EQ((*files.*get)(ids.get(), flag(infoOnly), each.out()), S_OK) << lastError();
    return itemsOf(each);
  }
  std::vector<Ref<IAttachment>> of(const std::vector<int64_t>& parents, bool infoOnly = false) const {
    return list(&IAttachmentManager::GetAttachmentsByParentIDs, idArray(parents), infoOnly);
  }
  // at throws if nothing has this id, which ends the test instead of reading past the end of an
  // empty list.
  Ref<IAttachment> get(int64_t id, bool infoOnly = false) const {
    return list(&IAttachmentManager::GetAttachmentsByAttachmentIDs, idArray({id}), infoOnly).at(0);
  }

  // Hands a failure back to the caller, for tests that expect one, and leaves found as it was. The
  // other overload is for questions that must succeed.
  HRESULT query(const Question& q, std::vector<Ref<IAttachmentInfo>>& found) const {
    Ref<IAttachmentInfoArray> infos;
    RETURN_IF_FAILED(service->QueryAttachments(idSetOf(q.parents).get(), strings(q.parentGlobalIds).get(),
                                               q.parentWhere, q.where, strings(q.contentTypes).get(), q.sizes,
                                               q.keywords, q.globalIds, q.offset, q.count, q.most, infos.out()));
    EXPECT_TRUE(infos);
    found = elementsOf(infos);
    return S_OK;
  }
  std::vector<Ref<IAttachmentInfo>> query(const Question& question) const {
    std::vector<Ref<IAttachmentInfo>> found;
    EXPECT_EQ(query(question, found), S_OK) << lastError();
    return found;
  }

  // Must stay the first member: the three below are initialized after it and ask the same object
  // for its other interfaces.
  const Ref<IAttachmentManager> files = made<IAttachmentManager>(CLSID_AttachmentManager);
  // The qualification is needed because the query methods of this struct hide the function of that
  // name.
  const Ref<IAttachmentStorageAdmin> admin = vorn::query<IAttachmentStorageAdmin>(files);
  const Ref<IAttachmentStorageAdminImpl> maintenance = vorn::query<IAttachmentStorageAdminImpl>(files);
  const Ref<IAttachmentManagerImpl> service = vorn::query<IAttachmentManagerImpl>(files);
};

// Lists the tables and the relationship classes.
inline Names datasetsOf(const Ref<IWorkspace>& workspace) {
  Names names;
  // Without the qualification, the call would find this function instead of the one in the
  // enclosing namespace.
  for (const auto& dataset : stored::datasetsOf(workspace)) names.push_back(nameOf(dataset));
  return names;
}

// Trees without attachment storage.
struct BareTrees {
  explicit BareTrees(Keys keys = Keys::GlobalIds, const Guid& kind = CLSID_LocalWorkspaceFactory)
      : workspace(newWorkspace(folder.file(), kind)), trees(newTrees(workspace, keys)) {}

  // Returns the result unchecked, so that a test can also expect a refusal.
  HRESULT createStorage() const { return manager.admin->CreateAttachmentStorage(trees.get()); }
  Ref<ITable> table() const { return openTable(workspace, u"Trees__ATTACH"); }
  // Needs trees made with Keys::GlobalIds, or there is no field at this index.
  BString globalIdOf(int64_t tree) const { return view(valueOf(getRow(trees, tree), kTreeGlobalId).bstrVal); }
  void run(const char16_t* sql) const { EXPECT_EQ(runSql(workspace, sql), S_OK) << lastError(); }

  // The order of the members matters: the workspace is made in this folder, the trees in the
  // workspace. Destruction runs the other way, so the folder goes last.
  const Folder folder;
  const Ref<IWorkspace> workspace;
  const Ref<ITable> trees;
  const Manager manager;
};

// Storage is created after the base has made the workspace and the trees. A failure is recorded,
// and the test still runs.
struct Trees : BareTrees {
  explicit Trees(Keys keys = Keys::GlobalIds) : BareTrees(keys) { EXPECT_EQ(createStorage(), S_OK) << lastError(); }
};

}  // namespace vorn::stored::attached
