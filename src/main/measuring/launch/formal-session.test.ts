/*
 * Checks that a session manifest is accepted only in its exact form, from the expected volume, and
 * for the canvas it names. One valid manifest is the base, and most refusals change a single thing
 * in it, so the expected reason points to one rule. File rules run against a pretend Windows
 * machine, which makes drive letters and links testable on other systems. The digests of the
 * tuple, the manifest and the loaded canvas agree with each other and have to be changed together.
 */
import path from 'node:path'
import { expect, it } from 'vitest'
import { sha256 } from '#primitives'
import {
  bindCanvasFormalSessionToLocalWorkflow as bind,
  buildCanvasFormalSessionSourceTupleHash,
  loadCanvasFormalSessionManifest,
  validateCanvasFormalSessionManifest as validate,
} from './formal-session.ts'

/**
 * Repeats one character to the 64 of a sha256 digest: `a` gives a valid one, while `A` and `0`
 * give the refused forms.
 */
const digest = (digit: string) => digit.repeat(64)
const tuple = {
  cohortId: 'spec035-a',
  scenarioVersion: 'v1',
  workflowSha256: digest('a'),
  draftSha256: digest('b'),
  referenceManifestSha256: digest('c'),
}
/**
 * The tuple hash is computed by the code under test, so these tests show that it is consistent,
 * not what its exact value is.
 */
const manifest = {
  schemaVersion: 'spec036-formal-session-v1',
  sessionId: 'spec036-a',
  cohortId: tuple.cohortId,
  scenarioVersion: tuple.scenarioVersion,
  copyMode: 'readonly-performance',
  windowProfile: 'fixed-1500',
  layoutProfile: 'canvas-only',
  inputProfile: 'mouse',
  playbackProfile: 'no-playback',
  sourceTupleHash: buildCanvasFormalSessionSourceTupleHash(tuple),
  workingCopyHash: digest('a'),
  expectedSemanticDeltaHash: null,
}
const integrity = { workflowSha256: digest('a'), draftSha256: digest('b'), mediaManifestSha256: digest('c') }
const refusal = (reason: string) => `Invalid Spec 036 formal session manifest: ${reason}`

// The long session id has 73 characters after its prefix, one over the limit. The last row changes
// only the copy mode: the null that was right for a read-only copy is then refused.
it.each<[object, string]>([
  [{ extra: 1 }, 'fields do not match the strict contract'],
  [{ schemaVersion: 'v2' }, 'schemaVersion is unsupported'],
  [{ sessionId: 'spec036-' }, 'sessionId must be an anonymous identifier'],
  [{ sessionId: 'spec036--a' }, 'sessionId must be an anonymous identifier'],
  [{ sessionId: `spec036-${'a'.repeat(73)}` }, 'sessionId must be an anonymous identifier'],
  [{ cohortId: 'spec034-a' }, 'cohortId must be an anonymous identifier'],
  [{ inputProfile: 'a-' }, 'inputProfile must be an anonymous identifier'],
  [{ playbackProfile: '' }, 'playbackProfile is unsupported'],
  [{ workingCopyHash: digest('A') }, 'workingCopyHash must be a lowercase sha256 digest'],
  [{ workingCopyHash: digest('0') }, 'workingCopyHash must not be the zero digest'],
  [{ expectedSemanticDeltaHash: digest('d') }, 'readonly-performance must not declare expectedSemanticDeltaHash'],
  [{ copyMode: 'disposable-edit' }, 'expectedSemanticDeltaHash must be a lowercase sha256 digest'],
])('refuses a session with %j', (change, reason) => {
  // `toThrow` with a string looks for it inside the message, so text around the reason would not
  // fail the test.
  expect(() => validate({ ...manifest, ...change })).toThrow(refusal(reason))
})

/** A Windows machine with one file, behind a link on drive C. */
function machineWith(text: string, { real = 'D:\\s\\m.json', isFile = true } = {}) {
  const bytes = Buffer.from(text)
  return {
    paths: path.win32,
    // Whatever name is asked for, the answer is this path; that is how a name on C can lead to a
    // file on D.
    realPath: () => real,
    status: () => ({ size: bytes.length, isFile: () => isFile }),
    read: () => bytes,
  }
}

it('takes a session only from the private volume, and names the bytes that it came from', () => {
  const text = JSON.stringify(manifest)
  const load = (name: string, machine = machineWith(text)) => loadCanvasFormalSessionManifest(name, machine)
  expect(load('C:\\link.JSON')).toEqual({ ...manifest, manifestHash: sha256(text) })
  // Padding with spaces to exactly 65,536 bytes is still accepted and parses to the same values,
  // but the hash differs because it covers the bytes.
  expect(load('C:\\link.json', machineWith(text.padEnd(65_536))).manifestHash).not.toBe(sha256(text))
  const elsewhere = 'file must live on the D: private session volume'
  // One byte more is refused. A leading byte order mark survives decoding and makes `JSON.parse`
  // fail. The last two rows pass no machine and so use the real file system.
  for (const [run, reason] of [
    [() => load(' '), 'path is required'],
    [() => load('m.json'), 'path must name an absolute JSON file'],
    [() => load('D:\\m.json', machineWith(text, { real: 'E:\\m.json' })), elsewhere],
    [
      () => load('D:\\m.json', machineWith(text.padEnd(65_537))),
      'file must be a non-empty JSON file no larger than 64 KiB',
    ],
    [
      () => load('D:\\m.json', machineWith(text, { isFile: false })),
      'file must be a non-empty JSON file no larger than 64 KiB',
    ],
    [() => load('D:\\m.json', machineWith(`\uFEFF${text}`)), 'file is not valid JSON'],
    [() => loadCanvasFormalSessionManifest('/missing.json'), 'file cannot be resolved'],
    [
      () => loadCanvasFormalSessionManifest(import.meta.filename.replace(/launch.*/, '../../../package.json')),
      elsewhere,
    ],
  ] as const) {
    expect(run).toThrow(refusal(reason))
  }
})

it('binds a session to exactly the canvas and the media that it names', () => {
  const loaded = { ...validate(manifest), manifestHash: digest('e') }
  const source = (change: object = {}) => ({ integrity: { ...integrity, ...change } }) as Parameters<typeof bind>[1]
  const bound = bind(loaded, source())
  expect(bound).toEqual({ ...loaded, sourceBinding: 'verified-local-workflow' })
  // A bound session carries an additional field, so it cannot be bound again. A changed workflow
  // digest fails the direct comparison first; a changed media digest passes that and fails at the
  // tuple hash.
  for (const [run, reason] of [
    [() => bind(bound, source()), 'fields do not match the strict contract'],
    [
      () => bind(loaded, source({ workflowSha256: digest('d') })),
      'workingCopyHash does not match the loaded working copy',
    ],
    [
      () => bind(loaded, source({ mediaManifestSha256: digest('d') })),
      'sourceTupleHash does not match the loaded working copy tuple',
    ],
    [() => bind(loaded, source({ draftSha256: '' })), 'loaded.draftSha256 must be a lowercase sha256 digest'],
  ] as const) {
    expect(run).toThrow(refusal(reason))
  }
})
