/*
 * Exercises the canvas owner against a started test storage, then the helpers for submitted
 * documents and image bytes. The owner tests follow errors, retries and the end of a grant. The
 * others check limits at their exact edges, and that damaged or ambiguous input is told apart.
 * Pictures are made with sharp, except where a bare header is enough.
 */
import { deflateSync } from 'node:zlib'
import sharp from 'sharp'
import { describe, expect, it, vi } from 'vitest'
import { images } from '#desktop/images.ts'
import { startStorage } from '#main/storage/grants/testing.ts'
import { createExtensionCanvasOwner, waitForKnownBusyRoot } from './canvas-owner.ts'
import { documentBytes, submissionDigest } from './document-bytes.ts'
import { inspectAhead, inspectImage, readImageHeader } from './image-bytes.ts'

describe('work on the canvas of an extension', () => {
  it('answers with what it threw, never waits, and ends with the grant', async () => {
    const { storage, guard, page, open, activate, load } = startStorage()
    const owner = createExtensionCanvasOwner({ storage, guard }, page.event(), await open('a'))
    const fail = () => {
      throw new Error('磁盘空间不足')
    }
    await expect(owner.withRoot(fail)).rejects.toThrow('磁盘空间不足')
    // An async callback is refused even though it does nothing, since its promise could settle
    // after the root is released.
    await expect(owner.withRoot(async () => {})).rejects.toThrow('扩展文件操作必须在当前存储锁内完成。')
    expect(await owner.withRoot((root) => root.readDraft().nodes)).toEqual([])
    // Showing another canvas ends the first grant, and the owner bound to it can't be used any
    // more.
    await activate(load('b'))
    await expect(owner.withRoot(() => 1)).rejects.toThrow('当前画布无法读取或保存扩展结果。')
  })

  it('is tried again only while nobody got to the root', async () => {
    vi.useFakeTimers()
    const attempt = vi.fn(() => Promise.resolve({ ok: false, code: 'STORAGE_ROOT_BUSY' } as const))
    const outcome = waitForKnownBusyRoot(attempt)
    // Attempts fall at 0, 100 and 200 ms, so this covers both pauses and the third attempt.
    await vi.advanceTimersByTimeAsync(200)
    expect([await outcome, attempt.mock.calls.length]).toEqual([{ ok: false, code: 'STORAGE_ROOT_BUSY' }, 3])
    vi.useRealTimers()
    const failing = vi.fn(() => Promise.resolve({ ok: false, code: 'STORAGE_PREPARATION_FAILED' } as const))
    await waitForKnownBusyRoot(failing)
    expect(failing).toHaveBeenCalledOnce()
  })
})

describe('submitted bytes', () => {
  // The checks run in order: type, size, then fixed memory. The last two rows therefore hold one
  // byte, as an empty one would already fail for its size.
  it.each([
    [undefined, 2, '编辑工程素材格式无效。'],
    [null, 1, '当前扩展接口不支持工程素材。'],
    [new Uint8Array(), 2, '编辑工程素材为空或超过64MB。'],
    [new Uint8Array(new SharedArrayBuffer(1)), 3, '编辑工程素材必须是固定字节。'],
    [Reflect.construct(ArrayBuffer, [1, { maxByteLength: 2 }]), 3, '编辑工程素材必须是固定字节。'],
  ])('are no document as %o for host interface %i', (value, hostApi, error) => {
    expect(() => documentBytes(value, hostApi)).toThrow(error)
  })

  it('are copied as far as they are viewed, and told apart by where each part ends', () => {
    const given = Uint8Array.of(1, 2, 3)
    // The view starts at the second byte, so only 2 and 3 are copied. Clearing the source
    // afterwards shows that the copy has its own memory.
    const copied = documentBytes(given.subarray(1), 3)
    given.fill(0)
    expect([[...copied!], documentBytes(undefined, 1)]).toEqual([[2, 3], null])

    const [a, ab] = [Buffer.from('a'), Buffer.from('ab')]
    // Without a document the parts are simply joined, and both calls hash "abc". With one, the
    // lengths 1 and 2 go in before the first parts and keep them apart.
    expect(submissionDigest(a, 'bc', null)).toBe(submissionDigest(ab, 'c', null))
    expect(submissionDigest(a, 'bc', a)).not.toBe(submissionDigest(ab, 'c', a))
    // A stored record compares with this.
    expect(submissionDigest(a, '{}', ab)).toBe('eda9cf41c032699245efe8865e423bc4b5368d2ea079944e6bc8949fcafe1477')
  })
})

describe('an image', () => {
  const picture = (width: number, height: number) =>
    sharp({ create: { width, height, channels: 3, background: '#37a' } })

  it('has to decode as far as its header claims', async () => {
    const whole = await picture(2, 3).png().toBuffer()
    expect(await inspectImage(images, whole, true)).toEqual({ mimeType: 'image/png', width: 2, height: 3 })
    // The header stays whole, so reading it still succeeds and only decoding notices the loss.
    const cut = whole.subarray(0, -30)
    await expect(inspectImage(images, cut)).rejects.toThrow('图片无法完整解码。')
    // A picture that fails to decode doesn't reject here. Its error is kept and thrown when that
    // picture is asked for.
    const inspect = await inspectAhead(images, [whole, cut])
    // A copy is found as well, because pictures are matched by their bytes.
    expect(inspect(Buffer.from(whole))).toMatchObject({ width: 2 })
    expect(() => inspect(cut)).toThrow('图片无法完整解码。')
    const jpeg = await picture(5, 4).jpeg().toBuffer()
    expect(readImageHeader(jpeg)).toEqual({ mimeType: 'image/jpeg', width: 5, height: 4 })
    // With only PNG allowed, a JPEG yields no size and counts as 0 by 0, hence the message about
    // size.
    expect(() => readImageHeader(jpeg, true)).toThrow('图片尺寸无效或过大')
  })

  it('has at most 24 Mi pixels', () => {
    const header = (width: number, height: number) => {
      const size = Buffer.alloc(8)
      size.writeUInt32BE(width)
      size.writeUInt32BE(height, 4)
      return Buffer.concat([Buffer.from('89504e470d0a1a0a0000000d49484452', 'hex'), size, deflateSync('')])
    }
    // 16,384 × 1,536 is 25,165,824, exactly the limit. One more row exceeds it, while 16,385 × 1
    // has few pixels but too long a side.
    expect(readImageHeader(header(16_384, 1_536))).toMatchObject({ height: 1_536 })
    for (const [width, height] of [
      [16_384, 1_537],
      [16_385, 1],
      [0, 1],
    ] as const) {
      expect(() => readImageHeader(header(width, height))).toThrow('图片尺寸无效或过大')
    }
  })
})
