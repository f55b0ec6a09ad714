import { asText } from '#shared/kit/values.ts'

const MARKER = '[已隐藏]'

/** Takes the given texts out of another one. */
export type HideIds = (text: string) => string

/** The ids are looked up by their first character and length, so that a text is read once and not once for each id. */
export function createIdFilter(privateIds: readonly string[]): HideIds {
  const places = new Map<string, number>()
  const lengths = new Map<string, Set<number>>()
  for (const [index, id] of privateIds.entries()) {
    if (id === '' || places.has(id)) continue
    places.set(id, index)
    lengths.set(id[0]!, (lengths.get(id[0]!) ?? new Set()).add(id.length))
  }

  /** The first id from a place in the list on that occurs in the text. */
  function firstIn(text: string, from: number): number | undefined {
    let first: number | undefined
    for (let start = 0; start < text.length; start += 1) {
      for (const length of lengths.get(text[start]!) ?? []) {
        const place = places.get(text.slice(start, start + length))
        if (place !== undefined && place >= from && (first === undefined || place < first)) first = place
      }
    }
    return first
  }

  return (text) => {
    let hidden = text
    for (let place = firstIn(hidden, 0); place !== undefined; place = firstIn(hidden, place + 1)) {
      hidden = hidden.replaceAll(privateIds[place]!, MARKER)
    }
    return hidden
  }
}

const firstCodePoints = (text: string, limit: number) =>
  text.length <= limit ? text : Array.from(text).slice(0, limit).join('')

/** A text that a model may see: no path, address, key or private id in it, and on one line. */
export function querySafeText(value: unknown, limit: number, hideIds: HideIds = (text) => text): string {
  const text = asText(value)
    .replace(/(?:[a-z]:[\\/]|\\\\|\/(?:users|home|tmp|var|etc|mnt)\/)[^\s"'<>]*/gi, MARKER)
    .replace(/(^|[\s(（:：])\/[^\s"'<>/]+(?:\/[^\s"'<>/]+)*/g, `$1${MARKER}`)
    .replace(/(?:https?|file|blob|data):[^\s"'<>]*/gi, MARKER)
    .replace(/\b(?:sk|key|token)-[\w-]+/g, MARKER)
    .replace(/[\u0000-\u001f\u007f]/g, ' ')
    .replace(/\s+/g, ' ')
    .trim()
  return firstCodePoints(hideIds(text), limit)
}

/** Cutting can leave a blank at the end, which the reader would take away: a text is safe when it stays as it is. */
export function settledSafeText(value: unknown, limit: number, hideIds?: HideIds): string {
  let text = querySafeText(value, limit, hideIds)
  for (let next = querySafeText(text, limit, hideIds); next !== text; next = querySafeText(text, limit, hideIds)) {
    text = next
  }
  return text
}
