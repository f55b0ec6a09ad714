/*
 * Key tests shared by editors: Ctrl or Command with S saves, in either letter case, and with Enter
 * finishes.
 */
import type { KeyboardEvent } from 'react'

export const hasCommandKey = ({ ctrlKey, metaKey }: KeyboardEvent): boolean => ctrlKey || metaKey
export const isSaveKey = (event: KeyboardEvent): boolean => hasCommandKey(event) && event.key.toLowerCase() === 's'
export const isFinishKey = (event: KeyboardEvent): boolean => hasCommandKey(event) && event.key === 'Enter'
