/*
 * Checks the three messages of a save before navigation: the request, the response and the settled
 * notice. They are matched by requestId, which each must carry. A value goes through the wire copy
 * first, then its exact keys and fields are checked, and one shared refusal covers the failures.
 */
import { boolean, exactRecord, id, refuseBare, safeInteger } from '#shared/kit/records.ts'
import type { CanvasScope } from '#shared/kit/runtime-scopes.ts'
import { assertWireScope, copyAssistantCanvasWireData } from './wire-data.ts'

// Before the user leaves a canvas on which the assistant goes on working, its page is asked to save it.

export interface NavigationSaveRequest {
  readonly requestId: string
  readonly scope: CanvasScope
  readonly timeoutMs: number
}

export interface NavigationSaveResponse {
  readonly requestId: string
  readonly saved: boolean
}

export interface NavigationSaveSettled {
  readonly requestId: string
}

const fail = refuseBare('CANVAS_NAVIGATION_SAVE_WIRE_INVALID')

export function cleanCanvasNavigationSaveRequest(value: unknown): NavigationSaveRequest {
  // The checks below run on the same record that is returned, so the caller gets what was checked
  // and not the value it passed in.
  const request = exactRecord(copyAssistantCanvasWireData(value), ['requestId', 'scope', 'timeoutMs'], fail)
  id(request.requestId, fail)
  // A wait below 100 or above 30,000 is refused, not moved into the range.
  safeInteger(request.timeoutMs, { min: 100, max: 30_000 }, fail)
  assertWireScope(request.scope, 'canvas', fail)
  return request as unknown as NavigationSaveRequest
}

export function cleanCanvasNavigationSaveResponse(value: unknown): NavigationSaveResponse {
  const response = exactRecord(copyAssistantCanvasWireData(value), ['requestId', 'saved'], fail)
  id(response.requestId, fail)
  boolean(response.saved, fail)
  return response as unknown as NavigationSaveResponse
}

export function cleanCanvasNavigationSaveSettled(value: unknown): NavigationSaveSettled {
  const notice = exactRecord(copyAssistantCanvasWireData(value), ['requestId'], fail)
  id(notice.requestId, fail)
  return notice as unknown as NavigationSaveSettled
}
