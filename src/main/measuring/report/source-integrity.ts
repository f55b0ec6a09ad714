import type { MeasuredSource } from '../launch/prepare.ts'
import { verifyLocalWorkflowPerformanceSource } from '../source/local-source.ts'
import { digestShippedMedia } from '../source/shipped-media.ts'

/** Whether the measurement has left its canvas and its media as they were, in counts that may stand in any report. */
export interface SourceIntegrity {
  readonly unchanged: boolean
  readonly missingReferenceCount: number
  readonly referenceCount: number
  readonly totalReferenceBytes: number
}

async function isUnchanged({ workflow, shippedMedia }: MeasuredSource, applicationRoot: string): Promise<boolean> {
  if (workflow) return (await verifyLocalWorkflowPerformanceSource(workflow)).unchanged
  return (await digestShippedMedia(applicationRoot)).mediaManifestSha256 === shippedMedia.mediaManifestSha256
}

/** A source that cannot be read any more has changed. */
export async function readSourceIntegrity(source: MeasuredSource, applicationRoot: string): Promise<SourceIntegrity> {
  const { missingReferenceCount, referenceCount, totalReferenceBytes } =
    source.workflow?.integrity ?? source.shippedMedia
  const unchanged = await isUnchanged(source, applicationRoot).catch(() => false)
  return { unchanged, missingReferenceCount, referenceCount, totalReferenceBytes }
}
