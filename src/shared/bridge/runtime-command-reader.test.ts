/*
 * Checks the command reader through one `submit` command and one tool report, each changed in a
 * single respect per case. Accepted commands are compared with their input, and refused ones by a
 * part of the error text.
 */
import { expect, it } from 'vitest'
import { createRuntimeCommandReader } from './runtime-command-reader.ts'

const read = createRuntimeCommandReader('BAD')
const scope = {
  workspaceId: 'workspace',
  projectId: 'project',
  canvasId: 'canvas',
  workflowScopeKey: 'workflow',
  threadId: 'thread',
}
/**
 * A thread scope plus `runId`. Run commands need it, while `submit` refuses it as a scope that
 * does not fit.
 */
const run = { ...scope, runId: 'run' }
const submit = {
  type: 'submit',
  scope,
  sourceMessageId: 'm1',
  body: ' 画海 ',
  attachmentRefs: [],
  safeCanvasSummary: {},
}

it('passes a command on as it is, without what no command has', () => {
  // A null mode becomes the default mode, while the spaces around the body survive.
  expect(read({ ...submit, assistantModeId: null })).toEqual({ ...submit, assistantModeId: 'low-risk-auto' })
  const asset = { path: 'a.png' }
  // The same object twice is repetition, not a cycle, and has to pass.
  expect(read({ ...submit, referenceAssets: [asset, asset] })).toMatchObject({ referenceAssets: [asset, asset] })
})

it('refuses what is too large, unsafe or unknown', () => {
  const circle: Record<string, unknown> = {}
  circle.self = circle
  // The JSON around the text takes 11 bytes, so 131,072 bytes need 131,061 letters; one more
  // letter crosses the limit.
  const summaryOf = (bytes: number) => ({ text: 'x'.repeat(bytes - '{"text":""}'.length) })
  expect(read({ ...submit, safeCanvasSummary: summaryOf(131_072) })).toBeTruthy()
  const report = {
    protocol: 'assistant-provider-canvas-tool-report-v1',
    tool: 'tessary_canvas_create_node',
    status: 'verified',
    executionKey: 'k',
    intentDigest: 'a'.repeat(64),
    mutationCount: 1,
  }
  const reported = { type: 'report-provider-canvas-tool', scope: run, actionRef: 'a', executionKey: 'k' }
  const withReport = (change: object) => ({
    ...reported,
    intentDigest: 'a'.repeat(64),
    report: { ...report, ...change },
  })
  expect(read(withReport({}))).toMatchObject({ report })
  // The getter would return a valid body, so only its being an accessor can cause the refusal.
  const getter = Object.defineProperty({ ...submit }, 'body', { enumerable: true, get: () => 'x' })
  // "toString" exists on every ordinary object, which shows that the lookup of command types
  // ignores inherited names.
  const cases: [unknown, string][] = [
    [{ ...submit, safeCanvasSummary: summaryOf(131_073) }, 'safe Canvas summary is too large'],
    [{ ...submit, safeCanvasSummary: circle }, 'BAD'],
    [{ ...submit, safeCanvasSummary: { size: Number.NaN } }, 'BAD'],
    [{ ...submit, referenceAssets: [{}, {}, {}, {}, {}] }, 'reference assets are invalid'],
    [{ ...submit, attachmentRefs: Array.from({ length: 33 }, () => 'a') }, 'attachment refs are invalid'],
    [{ ...submit, body: '字'.repeat(100_001) }, 'message body is invalid or too long'],
    [{ ...submit, extra: 1 }, 'contains unknown keys'],
    [getter, 'must be an enumerable data property'],
    [{ ...submit, scope: run }, 'ASSISTANT_RUNTIME_SCOPE_INVALID'],
    [{ type: 'toString' }, 'command type is invalid'],
    [withReport({ mutationCount: 7 }), 'provider Canvas tool report is invalid'],
    [withReport({ intentDigest: 'A'.repeat(64) }), 'provider Canvas intent digest is invalid'],
    [withReport({ summary: ' ' }), 'provider Canvas result summary is invalid or too long'],
  ]
  for (const [command, text] of cases) expect(() => read(command)).toThrow(text)
})
