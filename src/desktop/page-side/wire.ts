export interface Base64 {
  readonly encode: (bytes: Uint8Array) => string
  readonly decode: (text: string) => Uint8Array
}

/** The texts of a long list's groups, each an array. */
export interface Groups {
  readonly length: number
  readonly at: (index: number) => string | undefined
  readonly bytes?: Uint8Array
}

/** A text, or what is too large to travel well as texts: a whole byte array, or a list that is bytes already. */
export type Piece<List = Groups> = string | Uint8Array | List

export interface Wire {
  /** The pieces of a message, each text under 1 MB once escaped. The value is read at once, the texts are made lazily. */
  readonly encode: (message: unknown) => Iterable<Piece>
  /** The same pieces for a way that carries only texts. */
  readonly asTexts: (pieces: Iterable<Piece>) => Iterable<string>
  /** A reader for one stream of pieces: it gives the message with its last piece. Throws on nonsense. */
  readonly createReader: () => (piece: Piece<readonly unknown[]>) => { readonly message: unknown } | undefined
}

/**
 * Both ends run this. What JSON would lose or be slow with is taken out of the message and named by its path; long
 * texts and bytes travel ahead of the JSON. A piece begins with `t` or `b` (text or bytes, more to follow), `T` or `B`
 * (their last piece), `j` or `J` (some items of a long list, or its last ones) or `M` (the last piece of the JSON). Before the first of several pieces of bytes, `l` tells their
 * length, so that each is put in its place as it comes and none has to wait for a join. `textPiece` is the length of
 * the pieces of texts: the main process waits for each that it sends, a page stands still while it posts one.
 * `groupsIn` gives the groups of a long list that comes as texts already.
 */
export function createWire(
  base64: Base64,
  textPiece = 160_000,
  groupsIn: (value: unknown) => Groups | undefined = () => undefined,
): Wire {
  const LONG_TEXT = 32_768
  const TEXT_PIECE = textPiece
  // The browser takes longer texts several times slower, and in one go.
  const BYTES_PIECE = 90_000
  const LARGE_BYTES = 2_000_000
  const LARGE_LIST = 400_000
  const MAX_COPIED_BYTES = 8_000_000
  // Its items travel in groups, since whoever reads a large canvas in one go stands still for that long.
  const LONG_LIST = 500
  const { stringify, parse } = JSON
  /** A long list is made of the texts of its groups, and of its items once it is read. */
  type Part = string | Uint8Array | Groups | readonly unknown[]
  type Patch = [path: string[], value: 'part' | 'undefined' | 'NaN' | 'Infinity' | '-Infinity']
  type Holder = Record<string, unknown>

  /** Copying a whole video would hold the loop, so its sender must leave it unchanged instead. */
  const held = (bytes: Uint8Array) => (bytes.length > MAX_COPIED_BYTES ? bytes : bytes.slice())

  function partOf(value: unknown): Part | undefined {
    // A lone surrogate survives only inside JSON.
    if (typeof value === 'string') return value.length >= LONG_TEXT && value.isWellFormed() ? value : undefined
    if (ArrayBuffer.isView(value)) return held(new Uint8Array(value.buffer, value.byteOffset, value.byteLength))
    return value instanceof ArrayBuffer ? held(new Uint8Array(value)) : undefined
  }

  /** What is taken out of the items is named after the list itself, and so finds it in its place. */
  function takeList(list: readonly unknown[], path: string[], patches: Patch[], parts: Part[]): null {
    const groups: string[] = []
    parts.push(groups)
    patches.push([[...path], 'part'])
    let group = ''
    for (let index = 0; index < list.length; index += 1) {
      path.push(`${index}`)
      group += `${group && ','}${stringify(hollow(list[index], path, patches, parts)) ?? 'null'}`
      path.pop()
      if (group.length < TEXT_PIECE / 2 && index < list.length - 1) continue
      groups.push(`[${group}]`)
      group = ''
    }
    return null
  }

  /** The value with a null wherever something was taken out; what is untouched is not copied. */
  function hollow(value: unknown, path: string[], patches: Patch[], parts: Part[]): unknown {
    const part = groupsIn(value) ?? partOf(value)
    if (part !== undefined || value === undefined || (typeof value === 'number' && !Number.isFinite(value))) {
      if (part !== undefined) parts.push(part)
      patches.push([[...path], part === undefined ? (`${value as number}` as Patch[1]) : 'part'])
      return null
    }
    if (typeof value !== 'object' || value === null) return value
    if (Array.isArray(value) && value.length >= LONG_LIST) return takeList(value, path, patches, parts)
    let copy = value as Holder
    for (const key of Object.keys(value)) {
      const member = copy[key]
      path.push(key)
      const hollowed = hollow(member, path, patches, parts)
      path.pop()
      if (hollowed === member) continue
      if (copy === value) copy = (Array.isArray(value) ? value.slice() : { ...value }) as Holder
      copy[key] = hollowed
    }
    return copy
  }

  function* textPieces(text: string, lastMark: string): Generator<string> {
    let start = 0
    while (text.length - start > TEXT_PIECE) {
      const end = start + TEXT_PIECE - (text.codePointAt(start + TEXT_PIECE - 1)! > 0xffff ? 1 : 0)
      yield `t${text.slice(start, end)}`
      start = end
    }
    yield lastMark + text.slice(start)
  }

  function* bytePieces(bytes: Uint8Array): Generator<string> {
    let start = 0
    if (bytes.length > BYTES_PIECE) yield `l${bytes.length}`
    for (; bytes.length - start > BYTES_PIECE; start += BYTES_PIECE) {
      yield `b${base64.encode(bytes.subarray(start, start + BYTES_PIECE))}`
    }
    yield `B${base64.encode(bytes.subarray(start))}`
  }

  function* listPieces(groups: Groups): Generator<string> {
    for (let index = 0; index < groups.length; index += 1)
      yield* textPieces(groups.at(index)!, index < groups.length - 1 ? 'j' : 'J')
  }

  function* pieces(parts: Part[], json: string): Generator<Piece> {
    for (const part of parts) {
      if (typeof part === 'string') yield* textPieces(part, 'T')
      else if (part instanceof Uint8Array) yield* part.length >= LARGE_BYTES ? [part] : bytePieces(part)
      else yield* ((part as Groups).bytes?.length ?? 0) >= LARGE_LIST ? [part as Groups] : listPieces(part as Groups)
    }
    yield* textPieces(json, 'M')
  }

  function* asTexts(mixed: Iterable<Piece>): Generator<string> {
    for (const piece of mixed) {
      if (typeof piece === 'string') yield piece
      else yield* piece instanceof Uint8Array ? bytePieces(piece) : listPieces(piece)
    }
  }

  function encode(message: unknown): Iterable<Piece> {
    const patches: Patch[] = []
    const parts: Part[] = []
    return pieces(parts, stringify([hollow(message, ['0'], patches, parts), patches]))
  }

  function refill(json: string, parts: Part[]): unknown {
    const root = parse(json) as [unknown, Patch[]]
    for (const [path, kind] of root[1]) {
      let holder = root as unknown as Holder
      for (const [depth, key] of path.entries()) {
        // Own members only: a path must never lead into a prototype.
        if (typeof holder !== 'object' || !Object.hasOwn(holder, key)) throw new TypeError('Malformed message')
        if (depth < path.length - 1) holder = holder[key] as Holder
        else holder[key] = kind === 'part' ? parts.shift() : kind === 'undefined' ? undefined : Number(kind)
      }
    }
    return root[0]
  }

  function createReader(): ReturnType<Wire['createReader']> {
    const texts: string[] = []
    const parts: Part[] = []
    let bytes: Uint8Array | null = null
    let offset = 0
    let list: unknown[] = []

    function takeItems(isLast: boolean): void {
      for (const item of parse(texts.splice(0).join('')) as unknown[]) list.push(item)
      if (!isLast) return
      parts.push(list)
      list = []
    }

    function takeBytes(text: string, isLast: boolean): void {
      const chunk = base64.decode(text)
      bytes ??= new Uint8Array(chunk.length)
      bytes.set(chunk, offset)
      offset += chunk.length
      if (!isLast) return
      if (offset !== bytes.length) throw new TypeError('Malformed message')
      parts.push(bytes)
      bytes = null
      offset = 0
    }

    return (piece) => {
      if (typeof piece !== 'string') return void parts.push(piece)
      const mark = piece[0]
      if (mark === 'l') bytes = new Uint8Array(Number(piece.slice(1)))
      else if (mark === 'b' || mark === 'B') takeBytes(piece.slice(1), mark === 'B')
      else texts.push(piece.slice(1))
      if (mark === 'T') parts.push(texts.splice(0).join(''))
      if (mark === 'j' || mark === 'J') takeItems(mark === 'J')
      return mark === 'M' ? { message: refill(texts.splice(0).join(''), parts.splice(0)) } : undefined
    }
  }

  return { encode, asTexts, createReader }
}

export function createPageBase64(): Base64 {
  // Older browsers lack the fast built-in conversions.
  if (typeof Uint8Array.fromBase64 === 'function') {
    return { encode: (bytes) => bytes.toBase64(), decode: (text) => Uint8Array.fromBase64(text) }
  }
  return {
    encode: (bytes) => btoa(Array.from(bytes, (byte) => String.fromCharCode(byte)).join('')),
    decode: (text) => Uint8Array.from(atob(text), (character) => character.charCodeAt(0)),
  }
}
