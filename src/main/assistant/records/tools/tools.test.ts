/*
 * Pins down what the tool table and the two cleaners accept and refuse, then checks the ids of
 * tasks and calls and the tool lists of the registry revisions. The table cases start from a valid
 * tool and change one thing, so a refusal can be laid to that change.
 */
import { expect, test } from 'vitest'
import { harnessToolNames, harnessUsesWorkflowLayout, buildRegistryRevisions } from '../registry/revisions.ts'
import { harnessModelCallId, harnessClientTaskId } from '../model/call-identity.ts'
import { cleanHarnessToolOutcome, cleanHarnessToolPreparation, rejectedPreparationOutcome } from './clean.ts'
import { createHarnessTools } from './tool-table.ts'
import type { HarnessToolDefinition, ToolRisk } from './types.ts'

const INVALID = 'HARNESS_TOOL_INVALID'
/**
 * The table asks only whether an operation is a function, so this one is never called here.
 */
const operation = async () => ({}) as never
/**
 * The changes are spread last, so `recover: undefined` replaces the default operation; the cast
 * lets such broken definitions past the type checker.
 */
const aTool = (name: string, changes: object = {}) =>
  ({
    name,
    description: '',
    parameters: {},
    risk: 'read',
    validateArguments: () => true,
    prepare: operation,
    execute: operation,
    recover: operation,
    ...changes,
  }) as HarnessToolDefinition
const manyTools = (count: number) => Array.from({ length: count }, (_, index) => aTool(`tool-${index}`))

test('a run has at most 32 tools, in their order', () => {
  expect(createHarnessTools([]).declarations).toEqual([])
  const tools = createHarnessTools(manyTools(32))
  expect(tools.declarations.map(({ name }) => name)).toEqual(manyTools(32).map(({ name }) => name))
  expect(tools.get('tool-3')).toMatchObject({ risk: 'read', declaration: { name: 'tool-3' } })
})

// The second `a` differs in its risk, so the name alone makes it a duplicate. `none` is an effect,
// not a risk, and a Date is no plain JSON value.
test.each<[string, readonly HarnessToolDefinition[]]>([
  ['33 tools', manyTools(33)],
  ['two of one name', [aTool('a'), aTool('a', { risk: 'paid' })]],
  ['a name with a slash', [aTool('a/b')]],
  ['an unknown risk', [aTool('a', { risk: 'none' })]],
  ['no way to recover', [aTool('a', { recover: undefined })]],
  ['a declaration that is no data', [aTool('a', { parameters: { now: new Date() } })]],
])('a table with %s is refused', (_name, tools) => {
  expect(() => createHarnessTools(tools)).toThrow(INVALID)
})

const ready = { status: 'ready', executionRef: 'plan' }
/**
 * Content may be empty as long as it is a string; the receipt may not.
 */
const completed = { status: 'completed', effects: 'none', content: '', receiptRef: 'r' }

// The same ready record passes or fails by the risk alone: `reversible` and no risk accept it,
// `paid` demands a confirmation.
test.each<[string, object, ToolRisk | undefined, boolean]>([
  ['a free tool that is ready', ready, 'reversible', true],
  ['a paid one without its confirmation', ready, 'paid', false],
  ['the same when nobody names the risk', ready, undefined, true],
  ['a refusal that changed something', { status: 'rejected', effects: 'committed' }, 'read', false],
])('a preparation: %s', (_name, preparation, risk, isValid) => {
  const clean = () => cleanHarnessToolPreparation(preparation, risk)
  if (isValid) expect(clean()).toEqual(preparation)
  else expect(clean).toThrow(INVALID)
})

// The last receipt has 161 characters, one over the limit. An uncertain outcome needs no receipt,
// but one that is given must still be valid.
test.each<[string, object]>([
  ['a refusal with unknown effects', { status: 'rejected', effects: 'unknown', content: '' }],
  ['a success without a receipt', { ...completed, receiptRef: '' }],
  ['a success with unknown effects', { ...completed, effects: 'unknown' }],
  ['an endless receipt', { status: 'uncertain', effects: 'unknown', content: '', receiptRef: 'r'.repeat(161) }],
])('an outcome is refused: %s', (_name, outcome) => {
  expect(() => cleanHarnessToolOutcome(outcome)).toThrow(INVALID)
})

test('a refused preparation tells the model why, and keeps only a code as its reason', () => {
  const refused = (more: object) => cleanHarnessToolPreparation({ status: 'rejected', effects: 'none', ...more })
  // The empty content gives way to the standard text, and `Lower` is left out because a reason
  // code has no small letters.
  expect(rejectedPreparationOutcome(refused({ content: '', reasonCode: 'Lower' }))).toEqual({
    status: 'rejected',
    effects: 'none',
    content: '参数未通过校验。',
  })
  expect(rejectedPreparationOutcome(refused({ reasonCode: 'A_1' }))).toMatchObject({ reasonCode: 'A_1' })
  expect(rejectedPreparationOutcome(refused({ reasonCode: 'A_1' }), false)).not.toHaveProperty('reasonCode')
})

test('the ids of a task and its calls are always the same', () => {
  // The id is written out in full so that a change in how it is derived fails here.
  expect(harnessClientTaskId('a'.repeat(64))).toBe('client-task-47b4f8eed75ac784772b53a1cca15681c3eb0af11dccc7bb')
  // Two turns may use the same call id, so the turn has to count in the result.
  expect(harnessModelCallId('turn-1', 'call_1')).not.toBe(harnessModelCallId('turn-2', 'call_1'))
  expect(() => harnessClientTaskId('A'.repeat(64))).toThrow('HARNESS_MODEL_IDENTITY_INVALID')
  expect(() => harnessModelCallId('turn/1', 'call_1')).toThrow(INVALID)
})

test('a run keeps the tools of its revision, and an unknown revision switches nothing on', () => {
  expect(harnessToolNames('main-canvas-tools-v60')).toHaveLength(16)
  expect(harnessToolNames('main-canvas-tools-v60')).not.toContain('canvas_read_context')
  expect(harnessToolNames('main-canvas-tools-v40')[1]).toBe('canvas_read_context')
  // Every plain object inherits `toString`, so a careless lookup by name would find something for
  // this unknown revision.
  expect(() => harnessToolNames('toString')).toThrow('HARNESS_CANVAS_REGISTRY_CHANGED')
  expect(harnessUsesWorkflowLayout('toString')).toBe(false)
  // The revision names a writing tool while its policy is empty, and building it must fail.
  const editing = { 'tools-v1': { names: ['canvas_write_prompt'], policy: {} } }
  expect(() => buildRegistryRevisions(editing, [{}])).toThrow('HARNESS_CANVAS_EDIT_POLICY_MISSING')
})
