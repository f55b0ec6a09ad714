/*
 * Opens two channels for the pages: one through which they carry out the canvas changes of cloud
 * runs, and one that reads back what the saved canvas proves of them. Both work from the same
 * readbacks object, which reads plans with the two plan readers here. The second channel also
 * looks up a call's stored owner among the process runs, so that a readback has the recorded plan,
 * grant and claim to go by. The release that is returned ends both.
 */
import type { Release } from '#shared/kit/disposal.ts'
import { pickMembers } from '#shared/kit/values.ts'
import type { Registrar } from '#main/platform/requests/trusted-ipc.ts'
import {
  type CanvasToolChannelNeeds,
  registerAssistantProviderCanvasIpcV2,
} from './cloud-agent/actions/canvas-tool-channel.ts'
import type { CanvasActionStore } from './cloud-agent/actions/action-stores.ts'
import { BASIC_PLAN_SCHEMA } from './cloud-agent/plans/basic-plan.ts'
import { cleanAssistantProviderCanvasPlanV2 } from './cloud-agent/plans/canvas-plan.ts'
import { cleanAssistantProviderCanvasMutationPlanV2 } from './cloud-agent/plans/mutation-plan.ts'
import { TABLE_PLAN_SCHEMA } from './cloud-agent/plans/table-plan.ts'
import { type CanvasPlanReaders, createChangeReadbacks } from './context/saved-canvas/change-readback.ts'
import type { CanvasFileStorage } from './context/saved-canvas/read-canvas.ts'
import { registerAssistantCanvasMutationReadbackIpcV2 } from './context/saved-canvas/readback-channel.ts'
import type { OwnedRuntimeRouter } from './store/router-types.ts'

export interface CloudCanvasNeeds {
  readonly registrar: Registrar
  readonly router: OwnedRuntimeRouter
  readonly storage: CanvasFileStorage
  /** Of the changes that the models of cloud runs ask for. */
  readonly versionedCanvas: NonNullable<CanvasToolChannelNeeds['owner']>
  readonly generationMain?: CanvasToolChannelNeeds['generationMain']
}

const PLAN_READERS: CanvasPlanReaders = {
  readMutationPlan: cleanAssistantProviderCanvasMutationPlanV2,
  readCreationPlan(value) {
    const plan = cleanAssistantProviderCanvasPlanV2(value)
    // Passing the cleaner is not enough: only the basic and table schemas go on, which also
    // narrows the type to plans that a creation can be read from.
    if (plan.schema === BASIC_PLAN_SCHEMA || plan.schema === TABLE_PLAN_SCHEMA) return plan
    throw new Error('plan makes no node')
  },
}

/** The pages' way to the changes that cloud runs have them make, and to what the saved canvas proves of these. */
export function registerCloudCanvas(needs: CloudCanvasNeeds): Release {
  const { generationMain, registrar, router, storage, versionedCanvas } = needs
  const readbacks = createChangeReadbacks(storage, PLAN_READERS)
  const records = router.providerProcessRuns as unknown as CanvasActionStore['providerProcessRuns']
  const channel = registerAssistantProviderCanvasIpcV2({
    registrar,
    runtime: router,
    owner: versionedCanvas,
    enabled: true,
    readPersistedCanvasMutation: readbacks.readPersistedAssistantCanvasMutationV2,
    readPersistedMutationPlan: readbacks.readPersistedAssistantCanvasMutationPlanV2,
    ...(generationMain && { generationMain }),
  })
  const stopReadbacks = registerAssistantCanvasMutationReadbackIpcV2({
    registrar,
    router,
    readbacks,
    async findToolOwner(call) {
      // The five members that name an action are picked out, so nothing else in the call reaches
      // the lookup.
      const keys = ['scope', 'actionRef', 'executionKey', 'intentDigest', 'actionGrantDigest'] as const
      const found = await records.findToolOwnerV2(pickMembers(call, keys))
      // An owner without a claim is answered like one that was not found: null.
      if (found.status !== 'found' || !found.owner.claim) return null
      const { canonicalPlan: plan, claim, grant, status } = found.owner
      return { status, plan, grant, claim }
    },
  })
  return () => {
    channel.dispose()
    stopReadbacks()
  }
}
