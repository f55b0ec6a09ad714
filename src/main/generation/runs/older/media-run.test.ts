/*
 * Runs the path of a media run from the assistant's plan to the HTTP exchange. Two valid choices
 * are compiled into requests, and tables of single changes then show which reason code refuses
 * them. Results are checked next, in the form with addresses and in the stable form without a
 * clock. The client is tested last against a relay started by `startRelay`, whose `seen` list
 * shows what was really sent. The cases share the run-v1 fixtures, so a request compiled here has
 * to equal the one the result and client cases start from.
 */
import { describe, expect, it } from 'vitest'
import { freezeGenerationCatalogModel } from '#shared/models/protocols/run-v1/catalog.ts'
import {
  ACK,
  at,
  AUDIO_CAPABILITY,
  FUNDING,
  PREPARED,
  QUOTE,
  SOUND,
  SUCCEEDED,
  TASK,
  VIDEO_CAPABILITY,
} from '#shared/models/protocols/run-v1/testing.ts'
import { changed } from '#shared/models/protocols/testing.ts'
import { modelAccountDigest } from '#main/account/cloud/model-http/model-account.ts'
import { type Replier, startRelay } from '../direct/testing.ts'
import { createGenerationRunHttp } from './media-http.ts'
import { cleanResult, cleanStableResult, stableResult } from './media-results.ts'
import { compileGenerationRunSelection as compile, type MediaRunChoice } from './media-selection.ts'

/**
 * Anchored at both ends, so a longer code with the same start does not pass: `RESULT` fails to
 * match `GENERATION_RUN_RESULT_EXPIRED`.
 */
const failure = (reason: string) => new RegExp(`^GENERATION_RUN_${reason}$`)
const SETTINGS = 'plan.request.node.generationSettings'
const DATA = 'plan.originalDraft.nodes.0.data'

/**
 * Builds a choice in which plan, draft, binding and catalog agree, so that a case can break one
 * link at a time. The spec id of the first profile serves as preset, default spec and sole catalog
 * spec. `settings` and `data` are spread last and can therefore replace the defaults.
 */
function choiceOf(
  generationRun: typeof AUDIO_CAPABILITY | typeof VIDEO_CAPABILITY,
  settings: object,
  data: object,
): MediaRunChoice {
  const kind = generationRun.mediaKind
  const specId = generationRun.inputProfiles[0]!.specId
  const runtime = { appId: 'app', modelId: 'model', defaultSpecId: specId }
  return {
    plan: {
      kind,
      nodeId: 'node',
      request: {
        node: { input: '你好', generationSettings: { modelItemId: 'item', sizePreset: specId, ...settings } },
      },
      originalDraft: {
        nodes: [{ id: 'node', type: `tessary-v2-basic-${kind}`, data: { kind, modelId: 'item', lineId: '', ...data } }],
      },
      executionIdentity: { generationAttemptId: 'run:1' },
    },
    binding: { modelItemId: 'item', modelId: 'model', appId: 'app', kind },
    catalogModel: freezeGenerationCatalogModel({
      id: 'model',
      capability: kind,
      title: '模型',
      routingMode: 'auto',
      runtime,
      specs: [{ id: specId, label: '规格' }],
      generationRun,
    }),
    fundingContext: FUNDING,
    maxUserChargePoints: '5',
  }
}

/**
 * The two kinds save their spec differently: audio under `specId`, video under `qualityId`, which
 * is read when `specId` is open. The audio settings name no voice, format or speed, so these must
 * come from the profile.
 */
const CHOICES = {
  audio: choiceOf(AUDIO_CAPABILITY, { taskType: 'audio.generate' }, { specId: 'speech', authorizedVoiceClone: false }),
  video: choiceOf(
    VIDEO_CAPABILITY,
    { aspectRatio: '16:9', durationSeconds: 5, videoAudioMode: 'audio' },
    { qualityId: 'hd', aspectRatio: '16:9', durationId: '5s', generateAudio: true },
  ),
}

describe('a plan', () => {
  it('takes what the profile allows in one way only', () => {
    expect(compile(CHOICES.audio)).toEqual(PREPARED)
    expect(compile(CHOICES.video).body.input).toMatchObject({
      aspectRatio: '16:9',
      durationSeconds: 5,
      audioEnabled: true,
    })
  })

  // One member changes per row. An empty `lineId` in the settings is refused because its key alone
  // is foreign to this protocol, and a pitch of 0 because it is still a value. 120 seconds ends in
  // MEDIA_LIMIT although `durationId` no longer matches either, since the limit is tested first.
  // `audioEnabled: false` overrides the saved `generateAudio: true` and so contradicts the audio
  // mode.
  it.each([
    ['audio', 'plan.request.referenceAssets', [{}], 'SELECTION'],
    ['audio', `${SETTINGS}.lineId`, '', 'SELECTION'],
    ['audio', `${SETTINGS}.taskType`, undefined, 'SELECTION'],
    ['audio', `${DATA}.audioPitch`, 0, 'SELECTION'],
    ['audio', `${DATA}.audioVoice`, 'warm', 'SELECTION'],
    ['audio', `${DATA}.specId`, '', 'SELECTION'],
    ['audio', 'catalogModel.generationRun.inputProfiles.0.voiceIds.1', 'calm', 'CONTRACT'],
    ['video', `${SETTINGS}.durationSeconds`, 120, 'MEDIA_LIMIT'],
    ['video', `${DATA}.audioEnabled`, false, 'SELECTION'],
    ['video', `${DATA}.durationId`, '8s', 'SELECTION'],
  ] as const)('for %s is refused with %s %j', (kind, path, member, reason) => {
    expect(() => compile(changed(CHOICES[kind], path, member))).toThrow(failure(reason))
  })
})

describe('a result', () => {
  const live = { apiOrigin: 'https://api.example', now: 30_000 }
  const asset = { ...SOUND, expiresAt: at(120), url: `${live.apiOrigin}/runtime/assets/a/audio.mp3?token=1` }
  const { ok, protocol, taskId, mediaKind, state, resultDigest } = SUCCEEDED
  const result = { ok, protocol, taskId, mediaKind, state, resultDigest, assets: [asset], expiresAt: at(120) }

  // The stable form is checked without a clock or origin and comes back equal, so it can be read
  // after the addresses have run out. The form with addresses is not accepted in its place. A
  // clock that reaches 120_000 already counts as expired.
  it('outlives its expiry in the stable form only', () => {
    const stable = stableResult(cleanResult(result, SUCCEEDED, PREPARED, live))
    expect(cleanStableResult(stable, SUCCEEDED, PREPARED)).toEqual(stable)
    expect(() => cleanStableResult(result, SUCCEEDED, PREPARED)).toThrow(failure('CONTRACT'))
    expect(() => cleanResult(result, SUCCEEDED, PREPARED, { ...live, now: 120_000 })).toThrow(failure('RESULT_EXPIRED'))
  })

  // `resultDigest` stays that of the untouched result. A changed channel count is acceptable as an
  // asset and is caught by the digest alone, while the other rows fail before the digest is
  // compared.
  it.each([
    ['assets', [], 'RESULT'],
    ['assets.1', asset, 'ASSET'],
    ['assets.0.mimeType', 'audio/wav', 'ASSET'],
    ['assets.0.url', asset.url.replace('api', 'other'), 'ASSET_URL'],
    ['assets.0.channels', 2, 'DIGEST'],
  ])('is refused with %s changed', (path, member, reason) => {
    expect(() => cleanResult(changed(result, path, member), SUCCEEDED, PREPARED, live)).toThrow(failure(reason))
  })

  // The digest still belongs to the sound, so DIGEST is the furthest a clip can get and proves
  // that its asset checks passed. For 5 requested seconds, 5001 ms passes and 5002 ms does not.
  it.each([
    [{}, 'DIGEST'],
    [{ height: 1088 }, 'ASSET'],
    [{ durationMs: 5002 }, 'ASSET'],
    [{ hasAudio: false }, 'ASSET'],
  ])('of a video with %j gets as far as %s', (changes, reason) => {
    const prepared = compile(CHOICES.video)
    const status = { ...SUCCEEDED, mediaKind: 'video', requestDigest: prepared.requestDigest } as const
    const { sampleRateHz: _rate, channels: _channels, ...file } = asset
    const clip = {
      ...file,
      kind: 'video',
      mimeType: 'video/mp4',
      width: 1920,
      height: 1080,
      durationMs: 5001,
      hasAudio: true,
      ...changes,
    }
    expect(() => cleanResult({ ...result, mediaKind: 'video', assets: [clip] }, status, prepared, live)).toThrow(
      failure(reason),
    )
  })
})

describe('the client', () => {
  // The expected digest comes from the unchanged connection, while `onRead` may alter what the
  // client reads later. That is how a case switches the account or moves the clock between the
  // first check and the send.
  async function clientOf(reply: Replier, onRead: () => object = () => ({}), now = () => 0) {
    const { origin, seen } = await startRelay(reply)
    const connection = { baseUrl: origin, appId: 'app', accountId: 'account', accessToken: 'token' }
    const readConnection = () => ({ ...connection, ...onRead() })
    const expectedAccountDigest = modelAccountDigest(connection)
    return {
      seen,
      client: createGenerationRunHttp({ readConnection, expectedAccountDigest, allowLoopback: true, now }),
    }
  }
  const unknown = (reason: string) => ({ code: `GENERATION_RUN_${reason}`, requestState: 'unknown' })
  // The mixed case and the charset parameter are deliberate: both must still be recognised as
  // JSON.
  const asJson = (body: string | Buffer) => ({ body, headers: { 'content-type': 'Application/JSON; charset=utf-8' } })

  // Trailing spaces are valid after JSON, so the padding changes the size and not the value. One
  // byte more is refused in the table below.
  it('reads an answer of exactly the limit', async () => {
    const { client, seen } = await clientOf(() => asJson(JSON.stringify(ACK).padEnd(131_072)))
    expect(await client.lookup(PREPARED)).toEqual(ACK)
    expect(seen[0]?.path).toBe('/runtime/generation-runs/by-client-id/run%3A1?appId=app')
  })

  // Refusals made by the client itself keep their own code. A redirect, an oversized body and a
  // decoding error carry no code of this protocol and end as HTTP_UNCONFIRMED.
  it.each<[string, ReturnType<Replier>, string]>([
    ['202', { status: 202, body: ACK }, 'HTTP_RESPONSE'],
    ['another type', { body: ACK, headers: { 'content-type': 'application/jsonp' } }, 'HTTP_RESPONSE'],
    ['a redirect', { status: 307, headers: { location: '/' } }, 'HTTP_UNCONFIRMED'],
    ['too much', asJson(JSON.stringify(ACK).padEnd(131_073)), 'HTTP_UNCONFIRMED'],
    ['broken UTF-8', asJson(Buffer.from([0xff])), 'HTTP_UNCONFIRMED'],
    ['a list', { body: [] }, 'JSON'],
  ])('sends once a create that is answered with %s', async (_name, reply, reason) => {
    const { client, seen } = await clientOf(() => reply)
    await expect(client.create(PREPARED, QUOTE)).rejects.toMatchObject(unknown(reason))
    // An uncertain create must not be repeated, because the first one may have started the run.
    expect(seen).toHaveLength(1)
  })

  it('sends nothing for another account, an expiring quote or a climbing task id', async () => {
    let time = 0
    const stranger = await clientOf(
      () => undefined,
      () => ({ accountId: 'other' }),
    )
    // Reading the connection moves the clock to 10_000. The quote thus passes the check at 0 and
    // fails the second one, made when the headers are built.
    const slow = await clientOf(
      () => undefined,
      () => ({ readAt: (time = 10_000) }),
      () => time,
    )
    await expect(stranger.client.quote(PREPARED)).rejects.toMatchObject(unknown('ACCOUNT'))
    await expect(slow.client.create(PREPARED, QUOTE)).rejects.toMatchObject(unknown('QUOTE'))
    // The path is built before the exchange begins, so this failure is thrown as it is, without
    // `requestState`.
    const climbing = slow.client.status(PREPARED, QUOTE, { ...TASK[2], taskId: '..' })
    await expect(climbing).rejects.toThrow(failure('IDENTITY'))
    await expect(climbing).rejects.not.toHaveProperty('requestState')
    expect([...stranger.seen, ...slow.seen]).toEqual([])
  })

  it('ends with the signal of its caller', async () => {
    const caller = new AbortController()
    const { client } = await clientOf(() => {
      // The abort comes once the request has reached the relay, which is why its outcome stays
      // unknown.
      caller.abort()
      return 'stay silent'
    })
    await expect(client.lookup(PREPARED, caller.signal)).rejects.toMatchObject(unknown('HTTP_ABORTED'))
  })
})
