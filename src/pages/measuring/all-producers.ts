import { codedError } from '#shared/kit/errors.ts'
import { expectedLongMemorySummary } from '#shared/measuring/long-memory.ts'
import { dragLinks } from './links/drag-links.ts'
import { visitMedia } from './media/visit-media.ts'
import { runMemoryRound } from './memory/memory-round.ts'
import type { Producers } from './producers.ts'
import { runScript } from './script/run-script.ts'

const missing = () => Promise.reject(codedError('SCRIPT_INCOMPLETE'))

export const PRODUCERS: Producers = Object.freeze<Producers>({
  runScript,
  runMemoryRound,
  summarizeMemory: (runs, environment) => expectedLongMemorySummary({ runs, environment }),
  dragLinks,
  visitMedia,
  runV3: missing,
})
