/*
 * Derives row ids by hashing a domain string with the run scope and a key, so the same facts give
 * the same id in whichever projection computes it.
 */
import { digest } from '#shared/kit/canonical-json.ts'
import type { RunScope } from '#shared/kit/runtime-scopes.ts'

const idOf = (domain: string, facts: object): string => `main-activity-${digest(domain, facts).slice(0, 32)}`

/** Of a turn or a tool call, by its local id. */
export const activityId = (scope: RunScope, key: string): string => idOf('assistant-main-activity-v1', { scope, key })
/**
 * The prefix keeps this id apart from the turn's own row, which hashes the bare turn id.
 */
export const contextActivityId = (scope: RunScope, turnId: string): string => activityId(scope, `context:${turnId}`)
export const mediaActivityId = (scope: RunScope, sourceId: string): string =>
  idOf('assistant-main-media-activity-v1', { scope, sourceId })
export const preparationActivityId = (scope: RunScope, messageId: string): string =>
  idOf('main-message-media-preparation-activity-v1', { scope, messageId })
