export const MAX_BYTES = 2048
export const INVALID = 'invalid-generation-media-origin'

/** Keeps an asset's `cloudMediaOriginJson`. A bad one is never dropped: it becomes a text that no origin check accepts. */
export function preserve(value: unknown): string | undefined {
  if (value === undefined) return undefined
  return typeof value === 'string' && value.length <= MAX_BYTES ? value : INVALID
}
