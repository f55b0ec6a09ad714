/*
 * Brings a window to the size its profile asks for and records the conditions it is measured
 * under. A profile name is checked first, and an unknown one throws; the maximized profile then
 * moves the window to the work area of a chosen display, while the fixed one leaves it alone.
 * Reading the environment gathers content size, scale and work area, with null for what the host
 * cannot answer. Configuring joins both steps and repeats them on window events, writing into the
 * caller's options object, which is the state they share.
 */
import type { Display, HostDisplays, HostWindow, Rectangle, Size } from '#desktop/host.ts'
import { isFiniteNumber, isOneOf, trimmedText } from '#shared/kit/values.ts'
import type { MeasuringOptions } from '#shared/measuring/context.ts'
import { CANVAS_PERFORMANCE_WINDOW_PROFILE_IDS, type WindowProfileId } from '#shared/measuring/ids.ts'
import type { CanvasPerformanceWindowEnvironment } from '#shared/measuring/spatial-evidence.ts'

// Two measurements can be compared only when their windows had the same size on the same kind of display.

export const DEFAULT_CANVAS_PERFORMANCE_WINDOW_PROFILE: WindowProfileId = 'fixed-1500'
export const FIXED_CANVAS_PERFORMANCE_WINDOW_BOUNDS = Object.freeze({ height: 920, width: 1500 })

type Displays = Pick<HostDisplays, 'all' | 'matching'>
type Options = Pick<MeasuringOptions, 'windowProfile' | 'windowProfileEnvironment'>

export function normalizeCanvasPerformanceWindowProfile(value: unknown): WindowProfileId {
  // A blank or missing name means the default, but a wrong one throws, so that a misspelt profile
  // cannot pass as a measurement under the default. Case counts: Fixed-1500 is refused.
  const id = trimmedText(value) || DEFAULT_CANVAS_PERFORMANCE_WINDOW_PROFILE
  if (isOneOf(id, CANVAS_PERFORMANCE_WINDOW_PROFILE_IDS)) return id
  const expected = CANVAS_PERFORMANCE_WINDOW_PROFILE_IDS.join(', ')
  throw new Error(`Invalid canvas performance window profile: ${id}. Expected one of: ${expected}.`)
}

/** The size that every main window opens with: what is measured is what users get. */
export function canvasPerformanceWindowOptions(options: Pick<Options, 'windowProfile'> | string | null): Size {
  // Called for its error alone; the size is the same for all profiles.
  normalizeCanvasPerformanceWindowProfile(typeof options === 'string' ? options : options?.windowProfile)
  // A copy, because the shared constant is frozen.
  return { ...FIXED_CANVAS_PERFORMANCE_WINDOW_BOUNDS }
}

/** A whole number above 0, or null. */
function dimension(value: unknown): number | null {
  return isFiniteNumber(value) && value > 0 ? Math.round(value) : null
}

/** Null also when the system cannot tell. */
const orNothing = <Value>(answer: Promise<Value>): Promise<Value | null> => answer.catch(() => null)

async function containingDisplay(displays: Displays, window: HostWindow): Promise<Display | null> {
  const bounds = window.isDestroyed() ? null : await orNothing(window.bounds())
  // Without bounds, the choice of display is left to the host.
  return orNothing(bounds ? displays.matching(bounds) : displays.matching())
}

function isSameDisplay(a: Display, b: Display): boolean {
  // Ids decide only when both displays have one; otherwise equal bounds make them the same, as
  // with a mirrored screen.
  if (a.id && b.id) return a.id === b.id
  return (['x', 'y', 'width', 'height'] as const).every((side) => a.bounds[side] === b.bounds[side])
}

/**
 * A side that cannot be used counts as 0, which puts its display last in the ranking.
 */
const areaOf = ({ workArea }: Display): number => (dimension(workArea.width) ?? 0) * (dimension(workArea.height) ?? 0)

/** The largest screen that is not the primary one, where there is one. */
async function preferredDisplay(displays: Displays): Promise<Display | null> {
  // A failed query counts as an empty list. The result is then null, and the caller turns to the
  // display that holds the window.
  const all = (await orNothing(displays.all())) ?? []
  const primary = all.find(({ isPrimary }) => isPrimary) ?? null
  // Comparing with the primary display, rather than testing isPrimary, also drops its copies.
  // Without a primary one, all displays are candidates.
  const others = all.filter((display) => !primary || !isSameDisplay(display, primary))
  // Sorting is stable, so of two equal areas the first listed wins. The primary display is taken
  // when no other is left, even if it is the larger one.
  return others.toSorted((a, b) => areaOf(b) - areaOf(a))[0] ?? primary
}

function fitToWorkArea(window: HostWindow, workArea: Rectangle | undefined): boolean {
  const [width, height] = [dimension(workArea?.width), dimension(workArea?.height)]
  // The window may have been destroyed while the displays were queried.
  if (!workArea || window.isDestroyed() || width === null || height === null) return false
  if (!isFiniteNumber(workArea.x) || !isFiniteNumber(workArea.y)) return false
  // Maximizing is undone before the bounds are set, so that the window ends in its normal state
  // with the work area as its own bounds.
  if (window.isMaximized()) window.unmaximize()
  window.setBounds({ x: Math.round(workArea.x), y: Math.round(workArea.y), width, height })
  return true
}

export async function applyCanvasPerformanceWindowProfile(
  profile: unknown,
  displays: Displays,
  window: HostWindow,
): Promise<WindowProfileId> {
  const id = normalizeCanvasPerformanceWindowProfile(profile)
  if (id === 'maximized-display') {
    const display = (await preferredDisplay(displays)) ?? (await containingDisplay(displays, window))
    // The answer is ignored: if the window cannot be fitted, it keeps its bounds, and the profile
    // still counts as applied.
    fitToWorkArea(window, display?.workArea)
  }
  return id
}

export async function reapplyCanvasPerformanceWindowProfile(
  options: Options | null,
  displays: Displays,
  window: HostWindow | null,
): Promise<boolean> {
  if (!options || !window) return false
  await applyCanvasPerformanceWindowProfile(options.windowProfile, displays, window)
  return true
}

export async function readCanvasPerformanceWindowEnvironment(
  profile: unknown,
  displays: Displays,
  window: HostWindow,
): Promise<CanvasPerformanceWindowEnvironment> {
  const id = normalizeCanvasPerformanceWindowProfile(profile)
  const content = window.isDestroyed() ? null : await orNothing(window.page.contentSize())
  const display = await containingDisplay(displays, window)
  const scale = display?.scaleFactor
  // Freezing is shallow, so the nested work area is frozen separately.
  return Object.freeze({
    contentHeight: dimension(content?.height),
    contentWidth: dimension(content?.width),
    devicePixelRatio: isFiniteNumber(scale) && scale > 0 ? scale : null,
    displayWorkArea: Object.freeze({
      height: dimension(display?.workArea.height),
      width: dimension(display?.workArea.width),
    }),
    id,
  })
}

/** Reads the window again. Of two readings that overlap, the later one counts. */
export async function refreshWindowEnvironment(
  options: Options,
  displays: Displays,
  window: HostWindow,
): Promise<void> {
  const environment = await readCanvasPerformanceWindowEnvironment(options.windowProfile, displays, window)
  // Checked again, since the window may have closed during the reading; the options then keep the
  // previous environment.
  if (!window.isDestroyed()) options.windowProfileEnvironment = environment
}

/** Sets the window up for its profile, and from then on keeps the environment in the options current. */
export async function configureCanvasPerformanceWindow(
  options: Options | null,
  displays: Displays,
  window: HostWindow | null,
): Promise<boolean> {
  if (!options || !window) return false
  const refresh = () => refreshWindowEnvironment(options, displays, window)
  // The order matters: a reading taken before the profile is applied would describe the old
  // bounds.
  const apply = async () => {
    await applyCanvasPerformanceWindowProfile(options.windowProfile, displays, window)
    await refresh()
  }
  // A resize leads to a new reading but not to a new fitting, so the resize that the fitting
  // itself causes cannot start a loop.
  window.on('resized', () => void refresh())
  // After the window has been shown and raised, which may have moved it.
  const release = window.on('first-frame', () => {
    release()
    setImmediate(() => void apply())
  })
  // Awaited, so that the caller finds a first environment in the options as soon as this returns,
  // unless the window was destroyed meanwhile.
  await apply()
  return true
}
