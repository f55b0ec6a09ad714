/*
 * Runs the lifecycle on real files in temporary folders and compares its answers with what is left
 * on disk: the canvas file, the open records and the anchors. Broken-off work is imitated by
 * stopping after a number of steps or by throwing at a named step. A later save, recovery or
 * acknowledgement then shows whether the leftovers are settled, kept as evidence or swept away.
 */
import { randomUUID } from 'node:crypto'
import { mkdirSync, readFileSync, renameSync, statSync, utimesSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { describe, expect, it, vi } from 'vitest'
import { temporaryFolder } from '#main/platform/files/testing.ts'
import { documentShowing, jsonOf, putFile, testCanvas } from '../../projects/testing.ts'
import { getRootAnchorDirectory, writeCentralLedger } from '../journal/ledger.ts'
import { getDeleteTombstoneDirectory } from '../journal/tombstone-format.ts'
import {
  createTestStorage,
  draftWith,
  interceptingChanges,
  namesIn,
  noteOf,
  primaryOf,
  stopAfter,
  succeeded,
} from '../testing.ts'
import { allocateCanvasTitle, managedCanvasTitle } from './canvas-record.ts'

/**
 * The canvas starts with the note `old`, which the tests read back to show that a failed save
 * changed nothing.
 */
function withCanvas() {
  const storage = createTestStorage(temporaryFolder())
  return { ...storage, canvas: storage.create() }
}

/**
 * The inner function throws, not `refuse` itself, so the result can be handed over as a callback.
 * To throw on the spot it is called twice, as in `refuse('EBUSY')()`.
 */
const refuse = (sentence: string) => () => {
  throw new Error(sentence)
}

describe('titles', () => {
  // Control characters go, outer spaces are trimmed, and a title with nothing left falls back to
  // the second argument. The limit is 160 UTF-16 units: 159 characters and an emoji of two units
  // make 161, and a cut at 160 would halve the emoji, so it is dropped whole.
  it.each([
    ['  a\tb  ', 'ab'],
    ['\u0001\u0002', '原名'],
    ['长'.repeat(200), '长'.repeat(160)],
    [`${'长'.repeat(159)}🌊`, '长'.repeat(159)],
  ])('cleans %j', (given, cleaned) => expect(managedCanvasTitle(given, '原名')).toBe(cleaned))

  it('takes the lowest free number', () => {
    // The title with two spaces still takes 2, while `画布3` without a space does not take 3. With
    // 1, 2 and 4 in use the answer is 3.
    const titles = ['画布 0', '画布 1', '画布  2', '画布 4', '画布3'].map((title) => ({ title }))
    expect(allocateCanvasTitle(titles)).toBe('画布 3')
  })
})

describe('the list', () => {
  it('parses each canvas once, whatever is done to the others, and again only when its file changes', async () => {
    const folder = temporaryFolder()
    const earlier = createTestStorage(folder)
    const [kept, other] = [earlier.create('kept'), earlier.create()]
    // A fixed modification time that the rewrite further down can set again, so that both versions
    // of the file agree in it.
    utimesSync(primaryOf(kept), 1, 1)
    // A new lifecycle has a read memory of its own, so what `earlier` has already read does not
    // lower the count of parses.
    const { lifecycle } = createTestStorage(folder)
    const parse = vi.spyOn(JSON, 'parse')
    await lifecycle.readChangedCanvases()
    lifecycle.recoverTransactions()
    succeeded(await lifecycle.renameCanvas(other.canvasId, '海港'))
    succeeded(await lifecycle.deleteCanvas(other.canvasId, { confirmed: true }))
    expect(lifecycle.listCanvases()).toEqual([kept])
    // Only texts that hold `kept` are counted; the rename and the delete may parse the other
    // canvas as often as they need.
    expect(parse.mock.calls.filter(([text]) => text.includes('"kept"'))).toHaveLength(1)

    // Same file, same size, same modification time.
    const changedAt = () => statSync(primaryOf(kept), { bigint: true }).ctimeNs
    // `kept` and `lost` are equally long, so only the change time gives the rewrite away. The loop
    // writes again until that time has moved, because two writes within one tick of the clock
    // would look like the same file.
    for (const before = changedAt(); changedAt() === before; utimesSync(primaryOf(kept), 1, 1)) {
      writeFileSync(primaryOf(kept), readFileSync(primaryOf(kept), 'utf8').replace('kept', 'lost'))
    }
    // An empty list proves that the file was read again: a remembered answer would still show the
    // canvas.
    expect(lifecycle.listCanvases()).toEqual([])
  })

  it('holds a canvas at every step of its save', async () => {
    const { lifecycle, saveAsPage, canvas } = withCanvas()
    const counts = new Set<number>()
    let isSaving = true
    const save = saveAsPage(canvas, draftWith('new')).finally(() => (isSaving = false))
    // Reads the list once per turn of the event loop while the save runs. A set of just 1 means
    // that no turn saw the canvas missing between the two file replacements. `finally` ends the
    // loop for a failed save too.
    for (; isSaving; await nextTurn()) counts.add(lifecycle.listCanvases().length)
    succeeded(await save)
    expect([...counts]).toEqual([1])
  })
})

describe.each(['page', 'main process'])('a save by the %s', (saver) => {
  // One path answers with a promise and the other directly; the async wrapper lets the tests await
  // both alike. The main process branch also sends a workflow id and file name of its own, which
  // the first test expects to be overridden.
  const save = async ({ lifecycle, saveAsPage, canvas }: ReturnType<typeof withCanvas>, draft: object) =>
    saver === 'page'
      ? saveAsPage(canvas, draft)
      : lifecycle.saveCanvasIfDigest(canvas.canvasId, '', {
          draft: { ...draftWith(''), ...draft },
          workflow: { id: 'a', fileName: 'a.kelpflow.json' },
        })

  it('keeps id, file name and root, whatever is sent', async () => {
    const storage = withCanvas()
    const { workflowFileName: fileName, rootPath } = storage.canvas
    succeeded(await save(storage, { projectRoot: '/elsewhere' }))
    // The file name begins with the workflow id, a UUID of 36 characters, so the slice gives the
    // id that the canvas was created with.
    expect(jsonOf(primaryOf(storage.canvas))).toMatchObject({
      workflow: { id: fileName.slice(0, 36), fileName },
      draft: { projectRoot: rootPath },
    })
  })

  it('refuses a draft that could not be read back, before anything is written', async () => {
    const storage = withCanvas()
    expect(await save(storage, { nodes: null })).toMatchObject({ ok: false, error: '画布保存内容无效。' })
    expect(storage.lifecycle.listCanvases()).toEqual([storage.canvas])
    expect(storage.openRecords()).toEqual([])
  })

  it('never writes over a save that cannot be settled', async () => {
    const storage = withCanvas()
    // The save breaks off after two steps and stays on record. The added space keeps the JSON
    // valid but changes the digest, so the file matches neither version and the next save has
    // nothing to settle it by.
    await stopAfter(2, () => save(storage, {}))
    writeFileSync(primaryOf(storage.canvas), `${readFileSync(primaryOf(storage.canvas), 'utf8')} `)
    expect(await save(storage, {})).toMatchObject({ error: '原画布保存事务尚未完成核对，请重新打开画布后再保存。' })
  })
})

describe('saving', () => {
  it('does not let an old digest overwrite newer content, and never waits', () => {
    const { lifecycle, canvas, parent } = withCanvas()
    const save = (digest: string) => lifecycle.saveCanvasIfDigest(canvas.canvasId, digest, { draft: draftWith('new') })
    // Capital letters make a digest malformed; it is not compared regardless of case.
    expect(save(canvas.primaryDigest.toUpperCase())).toMatchObject({ status: 'blocked', error: '画布预期摘要无效。' })
    // `saveCanvasIfDigest` is synchronous. Waiting here would block the very thread that has to
    // release the lease, so it answers `busy` at once.
    const lease = lifecycle.acquireMany([parent])
    expect(save('')).toMatchObject({ status: 'busy' })
    lease?.release()
    const { primaryDigest } = succeeded(save(canvas.primaryDigest)).canvas
    // The first save has moved the canvas on, and this one still carries the old digest. The
    // conflict names the digest that now holds, so the caller can compare.
    expect(save(canvas.primaryDigest)).toMatchObject({ status: 'conflict', primaryDigest })
  })

  it('leaves no trace when the page loses its grant before the file is replaced', async () => {
    const { saveAsPage, canvas, openRecords } = withCanvas()
    const onUnsafeFailure = vi.fn()
    // The first check passes and the later ones throw, so the grant is lost after the save was
    // admitted but before the canvas file is replaced.
    const assertPermission = vi.fn().mockImplementationOnce(vi.fn()).mockImplementation(refuse('画布存储授权无效。'))
    const answer = await saveAsPage(canvas, draftWith('new'), { assertPermission, onUnsafeFailure })
    expect(answer).toMatchObject({ status: 'recovery-required', error: '画布存储授权无效。' })
    expect([noteOf(canvas), openRecords(), onUnsafeFailure.mock.calls]).toEqual(['old', [], []])
  })

  // The second row refuses `-central` as well, so the failed save cannot clear its own record. The
  // next save must still succeed and end with no record open.
  it.each([
    ['cannot replace the canvas file once', (step: string | null) => step === 'primary'],
    ['then cannot take its records back either', (step: string | null) => /^(?:primary|-central)$/.test(step ?? '')],
  ])('keeps the grant and saves the next time when the disk %s', async (_, isRefused) => {
    const { saveAsPage, canvas, openRecords } = withCanvas()
    const onUnsafeFailure = vi.fn()
    const save = () => saveAsPage(canvas, draftWith('new'), { onUnsafeFailure })
    // Steps are refused only while this callback runs; the second save meets a disk that works
    // again.
    await interceptingChanges(
      (step, change) => (isRefused(step) ? refuse('EBUSY')() : change()),
      async () => expect((await save()).ok).toBe(false),
    )
    expect(noteOf(canvas)).toBe('old')
    succeeded(await save())
    expect([noteOf(canvas), openRecords(), onUnsafeFailure.mock.calls]).toEqual(['new', [], []])
  })

  it('reports a failure after the replacement, and recovery keeps the new content', async () => {
    const { saveAsPage, canvas, lifecycle } = withCanvas()
    const onUnsafeFailure = vi.fn()
    // The confirmation fails when the file is already replaced, so the change can no longer be
    // taken back. The page is warned once, and recovery goes forward to the new content.
    const answer = await saveAsPage(canvas, draftWith('new'), { publishSaved: refuse('无法确认。'), onUnsafeFailure })
    expect([answer.ok, onUnsafeFailure.mock.calls.length]).toEqual([false, 1])
    expect(lifecycle.recoverTransactions()).toMatchObject([{ status: 'recovered' }])
    expect(lifecycle.listCanvases().map(noteOf)).toEqual(['new'])
  })

  it('settles nothing when the file is neither version', async () => {
    const { lifecycle, canvas, openRecords } = withCanvas()
    // The rename is on record when it stops, and the space added next gives the file a digest that
    // the record does not know. Recovery reports the contradiction instead of choosing a version.
    await stopAfter(5, () => lifecycle.renameCanvas(canvas.canvasId, '海港'))
    writeFileSync(primaryOf(canvas), `${readFileSync(primaryOf(canvas), 'utf8')} `)
    const blocked = { status: 'blocked-evidence', error: '画布保存恢复主文件摘要矛盾。' }
    expect(lifecycle.recoverTransactions()).toMatchObject([blocked])
    // Record names start with the transaction id, hence the slice. An acknowledgement is refused
    // too, because it would remove the evidence.
    expect(lifecycle.acknowledgeTransaction({ transactionId: openRecords()[0]!.slice(0, 36) }).ok).toBe(false)
    expect(openRecords()).toHaveLength(1)
  })

  it('sweeps away the anchor of a save that could not begin, also after later saves', async () => {
    const { lifecycle, canvas, saveAsPage } = withCanvas()
    // The anchor is written before the ledger record. Refusing `central` therefore leaves an
    // anchor that no ledger record points to, and the recovery below has to find it in the folder.
    await interceptingChanges(
      (step, change) => (step === 'central' ? refuse('EBUSY')() : change()),
      () => lifecycle.saveCanvasIfDigest(canvas.canvasId, '', { draft: draftWith('new') }),
    )
    succeeded(await saveAsPage(canvas, draftWith('newer')))
    lifecycle.recoverTransactions()
    expect(namesIn(getRootAnchorDirectory(canvas.rootPath))).toEqual([])
  })

  it('sweeps away the temporary file of an anchor that was never placed', () => {
    const { lifecycle, canvas } = withCanvas()
    const folder = getRootAnchorDirectory(canvas.rootPath)
    // The first name has the form of a temporary file for an anchor; `notes.txt` has not, and must
    // survive the sweep.
    for (const name of [`.${randomUUID()}.json.12.34.tmp`, 'notes.txt']) putFile(join(folder, name), '{')
    lifecycle.recoverTransactions()
    expect(namesIn(folder)).toEqual(['notes.txt'])
  })
})

describe('creating', () => {
  it('stays open until the page that shows this very canvas has taken both steps', async () => {
    const { lifecycle, openRecords } = createTestStorage(temporaryFolder())
    const { canvas, recoveryId: transactionId } = succeeded(lifecycle.createCanvas())
    const { canvasId, primaryDigest } = canvas
    const receipt = { transactionId, canvasId, primaryDigest }
    // A digest other than the canvas's own is blocked without using up the transaction: the right
    // one is accepted on the next line.
    expect(lifecycle.registerTransaction(transactionId, canvasId, '0'.repeat(64))).toMatchObject({ status: 'blocked' })
    succeeded(lifecycle.registerTransaction(transactionId, canvasId, primaryDigest))
    // Four attempts on an unfinished creation, each refused with its own answer: changing the
    // canvas, completing before preparing, preparing with a wrong digest, and acknowledging with a
    // bare id instead of the receipt.
    expect([
      await lifecycle.renameCanvas(canvasId, '海港'),
      lifecycle.completeTransactionAcknowledgement(receipt),
      lifecycle.prepareTransactionAcknowledgement({ ...receipt, primaryDigest: '0'.repeat(64) }),
      lifecycle.acknowledgeTransaction(transactionId),
    ]).toMatchObject([
      { error: '画布建立事务尚未完成确认，不能删除。' },
      { error: '画布事务尚未收到存储提交授权。' },
      { error: '渲染进程确认身份不匹配。' },
      { status: 'recovery-required', recoveryId: transactionId },
    ])
    // The first call removes the record. The second finds the work done and says so without an
    // error, so a receipt may be sent twice.
    const acknowledge = () => lifecycle.acknowledgeTransaction(receipt).status
    expect([acknowledge(), acknowledge(), openRecords()]).toEqual(['acknowledged', 'already-acknowledged', []])
  })

  it('leaves nothing when its staging fails, and never promotes a commit that failed its proof', () => {
    const { lifecycle, parent, openRecords } = createTestStorage(temporaryFolder())
    expect(lifecycle.createCanvas({ prepareStaging: refuse('素材缺失。') })).toMatchObject({ status: 'blocked' })
    expect([namesIn(parent), openRecords()]).toEqual([[], []])

    // Here staging succeeds and the proof after the commit throws. The record stays open, yet no
    // canvas appears in the parent, and recovery must not finish the job.
    const failed = lifecycle.createCanvas({ validateStaging: () => ({ verifyCommitted: refuse('内容不符。') }) })
    expect([failed.status, namesIn(parent)]).toEqual(['recovery-required', []])
    // The message ends in a space, and `toMatchObject` compares texts exactly.
    expect(lifecycle.recoverTransactions()).toMatchObject([{ error: '便携画布提交校验失败，禁止自动晋级。 ' }])
  })
})

it('keeps what a page holds as a canvas of its own, with its files, beside one that was changed or removed', async () => {
  const { lifecycle, canvas, bin } = withCanvas()
  const picture = join(canvas.rootPath, '.tessary/artifacts/images/a.png')
  putFile(picture, 'picture')
  // One of the two files exists and the other does not. The copy must rewrite the path of the
  // first and leave the path of the missing one pointing into the old root.
  const showing = (filePath: string) => documentShowing({ filePath }, { filePath: join(canvas.rootPath, 'gone.png') })
  const draft = { ...draftWith('mine'), v2Canvas: showing(picture) }
  const keep = async () =>
    succeeded(await lifecycle.copyDraft(canvas.rootPath, testCanvas('a', draft, { title: '海港（我的改动）' }))).canvas
  const first = await keep()
  // Copied files land under `files/` in the new canvas, with their path from the old root kept
  // below it.
  const moved = join(first.rootPath, 'files/.tessary/artifacts/images/a.png')
  expect([first.title, noteOf(first), noteOf(canvas)]).toEqual(['海港（我的改动）', 'mine', 'old'])
  expect(jsonOf(primaryOf(first))).toMatchObject({ draft: { v2Canvas: showing(moved) } })
  expect(readFileSync(moved, 'utf8')).toBe('picture')
  // With the old root moved away nothing is collected, and the page's draft is saved with its
  // paths as they are.
  renameSync(canvas.rootPath, join(bin, 'gone'))
  expect(noteOf(await keep())).toBe('mine')
})

describe('opening', () => {
  type Storage = ReturnType<typeof withCanvas>
  const transactionId = randomUUID()
  // Writes the ledger record directly, so no export has to run. The default `id` lets the function
  // stand in the table below, where it is called with the storage alone.
  const openExport = ({ userDataPath, canvas: { canvasId } }: Storage, id = transactionId) =>
    void writeCentralLedger(userDataPath, { transactionId: id, kind: 'export-commit', targetIdentity: { canvasId } })
  // A lone brace is not valid JSON, so a case that still opens did not depend on the content of
  // the file.
  const inTombstones = (name: string) => (storage: Storage) =>
    putFile(join(getDeleteTombstoneDirectory(storage.parent), name), '{')

  // The third column is the recovery id given to `open`. One open transaction is named in the
  // answer, while two are blocked because neither can be preferred. Among the tombstones an
  // unknown name blocks, but the two known kinds of leftover do not.
  it.each<[string, (storage: Storage) => void, string, object]>([
    ['an open transaction', openExport, '', { status: 'recovery-required', recoveryId: transactionId }],
    ['that transaction as the way in', openExport, transactionId, { error: '受控恢复事务与画布身份不匹配。' }],
    [
      'two transactions',
      (storage) => [transactionId, randomUUID()].forEach((id) => openExport(storage, id)),
      '',
      { error: '该画布存在多个未完成事务，已安全阻断。' },
    ],
    [
      'a folder among the records',
      (s) => mkdirSync(join(s.ledgerFolder, 'a.json')),
      '',
      { status: 'blocked-evidence' },
    ],
    ['an unknown file among the tombstones', inTombstones('notes.txt'), '', { status: 'blocked-evidence' }],
    ['what a Mac leaves beside a tombstone', inTombstones(`._${transactionId}.json`), '', { status: 'opened' }],
    ['a half-written tombstone', inTombstones(`.${transactionId}.json.1.2.ab.tmp`), '', { status: 'opened' }],
    ['a malformed recovery id', () => {}, 'x', { error: '画布重水合请求格式或磁盘身份无效。' }],
  ])('with %s', async (_name, arrange, allowedRecoveryId, expected) => {
    const storage = withCanvas()
    arrange(storage)
    expect(await storage.open(storage.canvas.canvasId, allowedRecoveryId)).toMatchObject(expected)
  })

  it('does not let an acknowledgement discard the record of another kind of work', () => {
    const storage = withCanvas()
    openExport(storage)
    // The id is right, but the record belongs to an export, so it is refused and the record stays.
    expect(storage.lifecycle.acknowledgeTransaction({ transactionId })).toMatchObject({ status: 'recovery-required' })
    expect(storage.openRecords()).toHaveLength(1)
  })
})
