/*
 * Sets the sidebar's width from its longest label. syncSidebarPolish collects project and canvas
 * names, returns early if they and the window width match the key stored on the element, and
 * otherwise measures them with the function createLabelMeasure made, which reuses one canvas
 * context for its calls.
 */
import { clamp } from '#shared/kit/values.ts'

const NARROWEST = 288
const WIDEST = 368
const LEFT_FOR_CANVAS = 744

export type MeasureLabel = (element: Element | null) => number

export function createLabelMeasure(): MeasureLabel {
  let context: CanvasRenderingContext2D | null | undefined
  return (element) => {
    const text = element?.textContent.trim()
    if (!element || !text) return 0
    context ??= document.createElement('canvas').getContext('2d')
    if (!context) return element.scrollWidth
    const { font, fontWeight, fontSize, fontFamily, letterSpacing } = getComputedStyle(element)
    context.font = font || `${fontWeight} ${fontSize} ${fontFamily}`
    // The context is given no letter spacing, so it is added here for the gaps between letters;
    // normal parses to NaN and counts as 0.
    return context.measureText(text).width + (Number.parseFloat(letterSpacing) || 0) * (text.length - 1)
  }
}

/** Widens the sidebar to its longest name. Labels are measured only when one of them, or the window, has changed. */
export function syncSidebarPolish(sidebar: HTMLElement, measure: MeasureLabel): void {
  sidebar.classList.toggle('tle-sidebar-polished', true)
  const projects = [...sidebar.querySelectorAll('.project-folder-row > button:first-child > span')]
  const canvases = [...sidebar.querySelectorAll('.workflow-item > span')].map(
    (title) => [title, title.parentElement!.querySelector(':scope > small')] as const,
  )
  const texts = [...projects, ...canvases.flat()].map((label) => label?.textContent ?? '')
  // The two counts tell apart a name that moved from the projects to the canvases.
  const key = [projects.length, canvases.length, ...texts, innerWidth].join('\0')
  if (key === sidebar.dataset['tleMeasuredLabels']) return
  sidebar.dataset['tleMeasuredLabels'] = key

  const wanted = Math.max(
    ...projects.map((label) => measure(label) + 110),
    ...canvases.map(([title, time]) => measure(title) + measure(time) + 96),
  )
  // In a window of 1060 px the limit is 1060 − 744 = 316, so a wish for 350 becomes 316; with no
  // labels Math.max gives −Infinity, which ends at 288.
  const width = String(Math.round(clamp(wanted, NARROWEST, clamp(innerWidth - LEFT_FOR_CANVAS, NARROWEST, WIDEST))))
  if (width === sidebar.dataset['tleProjectColumnWidth']) return
  sidebar.dataset['tleProjectColumnWidth'] = width
  sidebar.style.setProperty('--tle-project-column-width', `${width}px`)
  sidebar.closest<HTMLElement>('.app-shell')?.style.setProperty('--shell-left-overlay-width', `${width}px`)
}
