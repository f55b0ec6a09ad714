import { codedError } from '#shared/kit/errors.ts'
import { PUBLIC_DATA_INVALID, publicData } from '../formats/public-data.ts'
import type { SafeCanvasSummary } from '../formats/safe-canvas-summary.ts'
import { cleanAssistantNodeCapabilityTransportV2 } from './transport.ts'

/** Admits a page's summary into the main process: its catalogue is proven, and everything private is masked. */
export function cleanAssistantSafeCanvasSummaryV1(value: unknown): SafeCanvasSummary {
  let admitted: unknown
  try {
    admitted = cleanAssistantNodeCapabilityTransportV2(value)
  } catch (cause) {
    throw codedError(PUBLIC_DATA_INVALID, 'safe Canvas capability transport is invalid', { cause })
  }
  return publicData(admitted, 'safe Canvas summary') as unknown as SafeCanvasSummary
}
