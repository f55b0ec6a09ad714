/*
 * Exercises the rebinding and the snapshot on real folders. Each case builds a storage with one
 * saved canvas and copies its root, so damage done in one case does not reach the next. The
 * rebinding cases spoil the copy or its references and expect a coded refusal. The snapshot cases
 * put files into the source root and read it directly, without rebinding anything.
 */
import { cpSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { expect, it } from 'vitest'
import { temporaryFolder } from '#main/platform/files/testing.ts'
import { documentShowing, jsonOf, putFile, textOf } from '../../projects/testing.ts'
import { createTestStorage, draftWith, primaryOf, succeeded } from '../testing.ts'
import type { AssistantDataPort, OwnedCanvasDescriptor } from './assistant-business.ts'
import { preparePersonalRootForTarget } from './rebind-root.ts'
import { snapshotPersonalRootBusiness } from './root-snapshot.ts'

/**
 * The space and the non-ASCII character make the file URL differ from the plain path: the space
 * becomes %20 there. A rewrite that mixed up the two forms would show.
 */
const PICTURE = '.tessary/artifacts/images/海 1.png'
const RUNTIME = '.tessary/assistant-runtime-v1'
const JOURNAL = '.tessary/generation-staging/generation-pending.json'
const HASH = 'a'.repeat(64)

/**
 * Mixes absolute paths, a file URL, a relative path, a web address, a path outside the root and a
 * file that does not exist. Because the root is a parameter, the same function also builds what
 * the first test expects of the copy.
 */
const referencesIn = (root: string) => ({
  v2Canvas: documentShowing(
    { filePath: join(root, PICTURE), objectUrl: pathToFileURL(join(root, PICTURE)).href },
    { filePath: PICTURE, objectUrl: 'https://example.com/a.png', thumbnailPath: '/elsewhere/a.png' },
    { thumbnailPath: join(root, 'gone.png') },
  ),
})

async function copiedRoot(references: (root: string) => object = referencesIn) {
  const folder = temporaryFolder()
  const storage = createTestStorage(folder)
  const canvas = storage.create()
  putFile(join(canvas.rootPath, PICTURE), 'picture')
  succeeded(await storage.saveAsPage(canvas, { ...draftWith(canvas.rootPath), ...references(canvas.rootPath) }))
  const roots = { sourceRoot: storage.parent, targetRoot: join(folder, 'copy') }
  // Copied after the save, so the copy still names the source folder in its payload and project
  // file, which is the state that the rebinding requires.
  cpSync(roots.sourceRoot, roots.targetRoot, { recursive: true })
  return { canvas, roots, copy: join(roots.targetRoot, canvas.canvasId) }
}

it('rebinds a copy and its backup to the new place, keeping the form of each reference and the digest', async () => {
  const { canvas, roots, copy } = await copiedRoot()
  const source = await snapshotPersonalRootBusiness(roots.sourceRoot)
  expect(await preparePersonalRootForTarget(roots)).toEqual(source)
  const primary = primaryOf({ ...canvas, rootPath: copy })
  // The note is expected to keep the source path: file references and the project root are
  // rewritten, but not other text that happens to hold a path.
  expect(jsonOf(primary)).toMatchObject({ draft: { ...referencesIn(copy), projectRoot: copy, note: canvas.rootPath } })
  // This depends on the payload being written twice. After the first write the backup holds the
  // file as it was copied; after the second it holds the rewritten payload, the same as the
  // primary.
  expect(textOf(join(copy, '.tessary/backups/workflows', `${canvas.workflowFileName}.bak`))).toBe(textOf(primary))
})

// Each row gives the start of the expected error, a way to spoil the copy and, if needed, other
// references. 'PICTURE' is as long as 'picture', so a comparison of sizes would miss the change.
// The unknown canvas gets a random UUID because folders with other names are not counted as
// canvases.
it.each<[string, (copy: string) => void, ((root: string) => object)?]>([
  ['REFERENCE_CHANGED', (copy) => putFile(join(copy, PICTURE), 'PICTURE')],
  [
    'REFERENCE_EXTERNAL: required Canvas reference is outside its owner at $.draft.v2Canvas.nodes[0].data.filePath',
    () => {},
    () => ({ v2Canvas: documentShowing({ filePath: '/a.png' }) }),
  ],
  ['CANVAS_SET: published personal Canvas set is incomplete', (copy) => rmSync(copy, { recursive: true })],
  [
    'CANVAS_SET: published personal root contains an unknown',
    (copy) => putFile(join(copy, '..', crypto.randomUUID(), 'a'), ''),
  ],
  ['CANVAS_IDENTITY', (copy) => putFile(join(copy, '.tessary/project.json'), { version: 1 })],
])('refuses a copy with %s', async (text, spoil, references) => {
  const { roots, copy } = await copiedRoot(references)
  spoil(copy)
  await expect(preparePersonalRootForTarget(roots)).rejects.toThrow(`PERSONAL_STORAGE_BUSINESS_${text}`)
})

// Paths are relative to the canvas folder, so those that begin with '../' lie in the root itself.
// The last column is either part of the expected error or exactly 'settled', which means that the
// snapshot has to succeed.
it.each([
  ['.tessary/transactions/a.json', {}, 'save is not settled'],
  ['../.tessary-lifecycle-v1/delete-tombstones/a.json', {}, 'deletion is not settled'],
  [JOURNAL, '{', 'journal is damaged'],
  [JOURNAL, { entries: [{ phase: 'sealed' }] }, 'generation is not settled'],
  [JOURNAL, { entries: [{ phase: 'released-pending', recoveryEnvelope: {} }] }, 'settled'],
  [`${RUNTIME}/threads/a`, '', 'DESCRIPTOR_MISSING'],
  [`${RUNTIME}/owners/notes.txt`, '', 'unknown entry'],
  [`${RUNTIME}/owners/.${HASH}.json.1.2.tmp`, '', 'settled'],
  ['../.tessary-lifecycle-v1/delete-tombstones/.DS_Store', '', 'settled'],
])('judges %s holding %j: %s', async (file, content, outcome) => {
  const { canvas, roots } = await copiedRoot()
  putFile(join(canvas.rootPath, file), content)
  const snapshot = snapshotPersonalRootBusiness(roots.sourceRoot, { requireTerminal: true })
  if (outcome === 'settled') expect((await snapshot).canvasCount).toBe(1)
  else await expect(snapshot).rejects.toThrow(outcome)
})

// One thread with 3 messages and 2 run ids has to give the totals 3, 2 and 1.
it('counts the conversations of a canvas, and refuses a journal of another one', async () => {
  const { canvas, roots } = await copiedRoot()
  const scope = { workspaceId: 'w', projectId: 'p', canvasId: canvas.canvasId, workflowScopeKey: 'k' }
  const journal = join(canvas.rootPath, RUNTIME, 'provider-streams', `${HASH}.jsonl`)
  putFile(join(canvas.rootPath, RUNTIME, 'owners', `${HASH}.json`), {
    ...canvas,
    storageKind: 'personal',
    storedCanvasScope: scope,
  })
  putFile(journal, { scope })
  const assistantData: AssistantDataPort = {
    exactDescriptor: (value) => value as OwnedCanvasDescriptor,
    businessSnapshot: async () => ({
      businessDigest: HASH,
      value: { threads: [{ messageCount: 3, runIds: ['a', 'b'] }] },
    }),
    // The stub always reports a readable journal, so the two snapshots differ only in the scope
    // that is written to the journal file.
    createAssistantProviderStreamJournal: () => ({ read: () => ({ status: 'ok' }) }),
  }
  const snapshot = () => snapshotPersonalRootBusiness(roots.sourceRoot, { assistantData })
  expect(await snapshot()).toMatchObject({ messageCount: 3, runCount: 2, threadCount: 1 })
  putFile(journal, { scope: { ...scope, canvasId: 'other' } })
  await expect(snapshot()).rejects.toThrow('PROVIDER_SCOPE')
})
