/*
 * Gathers the functions that carry out the measurements in one frozen table; they go in as they
 * are, except the memory summary, whose two arguments are packed into one object.
 */
import { expectedLongMemorySummary } from '#shared/measuring/long-memory.ts'
import { dragLinks } from './links/drag-links.ts'
import { visitMedia } from './media/visit-media.ts'
import { runMemoryRound } from './memory/memory-round.ts'
import type { Producers } from './producers.ts'
import { runScript } from './script/run-script.ts'
import { runV3 } from './v3/run-v3.ts'

export const PRODUCERS: Producers = Object.freeze<Producers>({
  runScript,
  runMemoryRound,
  summarizeMemory: (runs, environment) => expectedLongMemorySummary({ runs, environment }),
  dragLinks,
  visitMedia,
  runV3,
})
