/*
 * Greets the user under the assistant's display name and offers starter sentences as buttons. A
 * click hands the sentence to the assistant's `sending` and moves the focus to the message field.
 */
import { useStore } from '#pages/ui/use-store.ts'
import { useMember, useSurface } from './surface.ts'

const IDEAS = [
  '看看这张画布，告诉我现在有什么、还缺什么',
  '把选中的剧本拆成分镜，整理成表格',
  '根据角色设定写三版图片提示词',
]

/** What a new conversation begins with: some first sentences, which only fill the field. */
export function Welcome() {
  const { assistant, settings } = useSurface()
  const { displayName } = useStore(settings).coreAssistant
  const phase = useMember('phase')
  const place = useMember('place')
  // The greeting shows regardless; the ideas need both a place and the ready phase.
  const isReady = place !== null && phase === 'ready'

  function take(idea: string, button: Element): void {
    assistant.sending.type(idea)
    // The field is rendered elsewhere, so it is reached through the shared panel element; without
    // one, only the focus step is skipped.
    button.closest('.agent-chat-panel')?.querySelector('textarea')?.focus()
  }

  return (
    <div className="chat-welcome">
      <h3>和 {displayName} 一起创作</h3>
      <p>它能读懂这张画布，帮你写文字、整理节点和生成素材。花费积分前会先问你。</p>
      {isReady && (
        <ul>
          {IDEAS.map((idea) => (
            <li key={idea}>
              <button type="button" onClick={(event) => take(idea, event.currentTarget)}>
                {idea}
              </button>
            </li>
          ))}
        </ul>
      )}
    </div>
  )
}
