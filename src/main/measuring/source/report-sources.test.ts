/*
 * Checks what leaves the main side of a measurement: the canvas handed to the page, and the report
 * made from what came back. Sources are built by hand with just the members these functions need,
 * so no file is read. The first tests look at rewritten addresses and digests, the last at what
 * survives in a report.
 */
import { expect, it } from 'vitest'
import type { LocalWorkflowSource } from './local-source.ts'
import { sanitizeLocalWorkflowReportValue } from './redaction.ts'
import {
  buildLocalWorkflowInputSource,
  buildLocalWorkflowRendererReportSource,
  buildLocalWorkflowRendererSnapshot,
} from './report-sources.ts'

/**
 * The draft digest is in capitals on purpose: the snapshot's hash is expected in small letters,
 * its seed in the original ones.
 */
const sourceOf = (nodes: readonly unknown[] = [], integrity: object = {}) =>
  ({
    draft: { version: 1, nodes, edges: [] },
    integrity: { draftSha256: 'AB'.repeat(32), mediaManifestSha256: 'cd'.repeat(32), ...integrity },
    references: ['/home/me/media/a b.png'],
    resolvedPath: '/home/me/Secret.kelpflow.json',
  }) as unknown as LocalWorkflowSource

/**
 * Sends one node through the snapshot and returns the data that the page would get.
 */
const dataOf = (data: object, type = 'tessary-v2-material') =>
  buildLocalWorkflowRendererSnapshot(sourceOf([{ id: 'n', type, data }]))?.draft.nodes[0]?.data

// Relative paths are resolved against the canvas folder, `/home/me`, and a `filePath` also yields
// an `objectUrl`, with the blank written as `%20`. Network and blob addresses, and values that are
// no text, come through as they were.
it.each<[object, object]>([
  [{ filePath: 'media/a b.png' }, { filePath: '/home/me/media/a b.png', objectUrl: 'file:///home/me/media/a%20b.png' }],
  [{ filePath: 'file:///x.png' }, { filePath: 'file:///x.png', objectUrl: 'file:///x.png' }],
  [{ objectUrl: 'b.png' }, { objectUrl: 'file:///home/me/b.png' }],
  [
    { objectUrl: 'HTTPS://x/a.png', thumbnailPath: 3 },
    { objectUrl: 'HTTPS://x/a.png', thumbnailPath: 3 },
  ],
  [
    { generatedAssets: [{ path: '../c.png', url: 'blob:1' }, 1], generatedAsset: null },
    { generatedAssets: [{ path: '/home/c.png', url: 'blob:1' }, 1], generatedAsset: null },
  ],
])('gives the page %j as %j', (stored, shown) => {
  expect(dataOf(stored)).toEqual(shown)
})

it('gives the page no canvas whose digests are unknown', () => {
  expect(buildLocalWorkflowRendererSnapshot(sourceOf())).toMatchObject({
    hash: `sha256-${'ab'.repeat(32)}`,
    seed: `local-${'AB'.repeat(8)}`,
  })
  // One unknown digest is enough to withhold the snapshot.
  expect(buildLocalWorkflowRendererSnapshot(sourceOf([], { mediaManifestSha256: undefined }))).toBeNull()
  // The text 'true' is not the boolean, so the source is not reported as unchanged.
  expect(buildLocalWorkflowInputSource(sourceOf(), 'true')).toMatchObject({ fingerprint: '', unchanged: false })
})

it('keeps of a report only what is anonymous', () => {
  // `x1` sits in a record below `cells` and becomes a token, as does the title; `loose` stands
  // directly in the list and does not.
  const source = sourceOf([{ data: { cells: [{ a: 'x1' }, 'loose'], title: 'My film' } }])
  const report = {
    scenario: 'dropped',
    status: 'complete',
    runs: [
      {
        extra: 1,
        capture: { metrics: { title: 'T', note: 'see C:\\me\\a b.png "ok" Secret.kelpflow.json' }, private: 1 },
        session: { reason: 'Secret.kelpflow.json x1 loose My film', user: 'me' },
      },
      'text',
    ],
    failure: { code: 'X', reason: 'at https://x/y', at: 'now', stack: 's' },
  }
  const value = '[redacted-local-value]'
  expect(buildLocalWorkflowRendererReportSource(report, source)).toEqual({
    status: 'complete',
    runs: [
      {
        capture: { metrics: { note: 'see [redacted-local-path]"ok" Secret.kelpflow.json' } },
        session: { reason: `${value} ${value} loose ${value}` },
      },
      { capture: {}, session: {} },
    ],
    failure: { code: 'X', reason: 'at http[redacted-local-path]', at: 'now' },
  })
  // A `runs` that is no list passes through, and a failure given as plain text is still redacted.
  expect(buildLocalWorkflowRendererReportSource({ runs: 3, failure: 'D:/a' }, null)).toEqual({
    runs: 3,
    failure: '[redacted-local-path]',
  })
  expect(sanitizeLocalWorkflowReportValue({ 'C:/a': 1, 'D:/b': 2, path: 3 })).toEqual({ '[redacted-local-path]': 2 })
})
