import { unique } from '#shared/kit/values.ts'
import { EndpointNotFound, PossiblyPaid } from './http.ts'

export interface SweepPlan<Payload, Answer> {
  readonly endpoints: readonly string[]
  /** A failure here ends the sweep. */
  readonly payloadsFor: (endpoint: string) => readonly Payload[]
  readonly send: (endpoint: string, payload: Payload) => Promise<Answer>
  readonly allNotFound: (triedEndpoints: string) => string
  readonly nothingTried: string
}

export interface Accepted<Payload, Answer> {
  readonly endpoint: string
  readonly payload: Payload
  readonly answer: Answer
}

/** Tries the candidates in order. Paid work is never sent twice, so a failure that may have cost ends the sweep. */
export async function sweep<Payload, Answer>(plan: SweepPlan<Payload, Answer>): Promise<Accepted<Payload, Answer>> {
  const missing: string[] = []
  let lastFailure: unknown
  for (const endpoint of plan.endpoints) {
    for (const payload of plan.payloadsFor(endpoint)) {
      try {
        return { endpoint, payload, answer: await plan.send(endpoint, payload) }
      } catch (failure) {
        if (failure instanceof PossiblyPaid) throw failure
        if (failure instanceof EndpointNotFound) missing.push(endpoint)
        else lastFailure = failure
      }
    }
  }
  if (lastFailure instanceof Error) throw lastFailure
  throw new Error(missing.length > 0 ? plan.allNotFound(unique(missing).join('、')) : plan.nothingTried)
}

/** Each row holds an ending of the base address and the paths that it calls for; the first row that fits applies. */
export function pathsFor<Paths>(baseUrl: string, rows: readonly (readonly [RegExp, Paths])[], otherwise: Paths): Paths {
  return rows.find(([ending]) => ending.test(baseUrl))?.[1] ?? otherwise
}

export const endpointsAt = (baseUrl: string, paths: readonly string[]): string[] =>
  baseUrl === '' ? [] : paths.map((path) => baseUrl + path)

/** Absent members are left out of the JSON text, and so of the comparison. */
export const distinctPayloads = <Payload>(payloads: readonly Payload[]): Payload[] => [
  ...new Map(payloads.map((payload) => [JSON.stringify(payload), payload])).values(),
]
