import { clean, type GenerationEdit } from '#shared/assistant/formats/generation-edit.ts'
import { canonicalJson } from '#shared/kit/canonical-json.ts'
import type { GenerationAmendment, MainGenerationState } from './types.ts'

// A change that the user makes on the card of a waiting generation becomes a message to the running task. The thread
// shows it in the user's words; the model is also told what exactly is meant.

export const forMessage = (
  { amendments }: Pick<MainGenerationState, 'amendments'>,
  messageId: string,
): GenerationAmendment | undefined => amendments?.find((amendment) => amendment.messageId === messageId)

export const messageBody = (amendment: GenerationAmendment): string =>
  'supplement' in amendment
    ? amendment.supplement
    : `请更新「${amendment.nodeTitle}」的生成方案，使用我在确认卡上修改的模型、规格和完整提示词；重新报价后等待我确认。`

/** What was chosen, by the names that the settings tool takes. */
export interface SettingNames {
  readonly model: string
  readonly spec: string
  readonly voice?: string
}
export type NameSettings = (edit: GenerationEdit) => SettingNames | undefined

export function modelBody(amendment: GenerationAmendment, nameSettings?: NameSettings): string {
  const { nodeTitle, nodeRef } = amendment
  if ('supplement' in amendment) {
    return [
      `关于待生成的「${nodeTitle}」（${nodeRef}），用户补充：`,
      amendment.supplement,
      '按补充更新方案和报价后等待新的生成确认。',
    ].join('\n')
  }
  const selection = clean(amendment.selection)
  const names = nameSettings?.(selection)
  return [
    messageBody(amendment),
    `目标引用：${nodeRef}。以下是用户明确选择，完整提示词取代此前提示词和补充，不改写或重附旧要求。先用现有受控工具更新同一节点设置与提示词，再准备生成。`,
    ...(names ? [`所选各项在设置中的名称：${canonicalJson({ ...names })}`] : []),
    canonicalJson(selection),
  ].join('\n')
}
