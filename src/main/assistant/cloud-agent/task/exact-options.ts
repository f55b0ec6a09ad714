import { exactRecord, isPlainObject } from '#shared/kit/records.ts'

export interface OptionRefusals {
  readonly plain: string
  readonly exact: string
}

/** Options hold functions and stores, so they are taken as they are and not copied. */
export function exactOptions<Options extends object>(
  value: Options,
  keys: readonly (keyof Options & string)[],
  texts: OptionRefusals,
  refuse: (text: string) => never,
): Options {
  if (!isPlainObject(value)) refuse(texts.plain)
  exactRecord<string>(value, keys, () => refuse(texts.exact))
  return value
}

export const areOperations = (...operations: readonly unknown[]): boolean =>
  operations.every((operation) => typeof operation === 'function')
