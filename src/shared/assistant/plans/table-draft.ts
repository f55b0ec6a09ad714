/** A new table as the model writes it. */
export interface TableDraft {
  readonly titles: readonly string[]
  readonly rows: readonly (readonly string[])[]
}
