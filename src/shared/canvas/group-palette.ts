/**
 * The colours of a group's surface, as frozen entries looked up by id. One lookup always gives a
 * colour to draw with, the other gives only an id that may be stored; both search the same
 * palette, which leaves out the default entry.
 */
export interface GroupSurfaceColor {
  readonly id: string
  readonly label: string
  /** The dot in the colour menu. */
  readonly swatch: string
  /** The fill beneath the members. */
  readonly underlay: string
  readonly identityStroke: string
  readonly titleTint: string
}

const entry = (
  id: string,
  label: string,
  swatch: string,
  underlay: string,
  identityStroke: string,
  titleTint: string,
) => Object.freeze<GroupSurfaceColor>({ id, label, swatch, underlay, identityStroke, titleTint })

/** Stands for "no colour": its id is never stored. */
export const DEFAULT_GROUP_SURFACE = entry('default', '默认', '#8b909c', '#1b1d23', '#3a3e49', '#c9ccd4')

/** The colours that a group can store. */
export const GROUP_SURFACE_PALETTE: readonly GroupSurfaceColor[] = Object.freeze([
  entry('red', '红色', '#e5696b', '#2c1c20', '#7c3f44', '#f2b3b4'),
  entry('orange', '橙色', '#e8965a', '#2c221b', '#7d5637', '#f3c9a8'),
  entry('yellow', '黄色', '#dfc35c', '#29261a', '#766a37', '#eee0a9'),
  entry('green', '绿色', '#66bf86', '#1a2821', '#3b6a4e', '#b1dfc1'),
  entry('cyan', '青色', '#5bbdc9', '#18272c', '#366870', '#abdee4'),
  entry('blue', '蓝色', '#6a9bef', '#1a2232', '#3e5884', '#b4ccf7'),
  entry('purple', '紫色', '#a585e8', '#231e32', '#5d4c82', '#d1c1f3'),
  entry('pink', '粉色', '#e283b7', '#2b1d28', '#7a4b66', '#f0c0da'),
])

/**
 * An unknown id, a missing one and 'default' all end at the default surface, so callers need no
 * null check.
 */
export function groupSurfaceColor(id: unknown): GroupSurfaceColor {
  return GROUP_SURFACE_PALETTE.find((color) => color.id === id) ?? DEFAULT_GROUP_SURFACE
}

/**
 * Gives undefined for 'default' as well, because that entry isn't in the palette.
 */
export function normalizeGroupSurfaceColorId(id: unknown): string | undefined {
  return GROUP_SURFACE_PALETTE.find((color) => color.id === id)?.id
}
