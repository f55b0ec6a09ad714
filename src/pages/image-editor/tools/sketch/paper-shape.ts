// How large a sheet of paper is that was photographed at an angle.

import { MAX_PIXELS, MAX_SIDE } from '#shared/extensions/editor/parameters/rules.ts'
import type { Point } from '../../document/geometry.ts'
import type { Quad } from '../../document/transforms.ts'
import type { Size } from '../../document/types.ts'

type Vector = readonly [number, number, number]

const cross = ([a, b, c]: Vector, [d, e, f]: Vector): Vector => [b * f - c * e, c * d - a * f, a * e - b * d]
const dot = ([a, b, c]: Vector, [d, e, f]: Vector): number => a * d + b * e + c * f
const lengthOf = (from: Point, to: Point): number => Math.hypot(to.x - from.x, to.y - from.y)

/** Less perspective than this says nothing about the camera. */
const FLAT = 1e-4

/**
 * The sheet's width by its height. How far its opposite sides run together tells the camera's focal length, and this how
 * much the sheet is foreshortened. `middle` is where the camera looked at: the middle of an uncropped photograph.
 */
export function ratioOfSheet([a, b, c, d]: Quad, middle: Point, scale: number): number | null {
  const ray = ({ x, y }: Point): Vector => [(x - middle.x) / scale, (y - middle.y) / scale, 1]
  const [northWest, northEast, southEast, southWest] = [ray(a), ray(b), ray(c), ray(d)]
  const diagonal = cross(northWest, southEast)
  const east = dot(diagonal, southWest) / dot(cross(northEast, southEast), southWest)
  const south = dot(diagonal, northEast) / dot(cross(southWest, southEast), northEast)
  const across = northEast.map((part, index) => east * part - northWest[index]!) as unknown as Vector
  const down = southWest.map((part, index) => south * part - northWest[index]!) as unknown as Vector
  if (Math.abs(across[2]) < FLAT || Math.abs(down[2]) < FLAT) return null
  const focalSquare = -(across[0] * down[0] + across[1] * down[1]) / (across[2] * down[2])
  // From a macro lens to a telephoto lens; everything else is a badly placed corner.
  if (!(focalSquare > 0.05 && focalSquare < 100)) return null
  const size = ([x, y, z]: Vector): number => Math.sqrt((x * x + y * y) / focalSquare + z * z)
  return size(across) / size(down)
}

/** As many pixels as the photograph has of the sheet's longer sides. */
export function sizeOfSheet(quad: Quad, photo: Size): Size {
  const [a, b, c, d] = quad
  const [width, height] = [Math.max(lengthOf(a, b), lengthOf(d, c)), Math.max(lengthOf(a, d), lengthOf(b, c))]
  const middle = { x: photo.width / 2, y: photo.height / 2 }
  const ratio = ratioOfSheet(quad, middle, Math.max(photo.width, photo.height)) ?? width / height
  const grown = width / height > ratio ? { width, height: width / ratio } : { width: height * ratio, height }
  const fit = Math.min(
    1,
    MAX_SIDE / Math.max(grown.width, grown.height),
    Math.sqrt(MAX_PIXELS / (grown.width * grown.height)),
  )
  return {
    width: Math.max(1, Math.floor(grown.width * fit + 1e-6)),
    height: Math.max(1, Math.floor(grown.height * fit + 1e-6)),
  }
}
