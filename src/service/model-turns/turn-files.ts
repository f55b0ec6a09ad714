/*
 * Keeps the input, result and event lines of each turn as files in one folder per turn under the
 * data folder. Of the writers, only the one for the input makes that folder; the others just name
 * a path inside it, so the input is saved first. Removing a turn deletes the folder with
 * everything in it.
 */
import { mkdirSync, readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import type { CompletedTurn, TurnInput } from '#shared/assistant/model/wire-records.ts'
import { replaceFile } from '../store.ts'
import { appendLine, storedLines } from './event-lines.ts'

/** A turn's long texts. They lie beside the store, which is written whole at every change. */
export interface TurnFiles {
  readonly saveInput: (turnId: string, inputJson: string) => void
  readonly input: (turnId: string) => TurnInput
  readonly saveResult: (turnId: string, result: CompletedTurn) => void
  readonly result: (turnId: string) => CompletedTurn
  /** One line each, as the client receives them. */
  readonly addEvent: (turnId: string, eventJson: string) => void
  readonly events: (turnId: string) => readonly string[]
  readonly remove: (turnId: string) => void
}

export function createTurnFiles(dataFolder: string): TurnFiles {
  const folderOf = (turnId: string) => join(dataFolder, 'model-turns', turnId)
  const pathOf = (turnId: string, name: string) => join(folderOf(turnId), name)
  const read = <Value>(turnId: string, name: string) => JSON.parse(readFileSync(pathOf(turnId, name), 'utf8')) as Value

  return Object.freeze<TurnFiles>({
    saveInput(turnId, inputJson) {
      // With recursive set, missing parent folders are made too, and saving again for the same
      // turn does not fail on the folder that is already there.
      mkdirSync(folderOf(turnId), { recursive: true })
      replaceFile(pathOf(turnId, 'input.json'), inputJson)
    },
    input: (turnId) => read(turnId, 'input.json'),
    saveResult: (turnId, result) => replaceFile(pathOf(turnId, 'result.json'), JSON.stringify(result)),
    result: (turnId) => read(turnId, 'result.json'),
    addEvent: (turnId, eventJson) => appendLine(pathOf(turnId, 'events.jsonl'), eventJson),
    events: (turnId) => storedLines(pathOf(turnId, 'events.jsonl')),
    // With force set, removing a turn that has no folder passes without an error.
    remove: (turnId) => rmSync(folderOf(turnId), { recursive: true, force: true }),
  })
}
