/*
 * Decides whether a single value fits its parameter's descriptor, without converting it first.
 */
import { utf8Length } from '#primitives'
import { isFiniteNumber, isOneOf } from '#shared/kit/values.ts'
import type { NumberDescriptor, ParameterDescriptor } from './input-profile.ts'

export function numberFits(
  value: unknown,
  { min, max, precision }: Omit<NumberDescriptor, 'type' | 'default'>,
): boolean {
  // The round trip through toFixed rejects surplus decimals: with precision 1, 0.5 comes back
  // unchanged, while 0.25 comes back rounded and does not fit.
  return isFiniteNumber(value) && value >= min && value <= max && Number(value.toFixed(precision)) === value
}

export function parameterFits(value: unknown, descriptor: ParameterDescriptor): boolean {
  switch (descriptor.type) {
    case 'enum':
      return isOneOf(value, descriptor.values)
    case 'number':
      return numberFits(value, descriptor)
    case 'text':
      return (
        typeof value === 'string' &&
        (value !== '' || descriptor.allowEmpty) &&
        utf8Length(value) <= descriptor.maxUtf8Bytes
      )
  }
}
