/*
 * Builds a canvas for tests in which the real facade and reader work on a real scene session,
 * while starting generations and changing resources are mocks that only record their calls. A turn
 * goes in as the text of a model's reply, the facade runs the actions written in it, and the
 * result shows in the session's draft and task ledger. The session is shared, so each turn starts
 * from what the turns before it left.
 */
import { expect, vi } from 'vitest'
import { normalizeTaskLedger } from '#shared/canvas/assistant/task-ledger.ts'
import type { AssistantCanvasAction } from '#shared/canvas/assistant/types.ts'
import type { CanvasResourceItem } from '#shared/canvas/resources/resource-item.ts'
import type { CanvasDraft } from '#shared/canvas/types.ts'
import type { AssistantActionInput } from '../engine/types.ts'
import { createCanvasReader } from '../gateway/capture/canvas-reader.ts'
import { testCanvasHost } from '../gateway/testing.ts'
import type { AssistantCanvasHost } from '../gateway/types.ts'
import { createAssistantCanvasFacade } from './canvas-facade.ts'

/** A shown canvas whose assistant writes its actions into its replies. */
export function testFacade(
  draft: Partial<CanvasDraft>,
  files: readonly CanvasResourceItem[] = [],
  changedHost: Partial<AssistantCanvasHost> = {},
) {
  const page = testCanvasHost(draft)
  const { gateway, session } = page
  const effects = {
    selectNode: vi.fn((nodeId: string) => {
      session.selectNode(nodeId)
      return true
    }),
    startGeneration: vi.fn(() => true),
    setResourceFavorite: vi.fn(() => true),
    updateResourceMetadata: vi.fn(() => true),
  }
  // The order of the spreads counts: changedHost comes last and so replaces the page's members and
  // the selection reader.
  const host = {
    ...page.host,
    getCurrentCanvasTargetIds: () => [...session.sceneStore.getSnapshot().selection.nodeIds],
    ...changedHost,
  }
  const reader = createCanvasReader({
    gateway,
    host,
    // Without a controller, settling the canvas goes straight to waiting for generation idle.
    getController: () => null,
    assertCurrent: () => {},
    readDraft: session.readDraft,
    save: async () => true,
  })
  const facade = createAssistantCanvasFacade({ effects, gateway, getResources: () => files, host, reader })

  // A function, so that each call reads the draft as it is after the latest turn.
  const ledger = () => session.readDraft().assistantTaskLedger
  const canvas = () => {
    const { edges, groups, nodes } = session.readDraft()
    return { edges, groups, nodes }
  }
  /** One turn of the user's message and the model's reply. */
  function take(userMessage: string, responseBody: string, input: Partial<AssistantActionInput> = {}) {
    // Members of input override the two texts, since they are spread after them.
    const result = facade.runActionsFromResponse({ userMessage, responseBody, ...input })
    // Whatever a turn writes is read back as it was written.
    expect(normalizeTaskLedger(ledger())).toEqual(ledger())
    return result
  }
  const run = (userMessage: string, ...actions: readonly AssistantCanvasAction[]) =>
    take(userMessage, replyWith(actions))
  return { ...page, canvas, effects, facade, ledger, run, take }
}

export const replyWith = (actions: readonly object[], text = '好的。'): string =>
  `${text}\n<tessary-actions>${JSON.stringify(actions)}</tessary-actions>`
