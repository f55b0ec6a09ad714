import { isProxy } from 'node:util/types'
import { plainRecord } from '#shared/kit/records.ts'
import type { UnknownRecord } from '#shared/kit/values.ts'
import { fail } from '../schema/fields.ts'

// Owners hand each other live operations beside their input. These are taken from plain records, never through getters.

export function dataPort(value: unknown, label: string): UnknownRecord {
  const refuse = (reason?: string) =>
    fail(
      'INVALID',
      `${label} ${reason === 'not a plain object' ? 'must be a Main data port' : 'has non-data properties'}`,
    )
  return { ...plainRecord(value, refuse) }
}

/** The one port that an operation takes, with every operation that it needs of it. */
export function hookOf<Port extends object>(hooks: unknown, name: string, operations: readonly string[]): Port {
  const given = dataPort(hooks, 'provider tool hooks')
  if (Object.keys(given).join() !== name) fail('INVALID', 'provider tool hooks have other members')
  const port = dataPort(given[name], name)
  assertOperations(port, operations, name)
  return port as Port
}

export function assertOperations(
  port: UnknownRecord,
  operations: readonly string[],
  label: string,
  refusal = `${label} lacks an operation`,
): void {
  const areThere = operations.every((name) => typeof port[name] === 'function' && !isProxy(port[name]))
  if (!areThere) fail('INVALID', refusal)
}
