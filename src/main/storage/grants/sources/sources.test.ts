/*
 * Checks the way of a source file from the page's signed request to bytes in a sanitized
 * reference. A helper starts the storage with a movable clock, opens one canvas and puts a
 * three-byte file into its folder. The first group registers and consumes dropped files; the
 * second feeds assets straight to the sanitizer under the opened grant.
 */
import { join } from 'node:path'
import { describe, expect, it } from 'vitest'
import { CANVAS_STORAGE_CHANNELS as CHANNELS, GRANTED_CANVAS_CHANNELS } from '#shared/bridge/canvas-storage.ts'
import { putFile } from '../../projects/testing.ts'
import { startStorage } from '../testing.ts'
import { sanitizeRuntimeRequest } from './references.ts'
import { SOURCE_TTL_MS } from './source-capabilities.ts'

const UNCONFIRMED = '素材来源未经受信预加载桥接确认。'
const SPENT = '素材来源能力无效、过期或已经使用。'

/**
 * The limits are handed to the storage, so a test can reach a full table with very few files.
 */
async function opened(limits?: Parameters<typeof startStorage>[0]) {
  const app = startStorage(limits)
  const grantId = await app.open('a')
  const { sources, grants } = app.storage.authority
  const context = grants.get(grantId)!
  const sanitize = (...referenceAssets: object[]) =>
    sanitizeRuntimeRequest(sources, context, { referenceAssets }).referenceAssets
  putFile(join(app.root, 'own.png'), 'own')
  return { ...app, grantId, sources, context, sanitize }
}

describe('a dropped file', () => {
  // The 30-second tolerance is inclusive and holds in both directions: 30,000 ms passes, 30,001
  // and -30,001 don't. The last two rows alter a field after signing, which shows that both path
  // and purpose are covered by the signature.
  it.each([
    [30_000, {}, { ok: true, fileName: 'own.png', sizeBytes: 3 }],
    [30_001, {}, { error: UNCONFIRMED }],
    [-30_001, {}, { error: UNCONFIRMED }],
    [0, { sourceFilePath: '/etc/hosts' }, { error: '素材来源预加载桥接签名无效。' }],
    [0, { purpose: 'runtime-reference' }, { error: '素材来源预加载桥接签名无效。' }],
  ])('presented %i ms later with %j answers %j, and never twice', async (delay, change, answer) => {
    const { attest, grantId, root, clock, page } = await opened()
    const request = { ...attest(grantId, join(root, 'own.png')), ...change }
    clock.now += delay
    expect(await page.request(CHANNELS.registerDroppedSource, request)).toMatchObject(answer)
    // For the accepted row, the remembered nonce is what refuses the repeat; the refused rows fail
    // again.
    expect(await page.request(CHANNELS.registerDroppedSource, request)).toMatchObject({ ok: false })
  })

  it('sends the page to look for a canvas whose folder was renamed', async () => {
    const { attest, grantId, root, renameRoot, page } = await opened()
    renameRoot('新名称')
    // The attestation is fresh and unaltered, so this refusal concerns the canvas's place and not
    // the signature.
    const answer = await page.request(CHANNELS.registerDroppedSource, attest(grantId, join(root, 'own.png')))
    expect(answer).toEqual({ ok: false, error: '画布不在原处，它的文件夹可能已移动或改名，请稍后重试。' })
    expect(page.received(GRANTED_CANVAS_CHANNELS.onCanvasGrantLost)).toHaveLength(1)
  })

  it('is used once, for its purpose, in time and under its grant', async () => {
    const { drop, grantId, sources, context, clock, open } = await opened({ sourceContextLimit: 2 })
    const consume = (id: string) => sources.consumeSourceCapability(context, id, 'material-import').bytes.toString()
    const [first, second] = [await drop(grantId, '1.png', 'one'), await drop(grantId, '2.png', 'two')]
    await expect(drop(grantId, '3.png', 'three')).rejects.toThrow('当前画布持有的素材来源能力已达安全上限。')
    // The wrong purpose is refused without spending the capability, which is why the next line can
    // still read it.
    expect(() => sources.consumeSourceCapability(context, first, 'runtime-reference')).toThrow(SPENT)
    expect(consume(first)).toBe('one')
    expect(() => consume(first)).toThrow(SPENT)
    // One millisecond past the lifetime. Only the injected clock jumps, so it is the sweep and not
    // the real timer that removes the second file.
    clock.now += SOURCE_TTL_MS + 1
    expect(() => consume(second)).toThrow(SPENT)
    // With a limit of two there is room again, because the first file was consumed and the second
    // expired. Opening another canvas then closes this unused one along with its grant.
    await drop(grantId, '3.png', 'three')
    await open('b')
    expect(sources.count()).toBe(0)
  })
})

describe('references', () => {
  it('each keep exactly one source, and never bytes that the page sent', async () => {
    const { sanitize, drop, grantId } = await opened()
    const sourceCapabilityId = await drop(grantId, 'dropped.png', 'dropped', 'runtime-reference')
    const dataUrl = 'data:image/png;base64,AAAA'
    // In turn: url wins over the thumbnail and the page's own bytes are dropped; a data URL in
    // path is trimmed and moved to dataUrl; "own" is read as 3 bytes and named after its file;
    // "dropped" has 7 bytes and keeps the page's filename.
    expect(
      sanitize(
        {
          role: 'first',
          url: 'https://example.test/a',
          thumbnailPath: 'https://example.test/b',
          __mainOwnedBytes: [1],
        },
        { path: ` ${dataUrl} ` },
        { path: 'own.png' },
        { sourceCapabilityId, filename: '名.png' },
      ),
    ).toEqual([
      { role: 'first', url: 'https://example.test/a' },
      { dataUrl },
      { __mainOwnedBytes: Buffer.from('own'), filename: 'own.png', sizeBytes: 3 },
      { __mainOwnedBytes: Buffer.from('dropped'), filename: '名.png', sizeBytes: 7 },
    ])
  })

  // Mixed sources, a file address in capitals, a second path outside the root, a payload whose
  // computed size is -1, and bytes sent by the page.
  it.each([
    [{ path: 'own.png', cloudUrl: 'https://example.test/a' }, '参考素材同时包含多种来源。'],
    [{ url: 'FILE:///etc/hosts' }, '本地参考素材必须使用主进程素材能力。'],
    [{ path: 'own.png', thumbnailPath: '../dropped.png' }, '受控文件不属于当前画布根。'],
    [{ dataUrl: 'data:image/png;base64,==' }, '内嵌参考素材超过允许大小。'],
    [{ __mainOwnedBytes: [1] }, '参考素材缺少主进程可验证来源。'],
  ])('refuse %j, and the attempt spends the capability before it', async (asset, refusal) => {
    const { sanitize, drop, grantId, sources } = await opened()
    const sourceCapabilityId = await drop(grantId, 'dropped.png', 'dropped', 'runtime-reference')
    // The valid capability comes first, so it is already planned when the second asset fails. The
    // cleanup then discards it unread, and the count falls to zero.
    expect(() => sanitize({ sourceCapabilityId }, asset)).toThrow(refusal)
    expect(sources.count()).toBe(0)
  })
})
