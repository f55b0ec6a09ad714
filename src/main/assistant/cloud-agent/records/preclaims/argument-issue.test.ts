/*
 * Checks how wrong tool arguments become a short explanation of one broken rule. derive holds the
 * arguments against a tool's declaration and gives the rule, its path and what was expected, or
 * null. cleanArgumentIssueV1 then has to accept that value after a round trip through JSON, and to
 * refuse altered ones.
 */
import { describe, expect, it } from 'vitest'
import { changed } from '#shared/models/protocols/testing.ts'
import { startIn } from '../../actions/testing.ts'
import type { ObjectSchema, ToolSchema } from '../../catalogue/types.ts'
import { cleanArgumentIssueV1, deriveArgumentIssueV1 } from './argument-issue.ts'

const START = startIn('low-risk-auto')
const HEX = 'a'.repeat(64)
const CREATE = 'tessary_canvas_create_node'
const UPDATE = 'tessary_canvas_update_node'
/**
 * A string goes in as raw argument text, so broken JSON can be tried too; other values are
 * serialised first.
 */
const derive = (given: unknown, tool = CREATE, start: Pick<typeof START, 'toolDeclarations'> = START) =>
  deriveArgumentIssueV1(start, tool, typeof given === 'string' ? given : JSON.stringify(given))

const LAYOUT = 'tessary_canvas_layout_nodes'
const move = { nodeRefs: [`node-${'a'.repeat(48)}`], layout: 'move', snapshotDigest: HEX }
const draft = { kind: 'text', snapshotDigest: HEX }

const { inputSchema } = START.toolDeclarations.find(({ name }) => name === CREATE)!
const DECLARED = Object.keys((inputSchema as ObjectSchema).properties)

describe('the model is told what first broke the declaration of its tool', () => {
  // Some rows break several rules and show which one wins: the second lacks snapshotDigest, has a
  // kind outside the enum and an undeclared key, and the missing field is named. In the maxItems
  // row the second list has 81 cells, so the path ends in 1. 2 ** 53 is a whole number but above
  // the safe integers, and counts as a wrong type.
  it.each<[string, readonly (string | number)[], unknown, object, string?]>([
    ['required', ['kind'], true, {}],
    ['required', ['snapshotDigest'], true, { kind: 'table', secret: 1 }],
    ['enum', ['kind'], ['text', 'image', 'video', 'audio'], { ...draft, kind: 'table' }],
    ['additionalProperties', [], DECLARED, { ...draft, secret: 1 }],
    ['maxItems', ['rows', 1], 80, { ...draft, mode: 'table', rows: [['a'], Array.from({ length: 81 }, () => 'a')] }],
    ['maxLength', ['title'], 48, { ...draft, title: '🌊'.repeat(49) }],
    ['type', ['distance'], 'integer', { ...move, distance: 3.5 }, LAYOUT],
    ['type', ['distance'], 'integer', { ...move, distance: 2 ** 53 }, LAYOUT],
    ['maximum', ['distance'], 240, { ...move, distance: 100_000 }, LAYOUT],
    [
      'pattern',
      ['nodeRef'],
      '^node-[a-f0-9]{48}$',
      { nodeRef: 'node-1', nodeDigest: HEX, operation: 'append-text', snapshotDigest: HEX },
      UPDATE,
    ],
  ])('%s at %j', (rule, path, expected, given, tool) => {
    const issue = derive(given, tool)
    expect(issue).toMatchObject({ rule, path, expected })
    expect(cleanArgumentIssueV1(JSON.parse(JSON.stringify(issue)))).toEqual(issue)
    // An undeclared key is the caller's own text and must not come back in the explanation.
    expect(JSON.stringify(issue)).not.toContain('secret')
  })

  it('in code points, and not at all where there is nothing to tell', () => {
    // 48 waves are 96 UTF-16 units, yet they fit a limit of 48.
    expect(derive({ ...draft, title: '🌊'.repeat(48) })).toBeNull()
    const { toolDeclarations } = START
    const twice = { toolDeclarations: [...toolDeclarations, ...toolDeclarations] }
    // In turn: text that is not JSON, text of over 65,536 characters, a tool that is not declared,
    // and one that is declared twice.
    const calls = [
      derive('{'),
      derive(`{"kind":"${'a'.repeat(65_536)}"}`),
      derive({}, 'other'),
      derive({}, CREATE, twice),
    ]
    expect(calls).toEqual([null, null, null, null])
  })

  it('only as far as it can be told shortly', () => {
    const text: ToolSchema = { type: 'string' }
    const closed = (properties: object) => ({ type: 'object', properties, additionalProperties: false })
    const declared = (items: unknown, name = 'test_tool') => ({
      toolDeclarations: [{ name, description: '一种工具', inputSchema: closed({ list: { type: 'array', items } }) }],
    })
    // The list has 101 entries and one of them is wrong: index 99 is still told, index 100 is not.
    const wrongAt = (index: number) => ({ list: Array.from({ length: 101 }, (_, each) => (each === index ? 1 : 'a')) })
    expect(derive(wrongAt(99), 'test_tool', declared(text))).toMatchObject({ path: ['list', 99] })
    expect(derive(wrongAt(100), 'test_tool', declared(text))).toBeNull()
    const long = { list: [...Array.from({ length: 10_000 }, () => 1), 'a'] }
    expect(derive(long, 'test_tool', declared({ type: 'integer' }))).toBeNull()
  })
})

it('a stored explanation is of the right form', () => {
  const issue = derive({})!
  for (const [path, value] of [
    ['expected', 'true'],
    ['rule', 'other'],
    ['path', Array.from({ length: 7 }, () => 'a')],
    ['path', [100]],
    ['schemaDigest', 'a'],
  ] as const) {
    // The pattern is anchored at both ends, so the message cannot carry the refused value.
    expect(() => cleanArgumentIssueV1(changed(issue, path, value))).toThrow(/^ASSISTANT_TOOL_ARGUMENT_ISSUE_INVALID$/)
  }
})
