/*
 * Checks how parameters written at the end of a prompt are parsed, moved into the draft and
 * limited by the model's profile. The tables pin the exact user-facing sentences, so rewording one
 * means changing it here too.
 */
import { expect, it } from 'vitest'
import { testNode } from '#shared/canvas/testing.ts'
import { IMAGINE_PROFILE } from '#shared/models/protocols/testing.ts'
import { checkImageComposerSettings, readImageComposerDraft } from './image-draft.ts'
import {
  applyMidjourneyPromptParameters,
  parseMidjourneyPromptParameters,
  type ControlsProfile,
} from './prompt-parameters.ts'

/**
 * Narrows the ratios to two values; the refusals of 7:1 and 4:3 below rest on this list.
 */
const PROFILE: ControlsProfile = {
  ...IMAGINE_PROFILE,
  parameterSchema: {
    ...IMAGINE_PROFILE.parameterSchema,
    aspectRatio: { type: 'enum', values: ['1:1', '16:9'], default: '1:1' },
  },
}

// Names and booleans are read regardless of case, and a matching version is accepted but leaves no
// parameter. When --s and --stylize name the same field, the later 20 wins over 10.
it.each([
  ['猫 --ar 16:9 --raw', { aspectRatio: '16:9', raw: true }],
  ['猫 --RAW FALSE --v 8.2', { raw: false }],
  ['猫 --s 10 --stylize=20 --seed -1', { stylize: 20, seed: -1 }],
])('reads %s', (text, parameters) => {
  expect(parseMidjourneyPromptParameters(text, PROFILE)).toEqual({ kind: 'valid', body: '猫', parameters, issue: '' })
})

// A refusal returns the whole text as body and no parameters, so nothing is half applied. The
// --constructor row makes sure that a name inherited by plain objects is not taken for a known
// parameter.
it.each([
  ['猫 -- ', 'MJ 参数尚未填写完整，例如 --ar 16:9。'],
  [' --raw'.repeat(33), 'MJ 参数输入过长，请减少参数后再试。'],
  ['猫 --constructor', '当前模型不支持参数 --constructor，请移除该参数。'],
  ['猫 --v 7', '提示词版本与当前 MJ 8.2 不一致，请删除 --v 或选择对应模型。'],
  ['猫 --iw 1', '参数 --iw 需要参考图，请连接可用图片后再设置参考强度。'],
  ['--s 10 一只猫', '参数 --s 需要一个数字；画面描述请写在参数之前。'],
  ['猫 --c 2.5', '参数 --c 的范围是 0–100，最多 0 位小数。'],
  ['猫 --ar 7:1', '参数 --ar 的可用值：1:1、16:9。'],
])('refuses %s', (text, issue) => {
  expect(parseMidjourneyPromptParameters(text, PROFILE)).toEqual({ kind: 'invalid', body: text, parameters: {}, issue })
})

it('moves parameters into the draft, keeps the reference notes and archives the prompt once', () => {
  // The first line is a seeded reference note that happens to contain --style. It must stay in the
  // prompt and not be read as a parameter, while the --ar after it is moved out.
  const prompt = '甲：参考 --style\n猫 --ar 16:9'
  const { data } = testNode('image', 'a', { data: { prompt, referencePromptSeededText: { a: '甲：参考 --style' } } })
  const apply = (mjPromptOriginal?: string) =>
    applyMidjourneyPromptParameters(readImageComposerDraft(data), { ...data, mjPromptOriginal }, PROFILE)
  expect(apply()).toMatchObject({
    draft: { prompt: '甲：参考 --style\n猫', aspectRatio: '16:9', aspectRatioAuthority: 'explicit' },
    archive: { mjPromptOriginal: prompt },
  })
  // An original that is already archived is kept: the empty archive leaves the earlier text in
  // place.
  expect(apply('更早的').archive).toEqual({})
})

// Each row breaks one rule over a valid 1:1 ratio: a parameter without a rule, a chaos one above
// its maximum of 100, an unlisted ratio, and a saved value with no profile.
it.each([
  [PROFILE, { imageWeight: 1 }, '参考强度需要参考图'],
  [PROFILE, { chaos: 101 }, '参数超出当前模型允许范围'],
  [PROFILE, { aspectRatio: '4:3' }, '不支持已保存的比例'],
  [undefined, { chaos: 1 }, '尚未开放已保存的 MJ 参数'],
])('blocks saved settings that the model does not take (%#)', (profile, data, sentence) => {
  const draft = readImageComposerDraft(testNode('image', 'a', { data: { aspectRatio: '1:1', ...data } }).data)
  expect(checkImageComposerSettings(profile, draft, '猫')).toContain(sentence)
})
