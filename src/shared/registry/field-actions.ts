/*
 * Turns a checked value into what the travelling copy holds, by looking up the action of its field
 * definition. A field without an action keeps its value.
 */
import { isOneOf } from '#shared/kit/values.ts'
import type { FieldAction, FieldDefinition } from './fields.ts'

/**
 * No value parsed from JSON can equal this symbol, so dropping a field stays distinct from setting
 * it to null.
 */
export const STRIPPED: unique symbol = Symbol('stripped')

/** Stands for the task of a transcript that travelled. */
export const NAMELESS_TASK = 'portable'

/**
 * The Record type demands an entry for each FieldAction.
 */
const ACTIONS: Readonly<Record<FieldAction, (value: unknown) => unknown>> = {
  strip: () => STRIPPED,
  null: () => null,
  'empty-array': () => [],
  false: () => false,
  'preset-if-custom': (value) => (value === 'custom' ? 'preset' : value),
  'ready-if-running': (value) => (value === 'running' ? 'ready' : value),
  'failed-if-pending': (value) => (value === 'pending' ? 'failed' : value),
  'text-if-status': (value) => (value === 'status' ? 'text' : value),
  'failed-if-active': (value) => (isOneOf(value, ['running', 'waiting']) ? 'failed' : value),
  'terminal-card': (value) => (isOneOf(value, ['completed', 'failed', 'cancelled']) ? value : 'cancelled'),
  'nameless-task': () => NAMELESS_TASK,
}

export const transformedValue = ({ action }: FieldDefinition, value: unknown): unknown =>
  action ? ACTIONS[action](value) : value
