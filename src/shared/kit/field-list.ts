type Complete<Missing> = [Missing] extends [never] ? unknown : { readonly neitherListedNorExcluded: Missing }

/**
 * Some of a record's fields, in a fixed order: `fieldList<keyof Person, 'age'>()(['name', 'town'])`. A field that is
 * neither listed nor excluded does not compile, so one that is new to the record cannot be forgotten.
 */
export const fieldList =
  <Field extends string, Excluded extends Field = never>() =>
  <const Listed extends readonly Exclude<Field, Excluded>[]>(
    listed: Listed & Complete<Exclude<Field, Excluded | Listed[number]>>,
  ): Listed =>
    listed
