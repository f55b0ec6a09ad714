/*
 * Checks the shape and the verdict of scene commands, and builds commands out of deltas, which are
 * upserts and removals by id. A delta command applies its delta to a snapshot and, if it is a
 * persistent user command, can also give its inverse. That inverse has to be made from the
 * snapshot as it was before the delta, because the old records are read from there.
 */
import { isOneOf, isRecord, trimmedText, withoutAbsent } from '#shared/kit/values.ts'
import { IDLE_INTERACTION, recordsOf, SCENE_COLLECTIONS, type SceneRecord } from './snapshot.ts'
import type { CommandCheck, CommandFamily, Persistence, SceneCommand, SceneDelta, SceneSnapshot } from './types.ts'

const FAMILIES: readonly CommandFamily[] = ['scene', 'content', 'geometry', 'interaction', 'product-bridge']
const PERSISTENCE_CLASSES: readonly Persistence[] = ['persistent-user', 'persistent-system', 'transient']

const VALID: CommandCheck = Object.freeze({ valid: true })
const invalid = (reason: string): CommandCheck => Object.freeze({ valid: false, reason })

/**
 * Takes `unknown` because the types cannot vouch for a command at run time. The first failed check
 * gives the reason, so a command with several faults reports one.
 */
export function checkSceneCommand(command: unknown): CommandCheck {
  if (!isRecord(command)) return invalid('invalid-command')
  if (!trimmedText(command.id)) return invalid('missing-command-id')
  if (!isOneOf(command.family, FAMILIES)) return invalid('unsupported-command-family')
  if (!isOneOf(command.persistence, PERSISTENCE_CLASSES)) return invalid('unsupported-persistence-class')
  if (typeof command.apply !== 'function') return invalid('missing-apply')
  // System and transient commands pass without an inverse.
  if (command.persistence === 'persistent-user' && typeof command.invert !== 'function')
    return invalid('missing-inverse')
  // An empty list passes; a single blank id refuses the whole command.
  if (!Array.isArray(command.changedIds) || !command.changedIds.every(trimmedText))
    return invalid('invalid-changed-ids')
  // A missing flag is refused, not read as false, which is why `createDeltaCommand` fills in its
  // optional flags.
  const flags = [command.geometryChanged, command.contentChanged, command.selectionChanged]
  return flags.every((flag) => typeof flag === 'boolean') ? VALID : invalid('invalid-change-flags')
}

export function validateSceneCommand(command: SceneCommand, snapshot: SceneSnapshot): CommandCheck {
  const check = checkSceneCommand(command)
  if (!check.valid || !command.validate) return check
  try {
    // The command's own code runs here, so its answer is checked like foreign data, and a throw
    // becomes a refusal instead of reaching the caller.
    const answer: unknown = command.validate(snapshot)
    if (!isRecord(answer) || typeof answer.valid !== 'boolean') return invalid('invalid-validation-result')
    if (answer.valid) return VALID
    return invalid(typeof answer.reason === 'string' && answer.reason ? answer.reason : 'invalid-validation-reason')
  } catch {
    return invalid('command-validation-threw')
  }
}

/** Removing a node leaves its links: callers name them too. */
export function applyDelta(snapshot: SceneSnapshot, delta: SceneDelta): SceneSnapshot {
  // Parts that the delta does not name are carried over, `sceneRevision` among them: applying a
  // delta does not raise it.
  return Object.freeze({
    ...snapshot,
    nodesById: snapshot.nodesById.with(delta.nodeUpserts, delta.nodeRemovals),
    edgesById: snapshot.edgesById.with(delta.edgeUpserts, delta.edgeRemovals),
    groupsById: snapshot.groupsById.with(delta.groupUpserts, delta.groupRemovals),
    viewport: delta.viewport ?? snapshot.viewport,
    selection: delta.selection ?? snapshot.selection,
    interaction: delta.interaction ?? snapshot.interaction,
  })
}

/** The ids of everything that a delta upserts or removes, each once. */
export function deltaIds(delta: SceneDelta): string[] {
  const ids = SCENE_COLLECTIONS.flatMap(({ upserts, removals }) => [
    ...(delta[upserts]?.keys() ?? []),
    ...(delta[removals] ?? []),
  ])
  // An id that is both upserted and removed, or used in two collections, would otherwise appear
  // twice.
  return [...new Set(ids)]
}

/** Whole records; a history step merges them into the live ones (history-step.ts). */
export function invertDelta(before: SceneSnapshot, delta: SceneDelta): SceneDelta {
  // Viewport and selection go back to their earlier values if the delta touched them. Interaction
  // goes to idle instead, so an undo does not resume a gesture.
  const inverse: Record<string, unknown> = withoutAbsent({
    viewport: delta.viewport && before.viewport,
    selection: delta.selection && before.selection,
    interaction: delta.interaction && IDLE_INTERACTION,
  })
  for (const collection of SCENE_COLLECTIONS) {
    const upserts = new Map<string, SceneRecord>()
    const removals: string[] = []
    // What existed before is put back and what did not is removed. If a delta changes n1, adds n2
    // and removes n3, the inverse upserts the old n1 and n3 and removes n2.
    for (const id of new Set([...(delta[collection.removals] ?? []), ...(delta[collection.upserts]?.keys() ?? [])])) {
      const record = recordsOf(before, collection).get(id)
      if (record) upserts.set(id, record)
      else removals.push(id)
    }
    if (upserts.size > 0) inverse[collection.upserts] = upserts
    if (removals.length > 0) inverse[collection.removals] = removals
  }
  return Object.freeze(inverse)
}

export interface DeltaCommandSpec {
  readonly id: string
  readonly family: CommandFamily
  readonly persistence: Persistence
  readonly changedIds: Iterable<string>
  readonly geometryChanged: boolean
  readonly contentChanged?: boolean
  readonly selectionChanged?: boolean
  readonly delta: SceneDelta
  /**
   * Used as it stands when given; the snapshot passed to `invert` is then not consulted.
   */
  readonly inverseDelta?: SceneDelta
}

export function createDeltaCommand(spec: DeltaCommandSpec): SceneCommand {
  const { id, family, persistence, geometryChanged, contentChanged = false, selectionChanged = false, delta } = spec
  // Copied once, since an iterable may be spent after one pass; the inverse gets this copy as
  // well.
  const changedIds = Object.freeze([...spec.changedIds])
  // The original delta travels along as the inverse's own inverse, so inverting twice leads back
  // to it without a snapshot. The ids grow on the way: `move`, `move:inverse`,
  // `move:inverse:inverse`.
  const invert = (before: SceneSnapshot) =>
    createDeltaCommand({
      ...spec,
      id: `${id}:inverse`,
      changedIds,
      delta: spec.inverseDelta ?? invertDelta(before, delta),
      inverseDelta: delta,
    })
  return Object.freeze({
    id,
    family,
    persistence,
    changedIds,
    geometryChanged,
    contentChanged,
    selectionChanged,
    apply: (snapshot: SceneSnapshot) => applyDelta(snapshot, delta),
    ...(persistence === 'persistent-user' && { invert }),
  })
}
