import { existsSync, mkdirSync, readdirSync, readFileSync, utimesSync } from 'node:fs'
import { join } from 'node:path'
import { beforeEach, expect, it } from 'vitest'
import { temporaryFolder } from '#main/platform/files/testing.ts'
import {
  clampRetainCount,
  clearDeveloperRunDiagnostics,
  saveAgentChatDiagnostic,
  saveCanvasSnapshotDiagnostic,
  saveDeveloperRunDiagnostic,
  saveRendererDiagnostic,
} from './developer-store.ts'
import { redactText } from './redaction.ts'

let meta: string
beforeEach(() => {
  meta = join(temporaryFolder(), '.tessary')
})

const read = (...path: string[]) => readFileSync(join(...path), 'utf8')
const readJson = (...path: string[]) => JSON.parse(read(...path)) as unknown

it('a run is written as a record and as reports of its nodes', () => {
  const { runPath } = saveDeveloperRunDiagnostic(meta, {
    runId: 'a/b:c',
    workflow: { title: '短片' },
    durationMs: 0,
    primaryNodes: [
      { id: 'n1', title: '镜头/一', status: 'blocked', output: 'x'.repeat(130) },
      { id: 'n2', title: '  ', status: 'done', output: ' ' },
    ],
    roleWorkspaces: [{ workspaceKey: 'w', nodes: [{}] }],
  })
  expect(runPath).toBe(join(meta, 'diagnostics/runs/a-b-c'))
  expect(readdirSync(join(runPath, 'nodes'))).toEqual(['01-镜头-一.md', '02-n2.md'])
  expect(readdirSync(join(runPath, 'role-workspaces/01-w'))).toEqual(['01-untitled.md'])
  const summary = read(runPath, 'summary.md')
  expect(summary).toContain(
    '- 耗时：0ms\n\n## 2. 一级画布\n- 节点数：2\n- 已产出：1\n- 阻断：1\n- 空产物已完成节点：1\n',
  )
  expect(summary).toContain('- w：1 节点，0 已产出，0 阻断\n')
  expect(summary.endsWith(`- 阻断：镜头/一 / ${'x'.repeat(120)}\n- 空产物：\n`)).toBe(true)
})

it('no credential stands in what a user sends on, and everything else can still be read', () => {
  const secrets = {
    refreshToken: 'r-secret',
    nested: { maxTokens: 5, cookies: ['c-secret'] },
    message: 'Authorization: Bearer b-secret.x and {"token":"t-secret"}, many tokens',
  }
  const { chatPath } = saveAgentChatDiagnostic(meta, { chatId: 'chat', userMessage: secrets.message, secrets })
  const { eventPath } = saveRendererDiagnostic(meta, {
    eventId: 'event',
    ...secrets,
    a: { b: { c: { d: { e: [1] } } } },
  })
  for (const folder of [chatPath, eventPath]) {
    for (const name of readdirSync(folder)) expect(read(folder, name)).not.toMatch(/-secret/)
  }
  expect(readJson(chatPath, 'chat.json')).toMatchObject({
    userMessage: 'Authorization: Bearer [redacted] and {"token":"[redacted]"}, many tokens',
    secrets: { nested: { maxTokens: 5, cookies: ['[redacted]'] } },
  })
  expect(readJson(eventPath, 'event.json')).toMatchObject({
    nested: { maxTokens: '[redacted]', cookies: '[redacted]' },
    a: { b: { c: { d: { e: '[array:1]' } } } },
  })
})

it.each([
  ['见 https://cdn.example/a.png?Expires=9&Signature=s-secret，再试', '见 https://cdn.example/a.png，再试'],
  [
    '![图](https://cdn.example/a.png?sig=s-secret) 和 [b](https://b.example/)',
    '![图](https://cdn.example/a.png) 和 [b](https://b.example/)',
  ],
  ['at https://user:s-secret@host.example:8080/main.js:12:5', 'at https://host.example:8080/main.js:12:5'],
  ['{"body":"{\\"accessToken\\":\\"s-secret\\"}"}', '{"body":"{\\"accessToken\\":\\"[redacted]"}"}'],
  ['mail a@b.example, 3 tokens', 'mail a@b.example, 3 tokens'],
])('no address opens what it names: %s', (text, kept) => expect(redactText(text)).toBe(kept))

it('the oldest records make room, never the one just written', () => {
  const save = (runId: string) => saveDeveloperRunDiagnostic(meta, { runId }, 2)
  const age = (path: string, days: number) => utimesSync(path, new Date(), new Date(Date.now() - days * 86_400_000))
  age(save('first').runPath, 3)
  age(save('second').runPath, 2)
  age(save('first').runPath, 0)
  expect(save('third').removedRuns).toEqual(['second'])
  // Written again, an old one is the newest.
  age(join(meta, 'diagnostics/runs/first'), 9)
  saveDeveloperRunDiagnostic(meta, { runId: 'first' }, 1)
  expect(readdirSync(join(meta, 'diagnostics/runs'))).toEqual(['first'])
})

it.each([
  [0, 1],
  [250, 100],
  [2.5, 3],
  ['7', 20],
  [null, 20],
])('a retain count of %j keeps %i', (given, kept) => expect(clampRetainCount(given)).toBe(kept))

it('an id names a folder below its category, or the record is refused', () => {
  expect(() => saveDeveloperRunDiagnostic(meta, { runId: '..' })).toThrow('outside diagnostics directory')
  for (const runId of [undefined, ' ', '.']) {
    expect(saveDeveloperRunDiagnostic(meta, { runId }).runPath).toMatch(/runs\/\d{4}-\d\d-\d\dT\d\d-\d\d-\d\d-\d{3}Z$/)
  }
})

it('a snapshot lists 120 nodes and says how many more there are', () => {
  const nodes = Array.from({ length: 121 }, (_, index) => ({ id: `n${index}`, type: index ? 'image' : '' }))
  nodes[0] = { ...nodes[0]!, position: { x: 1, y: 2 }, selected: true, asset: { title: '图' } } as never
  const { snapshotPath } = saveCanvasSnapshotDiagnostic(meta, { nodes, viewport: { x: 0, y: 0, scale: 0 } })
  const summary = read(snapshotPath, 'summary.md')
  expect(summary).toContain('- 视口：x=0 y=0 scale=0\n- 类型分布：unknown 1，image 120\n')
  expect(summary).toContain('- n0 /  @ 1,2 / selected / asset=图\n')
  expect(summary).toContain('- n119 / image\n- ...另有 1 个节点未展开。\n## 4. 摘要\n暂无画布摘要。\n')
})

it('clearing takes all records, unless the assistant’s own cannot be cleared', () => {
  const { runPath } = saveDeveloperRunDiagnostic(meta, {})
  mkdirSync(join(meta, 'diagnostics/exports'))
  expect(() =>
    clearDeveloperRunDiagnostics(meta, () => {
      throw new Error('busy')
    }),
  ).toThrow('busy')
  expect(existsSync(runPath)).toBe(true)
  clearDeveloperRunDiagnostics(meta, () => {})
  const left = readdirSync(join(meta, 'diagnostics'))
  const kept = ['agent-chat', 'canvas-snapshots', 'exports', 'generation-traces', 'renderer', 'runs']
  expect(new Set(left)).toEqual(new Set(kept))
})
