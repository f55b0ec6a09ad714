/*
 * Tests how choices of the assistant become node settings, and how capability snapshots,
 * descriptors and summaries are admitted, advanced and read. One small catalogue, `facts`, is the
 * source of both the media snapshot and the descriptor, so their digests belong together. The
 * refusal tests take a valid object, change it at one path and look for part of the error text, so
 * that each row stands for one rule. The last group admits a summary again, adds a node and
 * queries the result by kind, model and spec.
 */
import { describe, expect, it } from 'vitest'
import { catalogModel } from '#shared/generation/requests/testing.ts'
import { digest } from '#shared/kit/canonical-json.ts'
import type { UnknownRecord } from '#shared/kit/values.ts'
import { changed } from '#shared/models/protocols/testing.ts'
import { buildMediaConfigurationBundle } from '../catalogue/bundle.ts'
import { resolveCanvasV3AssistantNodeConfigurationV1 } from '../catalogue/node-configuration.ts'
import { CREATION_CONTEXT_SCHEMA } from '../formats/creation-context.ts'
import { readAssistantNodeCapabilityViewV2 } from './capability-read.ts'
import { readAssistantNodeCapabilityViewV1 } from './capability-view.ts'
import { projectAssistantNodeCapabilityDescriptorV2, readAssistantNodeCapabilityDescriptorV2 } from './descriptor.ts'
import { cleanAssistantNodeConfigurationSnapshotV1 } from './media-snapshot.ts'
import { buildNodeCapabilityDescriptor } from './renderer-descriptor.ts'
import { testCapabilitySummary } from './testing.ts'
import {
  advanceAssistantNodeCapabilityTransportAfterVerifiedMutationV2 as advance,
  cleanAssistantNodeCapabilityTransportV2 as admit,
} from './transport.ts'

/**
 * Steps of 0.1 from 0.5 reach 1.1 but not 1.05. The tests below use the first as a good speed and
 * the second as a bad one.
 */
const range = { min: 0.5, max: 2, step: 0.1, defaultValue: 1 }
const voices = [
  { value: 'warm', label: '温暖' },
  { value: 'private-2', label: '旁白' },
]
/**
 * There is an image model with two specs and an audio model with voices and a speed range. The
 * video list is empty so that one kind has no catalogue, which the last test relies on.
 */
const facts = {
  imageModelOptions: [
    catalogModel(
      [
        { id: 'hd', label: '高清' },
        { id: 'uhd', label: '超清' },
      ],
      { id: 'painter' },
    ),
  ],
  videoModelOptions: [],
  audioModelOptions: [
    catalogModel([{ id: 'tts', label: '朗读 speech', audioControls: { voiceOptions: voices, speedRange: range } }], {
      id: 'voice',
    }),
  ],
}
const { snapshot } = buildMediaConfigurationBundle(facts)
/**
 * The tests write `kinds!`, so if this catalogue ever became unavailable they would fail there and
 * not in the code they test.
 */
const kinds = snapshot.available ? snapshot.kinds : undefined
/**
 * Built from an empty canvas, so the one text node expected in the last group can only come from
 * the advance made there.
 */
const descriptor = buildNodeCapabilityDescriptor({ nodes: [], edges: [] }, facts)
/**
 * Already admitted once here, so the last group can show that a second admission changes nothing.
 */
const summary = admit(testCapabilitySummary(descriptor)) as UnknownRecord

describe('a choice of the assistant', () => {
  const [model] = kinds!.audio.models
  // Gives the patch when the choice resolves and the reason when it does not, so one helper serves
  // both good and bad choices. The digest is the current one unless a test passes another.
  const choose = (kind: 'image' | 'audio', choice: object, snapshotDigest = snapshot.snapshotDigest) => {
    const result = resolveCanvasV3AssistantNodeConfigurationV1({
      ...facts,
      kind,
      configuration: { snapshotDigest, ...choice },
    })
    return result.status === 'resolved' ? result.configuration?.patch : result.reason
  }

  it('becomes what the user would have stored', () => {
    // The second voice is meant, so the patch has to carry 'private-2'. The choice names it by its
    // choice id, not by that value.
    const voiceChoiceId = model!.specs[0]!.voices![1]!.choiceId
    // The choice names only a voice and a speed, yet the patch also holds the model and the spec.
    // The comparison is with the whole patch, so a further setting would fail the test.
    expect(choose('audio', { voiceChoiceId, speed: 1.1 })).toEqual({
      audioSpeed: 1.1,
      audioVoice: 'private-2',
      modelId: 'voice',
      specId: 'tts',
    })
    // The second spec is taken, so a resolver that fell back to the first one, 'hd', would be
    // noticed.
    const [, uhd] = kinds!.image.models[0]!.specs
    expect(choose('image', { specChoiceId: uhd!.choiceId, aspectRatio: '16:9' })).toMatchObject({
      aspectRatio: '16:9',
      aspectRatioAuthority: 'explicit',
      resolution: 'uhd',
    })
  })

  // A row holds the expected reason, the node kind, the choice and, if need be, another digest.
  // The stale row has an empty choice, so that only the digest can be wrong. The speed 1.05 lies
  // within the range but between two steps. Where the digest is left out, `choose` uses the
  // current one.
  it.each<[string, 'image' | 'audio', object, string?]>([
    ['stale', 'image', {}, 'b'.repeat(64)],
    ['invalid', 'audio', { speed: 1.05 }],
    ['invalid', 'audio', { language: 'zh' }],
    ['invalid', 'audio', { voiceDescription: ' 柔和' }],
    ['invalid', 'image', { aspectRatio: '7:1' }],
    ['invalid', 'image', { stylize: 100 }],
    ['invalid', 'image', { modelChoiceId: `model-${'0'.repeat(48)}` }],
  ])('is refused as %s for the %s node with %j', (reason, kind, choice, snapshotDigest) => {
    // A choice that was wrongly accepted would give a patch here and not a text, so it fails the
    // test as well.
    expect(choose(kind, choice, snapshotDigest)).toBe(`assistant-create-node-configuration-${reason}`)
  })
})

describe('the main process refuses', () => {
  // Paths go through objects and arrays, with the index of an array as a number. The speed 2 lies
  // within the range, so it is refused only because the spec has 1 as its default. The added
  // `modelId` shows that the snapshot must not carry the model's own id.
  it.each<[string, unknown, string]>([
    ['snapshotDigest', 'x', 'header is invalid'],
    ['kinds.image.models.0.modelId', 'painter', 'non-public or unexpected fields'],
    ['kinds.image.defaultSelection.aspectRatio', '7:1', 'default aspect is outside the catalog'],
    ['kinds.audio.defaultSelection.speed', 2, 'does not match its default spec'],
    ['kinds.audio.models.0.specs.0.ranges', {}, 'default is outside its range'],
    ['kinds.image.models.0.defaultSpecChoiceId', `spec-${'0'.repeat(48)}`, 'does not belong to that model'],
  ])('models with %s %j', (path, value, text) => {
    // `toThrow` with a text looks for it anywhere in the message, so the rest of the wording may
    // change.
    expect(() => cleanAssistantNodeConfigurationSnapshotV1(changed(snapshot, path, value))).toThrow(text)
  })

  // The numbers after `kinds` are positions in the descriptor, so a new order of its kinds means
  // new paths here. The wrong `catalogRevision` has the form of a digest, which shows that it is
  // compared with the capabilities and not only checked for its form.
  it.each<[string, unknown, string]>([
    ['kinds.0.risk.replace', 'low', 'cannot override the Main risk policy'],
    ['kinds.5.create', true, 'does not match the source contract'],
    ['kinds.1.limits', undefined, 'table requires limits and templates'],
    ['kinds.1.tableStructure.templateStructures.0.rows.0.cells', {}, 'template cells'],
    ['kinds.0.settings.fontSize.defaultValue', 'huge', 'text.fontSize default is not offered'],
    ['kinds.0.settings.fontSize.options.0.label', 'C:\\secret\\x', 'contains unsafe text'],
    ['kinds.0.token', 'x', 'is not public'],
    ['nodeKindsPresent.text', 1_000_001, 'nodeKindsPresent.text is invalid'],
    ['catalogRevision', 'a'.repeat(64), 'does not match its capabilities'],
  ])('a descriptor with %s %j', (path, value, text) => {
    expect(() => projectAssistantNodeCapabilityDescriptorV2(changed(descriptor, path, value))).toThrow(text)
  })

  // The two rows on `sceneRevision` change one of its two places each, the page or the creation
  // context. Both have to be refused, because the two must agree.
  it.each<[string, unknown, string]>([
    ['nodeCapabilityDescriptorProtocol', undefined, 'explicit transport protocol'],
    ['nodeCapabilityDescriptorOverview', {}, 'unknown descriptor transport fields'],
    ['nodeCapabilityDescriptorV2', {}, 'exactly one descriptor owner'],
    ['nodeCapabilityDescriptorV1.mediaSnapshotDigest', 'a'.repeat(64), 'renderer media binding'],
    ['sceneRevision', 4, 'belong to different captures'],
    ['creationContext.sceneRevision', 4, 'ASSISTANT_PROVIDER_CANVAS_TOOL_CONTRACT_INVALID'],
  ])('a summary with %s %j', (path, value, text) => {
    const page = changed(testCapabilitySummary(descriptor), path, value) as UnknownRecord
    // A row with undefined means that the field is absent. Such fields are dropped here, since a
    // key that is present with the value undefined is not the same as a missing one.
    const given = Object.fromEntries(Object.entries(page).filter(([, member]) => member !== undefined))
    expect(() => admit(given)).toThrow(text)
  })
})

describe('the frozen catalogue', () => {
  it('is the same after it was admitted again, and after a node was made', () => {
    expect(admit(summary)).toEqual(summary)
    // The digest is taken out before the new one is worked out, because it covers the other fields
    // of the context and not itself.
    const { contextDigest: _digest, ...context } = summary.creationContext as UnknownRecord
    // The new revision has to stand in the context and on the page alike, and the digest has to be
    // made after the change, or `admit` would refuse the result.
    const moved = { ...context, geometryRevision: 4, sceneRevision: 4 }
    const creationContext = { ...moved, contextDigest: digest(CREATION_CONTEXT_SCHEMA, moved) }
    // The advanced summary goes through `admit` too, so it has to meet the same rules as one that
    // was newly captured.
    const next = admit(advance(summary, { ...summary, geometryRevision: 4, sceneRevision: 4, creationContext }, 'text'))
    const [before, after] = [summary, next].map(readAssistantNodeCapabilityDescriptorV2)
    // Everything but the count of text nodes has to stay as it was, so the catalogue is carried
    // over and not built again.
    expect(after).toEqual({ ...before, nodeKindsPresent: { ...before!.nodeKindsPresent, text: 1 } })
    // The two summaries are the same here; the message shows that it is the kind that is refused.
    expect(() => advance(summary, summary, 'material')).toThrow('unsupported kind')
  })

  it('is read by kind, model and spec, and nothing else answers', () => {
    // All queries go to the same admitted summary, so the answers differ only by what is asked.
    const read = (query: object) => readAssistantNodeCapabilityViewV2(summary, query)
    const modelChoiceId = kinds!.image.models[0]!.choiceId
    const specChoiceId = kinds!.image.models[0]!.specs[0]!.choiceId
    // An edge has no configuration at all, whereas video has one that says why it is unavailable.
    expect(read({ kind: 'edge' })).not.toHaveProperty('configuration')
    expect(read({ kind: 'video' })).toMatchObject({
      configuration: { available: false, reason: 'catalog-unavailable' },
    })
    // A query that names both model and spec gets that single spec with its defaults.
    expect(read({ kind: 'image', modelChoiceId, specChoiceId })).toMatchObject({
      configuration: { spec: { choiceId: specChoiceId, defaults: { aspectRatio: '1:1' } } },
    })
    expect(() => read({ kind: 'sticky' })).toThrow('not supported by this snapshot')
    expect(() => read({ kind: 'text', modelChoiceId })).toThrow('no model settings')
    // The id is a real one but belongs to the image model, so knowing the id is not enough: it has
    // to fit the kind.
    expect(() => read({ kind: 'audio', modelChoiceId })).toThrow('does not belong to the requested node kind')
    // The older reader gets an empty summary here, and its message is about the missing
    // capability, not about the unknown kind.
    expect(() => readAssistantNodeCapabilityViewV1({}, { kind: 'nonsense' })).toThrow('no versioned node capability')
  })
})
