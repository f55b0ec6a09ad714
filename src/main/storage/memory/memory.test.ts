/*
 * Drives the memory storage through the same page requests that the application uses, against a
 * project made for the test, and checks the answers, the loaded bundle and in one case the files
 * themselves. A shared helper registers the channels and wraps loading, saving and promoting; its
 * saves name canvas a, which is why tests load that canvas to see the result. Two tables call the
 * splitting and judging functions directly, since these need no storage.
 */
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { describe, expect, it } from 'vitest'
import { ASSISTANT_WORKSPACE_ID } from '#shared/assistant/scopes/canvas-scope.ts'
import { MEMORY_CHANNELS as CHANNELS, type PromotionRequest } from '#shared/bridge/memory.ts'
import { tryAcquireCanonicalObjects } from '#main/platform/files/file-gate.ts'
import { startStorage, succeeded } from '../grants/testing.ts'
import { projectMemoryPromotionContentIssue } from './promotions.ts'
import { registerMemory } from './register.ts'
import { settingSetEntriesOf } from './setting-set.ts'

function memories() {
  const app = startStorage()
  registerMemory(app)
  const { page, root } = app
  // A refusal carries ok and a bundle does not, so the check narrows the type and turns a refused
  // load into a failing test.
  const load = async (workflowId?: string) => {
    const bundle = await page.request(CHANNELS.loadProjectMemory, root, workflowId)
    if ('ok' in bundle) throw new Error(bundle.error)
    return bundle
  }
  const save = (...candidates: object[]) =>
    page.request(CHANNELS.saveProjectMemoryCandidates, root, { candidates, workflowId: 'a', workflowTitle: '画布' })
  // The request is spread last, so a test can replace any of the valid defaults, such as the
  // workspace, to provoke a refusal.
  const promote = (request: object, folder = root) =>
    page.request(CHANNELS.changeProjectMemoryPromotion, folder, {
      explicitUserAction: true,
      workspaceId: ASSISTANT_WORKSPACE_ID,
      projectId: folder,
      ...request,
    } as PromotionRequest)
  return { ...app, load, save, promote }
}

const SOURCE = { action: 'create', sourceCanvasId: 'a', sourceThreadId: 't', sourceMessageId: 'm' }

describe('a saved statement', () => {
  it('goes where it clearly belongs, and waits for the user when that is nowhere', async () => {
    const { load, save, page, root } = memories()
    const list = {
      type: 'project-setting-set',
      projectSettingSetTarget: 'characters.assets',
      content: '- 老人\n- 船\n- 老人',
    }
    // Six statements go in and five count: the last is blank and is dropped. The one with scope
    // run fits no automatic target, so it is saved as an open candidate and not in a list.
    const saved = await save(
      list,
      { scope: 'project', type: 'preference', content: '冷色调' },
      { content: '先画灯塔', type: 'rule' },
      { scope: 'agent', content: '不要逆光' },
      { scope: 'run', content: '临时', id: 'open' },
      { content: ' ' },
    )
    expect(saved).toMatchObject({ ok: true, savedCount: 5 })
    const { project, workflow, agents, run } = await load('a')
    expect(project).toMatchObject({
      preferences: ['冷色调'],
      projectSettingSet: { characters: { assets: ['老人', '船'] } },
    })
    expect(workflow).toMatchObject({ decisions: ['先画灯塔'] })
    expect(agents.general).toMatchObject({ corrections: ['不要逆光'] })
    expect(run).toMatchObject({
      candidates: expect.arrayContaining([expect.objectContaining({ id: 'open', status: 'candidate' })]),
    })
    const accepted = await page.request(CHANNELS.resolveProjectMemoryCandidate, root, {
      candidateId: 'open',
      action: 'accept',
    })
    // A candidate that names no place goes to the project once the user accepts it, and a type
    // without a list of its own ends in facts.
    expect(accepted).toMatchObject({ ok: true, savedItemCount: 1, targetField: 'facts' })
    expect((await load()).project.facts).toEqual(['临时'])
  })

  it.each([
    [
      'project',
      'projectSettingSet.story.notes',
      { type: 'project-setting-set', projectSettingSetTarget: 'story.notes' },
    ],
    ['project', 'facts', { scope: 'project', type: 'fact' }],
    ['workflow', 'contextNotes', {}],
  ] as const)('is deleted from the %s list %s together with its traces', async (scope, key, fields) => {
    const { load, save, page, root } = memories()
    await save({ ...fields, content: '旧事' })
    // The value has spaces around it on purpose: both the list item and the candidates' content
    // are compared after trimming.
    const request = { scope, key, value: ' 旧事 ', workflowId: 'a' }
    expect(await page.request(CHANNELS.deleteProjectMemoryItem, root, request)).toMatchObject({ deletedCount: 1, key })
    const { run, workflow } = await load('a')
    // Deleting keeps the candidate in both histories, the run's and the canvas's, and marks it
    // there instead of removing it.
    expect(run).toMatchObject({ candidates: [{ status: 'deleted' }] })
    expect(workflow).toMatchObject({ memoryCandidates: [{ status: 'deleted' }] })
  })
})

// A table row becomes one entry of heading and cell pairs, and an empty cell is left out, so 海
// without a colour gives 名：海. Neighbouring text lines join with a space, and a heading is dropped
// unless nothing else is there. 1.五 keeps its number, as no space follows the dot, and a table
// without rows stays plain text.
it.each([
  ['| 名 | 色 |\n|---|---|\n| 灯 | 红 |\n| 海 | |', ['名：灯；色：红', '名：海']],
  ['# 标题\n第一\n第二\n\n1. 三\n2) 四\n1.五', ['第一 第二', '三', '四', '1.五']],
  ['# 标题', ['# 标题']],
  ['|a|\n|---|', ['|a| |---|']],
])('splits %j into entries', (content, entries) => expect(settingSetEntriesOf(content)).toEqual(entries))

// The near misses matter as much as the hits: runIds and env2_create contain a forbidden name but
// are not one. The last row has 889 characters, yet passes, because its 90 spaces count as one:
// 399 + 1 + 400 = 800, while 801 is too long.
it.each([
  ['runId : 1', 'executable-state-forbidden'],
  ['runIds: 1', ''],
  ['用 v2_create_node', 'executable-state-forbidden'],
  ['env2_create', ''],
  ['向左移动 20 PX', 'transient-task-state-forbidden'],
  ['长'.repeat(801), 'content-empty-or-oversized'],
  [`${'长'.repeat(399)}${' '.repeat(90)}${'长'.repeat(400)}`, ''],
])('judges the content %j', (content, issue) => expect(projectMemoryPromotionContentIssue(content)).toBe(issue))

describe('a promoted statement', () => {
  it('can be edited and deleted after the project has another path', async () => {
    const { promote, renameRoot, page } = memories()
    const first = succeeded(await promote({ ...SOURCE, content: '主角怕水' }))
    expect(await promote({ ...SOURCE, content: ' 主角怕水\n' })).toMatchObject({ status: 'duplicate' })
    const { memoryId } = first.item!
    // From here on requests carry the new path as projectId, while the statement was stored under
    // the old one. Its memoryId must still find it.
    const root = renameRoot('新片')
    expect(await promote({ action: 'update', memoryId, content: '主角爱水' }, root)).toMatchObject({
      status: 'updated',
    })
    // The first statement now reads differently, so its former text is no duplicate any more and
    // becomes a second item.
    const again = succeeded(await promote({ ...SOURCE, content: '主角怕水' }, root))
    expect(await page.request(CHANNELS.loadProjectMemory, root)).toMatchObject({
      project: { promotionsV2: [{ content: '主角爱水' }, { memoryId: again.item!.memoryId }] },
    })
    expect(await promote({ action: 'delete', memoryId }, root)).toMatchObject({ status: 'deleted', deletedCount: 1 })
  })

  // Each row spoils one field of an otherwise valid request, so the error can come from that field
  // alone.
  it.each([
    [{ explicitUserAction: 'yes' }, 'explicit-user-action-required'],
    [{ workspaceId: 'other' }, '项目记忆作用域与当前项目不一致。'],
    [{ sourceThreadId: '' }, 'source-invalid'],
    [{ action: 'burn' }, 'promotion-not-found'],
  ])('is refused with %j', async (fields, error) => {
    const { promote } = memories()
    expect(await promote({ ...SOURCE, content: '主角怕水', ...fields })).toMatchObject({ ok: false, error })
  })
})

it('keeps a damaged memory file, and never takes one that it cannot read for an empty one', async () => {
  const { root, save, load } = memories()
  await load()
  const folder = join(root, '.tessary', 'memory')
  writeFileSync(join(folder, 'run.memory.json'), '{"candidates":')
  // A directory in place of the role's file makes reading fail with EISDIR. That is not a missing
  // file, so the error must reach the caller instead of yielding an empty record that would later
  // be written.
  mkdirSync(join(folder, 'agents', 'general.memory.json'))
  await expect(save({ scope: 'agent', content: '慢' })).rejects.toThrow('EISDIR')
  // The failed save stopped before the run's history was touched, so it is this one that meets the
  // damaged file and sets it aside.
  expect(await save({ scope: 'project', content: '慢' })).toMatchObject({ ok: true })
  const kept = readdirSync(folder).find((name) => name.startsWith('run.memory.json.damaged'))
  expect(readFileSync(join(folder, kept!), 'utf8')).toBe('{"candidates":')
})

it('has no project memory for another folder, and says when the project is busy', async () => {
  const { base, root, page, save } = memories()
  expect(await page.request(CHANNELS.loadProjectMemory, base)).toMatchObject({
    bundle: null,
    status: 'not-project-scope',
  })
  // The test holds the project's gate itself, so the save finds it taken. It is released before
  // the assertion, so a failing one does not leave the project locked.
  const held = tryAcquireCanonicalObjects([root])
  const answer = await save({ content: '慢' })
  held?.release()
  expect(answer).toEqual({ ok: false, error: '项目正在处理另一项文件操作，请稍后重试。', savedCount: 0 })
})

it('keeps what the user told their own assistant, by what it is about', async () => {
  const { page } = memories()
  const batch = (...contents: string[]) => ({
    candidates: contents.map((content) => ({ scope: 'application', content, id: content })),
  })
  // 风格模型 has words of two lists, and the model list wins because it is tried first. MODEL in
  // capitals matches no pattern, as they are case-sensitive, and falls to preferences, where the
  // repeated one is stored once.
  await page.request(CHANNELS.savePersonalMemoryCandidates, batch('风格模型', '柔和画面', 'MODEL', 'MODEL'))
  const memory = async () => (await page.request(CHANNELS.loadPersonalMemory)).memory
  expect(await memory()).toMatchObject({
    modelPreferences: ['风格模型'],
    aestheticPreferences: ['柔和画面'],
    preferences: ['MODEL'],
  })
  const change = { key: 'preferences', value: '新的', sourceValues: ['MODEL'] } as const
  expect(await page.request(CHANNELS.updatePersonalMemoryItem, change)).toMatchObject({ updatedCount: 1 })
  const gone = { key: 'aestheticPreferences', value: '柔和画面' } as const
  expect(await page.request(CHANNELS.deletePersonalMemoryItem, gone)).toMatchObject({ deletedCount: 1 })
  const { preferences, aestheticPreferences, candidates } = await memory()
  expect([preferences, aestheticPreferences]).toEqual([['新的'], []])
  expect(candidates.find(({ id }) => id === '柔和画面')).toMatchObject({ status: 'deleted' })
})
