import { existsSync, mkdirSync, readdirSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import { temporaryFolder } from '#main/platform/files/testing.ts'
import { sha256 } from '#primitives'
import {
  cloudRuntimeTraceId,
  createCloudRuntimeGenerationTrace,
  saveCloudRuntimeGenerationTrace,
} from './generation-trace.ts'

it('a trace keeps what explains a run, without credentials, signatures and media', () => {
  const prompt = `  ${'雪'.repeat(24_980)} password=hunter2  `
  const signed = 'https://cloud.example/runtime/assets/a.png?token=signed-secret#part'
  const trace = createCloudRuntimeGenerationTrace({
    startedAt: 0,
    cloud: { appId: 'app', baseUrl: 'https://cloud.example', accessToken: 'access-secret' },
    request: { node: { id: 'n', generationSettings: { seed: 3, style: null, deep: { lost: 1 } } }, source: prompt },
    inputPayload: { prompt, image: 'data:image/png;base64,AAAA', imageUrl: signed, apiToken: 'key-secret' },
    referenceAssets: [{ url: 'data:image/png;base64,AAAA', isMidjourneyGrid: 'true' }, 'no asset'],
    runtimePayload: { taskId: 't', billing: { costPoints: 3, account: 'account-secret' }, assets: [{ url: signed }] },
    completedPayload: Object.assign(new Error('任务失败'), { code: 'TASK_FAILED', failureHint: '请换一种说法' }),
    workflowId: 'flow',
  })
  expect(JSON.stringify(trace)).not.toMatch(/-secret|hunter2|AAAA/)
  expect(trace).toMatchObject({
    traceId: '1970-01-01T00-00-00-000Z-n',
    node: { generationSettings: { seed: 3, style: null } },
    model: { endpoint: '/runtime/run' },
    sourcePrompt: { charCount: prompt.trim().length, sha256: sha256(prompt.trim()) },
    inputPayload: { imageUrl: 'https://cloud.example/runtime/assets/a.png', prompt: { charCount: 24_997 } },
    runtimeReferences: [{ hasDataUrl: true, dataUrlBytes: 26 }],
    runtimePayload: { billing: { costPoints: 3 }, assets: [{ url: 'https://cloud.example/runtime/assets/a.png' }] },
    completedPayload: { errorCode: 'TASK_FAILED', failureHint: '请换一种说法', message: '任务失败' },
  })
  expect(trace.runtimeReferences[0]).not.toHaveProperty('url')
  expect(trace.sourcePrompt.text.length).toBeLessThan(20_050)
  expect(trace.sourcePrompt.text).toMatch(/\n\.\.\.\[truncated \d+ chars\]$/)
  expect(Object.keys(trace).at(-1)).toBe('workflowId')
})

it('the name of a trace is fit for a folder', () => {
  const named = (id: unknown) => cloudRuntimeTraceId(0, { node: { id } }, { capability: 'image' })
  expect(named('a b/雪c')).toBe('1970-01-01T00-00-00-000Z-a-b-c-image')
  expect(named(undefined)).toBe('1970-01-01T00-00-00-000Z-node-image')
})

it('a personal canvas gets its diagnostics folder and none of a project’s files', () => {
  const root = temporaryFolder()
  mkdirSync(join(root, '.tessary'))
  writeFileSync(join(root, '.tessary/managed-canvas.json'), '{}')
  const saved = saveCloudRuntimeGenerationTrace({ request: { projectFolderPath: root } })
  expect(existsSync(join(saved!.tracePath, 'trace.json'))).toBe(true)
  expect(new Set(readdirSync(join(root, '.tessary')))).toEqual(new Set(['diagnostics', 'managed-canvas.json']))
})

it('nothing is written where the folder leads elsewhere, or is gone', () => {
  const [root, elsewhere] = [temporaryFolder(), temporaryFolder()]
  mkdirSync(join(root, '.tessary/diagnostics'), { recursive: true })
  symlinkSync(elsewhere, join(root, '.tessary/diagnostics/generation-traces'))
  expect(saveCloudRuntimeGenerationTrace({ request: { projectFolderPath: root } })).toBeNull()
  expect(readdirSync(elsewhere)).toEqual([])
  const gone = join(root, 'gone')
  expect(saveCloudRuntimeGenerationTrace({ request: { projectFolderPath: gone } })).toMatchObject({ tracePath: '' })
  expect(existsSync(gone)).toBe(false)
})
