/*
 * Maps the type of an assistant action to the function that applies it to the draft state, so that
 * callers can look an applier up by type instead of branching.
 */
import type { ActionAppliers } from '../types.ts'
import { arrangeCanvas } from './arrangement.ts'
import { createAssetGroup } from './asset-groups.ts'
import { updateGroupCategory } from './group-categories.ts'
import { connectNodes, disconnectNodes } from './links.ts'
import { createNode, createTable, duplicateNode, importResource } from './new-nodes.ts'
import { moveNode, runNode, selectNode, transferNodeText } from './node-actions.ts'
import { updateNode } from './node-updates.ts'
import { setResourceFavorite, updateResourceMetadata } from './resources.ts'
import { updateTableRows } from './table-rows.ts'

/**
 * The keys have to match the `type` of the actions exactly, as they are what a lookup uses.
 * Freezing makes a later assignment from module code throw, so the table stays the same for
 * everyone who imports it.
 */
export const actionAppliers: ActionAppliers = Object.freeze<ActionAppliers>({
  v2_arrange_canvas: arrangeCanvas,
  v2_connect_nodes: connectNodes,
  v2_create_asset_group_from_table_row: createAssetGroup,
  v2_create_node: createNode,
  v2_create_table_node: createTable,
  v2_disconnect_nodes: disconnectNodes,
  v2_duplicate_node: duplicateNode,
  v2_import_resource: importResource,
  v2_move_node: moveNode,
  v2_run_node: runNode,
  v2_select_node: selectNode,
  v2_set_resource_favorite: setResourceFavorite,
  v2_transfer_node_text: transferNodeText,
  v2_update_group_category: updateGroupCategory,
  v2_update_node: updateNode,
  v2_update_resource_metadata: updateResourceMetadata,
  v2_update_table_rows: updateTableRows,
})
