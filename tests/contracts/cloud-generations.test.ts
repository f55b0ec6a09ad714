/*
 * Takes one paid image generation from the tool call to its final result, with the call that costs
 * money replaced by a mock. openGeneration queries the canvas, calls the tool, approves the
 * question and claims the action, and the tests start from that claim. A delivery is put on the
 * canvas by the page's gateway, the canvas is saved, and the report that follows is judged by what
 * was saved. Deliveries lead from reserve to install, or to release when there is nothing to
 * install, while reconcile takes up a run whose answer was lost.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { beforeEach, describe, expect, it, vi } from 'vitest'
import type { CanvasActionStore } from '#main/assistant/cloud-agent/actions/action-stores.ts'
import { createAssistantProviderCanvasProductV2 } from '#main/assistant/cloud-agent/actions/product.ts'
import { type ActionRun, follow, tell } from '#main/assistant/cloud-agent/actions/testing.ts'
import {
  createAssistantGenerationMainV2,
  type GenerationMainNeeds,
} from '#main/assistant/cloud-agent/generation/generation-main.ts'
import type { GenerationExecutionInput } from '#main/assistant/cloud-agent/generation/stage-adapter.ts'
import { canvasOwnerFamily } from '#main/assistant/cloud-agent/records/owners/owner-family.ts'
import { preclaimFamily } from '#main/assistant/cloud-agent/records/preclaims/store.ts'
import { sourceFamily } from '#main/assistant/cloud-agent/records/sources/source-store.ts'
import { stageFamily } from '#main/assistant/cloud-agent/records/stages/stage-store.ts'
import type { ExecutionReference } from '#main/assistant/records/runs/types.ts'
import type { FolderRuntimeStore } from '#main/assistant/store/types.ts'
import type { ClaimedEnvelope } from '#shared/assistant/formats/provider-canvas.ts'
import type { AssistantGenerationDelivery } from '#shared/assistant/generation/types.ts'
import { testAsset } from '#shared/canvas/testing.ts'
import { catalogModel, generationNode } from '#shared/generation/requests/testing.ts'
import { asRecord } from '#shared/kit/values.ts'
import { openReader } from './cloud-reader.ts'

// A generation that a cloud run asks for, between the page that holds the node and the service that is paid.

beforeEach(() => void vi.spyOn(process.stderr, 'write').mockReturnValue(true))

/**
 * modelId and specId must name the model and the spec that openGeneration puts into imageModels,
 * so that the node asks for something the catalogue offers.
 */
const SETTINGS = { modelId: 'painter', specId: 'hd', prompt: '雪山下的湖' }
/**
 * The status that a page gives when it did what the phase asked. The pair counts, not the status
 * alone: reserve with 'installed' is refused as CONTROL_V2_INVALID further down.
 */
const PHASES = { reserve: 'reserved', install: 'installed', release: 'released', reconcile: 'recover' } as const
const TASK = 'task-1'

type Execute = (input: GenerationExecutionInput) => Promise<unknown>

/**
 * Leaves the run approved and claimed, with nothing reserved on the canvas yet. The data fixes the
 * order: the query gives the digests for the call, the call leads to the question, the approval to
 * the action's reference, and the claim gives the ids that a report has to repeat.
 */
async function openGeneration() {
  // Filled through verifiedReferences.note and read by executionOwners.verify, so an execution is
  // known to the reader only once it has been noted here. An unknown executionKey gives null.
  const verified: ExecutionReference[] = []
  const reader = await openReader(
    { nodes: [generationNode('lake', 'image', SETTINGS)] },
    [preclaimFamily, sourceFamily, canvasOwnerFamily, stageFamily],
    {
      executionOwners: {
        verify: (given) => verified.find(({ executionKey }) => executionKey === given.executionKey) ?? null,
      },
      imageModels: [catalogModel([{ id: 'hd', label: '高清' }], { id: 'painter' })],
    },
  )
  const { ask, call, clock, gateway, project, save, scope, storage, tab } = reader
  const runtimeStore = reader.runtimeStore as unknown as CanvasActionStore
  const records = runtimeStore.providerProcessRuns

  const path = join(project.root, 'lake.png')
  // The asset in pictureOf points at this path, so a file must be there when the result is taken
  // in.
  writeFileSync(path, 'a picture')
  // Echoes the execution identity of the request, so the answer belongs to the run that asked. The
  // diagnostic carries the marker 'secret', which the first test looks for in the install delivery
  // and must not find.
  const pictureOf = ({ request: { executionIdentity } }: GenerationExecutionInput) => ({
    ok: true,
    taskId: TASK,
    executionIdentity,
    assets: [testAsset('made', 'image', { path, parentTaskId: TASK })],
    diagnostic: { authorization: 'secret' },
  })
  /** In place of the road that the user's own runs take. */
  const execute = vi.fn<Execute>(async (input) => {
    // The task id is announced before the answer comes. This makes recovery possible when the
    // answer is lost; a mock that fails without this call leaves no task to take up.
    input.onRuntimeTask({ nodeId: 'lake', kind: 'image', taskId: TASK, progress: 0.5 })
    return pictureOf(input)
  })
  const main = createAssistantGenerationMainV2({ delivery: {} as GenerationMainNeeds['delivery'], records, storage })
  // The mock comes after the spread, so it replaces executeGeneration alone and the other ports
  // stay those of the invocation.
  const ports = { ...main.forInvocation(tab.event(), () => true), executeGeneration: execute }
  // The executor of an invocation whose check answers false, kept aside for the test in which the
  // canvas is left.
  const executeUnshown: Execute = main.forInvocation(tab.event(), () => false).executeGeneration

  const query = { limit: 32, order: 'canvas-order' }
  const { descriptors, snapshotDigest } = (await ask('tessary_canvas_query_nodes', query)).shown
  const { nodeDigest, nodeRef } = descriptors[0]!
  const toolName = 'tessary_canvas_run_generation'
  const verifiedReferences = { note: (reference: ExecutionReference) => void verified.push(reference) }
  const options = { runtimeStore, verifiedReferences, clock, toolName, queryCaptureOwner: reader.owner }
  const product = createAssistantProviderCanvasProductV2(options)
  const run = { ...reader, runtimeStore, product } as unknown as ActionRun
  const { action, question, result } = follow(
    run,
    await call(toolName, { nodeRef, nodeDigest, snapshotDigest }, 'paid'),
  )
  // The decision repeats the id and both digests of the question, which ties the approval to
  // exactly what was asked.
  const { confirmationId, intentDigest, summaryDigest } = await question()
  await product.decideConfirmation({ scope, confirmationId, intentDigest, summaryDigest, decision: 'approve' })
  const reference = await action()
  const claimed = (await product.claim(reference)) as ClaimedEnvelope

  // With a phase alone this is the report of a page that did its part. A false status goes in as
  // the second argument, while changes is spread last and overrides fields of the outer envelope,
  // such as claimId.
  function report(phase: keyof typeof PHASES, status: string = PHASES[phase], changes: object = {}) {
    const { actionGrantDigest, claimId, executionKey, primitiveIntentDigest } = claimed
    const protocol = 'assistant-provider-canvas-generation-control-v2'
    // intentDigest is filled from the claim's primitiveIntentDigest. The variable of the same name
    // outside this function belongs to the confirmation and must not be used here.
    const control = { protocol, phase, status, executionKey, intentDigest: primitiveIntentDigest }
    const envelope = { protocol: 'assistant-provider-canvas-tool-report-v2', actionGrantDigest, claimId }
    return product.report(reference, { ...envelope, report: control, ...changes }, ports)
  }
  /** As the page does it: first the canvas, then the file, then the report. */
  async function carryOut(envelope: unknown) {
    const delivery = asRecord(envelope).delivery as AssistantGenerationDelivery
    await gateway.runGenerationDeliveryV2(delivery)
    await save()
    // The phase is read from the delivery that was just run, so carryOut(await carryOut(claimed))
    // goes from reserve on to whichever phase the first report was answered with.
    return report(delivery.phase)
  }
  const recover = () => product.recover(reference)
  async function stop() {
    const { runStore } = reader.runtimeStore as unknown as FolderRuntimeStore
    const intent = { stopId: 'stop', goalRevision: 1, reason: 'user-stop', requestedAt: Date.now() } as const
    await runStore.requestStop({ scope, stop: intent } as never)
  }
  // Waits for the result of the tool call, so tests ask for it after their last report.
  const told = async () => JSON.parse((await tell(run, await result)).resultText) as unknown
  return { ...reader, claimed, carryOut, execute, executeUnshown, pictureOf, recover, report, result, stop, told }
}

/**
 * For toMatchObject: the outer status says that the report closed the action, and result.status
 * says how it ended, as verified, rejected or failed.
 */
const reported = (status: string) => ({ status: 'reported', result: { status } })

it('pays once, and believes only the saved canvas', async () => {
  const { carryOut, claimed, execute, report, session, told } = await openGeneration()
  expect(claimed).toMatchObject({ status: 'dispatch', delivery: { phase: 'reserve' } })
  // No generation has run yet, so there is no picture whose install could be confirmed.
  await expect(report('install')).rejects.toThrow('MATERIALIZED_RESULT_MISSING')
  const install = await carryOut(claimed)
  expect(install).toMatchObject({ status: 'reconcile-only', delivery: { phase: 'install', taskId: TASK } })
  expect(JSON.stringify(install)).not.toContain('secret')
  // The picture exists now, but its delivery has not been run on the canvas, so no saved canvas
  // backs the report. A release is refused too, because the run did not end without a result.
  await expect(report('install')).rejects.toThrow('SAVED_OUTCOME_UNAVAILABLE')
  await expect(report('release')).rejects.toThrow('UNPROVEN_TERMINAL_RELEASE')
  // Repeating the reserve report returns the same install delivery and starts no second
  // generation, as the single call counted below confirms. The repeated install report after
  // success is answered alike.
  expect(await report('reserve')).toEqual(install)
  expect(await carryOut(install)).toMatchObject(reported('verified'))
  expect(await report('install')).toMatchObject(reported('verified'))
  expect(execute).toHaveBeenCalledOnce()
  expect(session.readDraft().nodes[0]!.data).toMatchObject({ generatedAsset: { id: 'made' } })
  expect(await told()).toMatchObject({ status: 'succeeded', mutationCount: 1, requiresFreshCanvasRead: true })
})

describe('nothing is paid for', () => {
  it('a node that the file does not hold, whatever the page says', async () => {
    const { carryOut, execute, report, told } = await openGeneration()
    // Reports 'reserved' without running the delivery, so the saved canvas holds no reservation.
    // The answer is a release and the service is not called.
    const release = await report('reserve')
    expect(release).toMatchObject({ delivery: { phase: 'release', terminal: 'rejected-before-submit' } })
    expect(await report('reserve')).toEqual(release)
    expect(await carryOut(release)).toMatchObject(reported('rejected'))
    expect(execute).not.toHaveBeenCalled()
    expect(await told()).toMatchObject({ status: 'rejected', summary: '未提交新的生成任务' })
  })

  it('a node that the file holds against the word of the page', async () => {
    const { claimed, execute, gateway, report, save } = await openGeneration()
    await gateway.runGenerationDeliveryV2(asRecord(claimed).delivery as AssistantGenerationDelivery)
    await save()
    // The page denies what the file shows, so the outcome counts as uncertain and no generation
    // starts. The two reports after it fail on their form: a status that belongs to another phase,
    // and a claimId other than the claimed one.
    await expect(report('reserve', 'rejected')).rejects.toThrow('RESERVATION_ACKNOWLEDGEMENT_UNCERTAIN')
    await expect(report('reserve', 'installed')).rejects.toThrow('CONTROL_V2_INVALID')
    await expect(report('reserve', 'reserved', { claimId: 'claim-2' })).rejects.toThrow('CONTROL_V2_INVALID')
    expect(execute).not.toHaveBeenCalled()
  })

  it('a node whose canvas is left just before', async () => {
    const { carryOut, claimed, execute, executeUnshown } = await openGeneration()
    // Here the reservation is saved properly, and it is the executor's own check that says no. The
    // run still ends as rejected before submit.
    execute.mockImplementation(executeUnshown)
    expect(await carryOut(claimed)).toMatchObject({ delivery: { terminal: 'rejected-before-submit' } })
  })

  it('after a stop', async () => {
    const { carryOut, claimed, execute, recover, stop } = await openGeneration()
    await stop()
    // The stop comes between the claim and the reservation's report. No error text is fixed; what
    // matters is that nothing is paid for and that recovery still names the reserve phase.
    await expect(carryOut(claimed)).rejects.toThrow()
    expect(await recover()).toMatchObject({ status: 'reconcile-final', delivery: { phase: 'reserve' } })
    expect(execute).not.toHaveBeenCalled()
  })
})

describe('a run that was paid for', () => {
  // The facts beside ok: false decide the ending. A task that is terminal ends as 'failed', while
  // upstreamCalled: false means that nothing was sent and ends as 'rejected'. Both pass through a
  // release delivery first.
  it.each([
    ['has failed for good', { taskDisposition: 'terminal' }, 'failed'],
    ['never reached the service', { upstreamCalled: false }, 'rejected'],
  ])('%s', async (_end, facts, status) => {
    const { carryOut, claimed, execute } = await openGeneration()
    execute.mockResolvedValue({ ok: false, error: 'no', ...facts })
    const release = await carryOut(claimed)
    expect(release).toMatchObject({ delivery: { phase: 'release' } })
    expect(await carryOut(release)).toMatchObject(reported(status))
  })

  it('is taken up by its task after its answer was lost, also when the user has stopped', async () => {
    const { carryOut, claimed, execute, pictureOf, recover, report, stop } = await openGeneration()
    // The first call names its task and then fails, so the id is on record while the answer is
    // missing. Later calls get the implementation that is set after the stop.
    execute.mockImplementationOnce(async ({ onRuntimeTask }) => {
      onRuntimeTask({ nodeId: 'lake', kind: 'image', taskId: TASK })
      throw new Error('lost')
    })
    await expect(carryOut(claimed)).rejects.toMatchObject({ toolExecutionRecoveryRequired: true })
    await stop()
    execute.mockImplementation(async (input) => pictureOf(input))
    expect(await recover()).toMatchObject({ status: 'reconcile-final', delivery: { phase: 'reconcile', taskId: TASK } })
    // Two reports at the same time must share one recovery. The count of 2 below is the lost call
    // plus that recovery; a recovery for each report would make it 3.
    const [install, same] = await Promise.all([report('reconcile'), report('reconcile')])
    expect(same).toEqual(install)
    expect(execute).toHaveBeenCalledTimes(2)
    expect(execute.mock.lastCall![0].request).toMatchObject({
      recoverOnly: true,
      executionIdentity: { expectedTaskId: TASK },
    })
    expect(await carryOut(install)).toMatchObject(reported('verified'))
  })

  it('without a task is never sent again', async () => {
    const { carryOut, claimed, execute, report } = await openGeneration()
    // Fails without calling onRuntimeTask, so there is no id to ask after. Whether the service
    // took the order cannot be told, and sending it again could pay twice, so both phases refuse.
    execute.mockRejectedValue(new Error('lost'))
    await expect(carryOut(claimed)).rejects.toThrow('ORIGINAL_EXECUTION_NOT_TERMINAL')
    for (const phase of ['reserve', 'reconcile'] as const) {
      await expect(report(phase)).rejects.toThrow('ORIGINAL_EXECUTION_NOT_TERMINAL')
    }
    expect(execute).toHaveBeenCalledOnce()
  })

  it.each<[string, object]>([
    ['of another task', { taskId: 'task-2' }],
    ['without a picture', { assets: [] }],
  ])('gives a result %s: nothing is installed', async (_fault, changes) => {
    const { carryOut, claimed, execute, pictureOf, recover } = await openGeneration()
    execute.mockImplementation(async (input) => {
      // From here the run is known as task-1. An answer for 'task-2' contradicts that, and one
      // without assets has nothing to install; either way the action stays open for reconcile
      // under task-1.
      input.onRuntimeTask({ nodeId: 'lake', kind: 'image', taskId: TASK })
      return { ...pictureOf(input), ...changes }
    })
    await expect(carryOut(claimed)).rejects.toThrow('ORIGINAL_EXECUTION_NOT_TERMINAL')
    expect(await recover()).toMatchObject({ delivery: { phase: 'reconcile', taskId: TASK } })
  })

  it('is not lost when the clock is set back', async () => {
    const { carryOut, claimed, clock, execute, pictureOf, told } = await openGeneration()
    execute.mockImplementation(async (input) => {
      // One hour back (3,600,000 ms), set while the generation is running, so by this clock the
      // answer arrives before the claim was made.
      clock.mockImplementation(() => Date.now() - 3_600_000)
      return pictureOf(input)
    })
    expect(await carryOut(await carryOut(claimed))).toMatchObject(reported('verified'))
    expect(await told()).toMatchObject({ status: 'succeeded' })
  })
})
