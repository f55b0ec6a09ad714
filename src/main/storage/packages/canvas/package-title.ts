import { asText } from '#shared/kit/values.ts'

const MAX_TITLE = 120
const tidy = (text: string) => text.trim().replace(/[. ]+$/, '')

/** A title that every file system takes as a name, cut between characters. */
export function safePackageTitle(title: unknown, fallback = '画布'): string {
  const clean = tidy(
    (asText(title) || fallback).replace(/\p{Surrogate}/gu, '').replace(/[<>:"/\\|?*\u0000-\u001f\u007f]/g, '-'),
  )
  return tidy(clean.slice(0, MAX_TITLE).replace(/[\ud800-\udbff]$/, '')) || fallback
}
