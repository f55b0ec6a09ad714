import * as manualRecord from './run-v2/manual-record.ts'
import { MANUAL_RECORD_RULES } from './run-v2/manual-record.ts'
import * as observationFile from './run-v2/observation-file.ts'
import { cleanList as cleanFrameRecords } from './video-frames/operation-record.ts'
import { REFERENCE_RECORD_RULES } from './record-states.ts'

// The forms of the records that other capabilities keep in the pending journal. The file worker reads
// the journal too, so their owners are imported here instead of being handed in.

export const RECORD_RULES = Object.freeze({
  manualRecords: MANUAL_RECORD_RULES,
  referenceRecords: REFERENCE_RECORD_RULES,
  frameRecords: { cleanList: cleanFrameRecords },
})

/** What the service last said about a manual run, from the file kept beside the journal. */
export function readExecutionObservation(rootPath: string, row: unknown, guard: (kind: string) => unknown): unknown {
  return observationFile.open(rootPath, guard).get(manualRecord.clean(row))
}
