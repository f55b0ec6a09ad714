/*
 * Connects the assistant's panel and tray button to the shown canvas. From the app's parts it
 * makes one surface object, which both receive through a context, and it adds what depends on the
 * kind of canvas: copying a conversation to a sibling canvas and remembering a statement exist for
 * project canvases only.
 */
import { useMemo, useSyncExternalStore } from 'react'
import { useApp } from '../app-context.ts'
import { projectEntry } from '../library/entries.ts'
import { scopeKeyOf, type ShownCanvas } from '../stage/shown-canvas.ts'
import { changePromotion } from '../memory/promotions.ts'
import { ChatPanel } from './panel/chat-panel.tsx'
import { type AssistantSurface, type CopyTarget, type Statement, SurfaceContext } from './panel/surface.ts'
import { TrayButton } from './panel/tray-button.tsx'
import { scopeOfCanvas } from './place.ts'

/** The panel beside a canvas, or its tray button. It is there once the main process answers for the assistant. */
export function AssistantMount({ canvas }: { readonly canvas: ShownCanvas }) {
  const { assistant, bridge, canvases, library, openSettings, settings, toasts } = useApp()
  const { getSnapshot, subscribe } = assistant.conversation
  // Only this: the panel follows the rest of the conversation part by part.
  const phase = useSyncExternalStore(subscribe, () => getSnapshot().phase)
  // Kept until one of its sources changes; a new object on every render would make each reader of
  // the context render again.
  const surface = useMemo<AssistantSurface>(() => {
    // Reads the library when it is called, so canvases added since the last render are offered
    // too. A canvas outside a known project has no targets.
    function copyTargets(): readonly CopyTarget[] {
      const { canvasId, rootPath, storageKind } = canvas.identity
      const project = library.getSnapshot().projects.find(({ folderPath }) => folderPath === rootPath)
      if (storageKind !== 'project' || !project) return []
      return project.canvases.flatMap((workflow) => {
        const { id, title } = workflow
        const identity = { ...canvas.identity, canvasId: id }
        // The shown canvas gets null and is dropped below, as a conversation is not copied onto
        // itself.
        const scope = id === canvasId ? null : scopeOfCanvas(identity, scopeKeyOf(identity), project.identityKey)
        const open = { label: '打开', run: () => void canvases.open(projectEntry(project, workflow)) }
        const announce = () => toasts.show({ text: `对话已复制到“${title}”。`, action: open })
        return scope ? [{ title, scope, announce }] : []
      })
    }
    const { canvasId, rootPath, storageKind } = canvas.identity
    const remember = ({ content, messageId, runId }: Statement) =>
      changePromotion(bridge, rootPath, {
        action: 'create',
        content,
        sourceCanvasId: canvasId,
        sourceThreadId: assistant.conversation.threadScope().threadId,
        sourceMessageId: messageId,
        ...(runId && { sourceRunId: runId }),
      })
    // Elsewhere the key is absent altogether, so the panel can tell by it whether remembering is
    // possible.
    const forProject = storageKind === 'project' ? { remember } : {}
    return { assistant, settings, copyTargets, ...forProject, openSettings: () => openSettings('assistant') }
  }, [assistant, bridge, canvas, canvases, library, openSettings, settings, toasts])
  // Stands after the hooks, which React needs to run in the same order on every render.
  if (phase === 'absent') return null
  return (
    <SurfaceContext value={surface}>
      <ChatPanel />
      <TrayButton />
    </SurfaceContext>
  )
}
