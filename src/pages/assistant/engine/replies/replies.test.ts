/*
 * Pins down how the raw text of a reply is split into actions, a plan and the words left for the
 * user. The first suite sends actions blocks and three notations of tool calls through
 * `parseReplyActions`, then tries the coercion of arguments alone. The second wraps steps in a
 * plan block and checks what `parsePlanBlock` keeps, overrides or refuses. The cases work on
 * strings and share no state.
 */
import { describe, expect, test } from 'vitest'
import { parsePlanBlock } from './plan-block.ts'
import { parseReplyActions } from './reply-actions.ts'
import { coerceToolCallArgument } from './tool-calls.ts'

const actionsOf = (reply: string) => parseReplyActions(reply).actions

describe('what a reply tried to do', () => {
  test.each([
    ['{"type":"v2_run_node"}', ['v2_run_node']],
    ['```json\n[{"type":"a"},{"type":1},null,"b",{"type":"c"}]\n```', ['a', 'c']],
    ['[]', []],
  ])('an actions block of %s', (json, types) => {
    // The tool call beside the block shows which one wins: once an actions block is found, tool
    // calls are not read and stay in the visible text. Two spaces remain because only the block is
    // cut out and just the outer ends are trimmed.
    const reply = `好 <tessary-actions>${json}</tessary-actions> <tool_call>{}</tool_call>`
    expect(actionsOf(reply).map(({ type }) => type)).toEqual(types)
    expect(parseReplyActions(reply).visibleBody).toBe('好  <tool_call>{}</tool_call>')
  })

  test('a broken one leaves a sentence, or what the model said', () => {
    const broken = '<tessary-actions>[{</tessary-actions>'
    // The stock sentence stands in for an empty reply. As soon as the model said something of its
    // own, as in the next case, that is kept instead.
    expect(parseReplyActions(broken).visibleBody).toBe('我想动手，但动作格式没有解析成功。')
    expect(parseReplyActions(`稍等。${broken}`)).toEqual({ actions: [], visibleBody: '稍等。' })
    expect(parseReplyActions('<tool_call>?</tool_call>').visibleBody).toBe('我想动手，但这个动作格式暂时不支持。')
  })

  // Edges come out first, as `connect_nodes`, and are taken out of the tool's own arguments. An
  // edge with an empty end is dropped, and a call that had nothing but edges leaves no action of
  // its own.
  test.each([
    [
      '{"name":"link","arguments":{"edges":[{"from_node":"a","to":"b"},{"from":"b","to":""}],"onlyPending":"是"}}',
      [
        { type: 'connect_nodes', from: 'a', to: 'b' },
        { type: 'link', onlyPending: true },
      ],
    ],
    [
      'run <arg_key>nodeIds</arg_key><arg_value>a，b、c d</arg_value><arg_key>open</arg_key>',
      [{ type: 'run', nodeIds: ['a', 'b', 'c', 'd'] }],
    ],
    ['<function=cut><parameter=durationSeconds>4.5</parameter></function>', [{ type: 'cut', durationSeconds: 4.5 }]],
    [
      'link<arg_key>edges</arg_key><arg_value>[{"from":"a","to":"b"}]</arg_value>',
      [{ type: 'connect_nodes', from: 'a', to: 'b' }],
    ],
  ])('a tool call of %s', (call, actions) => {
    const reply = `前<tool_call>${call}</tool_call>后`
    expect(parseReplyActions(reply)).toEqual({ actions, hasToolCall: true, visibleBody: '前后' })
  })

  test('arguments take the type that their name asks for', () => {
    expect(coerceToolCallArgument('durationSeconds', 'soon')).toBeUndefined()
    expect(coerceToolCallArgument('nodeIds', '["a", 1, "b"]')).toEqual(['a', 'b'])
    expect(coerceToolCallArgument('includeStart', false)).toBe(false)
    expect(coerceToolCallArgument('prompt', ' "雨夜" ')).toBe('雨夜')
  })
})

describe('a plan that a reply proposes', () => {
  const step = (fields: object = {}) => ({ title: '建节点', actionTypes: ['v2_create_node'], ...fields })
  const read = (steps: unknown, fields: object = {}) => {
    const reply = `计划如下。\n<tessary-plan>${JSON.stringify({ title: '短片', steps, ...fields })}</tessary-plan>`
    const { plan, visibleBody } = parsePlanBlock(reply, { now: 1_800_000_000_000, sourceUserMessage: '拍短片' })
    expect(visibleBody).toBe('计划如下。')
    return plan
  }

  test('waits for the user, whatever the model says of it', () => {
    // The claimed `done` and `active` must not survive. The first id loses its space and slash,
    // and the step without an id is named after its position.
    const steps = [step({ id: 'a b/c', status: 'done' }), step({ status: 'active', risk: 'low' })]
    expect(read(steps, { status: 'running' })).toMatchObject({
      status: 'waiting-confirmation',
      canonicalGoal: '拍短片',
      confirmationSummary: '确认后按这个计划推进。',
      currentStepId: 'workflow-step-2',
      steps: [
        { id: 'a-b-c', status: 'pending' },
        { id: 'workflow-step-2', status: 'waiting-confirmation' },
      ],
    })
    // All ten ids become `第一步`, so they collide on purpose. Eight distinct ids have to come back.
    const chinese = read(Array.from({ length: 10 }, (_, index) => step({ id: `第${index}步`.replace(/\d/, '一') })))
    expect(new Set(chinese?.steps.map(({ id }) => id)).size).toBe(8)
  })

  test.each([
    ['no steps', []],
    ['an unknown action', [step(), step({ actionTypes: ['v2_delete_all'] })]],
    ['more required than allowed', [step(), step({ requiredActionTypes: ['v2_run_node'] })]],
    ['canvas work without action types', [{ title: '创建节点' }]],
  ])('is refused with %s', (_reason, steps) => expect(read(steps)).toBeNull())
})
