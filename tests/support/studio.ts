import { expect } from 'vitest'
import { readPendingEntries } from '#main/generation/delivery/staging/pending-entries.ts'
import type { CanvasDraftNode, GenerationNodeData } from '#shared/canvas/types.ts'
import { RUN_ROOT } from '#shared/models/protocols/run-v2/replies.ts'
import type { UnknownRecord } from '#shared/kit/values.ts'
import type { Application } from './application.ts'
import { createNode, type NodeLabel } from './canvas.ts'
import {
  addReferences,
  chooseModel,
  controlOf,
  editorOf,
  runButtonOf,
  shownBalance,
  untilNode,
  untilPriced,
  writePrompt,
} from './generation.ts'
import { until } from './until.ts'

/** A model of the local service with what it costs in its first settings. */
export interface Offer {
  readonly label: NodeLabel
  readonly model: string
  readonly price: number
  /** The price before the press is an estimate, so the binding one takes a second press. */
  readonly toConfirm?: true
}

export const FIRST_PATH = {
  name: 'the first run path',
  quote: { method: 'POST', path: '/runtime/quote' },
  submit: { method: 'POST', path: '/runtime/run' },
  picture: { label: '图片', model: '绘境 · 速写', price: 2 },
  videoFromFrame: { label: '视频', model: '流光 · 图生视频', price: 9 },
  videoBetweenFrames: { label: '视频', model: '流光 · 标准', price: 12 },
  speech: { label: '音频', model: '清音 · 配音', price: 0.22 },
  transcript: (_durationMs: number): Offer => ({ label: '音频', model: '清音 · 转写', price: 0.5 }),
} as const

export const V2_PATH = {
  name: 'run protocol v2',
  quote: { method: 'POST', path: `${RUN_ROOT}/quote` },
  submit: { method: 'POST', path: RUN_ROOT },
  picture: { label: '图片', model: '云绘 · 通用', price: 3 },
  videoFromFrame: { label: '视频', model: '云影 · 图生视频', price: 10, toConfirm: true },
  videoBetweenFrames: { label: '视频', model: '云影 · 通用', price: 13, toConfirm: true },
  speech: { label: '音频', model: '云声 · 配音', price: 0.275, toConfirm: true },
  transcript: (durationMs: number): Offer => ({
    label: '音频',
    model: '云声 · 转写',
    price: Math.round(durationMs * 0.005) / 100,
    toConfirm: true,
  }),
} as const

export type RunPath = typeof FIRST_PATH | typeof V2_PATH

/** What the prices of speech above are for. */
export const SPOKEN_TEXT = '清晨的湖面像一面镜子，'.repeat(5)

/** The members of either path's request that the journeys look at. */
interface PaidRequest {
  readonly referenceAssets?: readonly { readonly type: string }[]
  readonly input: { readonly references?: readonly { readonly role: string }[] } & UnknownRecord
}

/** Paid work on the shown canvas, whose root is `folder`. */
export function studioOf(app: Application, folder: string, { submit }: RunPath) {
  const paidRequests = () => controlOf(app).requests(submit)

  const lastSent = async () => (await paidRequests()).at(-1)!.body as PaidRequest

  async function compose({ label, model }: Offer, prompt: string, ...references: GenerationNodeData[]) {
    const node = await createNode(app, folder, label)
    await chooseModel(app, model)
    if (prompt) await writePrompt(app, prompt)
    if (references.length > 0) await addReferences(app, ...references.map(({ displayName }) => displayName!))
    return node
  }

  async function untilDelivered(node: CanvasDraftNode): Promise<GenerationNodeData> {
    const data = await untilNode(folder, node, (saved) => saved.runStatus === 'done' && !saved.runExecutionKey)
    await until('its commit', () => readPendingEntries({ projectFolderPath: folder }).length === 0)
    return data
  }

  /** Runs the selected node, and checks that one request was sent and exactly the shown price was paid. */
  async function buy(node: CanvasDraftNode, { price, toConfirm }: Offer) {
    const [balance, paid] = [await shownBalance(app), (await paidRequests()).length]
    await expect.poll(() => untilPriced(app)).toMatch(new RegExp(`(^|约\\s*)${price}$`))
    await runButtonOf(app).click()
    if (toConfirm) {
      await editorOf(app).locator('.canvas-v3-production-fee-confirmation').waitFor()
      expect(await paidRequests()).toHaveLength(paid)
      await runButtonOf(app).click()
    }
    const data = await untilDelivered(node)
    await expect.poll(() => shownBalance(app)).toBeCloseTo(balance - price, 6)
    expect(await paidRequests()).toHaveLength(paid + 1)
    return data
  }

  return {
    compose,
    buy,
    untilDelivered,
    paidRequests,
    inputSent: async () => (await lastSent()).input,
    make: async (...order: Parameters<typeof compose>) => buy(await compose(...order), order[0]),
    /** The kinds or, in protocol v2, the roles of the references that the last paid request carried. */
    async referencesSent(): Promise<string[]> {
      const { referenceAssets, input } = await lastSent()
      return input.references?.map(({ role }) => role) ?? referenceAssets?.map(({ type }) => type) ?? []
    },
  }
}
