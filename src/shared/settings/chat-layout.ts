/*
 * Turns a stored chat layout of unknown shape into one with its numbers in range and its choices
 * valid. normalizeAgentChatLayout does the whole by handing fields to smaller normalizers, several
 * of them exported for use on single values. The background opacity and its user flag are read
 * together, because the flag decides whether an old default may be replaced.
 */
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
  /**
   * Null unless four finite numbers were stored.
   */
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

export const AGENT_CHAT_CONTENT_FONT_SIZE_MIN = 14
export const AGENT_CHAT_CONTENT_FONT_SIZE_MAX = 23
const AGENT_CHAT_CONTENT_FONT_SIZE_DEFAULT = 15
export const AGENT_CHAT_PANEL_OPACITY_MIN = 0.45
export const AGENT_CHAT_PANEL_OPACITY_MAX = 1
const AGENT_CHAT_PANEL_BACKGROUND_OPACITY_DEFAULT = 1
const AGENT_CHAT_PANEL_GLASS_OPACITY_DEFAULT = 0.62

/** The defaults of this and of earlier versions: a stored one was not chosen by the user unless the flag says so. */
const DEFAULT_OPACITIES = [0.72, 0.6, 1]

const opacity = (value: unknown, fallback: number) =>
  clamp(finiteOr(value, fallback), AGENT_CHAT_PANEL_OPACITY_MIN, AGENT_CHAT_PANEL_OPACITY_MAX)
const wholeBetween = (value: number, min: number, max: number) => clamp(Math.round(value), min, max)

export const normalizeAgentChatDisplayMode = (value: unknown) => (value === 'tray' ? 'tray' : 'panel')
export const normalizeAgentChatContentFontSize = (value: unknown): number =>
  wholeBetween(
    finiteOr(value, AGENT_CHAT_CONTENT_FONT_SIZE_DEFAULT),
    AGENT_CHAT_CONTENT_FONT_SIZE_MIN,
    AGENT_CHAT_CONTENT_FONT_SIZE_MAX,
  )
export const normalizeAgentChatPanelGlassOpacity = (value: unknown): number =>
  opacity(value, AGENT_CHAT_PANEL_GLASS_OPACITY_DEFAULT)

/**
 * Compares with a tolerance of 0.0001, so that a value such as 0.7200001 still counts as the old
 * default 0.72.
 */
export function isDefaultAgentChatPanelBackgroundOpacity(value: number): boolean {
  return DEFAULT_OPACITIES.some((marker) => Math.abs(value - marker) <= 0.0001)
}

/**
 * Clamping comes first, so the comparison sees a value in range. Without a true flag 0.72 becomes
 * 1, while 0.8 stays; with the flag 0.72 stays too, and 0.2 becomes 0.45.
 */
export function normalizeAgentChatPanelBackgroundOpacity(value: unknown, userSet: unknown): number {
  const fallback = AGENT_CHAT_PANEL_BACKGROUND_OPACITY_DEFAULT
  const clamped = opacity(value, fallback)
  return userSet !== true && isDefaultAgentChatPanelBackgroundOpacity(clamped) ? fallback : clamped
}

export function normalizeAssistantFloatingBounds(value: unknown): FloatingBounds | null {
  const { x, y, width, height } = asRecord(value)
  // One missing or non-finite number drops the whole rectangle. Finite ones out of range are moved
  // to the nearest limit instead: x -5 becomes 0, width 100 becomes 360.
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
  // Without a stored boolean the flag is derived from the opacity already normalized: 0.72 has
  // become 1, a default, and gives false; 0.8 gives true, and so counts as the user's on later
  // reads.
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
