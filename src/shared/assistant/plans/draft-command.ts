import type { CreationContext } from '../formats/creation-context.ts'
import type { TableDraft } from './table-draft.ts'

export type DraftKind = 'text' | 'image' | 'video' | 'audio'

/** The media selection of the expected configuration, with the catalogue snapshot that it was chosen from. */
export interface DraftConfiguration {
  readonly snapshotDigest: string
  readonly modelChoiceId: string
  readonly specChoiceId: string
  readonly voiceDescription?: string
  readonly [control: string]: string | number | boolean | undefined
}

/** What the page executes for `canvas_create_draft`. Every id ends in one key, so a repeated call names one node. */
export interface DraftCommand {
  readonly actionId: string
  readonly assistantModeId: 'low-risk-auto'
  readonly authorization: 'not-required'
  readonly creationLayoutPolicy?: 'typed-flow-v1'
  readonly binding: CreationContext
  readonly canvasTransactionId: string
  readonly canonicalGoal: '创建节点草稿'
  readonly configuration?: DraftConfiguration
  readonly content?: string
  readonly table?: TableDraft
  readonly executionKey: string
  /** A table draft is of kind "text". */
  readonly kind: DraftKind
  readonly nodeIdentity: string
  readonly title?: string
  readonly undoTransactionId: string
}
