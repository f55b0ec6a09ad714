/*
 * Keeps the latest requests in memory, to be listed through the same filter that faults use.
 * `open` records a request on arrival and returns two setters, which later add the body and the
 * status to that same entry. Secrets are masked before anything is stored.
 */
import { type FaultKind, fitsFilter, type RequestFilter } from './faults.ts'

const MAX_ENTRIES = 5000
const MAX_KEPT_BODY_BYTES = 64 * 1024
const SECRET_NAMES = new Set(['password', 'inviteCode', 'refreshToken', 'token'])

export interface LoggedRequest {
  readonly method: string
  readonly path: string
  readonly query: Readonly<Record<string, string>>
  readonly fault?: FaultKind
  /** A JSON body, without its secrets. */
  readonly body?: unknown
  /** Absent until the request has been worked on. */
  readonly status?: number
}

interface OpenEntry {
  readonly setBody: (body: Buffer) => void
  readonly setStatus: (status: number) => void
}

export interface RequestLog {
  readonly open: (method: string, url: URL, fault: FaultKind | undefined) => OpenEntry
  /** In the order of arrival. */
  readonly list: (filter?: RequestFilter) => LoggedRequest[]
  readonly clear: () => void
}

/**
 * Also serves as the reviver of `JSON.parse`, which visits members at every depth, so a nested
 * `token` is masked as well.
 */
const hideSecret = <Value>(name: string, value: Value) => (SECRET_NAMES.has(name) ? '[hidden]' : value)

function loggedBody(body: Buffer): unknown {
  // A body that is too long or is not JSON is left out, while its request stays listed.
  if (body.length > MAX_KEPT_BODY_BYTES) return undefined
  try {
    return JSON.parse(body.toString('utf8'), hideSecret)
  } catch {
    return undefined
  }
}

export function createRequestLog(): RequestLog {
  const entries: LoggedRequest[] = []
  return Object.freeze<RequestLog>({
    open(method, url, fault) {
      const query = Object.fromEntries([...url.searchParams].map(([name, value]) => [name, hideSecret(name, value)]))
      const entry: LoggedRequest = { method, path: url.pathname, query, fault }
      // `push` returns the new length, so entry 5001 drops the oldest.
      if (entries.push(entry) > MAX_ENTRIES) entries.shift()
      return {
        setBody: (body) => void Object.assign(entry, { body: loggedBody(body) }),
        setStatus: (status) => void Object.assign(entry, { status }),
      }
    },
    // Copies, so a status set later does not alter a list already handed out.
    list: (filter = {}) => entries.filter((entry) => fitsFilter(filter, entry)).map((entry) => ({ ...entry })),
    clear: () => void entries.splice(0),
  })
}
