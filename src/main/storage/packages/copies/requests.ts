import { PACKAGE_CHANNELS as CHANNELS } from '#shared/bridge/packages.ts'
import { asRecord, asText } from '#shared/kit/values.ts'
import type { Registrar } from '#main/platform/requests/trusted-ipc.ts'
import type { CanvasStorageRuntime } from '../../grants/runtime.ts'
import { CANVAS_UNREADABLE, refusal } from '../../personal/answers.ts'
import type { ManagedCanvasRuntime } from '../../personal/register.ts'
import type { createProjectSources } from '../canvas/project-sources.ts'
import { packageSentence } from '../sentences.ts'
import type { CopySource, createCanvasCopies } from './canvas-copies.ts'

export interface CopyRequestNeeds {
  readonly registrar: Registrar
  readonly personal: Pick<
    ManagedCanvasRuntime,
    'managedCanvasLifecycle' | 'ensurePersonalStorage' | 'handOver' | 'checkRuns'
  >
  readonly storage: Pick<CanvasStorageRuntime, 'finalizeExternalCanvasSwitch'>
  readonly sources: ReturnType<typeof createProjectSources>
  readonly assertVerifiedProjectRoot: (path: string) => string
  readonly copies: ReturnType<typeof createCanvasCopies>
}

const FAILED = '跨归属复制失败。'

export function registerCopyRequests(needs: CopyRequestNeeds): void {
  const { registrar, personal, storage, sources, assertVerifiedProjectRoot, copies } = needs
  const { managedCanvasLifecycle: lifecycle } = personal
  let startup = copies.recover().catch(() => [])

  registrar.handle(CHANNELS.copyProjectCanvasToPersonal, async (event, sent) => {
    const location = await personal.ensurePersonalStorage(event)
    if (!location.ok) return location
    try {
      const locator = asRecord(sent).source
      const found = await sources.resolveSource(locator)
      const source: CopySource = { ...found, storageKind: 'project', preflight: sources.preflight(locator, found) }
      const answer = await copies.copyToPersonal(event.sender, source, lifecycle)
      return answer.ok ? await personal.handOver(event, answer) : answer
    } catch (error) {
      return refusal('blocked', packageSentence(error, FAILED))
    }
  })
  registrar.handle(CHANNELS.copyPersonalCanvasToProject, async ({ sender }, sent) => {
    const { source, targetProjectId } = asRecord(sent)
    const canvas = lifecycle.getCanvas(asRecord(source).canvasId)
    if (!canvas) return refusal('blocked', CANVAS_UNREADABLE)
    try {
      const root = assertVerifiedProjectRoot(asText(targetProjectId))
      const preflight: CopySource['preflight'] = async () => {
        const { ok, status } = await personal.checkRuns(canvas)
        return ok ? 'terminal' : status === 'running-task' ? status : 'state-unverified'
      }
      return await copies.copyToProject(sender, { ...canvas, storageKind: 'personal', preflight }, root)
    } catch (error) {
      return refusal('blocked', packageSentence(error, FAILED))
    }
  })
  registrar.handle(CHANNELS.finalizeCanvasCopy, (event, switchId, sent) => {
    const { transactionId, workflowId, primaryDigest } = asRecord(sent)
    const receipt = {
      transactionId: asText(transactionId),
      workflowId: asText(workflowId),
      primaryDigest: asText(primaryDigest),
    }
    if (!asText(switchId)) return refusal('blocked', '画布存储切换身份无效。')
    return storage.finalizeExternalCanvasSwitch(event, asText(switchId), () => copies.acknowledge(receipt))
  })
  registrar.handle(CHANNELS.listCopyRecoveries, async () => {
    const earlier = await startup
    startup = Promise.resolve([])
    return { ok: true as const, recoveries: [...earlier, ...(await copies.recover())] }
  })
}
