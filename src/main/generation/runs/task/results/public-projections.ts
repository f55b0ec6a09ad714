/*
 * Copies a short list of permitted fields out of replies of unknown shape. Values are tested, or
 * trimmed and cut to length, one by one, so an unusable field is left out and the others remain.
 * Where several replies are given, earlier ones take precedence.
 */
import type { RouteSnapshot } from '#shared/generation/requests/answers.ts'
import { asRecord, isFiniteNumber, trimmedText, type UnknownRecord } from '#shared/kit/values.ts'

// The few members of a reply that may reach a page.

const ROUTE_LENGTHS = { routeLineId: 160, routeLineName: 160 }
const TASK_LENGTHS = { id: 200, status: 80, type: 120, ...ROUTE_LENGTHS }

const isText = (value: unknown) => typeof value === 'string'
const isTextOrNull = (value: unknown) => value === null || isText(value)

function project(value: unknown, tests: Readonly<Record<string, (member: unknown) => boolean>>): UnknownRecord {
  // Object.hasOwn keeps a key such as "constructor" from finding an inherited function and having
  // it called as a test.
  return Object.fromEntries(
    Object.entries(asRecord(value)).filter(([key, member]) => Object.hasOwn(tests, key) && tests[key]!(member)),
  )
}

export function publicRuntimeBilling(billing: unknown): UnknownRecord {
  return project(billing, {
    balanceAfter: (value) => value === null || isFiniteNumber(value),
    costPoints: isFiniteNumber,
    billingMode: isText,
    specId: isTextOrNull,
    unlimited: (value) => typeof value === 'boolean',
  })
}

export const publicRuntimeModel = (model: unknown): UnknownRecord =>
  project(model, { id: isTextOrNull, title: isTextOrNull })

function cutTexts(value: unknown, lengths: Readonly<Record<string, number>>): Record<string, string> {
  const texts = Object.entries(lengths).map(
    ([key, length]) => [key, trimmedText(asRecord(value)[key]).slice(0, length)] as const,
  )
  // An empty text kept here would hide a real one from a later reply when the results are merged.
  return Object.fromEntries(texts.filter(([, text]) => text !== ''))
}

/** The most authoritative reply first. */
export function publicRuntimeRouteSnapshot(...replies: unknown[]): RouteSnapshot {
  const sources = replies.flatMap((reply) => [reply, asRecord(reply).asyncTask])
  // What was found is spread last, so the first source of a field keeps it, and the two fields may
  // come from different replies.
  return sources.reduce<RouteSnapshot>((found, source) => ({ ...cutTexts(source, ROUTE_LENGTHS), ...found }), {})
}

/**
 * Tasks are not mixed: the first one with a usable field is taken whole.
 */
export function publicRuntimeAsyncTaskSnapshot(...replies: unknown[]): UnknownRecord | undefined {
  return replies
    .map((reply) => cutTexts(asRecord(reply).asyncTask, TASK_LENGTHS))
    .find((task) => Object.keys(task).length > 0)
}
