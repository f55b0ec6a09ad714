/*
 * Runs capture, preflight and preparation against an in-memory journal and a stub service, with
 * one tiny picture as the file throughout. `requestOf` and `captureOf` build a valid capture that
 * a test spoils in one place. `preparing` keeps its record and its counters across several runs,
 * which is how the tests show what a repeated preparation does and does not repeat. The last test
 * checks an origin against an asset directly.
 */
import { createHash } from 'node:crypto'
import { describe, expect, test } from 'vitest'
import { changed, HEX, IMAGE_PROFILE, IMAGE_REFERENCE } from '#shared/models/protocols/testing.ts'
import { assertAsset, fromOutput } from '#main/generation/records/references/media-origin.ts'
import * as referenceCapture from './reference-capture.ts'
import type { CaptureNeeds } from './reference-capture.ts'
import { referenceHash, sameSources } from '#main/generation/records/references/reference-manifest.ts'
import * as referenceRecord from '#main/generation/records/references/reference-record.ts'
import type { ReferencePreparation } from '#main/generation/records/references/reference-record.ts'
import * as referenceUploads from './reference-uploads.ts'
import type { PreparationNeeds } from './reference-uploads.ts'
import type { ResolvedReference, RunRequest } from '#main/generation/records/references/types.ts'

/**
 * Twenty bytes: a signature, an end marker and zeros, enough for type detection but with no
 * picture in it, which is why the image reader is stubbed. Latin-1 keeps \x89 a single byte; UTF-8
 * would make it two.
 */
const PNG = Buffer.from('\x89PNG\r\n\x1a\n\0\0\0\0IEND\0\0\0\0', 'latin1')
const FILE = { sha256: createHash('sha256').update(PNG).digest('hex'), mimeType: 'image/png', sizeBytes: PNG.length }
const SIZE = { width: 4, height: 3 }
const EXPIRY = '2026-02-01T00:00:00.000Z'
const OWNER = { accountDigest: HEX, appId: 'app' }
/**
 * The two expiry dates differ on purpose of the last test: it expects the earlier one, `EXPIRY`,
 * back and not the asset's own date in 2027.
 */
const ORIGIN = fromOutput({
  ...OWNER,
  taskId: 'task',
  resultExpiresAt: EXPIRY,
  asset: { id: 'generated', kind: 'image', ...FILE, ...SIZE, expiresAt: '2027-01-01T00:00:00.000Z' },
})
/**
 * The minimum equals `SIZE` exactly, so the picture just fits and a minimum one pixel wider
 * refuses it.
 */
const WITH_GEOMETRY = {
  ...IMAGE_PROFILE,
  referenceRules: [{ ...IMAGE_REFERENCE, imageGeometry: { minWidth: 4, minHeight: 3 } }],
}

/**
 * Each argument becomes one asset, and its fields override the defaults; no argument gives an
 * empty list.
 */
const requestOf = (...assets: Partial<ResolvedReference>[]): RunRequest => ({
  source: '',
  node: { id: 'node', kind: 'image', nodeView: 'content', modelMode: 'preset', input: '' },
  referenceAssets: assets.map((asset) => ({ id: 'picture', type: 'image', __mainOwnedBytes: PNG, ...asset })),
})

const captureOf = (request: RunRequest, needs: Partial<CaptureNeeds> = {}) =>
  referenceCapture.capture({
    ...OWNER,
    contextDigest: HEX,
    request,
    readRemote: async () => PNG,
    images: { headerSize: () => SIZE, decodeImage: async () => SIZE },
    assertActive: () => {},
    ...needs,
  })

/** A journal and a service that outlive one preparation. */
async function preparing(asset: Partial<ResolvedReference> = {}) {
  const captured = await captureOf(requestOf(asset))
  // `says` overrides single fields of the metadata answer, and `losesAnswer` makes an upload fail
  // after it was counted.
  const service = { uploads: 0, reads: 0, losesAnswer: false, says: {} }
  let record: ReferencePreparation | undefined
  // The required expiry lies one millisecond before `EXPIRY`, the closest value that still passes.
  const needs: PreparationNeeds = {
    captured,
    appId: 'app',
    minimumExpiresAt: Date.parse(EXPIRY) - 1,
    assertActive: () => {},
    port: {
      // Only the first call creates a record. Later ones get the advanced one back, which makes a
      // second `run` a continuation.
      capture: async (manifest) => (record ??= referenceRecord.initial(manifest)),
      append: async (_version, event) => (record = referenceRecord.advance(record, event)),
    },
    http: {
      async uploadMedia() {
        // Counted before the throw, since a lost answer still means that the file was sent.
        service.uploads += 1
        if (service.losesAnswer) throw new Error('lost')
        return { assetId: 'uploaded' }
      },
      async json({ path }) {
        service.reads += 1
        // The id is echoed from the path: "/runtime/assets/uploaded/metadata" splits into "",
        // "runtime", "assets", "uploaded", so index 3 holds it.
        const found = { id: path.split('/')[3], type: 'image', ...FILE, ...SIZE, durationMs: null, expiresAt: EXPIRY }
        return {
          status: 200,
          body: { ok: true, protocol: 'runtime-media-input-v1', asset: { ...found, ...service.says } },
        }
      },
    },
  }
  return { service, run: (change: Partial<PreparationNeeds> = {}) => referenceUploads.prepare({ ...needs, ...change }) }
}

describe('capture', () => {
  // In order: no asset, a wrong recorded hash, bytes of the same length without a signature, and
  // four damaged origins. One trailing space is enough to refuse an origin. `replace` with a
  // string changes just the first match.
  test.each([
    ['REFERENCE_LIMIT', requestOf()],
    ['REFERENCE_CHANGED', requestOf({ contentSha256: HEX })],
    ['REFERENCE_MIME', requestOf({ __mainOwnedBytes: Buffer.alloc(20) })],
    ['V2_JSON', requestOf({ cloudMediaOriginJson: 'invalid-generation-media-origin' })],
    ['MEDIA_ORIGIN', requestOf({ cloudMediaOriginJson: `${ORIGIN} ` })],
    ['REFERENCE_ORIGIN', requestOf({ cloudMediaOriginJson: ORIGIN.replace(FILE.sha256, HEX) })],
    ['REFERENCE_ACCOUNT', requestOf({ cloudMediaOriginJson: ORIGIN.replace(HEX, 'b'.repeat(64)) })],
  ])('fails with %s', async (code, request) => {
    await expect(captureOf(request)).rejects.toThrow(code)
  })

  test('reads image facts only for a rule with a geometry, and believes only a full decode', async () => {
    const request = requestOf({})
    const { manifest } = await captureOf(request, { profile: WITH_GEOMETRY })
    expect(manifest.sources[0]!.imageFacts).toEqual({ ...SIZE, orientation: 1 })
    referenceCapture.preflight(manifest, request, WITH_GEOMETRY)
    // The facts are valid, but this profile has no geometry to justify them.
    expect(() => referenceCapture.preflight(manifest, request, IMAGE_PROFILE)).toThrow('REFERENCE_GEOMETRY')
    const wider = changed(WITH_GEOMETRY, 'referenceRules.0.imageGeometry.minWidth', 5)
    expect(() => referenceCapture.preflight(manifest, request, wider)).toThrow('REFERENCE_GEOMETRY')
    // Header and decode disagree, 4×3 against 3×4, and the capture fails instead of choosing one.
    const images = { headerSize: () => SIZE, decodeImage: async () => ({ width: 3, height: 4 }) }
    await expect(captureOf(request, { profile: WITH_GEOMETRY, images })).rejects.toThrow('REFERENCE_IMAGE_DECODE')
  })

  test('a manifest is held against the profile before an upload, and against the request afterwards', async () => {
    // All three assets share id and bytes. Capture accepts them, while the profile refuses three
    // pictures even though they come to only 60 bytes.
    const request = requestOf({}, {}, {})
    const { manifest } = await captureOf(request)
    expect(() => referenceCapture.preflight(manifest, request, IMAGE_PROFILE)).toThrow('REFERENCE_LIMIT')
    sameSources(manifest, request)
    // Same bytes under another id count as a different source.
    expect(() => sameSources(manifest, requestOf({}, {}, { id: 'other' }))).toThrow('REFERENCE_CHANGED')
  })

  test('the id of a stored record keeps its form', () => {
    // The text is spelled out, with its prefix and sorted keys, because stored ids depend on it
    // byte for byte. The input below has its keys the other way round to show that their order is
    // irrelevant.
    const expected = createHash('sha256').update('tessary-generation-reference-v1\n{"a":1,"b":2}').digest('hex')
    expect(referenceHash({ b: 2, a: 1 })).toBe(expected)
  })
})

describe('preparation', () => {
  test('uploads once, and has the service confirm the file each time', async () => {
    const { service, run } = await preparing()
    await run()
    const { pinnedReferences, state } = await run()
    expect(pinnedReferences).toMatchObject([{ sourceAssetId: 'picture', assetId: 'uploaded', ...FILE, ...SIZE }])
    // One upload and two reads. The journal took `requested`, `acknowledged` and `metadata` in the
    // first run and `metadata` alone in the second: four events, version 4.
    expect([service.uploads, service.reads, state.version]).toEqual([1, 2, 4])
    // This file has no origin, so `verify` lets it through and the refusal comes from `pinned`,
    // after the read.
    await expect(run({ minimumExpiresAt: Date.parse(EXPIRY) })).rejects.toThrow('REFERENCE_EXPIRED')
    service.says = { sizeBytes: 1 }
    await expect(run()).rejects.toThrow('REFERENCE_METADATA')
  })

  test('an upload whose answer was lost is never sent again', async () => {
    const { service, run } = await preparing()
    service.losesAnswer = true
    await expect(run()).rejects.toThrow('lost')
    // The stored phase is past `captured`, so this run skips the upload and stops at the missing
    // asset id.
    await expect(run()).rejects.toThrow('REFERENCE_UPLOAD_UNKNOWN')
    expect(service.uploads).toBe(1)
  })

  test('a generated file is not uploaded, and not even asked about once it has expired', async () => {
    const { service, run } = await preparing({ cloudMediaOriginJson: ORIGIN })
    await expect(run({ minimumExpiresAt: Date.parse(EXPIRY) })).rejects.toThrow('REFERENCE_EXPIRED')
    expect((await run()).pinnedReferences[0]!.assetId).toBe('generated')
    // The single read belongs to the second run; the expired one failed before asking.
    expect([service.uploads, service.reads]).toEqual([0, 1])
  })
})

test.each([{ width: 5 }, { asyncTaskId: 'other' }, { contentSha256: HEX }])('an origin does not fit %j', (change) => {
  const asset = { type: 'image', ...FILE, ...SIZE, contentSha256: FILE.sha256, parentTaskId: 'task' } as const
  // The unchanged asset must fit first, or the failures below would prove nothing about the one
  // field that differs.
  expect(assertAsset(ORIGIN, asset, OWNER).expiresAt).toBe(EXPIRY)
  expect(() => assertAsset(ORIGIN, { ...asset, ...change })).toThrow('MEDIA_ORIGIN')
})
