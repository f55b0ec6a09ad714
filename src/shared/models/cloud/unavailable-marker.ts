import { exactRecord, nullable, oneOf, refuse, safeInteger } from '#shared/kit/records.ts'
import { isRecord } from '#shared/kit/values.ts'

/** Stands in for a stored record that is damaged or of another version, so that nothing is rebuilt over it. */
export interface UnavailableMarker {
  readonly version: 0
  readonly reason: 'invalid' | 'unsupported'
  readonly sourceVersion: number | null
}

const fail = refuse('UNAVAILABLE_MARKER_INVALID')

function storedVersion(value: unknown): number | null {
  const version: unknown = isRecord(value) ? Object.getOwnPropertyDescriptor(value, 'version')?.value : null
  return typeof version === 'number' && Number.isSafeInteger(version) && version >= 0 ? version : null
}

function readMarker(value: unknown): UnavailableMarker {
  const marker = exactRecord(value, ['version', 'reason', 'sourceVersion'], fail)
  return Object.freeze({
    version: 0,
    reason: oneOf(marker.reason, ['invalid', 'unsupported'], fail),
    sourceVersion: nullable(marker.sourceVersion, (version) => safeInteger(version, { min: 0 }, fail)),
  })
}

/** Reads a stored version-1 record or its marker; whatever fails becomes a marker. */
export function recordOrMarker<Clean>(value: unknown, clean: (value: unknown) => Clean): Clean | UnavailableMarker {
  const sourceVersion = storedVersion(value)
  try {
    return sourceVersion === 0 ? readMarker(value) : clean(value)
  } catch {
    const reason = sourceVersion === null || sourceVersion === 1 ? 'invalid' : 'unsupported'
    return Object.freeze({ version: 0, reason, sourceVersion })
  }
}
