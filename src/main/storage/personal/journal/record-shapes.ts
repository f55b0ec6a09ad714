/*
 * Defines the records that describe a canvas transaction on disk and brings partial input into
 * their stored form. The central record keeps the canvas details in a nested target identity,
 * while the anchor holds them flat. Both builders set version 1, take the transaction id from
 * their argument and fill gaps with defaults. Members that a builder does not list are dropped, so
 * a new one must be added to the type and to the builder.
 */
import { asRecord, asText, finiteOr, withoutAbsent } from '#shared/kit/values.ts'

// The stored form of the two sides of a transaction. Key order is part of it: readers compare serialised texts.

export const CREATE_KIND = 'personal-create'
export const PRIMARY_RECOVERY_KIND = 'personal-primary-recovery'
export const MUTATION_KINDS = ['personal-save', 'personal-rename'] as const
/** Of exports, imports of projects and copies into them: they are no work on a personal canvas. */
export const PACKAGE_KINDS = ['export-commit', 'project-export', 'project-import', 'personal-to-project-copy'] as const
export type MutationKind = (typeof MUTATION_KINDS)[number]

/**
 * Held as text, because JSON has no big integers and an inode number can exceed what a plain
 * number holds exactly.
 */
export interface StagingIdentity {
  readonly dev: string
  readonly ino: string
}

/** Links a damaged canvas's recovery to the copy that it made. */
export interface RecoveryCopyRecord {
  readonly transactionId: string
  readonly canvasId: string
  readonly workflowFileName: string
  readonly primaryDigest: string
  /** Device and inode of the copy's root alone. */
  readonly rootIdentityKey: string
  readonly created: boolean
}

/** Each kind fills, and checks, the members that it owns. */
export interface TargetIdentity {
  readonly canvasId?: string
  readonly primaryDigest?: string
  readonly previousDigest?: string
  readonly stagingName?: string
  readonly stagingIdentity?: StagingIdentity
  /**
   * Present as true or left out; false is not a stored value.
   */
  readonly commitValidationRequired?: true
  readonly originRecoveryId?: string
  readonly damagedDigest?: string
  readonly markerDigest?: string
  readonly workflowFileName?: string
  readonly workflowId?: string
  readonly recoveryCopy?: RecoveryCopyRecord
}

/**
 * The side kept with the user data. For a create, `targetPathHash` is taken over the final root
 * even while the files still lie in staging.
 */
export interface ManagedCanvasLedgerRecord {
  readonly version: 1
  readonly transactionId: string
  readonly kind: string
  readonly phase: string
  readonly targetIdentity: TargetIdentity | null
  readonly targetPathHash: string
  /**
   * For a create in phase 'prepared' this lies below the staging root, later below the final one.
   */
  readonly anchorPath: string
  readonly finalPath: string
  readonly createdAt: number
  readonly updatedAt: number
}

/**
 * The side that lies inside the canvas root and moves with it when the folder is renamed.
 */
export interface RootAnchorRecord {
  readonly version: 1
  readonly transactionId: string
  readonly kind: string
  readonly phase: string
  readonly primaryDigest: string
  readonly previousDigest: string
  readonly canvasId?: string
  readonly commitValidationRequired?: true
  readonly originRecoveryId?: string
  readonly projectId?: string
  readonly workflowFileName?: string
  readonly title?: string
  readonly workflowUpdatedAt?: number
  readonly recoveryCopy?: RecoveryCopyRecord
  readonly updatedAt: number
}

/**
 * An empty text is kept as it is; anything but a string becomes undefined and so counts as absent.
 */
const textOrAbsent = (value: unknown) => (typeof value === 'string' ? value : undefined)
const isObject = (value: unknown) => typeof value === 'object' && value !== null

/**
 * A record given with just a kind becomes phase 'prepared' with no target and both times set to
 * now. `createdAt` is not looked up from an earlier record: whoever rewrites one must pass it
 * along to keep it.
 */
export function persistedCentralLedgerRecord(
  record: Partial<ManagedCanvasLedgerRecord>,
  transactionId: string,
  now: () => number = Date.now,
): ManagedCanvasLedgerRecord {
  // The order of this literal is the order in the file. The target identity goes through as it
  // came, with its own members and key order unchecked.
  return {
    version: 1,
    transactionId,
    kind: String(record.kind || 'unknown'),
    phase: String(record.phase || 'prepared'),
    targetIdentity: isObject(record.targetIdentity) ? record.targetIdentity : null,
    targetPathHash: asText(record.targetPathHash),
    anchorPath: asText(record.anchorPath),
    finalPath: asText(record.finalPath),
    createdAt: finiteOr(record.createdAt, now()),
    updatedAt: finiteOr(record.updatedAt, now()),
  }
}

/**
 * Writes all six members whatever came in, so two copies of the same data serialise alike.
 * `created` is true for a literal true alone; 1 or 'true' gives false.
 */
export function persistedRecoveryCopy(value: unknown): RecoveryCopyRecord {
  const copy = asRecord(value)
  return {
    transactionId: asText(copy.transactionId),
    canvasId: asText(copy.canvasId),
    workflowFileName: asText(copy.workflowFileName),
    primaryDigest: asText(copy.primaryDigest),
    rootIdentityKey: asText(copy.rootIdentityKey),
    created: copy.created === true,
  }
}

export function persistedRootAnchorRecord(
  record: Partial<RootAnchorRecord> = {},
  transactionId: string,
  now: () => number = Date.now,
): RootAnchorRecord {
  // Both digests are written even when not given, whereas the optional members become undefined
  // and drop out. A reader can therefore test for the absence of an optional member, but not of a
  // digest.
  return withoutAbsent<RootAnchorRecord>({
    version: 1,
    transactionId,
    kind: String(record.kind || 'unknown'),
    phase: String(record.phase || 'prepared'),
    primaryDigest: asText(record.primaryDigest),
    previousDigest: asText(record.previousDigest),
    canvasId: textOrAbsent(record.canvasId),
    commitValidationRequired: record.commitValidationRequired === true ? true : undefined,
    originRecoveryId: textOrAbsent(record.originRecoveryId),
    projectId: textOrAbsent(record.projectId),
    workflowFileName: textOrAbsent(record.workflowFileName),
    title: textOrAbsent(record.title),
    workflowUpdatedAt: finiteOr(record.workflowUpdatedAt, undefined),
    recoveryCopy: isObject(record.recoveryCopy) ? persistedRecoveryCopy(record.recoveryCopy) : undefined,
    updatedAt: finiteOr(record.updatedAt, now()),
  })
}

/**
 * A record without a target yields an empty object, so callers can take members from it without a
 * null check.
 */
export const targetOf = (record: ManagedCanvasLedgerRecord): TargetIdentity => record.targetIdentity ?? {}
export const targetCanvasId = (record: ManagedCanvasLedgerRecord): string => asText(targetOf(record).canvasId)
