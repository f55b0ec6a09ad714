/*
 * Draws the search box and the three selects that narrow the resource list. It holds no state:
 * each change calls onChange with a copy of the filter in which one field is replaced, and the new
 * value comes back through the filter prop.
 */
import { Search } from 'lucide-react'
import { Select, TextInput } from '#pages/ui/field.tsx'
import { SOURCE_LABELS, STANDING_LABELS, TYPE_LABELS, type ResourceFilter } from './resource-entries.ts'

/**
 * Puts "all" before the given labels: { image: X } yields the options all and image, in that
 * order.
 */
const optionsOf = (all: string, labels: Readonly<Record<string, string>>) =>
  Object.entries({ all, ...labels }).map(([value, label]) => ({ value, label }))

/**
 * Documents, mixed content and other files get no choice of their own, so they appear only under
 * "all".
 */
const { image, video, audio, text, table } = TYPE_LABELS
/**
 * Each field is a key of ResourceFilter, which lets one Select serve all three for both reading
 * and writing. "favorite" is added to the standings although it is a mark, and
 * filterResourceEntries treats it separately.
 */
const CHOICES = [
  { field: 'type', label: '资源类型', options: optionsOf('全部类型', { image, video, audio, text, table }) },
  { field: 'source', label: '资源来源', options: optionsOf('全部来源', SOURCE_LABELS) },
  { field: 'standing', label: '资源状态', options: optionsOf('全部状态', { ...STANDING_LABELS, favorite: '已收藏' }) },
] as const

export function ResourceFilters(props: {
  readonly filter: ResourceFilter
  readonly onChange: (filter: ResourceFilter) => void
}) {
  const { filter, onChange } = props
  return (
    <search className="artifact-filters">
      <label>
        <Search aria-hidden />
        <TextInput
          type="search"
          aria-label="搜索资源"
          placeholder="搜索名称、提示词、标签或内容"
          value={filter.query}
          onChange={({ target }) => onChange({ ...filter, query: target.value })}
        />
      </label>
      {CHOICES.map(({ field, ...choice }) => (
        <Select
          key={field}
          {...choice}
          value={filter[field]}
          onChange={(value) => onChange({ ...filter, [field]: value })}
        />
      ))}
    </search>
  )
}
