/*
 * Builds valid, sealed records and changes one aspect at a time to show where the readers of
 * confirmations, references and recoveries draw their limits. The builders compute the digest
 * after the changes are merged, so a refused case fails on its field rule and not on a stale
 * digest. One test alters a record after sealing to cover the digest itself. The last table checks
 * the timeline wording for each sort of summary.
 */
import { describe, expect, it } from 'vitest'
import { digest } from '#shared/kit/canonical-json.ts'
import {
  ACTION_REFERENCE_SCHEMA,
  activityCopyForSummaryV2,
  cleanAssistantProviderCanvasConfirmationReferenceV2,
  cleanAssistantProviderCanvasProductReferenceV2,
  cleanAssistantProviderCanvasRecoveryV2,
  CONFIRMATION_V2_SCHEMA,
  RECOVERY_SCHEMA,
} from './canvas-action-references.ts'

const HEX = 'a'.repeat(64)
const scope = { workspaceId: 'w', projectId: 'p', canvasId: 'c', workflowScopeKey: 'k', threadId: 't', runId: 'r' }
const FOCUS = '聚焦画布节点（只移动镜头）'

/**
 * `changes` replaces fields before the digest is taken. With `createdAt` at 1000, the default
 * expiry of 301,000 is exactly 300,000 milliseconds later.
 */
function confirmation(changes: object = {}) {
  const body = {
    schema: CONFIRMATION_V2_SCHEMA,
    scope,
    requestId: 'request',
    providerRunId: 'cloud',
    modelCallRef: 'call',
    toolCallId: 'tool',
    actionId: 'action',
    executionKey: 'key',
    confirmationId: 'confirmation',
    intentDigest: HEX,
    toolName: 'tessary_canvas_create_node',
    capabilityId: 'canvas-create-node-v2',
    riskLevel: 'low',
    summary: '创建表格模式文本节点（草稿）',
    goalRevision: 1,
    createdAt: 1000,
    expiresAt: 301_000,
    ...changes,
  }
  return { ...body, summaryDigest: digest(CONFIRMATION_V2_SCHEMA, body) }
}

function reference(changes: object = {}) {
  const body = {
    schema: ACTION_REFERENCE_SCHEMA,
    scope,
    actionRef: 'action',
    executionKey: 'key',
    intentDigest: HEX,
    actionGrantDigest: HEX,
    capabilityId: 'canvas-focus-nodes-v2',
    action: 'focus',
    targetCount: 32,
    summary: FOCUS,
    assistantModeId: 'low-risk-auto',
    ...changes,
  }
  return { ...body, referenceDigest: digest(ACTION_REFERENCE_SCHEMA, body) }
}

describe('a question to the user', () => {
  // The two expiry cases lie one millisecond either side of the only accepted value. The delete
  // case fails because its tool name does not belong to the create capability.
  it.each<[string, object]>([
    ['of four minutes and a bit', { expiresAt: 300_999 }],
    ['of more than five minutes', { expiresAt: 301_001 }],
    ['in other words', { summary: '创建节点' }],
    ['about a delete that is no risk', { toolName: 'tessary_canvas_delete_nodes' }],
    ['about a paid draft', { riskLevel: 'paid' }],
    ['of an unknown tool', { capabilityId: 'toString' }],
  ])('%s is refused', (_name, changes) => {
    // The unchanged record must pass first; otherwise a broken builder would make every refusal
    // below look right.
    expect(cleanAssistantProviderCanvasConfirmationReferenceV2(confirmation())).toEqual(confirmation())
    expect(() => cleanAssistantProviderCanvasConfirmationReferenceV2(confirmation(changes))).toThrow('V2_INVALID')
  })
})

describe('the handle on an action', () => {
  // Each count is one above the limit of its kind: 32 for focus, 256 for a mutation and 1 for a
  // creation.
  it.each<[string, object]>([
    ['33 nodes to look at', { targetCount: 33 }],
    ['257 nodes to change', mutation(257)],
    [
      'two new nodes',
      {
        capabilityId: 'canvas-create-node-v2',
        action: 'create',
        summary: '创建表格模式文本节点（草稿）',
        targetCount: 2,
      },
    ],
  ])('never names %s', (_name, changes) => {
    // The empty change keeps the focus default of 32 targets, so both accepted records sit exactly
    // on their limit.
    for (const good of [{}, mutation(256)]) {
      expect(cleanAssistantProviderCanvasProductReferenceV2(reference(good))).toMatchObject(good)
    }
    expect(() => cleanAssistantProviderCanvasProductReferenceV2(reference(changes))).toThrow('REFERENCE_V2_INVALID')
  })

  it('is what it was when it was sealed', () => {
    // The spread happens after sealing, so `referenceDigest` still describes the old execution
    // key.
    const altered = { ...reference(), executionKey: 'other' }
    expect(() => cleanAssistantProviderCanvasProductReferenceV2(altered)).toThrow('REFERENCE_V2_INVALID')
    // The reference inside is valid, which leaves the availability as the sole reason for the
    // refusal.
    const recovery = { schema: RECOVERY_SCHEMA, reference: reference(), availability: 'waiting-owner' }
    expect(() => cleanAssistantProviderCanvasRecoveryV2(recovery)).toThrow('RECOVERY_V2_INVALID')
  })
})

/**
 * A function declaration is hoisted, so the tables above can call it while the tests are being
 * collected.
 */
function mutation(targetCount: number) {
  return { capabilityId: 'canvas-layout-nodes-v2', action: 'mutate', summary: '整理画布节点', targetCount }
}

// Forty characters of title become 31 and an ellipsis, 32 in all. The last row has an empty title
// and falls back to the general word for material.
it.each([
  ['创建图片节点（草稿，不运行生成）', '创建图片草稿', '已核对创建图片草稿结果'],
  ['整理画布节点', '整理画布节点', '已核对整理画布节点结果'],
  [FOCUS, '聚焦画布节点', '已发起节点定位'],
  ['生成素材（付费）：海 · 模型 · 高清；3 积分（exact）', '生成海', '生成海结果已保存并核对'],
  [
    `生成素材（付费）：${'海'.repeat(40)} · 模型；`,
    `生成${'海'.repeat(31)}…`,
    `生成${'海'.repeat(31)}…结果已保存并核对`,
  ],
  ['生成素材（付费）： · 模型；', '生成素材', '生成素材结果已保存并核对'],
])('the timeline tells of "%s"', (summary, activity, verified) => {
  expect(activityCopyForSummaryV2(summary)).toEqual({ activity, verified })
})
