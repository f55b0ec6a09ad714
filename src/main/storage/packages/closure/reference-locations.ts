import type { ReferenceDefinition, ReferenceKind } from '#shared/registry/fields.ts'
import { failAt } from '#shared/registry/failure.ts'
import {
  type DescriptorReference,
  type MutableRecord,
  type RegistryOptions,
  validatePortableCloneWithReferences,
} from '#shared/registry/portable-canvas-schema-registry.ts'
import { isOneOf, trimmedText } from '#shared/kit/values.ts'

export interface PortableReferenceLocation {
  /** Holds the field that is read and rewritten. */
  readonly object: MutableRecord
  readonly rawObject: MutableRecord
  readonly key: string
  readonly jsonPath: string
  readonly kind: ReferenceKind
  readonly preview: boolean
  readonly required: boolean
  readonly wholeRecord?: DescriptorReference['wholeRecord']
}

const RANKS: Readonly<Record<string, number>> = { asset: 1, 'visible-conversation': 2, artifact: 3 }
const rankOf = (kind: string | undefined) => (kind && Object.hasOwn(RANKS, kind) ? RANKS[kind]! : 0)

/** The one merge of kinds: a file that several fields name takes the strongest. */
export const mergePortableReferenceKind = <Kind extends string>(current: Kind | undefined, further: Kind): Kind =>
  current !== undefined && rankOf(further) <= rankOf(current) ? current : further

function isRequired({ required }: ReferenceDefinition, { kind, asset }: MutableRecord): boolean {
  return required === 'attachment-media' ? isOneOf(kind, ['audio', 'image', 'video']) && !asset : required !== undefined
}

/** The address of a material is a second name of the file beside it. */
export const isAlias = ({ definition, rawObject }: DescriptorReference): boolean =>
  definition.required === 'material-alias' && trimmedText(rawObject.filePath) !== ''

/** A material without a file keeps its fields empty. */
export const isVacant = ({ definition, rawObject, key }: DescriptorReference): boolean =>
  isOneOf(definition.required, ['non-empty', 'material-alias']) && rawObject[key] === ''

export const locationOf = (
  { definition, rawObject, key, jsonPath, wholeRecord }: DescriptorReference,
  object: MutableRecord,
): PortableReferenceLocation => ({
  object,
  rawObject,
  key,
  jsonPath,
  kind: definition.kind,
  preview: definition.preview === true,
  required: isRequired(definition, rawObject),
  wholeRecord,
})

/** Of a canvas that travelled: writing to a location changes the very payload. */
export function referenceLocations(payload: unknown, validators?: RegistryOptions): PortableReferenceLocation[] {
  const { references } = validatePortableCloneWithReferences(payload, validators)
  return references
    .filter((reference) => !isVacant(reference))
    .map((reference) => {
      if (isAlias(reference)) failAt('PORTABLE_REFERENCE_ALIAS_AMBIGUOUS', reference.jsonPath)
      return locationOf(reference, reference.rawObject)
    })
}
