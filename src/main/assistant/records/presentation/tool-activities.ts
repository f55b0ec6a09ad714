/*
 * Turns a tool call and what is known of it into a phase and a label for the activity list.
 * `stepsOf` picks the pair of phases that fits the tool, its operation and its result policy, and
 * `targetTitle` finds what the call works on. `describeCall` then goes through the possible states
 * in a fixed order, from a recorded result down to the stage of a running generation, and the
 * first that fits wins. Everything is derived anew from the arguments.
 */
import { ACTIVITY_PHASES, type ActivityPhase } from '#shared/assistant/presentation/activity-phases.ts'
import { asList, asRecord, asText, type UnknownRecord } from '#shared/kit/values.ts'
import type { GenerationPhase, MainGenerationState } from '../generation/types.ts'
import type { HarnessToolCallState } from '../journal/types.ts'
import type { HarnessToolCall } from '../tools/types.ts'

// How a tool call reads in the run's list: what it does while it works, and what it has done.

type Steps = readonly [running: ActivityPhase, done: ActivityPhase]

/**
 * Keyed by tool name, with the running phase first. A tool without an entry reads as `working` and
 * then `tool-completed`.
 */
const STEPS: Readonly<Record<string, Steps>> = {
  canvas_find_nodes: ['finding', 'found'],
  canvas_read_graph: ['finding', 'found'],
  canvas_read_context: ['finding', 'found'],
  canvas_read_node: ['reading-node', 'read-node'],
  canvas_prepare_configuration: ['checking-configuration', 'checked-configuration'],
  canvas_create_draft: ['creating', 'created'],
  canvas_append_text: ['writing', 'written'],
  canvas_write_prompt: ['writing-prompt', 'written-prompt'],
  canvas_replace_text: ['replacing', 'replaced'],
  canvas_layout: ['arranging', 'arranged'],
  canvas_set_node_settings: ['changing-settings', 'changed-settings'],
  canvas_extract_frames: ['extracting-frames', 'extracted-frames'],
  canvas_group: ['grouping', 'grouped'],
  canvas_connect: ['connecting', 'connected'],
  canvas_delete: ['deleting-graph', 'deleted-graph'],
  canvas_edit_table: ['editing-table', 'edited-table'],
  canvas_generate: ['submitting', 'generated'],
}

const TABLE_STEPS: Readonly<Record<string, Steps>> = {
  'append-rows': ['adding-rows', 'added-rows'],
  'append-columns': ['adding-columns', 'added-columns'],
  'patch-cells': ['editing-cells', 'edited-cells'],
  'patch-columns': ['renaming-columns', 'renamed-columns'],
  'remove-rows': ['removing-rows', 'removed-rows'],
  'remove-columns': ['removing-columns', 'removed-columns'],
  'replace-table': ['replacing-table', 'replaced-table'],
}

/**
 * A stage phase that is missing here leaves the call at its running phase, which is `submitting`
 * for an ordinary generation.
 */
const GENERATING: Partial<Record<GenerationPhase, ActivityPhase>> = {
  dispatched: 'generating',
  accepted: 'generating',
  materialized: 'saving',
  verified: 'saving',
}

function stepsOf({ name, args }: HarnessToolCall, plan: UnknownRecord): Steps {
  const operation = asText(args.operation)
  const policy = asRecord(asRecord(plan.request).generationCommitBinding).resultPolicy
  // An unknown table operation falls back to the general pair for tables.
  if (name === 'canvas_edit_table') return TABLE_STEPS[operation] ?? STEPS[name]!
  if (name === 'canvas_connect' && operation === 'disconnect') return ['disconnecting', 'disconnected']
  // The policy stands in the generation's plan, not in the call, so without a plan the call still
  // reads as an ordinary generation.
  if (name === 'canvas_generate' && policy === 'text-result-v1') return ['transcribing', 'transcribed']
  return STEPS[name] ?? ['working', 'tool-completed']
}

/** The title of what the call works on. */
export function targetTitle(prepared: UnknownRecord, generation: UnknownRecord): string {
  const plan = asRecord(prepared.plan)
  const page = asRecord(asRecord(prepared.readSnapshot).page)
  const titles = [
    asRecord(generation.confirmationSummary).nodeTitle,
    plan.nodeTitle,
    asRecord(plan.command).title,
    asRecord(prepared.framePlan).title,
    page.title,
  ]
  // The order of the list is the order of preference. A blank title is passed over: with "  " as
  // node title and "Sunset" in the command, the result is "Sunset".
  return titles.map((title) => asText(title).trim()).find((title) => title !== '') ?? ''
}

export interface ShownCall {
  readonly phase: ActivityPhase
  readonly label: string
}

export function describeCall(
  call: HarnessToolCall,
  known: HarnessToolCallState | undefined,
  { operations }: Pick<MainGenerationState, 'operations'>,
  isOver: boolean,
): ShownCall {
  const prepared = asRecord(known?.prepared)
  const generation = operations[call.id]
  const title = targetTitle(prepared, asRecord(generation?.plan))
  const [running, done] = stepsOf(call, asRecord(generation?.plan))
  // The general endings have to say which operation they mean.
  const ending = (phase: ActivityPhase): ShownCall => ({
    phase,
    label: [ACTIVITY_PHASES[running].title, title].filter((part) => part !== '').join(' '),
  })

  // A result is looked at before `isOver`, so a call that completed keeps its done phase after the
  // run has ended.
  if (known?.result?.status === 'completed') {
    const nodes = asList(asRecord(asRecord(prepared.readSnapshot).page).nodes).length
    // A search that found 3 nodes reads "已找到 3 个节点"; with none it falls back to the title.
    return { phase: done, label: done === 'found' && nodes > 0 ? `已找到 ${nodes} 个节点` : title }
  }
  if (known?.result?.status === 'rejected') return ending('tool-rejected')
  // Reached by a result that is neither completed nor rejected, and by a preparation whose outcome
  // is uncertain.
  if (known?.result || prepared.status === 'uncertain') return ending('tool-unconfirmed')
  // A call that had started may have had an effect, so it is not reported as simply stopped.
  if (isOver) return ending(known?.started ? 'tool-unconfirmed' : 'tool-stopped')
  // What was prepared keeps saying that it needs the user, also after he has agreed.
  const isDecided = known?.started || generation?.decision
  // Stands below the `isOver` check, so a run that has ended does not appear to wait for the user.
  if (prepared.status === 'confirmation-required' && !isDecided) return ending('waiting-confirmation')
  // A transcription keeps its own wording through the stages; the table would call it generating
  // or saving.
  const isTranscribing = running === 'transcribing'
  const stage = generation?.stage && !isTranscribing ? GENERATING[generation.stage.phase] : undefined
  return { phase: stage ?? running, label: title }
}
