/*
 * Checks how a tool brings a picture into the model's request, either from an earlier message or
 * from a canvas node. `runToolsWith` gives a run the tool under test, wrapped with a reader that
 * can look up the stored calls. The scripted model calls the tool and then answers, so the last
 * recorded request holds the tool's result as its last message. Each scenario compares that
 * message with the assets sent along, and most also with the rows kept for display.
 */
import { describe, expect, test } from 'vitest'
import type { HarnessQueryCapture, NodeReadTool } from '#main/assistant/loop/canvas-tools/reading/types.ts'
import type { RunToolsInput } from '#main/assistant/loop/canvas-tools/types.ts'
import { aTool } from '#main/assistant/loop/kernel/testing.ts'
import { createHarnessToolSource, createToolRegistry } from '#main/assistant/loop/kernel/tool-source.ts'
import { withHistoryAttachment } from '#main/assistant/loop/media/history-attachment-tool.ts'
import { createNativeMediaReadDomain } from '#main/assistant/loop/media/native-read-domain.ts'
import { wrapNativeMediaReadTool } from '#main/assistant/loop/media/native-read-tool.ts'
import type { MediaReadNeeds } from '#main/assistant/loop/media/media-read-tool.ts'
import { toolMediaTypes } from '#main/assistant/records/media/turn-media.ts'
import { NORMAL_MAIN_ENTRY } from '#main/assistant/records/registry/revisions.ts'
import type { HarnessToolDefinition } from '#main/assistant/records/tools/types.ts'
import { encodeAssistantAttachmentRef } from '#shared/assistant/formats/attachment-ref.ts'
import type { JsonObject } from '#shared/kit/canonical-json.ts'
import { writePicture } from '#service/media/picture.ts'
import { connectRuntime, THREAD } from './assistant-tasks.ts'

const pictureOf = (seed: number) => writePicture({ prompt: 'sea', seed: String(seed), width: 16, height: 16 }, 'png')

type Runtime = Awaited<ReturnType<typeof connectRuntime>>

/** One reading tool of a run, able to prove what the model asked it for, and `look`. */
function runToolsWith(
  { store }: Runtime,
  wrap: (run: RunToolsInput, needs: MediaReadNeeds) => HarnessToolDefinition,
  look: HarnessToolDefinition['execute'] = aTool('look').execute,
) {
  // Called for each run, so each has its own list of tools and a reader bound to it.
  return (run: RunToolsInput) => {
    const tools = [aTool('look', { execute: look })]
    // The wrapped tool needs the reader, and the reader needs a registry that contains the wrapped
    // tool. Building the registry at each read resolves this circle, since by then the tool has
    // been pushed onto `tools`.
    const registry = () => createToolRegistry(NORMAL_MAIN_ENTRY.registryRevision, tools)
    const reader = () => createHarnessToolSource(store.runStore, registry())
    const sourceReader: MediaReadNeeds['sourceReader'] = {
      read: (key) => reader().read(key),
      readStarted: (key) => reader().readStarted(key),
      readForRecovery: (key) => reader().readForRecovery(key),
    }
    tools.push(wrap(run, { scope: run.scope, sourceReader }))
    return { tools }
  }
}

/**
 * The model's closing answer comes after this request and is not part of it, so the last message
 * here is what the tool returned.
 */
async function lastRequest({ store }: Runtime, runId: string) {
  const { turns } = (await store.runStore.readHarnessModelTurns({ scope: { ...THREAD, runId } })).state
  const { input, referenceAssets } = turns.at(-1)!.request.input
  return { answer: input.messages.at(-1)!, referenceAssets }
}

async function rowsOf({ store }: Runtime, runId: string) {
  return (await store.runStore.readHarnessMediaPresentationSources({ scope: { ...THREAD, runId } })).state
}

describe('a picture of an earlier message', () => {
  // The bare tool knows only the kind `nodes`. The call with `attachment` below therefore depends
  // on what `withHistoryAttachment` adds to it.
  const parameters = { type: 'object', properties: { kind: { enum: ['nodes'] } }, oneOf: [{ required: ['kind'] }] }
  const locator = { kind: 'image', label: '海', nodeId: 'node-1', nodeTitle: '海边', createdAt: 1 } as const

  /** The model finds the reference in what it was told, and asks for what `change` makes of it. */
  async function askAgain(change: (reference: string) => string) {
    const runtime = await connectRuntime()
    const { service, store, startProcess } = runtime
    // Filled each time tools are made for a run, so the last entry is the run that is working now.
    const runs: RunToolsInput['scope'][] = []
    const wrap = (run: RunToolsInput, needs: MediaReadNeeds) => {
      runs.push(run.scope)
      return withHistoryAttachment({
        ...needs,
        tool: aTool('canvas_read_graph', { parameters }),
        nativeMediaTypes: toolMediaTypes(run.mediaCapability),
        runtimeStore: store,
        clock: Date.now,
      })
    }
    // `look` runs in the middle of the second task, the first moment at which the model's request
    // with the reference is on record. It takes the reference from there and scripts the remaining
    // turns.
    const tools = runToolsWith(runtime, wrap, async () => {
      const { turns } = (await store.runStore.readHarnessModelTurns({ scope: runs.at(-1)! })).state
      // If the request named no such reference, `exec` would return null and the destructuring
      // would throw, so a missing name cannot go unnoticed.
      const [reference] = /history-media-[a-f0-9]{64}/.exec(JSON.stringify(turns[0]!.request.input))!
      const call = { name: 'canvas_read_graph', arguments: { kind: 'attachment', reference: change(reference) } }
      // Both turns scripted at the start are used up by now, so these are the next two the model
      // gives.
      service.script([{ calls: [call] }, { answer: 'Blue.' }])
      return { status: 'completed', effects: 'none', content: 'done', receiptRef: 'receipt' }
    })
    const { start } = startProcess(tools)
    // The answer belongs to the first task, the call of `look` to the first turn of the second.
    service.script([{ answer: 'The sea.' }, { calls: [{ name: 'look', arguments: {} }] }])
    const picture = { sourceNodeId: 'node-1', type: 'image', __mainOwnedBytes: await pictureOf(1) }
    await (
      await start('What is it?', { attachmentRefs: [encodeAssistantAttachmentRef(locator)!] }, [picture])
    ).completion
    const { runId, completion } = await start('Which colour was it?', { sourceMessageId: 'm2' })
    expect(await completion).toMatchObject({ status: 'succeeded' })
    return { ...(await lastRequest(runtime, runId)), rows: await rowsOf(runtime, runId) }
  }

  test('is named, and shown when the model asks for it', async () => {
    const { answer, referenceAssets, rows } = await askAgain((reference) => reference)
    expect(referenceAssets).toMatchObject([{ mode: 'native-image' }])
    expect(answer).toMatchObject({ role: 'tool', mediaAssetIds: [referenceAssets[0]!.id] })
    // The label is made from the title of the node, `海边`, and not from the label of the
    // attachment, `海`.
    expect(rows).toMatchObject([{ type: 'image', label: '历史 · 海边', nodeId: '' }])
  })

  test('stays unread under a name that nobody gave it', async () => {
    // Has the right form, 64 hexadecimal digits after the prefix, so it is refused for being
    // unknown and not for its shape.
    const { answer, referenceAssets, rows } = await askAgain(() => `history-media-${'0'.repeat(64)}`)
    expect(JSON.stringify(answer)).toContain('没有读取任何原件')
    expect([referenceAssets, rows]).toEqual([[], []])
  })
})

describe('the original of a node', () => {
  const nodeRef = `node-${'a'.repeat(64)}`
  const asset = { path: 'media/sea.png', type: 'image' }

  async function read(shown: JsonObject, pictureSeeds: readonly number[] = [1]) {
    const runtime = await connectRuntime()
    const { service, store, startProcess } = runtime
    const cues: unknown[] = []
    // A copy, because the captures below take entries off the list.
    const contents = [...pictureSeeds]
    const wrap = ({ mediaCapability: capability }: RunToolsInput, needs: MediaReadNeeds) =>
      wrapNativeMediaReadTool({
        ...needs,
        tool: {
          ...aTool('canvas_read_node'),
          resolveNode: async () => ({ nodeId: 'node-1' }),
        } as unknown as NodeReadTool,
        nativeMediaTypes: toolMediaTypes(capability),
        domain: createNativeMediaReadDomain({
          runStore: store.runStore,
          capability,
          materialReads: true,
          clock: Date.now,
          query: {
            capture: async () => {
              // Each capture takes the next seed until one is left, and that one stays. With `[1]`
              // the id is `asset-1` every time; with `[1, 2]` it is `asset-1` at the first capture
              // and `asset-2` from the second on, as if the picture had been exchanged in between.
              const generatedAsset = { ...shown, id: `asset-${contents.length > 1 ? contents.shift() : contents[0]}` }
              const descriptor = { kind: 'image', title: '海边 C:/Film/sea.png', nodeDigest: 'b'.repeat(64) }
              return {
                inventory: { scope: needs.scope, captureId: 'capture-1', readAt: 1 },
                source: { nodes: [{ privateId: 'node-1', descriptor }], binding: { sourceDigest: 'c'.repeat(64) } },
                nodeFacts: { node: { id: 'node-1', content: { generatedAsset } } },
                userInteractionRevision: 3,
              } as unknown as HarnessQueryCapture
            },
          },
          broker: {
            // Runs the operation at once with an `assertCurrent` that does not object, so a
            // refusal in these tests does not come from the actor check.
            withActor: (_source, _mode, operation) => operation({ event: {} as never, assertCurrent: async () => {} }),
            // Records the cue for the page instead of delivering it.
            request: async (_source, kind, payload) => void cues.push([kind, payload]) as never,
          },
          storage: {
            resolveAssistantGenerationExecutionContextV2: () => ({ rootGrantId: 'grant-1' }),
            // Delivers the picture of seed 1 in each case. What differs between the cases is only
            // what the node claims about it.
            withGrantedExecutionRoot: async (
              _event: unknown,
              request: JsonObject,
              operation: (owned: object) => unknown,
            ) => operation({ ...request, referenceAssets: [{ __mainOwnedBytes: await pictureOf(1) }] }),
          } as never,
        }),
      })
    const { start } = startProcess(runToolsWith(runtime, wrap))
    service.script([
      { calls: [{ name: 'canvas_read_node', arguments: { nodeRef, media: 'native' } }] },
      { answer: 'Blue.' },
    ])
    const { runId, completion } = await start('What is it?')
    // Holds for the refused pictures too: an unreadable original does not fail the task but is
    // explained to the model in the tool's answer.
    expect(await completion).toMatchObject({ status: 'succeeded' })
    return { ...(await lastRequest(runtime, runId)), rows: await rowsOf(runtime, runId), cues }
  }

  test('reaches the model, and the page shows which one it is', async () => {
    const { answer, referenceAssets, rows, cues } = await read(asset)
    expect(answer).toMatchObject({ role: 'tool', mediaAssetIds: [referenceAssets[0]!.id] })
    // The captured title contains a local path. The row keeps `海边` and shows a notice in place of
    // the path.
    expect(rows).toMatchObject([{ type: 'image', label: '海边 [本地路径已隐藏]', nodeId: 'node-1' }])
    // The revision 3 is the one from the capture, so the cue refers to the state of the page in
    // which the node was read.
    expect(cues).toMatchObject([['focus', { targetNodeIds: ['node-1'], userInteractionRevision: 3 }]])
  })

  // In the first case the node has an id but neither path nor type. In the second its recorded
  // digest does not fit the bytes. In the third the id changes between two captures.
  test.each([
    ['that the node no longer has', {}, '请检查原文件是否仍然可用'],
    ['with other bytes than the node records', { ...asset, contentSha256: 'd'.repeat(64) }, '素材在读取期间发生变化'],
    ['that was exchanged meanwhile', asset, '素材在读取期间发生变化', [1, 2]],
  ])('%s does not', async (_name, shown, explanation, seeds = [1]) => {
    const { answer, referenceAssets } = await read(shown, seeds)
    expect(JSON.stringify(answer)).toContain(explanation)
    expect(referenceAssets).toEqual([])
  })
})
