/*
 * Tests the text of the contract by building and formatting it in one go, once for each phase. It
 * looks at single lines and leaves the wording of the rules open.
 */
import { expect, it } from 'vitest'
import { buildTurnActionContract, formatTurnActionContract, type TurnActionTerms } from './turn-action-contract.ts'

const linesOf = (terms: TurnActionTerms) => formatTurnActionContract(buildTurnActionContract(terms)).split('\n')

it('tells a turn that plans what exists, and one that executes how each action is written', () => {
  // The second id has no catalogue entry: it stays in the allowed line but gets no line under
  // 'actions:'.
  const allowedActionTypes = ['v2_select_node', 'v9_unknown']
  const planned = linesOf({ phase: 'plan', allowedActionTypes, requiredActionTypes: ['v2_select_node'] })
  expect(planned).toContain('allowedActionTypes=v2_select_node|v9_unknown')
  expect(planned).toContain('requiredActionTypes=none')
  expect(planned.slice(-3)).toEqual([
    'actions:',
    '- v2_select_node；risk=read-only；用途=选中一个节点。',
    '</tessary-turn-action-contract>',
  ])

  const requiredActionTypes = ['v2_select_node', 'v2_run_node', 'v9_unknown']
  // 'v2_run_node' drops out of the required ids because it is not allowed, and 'v9_unknown'
  // because it is no canvas action type. The blank step id leaves no line, so the allowed ids
  // follow the proposal directly.
  const told = linesOf({ phase: 'execute', allowedActionTypes, requiredActionTypes, proposalId: ' p ', stepId: ' ' })
  expect(told.slice(3, 6)).toEqual([
    'proposalId=p',
    'allowedActionTypes=v2_select_node|v9_unknown',
    'requiredActionTypes=v2_select_node',
  ])
  expect(told).toContain('  required=node:selector, focus:boolean')
  expect(told).toContain('  example={"type":"v2_select_node","node":"图片1","focus":true}')
})

it('offers nothing to a turn that may only explain', () => {
  // The phase overrides the allowed list that is passed in.
  const lines = linesOf({ phase: 'forbid', allowedActionTypes: ['v2_run_node'] })
  expect(lines).toContain('allowedActionTypes=none')
  expect(lines).not.toContain('actions:')
})
