/*
 * Checks the functions below the actions directly, without a facade: settings patches fitted to a
 * model, presets, writes to table rows, row numbers and the arrangement by kind. Models and tables
 * are built in place, so each expected value can be worked out from the fixtures. Several checks
 * use `toBe`, because returning the same object is how these functions say that nothing changed.
 */
import { describe, expect, it } from 'vitest'
import { createTemplateTableData } from '#shared/canvas/table/templates.ts'
import { testGroup, testNode } from '#shared/canvas/testing.ts'
import { catalogModel } from '#shared/generation/requests/testing.ts'
import { arrangeCanvasByKind } from './arrangement.ts'
import { applyImagePresetUpdate, applyNodeUpdatePatch, nodeUpdateSummary } from './node-updates.ts'
import { applyTableRows, parseTableRowIndex } from './table-rows.ts'
import {
  normalizeAudioUpdatePatch,
  normalizeImageUpdatePatch,
  normalizeVideoUpdatePatch,
  type NodeUpdatePatch,
} from './update-patches.ts'

const change = (fields: Partial<NodeUpdatePatch>): NodeUpdatePatch => ({ type: 'v2_update_node', node: '', ...fields })

describe('settings of an update', () => {
  // The three specs differ just where the tests look: `wide` and `tall` share no ratio, `still`
  // shares 9:16 and 8 seconds with `tall`, and only `tall` supports sound.
  const wide = { id: 'wide', supportedAspectRatios: ['16:9', '4:3'] }
  const tall = {
    id: 'tall',
    label: '竖版 2K',
    supportedAspectRatios: ['9:16'],
    durationOptions: [5, 8],
    audioSupported: true,
  }
  const still = { id: 'still', supportedAspectRatios: ['16:9', '9:16'], durationOptions: [8, 12] }
  // In each list the second model, `other`, lacks the spec that the test node starts with.
  // Switching to it forces a new spec and a fresh look at ratio and duration.
  const models = {
    image: [catalogModel([wide, tall]), catalogModel([tall], { id: 'other', isDefault: false })],
    video: [catalogModel([tall, still]), catalogModel([still], { id: 'other', isDefault: false })],
    audio: [catalogModel([{ id: 'voice' }])],
  }
  const image = testNode('image', 'a', { data: { modelId: 'model', specId: 'wide', aspectRatio: '4:3' } })
  const video = testNode('video', 'v', {
    data: { modelId: 'model', specId: 'tall', aspectRatio: '9:16', durationId: '8s' },
  })

  // Each case holds what is asked and what must remain of it. Moving from `wide` to `tall` turns
  // 4:3 into 9:16, the one ratio that `tall` has. An unknown model takes the requested ratio down
  // with it, yet the prompt survives because it depends on no model.
  it.each([
    ['a ratio that the spec offers', { aspectRatio: '16:9' }, { aspectRatio: '16:9' }],
    ['a ratio that it does not', { aspectRatio: '9:16' }, {}],
    [
      'a spec, with a ratio that fits it',
      { specId: 'tall' },
      { specId: 'tall', resolution: 'tall', aspectRatio: '9:16' },
    ],
    ['a spec by its label', { resolution: '竖版 2k' }, { specId: 'tall' }],
    ['another model', { modelId: 'other' }, { modelId: 'other', specId: 'tall', aspectRatio: '9:16' }],
    ['an unknown model', { modelId: 'gone', aspectRatio: '16:9', prompt: '雨' }, { prompt: '雨' }],
    ['an unknown line', { lineId: 'gone', specId: 'tall' }, {}],
    ['no line', { lineId: '' }, { lineId: undefined }],
  ])('image: %s', (_name, asked, expected) => {
    const patch = normalizeImageUpdatePatch(image, change(asked), models)
    expect(patch).toMatchObject(expected)
    // `toMatchObject({})` accepts any patch, so a case that expects nothing needs this stricter
    // comparison with an empty change.
    if (Object.keys(expected).length === 0) expect(patch).toEqual(change({}))
  })

  // `still` offers 8 and 12 seconds, so a clip of 8s keeps its duration when the model changes.
  // Sound is switched off for a spec without it, even though the request asked for it.
  it.each([
    [
      'another model keeps the duration that it offers too',
      { modelId: 'other' },
      { durationId: '8s', aspectRatio: '9:16' },
    ],
    ['a duration without its unit', { durationId: '5' }, { durationId: '5s' }],
    ['sound where the spec has none', { specId: 'still', generateAudio: true }, { generateAudio: false }],
  ])('video: %s', (_name, asked, expected) => {
    expect(normalizeVideoUpdatePatch(video, change(asked), models)).toMatchObject(expected)
  })

  it('go to the node in its own form', () => {
    const audio = testNode('audio', 's', { data: { modelId: 'model' } })
    const patch = normalizeAudioUpdatePatch(audio, change({ specId: 'voice', prompt: '雨声' }), models)
    expect(patch).toEqual(change({ specId: 'voice', prompt: '雨声' }))
    // The audio rules leave a patch for an image node alone and hand back the same object.
    expect(normalizeAudioUpdatePatch(image, patch, models)).toBe(patch)
    // A title of spaces counts as no change, so the node itself is returned and not a copy.
    expect(applyNodeUpdatePatch(image, change({ title: '  ' }))).toBe(image)
    // `toEqual` overlooks keys whose value is undefined, so it does not matter whether `lineId` is
    // removed or merely cleared.
    expect(
      applyNodeUpdatePatch({ ...image, data: { ...image.data, lineId: 'x' } }, change({ lineId: '' })).data,
    ).toEqual(image.data)
    const told = nodeUpdateSummary('视频节点', change({ aspectRatio: '16:9', durationId: '5s', generateAudio: false }))
    expect(told).toBe('已更新视频节点：比例 16:9，时长 5ss，音频关闭。')
  })

  it('a preset keeps the words of the user, and is applied once', () => {
    const node = testNode('image', 'a', { data: { ...image.data, prompt: '红色风衣' } })
    const apply = (target: typeof node) =>
      applyImagePresetUpdate(change({ presetId: 'character-four-view' }), target, '图片1', models)
    const first = apply(node)
    expect(first).toMatchObject({ status: 'applied', node: { data: { aspectRatio: '16:9' } } })
    // The preset's text comes first and the user's words end the prompt. `[^]*` also matches line
    // breaks, which a dot would not.
    expect((first.node as typeof node).data.prompt).toMatch(/四视图[^]*红色风衣$/)
    // Applying the preset to its own result has to be recognised; otherwise its text would pile up
    // in the prompt.
    expect(apply(first.node as typeof node).status).toBe('unchanged')
  })
})

describe('table rows', () => {
  const table = createTemplateTableData('character-assets')
  const [name, look] = table.columns.map(({ id }) => id)
  // One filled row is followed by the template's two empty ones, which shows whether a write uses
  // empty rows before it adds new ones.
  const filled = {
    ...table,
    cellRefs: { 'row-1': { [name!]: { kind: 'group' as const, groupId: 'g' } } },
    rows: [{ id: 'row-1', cells: { [name!]: '林雨', [look!]: '短发' } }, ...table.rows.slice(1)],
  }
  // The conditional type drops the first parameter of `applyTableRows`, as the table is always
  // `filled`. Rows are printed as name/look; a missing cell would show up as "undefined", so the
  // expected values also require empty cells to exist.
  const rowsAfter = (...write: Parameters<typeof applyTableRows> extends [unknown, ...infer Rest] ? Rest : never) =>
    applyTableRows(filled, ...write).data.rows.map(({ cells }) => `${cells[name!]}/${cells[look!]}`)

  // Appending uses up the two empty rows and adds only 石头 as a fourth. Updating ignores the blank
  // name, so 林雨 stays, and puts row 9 of a three-row table at the end. Replacing drops the input
  // that has no matching column.
  it.each([
    ['append', [{ 名称: '周远' }, { name: '白露' }, { 角色: '石头' }], ['林雨/短发', '周远/', '白露/', '石头/']],
    [
      'update',
      [
        { row: '林雨', 外貌: '长发', 角色名称: ' ' },
        { row: '第9行', 角色名称: '周远' },
      ],
      ['林雨/长发', '/', '/', '周远/'],
    ],
    ['replace-confirmed', [{ 角色名称: '周远' }, { 海拔: '9' }], ['周远/']],
  ] as const)('%s', (mode, input, expected) => {
    expect(rowsAfter(input, mode)).toEqual(expected)
  })

  it('fill a new shot list from its first row', () => {
    const { data } = applyTableRows(createTemplateTableData('shot-list'), [{ 画面内容: '雨' }, { 镜号: '7' }], 'append')
    // The shot numbers that the template brings along do not make a row count as filled. The first
    // input keeps number 1, the second overwrites 2 with 7, and the third row is not touched.
    expect(data.rows.map(({ cells }) => Object.values(cells).join(''))).toEqual(['1雨', '7', '3'])
  })

  it('stay as they are when nothing fits their columns', () => {
    // Even a confirmed replacement must not empty the table when none of its input can be used.
    const write = applyTableRows(filled, [{ 海拔: '9' }], 'replace-confirmed')
    expect(write).toEqual({ changedCount: 0, skippedCount: 1, data: filled })
  })

  // Chinese numerals are read by tens and units: 二十三 is 2 × 10 + 3. The result counts from 1,
  // which leaves 0 free to mean that the text is no row number, as with 二三 or a name.
  it.each([
    ['第12行', 12],
    ['row-3', 3],
    ['第 两 行', 2],
    ['十', 10],
    ['十一', 11],
    ['二十', 20],
    ['二十三', 23],
    ['十十', 20],
    ['二三', 0],
    ['林雨', 0],
  ])('%s is row %i', (text, row) => {
    expect(parseTableRowIndex(text)).toBe(row)
  })
})

it('arranges by kind, with groups as one', () => {
  const [a, b, note, image] = [
    testNode('text', 'a', { x: 3000, y: 40 }),
    testNode('video', 'b', { x: 3600, y: 300 }),
    testNode('text', 'note', { x: 900, y: 500 }),
    testNode('image', 'image', { x: 100, y: 900 }),
  ]
  const group = testGroup('pair', [a!, b!])
  const { nextGroups, nextNodes } = arrangeCanvasByKind([a!, b!, note!, image!], [group])
  const [movedA, movedB, movedNote, movedImage] = nextNodes.map(({ position }) => position)
  // The distances from before the move, 3600 - 3000 and 300 - 40, have to survive, since the group
  // moves as one.
  expect([movedB!.x - movedA!.x, movedB!.y - movedA!.y]).toEqual([600, 260])
  expect(nextGroups[0]!.bounds).toMatchObject({ width: group.bounds.width })
  expect(movedNote!.x).toBeGreaterThan(movedB!.x)
  expect(movedImage!.x).toBeGreaterThan(movedNote!.x)
  // A second run finds everything in place and returns the very same array, so the arrangement is
  // stable.
  expect(arrangeCanvasByKind(nextNodes, nextGroups).nextNodes).toBe(nextNodes)
  expect(arrangeCanvasByKind([note!], []).nextNodes).toEqual([note])
})
