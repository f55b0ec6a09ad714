import { isRecord } from '#shared/kit/values.ts'
import { descriptorNameOf, DESCRIPTORS, PAYLOAD_DESCRIPTOR } from './descriptors.ts'
import type { FieldDefinition } from './fields.ts'

export interface ReferenceLocation {
  readonly reference: string
  readonly field: string
  readonly jsonPath: string
  /** A node shows this file now. */
  readonly isRequired: boolean
}

const namesFile = (key: string, definition: FieldDefinition) => definition.reference !== undefined || key === 'url'

/**
 * A copy of a canvas file with every reference to a file replaced by what `replace` answers for it. It refuses and
 * strips nothing, so a canvas that is damaged or still running is as good as any other. What runs and receipts recorded
 * keeps naming the old place, since digests are taken over it.
 */
export function mapFileReferences<Payload>(
  payload: Payload,
  replace: (location: ReferenceLocation) => string,
  onVisit?: () => void,
): Payload {
  function copy(value: unknown, descriptorName: string | undefined, path: string): unknown {
    if (Array.isArray(value)) return value.map((item, index) => copy(item, descriptorName, `${path}[${index}]`))
    if (!isRecord(value) || !descriptorName) return value
    onVisit?.()
    const { fields } = DESCRIPTORS[descriptorName]!
    const members = Object.entries(value).map(([key, member]) => {
      const definition = Object.hasOwn(fields, key) ? fields[key] : undefined
      return [key, definition ? copyField(key, definition, member, `${path}.${key}`, value.type) : member] as const
    })
    return Object.fromEntries(members)
  }

  function copyField(key: string, definition: FieldDefinition, value: unknown, jsonPath: string, nodeType: unknown) {
    if (definition.fieldClass === 'execution') return value
    if (typeof value === 'string' && namesFile(key, definition)) {
      const isRequired = definition.reference?.required !== undefined
      return replace({ reference: value, field: key, jsonPath, isRequired })
    }
    const inner = descriptorNameOf(definition, nodeType)
    if (definition.type !== 'threads' || !isRecord(value)) return copy(value, inner, jsonPath)
    return Object.fromEntries(
      Object.entries(value).map(([role, thread]) => [role, copy(thread, inner, `${jsonPath}.${role}`)]),
    )
  }

  return copy(payload, PAYLOAD_DESCRIPTOR, '$') as Payload
}
