/*
 * Takes uploads, describes an asset to its owner and hands out its bytes. An upload is parsed from
 * multipart, inspected, and stored with the facts found in its bytes; the answer carries the
 * address from which it can be fetched. Upload and metadata go through sessions.signedIn and
 * receive an account. Download receives none and relies on the file name and token in the address.
 */
import { exactRecord, oneOf } from '#shared/kit/records.ts'
import type { Account } from '../accounts/accounts.ts'
import type { Sessions } from '../accounts/sessions.ts'
import { type Answer, invalidRequest as fail, json, refusal, type Route, type ServiceRequest } from '../http/route.ts'
import { isSameSecret } from '../ids.ts'
import { assetFileName, type Assets, assetUrl } from './assets.ts'
import { inspectMedia } from './inspection.ts'

/**
 * Set as the limit for the whole multipart body, so form fields and boundaries count along with
 * the file: 257 × 1,048,576 = 269,484,032 bytes.
 */
const MAX_UPLOAD_BYTES = 257 * 1024 * 1024
const MEDIA_INPUT_PROTOCOL = 'runtime-media-input-v1'
/** Nothing is ever deleted here; clients only want to hear that an asset outlives their run. */
const PROMISED_LIFETIME_MS = 7 * 24 * 60 * 60_000

export interface AssetRoutesNeeds {
  readonly sessions: Sessions
  readonly assets: Assets
  readonly now: () => number
}

/**
 * Metadata and download share this refusal for several causes, among them a document and a wrong
 * file name, so the answer does not tell them apart.
 */
const assetNotFound = () => refusal(404, 'ASSET_NOT_FOUND', '素材不存在或已失效。')

async function readUpload({ body, headers }: ServiceRequest) {
  // Wrapping the body in a Response borrows the platform's multipart parser. It finds the boundary
  // in the content type, so without that header the parsing rejects and the upload is refused.
  const message = new Response(new Uint8Array(body), { headers: { 'content-type': headers['content-type'] ?? '' } })
  const parts = await message.formData().catch(() => fail('not a multipart form'))
  const required = ['file', 'kind', 'purpose', 'mimeType', 'filename'] as const
  // fromEntries keeps the last value of a repeated field. The declared mimeType and filename are
  // named as required here, yet they are not returned: the stored type comes from the inspection.
  const form = exactRecord(Object.fromEntries(parts), required, fail, ['projectId', 'workflowId', 'nodeId'])
  return {
    bytes: form.file instanceof Blob ? Buffer.from(await form.file.arrayBuffer()) : fail('no file'),
    kind: oneOf(form.kind, ['image', 'video', 'audio', 'document'], fail),
    purpose: oneOf(form.purpose, ['runtime_reference', 'assistant_reference'], fail),
  }
}

export function assetRoutes({ sessions, assets, now }: AssetRoutesNeeds): Route[] {
  async function upload(request: ServiceRequest, account: Account) {
    const { bytes, kind, purpose } = await readUpload(request)
    const facts = await inspectMedia(bytes, kind)
    // Reached when inspectMedia answers undefined, and before assets.add, so unreadable bytes are
    // not stored.
    if (!facts) throw refusal(415, 'ASSET_UNREADABLE', '无法识别这个素材文件，请换一个文件后重试。')
    const asset = assets.add(account.id, purpose, { ...facts, bytes })
    const { id, mimeType, sizeBytes } = asset
    return json({ ok: true, asset: { id, url: assetUrl(request.origin, asset), mimeType, sizeBytes } })
  }

  function metadata({ parameter, query }: ServiceRequest, account: Account) {
    if (query.get('inputMediaProtocol') !== MEDIA_INPUT_PROTOCOL) fail('unknown protocol')
    const asset = assets.ownedBy(account.id, parameter('id'))
    // Documents are treated as missing here, because this answer describes media inputs.
    if (!asset || asset.kind === 'document') throw assetNotFound()
    // The null defaults keep these keys in the answer, as JSON drops undefined ones. A WebM asset,
    // for example, has no known duration.
    const { id, kind: type, sha256, mimeType, sizeBytes, width = null, height = null, durationMs = null } = asset
    // Counted from the moment of this request, so asking again gives a later time.
    const expiresAt = new Date(now() + PROMISED_LIFETIME_MS).toISOString()
    return json({
      ok: true,
      protocol: MEDIA_INPUT_PROTOCOL,
      asset: { id, type, sha256, mimeType, sizeBytes, width, height, durationMs, expiresAt },
    })
  }

  async function download({ parameter, query }: ServiceRequest): Promise<Answer> {
    const asset = assets.byId(parameter('id'))
    // The name is checked before the token: a wrong name gives 404, a right name with a wrong
    // token 403.
    if (!asset || parameter('file') !== assetFileName(asset)) throw assetNotFound()
    if (!isSameSecret(query.get('token') ?? '', asset.token)) throw refusal(403, 'ASSET_FORBIDDEN', '素材地址无效。')
    // no-store keeps caches from holding a file whose address is its key, and nosniff keeps
    // browsers to the stated type.
    const headers = { 'content-type': asset.mimeType, 'cache-control': 'no-store', 'x-content-type-options': 'nosniff' }
    return { status: 200, headers, body: await assets.read(asset) }
  }

  return [
    {
      method: 'POST',
      path: '/runtime/assets/upload',
      maxBodyBytes: MAX_UPLOAD_BYTES,
      answer: sessions.signedIn(upload),
    },
    { method: 'GET', path: '/runtime/assets/:id/metadata', answer: sessions.signedIn(metadata) },
    { method: 'GET', path: '/runtime/assets/:id/:file', answer: download },
  ]
}
