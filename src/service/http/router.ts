/*
 * Picks the route for a request by comparing path segments first and the method second, so an
 * unknown path gets 404 and a known path with the wrong method 405. Parameters are decoded only
 * when the route asks for them.
 */
import { invalidRequest, refusal, type Route } from './route.ts'

export interface RouteMatch {
  readonly route: Route
  readonly parameter: (name: string) => string
}

function fits(route: Route, segments: readonly string[]): boolean {
  const pattern = route.path.split('/')
  // `/jobs/` does not fit `/jobs/:id`, because its last segment is empty.
  return (
    pattern.length === segments.length &&
    pattern.every((part, index) => (part.startsWith(':') ? segments[index] !== '' : part === segments[index]))
  )
}

function decodeSegment(segment: string): string {
  try {
    return decodeURIComponent(segment)
  } catch {
    return invalidRequest('malformed path')
  }
}

/** The first route that fits wins. */
export function matchRoute(routes: readonly Route[], method: string, path: string): RouteMatch {
  const segments = path.split('/')
  const candidates = routes.filter((route) => fits(route, segments))
  if (candidates.length === 0) throw refusal(404, 'ROUTE_NOT_FOUND', '本地服务没有这个接口。')
  const route = candidates.find((candidate) => candidate.method === method)
  if (!route) throw refusal(405, 'METHOD_NOT_ALLOWED', '这个接口不接受此请求方式。')
  const pattern = route.path.split('/')
  // A name that the pattern lacks gives index -1 and so an empty string.
  return { route, parameter: (name) => decodeSegment(segments[pattern.indexOf(`:${name}`)] ?? '') }
}
