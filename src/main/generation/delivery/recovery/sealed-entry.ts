/*
 * Holds a sealed journal entry against the root in which it is to be recovered, and returns its
 * envelope only if everything still agrees. The checks go from the lease's binding through the
 * folder's identity and the personal canvas to the assets and the outcome digest. The first
 * mismatch throws, so callers need no partial result.
 */
import type { StorageKind } from '#main/storage/grants/types.ts'
import { samePath } from '#main/platform/files/paths.ts'
import { isLeaseOfEntry, isRecordOfAsset } from '../journal/recovery-envelope.ts'
import type { GenerationPendingEntry } from '../../records/results/journal-types.ts'
import { sealedOutcomeDigest } from '../../records/results/sealed-outcome.ts'
import type { SealedGenerationOutcome } from '../../records/results/types.ts'
import { readStorageIdentity } from '#main/storage/grants/work/staging-paths.ts'

export interface PersonalCanvasRecord {
  readonly canvasId: string
  readonly rootPath: string
  readonly workflowFileName: string
}

export interface RecoveryRoot {
  readonly kind: StorageKind
  readonly rootPath: string
  readonly personalRecord?: PersonalCanvasRecord
}

/**
 * The return type `never` lets this stand after `??`, where it also rules out a missing envelope
 * for the compiler.
 */
function refuse(what: string): never {
  throw new Error(`sealed generation recovery ${what}.`)
}

/** The journal's reader has checked the envelope's form. This holds it against the root as it is now. */
export function normalizeSealedEntry(entry: GenerationPendingEntry, root: RecoveryRoot): SealedGenerationOutcome {
  const { kind, rootPath, personalRecord } = root
  const sealed = entry.recoveryEnvelope ?? refuse('envelope is unavailable')
  const { lease, normalizedOutcome, outcomeDigest } = sealed
  if (!isLeaseOfEntry(lease, entry) || lease.kind !== kind || !samePath(lease.rootPath, rootPath))
    refuse('binding changed')

  const identity = readStorageIdentity(rootPath)
  // The path may be the same while the folder behind it is another one. A project lease carries
  // the identity twice, and both must match.
  if (lease.storageIdentity !== identity || (kind === 'project' && lease.rootIdentity !== identity)) {
    refuse('root was replaced')
  }
  const isItsCanvas =
    personalRecord?.canvasId === lease.canvasIdentity &&
    personalRecord.workflowFileName === lease.workflowIdentity.fileName &&
    samePath(personalRecord.rootPath, rootPath)
  if (kind === 'personal' && !isItsCanvas) throw new Error('sealed personal canvas recovery identity changed.')

  const { assets } = normalizedOutcome
  // Equal lengths come first, because the next check pairs the two lists by position.
  if (assets.length !== entry.assets.length) refuse('asset group is incomplete')
  if (!assets.every((record, at) => isRecordOfAsset(record, entry.assets[at]!, rootPath)))
    refuse('asset identity changed')
  // The digest is computed again from lease and outcome, so a change in either one is noticed.
  if (sealedOutcomeDigest(lease, normalizedOutcome) !== outcomeDigest) refuse('outcome digest changed')
  return sealed
}
