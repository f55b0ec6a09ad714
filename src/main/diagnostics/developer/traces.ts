import { cloudHasDeveloperPermission } from '#shared/models/cloud/cloud-settings.ts'
import type { DesktopSettings } from '#shared/settings/desktop-settings.ts'
import { asRecord, trimmedText } from '#shared/kit/values.ts'
import type { EndedRun } from '#main/generation/runs/task/run-observer.ts'
import { promptOf } from '#main/generation/runs/task/runtime-request.ts'
import { LONG_GATE_WAIT_MS, runExclusiveProjectFileOperation } from '#main/platform/files/file-gate.ts'
import { safeMemoryId } from '#main/storage/projects/memory-files.ts'
import {
  cloudRuntimeTraceId,
  type CloudRuntimeTraceInput,
  saveCloudRuntimeGenerationTrace,
} from './generation-trace.ts'

type TraceSettings = Pick<DesktopSettings, 'cloud' | 'developerDiagnosticsEnabled'>

function traceInputOf(run: EndedRun, rootPath: string, canvasId: unknown): CloudRuntimeTraceInput {
  const { startedAt, cloud, item, request, prepared, answer, finished, failure, result } = run
  const payload = prepared?.businessPayload
  const routedItem = prepared?.route.routedItem ?? item
  const completedAt = Date.now()
  return {
    traceId: cloudRuntimeTraceId(startedAt, request, item),
    startedAt,
    completedAt,
    durationMs: completedAt - startedAt,
    clientRunId: trimmedText(asRecord(request.executionIdentity).generationAttemptId),
    item: routedItem,
    binding: routedItem.cloud,
    cloud,
    request,
    preparedRequest: { ...prepared?.preparedRequest, projectFolderPath: rootPath },
    referenceAssets: payload?.referenceAssets,
    prompt: payload?.input.prompt ?? promptOf(request),
    inputPayload: payload?.input,
    aspectRatio: payload?.aspectRatio,
    specId: payload?.specId,
    taskType: payload?.taskType,
    runtimePayload: answer,
    // A failure carries what the service said of it.
    completedPayload: finished ?? failure,
    materializedAssets: result.ok ? result.assets : undefined,
    result,
    workflowId: safeMemoryId(canvasId),
  }
}

/**
 * Keeps a trace of each run of a canvas, while a developer wants them. The run does not wait for it, and it waits for
 * the canvas's folder, which may just be saved, moved or deleted.
 */
export function createTraceRecorder(readSettings: () => TraceSettings) {
  return (run: EndedRun): void => {
    // Only a run that belongs to a canvas under a grant: its folder is proven, the one that the request names is not.
    const { rootPath, canvasId } = asRecord(run.request.generationStorageContext)
    if (typeof rootPath !== 'string') return
    const { cloud, developerDiagnosticsEnabled } = readSettings()
    if (!developerDiagnosticsEnabled || !cloudHasDeveloperPermission(cloud)) return
    const save = () => saveCloudRuntimeGenerationTrace(traceInputOf(run, rootPath, canvasId))
    runExclusiveProjectFileOperation(rootPath, save, { wait: true, waitTimeoutMs: LONG_GATE_WAIT_MS }).catch(() => {})
  }
}
