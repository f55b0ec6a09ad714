import { pushedEvent, request, syncCall, type Result } from './channel.ts'

// The page never sees its grant: the bridge speaks these channels for it and offers `CanvasStorageMethods` instead.

export interface StorageActivationRequest {
  readonly activationId: string
  readonly storageKind?: 'project' | 'personal'
  readonly canvasId?: string
  readonly projectId?: string
}

export interface CanvasTransactionReceipt {
  readonly transactionId: string
  readonly canvasId: string
  readonly primaryDigest: string
}

export type SourcePurpose = 'material-import' | 'runtime-reference'

export interface SourceAttestation {
  readonly issuedAt: number
  readonly nonce: string
  readonly signature: string
}

export interface DroppedSourceRequest {
  readonly purpose: SourcePurpose
  readonly rootGrantId: string
  readonly sourceAttestation: SourceAttestation
  readonly sourceFilePath: string
}

export interface Grant {
  readonly grantId: string
  readonly epoch: number
}

type SwitchAnswer<Status extends string, Fields = object> = Result<
  { readonly status: Status } & Fields,
  { readonly status: string }
>

export type ActivationAnswer<Extra = object> = SwitchAnswer<'activated', { readonly switchId: string } & Extra>
export type CommitAnswer<Extra = object> = SwitchAnswer<'committed', { readonly committed: true } & Extra>
export type FinalizeAnswer<Extra = object> = SwitchAnswer<
  'storage-committed-awaiting-renderer',
  { readonly committed: true; readonly completionId: string } & Extra
>
export type CompletionAnswer = SwitchAnswer<'acknowledged' | 'already-acknowledged'>
export type RollbackAnswer<Extra = object> = SwitchAnswer<
  'restored' | 'revoked',
  { readonly restored: boolean } & Extra
>
export type DroppedSourceAnswer = Result<{
  readonly capabilityId: string
  readonly fileName: string
  readonly sizeBytes: number
}>

interface SwitchRequest {
  readonly switchId: string
}

interface CompletionRequest {
  readonly completionId: string
  readonly receipt: CanvasTransactionReceipt
  readonly rootGrantId: string
}

export const CANVAS_STORAGE_CHANNELS = Object.freeze({
  activate: request<[StorageActivationRequest], ActivationAnswer<Grant>>('desktop:activate-canvas-storage-context'),
  commit: request<[SwitchRequest], CommitAnswer<Grant>>('desktop:commit-canvas-storage-context'),
  finalize: request<[SwitchRequest & { readonly receipt: CanvasTransactionReceipt }], FinalizeAnswer<Grant>>(
    'desktop:finalize-managed-canvas-switch',
  ),
  complete: request<[CompletionRequest], CompletionAnswer>('desktop:complete-managed-canvas-switch'),
  rollback: request<[SwitchRequest], RollbackAnswer<Grant>>('desktop:rollback-canvas-storage-context'),
  sourceAttestationKey: syncCall<[], string>('desktop:get-source-attestation-key'),
  registerDroppedSource: request<[DroppedSourceRequest], DroppedSourceAnswer>(
    'desktop:register-dropped-material-source',
  ),
})

/** Passed on as they are, with the grant added. */
export const GRANTED_CANVAS_CHANNELS = Object.freeze({
  /** False once the page has to open its canvas again before it can write it. */
  holdsCanvasGrant: request<[object], boolean>('desktop:holds-canvas-grant', { grant: 'rootGrantId' }),
  /** The grant has ended though the page goes on showing the canvas, as after another program wrote its file. */
  onCanvasGrantLost: pushedEvent<void>('desktop:canvas-grant-lost'),
  /** Keeps the granted canvas's file, byte for byte, beside its backup: before it is shown without unreadable nodes. */
  keepCanvasOriginal: request<[object], Result>('desktop:keep-canvas-original', { grant: 'rootGrantId' }),
})

export interface CanvasStorageMethods {
  readonly activateCanvasStorageContext: (request: StorageActivationRequest) => Promise<ActivationAnswer>
  readonly commitCanvasStorageContext: (switchId: string) => Promise<CommitAnswer>
  readonly finalizeManagedCanvasSwitch: (switchId: string, receipt: CanvasTransactionReceipt) => Promise<FinalizeAnswer>
  readonly completeManagedCanvasSwitch: (receipt: CanvasTransactionReceipt) => Promise<CompletionAnswer>
  readonly rollbackCanvasStorageContext: (switchId: string) => Promise<RollbackAnswer>
  /** `file` is a `File` of a drop or a file input. */
  readonly registerDroppedMaterialSource: (file: object, purpose?: SourcePurpose) => Promise<DroppedSourceAnswer>
}

type Textual = string | number | null | undefined

/** What page and main process compare to know that two receipts are the same. */
export function receiptIdentity(receipt: Partial<Record<keyof CanvasTransactionReceipt, Textual>> | undefined): string {
  const members = [receipt?.transactionId, receipt?.canvasId, receipt?.primaryDigest]
  return JSON.stringify(members.map((member) => String(member ?? '')))
}

/** The text that the bridge signs and the main process verifies. */
export function sourceAttestationPayload(
  source: { readonly sourceFilePath: string; readonly purpose: string; readonly rootGrantId: string },
  { issuedAt, nonce }: Pick<SourceAttestation, 'issuedAt' | 'nonce'>,
): string {
  return JSON.stringify([source.sourceFilePath, source.purpose, source.rootGrantId, issuedAt, nonce])
}
