/*
 * Pins down which media a turn lists and when a turn is refused. The manifest cases vary one
 * default conversation, the adapter case builds a second turn on the first, and the last case
 * covers the kinds that a tool result may show. Expected errors are matched by part of their code.
 */
import { expect, it, test } from 'vitest'
import { CAPABILITIES, MEDIA_INPUT as CAPABILITY, PICTURE, sampleInput } from '#shared/assistant/model/testing.ts'
import type { MediaReference, TurnMessage } from '#shared/assistant/model/wire-records.ts'
import { buildTurnMediaManifest, createMediaTurnInputAdapter, nativeToolMediaTypes } from './turn-media.ts'

const MODEL = CAPABILITIES['model-task-v4']
/**
 * Without a second argument every id shares one digest, so references differ by id alone; passing
 * a digest makes an id stand for other content.
 */
const reference = (id: string, sha256 = PICTURE.sha256): MediaReference => ({ ...PICTURE, id, sha256 })
const showing = (...assetIds: string[]): TurnMessage => ({
  role: 'user',
  content: [{ type: 'text', text: 'See' }, ...assetIds.map((assetId) => ({ type: 'media' as const, assetId }))],
})

// The last column is either the listed ids or, as a string, the end of the error code.
it.each<[string, Partial<Parameters<typeof buildTurnMediaManifest>[0]>, readonly string[] | string]>([
  ['each medium once, in order', { references: ['b', 'a'].map((id) => reference(id)) }, ['a', 'b']],
  [
    'only what the new messages name',
    { prefixLength: 1, priorReferences: [reference('a')], references: [reference('b')] },
    ['b'],
  ],
  ['a medium without a reference', { references: [reference('a')] }, 'BINDING_MISSING'],
  ['a reference that nobody names', { references: ['a', 'b', 'c'].map((id) => reference(id)) }, 'UNUSED_REFERENCES'],
  [
    'a medium that has become another',
    { references: [reference('a'), reference('b')], priorReferences: [reference('a', 'c'.repeat(64))] },
    'ASSET_IDENTITY_CHANGED',
  ],
  ['no capability', { references: [reference('a'), reference('b')], capability: undefined }, 'NOT_QUALIFIED'],
  ['a wrong beginning', { prefixLength: 3 }, 'PREFIX'],
])('lists for a turn %s', (_, changes, expected) => {
  // The default conversation names a once and b twice, so a correct manifest holds two entries.
  // Each case overrides single fields; a `capability` of undefined replaces the default as well.
  const build = () =>
    buildTurnMediaManifest({ messages: [showing('a'), showing('b', 'b')], capability: CAPABILITY, ...changes })
  if (typeof expected === 'string') expect(build).toThrow(`HARNESS_MEDIA_INPUT_${expected}`)
  else expect(build().map(({ id }) => id)).toEqual(expected)
})

test('a turn keeps the protocol of its task, and only appends', async () => {
  const adapter = createMediaTurnInputAdapter({
    processInput: CAPABILITY,
    modelTurn: MODEL,
    readReferences: async ({ assetIds }) => assetIds.map((id) => reference(id)),
  })
  const { signal } = new AbortController()
  const raw = sampleInput()
  // Without media the input carries no media protocol, even from an adapter that supports it.
  expect(await adapter.prepare(raw, [], signal)).not.toHaveProperty('inputMediaProtocol')
  const withMessages = (...messages: TurnMessage[]) => ({ ...raw, input: { ...raw.input, messages } })
  const first = await adapter.prepare(withMessages(showing('a')), [], signal)
  expect(first.referenceAssets).toEqual([reference('a')])
  // The second message names nothing new, so no reference is listed. The protocol stays, because
  // the conversation as a whole still names a.
  const second = await adapter.prepare(withMessages(showing('a'), showing()), [first], signal)
  expect(second).toMatchObject({ referenceAssets: [], inputMediaProtocol: 'runtime-media-input-v1' })
  // The first turn began with a message showing a, so a conversation that begins with b does not
  // continue it.
  await expect(adapter.prepare(withMessages(showing('b')), [first], signal)).rejects.toThrow('INPUT_PREFIX')
  // These messages do not continue the first turn either; the task is compared before the
  // beginning, hence this code.
  await expect(adapter.prepare({ ...raw, taskId: 'task-2' }, [first], signal)).rejects.toThrow('TASK_MISMATCH')
  await expect(adapter.prepare(raw, [], AbortSignal.abort())).rejects.toThrow('INPUT_STOPPED')
})

test('a tool may show what the model takes as it is', () => {
  expect(nativeToolMediaTypes(CAPABILITY, MODEL)).toEqual(['image'])
  // Switching off media in tool results leaves no kinds, although the model still takes images in
  // messages.
  expect(nativeToolMediaTypes({ ...CAPABILITY, toolResultMedia: false }, MODEL)).toEqual([])
  expect(nativeToolMediaTypes(undefined, MODEL)).toEqual([])
})
