/*
 * Compiles a complete image node into a request body, then changes one value at a time to see
 * which check refuses it. `RUN` is valid as it stands, so a failure comes from the changed path
 * alone. The tests on source ratios and saved video fields call `sourceAspect` and
 * `compileParameters` directly where a whole run would add nothing.
 */
import { describe, expect, test } from 'vitest'
import type { RunInputProfile } from '#shared/models/protocols/run-v2/capability.ts'
import { capabilityOf, changed, HEX, IMAGE_PROFILE } from '#shared/models/protocols/testing.ts'
import { compileParameters } from './compile-parameters.ts'
import { sourceAspect } from './compile-references.ts'
import { type CompilationInput, compileGenerationRunSelection } from './selection.ts'
import type { PinnedReference } from '#main/generation/records/references/types.ts'

const SETTINGS = 'request.node.generationSettings'

/**
 * The index is the last digit of the asset id, so only 0 to 9 keep the id at its full length.
 */
const pinnedOf = (sourceIndex: number): PinnedReference => ({
  sourceIndex,
  sourceAssetId: `picture-${sourceIndex}`,
  assetId: `00000000-0000-4000-8000-00000000000${sourceIndex}`,
  sha256: HEX,
  kind: 'image',
  mimeType: 'image/png',
  sizeBytes: 10,
  width: 40,
  height: 40,
  durationMs: null,
})

/**
 * The saved node, the settings, the binding and the catalog model repeat the same ids and choices,
 * because the selection compares them with each other. `referenceOrder` lists only the first of
 * two references: leaving out the last one is accepted, while skipping or moving the first is not.
 */
const RUN: CompilationInput = {
  request: {
    source: '海',
    node: {
      id: 'node',
      kind: 'image',
      nodeView: 'content',
      modelMode: 'preset',
      input: '海，参考图1',
      generationSettings: { modelItemId: 'item', sizePreset: 'standard', aspectRatio: '1:1', referenceOrder: ['a'] },
    },
    referenceAssets: ['a', 'unlisted'].map((sourceNodeId, index) => ({
      id: `picture-${index}`,
      type: 'image',
      sourceNodeId,
    })),
  },
  originalNode: {
    id: 'node',
    type: 'tessary-v2-basic-image',
    data: { kind: 'image', modelId: 'item', aspectRatio: '1:1' },
  },
  binding: { kind: 'image', modelItemId: 'item', modelId: 'painter', appId: 'app' },
  catalogModel: {
    id: 'painter',
    title: '画家',
    capability: 'image',
    routingMode: 'auto',
    runtime: { appId: 'app', modelId: 'painter', defaultSpecId: 'standard' },
    specs: [{ id: 'standard', label: '标准' }],
    generationRun: capabilityOf(IMAGE_PROFILE),
  },
  executionIdentity: { executionRequestId: 'request', generationAttemptId: 'attempt' },
  pinnedReferences: [pinnedOf(0), pinnedOf(1)],
  fundingContext: { protocol: 'standalone-generation-v1' },
  maxUserChargePoints: '2',
}

test('a node compiles to a body with its references in order and the defaults of its profile', () => {
  // The image count was never chosen in the node; it is filled in from the profile.
  expect(compileGenerationRunSelection(RUN).prepared.body).toMatchObject({
    clientRunId: 'attempt',
    profileId: 'image',
    budget: { maxUserChargePoints: '2' },
    input: {
      prompt: '海，参考图1',
      parameters: { aspectRatio: '1:1', imageCount: 1 },
      references: RUN.pinnedReferences.map(({ assetId }) => ({ assetId, sha256: HEX, role: 'image_reference' })),
    },
  })
})

// A ratio that no profile takes and a twin profile that takes the same one fail alike, as zero and
// two matches share a code. The size of 1,999,991 comes to 2,000,001 with the other picture's 10
// bytes.
test.each([
  ['binding.modelId', 'other', 'SELECTION'],
  ['request.recoverOnly', true, 'SELECTION'],
  ['originalNode.data.resolution', 'large', 'SELECTION_CHANGED'],
  ['originalNode.data.lineId', 'fast', 'SELECTION_CHANGED'],
  ['originalNode.data.imageCount', 2, 'SELECTION_CHANGED'],
  [`${SETTINGS}.aspectRatio`, '16:9', 'PROFILE_AMBIGUOUS'],
  ['catalogModel.generationRun.inputProfiles.1', { ...IMAGE_PROFILE, id: 'twin' }, 'PROFILE_AMBIGUOUS'],
  [`${SETTINGS}.runAsyncTaskId`, 'task', 'UNMAPPED_PARAMETER'],
  ['originalNode.data.stylize', 100, 'UNMAPPED_PARAMETER'],
  [`${SETTINGS}.referenceOrder`, ['unlisted', 'a'], 'REFERENCE_ORDER'],
  [`${SETTINGS}.referenceOrder`, ['unlisted'], 'REFERENCE_ORDER'],
  ['originalNode.data.videoReferenceMode', 'video_reference', 'REFERENCE_ROLE'],
  ['request.referenceAssets.1.contentSha256', 'b'.repeat(64), 'REFERENCE_IDENTITY'],
  ['pinnedReferences.1.width', 400_001, 'REFERENCE_LIMIT'],
  ['pinnedReferences.1.sizeBytes', 1_999_991, 'INPUT_LIMIT'],
  ['transcriptSource', true, 'INPUT'],
])('%s of %j fails with %s', (path, value, reason) => {
  // The closing `$` tells codes apart that begin alike: without it, `SELECTION` would also accept
  // `SELECTION_CHANGED`, and `INPUT` would accept `INPUT_LIMIT`.
  expect(() => compileGenerationRunSelection(changed(RUN, path, value))).toThrow(new RegExp(`V2_${reason}$`))
})

test('a saved ratio of "source" is taken from the first picture, as it is displayed', () => {
  const following = changed(RUN, 'originalNode.data.aspectRatio', 'source')
  // By default the request's own ratio counts, and its "1:1" contradicts the saved "source".
  expect(() => compileGenerationRunSelection(following)).toThrow('SELECTION_CHANGED')
  const compiled = compileGenerationRunSelection({ ...following, sourceAspectPolicy: 'original-metadata' })
  // The first picture measures 40×40, hence 1:1.
  expect(compiled.sourceAspect).toMatchObject({ aspectRatio: '1:1', sourceIndex: 0 })
  const size = { width: 4032, height: 3024 }
  // Orientation 6 shows the picture turned by a quarter, so 4032×3024 is seen as 3024×4032.
  // Divided by 1008 that is 3:4.
  expect(sourceAspect([{ ...pinnedOf(0), ...size, imageFacts: { ...size, orientation: 6 } }]).aspectRatio).toBe('3:4')
  // 1001 and 1000 have no common divisor, and the ratio is refused, not rounded to 1:1.
  expect(() => sourceAspect([{ ...pinnedOf(0), width: 1001, height: 1000 }])).toThrow('DIMENSIONS_UNSUPPORTED')
})

describe('the fields that every video node is saved with', () => {
  const data = { aspectRatio: '16:9', durationId: '5s', generateAudio: true }
  const settings = { durationSeconds: 5, videoAudioMode: 'audio' }
  // Both defaults differ from the settings above, so 5 seconds with audio can only come from the
  // settings, not from the schema.
  const profile: RunInputProfile = {
    ...IMAGE_PROFILE,
    parameterSchema: {
      durationSeconds: { type: 'enum', values: [5, 10], default: 10 },
      audioEnabled: { type: 'enum', values: [true, false], default: false },
    },
  }

  test('do not stand in the way of a model that takes none of them', () => {
    // With an empty schema the saved fields are neither sent nor refused.
    expect(compileParameters({ profile: { ...profile, parameterSchema: {} }, settings: {}, data })).toEqual({})
    expect(compileParameters({ profile, settings, data })).toEqual({ durationSeconds: 5, audioEnabled: true })
  })

  // "05s" names the same five seconds but is refused, so the saved text must have the exact form.
  // The last case adds a second audio field that contradicts the first.
  test.each([{ durationId: '10s' }, { durationId: '05s' }, { generateAudio: false }, { audioEnabled: false }])(
    'must agree with what is sent: %j',
    (change) => {
      expect(() => compileParameters({ profile, settings, data: { ...data, ...change } })).toThrow('SELECTION_CHANGED')
    },
  )
})
