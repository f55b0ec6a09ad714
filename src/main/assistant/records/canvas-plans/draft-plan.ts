/*
 * Type shapes for creating one node on a canvas from a tool call. A plan holds the call's source,
 * the draft command and the expected configuration with its digest; a readback pairs the created
 * node with its receipt and the canvas holding both. The proof carries identities and digests of
 * that node, and the binding adds the scope and source digest to it. Apart from the list of schema
 * names, everything here vanishes at run time.
 */
import type { ExpectedBasicConfiguration } from '#shared/assistant/capabilities/expected-configuration.ts'
import type { ToolSource } from '#shared/assistant/formats/tool-source.ts'
import type { WorkflowPlacement } from '#shared/assistant/generation/types.ts'
import type { DraftCommand } from '#shared/assistant/plans/draft-command.ts'
import type { CanvasDraft, CanvasDraftNode } from '#shared/canvas/types.ts'
import type { ExecutionReceipt } from '#shared/canvas/assistant/types.ts'
import type { ImageCatalogChoices } from '../generation/images/catalog.ts'

export const DRAFT_PLAN_SCHEMAS = [
  'assistant-main-canvas-draft-plan-v1',
  'assistant-main-canvas-draft-plan-v2',
  'assistant-main-canvas-draft-plan-v3',
] as const

export interface CanvasDraftPlan {
  /**
   * Taken from the array above, so adding or removing a schema name there changes this union as
   * well.
   */
  readonly schema: (typeof DRAFT_PLAN_SCHEMAS)[number]
  readonly source: ToolSource
  readonly command: DraftCommand
  readonly expectedConfiguration: ExpectedBasicConfiguration
  readonly expectedConfigurationDigest: string
  /** Exactly in the second schema. */
  readonly imageChoices?: ImageCatalogChoices
  readonly planDigest: string
}

/** The saved canvas with the one created node and its one receipt. */
export interface CreatedDraftReadback {
  readonly node: CanvasDraftNode
  readonly receipt: ExecutionReceipt
  readonly draft: CanvasDraft
}

export interface CreationProof {
  readonly receiptId: string
  readonly nodeIdentity: string
  readonly nodeDigest: string
  readonly dataDigest: string
  readonly layoutOrigin?: WorkflowPlacement
  readonly nodeRef: string
}

/** What the result of `canvas_create_draft` publishes, beside its texts. */
export interface CreatedNodeBinding extends CreationProof {
  readonly scopeKey: string
  readonly sourceDigest: string
}
