// The class table of the framework layer.
#include "platform/class_table.h"

#include <vorn/amf.h>
#include <vorn/collections.h>
#include <vorn/contingent_values.h>
#include <vorn/downloader.h>
#include <vorn/file_name.h>
#include <vorn/file_name_validator.h>
#include <vorn/file_stream.h>
#include <vorn/geoprocessing.h>
#include <vorn/integer_map.h>
#include <vorn/json_reader.h>
#include <vorn/long_long_array.h>
#include <vorn/serialize.h>
#include <vorn/statistics.h>
#include <vorn/streaming_connection.h>
#include <vorn/streams.h>
#include <vorn/text_converter.h>
#include <vorn/xml_streams.h>

namespace vorn {

// Not in an anonymous namespace, because each `class X` must declare vorn::X.
static constexpr ClassRow kRows[] = {
    {u"AMFWriter", CLSID_AMFWriter, classMaker<class AMFWriter>},
    {u"Array", CLSID_Array, classMaker<class Array>},
    {u"Downloader", CLSID_Downloader, classMaker<class Downloader>},
    {u"FieldGroupDescription", CLSID_FieldGroupDescription, classMaker<class FieldGroupDescription>},
    {u"FileName", CLSID_FileName, classMaker<class FileName>},
    {u"FileNameValidator", CLSID_FileNameValidator, classMaker<class FileNameValidator>},
    {u"FileStream", CLSID_FileStream, classMaker<class FileStream>},
    {u"GPMessage", CLSID_GPMessage, classMaker<class GPMessage>},
    {u"IntegerMap", CLSID_IntegerMap, classMaker<class IntegerMap>},
    {u"JSONArray", CLSID_JSONArray, classMaker<class JSONArray>},
    {u"JSONObject", CLSID_JSONObject, classMaker<class JSONObject>},
    {u"JSONReader", CLSID_JSONReader, classMaker<class JSONReader>},
    {u"JSONWriter", CLSID_JSONWriter, classMaker<class JSONWriter>},
    {u"LongArray", CLSID_LongArray, classMaker<class LongArray>},
    {u"LongLongArray", CLSID_LongLongArray, classMaker<class LongLongArray>},
    {u"MemoryStream", CLSID_MemoryStream, classMaker<class MemoryStream>},
    {u"PropertySet", CLSID_PropertySet, classMaker<class PropertySet>},
    {u"Set", CLSID_Set, classMaker<class Set>},
    {u"StatisticsCalculator", CLSID_StatisticsCalculator, classMaker<class StatisticsCalculator>},
    {u"StreamingConnectionFactory", CLSID_StreamingConnectionFactory, classMaker<class StreamingConnectionFactory>},
    {u"StreamingConnectionSettings", CLSID_StreamingConnectionSettings, classMaker<class StreamingConnectionSettings>},
    {u"StringArray", CLSID_StringArray, classMaker<class StringArray>},
    {u"StringList", CLSID_StringList, classMaker<class StringArray>},
    {u"StringSet", CLSID_StringSet, classMaker<class StringSet>},
    {u"TextConverter", CLSID_TextConverter, classMaker<class TextConverter>},
    {u"UID", CLSID_UID, classMaker<class UID>},
    {u"VariantArray", CLSID_VariantArray, classMaker<class VariantArray>},
    {u"XMLAttributes", CLSID_XMLAttributes, classMaker<class XMLAttributes>},
    {u"XMLFlags", CLSID_XMLFlags, classMaker<class XMLFlags>},
    {u"XMLNamespaces", CLSID_XMLNamespaces, classMaker<class XMLNamespaces>},
    {u"XMLReader", CLSID_XMLReader, classMaker<class XMLReader>},
    {u"XMLSerializer", CLSID_XMLSerializer, classMaker<class XMLSerializer>},
    {u"XMLStream", CLSID_XMLStream, classMaker<class XMLStream>},
    {u"XMLWriter", CLSID_XMLWriter, classMaker<class XMLWriter>},
};

// Nothing else in this file uses the object, so its effect lies in being constructed with the
// table. The rows are constexpr with static storage, so they are ready before the constructor runs
// and keep their addresses until the program ends. A new class needs a row with its name, its
// class id and its maker. Writing class X in the template argument also declares the class, so its
// definition can stay in its own source file. Two rows may share a class: StringArray and
// StringList differ in name and id, but both make a StringArray.
static const ObjectMap classes(kRows);

}  // namespace vorn
