/*
 * Follows pictures attached to a message from the page's bytes to the model's input, and checks
 * that each is uploaded no more than once. `createMediaRun` joins the real run methods over one
 * run state with a small thread store that answers from memory. `prepare` records and captures the
 * pictures, `startProcess` builds a process that resolves messages into text and media, and
 * `drive` carries the run to its end. The tests then read the requests at the service and the
 * records in the run's state, after failures, restarts and a message that arrives midway.
 */
import { expect, it } from 'vitest'
import { sha256 } from '#primitives'
import { temporaryFolder } from '#main/platform/files/testing.ts'
import { createGoalContinuationOwner } from '#main/assistant/loop/goals/continuation-owner.ts'
import { attachmentRefDigestOf } from '#main/assistant/loop/media/message-proof.ts'
import { createMediaEvidenceOwner } from '#main/assistant/loop/media/evidence-owner.ts'
import { createMessageMediaInput } from '#main/assistant/loop/media/message-input.ts'
import { createSubmissionMediaRuntime } from '#main/assistant/loop/media/submission-media-runtime.ts'
import {
  recoverMessageMediaPreparation,
  startMessageMediaPreparation,
} from '#main/assistant/loop/media/preparation-run.ts'
import { createMessageMediaPreparationWork } from '#main/assistant/loop/media/preparation-work.ts'
import type { ModelTurnPortOptions } from '#main/assistant/loop/model/port-context.ts'
import { createMemoryStore } from '#main/assistant/loop/model/testing.ts'
import { createHarnessMediaSourceMethods } from '#main/assistant/loop/run-methods/media-source-methods.ts'
import {
  createHarnessMediaUploadMethods,
  createMediaEvidenceMethods,
} from '#main/assistant/loop/run-methods/media-upload-methods.ts'
import { createGoalMethods } from '#main/assistant/loop/run-methods/goal-methods.ts'
import {
  createGoalMediaReader,
  createSubmissionMediaMethods,
} from '#main/assistant/loop/run-methods/submission-media-methods.ts'
import { createMessageMediaPreparationMethods } from '#main/assistant/loop/run-methods/preparation-methods.ts'
import { SCOPE } from '#main/assistant/loop/run-methods/testing.ts'
import { writePicture } from '#service/media/picture.ts'
import { encodeAssistantAttachmentRef } from '#shared/assistant/formats/attachment-ref.ts'
import { defer } from '#shared/kit/waiting.ts'
import { connectModel, createRun, CURRENT, type Terms } from './assistant-run.ts'

const WITH_MEDIA: Terms = { ...CURRENT, negotiation: { ...CURRENT.negotiation, includeMediaCapabilities: true } }
/**
 * `THREAD` is the scope without its run id, as needed by calls that concern the thread.
 */
const { runId: _, ...THREAD } = SCOPE
const UPLOADS = { method: 'POST', path: '/runtime/assets/upload' }

const [firstRef, secondRef] = ['node-1', 'node-2'].map((nodeId) =>
  encodeAssistantAttachmentRef({ kind: 'image', label: '海', nodeId, nodeTitle: `海边 ${nodeId}`, createdAt: 1 }),
) as [string, string]

/**
 * The seed decides the picture: the test of equal pictures relies on equal seeds giving equal
 * bytes.
 */
const pictureOf = (seed: number) => writePicture({ prompt: 'sea', seed: String(seed), width: 16, height: 16 }, 'png')

/** A run whose message carries pictures, with everything that keeps and sends them. */
async function createMediaRun(attachmentRefs = [firstRef], seeds = [1]) {
  const connection = await connectModel(WITH_MEDIA)
  const { selection, service } = connection
  const created = createRun(connection)
  const { run } = created
  const message = { messageId: 'message-1', role: 'user', body: 'Hello', attachmentRefs }
  // The digest is taken from the id, not the body. That is enough here, as the readers below and
  // the kept messages use the same rule and so agree with each other.
  const digestOf = (messageId: string) => sha256(messageId)
  interface Question {
    readonly messageId: string
    readonly attachmentRefDigest: string
  }
  // The proof repeats the digest that it was asked about, so it confirms any attachment of the
  // message.
  const proofOf = ({ messageId, attachmentRefDigest }: Question) =>
    ({ kind: 'message', messageId, messageDigest: digestOf(messageId), attachmentRefDigest }) as const
  // Holds messages that arrive later, by id. It starts empty, so until a test fills it no such
  // message has submission media or a goal proof.
  const kept = new Map<string, unknown>()
  const threadStore = {
    readHarnessSubmissionMedia: async ({ messageId }: { messageId: string }) => kept.get(messageId) ?? null,
    readHarnessGoalMessageProof: async ({ messageId }: { messageId: string }) => kept.get(messageId),
    readHarnessMessageAttachmentLocators: async () => ({ ...message, messageDigest: digestOf(message.messageId) }),
    readHarnessMessageMediaProof: async (question: Question) => proofOf(question),
    readHarnessMessageMediaLabel: async (question: Question) => ({
      proof: proofOf(question),
      label: '海边',
      nodeId: 'node-1',
    }),
  } as never
  // All the method groups below get these same ports, so they share one run state and one owned
  // folder.
  const ports = { ...run.ports, ownedRoot: temporaryFolder(), threadStore }
  const { runtimeStore } = createMemoryStore(run)
  // Methods from later groups replace those of the same name from earlier ones, so the order of
  // the spreads matters.
  const runStore = {
    ...runtimeStore.runStore,
    ...createMessageMediaPreparationMethods(ports),
    ...createHarnessMediaSourceMethods(ports),
    ...createHarnessMediaUploadMethods(ports),
    ...createMediaEvidenceMethods(ports),
    ...createSubmissionMediaMethods(ports),
    ...createGoalMethods(ports, createGoalMediaReader(ports)),
  }
  const store = {
    ...runtimeStore,
    runStore,
    threadStore,
    settleRunAndThread: async (input: object) => ({ ...input, run: {} }),
  }
  const question = { runtimeStore: store as never, scope: SCOPE, clock: Date.now }

  // Node ids, references and seeds belong together by index: the second reference gets `node-2`
  // and the second seed.
  const referenceAssets = await Promise.all(
    attachmentRefs.map(async (_, index) => ({
      sourceNodeId: `node-${index + 1}`,
      type: 'image',
      __mainOwnedBytes: await pictureOf(seeds[index]!),
    })),
  )

  async function prepare() {
    const work = createMessageMediaPreparationWork({ attachmentRefs, referenceAssets, selection })
    const now = Date.now()
    const remoteAttachmentRefDigests = work.remoteAttachmentRefDigests
    // The preparation is entered in the run, with the digests it will need, before the work starts
    // on them.
    await runStore.beginHarnessMessageMediaPreparation({ scope: SCOPE, remoteAttachmentRefDigests, now })
    const owner = runtimeStore.captureRunStorageOwner(SCOPE)
    // Waits for the end of the preparation, so a process that goes on after `prepare` finds the
    // pictures ready.
    expect(await startMessageMediaPreparation({ ...question, owner, work, notify: () => {} }).completion).toEqual({
      ready: true,
    })
  }

  // Makes a new input at each call, so a restarted process has to take its knowledge from the
  // stores and not from memory.
  const media = () => createMessageMediaInput({ runtimeStore: store, scope: SCOPE, selection })
  function startProcess(changes: Partial<ModelTurnPortOptions> = {}) {
    const { resolve, adapter } = media()
    return created.startProcess({
      ...changes,
      mediaInput: adapter,
      continuation: createGoalContinuationOwner(store as never, SCOPE, Date.now),
      // Goal inputs and the opening message go through the same `resolve`, so a message that
      // arrives late is turned into text and media in the same way.
      resolveGoalInput: async (goal, signal) => (await resolve(goal, { current: true, signal }))!,
      buildInitialMessages: async ({ signal }) => [
        { role: 'user', content: (await resolve(message, { current: true, signal }))! },
      ],
    })
  }
  const evidence = createMediaEvidenceOwner({ runtimeStore: store, scope: SCOPE, selection })
  return { ...created, selection, service, runStore, store, kept, prepare, media, startProcess, evidence, question }
}

it('shows the model what the user attached, and sends it once', async () => {
  const { run, script, startProcess, prepare, service, runStore, evidence } = await createMediaRun()
  script({ calls: [{ name: 'look', arguments: { at: 'the sea' } }] }, { answer: 'The sea.' })
  const { offer, drive } = startProcess()
  await offer(prepare)
  expect((await drive()).terminal).toMatchObject({ status: 'completed' })

  // The first turn carries the picture, the second the result of the tool.
  const [first, second] = run.state.modelTurns!.turns.map(({ request }) => request.input)
  const [reference] = first!.referenceAssets
  expect(first!.input.messages[0]).toEqual({
    role: 'user',
    content: [
      { type: 'text', text: 'Hello' },
      { type: 'text', text: '用户提供的图片：海边 node-1' },
      { type: 'media', assetId: reference!.id },
    ],
  })
  // The second turn lists no new assets, and one upload serves the whole run.
  expect(second).toMatchObject({ referenceAssets: [], inputMediaProtocol: 'runtime-media-input-v1' })
  expect(service.requests(UPLOADS)).toHaveLength(1)

  // The evidence has to be observed first; the snapshot read next comes from that.
  await evidence.observe()
  const { state } = await runStore.readHarnessMediaEvidence({ scope: SCOPE })
  expect(state.snapshot!.items).toMatchObject([{ id: reference!.id, requestState: 'included' }])
  const rows = (await runStore.readHarnessMediaPresentationSources({ scope: SCOPE })).state
  // The source id is taken from the row itself, so it is not checked; the other fields and the
  // number of rows are.
  expect(rows).toEqual([{ sourceId: rows[0]!.sourceId, type: 'image', label: '海边', nodeId: 'node-1' }])
})

it('sends the same picture once, however often it is attached', async () => {
  // Two different nodes with the same seed: separate references with identical bytes.
  const { startProcess, prepare, service, run, script } = await createMediaRun([firstRef, secondRef], [1, 1])
  script({ answer: 'The sea.' })
  const { offer, drive } = startProcess()
  await offer(prepare)
  expect((await drive()).terminal).toMatchObject({ status: 'completed' })
  expect(service.requests(UPLOADS)).toHaveLength(1)
  const states = Object.values(run.state.mainMediaUploads!.entries).map(({ state }) => state)
  // Both references keep an entry of their own. The first was really uploaded, the second points
  // to that result.
  expect(states).toEqual(['metadata-verified', 'reused'])
})

it('never sends a picture again whose upload was not confirmed', async () => {
  const { startProcess, prepare, service } = await createMediaRun()
  // The connection closes after the upload has reached the service, so the picture may be there
  // although no answer came.
  service.addFault({ ...UPLOADS, kind: 'close-after' })
  const { offer, drive } = startProcess()
  await offer(prepare)
  await expect(drive()).rejects.toThrow('MODEL_TURN_HTTP_UNCONFIRMED')
  // A second process over the same run reads the open upload from its record and refuses to go on,
  // rather than send the picture again.
  await expect(startProcess().drive()).rejects.toThrow('HARNESS_MEDIA_UPLOAD_UNCONFIRMED')
  expect(service.requests(UPLOADS)).toHaveLength(1)
  // Without a confirmed picture the model is not asked at all.
  expect(service.requests({ method: 'POST', path: '/runtime/v2/model-turns' })).toHaveLength(0)
})

it('goes on after a restart with the pictures that are in place, and with no others', async () => {
  const { startProcess, runStore, question, media, run } = await createMediaRun()
  const { offer } = startProcess()
  // Begins the preparation without starting its work, which is the state left by a process that
  // ended in between. The empty list says that no picture has to be fetched.
  await offer(async () => {
    const now = Date.now()
    await runStore.beginHarnessMessageMediaPreparation({ scope: SCOPE, remoteAttachmentRefDigests: [], now })
  })
  const capture = { scope: SCOPE, attachmentRefDigest: attachmentRefDigestOf(firstRef), type: 'image' as const }
  const bytes = await pictureOf(1)
  const input = { ...capture, mimeType: 'image/png', now: 1, bytes }
  expect(await runStore.captureHarnessMessageMediaSource(input)).toMatchObject({ duplicate: false })
  // Capturing the same bytes again is harmless and is reported as a duplicate, so a repeated step
  // after a restart adds nothing.
  expect(await runStore.captureHarnessMessageMediaSource(input)).toMatchObject({ duplicate: true })
  // Null means that there was no work left to run; the recovery has marked the preparation as
  // ready by itself.
  expect(await recoverMessageMediaPreparation(question)).toBeNull()
  expect(run.state.mainMessageMediaPreparation).toMatchObject({ phase: 'ready' })
  expect(media().adapter.processInput.modes.length).toBeGreaterThan(0)
})

it('shows the pictures of a message that reaches the working task', async () => {
  const { run, selection, service, store, runStore, kept, script, startProcess, prepare } = await createMediaRun()
  const message = { messageId: 'message-2', body: 'And this', attachmentRefs: [secondRef] }
  // Lets the test wait for `steer`, which is started from a notice that nobody awaits.
  const steered = defer()

  async function steer(): Promise<void> {
    const owner = store.captureRunStorageOwner(SCOPE)
    const entry = { owner, revision: CURRENT.revision, selection, submissionCaptures: new Set<AbortController>() }
    const submissions = createSubmissionMediaRuntime({ runtimeStore: store as never, entryOf: async () => entry })
    const referenceAssets = [{ sourceNodeId: 'node-2', type: 'image', __mainOwnedBytes: await pictureOf(2) }]
    const request = { scope: SCOPE, message: message as never }
    const capsule = await submissions.prepareSubmissionMedia(request, { referenceAssets })
    // The capsule is checked against the run's own records before the message that carries it is
    // accepted.
    expect(await runStore.verifyHarnessSubmissionMedia({ ...request, capsule: capsule! })).toBe(true)
    // The message is kept before it is accepted, because the thread store answers questions about
    // it from this map and would otherwise know nothing of it.
    kept.set(message.messageId, { message, messageDigest: sha256(message.messageId), capsule })
    // The run knows the message under `sourceMessageId`, so the id is renamed and the rest is
    // passed on unchanged.
    const { messageId: sourceMessageId, ...content } = message
    await runStore.acceptHarnessGoalInput({ scope: SCOPE, message: { sourceMessageId, ...content }, now: Date.now() })
    const restored = await submissions.restoreSubmissionMedia({ scope: THREAD, messageId: message.messageId })
    // The restored assets must contain at least the original fields and bytes; further fields are
    // allowed.
    expect(restored.referenceAssets).toEqual(referenceAssets.map((asset) => expect.objectContaining(asset)))
  }

  // The first turn is held at the service, so that the message arrives while the task is really at
  // work.
  service.addFault({ method: 'POST', path: '/runtime/v2/model-turns', kind: 'hold-task' })
  script({ answer: 'Let me look.', calls: [{ name: 'look', arguments: { at: 'it' } }] })
  script({ answer: 'Both.' })
  const { offer, drive } = startProcess({
    notify(notice) {
      if (!('type' in notice) || notice.type !== 'model-acknowledged') return
      // The service is released whether `steer` succeeded or failed; otherwise the held turn would
      // never end and `drive` would wait for it.
      void steer().then(steered.resolve, steered.reject).finally(service.release)
    },
  })
  await offer(prepare)
  expect((await drive()).terminal).toMatchObject({ status: 'completed' })
  // Brings out a failure of `steer`, which would otherwise be lost in the notice.
  await steered.promise
  const last = run.state.modelTurns!.turns.at(-1)!.request.input
  // The late message must close the last request, with its text, the label of the second node and
  // the asset of that same request.
  expect(last.input.messages.at(-1)).toMatchObject({
    role: 'user',
    content: [{ text: 'And this' }, { text: '用户提供的图片：海边 node-2' }, { assetId: last.referenceAssets[0]!.id }],
  })
})
