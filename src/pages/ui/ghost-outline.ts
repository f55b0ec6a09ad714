/** The product's figure on a grid of 231 by 289: a dome, straight sides and a hem of three lobes. */
export const GHOST_OUTLINE =
  'M0 115.4a115.4 115.4 0 0 1 230.8 0v134c0 24-15 39-36.3 39-17 0-26-13.4-40.5-13.4s-21 13.5-38.6 13.5S92 275 77 275s-21 13.5-38.3 13.5C16 288.5 0 273 0 249.4z'
