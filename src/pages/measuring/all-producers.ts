import { codedError } from '#shared/kit/errors.ts'
import type { Producers } from './producers.ts'
import { runScript } from './script/run-script.ts'

const missing = () => Promise.reject(codedError('SCRIPT_INCOMPLETE'))

export const PRODUCERS: Producers = Object.freeze<Producers>({
  runScript,
  runMemoryRound: missing,
  summarizeMemory: () => ({
    rounds: [],
    environmentRendererProcessId: null,
    memorySource: null,
    rendererProcessId: null,
    ratio: null,
    verdict: 'unmeasured',
  }),
  dragLinks: missing,
  visitMedia: missing,
  runV3: missing,
})
