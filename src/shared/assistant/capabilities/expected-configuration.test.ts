/*
 * Builds one descriptor from a few fixture models, then checks three things against it: the
 * selection that a new node is expected to carry, which side an error code blames for a choice
 * that is not offered, and which saved nodes pass as the planned one. The expected selections are
 * not written out; they are fed to the catalogue's own resolver together with the same raw facts.
 * The fixture is made once at load and shared by the cases, so a test that needs another catalogue
 * must copy it.
 */
import { describe, expect, it, test } from 'vitest'
import { catalogModel } from '#shared/generation/requests/testing.ts'
import { errorCode } from '#shared/kit/errors.ts'
import { resolveCanvasV3AssistantNodeConfigurationV1 } from '../catalogue/node-configuration.ts'
import type { NodeConfigurationRequest } from '../catalogue/types.ts'
import { readAssistantNodeCapabilityDescriptorV2 } from './descriptor.ts'
import {
  cleanExpectedBasicConfigurationV2,
  type ConfigurationChoice,
  resolveExpectedBasicConfigurationV2,
} from './expected-configuration.ts'
import { buildNodeCapabilityDescriptor } from './renderer-descriptor.ts'
import { assertAssistantProviderCanvasBasicSavedNodeV2 } from './saved-basic-node.ts'
import { testCapabilitySummary } from './testing.ts'
import { cleanAssistantNodeCapabilityTransportV2 } from './transport.ts'

const spec = (id: string, fields = {}) => ({ id, label: id, ...fields })
/**
 * Steps count from min: 0.7 is two steps above 0.5 and is offered, while 1.35 would be eight and a
 * half steps and is not.
 */
const speedRange = { min: 0.5, max: 2, step: 0.1, defaultValue: 1 }
const facts = {
  imageModelOptions: [
    catalogModel([spec('hd'), spec('uhd')], { id: 'painter' }),
    catalogModel([spec('sketch')], { id: 'drawer' }),
  ],
  videoModelOptions: [catalogModel([spec('720p')], { id: 'film' })],
  audioModelOptions: [
    catalogModel([spec('tts', { label: '朗读 speech', audioControls: { speedRange } })], { id: 'voice' }),
  ],
}
const summary = testCapabilitySummary(buildNodeCapabilityDescriptor({ nodes: [], edges: [] }, facts))
const descriptor = readAssistantNodeCapabilityDescriptorV2(cleanAssistantNodeCapabilityTransportV2(summary))
const media = descriptor.mediaConfiguration
// Narrows the union so that kinds can be read, and stops the file at load instead of letting the
// cases fail for a less clear cause.
if (!media.available) throw new Error('The fixture offers nothing.')
const { kinds, snapshotDigest } = media

/**
 * The right digest comes first, so a case can override it with a wrong one. Without a choice no
 * configuration is passed at all, which leaves everything to the defaults.
 */
const resolve = (kind: ConfigurationChoice['kind'], choice?: Partial<NodeConfigurationRequest>) =>
  resolveExpectedBasicConfigurationV2(
    { kind, ...(choice && { configuration: { snapshotDigest, ...choice } }) },
    descriptor,
  )
/**
 * Returns the result when nothing is thrown, so one helper serves both the accepted node and the
 * refused ones.
 */
const codeOf = (work: () => unknown) => {
  try {
    return work()
  } catch (error) {
    return errorCode(error)
  }
}

it.each(['image', 'video', 'audio'] as const)(
  'expects of a new %s node what the canvas itself would give it',
  (kind) => {
    const expected = resolve(kind)
    // The expected choices go back in as an explicit request, so the resolver has to find each id
    // among the raw facts.
    const configuration = { snapshotDigest, ...('selection' in expected && expected.selection) }
    const chosen = resolveCanvasV3AssistantNodeConfigurationV1({ ...facts, kind, configuration })
    expect(chosen).toMatchObject({ status: 'resolved' })
    expect(cleanExpectedBasicConfigurationV2(expected)).toEqual(expected)
  },
)

test('another model brings its own usual spec', () => {
  // The request names only the model, so the spec has to come from that model's own default.
  const [, drawer] = kinds.image.models
  const { choiceId: modelChoiceId, defaultSpecChoiceId: specChoiceId } = drawer!
  expect(resolve('image', { modelChoiceId })).toMatchObject({ selection: { modelChoiceId, specChoiceId } })
  expect(resolve('audio', { speed: 0.7 })).toMatchObject({ selection: { speed: 0.7 } })
})

describe('a choice that is not offered', () => {
  it.each<[string, ConfigurationChoice['kind'], Partial<NodeConfigurationRequest>]>([
    ['another snapshot', 'image', { snapshotDigest: 'b'.repeat(64) }],
    ['an unknown model', 'image', { modelChoiceId: `model-${'0'.repeat(48)}` }],
    ['a strange shape', 'image', { aspectRatio: '7:1' }],
    ['a half step', 'audio', { speed: 1.35 }],
    ['a field that the spec has not', 'audio', { language: 'zh' }],
  ])('is the caller’s fault: %s', (_, kind, choice) => {
    expect(codeOf(() => resolve(kind, choice))).toMatch(/V2_ARGUMENTS_INVALID$/)
  })

  it('is the catalogue’s fault when it was nobody’s choice', () => {
    // Without models or a default selection the model id stays undefined. The request did not name
    // one either, so the blame falls on the catalogue.
    const empty = { ...kinds, image: { models: [] } }
    const broken = { ...descriptor, mediaConfiguration: { ...media, kinds: empty } }
    expect(codeOf(() => resolveExpectedBasicConfigurationV2({ kind: 'image' }, broken))).toMatch(/_V2_INVALID$/)
  })
})

describe('a saved node', () => {
  const expectedConfiguration = resolve('image')
  const plan = {
    arguments: { kind: 'image', content: 'Sea' },
    primitiveIntent: { nodeIdentity: 'n1' },
    expectedConfiguration,
  } as const
  const chosen = resolveCanvasV3AssistantNodeConfigurationV1({ ...facts, kind: 'image' })
  const patch = chosen.status === 'resolved' ? chosen.configuration!.patch : {}
  const data = { kind: 'image', prompt: 'Sea', displayName: '图片12', autoFocus: false, ...patch }
  const node = { id: 'n1', type: 'tessary-v2-basic-image', position: { x: 0, y: 0 }, style: {}, data }
  const check = (changes: object) =>
    codeOf(() => assertAssistantProviderCanvasBasicSavedNodeV2({ ...node, data: { ...data, ...changes } }, plan))

  it('is the planned one', () => expect(check({})).toEqual(node))

  // A numbered name of the right kind passes, as 图片12 does. Number 0, no number or another kind's
  // word is refused, and so is a field that was not planned.
  it.each([
    { displayName: '图片0' },
    { displayName: '图片' },
    { displayName: '视频1' },
    { prompt: '' },
    { locked: true },
    { specId: 'uhd' },
    { stylize: 100 },
  ])('is another one with %j', (changes) => expect(check(changes)).toMatch(/_V2_INVALID$/))
})
