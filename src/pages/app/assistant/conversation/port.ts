import type { DesktopBridge } from '#shared/bridge/index.ts'
import type { ReferenceAttachment } from '#shared/assistant/nodes/reference-attachments.ts'
import type { UndoAction } from '#shared/assistant/undo/types.ts'
import type { JsonObject } from '#shared/kit/canonical-json.ts'
import type { CanvasScope } from '#shared/kit/runtime-scopes.ts'
import type { OldConversations } from '../old-conversations.ts'
import type { UndoOutcome } from '#pages/assistant/gateway/undo/run-undo.ts'

/** All that the panel asks of the main process. */
export type AssistantPort = Pick<
  DesktopBridge,
  | 'assistantRuntimeCommand'
  | 'onAssistantRuntimeProjection'
  | 'subscribeAssistantRuntime'
  | 'unsubscribeAssistantRuntime'
  | 'canContinueInBackground'
  | 'readExecutionModes'
  | 'readHistoryMedia'
  | 'startStorageMove'
>

/** The shown canvas as the panel sees it. */
export interface AssistantPlace {
  readonly scope: CanvasScope
  readonly scopeKey: string
  /** Nodes and groups as a message can name them; an id that is gone is passed over. */
  readonly describe: (ids: readonly string[]) => readonly ReferenceAttachment[]
  readonly listIds: () => readonly string[]
  readonly selectedIds: () => readonly string[]
  readonly summarize: () => JsonObject
  /** Ends what moves on the canvas, and saves it: runs of the cloud service plan on the file. */
  readonly settle?: () => Promise<unknown>
  readonly revealNode: (nodeId: string) => void
  /** Puts files on the canvas and answers the new nodes. */
  readonly importFiles?: (files: readonly File[]) => Promise<readonly string[]>
  /** What earlier versions kept in the canvas file itself. */
  readonly readOldConversations?: () => OldConversations | null
  /** Takes a new grant when the page has lost its own. */
  readonly keepGrant?: () => Promise<void>
  /** Without it no undo is offered. */
  readonly undo?: (action: UndoAction) => Promise<UndoOutcome>
}
