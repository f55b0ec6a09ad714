import type { Display, HostDisplays, Rectangle, Size } from './host.ts'

function sharedArea(a: Rectangle, b: Rectangle): number {
  const width = Math.min(a.x + a.width, b.x + b.width) - Math.max(a.x, b.x)
  const height = Math.min(a.y + a.height, b.y + b.height) - Math.max(a.y, b.y)
  return Math.max(0, width) * Math.max(0, height)
}

/** A rectangle of this size, or the largest smaller one that fits, in the middle of the area. */
export function centredIn(area: Rectangle, size: Size): Rectangle {
  const width = Math.min(size.width, area.width)
  const height = Math.min(size.height, area.height)
  return {
    x: area.x + Math.round((area.width - width) / 2),
    y: area.y + Math.round((area.height - height) / 2),
    width,
    height,
  }
}

export function createDisplays(all: () => Promise<readonly Display[]>): HostDisplays {
  async function matching(bounds?: Rectangle): Promise<Display | null> {
    const displays = await all()
    const held = (display: Display) => (bounds ? sharedArea(display.bounds, bounds) : 0)
    return displays.toSorted((a, b) => held(b) - held(a) || Number(b.isPrimary) - Number(a.isPrimary))[0] ?? null
  }
  return Object.freeze({ all, matching })
}
