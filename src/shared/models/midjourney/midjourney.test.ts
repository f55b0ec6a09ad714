/*
 * Pins down which Midjourney action drafts, assistant settings and control values are accepted,
 * and which error code a refusal throws. Many cases start from the valid ACTION_DRAFT and vary one
 * part of it. Drafts travel as text, so a case passes them through encode or JSON.stringify before
 * decode, editedPrompt or cleanOperation reads them.
 */
import { describe, expect, it } from 'vitest'
import { ACTION_DRAFT, changed, HEX } from '../protocols/testing.ts'
import { decode, editedPrompt, encode, fromReadback, preserve, type MjActionReadback } from './action-draft.ts'
import { cleanOperation, cleanSelector } from './assistant-action-settings.ts'
import { pickValues } from './image-controls.ts'
import { isMidjourneyGridImageItem } from './image-semantics.ts'

describe('an action draft', () => {
  // Each row puts one bad value at a dotted path of a draft that is otherwise valid. The undefined
  // row tests a missing key, since JSON.stringify leaves such a member out, and 4_294_967_296 is 2
  // to the 32nd, one past the largest unsigned 32-bit number.
  it.each([
    ['protocol', 'mj-actions-v2'],
    ['sourceResolution', undefined],
    ['sourceImageProtocol', 'mj-imagine-v2'],
    ['action', 'vary_subtle'],
    ['origin.index', 4],
    ['sourceParameters.imageWeight', 1.255],
    ['sourceParameters.seed', 4_294_967_296],
    ['sourceReferenceCount', 0],
  ])('is refused with %s %s', (path, member) => {
    expect(() => decode(JSON.stringify(changed(ACTION_DRAFT, path, member)))).toThrow('MJ_ACTION_DRAFT_INVALID')
  })

  it('replaces the prompt only after an edit, and only where that is allowed', () => {
    const fixed = encode({ ...ACTION_DRAFT, replaceAllowed: false })
    expect(decode(editedPrompt(encode(ACTION_DRAFT), 'a', 'b')).promptMode).toBe('replace')
    // An edit that changes nothing returns the same text even where replacing is forbidden; the
    // ban bites once the two prompts differ.
    expect(editedPrompt(fixed, 'a', 'a')).toBe(fixed)
    expect(() => editedPrompt(fixed, 'a', 'b')).toThrow('MJ_ACTION_DRAFT_INVALID')
  })

  it('stays broken instead of vanishing', () => {
    expect(() => decode(preserve(7))).toThrow('MJ_ACTION_DRAFT_INVALID')
    expect(preserve(null)).toBeDefined()
  })

  it('is made from a discovery for the candidates that it offers', () => {
    const readback: MjActionReadback = {
      ok: true,
      origin: ACTION_DRAFT.origin,
      sourceSnapshotDigest: HEX,
      discovery: {
        protocol: 'mj-actions-v3',
        availability: 'available',
        actions: [
          { action: 'vary_subtle', sourceRole: 'candidate', candidateIndexes: [0], promptModes: ['inherit'] },
          { action: 'reroll', sourceRole: 'batch', candidateIndexes: [], promptModes: ['inherit'] },
          {
            action: 'remix_strong',
            sourceRole: 'candidate',
            candidateIndexes: [1],
            promptModes: ['inherit', 'replace'],
          },
        ],
        sourceSnapshot: {
          imageProtocol: 'mj-imagine-v4',
          modelId: 'painter',
          specId: 'hd',
          parameters: ACTION_DRAFT.sourceParameters,
          referenceCount: 1,
          resolution: '2K',
          outputs: [ACTION_DRAFT.origin],
        },
      },
    }
    expect(fromReadback(readback, 'remix_strong')).toEqual(ACTION_DRAFT)
    expect(fromReadback(readback, 'reroll')).toMatchObject({ origin: { role: 'candidate' }, replaceAllowed: false })
    // The same origin passes for remix_strong, which is offered for candidate 1, and fails here
    // because vary_subtle is offered for candidate 0 alone.
    expect(() => fromReadback(readback, 'vary_subtle')).toThrow('MJ_ACTION_DRAFT_INVALID')
  })
})

it('lets the assistant name no candidate for a reroll and replace no prompt', () => {
  const selector = { sourceNodeRef: `node-${HEX}`, action: 'vary_strong', candidate: 4 }
  const operation = {
    type: 'mj-action-configure',
    sourceNodeId: 'n',
    modelItemId: 'm',
    intentJson: encode(ACTION_DRAFT),
    prompt: 'cat',
  }
  expect([cleanSelector(selector), cleanOperation(operation)]).toEqual([selector, operation])
  // The selector still holds candidate 4, which a reroll may not name.
  expect(() => cleanSelector({ ...selector, action: 'reroll' })).toThrow('MAIN_NODE_SETTINGS_MJ_INVALID')
  const intentJson = encode({ ...ACTION_DRAFT, promptMode: 'replace' })
  expect(() => cleanOperation({ ...operation, intentJson })).toThrow('MAIN_NODE_SETTINGS_MJ_INVALID')
})

it('keeps explicit control values and refuses numbers in text form', () => {
  // Comparing entries makes the order part of the check: stylize comes out first although seed was
  // given first. Zero, false and -1 survive, and the undefined member is dropped.
  expect(Object.entries(pickValues({ seed: -1, raw: false, chaos: undefined, stylize: 0 }))).toEqual([
    ['stylize', 0],
    ['raw', false],
    ['seed', -1],
  ])
  expect(() => pickValues({ stylize: '250' })).toThrow('GENERATION_IMAGE_CONTROLS_INVALID')
})

// The third row is false because the title is not read and the mj in mjpeg is followed by a
// letter.
it.each([
  [{ cloud: { specs: [{ label: 'IMAGINE' }] } }, true],
  [{ cloud: { capabilityProfile: { output: { layout: ['four_grid'] } } } }, true],
  [{ title: 'Midjourney', specs: [{ description: 'grid mjpeg' }] }, false],
  [{ capability: 'video', specs: [{ label: 'mj' }] }, false],
])('knows a grid model of the first run path: %j', (item, isGrid) => {
  expect(isMidjourneyGridImageItem({ capability: 'image', ...item })).toBe(isGrid)
})
