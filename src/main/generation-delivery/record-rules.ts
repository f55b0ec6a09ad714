import type { GeneratedAsset } from '../../shared/generation/requests/answers.ts'
import { fail } from '../../shared/generation/run-v2/core.ts'
import type { ManualRecordRules, ReferenceRecordRules } from './journal/section-types.ts'

// The forms of the records that other capabilities keep in the pending journal or attach to an asset. The file worker
// reads the journal too, so their owners are imported here instead of being handed in.

export interface RecordRules {
  /** The section `submissions`. */
  readonly manualRecords?: ManualRecordRules
  /** The section `referencePreparations`. */
  readonly referenceRecords?: ReferenceRecordRules
  /** The section `localFrames`. */
  readonly frameRecords?: { readonly cleanList: (list: unknown) => readonly unknown[] }
  /** Throws unless the origin record describes this very asset. */
  readonly assertOriginOfAsset?: (originJson: string, asset: GeneratedAsset) => unknown
  /** What the service last said about a manual run, from the file kept beside the journal. */
  readonly readExecutionObservation?: (rootPath: string, row: unknown, guard: (kind: string) => unknown) => unknown
}

/** A section without rules is carried through every write untouched, and cannot be worked with. */
export const RECORD_RULES: RecordRules = Object.freeze({})

export function requiredRules<Name extends keyof RecordRules>(name: Name): NonNullable<RecordRules[Name]> {
  return RECORD_RULES[name] ?? fail('CONTRACT')
}

export function assertMediaOrigin(asset: GeneratedAsset): void {
  if (asset.cloudMediaOriginJson !== undefined) requiredRules('assertOriginOfAsset')(asset.cloudMediaOriginJson, asset)
}
