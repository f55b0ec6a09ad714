/*
 * Connects the shown canvas with the cloud runs that want to act on it. Actions reach one driver
 * by two ways: from the conversation's snapshot for the thread in the panel, and from the thread
 * watch for others. Each change of the conversation sends the snapshot to the driver, lets the
 * watch follow and has the saves checked again.
 */
import type { DesktopBridge } from '#shared/bridge/index.ts'
import { createActionDriver } from '#pages/assistant/cloud-actions/driver.ts'
import { createAssistantCanvasFacade } from '#pages/assistant/facade/canvas-facade.ts'
import { settleGenerationResult } from '#pages/canvas/features/generation/runs/result-handoff.ts'
import type { Conversation } from './conversation/conversation.ts'
import type { AssistantCanvas } from '../stage/assistant-canvas.ts'
import type { Autosave } from '../stage/autosave.ts'
import type { ModelCatalog } from '../state/model-catalog.ts'
import { saveWithoutDelay } from '../stage/prompt-saves.ts'
import { createThreadWatch } from './thread-watch.ts'

export interface CloudActionNeeds {
  readonly bridge: Pick<
    DesktopBridge,
    | 'assistantRuntimeCommand'
    | 'commitGenerationResult'
    | 'onAssistantRuntimeProjection'
    | 'releaseGenerationResult'
    | 'runAssistantProviderCanvasCommandV2'
  >
  readonly assistant: Pick<AssistantCanvas, 'access' | 'gateway' | 'host'>
  readonly autosave: Pick<Autosave, 'getSnapshot' | 'save' | 'subscribe'>
  readonly conversation: Pick<Conversation, 'getSnapshot' | 'subscribe'>
  readonly modelCatalog: Pick<ModelCatalog, 'refresh'>
}

/**
 * Carries out on the shown canvas what its cloud runs ask for, whatever thread the panel shows. Ends with the answered
 * function: cloud runs have no canvas in the background.
 */
export function followCloudActions(needs: CloudActionNeeds): () => void {
  const { assistant, autosave, bridge, conversation, modelCatalog } = needs
  const { access, gateway, host } = assistant
  const facade = createAssistantCanvasFacade({ gateway, host, reader: access.reader })
  const driver = createActionDriver({
    bridge,
    tools: { ...access, facade, gateway, host },
    refreshPrices: modelCatalog.refresh,
    // Results handled here are settled as 'applied'; the driver supplies just the commit token.
    settleResult: (commitToken) => settleGenerationResult(bridge, commitToken, 'applied'),
  })
  const threads = createThreadWatch({ bridge, conversation, onThread: driver.look })
  const saves = saveWithoutDelay(autosave, threads.hasOpenRun, gateway.waitForGenerationIdle)

  function look(): void {
    const { harnessRuns, place, runs, thread } = conversation.getSnapshot()
    if (place && thread) {
      // Runs listed in harnessRuns are left out, and so is a run id whose details are not in the
      // snapshot yet; a later change brings it in.
      const own = thread.runIds.flatMap((runId) => (harnessRuns.has(runId) ? [] : (runs[runId] ?? [])))
      driver.look({ scope: thread.scope, runs: own, recoveries: thread })
    }
    // follow goes before check, because the saves ask threads.hasOpenRun whether they are needed.
    threads.follow()
    saves.check()
  }
  // The subscription ends first, so no change of the conversation can call look on parts that have
  // stopped. These functions are called without their object and must not depend on this.
  const stops = [conversation.subscribe(look), threads.stop, saves.stop, driver.dispose]
  // Handles what the conversation already holds, without waiting for its next change.
  look()
  return () => {
    for (const stop of stops) stop()
  }
}
