/*
 * Builds the writing tools that a run's registry revision allows. The names come from the
 * registry, are narrowed to those listed here and keep the registry's order. Tools that may
 * replace or remove something also get their own confirmation owner, which shares the run store
 * and scope.
 */
import { TOOLS as GRAPH_TOOLS } from '#shared/assistant/plans/graph-arguments.ts'
import { NAME as LAYOUT_TOOL } from '#shared/assistant/plans/layout-plan.ts'
import { NAME as SETTINGS_TOOL } from '#shared/assistant/plans/node-settings-plan.ts'
import { TOOL as TABLE_TOOL } from '#shared/assistant/plans/table-arguments.ts'
import { harnessToolNames } from '#main/assistant/records/registry/revisions.ts'
import type { CanvasTool } from '../types.ts'
import { type ConfirmationStore, createMutationConfirmationOwner } from './confirmation-owner.ts'
import { createHarnessMutationTool, type MutationToolOptions } from './mutation-tool.ts'

/** Their changes may replace or remove something. */
const CONFIRMED_TOOLS = ['canvas_replace_text', TABLE_TOOL, ...GRAPH_TOOLS]
const TOOLS = ['canvas_append_text', 'canvas_write_prompt', LAYOUT_TOOL, SETTINGS_TOOL, ...CONFIRMED_TOOLS]

/**
 * The tool name and confirmations are left out because they are set per tool below. The run store
 * is widened, since the confirmation owners keep their records in it as well.
 */
export interface WritingNeeds extends Omit<MutationToolOptions, 'toolName' | 'confirmations' | 'runStore'> {
  readonly runStore: MutationToolOptions['runStore'] & ConfirmationStore
}

/** Everything by which a run changes what stands on its canvas. */
export function createWritingTools(needs: WritingNeeds): readonly CanvasTool[] {
  const { registryRevision, runStore, scope } = needs
  // For the other tools the condition is false and spreads to nothing, so they get no
  // confirmations key at all.
  return harnessToolNames(registryRevision)
    .filter((name) => TOOLS.includes(name))
    .map((toolName) =>
      createHarnessMutationTool({
        ...needs,
        toolName,
        ...(CONFIRMED_TOOLS.includes(toolName) && {
          confirmations: createMutationConfirmationOwner({ scope, runStore, toolName }),
        }),
      }),
    )
}
