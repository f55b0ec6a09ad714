/*
 * Gives the tools and their permissions fixed strings, shared by the code that filters grants and
 * the code that reads a stored start. They outlive the process, since the descriptor of a started
 * run holds tool names.
 */
import { READ_NODE_CAPABILITIES_TOOL_NAME } from '#shared/assistant/capabilities/capability-view.ts'

// What the service's model calls, and the permission that a run must hold for it.

export { READ_NODE_CAPABILITIES_TOOL_NAME }
export const READ_CONTEXT_TOOL_NAME = 'tessary_canvas_read_context'
/**
 * A continued run keeps this tool, or the prompt tool below, only if its stored names contain this
 * exact string. With a changed value, runs started earlier would lose it.
 */
export const THREAD_TITLE_TOOL_NAME = 'tessary_thread_suggest_title'
export const PRESENT_PROMPT_TOOL_NAME = 'tessary_present_prompt'
export const MOVE_SELECTED_TOOL_NAME = 'tessary_canvas_move_selected'
export const ARRANGE_SELECTED_TOOL_NAME = 'tessary_canvas_arrange_selected'
export const CREATE_NODE_TOOL_NAME = 'tessary_canvas_create_node'

/**
 * The permissions of granted tools are part of the grant digest, so a changed value no longer
 * matches snapshots stored before.
 */
export const READ_CONTEXT_PERMISSION = 'canvas-bound-context-read-v1'
export const READ_NODE_CAPABILITIES_PERMISSION = 'canvas-bound-node-capability-read-v1'
export const THREAD_TITLE_PERMISSION = 'thread-title-metadata-v1'
export const PRESENT_PROMPT_PERMISSION = 'thread-prompt-presentation-v1'
export const MOVE_SELECTED_PERMISSION = 'canvas-move-selected-v1'
export const ARRANGE_SELECTED_PERMISSION = 'canvas-arrange-selected-v1'
export const CREATE_NODE_PERMISSION = 'canvas-create-node-v1'

/** Only in the second catalogue. */
export const QUERY_NODES_TOOL_NAME = 'tessary_canvas_query_nodes'
/**
 * Neither this name nor those after it have a permission constant here.
 */
export const READ_NODE_DETAILS_TOOL_NAME = 'tessary_canvas_read_node_details'
export const UPDATE_NODE_TOOL_NAME = 'tessary_canvas_update_node'
export const LAYOUT_NODES_TOOL_NAME = 'tessary_canvas_layout_nodes'
export const GROUP_NODES_TOOL_NAME = 'tessary_canvas_group_nodes'
export const CONNECT_NODES_TOOL_NAME = 'tessary_canvas_connect_nodes'
export const DELETE_NODES_TOOL_NAME = 'tessary_canvas_delete_nodes'
export const FOCUS_NODES_TOOL_NAME = 'tessary_canvas_focus_nodes'
export const RUN_GENERATION_TOOL_NAME = 'tessary_canvas_run_generation'
