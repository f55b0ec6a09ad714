import { createDeltaCommand, type DeltaCommandSpec } from '../commands.ts'
import type { SceneCommand, SceneStore, TransactionReceipt, TransactionSource } from '../types.ts'

export interface SessionServices {
  /** A fresh id on every call. */
  readonly nextTransactionId: (purpose: string) => string
  readonly sceneStore: SceneStore
  readonly syncDraft: () => unknown
}

/** A delta command without its id; a user's edit unless it says otherwise. */
export type Edit = Omit<DeltaCommandSpec, 'id' | 'persistence'> & Partial<Pick<DeltaCommandSpec, 'persistence'>>

export interface CommitOptions {
  readonly source?: TransactionSource
  /** Turned away during a gesture, instead of going on beside it. */
  readonly immediate?: boolean
  /** Edits that name the same step are undone as one. */
  readonly step?: string
  /** Runs after the commit, before the draft is synced. */
  readonly beforeSync?: () => void
}

export const commandOf = (transactionId: string, edit: Edit): SceneCommand =>
  createDeltaCommand({ persistence: 'persistent-user', ...edit, id: `${transactionId}:command` })

/** Dispatches one command against the current scene and syncs the draft when the change is a saved one. */
export function commitCommand(
  { sceneStore, syncDraft }: SessionServices,
  transactionId: string,
  command: SceneCommand,
  { source = 'user', immediate = false, step, beforeSync }: CommitOptions = {},
): TransactionReceipt | null {
  const dispatch = immediate ? sceneStore.dispatchImmediate : sceneStore.dispatchTransaction
  const result = dispatch({
    transactionId,
    baseRevision: sceneStore.getSnapshot().sceneRevision,
    source,
    commands: [command],
    ...(step !== undefined && { step }),
  })
  if (result.status !== 'committed') return null
  beforeSync?.()
  if (result.receipt.draftSyncRequired) syncDraft()
  return result.receipt
}

export function commitEdit(services: SessionServices, purpose: string, edit: Edit, options?: CommitOptions) {
  const transactionId = services.nextTransactionId(purpose)
  return commitCommand(services, transactionId, commandOf(transactionId, edit), options)
}

export const upsertsOf = <Item extends { readonly id: string }>(...items: readonly Item[]): Map<string, Item> =>
  new Map(items.map((item) => [item.id, item]))
