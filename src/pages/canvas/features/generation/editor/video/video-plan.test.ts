/*
 * Checks that planVideoRun marks the mode it would really run in, and that its patch keeps a
 * stored reference mode only while the linked references still suit it.
 */
import { expect, it } from 'vitest'
import { testNode } from '#shared/canvas/testing.ts'
import type { VideoNodeData } from '#shared/canvas/types.ts'
import { catalogModel } from '#shared/generation/requests/testing.ts'
import type { NumberedReference } from '../../references/reference-views.ts'
import { planVideoRun } from './video-plan.ts'

// In the third case a stored image mode meets a linked video: the general reference mode is shown
// as implied, and the patch drops the stored one.
it.each([
  { takes: ['image'], linked: ['image'], stored: undefined, shown: 'image_reference', sent: undefined },
  {
    takes: ['image', 'video'],
    linked: ['image'],
    stored: 'image_reference',
    shown: 'image_reference',
    sent: 'image_reference',
  },
  { takes: ['image', 'video'], linked: ['video'], stored: 'image_reference', shown: 'reference_any', sent: undefined },
  { takes: ['image', 'video'], linked: [], stored: 'image_reference', shown: 'text_to_video', sent: undefined },
] as const)('runs in the mode that it shows: $shown with $linked', ({ takes, linked, stored, shown, sent }) => {
  const inputSlots = takes.map((kind) => ({ id: `${kind}_reference`, accepts: [kind], maxAssets: 1 }))
  const node = testNode('video', 'clip', { data: { modelId: 'model', specId: '720p', videoReferenceMode: stored } })
  const { modeOptions, patch } = planVideoRun({
    draft: node.data as VideoNodeData,
    models: [catalogModel([{ id: '720p', label: '720p' }], { capabilityProfile: { inputSlots } })],
    references: linked.map((kind) => ({ kind }) as NumberedReference),
  })
  // The lengths must match too, so exactly one option may be selected.
  expect(modeOptions.filter(({ selected }) => selected)).toMatchObject([{ value: shown }])
  // The patch carries this key even when its value is undefined, which is what overwrites the
  // stored mode.
  expect(patch).toHaveProperty('videoReferenceMode', sent)
})
