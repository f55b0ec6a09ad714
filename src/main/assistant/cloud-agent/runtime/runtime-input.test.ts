/*
 * Pins down that the start values of a run depend on its request alone, and how tool grants are
 * cleaned before they get there. Most cases change one part of a common source and look at what
 * follows in the digest, the identity and the descriptor. The fixed digests matter most, because
 * stored runs are recognised by these values.
 */
import { expect, it } from 'vitest'
import { RUN } from '../../records/runs/testing.ts'
import { BUDGET } from '../client/testing.ts'
import { cleanStartDescriptor } from '../schema/start-descriptor.ts'
import { requestOfStoredRun } from './run-request.ts'
import { createAssistantProviderProcessRuntimeInputV1, type RuntimeInputSource } from './runtime-input.ts'
import { cleanRuntimeToolGrant } from './tool-versions.ts'

const capability = {
  protocol: 'provider-stream-v1',
  reasoning: 'summary',
  answerStreaming: true,
  toolEvents: true,
} as const
const SOURCE: RuntimeInputSource = {
  request: {
    modelCallRef: 'call-a',
    finalItemId: 'final',
    actionContract: 'phase=forbid',
    assistantModeId: 'low-risk-auto',
  },
  cloud: { contextTokens: 8_192, inputTokenBudget: BUDGET },
  prompt: '画海',
  appId: 'app',
  modelId: 'model',
  capability,
  clientRunId: 'client-run',
  scope: RUN,
  requestId: 'request-1',
  owningCreatedAt: 1_000,
  toolDeclarations: [],
  toolNames: [],
  actionPermissions: [],
}
/**
 * The merge is shallow: a case that passes its own `request` or `cloud` replaces the whole record
 * and keeps none of its other members.
 */
const build = (changes: Partial<RuntimeInputSource> = {}) =>
  createAssistantProviderProcessRuntimeInputV1({ ...SOURCE, ...changes })

it('comes to the same run for the same request, as earlier versions did', () => {
  const input = build()
  expect(build()).toEqual(input)
  // A changed value here means that runs already stored would no longer match their own request.
  // Do not just renew the snapshot when the digested fields, their names or the version labels
  // change.
  expect([input.requestDigest, input.generationKey]).toMatchInlineSnapshot(`
    [
      "016b0d0613d94a60fed63cf42a02f8d3a690545b048b927dfb89ec5716fb0fa8",
      "generation-fb9bef8a4cf0bddb2f6ee4ba64a4fd5fcb67e0bb",
    ]
  `)
  // No `tools` member appears when there are no declarations, not even an empty list, since that
  // would change the request body.
  expect(input.taskInput).toEqual({ prompt: '画海' })
  expect(cleanStartDescriptor(input.startDescriptor, RUN)).toEqual(input.startDescriptor)
  // The prompt is part of the request digest, but the generation key is made from scope and model
  // call alone. So another prompt for `call-a` keeps the key and changes the digest.
  const other = build({ prompt: '画山' })
  expect(other.requestDigest).not.toBe(input.requestDigest)
  expect(other.generationKey).toBe(input.generationKey)

  // The full circle: a request rebuilt from the stored run gives an equal input, digests included.
  // A new descriptor field that is lost on the way back shows up here.
  const { request } = requestOfStoredRun({ identity: input.processIdentity }, input.startDescriptor)
  expect(build({ request: request as object as RuntimeInputSource['request'] })).toEqual(input)
})

it('has no budget unless it adds up to what the model can take', () => {
  // The same budget fits 8192 tokens in the cases above, so one token more is enough to void it.
  // The context size itself is still reported.
  const input = build({ cloud: { contextTokens: 8_193, inputTokenBudget: BUDGET } })
  expect(input).toMatchObject({ contextTokens: 8_193, inputTokenBudget: null })
  // The body digest is stored together with a budget, so it goes when the budget does.
  expect(Object.keys(input.startDescriptor)).not.toContain('requestBodyDigest')
})

it('names no generation without a model call, and takes no media', () => {
  const input = build({ request: { modelCallRef: '' } })
  // The empty reference stays in the descriptor as a text, while the identity below leaves the key
  // out altogether.
  expect(input).toMatchObject({ generationKey: '', startDescriptor: { modelCallRef: '', safeCanvasSummary: {} } })
  expect(input.processIdentity).not.toHaveProperty('generationKey')
  expect(() => build({ request: { referenceAssets: [{}] } })).toThrow('requires the negotiated')
})

it('grants tools by their catalogue, and none to a stream that carries no calls', () => {
  const inputSchema = { type: 'object', properties: {}, additionalProperties: false }
  const request = {
    toolDeclarations: [{ name: 'look', description: 'Looks.', inputSchema }],
    toolNames: ['look'],
    actionPermissions: ['canvas-look-v1'],
  }
  // The second argument tells whether the stream carries tool events. With true the grant passes
  // through with its three lists intact.
  expect(cleanRuntimeToolGrant(request, true)).toMatchObject(request)
  expect(cleanRuntimeToolGrant(request, false).toolDeclarations).toEqual([])
  // Each granted name needs its declaration: `other` has none, as only `look` is declared.
  expect(() => cleanRuntimeToolGrant({ ...request, toolNames: ['other'] }, true)).toThrow('tool grant is invalid')
  const second = {
    toolCatalogVersion: 'assistant-tool-capability-catalog-v2',
    nodeCapabilityDescriptorDigest: 'a'.repeat(64),
    nodeCapabilityScopeDigest: 'a'.repeat(64),
    nodeCapabilityCatalogRevision: 'r1',
  }
  // Without tool events the first catalogue falls back to no tools, but a request bound to the
  // second one is refused.
  expect(() => cleanRuntimeToolGrant({ ...request, ...second }, false)).toThrow('carries no tool events')
})
