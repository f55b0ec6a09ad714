/*
 * Turns a base address and a model name into the ordered lists of addresses to try for submitting
 * a video task, asking after it and fetching its content. The ending of the base address decides
 * which suffixes fit, and a wider fallback list serves an ending that tells nothing. Suffixes are
 * kept in two groups so that the model name can decide which group goes first. Order is the point
 * of the result: pollVideoTask walks its list from the front and returns at the first video.
 */
import { endpointsAt, pathsFor } from '../sweep.ts'

const NAMES_AN_INTERFACE = /\/(?:videos|videos?\/generations)$/i
const NAMES_THE_VERSION = /\/v1$/i

interface PathGroups {
  readonly openAi: readonly string[]
  readonly generic: readonly string[]
}

export const isDoubaoSeedanceModel = (model: string): boolean => /seedance/i.test(model)
export const isOpenAiVideosEndpoint = (endpoint: string): boolean => /\/videos$/i.test(endpoint)
/**
 * A substring test that changes only the order. A wrong guess costs extra requests but drops no
 * candidate.
 */
const prefersOpenAiVideosEndpoint = (model: string) => /sora|veo/i.test(model)

const inOrder = ({ openAi, generic }: PathGroups, openAiFirst: boolean) =>
  openAiFirst ? [...openAi, ...generic] : [...generic, ...openAi]

export function endpointCandidates(baseUrl: string, model: string): string[] {
  const groups = pathsFor<PathGroups>(
    baseUrl,
    [
      [NAMES_AN_INTERFACE, { openAi: [''], generic: [] }],
      [NAMES_THE_VERSION, { openAi: ['/videos'], generic: ['/video/generations', '/videos/generations'] }],
    ],
    {
      openAi: ['/v1/videos'],
      generic: ['/v1/video/generations', '/v1/videos/generations', '/video/generations', '/videos/generations'],
    },
  )
  return endpointsAt(baseUrl, inOrder(groups, prefersOpenAiVideosEndpoint(model)))
}

export function taskEndpointCandidates(baseUrl: string, taskId: string, model: string): string[] {
  if (taskId === '') return []
  // Encoding keeps the id inside one path segment: 'a/b' becomes 'a%2Fb'.
  const id = encodeURIComponent(taskId)
  const groups = pathsFor<PathGroups>(
    baseUrl,
    [
      [NAMES_AN_INTERFACE, { openAi: [`/${id}`], generic: [] }],
      [
        NAMES_THE_VERSION,
        {
          openAi: [`/videos/${id}`],
          generic: [
            `/video/generations/${id}`,
            `/tasks/${id}?language=zh`,
            `/videos/generations/${id}`,
            `/videos/status/${id}`,
          ],
        },
      ],
    ],
    {
      openAi: [`/v1/videos/${id}`, `/videos/${id}`],
      generic: [
        `/v1/video/generations/${id}`,
        `/video/generations/${id}`,
        `/v1/tasks/${id}?language=zh`,
        `/tasks/${id}?language=zh`,
        `/videos/generations/${id}`,
        `/v1/videos/generations/${id}`,
        `/v1/videos/status/${id}`,
        `/videos/status/${id}`,
      ],
    },
  )
  // Seedance tasks are looked up under the OpenAI paths first, although their submission follows
  // the sora and veo test alone.
  return endpointsAt(baseUrl, inOrder(groups, prefersOpenAiVideosEndpoint(model) || isDoubaoSeedanceModel(model)))
}

export function videoContentEndpointCandidates(baseUrl: string, taskId: string): string[] {
  if (taskId === '') return []
  const prefixes = pathsFor(
    baseUrl,
    [
      [/\/videos$/i, ['']],
      [NAMES_THE_VERSION, ['/videos']],
    ],
    ['/v1/videos', '/videos'],
  )
  return endpointsAt(
    baseUrl,
    prefixes.map((prefix) => `${prefix}/${encodeURIComponent(taskId)}/content`),
  )
}
