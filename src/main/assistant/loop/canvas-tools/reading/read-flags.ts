/*
 * Translates a registry revision into the switches that canvas reads consult, and those switches
 * into the form in which node reads are recorded.
 */
import { harnessRegistryPolicy, harnessToolNames } from '#main/assistant/records/registry/revisions.ts'
import type { NodeReadSchema } from './types.ts'

/** What the reads of a run know and say. */
export interface ReadFlags {
  readonly tableReferences: boolean
  readonly graphReferences: boolean
  readonly userTextReferences: boolean
  /**
   * Set from the same policy member as `userTextReferences`, so `readFlagsOf` gives both the same
   * value.
   */
  readonly userGroupReferences: boolean
  readonly nativeMediaReads: boolean
  readonly transcriptText: boolean
  readonly frameReferences: boolean
  readonly knownGraphNodeReferences: boolean
  readonly queryContent: boolean
}

export function readFlagsOf(revision: string): ReadFlags {
  // Some switches follow the policy, others the presence of a tool in the revision. Comparing with
  // `true` turns an absent policy member into false.
  const policy = harnessRegistryPolicy(revision)
  const has = (name: string) => harnessToolNames(revision).includes(name)
  return Object.freeze({
    tableReferences: has('canvas_edit_table'),
    graphReferences: has('canvas_read_graph'),
    userTextReferences: policy.userTextReferences === true,
    userGroupReferences: policy.userTextReferences === true,
    nativeMediaReads: policy.nativeMediaReads === true,
    transcriptText: policy.generationTextResults === true,
    frameReferences: has('canvas_extract_frames'),
    knownGraphNodeReferences: policy.knownGraphNodeReferences === true,
    queryContent: policy.qualifiedMediaTools === true,
  })
}

/** Fixed for the run: only reads of this form prove a reference. */
export function readSchemaOf(flags: ReadFlags): NodeReadSchema {
  // The order decides, newest form first: a run with both `queryContent` and `tableReferences`
  // gets v5, not v2. Moving a test changes which recorded reads still count.
  if (flags.queryContent) return 'assistant-main-node-read-v5'
  if (flags.transcriptText) return 'assistant-main-node-read-v4'
  if (flags.graphReferences) return 'assistant-main-node-read-v3'
  return flags.tableReferences ? 'assistant-main-node-read-v2' : 'assistant-main-node-read-v1'
}
