/*
 * Scripts a task that prepares, drafts and generates a video clip under the EARLIER terms, and
 * checks that one create request is sent whatever becomes of its answer or its polls. The helper
 * askForClip carries the task as far as its price confirmation, so a test can place a fault before
 * the approval that sets the paid request off. Results are then read from the latest saved draft
 * and from the requests the service has recorded.
 */
import { existsSync } from 'node:fs'
import { describe, expect, it, onTestFinished } from 'vitest'
import { createVideoNodeController } from '#pages/canvas/features/generation/controllers/video-controller.ts'
import type { NodeControllerNeeds } from '#pages/canvas/features/generation/controllers/node-controller.ts'
import { testDraft } from '#shared/canvas/testing.ts'
import { asRecord } from '#shared/kit/values.ts'
import { ROOT } from '#shared/models/protocols/run-v1/request.ts'
import { until } from '../support/until.ts'
import { connectGenerating, EARLIER, resultOf } from './generating-tasks.ts'
import type { ConnectedCanvas } from './shown-canvas.ts'

const CREATE = { method: 'POST', path: ROOT }
const POLL = { method: 'GET', path: `${ROOT}/tasks/*` }

/** Takes every new video for one that plays, where the application would ask its player. */
function playVideos({ session }: Pick<ConnectedCanvas, 'session'>): void {
  // The cast below hides whatever is left out here, so a controller that begins to use another
  // need would find undefined at run time.
  const needs: Partial<NodeControllerNeeds> = {
    session,
    bridge: { onNodeExecutionProgress: () => () => {} } as unknown as NodeControllerNeeds['bridge'],
    isCanvasShown: () => true,
    getModels: () => [],
    getWorkflowTitle: () => '',
    persist: async () => true,
  }
  const videos = createVideoNodeController(needs as NodeControllerNeeds)
  const play = () => {
    for (const { id, data } of session.readDraft().nodes) {
      const { token } = asRecord(asRecord(data).pendingGeneratedArtifact)
      if (typeof token === 'string') videos.promotePendingVideo(id, token)
    }
  }
  // Promotion waits for a microtask so that it does not run inside the store's own notification.
  // The unsubscribe function goes to onTestFinished, which ends the listening with the test.
  onTestFinished(session.sceneStore.subscribe(() => queueMicrotask(play)))
}

async function askForClip() {
  const canvas = await connectGenerating(testDraft(), EARLIER)
  const { service, saves, begin } = canvas
  playVideos(canvas)
  // No tool has run yet, so these two name the tool and the field that a later call takes its
  // argument from.
  const configurationRef = resultOf('canvas_prepare_configuration', 'configurationRef')
  const nodeRef = resultOf('canvas_create_draft', 'nodeRef')
  service.script([
    { calls: [{ name: 'canvas_prepare_configuration', arguments: { kind: 'video', model: '流光 · 轻量' } }] },
    { calls: [{ name: 'canvas_create_draft', arguments: { kind: 'video', content: '云海', configurationRef } }] },
    { calls: [{ name: 'canvas_generate', arguments: { nodeRef } }] },
    { answer: 'Done.' },
  ])
  const task = await begin('Film it')
  expect(await task.settled()).toBe('waiting-confirmation')
  const { confirmationId, review } = await task.offered()
  return {
    ...canvas,
    ...task,
    review,
    approve: () => task.decide(confirmationId, 'approve'),
    // Looks up the newest save at the time of the call, so it must be called after the step whose
    // outcome is wanted.
    node: () => asRecord(saves.at(-1)!.nodes[0]!.data),
    creates: () => service.requests(CREATE).length,
  }
}

describe('a clip of a task that began with an earlier version', () => {
  it('is priced, paid for once although the answer was lost, and saved', async () => {
    const { review, service, approve, settled, told, node, creates } = await askForClip()
    expect(review).toMatchObject({ kind: 'video', count: 1, durationSeconds: 5, prompt: '云海', chargePoints: '4' })
    service.addFault({ kind: 'close-after', ...CREATE })
    await approve()
    expect(await settled()).toBe('succeeded')
    expect(await told('canvas_generate')).toMatch(/"state":"generated"/)
    const { runStatus, generatedAsset } = node()
    expect(runStatus).toBe('done')
    expect(existsSync(String(asRecord(generatedAsset).path))).toBe(true)
    expect(creates()).toBe(1)
  })

  it('is fetched by a recovery when its result could not be read', async () => {
    const { service, approve, settled, tasks, scope, node, creates } = await askForClip()
    // The fault has to outlast repeated polls, or the task would succeed without a recovery. It is
    // cleared before recoverRun for the same reason.
    service.addFault({ kind: 'status', status: 500, times: 'always', ...POLL })
    await approve()
    expect(await settled()).toBe('recovery-required')
    service.clearFaults()
    await tasks.recoverRun!({ scope, trigger: 'user-resume' } as never)
    expect(node().runStatus).toBe('done')
    expect(creates()).toBe(1)
  })

  it('is stopped while it is made, and still fetched by whoever wants it later', async () => {
    const { service, approve, tasks, scope, node, creates } = await askForClip()
    service.addFault({ kind: 'hold-task', times: 'always', ...CREATE })
    await approve()
    // A poll proves that the create request was accepted. Cancelling earlier could leave no clip
    // to fetch afterwards.
    await until('the clip being made', () => service.requests(POLL).length > 0)
    expect(await tasks.cancelRun({ scope } as never)).toMatchObject({ status: 'recovery-required' })
    service.clearFaults()
    await tasks.recoverRun!({ scope, trigger: 'user-resume' } as never)
    expect(node().runStatus).toBe('done')
    expect(creates()).toBe(1)
  })
})
