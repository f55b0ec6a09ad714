/*
 * Runs assistant actions against a small film canvas and checks what each one does to nodes,
 * edges, groups and outside effects. `openFilm` gives each test its own facade, whose `run` takes
 * the user's message together with the action, and whose `canvas` reads the present state. The
 * tables `CHANGES` and `BAD` feed two parametrised tests: the first expects one verified, undoable
 * change, the second a refusal that leaves the canvas equal. The remaining tests cover effects
 * outside the canvas, questions back to the user, batches, and asset groups built from a table
 * row.
 */
import { describe, expect, it } from 'vitest'
import { verifyReceiptCurrent } from '#shared/canvas/assistant/receipt-check.ts'
import type { AssistantCanvasAction } from '#shared/canvas/assistant/types.ts'
import { normalizeCanvasDraft } from '#shared/canvas/draft/canvas-draft.ts'
import { framesIntersect } from '#shared/canvas/layout/frames.ts'
import { measureDraftNodeFrame } from '#shared/canvas/nodes/size-policies.ts'
import type { CanvasResourceItem } from '#shared/canvas/resources/resource-item.ts'
import { buildProjectFileResourceItem } from '#shared/canvas/resources/placed-items.ts'
import { createTemplateTableData } from '#shared/canvas/table/templates.ts'
import { testEdge, testGroup, testNode } from '#shared/canvas/testing.ts'
import { testFacade } from '../../facade/testing.ts'

const characters = createTemplateTableData('character-assets')
/**
 * Picks column ids by position: the first column holds the name, the sixth the voice. A change in
 * the template's column order would put 林雨 and 低沉 into the wrong cells of `film`.
 */
const [nameId, , , , , voiceId] = characters.columns.map(({ id }) => id)
/**
 * The actions name nodes by kind and order within the kind: `outline` is 文本1, `b` is 文本2, `poster`
 * is 图片1, `cast` is 表格1. Inserting a node before one of the same kind therefore shifts the names
 * used in the tables below.
 */
const film = [
  testNode('text', 'outline', { data: { text: '雨夜，林雨在车站等人。' } }),
  testNode('image', 'poster', { x: 700, data: { prompt: '海报' } }),
  testNode('video', 'clip', { x: 1400 }),
  testNode('document', 'notes', { y: 900, data: { text: '角色设定' } }),
  testNode('table', 'cast', {
    x: 700,
    y: 900,
    data: {
      ...characters,
      rows: [{ id: 'row-1', cells: { [nameId!]: '林雨', [voiceId!]: '低沉' } }, ...characters.rows.slice(1)],
    },
  }),
  testNode('text', 'b', { x: 2100 }),
  testNode('text', 'c', { x: 2100, y: 600 }),
]
/**
 * Both file names contain "rain", so the full name "rain.png" finds one file while "rain" alone
 * fits two. The question test further down depends on that.
 */
const files = ['rain.png', 'rain-loud.mp3'].map((fileName, index) =>
  buildProjectFileResourceItem({
    id: `file-${index}`,
    path: `/film/${fileName}`,
    fileName,
    kind: index === 0 ? 'image' : 'audio',
  }),
) as CanvasResourceItem[]

/**
 * The edge from `cast` starts at the output of `row-1`, so it hangs on that row and not just on
 * the table. The group holds the last two nodes, `b` and `c`, which `slice(5)` takes from `film`;
 * nodes added to the end of `film` would join it.
 */
const openFilm = () =>
  testFacade(
    {
      nodes: film,
      edges: [testEdge('outline', 'poster'), testEdge('cast', 'clip', 'v2-table-row-output:row-1')],
      groups: [testGroup('pair', film.slice(5))],
    },
    files,
  )

/**
 * Each entry pairs a message with the action that the reply carries. Every action here must really
 * alter the draft, because the test expects a mutation count of 1; one that finds its goal already
 * met does not belong in this list.
 */
const CHANGES: readonly (readonly [string, AssistantCanvasAction])[] = [
  ['请整理画布', { type: 'v2_arrange_canvas' }],
  ['请把视频1连接到图片1', { type: 'v2_connect_nodes', from: '文本2', to: '视频1' }],
  ['请断开文本1和图片1的连线', { type: 'v2_disconnect_nodes', from: '图片1', to: '文本1' }],
  ['请把图片1向右移动', { type: 'v2_move_node', node: '图片1', deltaX: 40, deltaY: 0 }],
  ['请新建一个图片节点', { type: 'v2_create_node', kind: 'image', prompt: '车站', connectFrom: '文本1' }],
  ['请复制图片1', { type: 'v2_duplicate_node', node: '图片1' }],
  ['请修改图片1的提示词', { type: 'v2_update_node', node: '图片1', prompt: '雨夜的车站' }],
  ['请把资料1的正文写入文本2', { type: 'v2_transfer_node_text', from: '资料1', to: '文本2', mode: 'overwrite_text' }],
  [
    '请创建一个分镜表',
    { type: 'v2_create_table_node', templateId: 'shot-list', rows: [{ 镜号: '1', 画面内容: '雨' }] },
  ],
  [
    '请更新表格',
    { type: 'v2_update_table_rows', table: '表格1', mode: 'replace-confirmed', rows: [{ 角色名称: '周远' }] },
  ],
  ['请从第1行创建资产组', { type: 'v2_create_asset_group_from_table_row', table: '表格1', row: '第1行' }],
  ['请把编组1分类为角色', { type: 'v2_update_group_category', group: '编组1', category: 'character' }],
  ['请把素材 rain.png 导入画布', { type: 'v2_import_resource', resource: 'rain.png' }],
]

/**
 * The third item is a piece of the text shown to the user, matched with `toContain`, so the
 * wording around it may change freely. The entry for row 3 works because the template leaves that
 * row empty: the row is found, but it has nothing to build a group from.
 */
const BAD: readonly (readonly [string, AssistantCanvasAction, string])[] = [
  ['请连接', { type: 'v2_connect_nodes', from: '图片1', to: '图片1' }, '连接到自己'],
  ['请连接', { type: 'v2_connect_nodes', from: '图片1', to: '资料1' }, '素材和资料只能作为上游参考'],
  ['请断开图片1和视频1的连线', { type: 'v2_disconnect_nodes', from: '图片1', to: '视频1' }, '没有连线'],
  ['请修改图片1', { type: 'v2_update_node', node: '图片1', modelId: '不存在的模型' }, '不支持模型 不存在的模型'],
  ['请修改图片1', { type: 'v2_update_node', node: '图片1', aspectRatio: '7:5' }, '不支持比例 7:5'],
  ['请修改资料1', { type: 'v2_update_node', node: '资料1', text: '新' }, '没有可以这样修改的内容'],
  ['请修改视频1', { type: 'v2_update_node', node: '视频1', presetId: 'character-four-view' }, '不能应用人物角色四视图'],
  ['请更新表格', { type: 'v2_update_table_rows', table: '表格1', mode: 'update', rows: [{ 海拔: '9' }] }, '对不上'],
  ['请从第3行创建资产组', { type: 'v2_create_asset_group_from_table_row', table: '表格1', row: '3' }, '还没有内容'],
  [
    '请把编组7分类为角色',
    { type: 'v2_update_group_category', group: '编组7', category: 'character' },
    '没有找到“编组7”',
  ],
  ['请把素材导入画布', { type: 'v2_import_resource', resource: '不存在' }, '没有找到“不存在”'],
]

describe('an action of a reply', () => {
  it.each(CHANGES)('%s: proven on the canvas, also after a reload, and taken back by one undo', (message, action) => {
    const { canvas, run, session, undo } = openFilm()
    const before = canvas()
    const result = run(message, action)
    expect(result).toMatchObject({ outcome: 'verified', mutationCount: 1, receipt: { status: 'verified' } })
    // The trip through JSON imitates saving and loading: values that JSON cannot hold disappear,
    // and normalising rebuilds the draft. The receipt has to match that rebuilt draft too, not
    // just the one in memory.
    const reopened = normalizeCanvasDraft(JSON.parse(JSON.stringify(session.readDraft())))
    expect(verifyReceiptCurrent(reopened, result.receipt!)).toMatchObject({ reason: 'current' })
    undo()
    // A group that was moved keeps the time of its last change.
    expect(canvas()).toMatchObject(before)
  })

  // Each case gives the effect's name and the exact arguments it must receive. Files are passed on
  // under the id `project:file-0`, whether the action named them by file name or as 资源1.
  it.each([
    ['请选中图片1', { type: 'v2_select_node', node: '图片1', focus: true }, 'selectNode', ['poster', true]],
    ['请生成图片1', { type: 'v2_run_node', node: '图片1' }, 'startGeneration', ['poster']],
    [
      '请收藏素材 rain.png',
      { type: 'v2_set_resource_favorite', resource: 'rain.png', favorite: true },
      'setResourceFavorite',
      ['project:file-0', true],
    ],
    [
      '请给素材 rain.png 添加标签',
      { type: 'v2_update_resource_metadata', resource: '资源1', tags: ['雨'] },
      'updateResourceMetadata',
      ['project:file-0', { tags: ['雨'] }],
    ],
  ] as const)('%s: reaches what lies outside the canvas once', (message, action, effect, given) => {
    const { canvas, effects, run } = openFilm()
    const before = canvas()
    expect(run(message, action as AssistantCanvasAction)).toMatchObject({ outcome: 'verified', mutationCount: 0 })
    // Comparing the whole list of calls proves two things at once: the arguments are right, and
    // there was no second call.
    expect(effects[effect].mock.calls).toEqual([given])
    expect(canvas()).toEqual(before)
  })

  it.each(BAD)('%s %o: changes nothing and says why', (message, action, why) => {
    const { canvas, run } = openFilm()
    const before = canvas()
    const result = run(message, action)
    expect(result).toMatchObject({ outcome: 'blocked', mutationCount: 0 })
    expect(result.visibleBody).toContain(why)
    // `toEqual` is stricter here than the `toMatchObject` used after an undo: a refused action may
    // not even touch a timestamp.
    expect(canvas()).toEqual(before)
  })

  it('asks which file was meant, and takes the answer', () => {
    const { canvas, run, take } = openFilm()
    // "rain" fits both files, so nothing is imported yet and the run waits with one button for
    // each file. The following `take` answers with 资源2, and only then does the canvas grow by one
    // node.
    const result = run('请把素材导入画布', { type: 'v2_import_resource', resource: 'rain' })
    expect(result).toMatchObject({ outcome: 'waiting', quickActions: [{ label: '资源1' }, { label: '资源2' }] })
    expect(take('资源2', '好的。').outcome).toBe('verified')
    expect(canvas().nodes).toHaveLength(film.length + 1)
  })

  it('puts the new nodes of one batch side by side', () => {
    const { canvas, run, undo } = openFilm()
    const result = run(
      '请新建一个图片节点和一个视频节点，并连接',
      { type: 'v2_create_node', kind: 'image', prompt: '车站' },
      { type: 'v2_create_node', kind: 'video', prompt: '列车进站', connectFrom: '文本1' },
    )
    expect(result.outcome).toBe('verified')
    // New nodes are appended in the order of their actions, so the last two are the image and then
    // the video.
    const [image, video] = canvas().nodes.slice(-2)
    expect(canvas().edges.at(-1)).toMatchObject({ source: 'outline', target: video!.id })
    expect(video!.position.x).toBeGreaterThan(image!.position.x)
    // One undo takes back both creations: from nine nodes to the seven of `film`.
    undo()
    expect(canvas().nodes).toHaveLength(film.length)
  })

  it('makes a new node the current one, so that the next step can run it', () => {
    const { canvas, effects, run } = openFilm()
    run('请新建一个图片节点并生成', { type: 'v2_create_node', kind: 'image', prompt: '车站' })
    // This is a second, separate run. `selected` finds the new image only if the first run left it
    // selected.
    run('请新建一个图片节点并生成', { type: 'v2_run_node', node: 'selected' })
    expect(effects.startGeneration.mock.calls).toEqual([[canvas().nodes.at(-1)!.id]])
  })

  it('replaces rows together with their links', () => {
    const { canvas, run } = openFilm()
    run('请更新表格', {
      type: 'v2_update_table_rows',
      table: '表格1',
      mode: 'replace-confirmed',
      rows: [{ 角色名称: '周远' }],
    })
    // Replacing the rows removes `row-1`, and the edge that started at its output has to go with
    // it. The edge between `outline` and `poster` has nothing to do with the table and stays.
    expect(canvas().edges).toEqual([testEdge('outline', 'poster')])
  })

  it('builds the asset group of a row beside its table, and leaves what is locked in place', () => {
    const { canvas, run } = openFilm()
    // The row is named by its content here, while the entry in `CHANGES` names it by number. Both
    // ways have to reach the same row.
    run('请从第1行创建资产组', { type: 'v2_create_asset_group_from_table_row', table: '表格1', row: '林雨' })
    const group = canvas().groups.at(-1)!
    // Reads the canvas anew on every call, so the members can be compared before and after the
    // arrangement. `group` itself is a snapshot, but its ids do not change.
    const membersNow = () => canvas().nodes.filter(({ id }) => group.nodeIds.includes(id))
    const members = membersNow()
    expect(group).toMatchObject({ title: '林雨', category: 'character', locked: true })
    expect(members).toMatchObject([
      { data: { displayName: '林雨 · 角色四视图', generationPreset: { filledVariables: { name: '林雨' } } } },
      { data: { displayName: '林雨 · 声音参考', prompt: '低沉' } },
    ])
    const frames = canvas().nodes.map((each) => measureDraftNodeFrame(each))
    // Compares each pair once, since `slice(at + 1)` leaves out the frame itself and those already
    // handled. The old nodes are included, so the new group may not cover them either.
    const overlaps = () => frames.flatMap((a, at) => frames.slice(at + 1).filter((b) => framesIntersect(a, b)))
    expect(overlaps()).toEqual([])
    run('请整理画布', { type: 'v2_arrange_canvas' })
    expect(membersNow()).toEqual(members)
    // 图片2 is the image that the asset group brought in, `poster` being 图片1. It cannot be moved
    // because its group was created locked.
    const held = run('请移动图片2', { type: 'v2_move_node', node: '图片2', deltaX: 8, deltaY: 0 })
    expect(held.visibleBody).toContain('已锁定')
  })
})
