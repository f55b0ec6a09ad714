/*
 * Renders a small button that opens a dialog filled with the body of a message, and hands the
 * edited text on to the surface's `remember` together with the message id and run id.
 */
import { BookmarkPlus } from 'lucide-react'
import { useState } from 'react'
import type { ProjectedMessage } from '#shared/bridge/assistant-projection.ts'
import { IconButton } from '#pages/ui/button.tsx'
import { StatementDialog } from '../../memory/statement-dialog.tsx'
import { useSurface } from './surface.ts'

/** Takes a statement over into the memory of the project. A personal canvas has none. */
export function RememberButton({
  message,
}: {
  /**
   * `runId` may be absent here; it is then saved as null.
   */
  readonly message: Pick<ProjectedMessage, 'body' | 'messageId'> & Partial<Pick<ProjectedMessage, 'runId'>>
}) {
  const { remember } = useSurface()
  const [isOpen, setIsOpen] = useState(false)
  // Stands after the hooks, so their order stays the same on each render.
  if (!remember) return null
  return (
    <>
      <IconButton icon={BookmarkPlus} label="保存到项目记忆" size="small" onClick={() => setIsOpen(true)} />
      {isOpen && (
        <StatementDialog
          title="保存到项目记忆"
          description="留下以后仍然成立的内容。可以在设置的「记忆」中修改或删除。"
          text={message.body}
          onSave={(content) => remember({ content, messageId: message.messageId, runId: message.runId ?? null })}
          onClose={() => setIsOpen(false)}
        />
      )}
    </>
  )
}
