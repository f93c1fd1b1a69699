#include "metadata/sync/copied_metadata.h"

#include <vorn/class_ids.h>
#include <vorn/dataset_services.h>
#include <vorn/errors.h>
#include <vorn/file_name.h>
#include <vorn/streams.h>

#include "core/workspace/connection_properties.h"
#include "core/workspace/temporary_connection_file.h"
#include "framework/files/file_system_path.h"
#include "framework/streams/stream_bytes.h"
#include "framework/text/text.h"
#include "platform/answer.h"
#include "platform/or_throw.h"

namespace vorn {
namespace {

// A name without a path of its own returns a temporary connection file, whose name is a digest of the connection
// string. Metadata gets shared, and the digest would let a reader test guesses of the password, so the database is
// recorded instead.
BString pathOfWorkspace(IWorkspaceName& name) {
  const BString path = ask(name, &IWorkspaceName::get_PathName);
  if (!isTemporaryConnectionFile(path.view())) return path;
  Ref<IPropertySet> connection;
  if (!hasValue(name.get_ConnectionProperties(connection.out())) || !connection) return u"";  // the file may be gone
  return stringProperty(*connection, kDatabaseProperty);
}

std::u16string pathOfDataset(IDatasetName& name) {
  const auto workspace = ask(name, &IDatasetName::get_WorkspaceName);
  FileSystemPath path(workspace ? pathOfWorkspace(*workspace).str() : u"");
  path.AppendFile(ask(name, &IDatasetName::get_Name).view());
  return path.str();
}

CopiedMetadata ofCopiedDataset(IDatasetName& source, IDatasetName& target) {
  const auto owner = query<IMetadata>(&target);
  if (!owner) return {};
  return {ask(*owner, &IMetadata::GetMetadata), pathOfDataset(source), pathOfDataset(target),
          [owner](IPropertySet& document) { return owner->SetMetadata(&document); }};
}

CopiedMetadata ofCopiedWorkspace(const BString& sourcePath, IName& target, const BString& targetPath) {
  const auto workspace = query<IWorkspaceMetadata>(ask(target, &IName::Open));
  if (!workspace) return {};
  const BString item = FileSystemPath(targetPath.view()).GetFile();
  Ref<IPropertySet> stored;
  check(workspace->GetMetadata(vornDTContainer, item, stored.out()));
  return {stored, sourcePath.str(), targetPath.str(),
          [=](IPropertySet& document) { return workspace->PutMetadata(vornDTContainer, item, &document); }};
}

// A metadata file is named after the item that it describes, with ".xml" appended.
std::u16string describedItem(const BString& metadataFile) {
  FileSystemPath path(metadataFile.view());
  path.SetExtension({});
  return path.str();
}

Ref<IPropertySet> loadMetadataFile(const BString& path) {
  const auto document = createOrThrow<IPersistStreamInit>(CLSID_XmlPropertySet);
  const auto stream = createOrThrow<IByteBufferStream>(CLSID_MemoryStream);
  check(stream->LoadFromFile(path));
  check(document->Load(stream.get()));
  // Load stops at the end of the document, and saving the file would drop whatever follows it.
  constexpr std::string_view kBlankBytes(" \t\r\n\0", 5);  // white space has zero bytes in UTF-16
  if (readToEnd(*stream).find_first_not_of(kBlankBytes) != std::string::npos)
    throw Failure(error::XmlNotParsed, u"The file has more content after the document: " + path.str());
  return query<IPropertySet>(document);
}

HRESULT saveMetadataFile(IPropertySet& document, const BString& path) noexcept {
  Ref<IByteBufferStream> stream;
  RETURN_IF_FAILED(create(CLSID_MemoryStream, stream));
  RETURN_IF_FAILED(query<IPersistStreamInit>(&document)->Save(stream.get(), true));
  return withoutReason(stream->SaveToFile(path));  // the stream's error information gives the reason
}

CopiedMetadata ofCopiedFile(const BString& source, const BString& target) {
  if (MerivalUtil::CompareFoldCase(FileSystemPath(target.view()).GetExtension(), u".xml") != 0) return {};
  return {loadMetadataFile(target), describedItem(source), describedItem(target),
          [target](IPropertySet& document) { return saveMetadataFile(document, target); }};
}

}  // namespace

CopiedMetadata openCopiedMetadata(IName* source, IName* target) {
  const auto sourceDataset = query<IDatasetName>(source), targetDataset = query<IDatasetName>(target);
  if (sourceDataset && targetDataset) return ofCopiedDataset(*sourceDataset, *targetDataset);

  const auto sourceWorkspace = query<IWorkspaceName>(source), targetWorkspace = query<IWorkspaceName>(target);
  const auto sourceFile = query<IFileName>(source), targetFile = query<IFileName>(target);
  if (targetWorkspace && (sourceWorkspace || sourceFile)) {
    const BString sourcePath =
        sourceWorkspace ? pathOfWorkspace(*sourceWorkspace) : ask(*sourceFile, &IFileName::get_Path);
    return ofCopiedWorkspace(sourcePath, *target, pathOfWorkspace(*targetWorkspace));
  }
  if (sourceFile && targetFile)
    return ofCopiedFile(ask(*sourceFile, &IFileName::get_Path), ask(*targetFile, &IFileName::get_Path));
  throw Failure(E_INVALIDARG, u"The names do not describe a copy of a dataset, a workspace or a file.");
}

}  // namespace vorn
