/*
 * Keeps a list of armed faults and decides for each request whether one strikes. `readFault` turns
 * a request body into a `Fault`, `add` arms it, and `take` counts the fitting requests and returns
 * the fault due, leaving it to the caller to act on it. `replacementAnswer` supplies the answer
 * for the kinds that stand in for a route. One gate is shared by whoever awaits `released()`,
 * until `release` or `clear` opens it.
 */
import { exactRecord, oneOf, optional, plainRecord, safeInteger, text } from '#shared/kit/records.ts'
import { tokenRefusal } from '../accounts/sessions.ts'
import { type Answer, invalidRequest as fail, json } from '../http/route.ts'

const FAULT_KINDS = [
  'status',
  'status-after',
  'wrong-shape',
  'token-refused',
  'close-before',
  'delay',
  'hold',
  'cut-off',
  'close-after',
  'fail-task',
  'hold-task',
] as const

export type FaultKind = (typeof FAULT_KINDS)[number]

export interface RequestFilter {
  readonly method?: string
  /** The whole path without its query, or its beginning followed by `*`. */
  readonly path?: string
}

export interface Fault extends RequestFilter {
  readonly kind: FaultKind
  /** How many fitting requests it strikes; one when absent. */
  readonly times?: number | 'always'
  /** How many fitting requests pass before the first one is struck. */
  readonly skip?: number
  readonly milliseconds?: number
  readonly status?: number
  readonly headers?: Readonly<Record<string, string>>
  /** A text is sent as it is, anything else as JSON. */
  readonly body?: unknown
}

export interface Faults {
  readonly add: (fault: Fault) => void
  /** Forgets all faults and lets go of what they hold. */
  readonly clear: () => void
  /** Lets go of the answers and tasks that are held now. */
  readonly release: () => void
  readonly released: () => Promise<void>
  readonly take: (method: string, path: string) => Fault | undefined
}

export function fitsFilter({ method, path = '*' }: RequestFilter, request: Required<RequestFilter>): boolean {
  const fitsPath = path.endsWith('*') ? request.path.startsWith(path.slice(0, -1)) : request.path === path
  return fitsPath && (method === undefined || method === request.method)
}

export function readFault(value: unknown): Fault {
  const optionalKeys = ['method', 'path', 'times', 'skip', 'milliseconds', 'status', 'headers', 'body'] as const
  const record = exactRecord(value, ['kind'], fail, optionalKeys)
  const shortText = (member: unknown) => text(member, { maxLength: 500, noControls: true }, fail)
  // Also bounds `milliseconds`, where the maximum is one hour. Zero is allowed, and `times: 0`
  // arms a fault that never strikes.
  const count = (member: unknown) => safeInteger(member, { min: 0, max: 3_600_000 }, fail)
  return {
    kind: oneOf(record.kind, FAULT_KINDS, fail),
    method: optional(record.method, shortText),
    path: optional(record.path, shortText),
    times: record.times === 'always' ? 'always' : optional(record.times, count),
    skip: optional(record.skip, count),
    milliseconds: optional(record.milliseconds, count),
    status: optional(record.status, (status) => safeInteger(status, { min: 200, max: 599 }, fail)),
    headers: optional(record.headers, (headers) =>
      Object.fromEntries(Object.entries(plainRecord(headers, fail)).map(([name, line]) => [name, shortText(line)])),
    ),
    body: record.body,
  }
}

function answerWith(status: number, body: unknown, headers: Answer['headers'] = {}): Answer {
  if (typeof body !== 'string') return json(body, status, headers)
  // The given headers follow the default, so a fault can send its text under another content type.
  return { status, headers: { 'content-type': 'text/html; charset=utf-8', ...headers }, body: Buffer.from(body) }
}

export const statusAnswer = ({ body, headers, status }: Fault): Answer =>
  answerWith(status ?? 500, body ?? { ok: false }, headers)

/** The answer of a fault that keeps the request from its route. */
export function replacementAnswer(fault: Fault): Answer | undefined {
  const { body, headers, kind } = fault
  if (kind === 'status') return statusAnswer(fault)
  if (kind === 'wrong-shape') return answerWith(200, body ?? { unexpected: true }, headers)
  // Here the fault's own body, status and headers are ignored. The remaining kinds give undefined.
  return kind === 'token-refused' ? tokenRefusal().answer : undefined
}

function createGate() {
  let open = () => {}
  // A promise runs its executor at once, so `open` is already the resolver when the gate is
  // returned.
  const opened = new Promise<void>((resolve) => (open = resolve))
  return { open, opened }
}

export function createFaults(): Faults {
  let armed: { readonly fault: Fault; seen: number }[] = []
  let gate = createGate()

  function release(): void {
    // The old gate opens before a new one replaces it. In the other order the present waiters
    // would stay stuck and the new gate would be spent.
    gate.open()
    gate = createGate()
  }

  return Object.freeze<Faults>({
    add: (fault) => void armed.push({ fault, seen: 0 }),
    clear() {
      armed = []
      release()
    },
    release,
    // Reads the gate at the time of the call, so whoever asks after a release waits for the next
    // one.
    released: () => gate.opened,
    take(method, path) {
      // The earliest added fault that is due wins, and later entries do not count that request. An
      // entry that fits but is not due counts it and lets the search go on.
      for (const entry of armed) {
        const { times = 1, skip = 0 } = entry.fault
        if (!fitsFilter(entry.fault, { method, path })) continue
        entry.seen += 1
        // With `skip` 1 and `times` 2 the first fitting request passes, the second and third are
        // struck, and the fourth passes. A spent entry stays in the list until `clear`.
        if (entry.seen > skip && (times === 'always' || entry.seen <= skip + times)) return entry.fault
      }
      return undefined
    },
  })
}
