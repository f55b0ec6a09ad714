import { fail } from '../../shared/generation/run-v2/core.ts'
import { clean as cleanManualRecord, MANUAL_RECORD_RULES } from '../generation-run-v2/delivery/manual-record.ts'
import { open as openObservations } from '../generation-run-v2/records/observation-file.ts'
import { cleanList as cleanFrameRecords } from '../video-frames/operation-record.ts'
import type { ManualRecordRules, ReferenceRecordRules } from './journal/section-types.ts'
import { REFERENCE_RECORD_RULES } from './manual/records/record-states.ts'

// The forms of the records that other capabilities keep in the pending journal. The file worker reads
// the journal too, so their owners are imported here instead of being handed in.

export interface RecordRules {
  /** The section `submissions`. */
  readonly manualRecords?: ManualRecordRules
  /** The section `referencePreparations`. */
  readonly referenceRecords?: ReferenceRecordRules
  /** The section `localFrames`. */
  readonly frameRecords?: { readonly cleanList: (list: unknown) => readonly unknown[] }
  /** What the service last said about a manual run, from the file kept beside the journal. */
  readonly readExecutionObservation?: (rootPath: string, row: unknown, guard: (kind: string) => unknown) => unknown
}

/** A section without rules is carried through every write untouched, and cannot be worked with. */
export const RECORD_RULES = Object.freeze<RecordRules>({
  manualRecords: MANUAL_RECORD_RULES,
  referenceRecords: REFERENCE_RECORD_RULES,
  frameRecords: { cleanList: cleanFrameRecords },
  readExecutionObservation: (rootPath, row, guard) => openObservations(rootPath, guard).get(cleanManualRecord(row)),
})

export function requiredRules<Name extends keyof RecordRules>(name: Name): NonNullable<RecordRules[Name]> {
  return RECORD_RULES[name] ?? fail('CONTRACT')
}
