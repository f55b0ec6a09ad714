import { createContext, use, useSyncExternalStore } from 'react'
import type { CanvasScope } from '#shared/kit/runtime-scopes.ts'
import type { SettingsAccess } from '#pages/canvas/core/workspace-host.ts'
import type { Assistant } from '../assistant.ts'
import type { ConversationState } from '../conversation/conversation.ts'

export interface CopyTarget {
  readonly title: string
  readonly scope: CanvasScope
  /** Tells that the thread is there now, and offers to go there. */
  readonly announce: () => void
}

export interface Statement {
  readonly content: string
  readonly messageId: string
  readonly runId: string | null
}

/** What the panel's elements share. */
export interface AssistantSurface {
  readonly assistant: Assistant
  readonly settings: SettingsAccess
  readonly openSettings: () => void
  /** The other canvases of the same project. */
  readonly copyTargets: () => readonly CopyTarget[]
  /** Saves a statement of the shown thread in the project's memory; a refusal is thrown with its sentence. */
  readonly remember?: (statement: Statement) => Promise<unknown>
}

export const SurfaceContext = createContext<AssistantSurface | null>(null)

export function useSurface(): AssistantSurface {
  const surface = use(SurfaceContext)
  if (!surface) throw new Error('This component needs the assistant panel around it.')
  return surface
}

/** One member alone: while an answer streams, the others stay as they are, and so does what shows them. */
export function useMember<Key extends keyof ConversationState>(key: Key): ConversationState[Key] {
  const { getSnapshot, subscribe } = useSurface().assistant.conversation
  return useSyncExternalStore(subscribe, () => getSnapshot()[key])
}
