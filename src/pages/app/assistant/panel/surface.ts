import { createContext, use } from 'react'
import type { CanvasScope } from '#shared/kit/runtime-scopes.ts'
import type { SettingsAccess } from '#pages/canvas/core/workspace-host.ts'
import { useStore } from '#pages/ui/use-store.ts'
import type { Assistant } from '../assistant.ts'

export interface CopyTarget {
  readonly title: string
  readonly scope: CanvasScope
}

/** What the panel's elements share. */
export interface AssistantSurface {
  readonly assistant: Assistant
  readonly settings: SettingsAccess
  readonly openSettings: () => void
  /** The other canvases of the same project. */
  readonly copyTargets: () => readonly CopyTarget[]
}

export const SurfaceContext = createContext<AssistantSurface | null>(null)

export function useSurface(): AssistantSurface {
  const surface = use(SurfaceContext)
  if (!surface) throw new Error('This component needs the assistant panel around it.')
  return surface
}

export const useConversation = () => useStore(useSurface().assistant.conversation)
