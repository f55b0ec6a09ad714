import { asRecord, clamp, finiteOr, isFiniteNumber } from '#shared/kit/values.ts'

export interface FloatingBounds {
  readonly x: number
  readonly y: number
  readonly width: number
  readonly height: number
}

export interface AgentChatLayout {
  readonly displayMode: 'tray' | 'panel'
  readonly panelPlacement: 'floating' | 'docked'
  readonly floatingBounds: FloatingBounds | null
  readonly listCollapsed: boolean
  readonly contentFontSize: number
  readonly panelBackgroundOpacity: number
  readonly panelBackgroundOpacityUserSet: boolean
  readonly panelGlassEnabled: boolean
  readonly panelGlassOpacity: number
  readonly panelWidth: number
  readonly sizeMode: 'expanded' | 'compact'
}

/** The defaults of this and of earlier versions: a stored one was not chosen by the user unless the flag says so. */
const DEFAULT_OPACITIES = [0.72, 0.6, 1]

const opacity = (value: unknown, fallback: number) => clamp(finiteOr(value, fallback), 0.45, 1)
const wholeBetween = (value: number, min: number, max: number) => clamp(Math.round(value), min, max)

export const normalizeAgentChatDisplayMode = (value: unknown) => (value === 'tray' ? 'tray' : 'panel')
export const normalizeAgentChatContentFontSize = (value: unknown): number => wholeBetween(finiteOr(value, 15), 14, 23)
export const normalizeAgentChatPanelGlassOpacity = (value: unknown): number => opacity(value, 0.62)

export function isDefaultAgentChatPanelBackgroundOpacity(value: number): boolean {
  return DEFAULT_OPACITIES.some((marker) => Math.abs(value - marker) <= 0.0001)
}

export function normalizeAgentChatPanelBackgroundOpacity(value: unknown, userSet: unknown): number {
  const clamped = opacity(value, 1)
  return userSet !== true && isDefaultAgentChatPanelBackgroundOpacity(clamped) ? 1 : clamped
}

export function normalizeAssistantFloatingBounds(value: unknown): FloatingBounds | null {
  const { x, y, width, height } = asRecord(value)
  if (!isFiniteNumber(x) || !isFiniteNumber(y) || !isFiniteNumber(width) || !isFiniteNumber(height)) return null
  return {
    x: wholeBetween(x, 0, 65_536),
    y: wholeBetween(y, 0, 65_536),
    width: wholeBetween(width, 360, 8192),
    height: wholeBetween(height, 360, 8192),
  }
}

export function normalizeAgentChatLayout(value: unknown): AgentChatLayout {
  const layout = asRecord(value)
  const userSet = layout.panelBackgroundOpacityUserSet
  const panelBackgroundOpacity = normalizeAgentChatPanelBackgroundOpacity(layout.panelBackgroundOpacity, userSet)
  return {
    displayMode: normalizeAgentChatDisplayMode(layout.displayMode),
    panelPlacement: layout.panelPlacement === 'floating' ? 'floating' : 'docked',
    floatingBounds: normalizeAssistantFloatingBounds(layout.floatingBounds),
    listCollapsed: layout.listCollapsed === true,
    contentFontSize: normalizeAgentChatContentFontSize(layout.contentFontSize),
    panelBackgroundOpacity,
    panelBackgroundOpacityUserSet:
      typeof userSet === 'boolean' ? userSet : !isDefaultAgentChatPanelBackgroundOpacity(panelBackgroundOpacity),
    panelGlassEnabled: layout.panelGlassEnabled === true,
    panelGlassOpacity: normalizeAgentChatPanelGlassOpacity(layout.panelGlassOpacity),
    panelWidth: wholeBetween(finiteOr(layout.panelWidth, 640), 360, 1120),
    sizeMode: layout.sizeMode === 'expanded' ? 'expanded' : 'compact',
  }
}
