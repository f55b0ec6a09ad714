/*
 * Creates a canvas file from a page's request and completes the project's metadata around it.
 * createProjectCanvas checks the identity key, waits for the file gate and passes a root check
 * into bootstrapProjectWorkflowInsideLock. That function goes through stages: it builds the
 * payload, writes or reuses the file, reads it back, updates the project file and memory, then
 * reads it back once more. `failingAs` names the current stage, so an exception anywhere becomes
 * the matching failure status.
 */
import { sha256 } from '#primitives'
import type { CanvasCreation, CreatedCanvas, CreationFailureStatus } from '#shared/bridge/projects.ts'
import type { Result } from '#shared/bridge/channel.ts'
import { asRecord, isRecord, trimmedText } from '#shared/kit/values.ts'
import type { WorkflowPayload } from '#shared/bridge/workflow-payload.ts'
import { runLockedProjectFileOperation } from '#main/platform/files/file-gate.ts'
import { writeJsonExclusive } from '#main/platform/files/text-files.ts'
import { getWorkflowFilePath, isWorkflowDraft, readPrimaryWorkflowPayload } from '../canvases/canvas-file.ts'
import { assertLifecycleManagedLayout, pathEntryExists } from '../managed-paths.ts'
import { ensureWorkflowMemory } from '../memory-files.ts'
import { updateProjectFile } from '../metadata-folder.ts'
import { IDENTITY_UNCONFIRMED, type SafePathGuard } from '../roots/safe-path-guard.ts'
import { PROJECT_BUSY, sentenceOf } from '../sentences.ts'

// No step overwrites or deletes a file, and the same request again answers "reused": a page may simply retry.

const DEFAULT_SENTENCES: Readonly<Partial<Record<CreationFailureStatus, string>>> = {
  'unsafe-path': '项目路径或画布身份无法安全确认。',
  conflict: '同名画布文件无法安全复用，Tessary Hub没有覆盖它。',
  'write-failed': '画布无法写入项目文件夹，请检查权限或磁盘空间后重试。',
  'verify-failed': '画布主文件写入后无法通过完整复核，原恢复内容仍已保留。',
  'layout-incomplete': '画布内容已经写入，但项目清单尚未完整建立，可直接重试。',
}

type Bootstrap = Result<CreatedCanvas, { readonly status: CreationFailureStatus }>

function failure(status: CreationFailureStatus, cause?: unknown) {
  // A status without an entry above gets the general sentence.
  return { ok: false, status, error: sentenceOf(cause, DEFAULT_SENTENCES[status] ?? '画布建立失败，请重试。') } as const
}

/**
 * Brings a value to what a file would give back, for instance without undefined members, so that
 * memory and disk can be compared. A bare undefined has no JSON text and makes the parse throw.
 */
const roundTrip = (value: unknown): unknown => JSON.parse(JSON.stringify(value))

/** Sorted keys and no white space. Unlike the canonical text it accepts whatever JSON can hold. */
export function stableJson(value: unknown): string {
  // Order counts in arrays but not in objects: {b: 1, a: [2]} becomes {"a":[2],"b":1}.
  if (Array.isArray(value)) return `[${value.map(stableJson).join(',')}]`
  if (!isRecord(value)) return JSON.stringify(value)
  const members = Object.keys(value)
    .sort()
    .map((key) => `${JSON.stringify(key)}:${stableJson(value[key])}`)
  return `{${members.join(',')}}`
}

export const payloadHash = (value: unknown): string => sha256(stableJson(roundTrip(value)))

export function strictPayloadMatches(actual: unknown, expected: unknown): boolean {
  return stableJson(roundTrip(actual)) === stableJson(roundTrip(expected))
}

export function normalizeBootstrapPayload(root: string, request: unknown): WorkflowPayload {
  if (!isRecord(request)) throw new Error('画布建立请求无效。')
  const { workflow, draft } = request
  const { id, fileName } = asRecord(workflow)
  if (!trimmedText(id) || !trimmedText(fileName) || !isWorkflowDraft(draft)) throw new Error('画布内容无效。')
  // The given root replaces whatever root the request names, and other top-level members are
  // dropped. The round trip leaves plain JSON data, ready to be compared with the file.
  return roundTrip({ version: 1, workflow, draft: { ...draft, projectRoot: root } }) as WorkflowPayload
}

/** For a caller that holds the file gate. `assertRootIdentity` runs before every stage. */
export function bootstrapProjectWorkflowInsideLock(
  root: string,
  request: unknown,
  assertRootIdentity: () => unknown = () => {},
): Bootstrap {
  let failingAs: CreationFailureStatus = 'unsafe-path'
  function beginStage(status: CreationFailureStatus): void {
    // While the identity is being checked, a throw has to mean an unconfirmed root and not a
    // failure of the coming stage.
    failingAs = 'unsafe-path'
    assertRootIdentity()
    failingAs = status
  }

  function create(): Bootstrap {
    beginStage('unsafe-path')
    assertLifecycleManagedLayout(root)
    const payload = normalizeBootstrapPayload(root, request)
    const { workflow } = payload
    const filePath = getWorkflowFilePath(root, workflow.fileName)
    // Reads the file anew on each call, since it has to show what is on disk at that stage.
    const isOnDisk = () => strictPayloadMatches(readPrimaryWorkflowPayload(root, workflow.fileName), payload)

    // Decided once, before any write, so a retry after an incomplete layout answers "reused" and
    // goes on to complete it.
    const status = pathEntryExists(filePath) ? 'reused' : 'created'
    beginStage(status === 'reused' ? 'conflict' : 'write-failed')
    // Exclusive, so a file that appears after the check above is not overwritten and the answer is
    // "write-failed".
    if (status === 'created') writeJsonExclusive(filePath, payload)
    else if (!isOnDisk()) return failure('conflict', '同名画布文件已经存在且内容不同，Tessary Hub没有覆盖它。')

    beginStage('verify-failed')
    if (!isOnDisk()) return failure('verify-failed', '画布主文件写入后复核不一致，原恢复内容仍已保留。')

    beginStage('layout-incomplete')
    const layout = updateProjectFile(root)
    // The same status again, but the call is not redundant: it checks the root's identity once
    // more before the next write.
    beginStage('layout-incomplete')
    ensureWorkflowMemory(layout, workflow, workflow.fileName)
    beginStage('layout-incomplete')
    if (!isOnDisk()) return failure('verify-failed', '项目布局完成后画布主文件复核不一致。')
    // Taken from the payload in memory, which the check just above found equal to the file.
    const draftHash = payloadHash(payload.draft)
    return { ok: true, status, folderPath: root, workflow, draftHash, verifiedAt: Date.now() }
  }

  // When only the layout is incomplete, the cause is withheld so that the default sentence, which
  // says that a retry is enough, is shown.
  const failureOf = (error: unknown) => failure(failingAs, failingAs === 'layout-incomplete' ? undefined : error)
  try {
    return create()
  } catch (error) {
    return failureOf(error)
  }
}

export async function createProjectCanvas(
  guard: Pick<SafePathGuard, 'assertVerifiedApprovedProjectRoot'>,
  folderPath: string,
  request: unknown,
): Promise<CanvasCreation> {
  const identityKey = trimmedText(asRecord(request).identityKey)
  if (!identityKey) return failure('unsafe-path', IDENTITY_UNCONFIRMED)
  // Looks the root up anew on each call, so that the stages notice a folder exchanged while the
  // work is under way.
  const verifiedRoot = () => guard.assertVerifiedApprovedProjectRoot(folderPath, identityKey).canonicalPath

  function create(): CanvasCreation {
    // The first verifiedRoot() runs inside the gate but outside the bootstrap's own try, so its
    // error is answered by the catch below.
    const result = bootstrapProjectWorkflowInsideLock(verifiedRoot(), request, verifiedRoot)
    return result.ok ? { ...result, identityKey } : result
  }
  try {
    // The await has to stand inside the try; returning the bare promise would let a rejection pass
    // the catch.
    return await runLockedProjectFileOperation(folderPath, create, () => failure('busy', PROJECT_BUSY), { wait: true })
  } catch (error) {
    return failure('unsafe-path', error)
  }
}
