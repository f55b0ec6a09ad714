/*
 * Reads a follow-up action on a grid and derives its picture order from the parent's.
 * `readGridAction` checks the fields an action needs and fills in the rest, so `gridActionOrder`
 * only has to choose between a new grid and a single picture.
 */
import { exactRecord, finiteNumber, matching, oneOf, safeInteger, text } from '#shared/kit/records.ts'
import { isOneOf } from '#shared/kit/values.ts'
import { assertKnownApp } from '../accounts/sessions.ts'
import { invalidRequest as fail, jsonBody, type ServiceRequest } from '../http/route.ts'
import type { PictureOrder } from '../media/work-orders.ts'

// Second-stage actions on a finished grid.

const INDEXED_ACTIONS = ['high_variation', 'low_variation', 'upscale', 'variation'] as const
/**
 * These draw a new grid of four. `upscale` takes an index but gives one picture, and `reroll`
 * gives a grid without taking an index.
 */
const GRID_ACTIONS = ['high_variation', 'low_variation', 'reroll', 'variation'] as const
const ACTIONS = [...INDEXED_ACTIONS, 'inpaint', 'reroll', 'zoom'] as const

export type GridAction = ReturnType<typeof readGridAction>

export function readGridAction(request: ServiceRequest) {
  const optionalKeys = ['index', 'zoomRatio', 'prompt', 'maskUrl'] as const
  const body = exactRecord(jsonBody(request), ['appId', 'parentTaskId', 'action'], fail, optionalKeys)
  assertKnownApp(body.appId)
  const action = oneOf(body.action, ACTIONS, fail)
  // The smallest positive number as the minimum admits any positive ratio and refuses 0.
  if (action === 'zoom') finiteNumber(body.zoomRatio, { min: Number.MIN_VALUE }, fail)
  if (action === 'inpaint') matching(body.maskUrl, /^https?:\/\//i, fail)
  return {
    action,
    parentTaskId: text(body.parentTaskId, { maxLength: 200 }, fail),
    index: isOneOf(action, INDEXED_ACTIONS) ? safeInteger(body.index, { min: 1, max: 4 }, fail) : 1,
    prompt: action === 'inpaint' ? text(body.prompt, { maxBytes: 32_768 }, fail) : undefined,
  }
}

export function gridActionOrder(
  { action, index, prompt }: GridAction,
  parent: PictureOrder,
  seed: string,
): PictureOrder {
  if (isOneOf(action, GRID_ACTIONS)) return { ...parent, seed, count: 4, withGrid: true }
  const single = { ...parent, count: 1, withGrid: false }
  // Only `inpaint` brings a prompt of its own; `zoom` falls back to the parent's.
  if (action !== 'upscale') return { ...single, seed, prompt: prompt ?? parent.prompt }
  // Requests count from 1 and orders from 0, so index 3 becomes `firstIndex` 2. The parent's seed
  // is kept, and 1024 × 1024 becomes 2048 × 2048.
  return { ...single, firstIndex: index - 1, width: parent.width * 2, height: parent.height * 2 }
}
