// All public headers, grouped by who needs them. Including all takes the compiler about a second.
#pragma once

// === For hosts: programs that create and use the library's objects ===============================

// --- Objects, values and errors ------------------------------------------------------------------
#include <vorn/class_ids.h>
#include <vorn/collection_classes.h>
#include <vorn/collections.h>
#include <vorn/error_manager.h>
#include <vorn/errors.h>
#include <vorn/file_stream.h>
#include <vorn/guid.h>
#include <vorn/id_sets.h>
#include <vorn/integer_map.h>
#include <vorn/json_reader.h>
#include <vorn/long_long_array.h>
#include <vorn/persistence.h>
#include <vorn/progress.h>
#include <vorn/ref.h>
#include <vorn/reports.h>
#include <vorn/results.h>
#include <vorn/serialize.h>
#include <vorn/streams.h>
#include <vorn/types.h>
#include <vorn/unknown.h>
#include <vorn/xml_streams.h>

// --- Workspaces, and the datasets in them --------------------------------------------------------
#include <vorn/application_locks.h>
#include <vorn/atomic_changes.h>
#include <vorn/containers.h>
#include <vorn/dataset_creation.h>
#include <vorn/dataset_names.h>
#include <vorn/dataset_services.h>
#include <vorn/events.h>
#include <vorn/field_checker.h>
#include <vorn/names.h>
#include <vorn/topologies.h>
#include <vorn/workspace.h>
#include <vorn/workspace_connections.h>
#include <vorn/workspace_name.h>

// --- Tables and their schemas --------------------------------------------------------------------
#include <vorn/bulk_load.h>
#include <vorn/class_descriptions.h>
#include <vorn/class_extensions.h>
#include <vorn/contingent_values.h>
#include <vorn/editor_tracking.h>
#include <vorn/grid_size.h>
#include <vorn/rows.h>
#include <vorn/schema.h>
#include <vorn/tables.h>
#include <vorn/validation.h>
#include <vorn/xml_index.h>

// --- Searches ------------------------------------------------------------------------------------
#include <vorn/data_statistics.h>
#include <vorn/joined_tables.h>
#include <vorn/query.h>
#include <vorn/query_classes.h>
#include <vorn/query_definitions.h>
#include <vorn/selections.h>
#include <vorn/spatial_cache.h>
#include <vorn/spatial_search.h>
#include <vorn/sql_check.h>
#include <vorn/statistics.h>
#include <vorn/table_sort.h>
#include <vorn/time_values.h>

// --- Shapes --------------------------------------------------------------------------------------
#include <vorn/display.h>
#include <vorn/feature_edits.h>
#include <vorn/feature_geometries.h>
#include <vorn/geometry.h>
#include <vorn/geometry_editing.h>
#include <vorn/geometry_exchange.h>
#include <vorn/spatial_reference.h>

// --- Relationships and attachments ---------------------------------------------------------------
#include <vorn/attachment_manager.h>
#include <vorn/attachments.h>
#include <vorn/memory_relationships.h>
#include <vorn/relationship_descriptions.h>
#include <vorn/relationship_rule.h>
#include <vorn/relationships.h>

// --- Edit sessions and replicas ------------------------------------------------------------------
#include <vorn/conflict_inspection.h>
#include <vorn/edit_sessions.h>
#include <vorn/replica_descriptions.h>
#include <vorn/replicas.h>

// --- Exchange ------------------------------------------------------------------------------------
#include <vorn/amf.h>
#include <vorn/geoprocessing.h>
#include <vorn/name_mappings.h>
#include <vorn/picture.h>
#include <vorn/rasters.h>
#include <vorn/record_serializers.h>
#include <vorn/record_sets.h>
#include <vorn/records.h>
#include <vorn/text_converter.h>
#include <vorn/text_file_fields.h>

// --- The catalog and metadata --------------------------------------------------------------------
#include <vorn/catalog.h>
#include <vorn/catalog_types.h>
#include <vorn/catalog_upgrader.h>
#include <vorn/item_info.h>
#include <vorn/metadata.h>
#include <vorn/metadata_sync.h>

// --- Devices and files ---------------------------------------------------------------------------
#include <vorn/downloader.h>
#include <vorn/file_name.h>
#include <vorn/file_name_validator.h>
#include <vorn/location.h>
#include <vorn/streaming_connection.h>

// === For back ends: interfaces that workspaces and tables of your own implement, see docs/write-a-back-end.md

#include <vorn/access_control.h>
#include <vorn/archive_registration.h>
#include <vorn/attachment_tables.h>
#include <vorn/back_end.h>
#include <vorn/catalog_datasets.h>
#include <vorn/catalog_extension.h>
#include <vorn/class_data_elements.h>
#include <vorn/class_membership.h>
#include <vorn/connectivity_rules.h>
#include <vorn/cursors.h>
#include <vorn/dataset_enumerators.h>
#include <vorn/dataset_name_details.h>
#include <vorn/dataset_registration.h>
#include <vorn/enumerators.h>
#include <vorn/record_number_set.h>
#include <vorn/relationship_internals.h>
#include <vorn/row_changes.h>
#include <vorn/row_owner.h>
#include <vorn/row_pairs.h>
#include <vorn/schema_caches.h>
#include <vorn/split_policies.h>
#include <vorn/sql_dictionary.h>
#include <vorn/system_tables.h>
#include <vorn/table_capabilities.h>
#include <vorn/table_naming.h>
#include <vorn/topology_extension.h>
#include <vorn/undescribed_tables.h>
#include <vorn/version_changes.h>
#include <vorn/versions.h>
#include <vorn/virtual_tables.h>
#include <vorn/workspace_dialect.h>
#include <vorn/workspace_extensions.h>
#include <vorn/write_counts.h>

// === Internal: what the library's parts use among themselves. A host hardly ever needs these =====

#include <vorn/bridge.h>
#include <vorn/catalog_documentation.h>
#include <vorn/catalog_internals.h>
#include <vorn/data_elements.h>
#include <vorn/dataset_records.h>
#include <vorn/error_records.h>
#include <vorn/exports.h>
#include <vorn/external_serializer.h>
#include <vorn/feature_relationship_info.h>
#include <vorn/helpers.h>
#include <vorn/keysets.h>
#include <vorn/unused_slots.h>
#include <vorn/value_transformers.h>
#include <vorn/workspace_items.h>
#include <vorn/workspace_records.h>
