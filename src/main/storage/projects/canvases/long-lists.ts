// Finds the long lists of a JSON text where they stand, without making anything of what they hold.

const [QUOTE, BACKSLASH, COMMA] = [0x22, 0x5c, 0x2c]
const [OPEN_LIST, CLOSE_LIST, OPEN_RECORD, CLOSE_RECORD] = [0x5b, 0x5d, 0x7b, 0x7d]
const SPACE = 0x20

export interface FoundList {
  readonly itemCount: number
  /** Its items as they are written, in groups of about the wanted length. */
  readonly groups: readonly Uint8Array[]
}

export const listKey = (path: readonly string[]): string => JSON.stringify(path)

/** For the bytes of a valid JSON text. Lists inside other lists are not looked for. */
export function findLongLists(
  json: Buffer,
  { fewestItems, groupLength }: { readonly fewestItems: number; readonly groupLength: number },
): ReadonlyMap<string, FoundList> {
  const found = new Map<string, FoundList>()
  let at = 0

  function skipSpace(): void {
    while (json[at]! <= SPACE) at += 1
  }

  function skipText(): void {
    for (at += 1; json[at] !== QUOTE; at += 1) if (json[at] === BACKSLASH) at += 1
    at += 1
  }

  /** Up to what follows the value: a comma or the end of what holds it. */
  function skipValue(): void {
    for (let depth = 0; at < json.length;) {
      const byte = json[at]
      if (byte === QUOTE) skipText()
      else {
        if (depth === 0 && (byte === COMMA || byte === CLOSE_LIST || byte === CLOSE_RECORD)) return
        if (byte === OPEN_LIST || byte === OPEN_RECORD) depth += 1
        else if (byte === CLOSE_LIST || byte === CLOSE_RECORD) depth -= 1
        at += 1
      }
    }
  }

  /** From the inside of a list or a record to behind its end. */
  function eachMember(end: number, read: () => void): void {
    at += 1
    skipSpace()
    while (json[at] !== end) {
      read()
      skipSpace()
      if (json[at] !== COMMA) continue
      at += 1
      skipSpace()
    }
    at += 1
  }

  function readList(path: readonly string[]): void {
    const groups: Uint8Array[] = []
    let itemCount = 0
    let start = 0
    let end = 0
    eachMember(CLOSE_LIST, () => {
      if (start > 0 && at - start >= groupLength) {
        groups.push(json.subarray(start, end))
        start = 0
      }
      start ||= at
      skipValue()
      end = at
      itemCount += 1
    })
    if (itemCount < fewestItems) return
    groups.push(json.subarray(start, end))
    found.set(listKey(path), { itemCount, groups })
  }

  function readValue(path: readonly string[]): void {
    if (json[at] === OPEN_LIST) readList(path)
    else if (json[at] !== OPEN_RECORD) skipValue()
    else
      eachMember(CLOSE_RECORD, () => {
        const start = at
        skipText()
        const key = JSON.parse(json.toString('utf8', start, at)) as string
        skipSpace()
        at += 1
        skipSpace()
        readValue([...path, key])
      })
  }

  skipSpace()
  readValue([])
  return found
}
