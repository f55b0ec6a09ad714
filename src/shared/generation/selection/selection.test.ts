/*
 * Checks how stored image, audio and video choices survive changes in the catalogue. Small
 * builders create models with one spec and, where needed, one input profile, which then pass
 * through the real resolvers and checks. Most cases start from a valid stored choice and change
 * one thing, so the expected message or value can be traced to that change. The stored ids have to
 * match those the fixtures produce.
 */
import { describe, expect, it } from 'vitest'
import { normalizeModelConfig } from '#shared/models/cloud/model-pool.ts'
import { checkRequiredReferenceSlots, checkVideoReferenceAdmission } from '../capabilities/video-references.ts'
import { listPageCatalogModels } from '../catalog/page-catalog.ts'
import { generationInputHintsFromCapability } from '#shared/models/inputs/input-hints.ts'
import { catalogModel } from '../requests/testing.ts'
import { IMAGE_PROFILE } from '#shared/models/protocols/testing.ts'
import { checkAudioFormatOptions, checkAudioTextLimits } from './audio-profile.ts'
import { resolveAudioNodeSelection } from './audio-selection.ts'
import { findUniqueImageReferenceCount, resolveImageNodeSelection } from './image-selection.ts'
import { applyVideoCapabilityOption, resolveVideoNodeSelection } from './video-selection.ts'

/**
 * The first value doubles as the default, so the order of the arguments matters.
 */
const choices = (...values: unknown[]) => ({ type: 'enum', values, default: values[0] })
const linked = (...kinds: ('image' | 'video' | 'audio')[]) => kinds.map((kind) => ({ kind }))

/**
 * Overlays the given fields on IMAGE_PROFILE and runs the result through
 * generationInputHintsFromCapability, so the hints have the shape the resolvers expect. Fields
 * that are not overridden, such as limits, come from IMAGE_PROFILE.
 */
function modelWithProfile(profile: object, spec: object = {}) {
  const capability = { protocol: 'generation-run-v2', revision: 'r', inputProfiles: [{ ...IMAGE_PROFILE, ...profile }] }
  return catalogModel([{ id: 'standard', ...spec }], {
    generationInputHints: generationInputHintsFromCapability(capability),
  })
}

// Without preferences the flag stays undefined, which makes the catalogue unmanaged. With
// preferences that do not mention the model the flag is false: managed, and hidden.
it.each([
  [undefined, undefined],
  [{ version: 2 }, false],
])('flags the models of a pool with the preferences %j as visible: %s', (preferences, nodeVisible) => {
  const { pool } = normalizeModelConfig({
    pool: { items: [{ id: 'a', model: 'a', capability: 'image', accessType: 'cloud' }], preferences },
  })
  expect(listPageCatalogModels({ pool }, 'image').map((model) => model.nodeVisible)).toEqual([nodeVisible])
})

describe('an image choice', () => {
  // 2:1 is deliberately outside RATIO_ORDER, which the sorting check below relies on.
  const model = modelWithProfile({ parameterSchema: { aspectRatio: choices('4:3', '1:1', '2:1') } })
  const stored = { modelId: 'model', specId: 'standard', aspectRatio: '1:1' }

  it.each([
    [{ modelId: 'gone' }, '原图片模型暂不可用，请重新选择。'],
    [{ specId: 'gone' }, '原图片规格暂不可用，请重新选择。'],
    [{ aspectRatio: '21:9' }, '原图片比例暂不可用，请重新选择。'],
  ])('with %j is kept and reported', (change, selectionUnavailableMessage) => {
    const selection = { ...stored, ...change }
    // The lost model and the lost spec are reported only because the fixture carries a visibility
    // flag. The lost ratio is reported because the profile lists ratios and 21:9 is not among
    // them.
    expect(resolveImageNodeSelection([model], selection)).toMatchObject({
      selection,
      selectionUnavailableMessage,
      hasRunnableSpec: false,
    })
  })

  it('moves to the default model in a catalogue without visibility flags', () => {
    // Removing the flag is what permits the fallback: the same lost model id now resolves to the
    // one model present, and the stored 1:1 survives because that model offers it.
    const resolved = resolveImageNodeSelection([{ ...model, nodeVisible: undefined }], { ...stored, modelId: 'gone' })
    expect(resolved).toMatchObject({ selection: stored, hasRunnableSpec: true })
    // The unlisted 2:1 sorts at -1, ahead of 1:1 at 0 and 4:3 at 4.
    expect(resolved.aspectOptions.map(({ value }) => value)).toEqual(['2:1', '1:1', '4:3'])
  })

  it('takes as many references as its profile', () => {
    expect(
      [model.generationInputHints, undefined].map((hints) => findUniqueImageReferenceCount(hints, 'standard')),
    ).toEqual([2, undefined])
  })
})

describe('an audio choice', () => {
  it('stores only what its purpose takes', () => {
    // The spec does offer the voice, so its absence from the result is due to the transcribe
    // purpose and not to a missing option.
    const models = [catalogModel([{ id: 'transcribe', audioControls: { voiceOptions: ['warm'] } }])]
    const { selection } = resolveAudioNodeSelection(models, { modelId: 'model', audioVoice: 'warm', audioSpeed: 1 })
    // toEqual ignores keys whose value is undefined, so this does not prove that lineId is absent
    // as a key.
    expect(selection).toEqual({ audioLanguage: 'auto', modelId: 'model', specId: 'transcribe' })
  })

  it('is held against the profile of its purpose', () => {
    const model = modelWithProfile(
      { operation: 'audio.speech', parameterSchema: { format: choices('mp3', 'flac') } },
      { taskTypes: ['content-node.audio.speech'] },
    )
    const query = { model, spec: model.specs[0] }
    // The profile override sets no text limit, so the one in force comes from IMAGE_PROFILE, and
    // eleven characters exceed it.
    expect(checkAudioTextLimits({ ...query, prompt: '字'.repeat(11) })).toContain('正文超过')
    expect(checkAudioTextLimits({ ...query, prompt: ' ' })).toBe('')
    // The stored format is neither mp3 nor flac. It is still expected as a disabled option,
    // although the controls passed in list no formats.
    expect(checkAudioFormatOptions({ ...query, controls: {}, selectedFormat: 'wav' })).toMatchObject({
      blockedMessage: '当前用途不支持已保存的音频格式，请选择MP3、FLAC。',
      controls: { formatOptions: [{ label: 'WAV', disabled: true }] },
    })
  })
})

describe('a video choice', () => {
  // The two exclusions drive the cases below: frame mode rules out audio references, and a video
  // reference rules out generated sound. maxAssets of 1 makes a second video one too many.
  const model = catalogModel([{ id: 'standard', audioSupported: true, durationOptions: [5, 8] }], {
    capabilityProfile: {
      features: ['first_last_frame', 'audio_output'],
      inputSlots: [
        { id: 'first_frame' },
        { id: 'last_frame' },
        { id: 'video', maxAssets: 1 },
        { id: 'audio', maxAssets: 1 },
      ],
      constraints: [
        { type: 'mutually_exclusive', features: ['first_last_frame', 'audio_reference'] },
        { type: 'mutually_exclusive', features: ['video_reference', 'audio_output'] },
      ],
    },
  })
  const stored = { modelId: 'model', specId: 'standard', aspectRatio: '16:9', durationId: '8s', generateAudio: true }
  const FRAMES = { inputMode: 'first_last_frame' }

  // An undefined message in the last column means that the references are admitted.
  it.each([
    [linked('image', 'image'), FRAMES, undefined],
    [linked('image', 'image', 'image'), FRAMES, '首尾帧最多只能使用 2 张图片。'],
    [linked('image', 'audio'), FRAMES, '首尾帧模式下不能同时使用音频参考。'],
    [linked('video'), { generateAudio: true }, '视频参考模式下不能同时开启生成声音。'],
    [linked('video', 'video'), {}, '当前模型的视频参考数量已达上限。'],
    [linked('video'), { inputMode: 'extend_video' }, '当前模型没有声明视频续写能力。'],
    [[{ kind: 'image', issue: 'missing-asset' } as const], {}, '参考素材已经失效，请移除后重新选择。'],
  ])('admits %j with %j unless %s', (referenceItems, selection, message) => {
    expect(checkVideoReferenceAdmission({ model, referenceItems, selection })).toMatchObject(
      message ? { message } : { status: 'allowed' },
    )
  })

  it('offers the frame mode once a picture is linked, and runs it with two', () => {
    const options = { referenceItems: linked('image') }
    // Without a linked picture the request for frame mode leaves the choice unchanged.
    expect(applyVideoCapabilityOption([model], stored, 'first_last_frame')).toEqual(stored)
    expect(applyVideoCapabilityOption([model], stored, 'first_last_frame', options)).toEqual({ ...stored, ...FRAMES })
    // One picture is enough to select the mode but not to run it, so the slot check still asks for
    // the second frame.
    expect(checkRequiredReferenceSlots(model, 'first_last_frame', options.referenceItems)).toBe(
      '首尾帧需要 2 张图片：首帧和尾帧。',
    )
  })

  it('keeps a stored quality on a line whose specs differ in sound', () => {
    // The stored 720p equals none of these ids, so it has to be matched by quality; taking the
    // first spec would jump to 1080p.
    const { specs } = catalogModel([{ id: '1080p-audio' }, { id: '720p-no-audio' }, { id: '720p-audio' }])
    const models = [catalogModel([], { routingMode: 'user_select', lineOptions: [{ id: 'a', name: '甲', specs }] })]
    expect(resolveVideoNodeSelection(models, { ...stored, lineId: 'a', specId: '720p' }).runtimeSpecId).toBe(
      '720p-no-audio',
    )
  })

  it('loses its sound beside a video reference', () => {
    // The stored choice asks for sound, but the linked video triggers the exclusion between
    // video_reference and audio_output.
    const { selection, capabilityOptions } = resolveVideoNodeSelection([model], stored, {
      referenceItems: linked('video'),
    })
    expect(selection.generateAudio).toBe(false)
    expect(capabilityOptions.filter(({ selected }) => selected)).toMatchObject([{ value: 'reference_any' }])
  })

  it('follows a profile that fixes sound and ratio, but keeps the stored ratio', () => {
    // With a single permitted value for each parameter, sound turns off and the stored 8s becomes
    // 5s. The ratio is treated differently: 16:9 stays stored and a message asks the user to
    // change it.
    const parameterSchema = {
      aspectRatio: choices('adaptive'),
      audioEnabled: choices(false),
      durationSeconds: choices(5),
    }
    expect(
      resolveVideoNodeSelection([modelWithProfile({ operation: 'video.generate', parameterSchema })], stored),
    ).toMatchObject({
      canGenerateAudio: false,
      selection: { aspectRatio: '16:9', generateAudio: false, durationId: '5s' },
      referenceCapabilityBlockedMessage: '接入参考图后需选择“自动适配”；已保留你原来设置的比例。',
    })
  })

  it.each([
    ['720p', { hasRunnableSpec: true, selection: { specId: '720p' } }],
    ['1080p', { hasRunnableSpec: false, selectionUnavailableMessage: '原SD2.5型号或规格存在冲突，请重新选择模型。' }],
  ])('on a former line with %s is migrated or blocked', (specId, expected) => {
    // The runtime id marks this model as the standard one, whose accepted specs include 720p but
    // not 1080p. The first row therefore migrates and the second is blocked as a conflict.
    const models = [catalogModel([{ id: '720p' }], { runtimeModelId: 'tessary-sd2.5' })]
    expect(resolveVideoNodeSelection(models, { ...stored, specId, lineId: 'sd2.5-standard' })).toMatchObject(expected)
  })
})
