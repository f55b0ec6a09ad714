/*
 * Keeps named tables in memory and stores them all as one JSON text. Reads go straight to the
 * maps, while `put` and `remove` pass through `transaction`, which writes the file when the
 * outermost work is done and goes back to the last saved text when something throws. The work has
 * to be synchronous: an async function would return at its first await and be saved half done.
 */
import { existsSync, mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'

export interface Table<Row> {
  readonly get: (key: string) => Row | undefined
  /** In the order of their first `put`. */
  readonly rows: () => Row[]
  readonly put: (key: string, row: Row) => Row
  readonly remove: (key: string) => void
}

export interface Store {
  readonly table: <Row>(name: string) => Table<Row>
  /** All changes made by `work` reach the disk in one write; when it throws, none of them happened. */
  readonly transaction: <Value>(work: () => Value) => Value
}

type Tables = Map<string, Map<string, unknown>>

/**
 * The content is flushed to a file beside the old one and then renamed over it, so a crash leaves
 * the old content or the new, never a mixture. Only the owner may read it.
 */
export function replaceFile(path: string, content: string | Uint8Array): void {
  mkdirSync(dirname(path), { recursive: true })
  writeFileSync(`${path}.new`, content, { mode: 0o600, flush: true })
  renameSync(`${path}.new`, path)
}

function parseTables(text: string): Tables {
  const stored = JSON.parse(text) as Record<string, [string, unknown][]>
  return new Map(Object.entries(stored).map(([name, rows]) => [name, new Map(rows)]))
}

function writeTables(tables: Tables): string {
  return JSON.stringify(Object.fromEntries([...tables].map(([name, rows]) => [name, [...rows]])))
}

/** One file holds every table, so that a charge and its job are stored together or not at all. */
export function openStore(dataFolder: string): Store {
  const path = join(dataFolder, 'state.json')
  // The last text on disk serves two ends: an equal text needs no write, and a failed transaction
  // is undone from it.
  let savedText = existsSync(path) ? readFileSync(path, 'utf8') : '{}'
  let tables = parseTables(savedText)
  let inTransaction = false

  function transaction<Value>(work: () => Value): Value {
    // An inner transaction joins the outer one and writes nothing itself. Code that calls `put`
    // twice within one `transaction` thus causes one write.
    if (inTransaction) return work()
    inTransaction = true
    try {
      const value = work()
      const text = writeTables(tables)
      if (text !== savedText) replaceFile(path, text)
      // Set only after the file has been replaced, so a failed write is undone in memory as well.
      savedText = text
      return value
    } catch (error) {
      tables = parseTables(savedText)
      throw error
    } finally {
      inTransaction = false
    }
  }

  function table<Row>(name: string): Table<Row> {
    // The map is looked up at each call, because undoing a transaction replaces all maps and one
    // kept from before would be out of date.
    function rowsByKey(): Map<string, Row> {
      if (!tables.has(name)) tables.set(name, new Map())
      return tables.get(name) as Map<string, Row>
    }
    return Object.freeze<Table<Row>>({
      get: (key) => rowsByKey().get(key),
      rows: () => [...rowsByKey().values()],
      put(key, row) {
        // An existing key keeps its place: after putting a, b and a again, the order is a, b.
        transaction(() => rowsByKey().set(key, row))
        return row
      },
      remove: (key) => void transaction(() => rowsByKey().delete(key)),
    })
  }

  return Object.freeze({ table, transaction })
}
