/*
 * Sends one change of a project's memory promotions over the bridge and turns a refusal into an
 * error with a sentence for the user.
 */
import { MAX_PROJECT_MEMORY_CONTENT_CHARS, type PromotionRequest } from '#shared/bridge/memory.ts'
import { ASSISTANT_WORKSPACE_ID } from '#shared/assistant/scopes/canvas-scope.ts'
import type { DesktopBridge } from '#shared/bridge/index.ts'

const MOMENTARY = '这段内容是助手当时的操作状态，不能保存到项目记忆。请改成以后仍然成立的说法。'
/**
 * A code that is not listed here is thrown as it stands.
 */
const REFUSALS: Readonly<Record<string, string>> = {
  'project-scope-invalid': '项目文件夹的路径过长，无法保存到项目记忆。',
  'content-empty-or-oversized': `内容不能为空，最多 ${MAX_PROJECT_MEMORY_CONTENT_CHARS} 个字。`,
  'executable-state-forbidden': MOMENTARY,
  'transient-task-state-forbidden': MOMENTARY,
  'promotion-limit-reached': '项目记忆中摘录的内容已达 200 条，请先在设置中删除不需要的。',
  'promotion-not-found': '这条记忆已经不存在。',
}

/**
 * Omit on a union would keep only the keys its members share. The conditional type applies it to
 * each member in turn, so each kind of request keeps its own fields.
 */
type Change = PromotionRequest extends infer Request
  ? Request extends PromotionRequest
    ? Omit<Request, 'explicitUserAction' | 'workspaceId' | 'projectId'>
    : never
  : never

/** A refusal is thrown with its sentence. */
export async function changePromotion(
  bridge: Pick<DesktopBridge, 'changeProjectMemoryPromotion'>,
  projectPath: string,
  change: Change,
) {
  const scope = { explicitUserAction: true, workspaceId: ASSISTANT_WORKSPACE_ID, projectId: projectPath } as const
  const answer = await bridge.changeProjectMemoryPromotion(projectPath, { ...scope, ...change })
  if (answer.ok) return answer
  throw new Error(REFUSALS[answer.error] ?? answer.error)
}
