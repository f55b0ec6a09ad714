/*
 * Lets the user choose whether a tonal control works on all channels together or on red, green or
 * blue alone; the caller keeps the choice.
 */
import type { ChannelName } from '#shared/extensions/editor/parameters/types.ts'
import { Segmented } from '../../../ui/field.tsx'

const CHANNELS: readonly { readonly value: ChannelName; readonly label: string }[] = [
  { value: 'rgb', label: '全部' },
  { value: 'red', label: '红' },
  { value: 'green', label: '绿' },
  { value: 'blue', label: '蓝' },
]

interface ChannelChoiceProps {
  readonly value: ChannelName
  readonly onChange: (channel: ChannelName) => void
}

export const ChannelChoice = (props: ChannelChoiceProps) => <Segmented label="通道" options={CHANNELS} {...props} />
