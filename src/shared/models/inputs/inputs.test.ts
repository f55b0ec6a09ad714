/*
 * Exercises hint projection, profile selection and the prompt and image constraints on shared
 * sample profiles. The hints derived once at the top feed the first two groups, and `changed`
 * yields a variant of them with one path replaced. The last group calls the constraint functions
 * directly with its own small limits.
 */
import { describe, expect, it } from 'vitest'
import { ACTION_PROFILE, capabilityOf, changed, IMAGE_PROFILE, IMAGINE_PROFILE } from '../protocols/testing.ts'
import { imageGeometryIssue, promptConstraintIssue, validateImageGeometry } from './input-constraints.ts'
import { generationInputHintsFromCapability, normalizeGenerationInputHints } from './input-hints.ts'
import {
  generationInputTextIssue,
  generationProfileParametersMatch,
  selectGenerationInputHints,
} from './profile-matching.ts'

/**
 * The argument order fixes the indexes used below: 0 is the plain image profile, 1 the imagine
 * profile.
 */
const hints = generationInputHintsFromCapability(capabilityOf(IMAGE_PROFILE, IMAGINE_PROFILE), 'painter')!
const UNAVAILABLE = { schema: 'catalog-generation-input-hints-v1', revision: 'unavailable', profiles: [] }

describe('hints', () => {
  it('survive being stored and read again', () => {
    expect(hints.profiles).toHaveLength(2)
    // The JSON copy consists of new objects, so it misses the set of checked hints and is really
    // read again.
    expect(normalizeGenerationInputHints(JSON.parse(JSON.stringify(hints)))).toEqual(hints)
  })

  // Each row spoils one member of otherwise valid hints. A maximum of 17 exceeds MAX_REFERENCES, a
  // null default needs true as the single value, a byte limit of 0 needs allowEmptyPrompt, and
  // `seed` is refused in a profile without imageControls.
  it.each([
    ['profiles.0.parameterSchema.seed', IMAGINE_PROFILE.parameterSchema.seed],
    ['profiles.0.parameterSchema.instrumental', { type: 'enum', values: [true, false], default: null }],
    ['profiles.0.referenceRules.0.max', 17],
    ['profiles.0.referenceRules.0.imageGeometry', { minWidth: 4001, minHeight: 4000 }],
    ['profiles.0.inputLimits.maxPromptUtf8Bytes', 0],
    ['profiles.1.parameterSchema.stylize.max', 999],
    ['profiles.1.parameterSchema.raw.values', [true, false]],
    ['profiles.1.parameterSchema.weird', undefined],
    ['profiles.1.imageControls.resolution', '2K'],
  ])('are all unavailable with a bad %s', (path, member) => {
    expect(normalizeGenerationInputHints(changed(hints, path, member))).toEqual(UNAVAILABLE)
  })

  // The first two cases have profiles that cannot be used and give the unavailable record; the
  // first protocol has no hints at all and gives undefined.
  it('are not derived from actions, from another model or from the first protocol', () => {
    expect(generationInputHintsFromCapability(capabilityOf(ACTION_PROFILE))).toEqual(UNAVAILABLE)
    expect(generationInputHintsFromCapability(capabilityOf(IMAGE_PROFILE), 'other')).toEqual(UNAVAILABLE)
    expect(generationInputHintsFromCapability({ protocol: 'generation-run-v1' })).toBeUndefined()
  })
})

describe('matching', () => {
  const selection = { specId: 'standard', operation: 'image.generate', referenceRoles: [] }

  // Each request is merged over `selection`, which has no line and so matches a lineId of null.
  // That is why 'fast' finds nothing.
  it.each([
    [{}, { status: 'known', profile: hints.profiles[1] }],
    [{ referenceRoles: ['image_reference'] }, { status: 'known', profile: hints.profiles[0] }],
    [{ referenceRoles: ['first_frame'] }, { status: 'unavailable', reason: 'unsupported' }],
    [{ lineId: 'fast' }, { status: 'unavailable', reason: 'unsupported' }],
  ])('selects the newest profile that takes %j', (request, selected) => {
    expect(selectGenerationInputHints(hints, { ...selection, ...request })).toEqual(selected)
  })

  it('does not guess between equal profiles, or without hints', () => {
    // Both copies of the plain profile accept a request without references. In the first row above
    // that profile therefore qualifies too, and the imagine profile wins only because
    // preferredProfiles narrows the candidates.
    const twins = changed(hints, 'profiles.1', hints.profiles[0])
    expect(selectGenerationInputHints(twins, selection)).toEqual({ status: 'unavailable', reason: 'ambiguous' })
    expect(selectGenerationInputHints(undefined, selection)).toEqual({ status: 'unknown' })
  })

  // `constructor` exists on every plain object, so this row fails if the schema lookup stops
  // testing for own properties. The string '1' shows that values are not converted.
  it.each([
    [{ aspectRatio: 'source', voice: '' }, true],
    [{ stylize: 1.5 }, false],
    [{ imageCount: '1' }, false],
    [{ constructor: 1 }, false],
  ])('judges the parameters %j', (parameters, fits) => {
    expect(generationProfileParametersMatch(IMAGINE_PROFILE, parameters)).toBe(fits)
  })

  // '海' takes three bytes in UTF-8, so ten make 30 bytes and eleven make 33. The blank prompt
  // shows that the controls check answers before the length checks.
  it.each([
    ['海'.repeat(10), undefined],
    ['海'.repeat(11), 'prompt'],
    ['cat --AR 2', 'image-prompt-controls'],
    [' ', 'image-prompt-controls'],
  ])('judges the prompt %j', (prompt, issue) => {
    expect(generationInputTextIssue(IMAGINE_PROFILE, prompt)).toBe(issue)
  })
})

describe('constraints', () => {
  // '😀' takes four bytes: ten fill the 40 bytes exactly, eleven need 44 and hit the byte limit
  // first. Eleven 'a' take only 11 bytes, so the character limit of 10 is what stops them.
  it.each([
    ['😀'.repeat(10), undefined],
    ['😀'.repeat(11), 'byte-limit'],
    ['a'.repeat(11), 'character-limit'],
    ['\ud83d', 'invalid-unicode'],
    ['', 'empty-prompt'],
  ])('count the prompt %j in bytes, then in characters', (prompt, issue) => {
    const promptCharacters = { unit: 'unicode-scalar', max: 10 } as const
    expect(promptConstraintIssue(prompt, { allowEmptyPrompt: false, maxPromptUtf8Bytes: 40, promptCharacters })).toBe(
      issue,
    )
  })

  // The ratio must lie between 1/1 and 2/1. 1000 by 2000 fails upright at 1/2 but passes in
  // orientation 6, where it is shown as 2000 by 1000; 99 by 99 has a valid ratio and fails on size
  // alone.
  it.each([
    [2000, 1000, 1, undefined],
    [1000, 2000, 6, undefined],
    [1000, 2000, 1, 'ratio-limit'],
    [2001, 1000, 1, 'ratio-limit'],
    [4001, 4000, 1, 'pixel-limit'],
    [99, 99, 1, 'dimension-limit'],
    [100, 100, 9, 'invalid-orientation'],
  ])('judge %i by %i in orientation %i upright', (width, height, orientation, issue) => {
    const aspectRatio = { min: { numerator: 1, denominator: 1 }, max: { numerator: 2, denominator: 1 } }
    const geometry = validateImageGeometry({ minWidth: 100, minHeight: 100, aspectRatio }, 'first_frame', 16_000_000)
    expect(imageGeometryIssue(geometry, { width, height, orientation }, 16_000_000)).toBe(issue)
  })
})
